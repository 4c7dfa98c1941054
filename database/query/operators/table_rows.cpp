/*
 * Finds a table's column by name and describes where its value lies in a record. Expressions then
 * read the value through Record, and fetch large objects through the cursor.
 */
#include "table_rows.h"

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

bool TKRVTableRows::FindColumn(std::string_view table, std::string_view name, bool byHiddenName,
                               TKRVColumn& column) {
  const bool isNameHidden = !alias_.empty();
  // An alias hides the table's name: for Customers with the alias "c", "c" fits in a plain search
  // and "Customers" only in one by hidden name.
  const bool isOurs = table.empty() || (isNameHidden && !byHiddenName
                                            ? EqualIgnoringCase(table, alias_)
                                            : isNameHidden == byHiddenName &&
                                                  EqualIgnoringCase(table, cursor_.TableName));
  if (!isOurs) return false;
  const TKRVFieldDef* const shown = cursor_.FieldDefs.FindByName(name);
  int fieldNo = cursor_.TableFieldDefs.IndexOfName(name);
  // A shown name serves if the table has no such field, or goes first if shownFirst_ is set and no
  // table is named.
  if (shown && (fieldNo < 0 || (shownFirst_ && table.empty()))) fieldNo = shown->TableFieldNo;
  if (fieldNo < 0) return false;
  column = DescribeColumn(cursor_.TableFieldDefs[fieldNo], fieldNo);
  column.Record = &Record;
  column.Rows = this;
  return true;
}

void TKRVTableRows::ReadLargeObject(const TKRVColumn& column, const std::byte* field,
                                    TKRVVariant& value) {
  cursor_.ReadScannedBlob(column.FieldNo, field, value);
}

}  // namespace krv
