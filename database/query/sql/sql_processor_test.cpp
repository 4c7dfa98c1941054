#include "sql_processor.h"

#include <gtest/gtest.h>

#include <chrono>
#include <ctime>

#include "test_sql.h"

namespace krv {
namespace {

struct SqlCase {
  const char* script;
  const char* result;
};

class Sql : public testing::Test, protected TTestSQL {
 protected:
  Sql() {
    EXPECT_EQ(
        RunSQL(
            "CREATE TABLE customers (id INTEGER PRIMARY KEY, name VARCHAR(20), city VARCHAR(20));"
            "INSERT INTO customers VALUES (1, 'Anna', 'Oslo');"
            "INSERT INTO customers VALUES (2, 'Ben', 'Rome');"
            "INSERT INTO customers VALUES (3, 'Cleo', 'Oslo');"
            "INSERT INTO customers VALUES (4, 'Dan', NULL);"
            "CREATE TABLE orders (id AUTOINC, customer INTEGER, total FLOAT, note MEMO);"
            "INSERT INTO orders (customer, total, note) VALUES (1, 10, 'first');"
            "INSERT INTO orders (customer, total) VALUES (1, 20.5);"
            "INSERT INTO orders (customer, total, note) VALUES (2, 5, 'a longer note');"
            "INSERT INTO orders (customer, total) VALUES (9, 7);"
            "INSERT INTO orders (customer, total) VALUES (NULL, 1)"),
        "9 rows")
        << Message();
  }
  void Check(std::initializer_list<SqlCase> cases) {
    for (const SqlCase& c : cases) {
      EXPECT_EQ(RunSQL(c.script), c.result) << c.script << "\n" << Message();
    }
  }
};

TEST_F(Sql, KeepsCentsSignsAndLargeProducts) {
  Check({
      {"CREATE TABLE n (m MONEY, s SMALLINT, w WORD); INSERT INTO n VALUES (19.99, -300, 2);"
       "UPDATE n SET m = m + 10; SELECT m, m * w, s + w, s * s, ABS(s), SQR(s) FROM n",
       "29.99|59.98|-298|90000|300|90000"},
      {"SELECT SUM(s * s) FROM n WHERE s * s > 80000", "90000"},
  });
}

TEST_F(Sql, InsertsRowsOfTheSameLayoutAndOfOthers) {
  Check({
      {"CREATE TABLE same (id AUTOINC, name VARCHAR(20), city VARCHAR(20) DEFAULT 'Ulm');"
       "INSERT INTO same SELECT * FROM customers WHERE id > 2;"
       "INSERT INTO same (city, name) SELECT name, city FROM customers WHERE id = 1;"
       "INSERT INTO same (name) SELECT 'Eve' FROM customers WHERE id = 1; SELECT * FROM same",
       "3|Cleo|Oslo; 4|Dan|.; 5|Oslo|Anna; 6|Eve|Ulm"},
      {"CREATE TABLE short (name VARCHAR(3)); INSERT INTO short SELECT name FROM customers",
       "error 30612"},
      {"INSERT INTO customers SELECT * FROM same", "error -8"},
  });
}

TEST_F(Sql, KeepsTheColumnsOfGroupsApart) {
  Check({
      {"SELECT * FROM customers WHERE id < 3 GROUP BY city, name, id", "1|Anna|Oslo; 2|Ben|Rome"},
      {"SELECT -id AS id FROM customers c WHERE c.id < 3 GROUP BY c.id, id", "-1; -2"},
  });
}

TEST_F(Sql, JoinsTablesInTheOrderOfTheirConnections) {
  std::string evens, odds, chain;
  for (int i = 0; i < 24; ++i) {
    const std::string name = "t" + std::to_string(i);
    (i % 2 ? odds : evens) += (i ? ", customers " : "customers ") + name;
    if (i > 0) chain += " AND t" + std::to_string(i - 1) + ".id = " + name + ".id";
  }
  EXPECT_EQ(RunSQL("SELECT t1.name FROM " + evens + odds + " WHERE t23.id > 2" + chain),
            "Cleo; Dan");
  const std::string late =
      "SELECT * FROM customers a, customers b, orders o "
      "WHERE o.customer = a.id AND b.id = o.id AND o.id = 3";
  EXPECT_EQ(RunSQL(late), "2|Ben|Rome|3|Cleo|Oslo|3|2|5|a longer note");
  EXPECT_EQ(Names(late), "id|name|city|id_1|name_1|city_1|id_12|customer|total|note");
}

// The join reads `a` in batches, and looks for the partners of each.
TEST_F(Sql, KeepsMemosThatWereMadeForAnEarlierBatch) {
  std::string script = "CREATE TABLE a (id INTEGER PRIMARY KEY); INSERT INTO a VALUES (1);";
  for (int count = 1; count < 8192; count *= 2)
    script += "INSERT INTO a SELECT id + " + std::to_string(count) + " FROM a;";
  RunSQL(script);
  EXPECT_EQ(RunSQL("SELECT COUNT(*) AS n FROM (SELECT * FROM (SELECT TOP 100 a.id, q.u FROM a JOIN "
                   "(SELECT id, CAST(id AS MEMO) AS u FROM a) q ON q.id = a.id WHERE q.id > 80 "
                   "ORDER BY a.id) r ORDER BY id DESC) s WHERE CAST(u AS INTEGER) = id"),
            "100");
}

TEST_F(Sql, JoinsLargeTablesByTheirKeysFirst) {
  const auto start = std::clock();
  Check({
      {"CREATE TABLE large (id INTEGER PRIMARY KEY, kind INTEGER);"
       "INSERT INTO large SELECT ROWNUM, 1 FROM customers a, customers b, customers c, customers d,"
       "customers e, customers f, customers g",
       "16384 rows"},
      {"SELECT COUNT(*) FROM large a, large b, large c "
       "WHERE a.kind = b.kind AND a.id = c.id AND b.id = c.id",
       "16384"},
      {"SELECT COUNT(*) FROM large a JOIN large b ON a.kind = b.kind "
       "JOIN large c ON a.id = c.id AND b.id = c.id",
       "16384"},
      {"CREATE TABLE few (id INTEGER PRIMARY KEY, kind INTEGER);"
       "INSERT INTO few SELECT * FROM large WHERE id <= 4000",
       "4000 rows"},
      {"SELECT COUNT(*) FROM large a, large b, few c "
       "WHERE a.id = b.id AND b.kind = c.id AND ABS(a.kind) = c.kind",
       "16384"},
  });
  // All pairs of the same kind would take many times as long.
  EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC);
}

TEST_F(Sql, LooksForNoPartnersOfNull) {
  const auto start = std::clock();
  Check({
      {"CREATE TABLE tree (id INTEGER PRIMARY KEY, parent INTEGER, INDEX p (parent));"
       "INSERT INTO tree (id) SELECT ROWNUM FROM customers a, customers b, customers c, customers "
       "d,"
       "customers e, customers f, customers g; UPDATE tree SET parent = 1 WHERE id < 4",
       "16387 rows"},
      {"SELECT COUNT(*) FROM tree t WHERE "
       "(SELECT COUNT(*) FROM tree s WHERE s.parent IN (t.parent, 5) AND s.id <= t.id) > 0",
       "3"},
      {"SELECT COUNT(*) FROM tree t WHERE EXISTS "
       "(SELECT TOP 1 s.parent FROM tree s WHERE s.parent < t.parent + 1 AND s.id < t.id ORDER BY "
       "s.parent)",
       "2"},
  });
  // Testing every record for each NULL would take many times as long.
  EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC);
}

