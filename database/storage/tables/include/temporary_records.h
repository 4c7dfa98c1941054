// The storage of a temporary table: records and BLOB values that are added and read, never changed.
// These stay in memory up to a limit and then go to temporary files.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "blob_store.h"
#include "record_manager.h"
#include "row_arena.h"
#include "stream.h"

namespace krv {

// A record's ID is its number, counted from 0, in 48 bits.
class TKRVTemporaryRecordManager : public TKRVBaseRecordManager {
 public:
  TKRVTemporaryRecordManager(size_t recordSize, bool inMemoryOnly);

  // The number of records in memory, instead of a tenth of the free memory. Set it before there are
  // any.
  void SetMemoryLimit(int64_t records) { memoryLimit_ = records; }

  void Clear(TKRVSessionID session) override;
  TKRVRecordID InsertRecord(TKRVSessionID session, const std::byte* record) override;
  bool UpdateRecord(TKRVSessionID, const std::byte*, TKRVRecordID) override { return false; }
  bool DeleteRecord(TKRVSessionID session,
                    TKRVRecordID id) override;  // the last one: undoes its insertion
  bool ReadRecord(TKRVSessionID session, TKRVRecordID id, std::byte* record) override;
  TKRVGetResult Step(TKRVSessionID session, TKRVBookmark& place, bool forward,
                     std::byte* record) override;
  int64_t GetPhysicalRecNo(TKRVSessionID session, TKRVRecordID id) override;
  std::optional<TKRVRecordID> SeekPhysicalRecNo(TKRVSessionID session, int64_t number) override;
  int64_t GetApproxRecNo(TKRVRecordID id) override { return RecordIDToRecordNo(id) + 1; }
  int64_t RecordIDToRecordNo(TKRVRecordID id) const override {
    return static_cast<uint32_t>(id.Page) | static_cast<int64_t>(id.Slot) << 32;
  }
  TKRVRecordID RecordNoToRecordID(int64_t number) const override {
    return {static_cast<int32_t>(number), static_cast<uint16_t>(number >> 32)};
  }

 private:
  const std::byte* Find(int64_t number);

  const size_t size_;
  const bool inMemoryOnly_;
  int64_t memoryLimit_ = INT64_MAX;  // records from this number on are in the file
  std::vector<std::byte> records_;

  // The file has whole blocks of records; the last one, unless full, is here.
  const int64_t blockRecords_;
  int64_t fileBlocks_ = 0;
  std::unique_ptr<TKRVFileStream> file_;
  std::vector<std::byte> lastBlock_;
  std::vector<std::byte> readBlock_;
  int64_t readBlockNo_ = -1;
};

// To empty the store, make a new one.
class TKRVTemporaryBlobStore : public TKRVBlobStore {
 public:
  explicit TKRVTemporaryBlobStore(bool inMemoryOnly)
      : file_(inMemoryOnly ? nullptr : std::make_shared<TKRVValueFile>()), images_(!inMemoryOnly) {}

  TKRVBlobReference WriteBlob(TKRVSessionID session, const TKRVBlobImage& image) override;
  void ReadBlob(TKRVSessionID session, TKRVBlobReference reference, TKRVBlobImage& image) override;
  void DeleteBlob(TKRVSessionID, TKRVBlobReference) override {}
  std::optional<TKRVBlobView> ViewBlob(TKRVSessionID session, TKRVBlobReference reference) override;
  std::shared_ptr<TKRVLentBlob> LendBlob(TKRVSessionID, TKRVBlobReference reference,
                                         const std::shared_ptr<TKRVValueFile>&) override {
    return Find(reference).Lent;
  }
  std::shared_ptr<TKRVValueFile> FileForLentBlobs() override { return file_; }

 private:
  struct TValue {
    TKRVBlobView Copy;
    std::shared_ptr<TKRVLentBlob> Lent;  // if set, in place of Copy
  };
  TValue Keep(const TKRVBlobImage& image);
  const TValue& Find(TKRVBlobReference reference) const;

  const std::shared_ptr<TKRVValueFile> file_;  // of large ones, unless all has to stay in memory
  TRowArena images_;
  size_t bytesInMemory_ = 0;
  std::vector<TValue> values_;  // a reference's page is the place in here, counted from 1
};

}  // namespace krv
