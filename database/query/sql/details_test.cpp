// Subqueries run only for rows that somebody sees. Here each would fail for all other rows, as it
// finds no row for them.

#include <gtest/gtest.h>

#include "test_sql.h"

namespace krv {
namespace {

TEST(Details, AreMadeForTheRowsThatAreSeen) {
  TTestSQL sql;
  sql.RunSQL(
      "CREATE TABLE t (id INTEGER, town INTEGER, note MEMO); CREATE TABLE u (id INTEGER, n "
      "INTEGER);"
      "INSERT INTO t VALUES (1, 7, 'a'); INSERT INTO t VALUES (2, 8, 'b');"
      "INSERT INTO t VALUES (3, 8, 'c'); INSERT INTO u VALUES (3, 30); INSERT INTO u VALUES (8, "
      "80)");
  const struct {
    const char* query;
    const char* rows;
  } cases[] = {
      {"SELECT id, (SELECT n FROM u WHERE u.id = t.id) AS d FROM t", "error 20249"},
      {"SELECT TOP 1 id, (SELECT n FROM u WHERE u.id = t.id) + town AS d, note FROM t ORDER BY id "
       "DESC",
       "3|38|c"},
      {"SELECT TOP 1, 3 (SELECT n FROM u WHERE u.id = t.id) AS d FROM t ORDER BY t.id",
       "error 30195"},
      {"SELECT TOP 1, 3 (SELECT n FROM u WHERE u.id = t.id) AS d, id FROM t ORDER BY 2", "30|3"},
      {"SELECT TOP 1 (SELECT n FROM u WHERE u.id = t.id) AS d FROM t ORDER BY d", "error 20249"},
      {"SELECT TOP 1 (SELECT n FROM u WHERE u.id = t.id) AS d FROM t ORDER BY 1", "error 20249"},
      {"SELECT TOP 1 town, SUM(id) AS s, (SELECT n FROM u WHERE u.id = t.town) AS d "
       "FROM t GROUP BY town ORDER BY s DESC",
       "8|5|80"},
      {"SELECT TOP 1 a.id, b.id, (SELECT n FROM u WHERE u.id = b.id) AS d "
       "FROM t a JOIN t b ON b.town = a.town ORDER BY 2 DESC, 1",
       "2|3|30"},
      // ROWNUM counts before the order.
      {"SELECT TOP 2 id, ROWNUM, (SELECT COUNT(*) FROM u WHERE u.id = t.id) AS d FROM t "
       "ORDER BY id DESC",
       "3|3|1; 2|2|0"},
      {"SELECT TOP 1 id, (SELECT MAX(n) FROM u) AS d FROM t UNION SELECT TOP 1 id, 5 FROM t "
       "ORDER BY 1",
       "1|5; 1|80"},
      {"SELECT id FROM (SELECT id, (SELECT n FROM u WHERE u.id = t.id) AS d FROM t) q", "1; 2; 3"},
      {"SELECT COUNT(*) FROM (SELECT id, (SELECT n FROM u WHERE u.id = t.id) AS d FROM t) q", "3"},
      {"SELECT d FROM (SELECT id, (SELECT n FROM u WHERE u.id = t.id) AS d FROM t) q WHERE id > 2",
       "30"},
      {"SELECT SUM(d) FROM (SELECT * FROM (SELECT id, (SELECT n FROM u WHERE u.id = t.id) AS d "
       "FROM t) "
       "q) r WHERE d > 5 AND id > 2",
       "30"},
      {"SELECT id FROM t WHERE EXISTS (SELECT (SELECT n FROM u WHERE u.id = x.id) FROM t x)",
       "1; 2; 3"},
  };
  for (const auto& c : cases) EXPECT_EQ(sql.RunSQL(c.query), c.rows) << c.query << sql.Message();
}

// The same holds for the details of a derived table, whatever the query around it does with its
// rows.
TEST(Details, OfDerivedTablesAreMadeForTheRowsThatAreSeen) {
  TTestSQL sql;
  sql.RunSQL(
      "CREATE TABLE t (id INTEGER, town INTEGER, note MEMO); CREATE TABLE u (id INTEGER, n "
      "INTEGER);"
      "INSERT INTO t VALUES (1, 7, 'a'); INSERT INTO t VALUES (2, 8, 'b');"
      "INSERT INTO t VALUES (3, 8, '5'); INSERT INTO u VALUES (3, 30); INSERT INTO u VALUES (4, "
      "40)");
  const std::string q =
      "(SELECT id, town, (SELECT n FROM u WHERE u.id = t.id) AS d, CAST(note AS INTEGER) AS k "
      "FROM t) q";
  const struct {
    std::string query;
    const char* rows;
  } cases[] = {
      {"SELECT id, d FROM " + q, "error 20249"},
      {"SELECT id, k FROM " + q + " WHERE id = 3", "3|5"},
      {"SELECT TOP 1 * FROM " + q + " ORDER BY id DESC", "3|8|30|5"},
      {"SELECT TOP 1 id, d + k AS s FROM (SELECT * FROM " + q + ") r ORDER BY id DESC", "3|35"},
      {"SELECT TOP 1, 3 * FROM (SELECT * FROM " + q + " ORDER BY town, id) r", "3|8|30|5"},
      {"SELECT TOP 1 id, d FROM " + q + " ORDER BY d", "error 20249"},
      {"SELECT TOP 1 * FROM " + q + " WHERE d > 5 AND id = 3 ORDER BY id", "3|8|30|5"},
      {"SELECT q.d, u.n FROM " + q + " JOIN u ON u.id = q.id", "30|30"},
      {"SELECT q.id, q.d FROM u LEFT JOIN " + q + " ON q.id = u.id", "3|30; .|."},
      {"SELECT q.d, q.k FROM " + q + " FULL JOIN u ON u.id = q.id WHERE u.n IS NOT NULL",
       "30|5; .|."},
      {"SELECT d, n FROM " + q + " JOIN u USING (id)", "30|30"},
      {"SELECT TOP 1 a.d + b.k AS s FROM (SELECT TOP 1 * FROM " + q + " ORDER BY id DESC) a, " +
           "(SELECT TOP 1 * FROM " + q + " ORDER BY id DESC) b",
       "35"},
      {"SELECT town, COUNT(*) AS c FROM " + q + " LEFT JOIN u ON u.id = q.id GROUP BY town",
       "7|1; 8|2"},
      {"SELECT id, d FROM (SELECT id, d FROM " + q + " UNION ALL SELECT * FROM u) r WHERE id = 3",
       "3|30; 3|30"},
      {"SELECT DISTINCT town FROM " + q, "7; 8"},
      {"SELECT DISTINCT town, d FROM " + q, "error 20249"},
      {"SELECT SUM(d) AS s FROM " + q + " WHERE town = 8 AND id > 2", "30"},
      {"SELECT id FROM u WHERE id IN (SELECT id FROM " + q + ")", "3"},
      {"SELECT id, (SELECT MAX(d) FROM " + q + " WHERE q.id = u.id) AS m FROM u", "3|30; 4|."},
  };
  for (const auto& c : cases) EXPECT_EQ(sql.RunSQL(c.query), c.rows) << c.query << sql.Message();
}

// EXISTS may begin with the lowest record of a range. A condition that fails there decides nothing as long
// as one that lies before it in the table passes.
TEST(Details, OfRecordsBehindTheFirstDontMakeExistsFail) {
  TTestSQL sql;
  sql.RunSQL("CREATE TABLE t (v INTEGER, h INTEGER); INSERT INTO t VALUES (1, 1)");
  for (int count = 1; count < 512; count *= 2)
    sql.RunSQL("INSERT INTO t SELECT v + " + std::to_string(count) + ", 1 FROM t");
  sql.RunSQL("DELETE FROM t WHERE v = 400; INSERT INTO t VALUES (400, 0)");
  for (const char* const change : {"", "CREATE INDEX i ON t (v)"}) {
    sql.RunSQL(change);
    EXPECT_EQ(sql.RunSQL("SELECT COUNT(*) FROM t a WHERE EXISTS "
                         "(SELECT * FROM t b WHERE b.v > a.v AND 10 / b.h > 0)"),
              "511")
        << change << sql.Message();
  }
}

// A subquery in WHERE that reads one table of a join is tested there, but where it may fail.
TEST(Details, OfOneTableAreTestedBeforeAJoin) {
  TTestSQL sql;
  sql.RunSQL(
      "CREATE TABLE a (id INTEGER, x INTEGER); CREATE TABLE b (id INTEGER, x INTEGER);"
      "INSERT INTO a VALUES (1, 5); INSERT INTO a VALUES (2, 6); INSERT INTO a VALUES (3, 7);"
      "INSERT INTO b VALUES (1, 6); INSERT INTO b VALUES (2, 6)");
  const struct {
    const char* query;
    const char* rows;
  } cases[] = {
      {"SELECT a.id FROM a JOIN b ON b.id = a.id WHERE EXISTS (SELECT * FROM b c WHERE c.x = a.x)",
       "2"},
      {"SELECT a.id FROM a JOIN b ON b.id = a.id WHERE a.x = (SELECT x FROM b c WHERE c.id = a.id)",
       "2"},
      {"SELECT a.id, b.id FROM a LEFT JOIN b ON b.id = a.id "
       "WHERE NOT EXISTS (SELECT * FROM a c WHERE c.x = b.x)",
       "3|."},
      {"SELECT a.id, b.id FROM a LEFT JOIN b ON b.id = a.id AND EXISTS (SELECT * FROM a c WHERE "
       "c.x = "
       "b.x + a.id - 1)",
       "1|1; 2|2; 3|."},
      {"SELECT a.id FROM a, b JOIN b d ON d.id = (SELECT MAX(c.id) FROM b c WHERE c.x = a.idd)",
       "error 30115"},
      {"SELECT a.id FROM a JOIN b ON b.id = a.id WHERE x IN (SELECT x FROM b c WHERE c.x > a.x)",
       ""},
  };
  for (const auto& c : cases) EXPECT_EQ(sql.RunSQL(c.query), c.rows) << c.query << sql.Message();
}

}  // namespace
}  // namespace krv
