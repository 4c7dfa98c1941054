/*
 * Keeps control changes in one flat log, with bookmarks that store the log's length at each
 * checkpoint. GoTo picks a bookmark and replays the log from its start up to there, which is why
 * the constructor first logs a value for every control. Changes past the last bookmark are
 * pending; those between the current and the last one are undone. To close a step after an undo,
 * call DiscardRedo before Checkpoint, or the new bookmark also covers the undone changes.
 */
#include "undo_history.h"

#include <algorithm>
#include <array>
#include <span>

#include "controls.h"
#include "kvx32.h"

namespace kvx {

bool IsHistoryControl(size_t entry) {
  return ControlTable::GetHistory(entry) == ControlHistory::Undone;
}

UndoHistory::UndoHistory(const int32_t* block) {
  changes_.reserve(KEL_CONTROLS);
  for (size_t entry = 0; entry < KEL_CONTROLS; ++entry) AddChange(entry, block[entry]);
}

void UndoHistory::AddChange(size_t entry, int32_t value) {
  // Numbers keep rising even after changes are dropped, so one that LastChange returned isn't
  // given to a later change.
  changes_.push_back({entry, value, ++changesEver_});
}

template <typename Use>
void UndoHistory::ForPresent(Use&& use) const {
  // With bookmarks {101, 102, 103}, current_ 0 and 104 changes, this visits 0 to 100 and then 103,
  // skipping the undone 101 and 102.
  const size_t covered = bookmarks_.empty() ? 0 : bookmarks_[current_];
  const size_t pending = bookmarks_.empty() ? 0 : bookmarks_.back();
  for (size_t i = 0; i < covered; ++i) use(changes_[i]);
  for (size_t i = pending; i < changes_.size(); ++i) use(changes_[i]);
}

void UndoHistory::AddChanges(const int32_t* block) {
  std::array<int32_t, KEL_CONTROLS> present{};
  ForPresent([&](const ControlChange& change) { present[change.entry] = change.value; });
  for (size_t entry = 0; entry < KEL_CONTROLS; ++entry)
    if (block[entry] != present[entry] && IsHistoryControl(entry)) AddChange(entry, block[entry]);
}

size_t UndoHistory::LastChange(size_t entry) const {
  size_t number = 0;
  ForPresent([&](const ControlChange& change) {
    if (change.entry == entry) number = change.number;
  });
  return number;
}

size_t UndoHistory::Checkpoint() {
  current_ = bookmarks_.size();
  bookmarks_.push_back(changes_.size());
  return current_;
}

size_t UndoHistory::DiscardRedo() {
  if (HasRedo()) {
    // Pending changes slide down to follow the current bookmark. The erase needs the old
    // bookmarks_.back(), so it comes before the resize.
    changes_.erase(changes_.begin() + bookmarks_[current_], changes_.begin() + bookmarks_.back());
    bookmarks_.resize(current_ + 1);
  }
  return current_;
}

bool UndoHistory::HasNewChange() const {
  if (bookmarks_.empty()) return true;
  const auto end = changes_.begin() + bookmarks_[current_];
  return std::any_of(
      changes_.begin() + bookmarks_.back(), changes_.end(), [&](const ControlChange& change) {
        // Searching backwards from the current bookmark finds an entry for each control, as the
        // constructor's changes precede every bookmark.
        const auto last =
            std::find_if(std::make_reverse_iterator(end), changes_.rend(),
                         [&](const ControlChange& old) { return old.entry == change.entry; });
        return IsHistoryControl(change.entry) && last->value != change.value;
      });
}

size_t UndoHistory::InsertCheckpoint() {
  if (bookmarks_.empty()) return Checkpoint();
  changes_.resize(bookmarks_.back());
  // Bookmarks {101, 102} at 0 become {101, 101, 102} at 1, so redo steps survive.
  bookmarks_.insert(bookmarks_.begin() + current_, bookmarks_[current_]);
  return ++current_;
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
