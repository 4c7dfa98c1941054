#include "tile_layers.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace olm {
namespace {

constexpr size_t kShape = 0, kAlpha = 1, kColor = 2;  // in Values

template <typename Values>
void PaintOver(const Values& above, Values& below) {
  const float left = 1 - above[kAlpha];
  below[kShape] += above[kShape] * (1 - below[kShape]);
  for (size_t i = kAlpha; i < below.size(); ++i) below[i] = above[i] + left * below[i];
}

// To the columns at which `at` + column * `step` lies between two places.
template <typename Columns>
void NarrowTo(double at, double step, double from, double to, Columns& row) {
  if (step == 0) {
    if (at < from || at > to) row.end = row.first;
    return;
  }
  const auto [low, high] = std::minmax({(from - at) / step, (to - at) / step});
  const int end = static_cast<int>(std::clamp<double>(std::floor(high) + 1, row.first, row.end));
  row.first = static_cast<int>(std::clamp<double>(std::ceil(low), row.first, end));
  row.end = end;
}

// The way in which a place in the tile grows, one pixel long.
TileGrid::Vector2 UnitWay(double perColumn, double perRow) {
  const double length = std::hypot(perColumn, perRow);
  return {perColumn / length, perRow / length};
}

}  // namespace

TileLayers::TileLayers(const PixelRows& result, const TileGrid& grid)
    : result_(result),
      grid_(grid),
      bytes_(result.format.bitsPerPixel / 8),
      colors_(1 + result.format.hasShape),
      perColumn_(grid.PerColumn()),
      perRow_(grid.PerRow()),
      size_(grid.CellSteps()),
      reach_{(std::abs(perColumn_.across) + std::abs(perRow_.across)) / 2,
             (std::abs(perColumn_.down) + std::abs(perRow_.down)) / 2},
      inwardsAcross_(UnitWay(perColumn_.across, perRow_.across)),
      inwardsDown_(UnitWay(perColumn_.down, perRow_.down)),
      sharedAt_(static_cast<size_t>(result.bounds.right - result.bounds.left) *
                    static_cast<size_t>(result.bounds.bottom - result.bounds.top),
                -1) {
  for (int i = 0; i < kSamples; ++i) {
    const double x = (i % kSide + 0.5) / kSide - 0.5, y = (i / kSide + 0.5) / kSide - 0.5;
    across_[i] = static_cast<float>(x * perColumn_.across + y * perRow_.across);
    down_[i] = static_cast<float>(x * perColumn_.down + y * perRow_.down);
  }
}

