// The outline of a path as chains of lines, sorted into bands of rows: what the tile scanner reads.
//
// Rows and columns are squares: pixels, or quarters of them. A chain goes only down or only up, and
// only to the left or to the right. It is kept as the places where it crosses the boundaries of
// rows:
//
//      row 0       /       begins in this row: its first place is where it begins
//      row 1      /        x[1], then x[2]
//      row 2      \        x[2], then x[3]
//      row 3       \_      ends in this row, which it doesn't cross
//
// In each row a chain covers the columns between its two places. Where the path has corners or
// ends, it may reach a little further: those columns are kept as touches. The chains that cross a
// row to the left of a place tell whether the place lies inside.
#pragma once

#include <algorithm>
#include <climits>
#include <cstdint>
#include <span>
#include <utility>

#include "path.h"
#include "run_buffer.h"

namespace olm {

// Chains and touches are found in the order of the path, but read band by band. They are sorted when all are known:
// linked lists would cost a cache miss for each record.
class ShapeLines {
 public:
  // The most rows that a band can have; how many it has depends on the width of the vectors.
  static constexpr int kMostBandRows = 32;

  // A long line is a chain by itself: its places follow from its slope, and it keeps what it reaches
  // in the row where it ends.
  struct Chain {
    int32_t top, end, reached;  // rows from the top of the area: crossed up to `end`
    int32_t turn;               // 1 down, -1 up; 0 covers what it passes, but encloses nothing
    bool isLine = false;
    ptrdiff_t place = 0;  // the index of its first place; below 0 it counts from the end of all
    Fixed begin = 0, exit = 0, slope = 0;  // of a line, which leaves its first row at `exit`
    Fixed last = 0;                        // where it ends
  };
  struct Touch {
    int32_t row, start, end;  // a row from the top of the area; columns from its left end
  };

  // Records in the order of the bands to which they belong.
  template <typename Record>
  class ByBand {
   public:
    std::span<const Record> In(size_t band) const {
      const uint32_t first = band > 0 ? ends_[band - 1] : 0;
      return {records_.data() + first, records_.data() + ends_[band]};
    }

    void Begin(size_t bands) {
      found_.clear();
      ends_.assign(bands, 0);
      latest_ = 0;
      isInOrder_ = true;
    }
    Record& Add(int band) {
      isInOrder_ &= band >= latest_;
      latest_ = band;
      ++ends_[static_cast<size_t>(band)];
      return found_.emplace_back();
    }
    // `bandOf` tells the band of a record.
    template <typename BandOf>
    void Sort(BandOf bandOf) {
      uint32_t sum = 0;
      if (isInOrder_) {  // as most small shapes are, whose time a copy would show in
        for (uint32_t& end : ends_) end = sum += end;
        return records_.swap(found_);
      }
      for (uint32_t& end : ends_) sum += std::exchange(end, sum);  // where each begins
      if (records_.size() < sum) records_.resize(sum);
      for (const Record& record : found_)
        records_[ends_[static_cast<size_t>(bandOf(record))]++] = record;
    }

   private:
    Vector<Record> found_, records_;
    Vector<uint32_t> ends_;  // of each band; before they are sorted, how many it has
    int latest_;             // the band of the latest record
    bool isInOrder_;
  };

  // Takes apart a path. Rows outside the clip are left out; `area` must hold the others.
  void Build(std::span<const FixedPathPoint> points, FillRule rule, const Rect16& clip,
             int squaresPerPixel);

  // Where a chain enters its rows, and where it leaves the last one. A band's worth before and
  // behind can be read, too.
  const Fixed* Places(const Chain& chain) const {
    return (chain.place < 0 ? places_.data() + places_.size() : places_.data()) + chain.place;
  }

  Rect32 area;   // its rows begin with those of a pixel
  int bandRows;  // a power of two
  size_t bands;
  ByBand<Chain> chains;  // each in the band in which it begins
  ByBand<Touch> touches;
  // Tips: ends of the shape that touch a row from above, each in the band of the row above. A tip
  // covers those of its columns that aren't covered in the row above; columns covered by other tips
  // don't count.
  ByBand<Touch> tips;
  int turns;  // how often the path begins to go down or up: at most so many chains cross a row
  bool touchesTop;  // a tip lies in the first row of the clip

