// The stack machine that runs calculator programs.
//
// The machine keeps its first error. Later failures are harmless (a failed pop gives 0), so
// operators don't check between their steps; the program stops after the operator.
#pragma once

#include <span>

#include "function.h"
#include "olm_function.h"

namespace olm {

inline std::span<const OLMCalculatorItem> ItemsOf(const OLMCalculatorBlock& block) {
  return {block.items, block.count};
}

// An item of a program or of the stack, small enough for a register.
struct CalculatorItem {
  int32_t type;  // OLMItemInteger and so on
  union {
    int32_t integer;  // of a procedure: where its first item lies in the code
    float real;
  } value;
};

inline constexpr int32_t kEndOfBlock = -1;  // in place of a type

// A program as one array: each block ends with a mark, and its procedures follow it.
Vector<CalculatorItem> Flatten(const OLMCalculatorBlock& program);

class Calculator {
 public:
  static constexpr int kCapacity = 100;  // of the stack

  explicit Calculator(const CalculatorItem* code) : code_(code) {}

  void PushReal(double value);
  float PopReal();              // or an integer, converted
  void Run(int32_t block = 0);  // by where it starts
  FunctionError Finish();       // items left on the stack are an error too

 private:
  using Item = CalculatorItem;

  void Fail(FunctionError error);
  void Push(Item item);
  void PushInteger(int64_t value, int32_t type = OLMItemInteger);  // keeps the low 32 bits
  void PushResult(int64_t value);                                  // as a real if it is too large
  void PushBoolean(bool value) { PushInteger(value, OLMItemBoolean); }
  Item Pop();
  Item Pop(int32_t type);
  Item PopNumber();
  int32_t PopInteger();  // or a real that is one
  int32_t PopCount();
  bool CanMove(int64_t count);  // the top items, which must be there and be no procedures

  void Operate(int32_t code);
  template <typename Operation>
  void Arithmetic(Operation operation);
  template <typename Operation>
  void Logic(Operation operation);
  template <typename Comparison>
  void Compare(Comparison comparison);
  bool PopEqual();
  void Sign(int32_t code);
  void Round(int32_t code);
  void Divide(int32_t code);
  void Choose(int32_t code);
  void Not();
  void Shift();
  void Power();
  void Atan();
  void Sqrt();
  void CopyFrom(int64_t depth);
  void Roll();

  const Item* code_;
  Item stack_[kCapacity];
  int size_ = 0;
  FunctionError error_ = FunctionError::None;
};

}  // namespace olm