TEST_F(Sql, SelectsColumnsAndRows) {
  Check({
      {"SELECT * FROM customers WHERE id < 3", "1|Anna|Oslo; 2|Ben|Rome"},
      {"SELECT name n, id + 1 FROM customers c WHERE c.city = 'Oslo' AND customers.id <> 1",
       "Cleo|4"},
      {"SELECT name FROM customers WHERE city IS NULL OR name LIKE 'B%'", "Ben; Dan"},
      {"SELECT id, note FROM orders WHERE note LIKE '%note'", "3|a longer note"},
      {"SELECT customers.* FROM customers WHERE id = 2", "2|Ben|Rome"},
      {"SELECT id * 2 AS twice FROM customers WHERE twice > 4 AND id < 4", "6"},
      {"SELECT name AS who FROM customers WHERE who = 'Dan'", "Dan"},
      {"SELECT nobody FROM customers", "error 10305"},
      {"SELECT z.id FROM customers c", "error 30327"},
      {"SELECT a.d FROM (SELECT CURRENT_DATE AS d FROM orders) a JOIN (SELECT TRUE AS d FROM "
       "orders) b "
       "USING (d)",
       "error 10328"},
      {"SELECT TRUE FROM orders INTERSECT SELECT CURRENT_DATE FROM orders", "error 10335"},
      {"SELECT * FROM customers WHERE nobody = 1", "error 30115"},
      {"SELECT * FROM nothing", "error 10303"},
      {"SELECT * FROM customers WHERE COUNT(*) > 1", "error 30144"},
  });
  EXPECT_EQ(Names("SELECT id, id, name AS id, id + 1, total FROM orders, customers WHERE 1 = 2"),
            "id|id_1|id_2|Expr4|total");
  EXPECT_EQ(Names("SELECT * FROM customers a, customers b, customers c"),
            "id|name|city|id_1|name_1|city_1|id_12|name_12|city_12");
}

TEST_F(Sql, OrdersAndCutsRows) {
  Check({
      {"SELECT name FROM customers ORDER BY name DESC", "Dan; Cleo; Ben; Anna"},
      {"SELECT city, name FROM customers ORDER BY city, 2 DESC",
       ".|Dan; Oslo|Cleo; Oslo|Anna; Rome|Ben"},
      {"SELECT TOP 2 id FROM customers ORDER BY id DESC", "4; 3"},
      {"SELECT TOP 2, 0 id FROM customers ORDER BY id DESC", "4; 3"},
      {"SELECT TOP 2, 2 name FROM customers", "Ben; Cleo"},
      {"SELECT TOP 0 name FROM customers", ""},
      // The query makes more rows than are kept at a time.
      {"SELECT TOP 3, 2 a.id * 100000 + b.id * 10000 + c.id * 1000 + d.id * 100 + e.id * 10 + f.id "
       "x "
       "FROM customers a, customers b, customers c, customers d, customers e, customers f "
       "ORDER BY x DESC",
       "444443; 444442; 444441"},
      {"SELECT DISTINCT TOP 2 a.id + b.id + c.id + d.id + e.id + f.id x FROM customers a, "
       "customers b, customers c, customers d, customers e, customers f ORDER BY x DESC",
       "24; 23"},
      {"(SELECT TOP 2 name FROM customers) ORDER BY name DESC", "Dan; Cleo"},
      {"SELECT DISTINCT city FROM customers", ".; Oslo; Rome"},
      {"SELECT DISTINCT (id - 2) * 0.0 FROM customers", "0"},
      {"SELECT DISTINCT city FROM customers ORDER BY city DESC", "Rome; Oslo; ."},
      {"SELECT note, id FROM orders ORDER BY note DESC, id",
       "first|1; a longer note|3; .|2; .|4; .|5"},
      {"SELECT MIN(name) FROM customers GROUP BY city ORDER BY city DESC", "Ben; Anna; Dan"},
      {"SELECT MAX(id) AS city FROM customers GROUP BY city ORDER BY city DESC", "4; 3; 2"},
      {"SELECT MIN(name) FROM customers GROUP BY city ORDER BY city, 2", "error 20243"},
      {"SELECT DISTINCT MIN(name) FROM customers GROUP BY city ORDER BY city", "error 30195"},
      {"SELECT name FROM customers ORDER BY city", "error 30195"},
      {"SELECT name FROM customers ORDER BY 2", "error 20243"},
      {"SELECT name FROM customers ORDER BY 0", "error 20243"},
  });
}

TEST_F(Sql, FindsRowsInSeveralRangesOfIndexes) {
  std::string script = "CREATE TABLE n (id INTEGER PRIMARY KEY, k INTEGER, INDEX k (k));";
  for (int i = 1; i <= 200; ++i) {
    script += "INSERT INTO n VALUES (" + std::to_string(i) + ", " + std::to_string(i % 50) + ");";
  }
  ASSERT_EQ(RunSQL(script), "200 rows") << Message();
  for (const bool isLive : {false, true}) {
    Processor.RequestLive = isLive;
    Check({
        {"SELECT id FROM n WHERE id IN (199, 5, 5, 1000)", "5; 199"},
        {"SELECT id FROM n WHERE k = 7 OR id = 7 OR id BETWEEN 56 AND 58",
         "7; 56; 57; 58; 107; 157"},
        {"SELECT id FROM n WHERE k = 7 AND (id < 10 OR id > 150)", "7; 157"},
        {"SELECT id, k FROM n WHERE id = 51 OR k = 0 OR id IN (3) ORDER BY k DESC, id DESC",
         "3|3; 51|1; 200|0; 150|0; 100|0; 50|0"},
        {"SELECT id FROM n WHERE (id = 9 OR id = 10) AND (k = 10 OR k = 11)", "10"},
        {"SELECT id FROM n WHERE id = 9 OR id + 0 = 10", "9; 10"},
        {"SELECT id FROM n WHERE id IN (SELECT k * 2 FROM n WHERE id > 148 AND id < 152)", "2; 98"},
        {"SELECT id FROM n WHERE id IN (SELECT k FROM n WHERE id > 500) OR id = 3", "3"},
    });
  }
}

TEST_F(Sql, TakesTheEndsOfIndexes) {
  const std::string all = "SELECT MAX(id), MIN(d), COUNT(*), MAX(k), MIN(k) FROM q";
  Check({
      {"CREATE TABLE q (id INTEGER PRIMARY KEY, d DATE, k INTEGER, INDEX d (d), INDEX k (k DESC))",
       "0 rows"},
      {all.c_str(), ".|.|0|.|."},
      {"INSERT INTO q VALUES (3, NULL, NULL)", "1 rows"},
      {all.c_str(), "3|.|1|.|."},
      {"INSERT INTO q VALUES (4, '2024-01-03', 7); INSERT INTO q VALUES (6, '2024-01-02', 7);"
       "INSERT INTO q VALUES (5, NULL, 2)",
       "3 rows"},
      {all.c_str(), "6|2024-01-02|4|7|2"},
      {"SELECT MAX(id), COUNT(*), SUM(k) FROM q", "6|4|16"},
      {"SELECT MAX(id) FROM q WHERE id < 6", "5"},
      {"SELECT TOP 2 id, k FROM q ORDER BY k DESC", "4|7; 6|7"},
      {"SELECT TOP 3 id, d FROM q ORDER BY d", "3|.; 5|.; 6|2024-01-02"},
      {"SELECT TOP 3 id, d FROM q ORDER BY d DESC", "4|2024-01-03; 6|2024-01-02; 3|."},
      {"SELECT TOP 2, 2 k, id x FROM q ORDER BY x DESC", "2|5; 7|4"},
  });
}

