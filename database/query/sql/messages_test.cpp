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
      {"SELECT id FROM t LIMIT 5", "TOP"},
      {"SELECT id FROM t ORDER BY id LIMIT 5", "TOP"},
      {"BEGIN; COMMIT", "START TRANSACTION"},
      {"SELECT NOW() FROM t", "Instead of NOW(), write NOW"},
      {"INSERT INTO t VALUES (1, 'a', (NULL)), (2, 'b', NULL)", "an INSERT for each"},
      {"CREATE TABLE u (id INT)", "INTEGER"},
      {"ALTER TABLE t ADD COLUMN n INTEGER", "ADD (column type)"},
      {"ALTER TABLE t MODIFY COLUMN id LARGEINT", "MODIFY (column type)"},
      {"CREATE TABLE u (id UUID)", "GUID(38)"},
      {"CREATE TABLE u (d DATETIME DEFAULT NOW())", "constant"},
      {"CREATE TABLE u (d DATETIME DEFAULT (NOW()))", "constant"},
      {"CREATE TABLE u (p DECIMAL(10, 2))", "Instead of DECIMAL(...), write MONEY or FLOAT - "},
      {"SELECT begin FROM t", "that name is written [begin] - Native"},
      {"SELECT CAST(id AS TEXT) FROM t", "VARCHAR(length)"},
      {"SELECT id FROM t WHERE d >= 2026-05-15 10:00", "A date or time needs quotes"},
      {"INSERT INTO t VALUES (1, '2026-1-1', '2025-01-01'); SELECT name - d FROM t",
       "CAST(text AS DATE)"},
      {"SELECT name - 30 FROM t", "CAST(text AS DATE)"},
      {"SELECT id FROM t WHERE d - '2025-01-01' > 30", "CAST(text AS DATE)"},
      {"SELECT name * 2 FROM t", "CAST(text AS FLOAT)"},
      {"SELECT id FROM t WHERE id = :1", "parameter '1' not found - Native"},
      {"SELECT id FROM t GROUP BY id ORDER BY COUNT(*)", "AS a name"},
      {"SELECT DISTINCT name FROM t ORDER BY id", "is not selected"},
      {"SELECT name FROM t UNION SELECT name FROM t ORDER BY id", "is not selected"},
      {"SELECT name FROM t ORDER BY nmae", "'nmae' from ORDER BY clause not found - Native"},
      {"SELECT id + 1 AS n FROM t GROUP BY id + 1", "group by that name"},
      {"SELECT *, id + 1 AS n FROM t", "table.*"},
      {"SELECT id FROM t WHERE name", "= TRUE"},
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

