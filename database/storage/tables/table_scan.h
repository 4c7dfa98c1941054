// What one cursor sees of its table: the records that pass its filters and range, in the order of
// its index or of the storage.
//
// Where the table can be read in the cursor's order, steps go from record to record. Where another
// index leads to the records quicker, and for counting, a set of all of them is made first. It
// serves until a record changes that this cursor doesn't know of.
#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "access_path.h"
#include "bits_array.h"
#include "cursor.h"

namespace krv {

class TKRVTableData;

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

  // The cursor's conditions have changed.
  void Reset() {
    plannedIn_ = -1;
    isComplete_ = readsKeys_ = isFewTried_ = false;
  }

  // Goes to the next or prior record of the cursor's and reads it. Without one, `record` stays.
  TKRVGetResult Step(TKRVBookmark& place, bool forward, std::byte* record);

  // The cursor's next records in storage order, up to `count`, as GetNextRecords gives them.
  // Nothing where steps do as well.
  std::optional<size_t> ReadBatch(std::byte* records, size_t count);

  // For a cursor with NeededFields, which stands before its first record: whether the keys of an
  // index are the quickest way to them. Then ReadKeys gives the next records, in the order of that
  // index.
  bool ChooseKeys();
  bool ReadsKeys() const { return readsKeys_; }
  size_t ReadKeys(std::byte* records, size_t count);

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
  static constexpr int64_t kFewRecords = 64;

  struct TRecordNumber {
    uint64_t prefix;  // the name by which SortByPrefix knows it
  };

  int32_t Session() const;
  void Plan(bool mayReadKeys = false);
  void PlanAnew();  // whatever the last plan chose
  void MakePlan(bool mayReadKeys);
  void ListComparisons();
  bool RepeatChoice(bool mayReadKeys);
  void NoteChoice(bool mayReadKeys);
  bool PlanExactKeys();
  bool WantsAnyFew() const;
  std::optional<size_t> ReadFew(std::byte* records, size_t count);
  std::optional<size_t> ReadFewOtherwise(std::byte* records, size_t count);
  size_t ReadBatchInStorage(std::byte* records, size_t count);
  size_t ReadBatchInList(std::byte* records, size_t count);
  std::vector<TRecordNumber> ListRanges();
  bool Covers(const TKRVIndexDef& def) const;
  bool SortKeyRanges();
  bool ChooseCheaperKeys();
  size_t ReadKeysOf(const AccessPath& range, std::byte* records, size_t count);
  int64_t CostOfRecord(const AccessPath& path) const;
  int64_t CostOf(const AccessPath& path) const;
  AccessPath FindCheaperRange(std::span<const TKRVFieldComparison> comparisons,
                              int64_t& cost) const;
  std::vector<AccessPath> FindCheaperRanges(TKRVAlternatives& alternatives,
                                            std::span<const TKRVFieldComparison> comparisons,
                                            int64_t& cost) const;
  void Collect();
  void CollectInStorage();
  void CollectRanges();
  void CollectInOrder();
  void PutInOrder();
  void Add(int64_t number);
  void Complete();
  bool IsPlanned() const;
  bool IsCurrent() const;
  bool IsOverdone(const TKRVBookmark& place) const;
  void BindTo(const std::byte* record);
  bool Passes(const std::byte* record);
  TKRVIndexBound BoundOf(const TKRVRangeBound& bound, bool isLow) const;

  TKRVGetResult StepInStorage(TKRVBookmark& place, bool forward);
  TKRVGetResult StepInIndex(TKRVBookmark& place, bool forward);
  TKRVGetResult StepInSet(TKRVBookmark& place, bool forward);
  bool StepToSingle(const AccessPath& way, TKRVBookmark& place, bool forward,
                    TKRVGetResult& result);
  const std::byte* FindKeyAt(TKRVRecordID id);
  bool FindStart(const TKRVBookmark& place, const std::byte* key, bool forward, TKRVKeyPath& path);
  bool ToFirstOfEqual(TKRVBookmark& place, TKRVKeyPath& path);
  bool Read(TKRVRecordID id);
  void ReadAt(const TKRVBTreeRecordIndex& index, const TKRVKeyPath& path, TKRVBookmark& place);

  int64_t NumberOf(TKRVRecordID id);  // in the set; -1 for a record that is gone
  TKRVRecordID RecordOf(int64_t number) const;
  TKRVRecordID ReadNumber(int64_t number);

  TKRVTableData& table_;
  TKRVCursor& cursor_;
  TKRVBaseExpression* condition_;
  TKRVIndexBound key_;

  TKRVBTreeRecordIndex* order_ = nullptr;  // the cursor's index
  TKRVIndexBound low_, high_;              // the cursor's range
  AccessPath path_;                        // in the cursor's order
  std::vector<AccessPath> ranges_;         // of other indexes, which lead to all records quicker
  int64_t expected_ = 0;                   // records on the shortest way
  int32_t plannedIn_ = -1;                 // the table's epoch
  std::optional<TKRVRecordID> single_;     // the only record there can be, when it was met

  // Of the plan.
  std::vector<TKRVFieldComparison> comparisons_;
  std::vector<TKRVAlternatives> choices_;
  int64_t cost_ = 0;
  bool isPlanFresh_ = false;   // made for the step that comes next
  bool isPlanForFew_ = false;  // for WantedRecords: a walk that goes on needs another one

  // The index that a plan chose, for the next one. A correlated subquery asks for the same again and
  // again, with other values.
  struct TChoice {
    int32_t IndexID = -1;  // none
    int32_t Epoch = 0;
    const TKRVBTreeRecordIndex* Order = nullptr;
    bool MayReadKeys = false, ReadsKeys = false;
    std::vector<size_t> Needed = {};  // fields of the keys
    int64_t WantedRecords = 0;
    bool IsForFew = false;  // because of these
    TKRVKeyRelation Low = TKRVKeyRelation::Any, High = Low;
    size_t Fulfilled = 0;
    std::vector<TKRVFieldComparison> Comparisons;  // their values are gone
    std::array<OwnedRecord, 2> Keys = {};          // room for those of the next plan
  };
  TChoice choice_;
  bool isRepeated_ = false;  // this plan is the choice of the last one
  int64_t looked_ = 0;       // records since the plan was made

  bool readsKeys_ = false;     // of ranges_, one after the other
  size_t keyRange_ = 0;        // the current one
  bool isInKeyRange_ = false;  // record_ is the last entry that was looked at

  // Of ReadBatch.
  std::vector<std::byte> ahead_;       // records that are yet to be tested
  std::vector<TRecordNumber> listed_;  // of the records in ranges_, rising
  std::optional<int64_t> listedIn_;    // the table's version
  bool isFewTried_ = false;            // ReadFew had its turn

  const size_t size_;   // of a record
  OwnedRecord record_;  // the one being looked at, with its ID behind it
  OwnedRecord here_;    // the one on which the cursor stands, likewise

  // Numbers of records, or of places in the index (TKRVKeyPath::ToNumber).
  TKRVBitsArray set_;
  bool isComplete_ = false;  // all records that the cursor sees are in the set
  bool isTested_ = false;    // and no others
  int64_t collected_ = 0;    // how many there were when it was filled
  int64_t version_ = 0;
};

}  // namespace krv
