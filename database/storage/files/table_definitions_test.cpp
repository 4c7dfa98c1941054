#include "table_definitions.h"

#include <gtest/gtest.h>

#include "krv_exception.h"
#include "native_errors.h"
#include "stream.h"

namespace krv {
namespace {

TKRVIndexDefs Read(const TKRVFieldDefs& fields, const TKRVIndexDefs& indexes) {
  TKRVMemoryStream stream;
  fields.SaveToStream(stream);
  indexes.SaveToStream(stream);
  TKRVConstraintDefs().SaveToStream(stream);
  SaveValue(int32_t{1}, stream, errors::SaveTableRoots);
  SaveValue(int32_t{2}, stream, errors::SaveTableRoots);
  const auto bytes = stream.Memory();
  return TTableDefinitions({bytes.begin(), bytes.end()}).Indexes;
}

// Older programs know no field that an index with the present order of wide text names, and so can't use it.
TEST(TableDefinitions, TellWhichOrderAnIndexHas) {
  TKRVFieldDefs fields;
  for (const auto& [name, type] :
       {std::pair("Wide", AdvancedType::WideString), std::pair("Plain", AdvancedType::String)}) {
    TKRVFieldDef& field = fields.AddFieldDef(name, type, 10);
    field.ObjectID = static_cast<int32_t>(20 + fields.GetCount());
  }
  TKRVIndexDefs indexes;
  indexes.AddIndexDef("Both", {{.Name = "Wide"}, {.Name = "Plain"}});

  const TKRVIndexDefs older = Read(fields, indexes);
  EXPECT_TRUE(older[0].Columns[0].HasOlderOrder);
  EXPECT_FALSE(older[0].Columns[1].HasOlderOrder);
  EXPECT_EQ(MakeStoredIndexes(older, fields)[0].Columns[0].Name, "Wide");

  const TKRVIndexDefs stored = MakeStoredIndexes(indexes, fields);
  EXPECT_FALSE(fields.FindByName(stored[0].Columns[0].Name));
  const TKRVIndexDefs present = Read(fields, stored);
  EXPECT_EQ(present[0].Columns[0].Name, "Wide");
  EXPECT_FALSE(present[0].Columns[0].HasOlderOrder);
  EXPECT_EQ(present[0].Columns[1].Name, "Plain");
}

TEST(TableDefinitions, TellWhoseAmountsMayHaveTraces) {
  TKRVFieldDefs fields;
  fields.AddFieldDef("Total", AdvancedType::Currency, 0);
  TKRVIndexDefs indexes;
  indexes.AddIndexDef("ByTotal", {{.Name = "Total"}});
  const TKRVIndexDefs older = Read(fields, indexes);
  EXPECT_TRUE(older[0].Columns[0].MayHaveTraces);
  EXPECT_TRUE(Read(fields, MakeStoredIndexes(older, fields))[0].Columns[0].MayHaveTraces);
  const TKRVIndexDefs present = Read(fields, MakeStoredIndexes(indexes, fields));
  EXPECT_FALSE(present[0].Columns[0].MayHaveTraces);
  EXPECT_EQ(present[0].Columns[0].MaxIndexedSize, indexes[0].Columns[0].MaxIndexedSize);
}

}  // namespace
}  // namespace krv
