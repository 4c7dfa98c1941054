// Tables as data sets, on the tables of this process.

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>

#include "database_session.h"
#include "engine_error.h"
#include "expect_error.h"
#include "query.h"
#include "table.h"

namespace krv {
namespace {

// Add stores one record through the fields Id, Name and Year. Names walks through the table and so
// shows what its order, filter, range and master let through.
class MemoryTable : public TKRVTable {
 public:
  explicit MemoryTable(std::string_view name) {
    SetInMemory(true);
    SetTableName(name);
  }

  void Add(int id, std::string_view name, int year) {
    Append();
    FieldByName("Id").SetAsInteger(id);
    FieldByName("Name").SetAsString(name);
    FieldByName("Year").SetAsInteger(year);
    TKRVTable::Post();
  }
  // This moves the table: it ends at Eof with the last record as the current one, on which some
  // tests rely. An empty name adds just the blank, so Carl, no name and Anna give two blanks in a
  // row.
  std::string Names() {
    std::string names;
    for (First(); !Eof(); Next()) names += FieldByName("Name").AsString() + " ";
    return names;
  }
};

// Before each test, People gets four records and stays open on the last one, Dora. In the order of
// the key they are Anna, Bert, Carl and Dora; by year and name they are Bert 1985, Anna 1990, Carl
// 1990 and Dora 2001. Other components with the name People work on the same table.
class TableTest : public testing::Test {
 protected:
  void SetUp() override {
    table.FieldDefs = {{.Name = "Id", .DataType = ftInteger, .Required = true},
                       {.Name = "Name", .DataType = ftString, .Size = 20},
                       {.Name = "Year", .DataType = ftSmallint},
                       {.Name = "Notes", .DataType = ftMemo}};
    table.IndexDefs = {{.Name = "Key", .Fields = "Id", .Primary = true},
                       {.Name = "ByYear", .Fields = "Year;Name"}};
    table.CreateTable();
    table.Open();
    table.Add(1, "Anna", 1990);
    table.Add(2, "Bert", 1985);
    table.Add(3, "Carl", 1990);
    table.Add(4, "Dora", 2001);
  }
  // A table in memory outlives its component, so it is deleted before the next test makes it
  // again.
  void TearDown() override { table.DeleteTable(); }

  MemoryTable table{"People"};
};

TEST_F(TableTest, ShowsItsRecordsInTheOrderOfAnIndex) {
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");
  table.SetIndexName("ByYear");
  EXPECT_EQ(table.Names(), "Bert Anna Carl Dora ");
  table.SetIndexFieldNames("Id");
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");
  // An index is chosen by the fields it begins with. ByYear contains Name but begins with Year, so
  // this is refused and the former choice, Id, stays.
  EXPECT_THROW(table.SetIndexFieldNames("Name"), EDatabaseError);
  EXPECT_EQ(table.IndexFieldNames(), "Id");
  EXPECT_EQ(table.GetRecordCount(), 4);
  table.Last();
  EXPECT_EQ(table.GetRecNo(), 4);
}

TKRVVariant Number(int number) {
  TKRVVariant value;
  value.SetAsInteger(number);
  return value;
}

TEST_F(TableTest, SortsByTemporaryIndexes) {
  const TKRVIndexColumn byYear[] = {{.Name = "Year", .Descending = true}};
  // Both records of 1990 are equal in this index. They keep the order Anna, Carl between 2001 and
  // 1985.
  table.SetIndexName(table.CreateTemporaryIndex(byYear));
  EXPECT_EQ(table.Names(), "Dora Anna Carl Bert ");
  EXPECT_EQ(table.GetIndexField(0).FieldName, "Year");
  EXPECT_THROW(table.GetIndexField(1), EDatabaseError);
  // Activated this way, the index shows one record for each year: Carl is missing because Anna
  // already stands for 1990.
  table.ActivateTemporaryIndex(byYear);
  EXPECT_EQ(table.Names(), "Dora Anna Bert ");
  // PSReset leaves the temporary index and goes back to the order of the key.
  table.PSReset();
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");
}

TEST_F(TableTest, LooksUpFieldsAndFiltersByTheLastAutoincValue) {
  MemoryTable orders("Orders");
  orders.FieldDefs = {{.Name = "No", .DataType = ftAutoInc},
                      {.Name = "Who", .DataType = ftInteger}};
  orders.CreateTable();
  // The lookup searches the value of Who in the Id of People and shows the Name it finds. The
  // value 9 has no match and gives an empty name.
  orders.AddLookupField({.Name = "Name", .DataType = ftString, .Size = 20},
                        {"Who", &table, "Id", "Name"});
  // Lookup fields must work without this setting too: when Who changes to 2 below, Name shows Bert
  // before anything is posted.
  orders.AutoCalcFields = false;
  orders.Open();
  for (const int who : {3, 9, 1}) orders.AppendRecord({TKRVVariant(), Number(who)});
  EXPECT_EQ(orders.Names(), "Carl  Anna ");
  orders.Edit();
  orders.FieldByName("Who").SetAsInteger(2);
  EXPECT_EQ(orders.FieldByName("Name").AsString(), "Bert");

  // The last number given is 3. That is the record whose Who has just become 2, so Bert is the one
  // name left.
  orders.SetFilter("[No] = LASTAUTOINC(Orders, [No])");
  orders.SetFiltered(true);
  EXPECT_EQ(orders.Names(), "Bert ");
  std::vector<std::byte> record(orders.GetRecordSize());
  EXPECT_TRUE(orders.GetCurrentRecord(record.data()));
  orders.DeleteTable();

  // The key 1 is taken. AppendRecord gives up its record when it fails and returns to browsing,
  // while a record refused by Post can still be corrected, as EditsRecords shows.
  EXPECT_THROW(table.AppendRecord({Number(1)}), EKRVEngineError);
  EXPECT_EQ(table.State(), dsBrowse);
}

TEST_F(TableTest, IsTemporaryInTheTempDatabase) {
  MemoryTable scratch("Scratch");
  // This moves the table to the database TEMP, although it was set up as a table in memory. A
  // component of the same name without the setting therefore doesn't find it.
  scratch.SetTemporary(true);
  scratch.FieldDefs = table.FieldDefs;
  scratch.CreateTable();
  scratch.Open();
  scratch.Add(1, "Emil", 2000);
  EXPECT_EQ(scratch.DatabaseName() + " " + scratch.Names(), "TEMP Emil ");
  EXPECT_FALSE(MemoryTable("Scratch").Exists());
  CloseAll();
  EXPECT_FALSE(scratch.Active() || table.Active());
}

TEST_F(TableTest, ServesAProvider) {
  MemoryTable closed("");
  // A command text may be just the name of a table, which the component then stands for.
  closed.PSSetCommandText("People");
  EXPECT_EQ(closed.PSGetKeyFields(), "Id");
  EXPECT_EQ(closed.PSGetDefaultOrder()->Name, "Key");
  // ByYear consists of Year and Name, but it begins with Year, and that is enough for it to be
  // chosen.
  closed.SetIndexFieldNames("Year");
  EXPECT_EQ(closed.PSGetDefaultOrder()->Name, "ByYear");
  TParams year;
  // A parameter without a name belongs to the first field of the chosen index, here Year, so 1990
  // leaves Anna and Carl.
  year.emplace_back().SetValue(Number(1990));
  closed.PSSetParams(year);
  EXPECT_EQ(closed.Names(), "Anna Carl ");
  // A parameter with a name is matched with the field of that name. This works while an index on
  // another field is in use, and it must leave the chosen order as it is.
  TParams named = year;
  named[0].Name = "Year";
  for (const char* order : {"", "Key"}) {
    table.SetIndexName(order);
    table.PSSetParams(named);
    EXPECT_EQ(table.Names(), "Anna Carl ") << "without an index of the field";
    EXPECT_EQ(table.IndexName(), order);
  }
  // The result is the number of records affected, here Anna and Carl. The question mark takes its
  // value by position.
  EXPECT_EQ(closed.PSExecuteStatement("DELETE FROM `People` WHERE `Year` = ?", year), 2);
  // An empty list takes the restriction away, so the two records that the deletion has left
  // appear.
  closed.PSSetParams({});
  EXPECT_EQ(closed.Names(), "Bert Dora ");

  // False tells the caller that the update has not been applied. A handler can take it over by
  // setting uaApplied, which turns the result into true.
  EXPECT_FALSE(table.PSUpdateRecord(ukDelete, closed));
  table.OnUpdateRecord = [](TDataSet&, TUpdateKind, TUpdateAction& action) { action = uaApplied; };
  EXPECT_TRUE(table.PSUpdateRecord(ukDelete, closed));
}

TEST_F(TableTest, IsReadByAPreparedQuery) {
  TKRVQuery query;
  query.SetInMemory(true);
  // In the order, p.Name loses its alias and 1 stands for the first column of the query. The
  // default order is therefore Name and Id, with Name descending.
  query.PSSetCommandText(
      "SELECT Id, (SELECT MAX(Id) FROM People) m, Name FROM MEMORY People p "
      "WHERE Id = :Id ORDER BY p.Name DESC, 1");
  TDataSource master;
  master.SetDataSet(&table);
  // The parameter Id takes its value from the master's field of the same name. SetUp leaves People
  // on Dora, so the query finds the record with Id 4.
  query.SetDataSource(&master);
  query.SetPrepared(true);
  query.Open();
  EXPECT_EQ(query.FieldByName("Name").AsString(), "Dora");
  EXPECT_THROW(query.SetPrepared(true), EKRVException);
  EXPECT_EQ(query.PSGetTableName(), "People");
  EXPECT_EQ(query.PSGetDefaultOrder()->Fields, "Name;Id");
  EXPECT_EQ(query.PSGetDefaultOrder()->DescFields, "Name");
  std::vector<TField*> masterFields, detailFields;
  // The link is derived from the condition: the parameter has the name of the master's field and
  // is compared with the query's own Id.
  query.GetDetailLinkFields(masterFields, detailFields);
  EXPECT_EQ(masterFields, std::vector{table.FindField("Id")});
  EXPECT_EQ(detailFields, std::vector{query.FindField("Id")});
  // Taking back the preparation must close the query as well.
  query.UnPrepare();
  EXPECT_FALSE(query.Active() || query.Prepared());
}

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
  // Error -8 stands for a key that is taken. The refused record stays in insert mode with its
  // values, so another Id is enough to store it. Four records less Bert and plus this one make
  // four again.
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
  // The handler ends the edit that Post is about to store, so Post has to look at the state again
  // after calling it.
  table.BeforePost = [](TDataSet& self) { self.Cancel(); };
  table.Edit();
  EXPECT_KRV_ERROR(table.Post(), 10030, "Dataset is not in insert or edit mode");