// Among texts that differ only in case, the first row's counts.
TEST_F(Sql, TakesTheEndsOfIndexesOnText) {
  for (const char* type : {"VARCHAR(5)", "WIDEVARCHAR(5)"}) {
    const std::string rows = "(id INTEGER, s " + std::string(type) +
                             ", INDEX s (s DESC)); INSERT INTO w VALUES (1, NULL);"
                             "INSERT INTO w VALUES (2, 'EVE'); INSERT INTO w VALUES (3, 'Ann');"
                             "INSERT INTO w VALUES (4, 'eve'); INSERT INTO w VALUES (5, 'ann');"
                             "INSERT INTO w VALUES (6, 'ANN'); INSERT INTO w VALUES (7, 'Eve')";
    Check({
        {("CREATE TABLE w " + rows).c_str(), "7 rows"},
        {"SELECT MIN(s), MAX(s) FROM w", "Ann|EVE"},
        {"SELECT MIN(s), MAX(s) FROM w WHERE id > 3", "ann|eve"},
        {"SELECT id, (SELECT MIN(n.s) FROM w n WHERE n.s > w.s) FROM w",
         "1|.; 2|.; 3|ANN; 4|EVE; 5|Ann; 6|EVE; 7|EVE"},
        {"DROP TABLE w", "0 rows"},
    });
  }
}

TEST_F(Sql, JoinsTables) {
  Check({
      {"SELECT name, total FROM customers c, orders o WHERE c.id = o.customer",
       "Anna|10; Anna|20.5; Ben|5"},
      {"SELECT name, total FROM customers c JOIN orders o ON c.id = o.customer AND total > 6",
       "Anna|10; Anna|20.5"},
      {"SELECT name, total FROM customers c LEFT JOIN orders o ON c.id = o.customer",
       "Anna|10; Anna|20.5; Ben|5; Cleo|.; Dan|."},
      {"SELECT name, total FROM customers c LEFT JOIN orders o ON c.id = o.customer AND total > 6",
       "Anna|10; Anna|20.5; Ben|.; Cleo|.; Dan|."},
      {"SELECT name, total FROM customers c LEFT JOIN orders o ON c.id = o.customer WHERE total > "
       "6",
       "Anna|10; Anna|20.5"},
      {"SELECT name, total FROM orders o RIGHT JOIN customers c ON c.id = o.customer AND city = "
       "'Oslo'",
       "Anna|10; Anna|20.5; Ben|.; Cleo|.; Dan|."},
      {"SELECT name, total FROM customers c FULL JOIN orders o ON c.id = o.customer",
       ".|1; Anna|10; Anna|20.5; Ben|5; Cleo|.; Dan|.; .|7"},
      {"SELECT a.name, b.name FROM customers a JOIN customers b ON a.id < b.id AND a.id > 2",
       "Cleo|Dan"},
      // A name that both tables have means the first one's column, in every clause.
      {"SELECT id, o.id FROM customers c RIGHT JOIN orders o ON c.id = o.customer WHERE id = 1",
       "1|1; 1|2"},
      {"SELECT id, o.id FROM customers c LEFT JOIN orders o ON c.id = o.customer AND id > 1",
       "1|.; 2|3; 3|.; 4|."},
      {"SELECT COUNT(*) FROM customers, orders", "20"},
      {"SELECT name FROM customers NATURAL JOIN (SELECT id FROM orders) x", "Anna; Ben; Cleo; Dan"},
      {"SELECT c.name FROM customers c JOIN orders o USING (id) WHERE o.customer = 2", "Cleo"},
      {"SELECT c.id, o.id FROM customers c JOIN orders o ON c.id = o.total", "1|5"},
      {"SELECT a.name FROM customers a JOIN customers b JOIN orders o "
       "ON a.id = b.id AND b.id = o.customer",
       "Anna; Anna; Ben"},
      {"SELECT * FROM customers a JOIN customers b ON id = id", "error 10404"},
  });
}

TEST_F(Sql, MakesOneColumnOfThoseThatUsingJoins) {
  RunSQL(
      "CREATE TABLE o (cust INTEGER, n INTEGER); INSERT INTO o VALUES (10, 1); "
      "CREATE TABLE c (cust LARGEINT, s MEMO); INSERT INTO c VALUES (10, 'a'); "
      "INSERT INTO c VALUES (20, 'b'); "
      "CREATE TABLE e (cust SMALLINT, s VARCHAR(3)); INSERT INTO e VALUES (20, 'b'); "
      "INSERT INTO e VALUES (30, 'x')");
  Check({
      {"SELECT cust, n FROM o RIGHT JOIN c USING (cust) WHERE cust = 20", "20|."},
      {"SELECT cust, o.cust, c.cust FROM o FULL JOIN c USING (cust) WHERE cust = 20", "20|.|20"},
      {"SELECT cust FROM o FULL JOIN c USING (cust) WHERE o.cust IS NULL", "20"},
      {"SELECT * FROM c FULL JOIN e USING (cust)", "10|a|.|.; 20|b|20|b; 30|.|30|x"},
      {"SELECT cust, e.s FROM o RIGHT JOIN c USING (cust) JOIN e USING (cust)", "20|b"},
      {"SELECT cust, n FROM o FULL JOIN c USING (cust) FULL JOIN e USING (cust) ORDER BY cust DESC",
       "30|.; 20|.; 10|1"},
      {"SELECT cust, COUNT(*) AS k FROM o NATURAL FULL JOIN c GROUP BY cust", "10|1; 20|1"},
      {"SELECT s, e.cust FROM c RIGHT JOIN e USING (s)", "b|20; x|30"},
      {"SELECT s FROM c FULL JOIN e USING (s) WHERE s > 'a'", "b; x"},
      {"SELECT x.cust FROM (o FULL JOIN c USING (cust)) x", "10; 20"},
      {"SELECT cust, t FROM c NATURAL LEFT JOIN o NATURAL LEFT JOIN (SELECT cust, s AS t FROM e) f",
       "10|.; 20|b"},
      {"SELECT a.cust FROM o a JOIN o b USING (cust) WHERE b.cust = cust", "10"},
      {"SELECT cust FROM o RIGHT JOIN c USING (cust) ORDER BY o.cust", "20; 10"},
      {"SELECT TOP 1 * FROM o FULL JOIN e USING (cust) ORDER BY o.cust DESC, e.cust", "10|1|.|."},
  });
}

