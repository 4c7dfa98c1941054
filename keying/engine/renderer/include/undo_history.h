// The undo history of the controls, with a bookmark for each line of the window's history list.
//
// The history holds every change since the first values of all controls. Bookmark k marks how many
// of them line k covers: going there replays them from the start.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace kvx {

// Whether a control describes the key. Those that don't (what is shown, busy flags, frame numbers)
// never enter the history and survive every replay.
bool IsHistoryControl(size_t entry);

class UndoHistory {
 public:
  explicit UndoHistory(const int32_t* block);

  // Adds a change, which belongs to the bookmark that is closed next.
  void AddChange(size_t entry, int32_t value);
  // Adds changes for all controls of a block that describe the key and differ from the last change.
  void AddChanges(const int32_t* block);

  // The number of the change that a control has its present value from. No other change ever gets
  // it, while undo and redo bring it back: it names a state of the control.
  size_t LastChange(size_t entry) const;

  // Closes a bookmark, makes it current and returns its index.
  size_t Checkpoint();

  size_t GetCurrent() const { return current_; }
  bool HasRedo() const { return current_ + 1 < bookmarks_.size(); }

  // Forgets the bookmarks after the current one with their changes. Changes that belong to no
  // bookmark yet are kept. Returns the current bookmark.
  size_t DiscardRedo();

  // Whether a change since the current bookmark gives a control that describes the key another
  // value.
  bool HasNewChange() const;

  // Closes a bookmark that changes nothing, right after the current one, and makes it current.
  // Later bookmarks move on by one. Returns its index.
  size_t InsertCheckpoint();

  // Replay the changes up to a bookmark into the block and make it current; the neighbours of the
  // current one for Undo and Redo. Changes that belong to no bookmark are undone and forgotten.
  // False, and nothing done, when there is no such bookmark.
  bool GoTo(int32_t* block, size_t bookmark);
  bool Undo(int32_t* block) { return current_ > 0 && GoTo(block, current_ - 1); }
  bool Redo(int32_t* block) { return GoTo(block, current_ + 1); }

  // The entry of the first change after a bookmark; kNothing when there is none.
  static constexpr size_t kNothing = 197;
  size_t ControlOfBookmark(size_t bookmark) const;

 private:
  struct ControlChange {
    size_t entry;
    int32_t value;
    size_t number;
  };

  // Calls use(change) for the changes in force, from the first on.
  template <typename Use>
  void ForPresent(Use&& use) const;

  size_t current_ = 0;
  size_t changesEver_ = 0;
  std::vector<size_t> bookmarks_;  // never descend
  std::vector<ControlChange> changes_;
};

}  // namespace kvx
