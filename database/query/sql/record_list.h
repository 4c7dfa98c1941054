// The places of many records, in the order in which a statement finds them. Neighbours are stored
// as runs: a million records in a row take little memory, and filling memory costs more time than
// the list itself.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>

#include "record_buffer.h"

namespace krv {

class TRecordList {
 public:
  size_t Size() const { return size_; }

  void Add(TKRVRecordID id) {
    if (!runs_.empty() && runs_.back().First.Page == id.Page &&
        runs_.back().First.Slot + runs_.back().Count == id.Slot)
      ++runs_.back().Count;
    else
      runs_.push_back({id, 1});
    ++size_;
  }

  // Removes the last record from the list, which must not be empty.
  TKRVRecordID TakeLast() {
    TRun& run = runs_.back();
    TKRVRecordID last = run.First;
    last.Slot = static_cast<uint16_t>(last.Slot + --run.Count);
    if (run.Count == 0) runs_.pop_back();
    --size_;
    return last;
  }

  // Visits the records in the order in which they were added.
  void ForEach(auto visit) const {
    for (const TRun& run : runs_)
      for (uint32_t i = 0; i < run.Count; ++i)
        visit(TKRVRecordID{run.First.Page, static_cast<uint16_t>(run.First.Slot + i)});
  }

 private:
  struct TRun {
    TKRVRecordID First;
    uint32_t Count;  // in neighbouring slots of its page
  };
  std::deque<TRun> runs_;  // grows without a copy
  size_t size_ = 0;
};

}  // namespace krv
