/*
 * Ties constraints to the table's fields and indexes by object ID, and checks records against them
 * before they are saved. Binding turns names into IDs, which the checks then use, so a definition
 * must be bound first. Null and range checks read the record itself, while keys are looked up in
 * their index. The first violation throws, and the constraints after it aren't looked at.
 */
#include "constraint_manager.h"

#include <algorithm>
#include <string>

#include "btree_record_index.h"
#include "native_errors.h"
#include "table_data.h"

namespace krv {
namespace {

int32_t FieldIDOf(const TKRVFieldDefs& fields, std::string_view name, int32_t code) {
  const TKRVFieldDef* const field = fields.FindByName(name);
  if (!field) throw FieldNotFound(code, name);
  return field->ObjectID;
}

std::string TextOf(const TKRVVariant& value) { return value.GetAsString(); }

}  // namespace

void TKRVBaseConstraintManager::BindConstraints() {
  for (TKRVConstraintDef& def : Defs) Bind(def);
}

// For a key, Target is an index and Columns are its fields; for the other types Target is the
// field itself. That is why the two branches look the name up in different lists. An unknown name
// throws with a code that tells which kind was missing.
void TKRVBaseConstraintManager::Bind(TKRVConstraintDef& def) {
  const auto& fields = table_.Fields.Defs;
  const bool isPrimary = def.Type == TKRVConstraintType::PrimaryKey;
  def.TableName = table_.Name;
  if (def.IsKey()) {
    const TKRVIndexDef* const index = table_.Indexes->Defs.FindByName(def.Target.Name);
    if (!index)
      throw EKRVException::CreateFmt(
          isPrimary ? errors::PrimaryKeyIndexUnknown : errors::UniqueIndexUnknown,
          "Index '%s' not found", def.Target.Name);
    def.Target.ObjectID = index->ObjectID;
    for (TKRVConstraintDef::Reference& column : def.Columns)
      column.ObjectID =
          FieldIDOf(fields, column.Name,
                    isPrimary ? errors::PrimaryKeyFieldUnknown : errors::UniqueFieldUnknown);
    return;
  }
  def.Target.ObjectID = FieldIDOf(fields, def.Target.Name, errors::ConstraintFieldUnknown);
  if (!def.Name.empty()) return;
  const std::string base = MakeConstraintName(def, def.TableName);
  std::string name = base;
  // Numbers are tried from 1 until one is free: if the base name and the base with 1 are taken,
  // the result ends in 2. The definition itself may be in Defs already, but its name is still
  // empty and so can't match.
  for (int i = 1; Defs.FindByName(name); ++i) name = base + std::to_string(i);
  def.Name = name;
}

void TKRVBaseConstraintManager::RenameField(std::string_view oldName, std::string_view newName) {
  const auto rename = [&](TKRVConstraintDef::Reference& field) {
    if (EqualIgnoringCase(field.Name, oldName)) field.Name = newName;
  };
  for (TKRVConstraintDef& def : Defs) {
    // A key's target is an index, which may happen to bear the field's old name and must keep it.
    if (!def.IsKey()) rename(def.Target);
    std::ranges::for_each(def.Columns, rename);
  }
}

void TKRVBaseConstraintManager::AddIndexConstraint(const TKRVIndexDef& index) {
  TKRVConstraintDef* def = CreateConstraintFromIndexDef(index, Defs);
  // No constraint came of this index, so no object ID is used up.
  if (!def) return;
  def->ObjectID = table_.Database.GetNextObjectID();
  Bind(*def);
}

void TKRVBaseConstraintManager::RemoveIndexConstraint(int32_t indexID) {
  for (size_t i = 0; i < Defs.GetCount(); ++i) {
    // The target ID is compared only for keys, because in other constraints it is a field's ID.
    if (!Defs[i].IsKey() || Defs[i].Target.ObjectID != indexID) continue;
    Defs.Delete(i);
    return;
  }
}

void TKRVBaseConstraintManager::CheckConstraints(TKRVCursor& cursor, bool isInsert) {
  const std::byte* const record = cursor.RecordBuffer;
  const auto& fields = table_.Fields.Defs;
  for (const TKRVConstraintDef& def : Defs) {
    if (def.IsKey()) {
      // An insert has no earlier record to compare with, so null is passed and the index is asked
      // in any case.
      CheckKey(cursor.Session->SessionID, def, record, isInsert ? nullptr : cursor.OldRecordBuffer);
      continue;
    }
    const bool isCheck = def.Type == TKRVConstraintType::Check;
    const int fieldNo = fields.IndexOfObjectID(def.Target.ObjectID);
    if (fieldNo < 0)
      throw EKRVException::CreateFmt(
          isCheck ? errors::CheckFieldMissing : errors::NotNullFieldMissing, "Field #%d not found",
          def.Target.ObjectID);
    const std::string& name = fields[fieldNo].Name;
    if (!isCheck) {
      // A set bit means null, so the value needn't be read.
      if (IsBitSet(fieldNo, record))
        throw EKRVException::CreateFmt(
            errors::NotNullViolated, "Constraint '%s' violated. Value in field '%s' cannot be null",
            def.Name, name);
      continue;
    }
    TKRVVariant value;
    table_.ReadField(cursor, record, static_cast<size_t>(fieldNo), value);
    // Null passes both limits; only a NOT NULL constraint or a primary key refuses it.
    if (value.IsNull()) continue;
    // A limit that is null isn't set. Both limits belong to the range: with a minimum of 10, the
    // value 10 passes and 9 is refused.
    if (!def.MinValue.IsNull() && def.MinValue.Compare(value) > 0)
      throw EKRVException::CreateFmt(
          errors::BelowMinimum,
          "Constraint '%s' violated. Value in field '%s' cannot be lower than '%s'", def.Name, name,
          TextOf(def.MinValue));
    if (!def.MaxValue.IsNull() && def.MaxValue.Compare(value) < 0)
      throw EKRVException::CreateFmt(
          errors::AboveMaximum,
          "Constraint '%s' violated. Value in field '%s' cannot be greater than '%s'", def.Name,
          name, TextOf(def.MaxValue));
  }
}

void TKRVBaseConstraintManager::CheckKey(TKRVSessionID session, const TKRVConstraintDef& def,
                                         const std::byte* record, const std::byte* oldRecord) {
  const bool isPrimary = def.Type == TKRVConstraintType::PrimaryKey;
  if (isPrimary) {
    const auto isNull = [&](const TKRVConstraintDef::Reference& column) {
      const int fieldNo = table_.Fields.Defs.IndexOfObjectID(column.ObjectID);
      if (fieldNo < 0)
        throw EKRVException::CreateFmt(errors::KeyFieldMissing, "Field #%d not found",
                                       column.ObjectID);
      return IsBitSet(fieldNo, record);
    };
    // The refusal needs every column to be null: a key of (null, 5) goes on to the search for
    // duplicates. The message lists all the columns, joined by commas.
    if (std::ranges::all_of(def.Columns, isNull)) {
      std::string names;
      for (const auto& column : def.Columns) names += (names.empty() ? "" : ",") + column.Name;
      throw EKRVException::CreateFmt(errors::KeyFieldIsNull,
                                     "Constraint '%s' violated. Value in field '%s' cannot be null",
                                     def.Name, names);
    }
  }
  // An empty table can't hold a duplicate. The null check stands above this line so that it
  // applies to the first record and to postponed indexes too.
  if (table_.Records->RecordCount == 0 || table_.Indexes->ArePostponed()) return;
  const TKRVBTreeRecordIndex& index = table_.Indexes->GetIndex(def.Target.ObjectID);
  // An update that leaves all the key's columns equal brings no new key, so the index isn't
  // searched.
  if (oldRecord && index.CompareKeys(oldRecord, record, index.ColumnCount()) == 0) return;
  if (index.CanInsertKey(session, record)) return;
  RefuseDuplicate(isPrimary, def.Name);
}

bool TKRVBaseConstraintManager::IsDuplicate(const EKRVException& refusal) {
  // These must remain the codes that RefuseDuplicate throws, because callers can recognise a
  // duplicate by nothing else here.
  constexpr int32_t kOfPrimaryKey = errors::SaveKeyColumnCount, kOfUnique = errors::SaveKeyColumnID;
  return refusal.NativeError == kOfPrimaryKey || refusal.NativeError == kOfUnique;
}

void TKRVBaseConstraintManager::RefuseDuplicate(bool isPrimary, std::string_view name) {
  if (isPrimary)
    throw EKRVException::CreateFmt(errors::SaveKeyColumnCount,
                                   "Primary Key constraint '%s' violated. Duplicate found.", name);
  throw EKRVException::CreateFmt(errors::SaveKeyColumnID,
                                 "Constraint unique '%s' violated. Duplicate found.", name);
}

}  // namespace krv
