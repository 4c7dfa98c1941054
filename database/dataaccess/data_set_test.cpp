#include "data_set.h"

#include <gtest/gtest.h>

#include <cstring>
#include <optional>
#include <utility>

#include "params.h"

namespace krv {
namespace {

// A column of numbers, kept in a vector. A record buffer holds the number, its place and the
// calculated fields.
class Numbers : public TDataSet {
 public:
  explicit Numbers(std::vector<int32_t> numbers) : numbers(std::move(numbers)) {
    FieldDefs.push_back({.Name = "Number", .DataType = ftInteger});
  }
  ~Numbers() override { Close(); }

  std::vector<int32_t> numbers;
  bool refuses = false;

  int Value() { return Fields()[0]->AsInteger(); }
  std::string Walk() {
    std::string all;
    for (First(); !Eof(); Next()) all += std::to_string(Value()) + " ";
    return all;
  }

  std::unique_ptr<TKRVStream> CreateBlobStream(TField&, TBlobStreamMode) override { return {}; }

  bool GetFieldData(const TField& field, TKRVVariant& value) override {
    const std::byte* const buffer = Record();
    if (!buffer) return false;
    int32_t number;
    std::memcpy(&number, buffer + (field.FieldNo > 0 ? 0 : kCalculated + 1), 4);
    value.Put(BaseType::Integer, number);
    return true;
  }
  void SetFieldData(TField& field, const TKRVVariant& value) override {
    const auto number = value.As<int32_t>();
    if (field.FieldNo < 0) {
      std::memcpy(Record() + kCalculated + 1, &number, 4);
      return;
    }
    std::memcpy(ActiveBuffer(), &number, 4);
    DataEvent(deFieldChange, &field);
  }

 protected:
  static constexpr size_t kCalculated = 8;

  void OpenCursor() override { CreateFields(); }
  void CloseCursor() override { CloseFields(); }
  TRecordBuffer AllocRecordBuffer() override { return AllocBytes(kCalculated + CalcFieldsSize()); }
  TGetResult GetRecord(std::byte* buffer, TGetMode mode) override {
    const int32_t wanted = place_ + (mode == gmNext) - (mode == gmPrior);
    if (wanted < 0) return grBOF;
    if (wanted >= static_cast<int32_t>(numbers.size())) return grEOF;
    place_ = wanted;
    std::memcpy(buffer, &numbers[static_cast<size_t>(place_)], 4);
    std::memcpy(buffer + 4, &place_, 4);
    return grOK;
  }
  void InternalFirst() override { place_ = -1; }
  void InternalLast() override { place_ = static_cast<int32_t>(numbers.size()); }
  void InternalSetToRecord(const std::byte* buffer) override {
    std::memcpy(&place_, buffer + 4, 4);
  }
  TBookmark GetBookmarkData(const std::byte* buffer) override { return {buffer + 4, buffer + 8}; }
  void InternalGotoBookmark(const TBookmark& mark) override {
    std::memcpy(&place_, mark.data(), 4);
  }
  void InternalInitRecord(std::byte* buffer) override { std::memset(buffer, 0, kCalculated); }
  void InternalPost() override {
    if (refuses) throw EDatabaseError("refused");
    int32_t number, place;
    std::memcpy(&number, ActiveBuffer(), 4);
    std::memcpy(&place, ActiveBuffer() + 4, 4);
    if (State() == dsInsert) {
      place = static_cast<int32_t>(numbers.size());
      std::memcpy(ActiveBuffer() + 4, &place, 4);
      numbers.push_back(number);
    } else {
      numbers[static_cast<size_t>(place)] = number;
    }
  }
  void InternalDelete() override { numbers.erase(numbers.begin() + place_); }

