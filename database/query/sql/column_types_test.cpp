// Takes a column of every type through storing, reading, comparing and converting. A new type fails here where a switch,
// a range test of sql_types.h or a row of its table lacks it.

#include <gtest/gtest.h>

#include <string>

#include "test_sql.h"

namespace krv {
namespace {

struct Samples {
  std::string low, high;  // as the column shows them; both empty when there is no such type
};

// No `default`: the compiler asks for the samples of a new type.
Samples SamplesOf(AdvancedType type) {
  using enum AdvancedType;
  switch (type) {
    case Char:
    case String:
    case WideChar:
    case WideString:
    case Bytes:
    case VarBytes:
    case Blob:
    case Graphic:
    case Memo:
    case FormattedMemo:
    case WideMemo:
      return {"apple", "lemon"};
    case Guid:
      return {"{00000000-0000-0000-0000-000000000001}", "{00000000-0000-0000-0000-000000000002}"};
    case ShortInt:
    case SmallInt:
    case Integer:
    case LargeInt:
    case Byte:
    case Word:
    case Cardinal:
    case AutoInc:
    case AutoIncShortInt:
    case AutoIncSmallInt:
    case AutoIncInteger:
    case AutoIncLargeInt:
    case AutoIncByte:
    case AutoIncWord:
    case AutoIncCardinal:
      return {"9", "101"};
    case Single:
    case Float:
    case Extended:
    case Currency:
      return {"9.5", "101.25"};
    case Logical:
      return {"False", "True"};
    case Date:
      return {"2026-02-03", "2026-11-01"};
    case Time:
      return {"02:03:04", "11:00:00"};
    case DateTime:
    case TimeStamp:
      return {"2026-02-03 04:05:06", "2026-11-01 00:00:01"};
    case None:
      break;
  }
  return {};
}

TEST(ColumnTypes, AreStoredReadComparedAndConverted) {
  for (uint8_t number = 1; !SamplesOf(AdvancedType{number}).low.empty(); ++number) {
    const AdvancedType type{number};
    const auto [low, high] = SamplesOf(type);
    std::string column(AdvancedTypeToSQLName(type));
    if (IsAdvancedStringOrBytesType(type)) column += "(" + std::to_string(low.size()) + ")";
    const BaseType base = AdvancedTypeToBaseType(type);
    const int groups = IsBaseStringType(base) + IsBaseNumericType(base) + IsBaseDateTimeType(base) +
                       IsBaseBlobType(base) + IsBaseBytesType(base) + (base == BaseType::Logical);
    EXPECT_EQ(groups, 1) << column;
    TTestSQL sql;
    const auto check = [&](const std::string& script, const std::string& result) {
      EXPECT_EQ(sql.RunSQL(script), result) << column << ": " << script << "; " << sql.Message();
    };
    check("CREATE TABLE t (id INTEGER, x " + column + "); INSERT INTO t VALUES (1, '" + high +
              "'); INSERT INTO t VALUES (2, '" + low + "'); SELECT x FROM t",
          high + "; " + low);
    check("SELECT x INTO u FROM t; SELECT x FROM u", high + "; " + low);
    check("SELECT id FROM t WHERE x < '" + high + "'", "2");
    check("SELECT COUNT(*) FROM t a, t b WHERE a.x = b.x", "2");
    check("SELECT CAST(x AS VARCHAR(40)), x || '!' FROM t WHERE id = 2", low + "|" + low + "!");
    if (!HoldsBytes(base) && type != AdvancedType::Guid)  // else no CAST
      check("SELECT CAST('" + low + "' AS " + column + ") FROM t WHERE id = 1", low);
    if (IsAdvancedBlobType(type)) continue;  // these are neither sorted nor in indexes
    check("SELECT x FROM t ORDER BY x", low + "; " + high);
    check("CREATE INDEX i ON t (x); SELECT id FROM t WHERE x = '" + low + "'", "2");
  }
}

}  // namespace
}  // namespace krv
