// The Type 2 program is run, and each step written in Type 1 terms: subroutine calls are replaced
// by what they do, operators with many operands by one for each segment, hint masks by lists of
// stems. Side bearings are 0, so all coordinates count from the glyph's origin.

#include "type2_to_type1.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <utility>

#include "charstring_code.h"
#include "font_limits.h"
#include "master_values.h"
#include "standard_subrs.h"
#include "type2_calculator.h"
#include "type2_path.h"

namespace kerjet {
namespace {

using platform::ByteView;
using enum CharOp;

constexpr size_t kStackLimit = 96;
constexpr size_t kMaxStems = 128;
// Each group takes one bit of a stem's 32-bit counterGroups, so a 33rd group would have no bit.
constexpr int kMaxCounterGroups = 32;
constexpr int kMaxType13Depth = 20;

void Require(bool valid) {
  if (!valid) CffConvFail(CffConvFault::BadCharstring);
}

// Type 1 has only integers, so a fraction becomes a division, by 10 or 100 if that is near enough.
void PutFraction(Bytes& out, Fixed value) {
  // The error is that of value * divisor, in 65536ths. 0.01 is held as 655: times 10 that is 6550
  // away from the nearest integer, 0, but times 100 it is 65500, only 36 away from 1, which gives
  // 1 100 div.
  constexpr int64_t kNearEnough = 64;
  const int64_t magnitude = std::abs(int64_t{value});
  const auto nearest = [&](int divisor) { return (magnitude * divisor + kFixedOne / 2) >> 16; };
  const auto error = [&](int divisor) {
    return std::abs(magnitude * divisor - (nearest(divisor) << 16));
  };
  int best = error(10) < kNearEnough ? 10 : 100;
  if (error(best) >= kNearEnough) {
    // The first divisor within the limit ends the search; if none is, the one with the least error
    // stays. A third has errors above 21000 with 10 and 100, but of 1 with 3, and becomes 1 3 div.
    best = 2;
    for (int divisor = 3; divisor < 200 && error(best) >= kNearEnough; ++divisor) {
      if (error(divisor) < error(best)) best = divisor;
    }
  }
  PutType1Int(out, static_cast<int32_t>(value < 0 ? -nearest(best) : nearest(best)));
  PutType1Int(out, best);
  PutOperator(out, Div);
}

inline void PutType1Number(Bytes& out, Fixed value) {
  if (value % kFixedOne == 0) return PutType1Int(out, value / kFixedOne);
  PutFraction(out, value);
}

// Runs one charstring and writes its Type 1 form as it goes. Numbers gather on stack_ until an
// operator takes them, and the first operator that clears the stack also settles the width. Stems
// are only stored when they are declared, and written at the first contour or hint mask. The state
// is never reset, so each charstring needs a converter of its own. kLanes is the number of masters
// for which a value has room.
template <size_t kLanes>
class Type2Converter {
 public:
  // `advance` replaces the charstring's.
  Type2Converter(ConversionContext& context, const SourceFontDict& dict, bool isGlyph, Bytes& out,
                 std::optional<Fixed> advance)
      : context_(context),
        font_(context.font),
        dict_(dict),
        isGlyph_(isGlyph),
        out_(&out),
        advance_(advance) {}

  AccentCodes Convert(ByteView charstring) {
    Run(charstring, 0);
    return accents_;
  }

 private:
  using Value = MasterValues<kLanes>;
  using Point = MasterPoint<kLanes>;

  // The edge is absolute, though the charstring counts it from the stem before. Bit n of
  // counterGroups is set if the nth cntrmask, counted from 0, selects the stem.
  struct Stem {
    Value edge;
    Value width;
    bool vertical;
    uint32_t counterGroups;
  };
  // NoPoint holds at the start and after a closepath, when drawing must begin with a move. Only
  // Drawing calls for a closepath.
  enum class Path { NoPoint, Moved, Drawing };

