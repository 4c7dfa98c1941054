// The files that accompany Type 1 fonts with names and kerning: binary PFM files, and AFM texts.
// All results point into the file.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "byte_view.h"
#include "engine_memory.h"

namespace kerjet {

struct PfmFile {
  struct Pair {
    uint8_t left, right;  // codes
    int16_t adjustment;   // in thousandths of an em
  };

  // Nothing for any other file.
  static std::optional<PfmFile> Read(platform::ByteView file);
  Vector<Pair> KernPairs() const;

  platform::LittleEndianView bytes;
  std::string_view fontName;  // the PostScript name
  std::string_view faceName;  // for menus
  bool hasWindowsCodes;       // otherwise codes are those of the font's own encoding
};

struct AfmFile {
  struct Pair {
    std::string_view left, right;  // glyph names
    double adjustment;             // in thousandths of an em
  };

  // Nothing for any other file.
  static std::optional<AfmFile> Read(platform::ByteView file);
  Vector<Pair> KernPairs() const;

  std::string_view text;
  std::string_view fontName;
};

}  // namespace kerjet
