/*
 * Stores the records and blobs of temporary tables, in memory at first and beyond a limit in a
 * temporary file. A record's number is its place in the order of insertion, and it alone tells
 * where the record lies: in records_ below memoryLimit_, otherwise in a block of the file or in
 * lastBlock_, which collects the newest ones. Inserting appends, deleting takes back the last
 * record, and reading, stepping and seeking all turn an ID into a number first. Blobs go a
 * separate way: WriteBlob keeps a value in memory, in a file or as a shared pointer, and its
 * reference is an index into values_.
 */
#include "temporary_records.h"

#include <algorithm>
#include <cstring>

#include "krv_exception.h"
#include "memory_manager.h"
#include "native_errors.h"
#include "recursive_lock.h"

namespace krv {
namespace {

constexpr size_t kBlockSize = 65536;
// Bytes, not records: it is compared with the size of records_.
constexpr size_t kSmallTable = 1 << 20;

}  // namespace

// A block holds whole records: 65536 / 1000 gives 65 records of 1000 bytes. A record longer than a
// block still counts as one per block, since Find divides by this number.
TKRVTemporaryRecordManager::TKRVTemporaryRecordManager(size_t recordSize, bool inMemoryOnly)
    : size_(recordSize),
      inMemoryOnly_(inMemoryOnly),
      blockRecords_(static_cast<int64_t>(std::max<size_t>(kBlockSize / recordSize, 1))) {}

void TKRVTemporaryRecordManager::Clear(TKRVSessionID) {
  records_ = {};
  lastBlock_ = {};
  file_.reset();
  fileBlocks_ = 0;
  // Otherwise Find would take a block of the old file from readBlock_ for one of the new file.
  readBlockNo_ = -1;
  RecordCount = 0;
  ++ChangeCounter;
}

TKRVRecordID TKRVTemporaryRecordManager::InsertRecord(TKRVSessionID, const std::byte* record) {
  // Most tables are small: asking for the free memory waits for one that isn't.
  if (memoryLimit_ == INT64_MAX && !inMemoryOnly_ && records_.size() >= kSmallTable)
    memoryLimit_ =
        std::max(MemoryManager.GetFreeMemorySize() / 10 / static_cast<int64_t>(size_), RecordCount);
  std::vector<std::byte>& place = RecordCount < memoryLimit_ ? records_ : lastBlock_;
  // A full block is written when the next record arrives, not when it fills up. So the record
  // inserted last is still in memory for DeleteRecord.
  if (lastBlock_.size() == static_cast<size_t>(blockRecords_) * size_) {
    if (!file_) file_ = TKRVFileStream::CreateTemporary();
    file_->SetPosition(fileBlocks_ * static_cast<int64_t>(lastBlock_.size()));
    // If this throws, neither the block nor the counters have changed, and the next insert writes
    // the same block to the same place again.
    SaveDataToStream(lastBlock_, *file_, errors::SaveTemporaryRecords);
    lastBlock_.clear();
    ++fileBlocks_;
  }
  place.insert(place.end(), record, record + size_);
  ++ChangeCounter;
  return RecordNoToRecordID(RecordCount++);
}

bool TKRVTemporaryRecordManager::DeleteRecord(TKRVSessionID, TKRVRecordID id) {
  if (RecordCount == 0 || RecordIDToRecordNo(id) != RecordCount - 1) return false;
  // RecordCount still includes the record that goes, hence <= here and < in InsertRecord. With a
  // limit of 5, the fifth record is in records_ and the sixth in lastBlock_.
  std::vector<std::byte>& place = RecordCount <= memoryLimit_ ? records_ : lastBlock_;
  place.resize(place.size() - size_);
  --RecordCount;
  ++ChangeCounter;
  return true;
}

// The pointer is good until the next insert, Clear or search that loads another block, so callers
// copy from it at once.
const std::byte* TKRVTemporaryRecordManager::Find(int64_t number) {
  if (number < 0 || number >= RecordCount) return nullptr;
  if (number < memoryLimit_) return &records_[static_cast<size_t>(number) * size_];
  // With a limit of 5 and 65 records of 1000 bytes per block, number 140 is 135 behind the limit:
  // block 2, offset 5 * 1000.
  const int64_t inFile = number - memoryLimit_;
  const size_t offset = static_cast<size_t>(inFile % blockRecords_) * size_;
  const int64_t block = inFile / blockRecords_;
  // The block after those in the file is the one that is still being filled.
  if (block == fileBlocks_) return &lastBlock_[offset];
  if (block != readBlockNo_) {
    // A failed read may leave the buffer half overwritten; it must not pass for the former block
    // then.
    readBlockNo_ = -1;
    readBlock_.resize(static_cast<size_t>(blockRecords_) * size_);
    SetStreamPosition(*file_, errors::TemporaryRecordsSeek,
                      block * static_cast<int64_t>(readBlock_.size()));
    LoadDataFromStream(readBlock_, *file_, errors::LoadTemporaryRecords);
    readBlockNo_ = block;
  }
  return &readBlock_[offset];
}

bool TKRVTemporaryRecordManager::ReadRecord(TKRVSessionID, TKRVRecordID id, std::byte* record) {
  const std::byte* found = Find(RecordIDToRecordNo(id));
  if (found) std::memcpy(record, found, size_);
  return found;
}

TKRVGetResult TKRVTemporaryRecordManager::Step(TKRVSessionID session, TKRVBookmark& place,
                                               bool forward, std::byte* record) {
  int64_t number = place.Bof ? -1 : place.Eof ? RecordCount : RecordIDToRecordNo(place.RecordID);
  // The ends count as numbers -1 and RecordCount, and a step beyond them stays there. In an empty
  // table, a step forward from Bof gives 0, which equals RecordCount and so is Eof.
  number = std::clamp<int64_t>(number + (forward ? 1 : -1), -1, RecordCount);
  place = {.RecordID = RecordNoToRecordID(number),
           .Bof = number < 0,
           .Eof = number == RecordCount && number >= 0};
  if (place.Bof) return TKRVGetResult::Bof;
  if (place.Eof) return TKRVGetResult::Eof;
  ReadRecord(session, place.RecordID, record);
  return TKRVGetResult::Ok;
}

int64_t TKRVTemporaryRecordManager::GetPhysicalRecNo(TKRVSessionID, TKRVRecordID id) {
  const int64_t number = RecordIDToRecordNo(id);
  return number < RecordCount ? number + 1 : -1;
}

// The inverse of GetPhysicalRecNo: physical numbers count from 1, record numbers from 0.
std::optional<TKRVRecordID> TKRVTemporaryRecordManager::SeekPhysicalRecNo(TKRVSessionID,
                                                                          int64_t number) {
  if (number < 1 || number > RecordCount) return {};
  return RecordNoToRecordID(number - 1);
}

namespace {

// A value that went to the file.
class TSavedImage final : public TKRVLentBlob {
 public:
  TSavedImage(std::shared_ptr<TKRVValueFile> file, const TKRVBlobImage& image)
      : file_(std::move(file)),
        size_(image.Stream->GetSize()),
        place_(file_->Allocate(size_)),
        blockCount_(image.BlockCount),
        uncompressedSize_(image.UncompressedSize) {
    image.Stream->SetPosition(0);
    ForEachPart([&](int64_t place, std::span<std::byte> part) {
      LoadDataFromStream(part, *image.Stream, errors::BlobUnreadable);
      file_->Write(place, part);
    });
  }

