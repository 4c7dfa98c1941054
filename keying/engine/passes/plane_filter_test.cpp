/*
 * Runs the filters of FilterPlane on a fixed picture of random bytes and compares every pixel with
 * a plain rule worked out from the untouched numbers. Compare tests one direction at a time, so a
 * rule only has to describe a single line; erosion is tested in both directions at once.
 */
#include "plane_filter.h"

#include <functional>

#include "pass_test.h"

namespace kvx {
namespace {

// Wider than one block of 128 columns, so column filters also work on a narrower second block of
// 22. The small height lets many sizes reach beyond the picture.
constexpr int kWidth = 150, kHeight = 13;

struct FilterPlaneTest : PassTest {
  FilterPlaneTest() : numbers(kWidth * kHeight) {
    uint32_t random = 9;
    for (uint8_t& number : numbers) number = (random = random * 1664525 + 1013904223) >> 24;
  }

  using Filter = std::function<void(FilterPlane<uint8_t>&)>;
  // Row by row, `expected(line, at)` tells what a place of a row or column becomes.
  using Rule = std::function<int(const std::vector<int>& line, int at)>;

  void Compare(const Filter& across, const Filter& down, const Rule& rule) {
    for (const bool alongRows : {true, false}) {
      // The size is set before the FilterPlane is made, since its constructor fetches the pointers
      // to the work planes.
      planes.SetSize(kWidth, kHeight);
      const PassContext pass{controls, workers, planes, kWidth, kHeight, 255};
      FilterPlane<uint8_t> plane(pass);
      for (int y = 0; y < kHeight; ++y) std::copy_n(&numbers[y * kWidth], kWidth, plane.Row(y));
      (alongRows ? across : down)(plane);
      for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
          std::vector<int> line(alongRows ? kWidth : kHeight);
          for (size_t i = 0; i < line.size(); ++i)
            line[i] = alongRows ? numbers[y * kWidth + i] : numbers[i * kWidth + x];
          // Row is asked again after the filter, because filters may swap the two planes.
          ASSERT_EQ(plane.Row(y)[x], rule(line, alongRows ? x : y)) << x << ", " << y;
        }
      }
    }
  }

  std::vector<uint8_t> numbers;
};

TEST_F(FilterPlaneTest, GrowsByWholeAndPartOfPixels) {
  for (const int size : {0, 1, 3, 6, 100}) {
    Compare([&](auto& plane) { plane.Grow(size, 0); }, [&](auto& plane) { plane.Grow(0, size); },
            [&](const std::vector<int>& line, int at) {
              const int first = std::max(at - size, 0);
              const int last = std::min(at + size, int(line.size()) - 1);
              return *std::max_element(&line[first], &line[last] + 1);
            });
  }
  // A place moves three tenths of the way to its greatest neighbour: 10 beside 21 gives (63 + 70)
  // / 10 = 13. Beyond an edge the place itself stands in for the neighbour.
  Compare([&](auto& plane) { plane.Grow(0.3, 0); }, [&](auto& plane) { plane.Grow(0, 0.3); },
          [&](const std::vector<int>& line, int at) {
            const int before = line[std::max(at - 1, 0)];
            const int after = line[std::min(at + 1, int(line.size()) - 1)];
            return (3 * std::max({before, line[at], after}) + 7 * line[at]) / 10;
          });
}

TEST_F(FilterPlaneTest, ShrinksAlongRowsAndColumns) {
  for (const int size : {0, 1, 5, 20, 1000}) {
    planes.SetSize(kWidth, kHeight);
    const PassContext pass{controls, workers, planes, kWidth, kHeight, 255};
    FilterPlane<uint8_t> plane(pass);
    for (int y = 0; y < kHeight; ++y) std::copy_n(&numbers[y * kWidth], kWidth, plane.Row(y));
    // Rows and then columns together must give the least number of the whole rectangle. At 1000
    // that is the least of the entire picture.
    plane.Shrink(size, size);
    for (int y = 0; y < kHeight; ++y) {
      for (int x = 0; x < kWidth; ++x) {
        uint8_t least = 255;
        for (int v = std::max(y - size, 0); v <= std::min(y + size, kHeight - 1); ++v)
          for (int u = std::max(x - size, 0); u <= std::min(x + size, kWidth - 1); ++u)
            least = std::min(least, numbers[v * kWidth + u]);
        ASSERT_EQ(plane.Row(y)[x], least) << x << ", " << y << ", " << size;
      }
    }
  }
}

TEST_F(FilterPlaneTest, BlursToRoundedMeans) {
  for (const int size : {1, 2, 6, 12, 100, 1000}) {
    Compare([&](auto& plane) { plane.Blur(size, 0); }, [&](auto& plane) { plane.Blur(0, size); },
            [&](const std::vector<int>& line, int at) {
              int sum = 0, count = 0;
              for (int i = at - size; i <= at + size; ++i) {
                if (i < 0 || i >= int(line.size())) continue;
                sum += line[i];
                ++count;
              }
              // Halves go up: a sum of 5 over 2 places gives (5 + 1) / 2 = 3. The filter
              // multiplies by a reciprocal instead and must match this division exactly.
              return (sum + count / 2) / count;
            });
  }
}

TEST_F(FilterPlaneTest, TakesTheMedianOfThree) {
  for (const int far : {1, 5, 80}) {
    Compare([&](auto& plane) { plane.Median(far, 0); }, [&](auto& plane) { plane.Median(0, far); },
            [&](const std::vector<int>& line, int at) {
              // Places without both partners keep their number. At distance 5 only rows 5 to 7 of
              // a column can change; at 80 nothing does, as twice the distance exceeds even the
              // width.
              if (at < far || at >= int(line.size()) - far) return line[at];
              std::array<int, 3> three = {line[at - far], line[at], line[at + far]};
              std::ranges::sort(three);
              return three[1];
            });
  }
}

}  // namespace
}  // namespace kvx
