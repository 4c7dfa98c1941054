// Tables as wholes: made, restructured, imported and copied.

#include <gtest/gtest.h>

#include "expect_error.h"
#include "native_errors.h"
#include "query.h"
#include "test_table.h"

namespace krv {
namespace {

// Closing empties AdvFieldDefs but not RestructureFieldDefs and RestructureIndexDefs. Those two
// lists describe the wanted structure: the test edits them in place, and RestructureTable then
// rebuilds the stored table from them and carries the records over.
TEST_F(TableTest, IsRestructuredWithItsData) {
  table.Close();
  EXPECT_TRUE(table.AdvFieldDefs.IsEmpty());
  TKRVAdvFieldDefs& fields = table.RestructureFieldDefs;
  ASSERT_EQ(table.RestructureIndexDefs.size(), 2u);
  EXPECT_TRUE(fields[0].Required);
  fields[1].Name = "FullName";
  // Year turns from a number into text of four characters, which 1990 just fills, so the old
  // values must arrive as "1990".
  fields[2].SetDataType(AdvancedType::String, 4);
  // Names are matched without regard to case: "notes" removes the field Notes, so the second call
  // finds nothing and raises 30349. City, added next, then takes position 3.
  fields.Delete("notes");
  EXPECT_KRV_ERROR(fields.Delete("Notes"), 30349, "Field 'Notes' not found");
  // Records that exist already get the default of a new column, so Anna reads "Ulm" although
  // nobody entered a city.
  fields.AddFieldDef("City", AdvancedType::String, 10).DefaultValue.SetAsString("Ulm");
  // The index has to use the new name FullName, because an index on a field that isn't in the list
  // makes the rebuild fail.
  table.RestructureIndexDefs[1].Fields = "Year;FullName";
  // The sizes stand in the order of the index fields, separated by semicolons. The empty one is
  // filled in by the rebuild and the space goes, so "; 3" reads back as "20;3".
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
  // Dora's year 2001 lies above the new highest value 1999. The rebuild copies her record under
  // the new rule, so it throws, and the old table with its four records and four columns has to be
  // there afterwards.
  EXPECT_ANY_THROW(table.RestructureTable(log));
  table.Open();
  EXPECT_EQ(table.GetRecordCount(), 4);
  EXPECT_EQ(table.Fields().size(), 4u);
}

// A default value has a type of its own and must suit the type of its column. The test takes Year
// from a number to text and tries to go back, with a default that can make only the first of these
// steps.
TEST_F(TableTest, GivesAFieldOfAnotherTypeANewDefault) {
  table.Close();
  TKRVAdvFieldDef& year = table.RestructureFieldDefs[2];
  year.DefaultValue = 1990;
  std::string log;
  ASSERT_TRUE(table.RestructureTable(log)) << log;
  table.RestructureFieldDefs[2].SetDataType(AdvancedType::String, 9);
  table.RestructureFieldDefs[2].DefaultValue.SetAsString("long ago");
  ASSERT_TRUE(table.RestructureTable(log)) << log;
  table.RestructureFieldDefs[2].SetDataType(AdvancedType::SmallInt, 0);
  // The text "long ago" can't become a SmallInt. This failure comes back as false, not as an
  // exception, and the stored table keeps its text column.
  EXPECT_FALSE(table.RestructureTable(log)) << "the default is no number";
  table.Open();
  // Append fills the new record with the defaults of the stored structure, which makes the
  // surviving default visible. Cancel then drops the record, so nothing is written.
  table.Append();
  EXPECT_EQ(table.FieldByName("Year").AsString(), "long ago");
  table.Cancel();
}

// Definitions that were read from a table stay tied to their columns, whatever they are called
// later. A match by name alone would give a column the data of another one here.
TEST_F(TableTest, KeepsTheDataOfAFieldThatTakesTheNameOfADroppedOne) {
  table.Close();
  table.RestructureFieldDefs.Delete("Notes");
  // Name and Year swap their names in one rebuild: position 1 with the persons becomes "Year",
  // position 2 with the years becomes "Name".
  table.RestructureFieldDefs[1].Name = "Year";
  table.RestructureFieldDefs[2].Name = "Name";
  std::string log;
  EXPECT_TRUE(table.RestructureTable(log)) << log;
  // The last index uses a column that is dropped next, and with it the rebuild would return false.
  table.RestructureIndexDefs.pop_back();
  table.RestructureFieldDefs.Delete("Name");
  // "Name" was the column with the years and has just gone. The persons, still at position 1, take
  // the freed name, so Names() must list them and not years.
  table.RestructureFieldDefs[1].Name = "Name";
  EXPECT_TRUE(table.RestructureTable(log)) << log;
  table.Open();
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");
}

// Only the field is deleted and the index ByYear stays in its list. The rebuild refuses with
// false, and the log has to name the field, the index and the native error, so that a user can
// tell what to change.
TEST_F(TableTest, NamesTheIndexOfADroppedField) {
  table.Close();
  table.RestructureFieldDefs.Delete("Year");
  std::string log;
  EXPECT_FALSE(table.RestructureTable(log));
  EXPECT_NE(log.find("Field 'Year' not found: index 'ByYear' has it - Native error: 20043"),
            log.npos)
      << log;
}

// The program's own list, or a template's, says all: columns and indexes that it leaves out go, if the component knows
// them.
TEST_F(TableTest, TakesAWholeListFromElsewhere) {
  // Both stranger and the fixture's table stand for People, but stranger never reads the
  // definitions before it restructures. The last check depends on this.
  MemoryTable pattern("Pattern"), stranger("People");
  pattern.FieldDefs = {{.Name = "Id", .DataType = ftInteger},
                       {.Name = "Name", .DataType = ftString, .Size = 30},
                       {.Name = "City", .DataType = ftString, .Size = 30}};
  pattern.IndexDefs = {{.Name = "ByName", .Fields = "Name"}};
  pattern.CreateTable();
  pattern.UpdateDefs();
  table.Close();
  // This is a copy, because the rebuilds below change the table's own list while the definitions
  // as first read are needed for own.
  const TKRVAdvFieldDefs read = table.RestructureFieldDefs;
  TKRVAdvFieldDefs own;
  own.Add(read[0]);
  // The added copy still belongs to the column Name, so another name makes this a renaming that
  // keeps "Anna", not a new empty column.
  own.Add(read[1]).Name = "FullName";
  // Puts both lists in place, rebuilds and returns one string: the column names, the index names
  // and the second column of the first record. One comparison thus covers structure and data.
  const auto restructure = [&](MemoryTable& people, const TKRVAdvFieldDefs& fields,
                               const TKRVAdvIndexDefs& indexes) {
    people.RestructureFieldDefs = fields;
    people.RestructureIndexDefs = indexes;
    std::string log;
    EXPECT_TRUE(people.RestructureTable(log)) << log;
    people.Open();
    std::string names;
    for (const auto& field : people.Fields()) names += field->FieldName + " ";
    for (const TIndexDef& index : people.IndexDefs) names += index.Name + " ";
    names += people.Fields()[1]->AsString();
    people.Close();
    return names;
  };
  // The pattern's definitions come from another table and meet those of People by name: Name keeps
  // its data, City is new, and Year, Notes and the old indexes go.
  EXPECT_EQ(restructure(table, pattern.RestructureFieldDefs, pattern.RestructureIndexDefs),
            "Id Name City ByName Anna");
  own.Add(table.RestructureFieldDefs[2]).Name = "Town";
  // The empty index list removes ByName, which table knows from the rebuild before. Name and City
  // live on as FullName and Town.
  EXPECT_EQ(restructure(table, own, {}), "Id FullName Town Anna");
  TKRVAdvFieldDefs more;
  more.AddFieldDef("Id", AdvancedType::Integer);
  EXPECT_EQ(restructure(stranger, more, {}), "Id FullName Town Anna") << "it has never read them";
  pattern.DeleteTable();
}

// A program names the columns that its version needs, at each start.
TEST_F(TableTest, KeepsWhatAListOfAdditionsDoesNotName) {
  // Here the list is emptied and then filled with a few names only. In contrast to the test above,
  // columns and indexes that it doesn't mention must stay, even though UpdateDefs has just read
  // them.
  table.Close();
  // The second "Mail" asks for a column that exists by then, which must be no error. The last
  // version names the old column Year and leaves out Mail, which has to survive.
  const std::vector<std::vector<const char*>> versions = {
      {"Mail"}, {"Mail"}, {"Mail", "Phone"}, {"Year", "Phone"}};
  // The list is emptied by assignment in the first round and by Clear() in the second, and both
  // must mean the same. In the second round all the named columns exist already.
  for (const bool isCleared : {false, true})
    for (const std::vector<const char*>& columns : versions) {
      table.UpdateDefs();
      if (isCleared) {
        table.RestructureFieldDefs.Clear();
      } else {
        table.RestructureFieldDefs = {};
      }
      table.RestructureIndexDefs.clear();
      for (const char* const column : columns)
        table.RestructureFieldDefs.AddFieldDef(column, AdvancedType::Integer);
      std::string log;
      EXPECT_TRUE(table.RestructureTable(log)) << log;
      // The index list was cleared before the rebuild and holds both indexes after it:
      // RestructureTable fills the lists anew from the stored table.
      EXPECT_EQ(table.RestructureIndexDefs.size(), 2U);
    }
  std::string columns;
  for (const TKRVAdvFieldDef& field : table.RestructureFieldDefs) columns += field.Name + " ";
  // Old columns keep their order and new ones follow in the order in which they were added.
  EXPECT_EQ(columns, "Id Name Year Notes Mail Phone ");
  table.Open();
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");
}

// Each step brings RestructureFieldDefs into another state, adds one column and counts. A list
// that is empty, or older than a column, must not cost the table that column.
TEST_F(TableTest, KeepsColumnsThatAnOwnListCannotKnow) {
  table.Close();
  // Appends to whatever the list holds at the time of the call, so the lines before each call
  // decide what is tested.
  const auto add = [this](const char* name) {
    table.RestructureFieldDefs.AddFieldDef(name, AdvancedType::Integer);
    std::string log;
    EXPECT_TRUE(table.RestructureTable(log)) << log;
  };
  const size_t before = table.RestructureFieldDefs.GetCount();
  table.SetTableName("Other");
  table.SetTableName("People");
  add("Added");  // to nothing: what was read has gone with the name
  ASSERT_EQ(table.RestructureFieldDefs.GetCount(), before + 1);

  TKRVAdvFieldDefs own;
  for (const TKRVAdvFieldDef& field : table.RestructureFieldDefs) own.Add(field);
  // A second component adds a column after own was filled, so own can't contain it.
  MemoryTable other("People");
  other.UpdateDefs();
  other.RestructureFieldDefs.AddFieldDef("OfOthers", AdvancedType::Integer);
  std::string log;
  EXPECT_TRUE(other.RestructureTable(log)) << log;
  table.UpdateDefs();
  // The table has just read OfOthers, but own goes back to a time before that column. Its absence
  // there is no wish to drop it.
  table.RestructureFieldDefs = own;
  add("Last");
  EXPECT_TRUE(table.RestructureFieldDefs.FindByName("OfOthers"));
  table.RestructureFieldDefs = table.AdvFieldDefs;  // empty while closed
  add("New");
  // Added, OfOthers, Last and New make four more columns than at the start.
  EXPECT_EQ(table.RestructureFieldDefs.GetCount(), before + 4);
  table.UpdateDefs();
  table.AdvFieldDefs.Clear();
  table.RestructureFieldDefs = table.AdvFieldDefs;
  add("More");
  EXPECT_EQ(table.RestructureFieldDefs.GetCount(), before + 5);

  // The lists of one component are handed to another that has read nothing itself. It gets no
  // index list either, yet both indexes must stay and appear in its list after the rebuild.
  for (const auto list : {&TKRVTable::AdvFieldDefs, &TKRVTable::RestructureFieldDefs}) {
    MemoryTable stranger("People");
    table.UpdateDefs();
    stranger.RestructureFieldDefs = table.*list;
    EXPECT_TRUE(stranger.RestructureTable(log)) << log;
    EXPECT_EQ(stranger.RestructureIndexDefs.size(), 2U) << "it has never read them";
  }
}

TEST_F(TableTest, KeepsTheDataOfFieldsThatAreRenamedInOtherLists) {
  table.First();
  table.Edit();
  // Marks the fourth column of the first record. The word "tall" has to follow this column through
  // all the renamings below.
  table.FieldByName("Notes").SetAsString("tall");
  table.Post();
  for (const auto list : {&TKRVTable::AdvFieldDefs, &TKRVTable::RestructureFieldDefs}) {
    // AdvFieldDefs is filled only while the table is open, so the copy is taken before Close.
    table.Open();
    TKRVAdvFieldDefs changed = table.*list;
    table.Close();
    // One "2" is added in each round, so Notes becomes Notes2 and then Notes22.
    changed[3].Name += "2";
    table.RestructureFieldDefs = changed;
    std::string log;
    EXPECT_TRUE(table.RestructureTable(log)) << log;
  }
  TKRVQuery query;
  query.SetInMemory(true);
  query.SetSQL("SELECT * FROM People");
  query.Open();
  // These definitions describe the result of a query, not the columns of People. The new name
  // Remarks therefore makes a new column beside Notes22.
  table.RestructureFieldDefs = query.RestructureFieldDefs;
  query.Close();
  table.RestructureFieldDefs[3].Name =
      "Remarks";  // not known to be the same field: that stays, too
  std::string log;
  EXPECT_TRUE(table.RestructureTable(log)) << log;
  table.Open();
  EXPECT_EQ(table.FieldByName("Notes22").AsString(), "tall");
  EXPECT_TRUE(table.FindField("Remarks"));
  table.Close();

  // Others rename a column that is in the program's own list.
  TKRVAdvFieldDefs byHand, ofTwoReadings;
  // The two lists name the same columns, but byHand has only name, type and length, while
  // ofTwoReadings has full copies of what was read.
  for (const TKRVAdvFieldDef& field : table.RestructureFieldDefs) {
    byHand.AddFieldDef(field.Name, field.Declared, field.Length);
    ofTwoReadings.Add(field);
  }
  table.RenameField("Notes22", "Stature");
  table.RestructureFieldDefs = byHand;
  EXPECT_TRUE(table.RestructureTable(log)) << log;
  ofTwoReadings.Delete("Remarks");
  // Remarks is replaced by its definition from after the last rebuild, while the others date from
  // before it. The list so mixes two readings, and Stature must still keep its data.
  ofTwoReadings.Add(*table.RestructureFieldDefs.FindByName("Remarks"));
  table.RestructureFieldDefs = ofTwoReadings;
  EXPECT_TRUE(table.RestructureTable(log)) << log;
  table.Open();
  EXPECT_EQ(table.FieldByName("Stature").AsString(), "tall");
  table.Close();

  // Others rename a column, and rebuild the table.
  MemoryTable other("People");
  other.RenameField("Stature", "Height");
  other.UpdateDefs();
  other.RestructureFieldDefs.AddFieldDef("OfOthers", AdvancedType::Integer);
  EXPECT_TRUE(other.RestructureTable(log)) << log;
  // The table wants to rename Stature, which is called Height by now in a table that was rebuilt
  // meanwhile. The old definitions can no longer be matched, so the call must throw and not guess.
  table.RestructureFieldDefs.FindByName("Stature")->Name = "Size";
  EXPECT_KRV_ERROR(table.RestructureTable(log), errors::DefinitionsOutdated, "Others have changed");
}

TEST_F(TableTest, AddsAFieldThatIsDefinedLikeALaterOne) {
  table.Close();
  TKRVAdvFieldDefs& fields = table.RestructureFieldDefs;
  // The definition is copied first, so that Add doesn't receive a reference into the very list
  // that it extends.
  fields.Add(TKRVAdvFieldDef(fields[1])).Name = "Surname";
  // Surname now stands before Name with the same definition. If the first match took the column,
  // Anna would move to Surname, so the field that kept its name must win.
  fields.Move(fields.GetCount() - 1, 0);
  std::string log;
  EXPECT_TRUE(table.RestructureTable(log)) << log;
  table.Open();
  EXPECT_EQ(table.FieldByName("Name").AsString(), "Anna");
  EXPECT_TRUE(table.FieldByName("Surname").IsNull());
}

TEST_F(TableTest, KeepsARenamedColumnWhoseOldNameIsDefinedAnew) {
  table.Close();
  table.RestructureIndexDefs.clear();
  table.RestructureFieldDefs.Clear();
  // Both fields are defined by hand, and the column is renamed only after that. The list thus asks
  // for a "Name" that the stored table no longer has.
  table.RestructureFieldDefs.AddFieldDef("Id", AdvancedType::Integer);
  table.RestructureFieldDefs.AddFieldDef("Name", AdvancedType::String, 30);
  table.RenameField("Name", "Person");  // as others may do
  std::string log;
  EXPECT_TRUE(table.RestructureTable(log)) << log;
  table.Open();
  // The three are Id, the new Name and Person. The list doesn't mention Person, but the column
  // holds the data of the old Name and must not be lost.
  EXPECT_EQ(table.Fields().size(), 3U);
  EXPECT_EQ(table.FieldByName("Person").AsString(), "Anna");
}

// Headers of spreadsheets have such names.
TEST_F(TableTest, KeepsColumnsWhoseNamesHoldSeparators) {
  // Lists of index fields and search fields separate names by semicolons, so a column called "a;b"
  // could be mistaken for the columns a and b, which exist here too.
  MemoryTable list("List");
  TKRVQuery query;
  query.SetInMemory(true);
  // Both records have 1 in a and b but 3 and 4 in [a;b]. If the rebuild took the unique index to
  // be on a and b, the second record would violate it.
  query.SetSQL(
      "CREATE TABLE List (a INTEGER, b INTEGER, [a;b] INTEGER, [Last, First] VARCHAR(9), [ Nr ] "
      "INTEGER,"
      " UNIQUE INDEX u ([a;b]), INDEX n ([Last, First], [ Nr ]));"
      "INSERT INTO List VALUES (1, 1, 3, 'x', 5); INSERT INTO List VALUES (1, 1, 4, 'y', 6)");
  query.ExecSQL();
  list.UpdateDefs();
  list.RestructureFieldDefs.AddFieldDef("c", AdvancedType::Integer);
  std::string log;
  EXPECT_TRUE(list.RestructureTable(log)) << log;
  list.Open();
  for (const auto& field : list.Fields()) {
    if (field->FieldName == "c") continue;
    list.Last();
    const TKRVVariant value = field->GetValue();
    list.First();
    // One value is given, so "a;b" has to be taken as one name. The value comes from the last
    // record and the search starts at the first.
    EXPECT_TRUE(list.Locate(field->FieldName, {value})) << field->FieldName;
    EXPECT_EQ(field->GetValue().Compare(value), 0) << field->FieldName;
  }
  // Here the semicolon does separate: a is 1 in both records, and " Nr ", whose spaces belong to
  // the name, is 6 in the second only.
  EXPECT_TRUE(list.Locate("a; Nr ", {TKRVVariant(1), TKRVVariant(6)}));
  // The 4 is already in [a;b], while 2 is new in a and b. Only a unique index on the right column
  // refuses this record.
  EXPECT_THROW(list.AppendRecord({TKRVVariant(2), TKRVVariant(2), TKRVVariant(4)}), std::exception);
  list.DeleteTable();
}

TEST_F(TableTest, IsImportedAndCopied) {
  MemoryTable import("Import");
  std::string log;
  EXPECT_TRUE(import.ImportTable(table, log)) << log;
  import.Open();
  EXPECT_EQ(import.Names(), "Anna Bert Carl Dora ");
  EXPECT_EQ(import.IndexDefs.size(), 2u);
  import.Close();
  MemoryTable closed("People");
  // A source that isn't open is refused before the target is touched, so Import keeps its four
  // records.
  EXPECT_THROW(import.ImportTable(closed, log), EDatabaseError);
  import.Open();
  EXPECT_EQ(import.GetRecordCount(), 4);
  import.DeleteTable();

  int last = 0;
  table.OnCopyProgress = [&](TComponent&, int percent, bool&) { last = percent; };
  EXPECT_TRUE(table.CopyTable("Copy", "", {}, {}, log)) << log;
  EXPECT_EQ(last, 100);
  EXPECT_KRV_ERROR(table.CopyTable("Copy", "", {}, {}, log), 30448, "Table '");
  // The name differs from the table's own only in case, so this would be a copy onto itself. It
  // has an error of its own, apart from that for an existing target.
  EXPECT_KRV_ERROR(table.CopyTable("people", "", {}, {}, log), 30447, "Cannot copy table");
  table.AfterCopy = [](TComponent&) { throw EAbort(); };
  // With these options the existing Copy is no obstacle. The EAbort of the handler reaches the
  // caller, and the check after it shows that Copy is still there.
  EXPECT_THROW(table.CopyTable("Copy", "", {}, {{}, true, true}, log), EAbort);
  EXPECT_KRV_ERROR(table.CopyTable("Copy", "", {}, {}, log), 30448, "Table '");
  MemoryTable copy("Copy");
  EXPECT_TRUE(copy.Exists());
  copy.RenameTable("Copy2");
  // The component follows its renamed table: emptying, opening and deleting now act on Copy2.
  copy.EmptyTable();
  copy.Open();
  EXPECT_TRUE(copy.IsEmpty());
  copy.DeleteTable();
  EXPECT_FALSE(copy.Exists());
}

TEST_F(TableTest, IsImportedWithTheColumnsThatItsPersistentFieldsLeaveOut) {
  MemoryTable names("People"), copy("Copy");
  // With this persistent field, names shows a single column. The import must take the columns from
  // the stored table, or Year and the index ByYear would be missing in the copy.
  names.AddDataField({.Name = "Name", .DataType = ftString, .Size = 20});
  names.Open();
  std::string log;
  EXPECT_TRUE(copy.ImportTable(names, log)) << log;
  copy.Open();
  copy.SetIndexName("ByYear");
  EXPECT_EQ(copy.Names(), "Bert Anna Carl Dora ");
  // Names() leaves the table at the last record, which is Dora's in the order of the years.
  EXPECT_EQ(copy.FieldByName("Year").AsInteger(), 2001);
  copy.DeleteTable();
}

// A data set that isn't the engine's. It has one record: a number and a picture behind a header.
class ForeignPicture : public TDataSet {
 public:
  ForeignPicture() {
    FieldDefs = {{.Name = "Id", .DataType = ftInteger}, {.Name = "Image", .DataType = ftGraphic}};
  }
  // Closes here because a virtual call from the base destructor would no longer reach CloseCursor
  // of this class.
  ~ForeignPicture() override { Close(); }

