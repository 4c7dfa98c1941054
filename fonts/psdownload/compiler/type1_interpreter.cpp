// The first pass over a glyph: runs its Type 1 charstring through Subrs, OtherSubrs, flex and hint
// replacement, and records stems and path. Operators that can't be evaluated here, above all the
// arithmetic of design programs, are recorded as their Type 2 equivalents.

#include <algorithm>

#include "font_limits.h"
#include "glyph_record.h"

namespace kerjet {
namespace {

using enum CharOp;

// Larger integers don't fit 16.16 numbers; they may only be divided.
constexpr int32_t kLargestPlainInteger = 32000;
// Seven moves, then the depth and the end point.
constexpr size_t kFlexOperands = 17;

// Runs one Type 1 charstring and fills a GlyphRecord for the second pass. Run reads numbers onto
// stack_ and hands operators to Execute, which records path points, collects hints or does
// arithmetic on the values of all masters at once. Whatever can't be computed here leaves through
// PassThrough, which empties the stack. Paths go through RecordPath and NoteOperator, where
// pending hint masks, dotsection and missing moves are put in front of the next operator. One
// object serves one charstring, since none of its state is reset.
template <size_t kLanes>
class Type1Interpreter {
 public:
  Type1Interpreter(const IndexBuilder& subrs, GlyphRecord<kLanes>& glyph)
      : subrs_(subrs), glyph_(glyph) {}

  // The record is made to end with an operator that closes it, because the second pass looks at
  // the operator after a move. Only a subroutine that ran to its own return ends with Return; a
  // glyph gets EndChar, unless Run has recorded one already.
  void Interpret(platform::ByteView charstring, bool isGlyph) {
    const bool returned = Run(charstring, 0);
    if (glyph_.ops.empty() || glyph_.ops.back().op != EndChar)
      Record(returned && !isGlyph ? Return : EndChar, {});
  }

 private:
  using Value = MasterValues<kLanes>;
  using Point = MasterPoint<kLanes>;

  // True at a return, false when the glyph has ended.
  bool Run(platform::ByteView charstring, int depth) {
    for (CharstringReader code(charstring); !code.AtEnd();) {
      // Counted over all nested calls. The depth limit alone wouldn't bound the work, as
      // subroutines that call others several times multiply it.
      RequireOfCharstring(++steps_ <= kMaxCharstringSteps);
      if (code.AtType1Number()) {
        const int32_t number = code.Type1Number();
        const bool big = number < -kLargestPlainInteger || number > kLargestPlainInteger;
        // The largest plain integer still fits: 32000 * 65536 is 2097152000, below 2^31. A bigger
        // number is kept unscaled and marked, so that Divide can tell the two forms apart.
        Push(big ? number : number * kFixedOne, big);
        continue;
      }
      switch (const CharOp op = code.Operator()) {
        case CallSubr: {
          // A negative number turns into a huge size_t here and so fails the test against the
          // count of subroutines.
          const size_t subr = PopInteger();
          RequireOfCharstring(depth < kMaxSubroutineDepth && subr < subrs_.Count() &&
                              !subrs_[subr].Empty());
          // The end of the glyph inside a subroutine must stop the callers too, so false is handed
          // up through every level.
          if (!Run(subrs_[subr], depth + 1)) return false;
          break;
        }
        case Return:
          return true;
        case EndChar:
          // Lets a pending hint mask out before the end; a dotsection just before endchar is
          // dropped instead.
          NoteOperator(EndChar);
          Record(EndChar, {});
          return false;
        case Seac: {
          const Value* s = Operands(5);
          // Type 2 has no seac, but its endchar takes four operands for an accented character. The
          // accent's offset is changed to count from the origin: with a side bearing of 30, s[0]
          // of 50 and s[1] of 200, it becomes 200 + 30 - 50 = 180.
          Record(EndChar, {{s[1] + glyph_.sideBearing.x - s[0], s[2], s[3], s[4]}});
          return false;
        }
        default:
          Execute(op);
      }
    }
    return false;
  }

  void Push(const Value& value, bool big = false) {
    RequireOfCharstring(count_ < kType2StackLimit);
    big_[count_] = big;
    stack_[count_++] = value;
  }

  int32_t PopInteger() {
    RequireOfCharstring(count_ > 0);
    return stack_[--count_].Integer();
  }

  // Clears the stack, whose bottom stays readable.
  const Value* Operands(size_t needed) {
    // The count is cleared even if the test fails. Operands are read from the bottom, so surplus
    // ones on top are ignored, and they must be used before the next Push overwrites them.
    RequireOfCharstring(std::exchange(count_, 0) >= needed);
    return stack_;
  }