  const TBookmark place = table.GetBookmark();
  EXPECT_KRV_ERROR(table.GotoBookmark(TBookmark(1)), 10037, "Nil pointer");
  // Closing the table in a handler takes away the cursor that the operation was to go on with. The
  // operation must end in an error instead of using it.
  const auto close = [](TDataSet& self) { self.Close(); };
  table.BeforePost = table.BeforeDelete = close;
  table.Edit();
  EXPECT_KRV_ERROR(table.Post(), 10029, "Dataset is not opened");
  EXPECT_KRV_ERROR(table.CompareBookmarks(place, place), 10063, "Nil pointer");
  table.Open();
  EXPECT_KRV_ERROR(table.Delete(), 10068, "Dataset is not opened");
  table.BeforeScroll = table.BeforeEdit = table.BeforeRefresh = close;
  // Each round opens the table again, because a handler has closed it in the round before.
  for (const auto operation : {&TDataSet::First, &TDataSet::Next, &TDataSet::Insert,
                               &TDataSet::Edit, &TDataSet::Refresh}) {
    table.Open();
    EXPECT_THROW((table.*operation)(), EDatabaseError);
  }
}

TEST_F(TableTest, StaysOpenWhileItReadsARecord) {
  table.Close();
  // The size of 2 cuts Anna down to An. A memo is refused as a calculated field.
  table.AddCalculatedField({.Name = "Short", .DataType = ftString, .Size = 2});
  EXPECT_THROW(table.AddCalculatedField({.Name = "Long", .DataType = ftMemo}), EDatabaseError);
  int refused = 0;
  // These operations would move, change or close the table in the middle of reading a record, so
  // each must be refused with EDatabaseError. The last two try it indirectly, by closing the
  // database and by CloseAll.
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
  // Nine operations, each refused once, also mean that opening the table has calculated a single
  // record.
  EXPECT_EQ(refused, 9);
  EXPECT_EQ(table.FieldByName("Short").AsString(), "An");
  table.OnCalcFields = nullptr;

  refused = 0;
  // This handler leaves the answer as it gets it, so the records pass. It may run for several
  // records, hence at least nine refusals.
  table.SetOnFilterRecord([&](TDataSet& self, bool&) { tryAll(self); });
  table.SetFiltered(true);
  EXPECT_GE(refused, 9);
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");
}

TEST_F(TableTest, KeepsItsDatabaseWhileItIsCopied) {
  int refused = 0;
  // Closing the database would take the tables away from an import or a restructuring that is
  // under way, so it must be refused from within their progress events.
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
  refused = 0;
  copy.UpdateDefs();
  EXPECT_TRUE(copy.RestructureTable(log)) << log;
  EXPECT_GT(refused, 0);
  // The index ByYear still names this field, so the new structure cannot be made. The table must
  // keep its records and the result is false.
  copy.RestructureFieldDefs.Delete("Year");
  EXPECT_FALSE(copy.RestructureTable(log)) << "an index has the field";
  copy.Open();
  EXPECT_EQ(copy.Names(), "Anna Bert Carl Dora ");
  copy.DeleteTable();
}

TEST_F(TableTest, KeepsAnOrderWhenItsIndexIsMissing) {
  table.SetIndexName("ByYear");
  // An unknown index raises an error and leaves ByYear in use.
  EXPECT_KRV_ERROR(table.SetIndexName("None"), 10325, "Cannot find index None");
  EXPECT_EQ(table.Names(), "Bert Anna Carl Dora ");
  EXPECT_KRV_ERROR(table.AddIndex({.Fields = "Name"}), 20046, "Invalid index name");
  EXPECT_KRV_ERROR(table.AddIndex({.Name = "ByName"}), 20047, "Cannot find index field");
  // The index in use is deleted. After PSReset the table is read in the order of its key.
  table.DeleteIndex("ByYear");
  table.PSReset();
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");
}

TEST_F(TableTest, HasNoNamesThatCannotBeReached) {
  table.Close();
  std::string log;
  // Neither an empty name nor one of blanks is accepted for a table, a field, an index or a copy,
  // and the refusals leave the table unchanged.
  for (const char* name : {"", "  "}) {
    EXPECT_THROW(table.RenameTable(name), EKRVException);
    EXPECT_THROW(table.RenameField("Name", name), EKRVException);
    EXPECT_THROW(table.AddIndex({.Name = name, .Fields = "Year"}), EKRVException);
    EXPECT_THROW(table.CopyTable(name, "", {}, {}, log), EKRVException);
  }
  table.Open();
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
  // The first record has No 1. This one breaks the unique index on Who, so No goes back to null
  // and the number is not used up. Once Who is 2, the record gets No 2 and not 3.
  EXPECT_THROW(orders.Post(), EKRVEngineError);
  EXPECT_TRUE(orders.FieldByName("No").IsNull());
  orders.FieldByName("Who").SetAsInteger(2);
  orders.Post();
  EXPECT_EQ(orders.FieldByName("No").AsInteger(), 2);
  orders.DeleteTable();
}

TEST_F(TableTest, IsImportedWithTheColumnsThatItsPersistentFieldsLeaveOut) {
  MemoryTable names("People"), copy("Copy");
  // With one persistent field the component shows Name alone. The import must still read the
  // table's own columns and indexes: the copy can be ordered by ByYear, and its last record, Dora,
  // has the year 2001.
  names.AddDataField({.Name = "Name", .DataType = ftString, .Size = 20});
  names.Open();
  std::string log;
  EXPECT_TRUE(copy.ImportTable(names, log)) << log;
  copy.Open();
  copy.SetIndexName("ByYear");
  EXPECT_EQ(copy.Names(), "Bert Anna Carl Dora ");
  EXPECT_EQ(copy.FieldByName("Year").AsInteger(), 2001);
  copy.DeleteTable();
}

TEST_F(TableTest, ShowsOnlyItsPersistentFields) {
  MemoryTable names("People");
  TField& name = names.AddDataField({.Name = "Name", .DataType = ftString, .Size = 20});
  names.SetIndexName("ByYear");
  names.Open();
  names.PSReset();
  EXPECT_EQ(name.AsString(), "Bert");
  // The index consists of Year and Name, but there is a field for Name alone. Position 1 gives
  // that field, and position 0 has none to give.
  EXPECT_EQ(&names.GetIndexField(1), &name);
  EXPECT_THROW(names.GetIndexField(0), EDatabaseError);
  // The key is Id, which has no field here. The key fields are therefore taken from what there is,
  // and no default order can be offered.
  EXPECT_EQ(names.PSGetKeyFields(), "Name");
  EXPECT_FALSE(names.PSGetDefaultOrder());
  names.Close();
  // The column holds small integers and the field says date, so opening the table must fail.
  names.AddDataField({.Name = "Year", .DataType = ftDate});
  EXPECT_THROW(names.Open(), EDatabaseError);

  MemoryTable made("Made");
  // Without FieldDefs, the table is made from its persistent fields.
  made.AddDataField({.Name = "Day", .DataType = ftDate});
  made.CreateTable();
  made.Open();
  EXPECT_EQ(made.AdvFieldDefs[0].Declared, AdvancedType::Date);
  made.DeleteTable();
}

TEST_F(TableTest, StoresLargeObjects) {
  const std::string text(200000, 'n');
  TField& notes = table.FieldByName("Notes");
  table.First();
  EXPECT_TRUE(notes.IsNull());
  table.Edit();
  notes.SetAsString(text);
  table.Post();
  EXPECT_EQ(notes.AsString(), text);

  table.Edit();
  {
    // The braces end the stream before the field is looked at. Setting the size to 5 keeps the
    // first five letters.
    auto stream = table.CreateBlobStream(notes, bmReadWrite);
    stream->SetSize(5);
  }
  EXPECT_TRUE(notes.Modified);
  table.Post();
  EXPECT_EQ(notes.AsString(), "nnnnn");
  table.Edit();
  notes.Clear();
  // The stream must start from what this edit has left, not from the five letters in the table.
  // Cancel brings those back, as the size of 5 shows.
  EXPECT_EQ(table.CreateBlobStream(notes, bmReadWrite)->GetSize(), 0) << "emptied by this edit";
  table.Cancel();
  EXPECT_KRV_ERROR(table.CreateBlobStream(notes, bmWrite), 10111, "Dataset not in edit or insert");
  EXPECT_EQ(table.CreateBlobStream(notes, bmRead)->GetSize(), 5);
  // Read only mode is reported as such, with another number than a missing edit.
  table.ReadOnly = true;
  EXPECT_KRV_ERROR(table.CreateBlobStream(notes, bmWrite), 10107, "Dataset is in read only mode");
  EXPECT_THROW(table.Edit(), EDatabaseError);
}

TEST_F(TableTest, FiltersRecords) {
  // An incomplete expression is accepted while filtering is off and refused when it is switched
  // on. Filtered must then be false.
  table.SetFilter("[Year] = ");
  EXPECT_THROW(table.SetFiltered(true), std::exception);
  EXPECT_FALSE(table.Filtered()) << "all records are still there";
  table.SetFilter("[Year] = 1990");
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");
  table.SetFiltered(true);
  EXPECT_EQ(table.Names(), "Anna Carl ");
  // The text and the handler work together: the text leaves Anna and Carl, and the handler takes
  // Anna away.
  table.SetOnFilterRecord([&](TDataSet& self, bool& accept) {
    accept = self.FieldByName("Name").AsString() != "Anna";
  });
  EXPECT_EQ(table.Names(), "Carl ");
  table.SetFiltered(false);
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");

  table.First();
  // FindNext goes by the filter even while Filtered is false, so from Anna it skips Bert. When
  // nothing more matches, it returns false and stays on Carl.
  EXPECT_TRUE(table.FindNext());
  EXPECT_EQ(table.FieldByName("Name").AsString(), "Carl");
  EXPECT_FALSE(table.FindNext());
  EXPECT_EQ(table.FieldByName("Name").AsString(), "Carl");

  // Asking for the record number fails inside a filter handler. Unlike a faulty text, this leaves
  // the filter on, so reading and deleting fail too until it is switched off.
  table.SetOnFilterRecord([](TDataSet& self, bool& accept) { accept = self.GetRecNo() > 1; });
  EXPECT_THROW(table.SetFiltered(true), EDatabaseError);
  EXPECT_THROW(table.Names(), EDatabaseError) << "without an answer, all records would pass";
  EXPECT_THROW(table.Delete(), EDatabaseError);
  table.SetFiltered(false);
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");

  // The handler lets no record through, and the faulty text must be refused all the same. The
  // former text then stays in force.
  table.SetOnFilterRecord([](TDataSet&, bool& accept) { accept = false; });
  table.SetFiltered(true);
  EXPECT_THROW(table.SetFilter("[Year] = "), std::exception);
  EXPECT_EQ(table.Filter(), "[Year] = 1990") << "as before";
  table.SetOnFilterRecord({});
  EXPECT_EQ(table.Names(), "Anna Carl ");
}

TEST_F(TableTest, KeepsAllBytesOfALargeObject) {
  MemoryTable photos("Photos");
  photos.FieldDefs = {{.Name = "Photo", .DataType = ftBlob}, {.Name = "Note", .DataType = ftMemo}};
  photos.CreateTable();
  photos.Open();
  // The lengths are given because the values contain zeros, at which a plain literal would end. In
  // the text, ö and ß take two bytes each, which makes 7 for the word and 11 with the four bytes
  // after it.
  const std::string bytes("\x89PNG\0\0\x1a\0", 8), text("Größe\0\0a\0", 11);
  photos.AppendRecord({});
  photos.Edit();
  photos.FieldByName("Photo").SetAsString(bytes);
  photos.FieldByName("Note").SetAsString(text);
  photos.Post();
  EXPECT_EQ(photos.FieldByName("Photo").AsString(), bytes);
  EXPECT_EQ(photos.FieldByName("Note").AsString(), text);
  photos.DeleteTable();
}

// Whatever the column has, and whichever way the text takes.
TEST_F(TableTest, SpeaksUtf8) {
  MemoryTable people("Größen");
  // The size counts letters and not the bytes of UTF-8: Jürgen has six letters in seven bytes and
  // fits.
  people.FieldDefs = {{.Name = "Name", .DataType = ftString, .Size = 6, .Required = true},
                      {.Name = "Übername", .DataType = ftWideString, .Size = 6},
                      {.Name = "Notiz", .DataType = ftMemo},
                      {.Name = "Foto", .DataType = ftBlob}};
  people.IndexDefs = {{.Name = "Schlüssel", .Fields = "Name"}};
  people.AddCalculatedField({.Name = "Kürzel", .DataType = ftString, .Size = 3});
  people.OnCalcFields = [](TDataSet& self) {
    // The é takes one UTF-16 unit and the next character two, which fills the size of 3. The last
    // character is left out whole instead of being cut in half.
    self.FieldByName("kürzel").SetAsString("é\U0001F600\U0001F600");
  };
  people.CreateTable();
  people.Open();
  people.AppendRecord({"Jürgen", "Ωμέγα", "schön €", "Ω"});
  people.AppendRecord({"Žofie", "ß"});
  EXPECT_EQ(people.FieldByName("Kürzel").AsString(), "é\U0001F600") << "whole characters";

  // Names are found without regard to case beyond ASCII too: Ü stands for ü.
  people.SetIndexName("SCHLÜSSEL");
  people.First();
  const std::string texts[] = {"Jürgen", "Ωμέγα", "schön €", "Ω"};
  for (size_t i = 0; i < std::size(texts); ++i) EXPECT_EQ(people.Fields()[i]->AsString(), texts[i]);
  people.SetFilter("Name = 'jürgen' OR Übername = 'Ωμέγα'");
  people.SetFiltered(true);
  EXPECT_EQ(people.GetRecordCount(), 1);
  people.SetFiltered(false);
  EXPECT_TRUE(people.Locate("übername", {"Ωμέγα"}));
  // A STRING column cannot hold these letters. A search for them just finds nothing, while
  // assigning them to the field is an error.
  EXPECT_FALSE(people.Locate("Name", {"Ωμέγα"}));
  EXPECT_EQ(people.Lookup("Name", {"Jürgen"}, "Notiz")[0].GetAsString(), "schön €");
  people.SetRangeStart();
  people.FieldByName("Name").SetAsString("Žo");
  people.SetRangeEnd();
  // The end of a range may be longer than the six letters of the column.
  people.FieldByName("Name").SetAsString("Žzzzzzzzz");
  people.ApplyRange();
  EXPECT_EQ(people.Names(), "Žofie ");
  people.CancelRange();

  TKRVQuery query;
  query.SetInMemory(true);
  // The table and the parameter are written in another case than elsewhere. LENGTH gives 6 and not
  // 7, because the column keeps ü in one byte.
  query.SetSQL("SELECT LENGTH(Name) AS Länge FROM größen WHERE Name = :Größe AND Notiz LIKE '%ö%'");
  query.Params.ParamByName("größe").SetValue("Jürgen");
  query.Open();
  EXPECT_EQ(query.FieldByName("Länge").AsInteger(), 6) << "a byte a letter";
  query.Close();

  people.First();
  people.Edit();
  TField &name = people.FieldByName("Name"), &note = people.FieldByName("Notiz");
  // The error numbers tell the causes apart: 30614 for a character that the column cannot hold,
  // 30615 for bytes that are no UTF-8, and 30612 for too many characters. After each of them the
  // field must have its former value.
  EXPECT_KRV_ERROR(name.SetAsString("Ωμέγα"), 30614,
                   "Field 'Name' of type STRING cannot hold the character 'Ω'");
  EXPECT_KRV_ERROR(note.SetAsString("Łódź"), 30614, "");
  EXPECT_KRV_ERROR(name.SetAsString("J\xFCrgen"), 30615, "");
  EXPECT_KRV_ERROR(name.SetAsString("Jürgens"), 30612, "Text of 7 characters is too long");
  EXPECT_EQ(name.AsString(), "Jürgen");
  const auto write = [&](std::string_view text) {
    // The stream is a temporary, so it ends with this statement.
    people.CreateBlobStream(note, bmWrite)->Write(std::as_bytes(std::span(text)));
  };
  // Text that comes through a stream is not refused until Post. A stream on another field is
  // opened in between, and Post must still report the first one.
  write("Łódź");
  people.CreateBlobStream(people.FieldByName("Foto"), bmWrite);
  EXPECT_KRV_ERROR(people.Post(), 30614, "");  // whatever other streams have done since
  // Assigning a text that fits removes the error, so the same edit can be posted.
  note.SetAsString("Bonn");
  people.Post();
  people.Edit();
  write("Köln");
  people.Post();
  EXPECT_EQ(note.AsString(), "Köln");
  const auto stream = people.CreateBlobStream(note, bmRead);
  // The size has to count the bytes of the UTF-8 text, 5 for Köln. With its four letters as the
  // size, the end of the text would be cut off.
  std::string text(static_cast<size_t>(stream->GetSize()), '\0');
  stream->Read(std::as_writable_bytes(std::span(text)));
  EXPECT_EQ(text, "Köln");
  people.Close();
  EXPECT_KRV_ERROR(people.RenameTable("Ωμέγα"), 30616, "Name 'Ωμέγα' has the character 'Ω'");
  people.DeleteTable();
}

TEST_F(TableTest, ShowsNoDetailsOfAMasterWhoseTextTheyCannotHold) {
  MemoryTable words("Words");
  words.FieldDefs = {{.Name = "Word", .DataType = ftWideString, .Size = 50}};
  words.CreateTable();
  words.Open();
  // Anna matches one record. The Greek word cannot be put into the column and the third text is
  // longer than its 20 letters, so both show nothing. Ignoring such a condition would show all
  // four records instead of 1, 0 and 0.
  for (const char* word : {"Anna", "Ωμέγα", "Anna, who has a longer name than all others"})
    words.AppendRecord({word});
  TDataSource source;
  source.SetDataSet(&words);
  table.AddIndex({.Name = "ByName", .Fields = "Name"});
  table.SetIndexName("ByName");
  table.SetMasterFields("Word");
  table.SetMasterSource(&source);
  std::string counts;
  for (words.First(); !words.Eof(); words.Next()) counts += std::to_string(table.GetRecordCount());
  EXPECT_EQ(counts, "100");
  // The table outlives source and words, so the link is removed before they go.
  table.SetMasterSource(nullptr);
  words.DeleteTable();
}

TEST_F(TableTest, LetsBeforePostFillInWhatIsRequired) {
  // The check for required values has to come after BeforePost, which supplies the year for Emil.
  // Fritz gets none and is refused.
  table.FieldByName("Year").Required = true;
  table.BeforePost = [](TDataSet& self) {
    if (self.FieldByName("Name").AsString() == "Emil") self.FieldByName("Year").SetAsInteger(2000);
  };
  table.AppendRecord({5, "Emil"});
  EXPECT_EQ(table.FieldByName("Year").AsInteger(), 2000);
  EXPECT_THROW(table.AppendRecord({6, "Fritz"}), EDatabaseError);
}

TEST_F(TableTest, FindsTextByItsBeginningInBytesToo) {
  MemoryTable things("Things");
  things.FieldDefs = {{.Name = "Large", .DataType = ftBlob},
                      {.Name = "Small", .DataType = ftVarBytes, .Size = 9},
                      {.Name = "Text", .DataType = ftMemo}};
  things.CreateTable();
  things.Open();
  things.AppendRecord({"Grün", "Grün", "Grün"});
  // In each kind of column, a beginning is enough with PartialKey, and the whole value is needed
  // without it. Grüne is longer than the stored word and so cannot be its beginning.
  for (const char* const field : {"Large", "Small", "Text"}) {
    EXPECT_TRUE(things.Locate(field, {"Grü"}, {.PartialKey = true})) << field;
    EXPECT_TRUE(things.Locate(field, {"GR"}, {.CaseInsensitive = true, .PartialKey = true}));
    EXPECT_FALSE(things.Locate(field, {"Grüne"}, {.PartialKey = true})) << field;
    EXPECT_FALSE(things.Locate(field, {"Grü"})) << field;
  }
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
  // The date column keeps the day and drops the noon, the column with a time keeps both, and true
  // becomes 1.
  things.AppendRecord({'a', noon, noon, true});
  // A null pointer to text is taken as null, just as nullptr is.
  things.AppendRecord({nothing, nullptr, {}, 5u});
  EXPECT_TRUE(things.Fields()[0]->IsNull() && things.Fields()[1]->IsNull());
  // UINT64_MAX is beyond a signed 64-bit column, and 2.7 is refused instead of being rounded.
  EXPECT_KRV_ERROR(things.AppendRecord({"b", nullptr, nullptr, UINT64_MAX}), 30610, "");
  EXPECT_KRV_ERROR(things.AppendRecord({"b", nullptr, nullptr, 2.7}), 30617,
                   "2.7 is no whole number");
  ASSERT_TRUE(things.Locate("Moment", {noon}));
  std::string record;
  for (const auto& field : things.Fields()) record += field->AsString() + "|";
  EXPECT_EQ(record, "a|2023-03-15|2023-03-15 12:00:00|1|");
  things.DeleteTable();
}

TEST_F(TableTest, StoresBytesGivenByEveryWay) {
  MemoryTable photos("Photos");
  photos.FieldDefs = {{.Name = "Id", .DataType = ftInteger},
                      {.Name = "Photo", .DataType = ftBlob, .Required = true},
                      {.Name = "Key", .DataType = ftBytes, .Size = 5}};
  photos.CreateTable();
  photos.Open();
  // The length is given because of the zeros. The five bytes fill the column Key exactly.
  const std::string bytes("\xFF\0\0\x01\x80", 5);
  TKRVVariant photo(BaseType::Blob), key(BaseType::Bytes);
  photo.SetAsString(bytes);
  key.SetAsString(bytes);
  photos.AppendRecord({1, photo, key});
  photos.Append();
  photos.FieldByName("Id").SetAsInteger(2);
  photos.FieldByName("Key").SetAsString(bytes);
  // The stream lives until the end of the test, so Post cannot count on its destruction to bring
  // the bytes into the record.
  const auto stream = photos.CreateBlobStream(photos.FieldByName("Photo"), bmWrite);
  stream->Write(std::as_bytes(std::span(bytes)));
  photos.Post();  // while it is open
  TKRVQuery query;
  query.SetInMemory(true);
  query.SetSQL("INSERT INTO Photos VALUES (3, :photo, :key)");
  query.Params.ParamByName("photo").SetValue(photo);
  // The parameter holds a blob while the column has fixed bytes, so the value has to be converted
  // without losing a byte.
  query.Params.ParamByName("key").SetValue(photo);
  query.ExecSQL();
  for (photos.First(); !photos.Eof(); photos.Next())
    for (const char* name : {"Photo", "Key"}) {
      EXPECT_EQ(photos.FieldByName(name).AsString(), bytes);
      EXPECT_EQ(photos.FieldByName(name).GetValue().GetAsString(), bytes);
    }
  EXPECT_EQ(photos.GetRecordCount(), 3);
  EXPECT_EQ(photos.Lookup("Key", {key}, "Photo")[0].GetAsString(), bytes);
  photos.DeleteTable();
}

TEST_F(TableTest, RefusesToWriteWhereItOnlyReads) {
  table.Edit();
  TField& notes = table.FieldByName("Notes");
  notes.SetAsString("kept");
  // The table is in edit mode, but the stream was opened for reading, so Write and SetSize are
  // refused and the edited value stays.
  const auto stream = table.CreateBlobStream(notes, bmRead);
  const std::byte text[] = {std::byte{'x'}};
  EXPECT_KRV_ERROR(stream->Write(text), 10115, "Cannot write to read only stream");
  EXPECT_THROW(stream->SetSize(0), EKRVException);
  EXPECT_EQ(notes.AsString(), "kept");
}

TEST_F(TableTest, RequiresLargeObjectsWhoseStreamIsStillOpen) {
  MemoryTable letters("Letters");
  letters.FieldDefs = {{.Name = "Text", .DataType = ftMemo, .Required = true}};
  letters.CreateTable();
  letters.Open();
  letters.AppendRecord({"Dear Anna"});
  letters.Edit();
  // A stream for writing starts empty. Post must see this emptiness although the stream is open
  // and the table still has the old text. Cancel brings that text back.
  const auto stream = letters.CreateBlobStream(letters.FieldByName("Text"), bmWrite);
  EXPECT_THROW(letters.Post(), EDatabaseError) << "it is empty";
  letters.Cancel();
  EXPECT_EQ(letters.FieldByName("Text").AsString(), "Dear Anna");
  letters.DeleteTable();
}

// Of a large object, IsNull looks at the record alone.
TEST_F(TableTest, KnowsWhichLargeObjectsAreNull) {
  TField& notes = table.FieldByName("Notes");
  table.Append();
  EXPECT_TRUE(notes.IsNull());
  notes.SetAsString("x");
  EXPECT_FALSE(notes.IsNull());
  // Storing an empty text makes a large object null again.
  notes.SetAsString("");
  EXPECT_TRUE(notes.IsNull());
  // The stream is given up at once with nothing written. The test leaves it open whether this
  // counts as null, but IsNull and the value must agree, before Post and after it.
  table.CreateBlobStream(notes, bmWrite);
  EXPECT_EQ(notes.IsNull(), notes.GetValue().IsNull()) << "empty";
  table.FieldByName("Id").SetAsInteger(5);
  table.Post();
  EXPECT_EQ(notes.IsNull(), notes.GetValue().IsNull());
  table.First();
  EXPECT_TRUE(notes.IsNull());
}

TEST_F(TableTest, FindsRecordsByTheirValues) {
  TKRVVariant year(BaseType::Integer), name(BaseType::String);
  year.SetAsInteger(1990);
  name.SetAsString("c");
  // Starting from the last record shows that the search also covers the records before the current
  // one.
  table.Last();
  EXPECT_TRUE(
      table.Locate("Year;Name", {year, name}, {.CaseInsensitive = true, .PartialKey = true}));
  EXPECT_EQ(table.FieldByName("Id").AsInteger(), 3);
  // Without the options, c is the name of no record. A search that fails must leave the table
  // where it was.
  EXPECT_FALSE(table.Locate("Year;Name", {year, name}));
  EXPECT_EQ(table.FieldByName("Id").AsInteger(), 3);

  table.Edit();
  table.FieldByName("Notes").SetAsString("a memo");
  table.Post();
  table.First();
  TKRVVariant notes;
  notes.SetAsString("a memo");
  EXPECT_TRUE(table.Locate("Notes", {notes}));
  EXPECT_EQ(table.FieldByName("Id").AsInteger(), 3);
  notes.SetAsString("another");
  EXPECT_FALSE(table.Locate("Notes", {notes}));

  // Lookup gives the values of Anna, the first record of 1990, with one value for each field
  // named, and it must not move the table away from Carl.
  const auto found = table.Lookup("Year", {year}, "Name;Id");
  ASSERT_EQ(found.size(), 2u);
  EXPECT_EQ(found[0].GetAsString(), "Anna");
  EXPECT_EQ(table.FieldByName("Id").AsInteger(), 3);
}

TEST_F(TableTest, ShowsARange) {
  table.SetIndexName("ByYear");
  // From here to ApplyRange, assignments set the bounds of the range and not the record. That is
  // why Id, which the index does not have, is refused.
  table.SetRangeStart();
  table.FieldByName("Year").SetAsInteger(1986);
  EXPECT_KRV_ERROR(table.FieldByName("Id").SetAsInteger(1), 20019, "Field Id is not in");
  table.SetRangeEnd();
  // From 1986 to 1990 the range takes in Anna and Carl and leaves out 1985 and 2001.
  table.FieldByName("Year").SetAsInteger(1990);
  table.ApplyRange();
  EXPECT_EQ(table.Names(), "Anna Carl ");
  table.CancelRange();
  EXPECT_EQ(table.GetRecordCount(), 4);

  table.AppendRecord({Number(5), TKRVVariant(), TKRVVariant()});
  for (const auto edit : {&TKRVTable::SetRangeStart, &TKRVTable::SetRangeEnd}) {
    (table.*edit)();
    // A cleared field is a bound as well: the range from null to null holds just the record
    // without a year.
    table.FieldByName("Year").Clear();
  }
  table.ApplyRange();
  EXPECT_EQ(table.GetRecordCount(), 1) << "the record without a year";
}

TEST_F(TableTest, KeepsItsRangeWhenAnIndexIsRefused) {
  table.SetIndexName("ByYear");
  // The name is left unset in both bounds, so the range holds the records of that year whatever
  // their names are.
  const auto setRange = [&](int year) {
    table.SetRangeStart();
    table.FieldByName("Year").SetAsInteger(year);
    table.SetRangeEnd();
    table.FieldByName("Year").SetAsInteger(year);
  };
  setRange(1990);
  table.ApplyRange();
  // Both calls must fail before the index in use or its range is given up.
  EXPECT_THROW(table.SetIndexFieldNames("Notes"), EDatabaseError);
  EXPECT_ANY_THROW(table.SetIndexName("None"));
  EXPECT_EQ(table.Names(), "Anna Carl ");
  table.AppendRecord({Number(5), TKRVVariant(), Number(1990)});
  for (const auto edit : {&TKRVTable::SetRangeStart, &TKRVTable::SetRangeEnd}) {
    (table.*edit)();
    table.FieldByName("Year").SetAsInteger(1990);
    // Clearing the name differs from leaving it unset: null becomes part of the bounds. Of the
    // three records of 1990, the new one alone is left.
    table.FieldByName("Name").Clear();
  }
  table.ApplyRange();
  EXPECT_EQ(table.GetRecordCount(), 1) << "the one without a name";
}

TEST_F(TableTest, StaysWhenABookmarksRecordIsGone) {
  table.SetRecNo(2);
  const TBookmark bert = table.GetBookmark();
  table.Delete();
  table.First();
  // The jump to the deleted record must fail without moving the table. The step that follows
  // confirms it, as it leads from Anna to Carl.
  EXPECT_THROW(table.GotoBookmark(bert), EDatabaseError);
  EXPECT_EQ(table.FieldByName("Name").AsString(), "Anna");
  table.Next();
  EXPECT_EQ(table.FieldByName("Name").AsString(), "Carl");
}

TEST_F(TableTest, KeepsWhatAnOpenStreamHasWrittenWhenItMoves) {
  table.First();
  table.Edit();
  const auto stream = table.CreateBlobStream(table.FieldByName("Notes"), bmWrite);
  // The length of 4 leaves out the zero that ends the literal.
  stream->Write(std::as_bytes(std::span("note", 4)));
  // Moving on posts the edit, and with it what the open stream has got so far.
  table.Next();
  table.Prior();
  EXPECT_EQ(table.FieldByName("Notes").AsString(), "note");
}

TEST_F(TableTest, IsSearchedWhileItIsEdited) {
  MemoryTable other("People");
  // The lookup searches the very table that is being edited. It must find Id 2 there without
  // posting or losing the unfinished change to Anna.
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
  // This leaves the record in edit mode, and the caller has to post it.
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
  // The edit began before the new memo was stored. Showing that memo would mix it with an older
  // state of the record, so reading it is an error until Cancel fetches the record again.
  EXPECT_KRV_ERROR(table.FieldByName("Notes").AsString(), 20277,
                   "Error reading record - record was modified");
  table.Cancel();
  EXPECT_EQ(table.FieldByName("Notes").AsString(), "new");
}

TEST_F(TableTest, LetsHandlersReplaceThemselves) {
  int calls = 0;
  const std::string large(100, 'x');  // the handler's own, which ends with it
  // The handler removes itself while it runs and uses large afterwards, so the caller must keep
  // the function alive until it returns. It runs for the first move alone, which gives 100 and not
  // 200.
  table.AfterScroll = [&calls, large](TDataSet& self) {
    self.AfterScroll = nullptr;
    calls += static_cast<int>(large.size());
  };
  table.First();
  table.Last();
  EXPECT_EQ(calls, 100);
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
  source.SetDataSet(&years);
  table.SetIndexName("ByYear");
  // Number is matched with Year, the first field of the index. The master stands on 1990, which
  // was added last.
  table.SetMasterFields("Number");
  table.SetMasterSource(&source);
  EXPECT_EQ(table.Names(), "Anna Carl ");
  // Names has left the table on Carl. Refreshing the master must not send it back to its first
  // record.
  years.Refresh();
  EXPECT_EQ(table.FieldByName("Name").AsString(), "Carl") << "the master's key is the same";
  years.First();
  EXPECT_EQ(table.Names(), "Bert ");
  table.Append();
  EXPECT_EQ(table.FieldByName("Year").AsInteger(), 1985);
  table.FieldByName("Name").SetAsString("Emil");
  // Before the master moves, the pending detail record has to be posted. That fails without an Id,
  // so the master must stay where it is.
  EXPECT_THROW(years.Next(), EDatabaseError) << "the new record has no Id";
  EXPECT_EQ(years.FieldByName("Number").AsInteger(), 1985) << "the master waits for it";
  table.FieldByName("Id").SetAsInteger(5);
  years.Next();
  years.First();
  EXPECT_EQ(table.Names(), "Bert Emil ");
  MemoryTable copy("Copy");
  // Moving the master would exchange the records that are being imported, so it is refused until
  // the import is done.
  copy.OnImportProgress = [&](TComponent&, int, bool&) {
    EXPECT_THROW(years.Next(), EDatabaseError);
    EXPECT_EQ(years.FieldByName("Number").AsInteger(), 1985);
  };
  std::string log;
  EXPECT_TRUE(copy.ImportTable(table, log)) << log;
  copy.DeleteTable();
  // The source shows years itself, so the table would become its own master.
  EXPECT_THROW(years.SetMasterSource(&source), EDatabaseError);
  // The order of the key begins with Id and not with the linked Year, so it is refused as long as
  // there is a master.
  EXPECT_THROW(table.SetIndexName(""), EDatabaseError) << "all records would be shown";
  EXPECT_EQ(table.Names(), "Bert Emil ");
  table.SetMasterSource(nullptr);
  EXPECT_EQ(table.GetRecordCount(), 5);
  years.DeleteTable();
}

TEST_F(TableTest, KnowsBookmarks) {
  table.First();
  const TBookmark first = table.GetBookmark();
  table.Last();
  const TBookmark last = table.GetBookmark();
  EXPECT_LT(table.CompareBookmarks(first, last), 0);
  EXPECT_EQ(table.CompareBookmarks(last, last), 0);
  // Comparing with an empty bookmark is no error, and the two count as different.
  EXPECT_EQ(table.CompareBookmarks({}, last), 1);
  EXPECT_TRUE(table.BookmarkValid(last));
  table.Delete();
  EXPECT_FALSE(table.BookmarkValid(last));
  table.GotoBookmark(first);
  EXPECT_EQ(table.FieldByName("Id").AsInteger(), 1);
  // A bookmark stands for a record and not for a position in an index. It still works after the
  // order has changed, and the one of the deleted record still fails without moving the table.
  table.SetIndexName("ByYear");
  table.GotoBookmark(first);
  EXPECT_THROW(table.GotoBookmark(last), EDatabaseError);
  EXPECT_EQ(table.FieldByName("Id").AsInteger(), 1);
}

TEST_F(TableTest, IsRestructuredWithItsData) {
  table.Close();
  // The existing structure is found in RestructureFieldDefs. AdvFieldDefs, from which a new table
  // can be made, stays empty.
  EXPECT_TRUE(table.AdvFieldDefs.IsEmpty());
  TKRVAdvFieldDefs& fields = table.RestructureFieldDefs;
  ASSERT_EQ(table.RestructureIndexDefs.size(), 2u);
  EXPECT_TRUE(fields[0].Required);
  // Changing a definition in place keeps its data: the names move on to FullName, and the year
  // 1990 becomes text. City is new, and the existing records get its default, Ulm.
  fields[1].Name = "FullName";
  fields[2].SetDataType(AdvancedType::String, 4);
  fields.Delete("notes");
  EXPECT_KRV_ERROR(fields.Delete("Notes"), 30349, "Field 'Notes' not found");
  fields.AddFieldDef("City", AdvancedType::String, 10).DefaultValue.SetAsString("Ulm");
  // The index has to name the field as it is called in the new structure.
  table.RestructureIndexDefs[1].Fields = "Year;FullName";
  // The part for Year is left empty, and the restructuring fills in 20. The 3 belongs to FullName.
  table.RestructureIndexDefs[1].MaxIndexedSizes = "; 3";
  std::string log;
  EXPECT_TRUE(table.RestructureTable(log)) << log;
  EXPECT_EQ(table.RestructureIndexDefs[1].MaxIndexedSizes, "20;3");
  table.Open();
  EXPECT_EQ(table.GetRecordCount(), 4);
  EXPECT_EQ(table.FieldByName("FullName").AsString(), "Anna");
  EXPECT_EQ(table.FieldByName("Year").AsString(), "1990");
  EXPECT_EQ(table.FieldByName("City").AsString(), "Ulm");

  // A value that the new structure refuses leaves everything as it was.
  fields[2].MaxValue.SetAsString("1999");
  table.Close();
  // The 2001 of Dora is above the new limit of 1999. The failure must lose neither a record nor
  // one of the fields Id, FullName, Year and City.
  EXPECT_ANY_THROW(table.RestructureTable(log));
  table.Open();
  EXPECT_EQ(table.GetRecordCount(), 4);
  EXPECT_EQ(table.Fields().size(), 4u);
}

TEST_F(TableTest, GivesAFieldOfAnotherTypeANewDefault) {
  table.Close();
  TKRVAdvFieldDef& year = table.RestructureFieldDefs[2];
  year.DefaultValue = 1990;
  std::string log;
  ASSERT_TRUE(table.RestructureTable(log)) << log;
  table.RestructureFieldDefs[2].SetDataType(AdvancedType::String, 9);
  table.RestructureFieldDefs[2].DefaultValue.SetAsString("long ago");
  ASSERT_TRUE(table.RestructureTable(log)) << log;
  // The default is still the text of the former type, which cannot become a number. The table
  // stays as it was, and a new record gets the text in Year.
  table.RestructureFieldDefs[2].SetDataType(AdvancedType::SmallInt, 0);
  EXPECT_FALSE(table.RestructureTable(log)) << "the default is no number";
  table.Open();
  table.Append();
  EXPECT_EQ(table.FieldByName("Year").AsString(), "long ago");
  table.Cancel();
}

TEST_F(TableTest, KeepsTheDataOfAFieldThatTakesTheNameOfADroppedOne) {
  table.Close();
  table.RestructureFieldDefs.Delete("Notes");
  // With Notes gone, the two other fields exchange their names: the column Year now holds the
  // names and the column Name the years.
  table.RestructureFieldDefs[1].Name = "Year";
  table.RestructureFieldDefs[2].Name = "Name";
  std::string log;
  EXPECT_TRUE(table.RestructureTable(log)) << log;
  // The last index, ByYear, uses both fields, so it goes before one of them is deleted.
  table.RestructureIndexDefs.pop_back();
  // This deletes the column with the years, and the other column takes the name that has become
  // free. The data must follow the definition and not the name, so the four names appear again.
  table.RestructureFieldDefs.Delete("Name");
  table.RestructureFieldDefs[1].Name = "Name";
  EXPECT_TRUE(table.RestructureTable(log)) << log;
  table.Open();
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");
}

TEST_F(TableTest, IsImportedAndCopied) {
  MemoryTable import("Import");
  std::string log;
  EXPECT_TRUE(import.ImportTable(table, log)) << log;
  import.Open();
  EXPECT_EQ(import.Names(), "Anna Bert Carl Dora ");
  EXPECT_EQ(import.IndexDefs.size(), 2u);
  import.Close();
  // A source that is not open is refused. The table made by the earlier import must keep its four
  // records.
  MemoryTable closed("People");
  EXPECT_THROW(import.ImportTable(closed, log), EDatabaseError);
  import.Open();
  EXPECT_EQ(import.GetRecordCount(), 4);
  import.DeleteTable();

  int last = 0;
  table.OnCopyProgress = [&](TComponent&, int percent, bool&) { last = percent; };
  EXPECT_TRUE(table.CopyTable("Copy", "", {}, {}, log)) << log;
  EXPECT_EQ(last, 100);
  EXPECT_KRV_ERROR(table.CopyTable("Copy", "", {}, {}, log), 30448, "Table '");
  // Names are compared without regard to case, so this would copy the table onto itself.
  EXPECT_KRV_ERROR(table.CopyTable("people", "", {}, {}, log), 30447, "Cannot copy table");
  // An exception from AfterCopy reaches the caller but does not take the copy away: the next
  // attempt finds the table in place.
  table.AfterCopy = [](TComponent&) { throw EAbort(); };
  EXPECT_THROW(table.CopyTable("Copy", "", {}, {{}, true, true}, log), EAbort);
  EXPECT_KRV_ERROR(table.CopyTable("Copy", "", {}, {}, log), 30448, "Table '");
  MemoryTable copy("Copy");
  EXPECT_TRUE(copy.Exists());
  copy.RenameTable("Copy2");
  copy.EmptyTable();
  copy.Open();
  EXPECT_TRUE(copy.IsEmpty());
  copy.DeleteTable();
  EXPECT_FALSE(copy.Exists());
}

TEST_F(TableTest, GoesToARecordByItsNumber) {
  // Each call sets the position itself, so the order in which the operands of + are evaluated
  // doesn't matter.
  const auto nameAt = [this](int64_t number) {
    table.SetRecNo(number);
    return table.FieldByName("Name").AsString() + std::to_string(table.GetRecNo()) + " ";
  };
  // Numbers outside the table lead to its nearest end: 99 to the last record, 0 and -1 to the
  // first.
  EXPECT_EQ(nameAt(2) + nameAt(99) + nameAt(0), "Bert2 Dora4 Anna1 ");
  table.SetIndexName("ByYear");
  EXPECT_EQ(nameAt(2) + nameAt(99) + nameAt(-1), "Anna2 Dora4 Bert1 ");
  // The comparison minds the case, so Id 2 alone passes and Bert becomes number 1. When case is
  // ignored, Carl passes too and is number 2.
  table.SetFilter("Name = 'carl' OR Id = 2");
  table.SetFiltered(true);
  EXPECT_EQ(nameAt(2), "Bert1 ");
  table.SetFilterOptions({.CaseInsensitive = true});
  EXPECT_EQ(nameAt(2) + nameAt(99), "Carl2 Carl2 ");
  table.SetFilter("Id = 0");
  // With no record to show, the name is empty and the number is -1.
  EXPECT_EQ(nameAt(1), "-1 ");
}

TEST_F(TableTest, ReadsALargeObjectFromAnyPosition) {
  TField& notes = table.FieldByName("Notes");
  table.Edit();
  notes.SetAsString(std::string(200000, 'n') + "the end");
  table.Post();
  const auto stream = table.CreateBlobStream(notes, bmRead);
  std::string text(10, '?');
  // The text has 200000 letters and 7 more, which makes 200007 bytes. From 199999 on there are 8
  // of them, the last n and the end, and the other two bytes of the buffer stay as they were.
  stream->SetPosition(199999);
  EXPECT_EQ(stream->Read(std::as_writable_bytes(std::span(text))), 8u);
  EXPECT_EQ(text, "nthe end??");
  EXPECT_EQ(stream->GetPosition(), 200007);
  stream->SetPosition(0);
  table.Close();
  // The stream outlives the opening of its table, and reading from it then gives nothing.
  EXPECT_EQ(stream->Read(std::as_writable_bytes(std::span(text))), 0u);
}

TEST_F(TableTest, KeepsAndComparesBytes) {
  MemoryTable keys("Keys");
  keys.FieldDefs = {{.Name = "Id", .DataType = ftAutoInc},
                    {.Name = "Fixed", .DataType = ftBytes, .Size = 3},
                    {.Name = "Varied", .DataType = ftVarBytes, .Size = 3}};
  keys.CreateTable();
  keys.Open();
  const auto bytesOf = [](BaseType type, const char* three) {
    TKRVVariant value;
    // The length is fixed at three because the values contain zeros.
    value.SetData(std::as_bytes(std::span(three, 3)), type);
    return value;
  };
  // Compared as unsigned bytes, record 3 is the smallest, 1 and 4 are equal, and 2 is the greatest
  // with 0xFF in front. This gives the order 3142, groups of 1, 2 and 1, and for the joins with
  // record 1 the equal records 1 and 4 and the smaller record 3.
  for (const char* bytes : {"\0\2\1", "\xFF\0\0", "\0\1\2", "\0\2\1"}) {
    keys.AppendRecord(
        {TKRVVariant(), bytesOf(BaseType::Bytes, bytes), bytesOf(BaseType::VarBytes, bytes)});
  }
  EXPECT_EQ(keys.GetLastAutoincValue("Id"), 4);
  TKRVQuery query;
  query.SetInMemory(true);
  const auto ids = [&](const std::string& sql) {
    query.SetSQL(sql);
    query.Open();
    std::string all;
    for (; !query.Eof(); query.Next()) all += query.Fields()[0]->AsString();
    query.Close();
    return all;
  };
  for (const std::string field : {"Fixed", "Varied"}) {
    // The answers must be the same without an index and with one.
    for (const bool isIndexed : {false, true}) {
      SCOPED_TRACE(field + (isIndexed ? " with an index" : ""));
      if (isIndexed) keys.AddIndex({.Name = field, .Fields = field});
      EXPECT_EQ(ids("SELECT Id, " + field + " FROM Keys ORDER BY 2, 1"), "3142");
      EXPECT_EQ(ids("SELECT COUNT(*), " + field + " FROM Keys GROUP BY " + field + " ORDER BY 2"),
                "121");
      const std::string join = "SELECT a.Id FROM Keys a, Keys b WHERE b.Id = 1 AND a." + field;
      EXPECT_EQ(ids(join + " = b." + field + " ORDER BY 1"), "14");
      EXPECT_EQ(ids(join + " < b." + field), "3");
    }
  }
  keys.DeleteTable();
}

// A data set that isn't the engine's. It has one record: a number and a picture behind a header.
class ForeignPicture : public TDataSet {
 public:
  ForeignPicture() {
    FieldDefs = {{.Name = "Id", .DataType = ftInteger}, {.Name = "Image", .DataType = ftGraphic}};
  }
  // Close leads to CloseCursor, which is overridden here. In the destructor of the base class this
  // override could no longer be reached.
  ~ForeignPicture() override { Close(); }

