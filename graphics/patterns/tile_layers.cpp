#include "tile_layers.h"

#include <immintrin.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace olm {
namespace {

constexpr size_t kShape = 0, kAlpha = 1, kColor = 2;  // in Values
// Tiles are moved by whole pixels, and so up to half a pixel.
constexpr double kMoved = 0.6;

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

// To the columns at which `at` + column * `step` lies between two places.
template <typename Columns>
void NarrowTo(double at, double step, double from, double to, Columns& row) {
  const bool isNowhere = from > to || (step == 0 && (at < from || at > to));
  if (isNowhere) row.end = row.first;
  if (step == 0 || row.first == row.end) return;
  const double perStep = 1 / step;
  const auto [low, high] = std::minmax({(from - at) * perStep, (to - at) * perStep});
  const int end = static_cast<int>(std::clamp<double>(std::floor(high) + 1, row.first, row.end));
  row.first = static_cast<int>(std::clamp<double>(std::ceil(low), row.first, end));
  row.end = end;
}

// What an edge would show if it were covered wholly. Its shape and alpha have few levels: within what these
// can't tell, the alpha of the pixel `inner` beside it is nearer.
template <typename Values>
Values Whole(const Values& edge, const Values& inner) {
  constexpr float kRounding = 1.0f / 255;
  const float error = kRounding / edge[kShape];
  const float share = edge[kAlpha] / edge[kShape];
  const float nearer = inner[kShape] > 0 ? inner[kAlpha] / inner[kShape] : share;
  const float alpha = std::min(std::clamp(nearer, share - error, share + error), 1.0f);
  Values values = edge;
  const float factor = edge[kAlpha] > 0 ? alpha / edge[kAlpha] : 0;
  for (float& value : values) value *= factor;
  values[kShape] = 1;
  return values;
}

// The way in which a place in the tile grows, one pixel long.
TileGrid::Vector2 UnitWay(double perColumn, double perRow) {
  const double length = std::hypot(perColumn, perRow);
  return {perColumn / length, perRow / length};
}

}  // namespace

TileLayers::TileLayers(const PixelRows& result, const TileGrid& grid, bool isRepeated,
                       bool hasOneObject)
    : result_(result),
      grid_(grid),
      isRepeated_(isRepeated),
      hasOneObject_(hasOneObject),
      bytes_(result.format.bitsPerPixel / 8),
      colors_(1 + result.format.hasShape),
      perColumn_(grid.PerColumn()),
      perRow_(grid.PerRow()),
      size_(grid.CellSteps()),
      mayOverlap_(size_.across > 1 || size_.down > 1),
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
  const Columns whole{result.bounds.left, result.bounds.right};
  for (int y = result.bounds.top; y < result.bounds.bottom; ++y)
    seen_.push_back(isRepeated ? Near(grid.PlaceOf(0.5, y + 0.5), {1, 1}, kMoved, whole) : whole);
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
  const double depthAcross = std::min(place.across, size_.across - place.across),
               depthDown = std::min(place.down, size_.down - place.down);
  if (depthAcross >= reach_.across && depthDown >= reach_.down) return kAllSamples;
  if (depthAcross <= -reach_.across || depthDown <= -reach_.down) return 0;
  // From the pixel's place on, so that the samples of tiles that meet are told apart exactly.
  const auto four = [](double value) { return _mm_set1_ps(static_cast<float>(value)); };
  const __m128 left = four(-place.across), right = four(size_.across - place.across),
               top = four(-place.down), bottom = four(size_.down - place.down);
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

TileLayers::Columns TileLayers::Within(const TileGrid::Place& place, Columns row) const {
  NarrowTo(place.across, perColumn_.across, reach_.across, size_.across - reach_.across, row);
  NarrowTo(place.down, perColumn_.down, reach_.down, size_.down - reach_.down, row);
  return row;
}
TileLayers::Columns TileLayers::Near(const TileGrid::Place& place, const TileGrid::Place& size,
                                     double pixels, Columns row) const {
  const double across = 2 * pixels * reach_.across, down = 2 * pixels * reach_.down;
  NarrowTo(place.across, perColumn_.across, -across, size.across + across, row);
  NarrowTo(place.down, perColumn_.down, -down, size.down + down, row);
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
  if (values[kShape] > 0 && isFilled(values, share)) {
    goInwards();
    share = shareHere();
    if (Values inner = Read(At(layer, pixel.x, pixel.y)); isFilled(inner, share)) {
      if (share < 1) inner = goTo(1);
      // A pixel further in may show the next one of an image. But of things that lie over one another,
      // one that is barely covered shows the lower ones too strongly.
      return Whole(hasOneObject_ && outermost[kAlpha] > 0 ? outermost : values, inner);
    }
  }
  if (outermost[kShape] <= 0) return {};
  values = outermost;
  const float factor = std::min(values[kShape] / outermostShare, 1.0f) / values[kShape];
  for (float& value : values) value *= factor;
  return values;
}

