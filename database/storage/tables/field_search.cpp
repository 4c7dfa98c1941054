#include "field_search.h"

#include <algorithm>

#include "table_data.h"

namespace krv {

void FieldSearch::Add(std::string_view name, TKRVKeyRelation relation, const TKRVVariant& value) {
  const TKRVFieldDef* shown = cursor_.FieldDefs.FindByName(name);
  if (!shown) throw FieldNotFound(errors::FieldUnknown, name);
  tests_.push_back({static_cast<size_t>(shown->TableFieldNo), relation, value});
}

bool FieldSearch::IsTrue() {
  return std::ranges::all_of(tests_, [&](const Test& test) {
    TKRVVariant value;
    cursor_.TableData()->ReadField(cursor_, record_, test.fieldNo, value);
    // With PartialKey, the field's text may continue after the wanted text, also in a BLOB or in BYTES. Other values
    // must match whole.
    const bool mayGoOn = options_.PartialKey && test.value.IsString();
    if (mayGoOn)
      value.ReadAsText();
    else if (value.DataType() != BaseType::Blob)
      value.ReadLargeObjectAsText();
    const bool isPartial =
        mayGoOn && value.IsString() && value.GetStringLength() >= test.value.GetStringLength();
    const int order = options_.CaseInsensitive ? value.CompareInAnyCase(test.value, isPartial)
                                               : value.Compare(test.value, false, isPartial);
    using enum TKRVKeyRelation;
    switch (test.relation) {
      case Less:
        return order < 0;
      case Greater:
        return order > 0;
      case LessOrEqual:
        return order <= 0;
      case GreaterOrEqual:
        return order >= 0;
      default:
        return order == 0;
    }
  });
}

void FieldSearch::ListComparisons(std::vector<TKRVFieldComparison>& found) const {
  if (options_.PartialKey) return;
  for (const Test& test : tests_)
    found.push_back({test.fieldNo, test.relation, &test.value, options_.CaseInsensitive});
}

}  // namespace krv
