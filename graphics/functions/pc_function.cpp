/*
 * Runs a calculator program, a tree of nested procedures, to turn inputs into outputs. The
 * constructor measures the tree, copies it into two arrays, flattens the copy and, for at most two
 * inputs, also compiles it for many points at once. Evaluate runs the flat code for one point.
 * Longer runs and rows go through EvaluateMany, which hands points that the wide program marks as
 * doubtful back to Evaluate.
 */
#include "pc_function.h"

#include <algorithm>
#include <array>

#include "calculator.h"
#include "wide_program.h"

namespace olm {
namespace {

constexpr int kDeepestNesting = 255;
constexpr size_t kMostItems = 1 << 20;
constexpr int kFewPoints = 8;       // fewer are faster one by one
constexpr int kMostWideInputs = 2;  // of the functions that are asked for runs and rows

struct ProgramSize {
  size_t blocks = 0, items = 0;
};

// Counts a procedure as often as it is named, as Copy does. The depth limit stops programs that
// contain themselves; the limit on items stops those whose procedures each name the next one twice
// and so double with every level.
void Measure(const OLMCalculatorBlock* block, int depth, ProgramSize& size) {
  if (!block || (block->count && !block->items) || depth > kDeepestNesting)
    throw OLMInternalException("a calculator program lacks a procedure or is nested too deep");
  ++size.blocks;
  size.items += block->count;
  if (size.items > kMostItems) throw OLMInternalException("a calculator program is too long");
  for (const OLMCalculatorItem& item : ItemsOf(*block))
    if (item.type == OLMItemProcedure) Measure(item.value.procedure, depth + 1, size);
}

// Compares structure, not results: the integer 1 and the real 1.0 differ. The recursion ends
// because both programs have passed Measure.
bool SameBlock(const OLMCalculatorBlock& first, const OLMCalculatorBlock& second) {
  return std::ranges::equal(ItemsOf(first), ItemsOf(second), [](const auto& a, const auto& b) {
    if (a.type != b.type) return false;
    if (a.type == OLMItemReal) return a.value.real == b.value.real;
    if (a.type == OLMItemProcedure) return SameBlock(*a.value.procedure, *b.value.procedure);
    return a.type >= OLMItemInteger && a.type <= OLMItemOperator &&
           a.value.integer == b.value.integer;
  });
}

}  // namespace

PCFunction::PCFunction(const FunctionSignature& signature, const OLMCalculatorBlock* program)
    : Function(FunctionType::Calculator, signature) {
  if (Range().empty()) throw OLMInternalException("a calculator function needs a range");
  ProgramSize size;
  Measure(program, 0, size);
  // Copy keeps pointers into both arrays, so they need their full capacity before it starts.
  blocks_.reserve(size.blocks);
  items_.reserve(size.items);
  Copy(*program);
  code_ = Flatten(GetProgram());
  if (DimIn() <= kMostWideInputs) wide_ = WideProgram::Compile(code_.data(), DimIn(), DimOut());
}

PCFunction::~PCFunction() = default;

// Puts a block's items side by side and those of its procedures behind them: three items, one of
// them a procedure of two, take places 0 to 2, then 3 and 4. Until the loop reaches it, a copied
// item still points to the caller's procedure.
const OLMCalculatorBlock* PCFunction::Copy(const OLMCalculatorBlock& block) {
  const std::span<OLMCalculatorItem> items(items_.data() + items_.size(), block.count);
  items_.insert(items_.end(), block.items, block.items + block.count);
  blocks_.push_back({block.count, items.data()});
  const OLMCalculatorBlock& copy = blocks_.back();
  for (OLMCalculatorItem& item : items)
    if (item.type == OLMItemProcedure) item.value.procedure = Copy(*item.value.procedure);
  return &copy;
}

FunctionError PCFunction::Evaluate(const float* in, float* out) const {
  Calculator calculator(code_.data());
  for (int i = 0; i < DimIn(); ++i) calculator.PushReal(ClampInput(i, in[i]));
  calculator.Run();
  // The last output lies on top of the stack, so they come off in reverse.
  for (int j = DimOut() - 1; j >= 0; --j) out[j] = ClampOutput(j, calculator.PopReal());
  const FunctionError error = calculator.Finish();
  if (error != FunctionError::None)
    for (int j = 0; j < DimOut(); ++j) out[j] = Range()[2 * j];
  return error;
}

// Gives each point the same result as Evaluate.
template <typename PointAt>
void PCFunction::EvaluateMany(const FunctionRun& run, PointAt pointAt) const {
  WideProgram::Runner runner(*wide_);
  Vector<float> out(static_cast<size_t>(DimOut()));
  for (int first = 0; first < run.count; first += WideProgram::kPoints) {
    const FunctionRun part = run.Part(first, std::min(run.count - first, WideProgram::kPoints));
    // Lanes beyond a short last part repeat its last point, so that they have defined inputs; part
    // leaves them out when writing.
    for (int k = 0; k < WideProgram::kPoints; ++k) {
      const std::array<float, kMostWideInputs> in = pointAt(first + std::min(k, part.count - 1));
      for (int i = 0; i < DimIn(); ++i) runner.Input(i)[k] = ClampInput(i, in[i]);
    }
    runner.Run();
    for (int j = 0; j < DimOut(); ++j) {
      WideProgram::Lanes values;
      for (int k = 0; k < WideProgram::kPoints; ++k)
        values[k] = ClampOutput(j, runner.Output(j)[k]);
      part.PutAll(j, values);
    }
    // Must follow PutAll, whose values it replaces. On an error Evaluate has already set out to
    // the lower limits, so its return value isn't needed.
    for (int k = 0; k < part.count; ++k) {
      if (runner.Doubtful()[k] == 0) continue;
      Evaluate(pointAt(first + k).data(), out.data());
      for (int j = 0; j < DimOut(); ++j) part.Put(k, j, out[j]);
    }
  }
}

void PCFunction::EvaluateRun(const FunctionRun& run, float start, float step) const {
  if (!wide_ || run.count < kFewPoints) return Function::EvaluateRun(run, start, step);
  EvaluateMany(run, [=](int i) { return std::array{start + static_cast<float>(i) * step, 0.0f}; });
}

void PCFunction::EvaluateRow(const FunctionRun& run, const FunctionRow& row) const {
  if (!wide_ || run.count < kFewPoints) return Function::EvaluateRow(run, row);
  EvaluateMany(run, [&](int i) {
    const FloatPoint point = row.At(i);
    return std::array{point.x, point.y};
  });
}

bool PCFunction::Equal(const Function& other) const {
  return this == &other ||
         (Function::Equal(other) &&
          SameBlock(GetProgram(), static_cast<const PCFunction&>(other).GetProgram()));
}

}  // namespace olm
