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
  // A byte of coverage for each pixel of an area, with 64 more behind each row that can be read and written too.
  template <typename Byte>
  struct Pixels {
    Byte* first;
    size_t rowBytes;
  };
  // Multiplies coverage by that of the run. `from`: null where all is covered.
  void Narrow(const Rect16& area, Pixels<const uint8_t> from, Pixels<uint8_t> to);

 private:
  // Some rows as bytes, made when they are asked for again: many clips are there for one shape.
  struct Band {
    ByteBlock coverage;
    bool wasAsked = false;
  };
  static constexpr int kBandRows = 16;

  template <typename Rows>
  void FindInner(int bottom);
  void NarrowInPlace(const Rect16& area, Pixels<uint8_t> coverage);
  const uint8_t* CoverageOf(int band);  // null: not yet, or too much in all
  size_t BandRowBytes() const;

  const Run& run_;
  std::tuple<Vector<SpanRows>, Vector<RunRowIterator>> marks_;  // a reader at every few rows
  Vector<RunSpan> inner_;      // of each row the widest stretch that is wholly inside
  bool hasMoreInner_ = false;  // some of these rows have several
  Vector<Band> bands_;
  size_t bandBytes_ = 0;
};

RunRef RunIntersect(RunRowIndex& index, const Run& other);

}  // namespace olm
