// The second pass over a glyph: picks the shortest Type 2 operator for each segment, and lets
// segments share an operator where the format allows it and the stack has room.

#include <algorithm>
#include <cstdlib>

#include "font_limits.h"
#include "glyph_record.h"

namespace kerjet {
namespace {

using enum CharOp;

// Writes a recorded glyph as Type 2 bytes. Generate sends the hints first, then walks the
// operators in order, turning absolute points back into steps. Lines and curves go through
// AddSegment, which leaves their operands on stack_ as a run that later segments may join; other
// operators go through Write, which ends the run first. Finish then encodes the stack, blending
// values that differ between masters, and puts the operator after it.
constexpr size_t kMaxPassedOperands = 13;

// The operator that takes turns with this one, or None.
CharOp Alternate(CharOp op) {
  return op == HLineTo     ? VLineTo
         : op == VLineTo   ? HLineTo
         : op == HVCurveTo ? VHCurveTo
         : op == VHCurveTo ? HVCurveTo
                           : None;
}

template <size_t kLanes>
class Type2Generator {
 public:
  // The initial hints count as already on, so a first replacement that equals them writes nothing.
  Type2Generator(GlyphRecord<kLanes>& glyph, Bytes& out)
      : glyph_(glyph), out_(out), lastMask_(glyph.initialMask) {}

  void Generate() {
    // With several lanes the width travels as the lowest operand, since it may need blending. With
    // one lane it isn't written here, and only its place on the stack is counted.
    if (glyph_.width && kLanes > 1) stack_[count_++] = *glyph_.width;
    reserved_ = glyph_.width && kLanes == 1;
    widthPending_ = glyph_.width.has_value();
    WriteHints();
    for (const PathOp& op : glyph_.ops) {
      switch (op.op) {
        case RMoveTo:
          WriteMove(op);
          break;
        case RLineTo:
          AddLine(Steps<1>(op)[0]);
          break;
        case RRCurveTo:
          AddCurve(Steps<3>(op));
          break;
        case Flex:
          WriteFlex(Steps<6>(op), glyph_.args[op.first + 12]);
          break;
        case HintMask:
          if (glyph_.masks[op.first] == lastMask_) {
            glyph_.Warn(GlyphWarning::RepeatedHints);
          } else {
            WriteMask(HintMask, glyph_.masks[op.first]);
          }
          break;
        case DotSection:
          // As the first operator, dotsection would get the width, but it takes no operands.
          if (!widthPending_) Write(DotSection, {});
          break;
        default:
          // Write doesn't ask Fits, so the number of operands is bounded before they are pushed.
          RequireOfCharstring(op.count <= kMaxPassedOperands);
          Write(op.op, std::span(glyph_.args).subspan(op.first, op.count));
      }
    }
  }

 private:
  using Value = MasterValues<kLanes>;
  using Point = MasterPoint<kLanes>;
  using Operands = std::span<const Value>;
  using Stem = StemHint<kLanes>;

  // The operand stack

  // While a value is blended, its differences and a count lie above it.
  bool Fits(Operands operands) const {
    const bool blended = std::ranges::any_of(operands, &Value::IsBlended);
    // One blended value needs masters - 1 differences and a count above it, which makes masters
    // more entries.
    return reserved_ + count_ + operands.size() + (blended ? glyph_.masters : 0) <=
           kType2StackLimit;
  }

  void Push(Operands operands) {
    for (const Value& operand : operands) stack_[count_++] = operand;
  }

  void FlushOperands() {
    for (size_t i = 0; i < count_;) {
      CffEncodeFixed(out_, stack_[i][0]);
      const size_t first = i++;
      if (!stack_[first].IsBlended()) continue;
      // Neighbouring blended values share one blend operator as long as it fits. Two values of
      // four masters at the bottom take 2 first values, 6 differences and the count, or 9 entries,
      // which is 0 + 2 * 4 + 1.
      for (; i < count_ && stack_[i].IsBlended() &&
             first + (i + 1 - first) * glyph_.masters < kType2StackLimit;
           ++i) {
        CffEncodeFixed(out_, stack_[i][0]);
      }
      for (size_t j = first; j < i; ++j) {
        // Differences are taken from the first master: 100 and 120 are written as 100 and later
        // 20.
        const Value differences = stack_[j] - stack_[j][0];
        for (size_t master = 1; master < std::min(glyph_.masters, kLanes); ++master)
          CffEncodeFixed(out_, differences[master]);
      }
      CffEncodeInt(out_, static_cast<int32_t>(i - first));
      PutOperator(out_, Blend);
    }
    // The width belongs to the first operator that is written, so its place is free from then on.
    count_ = reserved_ = 0;
    widthPending_ = false;
  }