  // There is no stream to read from, so a reader gets the picture through GetFieldData.
  std::unique_ptr<TKRVStream> CreateBlobStream(TField&, TBlobStreamMode) override { return {}; }
  void SetFieldData(TField&, const TKRVVariant&) override {}
  bool GetFieldData(const TField& field, TKRVVariant& value) override {
    constexpr char kImage[] = {1, 0, 0, 1, 3, 0, 0, 0, 'd', 'o', 't'};
    // Each field is given the 7 first, and the picture replaces it for the blob.
    value = Number(7);
    if (field.IsBlob()) value.SetData(std::as_bytes(std::span(kImage)), BaseType::Blob);
    return true;
  }

 private:
  void OpenCursor() override { CreateFields(); }
  void CloseCursor() override { CloseFields(); }
  TRecordBuffer AllocRecordBuffer() override { return AllocBytes(1); }
  TGetResult GetRecord(std::byte*, TGetMode mode) override {
    // The place is -1 before the record, 0 on it and 1 behind it. From -1, gmNext leads to 0 and
    // grOK, and the next gmNext to 1 and grEOF; other modes leave the place alone.
    place_ += (mode == gmNext) - (mode == gmPrior);
    return place_ < 0 ? grBOF : place_ > 0 ? grEOF : grOK;
  }
  // The place before the record, so that the next gmNext delivers it.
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
  // The first index has no name and is found as idxPrimaryKey after the import. The second has no
  // fields to build it from.
  indexes = {{.Fields = "Id", .Primary = true}, {.Name = "Computed"}};
  // False means here that something was left out, not that nothing was done: the table exists with
  // its record and its primary index.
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
  // The source now holds only number 1 but has already given out 2. The import must take over the
  // counter, not work it out from the records, or 2 would be used twice.
  source.Delete();
  std::string log;
  EXPECT_TRUE(import.ImportTable(source, log)) << log;
  import.Open();
  EXPECT_EQ(add(import), 3) << "2 was deleted";
  import.DeleteTable();
  source.DeleteTable();
}

TEST_F(TableTest, StaysWhenAnImportInItsPlaceIsNotComplete) {
  // It opens and moves like its base and fails only when a value is read, that is, in the middle
  // of the import.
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
  // Stops the import from within, without an error. This, too, must leave the old People in place.
  table.OnImportProgress = [](TComponent&, int, bool& goOn) { goOn = false; };
  EXPECT_FALSE(table.ImportTable(picture, log));
  table.Open();
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");
  table.Close();

  table.OnImportProgress = nullptr;
  // The same source without the handler replaces People, so it was the handler that stopped the
  // import before.
  EXPECT_TRUE(table.ImportTable(picture, log));
  table.Open();
  EXPECT_EQ(table.FieldByName("Image").AsString(), "dot");
}

TEST(Table, RefusesImpossibleDefinitions) {
  MemoryTable table("Wrong");
  EXPECT_THROW(TKRVTable().Open(), EDatabaseError) << "without a database";
  // No size is given, so the text field has length 0, which the message shows as STRING(0).
  table.FieldDefs = {{.Name = "Text", .DataType = ftString}};
  EXPECT_KRV_ERROR(table.CreateTable(), 30453,
                   "Cannot create table 'Wrong' with field: Text STRING(0)");
  table.FieldDefs = {{.Name = "Id", .DataType = ftInteger}};
  table.IndexDefs = {{.Name = "I", .Fields = "Name"}};
  EXPECT_KRV_ERROR(table.CreateTable(), 20050, "Field 'Name' not found");
  table.IndexDefs.clear();
  TKRVAdvFieldDef& blob = table.AdvFieldDefs.AddFieldDef("Blob", AdvancedType::Blob);
  blob.BlobCompressionAlgorithm = TKRVCompressionAlgorithm::Zlib;
  // The levels of zlib end at 9. The assignment is accepted, and CreateTable is what checks the
  // value.
  blob.BlobCompressionMode = 10;
  EXPECT_KRV_ERROR(table.CreateTable(), 20257, "Invalid BlobCompressionMode");
}

}  // namespace
}  // namespace krv
