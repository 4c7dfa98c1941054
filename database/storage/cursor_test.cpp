// Tables used through cursors, as programs do before any SQL.

#include "cursor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "expect_error.h"
#include "field_search.h"
#include "test_cursor.h"

namespace krv {
namespace {

using testing::ElementsAre;

// Follows a few records through insert, search, change and deletion, and checks where the cursor
// stands after each step and that the index keeps up.
TEST_P(CursorTest, InsertsFindsChangesAndDeletes) {
  CreatePeople();
  People people(session_);
  EXPECT_EQ(people.GetRecord(TKRVGetMode::Next), TKRVGetResult::Eof);
  people.Insert("Bo", "30");
  EXPECT_EQ(people.StatusCode, csOk) << people.StatusText;
  people.Insert("Ann", "41");
  // An empty text stands for NULL, which a row shows as "-".
  people.Insert("Cy", "");
  EXPECT_EQ(people.GetLastAutoincValue(0), 3);
  EXPECT_THAT(people.Rows(), ElementsAre("1 Bo 30", "2 Ann 41", "3 Cy -"));

  // The index is called byName elsewhere: names of indexes match in any case.
  people.SetIndexName("BYNAME");
  EXPECT_THAT(people.Rows(), ElementsAre("2 Ann 41", "1 Bo 30", "3 Cy -"));
  EXPECT_THAT(people.Rows(TKRVGetMode::Prior), ElementsAre("3 Cy -", "1 Bo 30", "2 Ann 41"));

  ASSERT_TRUE(people.Find("name", {"Bo"}));
  people.EditRecord();
  // The new name moves the record from the middle to the end of the order, so its entry in the
  // index must move too.
  people.Set(1, "Zoe");
  people.Post(false);
  EXPECT_EQ(people.StatusCode, csOk);
  EXPECT_THAT(people.Rows(), ElementsAre("2 Ann 41", "3 Cy -", "1 Zoe 30"));

  // Several fields are named with semicolons between them, and the values follow in the same
  // order.
  ASSERT_TRUE(people.Find("id;name", {"3", "Cy"}));
  people.Delete();
  EXPECT_EQ(people.StatusCode, csOk);
  // After a deletion the cursor stands on the next record, or on the one before if there is none.
  // In the order Ann, Cy, Zoe the loss of Cy leads to Zoe, and the loss of Zoe to Ann.
  EXPECT_EQ(people.GetRecord(TKRVGetMode::Current), TKRVGetResult::Ok);
  EXPECT_EQ(people.Row(), "1 Zoe 30");  // the next one
  people.Delete();
  EXPECT_EQ(people.GetRecord(TKRVGetMode::Current), TKRVGetResult::Ok);
  EXPECT_EQ(people.Row(), "2 Ann 41");  // there was only one before
  people.Delete();
  // With the last record gone there is no place left to stand on.
  EXPECT_TRUE(people.Bof);
  EXPECT_EQ(people.GetRecordCount(), 0);
  // The counter goes on after the table has become empty: the ID is 4, not 1.
  people.Insert("Di", "1");
  EXPECT_EQ(people.Row(), "4 Di 1");
}

// A refused insert throws nothing: it sets StatusCode and StatusText and leaves the table as it
// was.
TEST_P(CursorTest, RefusesWhatBreaksAConstraint) {
  CreatePeople();
  People people(session_);
  people.Insert("Ann", "41");
  const auto refuses = [&](const char* text) {
    EXPECT_EQ(people.StatusCode, csPostFailed);
    EXPECT_THAT(people.StatusText, testing::HasSubstr(text));
  };
  people.Insert("", "3");
  refuses("Constraint '$C_NotNull$People$name' violated. Value in field 'name' cannot be null");
  people.Insert("Bo", "151");
  refuses("cannot be greater than '150'");
  // Built by hand, because the ID has to be given: 1 belongs to Ann already.
  people.InitRecord(people.RecordBuffer);
  people.Set(0, "1");
  people.Set(1, "Bo");
  // With true the buffer is posted as a new record, with false as a change of the one that is
  // edited.
  people.Post(true);
  refuses("Primary Key constraint 'C_PK$id' violated. Duplicate found.");
  EXPECT_EQ(people.GetRecordCount(), 1);

  // A value that is given pulls the counter along.
  people.Set(0, "100");
  people.Post(true);
  people.Insert("Cy", "1");
  EXPECT_EQ(people.Row(), "101 Cy 1");

  // An unchanged key is no duplicate of itself.
  people.EditRecord();
  people.Set(2, "2");
  people.Post(false);
  EXPECT_EQ(people.StatusCode, csOk) << people.StatusText;
}

// Follows a large value through writing, posting, cancelling and copying; it must share the fate
// of its record.
TEST_P(CursorTest, KeepsBlobsWithTheirRecords) {
  CreatePeople();
  People people(session_);
  constexpr size_t kNotes = 3;
  // Reads the notes of the current record, or of the new one in the buffer if isInsert is true. On
  // the way it checks that a stream opened for reading refuses to write.
  const auto notes = [&](bool isInsert = false) {
    TKRVLocalBLOBStream* stream = people.OpenBlob(kNotes, TKRVBlobOpenMode::Read, isInsert);
    const std::string text = ReadAll(*stream);
    EXPECT_KRV_ERROR(stream->Write({}), 10115, "Cannot write");
    people.CloseBlob(stream);
    return text;
  };
  people.InitRecord(people.RecordBuffer);
  // A record that isn't posted yet already shows the default value.
  EXPECT_EQ(notes(true), "none");
  people.Set(1, "Ann");
  // This stream stays open: a second one for writing is refused meanwhile, and Post takes over
  // what was written.
  WriteAll(*people.OpenBlob(kNotes, TKRVBlobOpenMode::Write, true), "first");
  EXPECT_KRV_ERROR((people.OpenBlob(kNotes, TKRVBlobOpenMode::ReadWrite, true)), 10115,
                   "BLOB field already");
  people.Post(true);

  EXPECT_EQ(notes(), "first");

  // A value that was written but not posted ends with the edit.
  people.EditRecord();
  WriteAll(*people.OpenBlob(kNotes, TKRVBlobOpenMode::Write), "second");
  // Closing the stream keeps the value for the edit that goes on, so it can be read back before it
  // is posted.
  people.CloseBlob(kNotes);
  EXPECT_EQ(notes(), "second");
  people.Cancel();
  // Reads the record again, so that the comparison is with the table and not with what the edit
  // left.
  people.GetRecord(TKRVGetMode::Current);
  EXPECT_EQ(notes(), "first");

  people.EditRecord();
  TKRVLocalBLOBStream* stream = people.OpenBlob(kNotes, TKRVBlobOpenMode::ReadWrite);
  // ReadWrite starts with the present value. From its end, at 5, the new text is appended to
  // "first".
  stream->SetPosition(stream->GetSize());
  WriteAll(*stream, " and more");
  people.Post(false);
  people.GetRecord(TKRVGetMode::Current);
  EXPECT_EQ(notes(), "first and more");

  // A record that is inserted once more gets a value of its own.
  people.Set(0, "7");
  people.Post(true);
  ASSERT_TRUE(people.Find("id", {"1"}));
  // If the copy shared its value with the original, it would lose it here.
  people.Delete();
  ASSERT_TRUE(people.Find("id", {"7"}));
  EXPECT_EQ(notes(), "first and more");

  people.EditRecord();
  // A value of length zero is shown like NULL.
  people.OpenBlob(kNotes, TKRVBlobOpenMode::ReadWrite)->SetSize(0);
  people.Post(false);
  EXPECT_EQ(people.Get(kNotes), "-");
}

// A cursor that read its record earlier must get the large value that the record has now, or an
// error if the record is gone, but not an old value or that of a neighbour.
TEST_P(CursorTest, OpensBlobsAsTheyAreNow) {
  CreatePeople();
  People mine(session_), theirs(session_);
  mine.Insert("Ann", "1");
  ASSERT_TRUE(theirs.Find("name", {"Ann"}));
  theirs.EditRecord();
  WriteAll(*theirs.OpenBlob(3, TKRVBlobOpenMode::Write, false, true), "hers");
  theirs.Post(false);
  theirs.InitRecord(theirs.RecordBuffer);
  theirs.Set(1, "Bo");
  WriteAll(*theirs.OpenBlob(3, TKRVBlobOpenMode::Write, true), "his");
  theirs.Post(true);
  // The cursor has stood on Ann since its insert and hasn't read her again, yet it finds what the
  // other cursor wrote. The value of Bo, posted later, must not get in the way.
  EXPECT_EQ(ReadAll(*mine.OpenBlob(3, TKRVBlobOpenMode::Read)), "hers");
  mine.CloseAllBlobs();
  ASSERT_TRUE(theirs.Find("name", {"Ann"}));
  theirs.Delete();
  EXPECT_KRV_ERROR(mine.OpenBlob(3, TKRVBlobOpenMode::Read), 20277, "Error reading record");
  // Another record in its place doesn't give it its value.
  theirs.Insert("Carl", "2");
  EXPECT_KRV_ERROR(mine.OpenBlob(3, TKRVBlobOpenMode::Read), 20277, "Error reading record");
}

TEST_P(CursorTest, ChangesTables) {
  CreatePeople();
  // This cursor isn't opened, so it doesn't stand in its own way when it renames or deletes the
  // table. Its name for the table differs in case, which doesn't matter.
  TKRVLocalCursor other(session_, "PEOPLE");
  {
    People people(session_);
    people.Insert("Ann", "1");
    // While people has the table open, it can be neither deleted nor renamed. The number of the
    // error depends on where the table is kept.
    EXPECT_KRV_ERROR(other.DeleteTable(), 20017, "Cannot delete table");
    EXPECT_KRV_ERROR(other.RenameTable("Folk"), GetParam() == Place::Memory ? 10150 : 20242,
                     "Cannot ");

    // The index byName goes on sorting by this field under its new name, as the rows below show.
    people.RenameField("name", "surname");
    EXPECT_KRV_ERROR((people.RenameField("name", "x")), 30343, "Field 'name' not found");
    // There is a field age already, and names that differ only in case count as equal.
    EXPECT_KRV_ERROR((people.RenameField("id", "AGE")), 30344, "Cannot rename field");
    people.SetIndexName("byName");
    people.Insert("Al", "2");
    EXPECT_THAT(people.Rows(), ElementsAre("2 Al 2", "1 Ann 1"));

    // The primary key leaves with its index.
    people.DeleteIndex("PK");
    EXPECT_KRV_ERROR(people.DeleteIndex("PK"), 20021, "Cannot delete index 'PK'");
    // Without the primary key, an ID that is taken is accepted. This duplicate then keeps the
    // unique index from being made.
    people.Set(0, "2");
    people.Post(true);
    EXPECT_EQ(people.StatusCode, csOk) << people.StatusText;
    TKRVIndexDef unique;
    unique.Name = "U";
    unique.Unique = true;
    unique.Columns = {{.Name = "id"}};
    EXPECT_KRV_ERROR(people.AddIndex(unique), 30320,
                     "Constraint unique 'U' violated. Duplicate found.");
    // The cursor stands on the duplicate it has just inserted. Once that is deleted, the same
    // index can be added.
    people.Delete();
    people.AddIndex(unique);
    EXPECT_KRV_ERROR(people.AddIndex(unique), 20022, "Cannot create index 'U'");
  }
  other.RenameTable("People");
  // The table already has this name, so now it is taken.
  EXPECT_KRV_ERROR(other.RenameTable("People"), 30452, "Cannot rename table");
  TKRVIndexDefs noSuchField;
  noSuchField.AddIndexDef("I", {{.Name = "x"}});
  TKRVFieldDefs oneField;
  oneField.AddFieldDef("only", AdvancedType::Integer);
  // The failure must not leave half a table behind: the list further down has a single entry.
  EXPECT_KRV_ERROR(TKRVLocalCursor(session_, "New").CreateTable(oneField, noSuchField), 20043,
                   "Field 'x' not found");
  // For a table that exists the answer is false, without an exception, and its two records stay.
  EXPECT_FALSE(other.CreateTable(oneField)) << "the table stays";
  EXPECT_EQ(People(session_).GetRecordCount(), 2);
  EXPECT_EQ(session_.GetTablesList().size(), 1u);

  other.EmptyTable();
  EXPECT_EQ(People(session_).GetRecordCount(), 0);
  // After this, each call fails with an error of its own, and an empty list of fields doesn't make
  // a table either.
  other.DeleteTable();
  EXPECT_KRV_ERROR(other.DeleteTable(), 20132, "Table 'People' not found");
  EXPECT_KRV_ERROR(other.Open(), 10028, "Table not found");
  EXPECT_KRV_ERROR(other.CreateTable({}), 20128, "Error creating table");
  EXPECT_FALSE(session_.TableExists("People"));
}

// Deletes all indexes under an open cursor, the one it is sorted by among them. Searches must then
// do without.
TEST_P(CursorTest, WorksOnWithoutItsIndexes) {
  CreatePeople();
  {
    People people(session_);
    people.Insert("Bob", "30");
    people.Insert("Ann", "40");
    people.SetIndexName("byName");
    // The buffer still holds Ann with ID 2. Checked as a new record, she is a duplicate of
    // herself; when the primary key has gone with its index, the same check passes.
    EXPECT_FALSE(people.CheckConstraints(true)) << "the key in the buffer is taken";
    people.DeleteAllIndexes();
    EXPECT_TRUE(people.CheckConstraints(true));
    EXPECT_THAT(people.Rows(), ElementsAre("1 Bob 30", "2 Ann 40"));
  }
  People people(session_);
  EXPECT_TRUE(people.IndexDefs.IsEmpty());
  TKRVVariant age;
  age.SetAsInteger(30);
  // Bob is exactly 30 and doesn't count as greater, so the search passes him and finds Ann.
  ASSERT_TRUE(people.LocateByComparison("age", TKRVKeyRelation::Greater, age));
  // The search only moves the cursor; this reads the record into the buffer.
  people.GetRecord(TKRVGetMode::Current);
  EXPECT_EQ(people.Row(), "2 Ann 40");
  EXPECT_FALSE(people.LocateByComparison("age", TKRVKeyRelation::Less, age));
}

// Callers exchange values of these fields in a wider type than the stored one: 16 bits for the
// tiny integer, 64 for the unsigned one and double for both kinds of fraction.
TEST_P(CursorTest, HandsRareNumbersOverInCommonTypes) {
  TKRVFieldDefs fields;
  fields.AddFieldDef("tiny", AdvancedType::ShortInt);
  fields.AddFieldDef("unsigned", AdvancedType::Cardinal);
  fields.AddFieldDef("single", AdvancedType::Single);
  fields.AddFieldDef("extended", AdvancedType::Extended);
  TKRVLocalCursor(session_, "People").CreateTable(fields);
  People numbers(session_);
  numbers.InitRecord(numbers.RecordBuffer);
  // T is the type in which a field passes its value. The value goes in, is compared as text, and
  // must come back the same.
  const auto check = [&]<class T>(size_t field, T given, const char* text) {
    numbers.SetFieldData(field, reinterpret_cast<const std::byte*>(&given), numbers.RecordBuffer);
    EXPECT_EQ(numbers.Get(field), text);
    T read{};
    EXPECT_TRUE(
        numbers.GetFieldData(field, reinterpret_cast<std::byte*>(&read), numbers.RecordBuffer));
    EXPECT_EQ(read, given);
  };
  check(0, int16_t{-128}, "-128");
  // Too large for a signed number of 32 bits, which ends at 2147483647, but not for an unsigned
  // one.
  check(1, int64_t{4'000'000'000}, "4000000000");
  // This and the next number are exact in binary, so they can be compared with == even after a
  // stay in a shorter type.
  check(2, 0.25, "0.25");
  check(3, -1.5, "-1.5");
}

TEST_P(CursorTest, ShowsFieldsUnderOtherNames) {
  CreatePeople();
  People people(session_);
  people.Insert("Ann", "41");
  // An empty alias keeps the name of the field. The second "n" would be a duplicate and becomes
  // "n_1".
  const std::vector<std::string> names = {"age", "name", "name"}, aliases = {"", "n", "n"};
  people.SetProjection(names, aliases);
  EXPECT_EQ(people.FieldDefs[2].Name, "n_1");
  // Numbers of fields now count in the projection: 0 is the age and no longer the ID.
  EXPECT_EQ(people.Get(0), "41");
  EXPECT_EQ(people.Get(2), "Ann");
  EXPECT_TRUE(people.Find("n_1", {"Ann"}));

  // Data sets know smaller sets of types.
  int16_t age = 0;
  EXPECT_TRUE(people.GetFieldData(0, reinterpret_cast<std::byte*>(&age), people.RecordBuffer));
  EXPECT_EQ(age, 41);
  // An empty text makes the field NULL, for which GetFieldData returns false. It takes a null
  // pointer when just that is asked.
  people.SetFieldData(1, reinterpret_cast<const std::byte*>(""), people.RecordBuffer);
  EXPECT_FALSE(people.GetFieldData(1, nullptr, people.RecordBuffer));
  EXPECT_KRV_ERROR((people.GetFieldData(3, nullptr, people.RecordBuffer)), 10005,
                   "Invalid field number");
}

// With any order and conditions, a cursor shows what a loop over all records would.
TEST_P(CursorTest, ShowsTheRightRecordsInTheRightOrder) {
  CreatePeople();
  People all(session_), view(session_);
  // The seed is fixed, so the generator gives the same numbers in every run.
  std::mt19937 random(3);
  const auto draw = [&](int below) { return static_cast<int>(random() % below); };

  for (int round = 0; round < 150; ++round) {
    for (int i = 0; i < 4; ++i) {
      const int count = static_cast<int>(all.GetRecordCount());
      // Below 20 records there are only inserts. After that their share falls from 7 in 8 in the
      // first 30 rounds to 3 in 8 in the last, so that more and more records change or go.
      if (count < 20 || draw(8) > round / 30) {
        // There are just six names, "a" to "cc", and one age in six is NULL, so equal keys and
        // missing values are common.
        all.Insert(std::string(1 + draw(2), static_cast<char>('a' + draw(3))),
                   draw(6) ? std::to_string(draw(9)) : "");
        continue;
      }
      all.SetRecNo(1 + draw(count));
      all.GetRecord(TKRVGetMode::Current);
      if (draw(2)) {
        all.Delete();
      } else {
        all.EditRecord();
        all.Set(2, std::to_string(draw(9)));
        all.Post(false);
      }
      ASSERT_EQ(all.StatusCode, csOk) << all.StatusText;
    }

    // The expected view: records as id, name, age.
    struct Person {
      int id;
      std::string name;
      int age;  // -1: NULL
      std::string row;
    };
    std::vector<Person> expected;
    // This cursor has neither order nor filter: it gives the records in the order that the view
    // has without an index.
    all.SetToBegin();
    while (all.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok) {
      const std::string age = all.Get(2);
      expected.push_back(
          {std::stoi(all.Get(0)), all.Get(1), age == "-" ? -1 : std::stoi(age), all.Row()});
    }

    const char* const orders[] = {"", "PK", "byName"};
    view.SetIndexName(orders[draw(3)]);
    if (view.IndexName() == "PK") std::ranges::sort(expected, {}, &Person::id);
    if (view.IndexName() == "byName")
      std::ranges::stable_sort(expected, [](const Person& a, const Person& b) {
        // The index sorts by name and then by falling age. NULL, here -1, comes last within a
        // name, and the stable sort leaves equal keys in the order of the table.
        return a.name != b.name ? a.name < b.name : a.age > b.age;
      });

    view.SetFilter(nullptr);
    const int filter = draw(5);
    const int limit = draw(9);
    const std::string name(1 + draw(2), static_cast<char>('a' + draw(3)));
    if (filter == 1) {
      view.SetFilter(view.Where("name", TKRVKeyRelation::Equal, name));
      std::erase_if(expected, [&](const Person& person) { return person.name != name; });
    } else if (filter == 2) {
      view.SetFilter(view.Where("age", TKRVKeyRelation::Less, std::to_string(limit)));
      // NULL counts as less than any number: as -1 it stays even if the limit is 0.
      std::erase_if(expected, [&](const Person& person) { return person.age >= limit; });
    } else if (filter == 3) {
      view.SetFilter(view.Where("id", TKRVKeyRelation::GreaterOrEqual, std::to_string(100)));
      std::erase_if(expected, [&](const Person& person) { return person.id < 100; });
    }

    // The view is used in all rounds, so what the last one set has to go first.
    view.SetDistinctKeyCount(0);
    view.CancelRange();
    OwnedRecord low = view.AllocRecordBuffer(), high = view.AllocRecordBuffer();
    if (view.IndexName() == "byName" && draw(2)) {
      TKRVVariant from, to;
      from.SetAsString("aa");
      to.SetAsString("b");
      view.SetFieldValue(from, 1, low.get());
      view.SetFieldValue(to, 1, high.get());
      // Of the six names only "aa" and "b" lie in the range. If its ends don't belong to it,
      // nothing is left, and the view must cope with that too.
      const bool exclusive = draw(2) != 0;
      view.SetRange({low.get(), exclusive, 1}, {high.get(), exclusive, 1});
      std::erase_if(expected, [&](const Person& person) {
        return person.name < "aa" || person.name > "b" ||
               (exclusive && (person.name == "aa" || person.name == "b"));
      });
    }
    if (view.IndexName() == "byName" && draw(2)) {
      // Of the records that agree in the first column of the index, only the first is shown.
      // Filter and range come before that, so the model drops its duplicates last.
      view.SetDistinctKeyCount(1);
      const auto isSame = [](const Person& a, const Person& b) { return a.name == b.name; };
      expected.erase(std::unique(expected.begin(), expected.end(), isSame), expected.end());
    }

    std::vector<std::string> rows;
    for (const Person& person : expected) rows.push_back(person.row);
    SCOPED_TRACE(testing::Message()
                 << "round " << round << ", order '" << view.IndexName() << "', filter " << filter);
    // In about half of the rounds the first walk begins without a count, and must give the same.
    if (draw(2)) {
      // Counting makes a set of the records, which the steps then use.
      ASSERT_EQ(view.GetRecordCount(), rows.size());
    }
    const std::vector<std::string> reversed(rows.rbegin(), rows.rend());
    ASSERT_EQ(view.Rows(TKRVGetMode::Prior), reversed);
    ASSERT_EQ(view.Rows(), rows);
    ASSERT_EQ(view.GetRecordCount(), rows.size());
    ASSERT_EQ(view.Rows(), rows);
    ASSERT_EQ(view.Rows(TKRVGetMode::Prior), reversed);
    // There is no record to go to.
    if (rows.empty()) continue;

    const int at = draw(static_cast<int>(rows.size()));
    // Records are numbered from 1, places in rows from 0.
    view.SetRecNo(at + 1);
    ASSERT_EQ(view.GetRecord(TKRVGetMode::Current), TKRVGetResult::Ok);
    ASSERT_EQ(view.Row(), rows[at]);
    ASSERT_EQ(view.GetRecNo(), at + 1);
    ASSERT_EQ(view.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok, at + 1 < std::ssize(rows));
    if (at + 1 < std::ssize(rows)) {
      ASSERT_EQ(view.Row(), rows[at + 1]);
    }

    // The search for an age is meant for all records again, not for the first of each name, so the
    // rows are read anew.
    view.SetDistinctKeyCount(0);
    rows = view.Rows();
    // The age ends the row. The search must stop at the first such record in the order of the
    // view, within its filter and range.
    const auto found = std::ranges::find_if(
        rows, [&](const std::string& row) { return row.ends_with(' ' + std::to_string(limit)); });
    ASSERT_EQ(view.Find("age", {std::to_string(limit)}), found != rows.end());
    if (found != rows.end()) {
      ASSERT_EQ(view.Row(), *found);
    }
  }
}

// Records of a temporary table can be added but not changed or deleted. The refusals come as
// status codes, and the rows stay as they were.
TEST(TemporaryTables, OnlyGrow) {
  TKRVLocalSession session;
  session.DatabaseName = "TEMP";
  session.SetConnected(true);
  TKRVFieldDefs fields;
  fields.AddFieldDef("id", AdvancedType::AutoInc);
  fields.AddFieldDef("name", AdvancedType::String, 40);
  fields.AddFieldDef("age", AdvancedType::SmallInt);
  fields.AddFieldDef("notes", AdvancedType::Memo);
  TKRVLocalCursor(session, "People").CreateTable(fields);
  {
    People people(session);
    for (const char* name : {"Bo", "Ann", "Bo"}) people.Insert(name, "1");
    people.EditRecord();
    EXPECT_EQ(people.StatusCode, csUpdateOfTemporary);
    people.Post(false);
    EXPECT_EQ(people.StatusCode, csUpdateFailed);
    people.Replace();
    EXPECT_EQ(people.StatusCode, csUpdateOfTemporary);
    people.Delete();
    EXPECT_EQ(people.StatusCode, csDeleteOfTemporary);
    people.Remove();
    EXPECT_EQ(people.StatusCode, csDeleteOfTemporary);
    EXPECT_THAT(people.Rows(), ElementsAre("1 Bo 1", "2 Ann 1", "3 Bo 1"));

    const std::vector<TKRVIndexColumn> byName = {{.Name = "name"}};
    // This index has one entry for each key: of the two Bos, the first is shown. A record inserted
    // later still finds its way into it.
    people.ActivateTemporaryIndex(byName);
    EXPECT_THAT(people.Rows(), ElementsAre("2 Ann 1", "1 Bo 1"));
    people.Insert("Al", "1");
    EXPECT_THAT(people.Rows(), ElementsAre("4 Al 1", "2 Ann 1", "1 Bo 1"));
  }
  // Outside the block, because the cursor there had the table open.
  TKRVLocalCursor(session, "People").DeleteTable();
}

TEST_P(CursorTest, LocatesTextByItsBeginning) {
  CreatePeople();
  People people(session_);
  for (const char* name : {"A", "Bob", "ann", "Anna"}) people.Insert(name, "1");
  // Without options the whole text must match, and nobody is called just "An".
  EXPECT_FALSE(people.Find("name", {"An"}));
  // Bob doesn't begin so, and ann differs in case: that leaves Anna with ID 4. Without regard to
  // case, ann with ID 3 comes first.
  EXPECT_TRUE(people.Find("name", {"An"}, {.PartialKey = true}));
  EXPECT_EQ(people.Get(0), "4");
  EXPECT_TRUE(people.Find("name", {"AN"}, {.CaseInsensitive = true, .PartialKey = true}));
  EXPECT_EQ(people.Get(0), "3");
  // The field must begin with the text that is sought, not the other way round.
  EXPECT_FALSE(people.Find("name", {"Annabel"}, {.PartialKey = true}));
  EXPECT_TRUE(people.Find("id", {"2"}, {.PartialKey = true})) << "a number is meant whole";
  EXPECT_EQ(people.Get(0), "2");
  EXPECT_TRUE(people.Find("name", {"ANNA"}, {.CaseInsensitive = true}));
  EXPECT_EQ(people.Get(0), "4");
}

TEST_P(CursorTest, ShowsNothingOfWhatWasRolledBack) {
  if (GetParam() == Place::Memory) GTEST_SKIP() << "nothing is rolled back there";
  CreatePeople();
  // The two keep different things that a rollback must undo: one the records of its filter, the
  // other a temporary index.
  People people(session_), sorted(session_);
  people.Insert("Ann", "1");
  people.SetFilter(people.Where("age", TKRVKeyRelation::Equal, "1"));
  const std::vector<TKRVIndexColumn> byAge = {{.Name = "age"}};
  sorted.SetIndexName(sorted.CreateTemporaryIndex(byAge));
  // others is the number of records at the start of a round: Ann and one Bo from each round
  // before. While "nobody" is there, or Bo in his place, it is one more.
  for (size_t others = 1; others < 4; ++others) {
    session_.StartTransaction();
    people.Insert("nobody", "1");
    EXPECT_EQ(people.GetRecordCount(), 2);
    EXPECT_THAT(sorted.Rows(), testing::SizeIs(others + 1));
    session_.Rollback();
    people.Insert("Bo", "2");  // now there were as many changes as before the rollback
    // Only Ann is 1 year old. A result kept from before the rollback would still have two records.
    EXPECT_EQ(people.GetRecordCount(), 1);
    EXPECT_THAT(sorted.Rows(), testing::SizeIs(others + 1));
    // A transaction without changes is rolled back as well, and the results must be right after
    // that too.
    session_.StartTransaction();
    session_.Rollback();
  }
  EXPECT_THAT(sorted.Rows(), testing::SizeIs(4));
}

TEST_P(CursorTest, FindsKeys) {
  CreatePeople();
  People people(session_);
  for (const char* name : {"Ann", "Bo", "Bo", "Di"}) people.Insert(name, "1");
  OwnedRecord key = people.AllocRecordBuffer();
  TKRVVariant value;
  value.SetAsString("Bo");
  people.SetFieldValue(value, 1, key.get());
  // A key is sought along an index, so it is an error if none is active. The last argument says
  // how many columns of the index are compared.
  EXPECT_KRV_ERROR((people.FindKey(TKRVKeyRelation::Equal, key.get(), 1)), 20258,
                   "No active index");

  people.SetIndexName("byName");
  // In the order Ann 1, Bo 2, Bo 3, Di 4 the first two relations lead to the first Bo and Greater
  // to the first record behind both. Less and LessOrEqual come from the other side, to Ann and to
  // the last Bo.
  const std::pair<TKRVKeyRelation, const char*> cases[] = {{TKRVKeyRelation::Equal, "2"},
                                                           {TKRVKeyRelation::GreaterOrEqual, "2"},
                                                           {TKRVKeyRelation::Greater, "4"},
                                                           {TKRVKeyRelation::Less, "1"},
                                                           {TKRVKeyRelation::LessOrEqual, "3"}};
  for (const auto& [relation, id] : cases) {
    ASSERT_TRUE(people.FindKey(relation, key.get(), 1));
    EXPECT_EQ(people.Get(0), id);
  }
  value.SetAsString("Cy");
  people.SetFieldValue(value, 1, key.get());
  EXPECT_FALSE(people.FindKey(TKRVKeyRelation::Equal, key.get(), 1));
  EXPECT_EQ(people.Get(0), "3");  // the cursor stayed
}

// Counts how many records are tested, which shows whether an index was used or the table was
// searched from end to end.
struct CountedSearch : FieldSearch {
  using FieldSearch::FieldSearch;
  bool IsTrue() override { return ++Tests, FieldSearch::IsTrue(); }
  int Tests = 0;
};

TEST_P(CursorTest, FindsATypedNumberByItsIndex) {
  CreatePeople();
  People people(session_);
  for (int i = 1; i <= 500; ++i) people.Insert("Bo", "1");
  CountedSearch search(people);
  TKRVVariant text;
  // For a field of numbers the text is compared by its value, so the leading zero does no harm.
  text.SetAsString("0400");
  search.Add("id", TKRVKeyRelation::Equal, text);
  ASSERT_TRUE(people.Locate(search));
  EXPECT_EQ(people.Get(0), "400");
  // A search from the first record on would need 400 tests to get to this one.
  EXPECT_LT(search.Tests, 100);
}

// The same question with another value may need another index: one name is rare, the other common.
TEST_P(CursorTest, FindsOtherValuesByOtherWays) {
  CreatePeople();
  People people(session_);
  // The first 500 names occur once each, and the 1000 records after them are all called Bo.
  for (int i = 1; i <= 1500; ++i) people.Insert(i <= 500 ? "n" + std::to_string(i) : "Bo", "1");
  for (const char* index : {"", "PK"}) {
    people.SetIndexName(index);
    // The values alternate and repeat, so a way that was good for the last one must not simply be
    // kept for the next.
    for (const bool isCommon : {false, true, false, true, true, false, false}) {
      CountedSearch search(people);
      TKRVVariant name, id;
      name.SetAsString(isCommon ? "Bo" : "n500");
      // For Bo the ID is the better way: 10 records lie above 1490, against 1000 of that name. For
      // n500 it is the name, with one record against 1499 above ID 1.
      id.SetAsInteger(isCommon ? 1490 : 1);
      search.Add("name", TKRVKeyRelation::Equal, name);
      search.Add("id", TKRVKeyRelation::Greater, id);
      people.WantedRecords = 1;
      people.SetSQLFilterExpression(&search);
      people.SetToBegin();
      ASSERT_EQ(people.GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
      EXPECT_EQ(people.Get(0), isCommon ? "1491" : "500");
      EXPECT_LT(search.Tests, 100) << "in the order of '" << index << "'";
      // The search ends with this turn of the loop, and the cursor has only a pointer to it.
      people.SetSQLFilterExpression(nullptr);
    }
  }
}

}  // namespace
}  // namespace krv
