#include "edge_bleeding.h"

#include <algorithm>
#include <cstring>

#include "olm_memory.h"

namespace olm {
namespace {

// Fills the gaps of one row or column: `length` pixels from `start` on, `step` pixels apart. The
// first half of a gap takes the colour before it, the rest the colour after it.
void BleedLine(const Band& band, Vector<uint8_t>& colored, size_t start, size_t step, int length) {
  constexpr int kReach = 10;
  const auto fill = [&](int first, int end, int from) {
    for (int i = first; i < end; ++i) {
      std::memcpy(band.Pixel(start + i * step) + 1, band.Pixel(start + from * step) + 1,
                  band.pixelBytes - 1);
      colored[start + i * step] = true;
    }
  };
  for (int first = 0, end; first < length; first = end + 1) {
    for (end = first; end < length && !colored[start + end * step];) ++end;
    const int gap = end - first, half = std::min(gap / 2, kReach);
    if (first > 0) fill(first, first + (gap == 1 && end == length ? 1 : half), first - 1);
    if (end < length) fill(end - std::min(gap - half, kReach), end, end);
  }
}

}  // namespace

void BleedEdges(const Band& band) {
  Vector<uint8_t> colored(band.Count());
  for (size_t i = 0; i < colored.size(); ++i) colored[i] = *band.Pixel(i) != 0;
  if (std::ranges::find(colored, 0) == colored.end()) return;
  const size_t width = band.width;
  for (int y = 0; y < band.rows; ++y) BleedLine(band, colored, y * width, 1, band.width);
  for (int x = 0; x < band.width; ++x) BleedLine(band, colored, x, width, band.rows);
}

}  // namespace olm
