/*
 * Builds the result as tiles arrive. Add moves a layer by whole pixels, splits each row into
 * columns wholly inside the tile and columns at its edges, and writes the inner ones into the
 * result at once. Edge pixels go through SamplesIn to Share, which gathers them in shared_, or in
 * samples_ where tiles overlap; sharedAt_ leads from a pixel to its entry. Their bytes in the
 * result aren't final until Finish writes the means, so Finish must follow the last Add. Tiles
 * that overlap must be added from the bottom up.
 */
#include "tile_layers.h"

#include <immintrin.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace olm {
namespace {

constexpr size_t kShape = 0, kAlpha = 1, kColor = 2;  // in Values

// Colours are premultiplied, so they follow the same rule as alpha. Shape is a union instead: two
// shapes of 0.5 give 0.5 + 0.5 * 0.5 = 0.75.
template <typename Values>
void PaintOver(const Values& above, Values& below) {
  const float left = 1 - above[kAlpha];
  below[kShape] += above[kShape] * (1 - below[kShape]);
  for (size_t i = kAlpha; i < below.size(); ++i) below[i] = above[i] + left * below[i];
}

template <typename Values>
void AddShare(float share, const Values& values, Values& mean) {
  for (size_t i = 0; i < mean.size(); ++i) mean[i] += share * values[i];
}

// Narrows a row to the columns at which `at` + column * `step` lies between two places.
template <typename Columns>
void NarrowTo(double at, double step, double from, double to, Columns& row) {
  const bool isNowhere = from > to || (step == 0 && (at < from || at > to));
  if (isNowhere) row.end = row.first;
  if (step == 0 || row.first == row.end) return;
  const double perStep = 1 / step;
  // A negative step swaps the two bounds, hence the sorting. With at = 0.2, step = 0.25 and a
  // range from 0 to 1 they are -0.8 and 3.2, which gives first = 0 and end = 4.
  const auto [low, high] = std::minmax({(from - at) * perStep, (to - at) * perStep});
  // Clamped before the cast, since a tiny step can give quotients beyond the range of int. `first`
  // is then held to at most `end`, so an empty row has first == end, never a negative length.
  const int end = static_cast<int>(std::clamp<double>(std::floor(high) + 1, row.first, row.end));
  row.first = static_cast<int>(std::clamp<double>(std::ceil(low), row.first, end));
  row.end = end;
}

}  // namespace

TileLayers::TileLayers(const PixelRows& result, const TileGrid& grid, bool isRepeated,
                       TileEdges& edges)
    : result_(result),
      grid_(grid),
      edges_(edges),
      isRepeated_(isRepeated),
      bytes_(result.format.bitsPerPixel / 8),
      colors_(1 + result.format.hasShape),
      perColumn_(grid.PerColumn()),
      perRow_(grid.PerRow()),
      size_(grid.CellSteps()),
      mayOverlap_(size_.across > 1 || size_.down > 1),
      reach_{(std::abs(perColumn_.across) + std::abs(perRow_.across)) / 2,
             (std::abs(perColumn_.down) + std::abs(perRow_.down)) / 2},
      sharedAt_(static_cast<size_t>(result.bounds.right - result.bounds.left) *
                    static_cast<size_t>(result.bounds.bottom - result.bounds.top),
                -1) {
  // Samples sit at the centres of a kSide by kSide grid; with a side of 4, x would be -0.375,
  // -0.125, 0.125 or 0.375. They are kept in steps, so that SamplesIn can compare them with a
  // tile's edges directly.
  for (int i = 0; i < kSamples; ++i) {
    const double x = (i % kSide + 0.5) / kSide - 0.5, y = (i / kSide + 0.5) / kSide - 0.5;
    across_[i] = static_cast<float>(x * perColumn_.across + y * perRow_.across);
    down_[i] = static_cast<float>(x * perColumn_.down + y * perRow_.down);
    inEdges_[i] = edges.PointAt({across_[i], down_[i]});
  }
  // A repeated step is moved by whole pixels, so it may lie half a pixel off.
  constexpr double kMoved = 0.6;
  const Columns whole{result.bounds.left, result.bounds.right};
  for (int y = result.bounds.top; y < result.bounds.bottom; ++y)
    seen_.push_back(isRepeated ? Near(grid.PlaceOf(0.5, y + 0.5), {1, 1}, kMoved, whole) : whole);
}

