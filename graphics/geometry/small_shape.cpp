// Rows of bits, one for each quarter pixel. A line sets those that it touches; where it crosses a row, it
// also changes the winding numbers of all behind it (drawn in tile_scanner.h).
//
// ShapeLines covers further quarters, by rules that have to lead to the same pixels here:
//
// 1. Upright lines: where a subpath goes down and up along the same boundary of two columns, the right
//    one is covered in the rows that both lines reach (there: JoinColumns).
// 2. Corners: where a line leads down to a corner of four quarters and the next one up again, the lower
//    right quarter is covered, unless the upper right one is (AddTip). Elsewhere on the boundary of two
//    rows the lines themselves touch the quarter above.
// 3. Flat lines along the boundary of two rows touch nothing. But where the path has come down to one and
//    another follows, they may lead to a tip beyond the lines around them: such a shape is refused.
//
// Corners and tips also arise where a subpath closes, between its last line and its first one.
#include "small_shape.h"

#include <smmintrin.h>

#include <algorithm>
#include <array>
#include <climits>

#include "fixed_curve.h"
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
constexpr bool IsOnBoundary(Fixed v) { return !(v & 0xFFFF); }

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
// From the column of a place on, and behind what ends there.
__m128i From(Fixed x) {
  return _mm_load_si128(
      reinterpret_cast<const __m128i*>(kFrom.data() + (static_cast<uint32_t>(x) >> 16)));
}
__m128i Behind(Fixed x) { return From(x + 0xFFFF); }

// A few things of one kind. Shapes that have more of them are refused.
template <typename T>
class Few {
 public:
  [[nodiscard]] bool Add(const T& item) {
    if (count_ == std::size(items_)) return false;
    items_[count_++] = item;
    return true;
  }
  void Clear() { count_ = 0; }
  const T* begin() const { return items_; }
  const T* end() const { return items_ + count_; }

 private:
  T items_[16];
  size_t count_ = 0;
};

// `kPlanes`: how many bits winding numbers have.
template <int kPlanes>
class SmallShape {
 public:
  // The sides of the shape in quarters; the upper left one is that of a pixel.
  SmallShape(int left, int top, int right, int bottom)
      : left_(left - kSpare), top_(top), right_(right - left_), bottom_(bottom - top) {
    const int rows = bottom_ + kQuarters;
    std::fill_n(touched_, rows, __m128i{});
    for (auto& plane : crossed_) std::fill_n(plane, rows, __m128i{});
  }

  // Both are false for a shape that must be refused.
  bool Mark(std::span<const FixedPathPoint> points, const Rect16& clip);
  bool AddCorners();

  void Put(const SquarePath& path, CoverageSink& sink) const;

 private:
  // A stretch of a row, and the columns that it touches.
  struct Stretch {
    int row;
    Fixed from, to;

    __m128i Columns() const { return _mm_xor_si128(From(from), Behind(to)); }
  };
  static Stretch ColumnBehind(FixedPoint p) { return {Floor(p.y), p.x, p.x + 1}; }
  struct Upright {
    Fixed x;
    int top, end;
    bool isDown;
  };

  FixedPoint Place(FixedPoint p) const { return {p.x - left_ * kFixedOne, p.y - top_ * kFixedOne}; }
  void StartSubpath(FixedPoint start);
  bool EndSubpath();
  bool LineTo(FixedPoint to, Fixed slope);
  bool CrossRows(FixedPoint from, FixedPoint to, Fixed slope, bool isFirst);
  void Cross(int row, Fixed from, Fixed to, bool isDown);
  bool AddUpright(const Upright& line);
  void Touch(const Stretch& s) { touched_[s.row] = _mm_or_si128(touched_[s.row], s.Columns()); }
  __m128i Covered(int row) const {
    __m128i covered = touched_[row];
    for (const auto& plane : crossed_) covered = _mm_or_si128(covered, plane[row]);
    return covered;
  }
  bool IsCovered(const Stretch& s) const { return _mm_testc_si128(Covered(s.row), s.Columns()); }

  const int left_, top_;
  int right_, bottom_;  // from there
  // Whole cache lines are cleared, so that no row waits for two.
  alignas(64) __m128i touched_[kRows];
  __m128i crossed_[kPlanes][kRows];  // the bits of the winding numbers
  Few<Stretch> corners_;  // rule 2: the lower right quarters, looked at when all lines are marked

  // ---- The present subpath ----
  FixedPoint start_, last_;
  bool isEmpty_;
  int direction_;          // of the last line that crossed a row: 1 down, -1 up, 0 none yet
  bool isFlat_;            // the last line lies along the boundary of two rows
  bool isAtCorner_;        // it led down to a corner of four quarters
  bool beginsFlat_;        // the first line lies along the boundary of two rows
  bool beginsAtCorner_;    // the first line leads up from a corner of four quarters
  Few<Upright> uprights_;  // rule 1: lines along the boundary of two columns
};

