/*
 * Turns a calculator program into a list of steps and runs them on 64 points at a time. The
 * compiler walks the code with a stack whose items name values instead of holding them: operators
 * pop items, append steps and push the results. Each result first has a number of its own, and a
 * last pass maps these numbers to registers that are reused. What can't be known while compiling,
 * such as whether a divisor is 0, becomes a Need step that flags the points concerned. A Refusal
 * thrown on the way ends in a null program.
 */
#include "wide_program.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <optional>
#include <utility>

#include "calculator_math.h"
#include "wide_vectors.h"

namespace olm {

// clang-format off
enum class WideProgram::Op : uint8_t {
  Constant, Select, SkipUnlessAny,
  // Of numbers.
  Add, Subtract, Multiply, Divide, Absolute, Negative, PlusZero,
  Ceiling, Floor, Round, Truncate,
  SquareRoot, Power, Ln, Log, Sine, Cosine, Angle,
  // Of integers.
  Quotient, Remainder, BitAnd, BitOr, BitXor, BitNot, Shift,
  // Truths, which are 1 or 0.
  Equal, NotEqual, Greater, NotGreater, GreaterOrEqual, Less,
  Both, Either, FirstOnly,
  // Points that don't meet these are marked as doubtful.
  NeedInteger, NeedSmall, NeedNoMinusZero, NeedNotZero, NeedNotNegative, NeedAngle, NeedPower,
};
// clang-format on

namespace {

// Both keep these numbers in the finished program, because AssignRegisters places them first.
// Register 0 also fills the operands that a step doesn't use.
constexpr uint32_t kAll = 0, kDoubtful = 1;  // registers: of ones, and of the doubtful points
constexpr float kMostExact = 0x1p24f;

bool IsSmall(float x) { return std::abs(x) < kMostExact; }

// Doubtful points may have any number here, even NaN.
int32_t ToInteger(float x) { return static_cast<int32_t>(std::abs(x) <= kMostExact ? x : 0); }
float Cut(int32_t code, float x) {
  return static_cast<float>(std::trunc(BeforeTruncation(code, x))) + 0.0f;  // not -0
}
float ToTruth(bool value) { return value ? 1.0f : 0.0f; }
// The shift is taken modulo 32, so 33 shifts left by 1 and -33 shifts right by 1. Widening the
// shift before the minus matters for the smallest int32_t, which can't be negated in 32 bits.
float Shifted(int32_t value, int32_t shift) {
  const int64_t shifted =
      shift >= 0 ? int64_t{value} << shift % 32 : int64_t{value} >> -int64_t{shift} % 32;
  // Keeps the low 32 bits: 1 shifted by 31 becomes -2147483648.
  return static_cast<float>(static_cast<int32_t>(shifted));
}

}  // namespace

// ---- Running ----

void WideProgram::RunSteps(const Step* steps, size_t count, Runner::Register* registers) {
  // Skips only go forward, so the last reading of a value in the list is also the last in time.
  // AssignRegisters counts on this.
  for (size_t i = 0; i < count; ++i) {
    const Step& step = steps[i];
    // No step writes a register that it reads.
    float* __restrict to = registers[step.to].at;
    const float *a = registers[step.a].at, *b = registers[step.b].at,
                *mask = registers[step.mask].at;
    const auto unary = [&](auto operation) {
      for (int k = 0; k < kPoints; ++k) to[k] = operation(a[k]);
    };
    const auto binary = [&](auto operation) {
      for (int k = 0; k < kPoints; ++k) to[k] = operation(a[k], b[k]);
    };
    // Slow operations reuse the last result while neighbouring points have the same operands.
    const auto costly = [&](auto operation) {
      // The first result is that of two zeros, to agree with lastA and lastB. Comparing bits keeps
      // -0 apart from 0 and lets a repeated NaN count as the same operand. A point outside the
      // mask gets whatever result came last, since the Select after its branch doesn't take it.
      float lastA = 0, lastB = 0, last = static_cast<float>(operation(0.0, 0.0));
      for (int k = 0; k < kPoints; ++k) {
        const bool isSame = std::bit_cast<uint32_t>(a[k]) == std::bit_cast<uint32_t>(lastA) &&
                            std::bit_cast<uint32_t>(b[k]) == std::bit_cast<uint32_t>(lastB);
        if (!isSame && mask[k] != 0) {
          lastA = a[k];
          lastB = b[k];
          last = static_cast<float>(operation(double{lastA}, double{lastB}));
        }
        to[k] = last;
      }
    };
    // Flags are only raised: a sound point keeps what earlier checks left, and another takes the
    // maximum with its mask. So a point that doesn't come to this branch isn't marked by it.
    const auto need = [&](auto isSound) {
      for (int k = 0; k < kPoints; ++k)
        to[k] = isSound(a[k], b[k]) ? to[k] : std::max(to[k], mask[k]);
    };
    switch (step.op) {
      // clang-format off
      case Op::Constant: std::fill_n(to, kPoints, step.constant); break;
      case Op::Select:
        for (int k = 0; k < kPoints; ++k) to[k] = mask[k] != 0 ? a[k] : b[k];
        break;
      case Op::SkipUnlessAny: {
        float any = 0;
        for (int k = 0; k < kPoints; ++k) any = std::max(any, mask[k]);
        // The loop adds 1, so the next step to run is step.next. Registers of the skipped steps
        // keep old numbers, which no point that comes here will select.
        if (any == 0) i = step.next - 1;
        break;
      }
      case Op::Add: binary([](float x, float y) { return x + y; }); break;
      case Op::Subtract: binary([](float x, float y) { return x - y; }); break;
      case Op::Multiply: binary([](float x, float y) { return x * y; }); break;
      case Op::Divide: binary([](float x, float y) { return x / y; }); break;
      // -1 / 2 truncates to -0, which the added 0 turns into +0.
      case Op::Quotient:
        binary([](double x, double y) { return static_cast<float>(std::trunc(x / y)) + 0.0f; });
        break;
      // The result has the sign of the dividend: -7 and 3 give -7 - (-2 * 3) = -1. Doubles hold
      // the product exactly for integers that pass the checks.
      case Op::Remainder:
        binary([](double x, double y) {
          return static_cast<float>(x - std::trunc(x / y) * y) + 0.0f;
        });
        break;
      case Op::Absolute: unary([](float x) { return std::abs(x); }); break;
      case Op::Negative: unary([](float x) { return -x; }); break;
      case Op::PlusZero: unary([](float x) { return x + 0.0f; }); break;
      case Op::Ceiling: unary([](float x) { return Cut(OLMOpCeiling, x); }); break;
      case Op::Floor: unary([](float x) { return Cut(OLMOpFloor, x); }); break;
      case Op::Round: unary([](float x) { return Cut(OLMOpRound, x); }); break;
      case Op::Truncate: unary([](float x) { return Cut(OLMOpTruncate, x); }); break;
      // std::sqrt of -0 is -0, so zeros of either sign are answered with 0.
      case Op::SquareRoot: unary([](float x) { return x == 0 ? 0 : std::sqrt(x); }); break;
      case Op::Power: costly([](double x, double y) { return std::pow(x, y); }); break;
      case Op::Ln: costly([](double x, double) { return std::log(x); }); break;
      case Op::Log: costly([](double x, double) { return std::log10(x); }); break;
      case Op::Sine: costly([](double x, double) { return SineOf(x); }); break;
      case Op::Cosine: costly([](double x, double) { return CosineOf(x); }); break;
      case Op::Angle: costly(AngleOf); break;
      case Op::Equal: binary([](float x, float y) { return ToTruth(x == y); }); break;
      case Op::NotEqual: binary([](float x, float y) { return ToTruth(x != y); }); break;
      case Op::Greater: binary([](float x, float y) { return ToTruth(x > y); }); break;
      // Unlike x <= y, this gives 1 when an operand is NaN.
      case Op::NotGreater: binary([](float x, float y) { return ToTruth(!(x > y)); }); break;
      case Op::GreaterOrEqual: binary([](float x, float y) { return ToTruth(x >= y); }); break;
      case Op::Less: binary([](float x, float y) { return ToTruth(x < y); }); break;
      case Op::Both: binary([](float x, float y) { return ToTruth((x != 0) & (y != 0)); }); break;
      case Op::Either: binary([](float x, float y) { return std::max(x, y); }); break;
      case Op::FirstOnly:
        binary([](float x, float y) { return ToTruth((x != 0) & (y == 0)); });
        break;
      case Op::BitAnd:
        binary([](float x, float y) { return static_cast<float>(ToInteger(x) & ToInteger(y)); });
        break;
      case Op::BitOr:
        binary([](float x, float y) { return static_cast<float>(ToInteger(x) | ToInteger(y)); });
        break;
      case Op::BitXor:
        binary([](float x, float y) { return static_cast<float>(ToInteger(x) ^ ToInteger(y)); });
        break;
      case Op::BitNot: unary([](float x) { return static_cast<float>(~ToInteger(x)); }); break;
      case Op::Shift:
        binary([](float x, float y) { return Shifted(ToInteger(x), ToInteger(y)); });
        break;
      // NaN and infinities don't count as small, so they are marked here, and by NeedSmall too.
      case Op::NeedInteger:
        need([](float x, float) { return IsSmall(x) & (std::trunc(x) == x); });
        break;
      case Op::NeedSmall: need([](float x, float) { return IsSmall(x); }); break;
      case Op::NeedNoMinusZero:
        need([](float x, float) { return std::bit_cast<uint32_t>(x) != 0x80000000; });
        break;
      case Op::NeedNotZero: need([](float x, float) { return x != 0; }); break;
      case Op::NeedNotNegative: need([](float x, float) { return !(x < 0); }); break;
      case Op::NeedAngle: need([](float x, float y) { return (x != 0) | (y != 0); }); break;
      // A negative base needs a whole exponent: -8 passes with 3 and is marked with 0.5.
      case Op::NeedPower:
        need([](float x, float y) { return !(x < 0) | (y == std::trunc(y)); });
        break;
        // clang-format on
    }
  }
}

// The ones are written just once, because no step writes to their register. The runner keeps a
// reference, so the program has to outlive it.
WideProgram::Runner::Runner(const WideProgram& program)
    : program_(program), registers_(program.registers_) {
  std::fill_n(registers_[kAll].at, kPoints, 1.0f);
}

// Flags start from 0 in each run, as steps only raise them. Inputs must be set before the first
// run; no step overwrites them, so an input that stays the same needn't be set again.
void WideProgram::Runner::Run() {
  std::fill_n(registers_[kDoubtful].at, kPoints, 0.0f);
  InWideVectors<RunSteps>(program_.steps_.data(), program_.steps_.size(), registers_.data());
}

const WideProgram::Lanes& WideProgram::Runner::Doubtful() const { return registers_[kDoubtful].at; }

// ---- Compiling ----

class WideCompiler {
 public:
  WideCompiler(WideProgram& program, const CalculatorItem* code) : program_(program), code_(code) {}

