// Records that are added and changed through a table, and handlers that take part.

#include <gtest/gtest.h>

#include "database_session.h"
#include "engine_error.h"
#include "expect_error.h"
#include "query.h"
#include "test_database.h"
#include "test_table.h"

namespace krv {
namespace {

TEST_F(TableTest, EditsRecords) {
  table.First();
  table.Edit();
  table.FieldByName("Name").SetAsString("Anne");
  table.Post();
  EXPECT_EQ(table.FieldByName("Name").AsString(), "Anne");
  table.Next();
  table.Delete();
  EXPECT_EQ(table.Names(), "Anne Carl Dora ");

  table.Append();
  EXPECT_THROW(table.Post(), EDatabaseError) << "Id must have a value";
  table.FieldByName("Id").SetAsInteger(1);
  try {
    table.Post();
    ADD_FAILURE() << "the key is taken";
  } catch (const EKRVEngineError& error) {
    EXPECT_EQ(error.ErrorCode, -8);
  }
  table.FieldByName("Id").SetAsInteger(5);
  table.Post();
  EXPECT_EQ(table.GetRecordCount(), 4);
}

TEST_F(TableTest, SurvivesHandlersThatEndTheOperation) {
  EXPECT_KRV_ERROR(table.Post(), 10030, "Dataset is not in insert or edit mode");
  table.BeforePost = [](TDataSet& self) { self.Cancel(); };
  table.Edit();
  EXPECT_KRV_ERROR(table.Post(), 10030, "Dataset is not in insert or edit mode");

  const TBookmark place = table.GetBookmark();
  EXPECT_KRV_ERROR(table.GotoBookmark(TBookmark(1)), 10037, "Nil pointer");
  const auto close = [](TDataSet& self) { self.Close(); };
  table.BeforePost = table.BeforeDelete = close;
  table.Edit();
  EXPECT_KRV_ERROR(table.Post(), 10029, "Dataset is not opened");
  EXPECT_KRV_ERROR(table.CompareBookmarks(place, place), 10063, "Nil pointer");
  table.Open();
  EXPECT_KRV_ERROR(table.Delete(), 10068, "Dataset is not opened");
  table.BeforeScroll = table.BeforeEdit = table.BeforeRefresh = close;
  for (const auto operation : {&TDataSet::First, &TDataSet::Next, &TDataSet::Insert,
                               &TDataSet::Edit, &TDataSet::Refresh}) {
    table.Open();
    EXPECT_THROW((table.*operation)(), EDatabaseError);
  }
}

// Such a handler takes back what it has added up when the record was stored.
TEST_F(TableTest, ShowsBeforeDeleteWhatIsStored) {
  int year = 0;
  table.BeforeDelete = [&](TDataSet& self) { year = self.FieldByName("Year").AsInteger(); };
  table.First();
  table.Edit();
  table.FieldByName("Year").SetAsInteger(2000);
  table.Delete();
  EXPECT_EQ(year, 1990);
  EXPECT_EQ(table.Names(), "Bert Carl Dora ");
}

TEST_F(TableTest, StaysOpenWhileItReadsARecord) {
  table.Close();
  table.AddCalculatedField({.Name = "Short", .DataType = ftString, .Size = 2});
  EXPECT_THROW(table.AddCalculatedField({.Name = "Long", .DataType = ftMemo}), EDatabaseError);
  int refused = 0;
  const auto tryAll = [&](TDataSet&) {
    const std::function<void()> operations[] = {
        [&] { table.Close(); },   [&] { table.Next(); },
        [&] { table.Delete(); },  [&] { table.Refresh(); },
        [&] { table.Append(); },  [&] { table.Locate("Id", {Number(1)}); },
        [&] { table.PSReset(); }, [&] { DefaultSession().FindDatabase("MEMORY")->Close(); },
        [&] { CloseAll(); }};
    for (const auto& operation : operations) {
      try {
        operation();
      } catch (const EDatabaseError&) {
        ++refused;
      }
    }
  };
  table.OnCalcFields = [&](TDataSet& self) {
    tryAll(self);
    table.FieldByName("Short").SetAsString(table.FieldByName("Name").AsString());
  };
  table.Open();
  EXPECT_EQ(refused, 9);
  EXPECT_EQ(table.FieldByName("Short").AsString(), "An");
  table.OnCalcFields = nullptr;

  refused = 0;
  table.SetOnFilterRecord([&](TDataSet& self, bool&) { tryAll(self); });
  table.SetFiltered(true);
  EXPECT_GE(refused, 9);
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");
}

TEST_F(TableTest, GivesTheNumberOfARefusedRecordToTheNextOne) {
  MemoryTable orders("Orders");
  orders.FieldDefs = {{.Name = "No", .DataType = ftAutoInc},
                      {.Name = "Who", .DataType = ftInteger}};
  orders.IndexDefs = {{.Name = "ByWho", .Fields = "Who", .Unique = true}};
  orders.CreateTable();
  orders.Open();
  orders.AppendRecord({TKRVVariant(), Number(1)});
  orders.Append();
  orders.FieldByName("Who").SetAsInteger(1);
  EXPECT_THROW(orders.Post(), EKRVEngineError);
  EXPECT_TRUE(orders.FieldByName("No").IsNull());
  orders.FieldByName("Who").SetAsInteger(2);
  orders.Post();
  EXPECT_EQ(orders.FieldByName("No").AsInteger(), 2);
  orders.DeleteTable();
}

TEST_F(TableTest, LetsBeforePostFillInWhatIsRequired) {
  table.FieldByName("Year").Required = true;
  table.BeforePost = [](TDataSet& self) {
    if (self.FieldByName("Name").AsString() == "Emil") self.FieldByName("Year").SetAsInteger(2000);
  };
  table.AppendRecord({5, "Emil"});
  EXPECT_EQ(table.FieldByName("Year").AsInteger(), 2000);
  EXPECT_THROW(table.AppendRecord({6, "Fritz"}), EDatabaseError);
}

TEST_F(TableTest, TakesListsOfPlainValues) {
  MemoryTable things("Things");
  things.FieldDefs = {{.Name = "Text", .DataType = ftString, .Size = 5},
                      {.Name = "Day", .DataType = ftDate},
                      {.Name = "Moment", .DataType = ftDateTime},
                      {.Name = "Number", .DataType = ftLargeint}};
  things.CreateTable();
  things.Open();
  const TDateTime noon{45000.5};
  const char* const nothing = nullptr;
  things.AppendRecord({'a', noon, noon, true});
  things.AppendRecord({nothing, nullptr, {}, 5u});
  EXPECT_TRUE(things.Fields()[0]->IsNull() && things.Fields()[1]->IsNull());
  EXPECT_KRV_ERROR(things.AppendRecord({"b", nullptr, nullptr, UINT64_MAX}), 30610, "");
  EXPECT_KRV_ERROR(things.AppendRecord({"b", nullptr, nullptr, 2.7}), 30617,
                   "2.7 is no whole number");
  ASSERT_TRUE(things.Locate("Moment", {noon}));
  std::string record;
  for (const auto& field : things.Fields()) record += field->AsString() + "|";
  EXPECT_EQ(record, "a|2023-03-15|2023-03-15 12:00:00|1|");
  things.DeleteTable();
}

TEST_F(TableTest, RefusesToWriteWhereItOnlyReads) {
  table.Edit();
  TField& notes = table.FieldByName("Notes");
  notes.SetAsString("kept");
  const auto stream = table.CreateBlobStream(notes, bmRead);
  const std::byte text[] = {std::byte{'x'}};
  EXPECT_KRV_ERROR(stream->Write(text), 10115, "Cannot write to read only stream");
  EXPECT_THROW(stream->SetSize(0), EKRVException);
  EXPECT_EQ(notes.AsString(), "kept");
}

TEST_F(TableTest, KeepsWhatAnOpenStreamHasWrittenWhenItMoves) {
  table.First();
  table.Edit();
  const auto stream = table.CreateBlobStream(table.FieldByName("Notes"), bmWrite);
  stream->Write(std::as_bytes(std::span("note", 4)));
  table.Next();
  table.Prior();
  EXPECT_EQ(table.FieldByName("Notes").AsString(), "note");
  EXPECT_KRV_ERROR(stream->Write(std::as_bytes(std::span("rest", 4))), 10153, "Cannot write: Post");
}

TEST_F(TableTest, IsSearchedWhileItIsEdited) {
  MemoryTable other("People");
  other.AddLookupField({.Name = "Again", .DataType = ftString, .Size = 9},
                       {"Id", &table, "Id", "Name"});
  table.First();
  table.Edit();
  table.FieldByName("Name").SetAsString("half");
  other.Open();
  other.Next();
  EXPECT_EQ(other.FieldByName("Again").AsString(), "Bert");
  EXPECT_EQ(table.State(), dsEdit) << "nothing is posted";
  table.Cancel();
}

TEST_F(TableTest, SaysWhoChangedTheMemoOfAnEditedRecord) {
  MemoryTable other("People");
  other.Open();
  const auto write = [](MemoryTable& people, const char* note) {
    people.Edit();
    people.FieldByName("Notes").SetAsString(note);
  };
  write(other, "old");
  other.Post();
  table.First();
  table.Edit();
  write(other, "new");
  other.Post();
  EXPECT_KRV_ERROR(table.FieldByName("Notes").AsString(), 20277,
                   "Error reading record - record was modified");
  table.Cancel();
  EXPECT_EQ(table.FieldByName("Notes").AsString(), "new");
}

// As where another desk saves a record, and this one draws it again.
TEST_F(TableTest, ShowsNoNewMemoBesideTheOldFieldsOfItsRecord) {
  struct Label : TDataLink {
    std::string shown;
    void RecordChanged(TField*) override { shown = DataSet()->FieldByName("Name").AsString(); }
  } label;
  TDataSource source;
  source.SetDataSet(&table);
  label.SetDataSource(&source);
  const auto change = [](const std::string& what) {
    TKRVQuery query;
    query.SetInMemory(true);
    query.SetSQL("UPDATE People SET " + what + " WHERE Id = 1");
    query.ExecSQL();
  };
  TField& notes = table.FieldByName("Notes");
  change("Notes = 'of Anna'");
  table.First();
  change("Year = 1900, Name = 'Anne'");
  EXPECT_EQ(notes.AsString(), "of Anna") << "its key and its memo are the same";
  change("Name = 'Berta', Notes = 'of Berta'");
  EXPECT_EQ(notes.AsString(), "of Berta");
  EXPECT_EQ(label.shown, "Berta");
  change("Notes = 'new'");
  EXPECT_EQ(notes.AsString(), "new") << "the other fields are as they were";

  // In the middle of a walk, a record that moves in the index doesn't take the program along.
  table.SetIndexName("ByYear");
  EXPECT_TRUE(table.Locate("Id", {TKRVVariant(1)}));
  change("Year = 2005, Notes = 'late'");
  EXPECT_EQ(notes.AsString(), "late");
  table.Next();
  EXPECT_EQ(table.FieldByName("Name").AsString(), "Bert");
}

// Another program has deleted the record, and its place has a new one. Without a key, nothing tells that from a change.
TEST_F(DatabaseTest, ShowsNoNoteOfAnotherRecordInATableWithoutAKey) {
  database.CreateDatabase();
  const auto run = [](const char* sql) {
    TKRVQuery query;
    query.SetDatabaseName("Company");
    query.SetSQL(sql);
    query.ExecSQL();
  };
  run("CREATE TABLE Notes (Name VARCHAR(20), City VARCHAR(20), Note MEMO);"
      "INSERT INTO Notes VALUES ('Anna', 'Oslo', 'of Anna')");
  TKRVTable table;
  table.SetDatabaseName("Company");
  table.SetTableName("Notes");
  table.Open();
  TField& note = table.FieldByName("Note");
  run("UPDATE Notes SET Note = 'new'");
  EXPECT_EQ(note.AsString(), "new");
  run("DELETE FROM Notes; INSERT INTO Notes VALUES ('Carl', 'Oslo', 'of Carl')");
  EXPECT_KRV_ERROR(note.AsString(), 20277, "Error reading record - record was modified");
  EXPECT_EQ(table.FieldByName("Name").AsString(), "Anna");
  EXPECT_THROW(table.Edit(), EKRVEngineError);
  table.Close();
  run("ALTER TABLE Notes ADD (Id AUTOINC)");
  table.Open();
  run("UPDATE Notes SET Name = 'Cara', City = 'Rome', Note = 'new'");
  EXPECT_EQ(table.FieldByName("Note").AsString(), "new")
      << "a number that is counted tells them apart";
  EXPECT_EQ(table.FieldByName("Name").AsString(), "Cara");
}

// Before the user has typed anything.
TEST_F(TableTest, RefusesToEditWhatAStatementHasChangedSince) {
  table.First();
  TKRVQuery query;
  query.SetInMemory(true);
  query.SetSQL("UPDATE People SET Year = 1900 WHERE Id = 1");
  query.ExecSQL();
  EXPECT_THROW(table.Edit(), EKRVEngineError);
  table.Refresh();
  table.Edit();
  EXPECT_EQ(table.FieldByName("Year").AsInteger(), 1900);
}

TEST_F(TableTest, LetsHandlersReplaceThemselves) {
  int calls = 0;
  const std::string large(100, 'x');  // the handler's own, which ends with it
  table.AfterScroll = [&calls, large](TDataSet& self) {
    self.AfterScroll = nullptr;
    calls += static_cast<int>(large.size());
  };
  table.First();
  table.Last();
  EXPECT_EQ(calls, 100);
}

TEST(EngineError, SaysWhatHappened) {
  EXPECT_STREQ(EKRVEngineError(-12, "").what(), "Korvel Engine Error # -12 Record is locked");
  EXPECT_STREQ(EKRVEngineError(-8, "too old").what(), "Korvel Engine Error # -8 too old");
  EXPECT_NO_THROW(CheckEngineResult(0, "fine"));
}

}  // namespace
}  // namespace krv
