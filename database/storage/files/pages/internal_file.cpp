// The file's bytes follow one another in the data of its pages, which the page headers link. The
// first ten are a header, the content is the rest:
//
//   0  1  10
//   1  4  bytes of content as stored
//   5  4  bytes of content before compression; 0 in files of fixed size
//   9  1  compression algorithm

#include "internal_file.h"

#include <algorithm>
#include <array>
#include <unordered_set>

#include "krv_exception.h"
#include "little_endian.h"
#include "native_errors.h"

namespace krv {
namespace {

// Keeps a stream of bytes in a chain of pages and gives two ways to use it. The transacted file is
// read and written from its start through the pages of a session, and its chain grows or shrinks
// with the content. The direct file follows its chain just once, in CreateFile or OpenFile, and
// remembers the page numbers, so one of these two has to come first. After that, ForEachPart turns
// a position into a page and an offset by arithmetic, for reading, writing and locking content
// bytes alike.
constexpr size_t kHeaderSize = 10;

// Compressed files hold the definitions of one table. A small damaged one must not fill the memory.
constexpr int32_t kLargestCompressed = 64 << 20;

struct FileHeader {
  int32_t storedSize, dataSize;
  TKRVCompressionAlgorithm algorithm;

  bool operator==(const FileHeader&) const = default;
  // Checks nothing: the sizes may be negative in a damaged file, and the callers have to cope with
  // that. Byte 0 is skipped.
  static FileHeader Read(const std::byte* bytes) {
    return {Load<int32_t>(bytes + 1), Load<int32_t>(bytes + 5),
            Load<TKRVCompressionAlgorithm>(bytes + 9)};
  }
  void Write(std::byte* bytes) const {
    Store(bytes, uint8_t{kHeaderSize});
    Store(bytes + 1, storedSize);
    Store(bytes + 5, dataSize);
    Store(bytes + 9, algorithm);
  }
};

// Frees a chain of pages.
void RemoveChain(TKRVPageManager& manager, TKRVSessionID session, int32_t first, PageType type) {
  // The whole chain is collected before the first page is removed. So a chain that runs in a
  // circle is found while all its pages are still there, and no page is removed twice. With -1 as
  // the first page, nothing happens.
  std::unordered_set<int32_t> pages;
  for (int32_t page = first; page != -1;) {
    if (!pages.insert(page).second)
      throw EKRVException(errors::DatabaseFormatInvalid, "Invalid database format");
    page = PageHeader::ReadNextPage(manager.GetPage(session, page, type).Header());
  }
  for (const int32_t page : pages) manager.RemovePage(session, page);
}

}  // namespace

int32_t TKRVInternalDBTransactedAccessFile::CreateFile(TKRVSessionID session) {
  const HeldPage page = manager_.AddPage(session, type_);
  FileHeader{}.Write(page.Data());
  return startPage_ = page.PageNo();
}

void TKRVInternalDBTransactedAccessFile::DeleteFile(TKRVSessionID session) {
  RemoveChain(manager_, session, startPage_, type_);
  // The object names no file now, until CreateFile gives it a new start page.
  startPage_ = -1;
}

TStoredContent TKRVInternalDBTransactedAccessFile::ReadStored(TKRVSessionID session) const {
  HeldPage page = manager_.GetPage(session, startPage_, type_);
  const FileHeader header = FileHeader::Read(page.Data());
  // A negative size turns into one of at least 2^31 bytes here. The loop then usually runs out of
  // pages and throws, instead of returning too little.
  const size_t wanted = static_cast<uint32_t>(header.storedSize);

  // The content grows with the pages that are there, not with what the header promises.
  std::vector<std::byte> content;
  std::unordered_set<int32_t> pages;
  for (size_t start = kHeaderSize;; start = 0) {
    // The first page has room for ten bytes less than the others. With 4000 data bytes in a page,
    // a file of 8000 is read as 3990, 4000 and 10 bytes.
    const size_t count = std::min(wanted - content.size(), manager_.PageDataSize() - start);
    content.insert(content.end(), page.Data() + start, page.Data() + start + count);
    if (content.size() == wanted) break;
    const int32_t next = PageHeader::ReadNextPage(page.Header());
    // Bytes are still missing here, so the end of the chain is an error, and so is a page that was
    // linked before: a circle would never end.
    if (next == -1 || !pages.insert(next).second)
      throw EKRVException::CreateFmt(
          errors::ReadBeyondFileEnd,
          "Cannot Read %d bytes from internal file. FileSize=%d. ReadSize=%d, Count=%d", wanted,
          header.storedSize, wanted, content.size());
    page = manager_.GetPage(session, next, type_);
  }
  return {header.dataSize, header.algorithm, std::move(content)};
}

std::vector<std::byte> TStoredContent::Unpack() && {
  // Content that isn't compressed is handed over as it is, whatever dataSize says. Since the bytes
  // are moved out, this can be called only on an object that is given up.
  if (algorithm == TKRVCompressionAlgorithm::None) return std::move(bytes);
  if (dataSize >= 0 && dataSize <= kLargestCompressed) {
    const size_t size = static_cast<size_t>(dataSize);
    auto plain = DecompressBuffer(algorithm, bytes, size);
    // A result of another length counts as damage, too, even if decompression itself succeeded.
    if (plain && plain->size() == size) return std::move(*plain);
  }
  throw EKRVException(errors::LoadTableRoots,
                      "Table file decompression error. Probably table is corrupted");
}

size_t TKRVInternalDBTransactedAccessFile::WriteFile(TKRVSessionID session,
                                                     std::span<const std::byte> content,
                                                     size_t known,
                                                     TKRVCompressionAlgorithm algorithm,
                                                     uint8_t mode) {
  std::optional<std::vector<std::byte>> compressed;
  std::span<const std::byte> rest = content;
  // Compressing comes before any page is touched, so a failure here leaves the file unchanged.
  if (algorithm != TKRVCompressionAlgorithm::None) {
    compressed = CompressBuffer(algorithm, mode, content);
    if (!compressed) throw EKRVException(errors::SaveTableRoots, "Table file compression error");
    rest = *compressed;
  }
  const FileHeader header{static_cast<int32_t>(rest.size()), static_cast<int32_t>(content.size()),
                          algorithm};

  HeldPage page = manager_.GetPage(session, startPage_, type_);
  size_t changed = 0, done = 0;
  for (size_t start = kHeaderSize;; start = 0) {
    // `done` counts the stored bytes up to the end of this page. As long as it doesn't exceed
    // `known`, the page has its content already and is left alone. The first page is the
    // exception: it also has the file header, which changes with the length of the content.
    const size_t count = std::min(rest.size(), manager_.PageDataSize() - start);
    done += count;
    if (done > known || (start > 0 && FileHeader::Read(page.Data()) != header)) {
      page.SetModified(0, start + count);
      if (start > 0) header.Write(page.Data());
      std::copy_n(rest.data(), count, page.Data() + start);
      ++changed;
    }
    rest = rest.subspan(count);
    const int32_t next = PageHeader::ReadNextPage(page.Header());
    // Content that exactly fills a page ends there, without an empty page behind it. Pages left
    // over from longer content are cut off and freed.
    if (rest.empty()) {
      if (next == -1) return changed;
      page.SetModified();
      PageHeader::WriteNextPage(page.Header(), -1);
      RemoveChain(manager_, session, next, type_);
      return changed + 1;
    }
    HeldPage following =
        next == -1 ? manager_.AddPage(session, type_) : manager_.GetPage(session, next, type_);
    // The link is a change of its own: this page may have been skipped above because its content
    // was known.
    if (next == -1) {
      page.SetModified();
      PageHeader::WriteNextPage(page.Header(), following.PageNo());
    }
    page = std::move(following);
  }
}

int32_t TKRVInternalDBDirectAccessFile::CreateFile(int32_t size) {
  const size_t data = manager_.PageDataSize();
  // Rounds up to whole pages, with the file header counted in. With 4000 data bytes in a page, a
  // size of 8000 needs (8000 + 10 + 3999) / 4000 = 3 pages.
  const size_t count = (static_cast<size_t>(size) + kHeaderSize + data - 1) / data;
  HeldPage last;
  for (size_t i = 0; i < count; ++i) {
    HeldPage page = manager_.AddPage(kSystemSession, type_);
    // Parts of these pages are read and written in place later, which works only without
    // encryption.
    page.KeepPlain();
    if (last)
      PageHeader::WriteNextPage(last.Header(), page.PageNo());
    else
      FileHeader{size, 0, {}}.Write(page.Data());
    pages_.push_back(page.PageNo());
    last = std::move(page);
  }
  size_ = size;
  return StartPage();
}

void TKRVInternalDBDirectAccessFile::OpenFile(int32_t startPage) {
  std::array<std::byte, PageHeader::kSize + kHeaderSize> bytes;
  manager_.ReadPagePart(startPage, 0, bytes);
  const int32_t size = FileHeader::Read(&bytes[PageHeader::kSize]).storedSize;
  const size_t data = manager_.PageDataSize();
  const size_t count = (static_cast<uint32_t>(size) + kHeaderSize + data - 1) / data;

  std::unordered_set<int32_t> seen;
  int32_t page = startPage;
  for (size_t i = 0; i < count; ++i) {
    // A negative size still gives a count above 0, so it is caught here in the first round. The
    // set catches chains that run in a circle.
    if (size < 0 || !seen.insert(page).second)
      throw EKRVException(errors::DatabaseFormatInvalid, "Invalid database format");
    manager_.ReadPagePart(page, 0, std::span(bytes).first<PageHeader::kSize>());
    const PageHeader header = PageHeader::Read(bytes.data());
    if (header.type != type_)
      throw EKRVException::CreateFmt(errors::FilePageTypeUnexpected,
                                     "Invalid PageType found: %d but wanted: %d",
                                     static_cast<int>(header.type), static_cast<int>(type_));
    pages_.push_back(page);
    page = header.nextPage;
  }
  // Set only after every page has passed the checks. If opening fails, the size stays 0 in a new
  // object, so DeleteFile frees nothing and ForEachPart refuses access.
  size_ = size;
}

void TKRVInternalDBDirectAccessFile::DeleteFile() {
  if (size_ == 0) return;  // damaged: its page may be something else
  // pages_ stays as it is: locks on these pages have yet to be released.
  for (const int32_t page : pages_) manager_.RemovePage(kSystemSession, page);
}

template <class Part>
bool TKRVInternalDBDirectAccessFile::ForEachPart(int32_t position, size_t count, Part part) const {
  // The sign is tested first, because the sum is unsigned. The whole range is checked before the
  // first call of `part`, so a range beyond the end changes and locks nothing.
  if (position < 0 || position + count > static_cast<size_t>(size_))
    throw EKRVException::CreateFmt(
        errors::WriteBeyondFileEnd,
        "Cannot write after end of file. FileSize=%d. Position=%d, Count=%d", size_, position,
        count);
  const size_t data = manager_.PageDataSize();
  for (size_t done = 0, at = position + kHeaderSize; done < count;) {
    // With 4000 data bytes in a page, position 3985 and count 10 start at byte 3995 of the stream.
    // The first part is 5 bytes at the end of page 0 of the chain, the second 5 bytes at the start
    // of page 1, with `done` at 5.
    const size_t size = std::min(count - done, data - at % data);
    if (!part(pages_[at / data], PageHeader::kSize + at % data, size, done)) return false;
    done += size;
    at += size;
  }
  return true;
}

void TKRVInternalDBDirectAccessFile::DirectReadBuffer(std::span<std::byte> buffer,
                                                      int32_t position) const {
  ForEachPart(position, buffer.size(), [&](int32_t page, size_t offset, size_t count, size_t done) {
    manager_.ReadPagePart(page, offset, buffer.subspan(done, count));
    return true;
  });
}

void TKRVInternalDBDirectAccessFile::DirectWriteBuffer(std::span<const std::byte> data,
                                                       int32_t position) const {
  ForEachPart(position, data.size(), [&](int32_t page, size_t offset, size_t count, size_t done) {
    manager_.WritePagePart(page, offset, data.subspan(done, count));
    return true;
  });
}

bool TKRVInternalDBDirectAccessFile::LockBytes(int32_t position, int32_t count) const {
  size_t locked = 0;
  const bool all =
      ForEachPart(position, count, [&](int32_t page, size_t offset, size_t size, size_t) {
        if (!manager_.LockPageByte(page, offset, size)) return false;
        locked += size;
        return true;
      });
  // Gives back the parts before the one that was refused, so that the caller gets all bytes or
  // none.
  if (!all) UnlockBytes(position, static_cast<int32_t>(locked));
  return all;
}

bool TKRVInternalDBDirectAccessFile::UnlockBytes(int32_t position, int32_t count) const {
  return ForEachPart(position, count, [&](int32_t page, size_t offset, size_t size, size_t) {
    return manager_.UnlockPageByte(page, offset, size);
  });
}

std::vector<int32_t> TKRVInternalDBDirectAccessFile::FindLockedElsewhere(int32_t position,
                                                                         int32_t count) const {
  std::vector<int32_t> found;
  ForEachPart(position, count, [&](int32_t page, size_t offset, size_t size, size_t done) {
    // The manager counts from the start of the page, its header included. Subtracting `offset` and
    // adding `done` gives the distance from `position`.
    for (const size_t byte : manager_.FindPageBytesLockedElsewhere(page, offset, size))
      found.push_back(position + static_cast<int32_t>(done + byte - offset));
    return true;
  });
  return found;
}

bool TKRVInternalDBDirectAccessFile::IsInFirstPage(int32_t end) const {
  return kHeaderSize + static_cast<size_t>(end) <= manager_.PageDataSize();
}

bool TKRVInternalDBDirectAccessFile::IsUsedElsewhere(int32_t end) const {
  // One test from byte 0 of the start page up to `end` covers the lock of the whole file, the
  // requests and the content bytes, because they all lie in one page. Where IsInFirstPage(end) is
  // false, this doesn't hold.
  return manager_.IsPageByteLockedElsewhere(
      StartPage(), 0, PageHeader::kSize + kHeaderSize + static_cast<size_t>(end));
}

bool TKRVInternalDBDirectAccessFile::AreLockedElsewhere(int32_t position, int32_t count) const {
  // The part returns false at the first locked range, which ends the search, so the result is
  // turned around.
  return !ForEachPart(position, count, [&](int32_t page, size_t offset, size_t size, size_t) {
    return !manager_.IsPageByteLockedElsewhere(page, offset, size);
  });
}

}  // namespace krv
