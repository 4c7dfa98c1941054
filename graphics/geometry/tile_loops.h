// The loops of the tile scanner, written once for vectors of any width (tile_rows.h).
#pragma once

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "tile_rows.h"
#include "tile_scanner.h"

namespace olm {

// Scans a shape in bands of kRows rows, cut into tiles of 32 columns. For each band, Cross, Touch
// and TouchTips note as bits which columns lines touch and where winding numbers change, and mark
// the tiles concerned. One of the Resolve methods then reads the tiles from left to right, adds up
// the winding numbers and puts pixels or spans. Reading empties the tiles, which the next band
// relies on. Chains that reach further wait in goingOn_, and bands that steady lines cross alike
// are read once and painted together.
template <typename Isa>
class TileScanner {
  using Rows = typename Isa::Rows;
  using Chain = ShapeLines::Chain;

  static constexpr int kColumns = TileMemory::kColumns, kRows = Rows::kCount;
  static constexpr int kColumnBits = std::countr_zero(unsigned{kColumns});
  static constexpr int kPixels = kColumns / 4, kPixelRows = kRows / 4;
  // A tile has a 32-bit word for each row and a bit for each column, the leftmost being the
  // lowest.
  static constexpr size_t kTileBytes = kRows * sizeof(uint32_t);
  static constexpr int kMostPlanes = 32;
  static constexpr int kNowhere = 1 << 30;  // no column

 public:
  [[gnu::flatten]] static void Scan(const TileScan& scan, int planes) {
    TileScanner(scan, planes).Run();
  }

 private:
  // The buffers of the room must hold one tile more than tiles_, as lines to the right of the area
  // are noted there.
  TileScanner(const TileScan& scan, int planes)
      : scan_(scan),
        lines_(scan.lines),
        counting_(Rows::Load(kCounting.of)),
        goingOn_(scan.room.goingOn),
        tips_(scan.room.tips),
        touched_(scan.room.touched.Get()),
        crossed_(scan.room.crossed.Get()),
        covered_(scan.room.covered.Get()),
        marked_(scan.room.marked.data()),
        pixels_(scan.room.pixels.data()),
        tiles_((lines_.area.right - lines_.area.left + kColumns - 1) / kColumns),
        columns_(tiles_ * kColumns),
        mostPlanes_(planes),
        rowBytes_(static_cast<size_t>(tiles_ * kPixels) + CoverageBand::kSlack),
        isNarrow_(tiles_ <= TileScan::kNarrow && !scan.spans),
        band_(pixels_) {}

  void Run() {
    const size_t bands = lines_.bands;
    size_t stacked = 0;  // the first band whose pixels wait to be painted with others
    // The room is handed in from outside, and its lists may still hold chains and tips of another
    // scan.
    goingOn_.clear();
    tips_.clear();
    for (size_t i = 0, same; i < bands; i += same) {
      // Narrow shapes have to write blank bands as well, because a stack is painted as a whole,
      // and spans are put for blank rows, too.
      if (!isNarrow_ && !scan_.spans && IsEmpty(i)) {
        same = 1;
        continue;
      }
      if (isNarrow_) band_ = pixels_ + (i - stacked) * kPixelRows * rowBytes_;
      row_ = static_cast<int>(i) * kRows;
      // This has to come before ReadBand, which changes the list of chains that go on.
      same = SameBands(i);
      sameBands_ = static_cast<int>(same);
      const auto chains = static_cast<int>(goingOn_.size() + lines_.chains.In(i).size());
      // In a band no winding number can exceed the number of its chains, so it may need fewer
      // planes than the whole shape.
      planes_ = PlanesFor(scan_.rule, std::min(lines_.turns, chains));
      switch (planes_) {
        case 1:
          ReadBand<1>(i, i + same);
          break;
        case 2:
          ReadBand<2>(i, i + same);
          break;
        case 3:
          ReadBand<3>(i, i + same);
          break;
        default:
          ReadBand<0>(i, i + same);
      }
      if (!isNarrow_) continue;
      // A repeated band can't be part of a stack, since one pixel row serves for all its rows.
      // With bands 2 and 3 waiting and band 4 the same up to 9, first 2 and 3 are painted, then 4
      // to 9, and the next stack begins at 10.
      if (same > 1 && i > stacked) PaintStacked(stacked, i);
      if (same > 1)
        PaintBand(0, tiles_);
      else if (i + 1 == bands || i + 1 - stacked == TileScan::kStacked)
        PaintStacked(stacked, i + 1);
      else
        continue;
      stacked = i + same;
    }
  }

