/*
 * Computes the output columns of each input row into a single reused record and drops rows that
 * fail a late condition. Plain columns are made at once by MakeRecord; details, which are costly
 * or depend on details of the input, can wait for MakeDetails on the current row or MakeDetailsOf
 * on a stored one. For that, the record carries a flag byte and the input values the details need.
 * Bind comes before a run, and PrepareRun then fixes which columns are wanted before the input
 * starts.
 */
#include "projection_operator.h"

#include <algorithm>

namespace krv {

namespace {

// Whether an expression is costly: it runs a subquery, or fetches memos, for each row.
bool IsCostly(const TKRVExpression& expression) {
  const auto isLarge = [](const TKRVColumn& column) { return IsBaseBlobType(column.Type); };
  return expression.HasSubquery() ||
         std::ranges::any_of(TKRVExpression::ListOwnColumns(*expression.Root()), isLarge);
}

}  // namespace

void DescribeOutput(TKRVOutputColumn& column) {
  column.Type = GetTypeFor(column.Expression, column.Source.Column);
  AdvancedType& type = column.Type.Type;
  // A result column is never an autoincrement column.
  if (IsAdvancedAutoincType(type)) type = BaseTypeToAdvancedType(AdvancedTypeToBaseType(type));
  // Text and bytes columns get at least length 1, even where the expression reports 0.
  if (IsAdvancedStringOrBytesType(type))
    column.Type.Length = std::max<size_t>(column.Type.Length, 1);
}

TKRVAOTableExpr::TKRVAOTableExpr(Ptr input, std::vector<TKRVOutputColumn> columns, bool hasDetails)
    : input_(std::move(input)),
      columns_(std::move(columns)),
      isNeeded_(std::make_unique<bool[]>(columns_.size())),
      carried_(*input_) {
  // The real size is known only after the layout is finished and the details are reserved.
  SetRecords({0});
  for (const TKRVOutputColumn& column : columns_) {
    Fields.push_back(column.Source);
    Fields.back().FieldName = column.Name;
    layout_.AddColumn(column.Type);
  }
  layout_.Finish(&row_[0], this);
  for (size_t i = 0; i < columns_.size(); ++i) {
    const TKRVExpression& expression = columns_[i].Expression;
    const bool isCopy = expression.IsEmpty();
    const bool reads =
        isCopy ? columns_[i].Source.Column.IsDetail() : ReadsDetails(*expression.Root());
    // Aggregates show the group of the row that is being made.
    const bool canWait = hasDetails && !expression.IsAggregated() && !expression.CountsRows();
    // A plain copy waits only if its source is itself a detail, while an expression also waits if
    // it is costly.
    const bool isDetail = canWait && (reads || (!isCopy && IsCostly(expression)));
    (isDetail ? details_ : plain_).push_back(i);
    (isDetail ? readsDetailsLate_ : readsDetailsAtOnce_) |= reads;
    Fields[i].Column = layout_.Column(i);
    // Fields and their copies point into this array, so it must never be reallocated.
    Fields[i].Column.IsNeeded = &isNeeded_[i];
    if (isDetail) Fields[i].Column.MadeOf = &madeOf_;
  }
  ReserveDetails();
  record_.resize(recordSizes_[0]);
  // The input may delay its details only if no column here reads them, neither at once nor late.
  if (!readsDetailsAtOnce_ && !readsDetailsLate_) input_->PostponeDetails();
}

void TKRVAOTableExpr::ReserveDetails() {
  recordSizes_[0] = layout_.RecordSize();
  if (details_.empty()) return;
  for (const size_t number : details_) {
    const TKRVOutputColumn& column = columns_[number];
    if (column.Expression.IsEmpty()) {
      carried_.Add(column.Source.Column);
    } else {
      for (const TKRVColumn& read : TKRVExpression::ListOwnColumns(*column.Expression.Root()))
        carried_.Add(read);
    }
  }
  // The flag follows the layout and the carried values follow the flag. With a layout of 40 bytes
  // and 16 carried, the flag is at 40, the values start at 41, and the record has 57 bytes.
  madeOf_ = {layout_.RecordSize(), 1 + carried_.Size()};
  recordSizes_[0] += madeOf_.Size;
  makesDetails_ = true;
}

bool TKRVAOTableExpr::TBoth::FindColumn(std::string_view table, std::string_view name,
                                        bool byHiddenName, TKRVColumn& column) {
  // The input's columns win over output columns of the same name. Output names are tried only if
  // the input has no match.
  if (own.input_->FindColumn(table, name, byHiddenName, column)) return true;
  if (!table.empty()) return own.FindColumn(table, name, byHiddenName, column);
  const TKRVFieldLink* const field = own.FindShownField(table, name);
  if (field) column = field->Column;
  return field != nullptr;
}

void TKRVAOTableExpr::Bind(const TKRVScope& outer) {
  input_->Bind(outer);
  TKRVScope scope = input_->ScopeWith(outer);
  for (TKRVOutputColumn& column : columns_) column.Expression.Bind(scope);
  // Output expressions are bound while the scope shows just the input. Only the late condition
  // also sees the output columns, which is why the scope is changed between the two.
  scope[0] = &both_;
  late_.Bind(scope);
  testsDetails_ = !late_.IsEmpty() && ReadsDetails(*late_.Root());
  TKRVAO::Bind(outer);
}

void TKRVAOTableExpr::MakeColumn(std::byte* record, size_t number) {
  TKRVOutputColumn& column = columns_[number];
  if (column.Expression.IsEmpty()) {
    layout_.Copy(record, number, column.Source.Column);
  } else {
    layout_.Put(record, number, column.Expression.GetValue());
  }
}

void TKRVAOTableExpr::MakeDetailsIn(std::byte* record) {
  for (const size_t number : details_) {
    if (isNeeded_[number]) MakeColumn(record, number);
  }
  // Marks the record so that a second request does not compute the details again.
  AreMade(record) = std::byte{true};
}

void TKRVAOTableExpr::PostponeDetails() {
  TKRVAO::PostponeDetails();
  if (!readsDetailsAtOnce_) input_->PostponeDetails();
}

void TKRVAOTableExpr::MakeDetails() {
  if (details_.empty() || AreMade(record_.data()) != std::byte{0}) return;
  if (readsDetailsLate_) input_->MakeDetails();
  MakeDetailsIn(record_.data());
}

void TKRVAOTableExpr::MakeDetailsOf(TRow row) {
  if (details_.empty() || !row[0]) return;
  // Made records always lie in writable memory of the operators.
  auto* const record = const_cast<std::byte*>(row[0]);
  if (AreMade(record) != std::byte{0}) return;
  // The input may have moved on since this row was stored, so its row is rebuilt from the carried
  // bytes. This must come before the details of the input and those made here, as both work from
  // the input's shown row.
  const TShownRow shown(*input_, carried_.Read(&AreMade(record) + 1));
  if (readsDetailsLate_) input_->MakeDetailsOf(input_->Row().data());
  MakeDetailsIn(record);
}

void TKRVAOTableExpr::PrepareRun() {
  late_.StartRun();
  for (TKRVOutputColumn& column : columns_) column.Expression.StartRun();
  // All readers of this operator's columns are bound by now, so `isNeeded_` is complete.
  made_.clear();
  for (const size_t number : plain_) {
    if (isNeeded_[number]) made_.push_back(number);
  }
  for (size_t i = 0; i < columns_.size(); ++i) {
    // Passes the need on to the input. It has to happen before the input starts its run, because
    // an input of this same kind reads its own flags in PrepareRun.
    if (isNeeded_[i]) columns_[i].Source.Column.MarkNeeded();
  }
  // Records of an earlier run must not be read for large objects after this.
  layout_.ForgetLargeObjects();
}

void TKRVAOTableExpr::First() {
  PrepareRun();
  input_->First();
}

size_t TKRVAOTableExpr::StartInOrder() {
  PrepareRun();
  return input_->StartInOrder();
}

int64_t TKRVAOTableExpr::CountRows() {
  // The input's count holds only if no condition can drop rows; -1 stands for an unknown count.
  return late_.IsEmpty() && condition_.IsEmpty() ? input_->CountRows() : -1;
}

TRowEstimate TKRVAOTableExpr::Estimate() {
  TRowEstimate estimate = input_->Estimate();
  estimate.IsExact &= !input_->IsFiltered() && late_.IsEmpty() && condition_.IsEmpty();
  return estimate;
}

bool TKRVAOTableExpr::CountsRows() const {
  return late_.CountsRows() || condition_.CountsRows() ||
         std::ranges::any_of(columns_, &TKRVExpression::CountsRows, &TKRVOutputColumn::Expression);
}

// Whether a column is a plain copy of the input's column, in each of its rows.
bool TKRVAOTableExpr::IsCopy(const TKRVColumn& column) const {
  const TKRVOutputColumn& output = columns_[column.FieldNo];
  // FieldNo indexes columns_ because the layout numbers its columns in the same order. If any
  // expression here counts rows, no column is treated as a copy.
  return output.Expression.IsEmpty() && output.Source.Column.Type == column.Type && !CountsRows();
}

TTableColumn TKRVAOTableExpr::FindOrigin(const TKRVColumn& column) {
  if (!IsCopy(column)) return {};
  return input_->FindOrigin(columns_[column.FieldNo].Source.Column);
}

void TKRVAOTableExpr::ListOrigins(const TKRVColumn& column, std::vector<TTableColumn>& origins) {
  if (IsCopy(column)) input_->ListOrigins(columns_[column.FieldNo].Source.Column, origins);
}

void TKRVAOTableExpr::AllowAnyOrder(bool skipRepeats) {
  // Expressions that count rows depend on which rows arrive and in what order, so the input must
  // keep both.
  if (!CountsRows()) input_->AllowAnyOrder(skipRepeats);
}

size_t TKRVAOTableExpr::TakeOrder(const TColumnOrder& order, int64_t wanted) {
  TColumnOrder ofInput;
  for (const auto& [column, isDescending] : order) {
    const TKRVOutputColumn& output = columns_[column];
    const ptrdiff_t number =
        output.Expression.IsEmpty() ? input_->NumberOf(output.Source.Column) : -1;
    // Only the leading columns that are plain copies can be handed down: for an order by a, b + 1,
    // c the input is asked for a alone.
    if (number < 0) break;
    ofInput.emplace_back(number, isDescending);
  }
  // Gives up if not even the first column could be translated. An empty order is still passed on.
  if (ofInput.empty() != order.empty() || CountsRows()) return 0;
  return input_->TakeOrder(ofInput, wanted);
}

bool TKRVAOTableExpr::GoToEnd(size_t column, bool highest) {
  // With a condition, the input's end row might be one that gets dropped, so its extreme value
  // would prove nothing.
  if (!late_.IsEmpty() || !condition_.IsEmpty() || !IsCopy(Fields[column].Column)) return false;
  const ptrdiff_t number = input_->NumberOf(columns_[Fields[column].Column.FieldNo].Source.Column);
  if (number < 0) return false;
  PrepareRun();
  if (!input_->GoToEnd(static_cast<size_t>(number), highest)) return false;
  // If the input has no record at its end, the row here stays null too, yet the call succeeds.
  row_[0] = nullptr;
  if (input_->Row()[0]) MakeRecord();
  return true;
}

void TKRVAOTableExpr::MakeRecord() {
  std::byte* const record = record_.data();
  row_[0] = record;
  // Unless objects are to be kept, those of the previous row go now, and cells made for it become
  // invalid.
  if (!keepsObjects_) layout_.ForgetLargeObjects();
  if (readsDetailsAtOnce_ || testsDetails_) input_->MakeDetails();
  for (const size_t number : made_) MakeColumn(record, number);
  if (details_.empty()) return;
  // The buffer is reused, so the flag of the previous row has to be reset. The input values are
  // saved only when this operator does not make the details itself; otherwise they are still at
  // hand in the input's current row.
  AreMade(record) = std::byte{0};
  if (!makesDetails_) carried_.Write(&AreMade(record) + 1);
}

bool TKRVAOTableExpr::MakeRow() {
  while (input_->Next()) {
    MakeRecord();
    if (late_.IsEmpty()) return true;
    // Details are made ahead of the test only if the late condition reads them. Otherwise a
    // rejected row never costs their computation.
    if (testsDetails_) MakeDetails();
    if (late_.IsTrue()) return true;
  }
  return false;
}

}  // namespace krv
