// The records that one cursor sees of its table: those that pass its filters and range, in the order of its index or
// of the storage.
//
// A scan begins with a plan (scan_plan.h). If the table can be read in the cursor's order, steps go from record to
// record. If other indexes lead to the records quicker, and for counting, a set of all of them is made first. It is
// valid until a record changes; a set in storage order also survives changes through this cursor. To read many
// records at a time, there are quicker ways (table_scan_batches.cpp).
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "bits_array.h"
#include "cursor.h"
#include "scan_plan.h"
#include "table_data.h"

namespace krv {

class TKRVScan {
 public:
  // `condition` and `key`, when given, must hold too. A scan may be short-lived, or live with its
  // cursor.
  TKRVScan(TKRVTableData& table, TKRVCursor& cursor, TKRVBaseExpression* condition = nullptr,
           TKRVIndexBound key = {});

  TKRVTableData& Table() const { return table_; }

  // The cursor stands on this record, as its user has read it. Steps go on from its key, even when
  // others have deleted the record since, or given it another key.
  void StandOn(TKRVRecordID id, const std::byte* record);

  // Call this when the cursor's conditions have changed.
  void Reset();

  // Goes to the next or prior record of the cursor's and reads it, with its ID behind it. Without one,
  // `record` stays.
  TKRVGetResult Step(TKRVBookmark& place, bool forward, std::byte* record);

  // Step for the first record alone.
  bool FindFirst(TKRVBookmark& place, std::byte* record);

  // The cursor's next or prior records, as GetNextRecords gives them.
  size_t Read(std::byte* records, size_t count, bool forward);

  bool Accepts(const std::byte* record);  // whether the cursor sees it

  int64_t Estimate();  // of the records that a walk will look at
  std::optional<int64_t> CountInIndex() const;

  // Places are counted from 1.
  int64_t Count();
  int64_t GetRecNo(const TKRVBookmark& place);
  TKRVRecordID SeekRecNo(int64_t number);

  // A record was changed through this cursor: `before` is the table's version before that.
  void RecordStored(int64_t before, TKRVRecordID id, const std::byte* record);
  void RecordDeleted(int64_t before, TKRVRecordID id);

 private:
  // All records that the cursor sees in one version of the table: by their numbers in the storage, or
  // by their places in the cursor's index (TKRVKeyPath::ToNumber).
  struct RecordSet {
    TKRVBitsArray Numbers;
    std::optional<int64_t> Version;
    bool IsTested = false;  // all its records have passed the conditions
    int64_t Count = 0;      // when it was made
  };
  struct RecordNumber {
    uint64_t prefix;  // the name by which SortByPrefix knows it
  };

  TKRVSessionID Session() const { return request_.Session; }

  // Plans
  ScanRequest MakeRequest() const;
  void Plan();
  bool IsPlanned() const;
  static TKRVIndexBound BoundOf(const TKRVBTreeRecordIndex* order, const TKRVRangeBound& bound,
                                bool isLow);

  // Conditions
  void BindTo(const std::byte* record) {
    for (TKRVBaseExpression* condition : request_.Conditions())
      condition->AssignRecordBuffer(record);
  }
  // The conditions are bound to the record.
  bool Passes(const std::byte* record) {
    if (request_.Order && !IsInRange(record)) return false;
    for (TKRVBaseExpression* condition : request_.Conditions())
      if (!condition->IsTrue()) return false;
    return !cursor_.filterCallback_ || AskHandler(record);
  }
  bool IsInRange(const std::byte* record) const;
  // Call this in loops over records that may take long, while they hold no page.
  void LetOthersIn(size_t records = 1) {
    constexpr size_t kMany = 1024;
    if ((looked_ += records) < kMany) return;
    looked_ = 0;
    if (request_.ConditionCount > 0) table_.LetOthersIn(cursor_);
  }
  bool AskHandler(const std::byte* record);

