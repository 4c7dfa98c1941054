// Stretches levels within a square window around each pixel: those below 0 up to it, or those above
// full scale down to it, in proportion to the extremes of the window. Levels in between stay as
// they are unless the window reaches beyond the bound.
//
// Rows must be asked for from top to bottom. A stretch reads the rows of its source as it needs
// them, and keeps as many as the window is high.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <limits>
#include <type_traits>
#include <vector>

#include "backing_model.h"
#include "color_run.h"
#include "kel_image.h"

namespace kvx {

// Rows of numbers, with room for loops that run past their end.
template <typename Level>
class LevelRows {
 public:
  LevelRows(int count, int width) : width_(width + kRun), levels_(size_t(count) * width_) {}
  Level* operator[](int row) { return levels_.data() + size_t(row) * width_; }

 private:
  int width_;
  std::vector<Level> levels_;
};

// The least and the greatest level around each place of a row.
template <typename Level>
class RowExtremes {
 public:
  RowExtremes(int width, int radius)
      : width_(width), radius_(radius), low_(2, width + 2 * radius), high_(2, width + 2 * radius) {}

  void Find(const Level* row, Level* least, Level* greatest) {
    using Limits = std::numeric_limits<Level>;
    const int window = 2 * radius_ + 1;
    int length = width_ + 2 * radius_;
    Pad(low_[0], row, Limits::max());
    Pad(high_[0], row, Limits::min());
    // Two windows of n places make one of up to 2 n.
    int from = 0, reach = 1;
    for (; reach * 2 <= window; reach *= 2, from ^= 1) {
      length -= reach;
      Join(low_[from], high_[from], reach, length, low_[from ^ 1], high_[from ^ 1]);
    }
    Join(low_[from], high_[from], window - reach, width_, least, greatest);
  }

 private:
  void Pad(Level* padded, const Level* row, Level edge) {
    std::fill_n(padded, radius_, edge);
    std::copy_n(row, width_, padded + radius_);
    std::fill_n(padded + radius_ + width_, radius_, edge);
  }

  static void Join(const Level* __restrict low, const Level* __restrict high, int step, int count,
                   Level* __restrict least, Level* __restrict greatest) {
    for (int x = 0; x < count; ++x) {
      least[x] = Min(low[x], low[x + step]);
      greatest[x] = Max(high[x], high[x + step]);
    }
  }

  int width_, radius_;
  LevelRows<Level> low_, high_;
};

// The least and the greatest level of every column in a window of rows that moves down: a queue
// made of two stacks. `newest_` has the extremes of the rows that were added since the last turn. A
// turn computes the extremes from each row of the window to the last one, which are then used up
// one by one: whatever the height of the window, a row costs three steps.
template <typename Level>
class ColumnExtremes {
 public:
  ColumnExtremes(int width, int window)
      : width_(width), low_(window, width), high_(window, width), newest_(2, width) {
    Clear();
  }

  void Add(const Level* row) {
    Join(newest_[0], newest_[1], row, row, newest_[0], newest_[1]);
    ++added_;
  }

  // Forgets the oldest row. `rowAt(i)` is the i-th oldest row still in the window.
  template <typename RowAt>
  void Drop(RowAt rowAt) {
    if (ready_ == 0) {
      const Level* last = rowAt(added_ - 1);
      std::copy_n(last, width_, low_[0]);
      std::copy_n(last, width_, high_[0]);
      for (int i = 1; i < added_; ++i) {
        const Level* row = rowAt(added_ - 1 - i);
        Join(low_[i - 1], high_[i - 1], row, row, low_[i], high_[i]);
      }
      ready_ = added_;
      Clear();
    }
    --ready_;
  }

  void Find(Level* least, Level* greatest) {
    if (ready_ == 0) {
      std::copy_n(newest_[0], width_, least);
      std::copy_n(newest_[1], width_, greatest);
    } else {
      Join(low_[ready_ - 1], high_[ready_ - 1], newest_[0], newest_[1], least, greatest);
    }
  }

 private:
  void Clear() {
    added_ = 0;
    std::fill_n(newest_[0], width_, std::numeric_limits<Level>::max());
    std::fill_n(newest_[1], width_, std::numeric_limits<Level>::min());
  }

  void Join(const Level* low, const Level* high, const Level* otherLow, const Level* otherHigh,
            Level* least, Level* greatest) {
    const int width = width_;
#pragma GCC ivdep
    for (int x = 0; x < width; ++x) {
      least[x] = Min(low[x], otherLow[x]);
      greatest[x] = Max(high[x], otherHigh[x]);
    }
  }

