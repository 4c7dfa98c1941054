// Pages that results read without a copy (lent_pages.h). A commit that gives one up marks it, and it is free when nobody
// reads it any more.

#include <algorithm>
#include <array>
#include <chrono>
#include <iterator>
#include <optional>
#include <vector>

#include "disk_page_manager.h"
#include "header_use.h"
#include "krv_exception.h"
#include "little_endian.h"
#include "retry.h"

namespace krv {
namespace {

// Who gives up a page that others have lent writes its header. Read at that moment, it may be half old, half new.
constexpr std::chrono::milliseconds kHeaderWrite{20};

}  // namespace

TKRVLentPages* TKRVDiskPageManager::Lender(TKRVSessionID session, int32_t firstPage) {
  if (commit_.IsKnownDamaged() || oldContent_.IsNeeded()) return nullptr;
  if (soleWriter_)
    return HasToFinish(kOnlySession) || HasToFinish(kSystemSession) ? nullptr : &lentPages_;
  if (IsChangedBy(session, firstPage) || (readOnly_ && AreManyPagesLost())) return nullptr;
  FreeGivenUpPages();
  return &lentPages_;
}

// Who may only read the file can't free what is given up while he has it. Mostly another one does, but some programs write
// the file for a moment only.
bool TKRVDiskPageManager::AreManyPagesLost() const {
  std::array<std::byte, 4> count;
  file_->ReadBuffer(count, errors::LoadDatabaseHeader,
                    start_ + DatabaseHeader::kUncommittedPagesOffset);
  return Load<int32_t>(count.data()) > header_.pageCount / 8;
}

void TKRVDiskPageManager::ReadLentPages(int32_t first, std::span<std::byte> images) const {
  file_->ReadBuffer(images, errors::LoadPage, GetPagePosition(first));
  std::optional<DatabaseCipher> cipher;  // of this thread
  if (header_.encrypted) cipher.emplace(password_.Text);
  const auto isOfValue = [](const std::byte* header) {
    return PageHeader::ReadType(header) == PageType::Blobs || GivenUpMark::IsAt(header);
  };
  for (size_t at = 0; at < images.size(); at += PageSize(), ++first) {
    std::byte* const image = &images[at];
    if (!isOfValue(image) &&
        !RetryWithSleep(kHeaderWrite, [&] { return isOfValue(ReadStoredHeader(first).data()); }))
      CheckType(image, PageType::Blobs);
    if (cipher && !Decrypt(*cipher, image)) FailDecrypted(first);
  }
}

std::array<std::byte, PageHeader::kSize> TKRVDiskPageManager::ReadStoredHeader(
    int32_t pageNo) const {
  std::array<std::byte, PageHeader::kSize> header;
  file_->ReadBuffer(header, errors::LoadPage, GetPagePosition(pageNo));
  return header;
}

std::optional<int32_t> TKRVDiskPageManager::FindValueCounter(int32_t pageNo) const noexcept {
  try {
    const auto header = ReadStoredHeader(pageNo);
    if (PageHeader::ReadType(header.data()) == PageType::Blobs &&
        PageHeader::ReadChangeCounter(header.data()) != PageHeader::kFreed)
      return PageHeader::ReadChangeCounter(header.data());
  } catch (const EKRVException&) {
  }
  return {};
}

void TKRVDiskPageManager::RequireLentPage(int32_t pageNo, int32_t changeCounter) const {
  const auto isAsLent = [&] {
    const auto header = ReadStoredHeader(pageNo);
    return GivenUpMark::IsAt(header.data())
               ? GivenUpMark::ReadFormerCounter(header.data()) == changeCounter
               : PageHeader::ReadChangeCounter(header.data()) == changeCounter;
  };
  if (!RetryWithSleep(kHeaderWrite, isAsLent))
    throw EKRVException(errors::BlobUnreadable,
                        "Cannot read BLOB field value. A program with an older version of the "
                        "database engine has changed or deleted it meanwhile");
}

bool TKRVDiskPageManager::IsGivenUp(int32_t pageNo) const noexcept {
  try {
    return GivenUpMark::IsAt(ReadStoredHeader(pageNo).data());
  } catch (const EKRVException&) {
    return false;
  }
}

// Who gives pages up while others have them lent looks for their end now and then, and so does who returns them. Either may
// be gone by then, and both may find the same.
void TKRVDiskPageManager::FreeGivenUpPages() {
  constexpr std::chrono::milliseconds kPause{100};
  if (headerUses_ > 0 || readOnly_) return;
  const std::vector<int32_t> returned = lentPages_.TakeGivenUp();
  givenUp_.insert(givenUp_.end(), returned.begin(), returned.end());
  const auto now = std::chrono::steady_clock::now();
  if (givenUp_.empty() || now - lookedForGivenUp_ < kPause) return;
  lookedForGivenUp_ = now;
  FreeLastGivenUpPages();
}

// At the end of the list. Those that somebody still has come to its front. Returns how many it has looked at: never many,
// as others can't commit meanwhile.
size_t TKRVDiskPageManager::FreeLastGivenUpPages() {
  constexpr size_t kMost = 8192;
  const size_t rest = givenUp_.size() - std::min(givenUp_.size(), kMost);
  const std::vector<int32_t> pages(givenUp_.begin() + static_cast<ptrdiff_t>(rest), givenUp_.end());
  try {
    HeaderUse use(*this, errors::HeaderLocked);
    // A commit that isn't finished may be taken back.
    if (header_.commitState != DatabaseHeader::Consistent) return 0;
    const std::vector<int32_t> lent = lentPageLocks_.FindAmong(pages);
    for (const int32_t pageNo : pages)
      if (!std::ranges::binary_search(lent, pageNo) && freeSpace_.IsPageUsed(pageNo) &&
          IsGivenUp(pageNo)) {
        freeSpace_.FreePage(pageNo);
        header_.CountUncommittedPages(-1);
      }
    use.Finish();
    givenUp_.resize(rest);
    givenUp_.insert(givenUp_.begin(), lent.begin(), lent.end());
    return pages.size();
  } catch (const EKRVException&) {
    return 0;  // they stay marked as used: until the next time, or until somebody opens the file alone
  }
}

// Nobody else can lend them now: the tables are locked. When a commit is tried again, some are given up already.
void TKRVDiskPageManager::NoteLentPages(TKRVSessionID session) {
  if (exclusive_) return;
  if (!commit_.IsAnyPending()) lentRemoved_.clear();
  const std::vector<int32_t> found = lentPageLocks_.FindAmong(GetPendingCommit(session).removed);
  std::vector<int32_t> all;
  std::ranges::set_union(lentRemoved_, found, std::back_inserter(all));
  lentRemoved_ = std::move(all);
}

}  // namespace krv
