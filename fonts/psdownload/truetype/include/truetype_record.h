// The request data of the kinds that send a font as TrueType data, or as outlines or bitmaps that
// the engine has scaled.
#pragma once

#include <array>
#include <cstdint>

#include "byte_view.h"
#include "download_font.h"
#include "glyph_outline.h"

namespace kerjet {

// Scales the glyphs of a font. Both functions give results in device space, y down. They answer
// false for a glyph that can't be scaled, and throw nothing but std::bad_alloc.
class ScaledGlyphSource {
 public:
  // At TrueTypeRecord::kOutlineUnits to the em.
  virtual bool GetGlyphOutline(uint32_t glyph, GlyphOutline& outline, Fixed& advance) = 0;
  // At TrueTypeRecord::kBitmapUnits to the em.
  virtual bool GetGlyphBitmap(uint32_t glyph, GlyphBitmap& bitmap, Fixed& advance) = 0;

 protected:
  ~ScaledGlyphSource() = default;
};

// `file` and `source` must outlive the download font.
struct TrueTypeRecord : FontRequestData {
  static constexpr int32_t kOutlineUnits = 1000;
  static constexpr int32_t kBitmapUnits = 100;

  // The whole sfnt file. Optional for the kinds that send outlines or bitmaps.
  platform::ByteView file;
  uint32_t directoryOffset = 0;  // of this font, in a collection
  uint32_t glyphCount = 0;       // the larger of this and the file's count is used

  // For the kinds that send outlines or bitmaps.
  ScaledGlyphSource* source = nullptr;
  std::array<int32_t, 4> fontBBox{};  // left, bottom, right, top at kOutlineUnits, y up
  uint32_t notdefGlyph = 0;
  bool eexec = false;        // TrueTypeAsType1: encrypt the private part
  bool vertical = false;     // TrueTypeAsCID: compose with Identity-V
  bool dataEexec = false;    // TrueTypeAsCID: the download stands inside a procedure
  bool outlineless = false;  // TrueTypeAsCID: the glyphs only advance

  // For TrueTypeFile, when the font has no 'OS/2' table.
  uint16_t firstCode = 0x20;
  uint16_t lastCode = 0xFFFF;
};

}  // namespace kerjet