  // True when the glyph has ended.
  bool Run(ByteView charstring, int depth) {
    for (CharstringReader code(charstring); !code.AtEnd();) {
      // Steps are counted over all calls together. The depth limit alone would let a few nested
      // subroutines that each call the next twenty times run almost without end.
      Require(++steps_ <= kMaxCharstringSteps);
      if (code.AtType2Number()) {
        if (count_ == kStackLimit) CffConvFail(CffConvFault::StackOverflow);
        stack_[count_++] = code.Type2Number();
        continue;
      }
      switch (const CharOp op = code.Operator()) {
        case CallSubr:
        case CallGSubr:
          // An endchar inside a subroutine ends the glyph, so true is handed up through all
          // callers.
          if (Call(op == CallSubr ? dict_.subrs : font_.set->globalSubrs, depth)) return true;
          break;
        case Return:
          // A glyph can't return from its top level. A subroutine converted by itself can, and
          // ConvertType2Subr writes the return.
          Require(depth > 0 || !isGlyph_);
          return false;
        case Blend:
          BlendOperands();
          break;
        case EndChar:
          EndGlyph();
          return true;
        case HintMask:
        case CntrMask:
          // Operands left before a mask are vertical stems without their operator. They must be
          // stored first, because the mask's length follows from the number of stems: 12 stems
          // take (12 + 7) / 8 = 2 bytes.
          StoreStems(true);
          ApplyMask(op, code.Take((stemCount_ + 7) / 8));
          break;
        default:
          Execute(op);
      }
    }
    // Without a closing operator, a subroutine returns and the glyph ends, as on the screen.
    if (depth > 0 || !isGlyph_) return false;
    EndGlyph();
    return true;
  }

  bool Call(const CffIndex& subrs, int depth) {
    if (count_ == 0) CffConvFail(CffConvFault::StackUnderflow);
    // Operands are stored less the bias: with a bias of 107, -107 calls subroutine 0.
    const int32_t number = stack_[--count_].Integer() + subrs.Bias();
    Require(number >= 0 && static_cast<uint32_t>(number) < subrs.Count());
    if (depth == (font_.charstringType == 13 ? kMaxType13Depth : kMaxSubroutineDepth))
      CffConvFail(CffConvFault::NestingTooDeep);
    return Run(subrs[number], depth + 1);
  }

  void BlendOperands() {
    if (count_ == 0) CffConvFail(CffConvFault::StackUnderflow);
    // The cast bounds the product below, and a negative count turns into a large one. The check
    // must precede the subtraction, as count_ is unsigned.
    const size_t results = static_cast<uint16_t>(stack_[--count_].Integer());
    if (results * font_.Masters() > count_) CffConvFail(CffConvFault::StackUnderflow);
    count_ -= results * font_.Masters();
    ResolveBlend(stack_ + count_, results, font_.Masters());
    count_ += results;
  }

  void Execute(CharOp op) {
    if (DrawsLinesOrCurves(op)) {
      BeginDrawing();
      Draw(op);
    } else if (op == RMoveTo || op == HMoveTo || op == VMoveTo) {
      Move(op);
    } else if (op == HStem || op == HStemHM || op == VStem || op == VStemHM) {
      StoreStems(op == VStem || op == VStemHM);
    } else if (IsFlex(op)) {
      DrawFlex(op);
    } else if (op == DotSection) {
      Require(count_ == 0);
      EndContour();
      Emit(DotSection);
    } else {
      return Compute(op);
    }
    // Compute returns before this, since its results are operands of the next operator.
    count_ = 0;
  }

  // Type 1 interpreters know no arithmetic but div, so it is done here. With several masters the
  // results depend on the instance, and the operators are left to the printer.
  void Compute(CharOp op) {
    if (font_.IsMultipleMaster()) {
      constexpr CharOp kCopied[] = {Store, Add, Sub, Load, Put, Get, IfElse};
      // An operator outside this list is refused when there are several masters.
      Require(std::ranges::count(kCopied, op) != 0);
      for (const Value& operand : std::span(stack_, std::exchange(count_, 0))) EmitNumber(operand);
      return Emit(op);
    }
    // One calculator serves the whole charstring, because a value that put stores must still be
    // there for a later get. Only its operands are replaced each time.
    if (!calculator_) calculator_.emplace(kStackLimit);
    Vector<double>& operands = calculator_->Stack();
    operands.clear();
    for (const Value& operand : std::span(stack_, std::exchange(count_, 0)))
      operands.push_back(FixedToDouble(operand[0]));
    calculator_->Compute(op);
    for (double result : operands) stack_[count_++] = FloatToFixed(result);
  }