 private:
  int32_t place_ = -1;
};

TEST(DataSet, WalksBothWays) {
  Numbers data({1, 2, 3});
  EXPECT_THROW(data.First(), EDatabaseError);
  data.Open();
  EXPECT_TRUE(data.Bof());
  EXPECT_EQ(data.Walk(), "1 2 3 ");
  EXPECT_EQ(data.Value(), 3) << "the last record stays";
  EXPECT_EQ(data.MoveBy(-5), -2);
  EXPECT_TRUE(data.Bof());
  data.Last();
  const TBookmark last = data.GetBookmark();
  data.First();
  EXPECT_EQ(data.Value(), 1);
  data.GotoBookmark(last);
  EXPECT_EQ(data.Value(), 3);

  Numbers none({});
  none.Open();
  EXPECT_TRUE(none.Bof() && none.Eof() && none.IsEmpty());
  EXPECT_TRUE(none.Fields()[0]->IsNull());
  EXPECT_THROW(none.Delete(), EDatabaseError);
}

TEST(DataSet, EditsInsertsAndDeletes) {
  Numbers data({1, 2, 3});
  data.Open();
  TField& field = data.FieldByName("NUMBER");

  data.Edit();
  field.SetAsString("10");
  data.Next();  // posts
  EXPECT_EQ(data.Value(), 2);
  data.Edit();
  data.Next();  // nothing to post
  data.Edit();
  field.SetAsInteger(30);
  data.Cancel();
  EXPECT_EQ(data.Value(), 3);

  data.First();
  data.Insert();
  field.SetAsInteger(4);
  EXPECT_EQ(data.Value(), 4);
  data.Cancel();
  EXPECT_EQ(data.Value(), 10) << "back to the record before";
  data.Insert();
  field.SetAsInteger(4);
  data.Post();
  EXPECT_EQ(data.Value(), 4);

  data.Delete();
  EXPECT_EQ(data.Value(), 3) << "the neighbour";
  data.First();
  data.Delete();
  EXPECT_EQ(data.Value(), 2);
  EXPECT_EQ(data.Walk(), "2 3 ");
}

// As of a form in which somebody types one record after the other.
TEST(DataSet, LeavesTheNewRecordThatAfterPostBegins) {
  const struct {
    const char* name;
    std::function<void(Numbers& data)> leave;
    int value;
  } ways[] = {{"Next", [](Numbers& data) { data.Next(); }, 3},
              {"Prior", [](Numbers& data) { data.Prior(); }, 2},
              {"First", [](Numbers& data) { data.First(); }, 1},
              {"Refresh", [](Numbers& data) { data.Refresh(); }, 3}};
  for (const auto& [name, leave, value] : ways)
    for (const bool isFilledIn : {false, true}) {
      SCOPED_TRACE(name);
      Numbers data({1, 2});
      data.AfterPost = [&](TDataSet& self) {
        self.Append();
        if (isFilledIn) self.Fields()[0]->SetAsInteger(9);
      };
      data.Open();
      data.Append();
      data.Fields()[0]->SetAsInteger(3);
      leave(data);
      EXPECT_EQ(data.State(), dsBrowse);
      EXPECT_EQ(data.Value(), value);
      EXPECT_EQ(data.Walk(), "1 2 3 ");
    }
}

TEST(DataSet, AsksWhatToDoAboutAFailure) {
  Numbers data({1});
  data.Open();
  data.Edit();
  data.Fields()[0]->SetAsInteger(5);
  data.refuses = true;
  EXPECT_THROW(data.Post(), EDatabaseError);
  EXPECT_EQ(data.State(), dsEdit) << "the user can correct the value";
  data.OnPostError = [](TDataSet&, const std::exception&, TDataAction& action) {
    action = daAbort;
  };
  EXPECT_THROW(data.Post(), EAbort);
  data.OnPostError = [](TDataSet& self, const std::exception&, TDataAction& action) {
    static_cast<Numbers&>(self).refuses = false;
    action = daRetry;
  };
  data.Post();
  EXPECT_EQ(data.numbers[0], 5);
  data.Edit();
  data.Fields()[0]->OnValidate = [](TField&, const TKRVVariant& value) {
    if (value.GetAsInteger() < 0) throw EDatabaseError("below zero");
  };
  EXPECT_THROW(data.Fields()[0]->SetAsInteger(-1), EDatabaseError);
  EXPECT_EQ(data.Value(), 5);
}

TEST(DataSet, CalculatesFields) {
  Numbers data({1, 2});
  TField& twice = data.AddCalculatedField({.Name = "Twice", .DataType = ftInteger});
  data.OnCalcFields = [&](TDataSet& self) {
    twice.SetAsInteger(2 * static_cast<Numbers&>(self).Value());
  };
  data.Open();
  EXPECT_EQ(twice.AsInteger(), 2);
  data.Next();
  EXPECT_EQ(twice.AsInteger(), 4);
  data.Edit();
  data.Fields()[0]->SetAsInteger(7);
  EXPECT_EQ(twice.AsInteger(), 14);
}

// An edit field: holds what the user types until it is asked for, and shows one column.
class Box : public TDataLink {
 public:
  explicit Box(TField& field) : field_(field) {}
  void Type(int number) {
    DataSet()->Edit();
    typed_ = number;
  }
  bool IsTyped() const { return typed_.has_value(); }
  int shown = 0;

