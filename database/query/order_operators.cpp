#include "order_operators.h"

#include "bits_array.h"

namespace krv {

namespace {

// The fields of an operator whose rows are passed on as they are.
std::vector<TKRVFieldLink> TakeOverFields(const TKRVAO& input, const std::byte* const* record,
                                          TKRVRowSource* reader) {
  std::vector<TKRVFieldLink> fields = input.Fields;
  for (TKRVFieldLink& field : fields) {
    field.Column.Record = record;
    field.Column.Rows = reader;
  }
  return fields;
}

}  // namespace

const std::string& TRowSet::KeyOf(const TKRVAO& rows) {
  const std::byte* const record = rows.Row()[0];
  key_.assign(reinterpret_cast<const char*>(record), rows.RecordSizes()[0]);
  for (const TKRVFieldLink& field : rows.Fields) {
    const TKRVColumn& column = field.Column;
    if (!IsBaseBlobType(column.Type)) continue;
    // Where the object lies says nothing about what it is.
    key_.replace(column.Offset, column.Size, column.Size, '\0');
    if (IsBitSet(column.FieldNo, record)) continue;
    TKRVVariant object;
    column.Rows->ReadLargeObject(column, record + column.Offset, object);
    const std::span<const std::byte> bytes = object.Data();
    key_ += std::to_string(bytes.size()) + ':';
    key_.append(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  }
  return key_;
}

TKRVAOSorted::TKRVAOSorted(Ptr input, const std::vector<std::pair<size_t, bool>>& columns,
                           bool distinct, bool useFiles)
    : input_(std::move(input)), distinct_(distinct), store_(useFiles) {
  SetRecords(input_->RecordSizes());
  Fields = TakeOverFields(*input_, &row_[0], this);
  for (const auto& [column, isDescending] : columns) {
    if (IsBaseBlobType(Fields[column].Column.Type)) continue;  // they have no order
    columns_.emplace_back(*this, Fields[column].Column, isDescending);
  }
}

void TKRVAOSorted::Bind(const TKRVScope& outer) {
  input_->Bind(outer);
  TKRVAO::Bind(outer);
}

void TKRVAOSorted::First() {
  next_ = 0;
  store_.Clear();
  TRowSet known;
  input_->First();
  while (input_->Next()) {
    if (!distinct_ || known.Insert(*input_)) store_.Add(*input_);
  }
  store_.Sort(columns_);
}

bool TKRVAOSorted::MakeRow() {
  if (next_ == store_.Count()) return false;
  row_[0] = store_[next_++][0];
  return true;
}

TKRVAOSQLTopRowCount::TKRVAOSQLTopRowCount(Ptr input, int64_t count, int64_t first)
    : input_(std::move(input)), count_(count), first_(first) {
  SetRecords(input_->RecordSizes());
  Fields = TakeOverFields(*input_, &row_[0], this);
}

void TKRVAOSQLTopRowCount::Bind(const TKRVScope& outer) {
  input_->Bind(outer);
  TKRVAO::Bind(outer);
}

void TKRVAOSQLTopRowCount::First() {
  made_ = 0;
  if (count_ <= 0) return;
  input_->First();
  for (int64_t i = 1; i < first_ && input_->Next(); ++i) {
  }
}

bool TKRVAOSQLTopRowCount::MakeRow() {
  if (made_ == count_ || !input_->Next()) return false;
  ++made_;
  row_[0] = input_->Row()[0];
  return true;
}

}  // namespace krv
