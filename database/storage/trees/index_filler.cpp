// Keys are gathered in batches, sorted and written out. One batch is nearly always enough; should there be more, they
// go into the tree one by one, which their order still makes quick. Where fields are cut in the tree, they are sorted
// by longer keys: those that begin alike would have their records read again and again.

#include "index_filler.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "btree_builder.h"
#include "native_errors.h"
#include "prefix_sort.h"
#include "row_arena.h"

namespace krv {
namespace {

constexpr size_t kBatchBytes = size_t{128} << 20, kTogether = size_t{256} << 20;

// The tree's key, the record's ID and the longer key.
struct TEntry {
  const std::byte* key;
  uint64_t prefix;
};

// Memory to sort in, for one index after the other.
struct TSortMemory {
  std::vector<TEntry> order, spare;
};

class TIndexFiller {
 public:
  TIndexFiller(TKRVBTreeRecordIndex& index, TKRVBaseRecordManager& records, TKRVSessionID session,
               TSortMemory& sorting)
      : index_(index),
        records_(records),
        session_(session),
        order_(sorting.order),
        spare_(sorting.spare),
        count_(static_cast<size_t>(std::max<int64_t>(records.RecordCount, 1))),
        longer_(keys_, LongestKey()) {}

  size_t ExpectedBytes() const { return std::min(mostEntries_, count_) * entrySize_; }

  void Add(const std::byte* record, TKRVRecordID id) {
    if (entries_ == mostEntries_) WriteBatch();
    if (entries_ % kBlock == 0) blocks_.push_back(memory_.Allocate(kBlock * entrySize_));
    std::byte* const entry = blocks_.back() + entries_++ % kBlock * entrySize_;
    keys_.MakeKey(record, entry);
    id.Write(entry + keys_.KeySize);
    if (hasLonger_) longer_.MakeKey(record, entry + sortedAt_);
  }

  // False when a unique index has found records with the same key.
  bool Finish() {
    WriteBatch();
    return isPossible_;
  }

 private:
  size_t LongestKey() const {
    constexpr size_t kLongest = 256;
    const size_t room = kBatchBytes / count_;
    return std::min(room - std::min(room, sizeInTree_), kLongest);
  }

  int Compare(const TEntry& left, const TEntry& right) const {
    const int result =
        sorted_.Compare(sorted_.ProbeFor(left.key + sortedAt_), right.key + sortedAt_);
    if (result != TKRVBTreeKeyRef::kUndecided) return result;
    return keys_.CompareStored(session_, left.key + keys_.KeySize, right.key + keys_.KeySize);
  }

  // Entries come in the order of their record IDs, and keep it when they are equal.
  void Sort(std::span<TEntry> entries, size_t from) {
    for (TEntry& entry : entries) entry.prefix = sorted_.GetPrefix(entry.key + sortedAt_, from);
    SortByPrefix(entries, spare_);
    const size_t next = sorted_.GetNextPrefix(from);
    const auto isBefore = [&](const TEntry& a, const TEntry& b) { return Compare(a, b) < 0; };
    ForEachRun(entries, [&](std::span<TEntry> run) {
      constexpr size_t kFew = 16;
      if (next > 0 && run.size() > kFew)
        Sort(run, next);
      else if (!std::ranges::is_sorted(run, isBefore))
        std::ranges::stable_sort(run, isBefore);
    });
  }

  void WriteBatch() {
    if (entries_ > 0 && isPossible_) {
      order_.resize(entries_);
      for (size_t i = 0; i < entries_; ++i)
        order_[i].key = blocks_[i / kBlock] + i % kBlock * entrySize_;
      Sort(order_, 0);
      const auto isSame = [&](const TEntry& a, const TEntry& b) { return Compare(a, b) == 0; };
      isPossible_ =
          !(index_.IsUnique && std::ranges::adjacent_find(order_, isSame) != order_.end());
      if (isPossible_) std::exchange(isFirstBatch_, false) ? BuildTree() : InsertKeys();
    }
    entries_ = 0;
    blocks_.clear();
    memory_.Clear();
  }

  void BuildTree() {
    TKRVBTreeBuilder builder(index_.Tree, session_);
    for (const TEntry& entry : order_) builder.Add(entry.key, entry.key + keys_.KeySize);
    builder.Finish();
  }

  void InsertKeys() {
    const OwnedRecord record = AllocBytes(keys_.RecordSize());
    for (const TEntry& entry : order_) {
      const auto id = TKRVRecordID::Read(entry.key + keys_.KeySize);
      if (!records_.ReadRecord(session_, id, record.get()))
        throw EKRVException(errors::IndexRecordUnreadable, "Cannot retreive record for index");
      isPossible_ = index_.CanInsertKey(session_, record.get());
      if (!isPossible_) return;
      index_.InsertKey(session_, record.get(), id);
    }
  }

  TKRVBTreeRecordIndex& index_;
  TKRVBaseRecordManager& records_;
  const TKRVSessionID session_;
  std::vector<TEntry>&order_, &spare_;
  const size_t count_;  // of the records, as far as it is known
  const TKRVRecordKeyRef& keys_ = index_.Keys();
  const size_t sizeInTree_ = keys_.KeySize + TKRVRecordID::kSize;
  const TKRVRecordKeyRef longer_;
  const bool hasLonger_ = longer_.KeySize > keys_.KeySize;
  const TKRVRecordKeyRef& sorted_ = hasLonger_ ? longer_ : keys_;
  const size_t sortedAt_ = hasLonger_ ? sizeInTree_ : 0;
  const size_t entrySize_ = sizeInTree_ + (hasLonger_ ? longer_.KeySize : 0);
  const size_t mostEntries_ = kBatchBytes / entrySize_;

  static constexpr size_t kBlock = 256;  // entries
  TRowArena memory_{false};
  std::vector<std::byte*> blocks_;
  size_t entries_ = 0;
  bool isFirstBatch_ = true, isPossible_ = true;
};

}  // namespace

// The records are read once for as many indexes as have room in memory together.
const TKRVBTreeRecordIndex* FillIndexes(std::span<TKRVBTreeRecordIndex* const> indexes,
                                        TKRVBaseRecordManager& records, TKRVSessionID session,
                                        const std::function<void()>& onFilled) {
  TSortMemory sorting;
  for (size_t next = 0; next < indexes.size();) {
    const size_t first = next;
    std::vector<std::unique_ptr<TIndexFiller>> fillers;
    OwnedRecord record;
    for (size_t bytes = 0; next < indexes.size(); ++next) {
      auto filler = std::make_unique<TIndexFiller>(*indexes[next], records, session, sorting);
      bytes += filler->ExpectedBytes();
      if (!fillers.empty() && bytes > kTogether) break;
      fillers.push_back(std::move(filler));
    }
    record = AllocBytes(indexes[first]->Keys().RecordSize());
    TKRVBookmark place;
    place.Bof = true;
    while (records.Step(session, place, true, record.get()) == TKRVGetResult::Ok)
      for (const auto& filler : fillers) filler->Add(record.get(), place.RecordID);
    for (size_t i = 0; i < fillers.size(); ++i) {
      if (!fillers[i]->Finish()) return indexes[first + i];
      fillers[i] = nullptr;
      onFilled();
    }
  }
  return nullptr;
}

}  // namespace krv
