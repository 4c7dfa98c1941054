// Scans against a plain model: cursors with random settings go through a small table in every way
// there is, while records change, indexes come and go, and transactions are undone.

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <climits>
#include <cstring>
#include <map>
#include <optional>
#include <random>
#include <set>
#include <sstream>

#include "bits_array.h"
#include "cursor.h"
#include "table_data.h"
#include "test_files.h"

namespace krv {
namespace {

using enum TKRVKeyRelation;

constexpr int kNull = INT_MIN;  // below all others, as in an index
enum Field : size_t { Id, A, B, kFields };
constexpr const char* kNames[] = {"id", "a", "b"};

struct Row {
  int64_t Number = 0;  // rises in the order of the storage
  std::array<int, kFields> Values = {};
  bool operator==(const Row&) const = default;
};

bool Stands(int value, TKRVKeyRelation relation, int other) {
  switch (relation) {
    case Equal:
      return value == other;
    case Less:
      return value < other;
    case Greater:
      return value > other;
    case LessOrEqual:
      return value <= other;
    case GreaterOrEqual:
      return value >= other;
    default:
      return true;
  }
}

// One of several lists of comparisons must hold. What is compared with NULL doesn't.
class Condition : public TKRVBaseExpression {
 public:
  struct Comparison {
    Field Of;
    TKRVKeyRelation Relation;
    int Value;
  };

  // fields_ is a reference, so the definitions must outlive the condition. values_ repeats the
  // numbers as variants, in the shape of alternatives_, because List hands out pointers to
  // variants.
  Condition(const TKRVFieldDefs& fields, std::vector<std::vector<Comparison>> alternatives)
      : fields_(fields), alternatives_(std::move(alternatives)) {
    for (const auto& all : alternatives_) {
      std::vector<TKRVVariant>& values = values_.emplace_back(all.size());
      for (size_t i = 0; i < all.size(); ++i) values[i].SetAsInteger(all[i].Value);
    }
  }

  bool Holds(const Row& row) const {
    return std::ranges::any_of(alternatives_, [&](const auto& all) {
      return std::ranges::all_of(all, [&](const Comparison& comparison) {
        const int value = row.Values[comparison.Of];
        return value != kNull && Stands(value, comparison.Relation, comparison.Value);
      });
    });
  }

  void AssignRecordBuffer(const std::byte* record) override { record_ = record; }
  bool IsTrue() override;
  bool IsEmpty() const override { return false; }
  // A single list of comparisons is told through ListComparisons, several through
  // ListAlternatives; the other of the two then adds nothing.
  bool IsAllListed() const override { return alternatives_.size() == 1; }
  void ListComparisons(std::vector<TKRVFieldComparison>& found) const override {
    if (IsAllListed()) List(0, found);
  }
  void ListAlternatives(std::vector<TKRVAlternatives>& found) const override {
    if (IsAllListed()) return;
    TKRVAlternatives& all = found.emplace_back(alternatives_.size());
    for (size_t i = 0; i < all.size(); ++i) List(i, all[i]);
  }

  std::string Describe() const {
    constexpr const char* kSigns[] = {"", " = ", " < ", " > ", " <= ", " >= "};
    std::ostringstream text;
    for (const auto& all : alternatives_)
      for (const Comparison& comparison : all)
        text << (&comparison != &all[0]      ? " and "
                 : &all != &alternatives_[0] ? " or "
                                             : "")
             << kNames[comparison.Of] << kSigns[static_cast<int>(comparison.Relation)]
             << comparison.Value;
    return text.str();
  }

  int64_t Tests = 0;

 private:
  void List(size_t alternative, std::vector<TKRVFieldComparison>& found) const {
    for (size_t i = 0; i < values_[alternative].size(); ++i) {
      const auto [field, relation, value] = alternatives_[alternative][i];
      // The pointers lead into the condition itself, which must live as long as what was listed is
      // in use.
      found.push_back({field, relation, &values_[alternative][i], false});
      // NULL sorts below all numbers in an index, so the records for a < 8 would begin with those
      // where a is NULL, which the condition refuses. The second comparison, greater than NULL,
      // cuts them off.
      if (relation == Less || relation == LessOrEqual)
        found.push_back({field, Greater, &null_, false});
    }
  }

  const TKRVFieldDefs& fields_;
  std::vector<std::vector<Comparison>> alternatives_;
  std::vector<std::vector<TKRVVariant>> values_;
  const TKRVVariant null_;
  const std::byte* record_ = nullptr;
};

Row ReadRow(const TKRVFieldDefs& fields, const std::byte* record) {
  Row row;
  for (size_t i = 0; i < kFields; ++i) {
    std::memcpy(&row.Values[i], record + fields[i].MemoryOffset, sizeof(int));
    // The bit has the last word: whatever bytes lie in the place of a NULL field are replaced by
    // kNull.
    if (IsBitSet(i, record)) row.Values[i] = kNull;
  }
  return row;
}

// Asks the same Holds as the model does, with a row decoded from the buffer that was assigned
// last. Each call counts, and ScanWorkTest sets limits to that count.
bool Condition::IsTrue() {
  ++Tests;
  return Holds(ReadRow(fields_, record_));
}

using Rows = std::map<int64_t, Row>;  // by their numbers

struct Order {
  const char* Index;
  std::vector<std::pair<Field, bool>> Columns;  // true: descending

