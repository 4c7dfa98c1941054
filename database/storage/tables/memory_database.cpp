/*
 * Keeps whole tables in memory: records in blocks of slots, BLOB values as shared objects in a
 * map, and index keys in memory pages. A record's ID is its slot number, so records never move
 * when others are deleted. One byte per slot and a count per block let scans and record numbers
 * skip the gaps. TKRVMemoryTableData creates the stores and ties them to the indexes. Changes of
 * records and BLOB values take effect at once, which is why commit and rollback do the same.
 */
#include "memory_database.h"

#include <algorithm>
#include <cstring>

#include "native_errors.h"
#include "stream.h"

namespace krv {

// Records

void TKRVMemoryRecordManager::Clear(TKRVSessionID) {
  // Slot numbers start at 0 again, so old record IDs will be given to new records. The change
  // counter goes on rising, so that indexes can tell that the records have changed.
  blocks_ = {};
  slots_ = first_ = 0;
  RecordCount = 0;
  ++ChangeCounter;
}

// Records are added at the end, and gaps between used slots aren't filled. With slots 0 to 4 of
// which 2 was deleted, the next record gets 5.
TKRVRecordID TKRVMemoryRecordManager::InsertRecord(TKRVSessionID, const std::byte* record) {
  const TKRVRecordID id{static_cast<int32_t>(slots_), 0};
  if (slots_ == blocks_.size() * kBlockSlots) {
    Block next;
    if (!blocks_.empty()) {  // only the first one grows: most tables are small
      next.records.reserve(kBlockSlots * size_);
      next.used.reserve(kBlockSlots);
    }
    blocks_.push_back(std::move(next));
  }
  Block& block = blocks_.back();
  // If an earlier insert failed between the next two steps, the bytes of a record are there
  // without its entry in `used`. The length of `used` decides, and the extra bytes are cut off.
  block.records.resize(block.used.size() * size_);  // it may be longer after a failure
  block.records.insert(block.records.end(), record, record + size_);
  block.used.push_back(1);
  ++block.count;
  // The counters rise only after everything that can run out of memory, so a failed insert doesn't
  // count.
  ++slots_;
  ++RecordCount;
  ++ChangeCounter;
  return id;
}

bool TKRVMemoryRecordManager::UpdateRecord(TKRVSessionID, const std::byte* record,
                                           TKRVRecordID id) {
  if (!IsUsed(id)) return false;
  std::memcpy(At(id.Page), record, size_);
  ++ChangeCounter;
  return true;
}

bool TKRVMemoryRecordManager::DeleteRecord(TKRVSessionID, TKRVRecordID id) {
  if (!IsUsed(id)) return false;
  const auto slot = static_cast<size_t>(id.Page);
  Block& block = blocks_[slot / kBlockSlots];
  block.used[slot % kBlockSlots] = 0;
  // An empty block gives back its memory but keeps its place in blocks_, since the slot numbers of
  // later blocks depend on it.
  if (--block.count == 0) block = {};
  // Deleting the last slot also removes the gaps before it. With 0, 3 and 5 in use, deleting 5
  // makes slots_ 4, and deleting 3 then makes it 1. Elsewhere a deletion leaves slots_ as it is.
  const auto last = slot + 1 == slots_ ? FindBefore(slot) : slots_ - 1;
  slots_ = last ? *last + 1 : 0;
  // Rounds up to whole blocks. If a block had 100 slots, 250 slots would need 3 blocks, with 50
  // slots in the last one.
  blocks_.resize((slots_ + kBlockSlots - 1) / kBlockSlots);
  if (!blocks_.empty()) {
    const size_t inLast = slots_ - (blocks_.size() - 1) * kBlockSlots;
    blocks_.back().used.resize(inLast);
    blocks_.back().records.resize(inLast * size_);
  }
  // Keep the first used slot up to date, so that deleting from the front doesn't make scans
  // quadratic.
  if (slot == first_) first_ = FindFrom(first_).value_or(0);
  --RecordCount;
  ++ChangeCounter;
  return true;
}

bool TKRVMemoryRecordManager::ReadRecord(TKRVSessionID, TKRVRecordID id, std::byte* record) {
  if (!IsUsed(id)) return false;
  std::memcpy(record, At(id.Page), size_);
  return true;
}

// Moves from `place` to the nearest used slot in the given direction. It goes by the slot number,
// so it also works if the current record has been deleted. At either end only the flags change,
// and RecordID and the buffer keep their contents.
TKRVGetResult TKRVMemoryRecordManager::Step(TKRVSessionID, TKRVBookmark& place, bool forward,
                                            std::byte* record) {
  // From record 4, the search goes forward from 5, or backward through the slots below 4. The
  // limit to 0 keeps a negative number from turning into a huge unsigned one.
  const int64_t here = place.RecordID.Page;
  std::optional<size_t> found;
  if (forward)
    found = FindFrom(place.Bof ? 0 : place.Eof ? slots_ : std::max<int64_t>(here + 1, 0));
  else
    found = FindBefore(place.Eof ? slots_ : place.Bof ? 0 : std::max<int64_t>(here, 0));
  place.Bof = !found && !forward;
  place.Eof = !found && forward;
  if (!found) return forward ? TKRVGetResult::Eof : TKRVGetResult::Bof;
  place.RecordID = {static_cast<int32_t>(*found), 0};
  std::memcpy(record, At(*found), size_);
  return TKRVGetResult::Ok;
}

std::optional<size_t> TKRVMemoryRecordManager::FindFrom(size_t from) const {
  // No slot before first_ is in use, so the search needn't look there.
  from = std::max(from, first_);
  for (size_t i = from / kBlockSlots; i < blocks_.size(); ++i, from = i * kBlockSlots) {
    const std::vector<uint8_t>& used = blocks_[i].used;
    const size_t skipped = from % kBlockSlots;
    // True for emptied blocks, or if the start lies behind the block's last slot. There is no
    // element to take the address of then.
    if (skipped >= used.size()) continue;
    const void* const found = std::memchr(&used[skipped], 1, used.size() - skipped);
    if (found) return i * kBlockSlots + (static_cast<const uint8_t*>(found) - used.data());
  }
  return {};
}

// Returns the last used slot below `end`, which is itself excluded. An `end` of 0 finds nothing.
std::optional<size_t> TKRVMemoryRecordManager::FindBefore(size_t end) const {
  end = std::min(end, slots_);
  // Starts with the block of slot end - 1. With 100 slots per block, an `end` of 200 starts in
  // block 1 and looks at all of its slots.
  for (size_t i = (end + kBlockSlots - 1) / kBlockSlots; i-- > 0; end = i * kBlockSlots) {
    const std::vector<uint8_t>& used = blocks_[i].used;
    if (used.empty()) continue;
    const void* const found = memrchr(used.data(), 1, std::min(end - i * kBlockSlots, used.size()));
    if (found) return i * kBlockSlots + (static_cast<const uint8_t*>(found) - used.data());
  }
  return {};
}

// Record numbers start at 1. The number is the sum of the counts of all earlier blocks plus the
// used slots in the record's own block, up to and including its own.
int64_t TKRVMemoryRecordManager::GetPhysicalRecNo(TKRVSessionID, TKRVRecordID id) {
  if (!IsUsed(id)) return -1;
  const size_t last = id.Page / kBlockSlots;
  int64_t count = 0;
  for (size_t i = 0; i < last; ++i) count += blocks_[i].count;
  const auto begin = blocks_[last].used.begin();
  return count + std::count(begin, begin + id.Page % kBlockSlots + 1, 1);
}

std::optional<TKRVRecordID> TKRVMemoryRecordManager::SeekPhysicalRecNo(TKRVSessionID,
                                                                       int64_t number) {
  if (number < 1 || number > RecordCount) return {};
  size_t i = 0;
  // Whole blocks are skipped by their counts. The loop stops in time, because `number` is at most
  // RecordCount.
  for (; number > blocks_[i].count; ++i) number -= blocks_[i].count;
  const std::vector<uint8_t>& used = blocks_[i].used;
  // Only used slots count `number` down. With used, unused, used and a number of 2, slot 0 leaves
  // 1, slot 1 is skipped, and slot 2 is the result.
  size_t slot = 0;
  while (!used[slot] || --number > 0) ++slot;
  return RecordNoToRecordID(static_cast<int64_t>(i * kBlockSlots + slot));
}

// BLOB values

namespace {

// A value that is owned by all its users.
class TMemoryBlob final : public TKRVLentBlob {
 public:
  explicit TMemoryBlob(const TKRVBlobImage& image)
      : blockCount_(image.BlockCount), uncompressedSize_(image.UncompressedSize) {
    content_.LoadFromStream(*image.Stream);
  }

