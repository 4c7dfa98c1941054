/*
 * Connects the window to the undo history. Undo, Redo and GoToBookmark each pass their move to
 * Replay, which lets it rewrite the control block, restores the controls outside the history and
 * invalidates the renderer. GoToBookmark then processes at once, while the other two update the
 * list selection and send a display command.
 */
#include <algorithm>
#include <array>

#include "log.h"
#include "window_operations.h"

namespace kvx {

void WindowOperations::RecordChangedControls() { renderer_.RecordChanges(); }

// Moves through the history, whose first changes set every control. Those that don't describe the
// key get their present values back.
template <typename Move>
void WindowOperations::Replay(Move&& move) {
  std::array<int32_t, KEL_CONTROLS> before;
  int32_t* const block = controls_.GetBlock();
  std::copy_n(block, before.size(), before.begin());
  move(block);
  for (size_t entry = 0; entry < before.size(); ++entry) {
    if (!IsHistoryControl(entry)) block[entry] = before[entry];
  }
  controls_.SetShadowResume(0);  // of the step that is left
  renderer_.InvalidateAll();
}

int WindowOperations::GoToBookmark(size_t bookmark) {
  Replay([&](int32_t* block) { renderer_.GetHistory().GoTo(block, bookmark); });
  return renderer_.process();
}

void WindowOperations::Undo() {
  UndoHistory& history = renderer_.GetHistory();
  window_.Send(".list selection clear 0 end");
  Replay([&](int32_t* block) { history.Undo(block); });
  // Read after Replay, since the move changes the current bookmark.
  window_.Send(".list selection set %zu", history.GetCurrent());
  window_.Send("display %d", controls_.GetCurrBuff());
  // The label belongs to the first change after the bookmark now current: going from 2 back to 1
  // names the control that step 2 changed first.
  LogPrintf("Undo %s", ControlTable::GetLabel(history.ControlOfBookmark(history.GetCurrent())));
}

void WindowOperations::Redo() {
  UndoHistory& history = renderer_.GetHistory();
  window_.Send(".list selection clear  0 end");
  Replay([&](int32_t* block) { history.Redo(block); });
  window_.Send(".list selection set %zu", history.GetCurrent());
  window_.Send("display %d", controls_.GetCurrBuff());
}

}  // namespace kvx