// A subquery that reads one side of a join is evaluated for each row of that side, not for each pair.
TEST_F(Sql, JoinsTheLastOrderOfEachCustomer) {
  std::string script = "CREATE TABLE c (id INTEGER, m MEMO, last INTEGER);";
  for (int i = 0; i < 13; ++i) {
    script += i == 0
                  ? "INSERT INTO c (id) VALUES (1);"
                  : "INSERT INTO c (id) SELECT id + " + std::to_string(1 << (i - 1)) + " FROM c;";
  }
  RunSQL(script + "UPDATE c SET m = CAST(id / 4 AS VARCHAR(9)), last = id / 4");
  const std::string last = "(SELECT MAX(p.id) FROM c p WHERE p.last = a.id)";
  const std::string lastMemo = "(SELECT MAX(p.id) FROM c p WHERE p.m = a.m AND p.id > a.id)";
  const std::string counts = "SELECT COUNT(*), COUNT(b.id), SUM(b.id) FROM c a";
  for (const std::string join : {" INNER JOIN c b ON ", ", c b WHERE "}) {
    EXPECT_EQ(RunSQL(counts + join + "b.id = " + last), "1024|1024|2102269") << join;
    EXPECT_EQ(RunSQL(counts + join + "b.id IN " + last), "1024|1024|2102269") << join;
    EXPECT_EQ(RunSQL(counts + join + "b.id = 1 + " + last + " AND b.id > 8"), "1022|1022|2099188");
    EXPECT_EQ(RunSQL("SELECT COUNT(*) FROM c a" + join + "b.id = " + lastMemo), "3071") << join;
  }
  EXPECT_EQ(RunSQL(counts + " LEFT JOIN c b ON b.id = " + last), "4096|1024|2102269");
  EXPECT_EQ(RunSQL(counts + " LEFT JOIN c b ON b.id IN " + last), "4096|1024|2102269");
  EXPECT_EQ(RunSQL("SELECT COUNT(*) FROM c a JOIN c b ON b.id IN (a.id, a.last)"), "8189");
  // For IN, a NULL equals a NULL.
  EXPECT_EQ(RunSQL("SELECT a.id, b.id FROM customers a JOIN orders b ON b.customer IN "
                   "(SELECT o.customer FROM orders o WHERE o.id = a.id + 2)"),
            "1|3; 2|4; 3|5");
}

// The work must not double with each table.
TEST_F(Sql, JoinsVeryManyTables) {
  constexpr int kTables = 60;
  for (const std::string join : {"INNER", "LEFT", "RIGHT", "FULL"}) {
    std::string tables = "customers a0", cities = "a0.city = 'Rome'";
    for (int i = 1; i < kTables; ++i) {
      const std::string name = "a" + std::to_string(i);
      tables += " " + join + " JOIN customers " + name + " ON " + name + ".id = a0.id";
      cities += " OR " + name + ".city = 'Rome'";
    }
    EXPECT_EQ(RunSQL("SELECT a59.name FROM " + tables + " WHERE " + cities), "Ben") << join;
  }
}

TEST_F(Sql, GroupsRows) {
  Check({
      {"SELECT COUNT(*), SUM(total), MIN(total), MAX(total), AVG(total) FROM orders",
       "5|43.5|1|20.5|8.7"},
      {"SELECT COUNT(*), SUM(total) FROM orders WHERE id > 100", "0|."},
      {"SELECT customer, COUNT(*) n, SUM(total) FROM orders GROUP BY customer",
       ".|1|1; 1|2|30.5; 2|1|5; 9|1|7"},
      {"SELECT customer FROM orders GROUP BY customer HAVING COUNT(*) > 1", "1"},
      {"SELECT customer, SUM(total) sum_ FROM orders GROUP BY customer HAVING sum_ > 6 "
       "ORDER BY sum_ DESC",
       "1|30.5; 9|7"},
      {"SELECT city, COUNT(*) FROM customers c JOIN orders o ON c.id = o.customer GROUP BY c.city",
       "Oslo|2; Rome|1"},
      {"SELECT id / 3 AS part, COUNT(*) FROM customers GROUP BY part", "0|2; 1|2"},
      {"SELECT DISTINCT COUNT(*) FROM orders GROUP BY customer", "1; 2"},
      {"SELECT COUNT(DISTINCT city), COUNT(city) FROM customers", "2|3"},
      {"SELECT note, COUNT(*) FROM orders GROUP BY note", ".|3; a longer note|1; first|1"},
      {"SELECT name, COUNT(*) FROM customers GROUP BY city", "error 10342"},
      {"SELECT name || 'x', COUNT(*) FROM customers GROUP BY city", "error 20269"},
      {"SELECT name FROM customers HAVING id > 1", "error 20244"},
      {"SELECT COUNT(*) FROM customers GROUP BY nobody", "error 20245"},
  });
}

TEST_F(Sql, CombinesQueries) {
  Check({
      {"SELECT city FROM customers UNION SELECT name FROM customers WHERE id < 2",
       ".; Anna; Oslo; Rome"},
      {"SELECT id FROM customers UNION ALL SELECT customer FROM orders",
       "1; 2; 3; 4; 1; 1; 2; 9; ."},
      {"SELECT id FROM customers INTERSECT SELECT customer FROM orders", "1; 2"},
      {"SELECT customer FROM orders EXCEPT SELECT id FROM customers ORDER BY id DESC", "9; ."},
      {"SELECT id FROM customers WHERE id > 2 UNION ALL SELECT id FROM customers ORDER BY id",
       "1; 2; 3; 3; 4; 4"},
      {"SELECT id x FROM customers UNION ALL (SELECT id FROM customers WHERE id < 3 ORDER BY 1 "
       "DESC)",
       "1; 2; 3; 4; 2; 1"},
      {"SELECT id x FROM customers UNION ALL SELECT TOP 2 id FROM customers ORDER BY id DESC",
       "1; 2; 3; 4; 4; 3"},
      {"SELECT x.id FROM (SELECT id FROM customers WHERE id = 3 UNION ALL SELECT id FROM orders "
       "WHERE "
       "id < 3 ORDER BY id) x",
       "1; 2; 3"},
      {"(SELECT id FROM customers MINUS SELECT customer FROM orders) ORDER BY id DESC", "4; 3"},
      {"SELECT id FROM customers WHERE id = 1 UNION SELECT total FROM orders WHERE id = 2",
       "1; 20.5"},
      {"SELECT CAST(2.5 AS MONEY) x FROM customers WHERE id = 1 UNION SELECT id FROM customers "
       "WHERE id = 1",
       "1; 2.5"},
      {"SELECT id, name FROM customers UNION SELECT id FROM orders", "error 10338"},
      {"SELECT note FROM orders WHERE id = 1 UNION SELECT note FROM orders WHERE id < 4",
       "first; .; a longer note"},
      {"UPDATE orders SET note = 'more letters than any number has' WHERE id = 1;"
       "SELECT note FROM orders WHERE id < 4 UNION SELECT 'a longer note' x FROM orders",
       "more letters than any number has; .; a longer note"},
      {"SELECT x.id FROM (SELECT id FROM customers UNION SELECT id FROM orders) x WHERE x.id > 3",
       "4; 5"},
  });
}