  void Execute(CharOp op) {
    const Value* s = stack_;
    switch (op) {
      case HStem:
      case VStem:
      case HStem3:
      case VStem3:
        return RecordStems(op == VStem || op == VStem3, op == HStem3 || op == VStem3);
      case RMoveTo:
      case HMoveTo:
      case VMoveTo:
        // Inside a flex the moves are only control points, so they must not reach the record as
        // moves.
        if (inFlex_) return CollectFlexMove(op);
        [[fallthrough]];
      case MoveTo:
        Operands(op == HMoveTo || op == VMoveTo ? 1 : 2);
        return RecordPath(RMoveTo, {op == HMoveTo   ? Point{s[0], 0}
                                    : op == VMoveTo ? Point{0, s[0]}
                                                    : Point{s[0], s[1]}});
      case RLineTo:
        Operands(2);
        return RecordPath(RLineTo, {{s[0], s[1]}});
      case HLineTo:
        Operands(1);
        return RecordPath(RLineTo, {{s[0], 0}});
      case VLineTo:
        Operands(1);
        return RecordPath(RLineTo, {{0, s[0]}});
      case RRCurveTo:
        Operands(6);
        return RecordPath(RRCurveTo, {{s[0], s[1]}, {s[2], s[3]}, {s[4], s[5]}});
      case VHCurveTo:
        Operands(4);
        return RecordPath(RRCurveTo, {{0, s[0]}, {s[1], s[2]}, {s[3], 0}});
      case HVCurveTo:
        Operands(4);
        return RecordPath(RRCurveTo, {{s[0], 0}, {s[1], s[2]}, {0, s[3]}});
      case ClosePath:
      case DotSection:
        return NoteOperator(op);
      case Hsbw:
        Operands(2);
        return SetMetrics({s[0], 0}, s[1]);
      case Sbw:
        Operands(4);  // of which Type 2 can't hold the last, a vertical width
        return SetMetrics({s[0], s[1]}, s[2]);
      case SetCurrentPoint:
        // After a flex, EndFlex has already set the point and emptied the stack, so the operator
        // only closes the flex.
        if (std::exchange(inFlex_, false)) return;
        glyph_.Warn(GlyphWarning::StraySetCurrentPoint);
        Operands(2);
        point_ = {s[0], s[1]};
        return;
      case Div:
      case Div2:
        return Divide();
      case Dup:
        return Duplicate();
      case Pop:
        return;  // the results of OtherSubrs never leave the stack
      case CallOtherSubr:
        return RunOtherSubr();
      case Roll:
        // The entry below the top is the number of elements to roll, which can't be negative.
        RequireOfCharstring(count_ >= 2 && s[count_ - 2][0] >= 0);
        return PassThrough(op);
      case And:
      case Or:
      case Not:
      case Store:
      case Abs:
      case Add:
      case Sub:
      case Load:
      case Neg:
      case Eq:
      case Drop:
      case Put:
      case Get:
      case IfElse:
      case Random:
      case Mul:
      case Sqrt:
      case Exch:
      case Index:
        return PassThrough(op);
      case Compose:
        throw BadCharstring{"unsupported operator [compose]"};
      case CurveTo:
        throw BadCharstring{"unsupported operator [curveto]"};
      case SetWeightVector:
        throw BadCharstring{"unsupported operator [setwv]"};
      default:
        throw BadCharstring();
    }
  }

  void RunOtherSubr() {
    // The OtherSubr's number is on top, with its argument count below. The arguments themselves
    // stay where they are, and results replace them in place, which is why Pop has nothing to do.
    const auto subr = static_cast<OtherSubr>(PopInteger());
    const size_t arguments = PopInteger();
    switch (subr) {
      case OtherSubr::FlexEnd:
        return EndFlex();
      case OtherSubr::FlexStart:
        inFlex_ = true;
        return;
      case OtherSubr::FlexPoint:
        return;
      case OtherSubr::ReplaceHints:
        return ReplaceHints();
      case OtherSubr::CountersToFollow:
        if (arguments != kCounterValuesPerCall) glyph_.Warn(GlyphWarning::CounterCount);
        [[fallthrough]];
      case OtherSubr::Counters:
        // The arguments must be the whole stack, otherwise they are all discarded. They are stored
        // top first, so that CounterMasks, which takes from the back, meets the last call's first
        // argument first.
        if (arguments != count_) count_ = 0;
        while (count_ > 0) glyph_.counters.push_back(stack_[--count_]);
        return;
      case OtherSubr::Blend1:
        return BlendTop(1);
      case OtherSubr::Blend2:
        return BlendTop(2);
      case OtherSubr::Blend3:
        return BlendTop(3);
      case OtherSubr::Blend4:
        return BlendTop(4);
      case OtherSubr::Blend6:
        return BlendTop(6);
      case OtherSubr::StoreWeights: {
        // Becomes a Load with three operands: the register, the place and the number of masters.
        // They are pushed as fixed numbers because entries of the stack are 16.16 unless marked
        // big.
        const int32_t place = PopInteger();
        for (int32_t operand :
             {int32_t{kWeightRegister}, place, static_cast<int32_t>(glyph_.masters)})
          Push(IntToFixed(operand));
        return PassThrough(Load);
      }
      case OtherSubr::Div:
        return Divide();
      case OtherSubr::Dup:
        return Duplicate();
      default:
        RequireOfCharstring(OperatorForOtherSubr(subr) != None);
        PassThrough(OperatorForOtherSubr(subr));
    }
  }

