#include "group_device.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "alpha_tables.h"
#include "context_surface.h"
#include "device_manager.h"
#include "pixel_transfer.h"
#include "raster_pipeline.h"
#include "row_compositor.h"
#include "row_painter.h"
#include "wide_vectors.h"

namespace olm {
namespace {

// The backdrop of a group inside `parent`: the parent's pixels. If the parent is a knockout group,
// it is the parent's initial backdrop instead, without what has been painted since.
PixelRows BackdropRows(RasDev& parent) {
  PixelRows rows = parent.Pipeline().Rows();
  if (uint8_t* pixels = parent.backdrop.Pixels()) rows.base = pixels;
  return rows;
}

// Calls visit(x, y, count) for stretches that fit into planes.
template <typename Visit>
void ForStretches(const Rect16& area, Visit visit) {
  for (int y = area.top; y < area.bottom; ++y)
    for (int x = area.left; x < area.right; x += PixelPlanes::kWidth)
      visit(x, y, std::min(area.right - x, PixelPlanes::kWidth));
}

// Copies the colours of pixels into those of a group, with an alpha of 0. Returns nothing for
// formats that must be unpacked into planes.
std::optional<RowCompositor> ColorCopier(const PixelFormat& from, const PixelFormat& to) {
  if (!RowCompositor::Knows(from) || !RowCompositor::Knows(to)) return std::nullopt;
  PixelLayout source = PixelLayout::Of(from), target = PixelLayout::Of(to);
  source.alpha = target.alpha = -1;
  RowCompositor copier(target, to.components, MixRule::OverOpaque);
  copier.SetSource(source);
  return copier;
}

void CopyBackdropColors(RasDev& parent, RasDev& group, const Rect16& area) {
  const PixelRows from = BackdropRows(parent);
  const PixelRows& to = group.Pipeline().Rows();
  if (const auto copier = ColorCopier(from.format, to.format)) {
    copier->Paint({.to = to.Pixel(area.left, area.top),
                   .from = from.Pixel(area.left, area.top),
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
    group.Pipeline().Codec().Write(to.Row(y), x - to.bounds.left, count, planes, nullptr, {});
  });
}

void ClearRows(uint8_t* start, size_t bytes, size_t rowBytes, int rows) {
  if (bytes == rowBytes)
    std::memset(start, 0, bytes * static_cast<size_t>(rows));
  else
    for (; rows > 0; --rows, start += rowBytes) std::memset(start, 0, bytes);
}

void ClearPixels(const PixelRows& rows, const Rect16& area) {
  ClearRows(rows.Pixel(area.left, area.top),
            static_cast<size_t>(area.right - area.left) * rows.format.bitsPerPixel / 8,
            rows.rowBytes, area.bottom - area.top);
}

// Copies pixels into a block with the same row layout.
void CopyPixels(const PixelRows& rows, const Rect16& area, uint8_t* block) {
  const size_t bytes = static_cast<size_t>(area.right - area.left) * rows.format.bitsPerPixel / 8;
  for (int y = area.top; y < area.bottom; ++y) {
    const uint8_t* from = rows.Pixel(area.left, y);
    std::memcpy(block + (from - rows.base), from, bytes);
  }
}

size_t BackdropAlphaRowBytes(const RasDev& group) {
  return static_cast<size_t>(group.Bounds().right - group.Bounds().left);
}
uint8_t* BackdropAlphaAt(RasDev& group, int x, int y) {
  return group.backdrop.alpha.get() +
         static_cast<size_t>(y - group.Bounds().top) * BackdropAlphaRowBytes(group) +
         (x - group.Bounds().left);
}

void TakeAlpha(const uint8_t* pixels, int shift, uint8_t* to, int count) {
  for (int i = 0; i < count; ++i) {
    uint32_t pixel;
    std::memcpy(&pixel, pixels + 4 * i, 4);
    to[i] = static_cast<uint8_t>(pixel >> shift);
  }
}
void UniteAlpha(const uint8_t* below, uint8_t* to, int count) {
  for (int i = 0; i < count; ++i) to[i] = UnionAlpha(to[i], below[i]);
}

// The parent's own alpha together with that of what lies below the parent.
void CopyBackdropAlpha(RasDev& parent, RasDev& group, const Rect16& area) {
  const PixelRows from = BackdropRows(parent);
  const PixelLayout layout = PixelLayout::Of(from.format);
  const int width = area.right - area.left;
  uint8_t* to = BackdropAlphaAt(group, area.left, area.top);
  for (int y = area.top; y < area.bottom; ++y, to += BackdropAlphaRowBytes(group)) {
    const uint8_t* own = from.Pixel(area.left, y);
    if (layout.bytes == 4)
      InWideVectors<TakeAlpha>(own, 8 * layout.alpha, to, width);
    else
      for (int i = 0; i < width; ++i) to[i] = own[i * layout.bytes + layout.alpha];
    if (const uint8_t* below = parent.BackdropAlpha(area.left, y))
      InWideVectors<UniteAlpha>(below, to, width);
  }
}

// Whether any is neither 0 nor 255.
bool ArePartial(const uint8_t* alphas, int count) {
  uint8_t partial = 0;
  for (int i = 0; i < count; ++i) partial |= static_cast<uint8_t>(alphas[i] + 1);
  return partial & 0xFE;
}

// The order of the colour bytes in a page of four bytes per pixel, compared with that in a group.
enum class PageOrder : uint8_t { Same, Reversed, AlphaLast, Other };

PageOrder OrderOf(const PixelLayout& page, const PixelLayout& group) {
  if (page.bytes != 4) return PageOrder::Other;
  const auto has = [&](int first, int step) {
    return page.component[0] == first && page.component[1] == first + step &&
           page.component[2] == first + 2 * step;
  };
  return has(group.component[0], 1)        ? PageOrder::Same
         : has(3 - group.component[0], -1) ? PageOrder::Reversed
         : has(group.component[0] - 1, 1)  ? PageOrder::AlphaLast
                                           : PageOrder::Other;
}

// Replaces the pixels of a page by those that a group has painted. The group's pixels have an alpha and three
// components.
template <PageOrder kOrder>
void MergeWords(uint8_t* page, const uint8_t* group, int count) {
  constexpr int kAlphaShift = kOrder == PageOrder::Same ? 0 : 24;
  for (int i = 0; i < count; ++i) {
    uint32_t own, old;
    std::memcpy(&own, group + 4 * i, 4);
    std::memcpy(&old, page + 4 * i, 4);
    if (kOrder == PageOrder::Reversed) own = __builtin_bswap32(own);
    if (kOrder == PageOrder::AlphaLast) own = own >> 8 | own << 24;
    const uint32_t alpha = own >> kAlphaShift & 255;
    const uint32_t both = UnionAlpha(alpha, old >> kAlphaShift & 255);
    own = (own & ~(255u << kAlphaShift)) | both << kAlphaShift;
    own = alpha ? own : old;
    std::memcpy(page + 4 * i, &own, 4);
  }
}
void MergePixels(uint8_t* page, const PixelLayout& to, const uint8_t* group,
                 const PixelLayout& from, int components, int count) {
  for (; count > 0; --count, page += to.bytes, group += from.bytes) {
    const uint8_t alpha = group[from.alpha];
    if (alpha == 0) continue;
    for (int c = 0; c < components; ++c) page[to.component[c]] = group[from.component[c]];
    page[to.alpha] = UnionAlpha(alpha, page[to.alpha]);
  }
}

void MixRows(const uint8_t* from, uint8_t* to, uint8_t alpha, int count) {
  for (int i = 0; i < count; ++i) to[i] = MixAlpha(from[i], to[i], alpha);
}

void MakeOpaqueWords(uint8_t* pixels, int shift, int count) {
  const uint32_t alpha = 255u << shift;
  for (int i = 0; i < count; ++i) {
    uint32_t pixel;
    std::memcpy(&pixel, pixels + 4 * i, 4);
    if (pixel & alpha) pixel |= alpha;
    std::memcpy(pixels + 4 * i, &pixel, 4);
  }
}

// Whether pixels hold each level of their components, so that nothing is dithered.
bool HoldsAllLevels(const PixelFormat& format) {
  return !format.palette && format.bitsPerPixel >= 8 * format.components;
}

// A finished group as the colour that its parent is painted with. The backdrop's share is removed
// from the group's pixels just before they are painted: so both they and the parent's pixels are
// still in the processor's cache.
//
// With the blend mode Normal, the backdrop's share isn't removed if the parent is opaque, or takes the group's pixels
// as they are: it would only be mixed in again.
class GroupPaintServer : public RasterPaintServer {
 public:
  GroupPaintServer(RasDev& group, const GammaTable* gamma, bool isNormal)
      : RasterPaintServer(nullptr),
        group_(&group),
        gamma_(gamma),
        isNormal_(isNormal),
        rows_(group.Pipeline().Rows()),
        layout_(PixelLayout::Of(rows_.format)) {}

  const Ref<ColorSpace>& GetColorSpace() const override { return group_->Image()->GetColorSpace(); }

  void Prepare(Rect16& device, const FloatMatrix&, const FloatMatrix&, PaintContext& context,
               bool) override {
    IntersectRect(device, rows_.bounds, device);
    context.usesAlpha = context.usesTransparency = true;
    if (group_->Group().isolated) return;
    const PixelFormat& below = group_->Parent()->Pipeline().Rows().format;
    parentLayout_ = PixelLayout::Of(below);
    keepsBackdrop_ = isNormal_ && !below.hasAlpha && HoldsAllLevels(below);
    canMerge_ = isNormal_ && below.hasAlpha && !below.inverted;
    copier_ = ColorCopier(below, rows_.format);
    order_ = OrderOf(parentLayout_, layout_);
  }

  bool PaintDirect(const DirectTarget& target) override {
    if (group_->Group().isolated) return PaintFromPixels(target, rows_, 0, 0);
    if (canMerge_ && (target.alpha == 255 || target.onOpaqueBackdrop)) return Merge(target), true;
    if (!PixelTransfer::Knows(target.rows.format, rows_.format)) return false;
    constexpr size_t kStripBytes = 0x8000;
    const int height = static_cast<int>(kStripBytes / rows_.rowBytes) + 1;
    DirectTarget strip = target;
    for (int top = target.band.top; top < target.band.bottom; top += height) {
      strip.band.top = static_cast<int16_t>(top);
      strip.band.bottom = static_cast<int16_t>(std::min(top + height, +target.band.bottom));
      RemoveBackdrop(strip.band);
      PaintFromPixels(strip, rows_, 0, 0);
    }
    return true;
  }

  void PaintRow(const RowRequest& request, RowResult& result) override {
    const auto bound = [](int value) { return static_cast<int16_t>(value); };
    RemoveBackdrop({bound(request.x), bound(request.y), bound(request.x + request.width),
                    bound(request.y + 1)});
    result.SetPixels(rows_.Pixel(request.x, request.y), layout_);
  }

 private:
  void RemoveBackdrop(const Rect16& part);
  void MakeOpaque(const Rect16& part) const;
  void Merge(const DirectTarget& target) const;
  void MergeRow(uint8_t* page, const uint8_t* group, int count) const;
  void RemoveFromWords(const PixelRows& below, const Rect16& area) const;

  Ref<RasDev> group_;
  const GammaTable* gamma_;
  bool isNormal_, keepsBackdrop_ = false, canMerge_ = false;
  PixelRows rows_;
  PixelLayout layout_, parentLayout_;
  std::optional<RowCompositor> copier_;  // from the parent's pixels
  PageOrder order_ = PageOrder::Other;
};

void GroupPaintServer::RemoveBackdrop(const Rect16& part) {
  if (group_->Group().isolated) return;
  RasDev& parent = *group_->Parent();
  const PixelRows below = BackdropRows(parent);
  Rect16 area;  // a window may have moved since the group began
  if (!IntersectRect(part, below.bounds, area)) return;
  // If the display has changed its colours since the group began, the backdrop's share stays in the
  // group.
  if (below.format.components != rows_.format.components) return;
  if (keepsBackdrop_) return MakeOpaque(area);
  if (copier_ && layout_.bytes == 4 && !gamma_) return RemoveFromWords(below, area);
  const PixelCodec& codec = group_->Pipeline().Codec();
  ForStretches(area, [&](int x, int y, int count) {
    const int column = x - rows_.bounds.left;
    PixelPlanes own, backdrop;
    codec.Read(rows_.Row(y), column, count, own);
    if (!InWideVectors<ArePartial>(own.alpha, count)) return;
    parent.Pipeline().Codec().Read(below.Row(y), x - below.bounds.left, count, backdrop);
    olm::RemoveBackdrop(own, backdrop, group_->BackdropAlpha(x, y), gamma_, rows_.format.components,
                        count);
    codec.Write(rows_.Row(y), column, count, own, nullptr, {});
  });
}

// Makes all painted pixels opaque.
void GroupPaintServer::MakeOpaque(const Rect16& part) const {
  const int width = part.right - part.left;
  for (int y = part.top; y < part.bottom; ++y) {
    uint8_t* pixels = rows_.Pixel(part.left, y);
    if (layout_.bytes == 4) {
      InWideVectors<MakeOpaqueWords>(pixels, 8 * layout_.alpha, width);
      continue;
    }
    for (int x = 0; x < width; ++x) {
      uint8_t& alpha = pixels[x * layout_.bytes + layout_.alpha];
      alpha = alpha ? 255 : 0;
    }
  }
}

// Replaces the pixels of a parent with an alpha by the group's.
void GroupPaintServer::Merge(const DirectTarget& target) const {
  Rect16 part;
  if (!IntersectRect(target.band, target.run.bounds, part)) return;
  Vector<uint8_t> merged;
  SpanRows spans(target.run, part.top);
  for (int y = part.top; y < part.bottom; ++y) {
    for (const RunSpan& span : spans.Next()) {
      const int start = std::max(span.start, part.left);
      const int count = std::min(span.end, part.right) - start;
      if (count <= 0) continue;
      uint8_t* page = target.rows.Pixel(start, y);
      const uint8_t* group = rows_.Pixel(start, y);
      if (target.alpha == 255) {
        MergeRow(page, group, count);
        continue;
      }
      const int bytes = count * parentLayout_.bytes;
      merged.assign(page, page + bytes);
      MergeRow(merged.data(), group, count);
      InWideVectors<MixRows>(merged.data(), page, target.alpha, bytes);
    }
  }
}

void GroupPaintServer::MergeRow(uint8_t* page, const uint8_t* group, int count) const {
  const bool isOfWords = layout_.bytes == 4 && layout_.alpha == 0;
  switch (isOfWords ? order_ : PageOrder::Other) {
    case PageOrder::Same:
      return InWideVectors<MergeWords<PageOrder::Same>>(page, group, count);
    case PageOrder::Reversed:
      return InWideVectors<MergeWords<PageOrder::Reversed>>(page, group, count);
    case PageOrder::AlphaLast:
      return InWideVectors<MergeWords<PageOrder::AlphaLast>>(page, group, count);
    case PageOrder::Other:
      MergePixels(page, parentLayout_, group, layout_, rows_.format.components, count);
  }
}

// A fast path for the usual group, of three components: its pixels needn't be unpacked into planes.
void GroupPaintServer::RemoveFromWords(const PixelRows& below, const Rect16& area) const {
  constexpr int kStretch = 64;
  const int width = area.right - area.left;
  for (int y = area.top; y < area.bottom; ++y) {
    uint8_t* own = rows_.Pixel(area.left, y);
    const uint8_t* alpha = group_->BackdropAlpha(area.left, y);
    if (order_ == PageOrder::Same || order_ == PageOrder::Reversed) {
      RemoveBackdropFromWords(own, below.Pixel(area.left, y), alpha, order_ == PageOrder::Reversed,
                              width);
      continue;
    }
    uint8_t backdrop[4 * kStretch] = {};
    for (int x = 0; x < width; x += kStretch) {
      const int count = std::min(width - x, kStretch);
      copier_->Paint({.to = backdrop, .from = below.Pixel(area.left + x, y), .count = count});
      RemoveBackdropFromWords(own + 4 * x, backdrop, alpha ? alpha + x : nullptr, false, count);
    }
  }
}

// The memory of an ended group, if the free list has a buffer that fits.
zev::TZEVSharedBuffer TakeKept(size_t size) {
  RasDevManager* manager = RasDevManager::Get();
  return manager ? manager->groupPixels.Take(size) : zev::TZEVSharedBuffer();
}

}  // namespace

Ref<RasDev> NewGroupDevice(RasDev& parent, const Rect16& area, const Ref<ColorSpace>& space,
                           bool isolated, bool knockout) {
  const GroupFlags& outer = parent.Group();
  const GroupFlags flags{.isolated = isolated || (outer.knockout && outer.isolated),
                         .knockout = knockout,
                         .keepsShape = knockout || outer.knockout || outer.keepsShape};
  const Ref<ColorSpace>& deviceSpace = parent.Image()->GetColorSpace();
  // A group that is isolated only because of its parent keeps the parent's colour space.
  const bool takesSpace = isolated && space && deviceSpace->GetFamily() != ColorFamily::Separation;
  const Ref<ColorSpace> colors = (takesSpace ? space : deviceSpace)->WithAlpha(true);
  const ImageLayout layout{.bounds = RectCast<int32_t>(area),
                           .bitsPerPixel = 8 * (colors->NumComponents() + flags.keepsShape)};
  const size_t rowBytes =
      (static_cast<size_t>((area.right - area.left) * layout.bitsPerPixel) + 31) / 32 * 4;
  zev::TZEVSharedBuffer kept = TakeKept(rowBytes * static_cast<size_t>(area.bottom - area.top));
  const auto image =
      kept.data() ? New<ImageObj>(colors, layout, std::move(kept)) : New<ImageObj>(colors, layout);
  auto group = New<RasDev>(Ref<RasDev>(&parent), image, flags);
  group->BeginUnready();
  if (flags.isolated) return group;
  if (knockout) {
    group->backdrop.pixels = TakeKept(image->PixelBytes());
    if (!group->backdrop.Pixels())
      group->backdrop.pixels = zev::TZEVSharedBuffer(image->PixelBytes());
  }

  const bool isOnOpaque =
      !parent.HasAlpha() || (!parent.Group().isolated && !parent.HasBackdropAlpha());
  ByteBlock& alpha = group->backdrop.alpha;
  const size_t pixelCount =
      static_cast<size_t>(area.right - area.left) * static_cast<size_t>(area.bottom - area.top);
  if (!isOnOpaque) alpha = NewByteBlock(pixelCount);
  // Pixels of the parent that aren't ready yet are empty.
  const bool canWait = isOnOpaque || !Contains(parent.Ready(), area);
  if (canWait && !parent.Surface()) return group;

  const PixelAccess access(parent, area, PageUse::Mixes);
  group->MakeReady(area);
  // Without backdrop alpha, faster code paths apply.
  if (alpha && InWideVectors<AreOpaque>(alpha.get(), pixelCount)) alpha.reset();
  return group;
}

// Initialises a little more than `area`, in one rectangle: the next shape often lies beside this
// one.
void RasDev::StartPixels(const Rect16& area) {
  constexpr int kColumns = 64, kRows = 16;
  const auto bound = [](int value) { return static_cast<int16_t>(value); };
  Rect16 wanted{bound(area.left & -kColumns), bound(area.top & -kRows),
                bound((area.right + kColumns - 1) & -kColumns),
                bound((area.bottom + kRows - 1) & -kRows)};
  if (!IntersectRect(wanted, bounds_, wanted)) return;
  const Rect16 old = ready_;
  if (!old.IsEmpty()) wanted = UnionRect(wanted, old);

  const PixelRows& rows = pipeline_->Rows();
  const auto takeBackdrop = [&](const Rect16& part) {
    parent_->MakeReady(part);
    Rect16 shown;  // other pixels may have come into the parent's place
    if (!IntersectRect(part, parent_->Pipeline().Rows().bounds, shown) || shown != part) {
      ClearPixels(rows, part);
      if (HasBackdropAlpha())
        ClearRows(BackdropAlphaAt(*this, part.left, part.top),
                  static_cast<size_t>(part.right - part.left), BackdropAlphaRowBytes(*this),
                  part.bottom - part.top);
    }
    if (shown.IsEmpty()) return;
    CopyBackdropColors(*parent_, *this, shown);
    if (HasBackdropAlpha()) CopyBackdropAlpha(*parent_, *this, shown);
  };
  const auto start = [&](const Rect16& part) {
    if (part.IsEmpty()) return;
    if (group_.isolated) return ClearPixels(rows, part);
    takeBackdrop(part);
    if (uint8_t* pixels = backdrop.Pixels()) CopyPixels(rows, part, pixels);
  };
  if (old.IsEmpty()) {
    start(wanted);
  } else {
    start({wanted.left, wanted.top, wanted.right, old.top});
    start({wanted.left, old.bottom, wanted.right, wanted.bottom});
    start({wanted.left, old.top, old.left, old.bottom});
    start({old.right, old.top, wanted.right, old.bottom});
  }
  ready_ = wanted;
}

IRasterPaint GroupPaint(RasDev& group, const GammaTable* gamma, bool isNormal) {
  return IRasterPaint(Ref<RasterPaintServer>(New<GroupPaintServer>(group, gamma, isNormal)));
}

}  // namespace olm