  bool Compile(int inputs, int outputs);

 private:
  using Op = WideProgram::Op;
  // The order matters: the test for a number is `kind <= Kind::Number`.
  enum class Kind : uint8_t { Integer, Real, Number, Truth, Procedure };  // Number: either of two

  struct Item {
    Kind kind;
    uint32_t place;  // its register, or where the procedure lies in the code
    // Known for literals, and kept when an item is moved, copied or changes its sign. Arithmetic
    // drops it, so `2 1 add` can't serve as a count, while `1 neg` can be the shift of a roll.
    std::optional<float> constant = std::nullopt;
  };
  using Stack = Vector<Item>;

  // Thrown to give up the compilation.
  struct Refusal {};
  static void Require(bool condition) {
    if (!condition) throw Refusal();
  }

  uint32_t Emit(Op op, uint32_t a = kAll, uint32_t b = kAll);
  void Need(Op op, uint32_t a, uint32_t b = kAll);
  void Push(Kind kind, uint32_t place) { Push(Item{kind, place}); }
  void Push(const Item& item);
  void PushConstant(Kind kind, float value);
  Item Pop();
  Item PopNumber();
  uint32_t PopInteger();
  size_t PopCount();
  int PopKnownInteger();
  void RequireMovable(size_t count) const;

  void Block(uint32_t block);
  void Operate(int32_t code);
  void Arithmetic(Op op);
  void Sign(Op op);
  void Round(Op op);
  void Divide(Op op);
  void Logic(Op ofTruths, Op ofIntegers);
  void Compare(Op op);
  void CompareEqual(Op op);
  void Choose(bool hasOtherwise);
  Stack Side(uint32_t block, uint32_t mask, const Stack& before);
  void AssignRegisters();

