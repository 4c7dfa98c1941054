#include "definition_conversions.h"

#include <algorithm>
#include <charconv>

#include "database_error.h"
#include "native_errors.h"

namespace krv {

namespace {

// Takes the first entry off a list of sizes. `size` stays when that entry is empty or missing.
void TakeIndexedSize(std::string_view& sizes, int32_t& size) {
  const size_t end = std::min(sizes.find_first_of(";,"), sizes.size());
  const std::vector<std::string> entry = SplitNameList(sizes.substr(0, end));
  sizes.remove_prefix(std::min(end + 1, sizes.size()));
  if (entry.empty()) return;
  const char* const last = entry[0].data() + entry[0].size();
  const auto parsed = std::from_chars(entry[0].data(), last, size);
  if (parsed.ec != std::errc() || parsed.ptr != last || size < 1) {
    DatabaseError("'" + entry[0] + "' is not a valid size of an index field");
  }
}

}  // namespace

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

namespace {

TKRVAdvIndexDef ToAdvIndexDef(const std::vector<TKRVIndexColumn>& columns) {
  const auto namesOf = [&columns](auto wanted) {
    std::vector<std::string> names;
    for (const TKRVIndexColumn& column : columns) {
      if (wanted(column)) names.push_back(column.Name);
    }
    return JoinNameList(names);
  };
  std::vector<std::string> sizes;
  for (const TKRVIndexColumn& column : columns)
    sizes.push_back(std::to_string(column.MaxIndexedSize));
  return {{.Fields = namesOf([](const auto&) { return true; }),
           .DescFields = namesOf([](const auto& c) { return c.Descending; }),
           .CaseInsFields = namesOf([](const auto& c) { return c.CaseInsensitive; })},
          JoinNameList(sizes),
          false,
          columns};
}

bool HasColumnsAsRead(const TKRVAdvIndexDef& index) {
  const TKRVAdvIndexDef read = ToAdvIndexDef(index.Columns);
  return !index.Columns.empty() && index.Fields == read.Fields &&
         index.DescFields == read.DescFields && index.CaseInsFields == read.CaseInsFields &&
         index.MaxIndexedSizes == read.MaxIndexedSizes && !index.Descending &&
         !index.CaseInsensitive;
}

}  // namespace

TKRVAdvIndexDefs EngineIndexDefsToAdvIndexDefs(const TKRVIndexDefs& indexes) {
  TKRVAdvIndexDefs defs;
  for (const TKRVIndexDef& index : indexes) {
    TKRVAdvIndexDef& def = defs.emplace_back(ToAdvIndexDef(index.Columns));
    def.Name = index.Name;
    def.Primary = index.Primary;
    def.Unique = index.Unique;
    def.Temporary = index.Temporary;
  }
  return defs;
}

TKRVAdvIndexDefs IndexDefsToAdvIndexDefs(const TIndexDefs& indexes) {
  TKRVAdvIndexDefs defs;
  for (const TIndexDef& index : indexes) defs.push_back({index});
  return defs;
}

TIndexDefs AdvIndexDefsToIndexDefs(const TKRVAdvIndexDefs& indexes) {
  return TIndexDefs(indexes.begin(), indexes.end());
}

namespace {

TKRVIndexDef ToEngineIndexDef(const TKRVAdvIndexDef& index) {
  if (index.Name.empty())
    throw EKRVException::CreateFmt(errors::IndexDefinitionNameInvalid, "Invalid index name '%s'",
                                   "");
  const auto names = SplitNameList(index.Fields);
  if (names.empty()) throw FieldNotFound(errors::IndexDefinitionFieldUnknown, "");
  const auto isIn = [](const std::string& list, std::string_view name) {
    return std::ranges::any_of(SplitNameList(list), [name](const std::string& listed) {
      return EqualIgnoringCase(listed, name);
    });
  };
  TKRVIndexDef def;
  def.Name = index.Name;
  def.Primary = index.Primary;
  def.Unique = index.Unique;
  if (HasColumnsAsRead(index)) {
    def.Columns = index.Columns;
    return def;
  }
  std::string_view sizes = index.MaxIndexedSizes;
  for (const std::string& name : names) {
    def.Columns.push_back(
        {.Name = name,
         .Descending = index.Descending || isIn(index.DescFields, name),
         .CaseInsensitive = index.CaseInsensitive || isIn(index.CaseInsFields, name)});
    TakeIndexedSize(sizes, def.Columns.back().MaxIndexedSize);
  }
  return def;
}

}  // namespace

TKRVIndexDef BuildEngineIndexDef(const TKRVAdvIndexDef& index, const TFieldDefs& fields) {
  TKRVIndexDef def = ToEngineIndexDef(index);
  for (const TKRVIndexColumn& column : def.Columns)
    if (!fields.Find(column.Name))
      throw FieldNotFound(errors::IndexOptionFieldUnknown, column.Name);
  return def;
}

TKRVIndexDefs AdvIndexDefsToEngineIndexDefs(const TKRVAdvIndexDefs& indexes) {
  TKRVIndexDefs defs;
  for (const TKRVAdvIndexDef& index : indexes)
    if (!index.Temporary) defs.Add(ToEngineIndexDef(index));
  return defs;
}

TKRVTableStructure AdvDefsToStructure(const TKRVAdvFieldDefs& fields,
                                      const TKRVAdvIndexDefs& indexes) {
  TKRVTableStructure structure{fields, {}};
  const TFieldDefs plainFields = AdvFieldDefsToFieldDefs(fields);
  for (const TKRVAdvIndexDef& index : indexes) {
    if (!index.Temporary) structure.Indexes.Add(BuildEngineIndexDef(index, plainFields));
  }
  return structure;
}

}  // namespace krv