  // Whether a line crosses all rows from the present one on in the same way: upright, or outside of
  // the tiles.
  bool IsSteady(const Chain& line) const {
    if (!line.isLine || line.top > row_) return false;
    // An upright line is steady only if its first row doesn't begin elsewhere.
    if (line.slope == 0) return line.begin == line.exit;
    // The place where a row after the chain's first begins. It takes 64 bits because a line may
    // lead far beyond the range of Fixed.
    const auto placeIn = [&line](int row) { return line.exit + int64_t{row - 1} * line.slope; };
    const int64_t from = line.top == row_ ? line.begin : placeIn(row_ - line.top),
                  to = placeIn(line.end - line.top);
    // Cross holds columns within the area, so that beyond its ends rows look alike whatever the
    // slope.
    return std::max(from, to) <= 0 || std::min(from, to) >= int64_t{columns_} * kFixedOne;
  }

  bool HasTouches(size_t band) const {
    return !lines_.touches.In(band).empty() || !lines_.tips.In(band).empty();
  }
  bool IsEmpty(size_t band) const {
    return goingOn_.empty() && tips_.empty() && lines_.chains.In(band).empty() && !HasTouches(band);
  }

  // How many bands from this one on have all rows in common: only steady lines cross them.
  size_t SameBands(size_t i) const {
    const std::span own = lines_.chains.In(i);
    if ((own.empty() && goingOn_.empty()) || !tips_.empty() || HasTouches(i)) return 1;
    size_t end = lines_.bands;
    for (const std::span chains : {std::span<const Chain>(goingOn_), own}) {
      for (const Chain& chain : chains) {
        if (!IsSteady(chain)) return 1;
        // The band in which a chain ends doesn't count. If kRows were 16, an end at row 100 would
        // give 6, and band 6, with rows 96 to 111, is crossed in part only.
        end = std::min(end, static_cast<size_t>(chain.end / kRows));
      }
    }
    size_t next = i + 1;
    while (next < end && lines_.chains.In(next).empty() && !HasTouches(next)) ++next;
    return next - i;
  }

  // `below`: the next band that isn't the same. kPlanes, here and in what follows: how many bits the winding numbers
  // take, as a constant for the compiler; 0: planes_ tells.
  template <int kPlanes>
  void ReadBand(size_t band, size_t below) {
    // The repeats that Fill notes hold for one band.
    scan_.room.repeats.clear();
    const int end = static_cast<int>(below) * kRows;
    constexpr size_t kAhead = 6;  // how many chains ahead places are prefetched
    size_t kept = 0;              // of them all, side by side
    for (const std::span chains : {std::span<const Chain>(goingOn_), lines_.chains.In(band)}) {
      for (size_t i = 0; i < chains.size(); ++i) {
        if (i + kAhead < chains.size()) Prefetch(chains[i + kAhead]);
        Cross<kPlanes>(chains[i]);
        if (chains[i].reached <= end) continue;
        // Chains are kept in place: in the first round `kept` is never ahead of `i`, and the list
        // can grow only in the second, when the span over it is done with.
        if (kept == goingOn_.size()) goingOn_.emplace_back();
        goingOn_[kept++] = chains[i];
      }
    }
    goingOn_.resize(kept);
    for (const ShapeLines::Touch& touch : lines_.touches.In(band)) Touch(touch);
    // Tips come after chains and touches, because they ask which columns those have covered.
    if (const std::span tips = lines_.tips.In(band); !tips.empty() || !tips_.empty())
      TouchTips<kPlanes>(tips);
    if (scan_.spans)
      ResolveRows<kPlanes>();
    else if (isNarrow_)
      ResolveAll<kPlanes>();
    else
      ResolveMarked<kPlanes>();
  }

