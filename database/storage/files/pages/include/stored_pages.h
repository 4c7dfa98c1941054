// Finds and reads the pages of a database file in the file itself, past the cache. Any thread may do so without the
// lock of the database. Whoever reads more than a header has to keep others from writing the page meanwhile, or to
// check afterwards that nobody did.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>

#include "database_cipher.h"
#include "database_file.h"
#include "page_header.h"

namespace krv {

class TKRVStoredPages {
 public:
  // Page 0 begins at `start` of the file. Without a password, nothing is encrypted.
  TKRVStoredPages(TKRVDatabaseFile& file, int64_t start, size_t pageSize,
                  std::optional<std::string> password)
      : PageSize(pageSize), file_(file), start_(start), password_(std::move(password)) {}

  const size_t PageSize;  // with the header

  int64_t PositionOf(int64_t pageNo, size_t offset = 0) const;  // PageNumberInvalid
  int64_t Count() const;  // in the file, also those behind the ones that its header counts

  std::array<std::byte, PageHeader::kSize> ReadHeader(int32_t pageNo) const;

  // Decrypts a page as read from the file. False when it is damaged.
  bool Decrypt(DatabaseCipher& cipher, std::byte* page) const;
  [[noreturn]] static void FailDecrypted(int32_t pageNo);

  // Reads whole neighbouring pages of a value, beginning with `first`. The value may have been given up since.
  void ReadValue(int32_t first, std::span<std::byte> images) const;
  // The change counter of a page that belongs to a value; nothing for any other page.
  std::optional<int32_t> FindValueCounter(int32_t pageNo) const noexcept;
  // Throws (BlobUnreadable) unless the page still has the content of the value that had this change
  // counter. The value itself may have been deleted.
  void RequireValue(int32_t pageNo, int32_t changeCounter) const;

 private:
  TKRVDatabaseFile& file_;
  const int64_t start_;
  const std::optional<std::string> password_;
};

}  // namespace krv