  // The first operator that clears the stack may have the width as an extra operand.
  void TakeWidth(bool present) {
    // Only the first call counts, so callers may pass their test each time. It must be made before
    // they use their operands, which may move down by one.
    if (!std::exchange(widthPending_, false)) return;
    Value width = dict_.values.Number(CffKey::DefaultWidthX);
    if (present) {
      // The operand is a difference from the nominal width: with a nominal width of 500, 7 9
      // hmoveto gives 507 and leaves 9 for the move.
      width = stack_[0] + dict_.values.Number(CffKey::NominalWidthX);
      std::copy(stack_ + 1, stack_ + count_--, stack_);
    }
    if (isGlyph_) Emit(Hsbw, Value(0), advance_ ? Value(*advance_) : width);
  }

  void EndGlyph() {
    // The endchar of an accented glyph has four operands, so one or five means that a width comes
    // first.
    TakeWidth(count_ == 1 || count_ == 5);
    if (count_ == 4) {
      accents_ = {static_cast<uint8_t>(stack_[2].Integer()),
                  static_cast<uint8_t>(stack_[3].Integer())};
      return Emit(Seac, Value(0), stack_[0], stack_[1], stack_[2], stack_[3]);
    }
    Require(count_ == 0);
    EndContour();
    Emit(EndChar);
  }

  // Paths

  void EndContour() {
    // Moves and endchar have taken the width by now. This call is for operators that can't carry
    // one, such as a line that opens the glyph, which gets the default width.
    TakeWidth(false);
    if (path_ == Path::Drawing) {
      Emit(ClosePath);
      path_ = Path::NoPoint;
    }
    // The hints go between the width and the first move. Later contours write none here.
    WriteInitialHints();
  }

  void Move(CharOp op) {
    const size_t operands = op == RMoveTo ? 2 : 1;
    // An operand more than the move needs is the width. The number of operands is checked only
    // after it is gone.
    TakeWidth(count_ > operands);
    if (count_ < operands) CffConvFail(CffConvFault::StackUnderflow);
    EndContour();
    const Value* last = stack_ + count_ - operands;
    EmitMove(op == RMoveTo   ? Point{last[0], last[1]}
             : op == HMoveTo ? Point{last[0], 0}
                             : Point{0, last[0]});
    path_ = Path::Moved;
  }

  void BeginDrawing() {
    // A line or curve without a move before it starts at the current point. Type 1 needs a move
    // there, so one of zero is written: 1 2 rlineto becomes 0 vmoveto 1 2 rlineto.
    if (path_ == Path::NoPoint) {
      EndContour();
      EmitMove({});
    }
    path_ = Path::Drawing;
  }

  void Draw(CharOp op) {
    // The pointer walks up the stack, one segment at a time. The argument of lines and curves is
    // the number of operands that they must leave for a last segment of the other kind: with 8
    // operands, rlinecurve makes one line and leaves 6 for the curve.
    const Value* a = stack_;
    const auto left = [&] { return stack_ + count_ - a; };
    const auto lines = [&](int keep) {
      for (; left() >= keep + 2; a += 2) EmitLine({a[0], a[1]});
    };
    const auto curves = [&](int keep) {
      for (; left() >= keep + 6; a += 6) EmitCurve({a[0], a[1]}, {a[2], a[3]}, {a[4], a[5]});
    };
    switch (op) {
      case RLineTo:
        lines(0);
        break;
      case RRCurveTo:
        curves(0);
        break;
      case RCurveLine:
        curves(2);
        lines(0);
        break;
      case RLineCurve:
        lines(6);
        curves(0);
        break;
      case HLineTo:
      case VLineTo:
        for (bool horizontal = op == HLineTo; left() > 0; ++a, horizontal = !horizontal) {
          EmitLine(horizontal ? Point{a[0], 0} : Point{0, a[0]});
        }
        break;
      case VVCurveTo:
      case HHCurveTo:
        // An odd operand at the front is the first curve's start across the main direction. Later
        // curves start with 0 there.
        for (Value across = count_ % 2 ? *a++ : 0; left() >= 4; a += 4, across = 0) {
          if (op == VVCurveTo) {
            EmitCurve({across, a[0]}, {a[1], a[2]}, {0, a[3]});
          } else {
            EmitCurve({a[0], across}, {a[1], a[2]}, {a[3], 0});
          }
        }
        break;
      default:
        // A fifth operand at the end gives the last curve the end coordinate that is otherwise 0.
        // Nine operands are thus a curve of four and one of five.
        for (bool horizontal = op == HVCurveTo; left() >= 4;
             a += left() == 5 ? 5 : 4, horizontal = !horizontal) {
          const Value across = left() == 5 ? a[4] : 0;
          if (horizontal) {
            EmitCurve({a[0], 0}, {a[1], a[2]}, {across, a[3]});
          } else {
            EmitCurve({0, a[0]}, {a[1], a[2]}, {a[3], across});
          }
        }
    }
    // Operands that don't fill a segment are refused, not dropped.
    Require(left() == 0);
  }

