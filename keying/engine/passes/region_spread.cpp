// The nearest pixel of the region is first sought within each row, then handed from row to row down
// the columns and up again. Of pixels that are equally near, the one from below wins, then the one
// in the same row, then the one from above. Of two in the same row, the one on the side of the
// frame's nearer edge wins, so that a mirrored frame gives the mirrored result.

#include "region_spread.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "color_run.h"

namespace kvx {
namespace {

constexpr int kNone = -1;

// Means of up to `most` numbers, (sum + count / 2) / count cut toward zero: by multiplication, as
// division takes longer than all else here.
class Means {
 public:
  explicit Means(int most) : parts_(most + 1) {
    for (int count = 1; count <= most; ++count) parts_[count] = 1.0 / count;
  }

  int32_t Of(int64_t sum, int count) const {
    const double rounded = static_cast<double>(sum + count / 2);
    // Half a unit more, away from zero, so that no rounding error misses a whole quotient.
    return static_cast<int32_t>((rounded + (rounded < 0 ? -0.5 : 0.5)) * parts_[count]);
  }

 private:
  std::vector<double> parts_;
};

}  // namespace

RegionSpread::RegionSpread(const PassContext& pass, const KelImg& region, const KelImg& distance)
    : pass_(pass), distance_(distance), inRow_(pass.planes.Get(0)), nearest_(pass.planes.Get(1)) {
  FindInRows(region);
  FindInColumns();
}

void RegionSpread::FindInRows(const KelImg& region) {
  const Region source(region);
  const int width = pass_.width;
  pass_.workers.ForRows(pass_.height, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      const uint8_t* const bits = source.Row(y);
      int32_t* const row = inRow_ + size_t(y) * width;
      int32_t near = kNone;
      for (int x = 0; x < width; ++x) {
        if (source.Test(bits, x)) near = x;
        row[x] = near;
      }
      near = kNone;
      for (int x = width - 1; x >= 0; --x) {
        if (row[x] == x) near = x;
        const int isRight = 2 * x > width - 1;
        if (near != kNone && (row[x] == kNone || near - x < x - row[x] + isRight)) row[x] = near;
      }
    }
  });
}

void RegionSpread::FindInColumns() {
  const int width = pass_.width, height = pass_.height, far = width + height;
  // Each block of columns goes down and up by itself, its columns side by side.
  pass_.workers.ForRows(
      (width + kRun - 1) / kRun,
      [&](int firstBlock, int lastBlock) {
        for (int block = firstBlock; block < lastBlock; ++block) {
          const int left = block * kRun, count = std::min(kRun, width - left);
          int32_t steps[kRun], place[kRun];
          std::fill_n(steps, kRun, far);
          std::fill_n(place, kRun, kNone);
          const auto takeRow = [&](int y) {
            const int32_t* const inRow = inRow_ + size_t(y) * width + left;
            for (int i = 0; i < count; ++i) {
              const int32_t across = inRow[i] == kNone ? far : std::abs(left + i - inRow[i]);
              const int32_t along = std::min(steps[i] + 1, far);
              const bool isNearer = across < along;
              steps[i] = isNearer ? across : along;
              place[i] = isNearer ? y * width + inRow[i] : place[i];
            }
          };
          for (int y = 0; y < height; ++y) {
            takeRow(y);
            uint16_t* const distance = distance_.Row(y) + left * distance_.step;
            std::copy_n(place, count, nearest_ + size_t(y) * width + left);
            for (int i = 0; i < count; ++i)
              distance[i * distance_.step] = static_cast<uint16_t>(std::min(steps[i], 0xFFFF));
          }
          std::fill_n(steps, kRun, far);
          std::fill_n(place, kRun, kNone);
          for (int y = height - 1; y >= 0; --y) {
            takeRow(y);
            int32_t* const nearest = nearest_ + size_t(y) * width + left;
            uint16_t* const distance = distance_.Row(y) + left * distance_.step;
            for (int i = 0; i < count; ++i) {
              const int32_t down = distance[i * distance_.step];
              const bool isNearer = down < steps[i];
              steps[i] = isNearer ? down : steps[i];
              place[i] = isNearer ? nearest[i] : place[i];
              nearest[i] = place[i];
              distance[i * distance_.step] = static_cast<uint16_t>(std::min(steps[i], 0xFFFF));
            }
          }
        }
      },
      1);
}

void RegionSpread::Smooth(std::span<int32_t* const> planes) const {
  SmoothRows(planes);
  SmoothColumns(planes);
}

void RegionSpread::SmoothRows(std::span<int32_t* const> planes) const {
  const int width = pass_.width;
  const Means means(width);
  pass_.workers.ForRows(pass_.height, [&](int first, int last) {
    std::vector<int64_t> sums(width + 1);  // of all before a place
    for (int y = first; y < last; ++y) {
      for (int32_t* const plane : planes) {
        int32_t* const row = plane + size_t(y) * width;
        for (int x = 0; x < width; ++x) sums[x + 1] = sums[x] + row[x];
        const uint16_t* distance = distance_.Row(y);
        for (int x = 0; x < width; ++x, distance += distance_.step) {
          if (*distance == 0) continue;
          const int from = std::max(x - *distance, 0), to = std::min(x + *distance + 1, width);
          row[x] = means.Of(sums[to] - sums[from], to - from);
        }
      }
    }
  });
}

void RegionSpread::SmoothColumns(std::span<int32_t* const> planes) const {
  constexpr int kBlock = 16;  // the sums of so many columns stay at hand
  const int width = pass_.width, height = pass_.height;
  const Means means(height);
  pass_.workers.ForRows(
      (width + kBlock - 1) / kBlock,
      [&](int firstBlock, int lastBlock) {
        std::vector<int64_t> sums(size_t(height + 1) * kBlock);
        for (int block = firstBlock; block < lastBlock; ++block) {
          const int left = block * kBlock, count = std::min(kBlock, width - left);
          for (int32_t* const plane : planes) {
            for (int y = 0; y < height; ++y) {
              const int32_t* const row = plane + size_t(y) * width + left;
              const int64_t* const above = &sums[size_t(y) * kBlock];
              int64_t* const below = &sums[size_t(y + 1) * kBlock];
              for (int i = 0; i < count; ++i) below[i] = above[i] + row[i];
            }
            for (int y = 0; y < height; ++y) {
              int32_t* const row = plane + size_t(y) * width + left;
              const uint16_t* distance = distance_.Row(y) + left * distance_.step;
              for (int i = 0; i < count; ++i, distance += distance_.step) {
                if (*distance == 0) continue;
                const int from = std::max(y - *distance, 0);
                const int to = std::min(y + *distance + 1, height);
                row[i] = means.Of(sums[size_t(to) * kBlock + i] - sums[size_t(from) * kBlock + i],
                                  to - from);
              }
            }
          }
        }
      },
      1);
}

}  // namespace kvx
