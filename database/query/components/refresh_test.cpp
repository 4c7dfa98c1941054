// A component keeps results that it has derived from its records, filters and indexes. When these
// change, it must show what a new component would show.

#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <thread>

#include "engine_error.h"
#include "expect_error.h"
#include "query.h"
#include "table.h"
#include "test_table.h"

namespace krv {
namespace {

// The tables are in memory, or in a file.
class Refresh : public testing::TestWithParam<const char*> {
 protected:
  void SetUp() override {
    if (GetParam() != std::string("MEMORY")) {
      file_ = std::filesystem::temp_directory_path() / ("refresh_" + std::to_string(getpid()));
      database_.SetDatabaseName(GetParam());
      database_.SetDatabaseFileName(file_);
      database_.CreateDatabase();
    }
    for (TKRVTable* each : {&table, &other}) {
      each->SetDatabaseName(GetParam());
      each->SetTableName("t");
    }
    Run("CREATE TABLE t (id INTEGER PRIMARY KEY, k INTEGER, due TIMESTAMP, INDEX byK (k));"
        "CREATE TABLE m (k INTEGER)");
    for (int id = 1; id <= 6; ++id)
      Run("INSERT INTO t (id, k) VALUES (" + std::to_string(id) + ", " + std::to_string(id / 2) +
          ")");
    table.Open();
  }
  void TearDown() override {
    table.Close();
    other.Close();
    Run("DROP TABLE t; DROP TABLE m");
    database_.Close();
    if (!file_.empty()) std::filesystem::remove(file_);
  }
  void Run(const std::string& sql) {
    TKRVQuery query;
    query.SetDatabaseName(GetParam());
    query.SetSQL(sql);
    query.ExecSQL();
  }
  static std::string Ids(TDataSet& set) {
    std::string ids;
    for (set.First(); !set.Eof(); set.Next()) ids += set.FieldByName("id").AsString();
    return ids;
  }
  static void GoTo(TDataSet& set, int id) { ASSERT_TRUE(set.Locate("id", {TKRVVariant(id)})); }

  TKRVTable table, other;