  // There are no streams, so whoever wants the picture has to get it by GetFieldData.
  std::unique_ptr<TKRVStream> CreateBlobStream(TField&, TBlobStreamMode) override { return {}; }
  void SetFieldData(TField&, const TKRVVariant&) override {}
  bool GetFieldData(const TField& field, TKRVVariant& value) override {
    // Eight bytes come before the picture itself, and the import has to leave them out.
    constexpr char kImage[] = {1, 0, 0, 1, 3, 0, 0, 0, 'd', 'o', 't'};
    value = Number(7);
    if (field.IsBlob()) value.SetData(std::as_bytes(std::span(kImage)), BaseType::Blob);
    return true;
  }

 private:
  void OpenCursor() override { CreateFields(); }
  void CloseCursor() override { DestroyFields(); }
  // The buffer carries no values, since GetFieldData makes them up, so one byte is enough.
  TRecordBuffer AllocRecordBuffer() override { return AllocBytes(1); }
  TGetResult GetRecord(std::byte*, TGetMode mode) override {
    // A place of -1 is before the record, 0 is on it and 1 is behind it. A step forward adds 1, a
    // step back takes 1 away, and other modes stay. From -1 the first step forward gives the
    // record and the second one the end.
    place_ += (mode == gmNext) - (mode == gmPrior);
    return place_ < 0 ? grBOF : place_ > 0 ? grEOF : grOK;
  }
  void InternalFirst() override { place_ = -1; }
  void InternalLast() override { place_ = 1; }
  void InternalSetToRecord(const std::byte*) override { place_ = 0; }
  TBookmark GetBookmarkData(const std::byte*) override { return TBookmark(1); }
  void InternalGotoBookmark(const TBookmark&) override { place_ = 0; }
  void InternalInitRecord(std::byte*) override {}
  void InternalPost() override {}
  void InternalDelete() override {}