  static bool IsWide(const Value& dx, const Value& dy) {
    // The first master decides for all, so that the instances share one form. The wider type keeps
    // abs from overflowing on the least value.
    return std::abs(int64_t{dx[0]}) > std::abs(int64_t{dy[0]});
  }

  void DrawFlex(CharOp op) {
    // The operands come back as six steps of x and y, with the flex depth last. Type 1 takes them
    // as seven moves, each followed by a subroutine call: to the reference point, then along the
    // steps.
    const auto operands = FullFlex<Value>(op, {stack_, count_}, kStandardFlexDepth, IsWide);
    std::array<Point, 6> steps;
    for (size_t i = 0; i < steps.size(); ++i) steps[i] = {operands[2 * i], operands[2 * i + 1]};
    const Point joint = steps[0] + steps[1] + steps[2];
    const Point end = joint + steps[3] + steps[4] + steps[5];
    // The reference point is level with the curve's end and at the joint's place along it. For 1 2
    // 3 4 5 6 7 hflex the joint is (7, 3) and the end (25, 0), which gives (7, 0).
    const Point reference = IsWide(end.x, end.y) ? Point{joint.x, end.y} : Point{end.x, joint.y};
    // This must come before the flex starts, since it may write the width, hints and a move.
    // EmitMove leaves path_ alone, so the contour stays open through the moves below.
    BeginDrawing();
    PutCall(*out_, kFlexStartSubr);
    EmitMove(reference);
    PutCall(*out_, kFlexPointSubr);
    // The current point is now the reference point, so the first step has to count from there: 1
    // becomes 1 - 7 = -6.
    steps[0] = steps[0] - reference;
    for (const Point& step : steps) {
      EmitMove(step);
      PutCall(*out_, kFlexPointSubr);
    }
    // The closing call takes the end point in absolute coordinates, which is why every step is
    // added to point_.
    for (const Value& value : {operands.back(), point_.x, point_.y}) EmitNumber(value);
    PutCall(*out_, kFlexEndSubr);
    context_.flexUsed = true;
  }

  void EmitStep(const Point& step, CharOp vertical, CharOp horizontal, CharOp any) {
    // A step of zero in both directions comes out as a vertical one of 0.
    if (step.x == 0) {
      Emit(vertical, step.y);
    } else if (step.y == 0) {
      Emit(horizontal, step.x);
    } else {
      Emit(any, step.x, step.y);
    }
    point_ = point_ + step;
  }
  void EmitMove(const Point& step) { EmitStep(step, VMoveTo, HMoveTo, RMoveTo); }
  void EmitLine(const Point& step) { EmitStep(step, VLineTo, HLineTo, RLineTo); }

  void EmitCurve(const Point& a, const Point& b, const Point& c) {
    if (a.y == 0 && c.x == 0) {
      Emit(HVCurveTo, a.x, b.x, b.y, c.y);
    } else if (a.x == 0 && c.y == 0) {
      Emit(VHCurveTo, a.y, b.x, b.y, c.x);
    } else {
      Emit(RRCurveTo, a.x, a.y, b.x, b.y, c.x, c.y);
    }
    point_ = point_ + a + b + c;
  }

  // Hints

  void StoreStems(bool vertical) {
    // Stems come in pairs, so an odd operand is the width.
    TakeWidth(count_ % 2 != 0);
    Value edge = 0;
    for (size_t i = 0; i + 1 < count_; i += 2) {
      if (stemCount_ == kMaxStems) CffConvFail(CffConvFault::TooManyStems);
      // Each edge counts from the far edge of the stem before, and the first of each operator from
      // 0: 10 20 30 40 gives stems at 10 and at 10 + 20 + 30 = 60.
      edge += stack_[i];
      stems_[stemCount_++] = {edge, stack_[i + 1], vertical, 0};
      edge += stack_[i + 1];
    }
    count_ = 0;
  }

