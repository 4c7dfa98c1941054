// Reserved bytes are ignored on reading and written as shown.
//
//   offset  size  content
//        0     4  "KRVP", never checked: old files may lack it
//        4     4  change counter
//        8     2  page type
//       10     4  next page
//       14     4  CRC32 of the data
//       18     2  0
//       20     1  cipher type
//       21     1  0
//       22     4  owner table
//       26     4  -1
//       30     1  1 when a commit has given the page up while results read it (page_uses.cpp)
//       31     9  0

#include "page_header.h"

#include <iterator>
#include <string_view>

#include "krv_exception.h"
#include "little_endian.h"
#include "native_errors.h"

namespace krv {

PageHeader PageHeader::Read(const std::byte* bytes) {
  return {
      .changeCounter = Load<int32_t>(bytes + 4),
      .type = Load<PageType>(bytes + 8),
      .nextPage = Load<int32_t>(bytes + 10),
      .dataCrc = Load<uint32_t>(bytes + 14),
      .cipherType = Load<uint8_t>(bytes + 20),
      .ownerTable = Load<int32_t>(bytes + 22),
  };
}

void PageHeader::Write(std::byte* bytes) const {
  std::memset(bytes, 0, kSize);
  std::memcpy(bytes, kSignature, sizeof kSignature);
  Store(bytes + 4, changeCounter);
  Store(bytes + 8, type);
  Store(bytes + 10, nextPage);
  Store(bytes + 14, dataCrc);
  Store(bytes + 20, cipherType);
  Store(bytes + 22, ownerTable);
  Store(bytes + 26, int32_t{-1});
}

void PageHeader::CountChange() {
  // The three highest values never come from a change: the last of them marks a freed page.
  constexpr int32_t kLastCount = 0x7FFFFFFC;
  changeCounter = changeCounter < kLastCount ? changeCounter + 1 : 0;
}

std::string GetPageTypeName(PageType type) {
  constexpr std::string_view kNames[] = {"Unknown Page",
                                         "Empty Page",
                                         "EAM Page",
                                         "PFS Page",
                                         "FileSystemDirectory Page",
                                         "ActiveSessionList Page",
                                         "TableList Page",
                                         "TableLocks Page",
                                         "TableMetaData Page",
                                         "TableMostUpdated Page",
                                         "TableRecord Page",
                                         "TableBlob Page",
                                         "TableIndex Page",
                                         "PageUses Page"};
  static_assert(std::size(kNames) == static_cast<size_t>(PageType::Count));
  const auto number = static_cast<size_t>(type);
  if (number >= std::size(kNames))
    throw EKRVException::CreateFmt(errors::PageTypeUnknown, "Unknown Page Type: (%d)", number);
  return std::string(kNames[number]);
}

void CheckPageType(PageType found, PageType wanted, int32_t errorCode) {
  if (found == wanted) return;
  throw EKRVException::CreateFmt(errorCode, "Wrong page type. Found '%s', but wanted: '%s'",
                                 GetPageTypeName(found), GetPageTypeName(wanted));
}

}  // namespace krv
