// Many records at a time: a page is found once for all its records, those that other indexes lead to
// are a sorted list instead of a set, and keys may stand in for records.

#include <algorithm>
#include <cstring>
#include <utility>

#include "krv_exception.h"
#include "prefix_sort.h"
#include "table_data.h"
#include "table_scan.h"

namespace krv {

size_t TKRVScan::Read(std::byte* records, size_t count, bool forward) {
  if (forward ? cursor_.Eof : cursor_.Bof) return 0;
  const bool isStart = cursor_.Bof || cursor_.Eof;
  if (!isStart && !IsPlanned() && cursor_.Needed && plan_.ReadsKeys)
    throw EKRVException(errors::IndexMissing, "Index not found");
  if (isStart && forward && MayTryFew()) {
    if (const auto found = ReadAnyFew(records, count)) return *found;
  } else if (isStart || !IsPlanned()) {
    Plan();
  }

  if (forward && plan_.ReadsKeys) return ReadKeys(records, count);
  if (forward && !request_.Order && !HasSet()) {
    if (plan_.Ranges.empty()) return ReadInStorage(records, count);
    if (isStart) ListRecords();
    // Steps know what to do when records change on the way.
    if (listedIn_ == table_.Version()) return ReadInList(records, count);
  }
  return ReadSteps(records, count, forward);
}

void TKRVScan::GoToEnd() {
  cursor_.SetBookmark({.RecordID = cursor_.CurrentRecordID, .Eof = true});
}

size_t TKRVScan::ReadSteps(std::byte* records, size_t count, bool forward) {
  size_t found = 0;
  for (TKRVGetResult result = TKRVGetResult::Ok; found < count; ++found) {
    TKRVBookmark place = cursor_.GetBookmark();
    result = Go(place, forward, records + found * cursor_.RecordSize());
    cursor_.SetBookmark(place);
    if (result != TKRVGetResult::Ok) break;
  }
  return found;
}

// Whether the first few records will do, whichever they are, and weren't looked for before.
bool TKRVScan::MayTryFew() {
  constexpr int64_t kMost = 16;
  return cursor_.Needed && cursor_.Needed->SkipsRepeats && 0 < cursor_.WantedRecords &&
         cursor_.WantedRecords <= kMost && !std::exchange(isFewTried_, true);
}

// Reads the first few records, whichever they are. A query that asks only whether there is a record, as EXISTS does,
// mostly finds one at the beginning of a range, which saves the time to plan, and to list the range. The cursor stays
// before the first record, since callers that read on accept repeated records. If this returns nothing, there is a
// plan.
std::optional<size_t> TKRVScan::ReadAnyFew(std::byte* records, size_t count) {
  request_ = MakeRequest();
  const AccessPath likely = FindLikelyRange(table_, request_, usualIndex_);
  if (likely.Index) {
    const auto found = ReadFewOf({&likely, 1}, records, count);
    usualIndex_ = found ? likely.Index->ID : -1;
    if (!found) Plan();
    return found;
  }
  Plan();
  if (plan_.Ranges.empty() || plan_.ReadsKeys) return {};
  return ReadFewOf(plan_.Ranges, records, count);
}

std::optional<size_t> TKRVScan::ReadFewOf(std::span<const AccessPath> ranges, std::byte* records,
                                          size_t count) {
  // Records are read as long as that takes less time than to list them all.
  constexpr int64_t kFew = 32, kListedPerRead = 8;
  int64_t left = kFew;
  bool isEstimated = false;
  const auto mayGoOn = [&] {
    if (left == 0 && !std::exchange(isEstimated, true))
      for (const AccessPath& range : ranges)
        left += EstimateRecords(Session(), table_, range) / kListedPerRead;
    return left-- > 0;
  };
  BindTo(record_.get());
  size_t found = 0;
  for (const AccessPath& range : ranges) {
    TKRVKeyPath path;
    for (bool isInside = range.Index->Seek(Session(), range.Low, true, path); isInside;
         isInside = range.Index->Tree.Next(Session(), path)) {
      if (!mayGoOn()) return {};
      TKRVBookmark place;
      ReadAt(*range.Index, path, place);
      if (!range.Index->IsInside(record_.get(), range.High)) break;
      try {
        if (!Passes(record_.get())) continue;
      } catch (const EKRVException&) {
        // In the storage, enough others may lie before the record whose condition has failed.
        return {};
      }
      std::memcpy(records + found++ * cursor_.RecordSize(), record_.get(),
                  cursor_.FullRecordSize());
      if (found == count) return found;
    }
  }
  if (found < count) GoToEnd();
  return found;
}

size_t TKRVScan::ReadInStorage(std::byte* records, size_t count) {
  constexpr size_t kMostAhead = 64;
  const size_t stride = cursor_.RecordSize();
  const auto passes = [&](const std::byte* record) {
    BindTo(record);
    return Passes(record);
  };
  size_t found = 0;
  // To save time, the more records fail, the more are read ahead.
  for (size_t least = 1; found < count; least = std::min(2 * least, kMostAhead)) {
    const size_t wanted = std::clamp(count - found, least, kMostAhead);
    ahead_.resize(std::max(ahead_.size(), wanted * stride));
    const size_t read = table_.Records->ReadFollowing(Session(), cursor_.GetBookmark(),
                                                      {ahead_.data(), wanted, size_, stride});
    if (read == 0) break;
    const std::byte* record = nullptr;
    for (size_t i = 0; i < read && found < count; ++i) {
      record = ahead_.data() + i * stride;
      if (!passes(record)) continue;
      std::memcpy(records + found++ * stride, record, cursor_.FullRecordSize());
    }
    cursor_.SetBookmark({.RecordID = TKRVRecordID::Read(record + size_)});
  }
  if (found < count) GoToEnd();
  return found;
}

// The numbers of all records in the plan's ranges. The records are only read when they are wanted. The numbers rise,
// and are repeated where ranges overlap.
std::vector<TKRVScan::RecordNumber> TKRVScan::ListRanges() const {
  std::vector<RecordNumber> numbers, spare;
  const auto collect = [&](const TKRVBTreePage& leaf, size_t first, size_t end) {
    for (size_t i = first; i < end; ++i) {
      const TKRVRecordID id = TKRVRecordID::Read(leaf.ValueAt(i));
      numbers.push_back({static_cast<uint64_t>(table_.Records->RecordIDToRecordNo(id))});
    }
  };
  for (const AccessPath& range : plan_.Ranges)
    range.Index->ForEachLeaf(Session(), range.Low, range.High, collect);
  SortByPrefix(std::span(numbers), spare);
  return numbers;
}

void TKRVScan::ListRecords() {
  listed_ = ListRanges();
  const auto isSame = [](RecordNumber a, RecordNumber b) { return a.prefix == b.prefix; };
  listed_.erase(std::unique(listed_.begin(), listed_.end(), isSame), listed_.end());
  listedIn_ = table_.Version();
}

size_t TKRVScan::ReadInList(std::byte* records, size_t count) {
  auto next = listed_.begin();
  if (!cursor_.Bof) {
    const int64_t here = table_.Records->RecordIDToRecordNo(cursor_.CurrentRecordID);
    next =
        std::ranges::upper_bound(listed_, static_cast<uint64_t>(here), {}, &RecordNumber::prefix);
  }
  BindTo(record_.get());
  size_t found = 0;
  for (; found < count && next != listed_.end(); ++next) {
    cursor_.SetBookmark({.RecordID = ReadNumber(static_cast<int64_t>(next->prefix))});
    if (!Passes(record_.get())) continue;
    std::memcpy(records + found++ * cursor_.RecordSize(), record_.get(), cursor_.FullRecordSize());
  }
  if (found < count) GoToEnd();
  return found;
}

// Reads keys of an index in place of records. The cursor then stands on no record.
size_t TKRVScan::ReadKeys(std::byte* records, size_t count) {
  cursor_.Bof = false;
  BindTo(record_.get());
  size_t found = 0;
  while (found < count && keyRange_ < plan_.Ranges.size()) {
    std::byte* const next = records + found * cursor_.RecordSize();
    found += ReadKeysOf(plan_.Ranges[keyRange_], next, count - found);
    if (!isInKeyRange_) ++keyRange_;
  }
  return found;
}

// Continues behind the last entry that it returned, even if changes of the table have moved that.
size_t TKRVScan::ReadKeysOf(const AccessPath& range, std::byte* records, size_t count) {
  const TKRVBTreeRecordIndex& index = *range.Index;
  std::byte* const record = record_.get();
  TKRVKeyPath path;
  bool hasEntry =
      std::exchange(isInKeyRange_, false)
          ? index.FindNext(Session(), TKRVRecordID::Read(record + size_), record, true, path)
          : index.Seek(Session(), range.Low, true, path);
  size_t found = 0;
  for (; hasEntry; hasEntry = index.Tree.Next(Session(), path)) {
    const TKRVBTreePage leaf = index.Tree.LeafAt(Session(), path);
    const std::byte* known = nullptr;  // a key in this leaf that `record` holds whole
    bool passes = false;
    const auto first = static_cast<size_t>(path.Leaf().Position);
    // To save time where many keys will be read, the last one tells whether all are in the range.
    constexpr size_t kMany = 16;
    const bool areAllInside = count - found > kMany && first + kMany < leaf.Count() &&
                              index.Keys().ReadKey(leaf.KeyAt(leaf.Count() - 1), record) &&
                              index.IsInside(record, range.High);
    for (size_t i = first; i < leaf.Count(); ++i) {
      const std::byte* const key = leaf.KeyAt(i);
      const TKRVRecordID id = TKRVRecordID::Read(leaf.ValueAt(i));
      if (known && std::memcmp(key, known, index.Keys().KeySize) == 0) {
        if (cursor_.Needed->SkipsRepeats) continue;
      } else {
        known = index.Keys().ReadKey(key, record) ? key : nullptr;
        if (!known && !ReadRecord(id))
          throw EKRVException(errors::ChangedRecordUnreadable, "Cannot retreive record for index");
        if (!areAllInside && !index.IsInside(record, range.High)) return found;
        passes = Passes(record);
      }
      if (!passes) continue;
      id.Write(record + size_);
      std::memcpy(records + found * cursor_.RecordSize(), record, cursor_.FullRecordSize());
      if (++found < count) continue;
      isInKeyRange_ = !range.IsSingle();
      return found;
    }
    path.Leaf().Position = path.Leaf().Count - 1;
  }
  return found;
}

}  // namespace krv