  // Compares only the first columns, so that ranges and distinct keys can use a part of the key.
  // With byA, where B descends, (5, 4) comes before (5, 2): A is equal, and 4 < 2 is false, which
  // differs from true and gives -1.
  int Compare(const Row& a, const Row& b, size_t columns) const {
    for (size_t i = 0; i < columns; ++i) {
      const auto [field, isDescending] = Columns[i];
      if (a.Values[field] != b.Values[field])
        return (a.Values[field] < b.Values[field]) != isDescending ? -1 : 1;
    }
    return 0;
  }
  // Equal keys go by Number. Without columns Compare gives 0 for each pair, so the storage order
  // remains.
  bool IsBefore(const Row& a, const Row& b) const {
    const int order = Compare(a, b, Columns.size());
    return order != 0 ? order < 0 : a.Number < b.Number;
  }
};
// These are picked by position: 0 is the storage order without an index, 1 and 2 exist from the
// start, and 3 is made and dropped while ScanTest runs.
const Order kOrders[] = {
    {"", {}}, {"byId", {{Id, false}}}, {"byA", {{A, false}, {B, true}}}, {"byB", {{B, false}}}};

// A cursor and what it should show of `rows`.
class View : public TKRVLocalCursor {
 public:
  View(TKRVLocalSession& session, Rows& rows, std::mt19937& random)
      : TKRVLocalCursor(session, "T"), rows_(rows), random_(random) {
    Open();
    for (OwnedRecord* buffer : {&record_, &old_, &low_, &high_}) *buffer = AllocRecordBuffer();
    RecordBuffer = record_.get();
    OldRecordBuffer = old_.get();
  }
  // sqlFilter_ is destroyed before the base class, which must not be left with a pointer to it.
  ~View() { SetSQLFilterExpression(nullptr); }

  // Gives 0 to limit - 1, so limit must be above 0. The draws of a run share one generator, so a
  // seed repeats the run, and one more draw anywhere changes what follows.
  int Below(int limit) { return static_cast<int>(random_() % static_cast<unsigned>(limit)); }
  bool IsInOrderOfB() const { return order_ == &kOrders[3]; }
  void DoSomething();
  std::string Describe() const;
  void Insert();
  void Add(Row row);
  void Restart() {
    InitFieldDefs();
    ChangeSettings();
    GoToBegin();
  }
  void GoToBegin() {
    SetToBegin();
    place_ = {};
    isAtEnd_ = false;
  }

 private:
  int64_t NumberOf(TKRVRecordID id) { return TableData()->Records->RecordIDToRecordNo(id); }
  // The number comes from the ID behind the record's data. After GetRecord the ID is in
  // CurrentRecordID, so callers write it there before they read the buffer.
  Row Read(const std::byte* record) {
    Row row = ReadRow(TableFieldDefs, record);
    row.Number = NumberOf(TKRVRecordID::Read(record + DataSize));
    return row;
  }
  void Write(const Row& row, std::byte* record) {
    for (size_t i = 0; i < kFields; ++i) {
      TKRVVariant value;
      if (row.Values[i] != kNull) value.SetAsInteger(row.Values[i]);
      SetFieldValue(value, i, record);
    }
  }
  Row Draw() {
    Row row;
    row.Values = {Below(10000), Below(10) ? Below(20) : kNull, Below(6)};
    return row;
  }
  std::unique_ptr<Condition> DrawCondition();
  std::vector<Row> Shown(const Condition* further = nullptr) const;
  std::optional<Row> Neighbour(bool forward) const;
  void StandOnRow(const Row& row, bool hasRead);
  void Step(bool forward);
  void StepMany(bool forward);
  void ReadInAnyOrder();
  void ChangeSettings();
  void Change();

  Rows& rows_;
  std::mt19937& random_;
  OwnedRecord record_, old_, low_, high_;
  std::unique_ptr<Condition> sqlFilter_;
  const Condition* filter_ = nullptr;  // the cursor's
  bool hasCallback_ = false;
  const Order* order_ = &kOrders[0];
  TKRVRangeBound lowBound_, highBound_;

