#include "raster_gradient.h"

#include <cmath>
#include <limits>

#include "pixel_transfer.h"
#include "row_compositor.h"
#include "run_row_index.h"

namespace olm {
namespace {

constexpr int kTilePixels = 2048;  // that fit the L1 cache, beside the page's rows
constexpr size_t kMostBytes = 4;   // of pixels that are painted directly
constexpr int32_t kNowhere = -1;   // no entry

// Half of an end's entry lies beyond it, and reaches the pixel whose corner is the end, but not the next.
RampRange RangeFor(ExtendMode mode, float last, double step, double inside) {
  constexpr double kEndless = std::numeric_limits<double>::infinity();
  const double beyond = std::clamp(0.5, 2 * kInsideX * step, 15 * step / 16);
  const bool endsBefore = mode == ExtendMode::None || mode == ExtendMode::After;
  const bool endsAfter = mode == ExtendMode::None || mode == ExtendMode::Before;
  return {.last = last,
          .least = endsBefore ? inside - beyond : -kEndless,
          .most = endsAfter ? last + inside + beyond : kEndless,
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

// Calls paint(left, top, width, rows) for tiles that go down in columns, until it answers false.
template <typename Paint>
bool ForTiles(const Rect16& band, Paint paint) {
  for (int left = band.left, width; left < band.right; left += width) {
    width = std::min(band.right - left, kTilePixels);
    const int mostRows = kTilePixels / EntryArea::StrideFor(width);
    for (int top = band.top, rows; top < band.bottom; top += rows) {
      rows = std::min(band.bottom - top, mostRows);
      if (!paint(left, top, width, rows)) return false;
    }
  }
  return true;
}

// Paints the pixels of a target that a coverage run covers, from the top down.
class CoveredRows {
 public:
  CoveredRows(const DirectTarget& target, const PixelLayout& source)
      : target_(target),
        layout_(PixelLayout::Of(target.rows.format)),
        compositor_(layout_, target.rows.format.components,
                    RuleFor(layout_, target.onOpaqueBackdrop)),
        rows_(target.index ? target.index->From<RunRowIterator>(target.band.top)
                           : RunRowIterator(target.run, target.band.top)) {
    compositor_.SetSource(source);
  }

  // The columns from `left` to `right` that the next rows cover: the first, and that after the last.
  std::pair<int, int> Reach(int left, int right, int rows) const {
    RunRowIterator next = rows_;
    int first = right, end = left;
    while (rows-- > 0) {
      const std::span<const CoverageEntry> entries = next.Next();
      if (entries.empty()) continue;
      first = std::min<int>(first, entries.front().column);
      end = std::max<int>(end, entries.back().column + 1);
    }
    return {std::max(first, left), std::min(end, right)};
  }

  void Skip(int rows) {
    while (rows-- > 0) rows_.Next();
  }
  // Pixels with the entry `outside` stay as they are.
  void Paint(const PixelRows& colors, const EntryArea& area, int32_t outside) {
    const Rect16& tile = colors.bounds;
    const auto bytes = static_cast<size_t>(colors.format.bitsPerPixel / 8);
    for (int y = tile.top; y < tile.bottom; ++y) {
      const std::span<const CoverageEntry> entries = rows_.Next();
      if (entries.empty()) continue;
      const int start = std::max<int>(tile.left, entries.front().column);
      const int end = std::min<int>(tile.right, entries.back().column + 1);
      if (start >= end) continue;
      if (entries.data() != spread_) Spread(entries, start, end);
      if (outside != kNowhere) {
        const int32_t* places = area.entries + (y - area.y) * area.Stride() + (start - area.x);
        for (int i = 0; i < end - start; ++i)
          coverage_[i] = places[i] == outside ? 0 : coverage_[i];
        spread_ = nullptr;
      }
      compositor_.Paint(
          {.to = target_.rows.Row(y) + (start - target_.rows.bounds.left) * layout_.bytes,
           .from = colors.Row(y) + static_cast<size_t>(start - tile.left) * bytes,
           .coverage = coverage_,
           .count = end - start});
    }
  }

 private:
  void Spread(std::span<const CoverageEntry> entries, int start, int end) {
    SpreadCoverage(entries, start, end, coverage_);
    if (target_.alpha != 255)
      MultiplyAlphaRow(coverage_, 1, &target_.alpha, 0, coverage_, end - start);
    spread_ = entries.data();
  }

  const DirectTarget& target_;
  PixelLayout layout_;
  RowCompositor compositor_;
  RunRowIterator rows_;
  const CoverageEntry* spread_ = nullptr;  // rows that are the same are stored once
  uint8_t coverage_[kTilePixels + RowRequest::kSlack];
};

}  // namespace

bool RasterGradientPaintServer::AllowsOverPrint() const {
  return !paint_.GetColorSpace() || paint_.GetColorSpace()->GetOPM();
}

void RasterGradientPaintServer::SetUpColors(const PaintContext& context, ChannelMask& channels) {
  const RampEnds ends = paint_.ExtendedEnds();
  if (!paint_.Functions().empty()) {
    BuildColorRamp(t0_, t1_, ends, context, channels);
  } else {
    // The stops are converted and mixed in the output space.
    const Ref<ColorSpace>& space = GetColorSpace();
    const bool linear = paint_.Placement().transfer && space->GetRange().empty();
    const bool countsAlike = IsAdditive(space->GetFamily()) ==
                             IsAdditive(context.deviceSpace->ProcessSpace()->GetBaseFamily());
    const GammaTable* gamma = linear && countsAlike ? context.gamma : nullptr;
    const Ref<FunctionList> functions =
        paint_.Gradient()->BuildFunctions({space, context.port, &channels, gamma});
    SetRamp(ColorRamp(functions->Objects(), *space, t0_, t1_, ends, gamma));
    if (linear) ForgetColors();  // the port's gamma may change without notice
  }
  pageLayout_ = {};
}

void RasterGradientPaintServer::SetRange(double step, double inside) {
  range_ = RangeFor(FormulaMode(), static_cast<float>(LastIndex()), step, inside);
}

void RasterGradientPaintServer::PaintPixels(ShadedRow& row) {
  const EntryArea area{row.x, row.y, row.count, 1, nullptr};
  const auto stride = static_cast<size_t>(area.Stride());
  if (entries_.size() < stride) entries_.resize(stride);
  FindEntries(area.Into(entries_.data()));
  PaintFromRamp(std::span(entries_).first(static_cast<size_t>(row.count)), MayBeOutside(), row);
}

// The ramp in the page's pixel format. Null when the fill mixes with the page, or is too small to
// be worth the conversion.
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

// Pixels outside the shading stay as they are, unless there is a background.
void RasterGradientPaintServer::PaintOnPage(const EntryArea& area, const PixelTable& ramp,
                                            const DirectTarget& target) const {
  FindEntries(area);
  uint8_t* pixels = PixelOn(target, area.x, area.y);
  const size_t rowBytes = target.rows.rowBytes;
  if (!HasHoles())
    return ramp.Lookup({area.entries, area.Stride(), area.width, area.rows}, pixels, rowBytes);
  const int32_t outside = Ramp().Entries();
  const int32_t* row = area.entries;
  for (int y = 0; y < area.rows; ++y, row += area.Stride(), pixels += rowBytes) {
    for (int end = 0; end < area.width;) {
      const int start = FindPlace(row, end, area.width, outside, false);
      end = FindPlace(row, start, area.width, outside, true);
      if (start < end)
        ramp.Lookup({row + start, 0, end - start, 1}, pixels + start * Pixel().bytes, 0);
    }
  }
}

PixelRows RasterGradientPaintServer::FindColors(const EntryArea& area, uint8_t* place) const {
  const PixelRows pixels = RowsOf(area, place);
  FindEntries(area);
  Ramp().Pixels().Lookup({area.entries, area.Stride(), area.width, area.rows}, place,
                         pixels.rowBytes);
  return pixels;
}

bool RasterGradientPaintServer::PaintDirect(const DirectTarget& target) {
  if (ClipsItself() || Pixel().bytes > kMostBytes || !RowCompositor::Knows(target.rows.format))
    return false;
  if (target.run.kind == RunKind::Coverage) {
    PaintCovered(target);
    return true;
  }
  const Rect16& band = target.band;
  if (!target.run.IsRect() || !Contains(target.run.bounds, band)) return false;
  const PixelTable* onPage = RampOn(target);
  if (!onPage && HasHoles()) return false;

  alignas(64) int32_t entries[kTilePixels];
  alignas(64) uint8_t colors[kTilePixels * kMostBytes];
  return ForTiles(band, [&](int left, int top, int width, int rows) {
    const EntryArea area{left, top, width, rows, entries};
    if (onPage) {
      PaintOnPage(area, *onPage, target);
      return true;
    }
    const Rect16 tile = ToRect16({left, top, left + width, top + rows});
    return TransferPixels(target.rows, FindColors(area, colors), target.run, tile, 0, 0,
                          target.alpha, target.onOpaqueBackdrop);
  });
}

// Paints through a run of coverage.
void RasterGradientPaintServer::PaintCovered(const DirectTarget& target) {
  alignas(64) int32_t entries[kTilePixels];
  alignas(64) uint8_t colors[kTilePixels * kMostBytes];
  const int32_t outside = HasHoles() ? Ramp().Entries() : kNowhere;
  std::optional<CoveredRows> covered;
  ForTiles(target.band, [&](int left, int top, int width, int rows) {
    if (top == target.band.top) covered.emplace(target, Layout());
    const auto [start, end] = covered->Reach(left, left + width, rows);
    const EntryArea area{start, top, std::max(end - start, 0), rows, entries};
    if (area.width == 0)
      covered->Skip(rows);
    else
      covered->Paint(FindColors(area, colors), area, outside);
    return true;
  });
}

}  // namespace olm
