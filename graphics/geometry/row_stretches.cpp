#include "row_stretches.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "path_marker.h"
#include "shape_lines.h"

namespace olm {
namespace {

// A shape that begins in the middle of a side comes back to that side at its end: a third turn.
constexpr int kMostTurns = 3;

using Four = uint32_t __attribute__((vector_size(16)));

class SideMarker : public PathMarker<SideMarker> {
 public:
  // `count`: of the rows, of which all arrays have a few more.
  SideMarker(int left, int top, int count, RowStretches::Rows& rows)
      : PathMarker(left, top), count_(count), rows_(rows) {
    std::fill_n(rows.least, count, INT_MAX);
    std::fill_n(rows.most, count, INT_MIN);
  }

  bool Cross(const CrossingLine& line) {
    const int direction = line.isDown ? 1 : -1;
    if (direction != direction_) {
      (line.isDown ? rows_.first : rows_.end) = line.isDown ? line.top : line.end;
      if (++turns_ > kMostTurns) return false;
      direction_ = direction;
    }
    PutPlaces(line);
    if (line.reached > line.end) {
      const Fixed foot = line.ExitOf(line.end - 1);
      Touch(line.end, std::min(foot, line.last), std::max(foot, line.last));
    }
    return true;
  }
  void Touch(int row, Fixed from, Fixed to) {
    if (row < 0 || row >= count_) return;
    rows_.least[row] = std::min(rows_.least[row], from);
    rows_.most[row] = std::max(rows_.most[row], to);
  }
  void Cover(int row, int column) { Touch(row, column * kFixedOne, (column + 1) * kFixedOne); }
  bool IsCovered(int row, int column) {
    needsRowAbove_ |= row < 0;
    if (row < 0 || row >= count_) return false;
    Fixed least = rows_.least[row], most = rows_.most[row];
    for (const RowStretches::Side& side : rows_.sides) {
      least = std::min({least, side.entry[row], side.exit[row]});
      most = std::max({most, side.entry[row], side.exit[row]});
    }
    return least >> 16 <= column && column * kFixedOne < most;
  }
  // Whether a corner depends on the row above the area, which only ShapeLines looks at.
  bool NeedsRowAbove() const { return needsRowAbove_; }

 private:
  // Writes the places of a line, four rows at a time. Rows written beyond its end are overwritten by the next line of
  // the side, or restored where that line has been marked before.
  void PutPlaces(const CrossingLine& line) {
    const int top = std::max(line.top, 0), end = std::min(line.end, count_);
    if (top >= end) return;
    const auto [entries, exits] = rows_.sides[line.isDown ? 0 : 1];
    const bool comesBack = turns_ == kMostTurns;
    const int next = line.isDown ? end : top - 4;
    Four nextEntries{}, nextExits{};
    if (comesBack) nextEntries = Load(entries + next), nextExits = Load(exits + next);
    const auto slope = static_cast<uint32_t>(line.slope);
    const int first = line.isDown ? top : end - 4, step = line.isDown ? 4 : -4;
    Four exit = static_cast<uint32_t>(line.ExitOf(first)) + Four{0, 1, 2, 3} * slope;
    const Four way = Four{} + static_cast<uint32_t>(step) * slope;
    int row = first;
    for (int left = end - top; left > 0; left -= 4, row += step, exit += way) {
      Store(exit - slope, entries + row);
      Store(exit, exits + row);
    }
    if (top == line.top) entries[top] = line.begin;
    if (comesBack) Store(nextEntries, entries + next), Store(nextExits, exits + next);
  }
  static Four Load(const Fixed* from) {
    Four places;
    std::memcpy(&places, from, sizeof places);
    return places;
  }
  static void Store(const Four& places, Fixed* to) { std::memcpy(to, &places, sizeof places); }

  const int count_;
  RowStretches::Rows& rows_;
  int direction_ = 0, turns_ = 0;  // of the lines that cross rows
  bool needsRowAbove_ = false;
};

}  // namespace

bool RowStretches::Find(std::span<const FixedPathPoint> points, const PathTurns& turns,
                        const Rect16& clip, const Rect32& area, int squaresPerPixel) {
  if (!turns.isOneSubpath || turns.count > kMostTurns) return false;
  // Arrays are aligned to cache lines. Around each there is room for vectors that are written beyond its end.
  constexpr size_t kBand = ShapeLines::kMostBandRows, kLine = 64 / sizeof(Fixed), kArrays = 6;
  const size_t count = (static_cast<size_t>(area.bottom - area.top) / kBand + 1) * kBand,
               size = count + kLine;
  if (room_.size() < kArrays * size + 2 * kLine) room_.resize(kArrays * size + 2 * kLine);
  Fixed* next = room_.data() + 2 * kLine;
  next -= reinterpret_cast<uintptr_t>(next) / sizeof(Fixed) % kLine;
  for (Fixed** array : {&rows_.sides[0].entry, &rows_.sides[0].exit, &rows_.sides[1].entry,
                        &rows_.sides[1].exit, &rows_.least, &rows_.most})
    *array = std::exchange(next, next + size);
  SideMarker marker(area.left, area.top, static_cast<int>(count), rows_);
  return marker.Mark(points, clip, squaresPerPixel) && marker.AddCorners() &&
         !marker.NeedsRowAbove();
}

}  // namespace olm
