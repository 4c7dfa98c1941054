// The rows of a box are added up column by column first, which is where the time goes and what
// vectors do well; then the columns of each box. Pixels are weighed from the first row on that isn't
// opaque: those before counted the same.

#include "image_reduction.h"

#include <algorithm>
#include <array>

#include "downsample.h"
#include "pixel_weights.h"
#include "wide_vectors.h"

namespace olm {
namespace {

void AddRow(const uint8_t* __restrict row, size_t bytes, uint32_t* sums, bool isFirst) {
  for (size_t i = 0; i < bytes; ++i) sums[i] = (isFirst ? 0 : sums[i]) + row[i];
}
void AddProducts(const uint8_t* __restrict row, const uint8_t* __restrict factors, size_t bytes,
                 uint32_t* __restrict sums) {
  for (size_t i = 0; i < bytes; ++i) sums[i] += static_cast<uint32_t>(row[i] * factors[i]);
}

struct Box {
  int start, end;  // in the sums of a row
  double share;    // of one column
};

// Half a unit more keeps rounding errors from lowering whole quotients. kBytes is `bytes`, or 0 for
// any.
template <int kBytes>
void TakeMeans(const uint32_t* sums, std::span<const Box> boxes, int bytes, int rows, uint8_t* to) {
  constexpr int kAtOnce = kBytes ? kBytes : 1;
  const double rowShare = 1.0 / rows;
  for (const Box& box : boxes) {
    const double share = box.share * rowShare;
    for (int first = 0; first < bytes; first += kAtOnce) {
      std::array<int64_t, kAtOnce> total{};
      for (int at = box.start + first; at < box.end; at += kBytes ? kBytes : bytes)
        for (int b = 0; b < kAtOnce; ++b) total[b] += sums[at + b];
      for (const int64_t sum : total)
        *to++ = static_cast<uint8_t>((static_cast<double>(sum) + 0.5) * share);
    }
  }
}

// The sums of a box's rows, column by column.
class ColumnSums {
 public:
  ColumnSums(int columns, int bytes, int weight)
      : bytes_(bytes), weight_(weight), plain_(static_cast<size_t>(columns * bytes)) {}

  void Add(const uint8_t* row) {
    if (weight_ >= 0 && !isWeighed_ && !IsOpaque(row, plain_.size(), bytes_, weight_)) Weigh();
    if (isWeighed_) {
      SpreadWeights(row, plain_.size(), bytes_, weight_, factors_.data());
      InWideVectors<AddProducts>(row, factors_.data(), plain_.size(), weighed_.data());
    } else {
      InWideVectors<AddRow>(row, plain_.size(), plain_.data(), rows_ == 0);
    }
    ++rows_;
  }

  // Writes the means of the rows that were added, and starts anew.
  void TakeMeans(std::span<const Box> boxes, uint8_t* to) {
    if (isWeighed_) {
      if (bytes_ == 4)
        TakeWeighedMeans<4>(boxes, to);
      else
        TakeWeighedMeans<0>(boxes, to);
    } else {
      const auto take = bytes_ == 4   ? olm::TakeMeans<4>
                        : bytes_ == 3 ? olm::TakeMeans<3>
                                      : olm::TakeMeans<0>;
      take(plain_.data(), boxes, bytes_, rows_, to);
    }
    rows_ = 0;
    isWeighed_ = false;
  }

 private:
  // Starts to weight colours by their alpha. All rows so far were opaque.
  void Weigh() {
    isWeighed_ = true;
    factors_.resize(plain_.size());
    weighed_.assign(plain_.size(), 0);
    if (rows_ == 0) return;
    for (size_t i = 0; i < plain_.size(); ++i) weighed_[i] = plain_[i] * 255;
    for (size_t i = static_cast<size_t>(weight_); i < plain_.size(); i += bytes_)
      weighed_[i] = plain_[i];
  }

  // kBytes is `bytes_`, or 0 for any.
  template <int kBytes>
  void TakeWeighedMeans(std::span<const Box> boxes, uint8_t* to) const {
    const int bytes = kBytes ? kBytes : bytes_, weight = weight_;
    const double rowShare = 1.0 / rows_;
    const auto sumOf = [&](const Box& box, int place) {
      uint64_t sum = 0;
      for (int at = box.start + place; at < box.end; at += bytes) sum += weighed_[at];
      return static_cast<double>(sum) + 0.5;  // as in TakeMeans
    };
    for (const Box& box : boxes) {
      const double alphas = sumOf(box, weight);
      const double share = alphas < 1 ? 0 : 1 / (alphas - 0.5);
      for (int b = 0; b < bytes; ++b)
        *to++ = static_cast<uint8_t>(b == weight ? alphas * (box.share * rowShare)
                                                 : sumOf(box, b) * share);
    }
  }

  int bytes_, weight_;
  int rows_ = 0;
  bool isWeighed_ = false;
  Vector<uint32_t> plain_;
  Vector<uint32_t> weighed_;  // colours times their alpha: 32 bits hold those of 65,535 rows
  Vector<uint8_t> factors_;
};

}  // namespace

Vector<uint8_t> ReduceImage(const ImageReader& source, int weight, int width, int height,
                            const Rect32& part) {
  const SampleGrid& grid = source.Grid();
  const int bytes = source.Layout().bytes;
  const int left = StartOfBox(part.left, width, grid.width),
            count = StartOfBox(part.right, width, grid.width) - left;
  Vector<Box> boxes;
  boxes.reserve(static_cast<size_t>(part.right - part.left));
  for (int x = part.left; x < part.right; ++x) {
    const int start = StartOfBox(x, width, grid.width) - left,
              end = StartOfBox(x + 1, width, grid.width) - left;
    boxes.push_back({start * bytes, end * bytes, 1.0 / (end - start)});
  }

  const size_t rowBytes = boxes.size() * static_cast<size_t>(bytes);
  Vector<uint8_t> reduced(rowBytes * static_cast<size_t>(part.bottom - part.top));
  ColumnSums sums(count, bytes, weight);
  Vector<uint8_t> read(source.IsVerbatim() ? 0 : static_cast<size_t>(count * bytes));
  uint8_t* to = reduced.data();
  for (int y = part.top; y < part.bottom; ++y, to += rowBytes) {
    const int end = StartOfBox(y + 1, height, grid.height);
    for (int row = StartOfBox(y, height, grid.height); row < end; ++row) {
      if (!source.IsVerbatim()) source.ReadRow(row, left, count, read.data());
      sums.Add(source.IsVerbatim() ? grid.Row(row) + left * bytes : read.data());
    }
    sums.TakeMeans(boxes, to);
  }
  return reduced;
}

Vector<uint8_t> ReduceBitmap(const SampleGrid& source, int width, int height, const Rect32& part) {
  const auto rowBytes = static_cast<size_t>(part.right - part.left);
  uint8_t ramp[256];
  for (int i = 0; i < 256; ++i) ramp[i] = static_cast<uint8_t>(255 - i);
  const Vector<uint8_t> emptyRow(rowBytes);
  Vector<uint8_t> reduced(rowBytes * static_cast<size_t>(part.bottom - part.top));
  DownsampleBitmap({source.base, source.rowBytes, 0, source.width, source.height},
                   {reduced.data(), rowBytes, width, height, 1, ramp, emptyRow.data()}, part);
  return reduced;
}

}  // namespace olm
