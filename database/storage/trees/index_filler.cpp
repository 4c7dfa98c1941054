// Keys are gathered in batches, sorted and written out. One batch is nearly always enough; should there be more, they
// go into the tree one by one, which their order still makes quick. Where fields are cut in the tree, they are sorted
// by longer keys: those that begin alike would have their records read again and again.

#include "index_filler.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "btree_builder.h"
#include "prefix_sort.h"
#include "row_arena.h"

namespace krv {
namespace {

constexpr size_t kBatchBytes = size_t{128} << 20, kTogether = size_t{256} << 20;

class TIndexFiller {
 public:
  TIndexFiller(TKRVBTreeRecordIndex& index, TKRVBaseRecordManager& records, TKRVSessionID session)
      : index_(index),
        records_(records),
        session_(session),
        count_(static_cast<size_t>(std::max<int64_t>(records.RecordCount, 1))),
        longer_(keys_, LongestKey()) {
    order_.reserve(std::min(mostEntries_, count_));
  }

  size_t ExpectedBytes() const { return std::min(mostEntries_, count_) * entrySize_; }

  void Add(const std::byte* record, TKRVRecordID id) {
    if (order_.size() == mostEntries_) WriteBatch();
    std::byte* const entry = memory_.Allocate(entrySize_);
    keys_.MakeKey(record, entry);
    id.Write(entry + keys_.KeySize);
    if (hasLonger_) longer_.MakeKey(record, entry + sortedAt_);
    order_.push_back({entry, 0});
  }

  // False when a unique index has found records with the same key.
  bool Finish() {
    WriteBatch();
    return isPossible_;
  }

 private:
  // The tree's key, the record's ID and the longer key.
  struct TEntry {
    const std::byte* key;
    uint64_t prefix;
  };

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
    if (!order_.empty() && isPossible_) {
      Sort(order_, 0);
      const auto isSame = [&](const TEntry& a, const TEntry& b) { return Compare(a, b) == 0; };
      isPossible_ =
          !(index_.IsUnique && std::ranges::adjacent_find(order_, isSame) != order_.end());
      if (isPossible_) std::exchange(isFirstBatch_, false) ? BuildTree() : InsertKeys();
    }
    order_.clear();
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
  const size_t count_;  // of the records, as far as it is known
  const TKRVRecordKeyRef& keys_ = index_.Keys();
  const size_t sizeInTree_ = keys_.KeySize + TKRVRecordID::kSize;
  const TKRVRecordKeyRef longer_;
  const bool hasLonger_ = longer_.KeySize > keys_.KeySize;
  const TKRVRecordKeyRef& sorted_ = hasLonger_ ? longer_ : keys_;
  const size_t sortedAt_ = hasLonger_ ? sizeInTree_ : 0;
  const size_t entrySize_ = sizeInTree_ + (hasLonger_ ? longer_.KeySize : 0);
  const size_t mostEntries_ = kBatchBytes / entrySize_;

  TRowArena memory_{false};
  std::vector<TEntry> order_, spare_;
  bool isFirstBatch_ = true, isPossible_ = true;
};

}  // namespace

// The records are read once for as many indexes as have room in memory together.
const TKRVBTreeRecordIndex* FillIndexes(std::span<TKRVBTreeRecordIndex* const> indexes,
                                        TKRVBaseRecordManager& records, TKRVSessionID session) {
  for (size_t next = 0; next < indexes.size();) {
    const size_t first = next;
    std::vector<std::unique_ptr<TIndexFiller>> fillers;
    OwnedRecord record;
    for (size_t bytes = 0; next < indexes.size(); ++next) {
      auto filler = std::make_unique<TIndexFiller>(*indexes[next], records, session);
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
    }
  }
  return nullptr;
}

}  // namespace krv