  void Prefetch(const Chain& chain) const {
    if (chain.isLine) return;
    const Fixed* places = lines_.Places(chain) + (row_ - chain.top);
    __builtin_prefetch(places);
    __builtin_prefetch(places + kRows);
  }

  template <int kPlanes>
  void TouchTips(std::span<const ShapeLines::Touch> tips) {
    Inside<kPlanes> inside(planes_);
    int known = 0;  // tiles whose covered columns are known
    const auto coveredIn = [&](int tile, int row) {
      if (row < row_) return uint32_t{0};  // above all rows
      // Winding numbers add up from the left, so the tiles are read in order up to the one that is
      // asked for. They are not emptied, as the band is still to be resolved.
      for (; known <= tile; ++known)
        ReadTile<false>(known, inside).Store(covered_ + static_cast<size_t>(known) * kTileBytes);
      return reinterpret_cast<const uint32_t*>(covered_)[tile * kRows + row - row_];
    };
    for (const ShapeLines::Touch& tip : tips) {
      const int start = std::max(tip.start, 0), end = std::min(tip.end, columns_);
      for (int tile = start / kColumns; tile * kColumns < end; ++tile) {
        // Where the row above is covered, a tip adds nothing.
        const uint32_t bits =
            Between(start - tile * kColumns, end - tile * kColumns) & ~coveredIn(tile, tip.row - 1);
        // Tips are collected first and marked below, so that none is judged by the columns of
        // another.
        if (bits) tips_.push_back({tip.row, tile, bits});
      }
    }
    size_t kept = 0;
    for (const TileRoom::TipColumns& tip : tips_) {
      // A tip may belong to the first row of the next band. It is judged now, while the row above
      // it is at hand, and waits here until that band is read.
      if (tip.row >= row_ + kRows) {
        tips_[kept++] = tip;
        continue;
      }
      reinterpret_cast<uint32_t*>(touched_)[tip.tile * kRows + tip.row - row_] |= tip.bits;
      Mark(tip.tile, tip.tile);
    }
    tips_.resize(kept);
  }

  void Mark(int first, int last) {
    constexpr int kBits = 64;
    for (int word = first / kBits; word <= last / kBits; ++word) {
      const int from = std::max(first - word * kBits, 0),
                to = std::min(last - word * kBits, kBits - 1);
      // Mark(60, 70) sets bits 60 to 63 of word 0 and bits 0 to 6 of word 1.
      marked_[word] |= ~uint64_t{0} << from & ~uint64_t{0} >> (kBits - 1 - to);
    }
  }