  WideProgram& program_;
  const CalculatorItem* code_;
  Stack stack_;
  // The value that tells which points reach the code being compiled. Side changes it for one
  // branch.
  uint32_t mask_ = kAll;
  uint32_t values_ = kDoubtful + 1;  // count of registers, before AssignRegisters reuses them
};

// Each call takes a new number, so no two steps write the same value. AssignRegisters relies on
// that.
uint32_t WideCompiler::Emit(Op op, uint32_t a, uint32_t b) {
  program_.steps_.push_back({.op = op, .to = values_, .a = a, .b = b, .mask = mask_});
  return values_++;
}
// Checks take no new number: they all write the one register of flags.
void WideCompiler::Need(Op op, uint32_t a, uint32_t b) {
  program_.steps_.push_back({.op = op, .to = kDoubtful, .a = a, .b = b, .mask = mask_});
}

void WideCompiler::Push(const Item& item) {
  Require(stack_.size() < size_t{Calculator::kCapacity});
  stack_.push_back(item);
}
void WideCompiler::PushConstant(Kind kind, float value) {
  const uint32_t place = Emit(Op::Constant);
  // Emit has just appended the step, so it is the last one.
  program_.steps_.back().constant = value;
  Push({kind, place, value});
}

WideCompiler::Item WideCompiler::Pop() {
  Require(!stack_.empty());
  const Item item = stack_.back();
  stack_.pop_back();
  return item;
}
WideCompiler::Item WideCompiler::PopNumber() {
  const Item item = Pop();
  Require(item.kind <= Kind::Number);
  return item;
}
// A number of another kind is checked for each point when the program runs. Only an empty stack, a
// truth or a procedure ends the compilation.
uint32_t WideCompiler::PopInteger() {
  const Item item = PopNumber();
  if (item.kind != Kind::Integer) Need(Op::NeedInteger, item.place);
  return item.place;
}
// These numbers decide how the stack itself changes, so they must be known now and be the same for
// all points. 2.0 will do as well as 2, but 2.5 is refused.
int WideCompiler::PopKnownInteger() {
  const Item item = PopNumber();
  Require(item.constant && std::trunc(*item.constant) == *item.constant &&
          std::abs(*item.constant) < kMostExact);
  return static_cast<int>(*item.constant);
}
size_t WideCompiler::PopCount() {
  const int count = PopKnownInteger();
  Require(count >= 0);
  return static_cast<size_t>(count);
}
// Callers index the stack from its end after this, so it also ensures that the items exist.
void WideCompiler::RequireMovable(size_t count) const {
  Require(count <= stack_.size() &&
          std::none_of(stack_.end() - static_cast<ptrdiff_t>(count), stack_.end(),
                       [](const Item& item) { return item.kind == Kind::Procedure; }));
}

// ---- Operators ----

void WideCompiler::Arithmetic(Op op) {
  // The second operand lies on top and is popped first.
  const Item b = PopNumber(), a = PopNumber();
  uint32_t result = Emit(op, a.place, b.place);
  // Reals may be -0 and may be rounded, so they leave before the checks below.
  if (a.kind == Kind::Real || b.kind == Kind::Real) return Push(Kind::Real, result);
  // An integer is never -0, and is held exactly only while it is small.
  Need(Op::NeedSmall, result);
  const bool isInteger = a.kind == Kind::Integer && b.kind == Kind::Integer;
  // -3 * 0 is -0 in floats. Sums and differences of integers that aren't -0 can't give it, so they
  // go without this step.
  if (isInteger && op == Op::Multiply) result = Emit(Op::PlusZero, result);
  // For a Number it isn't known whether the point has an integer, where -0 is wrong, or a real,
  // where it is right.
  if (!isInteger) Need(Op::NeedNoMinusZero, result);
  Push(isInteger ? Kind::Integer : Kind::Number, result);
}

// The size stays the same, so there is no need for NeedSmall. The integer 0 becomes -0 when
// negated, which PlusZero undoes.
void WideCompiler::Sign(Op op) {
  const Item number = PopNumber();
  uint32_t result = Emit(op, number.place);
  if (number.kind == Kind::Integer) result = Emit(Op::PlusZero, result);
  if (number.kind == Kind::Number) Need(Op::NeedNoMinusZero, result);
  Item item{number.kind, result};
  if (number.constant)
    item.constant = op == Op::Negative ? -*number.constant : std::abs(*number.constant);
  Push(item);
}

void WideCompiler::Round(Op op) {
  const Item number = PopNumber();
  // An integer is whole already: the item goes back with its constant, and no step is added.
  if (number.kind == Kind::Integer) return Push(number);
  const uint32_t result = Emit(op, number.place);
  Need(Op::NeedSmall, result);
  // Ceiling and Round leave a real a real. So the result of `2.5 floor` can go into Logic, and
  // that of `2.5 ceiling` is refused there.
  Push(op == Op::Floor || op == Op::Truncate ? Kind::Integer : number.kind, result);
}

void WideCompiler::Divide(Op op) {
  const uint32_t b = op == Op::Divide ? PopNumber().place : PopInteger();
  const uint32_t a = op == Op::Divide ? PopNumber().place : PopInteger();
  Need(Op::NeedNotZero, b);
  // A quotient or remainder of small integers is no larger than the dividend, so it isn't checked
  // again. The result of Op::Divide is real even for 6 / 3.
  Push(op == Op::Divide ? Kind::Real : Kind::Integer, Emit(op, a, b));
}

void WideCompiler::Logic(Op ofTruths, Op ofIntegers) {
  const Item b = Pop(), a = Pop();
  // Reals are refused even when whole, unlike in PopInteger. Bitwise operations on integers from
  // -2^24 to 2^24 - 1 stay in that range, so the result needs no check.
  Require(a.kind == b.kind && (a.kind == Kind::Truth || a.kind == Kind::Integer));
  Push(a.kind, Emit(a.kind == Kind::Truth ? ofTruths : ofIntegers, a.place, b.place));
}

void WideCompiler::Compare(Op op) {
  const Item b = PopNumber(), a = PopNumber();
  Push(Kind::Truth, Emit(op, a.place, b.place));
}

void WideCompiler::CompareEqual(Op op) {
  const Item b = Pop(), a = Pop();
  // Numbers of different kinds can be compared, as all are floats: 1 equals 1.0. A number against
  // a truth is refused.
  Require(a.kind != Kind::Procedure && b.kind != Kind::Procedure &&
          (a.kind == Kind::Truth) == (b.kind == Kind::Truth));
  Push(Kind::Truth, Emit(op, a.place, b.place));
}

// Compiles one side of an if or ifelse, and returns the stack that it leaves.
WideCompiler::Stack WideCompiler::Side(uint32_t block, uint32_t mask, const Stack& before) {
  // Checks within this side must mark only the points that take it, so its steps get its own mask.
  const uint32_t outer = std::exchange(mask_, mask);
  // An index, because the steps that Block appends may move the others in memory.
  const size_t skip = program_.steps_.size();
  program_.steps_.push_back({.op = Op::SkipUnlessAny, .mask = mask});
  stack_ = before;
  Block(block);
  // The end is known only now. With the skip at step 10 and the side in steps 11 to 14, this is
  // 15.
  program_.steps_[skip].next = static_cast<uint32_t>(program_.steps_.size());
  mask_ = outer;
  return std::move(stack_);
}

void WideCompiler::Choose(bool hasOtherwise) {
  // For a plain if, a filler item passes the check for procedures below and is never compiled.
  const Item otherwise = hasOtherwise ? Pop() : Item{Kind::Procedure, 0};
  const Item then = Pop(), condition = Pop();
  Require(then.kind == Kind::Procedure && otherwise.kind == Kind::Procedure &&
          condition.kind == Kind::Truth);
  const Stack before = std::move(stack_);
  // Both sides start from the same stack. Their masks include the outer one, so in nested choices
  // a point must meet all the conditions around it.
  const Stack taken = Side(then.place, Emit(Op::Both, mask_, condition.place), before);
  const Stack other =
      hasOtherwise ? Side(otherwise.place, Emit(Op::FirstOnly, mask_, condition.place), before)
                   : before;
  // For a plain if, the other stack is the one from before, so the procedure must leave as many
  // items as it found.
  Require(taken.size() == other.size());
  stack_.clear();
  for (size_t i = 0; i < taken.size(); ++i) {
    const Item &a = taken[i], &b = other[i];
    // Both sides left the same item here, so it needs no Select. This is also how procedures
    // deeper in the stack get through, and how constants survive a choice.
    if (a.kind == b.kind && a.place == b.place) {
      Push(a);
      continue;
    }
    const bool areNumbers = a.kind <= Kind::Number && b.kind <= Kind::Number;
    Require(areNumbers || (a.kind == Kind::Truth && b.kind == Kind::Truth));
    const uint32_t result = Emit(Op::Select, a.place, b.place);
    // Emit has filled in the surrounding mask, but Select needs the condition. Points outside the
    // surrounding mask may get either value, since an outer Select drops it.
    program_.steps_.back().mask = condition.place;
    // With 1 on one side and 0.5 on the other, the kind depends on the point, which makes it a
    // Number.
    Push(a.kind == b.kind ? a.kind : Kind::Number, result);
  }
}

void WideCompiler::Operate(int32_t code) {
  const auto real = [&](Op op, uint32_t a, uint32_t b = kAll) { Push(Kind::Real, Emit(op, a, b)); };
  switch (code) {
    // clang-format off
    case OLMOpAdd: return Arithmetic(Op::Add);
    case OLMOpSub: return Arithmetic(Op::Subtract);
    case OLMOpMul: return Arithmetic(Op::Multiply);
    case OLMOpDiv: return Divide(Op::Divide);
    case OLMOpIdiv: return Divide(Op::Quotient);
    case OLMOpMod: return Divide(Op::Remainder);
    case OLMOpAbs: return Sign(Op::Absolute);
    case OLMOpNeg: return Sign(Op::Negative);
    case OLMOpCeiling: return Round(Op::Ceiling);
    case OLMOpFloor: return Round(Op::Floor);
    case OLMOpRound: return Round(Op::Round);
    case OLMOpTruncate: case OLMOpCvi: return Round(Op::Truncate);
    case OLMOpLn: return real(Op::Ln, PopNumber().place);
    case OLMOpLog: return real(Op::Log, PopNumber().place);
    case OLMOpSin: return real(Op::Sine, PopNumber().place);
    case OLMOpCos: return real(Op::Cosine, PopNumber().place);
    case OLMOpAnd: return Logic(Op::Both, Op::BitAnd);
    case OLMOpOr: return Logic(Op::Either, Op::BitOr);
    case OLMOpXor: return Logic(Op::NotEqual, Op::BitXor);
    case OLMOpEq: return CompareEqual(Op::Equal);
    case OLMOpNe: return CompareEqual(Op::NotEqual);
    case OLMOpGe: return Compare(Op::GreaterOrEqual);
    case OLMOpGt: return Compare(Op::Greater);
    case OLMOpLe: return Compare(Op::NotGreater);
    case OLMOpLt: return Compare(Op::Less);
    case OLMOpIf: return Choose(false);
    case OLMOpIfelse: return Choose(true);
    // clang-format on
    case OLMOpCvr: {
      // Only the kind changes: the new item names the same register, and no step is added.
      Item number = PopNumber();
      number.kind = Kind::Real;
      return Push(number);
    }
    case OLMOpSqrt: {
      const uint32_t x = PopNumber().place;
      Need(Op::NeedNotNegative, x);
      return real(Op::SquareRoot, x);
    }
    case OLMOpExp: {
      const uint32_t exponent = PopNumber().place, base = PopNumber().place;
      Need(Op::NeedPower, base, exponent);
      return real(Op::Power, base, exponent);
    }
    case OLMOpAtan: {
      const uint32_t denominator = PopNumber().place, numerator = PopNumber().place;
      Need(Op::NeedAngle, numerator, denominator);
      return real(Op::Angle, numerator, denominator);
    }
    case OLMOpNot: {
      const Item item = Pop();
      Require(item.kind == Kind::Truth || item.kind == Kind::Integer);
      // The first operand is all ones, so FirstOnly gives 1 just where the truth is 0.
      return Push(item.kind, item.kind == Kind::Truth ? Emit(Op::FirstOnly, kAll, item.place)
                                                      : Emit(Op::BitNot, item.place));
    }
    case OLMOpBitshift: {
      const uint32_t shift = PopInteger(), value = PopInteger();
      const uint32_t result = Emit(Op::Shift, value, shift);
      // Small operands can still give a large result: 1 shifted by 30 is 2^30, which is marked.
      Need(Op::NeedSmall, result);
      return Push(Kind::Integer, result);
    }
    case OLMOpPop:
      Pop();
      return;
    case OLMOpExch:
      RequireMovable(2);
      return std::swap(stack_.end()[-1], stack_.end()[-2]);
    case OLMOpDup:
    case OLMOpIndex: {
      // A dup is an index of depth 0. The new item shares the register of the old one, so a copy
      // costs no step.
      const size_t depth = code == OLMOpDup ? 0 : PopCount();
      RequireMovable(depth + 1);
      return Push(Item{stack_[stack_.size() - 1 - depth]});
    }
    case OLMOpCopy: {
      const size_t count = PopCount();
      RequireMovable(count);
      // The position moves up as Push grows the stack: with 5 items and a count of 2, it reads
      // item 3 and then, with 6 items, item 4.
      for (size_t i = 0; i < count; ++i) Push(Item{stack_[stack_.size() - count]});
      return;
    }
    case OLMOpRoll: {
      const int shift = PopKnownInteger(), count = static_cast<int>(PopCount());
      RequireMovable(static_cast<size_t>(count));
      // Brings the shift into the range from 0 to count - 1: for a count of 3, -1 becomes 2, and
      // the rotation turns a b c into b c a. A count of 0 must not reach the remainder.
      const int up = count ? (shift % count + count) % count : 0;
      std::rotate(stack_.end() - count, stack_.end() - up, stack_.end());
      return;
    }
    default:
      // An operator without a case gives up the compilation.
      Require(false);
  }
}

void WideCompiler::Block(uint32_t block) {
  // A procedure inside the block is only pushed. Its code is compiled when Choose gets to it,
  // through Side and back to here, so one that is popped instead adds no steps.
  for (const CalculatorItem* item = code_ + block; item->type != kEndOfBlock; ++item) {
    const int32_t integer = item->value.integer;
    if (item->type == OLMItemOperator) {
      Operate(integer);
    } else if (item->type == OLMItemProcedure) {
      Push(Kind::Procedure, static_cast<uint32_t>(integer));
    } else if (item->type == OLMItemReal) {
      PushConstant(Kind::Real, item->value.real);
    } else if (item->type == OLMItemBoolean) {
      PushConstant(Kind::Truth, integer != 0);
    } else {
      // Widened first, because the smallest int32_t has no absolute value in 32 bits.
      Require(std::abs(int64_t{integer}) < int64_t{1} << 24);
      PushConstant(Kind::Integer, static_cast<float>(integer));
    }
  }
}

bool WideCompiler::Compile(int inputs, int outputs) {
  try {
    for (int i = 0; i < inputs; ++i) {
      // Inputs are values that no step writes: they are filled in from outside through
      // Runner::Input.
      program_.inputs_.push_back(values_);
      Push(Kind::Real, values_++);
    }
    Block(0);
    Require(stack_.size() == static_cast<size_t>(outputs));
    for (const Item& item : stack_) {
      Require(item.kind <= Kind::Number);
      // The lowest item of the stack becomes output 0.
      program_.outputs_.push_back(item.place);
    }
  } catch (const Refusal&) {
    // The program is left half built, and WideProgram::Compile discards it.
    return false;
  }
  AssignRegisters();
  return true;
}

// Until here, every value has a register of its own. Registers are reused after the last reading of
// their value, which keeps them in the processor's cache.
void WideCompiler::AssignRegisters() {
  constexpr size_t kNever = 0, kForever = ~size_t{0};
  Vector<size_t> lastUse(values_, kNever);
  lastUse[kAll] = lastUse[kDoubtful] = kForever;
  for (size_t i = 0; i < program_.steps_.size(); ++i) {
    const WideProgram::Step& step = program_.steps_[i];
    // Writing counts as a use, so a result that nothing reads gives its register back at the step
    // that writes it.
    for (const uint32_t value : {step.a, step.b, step.mask, step.to})
      lastUse[value] = std::max(lastUse[value], i);
  }
  for (const uint32_t value : program_.inputs_) lastUse[value] = kForever;
  for (const uint32_t value : program_.outputs_) lastUse[value] = kForever;

  Vector<uint32_t> places(values_), unused;
  const auto place = [&](uint32_t value) {
    if (unused.empty()) return places[value] = static_cast<uint32_t>(program_.registers_++);
    places[value] = unused.back();
    unused.pop_back();
    return places[value];
  };
  // No register is free yet, so these two get 0 and 1, the numbers that Runner uses for them.
  for (uint32_t value = 0; value <= kDoubtful; ++value) place(value);
  for (uint32_t& value : program_.inputs_) value = place(value);
  for (size_t i = 0; i < program_.steps_.size(); ++i) {
    WideProgram::Step& step = program_.steps_[i];
    // The step's fields are overwritten with registers below, while lastUse and places go by the
    // numbers of values.
    const WideProgram::Step values = step;
    const bool isNew = values.to > kDoubtful;  // each is written once
    // The result gets its register before those of the operands are freed, so it never shares one
    // with them. The __restrict in RunSteps depends on this order.
    if (isNew) step.to = place(values.to);
    step.a = places[values.a];
    step.b = places[values.b];
    step.mask = places[values.mask];
    std::array read{values.a, values.b, values.mask, values.to};
    // In `dup mul` one value is both operands. Freed twice, its register would go to two later
    // values at once.
    std::ranges::sort(read);
    const auto end = std::unique(read.begin(), read.end());
    for (auto value = read.begin(); value != end; ++value)
      if (lastUse[*value] == i) unused.push_back(places[*value]);
  }
  for (uint32_t& value : program_.outputs_) value = places[value];
}

std::unique_ptr<WideProgram> WideProgram::Compile(const CalculatorItem* code, int inputs,
                                                  int outputs) {
  std::unique_ptr<WideProgram> program(new WideProgram);
  if (!WideCompiler(*program, code).Compile(inputs, outputs)) return nullptr;
  return program;
}

}  // namespace olm