  // The first stem has the highest bit: a0 in hexadecimal selects stems 0 and 2.
  static bool Selects(ByteView mask, size_t stem) { return mask.U8(stem / 8) & 0x80 >> stem % 8; }

  void ApplyMask(CharOp op, ByteView mask) {
    if (op == CntrMask) {
      Require(counterGroups_ < kMaxCounterGroups);
      for (size_t i = 0; i < stemCount_; ++i)
        stems_[i].counterGroups |= uint32_t{Selects(mask, i)} << counterGroups_;
      ++counterGroups_;
      return;
    }
    // A hint mask before the first contour stands in for the initial hints, so they are marked as
    // written.
    if (!std::exchange(hintsWritten_, true)) WriteCounters();
    // While no stem is in force there is nothing to replace, and the stems go straight into the
    // glyph.
    if (!anyStemWritten_) return WriteStems(mask);
    IndexBuilder* subrs = context_.hintSubrs;
    if (!subrs || !isGlyph_) {
      // In a font with hint subroutines, Subr 4 takes the number of one.
      if (subrs) PutType1Int(*out_, kEmptySubr);
      PutCall(*out_, kReplaceHintsSubr);
      return WriteStems(mask);
    }
    // The count before the addition below is the number that the new subroutine will get. No bias
    // is taken off in Type 1.
    PutType1Int(*out_, static_cast<int32_t>(subrs->Count()));
    PutCall(*out_, kReplaceHintsSubr);
    Bytes subr;
    // WriteStems and Emit write to out_, so it points at the subroutine for a while. It must be
    // set back before that local buffer goes away.
    Bytes* glyph = std::exchange(out_, &subr);
    WriteStems(mask);
    Emit(Return);
    out_ = glyph;
    subrs->Add(subr);
  }

  void WriteInitialHints() {
    if (std::exchange(hintsWritten_, true)) return;
    WriteCounters();
    WriteStems(std::nullopt);
  }

  bool HasCounterControl() const { return dict_.values.Integer(CffKey::LanguageGroup) != 0; }

  // Without counter control, a direction's stems in counter groups become a stem3 if they are
  // three.
  void WriteStems(std::optional<ByteView> mask) {
    const bool makeStem3 = counterGroups_ != 0 && !HasCounterControl();
    Vector<const Stem*> grouped[2];
    for (size_t i = 0; i < stemCount_; ++i) {
      if (mask && !Selects(*mask, i)) continue;
      anyStemWritten_ = true;
      // The stems of all counter groups are pooled here, not kept apart. They follow the ungrouped
      // ones: of stems at 0, 2, 4 and 6 with all but the second grouped, the one at 2 is written
      // first, then a stem3.
      if (makeStem3 && stems_[i].counterGroups != 0) {
        grouped[stems_[i].vertical].push_back(&stems_[i]);
      } else {
        EmitStem(stems_[i]);
      }
    }
    for (const Vector<const Stem*>& s : grouped) {
      if (s.size() == 3) {
        Emit(s[0]->vertical ? VStem3 : HStem3, s[0]->edge, s[0]->width, s[1]->edge, s[1]->width,
             s[2]->edge, s[2]->width);
      } else {
        for (const Stem* stem : s) EmitStem(*stem);
      }
    }
  }

  void EmitStem(const Stem& stem) { Emit(stem.vertical ? VStem : HStem, stem.edge, stem.width); }

  // For each direction: the number of groups, then their stems, each counted from the one before.
  // A group's last stem is given from its far edge, with a negative width.
  Vector<Value> CounterValues() const {
    Vector<Value> values;
    for (bool vertical : {false, true}) {
      // An index, because a reference would not survive the growth of the vector.
      const size_t groupCount = values.size();
      values.push_back(0);
      for (int group = 0; group < counterGroups_; ++group) {
        const size_t start = values.size();
        Value farEdge = 0;
        for (const Stem& stem : std::span(stems_, stemCount_)) {
          if (stem.vertical != vertical || !(stem.counterGroups >> group & 1)) continue;
          values.insert(values.end(), {stem.edge - farEdge, stem.width});
          farEdge = stem.edge + stem.width;
        }
        // A group without stems in this direction is not counted.
        if (values.size() == start) continue;
        values[groupCount] += kFixedOne;
        // A group's only stem at 10 with width 20 becomes 30 -20. Widths that are negative already
        // stay as they are.
        if (Value& width = values.back(); width[0] > 0) {
          values[values.size() - 2] += width;
          width = -width;
        }
      }
    }
    return values;
  }

