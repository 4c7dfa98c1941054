// Pages that results read without a copy (lent_pages.h), and those among them that commits have given up (page_uses.cpp).

#include <algorithm>
#include <array>
#include <iterator>
#include <optional>
#include <vector>

#include "disk_page_manager.h"
#include "header_use.h"
#include "krv_exception.h"
#include "little_endian.h"

namespace krv {
namespace {

// Whether the page still has the value's change counter. Older versions mark a lent page that they give up as empty,
// and move its change counter.
bool HasValueCounter(const std::byte* header, int32_t changeCounter) {
  constexpr size_t kMovedCounter = 34;
  const int32_t counter = PageHeader::ReadChangeCounter(header);
  return counter == changeCounter ||
         (counter == PageHeader::kFreed && PageHeader::ReadType(header) == PageType::Empty &&
          Load<int32_t>(header + kMovedCounter) == changeCounter);
}

}  // namespace

TKRVLentPages* TKRVDiskPageManager::Lender(TKRVSessionID session, int32_t firstPage) {
  if (commit_.IsKnownDamaged() || oldContent_.IsNeeded()) return nullptr;
  if (soleWriter_)
    return HasToFinish(kOnlySession) || HasToFinish(kSystemSession) ? nullptr : &lentPages_;
  return IsChangedBy(session, firstPage) ? nullptr : &lentPages_;
}

void TKRVDiskPageManager::ReadLentPages(int32_t first, std::span<std::byte> images) const {
  file_->ReadBuffer(images, errors::LoadPage, GetPagePosition(first));
  std::optional<DatabaseCipher> cipher;  // of this thread
  if (header_.encrypted) cipher.emplace(password_.Text);
  for (size_t at = 0; at < images.size(); at += PageSize(), ++first) {
    std::byte* const image = &images[at];
    // RequireLentPage tells whether an empty one was given up.
    if (PageHeader::ReadType(image) != PageType::Empty) CheckType(image, PageType::Blobs);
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
  if (!HasValueCounter(ReadStoredHeader(pageNo).data(), changeCounter))
    throw EKRVException(errors::BlobUnreadable,
                        "Cannot read BLOB field value. A program with an older version of the "
                        "database engine has changed or deleted it meanwhile");
}

// Frees pages that commits gave up and nobody reads any more, but never very many: others can't commit meanwhile. True
// when there may be more.
bool TKRVDiskPageManager::FreeGivenUpPages() {
  constexpr size_t kMost = 8192;
  if (readOnly_) return false;
  HeaderUse use(*this, errors::HeaderLocked);
  // A commit that isn't finished may be taken back.
  if (header_.commitState != DatabaseHeader::Consistent) return false;
  std::vector<int32_t> pages = freeSpace_.FindPages(PageUse::GivenUp);
  const std::vector<int32_t> lent = lentPageLocks_.FindAmong(pages);
  std::erase_if(pages, [&](int32_t pageNo) { return std::ranges::binary_search(lent, pageNo); });
  pages.resize(std::min(pages.size(), kMost));
  if (pages.empty()) return false;
  const bool mayBeMore = pages.size() == kMost;
  // After a loss of power, the list may be older than what was stored in a page since: that stays.
  std::erase_if(pages, [&](int32_t pageNo) {
    if (freeSpace_.IsPageUsed(pageNo) && PageHeader::IsGivenUp(ReadStoredHeader(pageNo).data()))
      return false;
    freeSpace_.SetUse(pageNo, PageUse::Lasting);
    return true;
  });
  // The list says "taken" until the maps have the pages as free. So if another process takes one before the list is
  // updated, it is listed correctly.
  for (const int32_t pageNo : pages) {
    WriteFreed(pageNo);
    freeSpace_.SetUse(pageNo, PageUse::Taken);
  }
  freeSpace_.WriteLists();
  for (const int32_t pageNo : pages) freeSpace_.FreePage(pageNo);
  use.Finish();
  return mayBeMore;
}

// Finds the lent pages that the commit of a session gives up. Nobody can lend more of them now: the tables are locked.
// When a commit is tried again, some are given up already, so those found before are kept.
void TKRVDiskPageManager::NoteLentPages(TKRVSessionID session) {
  if (exclusive_) return;
  if (!commit_.IsAnyPending()) lentRemoved_.clear();
  std::vector<int32_t> found = lentPageLocks_.FindAmong(GetPendingCommit(session).removed);
  // Pages of other kinds are locked only because they lie between those of values. Others must see at once that they
  // are gone, with their records.
  std::erase_if(found, [this](int32_t pageNo) {
    return PageHeader::ReadType(ReadStoredHeader(pageNo).data()) != PageType::Blobs;
  });
  std::vector<int32_t> all;
  std::ranges::set_union(lentRemoved_, found, std::back_inserter(all));
  lentRemoved_ = std::move(all);
  for (const int32_t pageNo : lentRemoved_) freeSpace_.MakeList(pageNo);
}

}  // namespace krv
