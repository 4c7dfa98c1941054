// Reals are floats on the stack and doubles within an operator. Results of arithmetic that are too large
// for integers of 32 bits are reals.

#include "calculator.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <functional>

#include "calculator_math.h"

namespace olm {
namespace {

// A double holds every 32-bit integer and every float exactly, so mixed operands meet without
// loss.
double ValueOf(CalculatorItem number) {
  return number.type == OLMItemInteger ? number.value.integer : double{number.value.real};
}
bool IsNumber(CalculatorItem item) {
  return item.type == OLMItemInteger || item.type == OLMItemReal;
}
int32_t Truncate(double x) { return FloorToInt(std::trunc(x)); }  // saturates

// Takes the place of an item whose type Append does not know, so that flattening succeeds and only
// running the item can fail.
constexpr CalculatorItem kUnknownOperator = {OLMItemOperator, {.integer = -1}};

// Appends a block and its procedures, and answers where it starts.
int32_t Append(const OLMCalculatorBlock& block, Vector<CalculatorItem>& code) {
  const size_t start = code.size();
  // Room for the block and its end mark is made before any recursion, so its items stay together
  // and its procedures follow. A block of 3 items at 0 fills 0 to 3, and its first procedure
  // starts at 4.
  code.resize(start + block.count + 1, {kEndOfBlock, {}});
  for (size_t at = start; const OLMCalculatorItem& given : ItemsOf(block)) {
    CalculatorItem item = kUnknownOperator;
    if (given.type == OLMItemProcedure)
      item = {given.type, {.integer = Append(*given.value.procedure, code)}};
    else if (given.type == OLMItemReal)
      item = {given.type, {.real = given.value.real}};
    else if (given.type >= OLMItemInteger && given.type <= OLMItemOperator)
      item = {given.type, {.integer = given.value.integer}};
    // Stored by index after the recursion, which may have moved the vector's memory.
    code[at++] = item;
  }
  return static_cast<int32_t>(start);
}

}  // namespace

// The program's own block starts at index 0. A procedure item holds the index of its block in the
// same vector.
Vector<CalculatorItem> Flatten(const OLMCalculatorBlock& program) {
  Vector<CalculatorItem> code;
  Append(program, code);
  return code;
}

// ---- The stack ----

void Calculator::Fail(FunctionError error) {
  // The first error is kept. Later ones may merely follow from it, since an operator goes on with
  // empty items after a failed pop.
  if (error_ == FunctionError::None) error_ = error;
}

void Calculator::Push(Item item) {
  if (size_ == kCapacity) return Fail(FunctionError::StackOverflow);
  // Store the item as one word: the processor would stall when it loads a word that was stored in
  // halves.
  const auto word = std::bit_cast<uint64_t>(item);
  std::memcpy(&stack_[size_++], &word, sizeof word);
}
void Calculator::PushReal(double value) {
  Push({OLMItemReal, {.real = static_cast<float>(value)}});
}
void Calculator::PushInteger(int64_t value, int32_t type) {
  // Keeps the low 32 bits, which Shift relies on. PushResult tests the range before it comes here.
  Push({type, {.integer = static_cast<int32_t>(value)}});
}
void Calculator::PushResult(int64_t value) {
  // For example, 2147483647 + 1 arrives as 2147483648, changes in the cast and is therefore pushed
  // as a real.
  value == static_cast<int32_t>(value) ? PushInteger(value) : PushReal(static_cast<double>(value));
}

Calculator::Item Calculator::Pop() {
  if (size_ > 0) return stack_[--size_];
  Fail(FunctionError::StackUnderflow);
  return {};
}
Calculator::Item Calculator::Pop(int32_t type) {
  const Item item = Pop();
  if (item.type != type) Fail(FunctionError::TypeCheck);
  return item;
}
Calculator::Item Calculator::PopNumber() {
  const Item item = Pop();
  if (IsNumber(item)) return item;
  Fail(FunctionError::TypeCheck);
  return {};
}
// Integers beyond 24 bits may be rounded: 16777217 becomes 16777216.
float Calculator::PopReal() { return static_cast<float>(ValueOf(PopNumber())); }
int32_t Calculator::PopInteger() {
  const double value = ValueOf(PopNumber());
  // A real with a whole value passes: 3.0 gives 3, while 3.5 fails. A value outside 32 bits
  // saturates, so it differs and fails too.
  const int32_t integer = Truncate(value);
  if (integer != value) Fail(FunctionError::TypeCheck);
  return integer;
}
int32_t Calculator::PopCount() {
  const int32_t count = PopInteger();
  if (count < 0) Fail(FunctionError::TypeCheck);
  // A negative count has failed already; zero keeps the callers' stack positions within bounds.
  return std::max(count, 0);
}

// True when the top `count` items exist, none is a procedure and no error came before. Callers may
// then touch those items without further tests.
bool Calculator::CanMove(int64_t count) {
  const auto isProcedure = [](const Item& item) { return item.type == OLMItemProcedure; };
  if (count > size_)
    Fail(FunctionError::StackUnderflow);
  else if (std::any_of(stack_ + size_ - count, stack_ + size_, isProcedure))
    Fail(FunctionError::TypeCheck);
  return error_ == FunctionError::None;
}

// Depth 0 is the top. With 64 bits, depth + 1 cannot overflow even for the largest count.
void Calculator::CopyFrom(int64_t depth) {
  if (CanMove(depth + 1)) Push(stack_[size_ - 1 - depth]);
}

void Calculator::Roll() {
  const int64_t shift = PopInteger(), count = PopCount();
  if (count > size_) return Fail(FunctionError::StackUnderflow);
  // Brings a shift of either sign into 0 to count - 1, and avoids a remainder by zero. With a b c,
  // count 3 and shift -1, `up` is 2 and the rotation leaves b c a.
  const int64_t up = count ? (shift % count + count) % count : 0;
  Item* top = stack_ + size_;
  if (up && CanMove(count)) std::rotate(top - count, top - up, top);
}

// ---- Numbers ----

template <typename Operation>
void Calculator::Arithmetic(Operation operation) {
  // The second operand is on top, so it is popped first. Integers are widened before the
  // operation: 65536 * 65536 gives 4294967296, which PushResult turns into a real.
  const Item b = PopNumber(), a = PopNumber();
  if (a.type == OLMItemInteger && b.type == OLMItemInteger)
    PushResult(operation(int64_t{a.value.integer}, int64_t{b.value.integer}));
  else
    PushReal(operation(ValueOf(a), ValueOf(b)));
}

void Calculator::Sign(int32_t code) {
  const Item number = PopNumber();
  // Negating -2147483648 is exact in a double; the result no longer fits an integer and becomes a
  // real.
  const double value = code == OLMOpAbs ? std::abs(ValueOf(number)) : -ValueOf(number);
  if (number.type == OLMItemInteger)
    PushResult(static_cast<int64_t>(value));
  else
    PushReal(value);
}

void Calculator::Round(int32_t code) {
  // Integers stay as they are, integer type included. An empty stack goes on to PopReal, which
  // records the underflow.
  if (size_ > 0 && stack_[size_ - 1].type == OLMItemInteger) return;
  const int32_t rounded = Truncate(BeforeTruncation(code, PopReal()));
  if (code == OLMOpCeiling || code == OLMOpRound)
    PushReal(rounded);
  else
    PushInteger(rounded);
}

void Calculator::Divide(int32_t code) {
  if (code == OLMOpDiv) {
    const double b = PopReal(), a = PopReal();
    return b == 0 ? Fail(FunctionError::UndefinedResult) : PushReal(a / b);
  }
  // In 64 bits -2147483648 / -1 does not overflow. Division truncates towards zero and the
  // remainder has the dividend's sign: -5 and 3 give -1 and -2.
  const int64_t b = PopInteger(), a = PopInteger();
  if (b == 0) return Fail(FunctionError::UndefinedResult);
  PushResult(code == OLMOpIdiv ? a / b : a % b);
}

void Calculator::Power() {
  const double exponent = ValueOf(PopNumber()), base = PopReal();
  // A negative base needs a whole exponent: -8 to the power 3 is -512, but to 0.5 it has no real
  // result.
  if (base < 0 && exponent != std::trunc(exponent)) return Fail(FunctionError::UndefinedResult);
  PushReal(std::pow(base, exponent));
}

void Calculator::Atan() {
  const double denominator = PopReal(), numerator = PopReal();
  // Two zeros give no direction; a single zero is a valid operand.
  if (numerator == 0 && denominator == 0) return Fail(FunctionError::UndefinedResult);
  PushReal(AngleOf(numerator, denominator));
}

void Calculator::Sqrt() {
  const double x = PopReal();
  if (x < 0) return Fail(FunctionError::RangeCheck);
  // The square root of -0.0 would be -0.0, so zero is pushed as plain 0.
  PushReal(x == 0 ? 0 : std::sqrt(x));
}

// ---- Bits and truth ----

void Calculator::Shift() {
  const int64_t shift = PopInteger(), value = PopInteger();
  // The distance is taken modulo 32, so 1 shifted by 33 gives 2. Right shifts keep the sign: -8 by
  // -1 gives -4.
  PushInteger(shift >= 0 ? value << shift % 32 : value >> -shift % 32);
}

void Calculator::Not() {
  const Item item = Pop();
  if (item.type == OLMItemInteger) return PushInteger(~item.value.integer);
  if (item.type != OLMItemBoolean) return Fail(FunctionError::TypeCheck);
  PushBoolean(!item.value.integer);
}

template <typename Operation>
void Calculator::Logic(Operation operation) {
  // The first operand must have the second one's type. Integers combine bit by bit, booleans as 0
  // or 1.
  const Item b = Pop(), a = Pop(b.type);
  if (a.type == OLMItemInteger) return PushInteger(operation(a.value.integer, b.value.integer));
  if (a.type != OLMItemBoolean) return Fail(FunctionError::TypeCheck);
  PushBoolean(operation(a.value.integer != 0, b.value.integer != 0));
}

template <typename Comparison>
void Calculator::Compare(Comparison comparison) {
  // Both operands are compared as floats, whereas PopEqual compares numbers as doubles.
  const float b = PopReal(), a = PopReal();
  PushBoolean(comparison(a, b));
}

bool Calculator::PopEqual() {
  const Item b = Pop(), a = Pop();
  // Integers and reals may be equal to each other: 1 equals 1.0.
  if (IsNumber(a) && IsNumber(b)) return ValueOf(a) == ValueOf(b);
  if (a.type == OLMItemBoolean && b.type == OLMItemBoolean)
    return !a.value.integer == !b.value.integer;
  Fail(FunctionError::TypeCheck);
  return false;
}

// ---- Running ----

void Calculator::Choose(int32_t code) {
  const Item otherwise = code == OLMOpIfelse ? Pop(OLMItemProcedure) : Item{};
  const Item then = Pop(OLMItemProcedure), condition = Pop(OLMItemBoolean);
  // Pop returns an item even when its type is wrong, and its value must not be used as the index
  // of a block.
  if (error_ != FunctionError::None) return;
  if (condition.value.integer)
    Run(then.value.integer);
  else if (code == OLMOpIfelse)
    Run(otherwise.value.integer);
}

void Calculator::Operate(int32_t code) {
  switch (code) {
    // clang-format off
    case OLMOpAdd: return Arithmetic(std::plus());
    case OLMOpSub: return Arithmetic(std::minus());
    case OLMOpMul: return Arithmetic(std::multiplies());
    case OLMOpDiv: case OLMOpIdiv: case OLMOpMod: return Divide(code);
    case OLMOpAbs: case OLMOpNeg: return Sign(code);
    case OLMOpCeiling: case OLMOpFloor: case OLMOpRound: case OLMOpTruncate: case OLMOpCvi:
      return Round(code);
    case OLMOpCvr: return PushReal(PopReal());
    case OLMOpSqrt: return Sqrt();
    case OLMOpExp: return Power();
    case OLMOpLn: return PushReal(std::log(double{PopReal()}));
    case OLMOpLog: return PushReal(std::log10(double{PopReal()}));
    case OLMOpSin: return PushReal(SineOf(PopReal()));
    case OLMOpCos: return PushReal(CosineOf(PopReal()));
    case OLMOpAtan: return Atan();

    case OLMOpAnd: return Logic(std::bit_and());
    case OLMOpOr: return Logic(std::bit_or());
    case OLMOpXor: return Logic(std::bit_xor());
    case OLMOpNot: return Not();
    case OLMOpBitshift: return Shift();
    case OLMOpEq: return PushBoolean(PopEqual());
    case OLMOpNe: return PushBoolean(!PopEqual());
    case OLMOpGe: return Compare(std::greater_equal());
    case OLMOpGt: return Compare(std::greater());
    // Differs from less_equal for NaN only, where this answers true.
    case OLMOpLe: return Compare(std::not_fn(std::greater()));
    case OLMOpLt: return Compare(std::less());
    case OLMOpIf: case OLMOpIfelse: return Choose(code);

    case OLMOpDup: return CopyFrom(0);
    // The count leaves the stack before the copy, so index with 0 does the same as dup.
    case OLMOpIndex: return CopyFrom(PopCount());
    case OLMOpRoll: return Roll();
    // clang-format on
    case OLMOpPop:
      Pop();
      return;
    case OLMOpExch:
      if (CanMove(2)) std::swap(stack_[size_ - 1], stack_[size_ - 2]);
      return;
    case OLMOpCopy:
      // Each Push raises size_, so the same expression moves up the originals: with a b and count
      // 2 it reads a, then b. A full stack ends the loop through error_.
      if (const int32_t count = PopCount(); CanMove(count))
        for (int32_t i = 0; i < count && error_ == FunctionError::None; ++i)
          Push(stack_[size_ - count]);
      return;
    default:
      return Fail(FunctionError::TypeCheck);
  }
}

// Procedures met here are only pushed, as the index of their block; Choose calls Run again for the
// one it selects. An error inside also stops the blocks around it.
[[gnu::flatten]] void Calculator::Run(int32_t block) {
  for (const Item* item = code_ + block; item->type != kEndOfBlock && error_ == FunctionError::None;
       ++item) {
    if (item->type == OLMItemOperator)
      Operate(item->value.integer);
    else
      Push(*item);
  }
}

FunctionError Calculator::Finish() {
  // Results must be popped before this call, since leftover items count as an error. An earlier
  // error takes precedence.
  if (size_ > 0) Fail(FunctionError::TypeCheck);
  return error_;
}

}  // namespace olm