  int place_ = -1;
};

TEST(Table, ImportsAForeignDataSetWithItsIndexes) {
  ForeignPicture source;
  source.Open();
  MemoryTable import("Import");
  std::string log;
  TIndexDefs indexes;
  // The first index has no name and is found as idxPrimaryKey afterwards. The second has no
  // fields, so it is skipped with a line in the log. This makes the result false, but the table is
  // there with its record.
  indexes = {{.Fields = "Id", .Primary = true}, {.Name = "Computed"}};
  EXPECT_FALSE(import.ImportTable(source, log, indexes));
  EXPECT_EQ(log, "Cannot import index 'Computed'. Index type is not supported, index skipped\r\n");
  import.SetIndexName("idxPrimaryKey");
  import.Open();
  EXPECT_EQ(import.GetRecordCount(), 1);
  EXPECT_EQ(import.FieldByName("Id").AsInteger(), 7);
  EXPECT_EQ(import.FieldByName("Image").AsString(), "dot");
  import.DeleteTable();
}

TEST(Table, GoesOnCountingAfterAnImport) {
  MemoryTable source("Source"), import("Import");
  source.FieldDefs = {{.Name = "Name", .DataType = ftString, .Size = 9},
                      {.Name = "Id", .DataType = ftAutoInc}};
  source.CreateTable();
  const auto add = [](TKRVTable& table) {
    table.Append();
    table.FieldByName("Name").SetAsString("new");
    table.Post();
    return table.FieldByName("Id").AsInteger();
  };
  source.Open();
  add(source);
  EXPECT_EQ(add(source), 2);
  // The current record is the one with Id 2, so 1 is the highest number left. The import must take
  // over the counter of the source and not count on from the records, which gives 3.
  source.Delete();
  std::string log;
  EXPECT_TRUE(import.ImportTable(source, log)) << log;
  import.Open();
  EXPECT_EQ(add(import), 3) << "2 was deleted";
  import.DeleteTable();
  source.DeleteTable();
}

TEST_F(TableTest, StaysWhenAnImportInItsPlaceIsNotComplete) {
  // Reading a field fails, so the import breaks off at the first record. The table that it was to
  // replace must survive, and the log has to say so.
  class Unreadable : public ForeignPicture {
    bool GetFieldData(const TField&, TKRVVariant&) override { throw EDatabaseError("no"); }
  } unreadable;
  unreadable.Open();
  table.Close();
  std::string log;
  EXPECT_FALSE(table.ImportTable(unreadable, log));
  EXPECT_NE(log.find("'People' is as it was"), std::string::npos) << log;

  ForeignPicture picture;
  picture.Open();
  // Here a handler stops the import. Again the four records of People must still be there.
  table.OnImportProgress = [](TComponent&, int, bool& goOn) { goOn = false; };
  EXPECT_FALSE(table.ImportTable(picture, log));
  table.Open();
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");
  table.Close();

  table.OnImportProgress = nullptr;
  // The same source is now imported without interruption and takes the place of People.
  EXPECT_TRUE(table.ImportTable(picture, log));
  table.Open();
  EXPECT_EQ(table.FieldByName("Image").AsString(), "dot");
}

TEST(Table, RefusesImpossibleDefinitions) {
  MemoryTable table("Wrong");
  EXPECT_THROW(TKRVTable().Open(), EDatabaseError) << "without a database";
  // The field has no size, which the error shows as STRING(0).
  table.FieldDefs = {{.Name = "Text", .DataType = ftString}};
  EXPECT_KRV_ERROR(table.CreateTable(), 30453,
                   "Cannot create table 'Wrong' with field: Text STRING(0)");
  table.FieldDefs = {{.Name = "Id", .DataType = ftInteger}};
  table.IndexDefs = {{.Name = "I", .Fields = "Name"}};
  EXPECT_KRV_ERROR(table.CreateTable(), 20050, "Cannot find index field 'Name'");
  table.IndexDefs.clear();
  TKRVAdvFieldDef& blob = table.AdvFieldDefs.AddFieldDef("Blob", AdvancedType::Blob);
  blob.BlobCompressionAlgorithm = TKRVCompressionAlgorithm::Zlib;
  // The levels of zlib end at 9.
  blob.BlobCompressionMode = 10;
  EXPECT_KRV_ERROR(table.CreateTable(), 20257, "Invalid BlobCompressionMode");
}

TEST(Session, KeepsNamesApart) {
  TKRVSession first, second;
  first.SetSessionName("Work");
  // Another case does not make another name, so this one is taken.
  EXPECT_THROW(second.SetSessionName("WORK"), EDatabaseError);
  EXPECT_EQ(FindSession("work"), &first);
  EXPECT_EQ(FindSession(""), &DefaultSession());
  EXPECT_KRV_ERROR(GetSession("none"), 20002, "Invalid session name 'none'");
  EXPECT_THROW(second.SetActive(true), EDatabaseError) << "without a name";

  TComponent form;
  auto* session = new TKRVSession(&form);
  session->SetName("Session1");
  auto* table = new TKRVTable(&form);
  // The session passes its automatic name on to the tables of the same form, both to the one made
  // before and to one made later.
  session->SetAutoSessionName(true);
  EXPECT_EQ(session->SessionName(), "Session1_1");
  EXPECT_EQ(table->SessionName(), "Session1_1");
  EXPECT_EQ((new TKRVTable(&form))->SessionName(), "Session1_1");
  // A form whose session has an automatic name takes no second session.
  EXPECT_THROW(new TKRVSession(&form), EDatabaseError);

  // The number goes up until the name is free: Main_1 is taken here, so the session becomes
  // Main_2.
  second.SetSessionName("Main_1");
  session->SetName("Main");
  EXPECT_EQ(session->SessionName(), "Main_2") << "the other one has that name";
  table->SetInMemory(true);
  table->SetTableName("x");
  table->FieldDefs = {{.Name = "a", .DataType = ftInteger}};
  table->CreateTable();
  table->Open();
  // The session cannot be renamed while one of its tables is open. The name of the component must
  // then stay too, so that the two still match.
  EXPECT_THROW(session->SetName("Other"), EDatabaseError);
  EXPECT_EQ(session->Name() + " " + session->SessionName(), "Main Main_2");
  table->DeleteTable();
}

TEST(SessionDeathTest, LetsAProgramExitWhileADatabaseLives) {
  const auto leave = [] {
    // If the exit hung, the alarm would end the process after 20 seconds and the test would fail
    // instead of waiting forever.
    alarm(20);
    const TKRVDatabase database;
    // std::exit does not destroy local objects, so the database still exists while static objects
    // are being destroyed.
    std::exit(0);
  };
  EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "");
}

TEST(EngineError, SaysWhatHappened) {
  // An empty text is replaced by the one that belongs to the number, and a given text is shown as
  // it is.
  EXPECT_STREQ(EKRVEngineError(-12, "").what(), "Korvel Engine Error # -12 Record is locked");
  EXPECT_STREQ(EKRVEngineError(-8, "too old").what(), "Korvel Engine Error # -8 too old");
  // The number 0 means success, whatever the text says.
  EXPECT_NO_THROW(CheckEngineResult(0, "fine"));
}

}  // namespace
}  // namespace krv