  // Steps
  TKRVGetResult Go(TKRVBookmark& place, bool forward, std::byte* record);
  TKRVGetResult GoInStorage(TKRVBookmark& place, bool forward);
  TKRVGetResult GoInIndex(TKRVBookmark& place, bool forward);
  TKRVGetResult GoInSet(TKRVBookmark& place, bool forward);
  int64_t CountQuickTests() const;
  // If the cursor hides repeated keys, the condition is tested on shown records only: it must not choose which of
  // equal records is shown.
  bool IsAskedOfShown() const { return condition_ && cursor_.distinctKeyCount_ > 0; }
  bool FindAmongShown(TKRVBookmark& place, std::byte* record);
  bool FindAmongFirst(int64_t count, TKRVBookmark& place);
  const std::byte* FindKeyAt(TKRVRecordID id);
  bool FindStart(const TKRVBookmark& place, const std::byte* key, bool forward, TKRVKeyPath& path);
  bool FindNext(const TKRVBTreeRecordIndex& index, TKRVRecordID id, const std::byte* key,
                bool forward, TKRVKeyPath& path) const;
  bool GoToFirstOfEqual(TKRVBookmark& place, TKRVKeyPath& path);
  bool ReadRecord(TKRVRecordID id);
  void ReadAt(const TKRVBTreeRecordIndex& index, const TKRVKeyPath& path, TKRVBookmark& place);

  // The set
  bool HasSet() const;
  bool IsSetOverdone(const TKRVBookmark& place) const;
  void Collect();
  void CollectInStorage();
  void CollectRanges();
  void CollectInOrder();
  void PutInOrder();
  void Add(int64_t number);
  void Complete();
  int64_t NumberOf(TKRVRecordID id);  // -1 for a record that is gone
  TKRVRecordID RecordOf(int64_t number) const;
  TKRVRecordID ReadNumber(int64_t number);

  // Batches
  size_t ReadSteps(std::byte* records, size_t count, bool forward);
  bool MayTryFew();
  std::optional<size_t> ReadAnyFew(std::byte* records, size_t count);
  std::optional<size_t> ReadFewOf(std::span<const AccessPath> ranges, std::byte* records,
                                  size_t count);
  size_t ReadBlocks(TKRVBookmark& place, size_t count, auto readMore, auto take);
  size_t ReadMany(std::byte* records, size_t count, auto readMore);
  auto StorageReader();
  size_t ReadInStorage(std::byte* records, size_t count);
  size_t ReadInOrder(TKRVBookmark& place, TKRVRecordID skipped, size_t count, bool forward,
                     auto take);
  size_t ReadInOrder(std::byte* records, size_t count, bool forward);
  std::vector<RecordNumber> ListRanges() const;
  void ListRecords();
  size_t ReadInList(std::byte* records, size_t count);
  void GoToEnd();
  size_t ReadKeys(std::byte* records, size_t count);
  size_t ReadKeysOf(const AccessPath& range, std::byte* records, size_t count);

  TKRVTableData& table_;
  TKRVCursor& cursor_;
  TKRVBaseExpression* const condition_;
  const TKRVIndexBound key_;

  ScanRequest request_;
  ScanPlan plan_;
  std::optional<int32_t> plannedIn_;  // the table's epoch
  TKRVReadingPurpose plannedFor_;

  const size_t size_;   // of a record
  OwnedRecord record_;  // the one being looked at, with its ID behind it
  OwnedRecord here_;    // the one on which the cursor stands, likewise

  RecordSet set_;
  size_t looked_ = 0;  // records since others could use the database

  // The state of batches.
  std::vector<std::byte> ahead_;      // records that are yet to be tested
  std::vector<RecordNumber> listed_;  // of the records in the plan's ranges, rising
  std::optional<int64_t> listedIn_;   // the table's version
  size_t keyRange_ = 0;               // the range whose keys come next
  bool isInKeyRange_ = false;         // behind the entry that record_ holds
  bool isFewTried_ = false;           // ReadAnyFew had its turn
  // The ID of the index where ReadAnyFew has last found an answer. To save time, it looks there first:
  // a range that is long with other values shows on the way.
  int32_t usualIndex_ = -1;
};

}  // namespace krv
