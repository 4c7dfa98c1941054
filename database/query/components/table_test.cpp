// Tables as data sets: orders, fields, and other users at the same time.

#include <gtest/gtest.h>

#include "database_session.h"
#include "expect_error.h"
#include "query.h"
#include "test_table.h"

namespace krv {
namespace {

// Runs tables over the records that the fixture TableTest supplies, Anna, Bert, Carl and Dora in
// the order of their Ids, and compares what is shown as one string of names. Indexes, parameters
// and master links change that string, so a wrong order or a lost record is seen at once. After a
// refused call the tests often look again, because the table must be as it was before. Tests that
// need other columns create further tables in memory and delete them before they end.
TEST_F(TableTest, ShowsItsRecordsInTheOrderOfAnIndex) {
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");
  table.SetIndexName("ByYear");
  EXPECT_EQ(table.Names(), "Bert Anna Carl Dora ");
  table.SetIndexFieldNames("Id");
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");
  // No index serves an order by Name, so the call is refused and the order by Id stays in force.
  EXPECT_THROW(table.SetIndexFieldNames("Name"), EDatabaseError);
  EXPECT_EQ(table.IndexFieldNames(), "Id");
  EXPECT_EQ(table.GetRecordCount(), 4);
  table.Last();
  EXPECT_EQ(table.GetRecNo(), 4);
}

TEST_F(TableTest, SortsByTemporaryIndexes) {
  const TKRVIndexColumn byYear[] = {{.Name = "Year", .Descending = true}};
  table.SetIndexName(table.CreateTemporaryIndex(byYear));
  EXPECT_EQ(table.Names(), "Dora Anna Carl Bert ");
  EXPECT_EQ(table.GetIndexField(0).FieldName, "Year");
  EXPECT_THROW(table.GetIndexField(1), EDatabaseError);
  // This index takes effect at once and has one record for each key: Carl shares 1990 with Anna
  // and is left out, while the index above showed both.
  table.ActivateTemporaryIndex(byYear);
  EXPECT_EQ(table.Names(), "Dora Anna Bert ");
  table.PSReset();
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");
}

TEST_F(TableTest, KeepsAnOrderWhenItsIndexIsMissing) {
  table.SetIndexName("ByYear");
  EXPECT_KRV_ERROR(table.SetIndexName("None"), 10325, "Cannot find index None");
  EXPECT_EQ(table.Names(), "Bert Anna Carl Dora ");
  // An index needs a name as well as fields, and each half alone is refused with its own code.
  EXPECT_KRV_ERROR(table.AddIndex({.Fields = "Name"}), 20046, "Invalid index name");
  EXPECT_KRV_ERROR(table.AddIndex({.Name = "ByName"}), 20047, "Field '' not found");
  // This index is the order in force. Once it is gone, PSReset has to fall back to the order
  // without an index name.
  table.DeleteIndex("ByYear");
  table.PSReset();
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");
}

TEST_F(TableTest, IsTemporaryInTheTempDatabase) {
  MemoryTable scratch("Scratch");
  scratch.SetTemporary(true);
  scratch.FieldDefs = table.FieldDefs;
  scratch.CreateTable();
  scratch.Open();
  scratch.Add(1, "Emil", 2000);
  EXPECT_EQ(scratch.DatabaseName() + " " + scratch.Names(), "TEMP Emil ");
  // A table of the same name that isn't temporary is looked for in another database, so it doesn't
  // exist.
  EXPECT_FALSE(MemoryTable("Scratch").Exists());
  CloseAll();
  EXPECT_FALSE(scratch.Active() || table.Active());
}

TEST_F(TableTest, ServesAProvider) {
  MemoryTable closed("");
  closed.PSSetCommandText("People");
  EXPECT_EQ(closed.PSGetKeyFields(), "Id");
  EXPECT_EQ(closed.PSGetDefaultOrder()->Name, "Key");
  closed.SetIndexFieldNames("Year");
  EXPECT_EQ(closed.PSGetDefaultOrder()->Name, "ByYear");
  TParams year;
  // The parameter has no name, so it goes to the field of the current index, Year: 1990 leaves
  // Anna and Carl.
  year.emplace_back().SetValue(Number(1990));
  closed.PSSetParams(year);
  EXPECT_EQ(closed.Names(), "Anna Carl ");
  TParams named = year;
  named[0].Name = "Year";
  // A named parameter finds its field by that name. Neither order is by Year, so the restriction
  // must work without such an index and leave the chosen index name alone.
  for (const char* order : {"", "Key"}) {
    table.SetIndexName(order);
    table.PSSetParams(named);
    EXPECT_EQ(table.Names(), "Anna Carl ") << "without an index of the field";
    EXPECT_EQ(table.IndexName(), order);
  }
  EXPECT_EQ(closed.PSExecuteStatement("DELETE FROM `People` WHERE `Year` = ?", year), 2);
  // The statement deleted Anna and Carl. Without lifting the restriction to 1990, nothing would be
  // left to show.
  closed.PSSetParams({});
  EXPECT_EQ(closed.Names(), "Bert Dora ");

  EXPECT_FALSE(table.PSUpdateRecord(ukDelete, closed));
  table.OnUpdateRecord = [](TDataSet&, TUpdateKind, TUpdateAction& action) { action = uaApplied; };
  EXPECT_TRUE(table.PSUpdateRecord(ukDelete, closed));
}

TEST_F(TableTest, IsReadByAPreparedQuery) {
  TKRVQuery query;
  query.SetInMemory(true);
  // The table's name has to come from the outer FROM, past the one in the subquery, the word
  // MEMORY and the alias.
  query.PSSetCommandText(
      "SELECT Id, (SELECT MAX(Id) FROM People) m, Name FROM MEMORY People p "
      "WHERE Id = :Id ORDER BY p.Name DESC, 1");
  TDataSource master;
  master.SetDataSet(&table);
  // Nothing sets :Id here. It takes its value from the master's current record, which is Dora.
  query.SetDataSource(&master);
  query.SetPrepared(true);
  query.Open();
  EXPECT_EQ(query.FieldByName("Name").AsString(), "Dora");
  EXPECT_THROW(query.SetPrepared(true), EKRVException);
  EXPECT_EQ(query.PSGetTableName(), "People");
  // The 1 in ORDER BY stands for the first selected column, so it is reported as Id, and the alias
  // before Name is dropped.
  EXPECT_EQ(query.PSGetDefaultOrder()->Fields, "Name;Id");
  EXPECT_EQ(query.PSGetDefaultOrder()->DescFields, "Name");
  std::vector<TField*> masterFields, detailFields;
  query.GetDetailLinkFields(masterFields, detailFields);
  EXPECT_EQ(masterFields, std::vector{table.FindField("Id")});
  EXPECT_EQ(detailFields, std::vector{query.FindField("Id")});
  query.UnPrepare();
  EXPECT_FALSE(query.Active() || query.Prepared());
}

TEST_F(TableTest, KeepsItsDatabaseWhileItIsCopied) {
  int refused = 0;
  // Tries to close the database in the middle of the work. Each refusal is counted, so a count
  // above zero proves that the handler ran and that the database stayed open.
  const auto close = [&](TComponent&, int, bool&) {
    try {
      DefaultSession().FindDatabase("MEMORY")->Close();
    } catch (const EDatabaseError&) {
      ++refused;
    }
  };
  std::string log;
  MemoryTable copy("Copy");
  copy.OnImportProgress = copy.OnRestructureProgress = close;
  EXPECT_TRUE(copy.ImportTable(table, log)) << log;
  EXPECT_GT(refused, 0);
  // Starts again from zero, so that refusals during the import can't count for the restructuring.
  refused = 0;
  copy.UpdateDefs();
  EXPECT_TRUE(copy.RestructureTable(log)) << log;
  EXPECT_GT(refused, 0);
  copy.RestructureFieldDefs.Delete("Year");
  EXPECT_FALSE(copy.RestructureTable(log)) << "an index has the field";
  copy.Open();
  EXPECT_EQ(copy.Names(), "Anna Bert Carl Dora ");
  copy.DeleteTable();
}

TEST_F(TableTest, HasNoNamesThatCannotBeReached) {
  table.Close();
  std::string log;
  // A name of blanks alone is refused like an empty one.
  for (const char* name : {"", "  "}) {
    EXPECT_THROW(table.RenameTable(name), EKRVException);
    EXPECT_THROW(table.RenameField("Name", name), EKRVException);
    EXPECT_THROW(table.AddIndex({.Name = name, .Fields = "Year"}), EKRVException);
    EXPECT_THROW(table.CopyTable(name, "", {}, {}, log), EKRVException);
  }
  table.Open();
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");
}

TEST_F(TableTest, ShowsOnlyItsPersistentFields) {
  MemoryTable names("People");
  TField& name = names.AddDataField({.Name = "Name", .DataType = ftString, .Size = 20});
  names.SetIndexName("ByYear");
  names.Open();
  names.PSReset();
  EXPECT_EQ(name.AsString(), "Bert");
  // The index ByYear has Year first and Name second. Positions count the index's fields, not the
  // shown ones, so 0 fails for want of a Year field and 1 gives Name.
  EXPECT_EQ(&names.GetIndexField(1), &name);
  EXPECT_THROW(names.GetIndexField(0), EDatabaseError);
  EXPECT_EQ(names.PSGetKeyFields(), "Name");
  EXPECT_FALSE(names.PSGetDefaultOrder());
  names.Close();
  // The column Year holds numbers, so a persistent field that declares a date doesn't fit and the
  // table can't open.
  names.AddDataField({.Name = "Year", .DataType = ftDate});
  EXPECT_THROW(names.Open(), EDatabaseError);

  MemoryTable made("Made");
  // No FieldDefs are given, so CreateTable derives the column from the persistent field.
  made.AddDataField({.Name = "Day", .DataType = ftDate});
  made.CreateTable();
  made.Open();
  EXPECT_EQ(made.AdvFieldDefs[0].Declared, AdvancedType::Date);
  made.DeleteTable();
}

TEST_F(TableTest, FollowsItsMaster) {
  MemoryTable years("Years");
  years.FieldDefs = {{.Name = "Number", .DataType = ftInteger}};
  years.CreateTable();
  years.Open();
  for (int year : {1985, 1990}) {
    years.Append();
    years.FieldByName("Number").SetAsInteger(year);
    years.Post();
  }
  TDataSource source;
  table.SetIndexName("ByYear");
  Link(table, "Number", source, years);
  EXPECT_EQ(table.Names(), "Anna Carl ");
  // Names has left the table on Carl. A refresh that doesn't change the master's key must not send
  // it back to Anna.
  years.Refresh();
  EXPECT_EQ(table.FieldByName("Name").AsString(), "Carl") << "the master's key is the same";
  years.First();
  EXPECT_EQ(table.Names(), "Bert ");
  table.Append();
  // The new record takes the linked value from the master.
  EXPECT_EQ(table.FieldByName("Year").AsInteger(), 1985);
  table.FieldByName("Name").SetAsString("Emil");
  // Moving the master first posts the detail's pending record. That fails here, so the master must
  // not move, or the record would end up under another year.
  EXPECT_THROW(years.Next(), EDatabaseError) << "the new record has no Id";
  EXPECT_EQ(years.FieldByName("Number").AsInteger(), 1985) << "the master waits for it";
  table.FieldByName("Id").SetAsInteger(5);
  years.Next();
  years.First();
  EXPECT_EQ(table.Names(), "Bert Emil ");
  MemoryTable copy("Copy");
  // The import reads the records of one year, so the master can't move until it is done.
  copy.OnImportProgress = [&](TComponent&, int, bool&) {
    EXPECT_THROW(years.Next(), EDatabaseError);
    EXPECT_EQ(years.FieldByName("Number").AsInteger(), 1985);
  };
  std::string log;
  EXPECT_TRUE(copy.ImportTable(table, log)) << log;
  copy.DeleteTable();
  // The source already shows years itself, so the table would become its own master.
  EXPECT_THROW(years.SetMasterSource(&source), EDatabaseError);
  EXPECT_THROW(table.SetIndexName(""), EDatabaseError) << "all records would be shown";
  EXPECT_EQ(table.Names(), "Bert Emil ");
  table.SetMasterSource(nullptr);
  EXPECT_EQ(table.GetRecordCount(), 5);
  years.DeleteTable();
}

TEST_F(TableTest, ShowsNoDetailsOfAMasterWhoseTextTheyCannotHold) {
  MemoryTable words("Words");
  words.FieldDefs = {{.Name = "Word", .DataType = ftWideString, .Size = 50}};
  words.CreateTable();
  words.Open();
  for (const char* word : {"Anna", "Ωμέγα", "Anna, who has a longer name than all others"})
    words.AppendRecord({word});
  TDataSource source;
  table.AddIndex({.Name = "ByName", .Fields = "Name"});
  table.SetIndexName("ByName");
  Link(table, "Word", source, words);
  std::string counts;
  // Adds one digit for each word: 1 for Anna, then 0 for the Greek word and 0 for the long one,
  // neither an error nor all records.
  for (words.First(); !words.Eof(); words.Next()) counts += std::to_string(table.GetRecordCount());
  EXPECT_EQ(counts, "100");
  table.SetMasterSource(nullptr);
  words.DeleteTable();
}

}  // namespace
}  // namespace krv
