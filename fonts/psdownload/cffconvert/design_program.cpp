#include "design_program.h"

#include <algorithm>
#include <array>

#include "cff_converter.h"
#include "cff_numbers.h"
#include "charstring_code.h"

namespace kerjet {
namespace {

constexpr size_t kStackLimit = 96;

class DesignInterpreter {
 public:
  explicit DesignInterpreter(FontDesign& design)
      : design_(design), transient_(design.lenBuildCharArray) {}

  void CffRunDesignProgram(platform::ByteView program) {
    for (CharstringReader code(program); !code.AtEnd();) {
      if (code.AtType2Number()) {
        Push(code.Type2Number());
      } else if (const CharOp op = code.Operator(); op == CharOp::EndChar) {
        return;
      } else {
        Execute(op);
      }
    }
    CffConvFail(CffConvFault::BadCharstring);
  }

 private:
  void Push(Fixed value) {
    if (stack_.size() == kStackLimit) CffConvFail(CffConvFault::StackOverflow);
    stack_.push_back(value);
  }
  void PushTruth(bool value) { Push(value ? kFixedOne : 0); }

  // The top `kCount` operands, the lowest first.
  template <size_t kCount>
  std::array<Fixed, kCount> Take() {
    if (stack_.size() < kCount) CffConvFail(CffConvFault::StackUnderflow);
    std::array<Fixed, kCount> operands;
    std::copy(stack_.end() - kCount, stack_.end(), operands.begin());
    stack_.resize(stack_.size() - kCount);
    return operands;
  }

  static std::span<Fixed> Range(std::span<Fixed> values, Fixed first, Fixed count = kFixedOne) {
    if (first < 0 || count < 0 || size_t(first >> 16) + (count >> 16) > values.size())
      CffConvFail(CffConvFault::OutOfRange);
    return values.subspan(first >> 16, count >> 16);
  }

  std::span<Fixed> Register(Fixed number) {
    switch (number >> 16) {
      case kWeightRegister:
        return design_.weights;
      case kNormalizedDesignRegister:
        return design_.normalized;
      case kUserDesignRegister:
        return design_.user;
      default:
        CffConvFail(CffConvFault::BadOperand);
    }
  }

  void Execute(CharOp op) {
    using enum CharOp;
    switch (op) {
      case DotSection:
      case Random:
        return;
      case Not:
        return PushTruth(Take<1>()[0] == 0);
      case Abs:
        return Push(SaturateFixed(std::abs(int64_t{Take<1>()[0]})));
      case Neg:
        return Push(SaturateFixed(-int64_t{Take<1>()[0]}));
      case Drop:
        Take<1>();
        return;
      case Get:
        return Push(Range(transient_, Take<1>()[0])[0]);
      case Dup:
        return PushCopy(0);
      case Index:
        return PushCopy(std::max(Take<1>()[0] >> 16, 0));
      case Store: {
        const auto [number, to, from, count] = Take<4>();
        std::ranges::copy(Range(transient_, from, count),
                          Range(Register(number), to, count).begin());
        return;
      }
      case Load: {
        const auto [number, to, count] = Take<3>();
        std::ranges::copy(Range(Register(number), 0, count), Range(transient_, to, count).begin());
        return;
      }
      case IfElse: {
        const auto [a, b, c, d] = Take<4>();
        return Push(c <= d ? a : b);
      }
      case And:
      case Or:
      case Add:
      case Sub:
      case Div:
      case Mul:
      case Eq:
      case Put:
      case Exch:
      case Roll: {
        const auto [a, b] = Take<2>();
        return ExecuteBinary(op, a, b);
      }
      default:
        CffConvFail(CffConvFault::BadCharstring);
    }
  }

  void ExecuteBinary(CharOp op, Fixed a, Fixed b) {
    using enum CharOp;
    switch (op) {
      case And:
        return PushTruth(a != 0 && b != 0);
      case Or:
        return PushTruth(a != 0 || b != 0);
      case Eq:
        return PushTruth(a == b);
      case Add:
        return Push(SaturateFixed(int64_t{a} + b));
      case Sub:
        return Push(SaturateFixed(int64_t{a} - b));
      case Mul:
        return Push(FixedMulRound(a, b));
      case Div:
        if (b == 0) CffConvFail(CffConvFault::BadNumber);
        return Push(FixedDiv(a, b));
      case Put:
        Range(transient_, b)[0] = a;
        return;
      case Exch:
        Push(b);
        return Push(a);
      default:
        return RollTop(a >> 16, b >> 16);
    }
  }

  void PushCopy(size_t belowTop) {
    if (stack_.empty()) CffConvFail(CffConvFault::StackUnderflow);
    if (belowTop >= stack_.size()) CffConvFail(CffConvFault::OutOfRange);
    Push(stack_[stack_.size() - 1 - belowTop]);
  }

  void RollTop(int count, int by) {
    if (count < 0 || count > std::ssize(stack_)) CffConvFail(CffConvFault::OutOfRange);
    if (count > 0)
      std::rotate(stack_.end() - count, stack_.end() - (by % count + count) % count, stack_.end());
  }

  FontDesign& design_;
  Vector<Fixed> transient_;
  Vector<Fixed> stack_;
};

}  // namespace

// The operands: the number of masters, a value for each axis, lenBuildCharArray, two string ids.
FontDesign ReadFontDesign(std::span<const DictNumber> operands, const CffFontSet& set) {
  if (operands.size() < 5) CffConvFail(CffConvFault::BadOperandCount);
  const size_t axes = operands.size() - 4;
  const size_t masters = operands[0].Integer();
  if (masters < 2 || masters > kMaxMasters || operands[axes + 1][0] < 0)
    CffConvFail(CffConvFault::OutOfRange);

  FontDesign design;
  design.weights.resize(masters);
  design.normalized.resize(axes);
  for (const DictNumber& value : operands.subspan(1, axes)) design.user.push_back(value[0]);
  design.lenBuildCharArray = operands[axes + 1].Integer();
  design.ndv = platform::ByteView(set.StringForSID(operands[axes + 2].Integer()));
  design.cdv = platform::ByteView(set.StringForSID(operands[axes + 3].Integer()));
  for (platform::ByteView program : {design.ndv, design.cdv})
    DesignInterpreter(design).CffRunDesignProgram(program);
  return design;
}

}  // namespace kerjet
