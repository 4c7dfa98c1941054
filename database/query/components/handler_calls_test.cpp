// Event handlers that read: a table of what each may ask the data set that calls it, and a random walk
// in which they ask for everything all the time, beside a plain model.

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <map>
#include <random>
#include <set>
#include <utility>

#include "query.h"
#include "table.h"

namespace krv {
namespace {

TKRVVariant Number(int number) {
  TKRVVariant value;
  value.SetAsInteger(number);
  return value;
}

std::string MemoOf(int id) { return std::string(static_cast<size_t>(id) * 700, 'm'); }

// The tables are in memory, or in a file.
class Handlers : public testing::TestWithParam<const char*> {
 protected:
  void SetUp() override {
    if (GetParam() != std::string("MEMORY")) {
      file = std::filesystem::temp_directory_path() / ("handlers_" + std::to_string(getpid()));
      database.SetDatabaseName(GetParam());
      database.SetDatabaseFileName(file);
      database.CreateDatabase();
    }
    for (TKRVDataSet* set : std::initializer_list<TKRVDataSet*>{&table, &other, &query})
      set->SetDatabaseName(GetParam());
    table.SetTableName("People");
    other.SetTableName("People");
  }
  void TearDown() override {
    for (TDataSet* set : std::initializer_list<TDataSet*>{&table, &other, &query}) set->Close();
    Run("DROP TABLE People");
    database.Close();
    if (!file.empty()) std::filesystem::remove(file);
  }
  void Run(const std::string& sql) {
    query.SetSQL(sql);
    query.ExecSQL();
  }
  void Add(int id, const std::string& name, const std::string& memo) {
    other.Open();
    other.Append();
    other.FieldByName("Id").SetAsInteger(id);
    other.FieldByName("Name").SetAsString(name);
    other.FieldByName("Memo").SetAsString(memo);
    other.Post();
  }

