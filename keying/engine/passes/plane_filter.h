// Separable filters (dilation, erosion, box blur, median) over a plane with one number a pixel. A
// filter runs along rows, then along columns, each with a size of its own; a size of 0 leaves that
// direction alone.
#pragma once

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>
#include <vector>

#include "backing_model.h"
#include "level_stretch.h"
#include "pass_context.h"

namespace kvx {

// Lives in the work planes 0 and 1 of the pass.
template <typename T>
class FilterPlane {
 public:
  explicit FilterPlane(const PassContext& pass)
      : pass_(pass),
        width_(pass.width),
        height_(pass.height),
        now_(reinterpret_cast<T*>(pass.planes.Get(0))),
        next_(reinterpret_cast<T*>(pass.planes.Get(1))) {}

  T* Row(int y) { return now_ + size_t(y) * width_; }

  // Full scale less the first component of every pixel.
  void LoadInverse(const KelImg& image) {
    pass_.workers.ForRows(height_, [&](int first, int last) {
      const Pixels<const T> source(image);
      const int width = width_;
      constexpr T kMost = std::numeric_limits<T>::max();
      for (int y = first; y < last; ++y) {
        const T* const from = source.Row(y);
        T* __restrict const out = Row(y);
        if (source.step == 1) {
          for (int x = 0; x < width; ++x) out[x] = static_cast<T>(kMost - from[x]);
        } else {
          for (int x = 0; x < width; ++x) out[x] = static_cast<T>(kMost - from[x * source.step]);
        }
      }
    });
  }

  // Dilation: every place takes the greatest number within this distance, which may have a
  // fraction. Places beyond the edge don't count.
  void Grow(double across, double down) {
    GrowRows(std::max(across, 0.0));
    GrowColumns(std::max(down, 0.0));
  }

  // Erosion: every place takes the least number within this distance.
  void Shrink(int across, int down) {
    SpreadRows(across, Extreme::kLeast);
    SpreadColumns(down, Extreme::kLeast);
  }

  // Box blur: every place takes the rounded mean of the numbers within this distance. Places beyond
  // the edge don't count.
  void Blur(int across, int down) {
    constexpr int kMost = 4000;  // sums stay within 32 bits
    if (across > 0) BlurRows(std::min({across, width_, kMost}));
    if (down > 0) BlurColumns(std::min({down, height_, kMost}));
  }

  // Every place takes the median of itself and two others, at this distance before and behind it.
  void Median(int across, int down) {
    const auto median = [](T a, T b, T c) { return Max(Min(a, b), Min(Max(a, b), c)); };
    if (across > 0 && 2 * int64_t{across} < width_) {
      ByRows([&](int, const T* row, T* __restrict out) {
        std::copy_n(row, width_, out);
        for (int x = across; x < width_ - across; ++x)
          out[x] = median(row[x - across], row[x], row[x + across]);
      });
    }
    if (down > 0 && 2 * int64_t{down} < height_) {
      ByRows([&](int y, const T* row, T* __restrict out) {
        if (y < down || y >= height_ - down) {
          std::copy_n(row, width_, out);
          return;
        }
        const T *above = row - size_t(down) * width_, *below = row + size_t(down) * width_;
        for (int x = 0; x < width_; ++x) out[x] = median(above[x], row[x], below[x]);
      });
    }
  }

  // Any other filter: filter(y, row, out) makes the new row y. It may read the old rows around it.
  template <typename Filter>
  void ByRows(Filter filter) {
    pass_.workers.ForRows(height_, [&](int first, int last) {
      for (int y = first; y < last; ++y) filter(y, Row(y), next_ + size_t(y) * width_);
    });
    std::swap(now_, next_);
  }

 private:
  // Columns are filtered in blocks of neighbours, which vector code takes side by side.
  static constexpr int kBlock = 128;

  // filter(x, width) for every block.
  template <typename Filter>
  void ByColumns(Filter filter) {
    pass_.workers.ForRows((width_ + kBlock - 1) / kBlock,
                          [&](int first, int last) {
                            for (int block = first; block < last; ++block)
                              filter(block * kBlock, std::min(kBlock, width_ - block * kBlock));
                          },
                          1);
    std::swap(now_, next_);
  }

  // Dilation by a fraction of a pixel: moves a number by `part` of the way to the greatest of its
  // neighbours.
  static T Part(T number, T greatest, double part) {
    return static_cast<T>(int32_t(part * greatest + (1 - part) * number + 1e-6));
  }

  enum class Extreme { kLeast, kGreatest };

