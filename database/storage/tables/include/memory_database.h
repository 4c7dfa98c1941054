// "MEMORY", the database of the process whose tables live in memory and end with it.
//
// All sessions see a change at once, and a rollback undoes nothing.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "database_data.h"
#include "memory_page_manager.h"
#include "table_data.h"

namespace krv {

// Records in blocks of slots. A record's ID is its slot, which isn't reused as long as a later slot
// is in use. A block without records has no memory.
class TKRVMemoryRecordManager : public TKRVBaseRecordManager {
 public:
  explicit TKRVMemoryRecordManager(size_t recordSize) : size_(recordSize) {}

  void Clear(TKRVSessionID session) override;
  TKRVRecordID InsertRecord(TKRVSessionID session, const std::byte* record) override;
  bool UpdateRecord(TKRVSessionID session, const std::byte* record, TKRVRecordID id) override;
  bool DeleteRecord(TKRVSessionID session, TKRVRecordID id) override;
  bool ReadRecord(TKRVSessionID session, TKRVRecordID id, std::byte* record) override;
  TKRVGetResult Step(TKRVSessionID session, TKRVBookmark& place, bool forward,
                     std::byte* record) override;
  int64_t GetPhysicalRecNo(TKRVSessionID session, TKRVRecordID id) override;
  std::optional<TKRVRecordID> SeekPhysicalRecNo(TKRVSessionID session, int64_t number) override;
  int64_t GetApproxRecNo(TKRVRecordID id) override { return id.Page + 1; }
  int64_t RecordIDToRecordNo(TKRVRecordID id) const override { return id.Page; }
  TKRVRecordID RecordNoToRecordID(int64_t number) const override {
    return {static_cast<int32_t>(number), 0};
  }

 private:
  static constexpr size_t kBlockSlots = 1024;
  struct Block {
    std::vector<std::byte> records;
    std::vector<uint8_t> used;  // by slot, 1 or 0
    int32_t count = 0;          // of the used ones
  };

  // The first used slot from `from` on, or the last one before `end`.
  std::optional<size_t> FindFrom(size_t from) const;
  std::optional<size_t> FindBefore(size_t end) const;
  bool IsUsed(TKRVRecordID id) const {
    const auto slot = static_cast<size_t>(id.Page);
    if (id.Page < 0 || slot >= slots_) return false;
    const Block& block = blocks_[slot / kBlockSlots];
    return block.count > 0 && block.used[slot % kBlockSlots];
  }
  std::byte* At(size_t slot) {
    return &blocks_[slot / kBlockSlots].records[slot % kBlockSlots * size_];
  }

  const size_t size_;
  std::vector<Block> blocks_;
  size_t slots_ = 0;  // the last one is used
  size_t first_ = 0;  // the first used one; 0 when there is none
};

class TKRVMemoryBlobStore : public TKRVBlobStore {
 public:
  TKRVBlobReference WriteBlob(TKRVSessionID session, const TKRVBlobImage& image) override;
  void ReadBlob(TKRVSessionID session, TKRVBlobReference reference, TKRVBlobImage& image) override;
  void DeleteBlob(TKRVSessionID session, TKRVBlobReference reference) override;
  std::shared_ptr<TKRVLentBlob> LendBlob(TKRVSessionID session, TKRVBlobReference reference,
                                         const std::shared_ptr<TKRVValueFile>& file) override;

 private:
  std::unordered_map<int32_t, std::shared_ptr<TKRVLentBlob>> values_;
  int32_t last_ = 0;
};

class TKRVMemoryTableData : public TKRVTableData {
 public:
  TKRVMemoryTableData(TKRVDatabaseData& database, std::string_view name)
      : TKRVTableData(database, name) {}

  void CreateTable(TKRVCursor& cursor, const TKRVFieldDefs& fields, const TKRVIndexDefs& indexes,
                   const TKRVConstraintDefs& constraints) override;
  void DeleteTable(TKRVCursor& cursor) override;
  void EmptyTable(TKRVCursor& cursor) override;
  void RenameTable(TKRVCursor& cursor, std::string_view newName) override;
  void CloseCursor(TKRVCursor& cursor) override;
  bool EndsWithLastCursor() const override { return !isCreated_; }

  void CommitChanges(TKRVSessionID session, bool inTransaction) override;
  void RollbackChanges(TKRVSessionID session, bool inTransaction) override;

 protected:
  TKRVPageManager& Pages() override { return *pages_; }
  TKRVBlobStore* Blobs() override { return blobs_.get(); }

  // Make the storage for the table's data.
  virtual std::unique_ptr<TKRVPageManager> MakePages();
  virtual std::unique_ptr<TKRVBaseRecordManager> MakeRecords(size_t recordSize);
  virtual std::unique_ptr<TKRVBlobStore> MakeBlobs();

  bool isInMemoryOnly_ = true;  // as the cursor that creates the table wants it

 private:
  std::unique_ptr<TKRVPageManager> pages_;
  std::unique_ptr<TKRVBlobStore> blobs_;
  bool isCreated_ = false;
};

class TKRVMemoryDatabaseData : public TKRVDatabaseData {
 public:
  TKRVMemoryDatabaseData() : TKRVDatabaseData("MEMORY") {}

 protected:
  std::unique_ptr<TKRVTableData> CreateTableData(std::string_view name) override {
    return std::make_unique<TKRVMemoryTableData>(*this, name);
  }
};

}  // namespace krv
