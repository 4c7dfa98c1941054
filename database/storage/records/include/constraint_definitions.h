// The definitions of a table's constraints. constraint_definitions.cpp draws their stored form.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "definition_list.h"
#include "index_definitions.h"
#include "typed_value.h"

namespace krv {

// Constraint types, by the numbers that database files store.
enum class TKRVConstraintType : uint8_t { PrimaryKey = 0, Unique = 2, NotNull = 3, Check = 4 };

struct TKRVConstraintDef : TKRVMetaObjectDef {
  // An object by its name. The table fills in the ID when it takes the constraint over.
  struct Reference {
    std::string Name;
    int32_t ObjectID = 0;
  };

  TKRVConstraintType Type = TKRVConstraintType::NotNull;
  std::string TableName;  // set by the table
  Reference Target;       // the field; for PrimaryKey and Unique the index that finds duplicates

  std::vector<Reference> Columns;  // of PrimaryKey and Unique

  TKRVVariant MinValue, MaxValue;  // of Check; null: no bound

  bool IsKey() const {
    return Type == TKRVConstraintType::PrimaryKey || Type == TKRVConstraintType::Unique;
  }

  void LoadFromStream(TKRVStream& stream);
  void SaveToStream(TKRVStream& stream) const;
};

class TKRVConstraintDefs : public TKRVMetaObjectDefs<TKRVConstraintDef> {
 public:
  TKRVConstraintDef& AddNotNull(std::string_view field);
  TKRVConstraintDef& AddCheck(std::string_view field, TKRVVariant min, TKRVVariant max);
  TKRVConstraintDef& AddPrimary(std::string_view index);
  TKRVConstraintDef& AddUnique(std::string_view index);

  void LoadFromStream(TKRVStream& stream);
  void SaveToStream(TKRVStream& stream) const;

 private:
  TKRVConstraintDef& Add(TKRVConstraintType type, std::string_view target);
};

// The name of a NotNull or a Check to which none was given.
std::string MakeConstraintName(const TKRVConstraintDef& constraint, std::string_view table);

// Adds what a primary or unique index demands, named "C_PK" or "C_Unique" and "$COLUMN" for each
// column, and returns it; null for other indexes.
TKRVConstraintDef* CreateConstraintFromIndexDef(const TKRVIndexDef& index,
                                                TKRVConstraintDefs& constraints);

}  // namespace krv
