// Rows of quarter pixels become a coverage run.
#pragma once

#include "run.h"
#include "scan_edges.h"

namespace olm {

class CoverageRows {
 public:
  // Room for the changes within one row, all zero between rows.
  struct Changes {
    static constexpr int kFirst = -4096, kColumns = 8256;

    uint64_t changed[kColumns / 64] = {};  // a bit for each column that has a change
    int8_t change[kColumns] = {};          // of the covered quarters, against the column before
    CoverageEntry entries[kColumns];
  };

  // The offsets are those of DevicePath::QuarterPixels.
  CoverageRows(Changes& changes, int top, int offsetX, int offsetY);
  ~CoverageRows();

  void AddRow(std::span<const RunSpan> spans);
  // Rows with one span between two edges, as long as `left` stays on the left; says how many.
  int AddRowsBetween(const ActiveEdge& left, const ActiveEdge& right, int count);
  RunRef Finish(int left, int right);

  static RunRef FromRect(const Rect16& quarters, int offsetX, int offsetY);

 private:
  bool AddPixelRowBetween(const ActiveEdge& left, const RowExtent* leftExtent,
                          const ActiveEdge& right, const RowExtent* rightExtent);
  void AddSpan(int start, int end);
  void EndPixelRow();

  Changes& changes_;
  const int offsetX_, offsetY_;
  const int top_;
  int row_;  // the next, in quarters
  int firstWord_, lastWord_;
  CoverageRunBuilder run_;
  bool isRect_ = true;  // so far
  RunSpan first_{};
};

}  // namespace olm
