// A function computed by a program of the PostScript calculator (olm_function.h has its form).
#pragma once

#include <memory>

#include "function.h"
#include "olm_function.h"

namespace olm {

struct CalculatorItem;
class WideProgram;

class PCFunction : public Function {
 public:
  // Copies the program with all its procedures. OLMInternalException without a range, for a missing
  // block or missing items, and for procedures that nest or multiply without end.
  PCFunction(const FunctionSignature& signature, const OLMCalculatorBlock* program);
  ~PCFunction() override;

  const OLMCalculatorBlock& GetProgram() const { return blocks_.front(); }

  // After an error the outputs are the least of their ranges.
  FunctionError Evaluate(const float* in, float* out) const override;
  void EvaluateRun(const FunctionRun& run, float start, float step) const override;
  void EvaluateRow(const FunctionRun& run, const FunctionRow& row) const override;
  bool Equal(const Function& other) const override;

 private:
  const OLMCalculatorBlock* Copy(const OLMCalculatorBlock& block);
  template <typename PointAt>
  void EvaluateMany(const FunctionRun& run, PointAt pointAt) const;

  // The program in the form that clients read. Reserved in full before the copy, since blocks and
  // items point at each other.
  Vector<OLMCalculatorBlock> blocks_;
  Vector<OLMCalculatorItem> items_;

  Vector<CalculatorItem> code_;        // in the form that runs
  std::unique_ptr<WideProgram> wide_;  // for many points at once; null if it can't be compiled
};

}  // namespace olm