 private:
  std::string file_;
  TKRVDatabase database_;
};
INSTANTIATE_TEST_SUITE_P(Databases, Refresh, testing::Values("MEMORY", "File"),
                         [](const auto& test) { return std::string(test.param); });

// Delete removes the edited record or none, whatever others have done to that record.
TEST_P(Refresh, DeletingAnEditedRecordSparesItsNeighbours) {
  other.Open();
  int refused = 0;
  table.SetOnFilterRecord(
      [&](TDataSet& set, bool& accept) { accept = set.FieldByName("id").AsInteger() != refused; });
  table.SetFiltered(true);
  GoTo(table, 3);
  table.Edit();
  table.FieldByName("k").SetAsInteger(9);
  refused = 3;
  table.Delete();
  refused = 0;
  EXPECT_EQ(Ids(other), "12456") << "as without Edit, it goes though the filter would hide it now";

  const auto edit = [&](int id) {
    GoTo(table, id);
    GoTo(other, id);
    table.Edit();
    table.FieldByName("k").SetAsInteger(8);
  };
  edit(2);
  other.Delete();
  EXPECT_THROW(table.Delete(), EKRVEngineError);
  EXPECT_EQ(Ids(other), "1456");
  edit(4);
  other.Delete();
  other.AppendRecord({TKRVVariant(7), TKRVVariant(7)});  // perhaps in its place
  EXPECT_THROW(table.Delete(), EKRVEngineError);
  EXPECT_EQ(other.GetRecordCount(), 4);
  edit(5);
  other.Edit();
  other.FieldByName("k").SetAsInteger(0);
  other.Post();
  EXPECT_THROW(table.Delete(), EKRVEngineError);
  EXPECT_EQ(other.GetRecordCount(), 4);
  table.AfterCancel = [](TDataSet& set) { set.Refresh(); };
  edit(6);
  other.Delete();
  EXPECT_THROW(table.Delete(), EDatabaseError) << "the handler has gone to another one";
  EXPECT_EQ(other.GetRecordCount(), 3);
}

// Edit and Delete change the chosen record or, when another user has deleted it, none, whatever their handlers do.
TEST_P(Refresh, HandlersOfEditAndDeleteLeadToNoNeighbour) {
  const auto refresh = [](TDataSet& set) { set.Refresh(); };
  const auto find = [](TDataSet& set) {
    set.Locate("id", {TKRVVariant(1)});
    set.Locate("id", {TKRVVariant(2)});
  };
  const auto goBack = [](TDataSet& set) {
    const TBookmark place = set.GetBookmark();
    set.Locate("id", {TKRVVariant(1)});
    set.GotoBookmark(place);
  };
  const struct {
    const char* name;
    TDataSet::NotifyEvent before;
  } handlers[] = {
      {"none", {}}, {"refreshes", refresh}, {"finds it again", find}, {"goes back", goBack}};
  const struct {
    const char* sql;
    bool isThere;
  } changes[] = {
      {"UPDATE c SET k = 5 WHERE id = 2", true},
      {"DELETE FROM c WHERE id = 2", false},
      {"DELETE FROM c", false},
      {"DELETE FROM c WHERE id = 2; INSERT INTO c VALUES (4, 0)", false}};  // in its place
  for (const std::string key : {"INTEGER PRIMARY KEY", "AUTOINC", "INTEGER UNIQUE"})
    for (const auto& [sql, isThere] : changes)
      for (const auto& [name, before] : handlers)
        for (const auto operation : {&TDataSet::Edit, &TDataSet::Delete}) {
          SCOPED_TRACE(key + ", " + sql + ", BeforeEdit and BeforeDelete: " + name);
          Run("CREATE TABLE c (id " + key +
              ", k INTEGER); INSERT INTO c VALUES (1, 0);"
              "INSERT INTO c VALUES (2, 0); INSERT INTO c VALUES (3, 0)");
          TKRVTable chosen;
          chosen.SetDatabaseName(GetParam());
          chosen.SetTableName("c");
          chosen.Open();
          GoTo(chosen, 2);
          chosen.BeforeEdit = chosen.BeforeDelete = before;
          chosen.OnEditError =
              chosen.OnDeleteError = [](TDataSet& set, const std::exception&, TDataAction& action) {
                set.Refresh();
                action = daRetry;
              };
          Run(sql);
          other.Close();
          other.SetTableName("c");
          other.Open();
          const int64_t count = other.GetRecordCount();
          if (isThere) {
            (chosen.*operation)();
            EXPECT_EQ(chosen.FieldByName("id").AsInteger(), operation == &TDataSet::Edit ? 2 : 3);
          } else {
            EXPECT_THROW((chosen.*operation)(), EDatabaseError);
            EXPECT_EQ(chosen.State(), dsBrowse);
            EXPECT_EQ(other.GetRecordCount(), count);
          }
          chosen.Close();
          other.DeleteTable();
        }
}

// The user who edits the record would lose his changes.
TEST_P(Refresh, StatementsSpareARecordThatIsEdited) {
  table.Edit();
  table.FieldByName("k").SetAsInteger(9);
  for (const char* statement : {"UPDATE t SET k = 7 WHERE id = 1", "UPDATE t SET k = 7",
                                "DELETE FROM t WHERE id < 3", "DELETE FROM t"})
    EXPECT_THROW(Run(statement), EKRVEngineError) << statement;
  Run("UPDATE t SET k = 7 WHERE id = 2");
  table.Post();
  EXPECT_EQ(table.FieldByName("k").AsInteger(), 9);
  Run("DELETE FROM t WHERE k < 7");
  table.Refresh();
  EXPECT_EQ(Ids(table), "12");
}

TEST_P(Refresh, AsksFiltersAnewThatGoByMoreThanTheRecords) {
  std::string wanted = "1";
  table.SetOnFilterRecord([&](TDataSet& set, bool& accept) {
    accept = wanted.find(set.FieldByName("id").AsString()) != std::string::npos;
  });
  table.SetFiltered(true);
  const auto look = [&] {  // a grid asks for both
    return std::to_string(table.GetRecordCount()) + "/" + std::to_string(table.GetRecNo());
  };
  EXPECT_EQ(look(), "1/1");
  wanted = "345";
  table.Refresh();
  EXPECT_EQ(look(), "3/1");
  EXPECT_EQ(Ids(table), "345");
  table.SetOnFilterRecord({});

  Run("UPDATE t SET due = NOW");
  constexpr double kSoon = 0.2 / 86400;
  table.First();
  table.Edit();
  table.FieldByName("due").SetAsDateTime({table.FieldByName("due").AsDateTime().Days + kSoon});
  table.Post();
  table.SetFilter("due <= NOW");
  EXPECT_EQ(table.GetRecordCount(), 5);
  std::this_thread::sleep_for(std::chrono::milliseconds(250));
  table.Refresh();
  EXPECT_EQ(table.GetRecordCount(), 6);
}

TEST_P(Refresh, LiveQueriesFollowOtherTables) {
  for (const char* condition :
       {"k IN (SELECT k FROM m)", "NOT k NOT IN (SELECT k FROM m)", "k = (SELECT MAX(k) FROM m)",
        "EXISTS (SELECT * FROM m WHERE m.k = t.k)", "k = ANY (SELECT k FROM m GROUP BY k)",
        "k IN (SELECT d.k FROM (SELECT DISTINCT k FROM m) d)"}) {
    SCOPED_TRACE(condition);
    Run("DELETE FROM m; INSERT INTO m VALUES (1)");
    TKRVQuery live;
    live.SetDatabaseName(GetParam());
    live.RequestLive = true;
    live.SetSQL("SELECT * FROM t WHERE " + std::string(condition) + " ORDER BY k, id");
    live.Open();
    EXPECT_TRUE(live.GetCanModify());
    EXPECT_EQ(Ids(live), "23");
    live.GetRecordCount();
    Run("UPDATE m SET k = 2");
    live.Refresh();
    EXPECT_EQ(Ids(live), "45");
    Run("DROP INDEX t.byK; CREATE INDEX byK ON t (k)");  // by which it may be sorted
    live.Refresh();
    EXPECT_EQ(Ids(live), "45");
  }
}

TEST_P(Refresh, IndexesMayBeMadeAnew) {
  other.Open();
  table.SetIndexName("byK");
  other.DeleteIndex("byK");
  EXPECT_KRV_ERROR(table.Next(), 20018, "Index 'byK' was deleted");
  other.AddIndex({.Name = "byK", .Fields = "k", .DescFields = "k"});
  EXPECT_EQ(Ids(table), "645231");
  other.AddIndex({.Name = "byDue", .Fields = "due"});
  table.SetIndexName("byDue");
  table.SetIndexName("byK");

  // A range is one of certain fields.
  table.SetRangeStart();
  table.FieldByName("k").SetAsInteger(2);
  table.SetRangeEnd();
  table.FieldByName("k").SetAsInteger(1);
  table.ApplyRange();
  EXPECT_EQ(Ids(table), "4523");
  other.DeleteIndex("byK");
  other.AddIndex({.Name = "byK", .Fields = "k", .DescFields = "k"});
  EXPECT_EQ(Ids(table), "4523");
  other.DeleteIndex("byK");
  other.AddIndex({.Name = "byK", .Fields = "due;k"});
  EXPECT_THROW(table.First(), EKRVException);
  table.SetIndexName("byK");
  EXPECT_EQ(table.GetRecordCount(), 6);
}

TEST_P(Refresh, AnOrderByFieldsGoesOverToAnotherIndex) {
  Run("INSERT INTO m VALUES (2); INSERT INTO m VALUES (1)");
  TKRVTable master;
  master.SetDatabaseName(GetParam());
  master.SetTableName("m");
  master.Open();
  TDataSource source;
  table.SetIndexFieldNames("k");
  Link(table, "k", source, master);
  EXPECT_EQ(Ids(table), "45");
  Run("DROP INDEX t.byK; CREATE INDEX another ON t (k DESC)");
  EXPECT_KRV_ERROR(master.Next(), 20018, "Index 'byK' was deleted");
  table.Refresh();
  EXPECT_EQ(Ids(table), "23");
  master.First();
  EXPECT_EQ(Ids(table), "45");
  table.SetMasterSource(nullptr);
  Run("DROP INDEX t.another; CREATE INDEX another ON t (due); CREATE INDEX byK ON t (k)");
  table.Refresh();
  EXPECT_EQ(Ids(table), "123456");
}

// A provider's parameters may need another order than the one that was chosen.
TEST_P(Refresh, TheChosenOrderComesBackAfterParameters) {
  other.Open();
  other.AddIndex({.Name = "down", .Fields = "id", .DescFields = "id"});
  table.SetIndexName("down");
  TParams params;
  params.push_back({.Name = "k"});
  params[0].SetValue(TKRVVariant(1));
  table.PSSetParams(params);
  EXPECT_EQ(Ids(table), "32");
  table.CancelRange();
  table.SetIndexName("down");
  EXPECT_EQ(Ids(table), "654321");
}

TEST_P(Refresh, ARefusedRecordLeavesTheLastNumberOfItsConnection) {
  Run("CREATE TABLE c (n AUTOINC PRIMARY KEY, k INTEGER UNIQUE); INSERT INTO c (k) VALUES (7)");
  EXPECT_THROW(Run("INSERT INTO c (k) VALUES (7)"), EKRVEngineError);
  TKRVTable counted;
  counted.SetDatabaseName(GetParam());
  counted.SetTableName("c");
  counted.Open();
  EXPECT_EQ(counted.GetLastAutoincValue("n"), 1) << "another connection may draw 2";
  counted.DeleteTable();
}

TEST_P(Refresh, RepetitionsAreHiddenUntilAnotherOrderIsChosen) {
  const TKRVIndexColumn byK[] = {{.Name = "k"}};
  table.ActivateTemporaryIndex(byK);
  EXPECT_EQ(Ids(table), "1246");
  EXPECT_FALSE(table.Locate("id", {TKRVVariant(3)})) << "it is hidden behind 2";
  table.SetFilter("id = 3 OR id = 4");
  EXPECT_TRUE(table.FindFirst());
  EXPECT_EQ(table.FieldByName("id").AsInteger(), 4);
  EXPECT_FALSE(table.FindNext());
  table.SetIndexName("byK");  // by which it was sorted already
  EXPECT_EQ(Ids(table), "123456");
}

// Closing leaves nothing behind that the next opening stumbles over.
TEST_P(Refresh, OpensAgain) {
  const auto reopen = [&] {
    table.Close();
    table.Open();
    return Ids(table);
  };
  const TKRVIndexColumn byDue[] = {{.Name = "due"}};
  table.CreateTemporaryIndex(byDue);
  table.SetIndexFieldNames("due");
  EXPECT_EQ(reopen(), "123456");
  table.SetFilter("id > 2");
  table.SetFiltered(true);
  EXPECT_THROW(table.SetFilter("id >"), EKRVException);
  EXPECT_THROW(table.SetFilter("nothing = 1"), EKRVException);
  EXPECT_EQ(table.Filter(), "id > 2");
  EXPECT_EQ(Ids(table), "3456");
  EXPECT_EQ(reopen(), "3456");
  table.Close();
  table.SetTemporary(true);
  table.SetTemporary(false);
  EXPECT_EQ(table.DatabaseName(), GetParam());
  table.SetInMemory(true);
  table.SetInMemory(false);
  EXPECT_EQ(table.DatabaseName(), GetParam());
}

}  // namespace
}  // namespace krv