  // A copy and no pointer into rows_, as the other view may change or delete the record; Neighbour
  // then goes on from where it was.
  std::optional<Row> place_;  // as it was read
  bool isAtEnd_ = false;      // without a place: behind the last record
};

std::unique_ptr<Condition> View::DrawCondition() {
  // Two thirds of the conditions are one list, a sixth are two alternatives and a sixth are 20 to
  // 39. Those long ones only compare Id for equality, like an IN list.
  std::vector<std::vector<Condition::Comparison>> alternatives(
      Below(3)   ? 1
      : Below(2) ? 2
                 : static_cast<size_t>(20 + Below(20)));
  for (auto& all : alternatives) {
    const TKRVKeyRelation relations[] = {Equal, Less, Greater, LessOrEqual, GreaterOrEqual};
    const bool isLong = alternatives.size() > 2;
    for (int i = isLong ? 1 : 1 + Below(2); i > 0; --i) {
      const Row row = Draw();
      const auto field = isLong ? Id : static_cast<Field>(Below(kFields));
      // Seven of eight values for Id come from present records, as one drawn from 10000 would
      // seldom hit. std::max turns a drawn kNull into 0, so no comparison is with NULL.
      const int value = field == Id && !rows_.empty() && Below(8)
                            ? std::next(rows_.begin(), Below(int(rows_.size())))->second.Values[Id]
                            : std::max(row.Values[field], 0);
      all.push_back({field, isLong || Below(2) ? Equal : relations[Below(5)], value});
    }
  }
  return std::make_unique<Condition>(TableFieldDefs, std::move(alternatives));
}

void View::ChangeSettings() {
  CancelRange();
  SetDistinctKeyCount(0);
  order_ = &kOrders[Below(std::ranges::count(IndexDefs, "byB", &TKRVIndexDef::Name) ? 4 : 3)];
  SetIndexName(order_->Index);
  auto filter = Below(3) ? nullptr : DrawCondition();
  // Taken before the move, since `filter` is empty afterwards and Shown still needs the condition.
  filter_ = filter.get();
  SetFilter(std::move(filter));
  // The view owns this condition and the cursor gets a bare pointer. The assignment frees the
  // former one, so nothing may use the cursor before the next line.
  sqlFilter_ = Below(2) ? nullptr : DrawCondition();
  SetSQLFilterExpression(sqlFilter_.get());
  hasCallback_ = Below(6) == 0;
  // Shown repeats this test, so both must change together.
  SetFilterCallback(
      hasCallback_
          ? [this](
                const std::byte* record) { return ReadRow(TableFieldDefs, record).Values[B] != 3; }
          : std::function<bool(const std::byte*)>());
  WantedRecords = Below(2) * (1 + Below(10));
  lowBound_ = highBound_ = {};
  if (!order_->Columns.empty() && Below(3) == 0) {
    Row a = Draw(), b = Draw();
    // Keeps the lower bound from lying behind the upper one in the order of the index.
    if (order_->Compare(b, a, order_->Columns.size()) < 0) std::swap(a, b);
    Write(a, low_.get());
    Write(b, high_.get());
    // 0 stands for the whole key, as in Shown; 1 takes only A in the order byA.
    const auto columns = [&] { return Below(static_cast<int>(order_->Columns.size()) + 1); };
    // The bounds point into low_ and high_, which must stay unchanged while the range is set.
    if (Below(4)) lowBound_ = {low_.get(), Below(2) == 0, columns()};
    if (Below(4)) highBound_ = {high_.get(), Below(2) == 0, columns()};
    SetRange(lowBound_, highBound_);
  }
  if (!order_->Columns.empty() && Below(4) == 0) SetDistinctKeyCount(1);
  // Steps in storage order leave no key from which those of an index could go on.
  if (Below(2) || !place_ || GetRecord(TKRVGetMode::Current) != TKRVGetResult::Ok)
    return GoToBegin();
  CurrentRecordID.Write(RecordBuffer + DataSize);
  place_ = Read(RecordBuffer);
}

// Works out from scratch what the cursor must show: filter, sort, then keep the first row of each
// distinct key. `further` comes last, so it can't bring up a row that an earlier one with the same
// key hides.
std::vector<Row> View::Shown(const Condition* further) const {
  std::vector<Row> shown;
  // `side` turns the comparison round for the upper bound, so that a positive result means inside
  // for both. With A up to 9, a row with A = 7 compares as -1, and times -1 that gives 1. A row
  // equal to the bound is inside unless the bound is exclusive.
  const auto isInside = [&](const Row& row, const TKRVRangeBound& bound, int side) {
    if (!bound.Key) return true;
    const size_t columns =
        bound.FieldCount ? static_cast<size_t>(bound.FieldCount) : order_->Columns.size();
    const int compared = order_->Compare(row, ReadRow(TableFieldDefs, bound.Key), columns) * side;
    return compared > 0 || (compared == 0 && !bound.Exclusive);
  };
  for (const auto& [number, row] : rows_) {
    if (isInside(row, lowBound_, 1) && isInside(row, highBound_, -1) &&
        (!filter_ || filter_->Holds(row)) && (!sqlFilter_ || sqlFilter_->Holds(row)) &&
        (!hasCallback_ || row.Values[B] != 3))
      shown.push_back(row);
  }
  std::ranges::sort(shown, [&](const Row& a, const Row& b) { return order_->IsBefore(a, b); });
  if (const auto columns = static_cast<size_t>(DistinctKeyCount()))
    shown.erase(std::unique(shown.begin(), shown.end(),
                            [&](const Row& a, const Row& b) {
                              return order_->Compare(a, b, columns) == 0;
                            }),
                shown.end());
  if (further) std::erase_if(shown, [&](const Row& row) { return !further->Holds(row); });
  return shown;
}

// The record that a step leads to.
std::optional<Row> View::Neighbour(bool forward) const {
  std::vector<Row> shown = Shown();
  if (!forward) std::ranges::reverse(shown);
  // Before the first record there is nothing backward, and behind the last nothing forward.
  if (!place_ && isAtEnd_ == forward) return {};
  const auto columns = static_cast<size_t>(DistinctKeyCount());
  // Searches by position and not for place_ itself, which may be deleted, changed or hidden by
  // now. For steps back the rows are reversed, so the first hit is the nearest either way.
  const auto found = std::ranges::find_if(shown, [&](const Row& row) {
    if (!place_) return true;
    const Row &first = forward ? *place_ : row, &second = forward ? row : *place_;
    if (columns > 0) return order_->Compare(first, second, columns) < 0;
    // The numbers matter when the other view has moved the record: read with A = 5 and now at 9,
    // it would otherwise follow itself.
    return row.Number != place_->Number && order_->IsBefore(first, second);
  });
  return found == shown.end() ? std::nullopt : std::optional(*found);
}

void View::Step(bool forward) {
  const std::optional<Row> expected = Neighbour(forward);
  const TKRVGetResult result = GetRecord(forward ? TKRVGetMode::Next : TKRVGetMode::Prior);
  ASSERT_EQ(result == TKRVGetResult::Ok, expected.has_value());
  if (expected) {
    CurrentRecordID.Write(RecordBuffer + DataSize);
    ASSERT_EQ(Read(RecordBuffer), *expected);
  } else if (rows_.empty()) {
    // In an empty table a failed step is no move: a cursor at the begin still stands there, and
    // must find the first record that is added later.
    return;
  }
  place_ = expected;
  isAtEnd_ = forward;
}

void View::StepMany(bool forward) {
  const auto wanted = static_cast<size_t>(1 + Below(50));
  std::vector<std::byte> records(wanted * RecordSize());
  const size_t count = GetNextRecords(records.data(), wanted, forward);
  for (size_t i = 0; i < count; ++i) {
    const std::optional<Row> expected = Neighbour(forward);
    ASSERT_TRUE(expected);
    ASSERT_EQ(Read(records.data() + i * RecordSize()), *expected);
    place_ = expected;
  }
  // A full batch leaves the cursor on its last record. Fewer records mean that it went past the
  // end in that direction, where the model must have nothing left either.
  if (count == wanted || rows_.empty()) return;
  ASSERT_FALSE(Neighbour(forward));
  place_ = {};
  isAtEnd_ = forward;
}

// As queries do that need only some fields.
void View::ReadInAnyOrder() {
  SetIndexName("");
  CancelRange();
  SetDistinctKeyCount(0);
  order_ = &kOrders[0];
  lowBound_ = highBound_ = {};
  NeededFields needed = {{static_cast<size_t>(Below(kFields))}, Below(2) == 0};
  if (Below(2)) needed.Fields.push_back(static_cast<size_t>(Below(kFields)));
  // The needed fields include those of the filters.
  const bool isOfFilter = filter_ || sqlFilter_ || hasCallback_;
  if (isOfFilter) needed.Fields = {Id, A, B};
  const auto valuesOf = [&](const Row& row) {
    std::vector<int> values;
    for (const size_t field : needed.Fields) values.push_back(row.Values[field]);
    return values;
  };
  Needed = &needed;
  WantedRecords = Below(2);
  SetToBegin();
  std::multiset<std::vector<int>> found, expected;
  for (const Row& row : Shown()) expected.insert(valuesOf(row));
  std::vector<std::byte> records(64 * RecordSize());
  bool hasEnough = false;
  // The batches grow from 1 over 4 and 16 to 64 records, and after each the walk may be cut short.
  for (size_t count = 1, wanted = 1; count > 0 && !hasEnough;
       wanted = std::min<size_t>(wanted * 4, 64)) {
    count = GetNextRecords(records.data(), wanted);
    for (size_t i = 0; i < count; ++i)
      found.insert(valuesOf(ReadRow(TableFieldDefs, records.data() + i * RecordSize())));
    hasEnough = Below(8) == 0;
  }
  if (hasEnough) {
    // The next walk must not go on from here.
  } else if (needed.SkipsRepeats) {
    // With SkipsRepeats equal values may come once or more often: for 3, 3, 5 both 3, 5 and 3, 3,
    // 5 pass. Without it their numbers must match too.
    const std::set<std::vector<int>> some(found.begin(), found.end());
    ASSERT_EQ(some, std::set<std::vector<int>>(expected.begin(), expected.end()));
  } else {
    ASSERT_EQ(found, expected);
  }
  // `needed` ends with this function, so the cursor must give up its pointer.
  Needed = nullptr;
  WantedRecords = 0;
  GoToBegin();
}

void View::Insert() {
  const Row row = Draw();
  // The index byId is unique, so a drawn Id that is present already is left out here.
  if (std::ranges::any_of(rows_,
                          [&](auto& item) { return item.second.Values[Id] == row.Values[Id]; }))
    return;
  Add(row);
}

void View::Add(Row row) {
  InitRecord(RecordBuffer);
  Write(row, RecordBuffer);
  Post(true);
  ASSERT_EQ(StatusCode, csOk) << StatusText;
  row.Number = NumberOf(CurrentRecordID);
  // The cursor stands on the new record even if its own filters or range hide it, and steps go on
  // from there.
  place_ = rows_[row.Number] = row;
}

void View::Change() {
  const int kind = Below(4);
  if (kind < 2 || !place_) return Insert();
  const auto stored = rows_.find(place_->Number);
  // The views share rows_, so the record may have been changed or deleted through the other one
  // since this one read it. Then nothing is done.
  if (stored == rows_.end() || stored->second != *place_) return;
  if (GetRecord(TKRVGetMode::Current) != TKRVGetResult::Ok) return;
  CurrentRecordID.Write(RecordBuffer + DataSize);
  if (kind == 2) {
    // The row leaves the model first, so that Neighbour can't find it, while place_ still tells
    // where it was.
    rows_.erase(stored);
    const std::optional<Row> next = Neighbour(true), prior = Neighbour(false);
    Delete();
    ASSERT_EQ(StatusCode, csOk) << StatusText;
    // After a deletion the cursor is expected on the next record, or else on the prior one; with
    // neither it reports Bof.
    place_ = next ? next : prior;
    isAtEnd_ = false;
    ASSERT_EQ(Bof, !place_);
    if (!place_) return;
    ASSERT_EQ(GetRecord(TKRVGetMode::Current), TKRVGetResult::Ok);
    CurrentRecordID.Write(RecordBuffer + DataSize);
    ASSERT_EQ(Read(RecordBuffer), *place_);
    return;
  }
  Row row = Draw();
  row.Number = place_->Number;
  // Id is kept, so the unique index has no ground to refuse the change, while new values of A and
  // B can move the record in other indexes.
  row.Values[Id] = place_->Values[Id];
  std::copy_n(RecordBuffer, BufferSize, OldRecordBuffer);
  Edit();
  Write(row, RecordBuffer);
  Post(false);
  ASSERT_EQ(StatusCode, csOk) << StatusText;
  place_ = stored->second = row;
}

std::string View::Describe() const {
  std::ostringstream text;
  text << rows_.size() << " records in order '" << order_->Index << "'";
  if (IsRangeSet()) text << ", with a range";
  if (DistinctKeyCount()) text << ", the first of equal ones";
  for (const Condition* condition : {filter_, static_cast<const Condition*>(sqlFilter_.get())})
    if (condition) text << ", where " << condition->Describe();
  if (hasCallback_) text << ", with a callback";
  text << ", " << WantedRecords << " wanted, from " << (isAtEnd_ ? "the end" : "the begin");
  if (place_) text << " or record " << place_->Number;
  return text.str();
}

void View::DoSomething() {
  // The description is made before the action, so a failure shows the state that led to it.
  SCOPED_TRACE(Describe());
  switch (Below(16)) {
    case 0:
      return ChangeSettings();
    case 1:
      return GoToBegin();
    case 2:
      SetToEnd();
      place_ = {};
      isAtEnd_ = true;
      return;
    case 3:
    case 4:
      return Change();
    case 5:
      ASSERT_EQ(GetRecordCount(), std::ssize(Shown()));
      return;
    case 6: {
      const std::vector<Row> shown = Shown();
      if (shown.empty()) return;
      const int at = Below(static_cast<int>(shown.size()));
      SetRecNo(at + 1);
      ASSERT_EQ(GetRecord(TKRVGetMode::Current), TKRVGetResult::Ok);
      CurrentRecordID.Write(RecordBuffer + DataSize);
      ASSERT_EQ(Read(RecordBuffer), shown[at]);
      ASSERT_EQ(GetRecNo(), at + 1);
      place_ = shown[at];
      return;
    }
    case 7: {
      const auto condition = DrawCondition();
      const std::vector<Row> shown = Shown(condition.get());
      // A search without a hit must leave the cursor where it was, so place_ stays.
      ASSERT_EQ(Locate(*condition), !shown.empty());
      if (shown.empty()) return;
      ASSERT_EQ(Read(RecordBuffer), shown[0]);
      place_ = shown[0];
      return;
    }
    case 8:
      return ReadInAnyOrder();
    case 9: {
      // The estimate is only called, not checked. CountInIndex may give no count, and value_or
      // then compares the model's count with itself; a count that it does give must be exact.
      EstimateRecordCount();
      const std::optional<int64_t> count = CountInIndex();
      ASSERT_EQ(count.value_or(std::ssize(Shown())), std::ssize(Shown()));
      return;
    }
    case 10:
    case 11:
    case 12:
      return StepMany(Below(4) > 0);
    default:
      // Takes 1 to 20 steps, four of five forward. A fatal failure in Step returns only from
      // there, so the loop has to ask for it.
      for (int i = Below(20); i >= 0 && !testing::Test::HasFatalFailure(); --i) Step(Below(5) > 0);
  }
}

class ScanTest : public testing::TestWithParam<bool> {
 protected:
  ScanTest() {
    session_.DatabaseName = IsInFile() ? "file" : "MEMORY";
    session_.DatabaseFileName = file_.path;
    if (IsInFile()) session_.CreateDatabase();
    session_.SetConnected(true);
  }
  static bool IsInFile() { return GetParam(); }
  void Try(unsigned seed, int steps);

