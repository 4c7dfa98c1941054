#include "field_search.h"

#include <algorithm>

#include "code_page.h"
#include "collation.h"
#include "native_errors.h"
#include "table_data.h"

namespace krv {
namespace {

struct TBounds {
  TKRVVariant First, Behind;  // null: none
};

// Where the texts of a column lie that begin with this value.
TBounds FindTextsWith(const TKRVVariant& beginning, BaseType type, bool ignoreCase) {
  TBounds bounds;
  TKRVVariant text = beginning;
  text.SetDataType(type);
  if (text.IsNull() || text.Compare(beginning) != 0) return bounds;
  if (text.IsWideString()) {
    const std::u16string wide = text.GetAsWideString();
    if (ignoreCase && !IsTogetherInOrder(wide)) return bounds;
    const auto [first, behind] = GetWideTextsAround(ignoreCase ? GetSpelling(wide, false) : wide);
    bounds.First.SetAsWideString(first);
    bounds.Behind.SetAsWideString(behind);
  } else {
    bounds.First.SetAsNarrowText(ignoreCase ? LowerCase(text.Text()) : text.Text());
    bounds.Behind.SetAsNarrowText(GetTextAfterPrefix(text.Text()));
  }
  return bounds;
}

// Makes a text that is a number one that whole numbers and their indexes know. For fractions, spells it as a column of
// this type shows it: 12.50 as 12.5. Other values stay.
TKRVVariant ReadNumber(const TKRVVariant& value, BaseType type) {
  TKRVVariant number = NumberFromText(value);
  if (number.IsNull()) return value;
  if (IsIntegerType(type)) return number;
  if (type == BaseType::Currency) number.ConvertToType(type);
  number.ConvertToType(BaseType::String);
  return number;
}

}  // namespace

void FieldSearch::Add(std::string_view name, TKRVKeyRelation relation, const TKRVVariant& value) {
  const TKRVFieldDef* shown = cursor_.FieldDefs.FindByName(name);
  if (!shown) throw FieldNotFound(errors::FieldUnknown, name);
  tests_.push_back({static_cast<size_t>(shown->TableFieldNo), relation, value});
  Test& test = tests_.back();
  if (IsBaseNumericType(shown->Type)) test.value = ReadNumber(value, shown->Type);
  if (shown->Type == BaseType::Logical) test.value.ReadAsTruth();
  if (!MayGoOn(test) || !IsBaseStringType(shown->Type)) return;
  auto [first, behind] = FindTextsWith(value, shown->Type, options_.CaseInsensitive);
  test.first = std::move(first);
  test.behind = std::move(behind);
}

bool FieldSearch::IsTrue() {
  return std::ranges::all_of(tests_, [&](const Test& test) {
    TKRVVariant value;
    cursor_.TableData()->ReadField(cursor_, record_, test.fieldNo, value);
    // With PartialKey, the field's text may continue after the wanted text, also in a BLOB or in BYTES. Other values
    // must match whole.
    const bool mayGoOn = MayGoOn(test);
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
  for (const Test& test : tests_) {
    if (!MayGoOn(test)) {
      found.push_back({test.fieldNo, test.relation, &test.value, options_.CaseInsensitive});
      continue;
    }
    if (!test.first.IsNull())
      found.push_back({test.fieldNo, TKRVKeyRelation::GreaterOrEqual, &test.first, false});
    if (!test.behind.IsNull())
      found.push_back({test.fieldNo, TKRVKeyRelation::Less, &test.behind, false});
  }
}

}  // namespace krv