 protected:
  void RecordChanged(TField* field) override {
    if (field && field != &field_) return;
    typed_.reset();
    shown = field_.AsInteger();
  }
  void CheckBrowseMode() override {
    if (typed_) field_.SetAsInteger(*std::exchange(typed_, {}));
  }

 private:
  TField& field_;
  std::optional<int> typed_;
};

TEST(DataLink, HandsOverWhatTheUserHasTyped) {
  Numbers data({1, 2, 3});
  TField& twice = data.AddCalculatedField({.Name = "Twice", .DataType = ftInteger});
  data.OnCalcFields = [&](TDataSet& self) {
    twice.SetAsInteger(2 * static_cast<Numbers&>(self).Value());
  };
  data.Open();
  TDataSource source;
  source.SetDataSet(&data);
  Box box(*data.Fields()[0]), sum(twice);
  box.SetDataSource(&source);
  sum.SetDataSource(&source);
  box.Type(10);
  data.DisableControls();
  data.Post();
  EXPECT_EQ(data.Value(), 10);
  data.EnableControls();
  box.Type(20);
  data.DisableControls();
  data.Cancel();
  data.Next();
  data.Edit();
  data.Post();
  EXPECT_EQ(data.Value(), 2) << "that was typed into the record before";
  data.EnableControls();
  box.Type(30);
  data.DisableControls();
  data.Fields()[0]->SetAsInteger(5);
  data.Post();
  EXPECT_EQ(data.Value(), 5) << "the program has changed what was typed";
  data.EnableControls();
  data.Edit();
  data.Fields()[0]->SetAsInteger(4);
  EXPECT_EQ(sum.shown, 8);
  sum.Type(0);
  data.Fields()[0]->SetAsInteger(4);
  EXPECT_TRUE(sum.IsTyped()) << "nothing has changed there";
}

// As a form does that saves each change at once.
TEST(DataLink, MayPostWhatAControlHandsOver) {
  struct : TDataLink {
    bool isTyped = false;
    void CheckBrowseMode() override {
      if (isTyped) DataSet()->Fields()[0]->SetAsInteger(9);
      isTyped = false;
    }
  } box;
  struct : TDataLink {
    void RecordChanged(TField* field) override {
      if (field) DataSet()->Post();
    }
  } saver;
  Numbers data({1, 2});
  data.Open();
  TDataSource source;
  source.SetDataSet(&data);
  box.SetDataSource(&source);
  saver.SetDataSource(&source);
  box.isTyped = true;
  data.Edit();
  data.Post();
  EXPECT_EQ(data.Value(), 9);
  EXPECT_EQ(data.State(), dsBrowse);
}

TEST(DataLink, WrongTextPreventsOnlyThePost) {
  struct : TDataLink {
    void CheckBrowseMode() override {
      if (DataSet()->State() == dsEdit) DatabaseError("'abc' is not a number");
    }
  } box;
  Numbers data({1, 2});
  data.Open();
  TDataSource source;
  source.SetDataSet(&data);
  box.SetDataSource(&source);
  data.Edit();
  data.DisableControls();
  EXPECT_THROW(data.Next(), EDatabaseError);
  data.Cancel();
  data.Next();
  data.Edit();
  data.Post();
  data.EnableControls();
  EXPECT_EQ(data.Value(), 2);
}

// As of a control that shows the records around the current one.
TEST(DataSet, IsWalkedThroughWithinALoop) {
  class List : public TDataLink {
    void RecordChanged(TField*) override {
      if (std::exchange(isReading_, true)) return;
      for (TDataSetWalk walk(*DataSet()); walk.Next();) {
      }
      isReading_ = false;
    }
    bool isReading_ = false;
  } list;
  Numbers data({1, 2, 3});
  data.Open();
  TDataSource source;
  source.SetDataSet(&data);
  list.SetDataSource(&source);
  int rounds = 0;
  for (data.First(); !data.Eof() && rounds < 9; data.Next()) ++rounds;
  EXPECT_EQ(rounds, 3);
}

TEST(DataLink, FollowsTheMastersFields) {
  Numbers master({1, 2});
  TDataSource source;
  source.SetDataSet(&master);
  int changes = 0, ends = 0;
  TMasterDataLink link;
  link.OnMasterChange = [&] { ++changes; };
  link.OnMasterDisable = [&] { ++ends; };
  link.SetFieldNames("Number");
  link.SetDataSource(&source);
  EXPECT_EQ(changes, 0);

  master.Open();
  EXPECT_EQ(link.Fields().size(), 1u);
  EXPECT_EQ(changes, 1);
  master.Next();
  EXPECT_EQ(changes, 2);
  master.DisableControls();
  master.First();
  EXPECT_EQ(changes, 2);
  master.EnableControls();
  EXPECT_EQ(changes, 3);
  ends = 0;
  master.Close();
  EXPECT_EQ(ends, 1);
  EXPECT_TRUE(link.Fields().empty());
}

TEST(Params, AreFoundInSqlText) {
  TParams params = TParams::ParseSQL(
      "SELECT ':no', \"a:b\" FROM t -- :no\n WHERE a = :First AND b=:second/*:no*/ AND c > :FIRST");
  ASSERT_EQ(params.size(), 2u);
  EXPECT_EQ(params[0].Name, "First");
  TParams values = TParams::ParseSQL(":SECOND");
  values[0].Value.SetAsInteger(5);
  params.AssignValues(values);
  EXPECT_EQ(params.ParamByName("Second").Value.GetAsInteger(), 5);
  EXPECT_THROW(params.ParamByName("third"), EDatabaseError);
  EXPECT_EQ(TParams::ParseSQL("VALUES (?, ?)")[1].Name, "Param2");
}

TEST(IndexDefs, AreFoundByTheirFields) {
  const TIndexDefs indexes = {{.Name = "ByName", .Fields = "Name;City"},
                              {.Name = "ByCity", .Fields = "City"}};
  EXPECT_EQ(FindIndexForFields(indexes, "name").Name, "ByName");
  const TIndexDefs odd = {{.Name = "Down", .Fields = "a", .DescFields = "A"},
                          {.Name = "NoCase", .Fields = "a;b", .CaseInsFields = "a"},
                          {.Name = "Up", .Fields = "a;b;c", .DescFields = "b"}};
  EXPECT_EQ(FindIndexForFields(odd, "a").Name, "Up") << "as users sort";
  EXPECT_EQ(FindIndexForFields(odd, "a;b").Name, "NoCase");
  EXPECT_EQ(FindIndexForFields(indexes, "Name, City").Name, "ByName");
  EXPECT_THROW(FindIndexForFields(indexes, "City;Name"), EDatabaseError);
}

TEST(Component, EndsWithItsOwner) {
  TComponent owner;
  owner.SetName("Form1");
  new TDataSource(&owner);
  delete new TDataSource(&owner);
  EXPECT_EQ(owner.Components().size(), 1u);
  try {
    DatabaseError("Failed", &owner);
  } catch (const EDatabaseError& error) {
    EXPECT_STREQ(error.what(), "Form1: Failed");
  }
}

}  // namespace
}  // namespace krv
