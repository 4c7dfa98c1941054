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
  RunRowIndex(const RunRowIndex&) = delete;
  ~RunRowIndex() { bytesOfAll_ -= bytes_; }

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
  // Some rows as bytes. Many clips are there for one shape, so a band is made only once its rows have been
  // read from the run so often that it would have paid.
  struct Band {
    ByteBlock coverage;
    size_t rowsRead = 0;
  };
  static constexpr int kBandRows = 16;

  template <typename Rows>
  void FindInner(int bottom);
  void NarrowInPlace(const Rect16& area, Pixels<uint8_t> coverage);
  // For so many of its rows; null: not yet, or there is no room.
  const uint8_t* CoverageOf(int band, int wanted);
  size_t BandRowBytes() const;

  const Run& run_;
  std::tuple<Vector<SpanRows>, Vector<RunRowIterator>> marks_;  // a reader at every few rows
  Vector<RunSpan> inner_;      // of each row the widest stretch that is wholly inside
  bool hasMoreInner_ = false;  // some of these rows have several
  Vector<Band> bands_;
  size_t bytes_ = 0;                     // of the bands that are made
  static inline size_t bytesOfAll_ = 0;  // of those of all indices: clips may be nested deeply
};

RunRef RunIntersect(RunRowIndex& index, const Run& other);

}  // namespace olm
