#include "field_value.h"

namespace krv {

namespace {

// What a large object of type `type` holds of the value.
TKRVVariant ToLargeObject(const TKRVVariant& value, BaseType type) {
  if (value.IsBlob()) return value;
  TKRVVariant bytes;
  if (type == BaseType::WideMemo || (type == BaseType::Blob && value.IsWideString())) {
    const std::u16string text = value.GetAsWideString();
    bytes.SetData(std::as_bytes(std::span(text)), BaseType::Blob);
  } else {
    const std::string text = value.GetAsString();
    bytes.SetData(std::as_bytes(std::span(text)), BaseType::Blob);
  }
  return bytes;
}

}  // namespace

void AssignValueToField(TKRVLocalCursor& cursor, size_t field, const TKRVVariant& value,
                        bool isInsert) {
  const bool isLarge =
      field < cursor.FieldDefs.GetCount() && IsBaseBlobType(cursor.FieldDefs[field].Type);
  if (!isLarge || value.IsNull()) {
    cursor.SetFieldValue(value, field);
    return;
  }
  TKRVLocalBLOBStream* stream =
      cursor.OpenBlob(field, TKRVBlobOpenMode::Write, isInsert, !isInsert);
  const TKRVVariant object = ToLargeObject(value, cursor.FieldDefs[field].Type);
  SaveDataToStream(object.Data(), *stream, 30608);
  cursor.CloseBlob(stream);
}

}  // namespace krv
