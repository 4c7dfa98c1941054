// The mark is a page header: of an empty page, given back. Behind its fields, at offset 30, it has the
// CRC32 of the system's start ID. One from an earlier start proves nothing: when the power went, the
// committed page may not have reached the disk.

#include "reserved_pages.h"

#include <algorithm>
#include <array>

#include "crc32.h"
#include "free_space.h"
#include "little_endian.h"
#include "system_start.h"

namespace krv {

std::span<const std::byte, PageHeader::kSize> GetUncommittedMark() {
  static const auto mark = [] {
    std::array<std::byte, PageHeader::kSize> bytes;
    PageHeader{.changeCounter = PageHeader::kFreed, .type = PageType::Empty}.Write(bytes.data());
    Store(bytes, 30, CRC32(0, std::as_bytes(std::span(GetSystemStartID()))));
    return bytes;
  }();
  return mark;
}

int32_t TKRVReservedPages::Take() {
  const int32_t page = pages_.back();
  pages_.pop_back();
  ++taken_;
  return page;
}

size_t TKRVReservedPages::CountWanted() const {
  constexpr size_t kMost = 64;
  return std::clamp<size_t>(taken_ / 8, 1, kMost);
}

void TKRVReservedPages::Add(std::span<const int32_t> pages) {
  pages_.insert(pages_.begin(), pages.rbegin(), pages.rend());
}

void TKRVReservedPages::GiveBack(TKRVDatabaseFreeSpaceManager& freeSpace) {
  taken_ = 0;
  std::ranges::reverse(pages_);
  for (; !pages_.empty(); pages_.pop_back()) freeSpace.FreePage(pages_.back());
}

void TKRVReservedPages::Forget() {
  taken_ = 0;
  pages_.clear();
}

}  // namespace krv
