// The set of all records that a cursor sees: for counting and for places by number, and for steps
// where other indexes than the cursor's lead to the records.

#include <algorithm>
#include <cstring>
#include <utility>

#include "native_errors.h"
#include "prefix_sort.h"
#include "table_data.h"
#include "table_scan.h"

namespace krv {

bool TKRVScan::HasSet() const { return set_.Version == table_.Version(); }

// Whether to step in the cursor's order rather than make the set anew, as each change of the table requires. A caller
// that changes each of the set's n records would cause that n times, and n * n reads: more than the whole table takes.
bool TKRVScan::IsSetOverdone(const TKRVBookmark& place) const {
  return set_.Version && !HasSet() && !place.Bof && !place.Eof &&
         set_.Count > table_.Records->RecordCount / std::max<int64_t>(set_.Count, 1);
}

void TKRVScan::Collect() {
  if (HasSet()) return;
  if (!IsPlanned()) Plan();
  BindTo(record_.get());
  set_ = {};
  // To save time, records are read as they lie, unless they are few. Only their places in the index
  // are then missing.
  constexpr int64_t kCostInOrder = 3;
  const auto isShort = [&](const AccessPath& range) {
    return range.Index &&
           EstimateRecords(Session(), table_, range) * kCostInOrder < table_.Records->RecordCount;
  };
  if (plan_.Ranges.empty() && (cursor_.distinctKeyCount_ > 0 || isShort(plan_.InOrder))) {
    CollectInOrder();
  } else {
    plan_.Ranges.empty() ? CollectInStorage() : CollectRanges();
    if (request_.Order) PutInOrder();
  }
  set_.IsTested = plan_.Ranges.empty() || request_.Order;
  set_.Count = set_.Numbers.SetBitCount();
  set_.Version = table_.Version();
}

void TKRVScan::Add(int64_t number) {
  if (number >= set_.Numbers.BitCount()) set_.Numbers.SetSize(number + 1);
  set_.Numbers.SetBit(number, true);
}

void TKRVScan::CollectRanges() {
  for (const RecordNumber item : ListRanges()) {
    LetOthersIn();
    const auto number = static_cast<int64_t>(item.prefix);
    // Without an order, records are only looked at when they are wanted.
    if (!request_.Order ||
        (ReadRecord(table_.Records->RecordNoToRecordID(number)) && Passes(record_.get())))
      Add(number);
  }
}

void TKRVScan::CollectInOrder() {
  const AccessPath& range = plan_.InOrder;
  const TKRVBTreeRecordIndex& index = *range.Index;
  const int32_t distinctCount = cursor_.distinctKeyCount_;
  const OwnedRecord last = AllocBytes(size_);
  bool hasLast = false;
  TKRVBookmark place;
  TKRVKeyPath path;
  for (bool found = index.Seek(Session(), range.Low, true, path); found;
       found = index.Tree.Next(Session(), path)) {
    LetOthersIn();
    ReadAt(index, path, place);
    if (!index.IsInside(record_.get(), range.High)) break;
    if (hasLast && index.CompareKeys(record_.get(), last.get(), distinctCount) == 0) continue;
    if (!Passes(record_.get())) continue;
    if (distinctCount > 0) {
      std::memcpy(last.get(), record_.get(), size_);
      hasLast = true;
    }
    Add(path.ToNumber(index.Tree.GetKeysPerPage()));
  }
}

// Makes numbers of records those of their places in the cursor's index: to save time, by looking for
// each when they are few, else along the index.
void TKRVScan::PutInOrder() {
  constexpr int64_t kCostOfSearch = 50;  // where a look at the next entry is 1
  const TKRVBTreeRecordIndex& order = *request_.Order;
  const TKRVBitsArray records = std::exchange(set_.Numbers, {});
  int64_t left = records.SetBitCount();
  if (left * kCostOfSearch < table_.Records->RecordCount) {
    for (auto number = records.FindSetBit(true); number; number = records.FindSetBit(true, number))
      Add(NumberOf(table_.Records->RecordNoToRecordID(*number)));
    return;
  }
  TKRVKeyPath path;
  for (bool found = order.Tree.First(Session(), path); found && left > 0;
       found = order.Tree.Next(Session(), path)) {
    const int64_t number = table_.Records->RecordIDToRecordNo(order.RecordAt(Session(), path));
    if (number >= records.BitCount() || !records.GetBit(number)) continue;
    Add(path.ToNumber(order.Tree.GetKeysPerPage()));
    --left;
  }
}

int64_t TKRVScan::NumberOf(TKRVRecordID id) {
  const TKRVBTreeRecordIndex* const order = request_.Order;
  if (!order) return table_.Records->RecordIDToRecordNo(id);
  TKRVKeyPath path;
  if (!ReadRecord(id) || !order->FindPosition(Session(), id, record_.get(), path)) return -1;
  return path.ToNumber(order->Tree.GetKeysPerPage());
}

TKRVRecordID TKRVScan::RecordOf(int64_t number) const {
  const TKRVBTreeRecordIndex* const order = request_.Order;
  if (!order) return table_.Records->RecordNoToRecordID(number);
  TKRVKeyPath path = TKRVKeyPath::FromNumber(number, order->Tree.GetKeysPerPage());
  if (!order->Tree.Follow(Session(), path))
    throw EKRVException(errors::RecordNotFound, "Record not found");
  return order->RecordAt(Session(), path);
}

TKRVRecordID TKRVScan::ReadNumber(int64_t number) {
  const TKRVRecordID id = RecordOf(number);
  if (!ReadRecord(id)) throw EKRVException(errors::RecordNotFound, "Record not found");
  return id;
}

TKRVGetResult TKRVScan::GoInSet(TKRVBookmark& place, bool forward) {
  const TKRVGetResult end = forward ? TKRVGetResult::Eof : TKRVGetResult::Bof;
  const bool isAtEnd = place.Bof || place.Eof;
  const TKRVRecordID here = place.RecordID;
  std::optional<int64_t> from;
  if (!isAtEnd && !request_.Order) {
    from = NumberOf(place.RecordID);
  } else if (!isAtEnd) {
    const std::byte* const key = FindKeyAt(place.RecordID);
    if (!key) return TKRVGetResult::NotFound;
    const TKRVBTreeRecordIndex& order = *request_.Order;
    TKRVKeyPath path;
    if (!FindNext(order, place.RecordID, key, forward, path)) return end;
    from = path.ToNumber(order.Tree.GetKeysPerPage()) + (forward ? -1 : 1);
  }
  do {
    LetOthersIn();
    from = set_.Numbers.FindSetBit(forward, from);
    if (!from) return end;
    place.RecordID = ReadNumber(*from);
  } while ((!isAtEnd && place.RecordID == here) || (!set_.IsTested && !Passes(record_.get())));
  return TKRVGetResult::Ok;
}

// Counting

// Leaves exactly those records in the set that the cursor sees.
void TKRVScan::Complete() {
  Collect();
  if (set_.IsTested) return;
  BindTo(record_.get());
  TKRVBitsArray& numbers = set_.Numbers;
  for (auto number = numbers.FindSetBit(true); number; number = numbers.FindSetBit(true, number)) {
    LetOthersIn();
    ReadNumber(*number);
    if (!Passes(record_.get())) numbers.SetBit(*number, false);
  }
  set_.IsTested = true;
}

int64_t TKRVScan::Count() {
  Complete();
  return set_.Numbers.SetBitCount();
}

int64_t TKRVScan::GetRecNo(const TKRVBookmark& place) {
  Complete();
  const int64_t number = NumberOf(place.RecordID);
  if (number < 0 || number >= set_.Numbers.BitCount() || !set_.Numbers.GetBit(number)) return -1;
  return set_.Numbers.GetSetBitOrdinal(number) + 1;
}

TKRVRecordID TKRVScan::SeekRecNo(int64_t number) {
  Complete();
  return RecordOf(set_.Numbers.GetNthSetBitNo(number - 1));
}

// Changes through this cursor. To save time, a set in storage order goes on with them: numbers of
// records stay, while places in an index move with every change.

void TKRVScan::RecordStored(int64_t before, TKRVRecordID id, const std::byte* record) {
  StandOn(id, record);
  if (request_.Order || set_.Version != before) return;
  try {
    const int64_t number = table_.Records->RecordIDToRecordNo(id);
    if (number >= set_.Numbers.BitCount()) set_.Numbers.SetSize(number + 1);
    BindTo(record);
    set_.Numbers.SetBit(number, Passes(record));
    set_.Version = table_.Version();
  } catch (const std::exception&) {
    // The record is stored all the same; the filter's error is raised again when it is next read.
    Reset();
  }
}

void TKRVScan::RecordDeleted(int64_t before, TKRVRecordID id) {
  if (request_.Order || set_.Version != before) return;
  const int64_t number = table_.Records->RecordIDToRecordNo(id);
  if (number < set_.Numbers.BitCount()) set_.Numbers.SetBit(number, false);
  set_.Version = table_.Version();
}

}  // namespace krv
