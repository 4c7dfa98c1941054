// Random joins, ranges and first rows over tables with random indexes, beside sqlite3. The queries
// keep to what both dialects answer alike.

#include <gtest/gtest.h>
#include <sqlite3.h>

#include <algorithm>
#include <random>
#include <set>

#include "test_sql.h"

namespace krv {
namespace {

class RandomQueries : public testing::TestWithParam<unsigned>, protected TTestSQL {
 protected:
  static constexpr int kTables = 4;

  RandomQueries() { sqlite3_open(":memory:", &peer_); }
  ~RandomQueries() override { sqlite3_close(peer_); }

  int Below(int limit) { return static_cast<int>(random_() % static_cast<unsigned>(limit)); }
  std::string Number(int limit) { return std::to_string(Below(limit)); }
  std::string OneOf(std::initializer_list<std::string> words) {
    return words.begin()[Below(static_cast<int>(words.size()))];
  }

  std::string AskPeer(const std::string& script) {
    std::string rows;
    const auto add = [](void* text, int count, char** values, char**) {
      std::string& all = *static_cast<std::string*>(text);
      if (!all.empty()) all += "; ";
      for (int i = 0; i < count; ++i) all += (i ? "|" : "") + std::string(values[i] ?: ".");
      return 0;
    };
    EXPECT_EQ(sqlite3_exec(peer_, script.c_str(), add, &rows, nullptr), SQLITE_OK) << script;
    return rows;
  }

  void MakeTable(const std::string& name, int rows) {
    std::string script = "CREATE TABLE " + name + " (id INTEGER" + OneOf({" PRIMARY KEY", ""}) +
                         ", k " + OneOf({"INTEGER", "SMALLINT"}) + ", v INTEGER, s VARCHAR(4));";
    for (const char* columns : {"k", "v", "v DESC", "s", "k, v", "k DESC, id"}) {
      if (Below(3) > 0) continue;
      script +=
          "CREATE INDEX i" + std::to_string(++indexes_) + " ON " + name + " (" + columns + ");";
    }
    const auto orNull = [this](const std::string& value) { return Below(8) ? value : "NULL"; };
    for (int i = 0; i < rows; ++i) {
      script += "INSERT INTO " + name + " VALUES (" + std::to_string(i * 37 % 401) + ", " +
                orNull(Number(6)) + ", " + orNull(Number(200)) + ", " +
                orNull("'" + OneOf({"a", "ab", "b", "z"}) + OneOf({"", "a", "z"}) + "'") + ");";
    }
    AskPeer(script);
    ASSERT_EQ(RunSQL(script), std::to_string(rows) + " rows") << Message();
  }

  std::string Column(const std::string& table) { return table + OneOf({".id", ".k", ".v"}); }
  std::string Filter(const std::string& table) {
    return OneOf({Column(table) + OneOf({" = ", " < ", " >= "}) + Number(Below(2) ? 6 : 200),
                  table + ".k = " + Number(6), table + ".id = " + Number(401),
                  table + ".v BETWEEN " + Number(100) + " AND " + Number(200),
                  table + ".s LIKE '" + OneOf({"a%", "ab%", "z%", "a_", "zz%"}) + "'",
                  table + ".s < 'b'", Column(table) + " IS NULL"});
  }
  std::string Link(const std::string& a, const std::string& b) {
    const std::string column = Column(b);
    return OneOf(
        {a + ".id = " + column, a + ".v = " + b + ".id", a + ".id = 1 + " + column,
         "2 * " + a + ".v = 1 + " + column, a + ".v BETWEEN " + column + " AND 2 + " + column,
         a + ".s = " + b + ".s AND " + a + ".v = " + column,
         a + ".k = " + b + ".k AND " + a + ".v > " + b + ".v AND " + a + ".v < 9 + " + b + ".v",
         "(" + a + ".id = " + b + ".v OR " + a + ".v = " + b + ".id)"});
  }

  // An OR whose branches read several tables, and may have a part in common.
  std::string Alternatives(const std::string& a, const std::string& b) {
    const std::string common = OneOf({"", Filter(a) + " AND ", a + ".id = " + b + ".v AND "});
    std::string text;
    for (int i = 2 + Below(2); i > 0; --i) {
      text += common + Filter(a) + OneOf({"", " AND " + Filter(b), " AND " + Link(a, b)});
      if (i > 1) text += " OR ";
    }
    return "(" + text + ")";
  }