  void Finish(CharOp op) {
    FlushOperands();
    PutOperator(out_, op);
    run_ = last_ = None;
  }

  void EndRun() {
    if (run_ != None) Finish(run_);
  }

  void Write(CharOp op, Operands operands) {
    // Operands of an unfinished run must leave the stack first, or this operator would take them
    // as its own.
    EndRun();
    Push(operands);
    Finish(op);
  }

  // Paths

  template <size_t kCount>
  std::array<Point, kCount> Steps(const PathOp& op) {
    std::array<Point, kCount> steps;
    for (size_t i = 0; i < kCount; ++i) {
      const Point point = {glyph_.args[op.first + 2 * i], glyph_.args[op.first + 2 * i + 1]};
      // point_ moves along with the points: from (100, 0), the points (110, 0) and (110, 20) give
      // the steps (10, 0) and (0, 20).
      steps[i] = point - std::exchange(point_, point);
    }
    return steps;
  }

  // A record ends with endchar or return, so a move has a next operator.
  void WriteMove(const PathOp& op) {
    const CharOp next = (&op)[1].op;
    // A dropped move doesn't touch point_, so the next step is counted from the last point really
    // written. Moves to (10, 0) and then (10, 5) from the origin become one move of 10 5.
    if (next == EndChar) return glyph_.Warn(GlyphWarning::MoveDiscarded);
    if (next == RMoveTo) return glyph_.Warn(GlyphWarning::MovesCollapsed);
    const Point d = Steps<1>(op)[0];
    if (d.x == 0) return Write(VMoveTo, {{d.y}});
    if (d.y == 0) return Write(HMoveTo, {{d.x}});
    Write(RMoveTo, {{d.x, d.y}});
  }

  void AddLine(const Point& d) {
    if (d.x == 0) return AddSegment(VLineTo, {{d.y}});
    if (d.y == 0) return AddSegment(HLineTo, {{d.x}});
    AddSegment(RLineTo, {{d.x, d.y}});
  }

  void AddCurve(const std::array<Point, 3>& steps) {
    const auto& [a, b, c] = steps;
    if (a.x == 0) {
      // A curve that starts along one axis and ends along the other needs four operands. If it
      // ends slanted, the off-axis part of the last step is added as the fifth operand.
      if (c.y == 0) return AddSegment(VHCurveTo, {{a.y, b.x, b.y, c.x}});
      if (c.x == 0) return AddSegment(VVCurveTo, {{a.y, b.x, b.y, c.y}});
      return AddSegment(VHCurveTo, {{a.y, b.x, b.y, c.x, c.y}});
    }
    if (a.y == 0) {
      if (c.x == 0) return AddSegment(HVCurveTo, {{a.x, b.x, b.y, c.y}});
      if (c.y == 0) return AddSegment(HHCurveTo, {{a.x, b.x, b.y, c.x}});
      return AddSegment(HVCurveTo, {{a.x, b.x, b.y, c.y, c.x}});
    }
    // Here the start is slanted, so the extra operand goes first, unlike in the alternating
    // operators.
    if (c.x == 0) return AddSegment(VVCurveTo, {{a.x, a.y, b.x, b.y, c.y}});
    if (c.y == 0) return AddSegment(HHCurveTo, {{a.y, a.x, b.x, b.y, c.x}});
    AddSegment(RRCurveTo, {{a.x, a.y, b.x, b.y, c.x, c.y}});
  }

