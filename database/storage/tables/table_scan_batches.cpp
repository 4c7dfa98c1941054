// Many records at a time: a page is found once for all its records, those that other indexes lead to are a sorted list
// instead of a set, and keys may stand in for records. Records are copied in blocks, under the lock of the database, and
// tested without it, so that threads search side by side.

#include <algorithm>
#include <cstring>
#include <exception>
#include <functional>
#include <utility>

#include "krv_exception.h"
#include "native_errors.h"
#include "prefix_sort.h"
#include "table_data.h"
#include "table_scan.h"

namespace krv {

using Batch = TKRVBaseRecordManager::Batch;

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
  if (plan_.InOrder.Index && plan_.Ranges.empty() && !HasSet() && cursor_.distinctKeyCount_ == 0)
    return ReadInOrder(records, count, forward);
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

// Copies records that follow `place`, and calls `take` for those that pass, up to `count`. Then `place` is the last one
// that was tested, or the end. While the copies are tested, others may use the database. `readMore`(place, batch) reads
// as ReadFollowing does, in any order.
size_t TKRVScan::ReadBlocks(TKRVBookmark& place, size_t count, auto readMore, auto take) {
  // A block stays in the processor's nearest cache.
  constexpr size_t kBlockBytes = 1 << 14, kFewest = 64, kMost = 1024;
  constexpr size_t kMany = 16;  // enough for others to take the lock meanwhile
  const size_t stride = cursor_.RecordSize();
  // A filter's handler may use the cursor.
  const size_t most =
      cursor_.filterCallback_ ? 1 : std::clamp(kBlockBytes / stride, kFewest, kMost);
  size_t found = 0, looked = 0;
  std::exception_ptr failure;
  while (found < count) {
    if (failure) std::rethrow_exception(failure);
    // As many as are probably needed, judged by those before.
    const size_t missing = std::min(count - found, most);
    const size_t wanted = std::clamp<size_t>(missing * (looked + 1) / (found + 1), 1, most);
    if (wanted > 1 && ahead_.size() < wanted * stride)
      ahead_ = std::vector<std::byte>(wanted * stride);
    std::byte* const block = wanted > 1 ? ahead_.data() : record_.get();
    const auto at = [&](size_t i) { return block + i * stride; };
    size_t read = 0, tested = 0;
    try {
      for (TKRVBookmark last = place; read < wanted;) {
        const size_t more = readMore(last, Batch{at(read), wanted - read, size_, stride});
        if (more == 0) break;
        read += more;
        last = {.RecordID = TKRVRecordID::Read(at(read - 1) + size_)};
      }
    } catch (const EKRVException&) {
      if (read == 0) throw;
      failure = std::current_exception();  // raised only if the records before it aren't enough
    }
    if (read == 0) {
      place.Bof = false;
      place.Eof = true;
      break;
    }
    auto test = [&, passed = found]() mutable {
      const std::byte* record = block;
      size_t i = 0;
      for (; i < read && passed < count; ++i, record += stride) {
        BindTo(record);
        if (!Passes(record)) continue;
        take(record);
        ++passed;
      }
      tested = i;
      found = passed;
    };
    const bool mayPause = read >= kMany && request_.ConditionCount > 0;
    mayPause ? table_.TestCopies(cursor_, std::ref(test)) : test();
    looked += tested;
    place = {.RecordID = TKRVRecordID::Read(at(tested - 1) + size_)};
  }
  return found;
}

// The cursor's next records, in the way of ReadBlocks.
size_t TKRVScan::ReadMany(std::byte* records, size_t count, auto readMore) {
  TKRVBookmark place = cursor_.GetBookmark();
  const size_t found = ReadBlocks(place, count, readMore, [&](const std::byte* record) {
    std::memcpy(records, record, cursor_.FullRecordSize());
    records += cursor_.RecordSize();
  });
  cursor_.SetBookmark(place);
  return found;
}

auto TKRVScan::StorageReader() {
  return [this](const TKRVBookmark& place, const Batch& batch) {
    return table_.Records->ReadFollowing(Session(), place, batch);
  };
}

size_t TKRVScan::ReadInStorage(std::byte* records, size_t count) {
  return ReadMany(records, count, StorageReader());
}

// The next record mostly passes. If it doesn't, the others are read in blocks.
TKRVGetResult TKRVScan::GoInStorage(TKRVBookmark& place, bool forward) {
  for (;;) {
    const TKRVGetResult result = table_.Records->Step(Session(), place, forward, record_.get());
    if (result != TKRVGetResult::Ok) return result;
    place.RecordID.Write(record_.get() + size_);
    if (Passes(record_.get())) return result;
    if (forward) break;
  }
  const size_t found = ReadBlocks(place, 1, StorageReader(), [this](const std::byte* record) {
    std::memmove(record_.get(), record, cursor_.FullRecordSize());
  });
  return found > 0 ? TKRVGetResult::Ok : TKRVGetResult::Eof;
}

// Walks along the cursor's index from `place`, and passes over the record `skipped`. Where the walk ends on the last
// entry that it has read, the position of that is cached.
size_t TKRVScan::ReadInOrder(TKRVBookmark& place, TKRVRecordID skipped, size_t count, bool forward,
                             auto take) {
  const TKRVBTreeRecordIndex& index = *plan_.InOrder.Index;
  const TKRVIndexBound& end = forward ? plan_.InOrder.High : plan_.InOrder.Low;
  const int64_t version = table_.Version();
  TKRVIndexPositionCache& cache = *cursor_.positionCache_;
  const bool isAtEnd = place.Bof || place.Eof;
  bool isOnPath = !isAtEnd && cache.IsAt(index.ID, version, place.RecordID);
  cache.IndexID = -1;
  const std::byte* const key = isAtEnd || isOnPath ? nullptr : FindKeyAt(place.RecordID);
  if (!key && !isAtEnd && !isOnPath) return 0;
  bool isOver = false;
  const auto goOn = [&] {
    if (!std::exchange(isOnPath, true)) return FindStart(place, key, forward, cache.Path);
    return forward ? index.Tree.Next(Session(), cache.Path)
                   : index.Tree.Prior(Session(), cache.Path);
  };
  const auto readMore = [&](const TKRVBookmark&, const Batch& batch) -> size_t {
    while (!isOver && goOn()) {
      cache.RecordID = index.RecordAt(Session(), cache.Path);
      if (!table_.Records->ReadRecord(Session(), cache.RecordID, batch.Records))
        throw EKRVException(errors::ChangedRecordUnreadable, "Cannot retreive record for index");
      cache.RecordID.Write(batch.Records + size_);
      if (!index.IsInside(batch.Records, end)) break;
      if (cache.RecordID != skipped) return 1;
    }
    isOver = true;
    return 0;
  };
  const size_t found = ReadBlocks(place, count, readMore, take);
  if (found < count) {
    place.Bof = !forward;
    place.Eof = forward;
  } else if (cache.RecordID == place.RecordID) {
    cache.IndexID = index.ID;
    cache.Version = version;
  }
  return found;
}

size_t TKRVScan::ReadInOrder(std::byte* records, size_t count, bool forward) {
  TKRVBookmark place = cursor_.GetBookmark();
  const std::byte* last = nullptr;
  const TKRVRecordID here = place.Bof || place.Eof ? TKRVRecordID{-1, 0xFFFF} : place.RecordID;
  const size_t found = ReadInOrder(place, here, count, forward, [&](const std::byte* record) {
    std::memcpy(records, record, cursor_.FullRecordSize());
    last = records;
    records += cursor_.RecordSize();
  });
  if (last) StandOn(TKRVRecordID::Read(last + size_), last);
  cursor_.SetBookmark(place);
  return found;
}

// The next record mostly passes. If it doesn't, the others are read in blocks.
TKRVGetResult TKRVScan::GoInIndex(TKRVBookmark& place, bool forward) {
  TKRVBTreeRecordIndex& index = *plan_.InOrder.Index;
  const int64_t version = table_.Version();
  const bool isDistinct = cursor_.distinctKeyCount_ > 0;
  const TKRVIndexBound& end = forward ? plan_.InOrder.High : plan_.InOrder.Low;
  const auto next = [&](TKRVKeyPath& path) {
    return forward ? index.Tree.Next(Session(), path) : index.Tree.Prior(Session(), path);
  };

  // The last step has mostly ended at this record. Its position in the index is cached, which saves finding the
  // entry.
  TKRVIndexPositionCache& cache = *cursor_.positionCache_;
  TKRVKeyPath& path = cache.Path;
  const bool isAtEnd = place.Bof || place.Eof;
  const bool isKnown = !isAtEnd && !isDistinct && cache.IsAt(index.ID, version, place.RecordID);
  cache.IndexID = -1;
  const TKRVRecordID here = isAtEnd ? TKRVRecordID{-1, 0xFFFF} : place.RecordID;
  const std::byte* const key = isAtEnd || isKnown ? nullptr : FindKeyAt(place.RecordID);
  if (!key && !isAtEnd && !isKnown) return TKRVGetResult::NotFound;
  const auto cachePosition = [&] {
    cache.IndexID = index.ID;
    cache.Version = version;
    cache.RecordID = place.RecordID;
  };
  for (bool found = isKnown ? next(path) : FindStart(place, key, forward, path); found;
       found = next(path)) {
    ReadAt(index, path, place);
    if (!index.IsInside(record_.get(), end)) break;
    if (place.RecordID == here) continue;  // it has moved a little
    if (Passes(record_.get())) {
      if (isDistinct && !forward && !GoToFirstOfEqual(place, path)) continue;
      cachePosition();
      return TKRVGetResult::Ok;
    }
    if (isDistinct) continue;
    cachePosition();
    if (ReadInOrder(place, here, 1, forward, [this](const std::byte* record) {
          std::memmove(record_.get(), record, cursor_.FullRecordSize());
        }) > 0)
      return TKRVGetResult::Ok;
    break;
  }
  return forward ? TKRVGetResult::Eof : TKRVGetResult::Bof;
}

void TKRVScan::CollectInStorage() {
  TKRVBookmark place{.RecordID = {}, .Bof = true};
  ReadBlocks(place, SIZE_MAX, StorageReader(), [this](const std::byte* record) {
    Add(table_.Records->RecordIDToRecordNo(TKRVRecordID::Read(record + size_)));
  });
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
  const auto left = static_cast<size_t>(listed_.end() - next);
  const auto readMore = [&](const TKRVBookmark&, const Batch& batch) -> size_t {
    if (next == listed_.end()) return 0;
    const TKRVRecordID id = RecordOf(static_cast<int64_t>(next->prefix));
    if (!table_.Records->ReadRecord(Session(), id, batch.Records))
      throw EKRVException(errors::RecordNotFound, "Record not found");
    id.Write(batch.Records + size_);
    ++next;
    return 1;
  };
  const size_t found = ReadMany(records, std::min(count, left), readMore);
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
    LetOthersIn(static_cast<size_t>(path.Leaf().Count));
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
