// SQL texts as data sets, on the tables of this process.

#include "query.h"

#include <gtest/gtest.h>

#include "engine_error.h"
#include "expect_error.h"
#include "table.h"

namespace krv {
namespace {

class QueryTest : public testing::Test {
 protected:
  void SetUp() override {
    query.SetInMemory(true);
    Run("CREATE TABLE cities (id INTEGER PRIMARY KEY, name VARCHAR(20));"
        "CREATE TABLE people (name VARCHAR(20), city INTEGER, notes MEMO);"
        "INSERT INTO cities (id, name) VALUES (1, 'Ulm'); INSERT INTO cities (id, name) VALUES (2, "
        "'Bern');"
        "INSERT INTO people (name, city) VALUES ('Anna', 1); INSERT INTO people (name, city) "
        "VALUES ('Bert', 2);"
        "INSERT INTO people (name, city) VALUES ('Carl', 1);");
  }
  void TearDown() override { Run("DROP TABLE people; DROP TABLE cities;"); }

  void Run(std::string_view sql) {
    query.SetSQL(sql);
    query.ExecSQL();
  }
  static std::string Show(TDataSet& rows) {
    std::string text;
    for (rows.First(); !rows.Eof(); rows.Next()) {
      for (const auto& field : rows.Fields()) text += field->AsString() + " ";
      text += "| ";
    }
    return text;
  }

