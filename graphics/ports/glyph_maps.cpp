/*
 * Gathers the glyph bitmaps of a list of text runs from their font servers and draws them into
 * masks or images. Collect walks the runs with a pen that each run moves on, and CollectRun asks
 * the server of one run for its maps. The glyphs point into memory of the servers, so a lock for
 * each answered run is kept until the object is destroyed. The bounds, the tests and the
 * conversions all work on the glyphs gathered so far.
 */
#include "glyph_maps.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "text_runs.h"

namespace olm {

GlyphMaps::~GlyphMaps() {
  for (const Lock& lock : locks_) lock.run->server->ReleaseGlyphMaps(lock.token, lock.run);
}

namespace {

// Font servers have 16-bit pixel coordinates. Returns the offset to subtract from all coordinates when a text begins
// beyond that range, else 0.
int FindOffset(float start) {
  constexpr float kFarthest = 32000, kHopeless = 100000;
  if (std::abs(start) <= kFarthest) return 0;
  // What remains of a start up to 100000 is exactly 32000 with its sign: 50000 gives the offset
  // 18000, and -50000 gives -18000. Farther starts are cut off first, which keeps the conversion
  // to int in range.
  return static_cast<int>(std::clamp(start, -kHopeless, kHopeless) -
                          std::copysign(kFarthest, start));
}

// Subtracts an offset from all coordinates of a request. False when the clip then exceeds 16 bits.
bool CountFrom(int x, int y, GlyphRequest& request) {
  const Rect16 clip = MovedRect(request.clip, -x, -y);
  // A clip pushed against the end of the 16-bit range changes its size, which is how the overflow
  // is noticed.
  if (clip.right - clip.left != request.clip.right - request.clip.left ||
      clip.bottom - clip.top != request.clip.bottom - request.clip.top)
    return false;
  request.clip = clip;
  request.matrix.tx -= static_cast<float>(x);
  request.matrix.ty -= static_cast<float>(y);
  // The device's corner moves along with the matrix and the clip, so all three stay in the same
  // coordinates.
  request.deviceLeft -= x;
  request.deviceTop -= y;
  return true;
}

}  // namespace

// Returns false as soon as one run can't be had as bitmaps. Glyphs of earlier runs and the moved
// pen stay as they are then.
bool GlyphMaps::Collect(const OLMTextRun* runs, const GlyphRequest& request, FloatPoint& pen) {
  for (const OLMTextRun* run = runs; run; run = run->next) {
    const FloatPoint origin = ToFloat({run->originX, run->originY});
    if (run->flags & OLMRunAbsolute) {
      pen = request.matrix.TransformPoint(origin);
    } else if (run->flags & OLMRunRelative) {
      const FloatPoint way = request.matrix.TransformDistance(origin);
      pen = {pen.x + way.x, pen.y + way.y};
    }
    if (!std::isfinite(pen.x) || !std::isfinite(pen.y)) return false;
    // The server is asked for the end of a run only if somebody uses it: a next run that starts
    // from the pen, or for the last run the caller. An absolute run sets the pen anew.
    const bool needsEnd = run->next ? !(run->next->flags & OLMRunAbsolute)
                                    : (request.options & OLMGlyphsAdvance) != 0;
    GlyphRequest own = request;
    own.options &= ~uint32_t{OLMGlyphsAdvance};
    if (needsEnd) own.options |= OLMGlyphsAdvance;
    if (!CollectRun(*run, own, pen)) return false;
  }
  return true;
}

bool GlyphMaps::CollectRun(const OLMTextRun& run, GlyphRequest request, FloatPoint& pen) {
  // Runs with positions of their own aren't shifted, as the pen doesn't tell where their glyphs
  // lie.
  const bool usesPen = !HavePositions(run.flags);
  const int fromX = usesPen ? FindOffset(pen.x) : 0, fromY = usesPen ? FindOffset(pen.y) : 0;
  if (!CountFrom(fromX, fromY, request)) return false;
  const auto offsetX = static_cast<float>(fromX), offsetY = static_cast<float>(fromY);
  const OLMFixedPoint start = ToFixed({pen.x - offsetX, pen.y - offsetY});

  const OLMFontServer& server = ServerOf(run);
  const OLMMatrix matrix = ToRecord(request.matrix);
  const OLMDeviceRect clip = {request.clip.left, request.clip.top, request.clip.right,
                              request.clip.bottom};
  // Room for the lock is made before the server hands anything out. The later push_back then can't
  // fail for lack of memory and leave maps that nobody releases.
  locks_.reserve(locks_.size() + 1);

  std::array<OLMPlacedGlyphMap, 64> few;
  Vector<OLMPlacedGlyphMap> many;
  std::span<OLMPlacedGlyphMap> room = few;
  OLMMatrix remainder = ToRecord({});
  int32_t count = 0;
  void* token = nullptr;
  OLMFixedPoint origin;
  // Count and origin are both input and output, so they are set afresh for each try. A second try
  // would otherwise start from what the first one left in them.
  const auto ask = [&] {
    count = static_cast<int32_t>(room.size());
    origin = start;
    return server.GetGlyphMaps(&token, &run, &matrix, &clip, &count, room.data(), &origin,
                               request.options, request.gridSize, request.deviceLeft,
                               request.deviceTop, &remainder);
  };
  const auto formatOf = [](uint8_t status) { return status & ~OLMGlyphMapsReduced; };
  uint8_t status = ask();
  // Up to 64 glyphs fit on the stack. For more, the server answers with the number it needs, say
  // 200, and is asked once more with that much room; if it still isn't enough, the switch below
  // throws.
  if (formatOf(status) == OLMGlyphMapsNeedRoom && count > 0) {
    many.resize(static_cast<size_t>(count));
    room = many;
    status = ask();
  }

  GlyphKind kind;
  switch (formatOf(status)) {
    case OLMGlyphMaps1Bit:
      kind = GlyphKind::Bits;
      break;
    case OLMGlyphMaps4Bit:
      kind = GlyphKind::Gray4;
      break;
    case OLMGlyphMaps8Bit:
      kind = GlyphKind::Gray8;
      break;
    case OLMGlyphMaps32Bit:
      kind = GlyphKind::Color32;
      break;
    case OLMGlyphMapsUseOutlines:
      return false;
    case OLMGlyphMapsNeedRoom:
      throw CZEVError(ZEVErrorUnknown);
    default:
      throw HVNException("the font of a text can't be drawn");
  }
  // From here on the destructor releases the maps, also when the check of the count throws.
  locks_.push_back({token, &run});
  if (count < 0 || count > std::ssize(room))
    throw OLMInternalException("the font server answered with a wrong count of glyphs");
  if (status & OLMGlyphMapsReduced) {
    isReduced_ = true;
    remainder_ = {remainder.a, remainder.b, remainder.c, remainder.d, remainder.tx, remainder.ty};
    // Reduced glyphs keep the server's coordinates, and the remaining matrix takes them to the
    // device. So the offset goes into its translation here, not into the glyph positions as in the
    // other branch.
    remainder_.tx += offsetX;
    remainder_.ty += offsetY;
    Add(kind, room.first(static_cast<size_t>(count)), 0, 0);
  } else {
    Add(kind, room.first(static_cast<size_t>(count)), fromX, fromY);
  }
  // The server counted from the shifted origin; adding the offset brings the pen back to device
  // coordinates for the next run.
  pen = ToFloat(origin);
  pen = {pen.x + offsetX, pen.y + offsetY};
  return true;
}

void GlyphMaps::Add(GlyphKind kind, std::span<const OLMPlacedGlyphMap> maps, int fromX, int fromY) {
  if (glyphs_.empty()) glyphs_.reserve(maps.size());
  for (const auto& [ownX, ownY, map] : maps) {
    // A glyph without a map, such as one with nothing to draw, is passed over.
    if (!map) continue;
    const int wideX = ownX + fromX, wideY = ownY + fromY;
    const auto x = static_cast<int16_t>(wideX), y = static_cast<int16_t>(wideY);
    if (x != wideX || y != wideY) continue;  // it lies beside the clip
    // The pixels follow directly after the map's header, hence `map + 1`. They aren't copied.
    const PlacedGlyph glyph{kind,          x,         y,
                            map->rowBytes, map->rows, reinterpret_cast<const uint8_t*>(map + 1)};
    const Rect16 bounds = ToRect16(glyph.Bounds());
    if (bounds.IsEmpty()) continue;
    // The first glyph sets the bounds instead of joining them, so the initial value has no
    // influence.
    bounds_ = glyphs_.empty() ? bounds : UnionRect(bounds_, bounds);
    glyphs_.push_back(glyph);
  }
}

Rect16 GlyphMaps::Reach() const {
  if (!isReduced_) return bounds_;
  // The bounds are in reduced coordinates here, so they are transformed and rounded outward, with
  // one more pixel on each side.
  const Rect32 touched = RoundOutward(remainder_.TransformRectBounds(RectCast<float>(bounds_)));
  return ToRect16({touched.left - 1, touched.top - 1, touched.right + 1, touched.bottom + 1});
}

bool GlyphMaps::AreAll(GlyphKind kind) const {
  return std::ranges::all_of(glyphs_, [&](const PlacedGlyph& glyph) { return glyph.kind == kind; });
}

// True only if some glyph has ink and none of it lies outside the rectangle; text without ink
// gives false. Boxes may stick out as long as their pixels there are blank. A glyph whose box is
// inside needs no look once ink has been found.
bool GlyphMaps::AreWithin(const Rect16& rect) const {
  bool coversAny = false;
  Vector<uint8_t> pixels;
  for (const PlacedGlyph& glyph : glyphs_) {
    const Rect16 box = ToRect16(glyph.Bounds());
    const bool isWithin = Contains(rect, box);
    // Row by row: the first one that has ink mostly tells enough.
    pixels.resize(static_cast<size_t>(box.right - box.left));
    for (int16_t y = box.top; y < box.bottom && !(isWithin && coversAny); ++y) {
      // The buffer serves for one row after another, and ink left from the row before would count
      // again.
      std::ranges::fill(pixels, 0);
      AddGlyph(glyph, {{.bitsPerPixel = 8},
                       {box.left, y, box.right, static_cast<int16_t>(y + 1)},
                       pixels.data(),
                       pixels.size()});
      for (int x = box.left; x < box.right; ++x) {
        if (pixels[static_cast<size_t>(x - box.left)] == 0) continue;
        if (x < rect.left || x >= rect.right || y < rect.top || y >= rect.bottom) return false;
        coversAny = true;
      }
    }
  }
  return coversAny;
}

RunRef GlyphMaps::ToBitmapRun(const Rect16& area) const {
  RunRef run = NewBitmapRun(area);
  const BitmapRows rows = GetBitmapRows(*run);
  // The bits are written in place, although the accessor gives them as const: the run was made
  // just above and nobody else has it yet.
  const PixelRows mask{{.bitsPerPixel = 1}, area, const_cast<uint8_t*>(rows.bits), rows.rowBytes};
  for (const PlacedGlyph& glyph : glyphs_) AddGlyph(glyph, mask);
  return run;
}

Ref<ImageObj> GlyphMaps::ToCoverage(const Rect16& area) const {
  return ToImage(ColorSpace::DeviceGray(), area);
}

Ref<ImageObj> GlyphMaps::ToColors(const Rect16& area) const {
  return ToImage(ColorSpace::NewBase(ColorFamily::RGB, true, true), area);
}

Ref<ImageObj> GlyphMaps::ToImage(const Ref<ColorSpace>& space, const Rect16& area) const {
  const int bytes = space->NumComponents();
  const auto image = New<ImageObj>(
      space, ImageLayout{.bounds = RectCast<int32_t>(area),
                         .bitsPerPixel = 8 * bytes,
                         .rowBytes = static_cast<uint32_t>((area.right - area.left) * bytes)});
  // Glyphs are added to what is there, so the image must start at zero.
  image->InitBuffer(0);
  const PixelRows mask = image->Rows();
  for (const PlacedGlyph& glyph : glyphs_) AddGlyph(glyph, mask);
  return image;
}

}  // namespace olm
