#include "undo_history.h"

#include <algorithm>

#include "kvx32.h"

namespace kvx {

bool IsHistoryControl(size_t entry) {
  static constexpr size_t kStateControls[] = {20,  22,  23,  33,  41,  43,  45,  87,  112, 121, 129,
                                              131, 135, 156, 157, 158, 160, 165, 168, 169, 171, 177,
                                              179, 180, 181, 182, 189, 190, 193, 194, 196, 197, 198,
                                              215, 230, 233, 237, 240, 241, 244, 245};
  return !std::ranges::binary_search(kStateControls, entry);
}

UndoHistory::UndoHistory(const int32_t* block) {
  changes_.reserve(KEL_CONTROLS);
  for (size_t entry = 0; entry < KEL_CONTROLS; ++entry) AddChange(entry, block[entry]);
}

void UndoHistory::AddChange(size_t entry, int32_t value) { changes_.push_back({entry, value}); }

size_t UndoHistory::Checkpoint() {
  current_ = bookmarks_.size();
  bookmarks_.push_back(changes_.size());
  return current_;
}

size_t UndoHistory::DiscardRedo() {
  if (HasRedo()) {
    changes_.erase(changes_.begin() + bookmarks_[current_], changes_.begin() + bookmarks_.back());
    bookmarks_.resize(current_ + 1);
  }
  return current_;
}

bool UndoHistory::GoTo(int32_t* block, size_t bookmark) {
  if (bookmark >= bookmarks_.size()) return false;
  current_ = bookmark;
  changes_.resize(bookmarks_.back());
  for (size_t i = 0; i < bookmarks_[bookmark]; ++i) block[changes_[i].entry] = changes_[i].value;
  return true;
}

size_t UndoHistory::ControlOfBookmark(size_t bookmark) const {
  if (bookmark >= bookmarks_.size() || bookmarks_[bookmark] >= changes_.size()) return kNothing;
  return changes_[bookmarks_[bookmark]].entry;
}

}  // namespace kvx
