// One page of a B-tree, seen as a table of entries of equal size.
//
//   offset  size  content of the page's data
//        0     1  1 in the root
//        1     1  1 in a leaf
//        2     4  previous page on the same level, -1 for none
//        6     4  next page on the same level, -1 for none
//       10     1  1 in a page that was once made as a root; never read
//       11     1  0
//       12     2  key size
//       14     2  number of entries
//       16     2  0
//       18        the entries: a key, and in a leaf the value, in a node the number of a child page
//
// Entry i of a node, but for the first, whose key means nothing, separates two children: no key
// below child i - 1 is greater, none below child i is smaller.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "little_endian.h"
#include "page_manager.h"

namespace krv {

class TKRVBTreePage {
 public:
  static constexpr size_t kHeaderSize = 18;
  static constexpr size_t kChildSize = 4;

  // Takes the sizes of the tree that the page should belong to; throws (IndexPageDamaged) when the
  // page doesn't match them.
  TKRVBTreePage(HeldPage page, size_t dataSize, size_t keySize, size_t leafValueSize)
      : page_(std::move(page)), data_(page_.Data()), dataSize_(dataSize), keySize_(keySize) {
    SetValueSize(leafValueSize);
    if (Get<uint16_t>(12) != keySize || Get<uint8_t>(11) != 0 || Get<uint16_t>(16) != 0 ||
        kHeaderSize + Count() * entrySize_ > dataSize_)
      FailCorrupt();
  }

  // Makes an empty one.
  struct New {};
  TKRVBTreePage(New, HeldPage page, size_t dataSize, size_t keySize, size_t leafValueSize,
                bool isLeaf)
      : page_(std::move(page)), data_(page_.Data()), dataSize_(dataSize), keySize_(keySize) {
    Init(false, isLeaf, leafValueSize);
  }

  void Init(bool isRoot, bool isLeaf, size_t leafValueSize) {
    SetModified(0, kHeaderSize);
    std::memset(data_, 0, kHeaderSize);
    Set<uint8_t>(0, isRoot);
    Set<uint8_t>(1, isLeaf);
    Set<int32_t>(2, -1);
    Set<int32_t>(6, -1);
    Set<uint8_t>(10, isRoot);
    Set(12, static_cast<uint16_t>(keySize_));
    SetValueSize(leafValueSize);
  }

  int32_t PageNo() const { return page_.PageNo(); }
  bool IsRoot() const { return Get<uint8_t>(0) != 0; }
  bool IsLeaf() const { return Get<uint8_t>(1) != 0; }
  int32_t PrevPageNo() const { return Get<int32_t>(2); }
  int32_t NextPageNo() const { return Get<int32_t>(6); }
  size_t Count() const { return Get<uint16_t>(14); }
  void SetPrevPageNo(int32_t pageNo) { Change(2, pageNo); }
  void SetNextPageNo(int32_t pageNo) { Change(6, pageNo); }

  // The pointers lead into the page: valid while it is held and unchanged.
  const std::byte* KeyAt(size_t i) const { return data_ + kHeaderSize + i * entrySize_; }
  const std::byte* ValueAt(size_t i) const { return KeyAt(i) + keySize_; }
  int32_t ChildAt(size_t i) const {
    int32_t pageNo;
    std::memcpy(&pageNo, ValueAt(i), sizeof pageNo);
    return pageNo;
  }
  void SetValueAt(size_t i, const std::byte* value) {
    const size_t offset = kHeaderSize + i * entrySize_ + keySize_;
    SetModified(offset, valueSize_);
    std::memcpy(data_ + offset, value, valueSize_);
  }
  void SetKeyAt(size_t i, const std::byte* key) {
    const size_t offset = kHeaderSize + i * entrySize_;
    SetModified(offset, keySize_);
    std::memcpy(data_ + offset, key, keySize_);
  }

  size_t Capacity() const { return (dataSize_ - kHeaderSize) / entrySize_; }
  bool IsFull() const { return Count() >= Capacity(); }
  bool IsUnderfull() const { return Count() * entrySize_ < (dataSize_ - kHeaderSize) / 2; }
  bool CanTake(const TKRVBTreePage& sibling) const {
    return (Count() + sibling.Count()) * entrySize_ + kHeaderSize < dataSize_;
  }

  // There must be room. A null key is all zeros.
  void InsertAt(size_t i, const std::byte* key, const std::byte* value) {
    const size_t count = Count(), offset = kHeaderSize + i * entrySize_;
    SetModified(offset, (count + 1 - i) * entrySize_);
    std::byte* entry = data_ + offset;
    std::memmove(entry + entrySize_, entry, (count - i) * entrySize_);
    if (key)
      std::memcpy(entry, key, keySize_);
    else
      std::memset(entry, 0, keySize_);
    std::memcpy(entry + keySize_, value, valueSize_);
    SetCount(count + 1);
  }
  void DeleteAt(size_t i) {
    const size_t count = Count(), offset = kHeaderSize + i * entrySize_;
    const size_t behind = (count - i - 1) * entrySize_;
    SetModified(offset, behind);
    std::memmove(data_ + offset, data_ + offset + entrySize_, behind);
    SetCount(count - 1);
  }
  // Appends the entries of `source` from `from` to its end.
  void AppendEntriesFrom(const TKRVBTreePage& source, size_t from) {
    const size_t count = Count(), moved = source.Count() - from;
    const size_t offset = kHeaderSize + count * entrySize_;
    SetModified(offset, moved * entrySize_);
    std::memcpy(data_ + offset, source.KeyAt(from), moved * entrySize_);
    SetCount(count + moved);
  }
  void SetCount(size_t count) { Change(14, static_cast<uint16_t>(count)); }

  [[noreturn]] static void FailCorrupt();

 private:
  template <class T>
  T Get(size_t offset) const {
    T value;
    std::memcpy(&value, data_ + offset, sizeof value);
    return value;
  }
  template <class T>
  void Set(size_t offset, T value) {
    std::memcpy(data_ + offset, &value, sizeof value);
  }
  template <class T>
  void Change(size_t offset, T value) {
    SetModified(offset, sizeof value);
    Set(offset, value);
  }
  void SetModified(size_t offset, size_t size) { page_.SetModified(offset, size); }

  void SetValueSize(size_t leafValueSize) {
    valueSize_ = IsLeaf() ? leafValueSize : kChildSize;
    entrySize_ = keySize_ + valueSize_;
  }

  HeldPage page_;
  std::byte* data_;
  size_t dataSize_, keySize_, valueSize_, entrySize_;
};

}  // namespace krv
