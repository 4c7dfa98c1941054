#include "table_scan.h"

#include <algorithm>
#include <cstring>

#include "native_errors.h"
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

// Plans

ScanRequest TKRVScan::MakeRequest() const {
  ScanRequest request = {
      .Session = cursor_.Session->SessionID,
      .Order = cursor_.IsIndexSelected() ? &table_.Indexes->GetIndex(cursor_.IndexID()) : nullptr,
      .NeedsOrder = cursor_.distinctKeyCount_ > 0 || key_.Relation != TKRVKeyRelation::Any,
      .Wanted = cursor_.WantedRecords,
      .Needed = cursor_.Needed};
  TKRVBaseExpression* const asked = IsAskedOfShown() ? nullptr : condition_;
  for (TKRVBaseExpression* const condition : {cursor_.filter_.get(), cursor_.sqlFilter_, asked})
    if (condition && !condition->IsEmpty())
      request.ConditionList[request.ConditionCount++] = condition;
  request.Low = BoundOf(request.Order, cursor_.low_, true);
  request.High = BoundOf(request.Order, cursor_.high_, false);
  return request;
}

void TKRVScan::Plan() {
  request_ = MakeRequest();
  plan_ = PlanScan(table_, request_);
  if (key_.Relation != TKRVKeyRelation::Any)
    plan_.InOrder.Low = plan_.InOrder.High = request_.Order->CutBehindTraces(Session(), key_);
  listedIn_.reset();
  keyRange_ = 0;
  isInKeyRange_ = false;
  plannedIn_ = table_.Epoch();
  plannedFor_ = cursor_;
}

// Whether the plan is still valid. The cursor calls Reset when anything else in a request changes.
bool TKRVScan::IsPlanned() const {
  if (plannedIn_ != table_.Epoch()) return false;
  TKRVReadingPurpose purpose = cursor_;
  // Only a plan for few records doesn't serve for all.
  if (!plan_.IsForFew || purpose.WantedRecords > 0)
    purpose.WantedRecords = plannedFor_.WantedRecords;
  return purpose == plannedFor_;
}

void TKRVScan::Reset() {
  plannedIn_.reset();
  set_.Version.reset();
  isFewTried_ = false;
}

TKRVIndexBound TKRVScan::BoundOf(const TKRVBTreeRecordIndex* order, const TKRVRangeBound& bound,
                                 bool isLow) {
  using enum TKRVKeyRelation;
  if (!bound.Key || !order) return {};
  const size_t all = order->ColumnCount();
  const size_t columns = bound.FieldCount > 0 ? std::min<size_t>(bound.FieldCount, all) : all;
  return {
      isLow ? (bound.Exclusive ? Greater : GreaterOrEqual) : (bound.Exclusive ? Less : LessOrEqual),
      bound.Key, columns};
}

int64_t TKRVScan::Estimate() {
  Plan();
  return plan_.Expected ? *plan_.Expected : EstimateRecords(Session(), table_, plan_.Ranges[0]);
}

// If the SQL filter asks for just a range of an index, its entries are counted without reading records.
std::optional<int64_t> TKRVScan::CountInIndex() const {
  if (!cursor_.sqlFilter_ || cursor_.filter_ || cursor_.filterCallback_ || cursor_.IsRangeSet() ||
      cursor_.distinctKeyCount_ > 0)
    return {};
  const TKRVSessionID session = cursor_.Session->SessionID;
  const AccessPath range = FindExactRange(table_, session, *cursor_.sqlFilter_);
  if (!range.Index) return {};
  size_t count = 0;
  range.Index->ForEachLeaf(session, range.Low, range.High,
                           [&](auto&, size_t first, size_t end) { count += end - first; });
  return count;
}

// Conditions

bool TKRVScan::IsInRange(const std::byte* record) const {
  const TKRVBTreeRecordIndex& order = *request_.Order;
  return order.IsInside(record, request_.Low) && order.IsInside(record, request_.High) &&
         order.IsInside(record, key_);
}

bool TKRVScan::AskHandler(const std::byte* record) { return table_.AskHandler(cursor_, record); }

bool TKRVScan::Accepts(const std::byte* record) {
  if (!IsPlanned()) Plan();
  BindTo(record);
  return Passes(record);
}

// Steps

TKRVGetResult TKRVScan::Step(TKRVBookmark& place, bool forward, std::byte* record) {
  if (forward ? place.Eof : place.Bof) return forward ? TKRVGetResult::Eof : TKRVGetResult::Bof;
  if (place.Bof || place.Eof || !IsPlanned()) Plan();
  return Go(place, forward, record);
}

TKRVGetResult TKRVScan::Go(TKRVBookmark& place, bool forward, std::byte* record) {
  BindTo(record_.get());
  if (!plan_.Ranges.empty() && !IsSetOverdone(place)) Collect();
  TKRVBookmark next = place;
  const TKRVGetResult result = HasSet()              ? GoInSet(next, forward)
                               : plan_.InOrder.Index ? GoInIndex(next, forward)
                                                     : GoInStorage(next, forward);
  if (result == TKRVGetResult::NotFound) return result;
  place = next;
  place.Bof = result == TKRVGetResult::Bof;
  place.Eof = result == TKRVGetResult::Eof;
  if (result == TKRVGetResult::Ok) {
    std::memcpy(record, record_.get(), cursor_.FullRecordSize());
    record_.swap(here_);
  }
  return result;
}

