#include "memory_database.h"

#include <algorithm>
#include <cstring>

#include "stream.h"

namespace krv {

// Records

void TKRVMemoryRecordManager::Clear(int32_t) {
  records_ = {};
  used_ = {};
  first_ = 0;
  RecordCount = 0;
  ++ChangeCounter;
}

TKRVRecordID TKRVMemoryRecordManager::InsertRecord(int32_t, const std::byte* record) {
  const TKRVRecordID id{static_cast<int32_t>(used_.size()), 0};
  records_.resize(used_.size() * size_);  // it may be longer after a failure
  records_.insert(records_.end(), record, record + size_);
  used_.push_back(1);
  ++RecordCount;
  ++ChangeCounter;
  return id;
}

bool TKRVMemoryRecordManager::UpdateRecord(int32_t, const std::byte* record, TKRVRecordID id) {
  if (!IsUsed(id)) return false;
  std::memcpy(&records_[id.Page * size_], record, size_);
  ++ChangeCounter;
  return true;
}

bool TKRVMemoryRecordManager::DeleteRecord(int32_t, TKRVRecordID id) {
  if (!IsUsed(id)) return false;
  used_[id.Page] = 0;
  const uint8_t* const last = FindBefore(used_.size());
  used_.resize(last ? last - used_.data() + 1 : 0);
  records_.resize(used_.size() * size_);
  // Keep the first used slot up to date, so that deleting from the front doesn't make scans
  // quadratic.
  if (static_cast<size_t>(id.Page) == first_) first_ = last ? FindFrom(first_) - used_.data() : 0;
  --RecordCount;
  ++ChangeCounter;
  return true;
}

bool TKRVMemoryRecordManager::ReadRecord(int32_t, TKRVRecordID id, std::byte* record) {
  if (!IsUsed(id)) return false;
  std::memcpy(record, &records_[id.Page * size_], size_);
  return true;
}

TKRVGetResult TKRVMemoryRecordManager::Step(int32_t, TKRVBookmark& place, bool forward,
                                            std::byte* record) {
  const size_t end = used_.size();
  const int64_t here = place.RecordID.Page;
  const uint8_t* found;
  if (forward)
    found = FindFrom(place.Bof ? 0 : place.Eof ? end : std::max<int64_t>(here + 1, 0));
  else
    found = FindBefore(place.Eof ? end : place.Bof ? 0 : std::max<int64_t>(here, 0));
  place.Bof = !found && !forward;
  place.Eof = !found && forward;
  if (!found) return forward ? TKRVGetResult::Eof : TKRVGetResult::Bof;
  const auto slot = static_cast<size_t>(found - used_.data());
  place.RecordID = {static_cast<int32_t>(slot), 0};
  std::memcpy(record, &records_[slot * size_], size_);
  return TKRVGetResult::Ok;
}

const uint8_t* TKRVMemoryRecordManager::FindFrom(size_t from) const {
  from = std::max(from, first_);
  if (from >= used_.size()) return nullptr;
  return static_cast<const uint8_t*>(std::memchr(&used_[from], 1, used_.size() - from));
}
const uint8_t* TKRVMemoryRecordManager::FindBefore(size_t end) const {
  if (used_.empty()) return nullptr;
  return static_cast<const uint8_t*>(memrchr(used_.data(), 1, std::min(end, used_.size())));
}

int64_t TKRVMemoryRecordManager::GetPhysicalRecNo(int32_t, TKRVRecordID id) {
  if (!IsUsed(id)) return -1;
  return std::count(used_.begin(), used_.begin() + id.Page + 1, 1);
}

std::optional<TKRVRecordID> TKRVMemoryRecordManager::SeekPhysicalRecNo(int32_t, int64_t number) {
  if (number < 1 || number > RecordCount) return {};
  if (static_cast<size_t>(RecordCount) == used_.size()) return RecordNoToRecordID(number - 1);
  for (size_t slot = 0;; ++slot)
    if (used_[slot] && --number == 0) return RecordNoToRecordID(static_cast<int64_t>(slot));
}

// BLOB values

TKRVBlobReference TKRVMemoryBlobStore::WriteBlob(int32_t, const TKRVBlobImage& image) {
  TKRVBlobImage stored{std::make_unique<TKRVMemoryStream>(), image.BlockCount,
                       image.UncompressedSize};
  stored.Stream->LoadFromStream(*image.Stream);
  do ++last_;
  while (last_ <= 0 || images_.contains(last_));
  images_.emplace(last_, std::move(stored));
  return {last_, 0};
}

void TKRVMemoryBlobStore::ReadBlob(int32_t, TKRVBlobReference reference, TKRVBlobImage& image) {
  const auto found = images_.find(reference.Page);
  if (found == images_.end())
    throw EKRVException(errors::MemoryTableHandleMissing, "Nil pointer occured");
  image.Stream->LoadFromStream(*found->second.Stream);
  image.BlockCount = found->second.BlockCount;
  image.UncompressedSize = found->second.UncompressedSize;
}

void TKRVMemoryBlobStore::DeleteBlob(int32_t, TKRVBlobReference reference) {
  images_.erase(reference.Page);
}

// Tables

std::unique_ptr<TKRVPageManager> TKRVMemoryTableData::MakePages() {
  return std::make_unique<TKRVMemoryPageManager>();
}
std::unique_ptr<TKRVBaseRecordManager> TKRVMemoryTableData::MakeRecords(size_t recordSize) {
  return std::make_unique<TKRVMemoryRecordManager>(recordSize);
}
std::unique_ptr<TKRVBlobStore> TKRVMemoryTableData::MakeBlobs() {
  return std::make_unique<TKRVMemoryBlobStore>();
}

void TKRVMemoryTableData::CreateTable(TKRVCursor& cursor, const TKRVFieldDefs& fields,
                                      const TKRVIndexDefs& indexes,
                                      const TKRVConstraintDefs& constraints) {
  const std::lock_guard lock(Database.Lock());
  isInMemoryOnly_ = cursor.InMemory;
  pages_ = MakePages();
  Indexes = std::make_unique<TKRVBaseIndexManager>(*this, *pages_, *pages_);
  TakeDefinitions(fields, indexes, constraints);
  Records = MakeRecords(Fields.Defs.GetMemoryRecordSize());
  blobs_ = MakeBlobs();
  Indexes->BuildAllIndexes(0);
  pages_->ApplyChanges(0);
  isCreated_ = true;
}

void TKRVMemoryTableData::CloseCursor(TKRVCursor& cursor) {
  TKRVTableData::CloseCursor(cursor);
  if (HasCursors()) return;
  Indexes->DropTemporaryIndexes(0);
  pages_->ApplyChanges(0);
}

void TKRVMemoryTableData::DeleteTable(TKRVCursor&) {
  if (HasCursors())
    throw EKRVException::CreateFmt(errors::DeleteTableInUse,
                                   "Cannot delete table '%s'. Table is open by another dataset",
                                   Name);
  isCreated_ = false;
}

void TKRVMemoryTableData::EmptyTable(TKRVCursor&) {
  const std::lock_guard lock(Database.Lock());
  Fields.InitAutoincCounters();
  Indexes->EmptyAllIndexes(0);
  pages_->ApplyChanges(0);
  Records->Clear(0);
  Indexes->MarkCurrent(0);
  blobs_ = MakeBlobs();
}

void TKRVMemoryTableData::RenameTable(TKRVCursor&, std::string_view newName) {
  if (HasCursors())
    throw EKRVException::CreateFmt(
        errors::TableInUse, "Cannot rename table '%s'. Table is open by another dataset", Name);
  Name = newName;
}

// Records don't wait for a commit, so keys must not either.
void TKRVMemoryTableData::CommitChanges(int32_t session, bool) { pages_->ApplyChanges(session); }
void TKRVMemoryTableData::RollbackChanges(int32_t session, bool) { pages_->ApplyChanges(session); }

}  // namespace krv