  // FROM and WHERE over tables called a, b, ...
  std::string Source(int count) {
    std::vector<std::string> names, conditions;
    for (int i = 0; i < count; ++i) names.emplace_back(1, static_cast<char>('a' + i));
    const auto table = [&](int i) { return "t" + Number(kTables) + " " + names[i]; };
    const auto link = [&](int i) {
      return Below(2) ? Link(names[i], names[Below(i)]) : Link(names[Below(i)], names[i]);
    };
    std::string text;
    if (Below(2)) {
      for (int i = 1; i < count; ++i) conditions.push_back(link(i));
      std::ranges::shuffle(names, random_);
      for (int i = 0; i < count; ++i) text += (i ? ", " : " FROM ") + table(i);
    } else {
      text = " FROM " + table(0);
      for (int i = 1; i < count; ++i) {
        text += OneOf({" INNER", " INNER", " LEFT", " LEFT", " RIGHT", " FULL"}) + " JOIN ";
        text += table(i) + " ON " + link(i);
      }
    }
    for (int i = Below(3); i > 0; --i) conditions.push_back(Filter(names[Below(count)]));
    if (Below(3) == 0) conditions.push_back(Alternatives(names[0], names[Below(count)]));
    for (size_t i = 0; i < conditions.size(); ++i)
      text += (i ? " AND " : " WHERE ") + conditions[i];
    return text;
  }

  static std::multiset<std::string> InAnyOrder(const std::string& rows) {
    std::multiset<std::string> set;
    for (size_t start = 0, end; start < rows.size(); start = end + 2) {
      end = std::min(rows.find("; ", start), rows.size());
      set.insert(rows.substr(start, end - start));
    }
    return set;
  }