// FindFirst can test records in the cursor's order until one passes, or first list all records to which other indexes
// lead. Returns how many tests take less time than the list. With an index as the cursor's order, each record of the
// list is read and sorted, which takes as long as a test. In storage order only its index entry is read, four of them
// in that time.
int64_t TKRVScan::CountQuickTests() const {
  constexpr int64_t kMost = 1000, kEntriesPerTest = 4;
  const int64_t listed = plan_.Ranges.empty() ? 0 : plan_.Expected.value_or(0);
  return std::min(kMost, request_.Order ? listed : listed / kEntriesPerTest);
}

// If many records pass, one of the first few mostly does, and is found without the list. But those that pass may all
// lie at the end, so no more records are tested than CountQuickTests allows.
bool TKRVScan::FindFirst(TKRVBookmark& place, std::byte* record) {
  Plan();
  if (IsAskedOfShown()) return FindAmongShown(place, record);
  const int64_t few = CountQuickTests();
  const bool isSoonMet = few > 0 && *plan_.Expected * few > table_.Records->RecordCount;
  place = {.RecordID = {}, .Bof = true};
  if (isSoonMet) {
    BindTo(record_.get());
    try {
      if (FindAmongFirst(few, place)) {
        std::memcpy(record, record_.get(), cursor_.FullRecordSize());
        return true;
      }
    } catch (const EKRVException&) {
      // The record whose condition has failed may be none of those to which the indexes lead.
    }
    place = {.RecordID = {}, .Bof = true};
  }
  return Go(place, true, record) == TKRVGetResult::Ok;
}

bool TKRVScan::FindAmongShown(TKRVBookmark& place, std::byte* record) {
  place = {.RecordID = {}, .Bof = true};
  while (Go(place, true, record) == TKRVGetResult::Ok) {
    condition_->AssignRecordBuffer(record);
    if (condition_->IsTrue()) return true;
  }
  return false;
}

bool TKRVScan::FindAmongFirst(int64_t count, TKRVBookmark& place) {
  const AccessPath& order = plan_.InOrder;
  TKRVKeyPath path;
  for (bool found = !order.Index || order.Index->Seek(Session(), order.Low, true, path);
       found && count > 0; --count) {
    if (order.Index) {
      ReadAt(*order.Index, path, place);
      if (!order.Index->IsInside(record_.get(), order.High)) return false;
    } else {
      if (table_.Records->Step(Session(), place, true, record_.get()) != TKRVGetResult::Ok)
        return false;
      place.RecordID.Write(record_.get() + size_);
    }
    if (Passes(record_.get())) return true;
    if (order.Index) found = order.Index->Tree.Next(Session(), path);
  }
  return false;
}

bool TKRVScan::ReadRecord(TKRVRecordID id) {
  if (!table_.Records->ReadRecord(Session(), id, record_.get())) return false;
  id.Write(record_.get() + size_);
  return true;
}

void TKRVScan::ReadAt(const TKRVBTreeRecordIndex& index, const TKRVKeyPath& path,
                      TKRVBookmark& place) {
  place = {.RecordID = index.RecordAt(Session(), path)};
  if (!ReadRecord(place.RecordID))
    throw EKRVException(errors::ChangedRecordUnreadable, "Cannot retreive record for index");
}

void TKRVScan::StandOn(TKRVRecordID id, const std::byte* record) {
  std::memcpy(here_.get(), record, size_);
  id.Write(here_.get() + size_);
}

// The record as the cursor's user has read it, else as it is stored. Null when it is gone.
const std::byte* TKRVScan::FindKeyAt(TKRVRecordID id) {
  if (TKRVRecordID::Read(here_.get() + size_) == id) return here_.get();
  return ReadRecord(id) ? record_.get() : nullptr;
}

// Finds the first entry that may be the wanted one. `key` is the record at `place`.
bool TKRVScan::FindStart(const TKRVBookmark& place, const std::byte* key, bool forward,
                         TKRVKeyPath& path) {
  TKRVBTreeRecordIndex& index = *plan_.InOrder.Index;
  const TKRVIndexBound& start = forward ? plan_.InOrder.Low : plan_.InOrder.High;
  if (place.Bof || place.Eof) return index.Seek(Session(), start, forward, path);
  if (start.Relation != TKRVKeyRelation::Any) {
    // A range may hold only some of several equal records. The place then counts as theirs.
    const auto distinct = static_cast<size_t>(cursor_.distinctKeyCount_);
    const bool isWithin = distinct > 0 && distinct < start.Columns;
    const int order = index.CompareKeys(key, start.Record, isWithin ? distinct : start.Columns);
    const bool isStrict =
        !isWithin && start.Relation == (forward ? TKRVKeyRelation::Greater : TKRVKeyRelation::Less);
    if ((forward ? order < 0 : order > 0) || (order == 0 && isStrict))
      return index.Seek(Session(), start, forward, path);
  }
  return FindNext(index, place.RecordID, key, forward, path);
}

// Finds the next entry, or the one behind all equal entries where the cursor shows only the first of them.
bool TKRVScan::FindNext(const TKRVBTreeRecordIndex& index, TKRVRecordID id, const std::byte* key,
                        bool forward, TKRVKeyPath& path) const {
  if (cursor_.distinctKeyCount_ == 0) return index.FindNext(Session(), id, key, forward, path);
  const TKRVIndexBound beyond = {forward ? TKRVKeyRelation::Greater : TKRVKeyRelation::Less, key,
                                 static_cast<size_t>(cursor_.distinctKeyCount_)};
  return index.Seek(Session(), beyond, forward, path);
}

// Going back, a scan meets the last of equal records; the cursor shows the first that passes.
bool TKRVScan::GoToFirstOfEqual(TKRVBookmark& place, TKRVKeyPath& path) {
  TKRVBTreeRecordIndex& index = *plan_.InOrder.Index;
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

}  // namespace krv
