#include "pc_function.h"

#include <algorithm>

#include "calculator.h"

namespace olm {
namespace {

constexpr int kDeepestNesting = 255;
constexpr size_t kMostItems = 1 << 20;

struct ProgramSize {
  size_t blocks = 0, items = 0;
};

void Measure(const OLMCalculatorBlock* block, int depth, ProgramSize& size) {
  if (!block || (block->count && !block->items) || depth > kDeepestNesting)
    throw OLMInternalException();
  ++size.blocks;
  size.items += block->count;
  if (size.items > kMostItems) throw OLMInternalException();
  for (const OLMCalculatorItem& item : ItemsOf(*block))
    if (item.type == OLMItemProcedure) Measure(item.value.procedure, depth + 1, size);
}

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
  if (Range().empty()) throw OLMInternalException();
  ProgramSize size;
  Measure(program, 0, size);
  blocks_.reserve(size.blocks);
  items_.reserve(size.items);
  Copy(*program);
  code_ = Flatten(GetProgram());
}

PCFunction::~PCFunction() = default;

const OLMCalculatorBlock* PCFunction::Copy(const OLMCalculatorBlock& block) {
  const std::span<OLMCalculatorItem> items(items_.data() + items_.size(), block.count);
  items_.insert(items_.end(), block.items, block.items + block.count);
  const OLMCalculatorBlock& copy = blocks_.emplace_back(block.count, items.data());
  for (OLMCalculatorItem& item : items)
    if (item.type == OLMItemProcedure) item.value.procedure = Copy(*item.value.procedure);
  return &copy;
}

FunctionError PCFunction::Evaluate(const float* in, float* out) const {
  Calculator calculator(code_.data());
  for (int i = 0; i < DimIn(); ++i) calculator.PushReal(ClampInput(i, in[i]));
  calculator.Run();
  for (int j = DimOut() - 1; j >= 0; --j) out[j] = ClampOutput(j, calculator.PopReal());
  const FunctionError error = calculator.Finish();
  if (error != FunctionError::None)
    for (int j = 0; j < DimOut(); ++j) out[j] = Range()[2 * j];
  return error;
}

bool PCFunction::Equal(const Function& other) const {
  return this == &other ||
         (Function::Equal(other) &&
          SameBlock(GetProgram(), static_cast<const PCFunction&>(other).GetProgram()));
}

}  // namespace olm
