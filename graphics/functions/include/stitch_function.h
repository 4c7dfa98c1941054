// A function whose domain is cut into parts, with a function of one input, a piece, for each.
#pragma once

#include "function.h"

namespace olm {

class StitchFunction : public Function {
 public:
  // Takes k functions, k - 1 bounds and k encode pairs (null: 0 to 1). HVNException when there are
  // no functions, or their domains or ranges don't fit; OLMInternalException for missing bounds,
  // for functions with other numbers of inputs or outputs, and for those that nest without end.
  StitchFunction(const FunctionSignature& signature, Ref<FunctionList> list, const float* bounds,
                 const float* encode);

  const Ref<FunctionList>& GetFunctionList() const { return list_; }
  std::span<const Ref<Function>> Pieces() const { return list_->First(pieces_); }
  std::span<const float> Bounds() const { return bounds_; }
  std::span<const float> Encode() const { return encode_; }

  // A value on a bound belongs to the piece above it.
  FunctionError Evaluate(const float* in, float* out) const override;
  void EvaluateRun(const FunctionRun& run, float start, float step) const override;
  void EvaluateEnd(const FunctionRun& pixel, float x) const override;
  double StepsBetween(float from, float to) const override;
  Ref<Function> BuildTable(std::span<const float> range, ConstBlender& blender) const override;
  bool Equal(const Function& other) const override;

 private:
  void CheckPiece(const Function& piece) const;
  size_t PieceAt(float x) const;
  float Start(size_t piece) const { return piece == 0 ? Domain()[0] : bounds_[piece - 1]; }
  float End(size_t piece) const { return piece + 1 == pieces_ ? Domain()[1] : bounds_[piece]; }
  float Encoded(size_t piece, float x) const;

  Ref<FunctionList> list_;
  size_t pieces_;  // of the list, to which clients may add others
  FewNumbers<3> bounds_;
  FewNumbers<8> encode_;
  int nesting_ = 0;       // levels of stitching functions below this one
  size_t allPieces_ = 0;  // on all levels, a shared one as often as it is named
};

}  // namespace olm
