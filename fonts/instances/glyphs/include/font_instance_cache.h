// A font instance: one font at one matrix, design vector and raster mode, with the metrics, bounds
// and maps of its glyphs that were made so far. Equal requests share one instance, and each user
// holds a lock on it. A purge deletes unlocked instances as a whole.
//
// Glyph operations throw std::bad_alloc, DamagedData or StatusError: NoSuchGlyph for an id that the
// font doesn't have (in a CID-keyed font that is .notdef instead), BadGlyph when the scaler refuses
// it, NotDrawn when the system does.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "char_measures.h"
#include "engine_status.h"
#include "faux_handler.h"
#include "font_measures.h"
#include "font_program.h"
#include "raster_parameters.h"
#include "rearranged_components.h"
#include "sparse_array.h"
#include "system_face.h"

namespace kerjet {

enum class Direction { Horizontal, Vertical };

constexpr Direction DirectionOf(bool vertical) {
  return vertical ? Direction::Vertical : Direction::Horizontal;
}

struct GlyphMetrics {
  FixedPoint advance;
  // In horizontal text, how far the glyph is moved off its place; in vertical text, y is how far
  // its top lies below the origin.
  FixedPoint origin;
};

// The key of an instance in the cache.
struct InstanceKey {
  KJFontDict* font;
  FixedMatrix matrix;
  bool isDefault;  // made without a matrix: it draws at 1000 pixels an em and measures in ems
  std::optional<DesignVector> design;
  RasterMode mode;
  FauxHandler* fauxHandler;
  uint32_t syntheticStyles;  // of the font's flags

  bool operator==(const InstanceKey&) const = default;
};

class FontInstanceCache final : public KJCacheBlock {
 public:
  explicit FontInstanceCache(const InstanceKey& key);  // for GetFontInst
  ~FontInstanceCache() override;

  const InstanceKey& Key() const { return key_; }
  const RasterParameters& Raster() const { return raster_; }
  // Whether the instance's font has changed or was deleted. Only glyph maps that were handed out
  // before may still be used.
  bool IsDetached() const { return !key_.font; }
  void Detach() noexcept;

  // The metrics in ems if the instance is a default one, otherwise in pixels, with the hinted
  // horizontal advance.
  GlyphMetrics GetGlyphMetrics(uint32_t glyph, Direction direction) {
    if (const auto known = metrics_[size_t(direction)].Find(glyph)) return *known;
    return AddGlyphMetrics(glyph, direction);
  }
  FixedBox GetGlyphBounds(uint32_t glyph, Direction direction);
  // To be called when a faux handler's measures of a glyph have changed.
  void ForgetGlyphAdvance(uint32_t glyph, Direction direction);

  // The image of the glyph for an origin at `x`. The map lives as long as the instance.
  const KJGlyphMap* MakeGlyphMap(uint32_t glyph, Fixed x, NibbleOrder order) {
    const int phase = raster_.ComputePhase(x);
    if (const KJGlyphMap* known = maps_[size_t(order)].Find(MapIndex(glyph, phase))) return known;
    return AddGlyphMap(glyph, phase, order);
  }

  // A system face has no outlines. With `allowOutlineless` the outlines of its pixels are used
  // instead.
  void GetGlyphOutline(uint32_t glyph, bool hinted, bool allowOutlineless, GlyphOutline& outline);

  // For a glyph of a rearranged font: its component, and how far it is moved, in ems.
  const RearrangedComponent& ComponentOf(uint32_t glyph) const;
  FixedPoint ComponentOffset(uint32_t glyph, Direction direction);

 private:
  struct PreparedGlyph;
  // Peculiarities of some TrueType fonts, known by their names.
  struct Quirks {
    Fixed verticalOriginShift = 0;
    bool emptyNotdef = false;
    bool verticalAdvanceIsEm = false;
    bool shiftsTallGlyphs = false;
    bool lacksVerticalAdvances = false;
  };

