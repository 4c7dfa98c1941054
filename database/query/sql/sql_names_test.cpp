// Which column a name means: in ORDER BY and the set operations it is first that of the result, and behind a
// table's name that of the table.

#include <gtest/gtest.h>

#include "test_sql.h"

namespace krv {
namespace {

class SqlNames : public testing::TestWithParam<bool>, protected TTestSQL {
 protected:
  SqlNames() {
    EXPECT_EQ(RunSQL("CREATE TABLE p (id INTEGER, boss INTEGER, total INTEGER);"
                     "INSERT INTO p VALUES (1, 3, 50); INSERT INTO p VALUES (2, 2, 90);"
                     "INSERT INTO p VALUES (3, 1, 70);"
                     "CREATE TABLE q (x INTEGER, x_1 INTEGER); INSERT INTO q VALUES (7, 8);"
                     "CREATE TABLE r (x INTEGER); INSERT INTO r VALUES (9)"),
              "5 rows");
    Processor.RequestLive = GetParam();
  }
};

TEST_P(SqlNames, OfTheResultGoFirst) {
  const struct {
    const char* script;
    const char* result;
  } cases[] = {
      {"SELECT TOP 2 id, total AS gross, id * 10 AS total FROM p ORDER BY total DESC",
       "3|70|30; 2|90|20"},
      {"SELECT total AS gross, id AS total FROM p ORDER BY total", "50|1; 90|2; 70|3"},
      {"SELECT total AS gross, id AS total FROM p ORDER BY p.total", "50|1; 70|3; 90|2"},
      {"SELECT total AS gross, id FROM p ORDER BY total", "50|1; 70|3; 90|2"},
      {"SELECT id AS boss, boss AS chief FROM p ORDER BY p.boss", "3|1; 2|2; 1|3"},
      {"SELECT id AS boss FROM p ORDER BY p.boss", "error 30195"},
      {"SELECT id AS chief FROM p ORDER BY p.chief DESC", "3; 2; 1"},
      {"SELECT boss AS id, MAX(total) AS boss FROM p GROUP BY boss ORDER BY boss",
       "3|50; 1|70; 2|90"},
      {"SELECT id AS boss, total FROM p UNION SELECT x, x FROM q ORDER BY boss DESC",
       "7|7; 3|70; 2|90; 1|50"},
      {"SELECT total AS gross, id AS total FROM p WHERE id < 3 UNION CORRESPONDING "
       "SELECT x_1 AS total, x AS gross FROM q ORDER BY total",
       "50|1; 90|2; 7|8"},
      {"SELECT id AS n FROM p WHERE id = 1 UNION CORRESPONDING BY (n) SELECT x AS n, x_1 FROM q",
       "1; 7"},
      {"SELECT total AS n FROM p WHERE n > 60 ORDER BY n", "70; 90"},
      // A name may be a number.
      {"SELECT id AS [2], total FROM p ORDER BY [2] DESC", "3|70; 2|90; 1|50"},
      {"SELECT id AS [2], total FROM p ORDER BY 2 DESC", "2|90; 3|70; 1|50"},
      {"SELECT id, total FROM p ORDER BY \"2\" DESC", "2|90; 3|70; 1|50"},
      {"SELECT id, total FROM p UNION SELECT x AS [2], x FROM q ORDER BY [2] DESC",
       "7|7; 3|70; 2|90; 1|50"},
      {"SELECT id, total FROM p UNION SELECT x AS [2], x FROM q ORDER BY 2 DESC",
       "2|90; 3|70; 1|50; 7|7"},
      // A name that was made for a column isn't in the way of one that has it.
      {"SELECT x_1 FROM r, q", "8"},
      {"SELECT q.x, x FROM r, q", "7|9"},
  };
  for (const auto& c : cases) EXPECT_EQ(RunSQL(c.script), c.result) << c.script << Message();
}

INSTANTIATE_TEST_SUITE_P(LiveOrNot, SqlNames, testing::Bool());

}  // namespace
}  // namespace krv
