/*
 * Reads pages directly from the file by their number, decrypts them and checks them. For values
 * that are lent, FindValueCounter notes the change counter of the first page, and RequireValue
 * later compares it with what the file has by then. ReadValue itself doesn't look at the counter,
 * so its caller must do that after reading.
 */
#include "stored_pages.h"

#include "crc32.h"
#include "krv_exception.h"
#include "little_endian.h"
#include "native_errors.h"
#include "page_manager.h"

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

int64_t TKRVStoredPages::Count() const {
  // Rounds down, so a page that is only partly in the file doesn't count.
  return (file_.GetSize() - start_) / static_cast<int64_t>(PageSize);
}

int64_t TKRVStoredPages::PositionOf(int64_t pageNo, size_t offset) const {
  if (pageNo < 0)
    throw EKRVException::CreateFmt(errors::PageNumberInvalid, "Invalid PageNo = %d", pageNo);
  // Calculated with 64 bits: page 600000 of 4096 bytes begins at 2457600000, beyond the range of
  // int32_t.
  return start_ + pageNo * static_cast<int64_t>(PageSize) + static_cast<int64_t>(offset);
}

// Decrypts a page as read from the file. False when it is damaged.
bool TKRVStoredPages::Decrypt(DatabaseCipher& cipher, std::byte* page) const {
  // The header isn't encrypted and names the cipher. The data is decrypted in place, and the CRC
  // is that of the decrypted data, so it can be checked only afterwards.
  const PageHeader header = PageHeader::Read(page);
  const std::span data(page + PageHeader::kSize, PageSize - PageHeader::kSize);
  return cipher.Decrypt(static_cast<TKRVCipherType>(header.cipherType), data) &&
         CRC32(0, data) == header.dataCrc;
}

void TKRVStoredPages::FailDecrypted(int32_t pageNo) {
  throw EKRVException::CreateFmt(errors::PageChecksumWrong,
                                 "Decrypt page error. Check CRC failed. PageNo: %d", pageNo);
}

// The pages must be neighbours in the file, as one read gets them all, and the images must be a
// whole number of pages. On an error, they may be partly filled or still encrypted.
void TKRVStoredPages::ReadValue(int32_t first, std::span<std::byte> images) const {
  file_.ReadBuffer(images, errors::LoadPage, PositionOf(first));
  std::optional<DatabaseCipher> cipher;  // of this thread
  if (password_) cipher.emplace(*password_);
  for (size_t at = 0; at < images.size(); at += PageSize, ++first) {
    std::byte* const image = &images[at];
    // RequireValue tells whether an empty one was given up.
    if (PageHeader::ReadType(image) != PageType::Empty)
      TKRVPageManager::CheckType(image, PageType::Blobs);
    // Without a password, the CRC isn't checked here.
    if (cipher && !Decrypt(*cipher, image)) FailDecrypted(first);
  }
}

std::array<std::byte, PageHeader::kSize> TKRVStoredPages::ReadHeader(int32_t pageNo) const {
  std::array<std::byte, PageHeader::kSize> header;
  file_.ReadBuffer(header, errors::LoadPage, PositionOf(pageNo));
  return header;
}

// A page that can't be read, has another type or was given up gives no counter, and then Lend
// makes no loan.
std::optional<int32_t> TKRVStoredPages::FindValueCounter(int32_t pageNo) const noexcept {
  try {
    const auto header = ReadHeader(pageNo);
    if (PageHeader::ReadType(header.data()) == PageType::Blobs &&
        PageHeader::ReadChangeCounter(header.data()) != PageHeader::kFreed)
      return PageHeader::ReadChangeCounter(header.data());
  } catch (const EKRVException&) {
  }
  return {};
}

// Reads the header from the file anew with each call, as another process may have changed it
// since.
void TKRVStoredPages::RequireValue(int32_t pageNo, int32_t changeCounter) const {
  if (!HasValueCounter(ReadHeader(pageNo).data(), changeCounter))
    throw EKRVException(errors::BlobUnreadable,
                        "Cannot read BLOB field value. A program with an older version of the "
                        "database engine has changed or deleted it meanwhile");
}

}  // namespace krv