TEST_F(Sql, AnswersSubqueries) {
  Check({
      {"SELECT name FROM customers WHERE id IN (SELECT customer FROM orders)", "Anna; Ben"},
      {"SELECT name FROM customers WHERE id NOT IN (SELECT customer FROM orders)", "Cleo; Dan"},
      // A table's name means the table without an alias, wherever that stands.
      {"SELECT name FROM customers WHERE EXISTS (SELECT * FROM orders o JOIN customers c "
       "ON c.id = o.customer WHERE o.customer = customers.id)",
       "Anna; Ben"},
      {"SELECT c.name FROM customers c JOIN customers ON customers.id = c.id + 1 "
       "WHERE customers.name = 'Ben'",
       "Anna"},
      {"SELECT c.name FROM customers c, customers WHERE customers.id = c.id AND c.id = 2", "Ben"},
      {"SELECT DISTINCT name FROM customers c, orders WHERE customer = customers.id ORDER BY name",
       "Anna; Ben"},
      {"SELECT name FROM customers c WHERE (EXISTS (SELECT * FROM orders WHERE customer = c.id)) "
       "AND id > 1",
       "Ben"},
      {"SELECT name, (SELECT COUNT(*) FROM orders o WHERE o.customer = c.id) FROM customers c",
       "Anna|2; Ben|1; Cleo|0; Dan|0"},
      {"SELECT customer, (SELECT MAX(name) FROM customers WHERE id = customer) FROM orders "
       "ORDER BY 1 DESC",
       "9|.; 2|Ben; 1|Anna; 1|Anna; .|."},
      // The subquery runs for one row after the other, with values that the column has, lacks or
      // can't have.
      {"SELECT id, (SELECT COUNT(*) FROM customers d WHERE d.city = c.city AND d.id <> c.id) "
       "FROM customers c",
       "1|1; 2|0; 3|1; 4|0"},
      {"SELECT id, (SELECT MAX(name) FROM customers c WHERE c.id = o.total) FROM orders o",
       "1|.; 2|.; 3|.; 4|.; 5|Anna"},
      {"SELECT name FROM customers WHERE id = (SELECT MIN(customer) FROM orders)", "Anna"},
      {"SELECT (((SELECT MAX(id) FROM orders) + 1) * 2) FROM customers WHERE id = 1", "12"},
      {"SELECT id FROM orders WHERE total >= ALL (SELECT total FROM orders)", "2"},
      {"SELECT id FROM orders WHERE total > ANY (SELECT total FROM orders WHERE id < 3)", "2"},
      {"SELECT id FROM orders WHERE total > ALL (SELECT total FROM orders WHERE id > 99)", ""},
      {"SELECT c.name FROM customers c JOIN orders o ON c.id = o.customer "
       "WHERE o.total = (SELECT MAX(total) FROM orders x WHERE x.customer = c.id)",
       "Anna; Ben"},
      {"SELECT id FROM orders WHERE total = (SELECT MAX(total) FROM orders o "
       "WHERE o.customer = orders.customer)",
       "2; 3; 4"},
      {"SELECT name FROM customers WHERE id = (SELECT customer FROM orders)", "error 20247"},
      {"SELECT name FROM customers WHERE id = (SELECT id FROM orders WHERE id > 9)", "error 20249"},
      {"SELECT name FROM customers WHERE id = (SELECT id, total FROM orders)", "error 20246"},
  });
}

// After some runs, one run is made for all rows (unnesting). It meets rows that the single runs
// never reach.
TEST_F(Sql, AnswersCorrelatedSubqueriesOfManyRows) {
  std::string setup =
      "CREATE TABLE n (id INTEGER PRIMARY KEY, k INTEGER); INSERT INTO n (id) VALUES (1);";
  for (int count = 1; count < 512; count *= 2) {
    const std::string id = "id + " + std::to_string(count);
    setup += "INSERT INTO n SELECT " + id + ", (" + id + ") / 2 FROM n;";
  }
  RunSQL(setup);
  static constexpr SqlCase kConditions[] = {
      {"EXISTS (SELECT * FROM n b WHERE b.k = a.id)", "256"},
      {"NOT EXISTS (SELECT * FROM n b WHERE b.k = a.k)", "1"},
      {"EXISTS (SELECT * FROM n b WHERE b.k = a.k AND b.id > a.id)", "255"},
      {"EXISTS (SELECT * FROM n b JOIN n c ON c.id = b.k WHERE b.id = a.id)", "511"},
      {"EXISTS (SELECT * FROM n b WHERE b.id = a.id + 1 AND 9 / (b.id - 1) >= 0)", "511"},
      {"a.k = (SELECT b.k FROM n b WHERE b.id = a.id)", "511"},
      {"a.id > (SELECT b.id FROM n b WHERE b.id = a.id + 1)", "error 20249"},
      {"0 < (SELECT b.id FROM n b WHERE b.id = a.id + 1) AND a.k < 5", "8"},
      {"0 < (SELECT b.id FROM n b WHERE b.id = a.id + 1) AND a.k > a.id", "0"},
      {"0 < (SELECT b.id FROM n b WHERE b.id = a.id + 1) AND (a.k > a.id OR a.k IS NULL)", "1"},
      {"0 < (SELECT b.id FROM n b WHERE b.id = a.id + 1) AND a.k BETWEEN 1 AND 4", "8"},
      {"0 < (SELECT b.id FROM n b WHERE b.id = a.id + 1) OR a.id + 0 > 511", "512"},
      {"0 < (SELECT b.id FROM n b WHERE b.id = a.id + 1) AND a.id < (SELECT MAX(id) FROM n)",
       "511"},
      {"EXISTS (SELECT * FROM n b WHERE b.id = a.k - 5) AND 9 / (a.k - 5) > 1", "8"},
      {"EXISTS (SELECT * FROM n b WHERE b.id = a.id) AND 9 / (a.k - 5) > 1", "error 30128"},
      {"EXISTS (SELECT * FROM n b WHERE b.id = a.k - 5) AND 9 / (a.k - 5) > 1 AND "
       "EXISTS (SELECT * FROM n b WHERE b.id > 9 / (a.k - 200))",
       "8"},
      {"a.id > 1 AND 0 < (SELECT b.id FROM n b WHERE b.id + 1 / b.id * 511 = a.id)", "error 20247"},
  };
  for (const auto& [condition, result] : kConditions) {
    const std::string query = std::string("SELECT COUNT(*) FROM n a WHERE ") + condition;
    EXPECT_EQ(RunSQL(query), result) << query << "\n" << Message();
  }
  Check(
      {{"SELECT COUNT(m), SUM(c) FROM (SELECT (SELECT MAX(id) FROM n b WHERE b.k = a.id) AS m, "
        "(SELECT COUNT(*) FROM n b WHERE b.k = a.id) AS c FROM n a) d",
        "256|511"}});
}