  template <int kPlanes>
  void Cross(const Chain& chain) {
    // Where the chain enters and leaves each row, and its first and last place in the band.
    const int above = row_ - chain.top, first = std::max(-above, 0),
              last = std::min(chain.reached - row_, kRows);
    Rows entry, exit;
    Fixed from, to;
    if (chain.isLine) {
      const Rows slope = Rows::All(chain.slope);
      // Reckoned without sign, since rows outside the chain may overflow; what they give is not
      // used.
      const auto placeIn = [&chain](int row) {  // behind the first
        return static_cast<Fixed>(static_cast<uint32_t>(chain.exit) +
                                  static_cast<uint32_t>(row - 1) *
                                      static_cast<uint32_t>(chain.slope));
      };
      from = placeIn(above);
      to = placeIn(above + last);
      entry = Rows::All(from) + counting_ * slope;
      exit = entry + slope;
      if (above <= 0) {
        from = chain.begin;
        // The first row is entered where the chain begins, not where its slope would meet the top
        // of the row.
        entry = Choose(counting_ < Rows::All(first + 1), Rows::All(from), entry);
      }
      // The chain reaches beyond its `end`: its last row is left at `last` instead of a place on
      // the slope.
      if (chain.end < row_ + last) {
        to = chain.last;
        exit = Choose(counting_ < Rows::All(last - 1), exit, Rows::All(to));
      }
    } else {
      // Lanes outside the chain read in front of its places or behind them. Their values are
      // dropped by isReached, but the memory has to be readable.
      const Fixed* places = lines_.Places(chain) + above;
      entry = Rows::Read(places);
      exit = Rows::Read(places + 1);
      from = places[first];
      to = places[last];
    }
    const Rows isReached = (counting_ < Rows::All(last)) & (Rows::All(first - 1) < counting_);
    // Rows from `end` up to `reached` are touched, but no winding number changes in them.
    const Rows isCrossed = counting_ < Rows::All(chain.end - row_);
    // From 4.25 to 6.5 the columns 4 to 6 are touched. An upright line at exactly 5 gives 5 and 5:
    // it touches nothing, but the winding number still changes from column 5 on.
    Rows start = Least(entry, exit) >> 16, end = (Most(entry, exit) + Rows::All(0xFFFF)) >> 16;

    // Chains lead to one side, but for the rounding of their slopes.
    constexpr Fixed kRounding = 4;
    int firstTile = (std::min(from, to) - kRounding) >> 16 >> kColumnBits,
        lastTile = (std::max(from, to) + kRounding) >> 16 >> kColumnBits;
    if (firstTile < 0 || lastTile >= tiles_) {
      // Columns outside the area count as its ends.
      const auto held = [this](const Rows& x) {
        // A line left of the area thus turns winding numbers from column 0 on, and one to the
        // right ends up in the extra tile.
        return Least(Most(x, Rows::All(0)), Rows::All(columns_));
      };
      start = held(start);
      end = held(end);
      firstTile = std::clamp(firstTile, 0, tiles_);
      lastTile = std::clamp(lastTile, 0, tiles_);
    }
    // So far to the right, a start leaves no columns behind it in any tile.
    start = Choose(isReached, start, Rows::All(kNowhere));

    if (firstTile == lastTile) {
      const Rows left = Rows::All(firstTile * kColumns);
      const Rows behind = Above(start - left);
      AddTouched(firstTile, behind & ~Above(end - left));
      // The number changes at the first touched column. The columns up to `end` are covered as
      // touched ones, so it doesn't matter where among them the line runs.
      Turn<kPlanes>(firstTile, behind & isCrossed, chain.turn);
      marked_[firstTile / 64] |= uint64_t{1} << firstTile % 64;
      return;
    }
    for (int tile = firstTile; tile <= lastTile; ++tile) {
      const Rows left = Rows::All(tile * kColumns);
      const Rows behind = Above(start - left);
      const Rows isBefore = start < left;
      // A row that starts in an earlier tile is touched here from column 0 on, and one that ends
      // in an earlier tile not at all. The winding number turns just in the tile of the start,
      // because ReadTile carries it on to the right.
      AddTouched(tile, (behind | isBefore) & ~(Above(end - left) | (end < left)));
      Turn<kPlanes>(tile, behind & isCrossed, chain.turn);
    }
    Mark(firstTile, lastTile);
  }

  static Rows Above(const Rows& n) {
    // Cross relies on getting no columns for n below 0 or from 32 on.
    return Rows::Each([](auto part) { return Isa::Above(part); }, n);
  }
  static bool IsZero(const Rows& rows) {
    auto any = rows.part[0];
    for (int i = 1; i < Rows::kParts; ++i) any |= rows.part[i];
    return Isa::IsZero(any);
  }

  void AddTouched(int tile, const Rows& bits) {
    std::byte* at = touched_ + static_cast<size_t>(tile) * kTileBytes;
    (Rows::Load(at) | bits).Store(at);
  }

  template <int kPlanes>
  int PlaneCount() const {
    return kPlanes ? kPlanes : planes_;
  }
  std::byte* Planes(int tile) const {
    // The distance is that of the most planes, so that a tile's place is the same in bands with
    // fewer.
    return crossed_ + static_cast<size_t>(tile * mostPlanes_) * kTileBytes;
  }