// Premultiplies the colours, which a pixel stores unmultiplied; Write divides them again. Without
// a shape colors_ is 1, so shape and alpha both come from byte 0.
TileLayers::Values TileLayers::Read(const uint8_t* pixel) const {
  constexpr float kPerLevel = 1.0f / 255;
  Values values{};
  values[kShape] = pixel[0] * kPerLevel;
  values[kAlpha] = pixel[colors_ - 1] * kPerLevel;
  for (int c = colors_; c < bytes_; ++c)
    values[kColor + static_cast<size_t>(c - colors_)] = pixel[c] * kPerLevel * values[kAlpha];
  return values;
}

void TileLayers::AddTo(Sums& sums, const uint8_t* sample) const {
  const uint32_t alpha = sample[colors_ - 1];
  sums[kShape] += sample[0];
  sums[kAlpha] += alpha;
  for (int c = colors_; c < bytes_; ++c)
    sums[kColor + static_cast<size_t>(c - colors_)] += sample[c] * alpha;
}

void TileLayers::Write(const Values& values, uint8_t* pixel) const {
  const auto toByte = [](float value) {
    return static_cast<uint8_t>(std::clamp(value * 255 + 0.5f, 0.0f, 255.0f));
  };
  const float alpha = values[kAlpha];
  pixel[0] = toByte(values[kShape]);
  pixel[colors_ - 1] = toByte(alpha);
  for (int c = colors_; c < bytes_; ++c)
    pixel[c] = alpha > 0 ? toByte(values[kColor + static_cast<size_t>(c - colors_)] / alpha) : 0;
}

// The samples of a pixel that lie in the tile, a bit for each. `place`: of the pixel's centre, in
// steps from the tile's corner.
uint32_t TileLayers::SamplesIn(const TileGrid::Place& place) const {
  // Most pixels lie wholly inside or outside.
  const double depthAcross = std::min(place.across, size_.across - place.across),
               depthDown = std::min(place.down, size_.down - place.down);
  // Depths are distances to the nearest edge, negative outside. No point of the pixel is farther
  // from its centre than reach_, so these tests need no samples.
  if (depthAcross >= reach_.across && depthDown >= reach_.down) return kAllSamples;
  if (depthAcross <= -reach_.across || depthDown <= -reach_.down) return 0;
  // Relative to the pixel's centre, so that a sample lies in exactly one of two tiles that meet.
  const auto four = [](double value) { return _mm_set1_ps(static_cast<float>(value)); };
  const __m128 left = four(-place.across), right = four(size_.across - place.across),
               top = four(-place.down), bottom = four(size_.down - place.down);
  // The upper edge is left out. With a size of 1 and place.across = 0.95 the right edge is at
  // 0.05; the next tile sees place -0.05 and its left edge at 0.05, so a sample just there goes to
  // the next tile alone.
  const auto areWithin = [](__m128 at, __m128 from, __m128 to) {
    return _mm_and_ps(_mm_cmpge_ps(at, from), _mm_cmplt_ps(at, to));
  };
  uint32_t samples = 0;
  for (int i = 0; i < kSamples; i += 4) {
    const __m128 across = _mm_loadu_ps(across_ + i), down = _mm_loadu_ps(down_ + i);
    const __m128 areInside =
        _mm_and_ps(areWithin(across, left, right), areWithin(down, top, bottom));
    samples |= static_cast<uint32_t>(_mm_movemask_ps(areInside)) << i;
  }
  return samples;
}

