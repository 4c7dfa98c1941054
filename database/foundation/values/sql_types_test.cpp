/*
 * Checks the lookups that lead from one name of a type to another, among SQL names, base types,
 * advanced types and field types, and then the number of bytes that a type takes up in a record.
 */
#include "sql_types.h"

#include <gtest/gtest.h>

#include "expect_error.h"

namespace krv {
namespace {

TEST(SQLTypes, JoinTheFourNamesOfAType) {
  EXPECT_EQ(SQLTypeTable().size(), 60u);
  EXPECT_EQ(SQLNameToAdvancedType("varchar"), AdvancedType::String);
  // A name that is not found gives None and no error, unlike the unknown field type at the end of
  // this test.
  EXPECT_EQ(SQLNameToAdvancedType("TEXT"), AdvancedType::None);
  EXPECT_EQ(AdvancedTypeToBaseType(AdvancedType::AutoIncWord), BaseType::Word);
  EXPECT_EQ(AdvancedTypeToSQLName(AdvancedType::Blob), "BLOB");
  EXPECT_EQ(BaseTypeToSQLName(BaseType::None), "Unknown");

  // Several rows fit these; the first one counts.
  EXPECT_EQ(BaseTypeToAdvancedType(BaseType::Char), AdvancedType::Char);
  EXPECT_EQ(BaseTypeToAdvancedType(BaseType::Integer), AdvancedType::Integer);
  EXPECT_EQ(AdvancedTypeToFieldType(AdvancedType::Float), ftFloat);
  EXPECT_EQ(AdvancedTypeToFieldType(AdvancedType::WideMemo), ftBlob);

  const struct {
    TFieldType field;
    AdvancedType advanced;
  } cases[] = {{ftString, AdvancedType::String},       {ftSmallint, AdvancedType::SmallInt},
               {ftWord, AdvancedType::Word},           {ftBCD, AdvancedType::Float},
               {ftWideString, AdvancedType::WideChar}, {ftLargeint, AdvancedType::LargeInt},
               {ftDBaseOle, AdvancedType::Blob},       {ftMemo, AdvancedType::Memo},
               {ftGuid, AdvancedType::Guid},           {ftTimeStamp, AdvancedType::TimeStamp}};
  for (const auto& c : cases) EXPECT_EQ(FieldTypeToAdvancedType(c.field), c.advanced);
  EXPECT_KRV_ERROR(FieldTypeToAdvancedType(ftFMTBcd), 30289, "Unknown DataType: '37'");
}

TEST(SQLTypes, KnowTheirSizeInARecord) {
  // The closing zero counts: 10 + 1 bytes for a STRING, (10 + 1) * 2 = 22 for a WIDESTRING. BYTES
  // has none, so 16 stays 16.
  EXPECT_EQ(GetDataTypeSize(BaseType::String, 10), 11u);
  EXPECT_EQ(GetDataTypeSize(BaseType::WideString, 10), 22u);
  EXPECT_EQ(GetDataTypeSize(BaseType::Bytes, 16), 16u);
  // A type of fixed size ignores the length it is given.
  EXPECT_EQ(GetDataTypeSize(BaseType::Extended, 0), 10u);
  EXPECT_KRV_ERROR(GetDataTypeSize(BaseType::None, 1), 30050, "Unknown DataType: 'Unknown'");
}

}  // namespace
}  // namespace krv
