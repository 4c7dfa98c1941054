// Writes the coverage entries of one row from its changes.
#pragma once

#include "run.h"

namespace olm {

class EntryWriter {
 public:
  // There must be room for an entry for each change.
  explicit EntryWriter(CoverageEntry* entries) : first_(entries), next_(entries) {}

  // Sets the coverage from `column` on. Columns must ascend.
  void Set(int column, uint8_t coverage) {
    if (coverage == coverage_) return;
    coverage_ = coverage;
    if (next_ != first_ && next_[-1].column == column - 1)
      next_[-1].after = coverage;
    else
      *next_++ = {static_cast<int16_t>(column), coverage, coverage};
  }
  std::span<const CoverageEntry> Entries() const { return {first_, next_}; }

 private:
  CoverageEntry *first_, *next_;
  uint8_t coverage_ = 0;
};

}  // namespace olm
