// The records of a table of a database file. disk_record_manager.cpp draws their pages.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "btree_page_index.h"
#include "disk_page_manager.h"
#include "field_manager.h"
#include "record_manager.h"
#include "record_pages_to_copy.h"

namespace krv {

class TKRVDiskRecordManager : public TKRVBaseRecordManager {
 public:
  TKRVDiskRecordManager(TKRVDiskPageManager& pages, const TKRVBaseFieldManager& fields,
                        int32_t tableID, TKRVRecordPageOwners& owners)
      : pages_(pages),
        fields_(fields),
        tableID_(tableID),
        owners_(owners),
        index_(pages),
        toCopy_(pages, index_, owners, tableID) {}

  // Call it when the fields are known. Throws (RecordTooLarge) when not even one record fits in a
  // page.
  void Init();

  // The table's pages, found through a tree whose root the table stores.
  void CreateStorage(TKRVSessionID session) { index_.CreateTree(session); }
  void DropStorage(TKRVSessionID session);
  int32_t GetRootPageNo() const { return index_.GetRootPageNo(); }
  void SetRootPageNo(int32_t pageNo) { index_.SetRootPageNo(pageNo); }

  // Corrects a RecordCount that was read from the file, and is too small because it is older than the records. Long
  // lists of pages are only looked at when it is 0.
  void CorrectCount(TKRVSessionID session);
  // Looks at the whole list of pages, but only once.
  int64_t CountRecords(TKRVSessionID session) override;

  void Clear(TKRVSessionID session) override;
  TKRVRecordID InsertRecord(TKRVSessionID session, const std::byte* record) override;
  bool UpdateRecord(TKRVSessionID session, const std::byte* record, TKRVRecordID id) override;
  bool DeleteRecord(TKRVSessionID session, TKRVRecordID id) override;
  bool ReadRecord(TKRVSessionID session, TKRVRecordID id, std::byte* record) override;
  TKRVGetResult Step(TKRVSessionID session, TKRVBookmark& place, bool forward,
                     std::byte* record) override;
  size_t ReadFollowing(TKRVSessionID session, TKRVBookmark place, const Batch& batch) override;
  int64_t GetPhysicalRecNo(TKRVSessionID session, TKRVRecordID id) override;
  std::optional<TKRVRecordID> SeekPhysicalRecNo(TKRVSessionID session, int64_t number) override;
  int64_t GetApproxRecNo(TKRVRecordID) override { return RecordCount / 2; }
  int64_t RecordIDToRecordNo(TKRVRecordID id) const override {
    return id.Page * static_cast<int64_t>(recordsPerPage_) + id.Slot;
  }
  TKRVRecordID RecordNoToRecordID(int64_t number) const override;

 private:
  class RecordPage;

  using Entry = TKRVBTreePageIndex::Entry;

  // Empty when the page isn't, or is no longer, one of this table.
  RecordPage FindPage(TKRVSessionID session, int32_t pageNo);
  bool IsOwnPage(TKRVSessionID session, const std::byte* header) const;
  bool IsListed(TKRVSessionID session, int32_t pageNo) const;
  void RequireWholeList(TKRVSessionID session);

  int64_t SumOfList(TKRVSessionID session) const;
  void CountAnew(TKRVSessionID session);

  std::optional<Entry> FindNextPage(TKRVSessionID session, int32_t pageNo);

  TKRVDiskPageManager& pages_;
  const TKRVBaseFieldManager& fields_;
  const int32_t tableID_;
  TKRVRecordPageOwners& owners_;
  TKRVBTreeRecordPageIndex index_;
  TKRVRecordPagesToCopy toCopy_;  // instead of index_ for a session that copies the file
  bool isWalked_ = false;         // somebody reads from one end, and may reach the other
  bool isListWhole_ = false;      // index_ was seen to have all records
  // Whether index_ has more records than were counted, once somebody has looked.
  std::optional<bool> isCountOld_;
  size_t recordSize_ = 0;  // as stored
  size_t recordsPerPage_ = 0;
};

}  // namespace krv
