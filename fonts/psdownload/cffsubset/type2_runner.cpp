#include "type2_runner.h"

#include <algorithm>
#include <cmath>

namespace kerjet {
namespace {

using enum CharOp;
using platform::ByteView;

constexpr int kMaxSubrDepth = 10;
constexpr double kFlexDepth = 50;

void Require(bool condition) {
  if (!condition) throw platform::DamagedData();
}

// The operands of the flex operator that draws the same as one of its short forms.
Vector<double> FullFlex(CharOp op, const Vector<double>& s) {
  Require(s.size() == (op == HFlex ? 7 : op == HFlex1 ? 9 : 11));
  if (op == HFlex) return {s[0], 0, s[1], s[2], s[3], 0, s[4], 0, s[5], -s[2], s[6], 0, kFlexDepth};
  if (op == HFlex1) {
    return {s[0],      s[1], s[2], s[3], s[4], 0, s[5], 0, s[6], s[7], s[8], -(s[1] + s[3] + s[7]),
            kFlexDepth};
  }
  const double dx = s[0] + s[2] + s[4] + s[6] + s[8], dy = s[1] + s[3] + s[5] + s[7] + s[9];
  const bool wide = std::abs(dx) > std::abs(dy);
  Vector<double> full(s.begin(), s.end() - 1);
  full.insert(full.end(), {wide ? s[10] : -dx, wide ? -dy : s[10], kFlexDepth});
  return full;
}

}  // namespace

FlatGlyph Type2Runner::CFFBuilderRunCharstring(ByteView code, SubrSet& localSubrs,
                                               SegmentList* segments) {
  localSubrs_ = &localSubrs;
  glyph_ = {};
  stack_.clear();
  x_ = y_ = 0;
  steps_ = 0;
  Run(code, segments, false, 0);
  return std::move(glyph_);
}

void Type2Runner::SetDesign(size_t masters, size_t transientSize,
                            std::span<const double> userDesign, ByteView ndv, ByteView cdv) {
  Require(masters >= 1 && masters <= kRegisterSize && userDesign.size() <= kRegisterSize &&
          transientSize <= UINT16_MAX);
  masters_ = masters;
  transient_.resize(std::max(transientSize, transient_.size()));
  std::ranges::copy(userDesign, registers_[kUserDesignRegister].begin());
  SubrSet none;
  for (ByteView program : {ndv, cdv}) CFFBuilderRunCharstring(program, none, nullptr);
}

// True when the glyph has ended.
bool Type2Runner::Run(ByteView code, SegmentList* segments, bool inGlobal, int depth) {
  CharstringReader reader(code);
  constexpr size_t kNone = SIZE_MAX;
  size_t start = 0;
  size_t literal = kNone;  // where the number before this operator begins
  const auto endSegment = [&](size_t end) {
    return segments ? &segments->emplace_back(code.Slice(start, end - start), nullptr) : nullptr;
  };
  for (;;) {
    Require(++steps_ <= kMaxCharstringSteps);
    const size_t at = reader.Position();
    if (!reader.AtEnd() && reader.AtType2Number()) {
      Push(reader.Type2Number() / double{kFixedOne});
      literal = at;
      continue;
    }
    const CharOp op = reader.AtEnd() ? Return : reader.Operator();
    if (op == Return) {
      endSegment(at);
      return false;
    }
    if (op == CharOp::CallSubr || op == CallGSubr) {
      hasComputedCalls |= literal == kNone;
      globalsCallLocals |= inGlobal && op != CallGSubr;
      if (CallSubr(op == CallGSubr, endSegment(std::min(literal, at)), depth)) return true;
      start = reader.Position();
    } else {
      Draw(op, reader);
    }
    literal = kNone;
    if (op == EndChar) {
      endSegment(reader.Position());
      return true;
    }
  }
}

bool Type2Runner::CallSubr(bool global, CodeSegment* segment, int depth) {
  Require(depth < kMaxSubrDepth);
  SubrSet& set = global ? globalSubrs_ : *localSubrs_;
  Push(Pop() + set.source.Bias());
  const auto number = static_cast<uint32_t>(PopBelow(set.source.Count()));
  if (segment) segment->callee = &set.used[number];
  if (!segment || segment->callee->calls++ != 0)
    return Run(set.source[number], nullptr, global, depth + 1);
  UsedSubr& subr = *segment->callee;
  subr.global = global;
  subr.returns = !Run(set.source[number], &subr.segments, global, depth + 1);
  // What a call ran may differ from what was noted at the first one, so check the notes themselves.
  int below = 0;
  for (const CodeSegment& part : subr.segments) {
    if (!part.callee) continue;
    Require(part.callee->levels != 0 && part.callee->levels < kMaxSubrDepth);
    below = std::max(below, part.callee->levels);
  }
  subr.levels = below + 1;
  return !subr.returns;
}

void Type2Runner::TakeWidth(bool present) {
  if (!present || glyph_.width || !glyph_.stems.empty() || !glyph_.commands.empty()) return;
  glyph_.width = stack_[0];
  stack_.erase(stack_.begin());
}

void Type2Runner::AddStems(bool vertical) {
  TakeWidth(stack_.size() % 2 != 0);
  double edge = 0;
  for (size_t i = 0; i + 1 < stack_.size(); i += 2) {
    const double from = edge + stack_[i];
    edge = from + stack_[i + 1];
    glyph_.stems.push_back({vertical, from, edge});
  }
  Require(glyph_.stems.size() <= FlatGlyph::kMaxStems);
}

void Type2Runner::AddPath(CharOp op) {
  const size_t steps = stack_.size() - (op == Flex);
  for (size_t i = 0; i < steps; ++i) (IsStepInX(op, i, steps) ? x_ : y_) += stack_[i];
  glyph_.commands.push_back({op, stack_});
}

void Type2Runner::Draw(CharOp op, CharstringReader& reader) {
  switch (op) {
    case HStem:
    case HStemHM:
    case VStem:
    case VStemHM:
      AddStems(op == VStem || op == VStemHM);
      break;
    case HintMask:
    case CntrMask: {
      AddStems(true);
      const ByteView bytes = reader.Take((glyph_.stems.size() + 7) / 8);
      glyph_.commands.push_back({op});
      for (size_t i = 0; i < glyph_.stems.size(); ++i)
        glyph_.commands.back().mask[i] = bytes.U8(i / 8) & 0x80 >> i % 8;
      break;
    }
    case RMoveTo:
    case HMoveTo:
    case VMoveTo:
      TakeWidth(stack_.size() > (op == RMoveTo ? 2 : 1));
      if (op != HMoveTo) y_ += Pop();
      if (op != VMoveTo) x_ += Pop();
      glyph_.commands.push_back({RMoveTo, {x_, y_}});
      break;
    case HFlex:
    case HFlex1:
    case Flex1:
      stack_ = FullFlex(op, stack_);
      [[fallthrough]];
    case Flex:
      Require(stack_.size() == 13);
      AddPath(Flex);
      break;
    case RLineTo:
    case HLineTo:
    case VLineTo:
    case RRCurveTo:
    case RCurveLine:
    case RLineCurve:
    case VVCurveTo:
    case HHCurveTo:
    case VHCurveTo:
    case HVCurveTo:
      AddPath(op);
      break;
    case EndChar:
      TakeWidth(stack_.size() % 2 != 0);
      if (stack_.size() == 4) {
        const auto accent = static_cast<uint32_t>(PopBelow(256));
        const auto base = static_cast<uint32_t>(PopBelow(256));
        glyph_.accented = {stack_[0], stack_[1], base, accent};
      }
      break;
    case DotSection:
      break;
    default:
      return Compute(op);
  }
  stack_.clear();
}

void Type2Runner::Compute(CharOp op) {
  const auto binary = [&](auto operation) {
    const double b = Pop(), a = Pop();
    Push(operation(a, b));
  };
  switch (op) {
    case And:
      return binary([](double a, double b) { return a != 0 && b != 0; });
    case Or:
      return binary([](double a, double b) { return a != 0 || b != 0; });
    case Eq:
      return binary(std::equal_to());
    case Add:
      return binary(std::plus());
    case Sub:
      return binary(std::minus());
    case Mul:
      return binary(std::multiplies());
    case Div:
      return binary([](double a, double b) {
        Require(b != 0);
        return a / b;
      });
    case Not:
      return Push(Pop() == 0);
    case Abs:
      return Push(std::abs(Pop()));
    case Neg:
      return Push(-Pop());
    case Sqrt:
      return Push(std::sqrt(std::max(Pop(), 0.0)));
    case Random:
      return Push(static_cast<double>(random_() % kFixedOne + 1) / kFixedOne);
    case Drop:
      Pop();
      return;
    case Get:
      return Push(transient_[PopBelow(transient_.size())]);
    case Put: {
      const size_t index = PopBelow(transient_.size());
      transient_[index] = Pop();
      return;
    }
    case IfElse: {
      const double c2 = Pop(), c1 = Pop();
      return binary([&](double r1, double r2) { return c1 > c2 ? r2 : r1; });
    }
    case Dup:
    case Index: {
      Push(op == Dup ? 0 : std::max(Pop(), 0.0));
      const size_t below = PopBelow(stack_.size() - 1);
      return Push(stack_[stack_.size() - 1 - below]);
    }
    case Exch:
      Require(stack_.size() >= 2);
      return std::iter_swap(stack_.end() - 1, stack_.end() - 2);
    case Roll: {
      const long shift = std::lround(Pop());
      const auto count = static_cast<long>(PopBelow(stack_.size()));
      if (count != 0)
        std::rotate(stack_.end() - count, stack_.end() - (shift % count + count) % count,
                    stack_.end());
      return;
    }
    case Store:
    case Load: {
      const size_t count = PopBelow(kRegisterSize + 1);
      double* transient = transient_.data() + PopBelow(transient_.size() - count + 1);
      const size_t first = op == Store ? PopBelow(kRegisterSize - count + 1) : 0;
      double* values = registers_[PopBelow(registers_.size())].data() + first;
      std::copy_n(op == Store ? transient : values, count, op == Store ? values : transient);
      return;
    }
    case Blend: {
      const size_t count = PopBelow(kType2StackLimit);
      Require(count * masters_ <= stack_.size());
      const size_t first = stack_.size() - count * masters_;
      size_t delta = first + count;
      for (size_t i = 0; i < count; ++i) {
        for (double weight : Weights().subspan(1)) stack_[first + i] += stack_[delta++] * weight;
      }
      return stack_.resize(first + count);
    }
    default:
      throw platform::DamagedData();
  }
}

double Type2Runner::Pop() {
  Require(!stack_.empty());
  const double value = stack_.back();
  stack_.pop_back();
  return value;
}

size_t Type2Runner::PopBelow(size_t limit) {
  const double value = std::round(Pop());
  Require(value >= 0 && value < static_cast<double>(limit));
  return static_cast<size_t>(value);
}

void Type2Runner::Push(double value) {
  Require(stack_.size() < kType2StackLimit && std::abs(value) <= INT32_MAX);
  stack_.push_back(value);
}

}  // namespace kerjet
