// The BLOB values of one table. Each engine has a store of its own.
//
// A BLOB field takes 10 bytes in a record buffer:
//
//   0  6  the reference to the stored value, all that is stored with the record
//   6  4  a value that was written but not posted: its number in PendingBlobs, 0 for none
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "session_ids.h"
#include "stream.h"
#include "value_file.h"

namespace krv {

// Where a value is stored. What the two numbers mean is the engine's business: on disk a page and
// the value's ID in it. Page 0 and -1 are no value.
struct TKRVBlobReference {
  static constexpr size_t kSize = 6;

  int32_t Page = -1;
  int16_t BlobID = -1;

  bool IsValue() const { return Page != 0 && Page != -1; }
  static TKRVBlobReference Read(const std::byte* field) {
    TKRVBlobReference reference;
    std::memcpy(&reference.Page, field, 4);
    std::memcpy(&reference.BlobID, field + 4, 2);
    return reference;
  }
  void Write(std::byte* field) const {
    std::memcpy(field, &Page, 4);
    std::memcpy(field + 4, &BlobID, 2);
  }

  bool operator==(const TKRVBlobReference&) const = default;
};

struct TKRVBlobImage;

// A stored value that is shared instead of copied. It stays the same even when its record is changed or deleted. Any
// thread may read it, without the lock of the database.
class TKRVLentBlob {
 public:
  virtual ~TKRVLentBlob() = default;
  virtual void Read(TKRVBlobImage& image) = 0;  // as ReadBlob does
};

// The stored form of a value: the image that TKRVCompressedBLOBStream made, from its first byte to its last, and two
// numbers that are needed to read it. The rest is in the field's definition.
struct TKRVBlobImage {
  std::unique_ptr<TKRVStream> Stream;
  int32_t BlockCount = 0;
  int64_t UncompressedSize = 0;
  std::shared_ptr<TKRVLentBlob> Lent = nullptr;  // if set, has the value in place of these

  void CopyTo(TKRVBlobImage& copy) const {  // `copy` has an empty stream
    if (Lent) return Lent->Read(copy);
    copy.Stream->LoadFromStream(*Stream);
    copy.BlockCount = BlockCount;
    copy.UncompressedSize = UncompressedSize;
  }
};

// A stored value in place, without a copy.
struct TKRVBlobView {
  std::span<const std::byte> Image;
  int32_t BlockCount = 0;
  int64_t UncompressedSize = 0;

  TKRVBlobImage Copy() const {
    return {std::make_unique<TKRVMemoryStream>(std::vector(Image.begin(), Image.end())), BlockCount,
            UncompressedSize};
  }
};

// Callers hold the lock of the database.
class TKRVBlobStore {
 public:
  virtual ~TKRVBlobStore() = default;

  virtual TKRVBlobReference WriteBlob(TKRVSessionID session, const TKRVBlobImage& image) = 0;
  // Fills in the numbers and the stream, which must be empty. Its position is undefined afterwards.
  virtual void ReadBlob(TKRVSessionID session, TKRVBlobReference reference,
                        TKRVBlobImage& image) = 0;
  virtual void DeleteBlob(TKRVSessionID session, TKRVBlobReference reference) = 0;

  // Shares a value with another store, which then needn't copy it. Null if it must be copied. If the value is deleted
  // here later, it is first saved to the given file.
  virtual std::shared_ptr<TKRVLentBlob> LendBlob(TKRVSessionID /*session*/, TKRVBlobReference,
                                                 const std::shared_ptr<TKRVValueFile>&) {
    return nullptr;
  }
  // The file for shared values, if WriteBlob accepts these; else null.
  virtual std::shared_ptr<TKRVValueFile> FileForLentBlobs() { return nullptr; }

  // Gives access to a value in place, which saves the copy of ReadBlob. Works for most small values. The view is
  // valid until the storage is used again.
  virtual std::optional<TKRVBlobView> ViewBlob(TKRVSessionID /*session*/, TKRVBlobReference) {
    return {};
  }
};

// Values on their way from a BLOB stream to a posted record. Buffers are copied and thrown away by
// their users, so a number is never used again: one whose value is gone counts as none.
class PendingBlobs {
 public:
  static uint32_t NumberIn(const std::byte* field) {
    uint32_t number;
    std::memcpy(&number, field + TKRVBlobReference::kSize, 4);
    return number;
  }

  // Valid until the next call of Put or Drop.
  TKRVBlobImage* Find(const std::byte* field) {
    const auto found = Locate(NumberIn(field));
    return found == images_.end() ? nullptr : &found->image;
  }
  void Put(std::byte* field, TKRVBlobImage image) {
    Drop(field);
    images_.push_back({++last_, std::move(image)});
    std::memcpy(field + TKRVBlobReference::kSize, &last_, 4);
  }
  void Drop(std::byte* field) {
    if (const auto found = Locate(NumberIn(field)); found != images_.end()) images_.erase(found);
    std::memset(field + TKRVBlobReference::kSize, 0, 4);
  }
  void Clear() { images_.clear(); }

 private:
  struct Pending {
    uint32_t number;
    TKRVBlobImage image;
  };
  std::vector<Pending>::iterator Locate(uint32_t number) {
    const auto found = std::ranges::lower_bound(images_, number, {}, &Pending::number);
    return found == images_.end() || found->number == number ? found : images_.end();
  }

  std::vector<Pending> images_;  // rising numbers: mostly a few, of which the last one goes first
  uint32_t last_ = 0;
};

}  // namespace krv