  // glyph_preparation.cpp
  uint32_t CheckGlyph(uint32_t glyph) const;
  PreparedGlyph PrepareGlyph(uint32_t glyph, const FixedMatrix& matrix);
  FixedPoint ComponentCentering(uint32_t glyph, Direction direction);
  Locked<FontInstanceCache> DefaultInstance();

  // glyph_metrics.cpp
  static Quirks QuirksOf(KJFontDict& font);
  GlyphMetrics AddGlyphMetrics(uint32_t glyph, Direction direction);
  GlyphMetrics MeasureInEms(uint32_t glyph, Direction direction);
  GlyphMetrics MeasureComponent(uint32_t glyph, Direction direction);
  GlyphMetrics MeasureVertical(uint32_t glyph, PreparedGlyph& prepared);
  GlyphMetrics MeasureInPixels(uint32_t glyph, Direction direction);
  FixedBox BoundsInEms(uint32_t glyph, Direction direction);
  Fixed DefaultVerticalOrigin();
  Fixed VerticalCentering(Fixed horizontalAdvance, Fixed verticalAdvance);

  // glyph_maps.cpp
  size_t MapIndex(uint32_t glyph, int phase) const {
    return size_t{glyph} * raster_.phaseCount + phase;
  }
  const KJGlyphMap* AddGlyphMap(uint32_t glyph, int phase, NibbleOrder order);
  KJGlyphMap* NewGlyphMap(int64_t left, int64_t top, size_t rowBytes, size_t rows);
  Fixed StemWidth(const PreparedGlyph& prepared) const;

  InstanceKey key_;
  RasterParameters raster_;
  Ref<FauxHandler> fauxHandler_;
  // The source of the glyphs: one of these three.
  Ref<FontProgram> program_;
  Ref<SystemFace> systemFace_;
  Ref<RearrangedComponents> rearranged_;
  Quirks quirks_;
  EastAsianWidths eastAsianWidths_;
  std::optional<Fixed> defaultVerticalOrigin_;

  std::array<SparseArray<std::optional<GlyphMetrics>>, 2> metrics_;  // by Direction
  std::array<SparseArray<std::optional<FixedBox>>, 2> bounds_;
  std::array<SparseArray<const KJGlyphMap*>, 2> maps_;  // by NibbleOrder
  Vector<Vector<uint32_t>> arena_;                      // blocks that maps are cut from
};

// Answers the font, refreshed if that is due. Throws StatusError (BadFont) for null, for an
// unusable font, and while the engine isn't running.
inline KJFontDict& UsableFont(KJFontDict* font) {
  if (!Live(font) || !font->IsUsable()) throw StatusError(Status::BadFont);
  return *font;
}

// Copies a design vector. Nothing for null, and for a font without axes.
std::optional<DesignVector> CopyDesignVector(const KJFontDict& font, const Fixed* design);

// The instance of a usable font. Without a matrix it is the font's default instance; `design` (a
// value for each axis) may be null too. Throws StatusError (Refused) when the font can't be loaded.
Locked<FontInstanceCache> GetFontInst(KJFontDict& font, const FixedMatrix* matrix = nullptr,
                                      const Fixed* design = nullptr,
                                      RasterMode mode = RasterMode::BiLevel);

// Releases a lock that was yielded to a host. A detached instance is deleted with its last lock.
void ReleaseFontInst(FontInstanceCache* instance) noexcept;

// The Purge... functions delete instances, but only detach those that are locked.
void PurgeFontInstancesOfFont(const KJFontDict& font) noexcept;
void PurgeFauxFontInstances(const FauxHandler& handler) noexcept;
// Purges the instances that were made with a matrix. Answers how many were locked.
size_t PurgeScaledFontInstances() noexcept;

// Registers the observer that purges instances when fonts or raster settings change.
void InitFontInstanceCaches();

// The box around a transformed box.
FixedBox TransformBox(const FixedBox& box, const FixedMatrix& matrix);

}  // namespace kerjet
