#include "raster_gradient.h"

#include <cmath>
#include <limits>

#include "pixel_transfer.h"

namespace olm {
namespace {

RampRange RangeFor(ExtendMode mode, float last) {
  constexpr float kEndless = std::numeric_limits<float>::infinity();
  const bool endsBefore = mode == ExtendMode::None || mode == ExtendMode::After;
  const bool endsAfter = mode == ExtendMode::None || mode == ExtendMode::Before;
  return {.last = last,
          .least = endsBefore ? 0 : -kEndless,
          .most = endsAfter ? std::nextafter(last + 1, 0.0f) : kEndless,
          .period = mode == ExtendMode::Repeat    ? last
                    : mode == ExtendMode::Reflect ? 2 * last
                                                  : 0};
}

// The first place from `i` on whose entry is `wanted`, or is not; or `count`.
int FindPlace(const int32_t* entries, int i, int count, int32_t wanted, bool isWanted) {
  constexpr int kTogether = EntryArea::kMultiple;
  for (; i + kTogether <= count; i += kTogether) {
    int found = 0;
    for (int k = 0; k < kTogether; ++k) found += (entries[i + k] == wanted) == isWanted;
    if (found > 0) break;
  }
  while (i < count && (entries[i] == wanted) != isWanted) ++i;
  return i;
}

}  // namespace

bool RasterGradientPaintServer::AllowsOverPrint() const {
  return !paint_.GetColorSpace() || paint_.GetColorSpace()->GetOPM();
}

void RasterGradientPaintServer::SetUpColors(const PaintContext& context, ChannelMask& channels) {
  if (!paint_.Functions().empty()) {
    BuildColorRamp(t0_, t1_, context, channels);
  } else {
    // The stops are converted and mixed in the output space.
    const Ref<ColorSpace>& space = GetColorSpace();
    const bool linear = paint_.Placement().transfer && space->GetRange().empty();
    const GammaTable* gamma = linear ? context.gamma : nullptr;
    const Ref<FunctionList> functions =
        paint_.Gradient()->BuildFunctions({space, context.port, &channels, gamma});
    ColorRamp ramp(functions->Objects(), *space, t0_, t1_);
    if (gamma) ramp.FromLinearLight(*gamma);
    SetRamp(std::move(ramp));
    if (linear) ForgetColors();  // the port's gamma may change without notice
  }
  range_ = RangeFor(FormulaMode(), static_cast<float>(LastIndex()));
  pageLayout_ = {};
}

void RasterGradientPaintServer::PaintPixels(ShadedRow& row) {
  const EntryArea area{row.x, row.y, row.count, 1, nullptr};
  const auto stride = static_cast<size_t>(area.Stride());
  if (entries_.size() < stride) entries_.resize(stride);
  FindEntries(area.Into(entries_.data()));
  PaintFromRamp(std::span(entries_).first(static_cast<size_t>(row.count)), MayBeOutside(), row);
}

// The ramp in the page's own pixels, where the fill replaces them and is worth it; or null.
const PixelTable* RasterGradientPaintServer::RampOn(const DirectTarget& target) {
  if (target.alpha != 255 || Pixel().hasAlpha) return nullptr;
  const PixelLayout layout = PixelLayout::Of(target.rows.format);
  if (layout.bytes == 0) return nullptr;
  if (!(layout == pageLayout_)) {
    const Rect16& band = target.band;
    const int entries = Ramp().Entries();
    if ((band.right - band.left) * (band.bottom - band.top) < entries ||
        !pageRamp_.Set(target.rows.format, OutputFormat(), Ramp().Pixels().first, entries + 1))
      return nullptr;
    pageLayout_ = layout;
  }
  return &pageRamp_.Table();
}

bool RasterGradientPaintServer::PaintDirect(const DirectTarget& target) {
  constexpr int kTilePixels = 2048;  // which stay in the nearest cache, beside the page's rows
  constexpr size_t kMostBytes = 4;   // of pixels that are painted directly
  const size_t bytes = Pixel().bytes;
  if (!IsPlainRect(target) || bytes > kMostBytes) return false;
  const bool hasHoles = MayBeOutside() && !HasBackground();
  const PixelTable* onPage = RampOn(target);
  if (hasHoles && !onPage) return false;
  const int32_t outside = Ramp().Entries();

  alignas(64) int32_t entries[kTilePixels];
  alignas(64) uint8_t colors[kTilePixels * kMostBytes];
  const PixelRows& page = target.rows;
  const Rect16& band = target.band;
  for (int left = band.left, width; left < band.right; left += width) {
    width = std::min(band.right - left, kTilePixels);
    const int mostRows = kTilePixels / EntryArea::StrideFor(width);
    for (int top = band.top, rows; top < band.bottom; top += rows) {
      rows = std::min(band.bottom - top, mostRows);
      const EntryArea area{left, top, width, rows, entries};
      FindEntries(area);
      if (!onPage) {
        const size_t rowBytes = static_cast<size_t>(width) * bytes;
        Ramp().Pixels().Lookup({entries, area.Stride(), width, rows}, colors, rowBytes);
        const Rect16 tile = ToRect16({left, top, left + width, top + rows});
        if (!TransferPixels(page, {OutputFormat(), tile, colors, rowBytes}, target.run, tile, 0, 0,
                            target.alpha, target.onOpaqueBackdrop))
          return false;  // of the first tile already
        continue;
      }
      uint8_t* pixels = PixelOn(target, left, top);
      if (!hasHoles) {
        onPage->Lookup({entries, area.Stride(), width, rows}, pixels, page.rowBytes);
        continue;
      }
      const int32_t* row = entries;
      for (int y = 0; y < rows; ++y, row += area.Stride(), pixels += page.rowBytes) {
        for (int end = 0; end < width;) {
          const int start = FindPlace(row, end, width, outside, false);
          end = FindPlace(row, start, width, outside, true);
          if (start < end)
            onPage->Lookup({row + start, 0, end - start, 1}, pixels + start * bytes, 0);
        }
      }
    }
  }
  return true;
}

}  // namespace olm
