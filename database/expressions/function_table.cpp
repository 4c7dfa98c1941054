#include "function_table.h"

#include <algorithm>

namespace krv {

const TFunction* FindFunction(Keyword word, TFunctionKind kind) {
  const auto* const found = std::ranges::find(kFunctions, word, &TFunction::Word);
  return found != std::end(kFunctions) && found->Kind == kind ? found : nullptr;
}

const TFunction* FindFunction(TKRVExprOperator op) {
  const auto* const found = std::ranges::find(kFunctions, op, &TFunction::Operator);
  return found == std::end(kFunctions) ? nullptr : found;
}

AdvancedType GetResultType(const TFunction& function, AdvancedType argument) {
  switch (function.Result) {
    case TFunctionResult::Text:
    case TFunctionResult::Argument:
      return argument;
    case TFunctionResult::Computed:
      return GetComputedDataType(argument);
    case TFunctionResult::Total: {
      const bool isFraction = IsBetween(AdvancedType::Single, argument, AdvancedType::Extended) ||
                              argument == AdvancedType::Currency;
      if (argument == AdvancedType::Single) return AdvancedType::Float;
      return isFraction ? argument : AdvancedType::LargeInt;
    }
    case TFunctionResult::Float:
      return AdvancedType::Float;
    case TFunctionResult::Integer:
      return AdvancedType::Integer;
    case TFunctionResult::LargeInt:
      break;
  }
  return AdvancedType::LargeInt;
}

}  // namespace krv