TileLayers::Values TileLayers::Read(const uint8_t* pixel) const {
  constexpr float kPerLevel = 1.0f / 255;
  Values values{};
  values[kShape] = pixel[0] * kPerLevel;
  values[kAlpha] = pixel[colors_ - 1] * kPerLevel;
  for (int c = colors_; c < bytes_; ++c)
    values[kColor + static_cast<size_t>(c - colors_)] = pixel[c] * kPerLevel * values[kAlpha];
  return values;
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

// A bit for each sample of the pixel with its centre there, in steps from the tile's corner.
uint32_t TileLayers::SamplesIn(const TileGrid::Place& place) const {
  // Most pixels lie wholly inside or outside.
  const double depthAcross = std::min(place.across, size_.across - place.across) / reach_.across,
               depthDown = std::min(place.down, size_.down - place.down) / reach_.down;
  if (depthAcross >= 1 && depthDown >= 1) return kAllSamples;
  if (depthAcross <= -1 || depthDown <= -1) return 0;
  uint32_t samples = 0;
  for (int i = 0; i < kSamples; ++i) {
    // From the pixel's place on, so that the samples of tiles that meet are told apart exactly.
    const double across = place.across + across_[i], down = place.down + down_[i];
    const bool isInside =
        (across >= 0) & (across < size_.across) & (down >= 0) & (down < size_.down);
    samples |= uint32_t{isInside} << i;
  }
  return samples;
}

TileLayers::Columns TileLayers::Within(const TileGrid::Place& place, Columns row) const {
  NarrowTo(place.across, perColumn_.across, reach_.across, size_.across - reach_.across, row);
  NarrowTo(place.down, perColumn_.down, reach_.down, size_.down - reach_.down, row);
  return row;
}
TileLayers::Columns TileLayers::Near(const TileGrid::Place& place, double pixels,
                                     Columns row) const {
  const double across = 2 * pixels * reach_.across, down = 2 * pixels * reach_.down;
  NarrowTo(place.across, perColumn_.across, -across, size_.across + across, row);
  NarrowTo(place.down, perColumn_.down, -down, size_.down + down, row);
  return row;
}

// To the neighbour that lies deeper in the cell.
TileLayers::Pixel TileLayers::Inwards(const TileGrid::Place& place) const {
  double x = 0, y = 0;
  const auto add = [&](double at, double size, double reach, const TileGrid::Vector2& way) {
    if (at >= reach && at <= size - reach) return;
    const double sign = at < size / 2 ? 1 : -1;
    x += sign * way.x;
    y += sign * way.y;
  };
  add(place.across, size_.across, reach_.across, inwardsAcross_);
  add(place.down, size_.down, reach_.down, inwardsDown_);
  const auto step = [](double way) { return way > 0.38 ? 1 : way < -0.38 ? -1 : 0; };
  return {step(x), step(y)};
}

// Clipped and painted with soft edges, a shape that ends with the cell covers the square of the cell's
// share of a pixel; any other is cut as the pixel is.
TileLayers::Values TileLayers::Continued(Pixel pixel, TileGrid::Place place,
                                         const PixelRows& layer) const {
  constexpr float kLeastShare = 0.25f, kOfSquare = 0.75f, kRounding = 4.0f / 255;
  constexpr int kFarthest = 3;
  const auto goInwards = [&] {
    const Pixel way = Inwards(place), from = pixel;
    pixel = {std::clamp(from.x + way.x, +layer.bounds.left, layer.bounds.right - 1),
             std::clamp(from.y + way.y, +layer.bounds.top, layer.bounds.bottom - 1)};
    const int dx = pixel.x - from.x, dy = pixel.y - from.y;
    place.across += dx * perColumn_.across + dy * perRow_.across;
    place.down += dx * perColumn_.down + dy * perRow_.down;
  };
  const auto shareHere = [&] {
    return static_cast<float>(std::popcount(SamplesIn(place))) / kSamples;
  };
  const auto isFilled = [&](const Values& values, float share) {
    return values[kShape] >= kOfSquare * share * share - kRounding;
  };
  // Beside the cell goes on what its outermost pixel has.
  float share = shareHere();
  int steps = 0;
  const auto goTo = [&](float leastShare) {
    for (; steps < kFarthest && share < leastShare; ++steps) {
      goInwards();
      share = shareHere();
    }
    return Read(At(layer, pixel.x, pixel.y));
  };
  const Values outermost = goTo(1.0f / kSamples);
  const float outermostShare = std::max(share, 2.0f / kSamples);
  if (share == 1) return outermost;
  // Of one that is barely covered there are too few levels to tell whether the cell is filled.
  Values values = goTo(kLeastShare);
  bool fills = values[kShape] > 0 && isFilled(values, share);
  if (fills) {
    goInwards();
    fills = isFilled(Read(At(layer, pixel.x, pixel.y)), shareHere());
  }
  if (!fills) values = outermost;
  if (values[kShape] <= 0) return {};
  const float shape = fills ? 1 : std::min(values[kShape] / outermostShare, 1.0f);
  const float factor = shape / values[kShape];
  for (float& value : values) value *= factor;
  return values;
}

void TileLayers::Widen(double i, double j, const PixelRows& layer) const {
  constexpr double kBeside = 1.5;  // pixels, which moving a layer may bring in
  const Rect16& bounds = layer.bounds;
  Vector<std::pair<uint8_t*, Values>> changed;
  for (int y = bounds.top; y < bounds.bottom; ++y) {
    const TileGrid::Place start = grid_.PlaceOf(0.5, y + 0.5);
    const TileGrid::Place place{start.across - i, start.down - j};
    const Columns near = Near(place, kBeside, {bounds.left, bounds.right}),
                  within = Within(place, near);
    for (int x = near.first; x < near.end; ++x) {
      if (x == within.first && within.first < within.end) x = within.end;
      if (x == near.end) break;
      const TileGrid::Place here{place.across + x * perColumn_.across,
                                 place.down + x * perColumn_.down};
      changed.emplace_back(At(layer, x, y), Continued({x, y}, here, layer));
    }
  }
  for (const auto& [pixel, values] : changed) Write(values, pixel);
}

TileLayers::SharedPixel& TileLayers::Share(int x, int y) {
  int32_t& place = SharedAt(x, y);
  if (place < 0) {
    place = static_cast<int32_t>(shared_.size());
    uint8_t* pixel = At(result_, x, y);
    std::ranges::fill(shared_.emplace_back(SharedPixel{pixel, {}}).samples, Read(pixel));
  }
  return shared_[static_cast<size_t>(place)];
}

void TileLayers::Add(double i, double j, const PixelRows& layer, int dx, int dy) {
  Rect16 area;
  if (!IntersectRect(MovedRect(layer.bounds, dx, dy), result_.bounds, area)) return;
  const auto put = [&](const uint8_t* from, int x, int y, uint32_t samples) {
    const Values values = Read(from);
    SharedPixel& pixel = Share(x, y);
    for (; samples; samples &= samples - 1)
      PaintOver(values, pixel.samples[std::countr_zero(samples)]);
  };
  for (int y = area.top; y < area.bottom; ++y) {
    const TileGrid::Place start = grid_.PlaceOf(0.5, y + 0.5);
    const TileGrid::Place place{start.across - i, start.down - j};
    const Columns near = Near(place, 0.5, {area.left, area.right}), within = Within(place, near);
    const uint8_t* from = At(layer, near.first - dx, y - dy);
    for (int x = near.first; x < near.end; ++x, from += bytes_) {
      if (*from == 0) continue;
      if (x < within.first || x >= within.end) {
        if (const uint32_t samples =
                SamplesIn({place.across + x * perColumn_.across, place.down + x * perColumn_.down}))
          put(from, x, y, samples);
        continue;
      }
      uint8_t* to = At(result_, x, y);
      if (SharedAt(x, y) >= 0) {
        put(from, x, y, kAllSamples);
      } else if (from[colors_ - 1] == 255 || *to == 0) {
        std::memcpy(to, from, static_cast<size_t>(bytes_));
      } else {
        Values below = Read(to);
        PaintOver(Read(from), below);
        Write(below, to);
      }
    }
  }
}

void TileLayers::Finish() {
  for (const SharedPixel& shared : shared_) {
    Values mean{};
    for (const Values& sample : shared.samples)
      for (size_t i = 0; i < mean.size(); ++i) mean[i] += sample[i] / kSamples;
    Write(mean, shared.pixel);
  }
}

}  // namespace olm
