// A list is its count (4 bytes) and the definitions. A definition, after its name and ID:
//
//   1  base type
//   1  declared type
//   4  length
//      of BLOB types only:
//   1  compression algorithm
//   1  compression mode
//   4  bytes of a compressed block
//      of all types:
//   8  autoincrement: increment, initial value, minimum, maximum, 8 bytes each
//   1  whether it starts again after the maximum
//      default value, as TKRVVariant stores it

#include "field_definitions.h"

#include "native_errors.h"
#include "record_buffer.h"
#include "stream.h"

namespace krv {

// The members are set before the checks, so after an exception the definition holds the refused
// values; AddFieldDef drops its local one then.
void TKRVFieldDef::SetDataType(AdvancedType type, int32_t length) {
  Declared = type;
  Type = AdvancedTypeToBaseType(type);
  if (Type == BaseType::None)
    throw EKRVException::CreateFmt(errors::FieldTypeUnsupported, "Unsupported data type '%s'",
                                   AdvancedTypeToSQLName(type));
  Length = length;
  CalcSizes();
}

// Derives both sizes from Type and Length, so it must run after either changes. Lengths from 0 up
// to and including kMaxFieldLength pass; the check comes first so that no size is calculated from
// a bad length.
void TKRVFieldDef::CalcSizes() {
  if (Length < 0 || Length > kMaxFieldLength)
    throw EKRVException::CreateFmt(errors::FieldLengthInvalid, "Invalid length of field '%s': %d",
                                   Name, Length);
  MemorySize = static_cast<int32_t>(GetDataTypeSize(Type, Length));
  // A stored record has 6 bytes for a BLOB field, whatever its size in memory: a Memo takes 10
  // there. Other fields have the same size in both.
  RecordSize = IsBaseBlobType(Type) ? 6 : MemorySize;
}

// Nothing in the stream marks where a value starts, so the order and widths must match
// SaveToStream exactly; one value more or less would shift all that follow.
void TKRVFieldDef::LoadFromStream(TKRVStream& stream) {
  LoadBase(stream);
  Type = LoadValue<BaseType>(stream, errors::LoadFieldType);
  Declared = LoadValue<AdvancedType>(stream, errors::LoadFieldDeclaredType);
  Length = LoadValue<int32_t>(stream, errors::LoadFieldLength);
  // The type just read decides whether these 6 bytes are there. For other types the members keep
  // their defaults.
  if (IsBaseBlobType(Type)) {
    BlobCompressionAlgorithm =
        LoadValue<TKRVCompressionAlgorithm>(stream, errors::LoadFieldCompression);
    BlobCompressionMode = LoadValue<uint8_t>(stream, errors::LoadFieldCompressionMode);
    BlobBlockSize = LoadValue<int32_t>(stream, errors::LoadFieldBlobBlockSize);
  }
  AutoincIncrement = LoadValue<int64_t>(stream, errors::LoadAutoincIncrement);
  AutoincInitialValue = LoadValue<int64_t>(stream, errors::LoadAutoincInitialValue);
  AutoincMinValue = LoadValue<int64_t>(stream, errors::LoadAutoincMinValue);
  AutoincMaxValue = LoadValue<int64_t>(stream, errors::LoadAutoincMaxValue);
  AutoincCycled = LoadValue<uint8_t>(stream, errors::LoadAutoincCycled) != 0;
  DefaultValue.LoadFromStream(stream);
  // Sizes aren't stored. This also refuses a length that is out of range in the file.
  CalcSizes();
}

void TKRVFieldDef::SaveToStream(TKRVStream& stream) const {
  SaveBase(stream);
  SaveValue(Type, stream, errors::SaveFieldType);
  SaveValue(Declared, stream, errors::SaveFieldDeclaredType);
  SaveValue(Length, stream, errors::SaveFieldLength);
  // Must be the same condition as in LoadFromStream, or the reader loses its place.
  if (IsBaseBlobType(Type)) {
    SaveValue(BlobCompressionAlgorithm, stream, errors::SaveFieldCompression);
    SaveValue(BlobCompressionMode, stream, errors::SaveFieldCompressionMode);
    SaveValue(BlobBlockSize, stream, errors::SaveFieldBlobBlockSize);
  }
  SaveValue(AutoincIncrement, stream, errors::SaveAutoincIncrement);
  SaveValue(AutoincInitialValue, stream, errors::SaveAutoincInitialValue);
  SaveValue(AutoincMinValue, stream, errors::SaveAutoincMinValue);
  SaveValue(AutoincMaxValue, stream, errors::SaveAutoincMaxValue);
  SaveValue(StoredFlag(AutoincCycled), stream, errors::SaveAutoincCycled);
  DefaultValue.SaveToStream(stream);
}

// Builds the definition aside, so that a refused type or length leaves the list as it was. The
// offsets stay 0 until CalcOffsets runs, and the returned reference holds until the list grows.
TKRVFieldDef& TKRVFieldDefs::AddFieldDef(std::string_view name, AdvancedType type, int32_t length) {
  TKRVFieldDef def;
  def.Name = name;
  def.SetDataType(type, length);
  return Add(std::move(def));
}

// Both layouts begin behind the null bitmap, whose size depends on the number of fields: a ninth
// field makes it 2 bytes instead of 1 and shifts all the others. So one more field means
// calculating everything again. After an AutoInc (4 bytes) and a Memo (10, stored as 6), a third
// field would start at 15 in memory and at 11 as stored.
void TKRVFieldDefs::CalcOffsets() {
  int32_t memory = static_cast<int32_t>(NullBitmapSize(GetCount()));
  int32_t stored = memory;
  for (TKRVFieldDef& def : items_) {
    def.MemoryOffset = memory;
    def.RecordOffset = stored;
    memory += def.MemorySize;
    stored += def.RecordSize;
  }
}

// Adds up sizes rather than looking at the last offset, so the result is right even before
// CalcOffsets.
int32_t TKRVFieldDefs::GetMemoryRecordSize() const {
  int32_t size = static_cast<int32_t>(NullBitmapSize(GetCount()));
  for (const TKRVFieldDef& def : items_) size += def.MemorySize;
  return size;
}

int32_t TKRVFieldDefs::GetRecordSize() const {
  int32_t size = static_cast<int32_t>(NullBitmapSize(GetCount()));
  for (const TKRVFieldDef& def : items_) size += def.RecordSize;
  return size;
}

// Replaces the list. If it throws, the fields read until then stay in the list, without offsets.
void TKRVFieldDefs::LoadFromStream(TKRVStream& stream) {
  constexpr size_t kMaxSize = 1 << 24;  // a damaged list ends here
  Clear();
  int32_t size = 0;
  // A count of 0 or less gives an empty list. No memory is reserved by the count, since a damaged
  // one may be huge.
  for (int32_t left = LoadValue<int32_t>(stream, errors::LoadConstraintCount); left > 0; --left) {
    TKRVFieldDef def;
    def.LoadFromStream(stream);
    size += def.MemorySize;
    // Checked after every field, so that the sum is at most kMaxSize before the next is added and
    // can't overflow.
    if (size > static_cast<int32_t>(kMaxSize))
      throw EKRVException(errors::FieldsInvalid, "Invalid table fields");
    Add(std::move(def));
  }
  // Only now is the number of fields known, and with it the size of the null bitmap.
  CalcOffsets();
}

// Writes neither offsets nor sizes, as loading calculates them again.
void TKRVFieldDefs::SaveToStream(TKRVStream& stream) const {
  SaveValue(static_cast<int32_t>(GetCount()), stream, errors::SaveConstraintCount);
  for (const TKRVFieldDef& def : items_) def.SaveToStream(stream);
}

}  // namespace krv
