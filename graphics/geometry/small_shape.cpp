// Rows of bits, one for each quarter pixel. A line sets those that it touches; where it crosses a row, it
// also changes the winding numbers of all behind it (drawn in tile_scanner.h).
#include "small_shape.h"

#include <smmintrin.h>

#include <algorithm>
#include <array>

#include "path_marker.h"
#include "tile_scanner.h"

namespace olm {
namespace {

constexpr int kQuarters = 4;                      // of a pixel, in each direction
constexpr int kMostWidth = 30, kMostHeight = 32;  // in pixels
// A row has a bit for each quarter. Those of the first pixel are spare: rounded slopes may lead a
// little beyond the left side. The last rows are for lines that end on the bottom, and corners there.
constexpr int kColumns = 128, kSpare = kQuarters, kRows = (kMostHeight + 1) * kQuarters;

constexpr int Floor(Fixed v) { return v >> 16; }
constexpr int Ceil(Fixed v) { return (v + 0xFFFF) >> 16; }

// For each column the bits from there on.
struct alignas(16) RowBits {
  uint64_t low, high;
};
constexpr auto kFrom = [] {
  std::array<RowBits, kColumns + 1> from{};
  for (int i = 0; i < kColumns; ++i)
    from[static_cast<size_t>(i)] = {i < 64 ? ~uint64_t{0} << i : 0,
                                    ~uint64_t{0} << std::max(i - 64, 0)};
  return from;
}();
// The bits from the column of a place on, and those behind a stretch that ends at a place.
__m128i From(Fixed x) {
  return _mm_load_si128(
      reinterpret_cast<const __m128i*>(kFrom.data() + (static_cast<uint32_t>(x) >> 16)));
}
__m128i Behind(Fixed x) { return From(x + 0xFFFF); }

// `kPlanes`: how many bits winding numbers have.
template <int kPlanes>
class SmallShape : public PathMarker<SmallShape<kPlanes>> {
 public:
  // The sides of the shape in quarters; the upper left one is that of a pixel.
  SmallShape(int left, int top, int right, int bottom)
      : PathMarker<SmallShape>(left - kSpare, top),
        right_(right - this->left_),
        bottom_(bottom - top) {
    const int rows = bottom_ + kQuarters;
    std::fill_n(touched_, rows, __m128i{});
    for (auto& plane : crossed_) std::fill_n(plane, rows, __m128i{});
    std::ranges::fill(lines_, __m128i{});
  }

  bool Cross(const CrossingLine& line) {
    const Fixed left = std::min(line.slope, 0), right = std::max(line.slope, 0);
    Fixed x = line.exit;
    Cross(line.top, std::min(line.begin, x), std::max(line.begin, x), line.isDown);
    for (int row = line.top + 1; row < line.end; ++row, x += line.slope)
      Cross(row, x + left, x + right, line.isDown);
    if (line.reached > line.end) Touch(line.end, std::min(x, line.last), std::max(x, line.last));
    return true;
  }
  void Touch(int row, Fixed from, Fixed to) {
    touched_[row] = _mm_or_si128(touched_[row], _mm_xor_si128(From(from), Behind(to)));
  }
  void Cover(int row, int column) {
    Touch(row, column * kFixedOne, (column + 1) * kFixedOne);
    right_ = std::max(right_, column + 1);
    bottom_ = std::max(bottom_, row + 1);
  }
  bool IsCovered(int row, int column) const {
    const __m128i bit = _mm_xor_si128(From(column * kFixedOne), From((column + 1) * kFixedOne));
    return _mm_testc_si128(Covered(row), bit);
  }

  // The most lines that cross a row, up to 255.
  int MostLines() const {
    __m128i most{};
    for (const __m128i& rows : lines_) most = _mm_max_epu8(most, rows);
    most = _mm_sub_epi8(_mm_set1_epi8(-1), most);
    // The processor finds the least 16-bit number, so each pair of bytes is reduced first.
    most = _mm_min_epu8(most, _mm_srli_epi16(most, 8));
    return 255 - (_mm_extract_epi16(_mm_minpos_epu16(most), 0) & 255);
  }

  void Put(const SquarePath& path, CoverageSink& sink) const;

 private:
  void Cross(int row, Fixed from, Fixed to, bool isDown);
  __m128i Covered(int row) const {
    __m128i covered = touched_[row];
    for (const auto& plane : crossed_) covered = _mm_or_si128(covered, plane[row]);
    return covered;
  }