  // A curve with five operands must be the first of a run of vvcurveto or hhcurveto, and the last
  // of one that alternates.
  void AddSegment(CharOp op, Operands operands) {
    // Ending the run also rules out the joining below, since run_ is then None.
    if (!Fits(operands)) EndRun();
    const bool slanted = operands.size() == 5;
    // A run of lines may close with one curve, and a run of curves with one line. The joint
    // operator ends the run, as nothing can follow that last segment.
    if ((run_ == RLineTo && op == RRCurveTo) || (run_ == RRCurveTo && op == RLineTo)) {
      Push(operands);
      return Finish(op == RRCurveTo ? RLineCurve : RCurveLine);
    }
    const bool alternates = Alternate(op) != None;
    // The run keeps the name of its first operator while last_ follows the segments. A horizontal,
    // a vertical and a horizontal line share one hlineto with three operands, but two horizontal
    // lines in a row need two operators.
    if (alternates ? last_ != Alternate(op) : last_ != op || slanted) EndRun();
    if (run_ == None) run_ = op;
    last_ = op;
    Push(operands);
    if (alternates && slanted) EndRun();
  }

  void WriteFlex(const std::array<Point, 6>& steps, const Value& depth) {
    const auto& [a, b, c, d, e, f] = steps;
    const Point fifth = a + b + c + d + e, end = fifth + f;
    const bool horizontal = end.y == 0;
    if (!horizontal && end.x != 0) {
      // The short forms need an end level with the start on one axis, because they leave out a
      // coordinate the reader derives from that. They also imply the standard depth, so another
      // depth needs the full operator.
      glyph_.Warn(GlyphWarning::SlantedFlex);
    } else if (depth == kStandardFlexDepth) {
      if (horizontal && c.y == 0 && d.y == 0) {
        if (a.y == 0 && f.y == 0) return Write(HFlex, {{a.x, b.x, b.y, c.x, d.x, e.x, f.x}});
        return Write(HFlex1, {{a.x, a.y, b.x, b.y, c.x, d.x, e.x, e.y, f.x}});
      }
      // flex1 tells the direction from the fifth point.
      bool evident = true;
      // The sum of the first five steps must be longer along x exactly when the flex is
      // horizontal, in every lane. With (40, 5) the reader takes the last operand as x, which is
      // right only if the flex ends at its starting height.
      for (size_t i = 0; i < kLanes; ++i)
        evident &= (std::abs(int64_t{fifth.x[i]}) > std::abs(int64_t{fifth.y[i]})) == horizontal;
      if (evident)
        return Write(Flex1,
                     {{a.x, a.y, b.x, b.y, c.x, c.y, d.x, d.y, e.x, e.y, horizontal ? f.x : f.y}});
      glyph_.Warn(GlyphWarning::SuspectFlex);
    }
    Write(Flex, {{a.x, a.y, b.x, b.y, c.x, c.y, d.x, d.y, e.x, e.y, f.x, f.y, depth}});
  }

  // Hints

  void WriteHints() {
    if (glyph_.stems.empty()) {
      if (glyph_.ops.size() > 2) glyph_.Warn(GlyphWarning::Unhinted);
      return;
    }
    StemMask stem3;
    for (const Stem& stem : glyph_.stems) stem3[stem.id] = stem.stem3;
    // Counters from stem3 hints go before those of the OtherSubrs, which are not read if there are
    // any.
    const Vector<StemMask> counterMasks = stem3.any() ? Vector<StemMask>{stem3} : CounterMasks();
    const bool initialIncomplete = glyph_.initialMask.count() != glyph_.stems.size();

    Value farEdge = 0;
    for (const Stem& stem : glyph_.stems) {
      const CharOp op = glyph_.hintReplacement ? (stem.vertical ? VStemHM : HStemHM)
                                               : (stem.vertical ? VStem : HStem);
      // Recorded stems count from the side bearing, while Type 2 stems count from the origin.
      const Value edge = stem.edge + (stem.vertical ? glyph_.sideBearing.x : glyph_.sideBearing.y);
      // A stem is given by its distance from the far edge of the one before. Stems at 0 and 700,
      // both 20 wide, are written as 0 20 680 20, and a new operator counts from 0 again.
      if (op != run_ || !Fits({{edge - farEdge, stem.width}})) {
        EndRun();
        farEdge = 0;
      }
      Push({{edge - farEdge, stem.width}});
      farEdge = edge + stem.width;
      run_ = op;
    }
    // A mask implies the operator of the vertical stems before it.
    if (glyph_.stems.back().vertical && (initialIncomplete || !counterMasks.empty())) run_ = None;
    for (const StemMask& mask : counterMasks) WriteMask(CntrMask, mask);
    if (initialIncomplete) WriteMask(HintMask, glyph_.initialMask);
    EndRun();
  }

