#include "temporary_records.h"

#include <algorithm>
#include <cstring>

#include "krv_exception.h"
#include "memory_manager.h"

namespace krv {
namespace {

constexpr size_t kBlockSize = 65536;
constexpr size_t kSmallTable = 1 << 20;

}  // namespace

TKRVTemporaryRecordManager::TKRVTemporaryRecordManager(size_t recordSize, bool inMemoryOnly)
    : size_(recordSize),
      inMemoryOnly_(inMemoryOnly),
      blockRecords_(static_cast<int64_t>(std::max<size_t>(kBlockSize / recordSize, 1))) {}

void TKRVTemporaryRecordManager::Clear(TKRVSessionID) {
  records_ = {};
  lastBlock_ = {};
  file_.reset();
  fileBlocks_ = 0;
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
  if (lastBlock_.size() == static_cast<size_t>(blockRecords_) * size_) {
    if (!file_) file_ = TKRVFileStream::CreateTemporary();
    file_->SetPosition(fileBlocks_ * static_cast<int64_t>(lastBlock_.size()));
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
  std::vector<std::byte>& place = RecordCount <= memoryLimit_ ? records_ : lastBlock_;
  place.resize(place.size() - size_);
  --RecordCount;
  ++ChangeCounter;
  return true;
}

const std::byte* TKRVTemporaryRecordManager::Find(int64_t number) {
  if (number < 0 || number >= RecordCount) return nullptr;
  if (number < memoryLimit_) return &records_[static_cast<size_t>(number) * size_];
  const int64_t inFile = number - memoryLimit_;
  const size_t offset = static_cast<size_t>(inFile % blockRecords_) * size_;
  const int64_t block = inFile / blockRecords_;
  if (block == fileBlocks_) return &lastBlock_[offset];
  if (block != readBlockNo_) {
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

std::optional<TKRVRecordID> TKRVTemporaryRecordManager::SeekPhysicalRecNo(TKRVSessionID,
                                                                          int64_t number) {
  if (number < 1 || number > RecordCount) return {};
  return RecordNoToRecordID(number - 1);
}

TKRVBlobReference TKRVTemporaryBlobStore::WriteBlob(TKRVSessionID, const TKRVBlobImage& image) {
  const auto size = static_cast<size_t>(image.Stream->GetSize());
  const std::span place(images_.Allocate(size), size);
  image.Stream->SetPosition(0);
  LoadDataFromStream(place, *image.Stream, errors::BlobUnreadable);
  values_.push_back({place, image.BlockCount, image.UncompressedSize});
  return {static_cast<int32_t>(values_.size()), 0};
}

std::optional<TKRVBlobView> TKRVTemporaryBlobStore::ViewBlob(TKRVSessionID,
                                                             TKRVBlobReference reference) {
  if (reference.Page < 1 || static_cast<size_t>(reference.Page) > values_.size())
    throw EKRVException(errors::TemporaryRecordMissing, "Nil pointer occured");
  return values_[reference.Page - 1];
}

void TKRVTemporaryBlobStore::ReadBlob(TKRVSessionID session, TKRVBlobReference reference,
                                      TKRVBlobImage& image) {
  const TKRVBlobView value = *ViewBlob(session, reference);
  SaveDataToStream(value.Image, *image.Stream, errors::BlobUnreadable);
  image.BlockCount = value.BlockCount;
  image.UncompressedSize = value.UncompressedSize;
}

}  // namespace krv