// ---- The path ----

template <int kPlanes>
bool SmallShape<kPlanes>::Mark(std::span<const FixedPathPoint> points, const Rect16& clip) {
  StartSubpath(Place({points[0].x, points[0].y}));
  for (size_t i = 1; i < points.size(); ++i) {
    const FixedPoint point = Place({points[i].x, points[i].y});
    const PathCode code = points[i].code;
    if (code == PathCode::Curve) {
      if (i + 2 >= points.size()) break;
      bool isMarked = true;
      ForCurveLines(
          &points[i - 1], CountCurveLines(&points[i - 1], clip, kQuarters),
          [&](FixedPoint to, Fixed slope) { isMarked = isMarked && LineTo(Place(to), slope); });
      if (!isMarked) return false;
      i += 2;
      continue;
    }
    if (code != PathCode::Move && !LineTo(point, SlopeOf(last_, point))) return false;
    if (code != PathCode::Move && code != PathCode::Close) continue;
    if (!EndSubpath()) return false;
    StartSubpath(point);
  }
  return EndSubpath();
}

template <int kPlanes>
void SmallShape<kPlanes>::StartSubpath(FixedPoint start) {
  start_ = last_ = start;
  isEmpty_ = true;
  direction_ = 0;
  isFlat_ = isAtCorner_ = beginsFlat_ = beginsAtCorner_ = false;
  uprights_.Clear();
}

template <int kPlanes>
bool SmallShape<kPlanes>::EndSubpath() {
  if (last_ != start_ && !LineTo(start_, SlopeOf(last_, start_))) return false;
  if (isEmpty_) return true;
  if (direction_ == 0) return false;  // it lies within a row, and may be a dot
  if (beginsFlat_ && isFlat_ && direction_ > 0) return false;  // rule 3
  return !isAtCorner_ || !beginsAtCorner_ || corners_.Add(ColumnBehind(start_));
}

template <int kPlanes>
bool SmallShape<kPlanes>::LineTo(FixedPoint to, Fixed slope) {
  const FixedPoint from = last_;
  if (from == to) return !isEmpty_;  // alone it would be a dot
  last_ = to;
  const bool isFirst = std::exchange(isEmpty_, false);
  const int row = Floor(to.y);
  if (Floor(from.y) != row) return CrossRows(from, to, slope, isFirst);

  const bool wasFlat = std::exchange(isFlat_, from.y == to.y && IsOnBoundary(to.y));
  if (!isFlat_) Touch({row, std::min(from.x, to.x), std::max(from.x, to.x)});
  beginsFlat_ |= isFirst && isFlat_;
  isAtCorner_ = false;
  if (from.x == to.x && IsOnBoundary(to.x)) return AddUpright({to.x, row, row + 1, from.y < to.y});
  return !wasFlat || !isFlat_ || direction_ < 0;  // rule 3
}

template <int kPlanes>
bool SmallShape<kPlanes>::CrossRows(FixedPoint from, FixedPoint to, Fixed slope, bool isFirst) {
  if (slope == INT_MAX || slope == INT_MIN) return false;  // too flat to tell where it does
  const bool isDown = from.y < to.y;
  const FixedPoint upper = isDown ? from : to, lower = isDown ? to : from;
  const int top = Floor(upper.y), end = Floor(lower.y);
  Fixed x = upper.x + DevFixedMul((top + 1) * kFixedOne - upper.y, slope);
  Cross(top, std::min(upper.x, x), std::max(upper.x, x), isDown);
  const Fixed left = std::min(slope, 0), right = std::max(slope, 0);
  for (int row = top + 1; row < end; ++row, x += slope) Cross(row, x + left, x + right, isDown);
  const bool endsInRow = !IsOnBoundary(lower.y);
  if (endsInRow) Touch({end, std::min(x, lower.x), std::max(x, lower.x)});

  const bool isAtCorner = !endsInRow && IsOnBoundary(lower.x) && x == lower.x;
  if (!isDown && isAtCorner && isAtCorner_ && !corners_.Add(ColumnBehind(lower))) return false;
  beginsAtCorner_ |= isFirst && !isDown && isAtCorner;
  isAtCorner_ = isDown && isAtCorner;
  direction_ = isDown ? 1 : -1;
  isFlat_ = false;
  return slope != 0 || !IsOnBoundary(upper.x) ||
         AddUpright({upper.x, top, end + endsInRow, isDown});
}