  int right_, bottom_;  // from the upper left corner
  // Rows are aligned, so that none lies across two cache lines.
  alignas(64) __m128i touched_[kRows];
  __m128i crossed_[kPlanes][kRows];   // the bits of the winding numbers
  __m128i lines_[(kRows + 15) / 16];  // a byte for each row: how many cross it
};

template <int kPlanes>
inline void SmallShape<kPlanes>::Cross(int row, Fixed from, Fixed to, bool isDown) {
  __m128i behind = Behind(to);
  touched_[row] = _mm_or_si128(touched_[row], _mm_xor_si128(From(from), behind));
  if (kPlanes > 1) ++reinterpret_cast<uint8_t*>(lines_)[row];
  const __m128i isBack = _mm_set1_epi32(isDown ? 0 : -1);
  for (auto& plane : crossed_) {  // adds 1 to the winding numbers, or takes it away
    const __m128i before = plane[row];
    plane[row] = _mm_xor_si128(before, behind);
    if (kPlanes > 1) behind = _mm_and_si128(_mm_xor_si128(before, isBack), behind);
  }
}

// ---- Its pixels ----

// The coverage of a pixel is 16 for each quarter, but 255 for all.
template <int kPlanes>
void SmallShape<kPlanes>::Put(const SquarePath& path, CoverageSink& sink) const {
  constexpr size_t kRowBytes = kColumns / kQuarters;
  alignas(16) uint8_t pixels[kRows / kQuarters * kRowBytes + CoverageBand::kSlack];
  const __m128i ones = _mm_setr_epi8(0, 1, 1, 2, 1, 2, 2, 3, 1, 2, 2, 3, 2, 3, 3, 4);
  const __m128i fourBits = _mm_set1_epi8(0x0F), all = _mm_set1_epi8(kQuarters * kQuarters);
  const auto coverage = [&](__m128i count) {
    return _mm_or_si128(_mm_slli_epi16(_mm_and_si128(count, fourBits), 4),
                        _mm_cmpeq_epi8(count, all));
  };
  const int rows = (bottom_ + kQuarters - 1) / kQuarters;
  for (int y = 0; y < rows; ++y) {
    __m128i even{}, odd{};  // how many quarters are covered, in every other pixel
    for (int i = 0; i < kQuarters; ++i) {
      const __m128i bits = Covered(y * kQuarters + i);
      even = _mm_add_epi8(even, _mm_shuffle_epi8(ones, _mm_and_si128(bits, fourBits)));
      odd = _mm_add_epi8(odd,
                         _mm_shuffle_epi8(ones, _mm_and_si128(_mm_srli_epi16(bits, 4), fourBits)));
    }
    even = coverage(even);
    odd = coverage(odd);
    const __m128i first = _mm_unpacklo_epi8(even, odd), second = _mm_unpackhi_epi8(even, odd);
    // Rows are stored without the spare pixel: vectors read from the start of a row then match those that were stored,
    // and needn't wait.
    auto* to = reinterpret_cast<__m128i*>(pixels + static_cast<size_t>(y) * kRowBytes);
    _mm_store_si128(to, _mm_alignr_epi8(second, first, kSpare / kQuarters));
    _mm_store_si128(to + 1, _mm_srli_si128(second, kSpare / kQuarters));
  }
  const int left = this->left_, top = this->top_;
  const Rect16& clip = path.clip;
  const Rect16 visible{path.PixelX(clip.left), path.PixelY(clip.top), path.PixelX(clip.right),
                       path.PixelY(clip.bottom)};
  Rect16 bounds{path.PixelX(left + kSpare), path.PixelY(top),
                path.PixelX(left + right_ + kQuarters - 1), path.PixelY(top + rows * kQuarters)};
  if (IntersectRect(bounds, visible, bounds)) sink.PutBand({bounds, pixels, kRowBytes});
}

enum class Result { Done, Refused, TooManyLines };

template <int kPlanes>
Result Scan(const SquarePath& path, std::span<const FixedPathPoint> points, const Rect32& squares,
            CoverageSink& sink) {
  SmallShape<kPlanes> shape(squares.left, squares.top, squares.right, squares.bottom);
  if (!shape.Mark(points, path.clip, kQuarters) || !shape.AddCorners()) return Result::Refused;
  if (kPlanes > 1 && PlanesFor(FillRule::NonZero, shape.MostLines()) > kPlanes)
    return Result::TooManyLines;
  shape.Put(path, sink);
  return Result::Done;
}

}  // namespace

bool ScanSmallShape(const SquarePath& path, std::span<const FixedPathPoint> points,
                    const Rect32& bounds, const PathTurns& turns, FillRule rule,
                    CoverageSink& sink) {
  const Rect16& clip = path.clip;
  const Rect32 squares{Floor(bounds.left) & -kQuarters, Floor(bounds.top) & -kQuarters,
                       Ceil(bounds.right), Ceil(bounds.bottom)};
  if (squares.right - squares.left > kMostWidth * kQuarters ||
      squares.bottom - squares.top > kMostHeight * kQuarters || squares.left < clip.left ||
      squares.top < clip.top || squares.right > clip.right || squares.bottom > clip.bottom)
    return false;
  if (PlanesFor(rule, turns.count) == 1)
    return Scan<1>(path, points, squares, sink) == Result::Done;
  // Where few lines cross a row on average, hardly any row has twice as many.
  constexpr int64_t kFew = 4;
  Result result = Result::TooManyLines;
  if (turns.height < kFew * (bounds.bottom - bounds.top))
    result = Scan<2>(path, points, squares, sink);
  if (result == Result::TooManyLines) result = Scan<4>(path, points, squares, sink);
  return result == Result::Done;
}

}  // namespace olm
