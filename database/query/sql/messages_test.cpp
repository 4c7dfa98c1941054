// Hints in error messages, for users who know another SQL dialect.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "test_sql.h"

namespace krv {
namespace {

TEST(Messages, TellWhatToWriteInstead) {
  TTestSQL sql;
  sql.RunSQL("CREATE TABLE t (id INTEGER, name VARCHAR(9), d DATE)");
  const struct {
    const char* script;
    const char* hint;
  } cases[] = {
      {"SELECT COALESCE(name, 'x') FROM t", "CASE WHEN"},
      {"SELECT id FROM t WHERE YEAR(d) = 2024", "TOSTRING"},
      {"SELECT id FROM t LIMIT 5", "TOP"},
      {"SELECT id FROM t ORDER BY id LIMIT 5", "TOP"},
      {"SELECT id % 3 FROM t", "Instead of %, write a - a / b * b"},
      {"BEGIN; COMMIT", "START TRANSACTION"},
      {"SELECT NOW() FROM t", "Instead of NOW(), write NOW"},
      {"INSERT INTO t VALUES (1, 'a', (NULL)), (2, 'b', NULL)", "an INSERT for each"},
      {"CREATE TABLE u (id INT)", "INTEGER"},
      {"ALTER TABLE t ADD COLUMN n INTEGER", "ADD (column type)"},
      {"SELECT CAST(id AS TEXT) FROM t", "VARCHAR(length)"},
      {"SELECT id FROM t GROUP BY id ORDER BY COUNT(*)", "AS a name"},
      {"SELECT DISTINCT name FROM t ORDER BY id", "is not selected"},
      {"SELECT name FROM t UNION SELECT name FROM t ORDER BY id", "is not selected"},
      {"SELECT name FROM t ORDER BY nmae", "'nmae' from ORDER BY clause not found - Native"},
      {"SELECT id + 1 AS n FROM t GROUP BY id + 1", "group by that name"},
      {"SELECT *, id + 1 AS n FROM t", "table.*"},
      {"SELECT id FROM t WHERE name", "= TRUE"},
      {"SELECT ROUND(id / 3.0, 2) FROM t", "ROUND(a * 100) / 100.0"},
      {"SELECT id FROM t WERE id = 3", "line 1, column 23 - Native"},
      {"INSERT INTO t (d) VALUES ('31.12.2024')",
       "'31.12.2024' (YYYY-MM-DD is expected) for field 'd' - Native"},
      {"UPDATE t SET id = = 3", "Value expected, but '='"},
      {"CREATE TABLE v (s VARCHAR(5) DEFAULT 'none'); ALTER TABLE v MODIFY (s VARCHAR(1))",
       "too long for field 's', which takes 1. That is its DEFAULT - Native"},
  };
  for (const auto& c : cases) {
    EXPECT_THAT(sql.RunSQL(c.script), testing::StartsWith("error ")) << c.script;
    EXPECT_THAT(sql.Message(), testing::HasSubstr(c.hint)) << c.script;
  }
  sql.RunSQL("CREATE TABLE u (id INTEGER AUTO_INCREMENT, n INTEGER NOTNULL REFERENCES t)");
  EXPECT_THAT(sql.Processor.Notes(),
              testing::ElementsAre(testing::HasSubstr("AUTO_INCREMENT"),
                                   testing::HasSubstr("NOTNULL REFERENCES t")));
}

}  // namespace
}  // namespace krv
