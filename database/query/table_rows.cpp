#include "table_rows.h"

#include <algorithm>

#include "cursor.h"

namespace krv {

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

size_t TKRVTableRows::FindColumn(std::string_view table, std::string_view name,
                                 TKRVColumn& column) {
  const bool isOurs = table.empty() || EqualIgnoringCase(table, cursor_.TableName) ||
                      EqualIgnoringCase(table, alias_);
  if (!isOurs) return 0;
  int fieldNo = cursor_.TableFieldDefs.IndexOfName(name);
  if (fieldNo < 0) {
    const TKRVFieldDef* shown = cursor_.FieldDefs.FindByName(name);
    if (!shown) return 0;
    fieldNo = shown->TableFieldNo;
  }
  column = DescribeColumn(cursor_.TableFieldDefs[fieldNo], fieldNo);
  column.Record = &Record;
  column.Rows = this;
  return 1;
}

void TKRVTableRows::ReadLargeObject(const TKRVColumn& column, TKRVVariant& value) {
  // The cursor counts the fields that it shows.
  const auto shown = std::ranges::find(cursor_.FieldDefs, static_cast<int32_t>(column.FieldNo),
                                       &TKRVFieldDef::TableFieldNo);
  if (shown == cursor_.FieldDefs.end()) {
    throw EKRVException::CreateFmt(30115, "Field '%s' not found",
                                   cursor_.TableFieldDefs[column.FieldNo].Name);
  }
  const auto field = static_cast<size_t>(shown - cursor_.FieldDefs.begin());
  std::byte* const before = cursor_.RecordBuffer;
  cursor_.RecordBuffer = const_cast<std::byte*>(Record);
  std::vector<std::byte> bytes;
  try {
    TKRVLocalBLOBStream* stream = cursor_.OpenBlob(field, TKRVBlobOpenMode::Read);
    if (stream) {
      bytes.resize(static_cast<size_t>(stream->GetSize()));
      stream->SetPosition(0);
      bytes.resize(stream->Read(bytes));
      cursor_.CloseBlob(stream);
    }
  } catch (...) {
    cursor_.RecordBuffer = before;
    throw;
  }
  cursor_.RecordBuffer = before;
  value.SetData(bytes, column.Type);
}

}  // namespace krv
