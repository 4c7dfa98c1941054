// A calculator program as straight code for many points at once.
//
// The compiler tracks the stack, so the code works on registers, and operators that only move items
// need no code. A register has a number for each of 64 points. Of an if or ifelse, each side is
// computed when any point takes it, and every point selects its own result.
//
// All numbers are floats. Integers are exact in them below 2^24; points that come to larger ones are
// marked as doubtful, and so are those for which the program fails: the Calculator decides on them.
#pragma once

#include <memory>
#include <span>

#include "calculator.h"
#include "olm_memory.h"

namespace olm {

class WideProgram : public Allocated {
 public:
  static constexpr int kPoints = 64;
  using Lanes = float[kPoints];

  // Null when the stack can't be tracked: for programs that always fail, whose choices leave
  // different stacks, or that compute how many items to move.
  static std::unique_ptr<WideProgram> Compile(const CalculatorItem* code, int inputs, int outputs);

  // The registers of a program, for any number of runs.
  class Runner {
   public:
    explicit Runner(const WideProgram& program);

    Lanes& Input(int i) { return registers_[program_.inputs_[static_cast<size_t>(i)]].at; }
    void Run();
    const Lanes& Output(int i) const {
      return registers_[program_.outputs_[static_cast<size_t>(i)]].at;
    }
    const Lanes& Doubtful() const;  // other than 0 for points without a result

   private:
    friend class WideProgram;
    struct Register {
      Lanes at;
    };
    const WideProgram& program_;
    Vector<Register> registers_;
  };

 private:
  friend class WideCompiler;
  enum class Op : uint8_t;

  struct Step {
    Op op;
    uint32_t to = 0, a = 0, b = 0;
    uint32_t mask = 0;   // the points that come here; of Select those that take `a`
    float constant = 0;  // of Constant
    uint32_t next = 0;   // of SkipUnlessAny: where to go on
  };
  static void RunSteps(const Step* steps, size_t count, Runner::Register* registers);

  Vector<Step> steps_;
  Vector<uint32_t> inputs_, outputs_;  // their registers
  size_t registers_ = 0;
};

}  // namespace olm
