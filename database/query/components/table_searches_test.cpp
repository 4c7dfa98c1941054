// Records that a table finds: by values, filters, ranges, bookmarks and numbers.

#include <gtest/gtest.h>

#include <random>

#include "engine_error.h"
#include "expect_error.h"
#include "test_table.h"

namespace krv {
namespace {

// The fixture's table People serves as the source of names for a second table, whose Name is
// looked up and not stored.
TEST_F(TableTest, LooksUpFieldsAndFiltersByTheLastAutoincValue) {
  MemoryTable orders("Orders");
  orders.FieldDefs = {{.Name = "No", .DataType = ftAutoInc},
                      {.Name = "Who", .DataType = ftInteger}};
  orders.CreateTable();
  // The value of Who is searched in the Id of People, and the Name found there is shown.
  orders.AddLookupField({.Name = "Name", .DataType = ftString, .Size = 20},
                        {"Who", &table, "Id", "Name"});
  orders.AutoCalcFields = false;
  orders.Open();
  // No is left empty and numbered by the table: 1, 2 and 3. Nobody has the Id 9, so the second
  // name is empty and the expected text has two spaces in a row.
  for (const int who : {3, 9, 1}) orders.AppendRecord({TKRVVariant(), Number(who)});
  EXPECT_EQ(orders.Names(), "Carl  Anna ");
  orders.Edit();
  orders.FieldByName("Who").SetAsInteger(2);
  // The name follows the new key while the record is still being edited, although AutoCalcFields
  // is off.
  EXPECT_EQ(orders.FieldByName("Name").AsString(), "Bert");

  // The last number given is 3, so only the third record passes. It shows Bert, the change made
  // above.
  orders.SetFilter("[No] = LASTAUTOINC(Orders, [No])");
  orders.SetFiltered(true);
  EXPECT_EQ(orders.Names(), "Bert ");
  std::vector<std::byte> record(orders.GetRecordSize());
  EXPECT_TRUE(orders.GetCurrentRecord(record.data()));
  orders.DeleteTable();

  // The Id 1 is taken. The refused record must not leave the table in the middle of an insertion.
  EXPECT_THROW(table.AppendRecord({Number(1)}), EKRVEngineError);
  EXPECT_EQ(table.State(), dsBrowse);
}

TEST_F(TableTest, FiltersRecords) {
  // A broken expression is accepted as long as no filter is active. The error comes when it is
  // switched on, and Filtered must then stay false.
  table.SetFilter("[Year] = ");
  EXPECT_THROW(table.SetFiltered(true), std::exception);
  EXPECT_FALSE(table.Filtered()) << "all records are still there";
  table.SetFilter("[Year] = 1990");
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");
  table.SetFiltered(true);
  EXPECT_EQ(table.Names(), "Anna Carl ");
  // A record has to pass both the text and the handler: the year leaves Anna and Carl, and the
  // handler refuses Anna.
  table.SetOnFilterRecord([&](TDataSet& self, bool& accept) {
    accept = self.FieldByName("Name").AsString() != "Anna";
  });
  EXPECT_EQ(table.Names(), "Carl ");
  table.SetFiltered(false);
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ");

  table.First();
  // FindNext uses the filter even while Filtered is off. It passes over Bert to Carl, and when
  // nothing follows it returns false and stays there.
  EXPECT_TRUE(table.FindNext());
  EXPECT_EQ(table.FieldByName("Name").AsString(), "Carl");
  EXPECT_FALSE(table.FindNext());
  EXPECT_EQ(table.FieldByName("Name").AsString(), "Carl");

  // The handler asks for a record number, which needs the filter that is just being evaluated.
  // This raises an error, and the filter must not stay half switched on.
  table.SetOnFilterRecord([](TDataSet& self, bool& accept) { accept = self.GetRecNo() > 1; });
  EXPECT_THROW(table.SetFiltered(true), EDatabaseError);
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ") << "as before";
  // The handler has to work while the filter is switched on and fail only later, during reading
  // and deleting.
  bool fails = false;
  table.SetOnFilterRecord([&](TDataSet& self, bool&) {
    if (fails) self.GetRecNo();
  });
  table.SetFilter("");
  table.SetFiltered(true);
  fails = true;
  EXPECT_THROW(table.Names(), EDatabaseError) << "without an answer, all records would pass";
  EXPECT_THROW(table.Delete(), EDatabaseError);
  fails = false;
  table.SetFilter("[Year] = 1990");
  // The cast of a name to a number is valid as an expression and fails only when a record is
  // evaluated. An active filter is therefore tried at once, and the old one stays if that fails.
  EXPECT_THROW(table.SetFilter("CAST(Name AS INTEGER) = 1"), EKRVException)
      << "fails at the first record";
  EXPECT_EQ(table.Names(), "Anna Carl ");

  // With a handler that refuses all records, a wrong expression could go unnoticed. It still has
  // to be reported, and the former text kept.
  table.SetOnFilterRecord([](TDataSet&, bool& accept) { accept = false; });
  table.SetFiltered(true);
  EXPECT_THROW(table.SetFilter("[Year] = "), std::exception);
  EXPECT_EQ(table.Filter(), "[Year] = 1990") << "as before";
  table.SetOnFilterRecord({});
  EXPECT_EQ(table.Names(), "Anna Carl ");
}

TEST_F(TableTest, FindsTextByItsBeginningInBytesToo) {
  MemoryTable things("Things");
  // Bytes of two kinds and a memo: the search has to treat the bytes as text, so that ü, two bytes
  // in UTF-8, and the case of letters are handled alike.
  things.FieldDefs = {{.Name = "Large", .DataType = ftBlob},
                      {.Name = "Small", .DataType = ftVarBytes, .Size = 9},
                      {.Name = "Text", .DataType = ftMemo}};
  things.CreateTable();
  things.Open();
  things.AppendRecord({"Grün", "Grün", "Grün"});
  for (const char* const field : {"Large", "Small", "Text"}) {
    EXPECT_TRUE(things.Locate(field, {"Grü"}, {.PartialKey = true})) << field;
    EXPECT_TRUE(things.Locate(field, {"GR"}, {.CaseInsensitive = true, .PartialKey = true}));
    // The sought text is longer than the stored one, so it is no beginning of it. Below, "Grü"
    // without PartialKey would have to be the whole value.
    EXPECT_FALSE(things.Locate(field, {"Grüne"}, {.PartialKey = true})) << field;
    EXPECT_FALSE(things.Locate(field, {"Grü"})) << field;
  }
}

// Whether an index serves the search or not.
TEST_F(TableTest, FindsTheSameTextByItsBeginningWithAnIndex) {
  // The same words go into three tables: without an index on them, with one that respects case and
  // with one that ignores it. The answers of plain are the measure for the others.
  MemoryTable plain("Plain"), sorted("Sorted"), inAnyCase("InAnyCase");
  MemoryTable* const all[] = {&plain, &sorted, &inAnyCase};
  for (MemoryTable* const words : all) {
    words->FieldDefs = {{.Name = "Id", .DataType = ftInteger},
                        {.Name = "Narrow", .DataType = ftString, .Size = 5},
                        {.Name = "Wide", .DataType = ftWideString, .Size = 5}};
    if (words != &plain)
      for (const char* const field : {"Narrow", "Wide"})
        words->IndexDefs.push_back(
            {.Name = field, .Fields = field, .CaseInsensitive = words == &inAnyCase});
    words->CreateTable();
    words->Open();
  }
  // Few letters, so that beginnings match often, and many whose case is not a simple pair: σ and
  // ς, for example, share the capital Σ.
  constexpr const char* kNarrow[] = {"a", "A", "ä", "Ä", "s", "S", "ß",
                                     "z", "Z", "-", "ÿ", "Ÿ", "µ"};
  constexpr const char* kWide[] = {"ſ", "σ", "ς", "Σ", "я", "Я", "\u0301", "K", "ı", "İ", "เ", "ก"};
  // The fixed seed repeats the same draws, so a failure can be repeated.
  std::mt19937 dice(1);
  const auto word = [&](bool isWide, size_t length) {
    std::string text;
    while (length-- > 0)
      text += isWide && dice() % 2 ? kWide[dice() % std::size(kWide)]
                                   : kNarrow[dice() % std::size(kNarrow)];
    return TKRVVariant(text);
  };
  for (int id = 0; id < 600; ++id) {
    // The lengths run from 0 to 4, so empty words occur and the column size of 5 is never
    // exceeded.
    const TKRVVariant narrow = word(false, dice() % 5), wide = word(true, dice() % 5);
    for (MemoryTable* const words : all) words->AppendRecord({Number(id), narrow, wide});
  }
  for (int i = 0; i < 2000; ++i) {
    const std::string field = i % 2 ? "Narrow" : "Wide";
    // One to three letters, never none. The kind of word is drawn apart from the field, so wide
    // letters are also sought in the narrow column.
    const TKRVVariant beginning = word(dice() % 2, 1 + dice() % 3);
    const TLocateOptions options{.CaseInsensitive = dice() % 2 == 0, .PartialKey = true};
    // Returns the Id and not just success, because all tables must stop at the same record when
    // several match.
    const auto find = [&](MemoryTable& words) {
      return words.Locate(field, {beginning}, options) ? words.Fields()[0]->AsInteger() : -1;
    };
    const int found = find(plain);
    ASSERT_EQ(find(sorted), found) << field << " " << beginning.GetAsString();
    ASSERT_EQ(find(inAnyCase), found) << field << " " << beginning.GetAsString();
  }
  for (MemoryTable* const words : all) words->DeleteTable();
}

TEST_F(TableTest, FindsRecordsByTheirValues) {
  TKRVVariant year(BaseType::Integer), name(BaseType::String);
  year.SetAsInteger(1990);
  name.SetAsString("c");
  table.Last();
  EXPECT_TRUE(
      table.Locate("Year;Name", {year, name}, {.CaseInsensitive = true, .PartialKey = true}));
  EXPECT_EQ(table.FieldByName("Id").AsInteger(), 3);
  // Without the options "c" is not "Carl". A failed search leaves the table where it was, at Id 3.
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

  // Lookup takes the first match, Anna, and returns the values in the order of the names asked
  // for. It doesn't move the table, which stays at Carl.
  const auto found = table.Lookup("Year", {year}, "Name;Id");
  ASSERT_EQ(found.size(), 2u);
  EXPECT_EQ(found[0].GetAsString(), "Anna");
  EXPECT_EQ(table.FieldByName("Id").AsInteger(), 3);
}

TEST_F(TableTest, FindsNumbersAndTruthValuesByTypedTexts) {
  MemoryTable prices("Prices");
  prices.FieldDefs = {{.Name = "Amount", .DataType = ftCurrency},
                      {.Name = "Rate", .DataType = ftFloat},
                      {.Name = "Count", .DataType = ftInteger},
                      {.Name = "Code", .DataType = ftString, .Size = 9},
                      {.Name = "Paid", .DataType = ftBoolean}};
  prices.CreateTable();
  prices.Open();
  // In binary the sum 0.1 + 0.2 is not exactly 0.3, yet the typed text "0.30" has to find it.
  prices.AppendRecord({12.5, 0.1 + 0.2, 7, "7.0", "no"});
  prices.AppendRecord({1 / 3.0, 1e20, 1000, "12.50", "no"});
  // Number columns compare by value: "007" finds 7 and "12.50" finds 12.5, while "seven" finds
  // nothing and raises no error. In the text column Code the characters count, so "12.5" doesn't
  // find "12.50".
  const struct {
    const char *field, *text;
    bool isFound;
  } cases[] = {{"Amount", "12.50", true},  {"Amount", " 12.5 ", true}, {"Amount", "12.51", false},
               {"Amount", "12,50", false}, {"Amount", "0.3333", true}, {"Rate", "0.30", true},
               {"Rate", "1e20", true},     {"Rate", "0.31", false},    {"Count", "007", true},
               {"Count", "1000.0", true},  {"Count", "7.5", false},    {"Count", "seven", false},
               {"Code", "12.50", true},    {"Code", "12.5", false},    {"Paid", "no", true},
               {"Paid", "yes", false}};
  for (const auto& [field, text, isFound] : cases)
    EXPECT_EQ(prices.Locate(field, {text}), isFound) << field << " " << text;
  EXPECT_TRUE(prices.Locate("Amount", {"12.50"}, {.CaseInsensitive = true, .PartialKey = true}));
  EXPECT_EQ(prices.Lookup("Amount", {"12.50"}, "Count").at(0).GetAsInteger(), 7);
  prices.DeleteTable();
}

TEST_F(TableTest, ShowsARange) {
  table.SetIndexName("ByYear");
  // From here until the range is applied, assignments to fields set the key of the range and not
  // the current record. Only fields of the chosen index can take part, so Id is refused.
  table.SetRangeStart();
  table.FieldByName("Year").SetAsInteger(1986);
  EXPECT_KRV_ERROR(table.FieldByName("Id").SetAsInteger(1), 20019, "Field Id is not in");
  table.SetRangeEnd();
  table.FieldByName("Year").SetAsInteger(1990);
  table.ApplyRange();
  // Both ends belong to the range: 1990 is included, while Bert's 1985 and Dora's 2001 lie
  // outside.
  EXPECT_EQ(table.Names(), "Anna Carl ");
  table.CancelRange();
  EXPECT_EQ(table.GetRecordCount(), 4);

  table.AppendRecord({Number(5), TKRVVariant(), TKRVVariant()});
  for (const auto edit : {&TKRVTable::SetRangeStart, &TKRVTable::SetRangeEnd}) {
    (table.*edit)();
    // An empty value at both ends is a key like others and means the records without a year, not a
    // range without limits.
    table.FieldByName("Year").Clear();
  }
  table.ApplyRange();
  EXPECT_EQ(table.GetRecordCount(), 1) << "the record without a year";
}

TEST_F(TableTest, ChangesNothingWhileARangeHasNoIndex) {
  table.SetRangeStart();
  table.FieldByName("Id").SetAsInteger(2);
  table.SetRangeEnd();
  table.FieldByName("Id").SetAsInteger(3);
  table.ApplyRange();
  EXPECT_EQ(table.Names(), "Anna Bert Carl Dora ") << "who reads sees all";
  table.First();
  // The range 2 to 3 can't be applied without an index, so the table stands on Anna, who is
  // outside it. Changes are refused, since they would hit a record that the program believes
  // hidden.
  EXPECT_THROW(table.Delete(), EDatabaseError);
  EXPECT_THROW(table.Edit(), EDatabaseError);
  table.SetIndexFieldNames("Id");
  // The keys set before are still there and take effect as soon as an index on Id is chosen.
  table.ApplyRange();
  EXPECT_EQ(table.Names(), "Bert Carl ");
  table.Edit();
  table.Cancel();
  table.CancelRange();
  EXPECT_EQ(table.GetRecordCount(), 4);
  table.ApplyRange();
  EXPECT_EQ(table.Names(), "Bert Carl ") << "the keys stay";
  table.CancelRange();
  table.SetRangeStart();
  table.FieldByName("Id").SetAsInteger(2);
  table.ApplyRange();
  EXPECT_EQ(table.Names(), "Bert Carl Dora ") << "a new range has no old end";
  table.SetIndexName("");
  table.ApplyRange();
  table.Last();
  // The keys belong to the index on Id. Without that index they neither limit the table nor block
  // changes, so Dora can go.
  table.Delete();
  EXPECT_EQ(table.Names(), "Anna Bert Carl ") << "but not for another index";
}

TEST_F(TableTest, ChangesTheDetailsOfAMasterAfterARangeWithoutAnIndex) {
  table.SetRangeStart();
  table.FieldByName("Id").SetAsInteger(2);
  table.ApplyRange();
  MemoryTable years("Years");
  years.FieldDefs = {{.Name = "Year", .DataType = ftSmallint}};
  years.CreateTable();
  years.Open();
  years.AppendRecord({Number(1985)});
  TDataSource source;
  table.SetIndexName("ByYear");
  Link(table, "Year", source, years);
  EXPECT_EQ(table.Names(), "Bert ");
  // The link to the master limits the table now, not the range left over from the start, so the
  // change is allowed.
  table.Delete();
  EXPECT_EQ(table.GetRecordCount(), 0);
  years.DeleteTable();
}

TEST_F(TableTest, KeepsItsRangeWhenAnIndexIsRefused) {
  table.SetIndexName("ByYear");
  const auto setRange = [&](int year) {
    table.SetRangeStart();
    table.FieldByName("Year").SetAsInteger(year);
    table.SetRangeEnd();
    table.FieldByName("Year").SetAsInteger(year);
  };
  setRange(1990);
  table.ApplyRange();
  // There is no index on Notes. The refusal must leave both the index ByYear and its applied range
  // as they are.
  EXPECT_THROW(table.SetIndexFieldNames("Notes"), EDatabaseError);
  EXPECT_ANY_THROW(table.SetIndexName("None"));
  EXPECT_EQ(table.Names(), "Anna Carl ");
  table.AppendRecord({Number(5), TKRVVariant(), Number(1990)});
  for (const auto edit : {&TKRVTable::SetRangeStart, &TKRVTable::SetRangeEnd}) {
    (table.*edit)();
    table.FieldByName("Year").SetAsInteger(1990);
    // The empty name is part of the key. Three records have the year 1990 by now, and only the new
    // one has no name.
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
  EXPECT_THROW(table.GotoBookmark(bert), EDatabaseError);
  EXPECT_EQ(table.FieldByName("Name").AsString(), "Anna");
  // The failed jump must not disturb the reading position either: after Anna comes Carl, as Bert
  // is deleted.
  table.Next();
  EXPECT_EQ(table.FieldByName("Name").AsString(), "Carl");
}

TEST_F(TableTest, KnowsBookmarks) {
  table.First();
  const TBookmark first = table.GetBookmark();
  table.Last();
  const TBookmark last = table.GetBookmark();
  EXPECT_LT(table.CompareBookmarks(first, last), 0);
  EXPECT_EQ(table.CompareBookmarks(last, last), 0);
  // An empty bookmark is allowed in a comparison and yields exactly 1 here.
  EXPECT_EQ(table.CompareBookmarks({}, last), 1);
  EXPECT_TRUE(table.BookmarkValid(last));
  table.Delete();
  EXPECT_FALSE(table.BookmarkValid(last));
  table.GotoBookmark(first);
  EXPECT_EQ(table.FieldByName("Id").AsInteger(), 1);
  table.SetIndexName("ByYear");
  // A bookmark means a record and not a place in an order, so it still works after the change of
  // index.
  table.GotoBookmark(first);
  EXPECT_THROW(table.GotoBookmark(last), EDatabaseError);
  EXPECT_EQ(table.FieldByName("Id").AsInteger(), 1);
}

TEST_F(TableTest, GoesToARecordByItsNumber) {
  // Returns the name together with the number that the table reports afterwards, so numbers
  // outside the range show where they ended: 99 becomes 4 and 0 becomes 1.
  const auto nameAt = [this](int64_t number) {
    table.SetRecNo(number);
    return table.FieldByName("Name").AsString() + std::to_string(table.GetRecNo()) + " ";
  };
  EXPECT_EQ(nameAt(2) + nameAt(99) + nameAt(0), "Bert2 Dora4 Anna1 ");
  table.SetIndexName("ByYear");
  // The numbers follow the chosen index: by year the order is Bert, Anna, Carl, Dora.
  EXPECT_EQ(nameAt(2) + nameAt(99) + nameAt(-1), "Anna2 Dora4 Bert1 ");
  table.SetFilter("Name = 'carl' OR Id = 2");
  table.SetFiltered(true);
  // The filter respects case at first, so 'carl' matches nobody and Bert alone is left. Number 2
  // therefore ends at 1.
  EXPECT_EQ(nameAt(2), "Bert1 ");
  table.SetFilterOptions({.CaseInsensitive = true});
  EXPECT_EQ(nameAt(2) + nameAt(99), "Carl2 Carl2 ");
  table.SetFilter("Id = 0");
  // No record passes, so there is no name and the number is -1.
  EXPECT_EQ(nameAt(1), "-1 ");
}

}  // namespace
}  // namespace krv
