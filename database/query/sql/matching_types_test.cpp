// Joins and subqueries find partners by hashes, ranks and indexes. For all types that compare with
// each other, they must find what trying every pair finds.

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "test_sql.h"

namespace krv {
namespace {

struct TFamily {
  std::vector<std::string> types, values;
};

class MatchingTypes : public testing::TestWithParam<TFamily>, public TTestSQL {
 protected:
  void MakeTable(const std::string& name, const std::string& type, size_t rows) {
    const std::vector<std::string>& values = GetParam().values;
    std::string script = "CREATE TABLE " + name + " (id INTEGER, x " + type + ")";
    for (size_t i = 0; i < rows; ++i) {
      script += "; INSERT INTO " + name + " VALUES (" + std::to_string(i) + ", CAST(" +
                values[i % values.size()] + " AS " + type + "))";
    }
    ASSERT_EQ(RunSQL(script), std::to_string(rows) + " rows") << Message();
  }

  // The same condition in a form from which joins and scans can derive nothing.
  static std::string Opaque(const std::string& condition) {
    return "CASE WHEN " + condition + " THEN 1 ELSE 0 END = 1";
  }

  void CompareWithAllPairs() {
    for (const std::string link : {"a.x = b.x OR a.id = b.id", "a.x >= b.x AND a.x <= b.x",
                                   "b.x BETWEEN a.x AND a.x", "a.x = b.x"}) {
      const std::string join = "SELECT COUNT(*), SUM(a.id * b.id) FROM a, b WHERE ";
      const std::string rows = RunSQL(join + link);
      ASSERT_FALSE(rows.starts_with("error")) << Message();
      EXPECT_EQ(rows, RunSQL(join + Opaque(link))) << link;
    }
    const std::string select = "SELECT id FROM a WHERE x IS NOT NULL AND ";
    const std::string exists = select + "EXISTS (SELECT * FROM b WHERE ";
    const std::string expected = RunSQL(exists + Opaque("a.x = b.x") + ")");
    EXPECT_EQ(RunSQL(exists + "a.x = b.x)"), expected);
    EXPECT_EQ(RunSQL(exists + "b.x >= a.x AND b.x <= a.x)"), expected);
    EXPECT_EQ(RunSQL(exists + "b.x = a.x OR b.id < 0)"), expected);
    EXPECT_EQ(RunSQL(select + "x IN (SELECT x FROM b WHERE b.id >= a.id - 100)"), expected);
    EXPECT_EQ(RunSQL(select + "x IN (SELECT x FROM b)"), expected);

    // A long list is looked up, items alone are compared.
    std::string list, alone;
    for (int i = 0; i < 2; ++i) {
      for (const std::string& value : GetParam().values) {
        list += (list.empty() ? "" : ", ") + value;
        alone += (alone.empty() ? "(x IN (" : " OR x IN (") + value + ")";
      }
    }
    EXPECT_EQ(RunSQL(select + "x IN (" + list + ")"), RunSQL(select + alone + ")")) << Message();
  }
};

TEST_P(MatchingTypes, FindWhatTryingAllPairsFinds) {
  for (const std::string& left : GetParam().types) {
    for (const std::string& right : GetParam().types) {
      SCOPED_TRACE(left + " with " + right);
      MakeTable("a", left, 12);
      MakeTable("b", right, 160);
      RunSQL("DELETE FROM b WHERE x = " + GetParam().values[0]);
      CompareWithAllPairs();
      RunSQL("CREATE INDEX i ON b (x); DELETE FROM a WHERE id > 4");
      CompareWithAllPairs();
      RunSQL("DROP TABLE a; DROP TABLE b");
    }
  }
}

TEST(TextAndDate, AnIndexFindsEverySpellingOfADate) {
  TTestSQL sql;
  std::string script =
      "CREATE TABLE t (s VARCHAR(20)); INSERT INTO t VALUES ('2020-01-02'); INSERT INTO t VALUES "
      "('2020-1-2')";
  for (int i = 0; i < 100; ++i) script += "; INSERT INTO t VALUES ('1999-01-01')";
  sql.RunSQL(script);
  const std::string count = "SELECT COUNT(*) FROM t WHERE s = CAST('2020-01-02' AS DATE)";
  EXPECT_EQ(sql.RunSQL(count), "2");
  EXPECT_EQ(sql.RunSQL("CREATE INDEX i ON t (s); " + count), "2");
}

TEST(TextAndDate, ATextMayHaveATime) {
  TTestSQL sql;
  std::string script =
      "CREATE TABLE s (id INTEGER, s VARCHAR(20)); INSERT INTO s VALUES (1, '2020-01-05 12:00:00');"
      "INSERT INTO s VALUES (2, '2020-01-07'); INSERT INTO s VALUES (3, '2020-1-9 00:00:00');"
      "CREATE TABLE t (id INTEGER, d DATE)";
  for (int i = 1; i < 400; ++i) {
    const std::string id = std::to_string(i);
    script += "; INSERT INTO t VALUES (" + id + ", CAST('2019-12-31' AS DATE) + " + id + ")";
  }
  sql.RunSQL(script);
  const struct {
    const char* script;
    const char* result;
  } cases[] = {
      {"SELECT COUNT(*) FROM t WHERE d < '2020-01-05 12:00:00'", "5"},
      {"SELECT COUNT(*) FROM t WHERE d >= '2020-01-05 12:00:00' AND id < 100", "94"},
      {"SELECT COUNT(*) FROM t WHERE d = '2020-01-05 12:00:00'", "0"},
      {"SELECT COUNT(*) FROM t WHERE d BETWEEN '2020-01-05 12:00:00' AND '2020-01-07 12:00:00'",
       "2"},
      {"SELECT id FROM t WHERE d IN ('2020-01-05 12:00:00', '2020-1-7')", "7"},
      {"SELECT s.id, t.id FROM s, t WHERE d = s", "2|7; 3|9"},
      {"SELECT id, (SELECT COUNT(*) FROM t WHERE d < s) FROM s", "1|5; 2|6; 3|8"},
      {"SELECT id, (SELECT COUNT(*) FROM t WHERE d = s) FROM s", "1|0; 2|1; 3|1"},
      {"SELECT id FROM s WHERE s IN (SELECT d FROM t)", "2; 3"},
      {"SELECT id FROM t WHERE d IN (SELECT s FROM s)", "7; 9"},
      {"SELECT COUNT(*) FROM t WHERE d <= ANY (SELECT s FROM s WHERE id = 1)", "5"},
  };
  for (const char* index : {"", "CREATE INDEX i ON t (d)"}) {
    if (*index) sql.RunSQL(index);
    for (const auto& c : cases)
      EXPECT_EQ(sql.RunSQL(c.script), c.result) << index << "; " << c.script << sql.Message();
  }
}

TEST(FilledBytes, AreFoundAmongBlobs) {
  TTestSQL sql;
  std::string script =
      "CREATE TABLE a (id INTEGER, x VARBYTES(6)); CREATE TABLE b (id INTEGER, x BLOB)";
  for (int i = 0; i < 60; ++i) {
    const std::string row = " VALUES (" + std::to_string(i) + ", MIMETOBIN('QUJD'))";
    if (i < 3) script += "; INSERT INTO a" + row;
    script += "; INSERT INTO b" + row;
  }
  sql.RunSQL(script);
  // From the third run on, the records are kept, and looked for by their values.
  EXPECT_EQ(
      sql.RunSQL("SELECT (SELECT COUNT(*) FROM b WHERE b.x = a.x AND b.id + 0 >= a.id) FROM a"),
      "60; 59; 58");
}

TEST(DenseKeys, JoinKeepsBothEndsOfTheRange) {
  TTestSQL sql;
  std::string script = "CREATE TABLE t (id INTEGER PRIMARY KEY)";
  for (int i = 0; i < 1000; ++i) script += "; INSERT INTO t VALUES (" + std::to_string(i) + ")";
  sql.RunSQL(script);
  const auto join = [&](const std::string& link) {
    return sql.RunSQL("SELECT COUNT(*), MIN(b.id), MAX(b.id) FROM t a JOIN t b ON " + link +
                      " WHERE a.id < 40");
  };
  EXPECT_EQ(join("b.id = a.id"), "40|0|39");
  EXPECT_EQ(join("b.id = a.id * 2 + 5"), "40|5|83");
  EXPECT_EQ(join("b.id BETWEEN a.id + 1 AND a.id + 3"), "120|1|42");
}

INSTANTIATE_TEST_SUITE_P(
    Families, MatchingTypes,
    testing::Values(
        TFamily{{"SMALLINT", "LARGEINT", "SINGLE", "FLOAT", "EXTENDED", "MONEY"},
                {"7", "0", "0.1", "NULL", "-2.5", "19.99", "3", "100"}},
        TFamily{{"CHAR(30)", "VARCHAR(30)", "WIDECHAR(30)", "WIDESTRING(30)", "MEMO", "WIDEMEMO"},
                {"'b'", "'customer no 1'", "'Customer no 1'", "'é'", "NULL", "'€'",
                 "'customer no 2'", "'e'", "'a '", "'a'"}},
        TFamily{{"INTEGER", "FLOAT", "MONEY", "VARCHAR(30)", "WIDESTRING(30)"},
                {"7", "'007'", "2.5", "'7'", "NULL", "0", "100", "-3"}},
        TFamily{{"DATE", "DATETIME"},
                {"'2020-01-01'", "'2020-01-02'", "CAST('2020-01-02 10:00:00' AS DATETIME)", "NULL",
                 "'1800-05-05'", "CAST('2021-03-04 00:00:01' AS DATETIME)", "'2020-01-03'"}}));

}  // namespace
}  // namespace krv