TEST_F(Sql, ChangesRows) {
  Check({
      {"UPDATE customers SET city = 'Bergen' WHERE city = 'Oslo'", "2 rows"},
      {"SELECT id, city FROM customers", "1|Bergen; 2|Rome; 3|Bergen; 4|."},
      {"UPDATE customers SET id = id + 10", "4 rows"},
      {"UPDATE customers c SET customers.name = city, city = name WHERE c.id = 12", "1 rows"},
      {"SELECT name, city FROM customers WHERE id = 12", "Rome|Ben"},
      {"UPDATE orders SET total = (SELECT MAX(total) FROM orders) + id WHERE id < 4", "3 rows"},
      {"SELECT total FROM orders", "21.5; 22.5; 23.5; 7; 1"},
      {"UPDATE orders SET note = NULL WHERE id = 1; SELECT id, note FROM orders WHERE id < 4",
       "1|.; 2|.; 3|a longer note"},
      {"DELETE FROM orders WHER id = 1", "error 20260"},
      {"DELETE FROM orders o WHERE o.customer = 1 OR id IN (SELECT id FROM orders WHERE total < 2)",
       "3 rows"},
      {"SELECT id FROM orders", "3; 4"},
      {"DELETE FROM orders; SELECT COUNT(*) FROM orders", "0"},
      {"INSERT INTO customers (id, name) SELECT id + 10, name FROM customers WHERE id < 14",
       "3 rows"},
      {"SELECT COUNT(*), MAX(id) FROM customers", "7|23"},
      {"INSERT INTO customers VALUES (13, 'twice', NULL)", "error -8"},
      {"INSERT INTO customers (id) VALUES (3000000000)", "error 30610"},
      {"INSERT INTO customers (id, name) VALUES (99, 'a name of more than twenty letters')",
       "error 30612"},
      {"INSERT INTO customers (id) VALUES (1, 2)", "error 20259"},
      {"INSERT INTO customers VALUES (1 2 3)", "error 30212"},
      {"INSERT INTO customers", "error 30209"},
      {"INSERT INTO customers (id) VALUES (99) x", "error 20260"},
      {"UPDATE customers SET id = 1, ", "error 30223"},
      {"UPDATE customers SET nobody = 1", "error 30115"},
      {"SELECT city INTO places FROM customers WHERE id < 14; SELECT COUNT(*) FROM places", "3"},
      {"SELECT * INTO places FROM places", "Bergen; Ben; Bergen"},
  });
}

TEST_F(Sql, ChangesRowsInOrder) {
  Check({
      {"UPDATE customers SET id = id + 1", "error -8"},
      {"UPDATE customers SET id = id + 1 WHERE id >= 2 ORDER BY id DESC", "3 rows"},
      {"SELECT id, name FROM customers", "1|Anna; 3|Ben; 4|Cleo; 5|Dan"},
      {"UPDATE customers c SET id = ROWNUM + 10 ORDER BY c.city DESC, name DESC", "4 rows"},
      {"SELECT id, name FROM customers ORDER BY id", "11|Ben; 12|Cleo; 13|Anna; 14|Dan"},
      {"UPDATE customers SET id = ROWNUM + (SELECT MAX(id) FROM customers) ORDER BY name",
       "4 rows"},
      {"SELECT id, name FROM customers ORDER BY id", "15|Anna; 16|Ben; 17|Cleo; 18|Dan"},
      {"UPDATE orders SET total = ROWNUM WHERE ROWNUM <= 3 ORDER BY note, id DESC", "3 rows"},
      {"SELECT id, total FROM orders", "1|3; 2|1; 3|2; 4|7; 5|1"},
      {"UPDATE customers SET id = 1 ORDER BY nobody", "error 30195"},
      {"UPDATE customers SET id = 1 ORDER id", "error 30188"},
  });
}

TEST_F(Sql, TreatsLargeObjectsAsValues) {
  const std::string longText(5000, 'q');
  const auto insert = [&](const char* id, const char* end) {
    return std::string("INSERT INTO texts VALUES (") + id + ", '" + longText + end + "', '" +
           longText + end + "'); ";
  };
  EXPECT_EQ(RunSQL("CREATE TABLE texts (id INTEGER, m MEMO, b BLOB); " + insert("1", "a") +
                   insert("2", "b") + insert("3", "a")),
            "3 rows");
  Check({
      {"SELECT COUNT(*), MAX(id) FROM texts GROUP BY m", "2|3; 1|2"},
      {"SELECT COUNT(*), MAX(id) FROM texts GROUP BY b", "2|3; 1|2"},
      {"SELECT m || 'x' AS k, COUNT(*) AS n INTO keys FROM texts GROUP BY k; "
       "SELECT LENGTH(k), n FROM keys",
       "5002|2; 5002|1"},
      {"SELECT a.id, b.id x FROM texts a JOIN texts b ON a.m = b.m AND a.b = b.b WHERE a.id < b.id",
       "1|3"},
      {"SELECT COUNT(*) FROM texts a JOIN texts b USING (m)", "5"},
      {"CREATE TABLE wide (w WIDEMEMO); INSERT INTO wide SELECT m FROM texts WHERE id > 1; "
       "SELECT COUNT(*) FROM (SELECT m FROM texts UNION SELECT w FROM wide) d",
       "2"},
      {"SELECT COUNT(*) FROM (SELECT w FROM wide EXCEPT SELECT m FROM texts) d", "0"},
      {"SELECT COUNT(*) FROM (SELECT m FROM texts WHERE id = 1 INTERSECT SELECT w FROM wide) d",
       "1"},
      {"SELECT COUNT(*) AS n FROM (SELECT m FROM texts UNION ALL SELECT w FROM wide) d GROUP BY m",
       "3; 2"},
      {"SELECT a.id, b.note FROM orders a NATURAL LEFT JOIN (SELECT note, id AS other FROM orders) "
       "b "
       "WHERE a.id < 3",
       "1|first; 2|."},
      {"CREATE TABLE short (m MEMO DEFAULT 'dd' MINVALUE 'b' MAXVALUE 'k', n INTEGER); "
       "INSERT INTO short (m) VALUES ('ccc'); INSERT INTO short (n) VALUES (1); SELECT m FROM "
       "short",
       "ccc; dd"},
      {"INSERT INTO short (m) VALUES ('a')", "error -8"},
      {"INSERT INTO short (m) VALUES ('zz')", "error -8"},
  });
}

TEST_F(Sql, StoresOnlyWhatAColumnCanHold) {
  Check({
      {"CREATE TABLE bad (i INTEGER DEFAULT 99999999999)", "error 30248"},
      {"CREATE TABLE bad (i SMALLINT MAXVALUE 70000)", "error 30248"},
      {"CREATE TABLE bytes (f BYTES(4), v VARBYTES(4)); "
       "INSERT INTO bytes VALUES (MIMETOBIN('QUJD'), MIMETOBIN('AAEC')); "
       "SELECT COUNT(*) FROM bytes WHERE f = 'ABC' AND v = MIMETOBIN('AAEC') AND f <> v",
       "1"},
      {"INSERT INTO bytes (f) VALUES ('ABCDE')", "error 30612"},
      {"INSERT INTO bytes (f) VALUES (5)", "error 30052"},
  });
  Check({
      {"CREATE TABLE names (w WIDESTRING(20), n VARCHAR(20), m MEMO, wm WIDEMEMO); "
       "INSERT INTO names (w, wm) VALUES ('Stanisław', 'Ł'); "
       "SELECT LENGTH(w), POS('ł', w) FROM names WHERE w = 'Stanisław' AND n IS NULL",
       "9|7"},
      {"INSERT INTO names (n) VALUES ('Stanisław')", "error 30614"},
      {"UPDATE names SET m = w", "error 30614"},
      {"INSERT INTO names (n) SELECT w FROM names", "error 30614"},
      {"CREATE TABLE bad (n VARCHAR(9) DEFAULT 'ł')", "error 30248"},
      {"SELECT COUNT(*) FROM names WHERE wm = 'Ł' AND wm LIKE '_' AND wm <> w", "1"},
      {"SELECT id FROM customers WHERE POS('ł', 'a?') = 0 AND id = 1", "1"},
      {"SELECT COUNT(*) FROM names WHERE UPPER(wm || 'ó') = 'ŁÓ' AND LOWER(wm) = 'ł'", "1"},
      {"INSERT INTO names (n) VALUES ('Stanis?aw'); "
       "SELECT COUNT(*) FROM names WHERE n = 'Stanisław'",
       "0"},
  });
  EXPECT_EQ(RunSQL("INSERT INTO names (m) VALUES ('ł')"), "error 30614");
  EXPECT_NE(Message().find("'ł'"), std::string::npos) << Message();
}