  // Declared before the session, so that it is destroyed after it.
  TestFile file_;
  TKRVLocalSession session_;
};

INSTANTIATE_TEST_SUITE_P(Places, ScanTest, testing::Bool());

TKRVIndexDef MakeIndex(const Order& order) {
  TKRVIndexDef index;
  index.Name = order.Index;
  index.Unique = order.Columns[0].first == Id;
  for (const auto& [field, isDescending] : order.Columns)
    index.Columns.push_back({.Name = kNames[field], .Descending = isDescending});
  return index;
}

void ScanTest::Try(unsigned seed, int steps) {
  std::mt19937 random(seed);
  const auto below = [&](int limit) { return static_cast<int>(random() % unsigned(limit)); };
  TKRVFieldDefs fields;
  for (const char* name : kNames) fields.AddFieldDef(name, AdvancedType::Integer);
  TKRVIndexDefs indexes;
  for (int i : {1, 2}) indexes.Add(MakeIndex(kOrders[i]));
  TKRVLocalCursor(session_, "T").CreateTable(fields, indexes);

  Rows rows, before;
  {
    // The block ends both views before the table is deleted. They share the rows and the
    // generator.
    View views[] = {{session_, rows, random}, {session_, rows, random}};
    for (int count = below(2) ? below(400) : below(10); count > 0; --count) views[0].Insert();
    bool hasIndex = false, hadIndex = false;
    for (int i = 0; i < steps && !HasFatalFailure(); ++i) {
      SCOPED_TRACE(testing::Message() << "seed " << seed << ", step " << i);
      const int event = below(100);
      // The index may come or go only while no view stands in its order. Both views then reload
      // the definitions, which ChangeSettings asks whether byB exists.
      if (event == 0 && std::ranges::none_of(views, &View::IsInOrderOfB)) {
        hasIndex ? views[0].DeleteIndex("byB") : views[0].AddIndex(MakeIndex(kOrders[3]));
        hasIndex = !hasIndex;
        for (View& view : views) view.InitFieldDefs();
      } else if (event == 1 && IsInFile()) {
        if (!session_.InTransaction) {
          before = rows;
          hadIndex = hasIndex;
          session_.StartTransaction();
        } else if (below(2)) {
          session_.Commit();
        } else {
          session_.Rollback();
          // The views refer to `rows` itself, so they see the old state at once. They restart
          // because their order or place may rest on an index or a record that the rollback took
          // away.
          rows = before;
          hasIndex = hadIndex;
          for (View& view : views) view.Restart();
        }
      } else {
        views[below(2)].DoSomething();
      }
    }
    if (session_.InTransaction) session_.Commit();
  }
  TKRVLocalCursor(session_, "T").DeleteTable();
}

// SCAN_SEEDS=FIRST,COUNT tries others.
TEST_P(ScanTest, ShowsWhatAPlainModelShows) {
  // Each seed runs 1000 steps; with SCAN_SEEDS=100,5 the seeds are 100 to 104.
  unsigned first = 0, count = 25;
  if (const char* const seeds = std::getenv("SCAN_SEEDS")) {
    ASSERT_EQ(std::sscanf(seeds, "%u,%u", &first, &count), 2);
  }
  for (unsigned i = 0; i < count && !HasFatalFailure(); ++i) Try(first + i, 1000);
}

// Counts how often a scan tests its condition, as this shows whether its shortcuts work.
class ScanWorkTest : public testing::Test {
 protected:
  static constexpr int kRecords = 3000;

