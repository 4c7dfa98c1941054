#include "group_device.h"

#include <algorithm>
#include <cstring>

#include "alpha_tables.h"
#include "raster_pipeline.h"
#include "row_compositor.h"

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

// Into pixels that are all zeros.
void CopyBackdropColors(RasDev& parent, RasDev& group) {
  const PixelRows from = BackdropRows(parent);
  const PixelRows& to = group.Pipeline().Rows();
  const Rect16& area = to.bounds;
  if (RowCompositor::Knows(from.format) && RowCompositor::Knows(to.format)) {
    PixelLayout source = PixelLayout::Of(from.format), target = PixelLayout::Of(to.format);
    source.alpha = -1;
    target.spare = std::exchange(target.alpha, -1);
    RowCompositor copier(target, to.format.components, MixRule::RoundTwice);
    copier.SetSource(source);
    copier.Paint({.to = to.base,
                  .from = from.Row(area.top) + (area.left - from.bounds.left) * source.bytes,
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
    const uint8_t* own = from.Row(y) + (area.left - from.bounds.left) * layout.bytes + layout.alpha;
    const uint8_t* below = parent.BackdropAlpha(area.left, y);
    for (int i = 0; i < width; ++i)
      to[i] = below ? UnionAlpha(own[i * layout.bytes], below[i]) : own[i * layout.bytes];
  }
  // An opaque backdrop has faster roads.
  if (std::ranges::count(group.backdrop.alpha, 255) == std::ssize(group.backdrop.alpha))
    group.backdrop.alpha.clear();
}

bool HasPartialAlpha(const uint8_t* pixels, const PixelLayout& layout, int count) {
  uint8_t partial = 0;
  const auto look = [&](int stride) {
    for (int i = 0; i < count; ++i)
      partial |= static_cast<uint8_t>(pixels[i * stride + layout.alpha] + 1) >> 1;
  };
  layout.bytes == 4 ? look(4) : look(layout.bytes);
  return partial;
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
  image->InitBuffer(0);
  auto group = New<RasDev>(Ref<RasDev>(&parent), image, flags);
  if (flags.isolated) return group;

  const PixelAccess access(parent, area, true);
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
  const PixelAccess access(parent, group.Bounds(), true);
  const PixelRows below = BackdropRows(parent);
  const PixelRows& rows = group.Pipeline().Rows();
  const PixelCodec& codec = group.Pipeline().Codec();
  const PixelLayout layout = PixelLayout::Of(rows.format);
  Rect16 area;  // a window may have moved since the group began
  IntersectRect(rows.bounds, below.bounds, area);
  ForStretches(area, [&](int x, int y, int count) {
    const int column = x - rows.bounds.left;
    if (!HasPartialAlpha(rows.Row(y) + column * layout.bytes, layout, count)) return;
    PixelPlanes own, backdrop;
    codec.Read(rows.Row(y), column, count, own);
    parent.Pipeline().Codec().Read(below.Row(y), x - below.bounds.left, count, backdrop);
    RemoveBackdrop(own, backdrop, group.BackdropAlpha(x, y), gamma, rows.format.components, count);
    codec.Write(rows.Row(y), column, count, own, nullptr, {});
  });
}

}  // namespace olm