template <int kPlanes>
inline void SmallShape<kPlanes>::Cross(int row, Fixed from, Fixed to, bool isDown) {
  __m128i behind = Behind(to);
  touched_[row] = _mm_or_si128(touched_[row], _mm_xor_si128(From(from), behind));
  const __m128i isBack = _mm_set1_epi32(isDown ? 0 : -1);
  for (auto& plane : crossed_) {  // adds 1 to the winding numbers, or takes it away
    const __m128i before = plane[row];
    plane[row] = _mm_xor_si128(before, behind);
    if (kPlanes > 1) behind = _mm_and_si128(_mm_xor_si128(before, isBack), behind);
  }
}

// Rule 1: covers the column behind this line where an earlier one leads the other way.
template <int kPlanes>
bool SmallShape<kPlanes>::AddUpright(const Upright& line) {
  for (const Upright& other : uprights_) {
    if (other.x != line.x || other.isDown == line.isDown) continue;
    for (int row = std::max(line.top, other.top); row < std::min(line.end, other.end); ++row)
      Touch({row, line.x, line.x + 1});
    right_ = std::max(right_, Floor(line.x) + 1);
  }
  return uprights_.Add(line);
}

// Rule 2. What one corner covers doesn't count for another: so all open ones are found first.
template <int kPlanes>
bool SmallShape<kPlanes>::AddCorners() {
  Few<Stretch> open;
  for (const Stretch& corner : corners_)
    if (!IsCovered({corner.row - 1, corner.from, corner.to}) && !open.Add(corner)) return false;
  for (const Stretch& corner : open) {
    Touch(corner);
    right_ = std::max(right_, Floor(corner.from) + 1);
    bottom_ = std::max(bottom_, corner.row + 1);
  }
  return true;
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
    // Without the spare pixel, so that who reads a row from its start finds what was stored at once.
    auto* to = reinterpret_cast<__m128i*>(pixels + static_cast<size_t>(y) * kRowBytes);
    _mm_store_si128(to, _mm_alignr_epi8(second, first, kSpare / kQuarters));
    _mm_store_si128(to + 1, _mm_srli_si128(second, kSpare / kQuarters));
  }
  const Rect16& clip = path.clip;
  const Rect16 visible{path.PixelX(clip.left), path.PixelY(clip.top), path.PixelX(clip.right),
                       path.PixelY(clip.bottom)};
  Rect16 bounds{path.PixelX(left_ + kSpare), path.PixelY(top_),
                path.PixelX(left_ + right_ + kQuarters - 1), path.PixelY(top_ + rows * kQuarters)};
  if (IntersectRect(bounds, visible, bounds)) sink.PutBand({bounds, pixels, kRowBytes});
}

template <int kPlanes>
bool Scan(const SquarePath& path, std::span<const FixedPathPoint> points, const Rect32& squares,
          CoverageSink& sink) {
  SmallShape<kPlanes> shape(squares.left, squares.top, squares.right, squares.bottom);
  if (!shape.Mark(points, path.clip) || !shape.AddCorners()) return false;
  shape.Put(path, sink);
  return true;
}

// How often a path begins to go down or up, at most.
int CountTurns(std::span<const FixedPathPoint> points) {
  int turns = 0, direction = 0;
  for (size_t i = 1; i < points.size(); ++i) {
    const int next = (points[i].y > points[i - 1].y) - (points[i].y < points[i - 1].y);
    if (points[i].code == PathCode::Move)
      direction = 0;
    else if (next != 0 && std::exchange(direction, next) != next)
      ++turns;
    if (points[i].code == PathCode::Close) direction = 0;
  }
  return turns;
}

}  // namespace

bool ScanSmallShape(const SquarePath& path, std::span<const FixedPathPoint> points,
                    const Rect32& bounds, FillRule rule, CoverageSink& sink) {
  const Rect16& clip = path.clip;
  const Rect32 squares{Floor(bounds.left) & -kQuarters, Floor(bounds.top) & -kQuarters,
                       Ceil(bounds.right), Ceil(bounds.bottom)};
  if (squares.right - squares.left > kMostWidth * kQuarters ||
      squares.bottom - squares.top > kMostHeight * kQuarters || squares.left < clip.left ||
      squares.top < clip.top || squares.right > clip.right || squares.bottom > clip.bottom)
    return false;
  switch (rule == FillRule::NonZero ? PlanesFor(rule, CountTurns(points)) : 1) {
    case 1:
      return Scan<1>(path, points, squares, sink);
    case 2:
      return Scan<2>(path, points, squares, sink);
    case 3:
    case 4:
      return Scan<4>(path, points, squares, sink);
    default:
      return false;
  }
}

}  // namespace olm
