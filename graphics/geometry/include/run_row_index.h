// An index for random access to the rows of a run. Runs store rows of different lengths one after
// the other, so that without an index a row is found only by reading from the top. Every fill reads
// some rows of its clip.
#pragma once

#include <tuple>

#include "run.h"

namespace olm {

class RunRowIndex : public Allocated {
 public:
  // Indexes a span list or a coverage run, which must stay unchanged. Rows are indexed on demand,
  // from the top down.
  explicit RunRowIndex(const Run& run) : run_(run) {}
  RunRowIndex(const RunRowIndex&) = delete;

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
  // Multiplies the coverage in `from` by the run's, into `to`. A null `from` stands for full
  // coverage.
  void Narrow(const Rect16& area, Pixels<const uint8_t> from, Pixels<uint8_t> to);

 private:
  // The coverage of kBandRows rows as bytes. Many clips serve a single shape, so a band is made only after so much of
  // the run has been read for it that the band would have paid off.
  struct Band {
    ByteBlock coverage;
    size_t bytesPaid = 0;  // bytes that could have been made in the time spent reading
  };
  static constexpr int kBandRows = 16;

  template <typename Rows>
  void FindInner(int bottom);
  size_t NarrowInPlace(const Rect16& area,
                       Pixels<uint8_t> coverage);  // returns how many spans or entries it read
  // The bytes of a band. Null while the band hasn't paid off yet, or when all bands have reached their limit.
  const uint8_t* CoverageOf(int band);
  size_t BandRowBytes() const;

  const Run& run_;
  std::tuple<Vector<SpanRows>, Vector<RunRowIterator>> marks_;  // a reader at every few rows
  Vector<RunSpan> inner_;      // of each row the widest stretch that is wholly inside
  bool hasMoreInner_ = false;  // some of these rows have several
  Vector<Band> bands_;
  size_t bytes_ = 0;  // of the bands that are made
};

RunRef RunIntersect(RunRowIndex& index, const Run& other);

}  // namespace olm
