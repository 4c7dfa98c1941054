// The structure of a table, as SQL and applications describe it, and the creation of tables from
// it.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "field_definitions.h"
#include "index_definitions.h"

namespace krv {

class TKRVLocalCursor;
class TKRVLocalSession;

struct TKRVReadStructure;

// A column with what it demands of its values. A column that a table already has keeps its
// ObjectID, by which its data are found when the table gets another structure.
struct TKRVAdvFieldDef : TKRVFieldDef {
  // Also converts the default and the bounds below to the type. A value that can't be converted is
  // refused when the table is made, unless it was replaced by then.
  void SetDataType(AdvancedType type, int32_t length);

  bool Required = false;                             // no NULL
  TKRVVariant MinValue, MaxValue;                    // null: no bound
  std::shared_ptr<const TKRVReadStructure> Reading;  // see structure_changes.h; null: a new one
};

class TKRVAdvFieldDefs : public TKRVMetaObjectDefs<TKRVAdvFieldDef> {
 public:
  TKRVAdvFieldDef& AddFieldDef(std::string_view name, AdvancedType type, int32_t length = 0);

  using TKRVMetaObjectDefs::Delete;
  void Delete(std::string_view name);  // DropFieldUnknown when there is no such field

  std::shared_ptr<const TKRVReadStructure> ReadAs;  // see structure_changes.h; null: never read
};

struct TKRVTableStructure {
  TKRVAdvFieldDefs Fields;
  TKRVIndexDefs Indexes;  // also primary keys and unique ones
};

// The fields that an open cursor shows, under the names that it gives them.
TKRVAdvFieldDefs EngineFieldDefsToAdvFieldDefs(const TKRVLocalCursor& cursor);

// The structure of the table that the cursor has open, without temporary indexes.
TKRVTableStructure ReadStructure(const TKRVLocalCursor& cursor);

// Makes an empty table. False when there is one of that name, which stays. CreateTableInTransaction
// within a transaction; CreateTableFieldInvalid for text without a length, CompressionModeInvalid
// for BLOBs with an impossible compression mode. `laterName`: the name that an unfinished table
// gets when it is complete.
[[nodiscard]] bool CreateTable(TKRVLocalSession& session, std::string_view name,
                               const TKRVTableStructure& structure,
                               std::string_view laterName = {});

[[noreturn]] void RaiseTableExists(std::string_view name);  // CreateTableExists

// Throws (TypeWithoutOrder) when the field's type has no order that an index could keep.
void CheckIndexable(const TKRVFieldDef& field);

}  // namespace krv
