// The container of TrueType and OpenType fonts: a directory of tagged tables, alone in its file or
// as a member of a collection. Nothing here owns bytes.
#pragma once

#include <cstddef>
#include <cstdint>

#include "byte_view.h"
#include "engine_memory.h"

namespace kerjet {

// "cmap"_tag is the number that those four letters are in a font.
consteval uint32_t operator""_tag(const char* text, size_t length) {
  uint32_t tag = 0;
  for (size_t i = 0; i < length; ++i) tag = tag << 8 | static_cast<uint8_t>(text[i]);
  return tag;
}

class Sfnt {
 public:
  Sfnt() = default;  // has no tables
  // `offset` is that of the directory. Throws DamagedData when the file doesn't hold all of it.
  explicit Sfnt(platform::ByteView file, size_t offset = 0);

  // True when the bytes at `offset` begin with a known version of the directory.
  static bool StartsAt(platform::ByteView file, size_t offset);

  // Empty when the table is absent. One that reaches past the end of the file is cut there.
  platform::ByteView Table(uint32_t tag) const;
  bool HasTable(uint32_t tag) const { return !Table(tag).Empty(); }

  // Where the directory says that a table lies, whether or not the file reaches that far.
  struct Extent {
    size_t offset = 0, length = 0;
  };
  Extent Locate(uint32_t tag) const;

 private:
  platform::ByteView file_;
  platform::ByteView entries_;
};

// Where the directories of a collection's fonts are; empty for any other file, and for a collection
// whose count the file can't hold.
Vector<uint32_t> CollectionOffsets(platform::ByteView file);

}  // namespace kerjet