void TileLayers::Widen(double i, double j, const PixelRows& layer) const {
  constexpr double kBeside = 0.5 + kMoved;  // pixels, which moving a layer may bring in
  const Rect16& bounds = layer.bounds;
  Vector<std::pair<uint8_t*, Values>> changed;
  for (int y = bounds.top; y < bounds.bottom; ++y) {
    const TileGrid::Place start = grid_.PlaceOf(0.5, y + 0.5);
    const TileGrid::Place place{start.across - i, start.down - j};
    const Columns near = Near(place, size_, kBeside, {bounds.left, bounds.right}),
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

// Gives those samples of a pixel to a tile.
void TileLayers::Share(int x, int y, const uint8_t* from, uint32_t samples) {
  const Values values = Read(from);
  int32_t& place = SharedAt(x, y);
  if (place < 0) {
    place = static_cast<int32_t>(shared_.size());
    shared_.push_back({At(result_, x, y), {}});
    if (mayOverlap_) std::ranges::fill(samples_.emplace_back(), Read(At(result_, x, y)));
  }
  if (mayOverlap_) {
    std::array<Values, kSamples>& below = samples_[static_cast<size_t>(place)];
    for (; samples; samples &= samples - 1) PaintOver(values, below[std::countr_zero(samples)]);
  } else {
    AddShare(static_cast<float>(std::popcount(samples)) / kSamples, values,
             shared_[static_cast<size_t>(place)].mean);
  }
}

void TileLayers::PaintWhole(int x, int y, const uint8_t* from) {
  uint8_t* to = At(result_, x, y);
  if (*from == 0) return;
  if (SharedAt(x, y) >= 0) {
    Share(x, y, from, kAllSamples);
  } else if (from[colors_ - 1] == 255 || *to == 0) {
    std::memcpy(to, from, static_cast<size_t>(bytes_));
  } else {
    Values below = Read(to);
    PaintOver(Read(from), below);
    Write(below, to);
  }
}

void TileLayers::Add(double i, double j, const PixelRows& layer, int dx, int dy) {
  Rect16 area;
  if (!IntersectRect(MovedRect(layer.bounds, dx, dy), result_.bounds, area)) return;
  for (int y = area.top; y < area.bottom; ++y) {
    const Columns& seen = seen_[static_cast<size_t>(y - result_.bounds.top)];
    const int first = std::max<int>(area.left, seen.first),
              end = std::min<int>(area.right, seen.end);
    if (first >= end) continue;
    const TileGrid::Place start = grid_.PlaceOf(0.5, y + 0.5);
    const TileGrid::Place place{start.across - i, start.down - j};
    const Columns near = Near(place, size_, 0.5, {first, end});
    if (near.first == near.end) continue;
    const Columns within = Within(place, near);
    const auto fromAt = [&](int x) { return At(layer, x - dx, y - dy); };
    const auto shareEdge = [&](int x, int last) {
      for (; x < last; ++x)
        if (const uint8_t* from = fromAt(x); *from != 0)
          if (const uint32_t samples = SamplesIn(
                  {place.across + x * perColumn_.across, place.down + x * perColumn_.down}))
            Share(x, y, from, samples);
    };
    shareEdge(near.first, within.first);
    if (mayOverlap_)
      for (int x = within.first; x < within.end; ++x) PaintWhole(x, y, fromAt(x));
    else
      std::memcpy(At(result_, within.first, y), fromAt(within.first),
                  static_cast<size_t>((within.end - within.first) * bytes_));
    shareEdge(within.end, near.end);
  }
}

void TileLayers::Finish() {
  for (size_t i = 0; i < shared_.size(); ++i) {
    SharedPixel& shared = shared_[i];
    if (mayOverlap_)
      for (const Values& sample : samples_[i]) AddShare(1.0f / kSamples, sample, shared.mean);
    Write(shared.mean, shared.pixel);
  }
  if (isRepeated_) FillUnseen();
}

// With one of the others, so that an opaque pattern is opaque everywhere.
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
    std::memcpy(to, row.data(), first * bytes);
    std::memcpy(to + end * bytes, row.data(), (width - end) * bytes);
  }
}

}  // namespace olm