TEST_F(Sql, KeepsLargeObjectsWhole) {
  Check({
      {"CREATE TABLE files (id INTEGER, data BLOB, text MEMO); "
       "INSERT INTO files VALUES (1, MIMETOBIN('AAECAwA='), 'story'); "
       "INSERT INTO files VALUES (2, 'abc', MIMETOBIN('YWJj')); SELECT id, text FROM files",
       "1|story; 2|abc"},
      {"UPDATE files SET text = text + ' of ' + id, data = text WHERE id = 1;"
       "SELECT data, text FROM files",
       "story|story of 1; abc|abc"},
      {"SELECT text INTO texts FROM files WHERE id = 2; INSERT INTO texts SELECT text FROM files; "
       "SELECT text FROM texts WHERE text LIKE '%a%'",
       "abc; abc"},
      {"SELECT LENGTH(x) FROM (SELECT text || SUBSTRING(text, 2) || id x FROM files) y", "20; 6"},
      {"CREATE TABLE wide (name WIDESTRING(9), note MEMO); INSERT INTO wide VALUES ('Anna', 'x');"
       "UPDATE wide SET note = name; SELECT note FROM wide",
       "Anna"},
      {"INSERT INTO files (id, data) VALUES (3, MIMETOBIN('AAECAwA=')); "
       "SELECT COUNT(*) FROM files a WHERE a.id = 3",
       "1"},
  });
  TKRVLocalCursor* const rows =
      (Processor.SQLText = "SELECT data FROM files WHERE id = 3", Processor.ExecQuery());
  EXPECT_EQ(Describe(*rows), std::string("\0\1\2\3\0", 5));
}

TEST_F(Sql, ChangesTables) {
  Check({
      {"CREATE TABLE t (a INTEGER NOT NULL DEFAULT 5, b CHAR(3), c AUTOINC(SMALLINT, INCREMENT 2, "
       "INITIALVALUE 100), INDEX ix (b DESC NOCASE), date DATE)",
       "0 rows"},
      {"INSERT INTO t (b) VALUES ('x'); SELECT * FROM t", "5|x|102|."},
      {"CREATE TABLE IF NOT EXISTS t (z INTEGER)", "0 rows"},
      {"CREATE TABLE t (z INTEGER)", "error 30247"},
      {"ALTER TABLE t ADD (d FLOAT DEFAULT -1.5, IF NOT EXISTS a INTEGER); SELECT * FROM t",
       "5|x|102|.|-1.5"},
      {"INSERT INTO t (a) VALUES (6); SELECT a, c, d FROM t WHERE a = 6", "6|104|-1.5"},
      {"ALTER TABLE t DROP COLUMN [date], d; SELECT * FROM t", "5|x|102; 6|.|104"},
      {"ALTER TABLE t MODIFY (b VARCHAR(10)); UPDATE t SET b = 'longer'; SELECT b FROM t",
       "longer; longer"},
      {"ALTER TABLE t MODIFY (b CHAR(3))", "error 30265"},
      {"DROP INDEX t.ix; ALTER TABLE t MODIFY (b MEMO); ALTER TABLE t MODIFY (b WIDEMEMO); "
       "ALTER TABLE t MODIFY (b VARCHAR(6)); SELECT b FROM t",
       "longer; longer"},
      {"ALTER TABLE t RENAME COLUMN b TO text; SELECT text FROM t WHERE a = 5", "longer"},
      {"RENAME TABLE t TO u; SELECT COUNT(*) FROM u", "2"},
      {"CREATE UNIQUE INDEX iu ON u (a); INSERT INTO u (a) VALUES (5)", "error -8"},
      {"DROP INDEX u.iu; INSERT INTO u (a) VALUES (5); SELECT COUNT(*) FROM u", "3"},
      {"TRUNCATE TABLE u; SELECT COUNT(*) FROM u", "0"},
      {"DROP TABLE u; DROP TABLE IF EXISTS u", "0 rows"},
      {"CREATE TABLE v (a VARCHAR)", "error 30233"},
      {"CREATE TABLE v (a INTEGER) x", "error 30246"},
      {"CREATE TABLE v (a INTEGER b INTEGER)", "error 30229"},
      {"CREATE TABLE x (a INTEGER UNIQUE, b INTEGER, INDEX (b), INDEX (b DESC), INDEX i$b_1 (a, "
       "b))",
       "0 rows"},
      {"ALTER TABLE x RENAME COLUMN a TO c; ALTER TABLE x ADD (a INTEGER UNIQUE NOT NULL DEFAULT 1 "
       "MINVALUE 0, INDEX (b))",
       "0 rows"},
      // A key without a name of its own is made once, however often it is asked for.
      {"ALTER TABLE x MODIFY (a INTEGER UNIQUE); ALTER TABLE x MODIFY (a LARGEINT UNIQUE);"
       "ALTER TABLE x ADD (IF NOT EXISTS a INTEGER UNIQUE); DROP INDEX x.[C_Unique$a_1]",
       "0 rows"},
      {"INSERT INTO x (a, c) VALUES (1, 1); INSERT INTO x (a, c) VALUES (1, 2)", "2 rows"},
      {"CREATE TABLE y (a INTEGER, INDEX i (a), INDEX I (a))", "error 30248"},
      {"CREATE TABLE v (a INTEGER, b INTEGER, INDEX (b))", "0 rows"},
      {"ALTER TABLE v DROP a b", "error 10408"},
      {"ALTER TABLE v DROP COLUMN b", "error 30265"},
      {"RENAME TABLE v TO", "error 30161"},
      {"INSERT INTO v VALUES (1, 2); SELECT a, b FROM v", "1|2"},
      {"DROP TABLE v", "0 rows"},
      {"CREATE TABLE v (a INTEGER NOT 5)", "error 30237"},
      {"CREATE TABLE v (a AUTOINC(FLOAT))", "error 30295"},
      {"CREATE VIEW v", "error 30147"},
      {"DROP", "error 30150"},
      {"GRANT x", "error 30153"},
      {"hello", "error 30154"},
      {" ; ", "error 30145"},
  });
}

