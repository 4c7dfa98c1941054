#include "glyph_maps.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "text_runs.h"

namespace olm {

GlyphMaps::~GlyphMaps() {
  for (const Lock& lock : locks_) lock.run->server->ReleaseGlyphMaps(lock.token, lock.run);
}

bool GlyphMaps::Collect(const OLMTextRun* runs, const GlyphRequest& request, FloatPoint& pen) {
  constexpr float kFarthest = 32000;
  for (const OLMTextRun* run = runs; run; run = run->next) {
    const FloatPoint origin = ToFloat({run->originX, run->originY});
    if (run->flags & OLMRunAbsolute) {
      pen = request.matrix.TransformPoint(origin);
    } else if (run->flags & OLMRunRelative) {
      const FloatPoint way = request.matrix.TransformDistance(origin);
      pen = {pen.x + way.x, pen.y + way.y};
    }
    if (!(std::abs(pen.x) <= kFarthest && std::abs(pen.y) <= kFarthest)) return false;
    OLMFixedPoint position = ToFixed(pen);
    if (!CollectRun(*run, request, position)) return false;
    pen = ToFloat(position);
  }
  return true;
}

bool GlyphMaps::CollectRun(const OLMTextRun& run, const GlyphRequest& request,
                           OLMFixedPoint& origin) {
  const OLMFontServer& server = ServerOf(run);
  const OLMMatrix matrix = ToRecord(request.matrix);
  const OLMDeviceRect clip = {request.clip.left, request.clip.top, request.clip.right,
                              request.clip.bottom};
  const uint32_t options = request.options | (run.next ? OLMGlyphsAdvance : 0);
  const OLMFixedPoint start = origin;
  locks_.reserve(locks_.size() + 1);

  std::array<OLMPlacedGlyphMap, 64> few;
  Vector<OLMPlacedGlyphMap> many;
  std::span<OLMPlacedGlyphMap> room = few;
  OLMMatrix remainder = ToRecord({});
  int32_t count = 0;
  void* token = nullptr;
  const auto ask = [&] {
    count = static_cast<int32_t>(room.size());
    origin = start;
    return server.GetGlyphMaps(&token, &run, &matrix, &clip, &count, room.data(), &origin, options,
                               request.gridSize, request.deviceLeft, request.deviceTop, &remainder);
  };
  const auto formatOf = [](uint8_t status) { return status & ~OLMGlyphMapsReduced; };
  uint8_t status = ask();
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
  locks_.push_back({token, &run});
  if (count < 0 || count > std::ssize(room))
    throw OLMInternalException("the font server answered with a wrong count of glyphs");
  if (status & OLMGlyphMapsReduced) {
    isReduced_ = true;
    remainder_ = {remainder.a, remainder.b, remainder.c, remainder.d, remainder.tx, remainder.ty};
  }
  Add(kind, room.first(static_cast<size_t>(count)));
  return true;
}

void GlyphMaps::Add(GlyphKind kind, std::span<const OLMPlacedGlyphMap> maps) {
  if (glyphs_.empty()) glyphs_.reserve(maps.size());
  for (const auto& [x, y, map] : maps) {
    if (!map) continue;
    const PlacedGlyph glyph{kind,          x,         y,
                            map->rowBytes, map->rows, reinterpret_cast<const uint8_t*>(map + 1)};
    const Rect16 bounds = ToRect16(glyph.Bounds());
    if (bounds.IsEmpty()) continue;
    bounds_ = glyphs_.empty() ? bounds : UnionRect(bounds_, bounds);
    glyphs_.push_back(glyph);
  }
}

Rect16 GlyphMaps::Reach() const {
  if (!isReduced_) return bounds_;
  const Rect32 touched = RoundOutward(remainder_.TransformRectBounds(RectCast<float>(bounds_)));
  return ToRect16({touched.left - 1, touched.top - 1, touched.right + 1, touched.bottom + 1});
}

bool GlyphMaps::AreAll(GlyphKind kind) const {
  return std::ranges::all_of(glyphs_, [&](const PlacedGlyph& glyph) { return glyph.kind == kind; });
}

bool GlyphMaps::AreWithin(const Rect16& rect) const {
  if (AreAll(GlyphKind::Bits)) return !glyphs_.empty() && Contains(rect, bounds_);
  bool coversAny = false;
  Vector<uint8_t> pixels;
  for (const PlacedGlyph& glyph : glyphs_) {
    const Rect16 box = ToRect16(glyph.Bounds());
    if (coversAny && Contains(rect, box)) continue;
    const int width = box.right - box.left, height = box.bottom - box.top;
    pixels.assign(static_cast<size_t>(width) * static_cast<size_t>(height), 0);
    const PixelRows mask{{.bitsPerPixel = 8}, box, pixels.data(), static_cast<size_t>(width)};
    AddGlyph(glyph, mask);
    for (int y = box.top; y < box.bottom; ++y) {
      for (int x = box.left; x < box.right; ++x) {
        if (mask.Row(y)[x - box.left] == 0) continue;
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
  image->InitBuffer(0);
  const PixelRows mask = image->Rows();
  for (const PlacedGlyph& glyph : glyphs_) AddGlyph(glyph, mask);
  return image;
}

}  // namespace olm