  // The values are passed in pieces, from their end.
  void WriteCounters() {
    if (counterGroups_ == 0 || !HasCounterControl()) return;
    const Vector<Value> values = CounterValues();
    for (size_t end = values.size(); end > 0;) {
      const size_t count = std::min(end, kCounterValuesPerCall);
      end -= count;
      for (size_t i = 0; i < count; ++i) EmitNumber(values[end + i]);
      // The piece that holds the first values comes last, and its call closes the list. With 26
      // values and 22 to a call, the last 22 go first and then the 4 before them.
      PutOtherSubrCall(*out_, count, end > 0 ? OtherSubr::CountersToFollow : OtherSubr::Counters);
    }
  }

  // Output

  void EmitNumber(const Value& value) {
    PutType1Number(*out_, value[0]);
    if (!value.IsBlended()) return;
    // The blend subroutine takes the first master's value, then the difference of each other
    // master from it.
    const Value differences = value - value[0];
    for (size_t master = 1; master < std::min(font_.Masters(), kLanes); ++master)
      PutType1Number(*out_, differences[master]);
    PutCall(*out_, kBlendSubr);
  }

  template <typename... Operands>
  void Emit(CharOp op, const Operands&... operands) {
    (EmitNumber(operands), ...);
    PutOperator(*out_, op);
  }

  ConversionContext& context_;
  const SourceFont& font_;
  const SourceFontDict& dict_;
  const bool isGlyph_;  // else a subroutine, which has no width
  Bytes* out_;
  const std::optional<Fixed> advance_;

  Value stack_[kStackLimit];
  size_t count_ = 0;
  std::optional<Type2Calculator> calculator_;  // made when a glyph first computes
  size_t steps_ = 0;
  bool widthPending_ = true;
  Path path_ = Path::NoPoint;
  Point point_;
  AccentCodes accents_;

  Stem stems_[kMaxStems];
  size_t stemCount_ = 0;
  int counterGroups_ = 0;
  bool hintsWritten_ = false;
  // Once set, a new hint mask has to replace hints and not just add them.
  bool anyStemWritten_ = false;
};

AccentCodes Convert(ConversionContext& context, const SourceFontDict& dict, ByteView code,
                    bool isGlyph, Bytes& out, std::optional<Fixed> advance = std::nullopt) {
  if (context.font.IsMultipleMaster())
    return Type2Converter<kMaxMasters>(context, dict, isGlyph, out, advance).Convert(code);
  return Type2Converter<1>(context, dict, isGlyph, out, advance).Convert(code);
}

}  // namespace

AccentCodes ConvertType2Glyph(ConversionContext& context, size_t glyph, Bytes& out) {
  const SourceFont& font = context.font;
  // A glyph with a program of its own bypasses the converter: only the form of its numbers
  // changes, and it reports no accent.
  if (const NamedMMGlyph* replacement =
          font.namedFont ? font.namedFont->FindGlyph(font.charset[glyph]) : nullptr) {
    ConvertType2Numbers(ByteView(replacement->Program()), out);
    return std::nullopt;
  }
  return Convert(context, font.dicts[font.DictNumberOf(glyph)], font.charStrings[glyph], true, out,
                 font.AdvanceInTable(glyph));
}

void ConvertType2Subr(ConversionContext& context, ByteView subr, Bytes& out) {
  Convert(context, context.font.dicts[0], subr, false, out);
  // Run stops at a return without writing it, so one is added here whether the source had it or
  // not.
  PutOperator(out, Return);
}

void ConvertType2Numbers(ByteView program, Bytes& out) {
  for (CharstringReader code(program); !code.AtEnd();) {
    if (code.AtType2Number()) {
      PutType1Number(out, code.Type2Number());
      continue;
    }
    const CharOp op = code.Operator();
    if (op != DotSection) PutOperator(out, op);
    // Whatever follows endchar is dropped. A program without one is converted to its end.
    if (op == EndChar) return;
  }
}

}  // namespace kerjet