// Shrinks the cell by reach_ on every side, which leaves the pixels wholly in it. If the cell is
// smaller than a pixel, `from` exceeds `to` and NarrowTo gives an empty row.
TileLayers::Columns TileLayers::Within(const TileGrid::Place& place, Columns row) const {
  NarrowTo(place.across, perColumn_.across, reach_.across, size_.across - reach_.across, row);
  NarrowTo(place.down, perColumn_.down, reach_.down, size_.down - reach_.down, row);
  return row;
}
// 2 * reach_ is the extent of one pixel in steps, so the cell grows by `pixels` of these. With
// 0.5, pixels that touch the cell only in part are included.
TileLayers::Columns TileLayers::Near(const TileGrid::Place& place, const TileGrid::Place& size,
                                     double pixels, Columns row) const {
  const double across = 2 * pixels * reach_.across, down = 2 * pixels * reach_.down;
  NarrowTo(place.across, perColumn_.across, -across, size.across + across, row);
  NarrowTo(place.down, perColumn_.down, -down, size.down + down, row);
  return row;
}

// Whether the layer shows nothing at a pixel, so that its samples needn't be read. A layer that
// serves for several tiles was moved by a part of a pixel, so the neighbours count, too.
bool TileLayers::IsEmptyAt(const PixelRows& layer, int x, int y) const {
  const int beside = isRepeated_ ? 1 : 0;
  const Rect16& bounds = layer.bounds;
  for (int row = std::max(y - beside, +bounds.top); row < std::min(y + beside + 1, +bounds.bottom);
       ++row)
    for (int column = std::max(x - beside, +bounds.left);
         column < std::min(x + beside + 1, +bounds.right); ++column)
      if (*layer.Pixel(column, row) != 0) return false;
  return true;
}

// Paints the tile over those samples of a pixel.
void TileLayers::Share(int x, int y, const TileGrid::Place& place, uint32_t samples) {
  // The first tile to share a pixel gives it a number, which serves for shared_ and samples_
  // alike, as they grow together. Where tiles overlap, every sample starts from what the result
  // holds now, so tiles painted whole before stay beneath.
  int32_t& number = SharedAt(x, y);
  if (number < 0) {
    number = static_cast<int32_t>(shared_.size());
    shared_.push_back({At(result_, x, y), {}});
    if (mayOverlap_) std::ranges::fill(samples_.emplace_back(), Read(At(result_, x, y)));
  }
  const auto at = static_cast<size_t>(number);
  const TileEdges::Point center = edges_.PointAt(place);
  const TileEdges::Part& part = edges_.Around(center);
  Sums sums{};
  for (; samples != 0; samples &= samples - 1) {
    const auto i = static_cast<size_t>(std::countr_zero(samples));
    const uint8_t* sample = part.At({center.x + inEdges_[i].x, center.y + inEdges_[i].y});
    if (*sample == 0) continue;
    if (mayOverlap_)
      PaintOver(Read(sample), samples_[at][i]);
    else
      AddTo(sums, sample);
  }
  for (size_t i = 0; i < sums.size(); ++i) shared_[at].sums[i] += sums[i];
}

// Paints a pixel that lies wholly in a tile, where tiles may overlap.
void TileLayers::PaintWhole(int x, int y, const uint8_t* from) {
  uint8_t* to = At(result_, x, y);
  if (*from == 0) return;
  const Values values = Read(from);
  // Finish rewrites a shared pixel from its samples, so paint put into the result here would be
  // lost.
  if (const int32_t shared = SharedAt(x, y); shared >= 0) {
    for (Values& sample : samples_[static_cast<size_t>(shared)]) PaintOver(values, sample);
  } else if (values[kAlpha] == 1 || *to == 0) {
    std::memcpy(to, from, static_cast<size_t>(bytes_));
  } else {
    Values below = Read(to);
    PaintOver(values, below);
    Write(below, to);
  }
}

