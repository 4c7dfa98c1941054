// A record page, whose header names the table, holds R records of S bytes:
//
//   offset              size
//   0              ceil(R/8)  bit i set: there is a record in slot i
//   ceil(R/8) + i*S        S  slot i: null bitmap and fields; of a BLOB field its reference
//
// R is the largest number for which that fits.

#include "disk_record_manager.h"

#include <algorithm>
#include <bit>

#include "krv_exception.h"
#include "little_endian.h"
#include "native_errors.h"

namespace krv {

namespace {

[[noreturn]] void FailLost(int32_t pageNo) {
  throw EKRVException::CreateFmt(errors::RecordPageLost,
                                 "The table is damaged: page %d has lost its records. A repair of "
                                 "the database saves the others",
                                 pageNo);
}

}  // namespace

// A held page, seen as its records.
class TKRVDiskRecordManager::RecordPage {
 public:
  RecordPage() = default;
  RecordPage(HeldPage page, size_t recordSize, size_t capacity)
      : page_(std::move(page)), recordSize_(recordSize), capacity_(capacity) {}

  explicit operator bool() const { return static_cast<bool>(page_); }
  int32_t PageNo() const { return page_.PageNo(); }
  bool IsUsed(size_t slot) const { return slot < capacity_ && IsBitSet(slot, page_.Data()); }
  std::byte* At(size_t slot) const { return page_.Data() + OffsetOf(slot); }

  void SetUsed(size_t slot, bool used) const {
    page_.SetModified(slot / 8, 1);
    SetBitValue(used, slot, page_.Data());
  }
  std::byte* Change(size_t slot) const {
    page_.SetModified(OffsetOf(slot), recordSize_);
    return At(slot);
  }

  // The first slot from `slot` on that is used, or free; the capacity when there is none.
  size_t Find(size_t slot, bool used) const {
    // Records lie behind the bitmap, so that 64 bits are there in any case.
    for (; slot < capacity_; slot += 64 - slot % 8) {
      const auto bits = Load<uint64_t>(page_.Data() + slot / 8);
      const uint64_t wanted = (used ? bits : ~bits) >> (slot % 8);
      if (wanted != 0) return std::min(slot + std::countr_zero(wanted), capacity_);
    }
    return capacity_;
  }
  // The last used slot before `slot`.
  std::optional<size_t> FindBefore(size_t slot) const {
    for (slot = std::min(slot, capacity_); slot-- > 0;)
      if (IsBitSet(slot, page_.Data())) return slot;
    return {};
  }
  size_t Count() const {
    size_t count = 0;
    for (size_t slot = 0; slot < capacity_; slot += 64) {
      const auto bits = Load<uint64_t>(page_.Data() + slot / 8);
      const size_t behind = slot + 64 - std::min(slot + 64, capacity_);
      count += static_cast<size_t>(std::popcount(bits << behind));
    }
    return count;
  }
  size_t CountBefore(size_t slot) const {
    size_t count = 0;
    for (size_t i = Find(0, true); i < slot; i = Find(i + 1, true)) ++count;
    return count;
  }

 private:
  size_t OffsetOf(size_t slot) const { return NullBitmapSize(capacity_) + slot * recordSize_; }