// Each row: a statement of another SQL, the hint in its error, a statement written by that hint, and its right result.
TEST(Messages, LeadToRightResults) {
  TTestSQL sql;
  sql.RunSQL(
      "CREATE TABLE s (id INTEGER, file VARCHAR(20), status VARCHAR(9), phone VARCHAR(9),"
      "  mobile VARCHAR(9), n INTEGER, price MONEY, began DATETIME);"
      "INSERT INTO s VALUES (1, 'letter.pdf', 'paid', '12', NULL, 17, 999.99,"
      "  '2024-02-05 23:10:00');"
      "INSERT INTO s VALUES (2, 'a.png', NULL, '34', '34', -17, -1372.5, '2023-10-31 09:00:00')");
  const std::string cents = "SIGN(price * 0.19) * FLOOR(0.5 + ABS(price * 0.19) * 100) / 100.0";
  const struct {
    std::string written, hint, followed, result;
  } cases[] = {
      {"id FROM s WHERE COALESCE(status, '') <> 'paid'", "NOT (a = b) for COALESCE(a, '') <> b",
       "id FROM s WHERE NOT (status = 'paid')", "2"},
      {"id FROM s WHERE ISNULL(status, '') <> ''", "NOT (a = b) for COALESCE(a, '') <> b",
       "id FROM s WHERE NOT (status = '')", "1"},
      {"id FROM s WHERE ISNULL(status, '') = ''", "a = b for COALESCE(a, '') = b",
       "id FROM s WHERE status = ''", "2"},
      {"COUNT(*) FROM s a, s b WHERE COALESCE(a.mobile, '') = COALESCE(b.status, '')",
       "where both may be missing, a || '.' = b || '.'",
       "COUNT(*) FROM s a, s b WHERE a.mobile || '.' = b.status || '.'", "1"},
      {"'no ' || status, COUNT(*) FROM s GROUP BY \"no \" || status",
       "Select the expression AS a name, and group by that name",
       "'no ' || status AS a, COUNT(*) FROM s GROUP BY a", "no |1; no paid|1"},
      {"status, COUNT(*) FROM s GROUP BY \"status\"", "write [name] for a column",
       "status, COUNT(*) FROM s GROUP BY [status]", ".|1; paid|1"},
      {"status, COUNT(*) FROM s GROUP BY UPPER(\"status\")", "write [name] for a column",
       "status, COUNT(*) FROM s GROUP BY [status]", ".|1; paid|1"},
      {"SUM(IFNULL(n, 0)) FROM s", "CASE WHEN a IS NULL THEN b ELSE a END",
       "SUM(CASE WHEN n IS NULL THEN 0 ELSE n END) FROM s", "0"},
      {"IFNULL(status, 'open') FROM s", "CASE WHEN a IS NULL THEN b ELSE a END",
       "CASE WHEN status IS NULL THEN 'open' ELSE status END FROM s", "paid; open"},
      {"NULLIF(phone, mobile) FROM s", "CASE WHEN NOT (a = b) THEN a END",
       "CASE WHEN NOT (phone = mobile) THEN phone END FROM s", "12; ."},
      {"id FROM s WHERE MONTH(began) <= 3", "CAST(TOSTRING(date, 'MM') AS INTEGER)",
       "id FROM s WHERE CAST(TOSTRING(began, 'MM') AS INTEGER) <= 3", "1"},
      {"DATEPART(minute, began) FROM s", "CAST(TOSTRING(date, 'MM') AS INTEGER), with",
       "CAST(TOSTRING(began, 'NN') AS INTEGER) FROM s", "10; 0"},
      {"DATEDIFF(day, began, '2024-02-06') FROM s", "CAST(until AS DATE) - CAST(since AS DATE)",
       "CAST('2024-02-06' AS DATE) - CAST(began AS DATE) FROM s", "1; 98"},
      {"DATEADD(hour, 2, began) FROM s", "date + days, where an hour is 1.0 / 24",
       "began + 2 * 1.0 / 24 FROM s", "2024-02-06 01:10:00; 2023-10-31 11:00:00"},
      {"id FROM s WHERE DATE(began) = '2024-02-05'", "CAST(date AS DATE)",
       "id FROM s WHERE CAST(began AS DATE) = '2024-02-05'", "1"},
      {"SUM(CAST(began AS TIME)) FROM s", "SUM(CAST(a AS FLOAT)), which counts a TIME in milli",
       "SUM(CAST(CAST(began AS TIME) AS FLOAT)) / 3600000 FROM s", "32.1666666666667"},
      {"id FROM s WHERE began > NOW - INTERVAL 7 DAY", "write a number of days",
       "id FROM s WHERE began > NOW - 7", ""},
      {"id FROM s WHERE CAST(began AS TIME) - CAST('08:00' AS TIME) > INTERVAL 10 HOUR",
       "'10:00' to compare",
       "id FROM s WHERE CAST(began AS TIME) - CAST('08:00' AS TIME) > '10:00'", "1"},
      {"id FROM s WHERE CAST(began AS TIME) - CAST('08:00' AS TIME) - INTERVAL 6 HOUR > 0",
       "3600000 beside a TIME less a TIME",
       "id FROM s WHERE CAST(began AS TIME) - CAST('08:00' AS TIME) - 6 * 3600000 > 0", "1"},
      {"SUM(CAST(began AS TIME) - CAST('00:00' AS TIME)) AS t FROM s GROUP BY price HAVING t > "
       "'24:00'",
       "40 hours are 40 * 3600000",
       "COUNT(*) FROM (SELECT SUM(CAST(began AS TIME) - CAST('00:00' AS TIME)) AS t FROM s) q "
       "WHERE t > 32 * 3600000",
       "1"},
      {"ROUND(price * 0.19, 2) FROM s", "SIGN(a) * FLOOR(0.5 + ABS(a) * 100) / 100.0",
       cents + " FROM s", "190; -260.78"},
      {"CAST(price * 0.19 AS DECIMAL(10, 2)) FROM s", "SIGN(a) * FLOOR(0.5 + ABS(a) * 100) / 100.0",
       cents + " FROM s", "190; -260.78"},
      {"n % 5 FROM s", "Instead of %, write a - a / b * b for whole numbers",
       "n - n / 5 * 5 FROM s", "2; -2"},
      {"MOD(price, 1000) FROM s", "a - CAST(a / (b * 1.0) AS LARGEINT) * b",
       "price - CAST(price / (1000 * 1.0) AS LARGEINT) * 1000 FROM s", "999.99; -372.5"},
      {"CONCAT('INV-', MAX(id) + 1) FROM s", "a || b, with sums and products in parentheses",
       "'INV-' || (MAX(id) + 1) FROM s", "INV-3"},
      {"'No. ' || ROUND(price) FROM s", "'No. ' || (ROUND(a))", "'No. ' || (ROUND(price)) FROM s",
       "No. 1000; No. -1372"},
      {"n * 2 || file FROM s", "in parentheses", "(n * 2) || file FROM s",
       "34letter.pdf; -34a.png"},
      {"SUBSTR(file, -4) FROM s", "SUBSTRING(text, first, count), from LENGTH(text) - 3",
       "SUBSTRING(file, LENGTH(file) - 3, 4) FROM s", ".pdf; .png"},
      {"id FROM s LIMIT 1 OFFSET 1", "TOP 10, 21 for rows 21 to 30", "TOP 1, 2 id FROM s", "2"},
      {"id FROM s WHERE id IN (SELECT TOP 1 id FROM s ORDER BY n)",
       "SELECT a FROM (SELECT TOP 1 a, b FROM t ORDER BY b)",
       "id FROM s WHERE id IN (SELECT id FROM (SELECT TOP 1 id, n FROM s ORDER BY n))", "2"},
  };
  for (const auto& c : cases) {
    EXPECT_THAT(sql.RunSQL("SELECT " + c.written), testing::StartsWith("error ")) << c.written;
    EXPECT_THAT(sql.Message(), testing::HasSubstr(c.hint)) << c.written;
    EXPECT_EQ(sql.RunSQL("SELECT " + c.followed), c.result) << c.followed;
  }

  sql.RunSQL("CREATE TABLE u (id INTEGER, n INTEGER); INSERT INTO u VALUES (2, 5)");
  sql.RunSQL("UPDATE s SET n = u.n FROM u WHERE u.id = s.id");
  EXPECT_THAT(
      sql.Message(),
      testing::HasSubstr("SET a = (SELECT a FROM u WHERE u.id = t.id) WHERE id IN (SELECT id"));
  sql.RunSQL("UPDATE s SET n = (SELECT n FROM u WHERE u.id = s.id) WHERE id IN (SELECT id FROM u)");
  EXPECT_EQ(sql.RunSQL("SELECT n FROM s"), "17; 5");
}

}  // namespace
}  // namespace krv
