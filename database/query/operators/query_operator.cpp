#include "query_operator.h"

#include "code_page.h"
#include "made_records.h"
#include "native_errors.h"

namespace krv {

namespace {

// Most names differ in length already.
bool AreSame(std::string_view a, std::string_view b) {
  return a.size() == b.size() && EqualIgnoringCase(a, b);
}

}  // namespace

bool TKRVFieldLink::IsIn(std::string_view table, bool byHiddenName) const {
  if (table.empty()) return true;
  const bool isNameHidden = !Alias.empty();
  if (isNameHidden && !byHiddenName) return EqualIgnoringCase(table, Alias);
  return isNameHidden == byHiddenName && EqualIgnoringCase(table, TableName);
}

EKRVException CannotCompareFields(int32_t code, const TKRVFieldLink& left,
                                  const TKRVFieldLink& right) {
  const auto reason = EKRVException::CreateFmt(
      errors::TypesNotComparable, "Cannot compare Incompatible DataTypes: '%s' and '%s'",
      BaseTypeToSQLName(left.Column.Type), BaseTypeToSQLName(right.Column.Type));
  return EKRVException::CreateFmt(code, "Cannot compare values for fields: %s, %s. Error: %s",
                                  left.FieldName, right.FieldName, std::string_view(reason.what()));
}

void TKRVAO::TakeConditions(TKRVExpression& conditions) {
  condition_.AndWith(
      conditions.TakeConditions([this](TKRVExprNode& node) { return node.AppliesTo(*this); }));
}

bool TKRVAO::HasDetails() const {
  return std::ranges::any_of(Fields,
                             [](const TKRVFieldLink& field) { return field.Column.IsDetail(); });
}

bool TKRVAO::ReadsDetails(TKRVExprNode& node) {
  return std::ranges::any_of(TKRVExpression::ListOwnColumns(node), &TKRVColumn::IsDetail);
}

void TKRVAO::Bind(const TKRVScope& outer) { condition_.Bind(ScopeWith(outer)); }

// The guess for groups, sets and sorted rows, whose number is unknown: between a small table and a
// large one.
TRowEstimate TKRVAO::Estimate() {
  constexpr double kGuess = 1000;
  return {kGuess, kGuess};
}

TKRVColumn TKRVAO::ColumnIn(const TKRVAO& other, size_t first, const TKRVColumn& column) const {
  TKRVColumn moved = column;
  moved.Record = other.Row().data() + first + (column.Record - row_.data());
  return moved;
}

ptrdiff_t TKRVAO::NumberOf(const TKRVColumn& column) const {
  const auto found = std::ranges::find_if(
      Fields, [&](const TKRVFieldLink& field) { return field.Column.IsSameAs(column); });
  return found == Fields.end() ? -1 : found - Fields.begin();
}

TKRVScope TKRVAO::ScopeWith(const TKRVScope& outer) {
  TKRVScope scope{this};
  scope.insert(scope.end(), outer.begin(), outer.end());
  return scope;
}

void TKRVAO::ReplaceField(size_t number, const TKRVColumn& common) {
  TKRVFieldLink own = Fields[number];
  own.FieldName.clear();
  Fields[number].Column = common;
  Fields[number].TableName.clear();
  Fields[number].Alias.clear();
  // A column that was common already has no table by whose name it could be found.
  if (!own.TableName.empty() || !own.Alias.empty())
    Fields.insert(Fields.begin() + static_cast<ptrdiff_t>(number) + 1, std::move(own));
}

void TKRVAO::SetAlias(const std::string& alias) {
  std::erase_if(Fields, &TKRVFieldLink::IsReplaced);
  for (TKRVFieldLink& field : Fields) {
    field.TableName.clear();
    field.Alias = alias;
    field.SourceName = field.FieldName;
  }
}

const TKRVFieldLink* TKRVAO::FindField(std::string_view table, std::string_view name) const {
  const TKRVFieldLink* const field = FindField(table, name, false);
  return field ? field : FindField(table, name, true);
}

const TKRVFieldLink* TKRVAO::FindField(std::string_view table, std::string_view name,
                                       bool byHiddenName) const {
  for (const auto called : {&TKRVFieldLink::SourceName, &TKRVFieldLink::FieldName}) {
    for (const TKRVFieldLink& field : Fields) {
      if (AreSame(field.*called, name) && field.IsIn(table, byHiddenName)) return &field;
    }
  }
  return nullptr;
}

const TKRVFieldLink* TKRVAO::FindShownField(std::string_view table, std::string_view name) const {
  const auto shown = std::ranges::find_if(
      Fields, [&](const TKRVFieldLink& field) { return AreSame(field.FieldName, name); });
  return table.empty() && shown != Fields.end() ? &*shown : FindField(table, name);
}

bool TKRVAO::FindColumn(std::string_view table, std::string_view name, bool byHiddenName,
                        TKRVColumn& column) {
  const TKRVFieldLink* field = FindField(table, name, byHiddenName);
  if (field) column = field->Column;
  return field != nullptr;
}

void TKRVAO::ReadLargeObject(const TKRVColumn&, const std::byte* field, TKRVVariant& value) {
  ReadLargeObjectCell(field, value);
}

void TKRVAO::SetRecords(std::vector<size_t> sizes) {
  recordSizes_ = std::move(sizes);
  row_.assign(recordSizes_.size(), nullptr);
}

}  // namespace krv
