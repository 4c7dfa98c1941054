// Both marks are page headers: of an empty page, given back. Behind its fields they have
//
//   30  4  CRC32 of the system's start ID. One from an earlier start proves nothing: when the power went, the
//          committed page may not have reached the disk
//   34  4  of a page that was given up: the change counter that it had
//   38  2  1 for such a page

#include "reserved_pages.h"

#include <algorithm>
#include <array>

#include "crc32.h"
#include "free_space.h"
#include "little_endian.h"
#include "system_start.h"

namespace krv {
namespace {

constexpr size_t kType = 8;  // in every page header
constexpr size_t kStart = 30, kFormerCounter = 34, kKind = 38;
constexpr uint16_t kGivenUp = 1;

uint32_t MarkOfStart() {
  static const uint32_t mark = CRC32(0, std::as_bytes(std::span(GetSystemStartID())));
  return mark;
}

}  // namespace

std::span<const std::byte, PageHeader::kSize> GetUncommittedMark() {
  static const auto mark = [] {
    std::array<std::byte, PageHeader::kSize> bytes;
    PageHeader{.changeCounter = PageHeader::kFreed, .type = PageType::Empty}.Write(bytes.data());
    Store(bytes, kStart, MarkOfStart());
    return bytes;
  }();
  return mark;
}

void GivenUpMark::Make(std::span<std::byte, PageHeader::kSize> header) {
  if (IsAt(header.data())) return;
  Store(header, kFormerCounter, PageHeader::ReadChangeCounter(header.data()));
  Store(header, PageHeader::kCounterOffset, PageHeader::kFreed);
  Store(header, kType, PageType::Empty);
  Store(header, kStart, MarkOfStart());
  Store(header, kKind, kGivenUp);
}

bool GivenUpMark::IsAt(const std::byte* header) {
  return PageHeader::ReadChangeCounter(header) == PageHeader::kFreed &&
         PageHeader::ReadType(header) == PageType::Empty &&
         Load<uint16_t>(header + kKind) == kGivenUp;
}

bool GivenUpMark::IsRecentAt(const std::byte* header) {
  return IsAt(header) && Load<uint32_t>(header + kStart) == MarkOfStart();
}

int32_t GivenUpMark::ReadFormerCounter(const std::byte* header) {
  return Load<int32_t>(header + kFormerCounter);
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
