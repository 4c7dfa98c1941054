// Functions from m numbers to n numbers: the colours of shadings, tints, transfers, linearization.
//
// A function evaluates single points exactly, and runs of evenly spaced points straight into bytes.
// Runs take short cuts of their own, so the two may differ by a step. Functions are immutable.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "few_numbers.h"
#include "matrix.h"
#include "olm_object.h"

namespace olm {

enum class FunctionType : int32_t { Sampled, Exponential, Stitching, Calculator };

// Only calculator programs fail. The numbers are those that clients see.
enum class FunctionError : int32_t {
  None = 0,
  StackOverflow = 1,
  StackUnderflow = 2,
  TypeCheck = 3,
  UndefinedResult = 4,
  RangeCheck = 6,
};

// The inputs and outputs of every kind of function. The arrays hold (least, most) pairs and are
// copied.
struct FunctionSignature {
  uint32_t inputs = 1;
  const float* domain = nullptr;  // null: 0 to 1
  uint32_t outputs = 1;
  const float* range = nullptr;  // null: no limits
};

// The destination of a run: `count` pixels, `stride` bytes apart, with a byte for each output.
struct FunctionRun {
  static constexpr int kStretch = 256;  // pixels whose values are computed in one vector loop

  uint8_t* bytes;
  size_t stride;
  int count;
  // A pair (a, b) for each output, whose value v counts as (v - a) b; or null.
  const float* outputMap = nullptr;

  FunctionRun Part(int first, int length) const {
    return {bytes + static_cast<size_t>(first) * stride, stride, length, outputMap};
  }
  // Stores a value of 0 to 1, after the map.
  void Put(int pixel, int output, float value) const {
    if (outputMap) value = (value - outputMap[2 * output]) * outputMap[2 * output + 1];
    bytes[static_cast<size_t>(pixel) * stride + static_cast<size_t>(output)] = ToByte(value);
  }
  void PutAll(int output, const float* values) const;  // one for each pixel

  // The byte for a value, in 32 bits, which suits vector loops.
  static uint32_t ToLevel(float value) {
    const float scaled = value * 255 + 0.5f, atLeast = scaled > 0 ? scaled : 0;
    return static_cast<uint32_t>(static_cast<int32_t>(atLeast < 255 ? atLeast : 255));
  }
  static uint8_t ToByte(float value) { return static_cast<uint8_t>(ToLevel(value)); }
};

// The inputs of a row of device pixels, for functions of two inputs.
struct FunctionRow {
  // The row begins at the device point (x, y). `matrix` leads from the device to the inputs.
  FunctionRow(double x, double y, const FloatMatrix& matrix);

  void Skip(int pixels) {
    startX += pixels * stepX;
    startY += pixels * stepY;
  }
  FloatPoint At(int pixel) const {
    return {static_cast<float>(startX + pixel * stepX), static_cast<float>(startY + pixel * stepY)};
  }

  double startX, startY, stepX, stepY;
};

// Makes colours of another space for a shading that is converted.
class ConstBlender {
 public:
  // Converts a colour of GetInputCount() components, or with TakesFunctionInput() the function's
  // input.
  virtual void Blend(const float* in, float* out) = 0;
  virtual bool TakesFunctionInput() const { return false; }
  virtual int GetInputCount() const = 0;
  virtual void SelectPiece(size_t /*piece*/) {}  // of a stitching function, before its colours

 protected:
  ~ConstBlender() = default;
};

class Function : public OLMObject {
 public:
  FunctionType Type() const { return type_; }
  int DimIn() const { return inputs_; }
  int DimOut() const { return outputs_; }
  std::span<const float> Domain() const { return domain_; }  // a (least, most) pair for each input
  std::span<const float> Range() const { return range_; }    // the same for outputs; may be empty

  // Inputs are clamped to the domain, outputs to the range.
  virtual FunctionError Evaluate(const float* in, float* out) const = 0;

  // Evaluates a run along the first input, at start, start + step, and so on.
  virtual void EvaluateRun(const FunctionRun& run, float start, float step) const;
  // Writes one pixel: the colour that a shading which ends at `x` has beyond its end. At an end of
  // the domain, even a stitched piece of no width counts.
  virtual void EvaluateEnd(const FunctionRun& pixel, float x) const { EvaluateRun(pixel, x, 1); }
  // How many even steps between two inputs sample the function finely enough.
  virtual double StepsBetween(float /*from*/, float /*to*/) const { return kUsualSteps; }
  // Evaluates a function of two inputs along a row that lies in the domain.
  virtual void EvaluateRow(const FunctionRun& run, const FunctionRow& row) const;

  // This function followed by the blender, whose colours lie in `range` (pairs), as a table of
  // bytes. Null unless it has one input, and outputs that the blender takes.
  virtual Ref<Function> BuildTable(std::span<const float> range, ConstBlender& blender) const;

  virtual bool Equal(const Function& other) const;

 protected:
  static constexpr double kUsualSteps = 256;

  // OLMInternalException without inputs or outputs.
  Function(FunctionType type, const FunctionSignature& signature);

  // NaN becomes the least.
  static float Clamp(float value, float least, float most) {
    return std::min(std::max(least, value), most);
  }
  float ClampInput(int input, float value) const {
    return Clamp(value, domain_[2 * input], domain_[2 * input + 1]);
  }
  float ClampOutput(int output, float value) const {
    if (Range().empty()) return value;
    return Clamp(value, range_[2 * output], range_[2 * output + 1]);
  }

 private:
  FunctionType type_;
  int inputs_, outputs_;
  FewNumbers<2> domain_;
  FewNumbers<8> range_;
};

// Null equals null.
inline bool FunctionEqual(const Function* a, const Function* b) {
  return a == b || (a && b && a->Equal(*b));
}

// Functions in the order in which they came; the same one may come again. Clients can add functions
// at any time, but remove none. Code that has checked a list therefore remembers its length, and
// ignores what was added later.
class FunctionList : public OLMObject {
 public:
  explicit FunctionList(Ref<Function> first = nullptr) : OLMObject(ObjectClass::FunctionList) {
    if (first) Add(std::move(first));
  }

  void Add(Ref<Function> function) {
    if (functions_.empty()) functions_.reserve(4);
    functions_.push_back(std::move(function));
  }
  std::span<const Ref<Function>> Objects() const { return functions_; }
  std::span<const Ref<Function>> First(size_t count) const { return Objects().first(count); }

 private:
  Vector<Ref<Function>> functions_;
};

}  // namespace olm
