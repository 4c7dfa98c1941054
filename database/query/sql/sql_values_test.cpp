// Values that statements compute, store and find: whole numbers, moments, names and the case of
// letters.

#include <gtest/gtest.h>

#include <limits>
#include <random>
#include <string>

#include "index_manager.h"
#include "table_data.h"
#include "test_sql.h"

namespace krv {
namespace {

struct TCase {
  const char* script;
  const char* result;
};

class SqlValues : public testing::Test, protected TTestSQL {
 protected:
  SqlValues() {
    EXPECT_EQ(RunSQL("CREATE TABLE one (id INTEGER); INSERT INTO one VALUES (1)"), "1 rows");
  }
  TKRVVariant& AddParameter(const char* name) {
    TKRVSQLParam& added = Processor.Params.Add();
    added.Name = name;
    return added;
  }
  void Check(std::initializer_list<TCase> cases) {
    for (const TCase& c : cases) EXPECT_EQ(RunSQL(c.script), c.result) << c.script << Message();
  }
};

TEST_F(SqlValues, WholeNumbersAreComputedIn64Bits) {
  Check({
      {"CREATE TABLE c (qty INTEGER, price INTEGER, small SMALLINT, part BYTE, total LARGEINT);"
       "INSERT INTO c VALUES (3000, 1999900, -32768, 255, -9223372036854775808);"
       "SELECT qty * price, price * price * 2, small - part, small * small * 4, -total / 2 FROM c "
       "WHERE qty * price > 5999699999",
       "error 30123"},
      {"SELECT qty * price, price * price * 2, small - part, small * small * 4, total + price "
       "FROM c WHERE qty * price > 5999699999",
       "5999700000|7999200020000|-33023|4294967296|-9223372036852775908"},
      {"UPDATE c SET total = qty * price; SELECT total, SQR(price), ABS(-qty * price) FROM c",
       "5999700000|3999600010000|5999700000"},
      {"SELECT ROUND(total + 0.5), CEIL(total), FLOOR(9007199254740993) FROM c",
       "5999700000|5999700000|9007199254740993"},
      {"SELECT total * total FROM c", "error 30126"},
      {"SELECT SQR(total) FROM c", "error 30126"},
      {"SELECT 9223372036854775807 + qty FROM c", "error 30124"},
      {"SELECT -9223372036854775808 - qty FROM c", "error 30124"},
      {"SELECT SUM(total + 9000000000000000000) + SUM(total) FROM c", "9000000011999400000"},
      {"UPDATE c SET qty = qty * price", "error 30610"},
      {"UPDATE c SET part = part + 1", "error 30610"},
      {"SELECT CAST(qty AS BYTE) FROM c", "error 30610"},
      {"SELECT CAST(-1 AS CARDINAL) FROM c", "error 30610"},
      {"SELECT SUBSTRING('abc', 2, 9000000000) FROM c", "bc"},
  });
}

// As a broken sensor's. The other rows keep their results.
TEST_F(SqlValues, FunctionsPassOnWhatIsNoNumber) {
  AddParameter("broken").Put(BaseType::Float, std::numeric_limits<double>::quiet_NaN());
  Check({
      {"CREATE TABLE c (id INTEGER, f FLOAT); INSERT INTO c VALUES (1, :broken);"
       "INSERT INTO c VALUES (2, 4); SELECT id, ROUND(f), FLOOR(f) FROM c",
       "1|.|.; 2|4|4"},
      {"SELECT COUNT(SQRT(f)), COUNT(LOG(f)), COUNT(POWER(2, f)) FROM c", "2|2|2"},
      {"SELECT LOG(f - 4) FROM c WHERE id = 2", "error 30601"},
      {"SELECT ACOS(f - 2.9999) FROM c WHERE id = 2", "error 30601"},
  });
}

TEST_F(SqlValues, ColumnsTakeNoFractionAndNoSecondValue) {
  Check({
      {"CREATE TABLE t (id INTEGER, m MONEY); INSERT INTO t (id) VALUES (2.7)", "error 30617"},
      {"INSERT INTO t VALUES (0.29 * 100, 2.7); INSERT INTO t VALUES (POWER(10, 2), 1);"
       "SELECT * FROM t",
       "29|2.7; 100|1"},
      {"UPDATE t SET id = m", "error 30617"},
      {"INSERT INTO t (id) SELECT m FROM t WHERE m > 1", "error 30617"},
      {"INSERT INTO t (id, ID) VALUES (1, 2)", "error 30618"},
      {"INSERT INTO t (id, m, id) SELECT id, m, id FROM t", "error 30618"},
      {"UPDATE t SET id = 1, m = 2, t.id = 3", "error 30618"},
      {"SELECT CAST(2.7 AS INTEGER) FROM one", "2"},
  });
}

TEST_F(SqlValues, NumbersAreNoJoinedTextsAndNoDates) {
  Check({
      {"CREATE TABLE s (pieces INTEGER, balance MONEY, code VARCHAR(9), paid DATE);"
       "INSERT INTO s VALUES (3, 100, '20.15', '2024-01-31'); UPDATE s SET pieces = pieces + '4'",
       "error 30052"},
      {"UPDATE s SET balance = balance + code", "error 30052"},
      {"INSERT INTO s (pieces) VALUES (1 + '2')", "error 30052"},
      {"INSERT INTO s (balance) SELECT balance + code FROM s ORDER BY 1", "error 30052"},
      {"INSERT INTO s (balance) SELECT b FROM (SELECT balance + code AS b FROM s) d",
       "error 30052"},
      {"UPDATE s SET balance = (SELECT MAX(code + code) FROM s)", "error 30052"},
      {"INSERT INTO s (pieces) SELECT CASE WHEN pieces < 10 THEN '2026' + '0' + pieces END FROM s;"
       "DELETE FROM s WHERE pieces = 202603",
       "2 rows"},
      {"INSERT INTO s (code) SELECT b FROM (SELECT pieces + '4' AS b FROM s) d;"
       "DELETE FROM s WHERE code = '34'",
       "2 rows"},
      {"UPDATE s SET paid = 2024-01-31", "error 30051"},
      {"UPDATE s SET paid = paid + balance", "error 30124"},
      {"SELECT code FROM s WHERE paid BETWEEN 2024-01-01 AND 2024-12-31", "error 30051"},
      {"SELECT COUNT(*) FROM s WHERE paid = NULL + 1 + 1", "0"},
      {"UPDATE s SET code = pieces + '4', pieces = pieces + 4, paid = paid + 1; SELECT * FROM s",
       "7|100|34|2024-02-01"},
      {"SELECT 2024-01-31 FROM one", "1992"},
      {"UPDATE s SET code = code - 1", "error 30124"},
      {"SELECT pieces - 4 + code FROM s", "334"},
      {"UPDATE s SET code = code - pieces", "error 30124"},
      {"SELECT code + NULL, code + (-5) FROM s", "34|34-5"},
  });
}

// Forms hand over typed numbers as text parameters.
TEST_F(SqlValues, TextsThatAreNumbersCountAsNumbersBesideNumbers) {
  const std::string table =
      " (id INTEGER, big LARGEINT, price MONEY, part FLOAT, small SINGLE, name VARCHAR(9)";
  RunSQL("CREATE TABLE n" + table + "); CREATE TABLE i" + table +
         ", INDEX a (id), INDEX b (big), INDEX c (price), INDEX d (part), INDEX e (small));"
         "INSERT INTO n VALUES (3, 9007199254740993, 19.9, 0.1 + 0.2, 0.1, '3');"
         "INSERT INTO n VALUES (22, 9007199254740992, 100, 7.6, 0.2, '03');"
         "INSERT INTO n VALUES (100, 5, 5, 1000, 30, 'abc'); INSERT INTO i SELECT * FROM n");
  constexpr TCase kConditions[] = {
      {"id < '22'", "3"},
      {"'22' > id", "3"},
      {"id = '003'", "3"},
      {"id <> ' +3 '", "22; 100"},
      {"id < '1e2'", "3; 22"},
      {"id >= '21.5'", "22; 100"},
      {"id IN ('3', '022', 'abc')", "3; 22"},
      {"id BETWEEN '3' AND '99'", "3; 22"},
      {"'3' BETWEEN part AND id", "3"},
      {"big = '9007199254740993'", "3"},
      {"big <= '9007199254740992'", "22; 100"},
      {"price <= '19.90'", "3; 100"},
      {"price * 2 > '50'", "22"},
      {"LENGTH(name) < '10'", "3; 22; 100"},
      // A fraction equals what it shows.
      {"part = '0.3'", "3"},
      {"part > '0.3'", "22; 100"},
      {"small IN ('0.1', '30.0')", "3; 100"},
      {"'022' IN (SELECT id FROM n)", "3; 22; 100"},
      {"'9' < ALL (SELECT id FROM n WHERE id > 10)", "3; 22; 100"},
      {"id IN (SELECT id FROM n GROUP BY id HAVING SUM(price) < '20')", "3; 100"},
      {"CASE id WHEN '03' THEN 1 ELSE 0 END = 1", "3"},
      // Other texts, and columns of text, are compared letter by letter.
      {"id > '3,5'", ""},
      {"id < 'abc'", "3; 22; 100"},
      {"id LIKE '%2'", "22"},
      {"name < '100'", "22"},
      {"id = name", "3"},
      {"'3' IN (id, name)", "3"},
  };
  for (const auto& [condition, ids] : kConditions) {
    for (const std::string from : {"n", "i"})
      EXPECT_EQ(RunSQL("SELECT id FROM " + from + " WHERE " + condition + " ORDER BY id"), ids)
          << from << ": " << condition << Message();
  }
  Check(
      {{"CREATE TABLE x (x EXTENDED); INSERT INTO x VALUES (POWER(10, 300)); UPDATE x SET x = x * "
        "x;"
        "SELECT COUNT(*) FROM x WHERE x > '0.5'",
        "1"}});
  TKRVVariant& least = AddParameter("least");
  for (const TKRVVariant& given : {TKRVVariant("22"), TKRVVariant(22), TKRVVariant(21.5)}) {
    least = given;
    EXPECT_EQ(RunSQL("SELECT id FROM i WHERE id >= :least ORDER BY id"), "22; 100");
  }
}

TEST_F(SqlValues, TextsThatAreTruthValuesCountAsOneBesideThem) {
  RunSQL(
      "CREATE TABLE p (id INTEGER, news BOOLEAN, sms BOOLEAN, word VARCHAR(5));"
      "INSERT INTO p VALUES (1, 'yes', 'no', 'yes'); INSERT INTO p VALUES (2, 'no', 'no', 'False');"
      "INSERT INTO p VALUES (3, NULL, 'yes', 'no')");
  constexpr TCase kConditions[] = {
      {"news <> 'no'", "1"},
      {"'N' = news", "2"},
      {"news IN ('0', 'false')", "2"},
      {"news = -1", "1"},
      {"news <> -1", "2"},
      {"news > -1", "1; 2"},
      {"news NOT IN (-1) OR -1 = sms", "2; 3"},
      {"'yes' IN (news, sms)", "1; 3"},
      {"news BETWEEN 'no' AND 'no'", "2"},
      {"CASE news WHEN 'no' THEN 1 ELSE 0 END = 1", "2"},
      {"id IN (SELECT MIN(id) FROM p GROUP BY sms HAVING MAX(news) = 'yes')", "1"},
      {"CASE WHEN news IS NULL THEN 'no' ELSE news END <> 'no'", "1"},
      {"CASE id WHEN 1 THEN NULL WHEN 2 THEN 'yes' ELSE sms END = 'Y'", "2; 3"},
      {"news = CASE WHEN id = 1 THEN 'yes' ELSE 'no' END", "1; 2"},
      {"CASE WHEN news IS NULL THEN 'no' ELSE news END = CASE id WHEN 1 THEN 'yes' ELSE 'no' END",
       "1; 2; 3"},
      // Other texts, and columns of text, are compared letter by letter.
      {"news <> 'never'", "1; 2"},
      {"news LIKE 'T%'", "1"},
      {"news = word", "2"},
      {"word IN ('yes', news)", "1; 2"},
      {"CASE id WHEN 1 THEN news WHEN 2 THEN 'no' ELSE 'open' END IN ('True', 'no')", "1; 2"},
      {"CASE WHEN news = TRUE THEN 'yes' ELSE 'no' END = word", "1; 3"},
      {"CASE WHEN news IS NULL THEN 'no' ELSE news END = word", "2; 3"},
  };
  for (const auto& [condition, ids] : kConditions)
    EXPECT_EQ(RunSQL(std::string("SELECT id FROM p WHERE ") + condition + " ORDER BY id"), ids)
        << condition << Message();
  // Where a CASE is shown, its results are texts, to which UNION can add a date.
  EXPECT_EQ(RunSQL("SELECT CASE WHEN news IS NULL THEN 'no' ELSE news END FROM p UNION ALL "
                   "SELECT CAST('2026-03-01' AS DATE) FROM p WHERE id = 1"),
            "True; False; no; 2026-03-01")
      << Message();
  TKRVVariant& wanted = AddParameter("wanted");
  for (const auto& [given, ids] : {std::pair("yes", "1"), {"no", "2"}, {"never", ""}}) {
    wanted = TKRVVariant(given);
    EXPECT_EQ(RunSQL("SELECT id FROM p WHERE news = :wanted"), ids) << given;
  }
}

// Functions of constants and parameters are computed once for each run, not for each row.
TEST_F(SqlValues, FunctionsOfParametersFollowThem) {
  RunSQL(
      "CREATE TABLE l (name VARCHAR(9), wide WIDEVARCHAR(9)); INSERT INTO l VALUES ('ANNA', "
      "'ANNA');"
      "INSERT INTO l VALUES ('BEN', 'BEN'); INSERT INTO l VALUES ('HANNE', 'HANNE')");
  TKRVVariant& part = AddParameter("part");
  for (const auto& [given, names] :
       {std::pair("an", "ANNA; HANNE"), {"n", "ANNA; BEN; HANNE"}, {"Ω", ""}}) {
    part = TKRVVariant(given);
    for (const std::string column : {"name", "wide"}) {
      EXPECT_EQ(RunSQL("SELECT name FROM l WHERE " + column + " LIKE '%' || UPPER(:part) || '%'"),
                names);
      EXPECT_EQ(RunSQL("SELECT name FROM l WHERE POS(UPPER(:part), " + column + ") > 0"), names);
    }
  }
}

TEST_F(SqlValues, TimesBesideSpansAndMomentsMeanWhatTheySay) {
  RunSQL(
      "CREATE TABLE w (id INTEGER, came DATETIME, went DATETIME, opens TIME, closes TIME, paid "
      "DATE);"
      "INSERT INTO w VALUES (1, '2026-01-01 08:00', '2026-01-01 08:03', '00:00', '23:59:59.999',"
      " '2026-01-01');"
      "INSERT INTO w VALUES (2, '2026-01-01 08:00', '2026-01-01 19:00', '08:00', '10:00',"
      " '2026-01-02');"
      "INSERT INTO w VALUES (3, '2026-01-01 23:00', '2026-01-03 02:00', NULL, NULL, NULL)");
  constexpr TCase kConditions[] = {
      {"went - came < '00:05'", "1"},
      {"went - came > '10:00'", "2; 3"},
      {"CAST('10:00' AS TIME) < went - came", "2; 3"},
      {"went - came = '11:00'", "2"},
      {"went - came IN ('1', '11:00')", "2"},
      {"CASE went - came WHEN '11:00' THEN 1 ELSE 0 END = 1", "2"},
      {"went - came BETWEEN '00:01' AND '12:00'", "1; 2"},
      {"opens IN (went - came, came)", "2"},
      {"went - came > closes", "2"},
      {"went - came > '0.5'", "3"},
      {"closes - opens > '09:00'", "1"},
      {"closes - opens < CAST('09:00' AS TIME)", "2"},
      {"id IN (SELECT id FROM w GROUP BY id HAVING AVG(went - came) < '00:05')", "1"},
      {"came > CAST('22:00' AS TIME)", "3"},
      {"came = opens", "2"},
      {"came <> opens", "1"},
      {"came IN (SELECT opens FROM w WHERE id < 3)", "1; 2"},
      {"EXISTS (SELECT * FROM w x WHERE x.opens = w.came)", "1; 2"},
      {"opens <= NOW AND closes >= NOW AND id = 1", "1"},
      {"NOW BETWEEN opens AND closes AND id = 1", "1"},
  };
  for (const auto& [condition, ids] : kConditions) {
    EXPECT_EQ(RunSQL(std::string("SELECT id FROM w WHERE ") + condition + " ORDER BY id"), ids)
        << condition << Message();
  }
  Check({
      {"SELECT paid + 0.9, paid - 0.5, paid + 1.0 FROM w WHERE id = 1",
       "2026-01-01 21:36:00|2025-12-31 12:00:00|2026-01-02"},
      {"UPDATE w SET paid = paid + 1.5 WHERE id = 1; SELECT paid FROM w WHERE id = 1",
       "2026-01-02"},
      {"SELECT SUM(went - came) FROM w HAVING SUM(went - came) > '40:00'", "error 30051"},
      // Hours are meant, not a time of the next day.
      {"SELECT (went - came - opens) * 24 FROM w WHERE id = 2", "error 30126"},
      {"SELECT opens * 3, came + opens * -1 FROM w WHERE id = 2", "error 30126"},
      {"SELECT closes * 2, closes * 1.5 FROM w WHERE id = 2", "20:00:00|15:00:00"},
  });
}

// Shifts of eight and of nine hours less their pause, and one that hasn't ended.
TEST_F(SqlValues, SpansMeanTheSameByEveryRoad) {
  RunSQL(
      "CREATE TABLE w (id INTEGER, came DATETIME, went DATETIME, began TIME, ended TIME, pause "
      "INTEGER, wage MONEY);"
      "INSERT INTO w VALUES (1, '2026-03-01 08:00', '2026-03-01 16:30', '08:00', '16:30', 30, 20);"
      "INSERT INTO w VALUES (2, '2026-03-02 08:00', '2026-03-02 17:20', '08:00', '17:20', 20, 20);"
      "INSERT INTO w VALUES (3, '2026-03-03 08:00', NULL, '08:00', NULL, 30, 20)");
  const std::string net = "went - came - pause / 1440.0";
  const struct {
    std::string query, ids;
  } kQueries[] = {
      {"SELECT id FROM w WHERE " + net + " > '08:00'", "2"},
      {"SELECT id FROM w WHERE '08:00' < " + net, "2"},
      {"SELECT id FROM w WHERE (" + net + ") * 24 = 8", "1"},
      {"SELECT id FROM w WHERE " + net + " IN ('08:00', '1')", "1"},
      {"SELECT id FROM w WHERE ABS(came - went) > '09:00'", "2"},
      {"SELECT id FROM w WHERE CASE WHEN went > came THEN went - came ELSE 0 END > '09:00'", "2"},
      {"SELECT id FROM w GROUP BY id HAVING SUM(" + net + ") <= 8 / 24.0 AND COUNT(went) > 0", "1"},
      {"SELECT id FROM (SELECT id, " + net + " AS net FROM w) d WHERE net > '08:00'", "2"},
      {"SELECT id FROM (SELECT id, ended - began AS lasted FROM w) d WHERE lasted > '09:00'", "2"},
      {"SELECT id FROM (SELECT id, MAX(went - came) AS m FROM w GROUP BY id) d WHERE m > '09:00'",
       "2"},
      {"SELECT x FROM (SELECT 9 AS x, 0.1 AS s FROM one UNION ALL SELECT id, went - came FROM w) d "
       "WHERE s > '09:00'",
       "2"},
      {"SELECT id FROM w WHERE (SELECT went - came FROM one) > '09:00'", "2"},
      {"SELECT id FROM (SELECT id, " + net +
           " AS net FROM w) d JOIN (SELECT CAST('08:00' AS TIME) AS "
           "planned FROM one) p ON net = planned",
       "1"},
      {"SELECT id FROM (SELECT id, " + net +
           " AS net FROM w) d JOIN (SELECT 8 / 24.0 AS net FROM "
           "one) p USING (net)",
       "1"},
      {"SELECT id FROM w WHERE went - came = 0.388888888888889", "2"},  // as it is shown
      // Overtime is a small rest of large numbers.
      {"SELECT id FROM w WHERE (went - came) * 24 - 8.4 = 0.1", "1"},
      {"SELECT id FROM w WHERE (ended - began) / 3600000.0 - 8.4 = 0.1", "1"},
      {"SELECT id FROM (SELECT id, went - came AS lasted FROM w) d WHERE FLOOR((lasted * 24 - 8.4) "
       "* 10) = 1",
       "1"},
      // A stored result equals the expression that gave it.
      {"SELECT id FROM w WHERE CAST(went - came AS MONEY) = went - came AND id > 1", "2"},
      {"SELECT id FROM w WHERE CAST((went - came) * wage AS FLOAT) = (went - came) * wage AND id > "
       "1",
       "2"},
      {"SELECT id FROM w WHERE (went - came) * CAST(7.7 AS SINGLE) = (went - came) * "
       "CAST(CAST(7.7 AS SINGLE) AS FLOAT) AND id = 1",
       "1"},
      {"SELECT id FROM w WHERE (SELECT CAST(wage AS FLOAT) FROM w WHERE id = 1) * CAST(12.1 AS "
       "SINGLE) "
       "= 242 AND id = 1",
       "1"},
      // Without its end, a shift has no pause either.
      {"SELECT id FROM w WHERE " + net + " < 0 OR (went - came) * 24 - pause / 60.0 < 0", ""},
      {"SELECT id FROM (SELECT id, ended - began AS lasted, pause FROM w) d WHERE lasted - pause < "
       "0 OR ROUND(lasted / 60000) - pause < 0",
       ""},
  };
  for (const auto& [query, ids] : kQueries) EXPECT_EQ(RunSQL(query), ids) << query << Message();
  Check({
      {"SELECT id, went - came AS lasted FROM w WHERE lasted > '09:00'", "2|0.388888888888889"},
      {"SELECT ended - began AS lasted, COUNT(*) FROM w GROUP BY lasted HAVING lasted > '09:00'",
       "33600000|1"},
      {"SELECT SUM((went - came) * 24 - pause / 60.0), SUM(((went - came) * 24 - pause / 60.0) * "
       "wage) FROM w",
       "17|340"},
      {"SELECT id FROM (SELECT id, went - came AS lasted FROM w) d WHERE lasted > '40:00'",
       "error 30051"},
  });
}

TEST_F(SqlValues, EqualFractionsAreOneGroup) {
  Check({{"CREATE TABLE z (f FLOAT, s SINGLE, e EXTENDED, m MONEY)", "0 rows"}});
  AddParameter("x").SetAsDouble(-0.0);
  Check({
      {"INSERT INTO z VALUES (:x, :x, :x, :x); INSERT INTO z VALUES (0, 0, 0, 0);"
       "SELECT f, s, e, m, COUNT(*) FROM z GROUP BY f, s, e, m",
       "0|0|0|0|2"},
      {"SELECT DISTINCT f, e FROM z", "0|0"},
      {"SELECT f FROM z UNION SELECT s FROM z", "0"},
  });
}

TEST_F(SqlValues, SumsOfSinglesHaveTheDigitsOfDoubles) {
  Check({
      {"CREATE TABLE r (x SINGLE); INSERT INTO r VALUES (20.001); INSERT INTO r VALUES (20.003);"
       "INSERT INTO r VALUES (20.005); SELECT SUM(x * x), AVG(SQR(x)) FROM r",
       "1200.360035|400.120011666667"},
      {"SELECT ROUND(1000000 * SQRT(SUM(SQR(x - mean)) / (COUNT(*) - 1))) "
       "FROM r, (SELECT AVG(x) AS mean FROM r) m",
       "2000"},
      {"SELECT SUM(CASE WHEN x = (SELECT MAX(x) FROM r) THEN 1 ELSE 0 END) FROM r", "1"},
      {"UPDATE r SET x = 1000000.5; SELECT (total - 3000001) * 2 FROM (SELECT SUM(x) AS total FROM "
       "r) s "
       "WHERE total = 3000001.5",
       "1"},
      // A stored total equals the sum as a SINGLE.
      {"CREATE TABLE bill (total SINGLE); UPDATE r SET x = 0.1; INSERT INTO bill SELECT SUM(x) "
       "FROM r; SELECT COUNT(*) FROM bill JOIN (SELECT CAST(SUM(x) AS SINGLE) AS paid FROM r) s "
       "ON total = paid",
       "1"},
  });
}

// A condition may keep rows from another one that would fail for them, whichever table is read first.
TEST_F(SqlValues, JoinsTestWhatMayFailLast) {
  std::string script =
      "CREATE TABLE facts (id INTEGER, kind INTEGER, v VARCHAR(9)); INSERT INTO facts VALUES (1, "
      "1, '42');"
      "INSERT INTO facts VALUES (2, 2, 'red'); CREATE TABLE kinds (id INTEGER, name VARCHAR(9));";
  for (int id = 1; id < 100; ++id)
    script += "INSERT INTO kinds VALUES (" + std::to_string(id) +
              (id == 1 ? ", 'size');" : ", 'color');");
  RunSQL(script);
  Check({
      {"SELECT f.id FROM facts f JOIN kinds k ON k.id = f.kind WHERE name = 'size' AND CAST(v AS "
       "INTEGER) > 40",
       "1"},
      {"SELECT f.id FROM kinds k, kinds j, facts f WHERE k.id = f.kind AND j.id = k.id AND k.name "
       "= 'size' AND"
       " 84 / CAST(v AS INTEGER) = 2",
       "1"},
      {"SELECT f.id FROM kinds k RIGHT JOIN facts f ON k.id = f.kind WHERE CAST(v AS INTEGER) > 40 "
       "AND name = 'size'",
       "1"},
      {"SELECT f.id FROM facts f JOIN kinds k ON k.id = f.kind WHERE CAST(v AS INTEGER) > 40 AND "
       "f.id + k.id < 3",
       "1"},
      {"SELECT f.id FROM facts f JOIN kinds k ON k.id = f.kind WHERE name = 'size' AND CAST(v AS "
       "INTEGER) > (SELECT MIN(id) FROM kinds) AND CAST(v AS INTEGER) IN (SELECT id FROM kinds)",
       "1"},
      {"SELECT f.id, name FROM kinds k RIGHT JOIN facts f ON k.id = kind AND CAST(v AS INTEGER) > "
       "40 AND f.id = 1",
       "1|size; 2|."},
      {"SELECT f.id FROM facts f JOIN kinds k ON k.id = f.kind WHERE name = 'color' AND CAST(v AS "
       "INTEGER) > 40",
       "error 30051"},
      // An index leads past the row that fails.
      {"CREATE TABLE dated (id INTEGER, v VARCHAR(9), INDEX i (id)); INSERT INTO dated SELECT id, "
       "id FROM kinds; UPDATE dated SET v = 'red' WHERE id = 90;"
       "SELECT d.id FROM dated d JOIN kinds k ON k.id = d.id WHERE d.id BETWEEN CAST(v AS INTEGER) "
       "AND 2",
       "1; 2"},
  });
}

// A row that fails shows which are read.
TEST_F(SqlValues, TheFirstOfManyEqualAmountsAreFoundAtOnce) {
  std::string script =
      "CREATE TABLE bills (id INTEGER, due MONEY, v VARCHAR(9), INDEX i (due, id));";
  for (int id = 1; id < 100; ++id)
    script += "INSERT INTO bills VALUES (" + std::to_string(id) +
              (id == 50 ? ", 0, 'red');" : ", 0, '7');");
  RunSQL(script);
  Check({
      {"SELECT TOP 2 due, id FROM bills WHERE CAST(v AS INTEGER) = 7 ORDER BY due, id", "0|1; 0|2"},
      {"SELECT TOP 2 due, id FROM bills WHERE CAST(v AS INTEGER) = 7 ORDER BY due DESC, id DESC",
       "0|99; 0|98"},
      {"SELECT TOP 2 id FROM bills WHERE due = 0 AND CAST(v AS INTEGER) = 7 ORDER BY id DESC",
       "99; 98"},
      {"SELECT MAX(id) FROM bills WHERE due = 0 AND CAST(v AS INTEGER) = 7", "99"},
  });
}

TEST_F(SqlValues, TimesOfProgramsAreThoseOfColumns) {
  AddParameter("t").SetAsDateTime({0.5});  // a date-time number without a day
  Check({
      {"CREATE TABLE w (began TIME, INDEX i (began)); INSERT INTO w VALUES ('12:00'); INSERT INTO "
       "w VALUES ('13:00');"
       "SELECT began FROM w WHERE began = :t",
       "12:00:00"},
      {"SELECT COUNT(*) FROM w WHERE began > :t", "1"},
      {"SELECT began FROM w WHERE began IN (:t, '1:00')", "12:00:00"},
      {"CREATE TABLE m (noon DATETIME); INSERT INTO m VALUES (:t); SELECT began FROM w, m WHERE "
       "began = noon",
       "12:00:00"},
  });
}

// The tables of these tests are in memory, where nothing is rolled back.
TEST_F(SqlValues, AFailedStatementLeavesATableInMemoryAsItWas) {
  const char* const rows = "1|a|x; 2|b|y; 3|c|z";
  Check({
      {"CREATE TABLE u (id INTEGER PRIMARY KEY, s VARCHAR(3), m MEMO);"
       "INSERT INTO u VALUES (1, 'a', 'x'); INSERT INTO u VALUES (2, 'b', 'y');"
       "INSERT INTO u VALUES (3, 'c', 'z'); SELECT * FROM u",
       rows},
      {"UPDATE u SET m = m || 'new', s = s || 'new', id = id + 7 / (3 - id)", "error 30612"},
      {"SELECT * FROM u", rows},
      {"UPDATE u SET m = m || 'new', id = id + 9 / (3 - id)", "error 30128"},
      {"SELECT * FROM u", rows},
      {"INSERT INTO u SELECT 8 / id, s, m FROM u", "error -8"},
      {"SELECT * FROM u", rows},
      {"SELECT id FROM u WHERE id > 2", "3"},
  });
}

TEST_F(SqlValues, TextInBytesIsUtf8) {
  Check({
      {"CREATE TABLE b (id INTEGER, b BLOB DEFAULT 'ü', f BYTES(7), m MEMO, w WIDEMEMO);"
       "INSERT INTO b VALUES (1, 'Grüße', 'Grüße', 'Grüße', 'Grüße');"
       "INSERT INTO b VALUES (2, MIMETOBIN('R3L832U='), 'x', 'x', 'x');"  // code page 1252
       "INSERT INTO b (id, b, w) VALUES (3, 'Жук', 'Жук'); INSERT INTO b (id) VALUES (4);"
       "SELECT b, f FROM b WHERE id IN (1, 3)",
       "Grüße|Grüße; Жук|."},
      {"SELECT id FROM b WHERE b = 'Grüße'", "1; 2"},
      {"SELECT id FROM b WHERE b IN ('Grüße', 'Жук', '3', '4', '5', '6', '7', '8', '9')",
       "1; 2; 3"},
      {"SELECT a.id, b.id FROM b a, b WHERE a.b = b.m OR a.b = b.w OR a.f = b.w AND a.id = 2",
       "1|1; 2|1; 2|2; 3|3"},
      {"SELECT id FROM b WHERE f = 'Grüße' OR b = 'ü'", "1; 4"},
      {"SELECT UPPER(b), SUBSTRING(b, 2, 2), POS('у', b) FROM b WHERE id = 3", "ЖУК|ук|2"},
      {"INSERT INTO b (f) VALUES ('Grüße!!')", "error 30612"},
      {"UPDATE b SET m = b WHERE id < 3; SELECT m FROM b WHERE m = 'Grüße'",
       "Gr\xFC\xDF"
       "e; Gr\xFC\xDF"
       "e"},
      {"UPDATE b SET m = b WHERE id = 3", "error 30614"},
      {"UPDATE b SET w = b, b = w WHERE id = 3; SELECT b FROM b WHERE w = 'Жук'", "Жук"},
      {"UPDATE b SET b = m WHERE id = 1; SELECT b FROM b WHERE id = 1 AND b = 'Grüße'",
       "Gr\xFC\xDF"
       "e"},
  });
}

TEST_F(SqlValues, BytesCountAsTheirTextInFunctions) {
  Check({
      {"CREATE TABLE b (f BYTES(12), g BLOB); INSERT INTO b VALUES ('Łódź', 'Łódź');"
       "SELECT UPPER(f), f || '!', g || '!', POS('d', f), SUBSTRING(f, 2, 2), CAST(f AS "
       "WIDESTRING(2)), CAST(g AS VARCHAR(9)), CAST(f AS MEMO) FROM b",
       "ŁÓDŹ|Łódź!|Łódź!|3|ód|Łó|?ód?|?\xF3"
       "d?"},
      {"SELECT COUNT(*) FROM b WHERE f LIKE 'Łó%' AND g LIKE '%dź' AND UPPER(f) = 'ŁÓDŹ'", "1"},
      {"CREATE TABLE i (f BYTES(3), INDEX (f)); INSERT INTO i VALUES ('ab');"
       "SELECT COUNT(*) FROM i WHERE UPPER(f) = 'AB'",
       "1"},
      {"SELECT COUNT(*) FROM i WHERE f IN ('AB', 'ab', '3', '4', '5', '6', '7', '8')", "1"},
      {"INSERT INTO b (g) SELECT f FROM i; SELECT COUNT(*) FROM b WHERE LENGTH(g) = 3", "1"},
      {"SELECT MIMETOBIN('_-8=') AS u, MIMETOBIN('/+8=') AS v INTO m FROM one;"
       "SELECT COUNT(*) FROM m WHERE u = v AND LENGTH(u) = 2",
       "1"},
  });
  AddParameter("hash").SetData(std::as_bytes(std::span("ab\0cd").first(5)), BaseType::Bytes);
  Check({
      {"CREATE TABLE log (id INTEGER, hash BYTES(5)); INSERT INTO log SELECT id, :hash FROM one;"
       "SELECT COUNT(*) FROM log WHERE hash = :hash AND LENGTH(hash) = 5",
       "1"},
      {"SELECT COUNT(*) FROM (SELECT :hash AS h FROM one UNION SELECT hash FROM log) u", "1"},
  });
}

TEST_F(SqlValues, ANumberIsTheSameInQuotes) {
  Check({
      {"CREATE TABLE n (id INTEGER, f FLOAT, x EXTENDED, s SINGLE, m MONEY)", "0 rows"},
  });
  std::mt19937 random(7);
  std::string script;
  for (int i = 0; i < 9000; ++i) {
    std::string number = std::to_string(random() % 1'000'000);
    number = std::to_string(random() % 1000) + "." + std::string(6 - number.size(), '0') + number;
    for (const std::string& value : {number, "'" + number + "'"}) {
      script += "INSERT INTO n VALUES (" + std::to_string(i);
      for (int column = 0; column < 4; ++column) script += ", " + value;
      script += ");";
    }
  }
  EXPECT_EQ(RunSQL(script), "18000 rows");
  Check({
      {"SELECT COUNT(*) FROM (SELECT DISTINCT * FROM n) d", "9000"},
      {"INSERT INTO n (id, x) VALUES (-1, '0.1234567890123456789');"
       "SELECT COUNT(*) FROM n WHERE id = -1 AND x <> 0.1234567890123456789 AND "
       "x - 0.1234567890123456789 < 0.00000000000000001",
       "1"},
      {"INSERT INTO n (id, x) VALUES (-2, '0.10000000000000000000');"
       "INSERT INTO n (id, x) VALUES (-2, '0000000000000000000.1');"
       "INSERT INTO n (id, x) VALUES (-2, '0.000000000000000000001e20');"
       "SELECT COUNT(*) FROM n WHERE id = -2 AND x = 0.1",
       "3"},
      {"INSERT INTO n (x) VALUES ('9223372036854775807');"
       "SELECT COUNT(*) FROM n WHERE x = 9223372036854775807",
       "1"},
      {"CREATE TABLE a (s SINGLE); INSERT INTO a VALUES (0.1); INSERT INTO a VALUES (0.25);"
       "INSERT INTO a VALUES (1.0000001); SELECT AVG(s), SUM(s) FROM a WHERE s < 0.2",
       "0.1|0.1"},
      {"SELECT AVG(s) FROM a WHERE s > 0.2", "0.62500005"},
  });
}

TEST_F(SqlValues, AYearHasFourDigits) {
  Check({
      {"CREATE TABLE d (d DATE, t DATETIME); INSERT INTO d VALUES ('26-03-01', NULL)",
       "error 30051"},
      {"INSERT INTO d VALUES (NULL, '126-03-01 10:00:00')", "error 30051"},
      {"INSERT INTO d VALUES ('0026-03-01', '2026-3-1'); SELECT * FROM d", "0026-03-01|2026-03-01"},
  });
}

TEST_F(SqlValues, TextsMayHaveAnyLetterWhereverTheyStand) {
  Check({
      {"CREATE TABLE d (d DATE); INSERT INTO d VALUES ('2026-03-01');"
       "SELECT TOSTRING(d, 'DD.MM.YYYY г.') FROM d",
       "01.03.2026 г."},
      {"SELECT TODATE('01.03.2026 г.', 'DD.MM.YYYY г.') FROM d", "2026-03-01"},
      {"SELECT * FROM d PASSWORD 'Łódź'", "2026-03-01"},
      {"SELECT * FROM \"Łódź\"", "error 10303"},
      {"CREATE TABLE \"Łódź\" (id INTEGER)", "error 30248"},
  });
}

TEST_F(SqlValues, AStatementHasOneNow) {
  std::string script = "CREATE TABLE t (id INTEGER, d DATETIME);";
  for (int i = 0; i < 300; ++i) script += "INSERT INTO t (id) VALUES (" + std::to_string(i) + ");";
  RunSQL(script);
  EXPECT_EQ(RunSQL("UPDATE t SET d = NOW; SELECT COUNT(DISTINCT d) FROM t"), "1");
  EXPECT_EQ(RunSQL("SELECT COUNT(*) FROM t a, t b WHERE NOW <> (SELECT MAX(NOW) FROM one)"), "0");
}

TEST_F(SqlValues, TruthValuesCanStandInFront) {
  for (const bool isPaid : {true, false}) {
    Processor.Params.Clear();
    AddParameter("paid").SetAsBoolean(isPaid);
    Check({
        {"CREATE TABLE IF NOT EXISTS t (id INTEGER, paid LOGICAL); TRUNCATE TABLE t;"
         "INSERT INTO t VALUES (1, TRUE); INSERT INTO t VALUES (0, FALSE)",
         "2 rows"},
        {"SELECT id FROM t WHERE :paid IS NULL OR paid = :paid", isPaid ? "1" : "0"},
        {"SELECT id FROM t WHERE (:paid IS NOT NULL) AND (:paid) = paid", isPaid ? "1" : "0"},
        {"SELECT id FROM t WHERE TRUE = paid OR FALSE IN (TRUE, TRUE)", "1"},
        {"SELECT id FROM t WHERE TRUE <> paid", "0"},
        {"SELECT id FROM t WHERE :paid IS NOT TRUE OR :paid", "1; 0"},
        {"SELECT id FROM t WHERE FALSE OR (TRUE) AND NOT FALSE = paid", "1"},
    });
  }
  Processor.Params.Clear();
  AddParameter("paid").Clear(BaseType::Logical);
  EXPECT_EQ(RunSQL("SELECT id FROM t WHERE :paid IS NULL OR paid = :paid"), "1; 0");
}

// No DELETE or UPDATE changes records that nobody named.
TEST_F(SqlValues, ConditionsThatMeanSomethingElseAreRefused) {
  AddParameter("days").SetAsString("14");
  AddParameter("pieces").SetAsInteger(5);
  AddParameter("today").SetAsString("2025-02-15");
  Check({
      {"CREATE TABLE o (id INTEGER, status VARCHAR(9), entered DATE, moment DATETIME, began TIME, "
       "code INTEGER);"
       "INSERT INTO o VALUES (1, 'open', '2025-01-31', '2025-01-31 10:00', '05:00', 20250131);"
       "INSERT INTO o VALUES (2, 'status', '2025-02-01', '2025-02-01 10:00', '06:00', 20250201);"
       "CREATE TABLE other (name VARCHAR(9), sent DATE); INSERT INTO other VALUES ('status', NULL)",
       "3 rows"},
      // A text in double quotes instead of a column.
      {"DELETE FROM o WHERE \"status\" <> 'open'", "error 30066"},
      {"UPDATE o SET id = 3 WHERE \"Status\" IS NOT NULL", "error 30066"},
      {"SELECT id FROM o WHERE id = 1 OR NOT (UPPER(\"status\") = 'OPEN')", "error 30066"},
      {"DELETE FROM o WHERE \"id\" NOT IN (SELECT id FROM o WHERE id = 1)", "error 30066"},
      {"DELETE FROM o WHERE id NOT IN (SELECT \"id\" FROM o WHERE id = 1)", "error 30066"},
      {"DELETE FROM o WHERE id NOT IN (SELECT MIN(\"id\") FROM o GROUP BY status)", "error 30066"},
      {"SELECT id FROM o WHERE id = (SELECT COUNT(\"id\") FROM o)", "2"},
      {"DELETE FROM o WHERE NOT EXISTS (SELECT \"id\" FROM o b WHERE b.id = o.id)", "0 rows"},
      {"SELECT id FROM o WHERE status IN (SELECT name FROM other UNION SELECT \"code\" FROM o)",
       "2"},
      {"SELECT o.id FROM o, other WHERE \"name\" <> 'open'", "error 30066"},
      {"DELETE FROM o WHERE id < \"code\"", "error 30066"},
      {"DELETE FROM o WHERE id <> \"code\"", "error 30066"},
      {"DELETE FROM o WHERE NOT \"code\" < id", "error 30066"},
      {"SELECT id FROM o WHERE status = \"code\" OR id = \"code\" OR id IN (\"code\", \"1\")", "1"},
      {"SELECT id FROM o WHERE status <> \"code\" AND id <> \"all\" AND id > \"1\"", "2"},
      {"SELECT id FROM o WHERE \"status\" = status", "2"},
      {"SELECT id FROM o WHERE status = \"status\" AND \"open\" <> \"all\"", "2"},
      {"UPDATE o SET \"status\" = TRIM(\"status\")", "error 30066"},
      {"UPDATE o SET o.\"status\" = 'no ' || \"code\"", "error 30066"},
      {"UPDATE o SET status = \"status\" || 1 WHERE id = 3", "0 rows"},
      {"UPDATE o SET \"status\" = \"code\" || code, \"code\" = UPPER(\"id\") WHERE id = 3",
       "0 rows"},
      {"UPDATE o SET \"status\" = \"status\" WHERE id = 2", "1 rows"},
      {"SELECT id FROM o WHERE 'status' <> 'open'", "1; 2"},
      {"DELETE FROM o WHERE \"moment\" <> \"entered\"", "error 30066"},
      {"DELETE FROM o WHERE \"status\" <> \"open\"", "error 30066"},
      {"UPDATE o SET id = 3 WHERE \"entered\" >= \"2025-02-01\"", "error 30066"},
      {"SELECT id FROM o WHERE \"entered\" >= \"2025-02-01\"", "error 30066"},
      {"DELETE FROM o WHERE id IN (SELECT id FROM o WHERE \"status\" <> \"open\")", "error 30066"},
      {"DELETE FROM o WHERE NOT EXISTS (SELECT * FROM other WHERE \"name\" = o.status)",
       "error 30066"},
      {"SELECT id FROM o WHERE NOT EXISTS (SELECT * FROM o b WHERE o.id = \"code\")",
       "error 30066"},
      {"SELECT id FROM o WHERE EXISTS (SELECT * FROM other WHERE name = \"x\" OR o.status = "
       "\"name\")",
       ""},
      {"DELETE FROM o WHERE status = \"code\" OR \"code\" = \"\" OR \"code\" = status", "0 rows"},
      // A column whose heading is a year.
      {"SELECT id, code AS [2024] FROM o WHERE code / 10000 > \"2024\" AND id > \"1\"",
       "2|20250201"},
      {"SELECT status, SUM(id) AS \"Sold\" FROM o GROUP BY status HAVING \"Sold\" > 9",
       "error 30066"},
      {"SELECT status AS \"All\" FROM o WHERE \"all\" = \"all\" OR status IN (\"all\", \"\")",
       "open; status"},
      // Texts that a form has put in double quotes.
      {"SELECT id FROM o WHERE \"Status\" = \"\" OR status = \"status\"", "2"},
      {"SELECT id FROM o WHERE \"id\" = \"status\" AND status = 'open' OR \"id\" = \"id\" AND id = "
       "2",
       "2"},
      {"SELECT id FROM o WHERE \"id\" <> \"all\" AND id = 1", "1"},
      {"SELECT o.id FROM o, o b WHERE o.id = b.id AND NOT (\"id\" = \"status\")", "1; 2"},
      // A number instead of a date.
      {"DELETE FROM o WHERE entered < 20250201", "error 30610"},
      {"DELETE FROM o WHERE 20250201 > moment", "error 30610"},
      {"SELECT id FROM o WHERE entered + 1 NOT BETWEEN 20250101 AND 20250131", "error 30610"},
      {"SELECT id FROM o WHERE entered IN (20250201)", "error 30610"},
      {"DELETE FROM o WHERE entered < 2025", "error 30610"},
      {"DELETE FROM o WHERE moment < NOW - 15/1440", "error 30051"},
      {"DELETE FROM o WHERE moment < NOW - 8 * 15/(24*60)", "error 30051"},
      {"DELETE FROM o WHERE moment < NOW - 90/60/24", "error 30051"},
      {"DELETE FROM o WHERE NOW - moment > 1/24*8", "error 30051"},
      {"SELECT id FROM o WHERE moment + 12/24.0 > '2025-02-01 20:00' AND id > 1/24", "2"},
      {"SELECT id FROM o WHERE entered + :pieces / 24 + 5/48 + 36/24 = '2025-02-01'", "1"},
      {"SELECT id FROM o WHERE began + 1/24 = '06:00'", "2"},
      {"SELECT id FROM o WHERE 2025-02-01 <> entered", "error 30051"},
      {"DELETE FROM o WHERE entered > 1/31/2025", "error 30051"},
      {"DELETE FROM o WHERE entered > 1/31/25", "error 30051"},
      {"UPDATE o SET entered = 2025/01/31", "error 30051"},
      {"SELECT id FROM o WHERE moment BETWEEN 1-2-2025 AND 28-2-2025", "error 30051"},
      {"SELECT id FROM o WHERE code > 1/31/2025 AND entered - 1/31/2025 < '2025-02-01'", "1"},
      {"SELECT id FROM o WHERE code < 20250201 OR began > 20250201", "1; 2"},
      {"SELECT id FROM o WHERE CAST(TOSTRING(entered, 'YYYYMMDD') AS INTEGER) = 20250201", "2"},
      {"SELECT id FROM o WHERE entered > 739283 - 30 - 7", "1; 2"},
      {"SELECT id FROM o WHERE entered < 739283 AND moment > 20250231", ""},
      {"SELECT id FROM o WHERE entered > 0 AND moment - entered + 2024 < 2025", "1; 2"},
      // A text instead of a number of days.
      {"SELECT id FROM o WHERE entered + :days < :today", "error 30124"},
      {"SELECT id FROM o WHERE :days + entered + 1 < :today", "error 30124"},
      {"SELECT id FROM o WHERE entered + CAST(:days AS INTEGER) < :today", "1"},
      {"SELECT entered || '14', entered + ' ' + :days, entered + status FROM o WHERE id = 1",
       "2025-01-3114|2025-01-31 14|2025-01-31open"},
  });
  EXPECT_EQ(RunSQL("DELETE FROM o WHERE \"status\" <> 'open'"), "error 30066");
  EXPECT_NE(Message().find("write [status] for the column"), std::string::npos) << Message();
}

TEST_F(SqlValues, AWrittenEmptyTextIsNullBehindEveryExpression) {
  AddParameter("empty").Clear(BaseType::String);
  AddParameter("none").Clear(BaseType::DateTime);
  Check({
      {"CREATE TABLE k (id INTEGER, words VARCHAR(9)); INSERT INTO k VALUES (1, 'a');"
       "INSERT INTO k VALUES (2, '  '); INSERT INTO k VALUES (3, NULL);"
       "SELECT id FROM k WHERE TRIM(words) = ''",
       "2; 3"},
      {"SELECT id FROM k WHERE '' <> TRIM(words)", "1"},
      {"SELECT id FROM k WHERE id * LENGTH(words) = NULL OR NULL <> UPPER(words)", "1; 2"},
      {"SELECT id FROM k WHERE :empty = '' OR words = :empty", "1; 2; 3"},
      {"SELECT id FROM k WHERE 'a' = '' OR words = 'a'", "1"},
      {"SELECT id FROM k WHERE words = :empty", "3"},
      {"DELETE FROM k WHERE TRIM(words) = :empty OR TRIM(words) <> :empty OR :empty = :empty",
       "0 rows"},
      {"DELETE FROM k WHERE CAST(NULL AS DATE) = :none OR :empty <> 'a' OR 'a' <> :empty",
       "0 rows"},
  });
}

TEST_F(SqlValues, TruthValuesCountInSums) {
  Check({
      {"CREATE TABLE s (id INTEGER, tv BOOLEAN, radio BOOLEAN, web BOOLEAN, fee MONEY);"
       "INSERT INTO s VALUES (1, TRUE, TRUE, FALSE, 2.5); INSERT INTO s VALUES (2, FALSE, FALSE, "
       "TRUE, 4);"
       "INSERT INTO s VALUES (3, TRUE, TRUE, TRUE, 1);"
       "SELECT id, tv + radio + web FROM s WHERE tv + radio + web >= 2",
       "1|2; 3|3"},
      {"SELECT id FROM (SELECT id, tv + radio + web AS media FROM s) m WHERE media = 1", "2"},
      {"SELECT SUM(tv + radio), SUM(tv * web), SUM(tv * fee) FROM s", "4|1|3.5"},
      {"SELECT id - tv, 1 - web, tv - radio - web, -tv + 1, -tv * 2 FROM s",
       "0|1|0|0|-2; 2|0|-1|1|0; 2|0|-1|0|-2"},
      {"UPDATE s SET tv = 1 - tv, radio = web * radio; SELECT tv, radio FROM s",
       "False|False; True|False; False|True"},
      {"SELECT tv + ' ' + web, tv || 1 FROM s WHERE id = 1", "False False|False1"},
  });
}

TEST_F(SqlValues, ResultsOfCaseDivideAlike) {
  Check({
      {"CREATE TABLE c (n INTEGER, ml INTEGER, s SINGLE, fee MONEY, t VARCHAR(5));"
       "INSERT INTO c VALUES (3, 4, 0.1, 7.5, '3'); INSERT INTO c VALUES (0, 4, 0.1, 7.5, 'x');"
       "SELECT CASE WHEN n = 0 THEN 0.5 ELSE n END / ml FROM c",
       "0.75; 0.125"},
      {"SELECT CASE n WHEN 0 THEN fee ELSE n END / ml, CASE n WHEN 3 THEN NULL ELSE fee END FROM c",
       "0.75|.; 1.875|7.5"},
      {"SELECT CASE WHEN n = 0 THEN 0.5 ELSE CAST(t AS INTEGER) END / ml FROM c", "0.75; 0.125"},
      {"SELECT CASE WHEN n = 0 THEN 1 ELSE n END / ml, CASE n WHEN 0 THEN t ELSE n END FROM c",
       "0|3; 0|x"},
      {"SELECT n FROM c WHERE CASE WHEN n = 0 THEN n ELSE s END = s", "3"},
  });
}

TEST_F(SqlValues, DistinctCountsEqualNumbersOfTwoTypesOnce) {
  Check({
      {"CREATE TABLE d (a SMALLINT, b LARGEINT, f FLOAT);"
       "INSERT INTO d VALUES (7, 7, 7); INSERT INTO d VALUES (8, 7, 7);"
       "INSERT INTO d VALUES (NULL, 7, -0.0); INSERT INTO d VALUES (7, 0, 0)",
       "4 rows"},
      {"SELECT COUNT(DISTINCT x), SUM(DISTINCT x), AVG(DISTINCT x) FROM "
       "(SELECT CASE WHEN a = 7 THEN a ELSE b END AS x FROM d) s",
       "1|7|7"},
      {"SELECT SUM(DISTINCT CASE WHEN a = 7 THEN a ELSE b END) FROM d", "7"},
      {"SELECT COUNT(DISTINCT CASE WHEN a = 8 THEN f ELSE b END) FROM d", "2"},
      {"SELECT COUNT(DISTINCT (a + b)), COUNT(DISTINCT f) FROM d", "3|2"},
  });
}

TEST_F(SqlValues, SumsOfFractionsDontDependOnTheOrderOfTheirRows) {
  Check({
      {"CREATE TABLE s (id INTEGER, f FLOAT, c CURRENCY);"
       "INSERT INTO s VALUES (1, 1e16, 0.1); INSERT INTO s VALUES (2, 1, 0.2);"
       "INSERT INTO s VALUES (3, -1e16, 0.3); INSERT INTO s VALUES (4, 1, -0.6);"
       "SELECT SUM(f), AVG(f), SUM(c) FROM s",
       "2|0.5|0"},
      {"SELECT id FROM s WHERE f = (SELECT SUM(f) FROM s) - 1", "2; 4"},
  });
}

TEST_F(SqlValues, BetweenMomentsLieDaysOrMilliseconds) {
  Check({
      {"CREATE TABLE m (a DATE, b DATE, s DATETIME, t TIME);"
       "INSERT INTO m VALUES ('2024-03-01', '2024-02-01', '2024-03-02 12:00:00', '23:30:00');"
       "SELECT a - b, s - a, a - s, t - t + 5, (a - b) / 7, b + (a - b) FROM m",
       "29|1.5|-1.5|5|4|2024-03-01"},
      {"SELECT a - 29, s - 1, s - t, t + 3600000, b + t FROM m",
       "2024-02-01|2024-03-01 12:00:00|2024-03-01 12:30:00|00:30:00|2024-02-01 23:30:00"},
      {"SELECT TODATE('05.03.2024', 'DD.MM.YYYY') - TODATE('01.03.2024', 'DD.MM.YYYY'),"
       "CURRENT_DATE + 7 - CURRENT_DATE FROM m",
       "4|7"},
      {"SELECT COUNT(*) FROM m WHERE a < CURRENT_DATE - 30 AND t + 3600000 = '00:30:00'", "1"},
      {"SELECT CASE WHEN a > b THEN a - b ELSE 0 END AS days INTO r FROM m; SELECT days + 1 FROM r",
       "30"},
      {"SELECT t - a FROM m", "error 30124"},
      {"INSERT INTO m (a) VALUES (CURRENT_TIME)", "error 30051"},
      {"INSERT INTO m (a) VALUES (20240301)", "error 30610"},
      {"SELECT 5 - a FROM m", "error 30123"},
      {"SELECT a + 3000000 FROM m", "error 30124"},
  });
}

// A night shift, an hour by day and by night, and one of 25 hours.
TEST_F(SqlValues, HoursAreWhatAClockShows) {
  Check({
      {"CREATE TABLE w (id INTEGER, came DATETIME, went DATETIME, began TIME, ended TIME, pause "
       "TIME);"
       "INSERT INTO w VALUES (1, '2026-03-01 22:00', '2026-03-02 06:00', '22:00', '06:00', "
       "'00:30');"
       "INSERT INTO w VALUES (2, '2026-03-01 08:01', '2026-03-01 09:01', '08:01', '09:01', "
       "'00:00');"
       "INSERT INTO w VALUES (3, '2026-03-01 23:31', '2026-03-02 00:31', '23:31', '00:31', "
       "'00:00');"
       "SELECT CAST(went - came AS TIME), CAST(ended - began AS TIME), ended - began - pause,"
       "TOSTRING(went - came, 'HH24:NN'), TOSTRING(ended - began, 'HH24:NN') FROM w",
       "08:00:00|08:00:00|07:30:00|08:00|08:00; 01:00:00|01:00:00|01:00:00|01:00|01:00; "
       "01:00:00|01:00:00|01:00:00|01:00|01:00"},
      {"UPDATE w SET pause = ended - began; SELECT id FROM w WHERE pause = '08:00' OR pause < "
       "'00:30'",
       "1"},
      {"ALTER TABLE w ADD (minutes INTEGER); UPDATE w SET minutes = (went - came) * 1440;"
       "SELECT minutes, CAST((went - came) * 1440 AS INTEGER) FROM w",
       "480|480; 60|60; 60|60"},
      {"SELECT COUNT(*) FROM (SELECT DISTINCT went - came AS h FROM w) d", "2"},
      {"SELECT CAST(went + 1 - came AS TIME) FROM w", "error 30610"},
      {"UPDATE w SET went = came + 1; SELECT CAST(went - came AS TIME) FROM w", "error 30610"},
      {"SELECT ended * 0.5, 1.5 * ended, ended / 2.5, ended * 2.0, ended * 2 FROM w WHERE id = 1",
       "03:00:00|09:00:00|02:24:00|12:00:00|12:00:00"},
      {"UPDATE w SET came = began", "error 30051"},
      {"SELECT id FROM w WHERE came > 0 AND came - 14 < '2026-02-16'", "1; 2; 3"},
      {"SELECT CASE WHEN id = 1 THEN 0 ELSE came END FROM w", "error 30610"},
  });
}

TEST_F(SqlValues, AmountsAreTheDecimalsThatTheyShow) {
  Check({
      {"CREATE TABLE a (v MONEY MINVALUE 0, s SINGLE, f FLOAT); INSERT INTO a VALUES (100.3, "
       "19.99, 0.1);"
       "UPDATE a SET v = v - 50.1; UPDATE a SET v = v - 50.2; SELECT v FROM a WHERE v = 0",
       "0"},
      {"UPDATE a SET v = s; SELECT v * 100 - 1999, CAST(v * 100 AS INTEGER), ROUND(2.5 * v * 100),"
       "ROUND(v * 2.5 * 100), v - s FROM a WHERE v = 19.99 AND 59.97 - 3 * v = 0 AND v * 1.5 - "
       "29.985 = 0",
       "0|1999|4998|4998|0"},
      {"SELECT COUNT(*) FROM a WHERE s = 19.99 OR s = v", "0"},
      {"INSERT INTO a VALUES (19.99, 0, 0.2); INSERT INTO a VALUES (19.99, 0, 0);"
       "SELECT SUM(v), AVG(v), SUM(v * 0.1) FROM a HAVING SUM(v) = 59.97 AND AVG(v) = 19.99 AND "
       "SUM(v * 0.1) = 5.997 AND SUM(f) > 0.3",
       "59.97|19.99|5.997"},
      // The same holds behind a CASE, a UNION, a derived table or a rounding.
      {"CREATE TABLE b (v MONEY, s SINGLE); INSERT INTO b VALUES (0.1, 1); INSERT INTO b VALUES "
       "(0.2, 1);"
       "SELECT SUM(x), SUM(y), SUM(z) FROM (SELECT v * 1.0 AS x, ROUND(v * 100) / 100.0 AS y, "
       "CASE WHEN v > 0 THEN v ELSE 0.5 END AS z FROM b) d HAVING SUM(x) = 0.3 AND SUM(y) = 0.3 "
       "AND SUM(z) = 0.3",
       "0.3|0.3|0.3"},
      {"SELECT SUM(x) FROM (SELECT v AS x FROM b UNION ALL SELECT s - 1.0 FROM b) d HAVING SUM(x) "
       "= 0.3",
       "0.3"},
      {"UPDATE b SET s = 0.19; SELECT v * 1.0 * s FROM b WHERE v * 1.0 * s = 0.019", "0.019"},
  });
}

TEST_F(SqlValues, AreClassedByAllTheirDigits) {
  Check({
      {"CREATE TABLE p (price MONEY, rate EXTENDED, pieces INTEGER);"
       "INSERT INTO p VALUES (999.99, 1.2, 2);"
       "SELECT FLOOR(price / 1000), CEIL(price / 1000), CAST(price / 1000 AS INTEGER), "
       "ROUND((price + 875) / 250 / 5), ROUND(price * 100), FLOOR((price + 0.01) / 1000) FROM p",
       "0|1|0|1|99999|1"},
      {"UPDATE p SET pieces = price / 1000", "error 30617"},
      {"UPDATE p SET price = 1000, pieces = price * 0.29 + 0.0029; SELECT pieces FROM p", "290"},
      // An amount is a short decimal in every type.
      {"SELECT price * rate / 100 FROM p WHERE price * rate / 100 = 12 AND -price * rate = -1200 "
       "AND ABS(price * rate / 100 - 12.7) = 0.7 AND ABS(0 - price * rate) / 1000 = 1.2",
       "12"},
      {"SELECT COUNT(*) FROM p WHERE price / 3 * rate / rate * 3 = price AND rate / 3 * 3 = rate",
       "1"},
  });
}

TEST_F(SqlValues, ASumThatHasBecomeNullStaysNull) {
  Check({
      {"CREATE TABLE i (net MONEY, freight MONEY, tax MONEY, oral FLOAT, written INTEGER, name "
       "VARCHAR(9));"
       "INSERT INTO i VALUES (100, NULL, 19, NULL, 7, NULL);"
       "SELECT net + freight + tax, net - freight + tax FROM i",
       ".|."},
      // At the start, NULL counts as nothing.
      {"SELECT freight + net + tax, freight - net + tax, oral + freight + tax FROM i",
       "119|-81|19"},
      {"SELECT (oral + written) / 2, (freight + written) / 2, (oral - written) / 2 FROM i",
       "3.5|3.5|-3.5"},
      {"SELECT 'a' + name + 'b', name + 'b', name + written + 1 FROM i", "ab|b|8"},
      {"UPDATE i SET tax = NULL; SELECT written + name + street FROM i, (SELECT 'Elm' AS street "
       "FROM i) s",
       "Elm"},
  });
}

TEST_F(SqlValues, WholeNumbersBesideFractionsKeepTheirDigits) {
  Check({
      {"CREATE TABLE n (id INTEGER, s SINGLE); INSERT INTO n VALUES (20000001, 0.1);"
       "SELECT id AS v FROM n UNION ALL SELECT s FROM n",
       "20000001; 0.1"},
      {"SELECT v FROM (SELECT id AS v FROM n) l FULL JOIN (SELECT s AS v FROM n) r USING (v)",
       "0.1; 20000001"},
      {"SELECT CASE WHEN s > 1 THEN s ELSE id END, CASE WHEN s IS NULL THEN 0 ELSE s END FROM n",
       "20000001|0.1"},
      {"CREATE TABLE l (v INTEGER DEFAULT 5 MINVALUE 2 MAXVALUE 300); ALTER TABLE l MODIFY (v "
       "VARCHAR(9))",
       "error 30265"},
      {"ALTER TABLE l MODIFY (v VARCHAR(9) NOMINVALUE NOMAXVALUE); INSERT INTO l (v) VALUES ('x');"
       "SELECT v FROM l",
       "x"},
  });
}

TEST_F(SqlValues, ASumWithoutItsDateIsNull) {
  Check({
      {"CREATE TABLE m (id INTEGER, d DATE, s DATETIME, t TIME, n INTEGER);"
       "INSERT INTO m VALUES (1, '2024-03-01', '2024-03-01', '10:00:00', 2);"
       "INSERT INTO m (id, t, n) VALUES (2, '10:00:00', 2);"
       "SELECT CAST(d + t AS DATE), d + t, s + t, d + n, d - n, NULL + t, d || t FROM m",
       "2024-03-01|2024-03-01 10:00:00|2024-03-01 10:00:00|2024-03-03|2024-02-28|.|"
       "2024-03-0110:00:00; .|.|.|.|.|.|10:00:00"},
      {"SELECT id FROM m WHERE d + t > '2024-01-01'", "1"},
      {"UPDATE m SET d = d + t; SELECT d FROM m", "2024-03-01; ."},
      {"SELECT CAST(t AS DATE) FROM m", "error 30051"},
  });
}

TEST_F(SqlValues, LengthCountsTheBytesOfWhatIsNoText) {
  Check(
      {{"CREATE TABLE p (g BLOB, b BYTES(5), m MEMO, w WIDEMEMO);"
        "INSERT INTO p VALUES (MIMETOBIN('iVBORw0KGgoAAAAN'), MIMETOBIN('QUFD'), 'abc', 'ab');"
        "SELECT LENGTH(g), LENGTH(b), LENGTH(m), LENGTH(w) FROM p",
        "12|5|3|2"}});
}

TEST_F(SqlValues, WordsAreNamesWhereTheyCanBeNothingElse) {
  Check({
      {"CREATE TABLE w ([Level] INTEGER, Log INTEGER, Count INTEGER, Year INTEGER);"
       "INSERT INTO w (Level, Log, Count, Year) VALUES (1, 2, 3, 4)",
       "1 rows"},
      {"SELECT [Level] AS Hour, Log AS Date, Count, Log Sum FROM w AS User WHERE User.Year = 4 AND "
       "Log + Count = 5 ORDER BY Hour",
       "1|2|3|2"},
      {"SELECT Log, COUNT(*), MAX (Count) AS First FROM w GROUP BY Log HAVING Log = 2", "2|1|3"},
      {"SELECT Log AS FROM w", "error 30162"},
  });
  EXPECT_EQ(Names("SELECT [Level] AS Hour, Log AS Order, Count AS From FROM w"), "Hour|Order|From");
  for (const char* script :
       {"SELECT Year FROM w", "SELECT MAX(Year) FROM w", "SELECT UPPER(Year) FROM w",
        "SELECT Log FROM w GROUP BY Year", "SELECT * FROM w JOIN w x USING (Year)",
        "SELECT CASE WHEN Log = 2 THEN Year END FROM w", "SELECT ROUND(Year) FROM w"}) {
    EXPECT_TRUE(RunSQL(script).starts_with("error"));
    EXPECT_NE(Message().find("written [Year]"), std::string::npos) << script << "\n" << Message();
  }
}

// Each query runs with an index and without one.
TEST_F(SqlValues, CaseIsThatOfAllLetters) {
  Check(
      {{"CREATE TABLE g (w WIDESTRING(20)); CREATE TABLE texts (w WIDEMEMO)", "0 rows"},
       {"SELECT COUNT(*) FROM one WHERE "
        "UPPER('ᾳ ґ ș ế ա ა ǆ 𐐨 ß ς') = 'ᾼ Ґ Ș Ế Ա Ა Ǆ 𐐀 ß Σ' AND "
        "LOWER('ᾼ Ґ Ș Ế Ա Ა Ǆ 𐐀 ẞ Σ İ') = 'ᾳ ґ ș ế ա ა ǆ 𐐨 ß σ i'",
        "1"}});
  const char* const words[] = {"Ελλάδα", "ΕΛΛΆΔΑ", "οδός",   "ΟΔΌΣ", "Țară", "țARĂ",
                               "ґанок",  "Ґанок",  "việt",   "VIỆT", "Հայ",  "ՀԱՅ",
                               "ışık",   "IŞIK",   "kiss",   "KISS", "kiſs", "𐐨a",
                               "𐐀A",     "москва", "МОСКВА", "ẞ",    "ß",    "Kelvin"};
  for (const std::string word : words) {
    RunSQL("INSERT INTO g VALUES ('" + word + "'); INSERT INTO texts VALUES ('" + word + "')");
  }
  for (int i = 0; i < 200; ++i) RunSQL("INSERT INTO g VALUES ('filler " + std::to_string(i) + "')");
  const auto findAll = [&] {
    std::string found;
    for (const std::string word : words) {
      const std::string text = "'" + word + "'";
      for (const std::string& condition :
           {"w IN (" + text + ")", "UPPER(w) = UPPER(" + text + ")",
            "LOWER(w) = LOWER(" + text + ")", "w BETWEEN " + text + " AND " + text,
            "UPPER(w) > UPPER(" + text + ")"}) {
        found += RunSQL("SELECT COUNT(*) FROM g WHERE " + condition) + " ";
      }
    }
    return found;
  };
  const std::string found = findAll();
  EXPECT_EQ(found.find("error"), std::string::npos) << Message();
  RunSQL("CREATE INDEX i ON g (w NOCASE)");
  EXPECT_EQ(findAll(), found);
  Check({
      {"SELECT COUNT(*) FROM g WHERE w IN ('ΕΛΛΆΔΑ')", "2"},
      {"SELECT COUNT(*) FROM texts WHERE w IN ('ΟΔΌΣ', 'Việt')", "4"},
      {"SELECT COUNT(*) FROM texts WHERE w IN ('ΟΔΌΣ', 'Việt', '1', '2', '3', '4', '5', '6')", "4"},
      {"SELECT CASE w WHEN 'ґАНОК' THEN 1 END FROM texts WHERE w LIKE '_анок'", "1; 1"},
      {"SELECT COUNT(*) FROM g a JOIN texts b ON UPPER(a.w) = UPPER(b.w) WHERE b.w = 'Țară'", "2"},
      {"SELECT COUNT(*) FROM (SELECT UPPER(w) AS u FROM texts GROUP BY u) x", "13"},
  });
}

// Files of older versions have indexes on wide text in another order.
TEST(OlderIndexes, HideNoRow) {
  TTestSQL sql;
  sql.RunSQL(
      "CREATE TABLE plain (id INTEGER, a WIDESTRING(20));"
      "CREATE TABLE sorted (id INTEGER, a WIDESTRING(20), UNIQUE INDEX i (a), INDEX k (a NOCASE))");
  TTestContext context;
  TKRVLocalCursor table(context.GetSession(), "sorted");
  table.Open();
  TKRVBaseIndexManager& indexes = *table.TableData()->Indexes;
  TKRVIndexDefs defs = indexes.Defs;
  for (TKRVIndexDef& def : defs) def.Columns[0].HasOlderOrder = true;
  indexes.SetDefs(defs);

  const char* const letters[] = {"a", "Z", "ș", "α", "Ά", "ґ", "я", "Є", "پ", "ی", "ก", "เ", "่"};
  std::minstd_rand random(1);
  const auto word = [&] {
    std::string text;
    for (auto count = 1 + random() % 3; count > 0; --count) text += letters[random() % 13];
    return "'" + text + "'";
  };
  for (int i = 0; i < 400; ++i) {
    const std::string row = " VALUES (" + std::to_string(i) + ", " + word() + ")";
    if (sql.RunSQL("INSERT INTO sorted" + row) == "1 rows") sql.RunSQL("INSERT INTO plain" + row);
  }
  ASSERT_NE(sql.RunSQL("SELECT COUNT(*) FROM plain"), "400") << "there were duplicates";
  for (int i = 0; i < 100; ++i) {
    const std::string a = word(), b = word();
    for (const std::string& query :
         {"SELECT id FROM T WHERE a = " + a, "SELECT id FROM T WHERE a IN (" + a + ", " + b + ")",
          "SELECT id FROM T WHERE a > " + a + " AND a <= " + b + " ORDER BY id",
          "SELECT TOP 3 a FROM T WHERE a < " + a + " ORDER BY a DESC",
          "SELECT MIN(a), MAX(a), COUNT(*) FROM T WHERE a BETWEEN " + a + " AND " + b}) {
      std::string plain = query, sorted = query;
      plain.replace(plain.find(" T "), 3, " plain ");
      sorted.replace(sorted.find(" T "), 3, " sorted ");
      ASSERT_EQ(sql.RunSQL(sorted), sql.RunSQL(plain)) << query;
    }
  }
  EXPECT_EQ(sql.RunSQL("DELETE FROM sorted WHERE a >= 'a'"),
            sql.RunSQL("DELETE FROM plain WHERE a >= 'a'"));
}

// Older versions have stored amounts as programs reckoned them, in doubles, and have keys of these.
TEST(OlderAmounts, AreTheDecimalsThatTheyShow) {
  TTestSQL sql;
  sql.RunSQL(
      "CREATE TABLE whole (id INTEGER, a LARGEINT, b LARGEINT);"
      "CREATE TABLE older (id INTEGER, a MONEY, b MONEY, INDEX i (a), INDEX k (b DESC, id))");
  TTestContext context;
  TKRVLocalCursor table(context.GetSession(), "older");
  table.Open();
  const CursorRecord record(table);
  std::minstd_rand random(1);
  for (int32_t id = 0; id < 300; ++id) {
    std::string row = std::to_string(id);
    table.InitRecord(record.Bytes());
    table.SetFieldData(0, reinterpret_cast<const std::byte*>(&id), record.Bytes());
    for (const size_t field : {1, 2}) {
      const int pieces = 1 + static_cast<int>(random() % 12),
                cents = static_cast<int>(random() % 9) * 11;
      const double reckoned = pieces * (cents / 100.0);
      table.SetFieldData(field, reinterpret_cast<const std::byte*>(&reckoned), record.Bytes());
      row += ", " + std::to_string(pieces * cents);
    }
    table.Add();
    ASSERT_EQ(table.StatusCode, csOk) << table.StatusText;
    sql.RunSQL("INSERT INTO whole VALUES (" + row + ")");
  }
  // Runs each condition once with whole cents, and once with the amounts in question.
  const auto compare = [&](std::string query, int cents) {
    std::string whole = query;
    const auto replace = [](std::string& text, std::string_view mark, const std::string& by) {
      for (size_t at = 0; (at = text.find(mark, at)) != std::string::npos; at += by.size())
        text.replace(at, mark.size(), by);
    };
    replace(whole, " T ", " whole ");
    replace(whole, "$", std::to_string(cents));
    replace(query, " T ", " older ");
    replace(query, "$", "(" + std::to_string(cents) + " * 0.01)");
    const std::string wanted = sql.RunSQL(whole);
    ASSERT_FALSE(wanted.starts_with("error")) << whole;
    ASSERT_EQ(sql.RunSQL(query), wanted) << query;
  };
  const auto ask = [&] {
    for (int i = 0; i < 60; ++i) {
      const int cents = static_cast<int>(random() % 12 * (random() % 9)) * 11;
      for (const char* const query :
           {"SELECT id FROM T WHERE a = $ ORDER BY id", "SELECT id FROM T WHERE b > $ ORDER BY id",
            "SELECT COUNT(*) FROM T WHERE a < $", "SELECT COUNT(*) FROM T WHERE b <= $",
            "SELECT id FROM T WHERE b IN ($, 0) AND id < 200 ORDER BY id",
            "SELECT id FROM T WHERE b = $ AND id > 150 ORDER BY id",
            "SELECT MIN(id) FROM T WHERE b = $", "SELECT MAX(id) FROM T WHERE b = $",
            "SELECT id FROM T WHERE a BETWEEN $ AND $ ORDER BY id"})
        compare(query, cents);
    }
    for (const char* const query :
         {"SELECT id FROM T WHERE a = b ORDER BY id",
          "SELECT COUNT(*) FROM T x INNER JOIN T y ON x.a = y.b",
          "SELECT COUNT(*) FROM T x INNER JOIN T y ON x.a < y.b",
          "SELECT COUNT(*) FROM (SELECT DISTINCT a FROM T ) x",
          "SELECT COUNT(*) FROM (SELECT a FROM T UNION SELECT b FROM T ) x",
          "SELECT COUNT(*) AS c FROM T GROUP BY a",
          "SELECT id FROM (SELECT TOP 80 b, id FROM T ORDER BY b DESC, id) x",
          "SELECT id FROM (SELECT TOP 220 b, id FROM T ORDER BY b, id DESC) x",
          "SELECT TOP 9 id FROM T WHERE b = 0 ORDER BY id DESC",
          "SELECT id FROM T WHERE a IN (SELECT b FROM T )"})
      compare(query, 0);
  };
  ask();
  EXPECT_EQ(sql.RunSQL("DELETE FROM older WHERE id < 50; UPDATE older SET a = b WHERE id < 90"),
            "90 rows");
  sql.RunSQL("DELETE FROM whole WHERE id < 50; UPDATE whole SET a = b WHERE id < 90");
  ask();

  // Ranges of an amount and a further column.
  table.SetIndexName("k");
  const CursorRecord key(table);
  table.InitRecord(key.Bytes());
  for (int32_t id = 90; id < 300; ++id) {
    const double amount =
        std::stod(sql.RunSQL("SELECT b FROM older WHERE id = " + std::to_string(id)));
    table.SetFieldData(0, reinterpret_cast<const std::byte*>(&id), key.Bytes());
    table.SetFieldData(2, reinterpret_cast<const std::byte*>(&amount), key.Bytes());
    table.SetRange({.Key = key.Bytes()}, {.Key = key.Bytes()});
    ASSERT_EQ(table.GetRecordCount(), 1) << id;
  }
}

// A unique index of an older version may have two amounts that differ by their traces of rounding
// only.
TEST(OlderAmounts, StayInUniqueIndexes) {
  TTestSQL sql;
  sql.RunSQL("CREATE TABLE older (a MONEY UNIQUE, id INTEGER)");
  TTestContext context;
  {
    TKRVLocalCursor table(context.GetSession(), "older");
    table.Open();
    const CursorRecord record(table);
    for (const double amount : {3.3, 3 * 1.1}) {
      table.InitRecord(record.Bytes());
      table.SetFieldData(0, reinterpret_cast<const std::byte*>(&amount), record.Bytes());
      table.Add();
      ASSERT_EQ(table.StatusCode, csOk) << table.StatusText;
    }
  }
  EXPECT_EQ(sql.RunSQL("SELECT a FROM older WHERE a = 3.3"), "3.3; 3.3");
  EXPECT_EQ(sql.RunSQL("ALTER TABLE older ADD (c INTEGER); SELECT a FROM older WHERE a = 3.3"),
            "3.3; 3.3");
  EXPECT_EQ(sql.RunSQL("DELETE FROM older WHERE a = 3.3"), "2 rows");
}

// A program may have one FLOAT for an amount, another program one beside it.
TEST(OlderAmounts, AreFoundAmongFractions) {
  TTestSQL sql;
  sql.RunSQL(
      "CREATE TABLE t (id INTEGER, f FLOAT, INDEX i (f)); INSERT INTO t VALUES (1, 3.3);"
      "INSERT INTO t VALUES (2, 3 * 1.1); INSERT INTO t VALUES (3, 3.3001);"
      "INSERT INTO t VALUES (4, NULL)");
  const std::string amount = "CAST(3.3 AS MONEY)";
  EXPECT_EQ(sql.RunSQL("SELECT id FROM t WHERE f = " + amount + " ORDER BY id"), "1; 2");
  EXPECT_EQ(sql.RunSQL("SELECT id FROM t WHERE f > " + amount), "3");
  EXPECT_EQ(sql.RunSQL("SELECT id FROM t WHERE f <= " + amount + " ORDER BY id"), "1; 2");
  EXPECT_EQ(sql.RunSQL("SELECT COUNT(*) FROM t WHERE f < " + amount), "0");
}

}  // namespace
}  // namespace krv
