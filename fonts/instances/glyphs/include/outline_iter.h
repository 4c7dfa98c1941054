// Walks the outlines of a run of glyphs, one glyph in memory at a time. A glyph without a usable
// outline gives only its start and its end.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "font_instance_cache.h"
#include "linked_list.h"

namespace kerjet {

enum class Segment : int32_t {
  End = KJSegmentEnd,
  GlyphStart = KJSegmentGlyphStart,
  Move = KJSegmentMove,
  Line = KJSegmentLine,
  Curve = KJSegmentCurve,
  Close = KJSegmentClose,
  GlyphEnd = KJSegmentGlyphEnd,
};

constexpr size_t PointCount(Segment segment) {
  return segment == Segment::Curve ? 3 : segment == Segment::Move || segment == Segment::Line;
}

struct OutlineOptions {
  bool hinted = false;            // the matrix leads to pixels
  bool allowOutlineless = false;  // a system face gives the outlines of its pixels
  bool ttPrecision = false;       // unhinted TrueType glyphs are scaled from a grid twice as fine
  // In an anti-aliased mode glyphs stand where their maps would: on phases and whole rows.
  RasterMode mode = RasterMode::BiLevel;
};

class KJOutlineIter : public Allocated {
 public:
  // `matrix` (the identity) and `design` may be null. Throws StatusError (Refused) for a matrix of
  // zeros.
  KJOutlineIter(KJFontDict& font, const FixedMatrix* matrix, const Fixed* design,
                std::span<const KJGlyphEntry> glyphs, const OutlineOptions& options = {});
  KJOutlineIter(const KJOutlineIter&) = delete;
  ~KJOutlineIter();

  // Move and Line set the first point, Curve all three. The walk ends early when the font can't be
  // loaded or has been deleted; lack of memory throws.
  Segment NextSegment(std::array<FixedPoint, 3>& points);
  size_t GlyphIndex() const { return nextGlyph_ - 1; }  // of the last point

  static void ForgetFont(const KJFontDict& font) noexcept;  // in all iterators

  ListLinks<KJOutlineIter> listLinks;

 private:
  enum class State { BeforeGlyph, GlyphAnnounced, InGlyph };

  bool LoadGlyph();
  FixedPoint NextPoint();

  KJFontDict* font_;  // null once it is deleted
  // The caller's matrix times 2 to the power of `exponent_`, which brings it into the range where
  // the scaler is precise.
  FixedMatrix matrix_;
  int exponent_ = 0;
  std::optional<DesignVector> design_;
  Vector<KJGlyphEntry> glyphs_;
  OutlineOptions options_;

  State state_ = State::BeforeGlyph;
  size_t nextGlyph_ = 0;
  FixedPoint origin_{};
  GlyphOutline outline_;
  size_t nextPoint_ = 0;
};

// A KJOutlineIter with results in floats, for positions beyond the range of 16.16 numbers.
class KJFloatOutlineIter : public Allocated {
 public:
  struct Point {
    float x, y;
  };

  // `origin` is added to all points, and `offsets` to those of the run's last offsets.size()
  // glyphs.
  KJFloatOutlineIter(KJFontDict& font, const FixedMatrix* matrix, const Fixed* design,
                     std::span<const KJGlyphEntry> glyphs, const OutlineOptions& options,
                     Point origin, Vector<Point> offsets);

  Segment NextSegment(std::array<Point, 3>& points);

 private:
  KJOutlineIter fixed_;
  Point origin_;
  size_t firstOffset_;
  Vector<Point> offsets_;
};

}  // namespace kerjet
