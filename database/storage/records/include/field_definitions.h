// The columns of a table. A table of a database file keeps them there in the form that
// field_definitions.cpp draws.
#pragma once

#include <cstdint>
#include <limits>

#include "compression.h"
#include "definition_list.h"
#include "sql_types.h"
#include "typed_value.h"

namespace krv {

// The longest field, in characters or bytes: more than any record holds. The limit also keeps the sum of all fields
// from overflowing.
inline constexpr int32_t kMaxFieldLength = 1 << 20;

struct TKRVFieldDef : TKRVMetaObjectDef {
  AdvancedType Declared = AdvancedType::None;  // the type as it was declared
  BaseType Type = BaseType::None;              // the form of its values in records
  int32_t Length = 0;                          // characters of text, bytes of BYTES; else 0

  // Where the field lies: in a record buffer, and in a record as tables store it, which differs
  // only in BLOB fields.
  int32_t MemoryOffset = 0, MemorySize = 0;
  int32_t RecordOffset = 0, RecordSize = 0;

  int32_t TableFieldNo = 0;  // in a cursor's own list: the table's field that it shows

  TKRVVariant DefaultValue;  // of new records; null: none

  TKRVCompressionAlgorithm BlobCompressionAlgorithm = TKRVCompressionAlgorithm::None;
  uint8_t BlobCompressionMode = 0;
  int32_t BlobBlockSize = 102400;

  int64_t AutoincIncrement = 1;
  int64_t AutoincInitialValue = 0;  // before the first record
  // Where a cycling counter restarts. For a counter that counts down, it is the lower end: 0 stands for none, and
  // kMinimumOfZero for 0.
  int64_t AutoincMinValue = 0;
  static constexpr int64_t kMinimumOfZero = std::numeric_limits<int64_t>::min();
  int64_t AutoincMaxValue = std::numeric_limits<int64_t>::max();  // 0: none, unless it begins below
  bool AutoincCycled = false;

  // Throws (FieldTypeUnsupported) for a type that no record can hold.
  void SetDataType(AdvancedType type, int32_t length);

  void LoadFromStream(TKRVStream& stream);
  void SaveToStream(TKRVStream& stream) const;

 private:
  void CalcSizes();
};

class TKRVFieldDefs : public TKRVMetaObjectDefs<TKRVFieldDef> {
 public:
  TKRVFieldDef& AddFieldDef(std::string_view name, AdvancedType type, int32_t length = 0);

  // Lays the fields out in list order. Call it when the list is complete.
  void CalcOffsets();
  int32_t GetMemoryRecordSize() const;  // null bitmap and fields
  int32_t GetRecordSize() const;        // the same as stored

  void LoadFromStream(TKRVStream& stream);  // also calculates the offsets
  void SaveToStream(TKRVStream& stream) const;
};

}  // namespace krv
