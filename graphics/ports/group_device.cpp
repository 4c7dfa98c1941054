#include "group_device.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "alpha_tables.h"
#include "context_surface.h"
#include "raster_pipeline.h"
#include "row_compositor.h"
#include "wide_vectors.h"

namespace olm {
namespace {

// What a group inside `parent` sees below itself. Inside a knockout group that is not what has been
// painted there, but what that group began with.
PixelRows BackdropRows(RasDev& parent) {
  PixelRows rows = parent.Pipeline().Rows();
  if (!parent.backdrop.pixels.empty()) rows.base = parent.backdrop.pixels.data();
  return rows;
}

// Calls visit(x, y, count) for stretches that fit into planes.
template <typename Visit>
void ForStretches(const Rect16& area, Visit visit) {
  for (int y = area.top; y < area.bottom; ++y)
    for (int x = area.left; x < area.right; x += PixelPlanes::kWidth)
      visit(x, y, std::min(area.right - x, PixelPlanes::kWidth));
}

// Copies the colours of pixels into those of a group, with an alpha of 0. Nothing for formats that
// must be taken apart.
std::optional<RowCompositor> ColorCopier(const PixelFormat& from, const PixelFormat& to) {
  if (!RowCompositor::Knows(from) || !RowCompositor::Knows(to)) return std::nullopt;
  PixelLayout source = PixelLayout::Of(from), target = PixelLayout::Of(to);
  source.alpha = target.alpha = -1;
  RowCompositor copier(target, to.components, MixRule::RoundTwice);
  copier.SetSource(source);
  return copier;
}

uint8_t* PixelAt(const PixelRows& rows, int x, int y) {
  return rows.Row(y) + (x - rows.bounds.left) * (rows.format.bitsPerPixel / 8);
}

void CopyBackdropColors(RasDev& parent, RasDev& group) {
  const PixelRows from = BackdropRows(parent);
  const PixelRows& to = group.Pipeline().Rows();
  const Rect16& area = to.bounds;
  if (const auto copier = ColorCopier(from.format, to.format)) {
    copier->Paint({.to = to.base,
                   .from = PixelAt(from, area.left, area.top),
                   .count = area.right - area.left,
                   .rows = area.bottom - area.top,
                   .toRowBytes = to.rowBytes,
                   .fromRowBytes = from.rowBytes});
    return;
  }
  ForStretches(area, [&](int x, int y, int count) {
    PixelPlanes planes;
    parent.Pipeline().Codec().Read(from.Row(y), x - from.bounds.left, count, planes);
    std::memset(planes.alpha, 0, sizeof planes.alpha);
    std::memset(planes.shape, 0, sizeof planes.shape);
    group.Pipeline().Codec().Write(to.Row(y), x - area.left, count, planes, nullptr, {});
  });
}

// The parent's own alpha together with that of what lies below the parent.
void CopyBackdropAlpha(RasDev& parent, RasDev& group) {
  const bool isOpaque = !parent.Group().isolated && !parent.HasBackdropAlpha();
  if (!parent.HasAlpha() || isOpaque) return;
  const PixelRows from = BackdropRows(parent);
  const PixelLayout layout = PixelLayout::Of(from.format);
  const Rect16& area = group.Bounds();
  const int width = area.right - area.left;
  group.backdrop.alpha.resize(static_cast<size_t>(width) *
                              static_cast<size_t>(area.bottom - area.top));
  uint8_t* to = group.backdrop.alpha.data();
  for (int y = area.top; y < area.bottom; ++y, to += width) {
    const uint8_t* own = PixelAt(from, area.left, y) + layout.alpha;
    const uint8_t* below = parent.BackdropAlpha(area.left, y);
    for (int i = 0; i < width; ++i)
      to[i] = below ? UnionAlpha(own[i * layout.bytes], below[i]) : own[i * layout.bytes];
  }
  // An opaque backdrop has faster roads.
  if (std::ranges::count(group.backdrop.alpha, 255) == std::ssize(group.backdrop.alpha))
    group.backdrop.alpha.clear();
}

// Whether any alpha is neither 0 nor 255.
bool HasPartialAlpha(const uint8_t* pixels, const PixelLayout& layout, int count) {
  unsigned partial = 0;
  for (int i = 0; i < count; ++i) partial |= pixels[i * layout.bytes + layout.alpha] + 1u;
  return partial & 0xFE;
}

// The same for pixels of an alpha and three components.
bool HasPartialAlphaInWords(const uint8_t* pixels, int count) {
  uint32_t partial = 0;
  for (int i = 0; i < count; ++i) {
    uint32_t pixel;
    std::memcpy(&pixel, pixels + 4 * i, 4);
    partial |= pixel + 1;
  }
  return partial & 0xFE;
}

// The usual group, of three components over an opaque page, needn't be taken apart.
void RemoveFromWords(const PixelRows& rows, const PixelRows& below, const RowCompositor& copier,
                     const Rect16& area) {
  constexpr int kStretch = 64;
  uint8_t backdrop[4 * kStretch] = {};
  for (int y = area.top; y < area.bottom; ++y) {
    for (int x = area.left; x < area.right; x += kStretch) {
      const int count = std::min(area.right - x, kStretch);
      uint8_t* own = PixelAt(rows, x, y);
      if (!InWideVectors<HasPartialAlphaInWords>(own, count)) continue;
      copier.Paint({.to = backdrop, .from = PixelAt(below, x, y), .count = count});
      RemoveOpaqueBackdrop(own, backdrop, count);
    }
  }
}

}  // namespace

Ref<RasDev> NewGroupDevice(RasDev& parent, const Rect16& area, const Ref<ColorSpace>& space,
                           bool isolated, bool knockout) {
  const GroupFlags& outer = parent.Group();
  const GroupFlags flags{.isolated = isolated || (outer.knockout && outer.isolated),
                         .knockout = knockout,
                         .keepsShape = knockout || outer.knockout || outer.keepsShape};
  const Ref<ColorSpace>& deviceSpace = parent.Image()->GetColorSpace();
  const bool takesSpace =
      flags.isolated && space && deviceSpace->GetFamily() != ColorFamily::Separation;
  const Ref<ColorSpace> colors = (takesSpace ? space : deviceSpace)->WithAlpha(true);
  const auto image = New<ImageObj>(
      colors, ImageLayout{.bounds = RectCast<int32_t>(area),
                          .bitsPerPixel = 8 * (colors->NumComponents() + flags.keepsShape)});
  if (flags.isolated) image->InitBuffer(0);
  auto group = New<RasDev>(Ref<RasDev>(&parent), image, flags);
  if (flags.isolated) return group;

  const PixelAccess access(parent, area, PageUse::Mixes);
  CopyBackdropColors(parent, *group);
  CopyBackdropAlpha(parent, *group);
  if (knockout) {
    const uint8_t* pixels = group->Pipeline().Rows().base;
    group->backdrop.pixels.assign(pixels, pixels + image->PixelBytes());
  }
  return group;
}

void RemoveGroupBackdrop(RasDev& group, const GammaTable* gamma) {
  if (group.Group().isolated) return;
  RasDev& parent = *group.Parent();
  const PixelAccess access(parent, group.Bounds(), PageUse::Mixes);
  const PixelRows below = BackdropRows(parent);
  const PixelRows& rows = group.Pipeline().Rows();
  const PixelCodec& codec = group.Pipeline().Codec();
  const PixelLayout layout = PixelLayout::Of(rows.format);
  Rect16 area;  // a window may have moved since the group began
  IntersectRect(rows.bounds, below.bounds, area);
  if (const auto copier = ColorCopier(below.format, rows.format);
      copier && layout.bytes == 4 && !gamma && !group.HasBackdropAlpha())
    return RemoveFromWords(rows, below, *copier, area);
  ForStretches(area, [&](int x, int y, int count) {
    const int column = x - rows.bounds.left;
    if (!HasPartialAlpha(PixelAt(rows, x, y), layout, count)) return;
    PixelPlanes own, backdrop;
    codec.Read(rows.Row(y), column, count, own);
    parent.Pipeline().Codec().Read(below.Row(y), x - below.bounds.left, count, backdrop);
    RemoveBackdrop(own, backdrop, group.BackdropAlpha(x, y), gamma, rows.format.components, count);
    codec.Write(rows.Row(y), column, count, own, nullptr, {});
  });
}

}  // namespace olm