  // Adds 1 to the winding numbers behind the line, or takes it away.
  template <int kPlanes>
  void Turn(int tile, Rows behind, int turn) {
    // Such a chain touches columns without changing inside and outside.
    if (turn == 0) return;
    std::byte* at = Planes(tile);
    // With a single digit, adding and taking away are the same.
    if (kPlanes == 1) {
      (Rows::Load(at) ^ behind).Store(at);
      return;
    }
    // 0 for a turn of 1, all ones for -1.
    const Rows isBack = Rows::All(turn >> 1);
    for (int i = 0; i < PlaneCount<kPlanes>(); ++i, at += kTileBytes) {
      const Rows plane = Rows::Load(at);
      (plane ^ behind).Store(at);
      // Adding carries where the digit was 1, taking away borrows where it was 0. Adding to 1
      // clears digit 0 and sets digit 1; taking 1 from 0 sets all digits, which stands for -1.
      behind = (plane ^ isBack) & behind;
      if (IsZero(behind)) break;
    }
  }

  static uint32_t Between(int start, int end) {  // columns of a tile
    const auto above = [](int n) {
      // The shift is done in 64 bits, as one by 32 is undefined in 32. Between(4, 7) is 0xFFFFFFF0
      // & ~0xFFFFFF80 = 0x70, columns 4 to 6.
      return static_cast<uint32_t>(~uint64_t{0} << std::clamp(n, 0, kColumns));
    };
    return above(start) & ~above(end);
  }

  void Touch(const ShapeLines::Touch& touch) {
    const int start = std::max(touch.start, 0), end = std::min(touch.end, columns_);
    if (start >= end) return;
    const int lane = touch.row - row_;
    // The last column is end - 1, so an end at 64 stays in tile 1.
    const int firstTile = start / kColumns, lastTile = (end - 1) / kColumns;
    for (int tile = firstTile; tile <= lastTile; ++tile)
      reinterpret_cast<uint32_t*>(touched_)[tile * kRows + lane] |=
          Between(start - tile * kColumns, end - tile * kColumns);
    Mark(firstTile, lastTile);
  }

  // ---- From tiles to pixels ----

  // The winding numbers behind the columns read so far, which tell inside from outside.
  template <int kPlanes>
  struct Inside {
    explicit Inside(int planes) {
      // Just the planes in use get a value; ReadTile reads no others.
      for (int i = 0; i < planes; ++i) carry[i] = Rows::All(0);
    }
    Rows carry[kPlanes ? kPlanes : kMostPlanes];
    Rows any = Rows::All(0);
  };

  // The columns that are covered. A tile that is taken is left empty.
  template <bool kTakes = true, int kPlanes>
  Rows ReadTile(int tile, Inside<kPlanes>& inside) {
    const Rows none = Rows::All(0);
    std::byte *touched = touched_ + static_cast<size_t>(tile) * kTileBytes, *plane = Planes(tile);
    Rows bits = Rows::Load(touched);
    // Cross and Touch add to what is there, so the tile has to be empty for the next band.
    if (kTakes) none.Store(touched);
    if (kPlanes == 1) {
      const Rows crossed = Rows::Load(plane) ^ inside.any;
      if (kTakes) none.Store(plane);
      // The shift spreads the last column over the row, which tells whether the next tile begins
      // inside.
      inside.any = crossed >> 31;
      return bits | crossed;
    }
    Rows carried = none;
    inside.any = none;
    for (int i = 0; i < PlaneCount<kPlanes>(); ++i, plane += kTileBytes) {
      Rows& carry = inside.carry[i];
      const Rows own = Rows::Load(plane), sum = own ^ carry ^ carried;
      if (kTakes) none.Store(plane);
      // A full adder for each column adds the number from the left to the tile's own. With 1 from
      // the left and -1, a one in both of two planes, from column 5 on, both sums are 0 there:
      // outside.
      carried = (own & carry) | (carried & (own | carry));
      carry = sum >> 31;
      inside.any = inside.any | carry;
      bits = bits | sum;
    }
    return bits;
  }

  template <int kPlanes>
  void ResolveAll() {
    Inside<kPlanes> inside(planes_);
    for (int tile = 0; tile < tiles_; ++tile) Put(tile, ReadTile(tile, inside));
    // Empties the extra tile, which has no pixels.
    ReadTile(tiles_, inside);
    for (int word = 0; word <= tiles_ / 64; ++word) marked_[word] = 0;
  }