  ScanWorkTest() {
    session_.DatabaseName = "MEMORY";
    session_.SetConnected(true);
    TKRVFieldDefs fields;
    for (const char* name : kNames) fields.AddFieldDef(name, AdvancedType::Integer);
    TKRVIndexDefs indexes;
    for (int i : {1, 2}) indexes.Add(MakeIndex(kOrders[i]));
    TKRVLocalCursor(session_, "T").CreateTable(fields, indexes);
    view_ = std::make_unique<View>(session_, rows_, random_);
    others_ = std::make_unique<View>(session_, rows_, random_);
    // Each value of A from 0 to 29 gets 100 records, and B = 3 gets 429. The limits in the tests
    // rest on these numbers.
    for (int i = 0; i < kRecords; ++i) others_->Add({0, {i, i % 30, i % 7}});
  }
  ~ScanWorkTest() override {
    view_ = nullptr;
    others_ = nullptr;
    TKRVLocalCursor(session_, "T").DeleteTable();
  }

  // The tests that `work` takes.
  int64_t Count(std::vector<Condition::Comparison> all, const char* order, auto work) {
    Condition condition(view_->TableFieldDefs, {std::move(all)});
    view_->SetIndexName(order);
    view_->SetSQLFilterExpression(&condition);
    view_->SetToBegin();
    work(condition);
    // The condition is local, so the cursor must let go of it before the return.
    view_->SetSQLFilterExpression(nullptr);
    return condition.Tests;
  }
  // Goes on from the present place, so records that were read before aren't counted.
  int CountSteps() {
    int steps = 0;
    while (view_->GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok) ++steps;
    return steps;
  }

