#include "table_scan.h"

#include <algorithm>
#include <cstring>

#include "prefix_sort.h"
#include "table_data.h"

namespace krv {

TKRVScan::TKRVScan(TKRVTableData& table, TKRVCursor& cursor, TKRVBaseExpression* condition,
                   TKRVIndexBound key)
    : table_(table),
      cursor_(cursor),
      condition_(condition),
      key_(key),
      size_(table.Fields.Defs.GetMemoryRecordSize()),
      record_(AllocBytes(size_ + TKRVRecordID::kSize + 1)),
      here_(AllocBytes(size_ + TKRVRecordID::kSize + 1)) {
  TKRVRecordID{-1, 0xFFFF}.Write(here_.get() + size_);
}

int32_t TKRVScan::Session() const { return cursor_.Session->SessionID; }

// Conditions

TKRVIndexBound TKRVScan::BoundOf(const TKRVRangeBound& bound, bool isLow) const {
  using enum TKRVKeyRelation;
  if (!bound.Key || !order_) return {};
  const size_t all = order_->ColumnCount();
  const size_t columns = bound.FieldCount > 0 ? std::min<size_t>(bound.FieldCount, all) : all;
  return {
      isLow ? (bound.Exclusive ? Greater : GreaterOrEqual) : (bound.Exclusive ? Less : LessOrEqual),
      bound.Key, columns};
}

void TKRVScan::BindTo(const std::byte* record) {
  for (TKRVBaseExpression* expression : {cursor_.filter_.get(), cursor_.sqlFilter_, condition_})
    if (expression) expression->AssignRecordBuffer(record);
}

// The expressions are bound to the record.
bool TKRVScan::Passes(const std::byte* record) {
  if (order_ && !(order_->IsInside(record, low_) && order_->IsInside(record, high_) &&
                  order_->IsInside(record, key_)))
    return false;
  for (TKRVBaseExpression* expression : {cursor_.filter_.get(), cursor_.sqlFilter_, condition_})
    if (expression && !expression->IsEmpty() && !expression->IsTrue()) return false;
  return !cursor_.filterCallback_ || table_.AskHandler(cursor_, record);
}

bool TKRVScan::Accepts(const std::byte* record) {
  if (!IsPlanned()) Plan();
  BindTo(record);
  return Passes(record);
}

// The way to the records

void TKRVScan::Plan(bool mayReadKeys) {
  plannedIn_ = -1;  // until it is done
  MakePlan(mayReadKeys);
  plannedIn_ = table_.Epoch();
}

void TKRVScan::PlanAnew() {
  choice_.IndexID = -1;
  Plan();
}

void TKRVScan::MakePlan(bool mayReadKeys) {
  listedIn_.reset();
  isPlanForFew_ = false;
  single_ = {};
  order_ = cursor_.IsIndexSelected() ? &table_.Indexes->GetIndex(cursor_.IndexID()) : nullptr;
  low_ = BoundOf(cursor_.low_, true);
  high_ = BoundOf(cursor_.high_, false);
  if (choice_.IndexID >= 0) choice_.Keys = std::move((ranges_.empty() ? path_ : ranges_[0]).Keys);
  path_ = {};
  path_.Index = order_;
  path_.Low = low_;
  path_.High = high_;
  ranges_.clear();
  isRepeated_ = false;
  expected_ = table_.Records->RecordCount;
  const bool hasKey = key_.Relation != TKRVKeyRelation::Any;
  if (hasKey) path_.Low = path_.High = key_;
  // Only the order of the index tells which records are the first of equal ones.
  if (cursor_.distinctKeyCount_ > 0 || hasKey) return;

  choices_.clear();
  ListComparisons();
  if (RepeatChoice(mayReadKeys)) return;
  looked_ = 0;
  choice_.IndexID = -1;
  if (mayReadKeys && PlanExactKeys()) return NoteChoice(mayReadKeys);

  int64_t cost = CostOf(path_);
  if (order_ && !comparisons_.empty()) {
    const TKRVIndexDef& def = *table_.Indexes->Defs.FindByObjectID(order_->ID);
    AccessPath path = FindIndexRange(table_, def, comparisons_);
    if (const int64_t itsCost = path.Index ? CostOf(path) : cost; itsCost < cost) {
      path_ = std::move(path);
      cost = itsCost;
    }
  }
  const int64_t costInOrder = cost;
  int64_t costForFew = INT64_MAX;
  AccessPath path = FindCheaperRange(comparisons_, cost);
  if (path.Index) {
    ranges_.push_back(std::move(path));
  } else if (!order_ && !isFewTried_ && WantsAnyFew()) {
    // The first records of a long range may do, where the storage begins with others.
    path = FindCheaperRange(comparisons_, costForFew);
    isPlanForFew_ = path.Index != nullptr;
    if (isPlanForFew_) ranges_.push_back(std::move(path));
  }
  // Listing alternatives may run a subquery: not for the sake of a few records.
  constexpr int64_t kSmallCost = 64;
  for (const TKRVBaseExpression* expression :
       {cursor_.filter_.get(), cursor_.sqlFilter_, condition_})
    if (expression && !expression->IsEmpty() && cost > kSmallCost)
      expression->ListAlternatives(choices_);
  for (TKRVAlternatives& alternatives : choices_) {
    std::vector<AccessPath> ranges = FindCheaperRanges(alternatives, comparisons_, cost);
    if (ranges.empty()) continue;
    ranges_ = std::move(ranges);
    isPlanForFew_ = false;
  }
  cost_ = cost;
  expected_ =
      (isPlanForFew_ ? costForFew : cost) / CostOfRecord(ranges_.empty() ? path_ : ranges_[0]);
  // In the cursor's order, a walk ends when the wanted records have come.
  const int64_t wanted = cursor_.WantedRecords;
  if (order_ && 0 < wanted && wanted < expected_ && costInOrder / expected_ * wanted < cost) {
    isPlanForFew_ = !ranges_.empty();
    ranges_.clear();
  }
  if (expected_ <= kFewRecords || (order_ && wanted > 0) || isPlanForFew_) NoteChoice(mayReadKeys);
}

void TKRVScan::ListComparisons() {
  comparisons_.clear();
  for (const TKRVBaseExpression* expression :
       {cursor_.filter_.get(), cursor_.sqlFilter_, condition_}) {
    if (expression && !expression->IsEmpty()) expression->ListComparisons(comparisons_);
  }
}

void TKRVScan::NoteChoice(bool mayReadKeys) {
  const AccessPath& path = ranges_.empty() ? path_ : ranges_[0];
  if (!path.Index || ranges_.size() > 1 || cursor_.IsRangeSet()) return;
  choice_ = {.IndexID = path.Index->ID,
             .Epoch = table_.Epoch(),
             .Order = order_,
             .MayReadKeys = mayReadKeys,
             .WantedRecords = cursor_.WantedRecords,
             .IsForFew = isPlanForFew_,
             .Low = path.Low.Relation,
             .High = path.High.Relation,
             .Fulfilled = path.Fulfilled,
             .Comparisons = comparisons_};
}

// As long as an index leads to few records, looking for a better one takes longer than reading them.
bool TKRVScan::RepeatChoice(bool mayReadKeys) {
  const auto isAlike = [](const TKRVFieldComparison& a, const TKRVFieldComparison& b) {
    return a.FieldNo == b.FieldNo && a.Relation == b.Relation && a.IgnoreCase == b.IgnoreCase;
  };
  if (choice_.IndexID < 0 || looked_ > kFewRecords || choice_.Epoch != table_.Epoch() ||
      choice_.Order != order_ || choice_.MayReadKeys != mayReadKeys ||
      choice_.WantedRecords != cursor_.WantedRecords || cursor_.IsRangeSet() ||
      !std::ranges::equal(comparisons_, choice_.Comparisons, isAlike)) {
    return false;
  }
  const TKRVIndexDef& def = *table_.Indexes->Defs.FindByObjectID(choice_.IndexID);
  AccessPath path = FindIndexRange(table_, def, comparisons_, std::move(choice_.Keys));
  if (path.Low.Relation != choice_.Low || path.High.Relation != choice_.High ||
      path.Fulfilled != choice_.Fulfilled) {
    return false;
  }
  path.Index = &table_.Indexes->GetIndex(choice_.IndexID);
  // There may be many more records with other values, and a better way to them. Who wants only a few
  // notices that on the way, and no range is shorter than one of keys that holds all comparisons.
  const bool isNoticed =
      (path.Index == order_ && cursor_.WantedRecords > 0) || (WantsAnyFew() && !choice_.ReadsKeys);
  const bool isShortest = choice_.ReadsKeys && path.Fulfilled == comparisons_.size();
  const int64_t count =
      isNoticed || isShortest ? kFewRecords : EstimateRecords(Session(), table_, path);
  if (count > kFewRecords) return false;
  if (path.Index == order_) {
    path_ = std::move(path);
  } else {
    ranges_.push_back(std::move(path));
  }
  isPlanForFew_ = choice_.IsForFew;
  looked_ = cost_ = 0;
  expected_ = count;
  return isRepeated_ = true;
}

// A record costs most when it is fetched out of turn. A path that isn't in the cursor's order has
// to be walked to its end, and its records put in order.
int64_t TKRVScan::CostOfRecord(const AccessPath& path) const {
  return !path.Index ? 1 : path.Index == order_ ? 3 : order_ ? 6 : 4;
}

int64_t TKRVScan::CostOf(const AccessPath& path) const {
  return EstimateRecords(Session(), table_, path) * CostOfRecord(path);
}

// Without an index when no range costs less than `cost`, which becomes that of the cheapest.
AccessPath TKRVScan::FindCheaperRange(std::span<const TKRVFieldComparison> comparisons,
                                      int64_t& cost) const {
  AccessPath cheapest;
  if (comparisons.empty()) return cheapest;
  for (const TKRVIndexDef& def : table_.Indexes->Defs) {
    if (!def.IsFor(Session())) continue;
    AccessPath path = FindIndexRange(table_, def, comparisons);
    if (!path.Index) continue;
    const int64_t itsCost = CostOf(path);
    if (itsCost >= cost) continue;
    cost = itsCost;
    cheapest = std::move(path);
  }
  return cheapest;
}

// One range for each alternative, in all of which the comparisons are true as well.
std::vector<AccessPath> TKRVScan::FindCheaperRanges(
    TKRVAlternatives& alternatives, std::span<const TKRVFieldComparison> comparisons,
    int64_t& cost) const {
  constexpr int64_t kCostOfRange = 2;
  // Of a long list of keys only a sample is estimated: the others go the way of the one before.
  constexpr size_t kSampleStep = 16;
  std::vector<AccessPath> ranges;
  ranges.reserve(alternatives.size());
  int64_t rest = cost, itsCost = 0;
  for (auto& alternative : alternatives) {
    alternative.insert(alternative.end(), comparisons.begin(), comparisons.end());
    rest -= kCostOfRange;
    AccessPath range;
    if (ranges.size() > kSampleStep && ranges.size() % kSampleStep != 0) {
      const AccessPath& before = ranges.back();
      const TKRVIndexDef& def = *table_.Indexes->Defs.FindByObjectID(before.Index->ID);
      range = FindIndexRange(table_, def, alternative);
      if (range.Low.Relation != TKRVKeyRelation::Equal || range.Low.Columns != before.Low.Columns) {
        range = {};
      }
    }
    if (!range.Index) {
      itsCost = rest;
      range = FindCheaperRange(alternative, itsCost);
    }
    rest -= itsCost;
    if (!range.Index || rest <= 0) return {};
    ranges.push_back(std::move(range));
  }
  cost -= rest;
  return ranges;
}

// Steps

TKRVGetResult TKRVScan::Step(TKRVBookmark& place, bool forward, std::byte* record) {
  if (forward ? place.Eof : place.Bof) return forward ? TKRVGetResult::Eof : TKRVGetResult::Bof;
  TKRVBookmark next = place;
  TKRVGetResult result;
  if (!(isComplete_ && IsCurrent()) &&
      (!IsPlanned() || ((place.Bof || place.Eof) && !isPlanFresh_) ||
       (isPlanForFew_ && cursor_.WantedRecords == 0)))
    Plan();
  isPlanFresh_ = false;
  BindTo(record_.get());
  const AccessPath& shortest = ranges_.size() == 1 ? ranges_[0] : path_;
  if ((isComplete_ && IsCurrent()) ||
      !(shortest.IsSingle() && StepToSingle(shortest, next, forward, result))) {
    if (!ranges_.empty() && !IsOverdone(place)) Collect();
    result = isComplete_ && IsCurrent() ? StepInSet(next, forward)
             : path_.Index              ? StepInIndex(next, forward)
                                        : StepInStorage(next, forward);
  }
  if (result == TKRVGetResult::NotFound) return result;
  place = next;
  place.Bof = result == TKRVGetResult::Bof;
  place.Eof = result == TKRVGetResult::Eof;
  if (result == TKRVGetResult::Ok) {
    std::memcpy(record, record_.get(), size_);
    record_.swap(here_);
  }
  return result;
}

// Whether rebuilding the record set has stopped paying: a caller that changes every record it
// visits would cause a rebuild at each step. Testing the records one by one is then cheaper.
bool TKRVScan::IsOverdone(const TKRVBookmark& place) const {
  return isComplete_ && !IsCurrent() && !place.Bof && !place.Eof &&
         collected_ > table_.Records->RecordCount / std::max<int64_t>(collected_, 1);
}

bool TKRVScan::Read(TKRVRecordID id) {
  ++looked_;
  if (!table_.Records->ReadRecord(Session(), id, record_.get())) return false;
  id.Write(record_.get() + size_);
  return true;
}

void TKRVScan::ReadAt(const TKRVBTreeRecordIndex& index, const TKRVKeyPath& path,
                      TKRVBookmark& place) {
  place = TKRVBookmark();
  place.RecordID = index.RecordAt(Session(), path);
  if (!Read(place.RecordID))
    throw EKRVException(errors::ChangedRecordUnreadable, "Cannot retreive record for index");
}

TKRVGetResult TKRVScan::StepInStorage(TKRVBookmark& place, bool forward) {
  for (;;) {
    const TKRVGetResult result = table_.Records->Step(Session(), place, forward, record_.get());
    if (result != TKRVGetResult::Ok) return result;
    place.RecordID.Write(record_.get() + size_);
    if (Passes(record_.get())) return result;
  }
}

void TKRVScan::StandOn(TKRVRecordID id, const std::byte* record) {
  std::memcpy(here_.get(), record, size_);
  id.Write(here_.get() + size_);
}

// The record as the cursor's user has read it, else as it is stored. Null when it is gone.
const std::byte* TKRVScan::FindKeyAt(TKRVRecordID id) {
  if (TKRVRecordID::Read(here_.get() + size_) == id) return here_.get();
  return Read(id) ? record_.get() : nullptr;
}

// To the first entry that may be the one wanted. `key` is the record at `place`.
bool TKRVScan::FindStart(const TKRVBookmark& place, const std::byte* key, bool forward,
                         TKRVKeyPath& path) {
  TKRVBTreeRecordIndex& index = *path_.Index;
  const TKRVIndexBound& start = forward ? path_.Low : path_.High;
  if (place.Bof || place.Eof) return index.Seek(Session(), start, forward, path);
  if (start.Relation != TKRVKeyRelation::Any) {
    const int order = index.CompareKeys(key, start.Record, start.Columns);
    const bool isStrict =
        start.Relation == (forward ? TKRVKeyRelation::Greater : TKRVKeyRelation::Less);
    if ((forward ? order < 0 : order > 0) || (order == 0 && isStrict))
      return index.Seek(Session(), start, forward, path);
  }
  if (cursor_.distinctKeyCount_ > 0) {
    const TKRVIndexBound beyond = {forward ? TKRVKeyRelation::Greater : TKRVKeyRelation::Less, key,
                                   static_cast<size_t>(cursor_.distinctKeyCount_)};
    return index.Seek(Session(), beyond, forward, path);
  }
  return index.FindNext(Session(), place.RecordID, key, forward, path);
}

TKRVGetResult TKRVScan::StepInIndex(TKRVBookmark& place, bool forward) {
  TKRVBTreeRecordIndex& index = *path_.Index;
  const int64_t version = table_.Version();
  const bool isDistinct = cursor_.distinctKeyCount_ > 0;
  const TKRVIndexBound& end = forward ? path_.High : path_.Low;
  const auto next = [&](TKRVKeyPath& path) {
    return forward ? index.Tree.Next(Session(), path) : index.Tree.Prior(Session(), path);
  };

  // Mostly the last step ended here, and what it knew still holds.
  TKRVIndexPositionCache& cache = *cursor_.positionCache_;
  TKRVKeyPath& path = cache.Path;
  const bool isAtEnd = place.Bof || place.Eof;
  const bool isKnown = !isAtEnd && !isDistinct && cache.IsAt(index.ID, version, place.RecordID);
  cache.IndexID = -1;
  const TKRVRecordID here = place.RecordID;
  const std::byte* const key = isAtEnd || isKnown ? nullptr : FindKeyAt(place.RecordID);
  if (!key && !isAtEnd && !isKnown) return TKRVGetResult::NotFound;
  for (bool found = isKnown ? next(path) : FindStart(place, key, forward, path); found;
       found = next(path)) {
    ReadAt(index, path, place);
    if (!index.IsInside(record_.get(), end)) break;
    if (!isAtEnd && place.RecordID == here) continue;  // it has moved a little
    if (!Passes(record_.get())) {
      if (!isRepeated_ || looked_ <= kFewRecords) continue;
      PlanAnew();  // with these values, another way may be better
      if (!ranges_.empty()) Collect();
      BindTo(record_.get());
      if (!ranges_.empty()) return StepInSet(place, forward);
      continue;
    }
    if (isDistinct && !forward && !ToFirstOfEqual(place, path)) continue;
    cache.IndexID = index.ID;
    cache.Version = version;
    cache.RecordID = place.RecordID;
    return TKRVGetResult::Ok;
  }
  return forward ? TKRVGetResult::Eof : TKRVGetResult::Bof;
}

// Going back, a scan meets the last of equal records; the cursor shows the first that passes.
bool TKRVScan::ToFirstOfEqual(TKRVBookmark& place, TKRVKeyPath& path) {
  TKRVBTreeRecordIndex& index = *path_.Index;
  const OwnedRecord last = AllocBytes(size_);
  std::memcpy(last.get(), record_.get(), size_);
  const TKRVIndexBound equal = {TKRVKeyRelation::Equal, last.get(),
                                static_cast<size_t>(cursor_.distinctKeyCount_)};
  for (bool found = index.Seek(Session(), equal, true, path); found;
       found = index.Tree.Next(Session(), path)) {
    ReadAt(index, path, place);
    if (Passes(record_.get())) return true;
  }
  return false;
}

// Where there is one record at most, its place among others says nothing, but for a step that
// starts at another record: then this is false.
bool TKRVScan::StepToSingle(const AccessPath& way, TKRVBookmark& place, bool forward,
                            TKRVGetResult& result) {
  const bool isAtEnd = place.Bof || place.Eof;
  if (!isAtEnd && (place.RecordID != single_ || !IsCurrent())) return false;
  result = forward ? TKRVGetResult::Eof : TKRVGetResult::Bof;
  TKRVKeyPath path;
  if (!isAtEnd || !way.Index->Seek(Session(), way.Low, true, path)) return true;
  ReadAt(*way.Index, path, place);
  if (!Passes(record_.get())) return true;
  single_ = place.RecordID;
  isComplete_ = false;
  version_ = table_.Version();
  result = TKRVGetResult::Ok;
  return true;
}

// The set

bool TKRVScan::IsPlanned() const { return plannedIn_ == table_.Epoch(); }
bool TKRVScan::IsCurrent() const { return version_ == table_.Version(); }

int64_t TKRVScan::NumberOf(TKRVRecordID id) {
  if (!order_) return table_.Records->RecordIDToRecordNo(id);
  TKRVKeyPath path;
  if (!Read(id) || !order_->FindPosition(Session(), id, record_.get(), path)) return -1;
  return path.ToNumber(order_->Tree.GetKeysPerPage());
}

TKRVRecordID TKRVScan::RecordOf(int64_t number) const {
  if (!order_) return table_.Records->RecordNoToRecordID(number);
  TKRVKeyPath path = TKRVKeyPath::FromNumber(number, order_->Tree.GetKeysPerPage());
  if (!order_->Tree.Follow(Session(), path))
    throw EKRVException(errors::RecordNotFound, "Record not found");
  return order_->RecordAt(Session(), path);
}

// Fills the set.
void TKRVScan::Collect() {
  if (isComplete_ && IsCurrent()) return;
  if (!IsPlanned()) Plan();
  BindTo(record_.get());
  set_ = {};
  isTested_ = ranges_.empty() || order_;
  // Records are read quickest as they lie. Only their places in the index are then missing.
  const bool isInOrder =
      order_ && ranges_.empty() &&
      (cursor_.distinctKeyCount_ > 0 || CostOf(path_) < table_.Records->RecordCount);
  if (isInOrder) {
    CollectInOrder();
  } else {
    ranges_.empty() ? CollectInStorage() : CollectRanges();
    if (order_) PutInOrder();
  }
  isComplete_ = true;
  collected_ = set_.SetBitCount();
  version_ = table_.Version();
}

void TKRVScan::Add(int64_t number) {
  if (number >= set_.BitCount()) set_.SetSize(number + 1);
  set_.SetBit(number, true);
}

void TKRVScan::CollectInStorage() {
  TKRVBookmark place;
  place.Bof = true;
  while (StepInStorage(place, true) == TKRVGetResult::Ok)
    Add(table_.Records->RecordIDToRecordNo(place.RecordID));
}

// Without an index of the cursor's, all records of the ranges: they are only looked at when they
// are wanted. Their numbers rise, and are repeated where ranges overlap.
std::vector<TKRVScan::TRecordNumber> TKRVScan::ListRanges() {
  std::vector<TRecordNumber> numbers, spare;
  const auto collect = [&](const TKRVBTreePage& leaf, size_t first, size_t end) {
    for (size_t i = first; i < end; ++i) {
      const TKRVRecordID id = TKRVRecordID::Read(leaf.ValueAt(i));
      if (!order_ || (Read(id) && Passes(record_.get())))
        numbers.push_back({static_cast<uint64_t>(table_.Records->RecordIDToRecordNo(id))});
    }
  };
  for (const AccessPath& range : ranges_)
    range.Index->ForEachLeaf(Session(), range.Low, range.High, collect);
  SortByPrefix(std::span(numbers), spare);
  return numbers;
}

void TKRVScan::CollectRanges() {
  for (const TRecordNumber number : ListRanges()) Add(static_cast<int64_t>(number.prefix));
}

void TKRVScan::CollectInOrder() {
  const TKRVBTreeRecordIndex& index = *path_.Index;
  const int32_t distinctCount = cursor_.distinctKeyCount_;
  const OwnedRecord last = AllocBytes(size_);
  bool hasLast = false;
  TKRVBookmark place;
  TKRVKeyPath path;
  for (bool found = index.Seek(Session(), path_.Low, true, path); found;
       found = index.Tree.Next(Session(), path)) {
    ReadAt(index, path, place);
    if (!index.IsInside(record_.get(), path_.High)) break;
    if (hasLast && index.CompareKeys(record_.get(), last.get(), distinctCount) == 0) continue;
    if (!Passes(record_.get())) continue;
    if (distinctCount > 0) {
      std::memcpy(last.get(), record_.get(), size_);
      hasLast = true;
    }
    Add(path.ToNumber(index.Tree.GetKeysPerPage()));
  }
}

// Makes numbers of records those of their places in the cursor's index.
void TKRVScan::PutInOrder() {
  const TKRVBitsArray records = std::exchange(set_, {});
  int64_t left = records.SetBitCount();
  constexpr int64_t kCostOfSearch = 50;  // where a look at the next entry is 1
  if (left * kCostOfSearch < table_.Records->RecordCount) {
    for (auto number = records.FindSetBit(true); number; number = records.FindSetBit(true, number))
      Add(NumberOf(table_.Records->RecordNoToRecordID(*number)));
    return;
  }
  TKRVKeyPath path;
  for (bool found = order_->Tree.First(Session(), path); found && left > 0;
       found = order_->Tree.Next(Session(), path)) {
    const int64_t number = table_.Records->RecordIDToRecordNo(order_->RecordAt(Session(), path));
    if (number >= records.BitCount() || !records.GetBit(number)) continue;
    Add(path.ToNumber(order_->Tree.GetKeysPerPage()));
    --left;
  }
}

// Leaves exactly those records in the set that the cursor sees.
void TKRVScan::Complete() {
  Collect();
  if (isTested_) return;
  BindTo(record_.get());
  for (auto number = set_.FindSetBit(true); number; number = set_.FindSetBit(true, number)) {
    ReadNumber(*number);
    if (!Passes(record_.get())) set_.SetBit(*number, false);
  }
  isTested_ = true;
}

TKRVRecordID TKRVScan::ReadNumber(int64_t number) {
  const TKRVRecordID id = RecordOf(number);
  if (!Read(id)) throw EKRVException(errors::RecordNotFound, "Record not found");
  return id;
}

TKRVGetResult TKRVScan::StepInSet(TKRVBookmark& place, bool forward) {
  const TKRVGetResult end = forward ? TKRVGetResult::Eof : TKRVGetResult::Bof;
  const bool isAtEnd = place.Bof || place.Eof;
  const TKRVRecordID here = place.RecordID;
  std::optional<int64_t> from;
  if (!isAtEnd && !order_) {
    from = NumberOf(place.RecordID);
  } else if (!isAtEnd) {
    const std::byte* const key = FindKeyAt(place.RecordID);
    if (!key) return TKRVGetResult::NotFound;
    TKRVKeyPath path;
    if (!order_->FindNext(Session(), place.RecordID, key, forward, path)) return end;
    from = path.ToNumber(order_->Tree.GetKeysPerPage()) + (forward ? -1 : 1);
  }
  do {
    from = set_.FindSetBit(forward, from);
    if (!from) return end;
    place.RecordID = ReadNumber(*from);
  } while ((!isAtEnd && place.RecordID == here) || (!isTested_ && !Passes(record_.get())));
  return TKRVGetResult::Ok;
}

int64_t TKRVScan::Estimate() {
  Plan();
  return expected_;
}

// Where the SQL filter asks for just a range of an index, the entries tell without a record.
std::optional<int64_t> TKRVScan::CountInIndex() const {
  const TKRVBaseExpression* const filter = cursor_.sqlFilter_;
  if (!filter || cursor_.filter_ || cursor_.filterCallback_ || cursor_.IsRangeSet() ||
      cursor_.distinctKeyCount_ > 0)
    return {};
  std::vector<TKRVFieldComparison> comparisons;
  filter->ListComparisons(comparisons);
  if (!filter->IsAllListed()) return {};
  for (const TKRVIndexDef& def : table_.Indexes->Defs) {
    if (!def.IsFor(Session())) continue;
    const AccessPath range = FindIndexRange(table_, def, comparisons);
    if (!range.Index || range.Fulfilled < comparisons.size()) continue;
    size_t count = 0;
    range.Index->ForEachLeaf(Session(), range.Low, range.High,
                             [&](auto&, size_t first, size_t end) { count += end - first; });
    return count;
  }
  return {};
}

int64_t TKRVScan::Count() {
  Complete();
  return set_.SetBitCount();
}

int64_t TKRVScan::GetRecNo(const TKRVBookmark& place) {
  Complete();
  const int64_t number = NumberOf(place.RecordID);
  if (number < 0 || number >= set_.BitCount() || !set_.GetBit(number)) return -1;
  return set_.GetSetBitOrdinal(number) + 1;
}

TKRVRecordID TKRVScan::SeekRecNo(int64_t number) {
  Complete();
  return RecordOf(set_.GetNthSetBitNo(number - 1));
}

// Places in an index move with every change, numbers of records don't.

void TKRVScan::RecordStored(int64_t before, TKRVRecordID id, const std::byte* record) {
  StandOn(id, record);
  if (!isComplete_ || order_ || version_ != before) return;
  try {
    const int64_t number = table_.Records->RecordIDToRecordNo(id);
    if (number >= set_.BitCount()) set_.SetSize(number + 1);
    BindTo(record);
    set_.SetBit(number, Passes(record));
    version_ = table_.Version();
  } catch (const std::exception&) {
    // The record is stored all the same; the filter's error is raised again when it is next read.
    Reset();
  }
}

void TKRVScan::RecordDeleted(int64_t before, TKRVRecordID id) {
  if (!isComplete_ || order_ || version_ != before) return;
  const int64_t number = table_.Records->RecordIDToRecordNo(id);
  if (number < set_.BitCount()) set_.SetBit(number, false);
  version_ = table_.Version();
}

}  // namespace krv
