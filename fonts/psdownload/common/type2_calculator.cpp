/*
 * Runs the arithmetic, storage and blend operators of Type 2 charstrings on a stack of doubles.
 * Operands come off through Pop and PopBelow, which check for underflow and range, and results go
 * back with Push. SetDesign prepares the registers by running the NDV and then the CDV program;
 * these pass their results on through the registers, from which BlendTop later takes its weights.
 */
#include "type2_calculator.h"

#include <algorithm>
#include <cmath>
#include <functional>

namespace kerjet {
namespace {

using enum CharOp;
using enum CffConvFault;

// Keeps infinities and NaN off the stack.
double Bounded(double value) {
  // The comparison is negated because any comparison with NaN is false: written as abs >
  // INT32_MAX, it would let NaN through.
  if (!(std::abs(value) <= INT32_MAX)) CffConvFail(BadNumber);
  return value;
}

}  // namespace

double Type2Calculator::Pop() {
  if (stack_.empty()) CffConvFail(StackUnderflow);
  const double value = stack_.back();
  stack_.pop_back();
  return value;
}

size_t Type2Calculator::PopBelow(size_t limit) {
  // Rounds before the check, so with a limit of 3 the value 2.4 becomes 2 and passes, while 2.5
  // becomes 3 and fails.
  const double value = std::round(Pop());
  if (value < 0 || value >= static_cast<double>(limit)) CffConvFail(OutOfRange);
  return static_cast<size_t>(value);
}

void Type2Calculator::Compute(CharOp op) {
  const auto binary = [&](auto operation) {
    // The second operand lies on top, so it is popped first; Sub and Div depend on this.
    const double b = Pop(), a = Pop();
    Push(Bounded(operation(a, b)));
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
        if (b == 0) CffConvFail(BadNumber);
        return a / b;
      });
    case Blend:
      return BlendTop(PopBelow(stackLimit_));
    case Not:
      return Push(Pop() == 0);
    case Abs:
      return Push(std::abs(Pop()));
    case Neg:
      return Push(-Pop());
    case Sqrt:
      // A negative operand counts as 0, which keeps NaN from arising.
      return Push(std::sqrt(std::max(Pop(), 0.0)));
    case Random:
      // Adding 1 after the remainder keeps 0 out of the results and lets 1 in.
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
      // The two values to compare lie above the two to choose from, so they must go before binary
      // pops the choices. For example, 10 20 1 2 leaves 10, as 1 <= 2.
      const double right = Pop(), left = Pop();
      return binary([&](double a, double b) { return left <= right ? a : b; });
    }
    case Dup:
      return PushCopy(0);
    case Index:
      // A negative index copies the top element, as 0 does.
      return PushCopy(std::max(std::lround(Pop()), 0L));
    case Exch:
      return RollTop(2, 1);
    case Roll: {
      // The shift lies above the count and must be popped first. It may be negative, so it does
      // not go through PopBelow.
      const long by = std::lround(Pop());
      return RollTop(PopBelow(stackLimit_), by);
    }
    case Store:
    case Load:
      return CopyRegister(op == Store);
    default:
      CffConvFail(BadCharstring);
  }
}

void Type2Calculator::PushCopy(size_t belowTop) {
  if (belowTop >= stack_.size()) CffConvFail(stack_.empty() ? StackUnderflow : OutOfRange);
  Push(stack_[stack_.size() - 1 - belowTop]);
}

void Type2Calculator::RollTop(size_t count, long by) {
  if (count > stack_.size()) CffConvFail(OutOfRange);
  // A count of 0 would divide by zero below. The double remainder brings a negative shift into 0
  // to n - 1: for a b c, a shift of 1 gives c a b, and -1 becomes 2 and gives b c a.
  if (const auto n = static_cast<long>(count); n != 0)
    std::rotate(stack_.end() - n, stack_.end() - (by % n + n) % n, stack_.end());
}

// The operands: the register, for store the place in it, the place in the transient array, a count.
void Type2Calculator::CopyRegister(bool store) {
  // Operands are popped in separate statements because their order matters. Each limit for a place
  // shrinks with the count, so that the whole run stays inside its array: a count equal to the
  // array's size allows place 0 alone.
  const size_t count = PopBelow(kRegisterSize + 1);
  double* transient = transient_.data() + PopBelow(transient_.size() - count + 1);
  const size_t first = store ? PopBelow(kRegisterSize - count + 1) : 0;
  double* values = registers_[PopBelow(registers_.size())].data() + first;
  std::copy_n(store ? transient : values, count, store ? values : transient);
}

// The operands: `count` values of the first master, then for each the other masters' differences.
void Type2Calculator::BlendTop(size_t count) {
  if (count * masters_ > stack_.size()) CffConvFail(StackUnderflow);
  const size_t first = stack_.size() - count * masters_;
  size_t difference = first + count;
  for (size_t i = first; i < first + count; ++i) {
    // The first master's weight is skipped since its value is the base for the differences. With
    // two masters and a second weight of 0.5, 100 200 10 20 becomes 105 210.
    for (double weight : Weights().subspan(1)) stack_[i] += stack_[difference++] * weight;
    stack_[i] = Bounded(stack_[i]);
  }
  stack_.resize(first + count);
}

void Type2Calculator::SetDesign(size_t masters, size_t transientSize,
                                std::span<const double> userDesign, platform::ByteView ndv,
                                platform::ByteView cdv) {
  if (masters < 1 || masters > kRegisterSize || userDesign.size() > kRegisterSize ||
      transientSize > UINT16_MAX) {
    CffConvFail(OutOfRange);
  }
  masters_ = masters;
  axes_ = userDesign.size();
  transient_.resize(std::max(transientSize, kLeastTransientSize));
  std::ranges::transform(userDesign, registers_[kUserDesignRegister].begin(), Bounded);
  // NDV must run first: it turns the user's design vector into the normalized one, from which CDV
  // computes the weights.
  CffRunDesignProgram(ndv);
  CffRunDesignProgram(cdv);
}

// A program that was a subroutine of a Type 1 font may end with return.
void Type2Calculator::CffRunDesignProgram(platform::ByteView program) {
  stack_.clear();
  for (CharstringReader code(program); !code.AtEnd();) {
    if (code.AtType2Number()) {
      Push(FixedToDouble(code.Type2Number()));
      continue;
    }
    const CharOp op = code.Operator();
    if (op == EndChar || op == Return) return;
    if (op != DotSection) Compute(op);
  }
  // Reached when the program runs out without endchar or return.
  CffConvFail(BadCharstring);
}

}  // namespace kerjet