  TKRVLocalSession session_;
  Rows rows_;
  std::mt19937 random_;
  std::unique_ptr<View> view_, others_;
};

TEST_F(ScanWorkTest, AnIndexLeadsToFewRecords) {
  // A = 7 holds for 100 of the 3000 records. At most 101 tests are possible only if the index on A
  // picks the candidates, even where the records are shown in the order of the storage or of byId.
  for (const char* order : {"", "byId", "byA"})
    EXPECT_LE(Count({{A, Equal, 7}}, order, [&](auto&) { EXPECT_EQ(CountSteps(), 100); }), 101)
        << order;
}

TEST_F(ScanWorkTest, WhoWantsOneRecordGetsItInOrder) {
  view_->WantedRecords = 1;
  const auto readOne = [&](auto&) { view_->GetRecord(TKRVGetMode::Next); };
  // The first record in byId has A = 0 and passes at once. Collecting the records with A below 8
  // first would take 800 tests.
  EXPECT_LE(Count({{A, Less, 8}}, "byId", readOne), 1);
  // A reader that goes on behind the first few records gets all others by the shortest way.
  const auto readOn = [&](auto& condition) {
    view_->GetRecord(TKRVGetMode::Next);
    // The first record with A = 7 has the Id 7, so a walk along byId meets it at the eighth test.
    // To find the other 99 that way would take almost 3000, far above the 230 allowed for the
    // whole.
    EXPECT_LE(condition.Tests, 30);
    view_->WantedRecords = 0;
    EXPECT_EQ(CountSteps(), 99);
  };
  view_->WantedRecords = 1;
  EXPECT_LE(Count({{A, Equal, 7}}, "byId", readOn), 230);
}

TEST_F(ScanWorkTest, ASetGoesOnWithItsCursorsChanges) {
  const auto change = [&](Condition& condition) {
    EXPECT_EQ(view_->GetRecordCount(), 429);
    const int64_t before = condition.Tests;
    for (int i = 0; i < 5; ++i) {
      view_->Add({0, {kRecords + i, 1, 3}});
      EXPECT_EQ(view_->GetRecordCount(), 430 + i);
    }
    // Five additions and five counts may take 20 tests together, so the set has to take up each
    // new record without a new scan of the 3000. SetRecNo must then find its place in the same
    // set.
    EXPECT_LE(condition.Tests - before, 20);
    view_->SetRecNo(400);
    EXPECT_LE(condition.Tests - before, 20);
  };
  Count({{B, Equal, 3}}, "", change);
}

TEST_F(ScanWorkTest, AWalkBeginsWithAPlanForTheTableAsItIs) {
  const auto fillAndWalk = [&](Condition& condition) {
    // The walk first meets a table of one record, which has A = 7, and then one of 3000. There 101
    // match: Id 0 and the 100 from 7 to 2977. A plan kept from the small table that reads all
    // records would go far beyond 102 tests.
    others_->RemoveAll();
    others_->Add({0, {0, 7, 0}});
    EXPECT_EQ(CountSteps(), 1);
    for (int i = 1; i < kRecords; ++i) others_->Add({0, {i, i % 30, i % 7}});
    condition.Tests = 0;
    view_->SetToBegin();
    EXPECT_EQ(CountSteps(), 101);
  };
  EXPECT_LE(Count({{A, Equal, 7}}, "", fillAndWalk), 102);
}

TEST_F(ScanWorkTest, StepsGoOnFromTheirRecordWhereverOthersHaveMovedIt) {
  view_->SetIndexName("byId");
  view_->SetToBegin();
  for (int id = 0; id < 40; ++id) {
    ASSERT_EQ(view_->GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
    EXPECT_EQ(ReadRow(view_->TableFieldDefs, view_->RecordBuffer).Values[Id], id);
    // The new Ids are negative and all different, -1 to -3 after the first step and -4 to -6 after
    // the second. Each step thus pushes the view's record three places back in byId, and the next
    // one must still lead to the following Id.
    for (int i = 1; i <= 3; ++i) others_->Add({0, {-3 * id - i, 0, 0}});
  }
}

TEST_F(ScanWorkTest, WhoReadsOnWithAnotherConditionGetsItsRecords) {
  std::vector<std::byte> records(128 * view_->RecordSize());
  Condition other(view_->TableFieldDefs, {{{A, Equal, 8}}});
  const auto readOn = [&](auto&) {
    EXPECT_EQ(view_->GetNextRecords(records.data(), 10), 10u);
    view_->SetSQLFilterExpression(&other);
    // The tenth record with A = 7 has the Id 277. Of the 100 with A = 8 the nine from 8 to 248 lie
    // before it, so 91 are left, from 278 on.
    EXPECT_EQ(view_->GetNextRecords(records.data(), 128), 91u);
  };
  Count({{A, Equal, 7}}, "", readOn);
}

// Like the lines of an order.
TEST_F(ScanWorkTest, LocateTestsNoMoreRecordsThanTheirIndexListsWhereTheyLieTogether) {
  // These 20 lie together at the end, where the index lists them at once but a walk needs 3000
  // tests to reach them. For A = 7 it is the other way round: the index lists 100, and a walk
  // meets the first at the eighth test.
  for (int i = 0; i < 20; ++i) others_->Add({0, {kRecords + i, 1000, 0}});
  for (const char* order : {"", "byId"})
    for (const int a : {1000, 7}) {
      Condition condition(view_->TableFieldDefs, {{{A, Equal, a}}});
      view_->SetIndexName(order);
      EXPECT_TRUE(view_->Locate(condition));
      EXPECT_LE(condition.Tests, 25) << order << " " << a;
    }
}

// Reads as EXISTS does, and then goes on reading.
TEST_F(ScanWorkTest, TheFirstOfARangeDoForWhoWantsAnyFew) {
  const TKRVCursor::NeededFields needed = {{Id, A, B}, true};
  view_->Needed = &needed;
  std::vector<std::byte> records(64 * view_->RecordSize());
  const auto readOne = [&](Condition& condition) {
    for (int i = 0; i < 3; ++i) {
      view_->WantedRecords = 1;
      view_->SetSQLFilterExpression(&condition);
      view_->SetToBegin();
      EXPECT_EQ(view_->GetNextRecords(records.data(), 1), 1u);
    }
  };
  // One test for each of the three rounds: the range must begin right at an Id above 1500. A walk
  // from the begin of the table would test 1501 records in vain each time.
  EXPECT_EQ(Count({{Id, Greater, kRecords / 2}}, "", readOne), 3);
  const auto readAll = [&](auto&) {
    size_t found = 0, batches = 0;
    while (const size_t count = view_->GetNextRecords(records.data(), 64)) {
      found += count;
      // Ends a walk that would go round forever; 1499 records fill 24 batches.
      ASSERT_LT(++batches, 100u);
    }
    // The Ids 1501 to 2999 are 1499 different records, so SkipsRepeats lets none of them be left
    // out, but some may come twice.
    EXPECT_GE(found, size_t{kRecords / 2 - 1});
  };
  Count({{Id, Greater, kRecords / 2}}, "", readAll);
  view_->Needed = nullptr;
}

// Each change by others ends the set. To make it anew for each step would take 100 times longer.
TEST_F(ScanWorkTest, StepsAmongChangesDoNotStartAnew) {
  const auto walk = [&](auto&) {
    for (int i = 0; i < 100; ++i) {
      ASSERT_EQ(view_->GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
      others_->Add({0, {kRecords + i, 8, 0}});
    }
  };
  // The added records have A = 8 and don't match, so the 100 steps find the first 100 ones.
  // Listing these anew at each step would take about 10000 tests, while a single walk along byId
  // stays below 3000.
  EXPECT_LE(Count({{A, Equal, 7}}, "byId", walk), 2 * kRecords);
}

}  // namespace
}  // namespace krv