  std::string file;
  TKRVDatabase database;
  TKRVTable table, other;
  TKRVQuery query;
};

TEST_P(Handlers, AskTheDataSetThatCallsThem) {
  Run("CREATE TABLE People (Id INTEGER, Name VARCHAR(20), Memo MEMO, Age INTEGER)");
  for (int id = 1; id <= 4; ++id) Add(id, "n" + std::to_string(id), MemoOf(id));
  other.First();
  table.AddCalculatedField({.Name = "Twice", .DataType = ftInteger});
  table.Open();
  std::map<int, TBookmark> marks;
  for (; !table.Eof(); table.Next())
    marks[table.FieldByName("Id").AsInteger()] = table.GetBookmark();

  // One letter for each call: "+" for the right answer, "-" for a refusal.
  const auto ask = [&](TDataSet& self) {
    const int id = self.FieldByName("Id").AsInteger();
    const bool isNew = id == 0 || id > 4;
    const auto memo = isNew ? self.FieldByName("Memo").AsString() : MemoOf(id);
    const std::function<bool()> calls[] = {
        [&] { return isNew || self.FieldByName("Name").AsString() == "n" + std::to_string(id); },
        [&] { return self.FieldByName("Memo").AsString() == memo; },
        [&] {
          const auto stream = self.CreateBlobStream(self.FieldByName("Memo"), bmRead);
          return stream->GetSize() == std::ssize(memo);
        },
        [&] { return self.GetBookmark() == (isNew ? TBookmark() : marks[id]); },
        [&] { return self.GetRecNo() == (isNew ? -1 : id); },
        [&] { return self.GetRecordCount() == 4; },
        [&] {
          return self.Lookup("Id", {Number(3)}, "Name;Memo").at(1).GetAsString() == MemoOf(3);
        },
        [&] { return table.CompareBookmarks(marks[1], marks[2]) < 0; },
        [&] { return other.Locate("Id", {Number(2)}) && other.GetRecNo() == 2; },
    };
    std::string answers;
    for (const auto& call : calls) {
      try {
        answers += call() ? '+' : '?';
      } catch (const EDatabaseError&) {
        answers += '-';
      }
    }
    return answers;
  };
  const auto isMoveRefused = [](TDataSet& self) {
    for (const auto move : {&TDataSet::First, &TDataSet::Edit, &TDataSet::Append, &TDataSet::Delete,
                            &TDataSet::Cancel, &TDataSet::Refresh, &TDataSet::Close}) {
      try {
        (self.*move)();
        return false;
      } catch (const EDatabaseError&) {
      }
    }
    return true;
  };
  std::map<std::string, std::set<std::string>> answers;
  const auto answer = [&](const char* event) {
    return [&, event](TDataSet& self) { answers[event].insert(ask(self)); };
  };
  const struct {
    const char* name;
    TDataSet::NotifyEvent TDataSet::*event;
  } events[] = {
      {"BeforeScroll", &TDataSet::BeforeScroll}, {"AfterScroll", &TDataSet::AfterScroll},
      {"BeforeEdit", &TDataSet::BeforeEdit},     {"AfterEdit", &TDataSet::AfterEdit},
      {"BeforePost", &TDataSet::BeforePost},     {"AfterPost", &TDataSet::AfterPost},
      {"BeforeInsert", &TDataSet::BeforeInsert}, {"AfterInsert", &TDataSet::AfterInsert},
      {"OnNewRecord", &TDataSet::OnNewRecord},   {"BeforeCancel", &TDataSet::BeforeCancel},
      {"AfterCancel", &TDataSet::AfterCancel},   {"BeforeRefresh", &TDataSet::BeforeRefresh},
      {"AfterRefresh", &TDataSet::AfterRefresh}, {"BeforeDelete", &TDataSet::BeforeDelete}};
  for (const auto& [name, event] : events) table.*event = answer(name);
  table.OnCalcFields = [&](TDataSet& self) {
    answers["OnCalcFields"].insert(ask(self));
    EXPECT_TRUE(isMoveRefused(self));
    EXPECT_ANY_THROW(self.FieldByName("Age").SetAsInteger(1)) << "it would look modified by others";
    self.FieldByName("Twice").SetAsInteger(2 * self.FieldByName("Id").AsInteger());
  };
  const auto work = [&] {
    for (table.First(); !table.Eof(); table.Next())
      EXPECT_EQ(table.FieldByName("Twice").AsInteger(), 2 * table.FieldByName("Id").AsInteger());
    table.First();
    table.Edit();
    table.FieldByName("Age").SetAsInteger(static_cast<int>(answers.size()));
    table.Post();
    table.Append();
    table.FieldByName("Id").SetAsInteger(9);
    table.FieldByName("Memo").SetAsString("new");
    table.Cancel();
    table.Refresh();
    table.BeforeDelete = [&](TDataSet& self) {
      answers["BeforeDelete"].insert(ask(self));
      throw EAbort();
    };
    EXPECT_THROW(table.Delete(), EAbort);
  };
  work();
  EXPECT_EQ(answers.size(), std::size(events) + 1);
  for (const auto& [event, given] : answers)
    EXPECT_EQ(given, std::set<std::string>{"+++++++++"}) << event;

  answers.clear();
  bool isUpdateTried = false;
  table.SetOnFilterRecord([&](TDataSet& self, bool& accept) {
    answers["OnFilterRecord"].insert(ask(self));
    EXPECT_TRUE(isMoveRefused(self));
    EXPECT_EQ(self.FieldByName("Twice").AsInteger(), 2 * self.FieldByName("Id").AsInteger());
    if (!std::exchange(isUpdateTried, true)) {
      EXPECT_ANY_THROW(Run("UPDATE People SET Age = 77")) << "the scan is between two records";
    }
    accept = self.FieldByName("Id").AsInteger() < 9;
  });
  table.SetFiltered(true);
  work();
  // Within a filter, fields are calculated without a look at other records.
  EXPECT_EQ(answers["OnFilterRecord"], std::set<std::string>{"++++----+"});
  EXPECT_EQ(answers["OnCalcFields"], (std::set<std::string>{"+++++++++", "++++----+"}));
  answers.erase("OnFilterRecord");
  answers.erase("OnCalcFields");
  for (const auto& [event, given] : answers)
    EXPECT_EQ(given, std::set<std::string>{"+++++++++"}) << event;
  table.SetFiltered(false);
  table.SetOnFilterRecord({});

  // A data set that is being imported can't be moved, edited or closed by its handlers.
  table.OnCalcFields = {};
  TKRVTable copy;
  copy.SetInMemory(true);
  copy.SetTableName("Copy");
  answers.clear();
  copy.OnImportProgress = [&](TComponent&, int, bool&) {
    answers["OnImportProgress"].insert(ask(table));
    EXPECT_TRUE(isMoveRefused(table));
  };
  std::string log;
  EXPECT_TRUE(copy.ImportTable(table, log)) << log;
  copy.Open();
  EXPECT_EQ(copy.GetRecordCount(), 4);
  EXPECT_EQ(answers["OnImportProgress"], std::set<std::string>{"+++++++++"});
  copy.DeleteTable();
}

// The records as they should be, by their IDs, in whose order the table shows them.
struct Person {
  std::string Name, Memo;
  bool operator==(const Person&) const = default;
};

TEST_P(Handlers, ReadEverythingOnARandomWalk) {
  constexpr unsigned kSeeds = 4;
  for (unsigned seed = 0; seed < kSeeds; ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    const auto below = [&](size_t limit) { return static_cast<int>(random() % limit); };
    Run("CREATE TABLE People (Id INTEGER, Name VARCHAR(20), Memo MEMO)");
    other.AddIndex({.Name = "ById", .Fields = "Id", .Unique = seed % 2 == 1});
    std::map<int, Person> people;
    const auto makeUp = [&]() -> Person {
      return {"n" + std::to_string(below(50)),
              std::string(static_cast<size_t>(below(3) * below(3000)), 'm')};
    };
    for (int id = 10; id < 200; id += 10) {
      people[id] = makeUp();
      Add(id, people[id].Name, people[id].Memo);
    }
    bool isFiltered = false;
    const auto passes = [](const Person& person) { return person.Memo.size() % 3 != 1; };
    const auto shown = [&] {
      std::vector<int> ids;
      for (const auto& [id, person] : people)
        if (!isFiltered || passes(person)) ids.push_back(id);
      return ids;
    };
    const auto read = [](TDataSet& self) -> Person {
      return {self.FieldByName("Name").AsString(), self.FieldByName("Memo").AsString()};
    };

    TKRVTable walked;
    walked.SetDatabaseName(GetParam());
    walked.SetTableName("People");
    walked.SetIndexName("ById");
    walked.AddCalculatedField({.Name = "Size", .DataType = ftInteger});
    walked.AddLookupField({.Name = "Again", .DataType = ftString, .Size = 20},
                          {"Id", &other, "Id", "Name"});
    walked.OnCalcFields = [&](TDataSet& self) {
      const Person person = read(self);
      try {
        self.GetRecNo();
        self.Lookup("Id", {Number(below(200))}, "Name;Memo");
        self.GetRecordCount();
      } catch (const EDatabaseError&) {
        // Filters may not ask these questions.
      }
      self.FieldByName("Size").SetAsInteger(static_cast<int>(person.Memo.size()));
    };
    walked.SetOnFilterRecord([&](TDataSet& self, bool& accept) {
      const Person person = read(self);
      accept = passes(person);
      EXPECT_EQ(self.FieldByName("Size").AsInteger(), std::ssize(person.Memo));
      EXPECT_ANY_THROW(self.GetRecNo());
    });
    walked.Open();
    int at = 10;
    const auto toNeighbour = [&] {
      const std::vector<int> ids = shown();
      if (ids.empty()) return;
      const auto next = std::ranges::lower_bound(ids, at);
      at = next == ids.end() ? ids.back() : *next;
    };
    const auto moveBy = [&](int distance) {
      const std::vector<int> ids = shown();
      const int here = static_cast<int>(std::ranges::find(ids, at) - ids.begin());
      at = ids[static_cast<size_t>(
          std::clamp(here + distance, 0, static_cast<int>(ids.size()) - 1))];
    };
    const auto write = [&](const Person& person) {
      walked.FieldByName("Name").SetAsString(person.Name);
      if (below(2)) {
        walked.FieldByName("Memo").SetAsString(person.Memo);
      } else {
        const auto stream = walked.CreateBlobStream(walked.FieldByName("Memo"), bmWrite);
        stream->Write(std::as_bytes(std::span(person.Memo)));
      }
    };
    for (int step = 0; step < 150 && !HasFailure(); ++step) {
      const int what = below(14);
      SCOPED_TRACE("step " + std::to_string(step) + ", operation " + std::to_string(what));
      if (shown().empty()) break;
      switch (what) {
        case 0:
          walked.First();
          at = shown().front();
          break;
        case 1:
          walked.Last();
          at = shown().back();
          break;
        case 2:
        case 3:
        case 4: {
          const int distance = below(9) - 4;
          walked.MoveBy(distance);
          moveBy(distance);
          break;
        }
        case 5: {
          const int id = below(200);
          const bool isThere = std::ranges::count(shown(), id) > 0;
          EXPECT_EQ(walked.Locate("Id", {Number(id)}), isThere);
          if (isThere) at = id;
          break;
        }
        case 6:
        case 7: {
          const Person person = makeUp();
          walked.Edit();
          write(person);
          if (below(3)) {
            below(2) ? walked.Post() : walked.CheckBrowseMode();
            people[at] = person;
            toNeighbour();
          } else {
            walked.Cancel();
          }
          break;
        }
        case 8: {
          const Person person = makeUp();
          const int id = below(200);
          if (people.contains(id)) break;
          walked.Append();
          walked.FieldByName("Id").SetAsInteger(id);
          write(person);
          walked.Post();
          people[id] = person;
          at = id;
          toNeighbour();
          break;
        }
        case 9:
          walked.Delete();
          people.erase(at);
          toNeighbour();
          break;
        case 10:
          isFiltered = !isFiltered;
          walked.SetFiltered(isFiltered);
          if (!shown().empty()) at = shown().front();
          break;
        case 11: {  // another user's change
          people[at].Name = "x" + std::to_string(step);
          Run("UPDATE People SET Name = '" + people[at].Name +
              "' WHERE Id = " + std::to_string(at));
          EXPECT_EQ(walked.FieldByName("Memo").AsString(), people[at].Memo);
          walked.Refresh();
          break;
        }
        case 12: {
          const std::vector<int> ids = shown();
          const int number = below(ids.size());
          walked.SetRecNo(number + 1);
          at = ids[static_cast<size_t>(number)];
          break;
        }
        default: {
          const bool wasFiltered = std::exchange(isFiltered, true);
          const std::vector<int> ids = shown();
          isFiltered = wasFiltered;
          const auto next = std::ranges::upper_bound(ids, at);
          EXPECT_EQ(walked.FindNext(), next != ids.end());
          if (next != ids.end()) at = *next;
        }
      }
      const std::vector<int> ids = shown();
      EXPECT_EQ(walked.GetRecordCount(), std::ssize(ids));
      if (ids.empty()) break;
      EXPECT_EQ(walked.FieldByName("Id").AsInteger(), at);
      EXPECT_EQ(walked.GetRecNo(), std::ranges::find(ids, at) - ids.begin() + 1);
      EXPECT_TRUE(read(walked) == people[at]);
      EXPECT_EQ(walked.FieldByName("Size").AsInteger(), std::ssize(people[at].Memo));
      EXPECT_EQ(walked.FieldByName("Again").AsString(), people[at].Name);
    }
    walked.Close();
    other.Close();
    if (HasFailure()) return;
    if (seed + 1 < kSeeds) Run("DROP TABLE People");
  }
}

INSTANTIATE_TEST_SUITE_P(Databases, Handlers, testing::Values("MEMORY", "File"),
                         [](const auto& given) { return std::string(given.param); });

}  // namespace
}  // namespace krv
