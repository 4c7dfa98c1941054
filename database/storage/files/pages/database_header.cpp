// The file begins, perhaps behind other data, with these areas; the pages follow.
//
//   offset  size
//        0    76  header
//       76   280  password check
//      356    20  lock area: its size (2 bytes), then zeros. These bytes of it are locked
//                   3  to open tables (shared), or to create, delete or rename one
//                   4  to read or write the header and the free-space maps
//                   5  to commit, besides byte 4
//                   6  after a commit failed, until it is finished or rolled back
//                   7  to request byte 4 from readers that hold commits off
//                   8  to request byte 3 from processes that open tables
//      376     4  the last object ID given out; its first byte is locked meanwhile
//      380        page 0
//
// Header:                                        Password check:
//
//   offset  size  content                          offset  size  content
//        0    16  "KORVEL00DATABASE"                    0     2  280
//       16     2  76                                    2     1  cipher type
//       18     8  version, a double                     3     1  0
//       26     2  page size                             4   256  random bytes, encrypted
//       28     2  pages per extent                    260     4  CRC32 of the plain ones
//       30     4  page count                          264    16  0
//       34     4  last used page, -1 for none
//       38     4  commit counter: 0, then a random number, then the next ones
//       42     1  commit state
//       43     1  encrypted: 0, or 0xFF (any but 0)
//       44     8  place of the commit's journal in the file, or 0
//       52    24  0. Older versions count in the first 4 bytes which pages they mark as taken

#include "database_header.h"

#include <algorithm>
#include <random>
#include <string>

#include "crc32.h"
#include "krv_exception.h"
#include "little_endian.h"
#include "native_errors.h"

namespace krv {
namespace {

[[noreturn]] void FailFormat() {
  throw EKRVException(errors::DatabaseFormatInvalid, "Invalid database format");
}

}  // namespace

DatabaseHeader DatabaseHeader::Read(std::span<const std::byte, kSize> bytes) {
  std::string found(reinterpret_cast<const char*>(bytes.data()), kSignature.size());
  if (found != kSignature) {
    std::ranges::replace_if(
        found, [](char byte) { return byte < ' ' || byte > '~'; }, '.');
    throw EKRVException::CreateFmt(errors::SignatureMissing,
                                   "Invalid file format. Found signature: '%s', expected: '%s'",
                                   found, kSignature);
  }
  const DatabaseHeader header{
      .version = Load<double>(bytes, 18),
      .pageSize = Load<uint16_t>(bytes, 26),
      .pagesPerExtent = Load<uint16_t>(bytes, 28),
      .pageCount = Load<int32_t>(bytes, 30),
      .lastUsedPage = Load<int32_t>(bytes, 34),
      .commitCounter = Load<int32_t>(bytes, 38),
      .commitState = Load<uint8_t>(bytes, 42),
      .encrypted = bytes[43] != std::byte{0},
      .journal = Load<int64_t>(bytes, 44),
  };
  if (Load<int16_t>(bytes, 16) != static_cast<int16_t>(kSize) ||
      !AreSizesPossible(header.pageSize, header.pagesPerExtent) || header.pageCount < 0 ||
      header.lastUsedPage < -1 || header.lastUsedPage >= header.pageCount)
    FailFormat();
  return header;
}

bool DatabaseHeader::AreSizesPossible(int32_t pageSize, int32_t pagesPerExtent) {
  // With one page in an extent, free-space and extent maps would claim the same pages.
  return pageSize >= 256 && pageSize <= UINT16_MAX && pagesPerExtent >= 2 &&
         pagesPerExtent <= UINT16_MAX;
}

void DatabaseHeader::Write(std::span<std::byte, kSize> bytes) const {
  std::ranges::fill(bytes, std::byte{0});
  std::ranges::copy(std::as_bytes(std::span(kSignature)), bytes.begin());
  Store(bytes, 16, static_cast<int16_t>(kSize));
  Store(bytes, 18, version);
  Store(bytes, 26, pageSize);
  Store(bytes, 28, pagesPerExtent);
  Store(bytes, 30, pageCount);
  Store(bytes, 34, lastUsedPage);
  Store(bytes, 38, commitCounter);
  Store(bytes, 42, commitState);
  bytes[43] = encrypted ? std::byte{0xFF} : std::byte{0};
  Store(bytes, 44, journal);
}

PasswordCheck PasswordCheck::Read(std::span<const std::byte, kSize> bytes) {
  if (Load<int16_t>(bytes, 0) != static_cast<int16_t>(kSize)) FailFormat();
  PasswordCheck block{.cipherType = Load<TKRVCipherType>(bytes, 2),
                      .crc = Load<uint32_t>(bytes, 260)};
  std::ranges::copy(bytes.subspan<4, kCheckSize>(), block.check.begin());
  return block;
}

void PasswordCheck::Write(std::span<std::byte, kSize> bytes) const {
  std::ranges::fill(bytes, std::byte{0});
  Store(bytes, 0, static_cast<int16_t>(kSize));
  Store(bytes, 2, cipherType);
  std::ranges::copy(check, bytes.begin() + 4);
  Store(bytes, 260, crc);
}

PasswordCheck PasswordCheck::Make(DatabaseCipher& cipher, TKRVCipherType type) {
  PasswordCheck block{.cipherType = type};
  std::random_device random;
  std::uniform_int_distribution<int> values(0, 254);
  for (std::byte& value : block.check) value = std::byte(values(random));
  block.crc = CRC32(0, block.check);
  if (!cipher.Encrypt(type, block.check, block.check.data())) FailFormat();
  return block;
}

bool PasswordCheck::Accepts(DatabaseCipher& cipher) const {
  std::array<std::byte, kCheckSize> plain = check;
  if (!cipher.Decrypt(cipherType, plain)) FailFormat();
  return CRC32(0, plain) == crc;
}

}  // namespace krv