  void SetMetrics(const Point& sideBearing, const Value& width) {
    // Path steps are added to point_, so the outline starts at the side bearing and the recorded
    // points are absolute.
    glyph_.sideBearing = point_ = sideBearing;
    glyph_.width = width;
  }

  // Arithmetic

  void Divide() {
    // Operands may be missing because an operator passed through earlier took them along, and its
    // result exists only when the charstring runs. The division must then be left to that time as
    // well.
    if (count_ < 2) return PassThrough(Div);
    const auto real = [&](size_t entry, size_t lane) {
      return big_[entry] ? stack_[entry][lane] : FixedToDouble(stack_[entry][lane]);
    };
    count_ -= 2;
    Value quotient;
    for (size_t lane = 0; lane < kLanes; ++lane) {
      RequireOfCharstring(stack_[count_ + 1][lane] != 0);
      // Brings marked and fixed entries to the same scale first. A big 100000 over an ordinary 50
      // gives 2000, which is pushed as a normal 16.16 number.
      quotient[lane] = FloatToFixed(real(count_, lane) / real(count_ + 1, lane));
    }
    Push(quotient);
  }

  void Duplicate() { count_ == 0 ? PassThrough(Dup) : Push(stack_[count_ - 1], big_[count_ - 1]); }

  void BlendTop(size_t results) {
    // Each result needs one operand per master: two results with four masters take eight entries
    // and leave two.
    RequireOfCharstring(results * glyph_.masters <= count_);
    count_ -= results * glyph_.masters;
    ResolveBlend(stack_ + count_, results, glyph_.masters);
    count_ += results;
  }

  // Takes the whole stack, not just what the operator needs, so that the entries below keep their
  // order ahead of the result.
  void PassThrough(CharOp op) { Record(op, {stack_, std::exchange(count_, 0)}); }

  // Paths

  void Record(CharOp op, std::span<const Value> operands) {
    // The operands are named by their index in args, not by a pointer, as args moves when it
    // grows.
    glyph_.ops.push_back({op, glyph_.args.size(), operands.size()});
    glyph_.args.insert(glyph_.args.end(), operands.begin(), operands.end());
  }

  // Records what must come before a path operator.
  void NoteOperator(CharOp op) {
    // For a HintMask the index points into masks, not args. A new mask takes the place of a
    // dotsection that was waiting to be recorded.
    if (std::exchange(maskPending_, false)) {
      glyph_.ops.push_back({HintMask, glyph_.masks.size(), 0});
      glyph_.masks.push_back(std::exchange(pendingMask_, {}));
    } else if (lastOp_ == DotSection && op != EndChar) {
      Record(DotSection, {});
    }
    const bool draws = op == RLineTo || op == RRCurveTo || op == Flex;
    // Drawing needs an open path. At the start, and after a closepath, a move to the current point
    // is put in if the font has none.
    if (draws && needMove_) {
      glyph_.Warn(GlyphWarning::MoveInserted);
      Record(RMoveTo, {{point_.x, point_.y}});
    }
    if (draws || op == RMoveTo || op == ClosePath) needMove_ = op == ClosePath;
    lastOp_ = op;
  }

  void RecordPath(CharOp op, std::initializer_list<Point> steps) {
    // Must come before the operator is recorded and point_ changes, since it may insert a move to
    // the old point. Steps are then stored as absolute points: from (100, 0), steps (10, 0) and
    // (0, 20) give 110 0 110 20.
    NoteOperator(op);
    glyph_.ops.push_back({op, glyph_.args.size(), 2 * steps.size()});
    for (const Point& step : steps) {
      point_ = point_ + step;
      glyph_.args.push_back(point_.x);
      glyph_.args.push_back(point_.y);
    }
  }

  // The moves of a flex pile up on the stack, each as a pair.
  void CollectFlexMove(CharOp op) {
    RequireOfCharstring(count_ >= (op == RMoveTo ? 2 : 1));
    if (op == RMoveTo) return;
    // Fills in the missing coordinate: hmoveto leaves dx 0, and vmoveto leaves 0 dy after the
    // swap. Seven moves thus make the first 14 of the operands EndFlex expects.
    Push(0);
    if (op == VMoveTo) std::swap(stack_[count_ - 2], stack_[count_ - 1]);
  }

