// Finds any row of a run at once. Runs store rows of different lengths one after the other, so that
// a row is otherwise reached only from the top; a clip is asked for some of its rows by every fill.
#pragma once

#include <tuple>

#include "run.h"

namespace olm {

class RunRowIndex : public Allocated {
 public:
  // Of a span list or a coverage run, which must stay as it is. Rows are indexed as far down as
  // they are asked for.
  explicit RunRowIndex(const Run& run) : run_(run) {}

  const Run& GetRun() const { return run_; }

  // The rows from `row` on: SpanRows or RunRowIterator, as the run's kind requires.
  template <typename Rows>
  Rows From(int row);

  // Whether every pixel of a rectangle is wholly inside the run.
  bool Covers(const Rect16& rect);
  // Multiplies coverage, a byte for each pixel of `area`, by that of the run.
  void Narrow(const Rect16& area, uint8_t* coverage, size_t rowBytes);

 private:
  template <typename Rows>
  void FindInner(int bottom);

  const Run& run_;
  std::tuple<Vector<SpanRows>, Vector<RunRowIterator>> marks_;  // a reader at every few rows
  Vector<RunSpan> inner_;      // of each row the widest stretch that is wholly inside
  bool hasMoreInner_ = false;  // some of these rows have several
};

RunRef RunIntersect(RunRowIndex& index, const Run& other);

}  // namespace olm
