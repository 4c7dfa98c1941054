// Anti-aliasing: rows of spans, supersampled 4 by 4, become a coverage run.
#pragma once

#include "four_spans.h"
#include "run.h"
#include "scan_edges.h"

namespace olm {

class CoverageRows {
 public:
  static constexpr int kRowsPerPixel = 4;

  struct Room {
    static constexpr int kFirst = -4096, kColumns = 8256;

    // The spans of the quarter rows of one pixel row, one row after the other; the first are in
    // use.
    Vector<RunSpan> spans;
    Vector<FourSpans> fourSpans;  // those of four rows of pixels
    CoverageEntry entries[kColumns];
    // All zero between pixel rows:
    uint64_t changed[kColumns / 64] = {};  // a bit for each column that has a change
    int8_t change[kColumns] = {};          // of the covered quarters, against the column before
  };

  // The offsets are those of DevicePath::QuarterPixels.
  CoverageRows(Room& room, int top, int offsetX, int offsetY);

  void AddRow(std::span<const RunSpan> spans);
  // Adds up to four whole rows of pixels, of the rows that are left, while the edges keep their
  // order and no pixel meets two spans. Each of `spanEnds` follows the last edge of a span. Returns
  // how many rows of pixels were added.
  int AddPixelRows(std::span<const ActiveEdge> edges, std::span<const size_t> spanEnds, int left);
  RunRef Finish(int left, int right);

  static RunRef FromRect(const Rect16& quarters, int offsetX, int offsetY);

 private:
  void EndPixelRow();
  bool PutSpans();
  void PutChanges();

  Room& room_;
  const int offsetX_, offsetY_;
  const int top_;
  int row_;                // the next, in quarters
  RunSpan* next_;          // in the room, where there is always place for four
  size_t counts_[4] = {};  // of spans in the quarter rows
  CoverageRunBuilder run_;
  bool isRect_ = true;  // so far
  RunSpan first_{};
};

}  // namespace olm
