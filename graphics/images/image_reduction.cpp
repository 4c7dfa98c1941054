// The rows of a box are added up column by column first, which is where the time goes and what
// vectors do well; then the columns of each box.

#include "image_reduction.h"

#include <algorithm>
#include <array>

#include "downsample.h"
#include "wide_vectors.h"

namespace olm {
namespace {

// Source sample i falls into box i * step, in 16.16 numbers.
class Boxes {
 public:
  Boxes(int samples, int boxes) : samples_(samples), step_((int64_t{boxes} << 16) / samples) {}

  // The step is rounded down, which may leave no sample for the last boxes: they take the last one.
  int Start(int box) const { return std::min(Border(box), samples_ - 1); }
  int End(int box) const { return std::clamp(Border(box + 1), Start(box) + 1, samples_); }

 private:
  int Border(int box) const {
    return static_cast<int>(
        std::min<int64_t>(((int64_t{box} << 16) + step_ - 1) / step_, samples_));
  }

  int samples_;
  int64_t step_;
};

void AddRow(const uint8_t* __restrict row, size_t bytes, uint32_t* sums, bool isFirst) {
  for (size_t i = 0; i < bytes; ++i) sums[i] = (isFirst ? 0 : sums[i]) + row[i];
}

struct Box {
  int start, end;  // in the sums of a row
  double share;    // of one column
};

// Half a unit more keeps whole quotients from falling short. kBytes is `bytes`, or 0 for any.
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

}  // namespace

Vector<uint8_t> ReduceImage(const ImageReader& source, int width, int height, const Rect32& part) {
  const SampleGrid& grid = source.Grid();
  const int bytes = source.Layout().bytes;
  const Boxes across(grid.width, width), down(grid.height, height);
  const int left = across.Start(part.left), count = across.End(part.right - 1) - left;
  Vector<Box> boxes;
  boxes.reserve(static_cast<size_t>(part.right - part.left));
  for (int x = part.left; x < part.right; ++x) {
    const int start = across.Start(x) - left, end = across.End(x) - left;
    boxes.push_back({start * bytes, end * bytes, 1.0 / (end - start)});
  }

  const size_t rowBytes = boxes.size() * static_cast<size_t>(bytes);
  Vector<uint8_t> reduced(rowBytes * static_cast<size_t>(part.bottom - part.top));
  Vector<uint32_t> sums(static_cast<size_t>(count * bytes));
  Vector<uint8_t> read(source.IsVerbatim() ? 0 : sums.size());
  const auto takeMeans = bytes == 4 ? TakeMeans<4> : bytes == 3 ? TakeMeans<3> : TakeMeans<0>;
  uint8_t* to = reduced.data();
  for (int y = part.top; y < part.bottom; ++y, to += rowBytes) {
    const int start = down.Start(y), end = down.End(y);
    for (int row = start; row < end; ++row) {
      if (!source.IsVerbatim()) source.ReadRow(row, left, count, read.data());
      InWideVectors<AddRow>(source.IsVerbatim() ? grid.Row(row) + left * bytes : read.data(),
                            sums.size(), sums.data(), row == start);
    }
    takeMeans(sums.data(), boxes, bytes, end - start, to);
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
