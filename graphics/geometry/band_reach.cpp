/*
 * Merges what chains and touches cover in a row into separate pieces, and looks spans up in them.
 * Everything must be added between Begin and the first Covers of a row, whose pieces then stay as
 * they are, whatever rule is asked for later.
 */
#include "band_reach.h"

#include <algorithm>

namespace olm {

void BandReach::Begin(int columns) {
  columns_ = columns;
  chains_.clear();
  touches_.clear();
  for (Row& row : rows_) row.isKnown = false;
}

bool BandReach::Covers(int row, int start, int end, FillRule rule) {
  if (!rows_[row].isKnown) FindCovered(row, rule);
  const Vector<Piece>& covered = rows_[row].covered;
  // Pieces have gaps between them, so only the last one starting at or before `start` can hold the
  // span.
  const auto next = std::ranges::upper_bound(covered, start, {}, &Piece::start);
  return next != covered.begin() && next[-1].end >= end;
}

void BandReach::FindCovered(int row, FillRule rule) {
  pieces_.clear();
  // What begins in the tiles counts as one piece: most does.
  Piece inner{0, columns_, 0};
  const auto add = [&](const Piece& piece) {
    if (piece.start < 0 || piece.start >= columns_) return pieces_.push_back(piece);
    inner.end = std::max(inner.end, piece.end);
    inner.turn += piece.turn;
  };
  for (const Reach& chain : chains_)
    if (row >= chain.first && row < chain.reached)
      add({chain.start[row], chain.end[row], row < chain.crossed ? chain.turn : 0});
  for (const Touch& touch : touches_)
    if (touch.row == row) add({touch.start, touch.end, 0});
  pieces_.push_back(inner);
  std::ranges::sort(pieces_, {}, &Piece::start);

  Vector<Piece>& covered = rows_[row].covered;
  covered.clear();
  // With -1 any winding other than 0 is inside; with 1 only odd ones are, so 2 leaves a gap.
  const int mask = rule == FillRule::EvenOdd ? 1 : -1;
  int winding = 0;
  for (const Piece& piece : pieces_) {
    if (winding & mask) covered.back().end = std::max(covered.back().end, piece.start);
    if (covered.empty() || covered.back().end < piece.start)
      covered.push_back(piece);
    else
      covered.back().end = std::max(covered.back().end, piece.end);
    winding += piece.turn;
  }
  rows_[row].isKnown = true;
}

}  // namespace olm