  TKRVQuery query;
};

TEST_F(QueryTest, ShowsRowsAndCountsChanges) {
  EXPECT_EQ(query.RowsAffected(), 5);
  query.SetSQL("SELECT name FROM people ORDER BY name DESC");
  query.Open();
  EXPECT_EQ(Show(query), "Carl | Bert | Anna | ");
  EXPECT_EQ(query.GetRecordCount(), 3);
  query.SetRecNo(2);
  EXPECT_EQ(query.FieldByName("name").AsString(), "Bert");
  query.Next();
  EXPECT_EQ(query.GetRecNo(), 3);
  EXPECT_THROW(query.Edit(), EDatabaseError) << "the rows are a copy";
  query.SetFilter("name <> 'Bert'");
  query.SetFiltered(true);
  EXPECT_EQ(Show(query), "Carl | Anna | ");
  query.SetFiltered(false);

  Run("UPDATE people SET city = 1");
  EXPECT_EQ(query.RowsAffected(), 3);
  EXPECT_FALSE(query.Run());
  EXPECT_KRV_ERROR(query.Open(), 20001, "Error creating table handle");
  query.SetSQL("");
  EXPECT_KRV_ERROR(query.Open(), 20034, "No SQL statement available");
  query.SetSQL("X");
  EXPECT_KRV_ERROR(query.ExecSQL(), 30142, "No SQL statement available");
  query.SetSQL("SELECT COUNT(*) AS n FROM people; ");
  EXPECT_TRUE(query.Run());
  EXPECT_EQ(query.FieldByName("n").AsInteger(), 3);
}

TEST_F(QueryTest, TakesParameters) {
  query.SetSQL("SELECT name FROM people WHERE city = :City AND name > :name ORDER BY name");
  ASSERT_EQ(query.Params.size(), 2u);
  EXPECT_KRV_ERROR(query.Open(), 20271, "Parameter \"City\" is of an unknown data type");
  TKRVVariant value;
  value.SetAsInteger(1);
  query.Params.ParamByName("CITY").SetValue(value);
  value = TKRVVariant();
  value.SetAsString("Anna");
  query.Params.ParamByName("Name").SetValue(value);
  query.Open();
  EXPECT_EQ(Show(query), "Carl | ");
  query.SetSQL("SELECT name FROM people WHERE city = :City");
  EXPECT_FALSE(query.Active());
  query.Open();
  EXPECT_EQ(Show(query), "Anna | Carl | ") << "the value stays";

  query.SetSQL("SELECT name FROM people WHERE city = :City AND name <> ?");
  query.Params.ParamByName("Param1").SetValue(value);
  query.Open();
  EXPECT_EQ(Show(query), "Carl | ") << "each has its own";

  query.Close();
  query.Params.ParamByName("City").SetValue(nullptr);
  query.Open();
  EXPECT_EQ(Show(query), "") << "nobody without a city";
}

// A program may keep a query, and read its rows to the end for each question.
TEST_F(QueryTest, OpensAnewWhenItIsAskedAgain) {
  const std::string sql = "SELECT name FROM people WHERE city = :city ORDER BY name";
  const auto ask = [&](int city) {
    query.SetSQL(sql);
    query.Params[0].SetValue(city);
    query.Open();
  };
  ask(1);
  EXPECT_EQ(Show(query), "Anna | Carl | ");
  query.Open();
  EXPECT_TRUE(query.Eof()) << "asked for nothing";
  ask(1);
  EXPECT_EQ(Show(query), "Anna | Carl | ");
  query.SetSQL(sql);
  query.Open();
  EXPECT_EQ(Show(query), "Anna | Carl | ");
  ask(2);
  EXPECT_EQ(Show(query), "Bert | ");
  query.Params[0] = {.Name = "city", .Value = TKRVVariant(1)};
  query.Open();
  EXPECT_EQ(Show(query), "Anna | Carl | ") << "there is no master for it";
  query.Params.clear();
  query.Open();
  EXPECT_EQ(Show(query), "Anna | Carl | ") << "it is open";
  query.Close();
}

TEST_F(QueryTest, StaysPreparedForTheNextRun) {
  query.SetSQL("INSERT INTO cities VALUES (:id, 'new')");
  query.SetPrepared(true);
  TKRVVariant id;
  for (const int number : {3, 4, 4, 5}) {
    id.SetAsInteger(number);
    query.Params[0].SetValue(id);
    try {
      query.ExecSQL();
    } catch (const EKRVEngineError& error) {
      EXPECT_EQ(error.ErrorCode, -8) << "the key is taken";
    }
    EXPECT_TRUE(query.Prepared());
  }
  TKRVTable cities;
  cities.SetInMemory(true);
  cities.SetTableName("cities");
  EXPECT_ANY_THROW(cities.RenameTable("towns")) << "it is open";
  query.UnPrepare();
  cities.Open();
  EXPECT_EQ(cities.GetRecordCount(), 5);
  cities.Close();

  query.SetSQL("SELECT name FROM cities WHERE id = :id");
  query.SetPrepared(true);
  for (const char* name : {"Ulm | ", "Bern | "}) {
    id.SetAsInteger(name[0] == 'U' ? 1 : 2);
    query.Params[0].SetValue(id);
    query.Open();
    EXPECT_EQ(Show(query), name);
    query.Close();
  }
}

TEST_F(QueryTest, RemembersWhatWasDone) {
  Run("CREATE TABLE counted (id AUTOINC, name VARCHAR(9)); INSERT INTO counted (name) VALUES "
      "('a')");
  query.SetSQL("SELECT LASTAUTOINC(counted MEMORY, id) AS n FROM cities WHERE id = 1");
  query.Open();
  EXPECT_EQ(Show(query), "1 | ");
  query.SetSQL("DELETE FROM counted; INSERT INTO counted (name) VALUES ('b'); DELETE FROM nothing");
  EXPECT_ANY_THROW(query.ExecSQL());
  EXPECT_EQ(query.RowsAffected(), 2) << "of what was completed";
  Run("DROP TABLE counted");
}

TEST_F(QueryTest, FollowsItsMaster) {
  TKRVTable cities;
  cities.SetInMemory(true);
  cities.SetTableName("cities");
  cities.Open();
  TDataSource source;
  source.SetDataSet(&cities);
  query.SetDataSource(&source);
  query.SetSQL("SELECT name FROM people WHERE city = :id");
  query.Open();
  EXPECT_EQ(Show(query), "Anna | Carl | ");
  cities.Next();
  EXPECT_EQ(Show(query), "Bert | ");
  query.SetDataSource(nullptr);
  query.Close();
}

TEST_F(QueryTest, EditsALiveResult) {
  query.RequestLive = true;
  query.SetSQL("SELECT * FROM people WHERE city = 1");
  query.Open();
  ASSERT_TRUE(query.GetCanModify());
  query.Edit();
  query.FieldByName("name").SetAsString("Anne");
  query.FieldByName("notes").SetAsString("long");
  query.SetSQL("SELECT name, notes FROM people ORDER BY name");  // as a click on a title does
  query.Open();
  EXPECT_EQ(Show(query), "Anne long | Bert  | Carl  | ");

  query.Close();
  query.SetSQL("SELECT name AS city, city AS name FROM people WHERE city = 2");
  query.Open();
  EXPECT_TRUE(query.GetCanModify());
  query.SetFilter("city = 'Bert'");
  query.SetFiltered(true);
  EXPECT_EQ(Show(query), "Bert 2 | ") << "a filter means the fields that it filters";
  query.SetFilter("people.city = 2 AND people.name = 'Bert'");
  EXPECT_EQ(Show(query), "Bert 2 | ") << "and behind a table's name those of the table";
}

TEST_F(QueryTest, EditsAllColumnsOfOneTable) {
  query.RequestLive = true;
  const auto isLive = [&](const char* sql) {
    query.SetSQL(sql);
    query.Open();
    return query.GetCanModify();
  };
  EXPECT_FALSE(isLive("SELECT p.*, name AS again FROM people p"));
  EXPECT_FALSE(isLive("SELECT p.* FROM people p JOIN cities c ON p.city = c.id"));
  EXPECT_THROW(isLive("SELECT q.* FROM people p"), EKRVException);
  ASSERT_TRUE(isLive("SELECT p.* FROM people p WHERE p.city = 2"));
  query.Edit();
  query.FieldByName("name").SetAsString("Berta");
  query.Post();
  query.SetSQL("SELECT name FROM people WHERE city = 2");
  query.Open();
  EXPECT_EQ(Show(query), "Berta | ");

  Run("CREATE TABLE orders (id AUTOINC PRIMARY KEY, total INTEGER)");
  query.AddDataField({.Name = "id", .DataType = ftInteger});
  EXPECT_TRUE(isLive("SELECT o.* FROM orders o")) << "with the fields that a copy has";
  Run("DROP TABLE orders");
}

TEST_F(QueryTest, RefreshesACopyByRunningAgain) {
  query.SetSQL("SELECT COUNT(*) AS n FROM people");
  query.Open();
  TKRVQuery other;
  other.SetInMemory(true);
  other.SetSQL("DELETE FROM people WHERE name = 'Bert'");
  other.ExecSQL();
  EXPECT_EQ(query.FieldByName("n").AsInteger(), 3);
  query.Refresh();
  EXPECT_EQ(query.FieldByName("n").AsInteger(), 2);
  int rows = 0;
  query.AfterOpen = [&](TDataSet& self) {
    for (; !self.Eof(); self.Next()) ++rows;
  };
  query.Next();
  query.Refresh();
  EXPECT_EQ(rows, 1) << "also after a loop that has ended";
}

// A list shows the records that the user edits in a dialog, and is read anew then.
TEST_F(QueryTest, ABookmarkLeadsToTheRowThatWasEdited) {
  Run("CREATE TABLE tasks (id INTEGER, title VARCHAR(9), state INTEGER)");
  for (const char* task : {"1, 'paint', 1", "2, 'clean', 2", "3, 'cook', 1", "4, 'buy', 2"})
    Run("INSERT INTO tasks VALUES (" + std::string(task) + ")");
  TKRVQuery list;
  list.SetInMemory(true);
  list.SetSQL("SELECT title, state, id FROM tasks ORDER BY title");
  const auto goBackAfter = [&](const char* change) {
    list.Open();
    EXPECT_TRUE(list.Locate("id", {TKRVVariant(2)}));
    const TBookmark mark = list.GetBookmark();
    Run(change);
    list.Refresh();
    list.GotoBookmark(mark);
  };
  goBackAfter("UPDATE tasks SET title = 'wash', state = 1 WHERE id = 2");
  EXPECT_EQ(list.FieldByName("title").AsString(), "wash");
  EXPECT_THROW(goBackAfter("DELETE FROM tasks WHERE id = 2"), EDatabaseError)
      << "others share its state alone";
  Run("CREATE TABLE grades (pupil INTEGER, lesson INTEGER, grade INTEGER)");
  for (const char* grade : {"1, 1, 5", "1, 2, 5", "2, 1, 5", "2, 2, 5"})
    Run("INSERT INTO grades VALUES (" + std::string(grade) + ")");
  list.SetSQL("SELECT * FROM grades ORDER BY pupil, lesson");
  list.Open();
  list.MoveBy(2);
  const TBookmark mark = list.GetBookmark();
  Run("UPDATE grades SET grade = 1 WHERE pupil = 2 AND lesson = 1");
  list.Refresh();
  list.GotoBookmark(mark);
  EXPECT_EQ(list.FieldByName("grade").AsInteger(), 1);
  list.SetFilter("pupil = 1");
  list.SetFiltered(true);
  list.Refresh();
  EXPECT_THROW(list.GotoBookmark(mark), EDatabaseError) << "of another pupil in the same lesson";
  EXPECT_EQ(list.GetRecordCount(), 2);
  list.SetFiltered(false);
  list.GotoBookmark(mark);
  EXPECT_EQ(list.FieldByName("pupil").AsInteger(), 2);
  list.SetSQL("SELECT pupil, grade FROM grades");
  list.Open();
  EXPECT_THROW(list.GotoBookmark(mark), EDatabaseError) << "of other columns";
  list.Close();
  Run("DROP TABLE tasks; DROP TABLE grades");
}

}  // namespace
}  // namespace krv