  void WriteMask(CharOp op, const StemMask& mask) {
    // Any stems left on the stack are written just before the mask operator, which takes them in.
    Write(op, {});
    for (size_t i = 0; i < glyph_.stems.size(); ++i) {
      // Bits follow the sorted order of the stems, highest bit first, and unused bits stay 0. The
      // third stem is 0x20, and the ninth starts a new byte.
      if (i % 8 == 0) out_.push_back(0);
      if (mask[glyph_.stems[i].id]) out_.back() |= 0x80 >> i % 8;
    }
    if (op == HintMask) lastMask_ = mask;
  }

  // Counter control gives, for each direction, the number of groups and then their stems, each
  // counted from the one before; a negative width ends a group. A mask joins a group of each
  // direction.
  Vector<StemMask> CounterMasks() try {
    Vector<StemMask> masks;
    Vector<Value>& values = glyph_.counters;
    if (values.empty()) return masks;
    const auto take = [&] {
      RequireOfCharstring(!values.empty());
      const Value value = values.back();
      values.pop_back();
      return value;
    };
    for (bool vertical : {false, true}) {
      // A wrong count can't loop on, because take throws as soon as the values run out.
      const size_t groups = take().Integer();
      for (size_t group = 0; group < groups; ++group) {
        if (group == masks.size()) masks.emplace_back();
        Value farEdge = 0;
        for (bool last = false; !last;) {
          const Value edge = farEdge + take();
          farEdge = edge + take();
          // For 100 20 80 -30, the first stem runs from 100 to 120. The second goes from 200 back
          // to 170, so it ends the group and its edges are swapped for the search.
          last = farEdge[0] < edge[0];
          if (const Stem* stem =
                  NearestStem(vertical, last ? farEdge : edge, last ? edge : farEdge))
            masks[group].set(stem->id);
        }
      }
    }
    return masks;
  } catch (const BadCharstring&) {
    return {};  // a malformed hint doesn't spoil the glyph
  }

  const Stem* NearestStem(bool vertical, const Value& low, const Value& high) const {
    const Stem* nearest = nullptr;
    int64_t least = INT64_MAX;
    for (const Stem& stem : glyph_.stems) {
      int64_t distance = 0;
      for (size_t i = 0; i < std::min(glyph_.masters, kLanes); ++i) {
        distance += std::abs(int64_t{stem.edge[i]} - low[i]) +
                    std::abs(int64_t{stem.edge[i]} + stem.width[i] - high[i]);
      }
      // The distance sums the errors of both edges over the masters, in 64 bits so the sums don't
      // overflow. On a tie the earlier stem stays, and the result is null if the direction has no
      // stems.
      if (stem.vertical != vertical || distance >= least) continue;
      least = distance;
      nearest = &stem;
    }
    return nearest;
  }

  // Not const, because reading the counters uses them up and warnings are noted in it.
  GlyphRecord<kLanes>& glyph_;
  Bytes& out_;
  Value stack_[kType2StackLimit];
  size_t count_ = 0;
  size_t reserved_ = 0;  // for the width
  bool widthPending_ = false;
  CharOp run_ = None;   // the operator that the operands on the stack wait for
  CharOp last_ = None;  // that of the run's last segment
  Point point_;
  StemMask lastMask_;  // the hints that are on
};

}  // namespace

template <size_t kLanes>
void GenerateType2(GlyphRecord<kLanes>& glyph, Bytes& out) {
  Type2Generator<kLanes>(glyph, out).Generate();
}

template void GenerateType2(GlyphRecord<1>&, Bytes&);
template void GenerateType2(GlyphRecord<kMaxMasters>&, Bytes&);

}  // namespace kerjet