  void Read(TKRVBlobImage& image) override {
    image.BlockCount = blockCount_;
    image.UncompressedSize = uncompressedSize_;
    image.Stream->Reserve(size_);
    ForEachPart([&](int64_t place, std::span<std::byte> part) {
      file_->Read(place, part);
      SaveDataToStream(part, *image.Stream, errors::BlobUnreadable);
    });
  }

 private:
  // Goes through the value in parts of 256 KiB, so that a large one needs little memory: 600,000
  // bytes are two parts of 262,144 and one of 75,712. An empty value has no parts.
  void ForEachPart(auto use) const {
    constexpr int64_t kPart = 1 << 18;
    std::vector<std::byte> part;
    for (int64_t done = 0; done < size_; done += std::ssize(part)) {
      part.resize(static_cast<size_t>(std::min(kPart, size_ - done)));
      use(place_ + done, std::span(part));
    }
  }

  // Members are initialised in the order of declaration, and place_ needs both file_ and size_.
  const std::shared_ptr<TKRVValueFile> file_;
  const int64_t size_, place_;
  const int32_t blockCount_;
  const int64_t uncompressedSize_;
};

}  // namespace

TKRVBlobReference TKRVTemporaryBlobStore::WriteBlob(TKRVSessionID, const TKRVBlobImage& image) {
  values_.push_back(Keep(image));
  // Page counts from 1, so the first value has 1 and Find subtracts it again.
  return {static_cast<int32_t>(values_.size()), 0};
}

TKRVTemporaryBlobStore::TValue TKRVTemporaryBlobStore::Keep(const TKRVBlobImage& image) {
  constexpr size_t kLarge = 4096, kMostInMemory = 64 << 20;
  if (image.Lent) return {.Copy = {}, .Lent = image.Lent};
  const auto size = static_cast<size_t>(image.Stream->GetSize());
  // Small values stay in memory even when 64 MiB are in use, as do all values if there is no
  // file_.
  if (file_ && size >= kLarge && bytesInMemory_ >= kMostInMemory) try {
      return {.Copy = {}, .Lent = std::make_shared<TSavedImage>(file_, image)};
    } catch (const EKRVWriteFailure&) {
      // The disk has no room.
    }
  const std::span place(images_.Allocate(size), size);
  bytesInMemory_ += size;
  // A failed attempt to save the value in the file may have moved the position.
  image.Stream->SetPosition(0);
  LoadDataFromStream(place, *image.Stream, errors::BlobUnreadable);
  return {.Copy = {place, image.BlockCount, image.UncompressedSize}, .Lent = nullptr};
}

std::optional<TKRVBlobView> TKRVTemporaryBlobStore::ViewBlob(TKRVSessionID,
                                                             TKRVBlobReference reference) {
  const TValue& value = Find(reference);
  // A lent value has no bytes here to show; the caller has to use ReadBlob for it.
  return value.Lent ? std::nullopt : std::optional(value.Copy);
}

const TKRVTemporaryBlobStore::TValue& TKRVTemporaryBlobStore::Find(
    TKRVBlobReference reference) const {
  if (reference.Page < 1 || static_cast<size_t>(reference.Page) > values_.size())
    throw EKRVException(errors::TemporaryRecordMissing, "Nil pointer occured");
  return values_[reference.Page - 1];
}

void TKRVTemporaryBlobStore::ReadBlob(TKRVSessionID, TKRVBlobReference reference,
                                      TKRVBlobImage& image) {
  const TValue& value = Find(reference);
  // The copy of the pointer keeps the value alive while the lock is released. Another thread may
  // add to values_ meanwhile and move its elements, so `value` must not be used after that.
  if (const std::shared_ptr<TKRVLentBlob> lent = value.Lent) {
    const RecursiveLock::Unlocked reading;  // the disk may take its time
    return lent->Read(image);
  }
  SaveDataToStream(value.Copy.Image, *image.Stream, errors::BlobUnreadable);
  image.BlockCount = value.Copy.BlockCount;
  image.UncompressedSize = value.Copy.UncompressedSize;
}

}  // namespace krv