  int width_;
  int ready_ = 0;  // answers left of the last turn
  int added_ = 0;  // rows since
  LevelRows<Level> low_, high_, newest_;
};

// part * whole / range without a remainder, for range > 0 and 0 <= part <= range.
inline int32_t Share(int32_t part, int32_t whole, int32_t range) {
  // The floating-point quotient is at most one off, and integers correct it.
  const uint32_t product = uint32_t(part) * uint32_t(whole);
  const int32_t near = static_cast<int32_t>(static_cast<float>(int32_t(product)) / float(range));
  const int32_t rest = static_cast<int32_t>(product - uint32_t(near) * uint32_t(range));
  return near + (rest >= range) - (rest < 0);
}

enum class StretchTo { Zero, FullScale };

template <StretchTo kBound, typename Level, typename Source>
class LevelStretch {
 public:
  // `first` is the first row that will be asked for. Pixels in the clear region (null: none) keep
  // their levels.
  LevelStretch(Source& source, int width, int height, int radius, int first, int full,
               const KelImg* clear)
      : source_(source),
        width_(width),
        height_(height),
        radius_(radius),
        full_(full),
        clear_(clear),
        window_(2 * radius + 1),
        next_(std::max(first - radius, 0)),
        oldest_(next_),
        rows_(window_, width),
        out_(5, width),
        rowExtremes_(width, radius),
        columnExtremes_(width, window_) {}

  KVX_WIDE_VECTORS const Level* Row(int y) {
    while (oldest_ < y - radius_) {
      columnExtremes_.Drop([&](int i) { return rows_[(oldest_ + i) % window_]; });
      ++oldest_;
    }
    for (; next_ < std::min(height_, y + radius_ + 1); ++next_) {
      Level* row = rows_[next_ % window_];
      std::copy_n(source_.Row(next_), width_, row);
      columnExtremes_.Add(row);
    }
    const Level* row = rows_[y % window_];
    rowExtremes_.Find(row, out_[1], out_[2]);
    columnExtremes_.Find(out_[3], out_[4]);
    ForRuns(width_, [&](int x, int) {
      Apply(row + x, out_[1] + x, out_[2] + x, out_[3] + x, out_[4] + x, out_[0] + x);
    });
    if (clear_) {
      const Region region(*clear_);
      const uint8_t* bits = region.Row(y);
      for (int x = 0; x < width_; ++x)
        if (region.Test(bits, x)) out_[0][x] = row[x];
    }
    return out_[0];
  }

  // The source's row y, of which Row(y) was asked for last.
  const Level* SourceRow(int y) { return rows_[y % window_]; }

 private:
  // Stretches along rows and along columns, and takes the level that moves farther.
  void Apply(const Level* __restrict row, const Level* __restrict least,
             const Level* __restrict greatest, const Level* __restrict columnLeast,
             const Level* __restrict columnGreatest, Level* __restrict out) const {
    // Most windows lie on one side of the bound, and need no stretch.
    const Level bound = kBound == StretchTo::Zero ? 0 : static_cast<Level>(full_);
    int across = 0;
    for (int x = 0; x < kRun; ++x) {
      across |= (least[x] < bound) & (greatest[x] > bound);
      across |= (columnLeast[x] < bound) & (columnGreatest[x] > bound);
    }
    if (!across) {
      for (int x = 0; x < kRun; ++x) {
        if constexpr (kBound == StretchTo::Zero) {
          out[x] = Max(row[x], bound);
        } else {
          out[x] = Min(row[x], bound);
        }
      }
      return;
    }
    for (int x = 0; x < kRun; ++x) {
      const auto byRow = One(row[x], least[x], greatest[x]);
      const auto byColumn = One(row[x], columnLeast[x], columnGreatest[x]);
      out[x] = static_cast<Level>(kBound == StretchTo::Zero ? Max(byRow, byColumn)
                                                            : Min(byRow, byColumn));
    }
  }

  int32_t One(int32_t level, int32_t least, int32_t greatest) const {
    // The window keeps the end that is within bounds; the other end moves to the bound.
    const int32_t low = kBound == StretchTo::Zero ? 0 : least;
    const int32_t high = kBound == StretchTo::Zero ? greatest : full_;
    const bool across = least < (kBound == StretchTo::Zero ? 0 : full_) &&
                        greatest > (kBound == StretchTo::Zero ? 0 : full_);
    int32_t moved;
    if constexpr (sizeof(Level) == 2) {
      const int32_t range = Max(greatest - least, 1);
      moved = low + Share(level - least, across ? high - low : 0, range);
    } else {
      const double range = Max(double(greatest) - least, 1.0);
      moved = low + static_cast<int32_t>((double(level) - least) * (double(high) - low) *
                                         (across ? 1.0 : 0.0) / range);
    }
    const int32_t kept = kBound == StretchTo::Zero ? Max(level, 0) : Min(level, full_);
    return across ? moved : kept;
  }

  Source& source_;
  const int width_, height_, radius_, full_;
  const KelImg* const clear_;
  const int window_;
  int next_;    // the first row not in the window yet
  int oldest_;  // the first row still in it
  LevelRows<Level> rows_, out_;
  RowExtremes<Level> rowExtremes_;
  ColumnExtremes<Level> columnExtremes_;
};

}  // namespace kvx