  void Read(TKRVBlobImage& image) override {
    SaveDataToStream(content_.Memory(), *image.Stream, errors::BlobUnreadable);
    image.BlockCount = blockCount_;
    image.UncompressedSize = uncompressedSize_;
  }

 private:
  // No method changes the value after construction, so it can be shared by the store and by those
  // it was lent to.
  TKRVMemoryStream content_;
  const int32_t blockCount_;
  const int64_t uncompressedSize_;
};

}  // namespace

TKRVBlobReference TKRVMemoryBlobStore::WriteBlob(TKRVSessionID, const TKRVBlobImage& image) {
  // The value is copied before a number is chosen, so a failure while reading the stream leaves
  // the store as it was.
  auto stored = std::make_shared<TMemoryBlob>(image);
  // Numbers that aren't positive or are still in use are passed over.
  do ++last_;
  while (last_ <= 0 || values_.contains(last_));
  values_.emplace(last_, std::move(stored));
  return {last_, 0};
}

// The caller shares ownership, so a lent value remains readable after DeleteBlob or after the
// store is replaced. The session and the file aren't needed here.
std::shared_ptr<TKRVLentBlob> TKRVMemoryBlobStore::LendBlob(TKRVSessionID,
                                                            TKRVBlobReference reference,
                                                            const std::shared_ptr<TKRVValueFile>&) {
  const auto found = values_.find(reference.Page);
  if (found == values_.end())
    throw EKRVException(errors::MemoryTableHandleMissing, "Nil pointer occured");
  return found->second;
}

void TKRVMemoryBlobStore::ReadBlob(TKRVSessionID session, TKRVBlobReference reference,
                                   TKRVBlobImage& image) {
  LendBlob(session, reference, nullptr)->Read(image);
}

void TKRVMemoryBlobStore::DeleteBlob(TKRVSessionID, TKRVBlobReference reference) {
  // Gives up only the store's share of the value. An unknown reference is ignored.
  values_.erase(reference.Page);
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
  // The same page manager serves lasting and temporary indexes. It has to exist before this line,
  // as the index manager refers to it.
  Indexes = std::make_unique<TKRVBaseIndexManager>(*this, *pages_, *pages_);
  TakeDefinitions(fields, indexes, constraints);
  // The record size comes from the definitions taken above, and building the indexes below needs
  // the records, so this order matters.
  Records = MakeRecords(Fields.Defs.GetMemoryRecordSize());
  blobs_ = MakeBlobs();
  Indexes->BuildAllIndexes(kOnlySession);
  pages_->ApplyChanges(kOnlySession);
  // Set last, so a table whose creation failed doesn't count as created.
  isCreated_ = true;
}

void TKRVMemoryTableData::CloseCursor(TKRVCursor& cursor) {
  TKRVTableData::CloseCursor(cursor);
  // The records stay when the last cursor closes. Only the temporary indexes go.
  if (HasCursors()) return;
  Indexes->DropTemporaryIndexes(kOnlySession);
  pages_->ApplyChanges(kOnlySession);
}

void TKRVMemoryTableData::DeleteTable(TKRVCursor& cursor) {
  RequireNoCursors(cursor, errors::DeleteTableInUse,
                   "Cannot delete table '%s'. Table is open by another dataset");
  Database.ForgetSequences(Fields.Defs);
  // The table is only marked as gone here. Its records and values stay until the object itself is
  // freed.
  isCreated_ = false;
}

void TKRVMemoryTableData::EmptyTable(TKRVCursor& cursor) {
  const std::lock_guard lock(Database.Lock());
  // Another session may hold a lock that is in the way. TKRVTableInUse makes the cursor's
  // WaitForOthers try again.
  if (!Locks().IsFree(cursor.Session->LockID, TKRVTableLockType::Write))
    throw TKRVTableInUse(
        EKRVException(errors::TableDataLocked, GetCursorStatusText(csTableLocked)));
  Fields.InitAutoincCounters();
  Indexes->EmptyAllIndexes(kOnlySession);
  pages_->ApplyChanges(kOnlySession);
  Records->Clear(kOnlySession);
  // Must follow Clear, which raises the change counter. Otherwise the temporary indexes, though
  // empty like the table, would look stale.
  Indexes->MarkCurrent(kOnlySession);
  blobs_ = MakeBlobs();
}

void TKRVMemoryTableData::RenameTable(TKRVCursor& cursor, std::string_view newName) {
  RequireNoCursors(cursor, errors::TableInUse,
                   "Cannot rename table '%s'. Table is open by another dataset");
  Name = newName;
}

// Records don't wait for a commit, so keys must not either.
void TKRVMemoryTableData::CommitChanges(TKRVSessionID session, bool) {
  pages_->ApplyChanges(session);
}
void TKRVMemoryTableData::RollbackChanges(TKRVSessionID session, bool) {
  // Nothing is taken back: the records keep their changes, and without their keys the indexes
  // would no longer match them.
  pages_->ApplyChanges(session);
}

}  // namespace krv