void TileLayers::Add(Tile tile, const PixelRows& layer, Tile shown) {
  const TileGrid::Vector2 offset = grid_.OffsetOf(tile.i - shown.i, tile.j - shown.j);
  // Whole pixels can be copied without resampling. An offset of 10.4 becomes 10, which leaves the
  // layer 0.4 of a pixel off the tile's true place.
  const int dx = RoundToInt(offset.x), dy = RoundToInt(offset.y);
  Rect16 area;
  if (!IntersectRect(MovedRect(layer.bounds, dx, dy), result_.bounds, area)) return;
  for (int y = area.top; y < area.bottom; ++y) {
    const Columns& seen = seen_[static_cast<size_t>(y - result_.bounds.top)];
    const int first = std::max<int>(area.left, seen.first),
              end = std::min<int>(area.right, seen.end);
    if (first >= end) continue;
    const auto placeIn = [](const Tile& at, const TileGrid::Place& start) {
      return TileGrid::Place{start.across - at.i, start.down - at.j};
    };
    // The same row measured twice: from the corner of the tile itself, and from that of the tile
    // drawn in the layer, where column x of the result is x - dx.
    const TileGrid::Place place = placeIn(tile, grid_.PlaceOf(0.5, y + 0.5)),
                          inLayer = placeIn(shown, grid_.PlaceOf(0.5 - dx, y - dy + 0.5));
    const Columns near = Near(place, size_, 0.5, {first, end});
    if (near.first == near.end) continue;
    // Pixels on an edge of the layer may be covered in part.
    const Columns within = Within(inLayer, Within(place, near));
    const auto share = [&](int x) {
      const TileGrid::Place here{place.across + x * perColumn_.across,
                                 place.down + x * perColumn_.down};
      if (const uint32_t samples = SamplesIn(here); samples && !IsEmptyAt(layer, x - dx, y - dy))
        Share(x, y, here, samples);
    };
    // If no pixel is wholly inside, within.first == within.end, and this loop and the last one
    // still cover all of `near` between them.
    for (int x = near.first; x < within.first; ++x) share(x);
    if (mayOverlap_)
      for (int x = within.first; x < within.end; ++x) PaintWhole(x, y, At(layer, x - dx, y - dy));
    else
      std::memcpy(At(result_, within.first, y), At(layer, within.first - dx, y - dy),
                  static_cast<size_t>((within.end - within.first) * bytes_));
    for (int x = within.end; x < near.end; ++x) share(x);
  }
}

// Two opaque tiles that cover half the samples each add up to an alpha of 255 * kSamples, which
// gives a mean of 1 and so no seam. Colour sums are divided by 255 once more, because AddTo
// multiplied them by alpha levels.
void TileLayers::Finish() {
  constexpr float kShare = 1.0f / kSamples, kPerLevel = kShare / 255;
  for (size_t i = 0; i < shared_.size(); ++i) {
    Values mean{};
    if (mayOverlap_)
      for (const Values& sample : samples_[i]) AddShare(kShare, sample, mean);
    else
      for (size_t k = 0; k < mean.size(); ++k)
        mean[k] =
            static_cast<float>(shared_[i].sums[k]) * (k < kColor ? kPerLevel : kPerLevel / 255);
    Write(mean, shared_[i].pixel);
  }
  // Must come after the shared pixels are written, since the pixel that it spreads may be one of
  // them.
  if (isRepeated_) FillUnseen();
}

// Fills the pixels that no step shows with the colour of one that is shown, so that an opaque
// pattern is opaque everywhere.
void TileLayers::FillUnseen() {
  const Rect16& bounds = result_.bounds;
  const auto width = static_cast<size_t>(bounds.right - bounds.left),
             bytes = static_cast<size_t>(bytes_);
  const size_t middle = seen_.size() / 2;
  const int y = bounds.top + static_cast<int>(middle);
  const uint8_t* pixel = At(result_, (seen_[middle].first + seen_[middle].end) / 2, y);
  Vector<uint8_t> row;
  for (size_t i = 0; i < width; ++i) row.insert(row.end(), pixel, pixel + bytes);
  for (size_t i = 0; i < seen_.size(); ++i) {
    uint8_t* to = result_.Row(bounds.top + static_cast<int>(i));
    const auto first = static_cast<size_t>(seen_[i].first - bounds.left),
               end = static_cast<size_t>(seen_[i].end - bounds.left);
    // With bounds from 0 to 10 and columns 3 to 7 seen, first = 3 and end = 8, so columns 0 to 2
    // and 8 to 9 are filled.
    std::memcpy(to, row.data(), first * bytes);
    std::memcpy(to + end * bytes, row.data(), (width - end) * bytes);
  }
}

}  // namespace olm