  template <int kPlanes>
  void ResolveMarked() {
    Inside<kPlanes> inside(planes_);
    int begin = -1, next = 0;  // of the present stretch of tiles
    for (int word = 0; word <= tiles_ / 64; ++word) {
      for (uint64_t marks = std::exchange(marked_[word], 0); marks; marks &= marks - 1) {
        const int tile = word * 64 + std::countr_zero(marks);
        // No row changes between marked tiles, so what holds behind the last one fills the gap.
        if (tile != next || begin < 0) begin = Fill(begin, next, tile, inside.any);
        const Rows bits = ReadTile(tile, inside);
        next = tile;
        if (tile < tiles_) Put(next++, bits);
      }
    }
    if (begin < 0) return;
    // Some row is still inside, so the shape goes on to the right end.
    if (!IsZero(inside.any)) begin = Fill(begin, next, tiles_, inside.any), next = tiles_;
    if (begin < next) PaintBand(begin, next);
  }

  // The last tile may reach further than what can be seen.
  static std::span<const RunSpan> CutAt(int16_t right, std::span<RunSpan> spans) {
    while (!spans.empty() && spans.back().start >= right) spans = spans.first(spans.size() - 1);
    // Spans are in order and apart, so after the loop only the last can cross the edge.
    if (!spans.empty()) spans.back().end = std::min(spans.back().end, right);
    return spans;
  }

  // For whole pixels: notes the columns at which each row changes between covered and not.
  template <int kPlanes>
  void ResolveRows() {
    // Small shapes end within a band.
    const int left = lines_.area.bottom - lines_.area.top - row_, rows = std::min(left, kRows);
    // The list is shared out equally among the rows of a band.
    const size_t most = scan_.room.changes.size() / kRows;
    int16_t* ends[kRows];
    for (size_t row = 0; row < kRows; ++row) ends[row] = scan_.room.changes.data() + row * most;
    const auto note = [&](const Rows& changes, int x) {
      if (IsZero(changes)) return;
      alignas(kTileBytes) uint32_t bits[kRows];
      changes.Store(bits);
      for (int row = 0; row < rows; ++row)
        for (uint32_t rest = bits[row]; rest; rest &= rest - 1)
          *ends[row]++ = static_cast<int16_t>(x + std::countr_zero(rest));
    };
    Inside<kPlanes> inside(planes_);
    Rows last = Rows::All(0);  // whether the column before is covered
    const Rows first = Rows::All(1);
    int next = 0;
    for (int word = 0; word <= tiles_ / 64; ++word) {
      for (uint64_t marks = std::exchange(marked_[word], 0); marks; marks &= marks - 1) {
        const int tile = word * 64 + std::countr_zero(marks);
        if (tile > next) {
          // Changes between the last column read and the gap belong to the first column of the
          // gap.
          note((last ^ inside.any) & first, scan_.x + next * kColumns);
          last = inside.any;
        }
        const Rows bits = ReadTile(tile, inside);
        // Compares each column with the one before it: adding the bits to themselves moves them up
        // by one, and the last column of the tile before comes in at 0. For columns 4 to 6 this is
        // 0x70 ^ 0xE0 = 0x90, changes at 4 and 7.
        note(bits ^ ((bits + bits) | (last & first)), scan_.x + tile * kColumns);
        last = bits >> 31;
        next = tile + 1;
      }
    }
    note((last ^ inside.any) & first, scan_.x + next * kColumns);
    // Rows that are still covered end here, so that changes come in pairs.
    note(inside.any & first, scan_.visible.right);
    for (int row = 0; row < std::min(left, kRows * sameBands_); ++row) {
      const int y = scan_.y + row_ + row;
      if (y < scan_.visible.top || y >= scan_.visible.bottom) continue;
      // Repeated bands show the rows of the first again.
      const auto lane = static_cast<size_t>(row % kRows);
      int16_t* const begin = scan_.room.changes.data() + lane * most;
      // Two changes make a span, its start and its end, so RunSpan has to be laid out as just
      // these two numbers.
      const std::span spans(reinterpret_cast<RunSpan*>(begin),
                            static_cast<size_t>(ends[lane] - begin) / 2);
      scan_.spans->PutRow(y, CutAt(scan_.visible.right, spans));
    }
  }

