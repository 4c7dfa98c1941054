// The glyphs of a text as bitmaps on the device, borrowed from their font servers, and the masks
// that they make together.
#pragma once

#include "glyph_masks.h"
#include "image.h"
#include "matrix.h"
#include "olm_text.h"
#include "run.h"

namespace olm {

struct GlyphRequest {
  FloatMatrix matrix;  // from the text's space to the device
  Rect16 clip;
  uint32_t options;  // OLMGlyphs...
  int32_t gridSize;
  int32_t deviceLeft, deviceTop;
};

class GlyphMaps {
 public:
  GlyphMaps() = default;
  GlyphMaps(const GlyphMaps&) = delete;
  ~GlyphMaps();  // gives the bitmaps back

  // Collects the bitmaps of a text. It starts at `pen`, on the device, which is then moved to where
  // the font servers end the text. False when the text must be drawn from outlines. Throws when a
  // server fails.
  bool Collect(const OLMTextRun* runs, const GlyphRequest& request, FloatPoint& pen);

  const Rect16& Bounds() const { return bounds_; }  // of all glyphs; may be empty
  bool AreAll(GlyphKind kind) const;
  // Whether the glyphs cover at least one pixel, and none outside the rectangle.
  bool AreWithin(const Rect16& rect) const;
  // For glyphs whose bitmaps are reduced: the matrix that maps them, and their bounds, to the
  // device. Else null.
  const FloatMatrix* Remainder() const { return isReduced_ ? &remainder_ : nullptr; }
  Rect16 Reach() const;  // holds all that they touch on the device

  // The glyphs together, within `area`, which must not be empty.
  RunRef ToBitmapRun(const Rect16& area) const;        // of Bits only
  Ref<ImageObj> ToCoverage(const Rect16& area) const;  // 8-bit gray, rows without padding
  Ref<ImageObj> ToColors(const Rect16& area) const;    // of Color32 only: RGB with alpha

 private:
  struct Lock {
    void* token;
    const OLMTextRun* run;
  };

  bool CollectRun(const OLMTextRun& run, GlyphRequest request, FloatPoint& pen);
  void Add(GlyphKind kind, std::span<const OLMPlacedGlyphMap> maps, int fromX, int fromY);
  Ref<ImageObj> ToImage(const Ref<ColorSpace>& space, const Rect16& area) const;

  Vector<Lock> locks_;
  Vector<PlacedGlyph> glyphs_;  // those that have pixels
  Rect16 bounds_;
  bool isReduced_ = false;
  FloatMatrix remainder_;
};

}  // namespace olm
