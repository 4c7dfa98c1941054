// The areas before the first page of a database file: header, password check and locks.
// database_header.cpp draws the bytes.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "database_cipher.h"

namespace krv {

struct DatabaseHeader {
  static constexpr std::string_view kSignature = "KORVEL00DATABASE";
  static constexpr size_t kSize = 76;
  static constexpr double kVersion = 4.83;

  enum CommitState : uint8_t { Writing = 1, Consistent = 2 };

  double version = kVersion;
  uint16_t pageSize = 0;
  uint16_t pagesPerExtent = 0;
  int32_t pageCount = 0;
  int32_t lastUsedPage = -1;
  int32_t commitCounter = 0;
  uint8_t commitState = Consistent;
  bool encrypted = false;
  int64_t journal = 0;  // place of the old content, while a commit is written; 0: there is none

  static constexpr int64_t kCommitCounterOffset = 38;

  // Throws without the signature (SignatureMissing) and for impossible sizes or counts
  // (DatabaseFormatInvalid).
  static DatabaseHeader Read(std::span<const std::byte, kSize> bytes);
  void Write(std::span<std::byte, kSize> bytes) const;

  bool IsOldFormat() const { return version < 2.99; }  // pages may not name their table
  // Whether a database can have these sizes.
  static bool AreSizesPossible(int32_t pageSize, int32_t pagesPerExtent);

  bool operator==(const DatabaseHeader&) const = default;
};

// Tells whether a password is right, before any page is read.
struct PasswordCheck {
  static constexpr size_t kSize = 280;
  static constexpr size_t kCheckSize = 256;

  TKRVCipherType cipherType = {};
  std::array<std::byte, kCheckSize> check = {};  // encrypted; zeros in a plain database
  uint32_t crc = 0;                              // of the plain bytes

  // Throws (DatabaseFormatInvalid) when the block is malformed.
  static PasswordCheck Read(std::span<const std::byte, kSize> bytes);
  void Write(std::span<std::byte, kSize> bytes) const;

  static PasswordCheck Make(DatabaseCipher& cipher, TKRVCipherType type);
  bool Accepts(DatabaseCipher& cipher) const;
};

// Offsets from the start of the header. Bytes for locks have no content.
struct DatabaseLayout {
  static constexpr int64_t kPasswordCheck = DatabaseHeader::kSize;
  static constexpr int64_t kLockArea = kPasswordCheck + PasswordCheck::kSize;
  static constexpr size_t kLockAreaSize = 20;
  static constexpr int64_t kAllTablesLock = kLockArea + 3;
  static constexpr int64_t kDatabaseLock = kLockArea + 4;
  static constexpr int64_t kCommitLock = kDatabaseLock + 1;  // locked after the one before
  static constexpr int64_t kFailedCommitLock = kCommitLock + 1;
  static constexpr int64_t kCommitRequest = kFailedCommitLock + 1;
  static constexpr int64_t kAllTablesRequest = kCommitRequest + 1;
  static constexpr int64_t kNextObjectID = kLockArea + kLockAreaSize;
  static constexpr int64_t kFirstPage = kNextObjectID + 4;
};

}  // namespace krv
