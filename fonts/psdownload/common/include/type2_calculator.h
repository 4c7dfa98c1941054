// The operand stack of Type 2 charstrings, with the operators that only compute: arithmetic,
// conditions, storage, and blends by the masters' weights. Failures are CffConvError.
#pragma once

#include <array>
#include <random>
#include <span>

#include "cff_fault.h"
#include "charstring_code.h"

namespace kerjet {

class Type2Calculator {
 public:
  explicit Type2Calculator(size_t stackLimit) : stackLimit_(stackLimit) {}

  Vector<double>& Stack() { return stack_; }
  void Push(double value) {
    if (stack_.size() >= stackLimit_) CffConvFail(CffConvFault::StackOverflow);
    stack_.push_back(value);
  }
  double Pop();
  // An index or count: fails unless the operand, rounded, lies from 0 up to below `limit`.
  size_t PopBelow(size_t limit);

  // Fails on an operator that draws, hints or calls.
  void Compute(CharOp op);

  // Runs the two programs of a multiple-master font: NDV turns the user's design vector into the
  // normalized one, CDV turns that into the masters' weights.
  void SetDesign(size_t masters, size_t transientSize, std::span<const double> userDesign,
                 platform::ByteView ndv, platform::ByteView cdv);
  std::span<const double> Weights() const { return {registers_[kWeightRegister].data(), masters_}; }
  std::span<const double> NormalizedDesign() const {
    return {registers_[kNormalizedDesignRegister].data(), axes_};
  }

 private:
  static constexpr size_t kRegisterSize = 16;
  static constexpr size_t kLeastTransientSize = 32;

  void CffRunDesignProgram(platform::ByteView program);
  void PushCopy(size_t belowTop);
  void RollTop(size_t count, long by);
  void CopyRegister(bool store);
  void BlendTop(size_t count);

  const size_t stackLimit_;
  Vector<double> stack_;
  size_t masters_ = 1;
  size_t axes_ = 0;
  std::array<std::array<double, kRegisterSize>, 3> registers_{};  // by DesignRegister
  Vector<double> transient_ = Vector<double>(kLeastTransientSize);
  std::minstd_rand random_;
};

}  // namespace kerjet
