// A position in a B-tree: the way from the root to one entry.
#pragma once

#include <array>
#include <compare>
#include <cstdint>

namespace krv {

struct TKRVKeyPath {
  static constexpr int32_t kMaxLevels = 32;

  struct Level {
    int32_t PageNo;
    int32_t Position;  // of the entry: the child that was followed, in a leaf the entry itself
    int32_t Count;     // of entries in the page
  };
  std::array<Level, kMaxLevels> Levels;  // the root's first; those beyond Count mean nothing
  int32_t Count = 0;

  TKRVKeyPath() {}  // leaves Levels as they are
  TKRVKeyPath(const TKRVKeyPath& other) { *this = other; }
  TKRVKeyPath& operator=(const TKRVKeyPath& other) {
    Count = other.Count;
    for (int32_t i = 0; i < Count; ++i) Levels[i] = other.Levels[i];
    return *this;
  }

  void Clear() { Count = 0; }
  void Push(int32_t pageNo, size_t position, size_t count) {
    if (Count == kMaxLevels) FailInvalid();
    Levels[Count++] = {pageNo, static_cast<int32_t>(position), static_cast<int32_t>(count)};
  }
  Level& Leaf() { return Levels[Count - 1]; }
  const Level& Leaf() const { return Levels[Count - 1]; }

  // Compares two positions in one tree, which must not have changed between them.
  std::strong_ordering operator<=>(const TKRVKeyPath& other) const {
    if (Count != other.Count) FailInvalid();
    for (int32_t i = 0; i < Count; ++i) {
      if (Levels[i].Position != other.Levels[i].Position)
        return Levels[i].Position <=> other.Levels[i].Position;
    }
    return std::strong_ordering::equal;
  }
  bool operator==(const TKRVKeyPath& other) const { return (*this <=> other) == 0; }

  // An estimate of the part of all entries that come before this one: 0 to 1.
  double RelativePosition() const {
    double before = 0;
    for (int32_t i = Count; i-- > 0;) before = (Levels[i].Position + before) / Levels[i].Count;
    return before;
  }

  // A number that rises with the position, for the bits of record bitmaps. `maxKeys` must not be
  // less than the entries of any page. FromNumber restores the positions in the pages, but not the
  // page numbers.
  int64_t ToNumber(int64_t maxKeys) const {
    int64_t number = 0;
    for (int32_t i = 0; i < Count; ++i) number = number * (maxKeys + 1) + Levels[i].Position + 1;
    return number;
  }
  static TKRVKeyPath FromNumber(int64_t number, int64_t maxKeys) {
    TKRVKeyPath path;
    for (int64_t rest = number; rest > 0; rest /= maxKeys + 1) ++path.Count;
    for (int32_t i = path.Count; i-- > 0; number /= maxKeys + 1)
      path.Levels[i] = {-1, static_cast<int32_t>(number % (maxKeys + 1)) - 1, 0};
    return path;
  }

  [[noreturn]] static void FailInvalid();
};

}  // namespace krv