  HeldPage page_;
  size_t recordSize_ = 0, capacity_ = 0;
};

void TKRVDiskRecordManager::Init() {
  recordSize_ = static_cast<size_t>(fields_.Defs.GetRecordSize());
  recordsPerPage_ = 8 * (pages_.PageDataSize() - 1) / (8 * recordSize_ + 1);
  if (recordsPerPage_ == 0)
    throw EKRVException(errors::RecordTooLarge,
                        "Cannot create table. Record is too large to fit in current database page. "
                        "Please increase page size of database file or decrease record size");
  index_.RecordsPerPage = recordsPerPage_;
}

void TKRVDiskRecordManager::DropStorage(TKRVSessionID session) {
  Clear(session);
  index_.DropTree(session);
}

void TKRVDiskRecordManager::Clear(TKRVSessionID session) {
  // Check the list before any page is removed. Pages that it lacks would be left, and come back with a repair; others
  // that it names may belong to another table.
  RequireWholeList(session);
  const std::vector<int32_t> pages = index_.ListPages(session);
  pages_.ForEachHeader(session, pages, [=, this](int32_t page, const std::byte* header) {
    if (!IsOwnPage(session, header)) FailLost(page);
  });
  for (const int32_t page : pages) pages_.RemovePage(session, page);
  index_.EmptyTree(session);
  RecordCount = 0;
  ++ChangeCounter;
}

// Single records

bool TKRVDiskRecordManager::IsOwnPage(TKRVSessionID session, const std::byte* header) const {
  return owners_.IsOf(tableID_, header) || (pages_.IsCopying(session) && owners_.IsOfNone(header));
}

bool TKRVDiskRecordManager::IsListed(TKRVSessionID session, int32_t pageNo) const {
  if (pages_.IsCopying(session)) return toCopy_.Has(pageNo);
  const auto next = pageNo > 0 ? index_.GetNextPage(session, pageNo - 1) : std::nullopt;
  return next && next->PageNo == pageNo;
}

// Empty when the page of an old record ID is gone. But a page that the table lists must be there.
TKRVDiskRecordManager::RecordPage TKRVDiskRecordManager::FindPage(TKRVSessionID session,
                                                                  int32_t pageNo) {
  try {
    HeldPage page = pages_.GetPage(session, pageNo, PageType::Any);
    if (IsOwnPage(session, page.Header()))
      return RecordPage(std::move(page), recordSize_, recordsPerPage_);
  } catch (const EKRVException&) {
    if (IsListed(session, pageNo)) throw;
    return {};
  }
  if (IsListed(session, pageNo)) FailLost(pageNo);
  return {};
}

// Throws when the tree lists fewer records than RecordCount. The two always change together, but lie in different
// pages, one of which may be older or damaged. If the tree lists more, no record is missing.
void TKRVDiskRecordManager::RequireWholeList(TKRVSessionID session) {
  if (isListWhole_ || pages_.IsOldFormat()) return;
  const int64_t records = SumOfList(session);
  if (records < RecordCount)
    throw EKRVException::CreateFmt(errors::RecordPageLost,
                                   "The table is damaged: %d of its %d records can't be found. A "
                                   "repair of the database looks for them",
                                   RecordCount - records, RecordCount);
  index_.CheckIntegrity(session);
  isListWhole_ = true;
}

// Whether pages, tree and count agree

std::optional<TKRVDiskRecordManager::Entry> TKRVDiskRecordManager::FindNextPage(
    TKRVSessionID session, int32_t pageNo) {
  if (!pages_.IsCopying(session)) return index_.GetNextPage(session, pageNo);
  if (pageNo < 0) toCopy_.Find(session, RecordCount);
  const auto next = toCopy_.GetNext(pageNo);
  return next ? std::optional(Entry{*next, 0}) : std::nullopt;
}

void TKRVDiskRecordManager::CorrectCount(TKRVSessionID session) {
  if (RecordCount <= 0) return CountAnew(session);
  if (pages_.IsCopying(session)) return;  // which compares it with what it finds
  if (isCountOld_ == true) return CountAnew(session);
  try {
    RecordCount = std::max(RecordCount, index_.SumOfShortList(session));
  } catch (const EKRVException&) {
    // A damaged list is reported when it is needed. Indexes lead to the records without it.
  }
}

// The number of records that the tree lists. Throws unless the page numbers rise: in a damaged
// tree, the links from leaf to leaf may form a cycle.
int64_t TKRVDiskRecordManager::SumOfList(TKRVSessionID session) const {
  int64_t records = 0, last = -1;
  index_.ForEachPage(session, [&](Entry entry) {
    if (entry.PageNo <= last) TKRVBTreePage::FailCorrupt();
    last = entry.PageNo;
    records += static_cast<int64_t>(entry.Used);
  });
  return records;
}

int64_t TKRVDiskRecordManager::CountRecords(TKRVSessionID session) {
  if (isCountOld_ || pages_.IsCopying(session)) return RecordCount;
  try {
    const int64_t listed = SumOfList(session);
    isCountOld_ = listed > RecordCount;
    RecordCount = std::max(RecordCount, listed);
  } catch (const EKRVException&) {
    // A damaged list is reported when records are read; here the last count serves.
  }
  return RecordCount;
}

void TKRVDiskRecordManager::CountAnew(TKRVSessionID session) {
  int64_t count = 0;
  if (pages_.IsCopying(session)) {
    toCopy_.Find(session, RecordCount);
    for (const int32_t pageNo : toCopy_.Found()) {
      try {
        if (const RecordPage page = FindPage(session, pageNo))
          count += static_cast<int64_t>(page.Count());
      } catch (const EKRVException&) {
        // Copying the page says what is wrong.
      }
    }
  } else {
    count = SumOfList(session);
  }
  RecordCount = count;
}

TKRVRecordID TKRVDiskRecordManager::InsertRecord(TKRVSessionID session, const std::byte* record) {
  HeldPage held;
  if (const auto page = index_.TakeRoom(session, 1)) {
    held = pages_.GetPage(session, *page, PageType::Records);
    if (!IsOwnPage(session, held.Header())) FailLost(*page);
  } else {
    held = pages_.AddPage(session, PageType::Records);
    PageHeader::WriteOwnerTable(held.Header(), tableID_);
    index_.AddUsage(session, 1, held.PageNo());
  }
  const RecordPage page(std::move(held), recordSize_, recordsPerPage_);
  const size_t slot = page.Find(0, false);
  if (slot == recordsPerPage_)
    throw EKRVException(errors::RecordPageFull, "Cannot add record to page. Page is full");
  page.SetUsed(slot, true);
  fields_.BufferToRecord(record, page.Change(slot));
  ++RecordCount;
  ++ChangeCounter;
  return {page.PageNo(), static_cast<uint16_t>(slot)};
}

bool TKRVDiskRecordManager::UpdateRecord(TKRVSessionID session, const std::byte* record,
                                         TKRVRecordID id) {
  const RecordPage page = FindPage(session, id.Page);
  if (!page || !page.IsUsed(id.Slot)) return false;
  fields_.BufferToRecord(record, page.Change(id.Slot));
  ++ChangeCounter;
  return true;
}

bool TKRVDiskRecordManager::DeleteRecord(TKRVSessionID session, TKRVRecordID id) {
  const RecordPage page = FindPage(session, id.Page);
  if (!page || !page.IsUsed(id.Slot)) return false;
  page.SetUsed(id.Slot, false);
  index_.RemoveUsage(session, 1, id.Page);
  if (page.Find(0, true) == recordsPerPage_) pages_.RemovePage(session, id.Page);
  --RecordCount;
  ++ChangeCounter;
  if (RecordCount <= 0) CountAnew(session);  // it may have been too small
  return true;
}

bool TKRVDiskRecordManager::ReadRecord(TKRVSessionID session, TKRVRecordID id, std::byte* record) {
  const RecordPage page = FindPage(session, id.Page);
  if (!page || !page.IsUsed(id.Slot)) return false;
  fields_.RecordToBuffer(page.At(id.Slot), record);
  return true;
}

// Storage order

TKRVGetResult TKRVDiskRecordManager::Step(TKRVSessionID session, TKRVBookmark& place, bool forward,
                                          std::byte* record) {
  const auto end = [&] {
    place.Bof = !forward;
    place.Eof = forward;
    return forward ? TKRVGetResult::Eof : TKRVGetResult::Bof;
  };
  if (forward ? place.Eof : place.Bof) return end();

  const bool fromEnd = place.Bof || place.Eof;
  isWalked_ |= fromEnd;
  std::optional<Entry> entry = Entry{place.RecordID.Page, 0};
  size_t slot = forward ? place.RecordID.Slot + size_t{1} : place.RecordID.Slot;
  const auto turnPage = [&] { slot = forward ? 0 : recordsPerPage_; };
  const auto pageAt = [&](int32_t number) {
    try {
      return FindPage(session, number);
    } catch (const EKRVException&) {
      // A repair skips the page that can't be read and goes on behind it.
      if (forward && pages_.IsCopying(session))
        place = {.RecordID = {number, static_cast<uint16_t>(recordsPerPage_)}};
      throw;
    }
  };
  if (fromEnd) {
    entry = forward ? FindNextPage(session, -1) : index_.GetLastPage(session);
    turnPage();
  }
  while (entry) {
    const int32_t pageNo = entry->PageNo;
    const bool isBehindPage = forward && slot > recordsPerPage_;
    if (const RecordPage page = isBehindPage ? RecordPage() : pageAt(pageNo)) {
      if (entry->Used > 0 && page.Count() < entry->Used) FailLost(pageNo);
      const std::optional<size_t> found =
          forward ? std::optional(page.Find(slot, true)) : page.FindBefore(slot);
      if (found && *found < recordsPerPage_) {
        fields_.RecordToBuffer(page.At(*found), record);
        place = {.RecordID = {pageNo, static_cast<uint16_t>(*found)}};
        return TKRVGetResult::Ok;
      }
    }
    entry = forward ? FindNextPage(session, pageNo) : index_.GetPriorPage(session, pageNo);
    turnPage();
  }
  if (isWalked_ && !pages_.IsCopying(session)) RequireWholeList(session);
  return end();
}

// Reads no further than to the end of a page.
size_t TKRVDiskRecordManager::ReadFollowing(TKRVSessionID session, TKRVBookmark place,
                                            const Batch& batch) {
  if (Step(session, place, true, batch.Records) != TKRVGetResult::Ok) return 0;
  TKRVRecordID id = place.RecordID;
  id.Write(batch.Records + batch.Size);
  if (batch.Count == 1) return 1;
  const RecordPage page = FindPage(session, id.Page);
  size_t count = 1;
  for (; page && count < batch.Count; ++count) {
    const size_t slot = page.Find(id.Slot + size_t{1}, true);
    if (slot == recordsPerPage_) break;
    id.Slot = static_cast<uint16_t>(slot);
    std::byte* const record = batch.Records + count * batch.Stride;
    fields_.RecordToBuffer(page.At(slot), record);
    id.Write(record + batch.Size);
  }
  return count;
}

int64_t TKRVDiskRecordManager::GetPhysicalRecNo(TKRVSessionID session, TKRVRecordID id) {
  const RecordPage page = FindPage(session, id.Page);
  if (!page || !page.IsUsed(id.Slot)) return -1;
  return index_.GetRecordsBefore(session, id.Page) +
         static_cast<int64_t>(page.CountBefore(id.Slot)) + 1;
}

std::optional<TKRVRecordID> TKRVDiskRecordManager::SeekPhysicalRecNo(TKRVSessionID session,
                                                                     int64_t number) {
  if (number < 1 || number > RecordCount) return {};
  const auto place = index_.FindPageByRecordNo(session, number - 1);
  const RecordPage page = FindPage(session, place.PageNo);
  if (!page) return {};
  size_t slot = page.Find(0, true);
  for (int64_t i = 0; i < place.IndexInPage; ++i) slot = page.Find(slot + 1, true);
  if (slot >= recordsPerPage_) return {};
  return TKRVRecordID{place.PageNo, static_cast<uint16_t>(slot)};
}

TKRVRecordID TKRVDiskRecordManager::RecordNoToRecordID(int64_t number) const {
  const auto records = static_cast<int64_t>(recordsPerPage_);
  return {static_cast<int32_t>(number / records), static_cast<uint16_t>(number % records)};
}

}  // namespace krv
