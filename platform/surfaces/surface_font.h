// The object behind a SurfaceFont handle: a face at one size, width and angle, and the bi-level
// glyphs that were made of it so far.
#pragma once

#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

#include "installed_faces.h"
#include "surfaces.h"

namespace surfaces {

// Pixels around a glyph's origin, y down.
struct InkMask {
  InkMask() = default;
  // A blank mask. Throws std::bad_alloc, also for a box that is larger than any sensible glyph.
  explicit InkMask(const SurfaceRect& bounds);

  size_t IndexOf(int x, int y) const {
    return size_t(y - box.top) * size_t(box.right - box.left) + size_t(x - box.left);
  }

  SurfaceRect box{};
  std::vector<bool> ink;
};

struct FontGlyph {
  bool isMissing = true;
  int32_t advance = 0;
  SurfaceRect uprightBox{};  // of the ink, y down
  InkMask mask;              // turned by the font's escapement
};

}  // namespace surfaces

struct SurfaceFont {
  // Null for a size out of range, and without such a face.
  static std::shared_ptr<SurfaceFont> Make(const SurfaceLogFont& description);

  // Empty when the face's glyph is damaged. Valid until the next call.
  const surfaces::FontGlyph& GlyphOf(uint16_t character);

  std::shared_ptr<surfaces::InstalledFaces> installed;
  surfaces::Face face{nullptr, FT_Done_Face};
  SurfaceTextMetrics metrics{};
  double scaleX = 1, scaleY = 1;  // from the pixels of the face's size to the font's
  double cosine = 1, sine = 0;    // of the escapement

 private:
  surfaces::FontGlyph MakeGlyph(uint16_t character) const;
  surfaces::InkMask ScanOutline(FT_GlyphSlot slot) const;
  surfaces::InkMask Resample(const surfaces::InkMask& upright) const;

  std::unordered_map<uint16_t, surfaces::FontGlyph> glyphs_;
  size_t keptPixels_ = 0;
};
