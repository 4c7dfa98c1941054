// The places of many records, as a statement meets them: a million that lie one behind the other
// take little memory, which costs more time than the list itself.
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

  // The list isn't empty.
  TKRVRecordID TakeLast() {
    TRun& run = runs_.back();
    TKRVRecordID last = run.First;
    last.Slot = static_cast<uint16_t>(last.Slot + --run.Count);
    if (run.Count == 0) runs_.pop_back();
    --size_;
    return last;
  }

  // In the order in which they came.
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