 private:
  // Lines that cross at least so many rows are stored as lines. Those of a curve are better joined
  // to chains, up to a greater length.
  static constexpr int kLong = 8, kLongInCurve = 32;
  static constexpr size_t kSpare = kMostBandRows + 4;

  void StartSubpath(FixedPoint start);
  void EndSubpath();
  void LineTo(FixedPoint to, Fixed slope, int longFrom = kLong);
  void StepTo(FixedPoint from, FixedPoint to);
  bool GoesOn(FixedPoint from, FixedPoint to, Fixed slope, int longFrom);
  Fixed CrossRows(FixedPoint from, FixedPoint to, Fixed slope, bool isLong);
  void WatchBottom(FixedPoint from, FixedPoint to, Fixed foot);

  // Makes room for more places, and for those around them that are read or written with them, four
  // or a band at a time.
  void Reserve(size_t more) {
    const size_t needed = down_ + up_ + more + 2 * kSpare;
    if (needed > places_.size()) Grow(needed);
  }
  void Grow(size_t needed);
  // Whether a line that enters the row of a corner at a and leaves it at b goes on to the side to
  // which the chain leads.
  bool Leans(Fixed a, Fixed b, Fixed slope) const {
    constexpr Fixed kRounding = 2;
    const Fixed lean = slope != 0 ? slope : lean_;
    return (lean_ == 0 || (lean ^ lean_) >= 0) && (lean < 0 || b >= a - kRounding) &&
           (lean > 0 || b <= a + kRounding);
  }
  void StartChain(int direction, int row);
  void EndChain();
  Chain& AddChain(int top, int end, int turn);
  void JoinColumns();

  // The column behind x, also where the next one is beyond what a Fixed holds.
  static constexpr int End(Fixed x) { return (x >> 16) + ((x & 0xFFFF) != 0); }

  // ---- What the path reaches in the present row ----
  struct Reach {
    Fixed least = INT_MAX, most = INT_MIN;

    void Add(Fixed x) { least = std::min(least, x), most = std::max(most, x); }
    void Add(const Reach& r) { least = std::min(least, r.least), most = std::max(most, r.most); }
  };
  void TouchRow(int row, const Reach& reach);
  void LeaveRow(int row);
  // The chain itself covers the columns from a to b. A touch is added only if the path has reached
  // further in this row.
  void LeaveRow(int row, Fixed a, Fixed b) {
    const Fixed least = std::min(a, b), most = std::max(a, b);
    if (reach_.least >> 16 >= least >> 16 && End(reach_.most) <= End(most)) return;
    reach_.Add(a);
    reach_.Add(b);
    TouchRow(row, reach_);
  }

  // The lowest end of a chain that lies on a boundary of rows, with the lines that run along it.
  struct Bottom {
    bool isOpen = false;
    Reach reach{};
    Reach feet{};           // where lines lead to the boundary and leave it
    bool isBeside = false;  // a line comes from the right, and so covers the column behind it
  };
  void AddTip(const Bottom& bottom, int row);
  void AddTip(const Touch& tip);
  int BandOf(int row) const { return row >> bandBits_; }
  int BandOfTip(const Touch& tip) const { return BandOf(std::max(tip.row - 1, 0)); }

  int bandBits_;           // a row's are those above
  int firstRow_, endRow_;  // of the clip
  bool outline_;
  Vector<Fixed> places_;  // of chains that go down from the start on, of the others from the end
  size_t down_, up_;      // how many are used
  // The present chain.
  int top_, end_;
  ptrdiff_t place_;
  int direction_;  // of the chain to which the next line may belong: 1 down, -1 up, 0 none
  Fixed lean_;     // the slope of one of its lines: all lead to the same side

  // The present subpath.
  FixedPoint start_, last_;
  Reach reach_;
  Bottom bottom_, first_;  // where it is now, and where it began
  int turn_;               // of the last line that isn't flat; 0: none yet
  bool isEmpty_;

  // Its lines along the boundary of two columns.
  struct Column {
    Fixed x;
    int top, end, turn;
  };
  Vector<Column> columns_;
  Vector<int> curves_;  // the lines of each
};

}  // namespace olm
