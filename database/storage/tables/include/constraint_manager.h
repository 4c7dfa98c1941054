// Checks records against the constraints of one table.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "constraint_definitions.h"

namespace krv {

class TKRVCursor;
class TKRVTableData;

class TKRVBaseConstraintManager {
 public:
  explicit TKRVBaseConstraintManager(TKRVTableData& table) : table_(table) {}

  TKRVConstraintDefs Defs;

  // Gives constraints the IDs of the fields and indexes that they name, and names to those without:
  // "$C_NotNull$TABLE$FIELD". Throws when the table has no such field or index.
  void BindConstraints();

  void RenameField(std::string_view oldName, std::string_view newName);

  void AddIndexConstraint(const TKRVIndexDef& index);  // what the index demands, if anything
  void RemoveIndexConstraint(int32_t indexID);

  // Throws for the first constraint that the cursor's record violates. Unless `isInsert`, the
  // record replaces the cursor's old one.
  void CheckConstraints(TKRVCursor& cursor, bool isInsert);

  [[noreturn]] static void RefuseDuplicate(bool isPrimary, std::string_view name);
  static bool IsDuplicate(const EKRVException& refusal);

 private:
  void Bind(TKRVConstraintDef& def);
  void CheckKey(TKRVSessionID session, const TKRVConstraintDef& constraint, const std::byte* record,
                const std::byte* oldRecord);

  TKRVTableData& table_;
};

}  // namespace krv
