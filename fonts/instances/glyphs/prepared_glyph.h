// A glyph that is ready for a scaler: the changes by faux handlers and rearranged fonts are
// resolved, which leaves a glyph of one program or system face under one matrix.
#pragma once

#include "font_instance_cache.h"

namespace kerjet {

// The pixels of an em in a default instance.
constexpr Fixed UnitScale(Technology technology) {
  return IntToFixed(technology == Technology::System ? 64 : 1000);
}

constexpr FixedMatrix ScaleMatrix(Fixed scale) { return {scale, 0, 0, scale}; }

// The buffer in which glyphs are rendered before they become maps. Its memory is reused.
inline constinit EngineLocal<GlyphBitmap> sampleBuffer;

struct FontInstanceCache::PreparedGlyph {
  // The next three functions throw when the glyph can't be scaled or drawn. Their results are
  // `raster.oversampling` times larger than `matrix` says.
  FixedPoint HintedAdvance(const RasterParameters& raster) const;
  void Render(const RasterParameters& raster, GlyphBitmap& bitmap) const;
  void Outline(const RasterParameters& raster, bool hinted, GlyphOutline& outline) const;
  // Unhinted, in the pixels of `matrix`.
  FixedPoint Advance() const;
  FixedBox Bounds() const;
  // By how many whole pixels synthetic bold thickens a glyph that is `scale` times larger: to the left
  // and upward if negative, as in turned or mirrored text.
  FixedPoint GetSyntheticBoldOffsets(int scale) const;

  std::span<const Fixed> Weights() const { return {weights.data(), weightCount}; }

  Ref<FontProgram> program;  // either this or `systemFace` is set
  Ref<SystemFace> systemFace;
  uint32_t glyph = 0;
  FixedMatrix matrix{};
  FixedPoint offset{};  // of the origin, in pixels
  std::array<Fixed, kMaxMasters> weights{};
  size_t weightCount = 0;
  bool isEmpty = false;    // has neither ink nor advance
  bool isInkless = false;  // has metrics, but no ink
  bool isBold = false;

 private:
  GlyphJob Job(const RasterParameters& raster, bool hinted) const;
  GlyphJob PlainJob() const;
  SystemFace::Measures SystemMeasuresInEms() const;
};

}  // namespace kerjet
