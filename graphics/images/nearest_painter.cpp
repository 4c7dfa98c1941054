/*
 * Paints nearest samples onto device rows in two ways. For an upright image a column depends only
 * on x and a row only on y, so both are located once for the whole band, and the pixels are then
 * picked and composited in blocks of rows. For a slanted image each row is first narrowed to the
 * pixels that both axes hold, then read along a line or pixel by pixel. Either way, pixels that
 * simply replace the device's skip the RowCompositor and go straight to the target.
 */
#include "nearest_painter.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "column_picker.h"
#include "row_compositor.h"
#include "wide_vectors.h"

namespace olm {
namespace {

// Cuts off what lies beyond the image.
void Trim(Rect16& band, const SampleAxis& columns, const SampleAxis& rows) {
  while (!band.IsEmpty() && !columns.Holds(band.left, 0)) ++band.left;
  while (!band.IsEmpty() && !columns.Holds(band.right - 1, 0)) --band.right;
  while (!band.IsEmpty() && !rows.Holds(0, band.top)) ++band.top;
  while (!band.IsEmpty() && !rows.Holds(0, band.bottom - 1)) --band.bottom;
}

}  // namespace

void PaintUpright(const DirectTarget& target, const SampleGrid& grid, const PixelLayout& layout,
                  const SampleAxis& columns, const SampleAxis& rows, bool extends,
                  const CoverageBand* coverage) {
  Rect16 band = target.band;
  if (!extends) Trim(band, columns, rows);
  // A width of 0 would make rowBytes 0, by which the block size is divided below.
  if (band.IsEmpty()) return;

  const int width = band.right - band.left, height = band.bottom - band.top;
  Vector<int32_t> places(static_cast<size_t>(width + height));
  const std::span<int32_t> columnPlaces(places.data(), static_cast<size_t>(width)),
      rowPlaces = std::span(places).subspan(columnPlaces.size());
  // Down the image, rows are what columns are across it.
  SampleAxis down = rows;
  // LocateNearest gets row 0 and steps by perColumn from the origin. So the device's y goes in as
  // x, and the step down the image must stand in perColumn.
  down.perColumn = rows.perRow;
  InWideVectors<LocateNearest>(columns, 0, band.left, width, columnPlaces.data());
  InWideVectors<LocateNearest>(down, 0, band.top, height, rowPlaces.data());
  const ColumnPicker picker(grid, layout.bytes, columnPlaces);

  const PixelRows& to = target.rows;
  const PixelLayout device = PixelLayout::Of(to.format);
  uint8_t* first = to.Row(band.top) + (band.left - to.bounds.left) * device.bytes;
  if (!coverage && layout == device && layout.alpha < 0 && layout.bytes != 3 && target.alpha == 255)
    return picker.Read(rowPlaces, first, to.rowBytes);

  PixelLayout source = layout;
  // The compositor must step by the size of the picker's pixels, which need not be that of the
  // image's.
  source.bytes = picker.PixelBytes();
  RowCompositor compositor(device, to.format.components, RuleFor(device, target.onOpaqueBackdrop));
  compositor.SetSource(source);
  const uint8_t* const covers = coverage ? coverage->bytes : nullptr;
  // Without coverage this stays 0, so that the pointer passed for later blocks stays null.
  const size_t coverageRowBytes = covers ? coverage->rowBytes : 0;
  // Blocks that stay in the processor's nearest cache.
  constexpr int kBlockBytes = 16384;
  const int rowBytes = width * source.bytes;
  // Whole rows, at least one: 100 pixels of 4 bytes give 16384 / 400 = 40 rows a block, while 5000
  // pixels would give 0, which is raised to 1.
  const int most = std::clamp(kBlockBytes / rowBytes, 1, height);
  const std::unique_ptr<void, void (*)(void*)> buffer(
      Allocate(static_cast<size_t>(most * rowBytes)), Free);
  auto* pixels = static_cast<uint8_t*>(buffer.get());
  for (int y = 0; y < height; y += most) {
    const int count = std::min(most, height - y);
    picker.Read(rowPlaces.subspan(static_cast<size_t>(y), static_cast<size_t>(count)), pixels,
                static_cast<size_t>(rowBytes));
    compositor.Paint({.to = first + static_cast<size_t>(y) * to.rowBytes,
                      .from = pixels,
                      .coverage = covers + static_cast<size_t>(y) * coverageRowBytes,
                      .alpha = target.alpha,
                      .count = width,
                      .rows = count,
                      .toRowBytes = to.rowBytes,
                      .fromRowBytes = static_cast<size_t>(rowBytes),
                      .coverageRowBytes = coverageRowBytes});
  }
}

void PaintSlanted(const DirectTarget& target, const SampleGrid& grid, const PixelLayout& layout,
                  const SampleAxis& columns, const SampleAxis& rows) {
  const Rect16& band = target.band;
  const PixelRows& to = target.rows;
  const PixelLayout device = PixelLayout::Of(to.format);
  RowCompositor compositor(device, to.format.components, RuleFor(device, target.onOpaqueBackdrop));
  compositor.SetSource(layout);
  // The device keeps its spare bytes.
  const bool isCopy =
      layout == device && layout.alpha < 0 && layout.spare < 0 && target.alpha == 255;
  Vector<uint8_t> buffer(isCopy ? 0 : static_cast<size_t>((band.right - band.left) * layout.bytes));

  for (int y = band.top; y < band.bottom; ++y) {
    int x = band.left, end = band.right;
    NarrowToHeld(columns, y, x, end);
    // Starts from what the columns left, so that the pixels from x to end lie in the image on both
    // axes, as FindLine requires.
    NarrowToHeld(rows, y, x, end);
    if (x >= end) continue;
    uint8_t* const pixels = to.Row(y) + (x - to.bounds.left) * device.bytes;
    uint8_t* const read = isCopy ? pixels : buffer.data();
    SampleLine line;
    if (FindLine(columns, rows, y, x, end - x, line)) {
      ReadStoredLine(grid, layout.bytes, line, end - x, read);
    } else {
      // For a single pixel, or where a line's steps are too long or would lead outside once
      // rounded. Each position is computed afresh and clamped, so errors of the step don't add up.
      const SamplePositions across(columns, y), down(rows, y);
      for (int i = 0; x + i < end; ++i)
        std::memcpy(read + i * layout.bytes,
                    grid.Row(down.At(x + i) >> SamplePositions::kFractionBits) +
                        (across.At(x + i) >> SamplePositions::kFractionBits) * layout.bytes,
                    static_cast<size_t>(layout.bytes));
    }
    if (!isCopy)
      compositor.Paint({.to = pixels, .from = read, .alpha = target.alpha, .count = end - x});
  }
}

}  // namespace olm
