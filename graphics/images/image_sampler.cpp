// Positions are computed for a stretch of pixels at once and held within the image, so no reader is
// ever sent outside it.
//
// In an upright image every row has the same columns: they are found once. A row that comes out as
// the one before is used again, and interpolation keeps the two image rows that it mixes.
//
// Opaque pixels are mixed byte by byte, others weighed by their alpha. Both give opaque ones the same
// bytes, so it doesn't matter how many pixels are looked at together.

#include "image_sampler.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "pixel_weights.h"
#include "wide_vectors.h"

namespace olm {
namespace {

constexpr int kFractionBits = SamplePositions::kFractionBits;
constexpr int kStretch = 256;

void LocateBetween(const SampleAxis& axis, int y, int x, int count, int32_t* __restrict before,
                   int32_t* __restrict after, int32_t* __restrict weights) {
  const SamplePositions positions(axis, y);
  const int last = axis.size - 1;
  for (int i = 0; i < count; ++i) {
    const int32_t position = positions.At(x + i);
    before[i] = position >> kFractionBits;
    after[i] = std::min(before[i] + 1, last);
    weights[i] = positions.Weight(position);
  }
}

// ---- Bilinear mixing ----

void MixRowAcross(const uint8_t* left, const uint8_t* right, const int16_t* weights, int bytes,
                  int32_t* __restrict to) {
  for (int i = 0; i < bytes; ++i) to[i] = MixAcross(left[i], right[i], weights[i]);
}

void MixRowsDown(const int32_t* top, const int32_t* bottom, int32_t weight, int bytes,
                 uint8_t* __restrict to) {
  for (int i = 0; i < bytes; ++i) to[i] = static_cast<uint8_t>(MixDown(top[i], bottom[i], weight));
}

}  // namespace

ImageSampler::ImageSampler(const ImageReader& reader, int weight, const SampleAxis& columns,
                           const SampleAxis& rows, const Rect16& band, bool extends)
    : reader_(reader),
      weight_(weight),
      columns_(columns),
      rows_(rows),
      band_(band),
      extends_(extends),
      isUpright_(columns.perRow == 0 && rows.perColumn == 0),
      isUnitStep_(isUpright_ && columns.perColumn == 1 && !Interpolates()),
      bytes_(reader.Layout().bytes) {}

const uint8_t* ImageSampler::Row(int y, int& x, int& count) {
  if (!extends_) {
    int end = x + count;
    NarrowToHeld(columns_, y, x, end);
    NarrowToHeld(rows_, y, x, end);
    count = end - x;
  }
  if (count <= 0) return nullptr;
  MakeRoom();
  if (isUpright_) return UprightRow(y, x, count);
  SlantedRow(y, x, count, x, x + count, pixels_.data());
  return pixels_.data();
}

const uint8_t* ImageSampler::RowPart(int y, int x, int count) {
  MakeRoom();
  if (isUpright_) return UprightRow(y, x, count);
  SlantedRow(y, x, count, band_.left, band_.right, pixels_.data());
  return pixels_.data();
}

// Allocates the row, with room for a last pixel that is stored as a whole word.
void ImageSampler::MakeRoom() {
  if (pixels_.empty()) pixels_.resize(static_cast<size_t>((band_.right - band_.left) * bytes_ + 4));
}

// ---- Upright images ----

const uint8_t* ImageSampler::UprightRow(int y, int x, int count) {
  const SamplePositions down(rows_, y);
  const int32_t position = down.At(0);
  const int row = position >> kFractionBits, weight = down.Weight(position);
  uint8_t* to = pixels_.data() + (x - band_.left) * bytes_;
  if (held_.Has(row, weight, x, count)) return to;

  if (isUnitStep_ && columns_.Holds(x, 0) && columns_.Holds(x + count - 1, 0)) {
    const int first = std::min(static_cast<int>(columns_.At(x, 0)), columns_.size - count);
    if (reader_.IsVerbatim()) return reader_.Grid().Row(row) + first * bytes_;
    reader_.ReadRow(row, first, count, to);
  } else if (LocateColumns(); !Interpolates()) {
    reader_.ReadColumns(row, before_.data() + (x - band_.left), count, to);
  } else {
    const int next = weight ? std::min(row + 1, rows_.size - 1) : row;
    const WideRow& top = WidenedRow(row, next, x, count);
    MixRows(top, WidenedRow(next, row, x, count), weight, x, count, to);
  }
  held_ = {row, weight, x, x + count};
  return to;
}

void ImageSampler::LocateColumns() {
  if (!before_.empty()) return;
  const int width = band_.right - band_.left;
  const auto size = static_cast<size_t>(width);
  before_.resize(size);
  if (!Interpolates())
    return InWideVectors<LocateNearest>(columns_, 0, band_.left, width, before_.data());
  after_.resize(size);
  across_.resize(size);
  InWideVectors<LocateBetween>(columns_, 0, band_.left, width, before_.data(), after_.data(),
                               across_.data());
  weights_.resize(size * static_cast<size_t>(bytes_));
  for (int i = 0; i < width; ++i)
    std::fill_n(&weights_[i * bytes_], bytes_, static_cast<int16_t>(across_[i]));
  for (WideRow& wide : wide_) wide.samples.resize(weights_.size());
  wide_[0].neighbours.resize(2 * weights_.size());
  if (weight_ >= 0) wide_[1].neighbours.resize(2 * weights_.size());
}

// An image row from column x on, interpolated along x. `otherRow` is needed too, so its buffer
// isn't overwritten.
const ImageSampler::WideRow& ImageSampler::WidenedRow(int row, int otherRow, int x, int count) {
  const bool takesSecond =
      wide_[1].held.row == row || (wide_[0].held.row != row && wide_[0].held.row == otherRow);
  WideRow& wide = wide_[takesSecond];
  if (wide.held.Has(row, 0, x, count)) return wide;
  const int first = x - band_.left, start = first * bytes_;
  const auto size = static_cast<size_t>(count * bytes_);
  // Unweighted neighbours aren't needed after the mix, so both rows share one buffer.
  uint8_t* const left = (weight_ < 0 ? wide_[0] : wide).neighbours.data() + start;
  uint8_t* const right = left + weights_.size();
  reader_.ReadColumns(row, before_.data() + first, count, left);
  reader_.ReadColumns(row, after_.data() + first, count, right);
  wide.isOpaque = weight_ < 0 ||
                  (IsOpaque(left, size, bytes_, weight_) && IsOpaque(right, size, bytes_, weight_));
  if (wide.isOpaque)
    InWideVectors<MixRowAcross>(left, right, weights_.data() + start, count * bytes_,
                                wide.samples.data() + start);
  wide.held = {row, 0, x, x + count};
  return wide;
}

// `weight`: of the row at the bottom.
void ImageSampler::MixRows(const WideRow& top, const WideRow& bottom, int weight, int x, int count,
                           uint8_t* to) {
  const int first = x - band_.left, start = first * bytes_;
  if (top.isOpaque && bottom.isOpaque)
    return InWideVectors<MixRowsDown>(top.samples.data() + start, bottom.samples.data() + start,
                                      weight, count * bytes_, to);
  int32_t down[kStretch];
  std::fill_n(down, std::min(count, kStretch), weight);
  for (int i = 0; i < count; i += kStretch) {
    const uint8_t *above = top.neighbours.data() + start + i * bytes_,
                  *below = bottom.neighbours.data() + start + i * bytes_;
    MixWeighed({{above, above + weights_.size(), below, below + weights_.size()},
                bytes_,
                across_.data() + first + i,
                down,
                std::min(count - i, kStretch)},
               bytes_, weight_, to + i * bytes_);
  }
}

// ---- Rotated and skewed images ----

// Nearest samples inside the image are read along a line, with equal steps from the first pixel of
// the whole row, which goes from `first` to `end`. Pixels beyond the image are located one by one.
void ImageSampler::SlantedRow(int y, int x, int count, int first, int end, uint8_t* to) {
  const auto locate = [&](int from, int last) {
    for (; from < last; from += kStretch)
      SlantedStretch(y, from, std::min(last - from, kStretch), to + (from - x) * bytes_);
  };
  if (Interpolates()) return locate(x, x + count);
  NarrowToHeld(columns_, y, first, end);
  NarrowToHeld(rows_, y, first, end);
  SampleLine line;
  if (!FindLine(columns_, rows_, y, first, end - first, line)) return locate(x, x + count);
  const int from = std::clamp(first, x, x + count), behind = std::clamp(end, from, x + count);
  line.x += (from - first) * line.dx;
  line.y += (from - first) * line.dy;
  locate(x, from);
  reader_.ReadLine(line, behind - from, to + (from - x) * bytes_);
  locate(behind, x + count);
}

void ImageSampler::SlantedStretch(int y, int x, int count, uint8_t* to) {
  int32_t left[kStretch], top[kStretch];
  if (!Interpolates()) {
    constexpr int kWorthVectors = 8;
    const auto locate = [&](const SampleAxis& axis, int32_t* samples) {
      if (count < kWorthVectors)
        LocateNearest(axis, y, x, count, samples);
      else
        InWideVectors<LocateNearest>(axis, y, x, count, samples);
    };
    locate(columns_, left);
    locate(rows_, top);
    return reader_.ReadPoints(left, top, count, to, bytes_);
  }
  int32_t right[kStretch], bottom[kStretch], across[kStretch], down[kStretch];
  InWideVectors<LocateBetween>(columns_, y, x, count, left, right, across);
  InWideVectors<LocateBetween>(rows_, y, x, count, top, bottom, down);
  const int stride = std::max(bytes_, 4), apart = kStretch * stride;
  neighbours_.resize(static_cast<size_t>(4 * apart));
  uint8_t* const neighbours = neighbours_.data();
  uint8_t* corner = neighbours;
  for (const int32_t* rows : {top, bottom})
    for (const int32_t* columns : {left, right})
      reader_.ReadPoints(columns, rows, count, std::exchange(corner, corner + apart), stride);

  const auto isOpaque = [&](int i) {
    return IsOpaque(neighbours + i * apart, static_cast<size_t>(count * stride), stride, weight_);
  };
  const PixelNeighbours corners = {
      {neighbours, neighbours + apart, neighbours + 2 * apart, neighbours + 3 * apart},
      stride,
      across,
      down,
      count};
  if (weight_ >= 0 && !(isOpaque(0) && isOpaque(1) && isOpaque(2) && isOpaque(3)))
    return MixWeighed(corners, bytes_, weight_, to);
  if (bytes_ > 4) {
    for (int i = 0; i < count * bytes_; ++i) {
      const uint8_t* n = neighbours + i;
      const int32_t weight = across[i / bytes_];
      to[i] = static_cast<uint8_t>(MixDown(MixAcross(n[0], n[apart], weight),
                                           MixAcross(n[2 * apart], n[3 * apart], weight),
                                           down[i / bytes_]));
    }
    return;
  }
  if (bytes_ == 4) return MixWords(corners, to);
  uint8_t mixed[4 * kStretch];
  MixWords(corners, mixed);
  for (int i = 0; i < count; ++i) std::memcpy(to + i * bytes_, mixed + 4 * i, 4);
}

}  // namespace olm