  // Puts what lies between two marked tiles, where all columns are the same. Returns where the
  // stretch of tiles begins that is still to be painted: a long gap ends it, a long inner part is
  // painted by itself.
  int Fill(int begin, int from, int to, const Rows& isInside) {
    constexpr int kFar = 4, kWide = 32;
    const bool isOutside = IsZero(isInside);
    // Nothing is waiting to be painted, and the gap adds nothing.
    if (begin < 0 && isOutside) return to;
    if (begin < 0) begin = 0;
    if (!scan_.inOneBand && isOutside && to - from >= kFar) {
      PaintBand(begin, from);
      return to;
    }
    // Every row must be inside, since a part painted without pixels counts as wholly covered.
    if (!scan_.inOneBand && to - from >= kWide && IsZero(~isInside)) {
      if (begin < from) PaintBand(begin, from);
      PaintBand(from, to, Part::Inner);
      return to;
    }
    Put(from, isInside);
    if (scan_.inOneBand && to - from >= kFar) {
      const int end = std::min<int>(scan_.x + to * kPixels, scan_.visible.right);
      // The tile just put stands for the rest of the gap, whose bytes stay unwritten; whoever
      // reads the band has to heed the repeats.
      scan_.room.repeats.push_back(
          {static_cast<int16_t>(scan_.x + (from + 1) * kPixels), static_cast<int16_t>(end)});
      return begin;
    }
    const size_t bytes = static_cast<size_t>(to - from) * kPixels;
    uint8_t* row = band_ + static_cast<size_t>(from) * kPixels;
    // Bytes written beyond the gap are overwritten later, or lie in the slack behind the row.
    for (size_t i = 0; i < kPixelRows; ++i, row += rowBytes_) {
      // Within a gap the pixels of a row are alike, so its first byte serves for all.
      const __m128i same = _mm_set1_epi8(static_cast<char>(*row));
      // A gap of 3 tiles has 24 bytes, for which 32 are written.
      for (size_t k = 0; k < bytes; k += sizeof same)
        _mm_storeu_si128(reinterpret_cast<__m128i*>(row + k), same);
    }
    return begin;
  }

  void Put(int tile, const Rows& bits) { PutPixels<Isa>(bits, band_ + tile * kPixels, rowBytes_); }

  enum class Part { Any, Inner };  // wholly covered

  void PaintBand(int begin, int end, Part part = Part::Any) {
    // With a step of 0 the first pixel row is shown for all rows of the repeated bands.
    Paint(begin, end, row_ / kRows, sameBands_, part == Part::Inner ? nullptr : band_,
          sameBands_ > 1 ? 0 : rowBytes_);
  }
  void PaintStacked(size_t first, size_t end) {
    Paint(0, tiles_, static_cast<int>(first), static_cast<int>(end - first), pixels_, rowBytes_);
  }
  void Paint(int begin, int end, int firstBand, int bands, const uint8_t* pixels, size_t rowBytes) {
    const int left = scan_.x, top = scan_.y + firstBand * kPixelRows;
    PutVisible(
        {left + begin * kPixels, top, left + end * kPixels, top + bands * kPixelRows},
        scan_.visible,
        {{}, pixels ? pixels + begin * kPixels : nullptr, rowBytes, false, scan_.room.repeats},
        scan_.sink);
  }

  const TileScan& scan_;
  const ShapeLines& lines_;
  const Rows counting_;
  // Chains from earlier bands that reach into the present one.
  Vector<Chain>& goingOn_;
  Vector<TileRoom::TipColumns>& tips_;
  std::byte* const touched_;
  // Changes of the winding numbers, a plane of bits for each binary digit.
  std::byte* const crossed_;
  std::byte* const covered_;
  // A bit for each tile in which something is noted; ResolveMarked and ResolveRows pass over the
  // others.
  uint64_t* const marked_;
  uint8_t* const pixels_;
  const int tiles_, columns_;
  const int mostPlanes_;
  const size_t rowBytes_;  // of pixels
  const bool isNarrow_;
  uint8_t* band_;  // the pixels of the present band
  int row_ = 0;
  int planes_ = 1;     // in this band
  int sameBands_ = 1;  // from it on
};

}  // namespace olm
