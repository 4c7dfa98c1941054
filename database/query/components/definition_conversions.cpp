#include "definition_conversions.h"

#include <algorithm>

namespace krv {

TFieldDefs EngineFieldDefsToFieldDefs(const TKRVFieldDefs& fields,
                                      const TKRVConstraintDefs& constraints) {
  TFieldDefs defs;
  for (const TKRVFieldDef& field : fields) {
    const bool required = std::ranges::any_of(constraints, [&](const TKRVConstraintDef& c) {
      return c.Type == TKRVConstraintType::NotNull && c.Target.ObjectID == field.ObjectID;
    });
    const TFieldType type = AdvancedTypeToFieldType(field.Declared);
    defs.push_back({.Name = field.Name,
                    .DataType = type,
                    .Size = IsAdvancedStringOrBytesType(field.Declared) ? field.Length : 0,
                    .Required = required && type != ftAutoInc});
  }
  return defs;
}

TKRVAdvFieldDefs FieldDefsToAdvFieldDefs(const TFieldDefs& fields) {
  TKRVAdvFieldDefs defs;
  for (const TFieldDef& field : fields) {
    defs.AddFieldDef(field.Name, FieldTypeToAdvancedType(field.DataType), field.Size).Required =
        field.Required;
  }
  return defs;
}

TFieldDefs AdvFieldDefsToFieldDefs(const TKRVAdvFieldDefs& fields) {
  TFieldDefs defs;
  for (const TKRVAdvFieldDef& field : fields) {
    defs.push_back({.Name = field.Name,
                    .DataType = AdvancedTypeToFieldType(field.Declared),
                    .Size = field.Length,
                    .Required = field.Required});
  }
  return defs;
}

TIndexDefs EngineIndexDefsToIndexDefs(const TKRVIndexDefs& indexes) {
  TIndexDefs defs;
  for (const TKRVIndexDef& index : indexes) {
    const auto namesOf = [&index](auto wanted) {
      std::vector<std::string> names;
      for (const TKRVIndexColumn& column : index.Columns) {
        if (wanted(column)) names.push_back(column.Name);
      }
      return JoinNameList(names);
    };
    defs.push_back({.Name = index.Name,
                    .Fields = namesOf([](const auto&) { return true; }),
                    .DescFields = namesOf([](const auto& c) { return c.Descending; }),
                    .CaseInsFields = namesOf([](const auto& c) { return c.CaseInsensitive; }),
                    .Primary = index.Primary,
                    .Unique = index.Unique});
  }
  return defs;
}

TKRVIndexDef BuildEngineIndexDef(const TIndexDef& index, const TFieldDefs& fields) {
  if (index.Name.empty()) throw EKRVException::CreateFmt(20048, "Invalid index name '%s'", "");
  const auto names = SplitNameList(index.Fields);
  if (names.empty()) throw EKRVException::CreateFmt(20049, "Cannot find index field '%s'", "");
  const auto isIn = [](const std::string& list, std::string_view name) {
    return std::ranges::any_of(SplitNameList(list), [name](const std::string& listed) {
      return EqualIgnoringCase(listed, name);
    });
  };
  TKRVIndexDef def;
  def.Name = index.Name;
  def.Primary = index.Primary;
  def.Unique = index.Unique;
  for (const std::string& name : names) {
    if (!fields.Find(name)) {
      throw EKRVException::CreateFmt(20050, "Cannot find index field '%s'", name);
    }
    def.Columns.push_back(
        {.Name = name,
         .Descending = index.Descending || isIn(index.DescFields, name),
         .CaseInsensitive = index.CaseInsensitive || isIn(index.CaseInsFields, name)});
  }
  return def;
}

}  // namespace krv
