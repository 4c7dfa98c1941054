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

#include "record_buffer.h"
#include "stream.h"

namespace krv {

void TKRVFieldDef::SetDataType(AdvancedType type, int32_t length) {
  Declared = type;
  Type = AdvancedTypeToBaseType(type);
  if (Type == BaseType::None)
    throw EKRVException::CreateFmt(30007, "Unsupported data type '%s'",
                                   AdvancedTypeToSQLName(type));
  Length = length;
  CalcSizes();
}

void TKRVFieldDef::CalcSizes() {
  if (Length < 0 || Length > kMaxFieldLength)
    throw EKRVException::CreateFmt(20040, "Invalid length of field '%s': %d", Name, Length);
  MemorySize = static_cast<int32_t>(GetDataTypeSize(Type, Length));
  RecordSize = IsBaseBlobType(Type) ? 6 : MemorySize;
}

void TKRVFieldDef::LoadFromStream(TKRVStream& stream) {
  LoadBase(stream);
  Type = LoadValue<BaseType>(stream, 10187);
  Declared = LoadValue<AdvancedType>(stream, 10188);
  Length = LoadValue<int32_t>(stream, 10189);
  if (IsBaseBlobType(Type)) {
    BlobCompressionAlgorithm = LoadValue<TKRVCompressionAlgorithm>(stream, 10192);
    BlobCompressionMode = LoadValue<uint8_t>(stream, 10193);
    BlobBlockSize = LoadValue<int32_t>(stream, 10194);
  }
  AutoincIncrement = LoadValue<int64_t>(stream, 30407);
  AutoincInitialValue = LoadValue<int64_t>(stream, 30408);
  AutoincMinValue = LoadValue<int64_t>(stream, 30409);
  AutoincMaxValue = LoadValue<int64_t>(stream, 30410);
  AutoincCycled = LoadValue<uint8_t>(stream, 30411) != 0;
  DefaultValue.LoadFromStream(stream);
  CalcSizes();
}

void TKRVFieldDef::SaveToStream(TKRVStream& stream) const {
  SaveBase(stream);
  SaveValue(Type, stream, 10170);
  SaveValue(Declared, stream, 10171);
  SaveValue(Length, stream, 10172);
  if (IsBaseBlobType(Type)) {
    SaveValue(BlobCompressionAlgorithm, stream, 10175);
    SaveValue(BlobCompressionMode, stream, 10176);
    SaveValue(BlobBlockSize, stream, 10177);
  }
  SaveValue(AutoincIncrement, stream, 30412);
  SaveValue(AutoincInitialValue, stream, 30413);
  SaveValue(AutoincMinValue, stream, 30414);
  SaveValue(AutoincMaxValue, stream, 30415);
  SaveValue(StoredFlag(AutoincCycled), stream, 30416);
  DefaultValue.SaveToStream(stream);
}

TKRVFieldDef& TKRVFieldDefs::AddFieldDef(std::string_view name, AdvancedType type, int32_t length) {
  TKRVFieldDef def;
  def.Name = name;
  def.SetDataType(type, length);
  return Add(std::move(def));
}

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

void TKRVFieldDefs::LoadFromStream(TKRVStream& stream) {
  constexpr size_t kMaxSize = 1 << 24;  // a damaged list ends here
  Clear();
  int32_t size = 0;
  for (int32_t left = LoadValue<int32_t>(stream, 10159); left > 0; --left) {
    TKRVFieldDef def;
    def.LoadFromStream(stream);
    size += def.MemorySize;
    if (size > static_cast<int32_t>(kMaxSize)) throw EKRVException(20041, "Invalid table fields");
    Add(std::move(def));
  }
  CalcOffsets();
}

void TKRVFieldDefs::SaveToStream(TKRVStream& stream) const {
  SaveValue(static_cast<int32_t>(GetCount()), stream, 10158);
  for (const TKRVFieldDef& def : items_) def.SaveToStream(stream);
}

}  // namespace krv