  void EndFlex() {
    const Value* s = Operands(kFlexOperands);
    // The first move only reaches the reference point, so it is added to the second to give the
    // first control point relative to the start of the curve.
    RecordPath(Flex, {{s[0] + s[2], s[1] + s[3]},
                      {s[4], s[5]},
                      {s[6], s[7]},
                      {s[8], s[9]},
                      {s[10], s[11]},
                      {s[12], s[13]}});
    // The depth follows the six points as the 13th value, at the place where Type2Generator reads
    // it, so the operator's count must grow with it.
    glyph_.args.push_back(s[14]);
    ++glyph_.ops.back().count;
    const Point end = {s[15], s[16]};
    if (point_ != end) glyph_.Warn(GlyphWarning::InconsistentFlex);
    point_ = end;
  }

  // Hints

  void ReplaceHints() {
    // The mask is only begun here. Stems that follow are set in it until the next path operator
    // records it, and a second replacement before that starts it afresh.
    if (std::exchange(maskPending_, true)) glyph_.Warn(GlyphWarning::ConsecutiveHints);
    glyph_.hintReplacement = true;
    pendingMask_.reset();
  }

  void RecordStems(bool vertical, bool stem3) {
    // A malformed hint doesn't spoil the glyph: an odd operand is left out, as on the screen.
    const size_t count = std::exchange(count_, 0);
    if (count < 2) return;
    // Stems after the path has begun replace the first ones.
    if (!glyph_.hintReplacement && glyph_.ops.size() > 1) ReplaceHints();
    auto& stems = glyph_.stems;
    // With five operands the bottom one is skipped, and entries 1 and 2, then 3 and 4, make the
    // stems.
    for (size_t i = count % 2; i < count; i += 2) {
      StemHint<kLanes> stem = {vertical, stack_[i], stack_[i + 1], stem3,
                               static_cast<uint8_t>(stems.size())};
      // Goes before the search, because it may change the edge and width that the order depends
      // on.
      CheckWidth(stem);
      auto place =
          std::ranges::lower_bound(stems, stem.Order(), std::less(), &StemHint<kLanes>::Order);
      // The list stays sorted and free of duplicates, while a stem's id is its rank of arrival.
      // Masks use the id, so they remain right when later stems are inserted in front.
      if (place == stems.end() || place->Order() != stem.Order()) {
        if (stems.size() == kMaxType2Stems) return;
        place = stems.insert(place, stem);
      } else if (place->stem3 != stem3) {
        glyph_.Warn(GlyphWarning::Stem3Conflict);
        place->stem3 = true;
      }
      (glyph_.hintReplacement ? pendingMask_ : glyph_.initialMask).set(place->id);
    }
  }

  // The widths -20 and -21 mark single edges.
  void CheckWidth(StemHint<kLanes>& stem) {
    const auto isBad = [](Fixed width) {
      return width < 0 && width != -20 * kFixedOne && width != -21 * kFixedOne;
    };
    if (std::ranges::none_of(stem.width.lanes, isBad)) return;
    if (glyph_.masters > 1) return glyph_.Warn(GlyphWarning::NegativeStemKept);
    glyph_.Warn(GlyphWarning::NegativeStemFixed);
    // The edge must move before the sign is turned: edge 100 with width -30 becomes edge 70 with
    // width 30.
    stem.edge += stem.width;
    stem.width = -stem.width;
  }

  const IndexBuilder& subrs_;
  GlyphRecord<kLanes>& glyph_;
  Value stack_[kType2StackLimit];
  bool big_[kType2StackLimit];  // the entry is a plain integer
  size_t count_ = 0;
  size_t steps_ = 0;
  Point point_;
  // Set by NoteOperator only; operators that pass through don't change it.
  CharOp lastOp_ = None;
  bool needMove_ = true;
  bool inFlex_ = false;
  bool maskPending_ = false;
  StemMask pendingMask_;
};

}  // namespace

template <size_t kLanes>
void InterpretCharstring(platform::ByteView charstring, const IndexBuilder& subrs, bool isGlyph,
                         GlyphRecord<kLanes>& glyph) {
  Type1Interpreter<kLanes>(subrs, glyph).Interpret(charstring, isGlyph);
}

// The template is defined in this source file, so these are the only lane counts callers can link
// to: one for plain fonts, and kMaxMasters for fonts with several masters.
template void InterpretCharstring(platform::ByteView, const IndexBuilder&, bool, GlyphRecord<1>&);
template void InterpretCharstring(platform::ByteView, const IndexBuilder&, bool,
                                  GlyphRecord<kMaxMasters>&);

}  // namespace kerjet
