#include "table_definitions.h"

#include <gtest/gtest.h>

#include "krv_exception.h"
#include "stream.h"

namespace krv {
namespace {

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

  const auto read = [&](const TKRVIndexDefs& stored) {
    TKRVMemoryStream stream;
    fields.SaveToStream(stream);
    stored.SaveToStream(stream);
    TKRVConstraintDefs().SaveToStream(stream);
    SaveValue(int32_t{1}, stream, errors::SaveTableRoots);
    SaveValue(int32_t{2}, stream, errors::SaveTableRoots);
    const auto bytes = stream.Memory();
    return TTableDefinitions({bytes.begin(), bytes.end()}).Indexes;
  };
  const TKRVIndexDefs older = read(indexes);
  EXPECT_TRUE(older[0].Columns[0].HasOlderOrder);
  EXPECT_FALSE(older[0].Columns[1].HasOlderOrder);
  EXPECT_EQ(MakeStoredIndexes(older, fields)[0].Columns[0].Name, "Wide");

  const TKRVIndexDefs stored = MakeStoredIndexes(indexes, fields);
  EXPECT_FALSE(fields.FindByName(stored[0].Columns[0].Name));
  const TKRVIndexDefs present = read(stored);
  EXPECT_EQ(present[0].Columns[0].Name, "Wide");
  EXPECT_FALSE(present[0].Columns[0].HasOlderOrder);
  EXPECT_EQ(present[0].Columns[1].Name, "Plain");
}

}  // namespace
}  // namespace krv
