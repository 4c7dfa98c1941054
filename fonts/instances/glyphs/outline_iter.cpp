/*
 * Turns a run of glyph entries into a stream of segments. NextSegment is a small state machine: it
 * announces a glyph, loads its outline on the following call, hands out one segment per call and
 * then ends the glyph. Outlines are made under a matrix scaled by a power of two, and NextPoint
 * undoes that scale and adds the glyph's origin. The iterators are linked in one list, through
 * which ForgetFont takes a deleted font out of them.
 */
#include "outline_iter.h"

#include "blank_glyphs.h"

namespace kerjet {
namespace {

constinit EngineLocal<LinkedList<KJOutlineIter, &KJOutlineIter::listLinks>> iterators;

}  // namespace

KJOutlineIter::KJOutlineIter(KJFontDict& font, const FixedMatrix* matrix, const Fixed* design,
                             std::span<const KJGlyphEntry> glyphs, const OutlineOptions& options)
    : font_(&font),
      matrix_(matrix ? *matrix : kIdentityMatrix),
      design_(CopyDesignVector(font, design)),
      glyphs_(glyphs.begin(), glyphs.end()),
      options_(options) {
  // Doubling zeros would never reach `lowest`, so the first loop below would not end.
  if (matrix_ == FixedMatrix{}) throw StatusError(Status::Refused);
  const bool fine =
      options.ttPrecision && !options.hinted && font.technology() == Technology::TrueType;
  const Fixed lowest = IntToFixed(fine ? 1024 : 500), highest = IntToFixed(fine ? 2048 : 1024);
  FixedMatrix& m = matrix_;
  // The identity is doubled nine times, to 512, which leaves `exponent_` at 9. A hinted matrix
  // isn't enlarged, because hints depend on the real pixel size.
  for (; !options.hinted && LargestEntry(m) < lowest; ++exponent_)
    m = {2 * m.a, 2 * m.b, 2 * m.c, 2 * m.d};
  for (; LargestEntry(m) > highest; --exponent_) m = {m.a >> 1, m.b >> 1, m.c >> 1, m.d >> 1};
  // Comes after the check that throws: a failed constructor runs no destructor, so nothing would
  // take the iterator out of the list again.
  iterators->PushFront(this);
}

KJOutlineIter::~KJOutlineIter() {
  if (auto* list = iterators.IfMade()) list->Remove(this);
}

void KJOutlineIter::ForgetFont(const KJFontDict& font) noexcept {
  auto* list = iterators.IfMade();
  if (!list) return;
  for (KJOutlineIter& iterator : *list) {
    // Points already loaded are still handed out, since `outline_` is the iterator's own. The next
    // LoadGlyph fails and ends the walk.
    if (iterator.font_ == &font) iterator.font_ = nullptr;
  }
}

bool KJOutlineIter::LoadGlyph() {
  if (!font_) return false;
  Locked<FontInstanceCache> instance;
  try {
    instance = GetFontInst(*font_, &matrix_, design_ ? design_->data() : nullptr, options_.mode);
  } catch (const StatusError&) {
    return false;
  }

  const KJGlyphEntry& entry = glyphs_[nextGlyph_];
  origin_ = {entry.x, entry.y};
  if (options_.mode != RasterMode::BiLevel) {
    const RasterParameters& raster = instance->Raster();
    // With four phases, x = 10.3 becomes 10.425 and is cut to 10; its phase 1 then adds a quarter,
    // which gives 10.25. For x = 10.9 the sum passes 11 and the phase is 0, which gives 11.
    const FixedPoint rounded = origin_ + raster.PhaseRounding();
    const Fixed shift = IntToFixed(raster.PhaseShift(raster.ComputePhase(entry.x)));
    origin_ = {(rounded.x & -kFixedOne) + shift / raster.oversampling, rounded.y & -kFixedOne};
  }

  nextPoint_ = 0;
  try {
    if (IsBlank(entry)) {
      outline_.clear();
    } else {
      instance->GetGlyphOutline(entry.glyph, options_.hinted, options_.allowOutlineless, outline_);
    }
  } catch (const StatusError&) {
    outline_.clear();
  } catch (const platform::DamagedData&) {
    outline_.clear();
  }
  ++nextGlyph_;  // last, so that the walk can go on after std::bad_alloc
  return true;
}

FixedPoint KJOutlineIter::NextPoint() {
  const auto place = [&](int64_t value, Fixed origin) {
    // The shift is done in 64 bits, so that a large coordinate is saturated at the end and doesn't
    // overflow before.
    return SaturateFixed((exponent_ >= 0 ? value >> exponent_ : value << -exponent_) + origin);
  };
  const OutlinePoint& point = outline_[nextPoint_++];
  return {place(point.x, origin_.x), place(point.y, origin_.y)};
}

Segment KJOutlineIter::NextSegment(std::array<FixedPoint, 3>& points) {
  if (state_ == State::BeforeGlyph) {
    if (nextGlyph_ == glyphs_.size()) return Segment::End;
    state_ = State::GlyphAnnounced;
    return Segment::GlyphStart;
  }
  if (state_ == State::GlyphAnnounced) {
    // If this throws for lack of memory, the state stays GlyphAnnounced, and another call tries
    // the same glyph again without a second GlyphStart.
    if (!LoadGlyph()) {
      state_ = State::BeforeGlyph;
      // Skips the remaining glyphs, so that later calls answer End too.
      nextGlyph_ = glyphs_.size();
      return Segment::End;
    }
    state_ = State::InGlyph;
  }
  if (nextPoint_ == outline_.size()) {
    state_ = State::BeforeGlyph;
    return Segment::GlyphEnd;
  }

  using Kind = OutlinePoint::Kind;
  // Read before NextPoint moves on. The first of a curve's three points tells the kind for all of
  // them, and a Close takes up an entry as well.
  const Kind kind = outline_[nextPoint_].kind;
  points[0] = NextPoint();
  if (kind != Kind::Curve)
    return kind == Kind::Move ? Segment::Move : kind == Kind::Line ? Segment::Line : Segment::Close;
  points[1] = NextPoint();
  points[2] = NextPoint();
  return Segment::Curve;
}

KJFloatOutlineIter::KJFloatOutlineIter(KJFontDict& font, const FixedMatrix* matrix,
                                       const Fixed* design, std::span<const KJGlyphEntry> glyphs,
                                       const OutlineOptions& options, Point origin,
                                       Vector<Point> offsets)
    : fixed_(font, matrix, design, glyphs, options),
      origin_(origin),
      firstOffset_(glyphs.size() - offsets.size()),
      offsets_(std::move(offsets)) {}

Segment KJFloatOutlineIter::NextSegment(std::array<Point, 3>& points) {
  std::array<FixedPoint, 3> exact;
  const Segment segment = fixed_.NextSegment(exact);
  const size_t count = PointCount(segment);
  if (count == 0) return segment;
  // Valid only once the glyph is loaded. GlyphStart comes before that, but it has no points and
  // has returned above.
  const size_t glyph = fixed_.GlyphIndex();
  const Point offset = glyph >= firstOffset_ ? offsets_[glyph - firstOffset_] : Point{};
  for (size_t i = 0; i < count; ++i) {
    points[i] = {static_cast<float>(FixedToDouble(exact[i].x) + origin_.x + offset.x),
                 static_cast<float>(FixedToDouble(exact[i].y) + origin_.y + offset.y)};
  }
  return segment;
}

}  // namespace kerjet