 private:
  sqlite3* peer_ = nullptr;
  std::mt19937 random_{GetParam()};
  int indexes_ = 0;
};

TEST_P(RandomQueries, GiveTheRowsThatSqliteGives) {
  const int sizes[kTables] = {Below(6), 10 + Below(20), 100, 400};
  for (int i = 0; i < kTables; ++i) MakeTable("t" + std::to_string(i), sizes[i]);
  for (int i = 0; i < 60 && !HasFailure(); ++i) {
    const int count = 1 + Below(3);
    const std::string source = Source(count);
    const std::string last(1, static_cast<char>('a' + count - 1));
    const std::string columns = "a.id, a.k, a.v, " + last + ".id, " + last + ".s" + source;
    SCOPED_TRACE(source);
    EXPECT_EQ(InAnyOrder(RunSQL("SELECT " + columns)), InAnyOrder(AskPeer("SELECT " + columns)));
    for (const std::string& total :
         {std::string("COUNT(*)"), "MIN(a.v), MAX(" + Column("a") + ")"}) {
      EXPECT_EQ(RunSQL("SELECT " + total + source), AskPeer("SELECT " + total + source)) << total;
    }

    const std::string member = "SELECT COUNT(*) FROM t1 x WHERE x.id" + OneOf({"", " NOT"}) +
                               " IN (SELECT " + Column("a") + source + ")";
    const std::string groups =
        "SELECT a.k, COUNT(*), COUNT(DISTINCT a.v)" + source + " GROUP BY a.k";
    EXPECT_EQ(RunSQL(groups), AskPeer(groups + " ORDER BY 1"));
    // In sqlite3, a NULL among the values makes NOT IN unknown; here a NULL is a value like others.
    EXPECT_EQ(RunSQL(member),
              AskPeer(member + (member.find("NOT") == member.npos ? "" : " IS NOT 0")))
        << member;

    // The first rows are those of the whole result.
    const std::string order =
        " ORDER BY " + OneOf({"1", "2", "3", "5", "2, 3"}) + OneOf({"", " DESC"});
    const std::string top = std::to_string(1 + Below(Below(2) ? 5 : 90));
    const std::string whole = order + ", 1, 4";
    EXPECT_EQ(RunSQL("SELECT TOP " + top + " " + columns + whole),
              AskPeer("SELECT " + columns + whole + ", 2, 3, 5 LIMIT " + top))
        << top << whole;
    for (const std::string& loose : {std::string(), count == 1 ? order : ""}) {
      const std::string first = RunSQL("SELECT TOP " + top + " " + columns + loose);
      EXPECT_EQ(RunSQL("SELECT " + columns + loose).substr(0, first.size()), first) << top << loose;
    }
  }
}

TEST_P(RandomQueries, GiveWhatSqliteGivesInCorrelatedSubqueries) {
  const int sizes[kTables] = {Below(6), 30, 130, 150};
  for (int i = 0; i < kTables; ++i) MakeTable("t" + std::to_string(i), sizes[i]);
  const auto table = [&] {
    const std::string name = "t" + Number(kTables);
    return OneOf(
        {name, name, "(SELECT * FROM " + name + ")",
         "(SELECT id, k, 1 + v AS v, LOWER(s) AS s FROM " + name + " d WHERE " + Filter("d") + ")",
         "(SELECT v AS id, k, COUNT(*) AS v, s FROM " + name + " GROUP BY v, k, s)",
         "(SELECT DISTINCT k AS id, k AS k, v, s FROM " + name + ")",
         "(SELECT d.id, e.k, e.v, d.s FROM " + name + " d LEFT JOIN t1 e ON " + Link("d", "e") +
             ")"});
  };
  for (int i = 0; i < 40 && !HasFailure(); ++i) {
    const bool joins = Below(2);
    const auto any = [&] { return joins ? OneOf({"a", "b"}) : "a"; };
    std::string source = " FROM " + table() + " a";
    if (joins) source += OneOf({" JOIN ", " LEFT JOIN "}) + table() + " b ON " + Link("a", "b");
    const std::string filtered = "SELECT COUNT(*), MAX(a.v)" + source + " WHERE " + Filter(any());
    EXPECT_EQ(RunSQL(filtered), AskPeer(filtered)) << filtered;

    source += " WHERE " +
              OneOf({Link(any(), "x"), Link("x", any()), "UPPER(" + any() + ".s) = UPPER(x.s)"});
    if (Below(2)) source += " AND " + Filter(any());
    for (const std::string& query :
         {"SELECT x.id, (SELECT MAX(a.v)" + source + ") FROM t2 x ORDER BY 1",
          "SELECT x.id FROM t2 x WHERE x.k IS NOT NULL AND x.k IN (SELECT " + any() + ".k" +
              source + ") ORDER BY 1",
          "SELECT x.id, (SELECT COUNT(*)" + source + ") FROM t2 x ORDER BY 1",
          "SELECT x.id FROM t2 x WHERE EXISTS (SELECT *" + source + ") ORDER BY 1"}) {
      EXPECT_EQ(RunSQL(query), AskPeer(query)) << query << "\n" << Message();
    }
  }
}

TEST_P(RandomQueries, GiveWhatSqliteGivesInCorrelatedRanges) {
  const int sizes[kTables] = {Below(6), 30, 200, 400};
  for (int i = 0; i < kTables; ++i) MakeTable("t" + std::to_string(i), sizes[i]);
  const auto range = [&] {
    const std::string column = OneOf({"v", "id", "k", "s"});
    return OneOf({"a." + column + OneOf({" < ", " > ", " <= ", " >= "}) + "x." + column,
                  "a.v BETWEEN x.id AND x.id + " + Number(40), "a.k = x.k", Filter("a"),
                  "a.k > 0 AND 10 / a.k > " + Number(6)});
  };
  for (int i = 0; i < 60 && !HasFailure(); ++i) {
    const std::string table = "t" + Number(kTables);
    std::string source = " FROM " +
                         OneOf({table, table, "(SELECT * FROM " + table + " d WHERE k > 1)"}) +
                         " a WHERE " + range();
    for (int more = Below(3); more > 0; --more) source += " AND " + range();
    const std::string result = OneOf({"MIN(", "MAX("}) + "a." + OneOf({"v", "id", "k", "s"}) + ")";
    for (const std::string& query : {"SELECT x.id, (SELECT " + result + source +
                                         "), (SELECT COUNT(*)" + source + ") FROM t3 x ORDER BY 1",
                                     "SELECT x.id FROM t3 x WHERE" + OneOf({"", " NOT"}) +
                                         " EXISTS (SELECT *" + source + ") ORDER BY 1"}) {
      EXPECT_EQ(RunSQL(query), AskPeer(query)) << query << "\n" << Message();
    }
    // The first rows of an ordered derived table, in both directions.
    const std::string column = "a." + OneOf({"v", "id", "k"});
    const std::string count = Number(4), order = OneOf({" ORDER BY 1", " ORDER BY 1 DESC"});
    const auto firsts = [&](const std::string& top, const std::string& limit) {
      return "SELECT x.id, (SELECT SUM(q.c) FROM (SELECT " + top + column + " AS c" + source +
             order + limit + ") q) FROM t3 x ORDER BY 1";
    };
    const std::string query = firsts("TOP " + count + " ", "");
    EXPECT_EQ(RunSQL(query), AskPeer(firsts("", " LIMIT " + count))) << query << "\n" << Message();
  }
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomQueries, testing::Range(0u, 6u));

}  // namespace
}  // namespace krv
