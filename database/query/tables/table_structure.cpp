#include "table_structure.h"

#include "cursor.h"
#include "field_value.h"
#include "names.h"
#include "native_errors.h"

namespace krv {

namespace {

constexpr int32_t kGuidLength = 38;

// `setting` is the value's name in SQL. The error names it, since a program that changes a column's
// type may have forgotten that the column has such a value.
void Prepare(TKRVVariant& value, const TKRVFieldDef& field, std::string_view setting) {
  if (!value.IsNull() && value.IsString() && value.GetStringLength() == 0) value.SetNull();
  try {
    ConvertToField(value, field);
  } catch (const EKRVException& error) {
    throw EKRVException::CreateFmt(error.NativeError, "%s. That is its %s", TextOf(error), setting);
  }
}

void Check(const TKRVAdvFieldDef& field, std::string_view table) {
  if (field.Length == 0 && IsAdvancedStringOrBytesType(field.Declared)) {
    throw EKRVException::CreateFmt(errors::CreateTableFieldInvalid,
                                   "Cannot create table '%s' with field: %s %s(%d)", table,
                                   field.Name, BaseTypeToSQLName(field.Type), field.Length);
  }
  if (IsAdvancedBlobType(field.Declared) &&
      field.BlobCompressionAlgorithm != TKRVCompressionAlgorithm::None &&
      !IsBetween(1, field.BlobCompressionMode, 9)) {
    throw EKRVException::CreateFmt(errors::CompressionModeInvalid,
                                   "Invalid BlobCompressionMode (must be in 1..9 range) for blob "
                                   "field '%s'. Cannot create table '%s'",
                                   field.Name, table);
  }
}

}  // namespace

void CheckIndexable(const TKRVFieldDef& field) {
  if (!IsAdvancedBlobType(field.Declared)) return;
  throw EKRVException::CreateFmt(errors::TypeWithoutOrder,
                                 "Field '%s' of type %s cannot be in an index", field.Name,
                                 AdvancedTypeToSQLName(field.Declared));
}

void TKRVAdvFieldDef::SetDataType(AdvancedType type, int32_t length) {
  TKRVFieldDef::SetDataType(type, length);
  for (TKRVVariant* const value : {&DefaultValue, &MinValue, &MaxValue}) {
    if (value->IsNull()) {
      value->Clear();
      continue;
    }
    try {
      ConvertToField(*value, *this);
    } catch (const EKRVException&) {
      value->SetDataType(BaseType::WideString);  // which can take any later value
    }
  }
}

TKRVAdvFieldDef& TKRVAdvFieldDefs::AddFieldDef(std::string_view name, AdvancedType type,
                                               int32_t length) {
  TKRVAdvFieldDef& field = Add();
  field.Name = name;
  field.SetDataType(type, type == AdvancedType::Guid ? kGuidLength : length);
  return field;
}

void TKRVAdvFieldDefs::Delete(std::string_view name) {
  const int field = IndexOfName(name);
  if (field < 0) throw FieldNotFound(errors::DropFieldUnknown, name);
  Delete(static_cast<size_t>(field));
}

TKRVAdvFieldDefs EngineFieldDefsToAdvFieldDefs(const TKRVLocalCursor& cursor) {
  TKRVAdvFieldDefs fields;
  for (const TKRVFieldDef& field : cursor.FieldDefs)
    static_cast<TKRVFieldDef&>(fields.Add()) = field;
  for (const TKRVConstraintDef& constraint : cursor.ConstraintDefs) {
    if (constraint.IsKey()) continue;  // comes with its index
    const bool isCheck = constraint.Type == TKRVConstraintType::Check;
    const int32_t id = constraint.Target.ObjectID;
    const int tableField = cursor.TableFieldDefs.IndexOfObjectID(id);
    if (tableField < 0)
      throw EKRVException::CreateFmt(
          isCheck ? errors::CheckOfMissingField : errors::ConstraintOfMissingField,
          "Field #%d not found", id);
    for (TKRVAdvFieldDef& field : fields) {
      if (field.TableFieldNo != tableField) continue;
      if (isCheck) {
        field.MinValue = constraint.MinValue;
        field.MaxValue = constraint.MaxValue;
      } else {
        field.Required = true;
      }
    }
  }
  return fields;
}

TKRVTableStructure ReadStructure(const TKRVLocalCursor& cursor) {
  TKRVTableStructure structure{EngineFieldDefsToAdvFieldDefs(cursor), {}};
  for (const TKRVIndexDef& index : cursor.IndexDefs) {
    if (!index.Temporary) structure.Indexes.Add(index);
  }
  return structure;
}

void RaiseTableExists(std::string_view name) {
  throw EKRVException::CreateFmt(errors::CreateTableExists,
                                 "Cannot create table. Table '%s' already exists", name);
}

bool CreateTable(TKRVLocalSession& session, std::string_view name,
                 const TKRVTableStructure& structure, std::string_view laterName) {
  CheckName(laterName.empty() ? name : laterName);
  TKRVFieldDefs fields;
  TKRVConstraintDefs constraints;
  for (TKRVAdvFieldDef field : structure.Fields) {
    CheckName(field.Name);
    Check(field, laterName.empty() ? name : laterName);
    Prepare(field.DefaultValue, field, "DEFAULT");
    Prepare(field.MinValue, field, "MINVALUE");
    Prepare(field.MaxValue, field, "MAXVALUE");
    if (field.BlobBlockSize <= 0) field.BlobBlockSize = TKRVFieldDef().BlobBlockSize;
    if (field.Required) constraints.AddNotNull(field.Name);
    if (!field.MinValue.IsNull() || !field.MaxValue.IsNull()) {
      constraints.AddCheck(field.Name, field.MinValue, field.MaxValue);
    }
    fields.Add(std::move(field));
  }
  if (!laterName.empty()) {
    for (TKRVConstraintDef& def : constraints) def.Name = MakeConstraintName(def, laterName);
  }
  for (const TKRVIndexDef& index : structure.Indexes) {
    CheckName(index.Name);
    for (const TKRVIndexColumn& column : index.Columns) {
      if (const TKRVFieldDef* field = structure.Fields.FindByName(column.Name)) {
        CheckIndexable(*field);
      }
    }
    CreateConstraintFromIndexDef(index, constraints);
  }
  if (session.InTransaction) {
    throw EKRVException::CreateFmt(errors::CreateTableInTransaction,
                                   "Cannot perform '%s' operation on a database in transaction",
                                   "CreateTable");
  }
  return TKRVLocalCursor(session, name).CreateTable(fields, structure.Indexes, constraints);
}

}  // namespace krv