TEST_F(Sql, NumbersRowsAndDrawsForEachOfThem) {
  Check({
      {"SELECT ROWNUM, name FROM customers WHERE city = 'Oslo'", "1|Anna; 2|Cleo"},
      {"SELECT name FROM customers WHERE ROWNUM BETWEEN 2 AND 3", "Ben; Cleo"},
      {"SELECT name FROM customers WHERE ROWNUM IN (2, 4)", "Ben; Dan"},
      {"SELECT CASE ROWNUM WHEN 1 THEN 'a' WHEN 3 THEN 'c' END FROM customers", "a; .; c; ."},
      {"SELECT n, n + n FROM (SELECT ROWNUM n, id FROM customers) c WHERE id = 3", "3|6"},
      {"SELECT COUNT(*) FROM customers a, customers b WHERE ROWNUM < 4", "3"},
      {"SELECT id, (SELECT COUNT(*) FROM customers b WHERE b.id >= a.id AND ROWNUM < 3) FROM "
       "customers a",
       "1|2; 2|2; 3|2; 4|1"},
      {"SELECT id, (SELECT MAX(n) FROM (SELECT ROWNUM AS n, id FROM customers) b WHERE b.id <= "
       "a.id) FROM customers a",
       "1|1; 2|2; 3|3; 4|4"},
      {"SELECT COUNT(*) FROM customers c, orders o WHERE c.id = o.customer AND ROWNUM < 2", "1"},
      // ROWNUM counts the rows that the other conditions let through, with and without an index.
      {"CREATE TABLE n (id INTEGER, s VARCHAR(9)); INSERT INTO n (id) VALUES (1);"
       "INSERT INTO n VALUES (2, 'Bo'); INSERT INTO n VALUES (3, 'An'); INSERT INTO n VALUES (4, "
       "'Al');"
       "INSERT INTO n VALUES (5, 'An'); SELECT id FROM n WHERE ROWNUM < 3 AND s LIKE 'A%'",
       "3; 4"},
      {"SELECT id FROM n WHERE ROWNUM < 3 AND s = 'An'", "3; 5"},
      {"SELECT id FROM n WHERE s BETWEEN 'A' AND 'B' AND ROWNUM = 2 AND id > 1", "4"},
      {"CREATE INDEX i ON n (s); SELECT id FROM n WHERE ROWNUM < 3 AND s = 'An'", "3; 5"},
      {"DELETE FROM n WHERE ROWNUM = 1 AND id > 3; SELECT id FROM n", "1; 2; 3; 5"},
      {"UPDATE orders SET customer = ROWNUM * 10; DELETE FROM orders WHERE ROWNUM = 2;"
       "SELECT customer FROM orders",
       "10; 30; 40; 50"},
      {"SELECT DISTINCT RAND(2) r FROM customers a, customers b, customers c ORDER BY r", "0; 1"},
      {"SELECT ROUND(1e30) FROM customers", "error 30601"},
  });
}

TEST_F(Sql, ReadsTheLocalClock) {
  const auto now = [] {
    const std::time_t seconds =
        std::chrono::system_clock::to_time_t(std::chrono::system_clock::now());
    char text[32];
    std::tm local;
    return std::string(text,
                       std::strftime(text, sizeof text, "%F %T", localtime_r(&seconds, &local)));
  };
  const std::string before = now();
  const std::string answer = RunSQL("SELECT TOP 1 NOW FROM customers");
  EXPECT_LE(before, answer + " 00:00:00");
  EXPECT_LE(answer.substr(0, before.size()), now());
}

TEST_F(Sql, KeepsKeysOfSeveralColumnsAndRareTypes) {
  Check({
      {"CREATE TABLE t (a INTEGER, x EXTENDED, w WIDESTRING(9), m MEMO, PRIMARY KEY (a, x DESC));"
       "INSERT INTO t VALUES (1, 1.5, 'AbC', 'one'); INSERT INTO t VALUES (1, -2.25, 'dE', 'two');"
       "INSERT INTO t VALUES (2, 1e300, NULL, 'three')",
       "3 rows"},
      {"INSERT INTO t (a, x) VALUES (1, 1.5)", "error -8"},
      {"SELECT x, -x, x * 2 + a, ABS(x) FROM t WHERE a = 1 AND x < 2 ORDER BY x",
       "-2.25|2.25|-3.5|2.25; 1.5|-1.5|4|1.5"},
      {"SELECT SUM(x), MIN(x) FROM t WHERE a = 1", "-0.75|-2.25"},
      {"SELECT LOWER(w), SUBSTRING(w, 2, 1), CAST(w AS WIDESTRING(2)) FROM t WHERE x = 1.5",
       "abc|b|Ab"},
      {"SELECT m FROM (SELECT a, m FROM t) d WHERE m LIKE 'th%'", "three"},
      {"SELECT c.id FROM customers c LEFT JOIN t ON t.a = c.id AND t.m LIKE 'tw%' "
       "WHERE t.a IS NULL",
       "2; 3; 4"},
      {"SELECT c.id FROM customers c JOIN t ON t.a = nothing", "error 20270"},
  });
}

TEST_F(Sql, ShowsATableToBeEdited) {
  Processor.RequestLive = true;
  EXPECT_EQ(RunSQL("SELECT name who, id FROM customers WHERE id > 1 ORDER BY name DESC"),
            "Dan|4; Cleo|3; Ben|2");
  EXPECT_EQ(RunSQL("SELECT id FROM orders WHERE note LIKE 'a%'"), "3");
  EXPECT_FALSE(Processor.ResultReadOnly());
  // ROWNUM would count other records with each reader, so such a result can't be edited.
  for (const char* script :
       {"SELECT id + 1 FROM customers WHERE id = 1", "SELECT id FROM orders WHERE ROWNUM = 2"}) {
    EXPECT_EQ(RunSQL(script), "2") << script;
    EXPECT_TRUE(Processor.ResultReadOnly());
  }
}

// Their primary key has them in order behind the number of their master.
TEST_F(Sql, SortsTheWholeTableForNoDetails) {
  ASSERT_EQ(
      RunSQL("CREATE TABLE lines (ord INTEGER, pos INTEGER, item VARCHAR(9), PRIMARY KEY "
             "(ord, pos)); INSERT INTO lines VALUES (2, 2, 'b'); INSERT INTO lines VALUES (1, "
             "7, 'c'); INSERT INTO lines VALUES (2, 1, 'd')"),
      "3 rows")
      << Message();
  Processor.RequestLive = true;
  const auto order = [&](const std::string& query) {
    Processor.SQLText = query;
    TKRVLocalCursor& rows = *Processor.ExecQuery();
    const bool isTemporary = rows.IndexDefs.FindByName(rows.IndexName())->Temporary;
    return (isTemporary ? "sorted " : "") + Describe(rows);
  };
  const std::string select = "SELECT pos, item FROM lines WHERE ";
  EXPECT_EQ(order(select + "ord = 2 ORDER BY pos"), "1|d; 2|b");
  EXPECT_EQ(order(select + "ord > 1 ORDER BY pos"), "sorted 1|d; 2|b");
  EXPECT_EQ(order(select + "ord = 2 OR pos = 7 ORDER BY pos"), "sorted 1|d; 2|b; 7|c");
}

TEST_F(Sql, TakesParametersAndRunsNothingAfterAnError) {
  Processor.Params.Add().SetAsInteger(3);
  TKRVSQLParam& name = Processor.Params.Add();
  name.Name = "who";
  name.SetAsString("Cleo");
  EXPECT_EQ(RunSQL("SELECT id FROM customers WHERE id = ? AND name = :WHO"), "3");
  EXPECT_EQ(RunSQL("DELETE FROM orders; SELECT FROM"), "error 30160");
  EXPECT_EQ(RunSQL("SELECT COUNT(*) FROM orders"), "5");
  EXPECT_EQ(RunSQL("INSERT INTO orders (total) VALUES (1); SELECT LASTAUTOINC(orders, id) FROM "
                   "customers WHERE id = 1"),
            "6");
  // A number of another site doesn't move the counter, but the next statements need it.
  EXPECT_EQ(RunSQL("CREATE TABLE visits (id AUTOINC (MAXVALUE 9), n INTEGER);"
                   "INSERT INTO visits (n) VALUES (1); INSERT INTO visits VALUES (1000, 2);"
                   "SELECT LASTAUTOINC(visits, id) FROM customers WHERE id = 1"),
            "1000");
}

}  // namespace
}  // namespace krv
