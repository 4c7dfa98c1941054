// Small files inside a database file, kept in chains of pages. internal_file.cpp draws them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "compression.h"
#include "disk_page_manager.h"

namespace krv {

// The content of a file as its pages have it.
struct TStoredContent {
  int32_t dataSize;  // before compression
  TKRVCompressionAlgorithm algorithm;
  std::vector<std::byte> bytes;

  bool operator==(const TStoredContent&) const = default;
  std::vector<std::byte> Unpack() &&;  // LoadTableRoots when it is damaged
};

// A file that is read and written whole, as part of a session's changes.
class TKRVInternalDBTransactedAccessFile {
 public:
  TKRVInternalDBTransactedAccessFile(TKRVPageManager& manager, PageType type,
                                     int32_t startPage = -1)
      : manager_(manager), type_(type), startPage_(startPage) {}

  int32_t StartPage() const { return startPage_; }
  int32_t CreateFile(TKRVSessionID session);  // empty; returns the start page
  void DeleteFile(TKRVSessionID session);

  // Throws (ReadBeyondFileEnd, LoadTableRoots) for damaged files.
  std::vector<std::byte> ReadFile(TKRVSessionID session) const {
    return ReadStored(session).Unpack();
  }
  TStoredContent ReadStored(TKRVSessionID session) const;  // ReadBeyondFileEnd

  // Differs after every commit that changed the beginning of the file.
  int32_t GetChangeCounter(TKRVSessionID session) const {
    return PageHeader::ReadChangeCounter(manager_.GetPage(session, startPage_, type_).Header());
  }
  // Returns how many pages change.
  size_t WriteFile(TKRVSessionID session, std::span<const std::byte> content,
                   TKRVCompressionAlgorithm algorithm = TKRVCompressionAlgorithm::None,
                   uint8_t mode = 0) {
    return WriteFile(session, content, 0, algorithm, mode);
  }
  // The same, not compressed, when the file has the first `known` bytes already.
  size_t WriteRest(TKRVSessionID session, std::span<const std::byte> content, size_t known) {
    return WriteFile(session, content, known, TKRVCompressionAlgorithm::None, 0);
  }

 private:
  size_t WriteFile(TKRVSessionID session, std::span<const std::byte> content, size_t known,
                   TKRVCompressionAlgorithm algorithm, uint8_t mode);

  TKRVPageManager& manager_;
  const PageType type_;
  int32_t startPage_;
};

// A file of fixed size whose bytes processes change in place, outside all sessions, and lock. It is
// never encrypted.
class TKRVInternalDBDirectAccessFile {
 public:
  TKRVInternalDBDirectAccessFile(TKRVDiskPageManager& manager, PageType type)
      : manager_(manager), type_(type) {}

  // The new pages belong to the system session: the file exists once that has committed.
  int32_t CreateFile(int32_t size);
  // Throws (FilePageTypeUnexpected, DatabaseFormatInvalid) when there is no such file.
  void OpenFile(int32_t startPage);
  void DeleteFile();  // when the system session commits

  int32_t StartPage() const { return pages_.front(); }
  int32_t GetSize() const { return size_; }  // 0 until it is opened

  // Throw (WriteBeyondFileEnd) behind the end.
  void DirectReadBuffer(std::span<std::byte> buffer, int32_t position) const;
  void DirectWriteBuffer(std::span<const std::byte> data, int32_t position) const;

  // Locks against other processes and against this one. One try each. The lock of the whole file is
  // a convention: take it before changing bytes or testing locks.
  bool LockFile() const { return manager_.LockPageByte(StartPage(), 0); }
  bool UnlockFile() const { return manager_.UnlockPageByte(StartPage(), 0); }
  bool LockBytes(int32_t position, int32_t count = 1) const;
  bool UnlockBytes(int32_t position, int32_t count = 1) const;

  // Whether another process holds one of these bytes, or the whole file.
  bool AreLockedElsewhere(int32_t position, int32_t count) const;
  std::vector<int32_t> FindLockedElsewhere(int32_t position, int32_t count) const;  // which ones

  // A request keeps processes that want to begin using the file waiting, so that one that waits for all its present
  // users gets its turn. There are two kinds, 0 and 1, each with a lock of its own; TKRVTableLocksFile tells what it
  // uses them for.
  bool LockRequest(size_t kind) const { return manager_.LockPageByte(StartPage(), 1 + kind); }
  bool UnlockRequest(size_t kind) const { return manager_.UnlockPageByte(StartPage(), 1 + kind); }
  bool IsRequestedElsewhere(size_t kind) const {
    return manager_.IsPageByteLockedElsewhere(StartPage(), 1 + kind, 1);
  }
  bool IsFileLockedOrRequestedElsewhere(size_t kinds = 1) const {  // for the first `kinds` kinds
    return manager_.IsPageByteLockedElsewhere(StartPage(), 0, 1 + kinds);
  }

  // Whether another process has any lock before the byte `end`, the whole file and a request
  // included. Only for files that have these bytes in their first page.
  bool IsUsedElsewhere(int32_t end) const;
  bool IsInFirstPage(int32_t end) const;

  TKRVDiskPageManager& Manager() const { return manager_; }

 private:
  // Calls part(page, offset in the page, count, done) for each page until one is false.
  template <class Part>
  bool ForEachPart(int32_t position, size_t count, Part part) const;

  TKRVDiskPageManager& manager_;
  const PageType type_;
  std::vector<int32_t> pages_;
  int32_t size_ = 0;
};

}  // namespace krv
