#include "field_search.h"

#include <algorithm>

#include "record_fields.h"

namespace krv {

void FieldSearch::Add(const TKRVCursor& cursor, std::string_view name, TKRVKeyRelation relation,
                      const TKRVVariant& value) {
  const TKRVFieldDef* shown = cursor.FieldDefs.FindByName(name);
  if (!shown) throw EKRVException::CreateFmt(30115, "Field '%s' not found", name);
  const auto fieldNo = static_cast<size_t>(shown->TableFieldNo);
  tests_.push_back({fieldNo, &cursor.TableFieldDefs[fieldNo], relation, value});
}

bool FieldSearch::IsTrue() {
  return std::ranges::all_of(tests_, [&](const Test& test) {
    TKRVVariant value;
    ReferToField(record_, test.fieldNo, *test.field, value);
    // The field may go on after the text that is looked for, not the other way round.
    if (options_.PartialKey && value.GetStringLength() < test.value.GetStringLength()) return false;
    const int order = value.Compare(test.value, options_.CaseInsensitive, options_.PartialKey);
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
