#include "table_rows.h"

#include <cstring>
#include <utility>

#include "cursor.h"

namespace krv {

namespace {

// Another record for the cursor, for as long as this object lives.
class RecordExchange {
 public:
  RecordExchange(TKRVCursor& cursor, std::byte* record)
      : cursor_(cursor), before_(std::exchange(cursor.RecordBuffer, record)) {}
  ~RecordExchange() { cursor_.RecordBuffer = before_; }
  RecordExchange(const RecordExchange&) = delete;

 private:
  TKRVCursor& cursor_;
  std::byte* const before_;
};

}  // namespace

TKRVColumn DescribeColumn(const TKRVFieldDef& field, size_t fieldNo) {
  TKRVColumn column;
  column.FieldNo = fieldNo;
  column.Offset = static_cast<size_t>(field.MemoryOffset);
  column.Size = static_cast<size_t>(field.MemorySize);
  column.Type = field.Type;
  column.Declared = field.Declared;
  column.Length = static_cast<size_t>(field.Length);
  return column;
}

bool TKRVTableRows::FindColumn(std::string_view table, std::string_view name, bool byHiddenName,
                               TKRVColumn& column) {
  const bool isNameHidden = !alias_.empty();
  const bool isOurs = table.empty() || (isNameHidden && !byHiddenName
                                            ? EqualIgnoringCase(table, alias_)
                                            : isNameHidden == byHiddenName &&
                                                  EqualIgnoringCase(table, cursor_.TableName));
  if (!isOurs) return false;
  int fieldNo = cursor_.TableFieldDefs.IndexOfName(name);
  if (fieldNo < 0) {
    const TKRVFieldDef* shown = cursor_.FieldDefs.FindByName(name);
    if (!shown) return false;
    fieldNo = shown->TableFieldNo;
  }
  column = DescribeColumn(cursor_.TableFieldDefs[fieldNo], fieldNo);
  column.Record = &Record;
  column.Rows = this;
  return true;
}

void TKRVTableRows::ReadLargeObject(const TKRVColumn& column, const std::byte* field,
                                    TKRVVariant& value) {
  const OwnedRecord record = cursor_.AllocRecordBuffer();
  std::memcpy(record.get() + column.Offset, field, column.Size);
  const RecordExchange exchange(cursor_, record.get());
  const auto stream = cursor_.OpenScannedBlob(column.FieldNo);
  std::vector<std::byte> bytes(static_cast<size_t>(stream->GetSize()));
  bytes.resize(stream->Read(bytes));
  value.SetData(bytes, column.Type);
}

}  // namespace krv
