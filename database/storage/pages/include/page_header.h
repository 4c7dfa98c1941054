// The header that begins every page of a database file. page_header.cpp draws its bytes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>

namespace krv {

// Page types, by the numbers that database files store.
enum class PageType : uint16_t {
  Unknown,
  Empty,
  ExtentMap,
  FreeSpaceMap,
  SystemDirectory,
  Sessions,
  TableList,
  TableLocks,
  TableMetadata,
  TableMostUpdated,
  Records,
  Blobs,
  Index,
  // IsInUse is false for the types below, and older versions don't know them.
  PageUses,
  Count,      // of the types that are stored
  Any = 255,  // never stored: asks for a page of whatever type
};

struct PageHeader {
  static constexpr size_t kSize = 40;
  static constexpr char kSignature[] = {'K', 'R', 'V', 'P'};  // old files may lack it

  int32_t changeCounter = 0;
  PageType type = PageType::Unknown;
  int32_t nextPage = -1;    // of a chain; -1 ends it
  uint32_t dataCrc = 0;     // of the plain data; 0 unless the page is encrypted
  uint8_t cipherType = 0;   // 0 unless the page is encrypted
  int32_t ownerTable = -1;  // of record pages only

  // `bytes` are the kSize first bytes of a page.
  static PageHeader Read(const std::byte* bytes);
  void Write(std::byte* bytes) const;

  // Single fields in place.
  static constexpr size_t kCounterOffset = 4;
  static int32_t ReadChangeCounter(const std::byte* bytes) {
    int32_t counter;
    std::memcpy(&counter, bytes + kCounterOffset, sizeof counter);
    return counter;
  }
  static PageType ReadType(const std::byte* bytes) {
    PageType type;
    std::memcpy(&type, bytes + 8, sizeof type);
    return type;
  }
  static int32_t ReadOwnerTable(const std::byte* bytes) {
    int32_t table;
    std::memcpy(&table, bytes + 22, sizeof table);
    return table;
  }
  static int32_t ReadNextPage(const std::byte* bytes) {
    int32_t page;
    std::memcpy(&page, bytes + 10, sizeof page);
    return page;
  }
  static void WriteNextPage(std::byte* bytes, int32_t page) {
    std::memcpy(bytes + 10, &page, sizeof page);
  }
  static void WriteOwnerTable(std::byte* bytes, int32_t table) {
    std::memcpy(bytes + 22, &table, sizeof table);
  }

  // Whether a commit has given the page of a value up while results read it, and nothing was stored there since.
  static constexpr size_t kGivenUpOffset = 30;
  static bool IsGivenUp(const std::byte* bytes) {
    return ReadType(bytes) == PageType::Blobs && bytes[kGivenUpOffset] != std::byte{0};
  }

  // Whether the header marks the page as used. False for a page that was never written, and for a freed one.
  static bool IsInUse(const std::byte* bytes) {
    return std::memcmp(bytes, kSignature, sizeof kSignature) == 0 &&
           ReadChangeCounter(bytes) != kFreed && ReadType(bytes) > PageType::Empty &&
           ReadType(bytes) <= PageType::Index;
  }

  // Marks a change, so that other processes drop their copy of the page.
  void CountChange();

  // Stored in place of the change counter of a freed page.
  static constexpr int32_t kFreed = 0x7FFFFFFF;

  bool operator==(const PageHeader&) const = default;
};

// The name of a page type in messages. Throws PageTypeUnknown for other numbers.
std::string GetPageTypeName(PageType type);

// Throws the caller's error code when a page is of another type than wanted.
void CheckPageType(PageType found, PageType wanted, int32_t errorCode);

}  // namespace krv