  void SpreadRows(int across, Extreme extreme) {
    if (across <= 0) return;
    pass_.workers.ForRows(height_, [&](int first, int last) {
      RowExtremes<T> extremes(width_, std::min(across, width_));
      std::vector<T> least(width_), greatest(width_);
      for (int y = first; y < last; ++y) {
        extremes.Find(Row(y), least.data(), greatest.data());
        std::ranges::copy(extreme == Extreme::kLeast ? least : greatest, Row(y));
      }
    });
  }

  void SpreadColumns(int size, Extreme extreme) {
    if (size <= 0) return;
    const int down = std::min(size, height_);
    ByColumns([&](int x, int width) {
      ColumnExtremes<T> extremes(width, 2 * down + 1);
      std::vector<T> unused(width);
      const auto source = [&](int y) { return Row(y) + x; };
      for (int y = 0; y < down; ++y) extremes.Add(source(y));
      for (int y = 0; y < height_; ++y) {
        if (y > down) extremes.Drop([&](int i) { return source(y - down - 1 + i); });
        if (y + down < height_) extremes.Add(source(y + down));
        T* const out = next_ + size_t(y) * width_ + x;
        if (extreme == Extreme::kLeast) {
          extremes.Find(out, unused.data());
        } else {
          extremes.Find(unused.data(), out);
        }
      }
    });
  }

  void GrowRows(double size) {
    const int whole = ToInt(size);
    const double part = size - whole;
    SpreadRows(whole, Extreme::kGreatest);
    if (part > 0) {
      ByRows([&](int, const T* row, T* __restrict out) {
        const int last = width_ - 1;
        out[0] = Part(row[0], Max(row[0], row[Min(1, last)]), part);
        for (int x = 1; x < last; ++x)
          out[x] = Part(row[x], Max(Max(row[x - 1], row[x]), row[x + 1]), part);
        if (last > 0) out[last] = Part(row[last], Max(row[last - 1], row[last]), part);
      });
    }
  }

  void GrowColumns(double size) {
    const int whole = ToInt(size);
    const double part = size - whole;
    SpreadColumns(whole, Extreme::kGreatest);
    if (part > 0) {
      ByRows([&](int y, const T* row, T* __restrict out) {
        const T* const above = y > 0 ? row - width_ : row;
        const T* const below = y < height_ - 1 ? row + width_ : row;
        for (int x = 0; x < width_; ++x)
          out[x] = Part(row[x], Max(Max(above[x], row[x]), below[x]), part);
      });
    }
  }

  // The sum is whole: with a half more it is so far from the next whole mean that the
  // multiplication can't miss on which side.
  static T Mean(int32_t sum, double perCount) {
    return static_cast<T>(int32_t((sum + 0.5) * perCount));
  }

  void BlurRows(int size) {
    pass_.workers.ForRows(height_, [&](int first, int last) {
      std::vector<uint32_t> sums(width_ + 1);  // of all before a place; they may wrap
      for (int y = first; y < last; ++y) {
        T* const row = Row(y);
        for (int x = 0; x < width_; ++x) sums[x + 1] = sums[x] + row[x];
        const auto mean = [&](int from, int to) {
          const int count = to - from;
          return Mean(int32_t(sums[to] - sums[from]) + count / 2, 1.0 / count);
        };
        const int whole = 2 * size + 1;
        const int left = std::min(size, width_), right = std::max(width_ - size, left);
        for (int x = 0; x < left; ++x) row[x] = mean(0, std::min(x + size + 1, width_));
        const double perCount = 1.0 / whole;
        const uint32_t* const sum = sums.data();
        for (int x = left; x < right; ++x)
          row[x] = Mean(int32_t(sum[x + size + 1] - sum[x - size]) + whole / 2, perCount);
        for (int x = right; x < width_; ++x) row[x] = mean(x - size, width_);
      }
    });
  }

  void BlurColumns(int size) {
    ByColumns([&](int x, int width) {
      int32_t sums[kBlock] = {};
      int count = 0;
      const auto add = [&](int y, int sign) {
        const T* const row = Row(y) + x;
        for (int i = 0; i < width; ++i) sums[i] += sign * row[i];
        count += sign;
      };
      for (int y = 0; y < std::min(size, height_); ++y) add(y, 1);
      for (int y = 0; y < height_; ++y) {
        if (y + size < height_) add(y + size, 1);
        if (y - size > 0) add(y - size - 1, -1);
        T* const out = next_ + size_t(y) * width_ + x;
        const double perCount = 1.0 / count;
        for (int i = 0; i < width; ++i) out[i] = Mean(sums[i] + count / 2, perCount);
      }
    });
  }

  const PassContext& pass_;
  const int width_, height_;
  T *now_, *next_;
};

}  // namespace kvx
