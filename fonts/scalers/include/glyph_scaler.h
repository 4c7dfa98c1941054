// Scales, hints and scan-converts the glyphs of one TrueType, CFF, Type 1 or CID-keyed font, by way
// of FreeType. Any call may throw std::bad_alloc, and rendering as GlyphBitmap::Reset does; the
// scaler is usable afterwards.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "byte_view.h"
#include "engine_memory.h"
#include "fixed_point.h"
#include "glyph_components.h"
#include "glyph_outline.h"

struct FT_FaceRec_;
struct FT_SizeRec_;

namespace kerjet {

enum class Hinting {
  None,
  BiLevel,  // in both directions
  Grey,     // TrueType glyphs keep their horizontal shape
};

// A glyph and how it is wanted. Font y is negated before the matrix applies, so that a positive d
// draws upright on a device whose y points down.
struct GlyphJob {
  uint32_t glyph = 0;  // its index; its CID in a CID-keyed font that has no sfnt around it
  FixedMatrix matrix = kIdentityMatrix;  // from ems to the pixels whose grid the hints fit
  int gridFactor = 1;                    // results are this many times larger than that
  // Rotated glyphs and those above 400 pixels an em are never hinted.
  Hinting hinting = Hinting::None;
  std::span<const Fixed> weights = {};  // of the masters; empty for the font's default
};

// The charstrings of a Type 1 font, decrypted, in place of those in its file.
class CharstringSource : public Allocated {
 public:
  virtual ~CharstringSource() = default;
  // Empty for a glyph that the font lacks.
  virtual std::span<const uint8_t> CharstringOf(uint32_t glyph) const = 0;
  virtual uint32_t GlyphOfStandardCode(uint32_t code) const = 0;  // a part of an accented letter
};

class GlyphScaler {
 public:
  // `program` and `charstrings`, which may be null, must outlive the scaler. The scaler first reads
  // them when a glyph is asked for.
  GlyphScaler(platform::ByteView program, uint32_t indexInCollection,
              const CharstringSource* charstrings = nullptr);
  GlyphScaler(const GlyphScaler&) = delete;
  ~GlyphScaler();

  // False for a font that can't be opened, or has no outlines.
  bool CanScale();

  // The functions below answer the glyph's advance, or nothing when the font or the glyph is
  // damaged.
  std::optional<FixedPoint> GetAdvance(const GlyphJob& job);
  std::optional<FixedPoint> GetGlyphJobOutline(const GlyphJob& job, GlyphOutline& outline);
  // A glyph without ink has no rows.
  std::optional<FixedPoint> RenderGlyphJob(const GlyphJob& job, GlyphBitmap& bitmap);

 private:
  // FreeType's state for one size, which for TrueType fonts is costly to make.
  struct ScalerContext {
    int32_t width, height;  // of an em in 64ths of a pixel
    Hinting hinting;
    FT_SizeRec_* size;
  };
  struct Mapping;

  bool OpenFace();
  bool LoadOutline(uint32_t glyph, Hinting hinting);
  bool SelectContext(int32_t width, int32_t height, Hinting hinting);
  void SetScalerWeightVector(std::span<const Fixed> weights);
  std::optional<Mapping> Load(const GlyphJob& job);
  bool LoadHinted(const GlyphJob& job, double width, double height);
  double StretchToSize(double width, Hinting hinting) const;

  // The callbacks by which FreeType gets charstrings. The first one that it asks for is the glyph's
  // own, any further one is that of a part of an accented letter.
  struct CharstringAccess;

  platform::ByteView program_;
  uint32_t indexInCollection_;
  std::unique_ptr<CharstringAccess> charstrings_;
  FT_FaceRec_* face_ = nullptr;
  // Whether the font has a 'prep' program, which may turn dropout control on or off.
  bool decidesOnDropouts_ = false;
  bool hasWholeSizes_ = false;  // hinted glyphs have the width of the nearest whole size
  uint64_t faceEra_ = 0;        // `face_` is valid while this equals ScalerEra()
  bool unreadable_ = false;
  Vector<ScalerContext> contexts_;  // the latest used comes first
  Vector<Fixed> weights_;
  HashMap<size_t, GlyphParts> knownParts_;  // composite_glyph.h
};

}  // namespace kerjet
