/*
 * Holds what all kinds of functions share, and turns their values into bytes. The constructor
 * checks the signature and copies its pairs. EvaluateRun and EvaluateRow call the virtual Evaluate
 * for one pixel after another and store each output through FunctionRun::Put, so a derived class
 * can do with Evaluate alone or override them with faster loops. PutAll instead stores one output
 * for a whole run. BuildTable samples a function of one input through a blender into a new
 * SampledFunction.
 */
#include "function.h"

#include <bit>
#include <cstring>

#include "sampled_function.h"
#include "wide_vectors.h"

namespace olm {
namespace {

// Replaces the first byte of each of `count` pixels of four bytes, a word at a time.
void PutIntoWords(const float* values, int count, float least, float scale, uint8_t* pixels) {
  // Only in this byte order is a pixel's first byte the lowest of its word.
  static_assert(std::endian::native == std::endian::little);
  for (int i = 0; i < count; ++i, pixels += sizeof(uint32_t)) {
    uint32_t word;
    std::memcpy(&word, pixels, sizeof word);
    // The other three bytes go back as they were. For output 1 they are bytes 2 and 3 of this
    // pixel and byte 0 of the next.
    word = (word & ~0xFFu) | FunctionRun::ToLevel((values[i] - least) * scale);
    std::memcpy(pixels, &word, sizeof word);
  }
}

// Checks a number of inputs or outputs.
size_t Checked(uint32_t values) {
  constexpr uint32_t kMostValues = 0xFFFF;
  if (values == 0 || values > kMostValues)
    throw OLMInternalException("a function has no inputs or outputs, or too many");
  return values;
}

}  // namespace

void FunctionRun::PutAll(int output, const float* values) const {
  const float least = outputMap ? outputMap[2 * output] : 0;
  const float scale = outputMap ? outputMap[2 * output + 1] : 1;
  uint8_t* const to = bytes + output;
  const size_t step = stride;
  const int length = count;
  // The word of the last pixel may reach beyond the run.
  const int words = step == sizeof(uint32_t) ? std::max(length - 1, 0) : 0;
  InWideVectors<PutIntoWords>(values, words, least, scale, to);
  // Takes the last pixel, or the whole run if the stride isn't 4.
  for (int i = words; i < length; ++i) to[i * step] = ToByte((values[i] - least) * scale);
}

FunctionRow::FunctionRow(double x, double y, const FloatMatrix& m)
    : startX(m.a * x + m.c * y + m.tx), startY(m.b * x + m.d * y + m.ty), stepX(m.a), stepY(m.b) {}

Function::Function(FunctionType type, const FunctionSignature& signature)
    : OLMObject(ObjectClass::Function),
      type_(type),
      inputs_(static_cast<int>(signature.inputs)),
      outputs_(static_cast<int>(signature.outputs)),
      domain_(signature.domain, 2 * Checked(signature.inputs), {0, 1}),
      range_(signature.range, signature.range ? 2 * Checked(signature.outputs) : 0) {
  // The range checks this number only when there is one, so it is checked here for functions
  // without limits.
  Checked(signature.outputs);
}

void Function::EvaluateRun(const FunctionRun& run, float start, float step) const {
  Vector<float> in(static_cast<size_t>(DimIn())), out(static_cast<size_t>(outputs_));
  for (int i = 0; i < run.count; ++i) {
    // Multiplied afresh for each pixel, so that rounding errors don't add up along the run.
    in[0] = start + static_cast<float>(i) * step;
    Evaluate(in.data(), out.data());
    for (int j = 0; j < outputs_; ++j) run.Put(i, j, out[j]);
  }
}

void Function::EvaluateRow(const FunctionRun& run, const FunctionRow& row) const {
  Vector<float> out(static_cast<size_t>(outputs_));
  for (int i = 0; i < run.count; ++i) {
    const FloatPoint point = row.At(i);
    const float in[] = {point.x, point.y};
    Evaluate(in, out.data());
    for (int j = 0; j < outputs_; ++j) run.Put(i, j, out[j]);
  }
}

Ref<Function> Function::BuildTable(std::span<const float> range, ConstBlender& blender) const {
  constexpr uint32_t kEntries = 256;
  const bool takesInput = blender.TakesFunctionInput();
  if (DimIn() != 1 || (!takesInput && blender.GetInputCount() != outputs_)) return nullptr;

  const size_t size = range.size() / 2;
  zev::TZEVSharedBuffer bytes(kEntries * size);
  const FunctionRun table{reinterpret_cast<uint8_t*>(bytes.data()), size, kEntries};
  Vector<float> out(static_cast<size_t>(outputs_)), color(size);
  for (int i = 0; i < table.count; ++i) {
    // Dividing by 255 puts entry 0 at the start of the domain and entry 255 at its end.
    const float t = domain_[0] + (domain_[1] - domain_[0]) * static_cast<float>(i) / (kEntries - 1);
    if (!takesInput) Evaluate(&t, out.data());
    blender.Blend(takesInput ? &t : out.data(), color.data());
    // A byte holds the place of a colour within its pair: 50 in (-100, 100) is 0.75, stored as
    // 191.
    for (size_t j = 0; j < size; ++j)
      table.Put(i, static_cast<int>(j),
                (color[j] - range[2 * j]) / (range[2 * j + 1] - range[2 * j]));
  }
  return New<SampledFunction>(
      FunctionSignature{1, Domain().data(), static_cast<uint32_t>(size), range.data()},
      OLMSampledFunctionParams{SampledFunction::kLinear, nullptr, nullptr, &kEntries},
      New<SampleFunctionDataSource>(std::move(bytes), 8));
}

bool Function::Equal(const Function& other) const {
  // Comparing the domains covers the number of inputs, but ranges may be empty, so the outputs are
  // compared too.
  return type_ == other.type_ && outputs_ == other.outputs_ && domain_ == other.domain_ &&
         range_ == other.range_;
}

}  // namespace olm
