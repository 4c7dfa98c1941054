// The history list: a line " number text " for each bookmark of the renderer's history.

#include <stdexcept>
#include <string>

#include "window_commands.h"

namespace kvx {
namespace {

// Joins the words from `first` on. Where `breaks` allows it the word "cr" ends a line, and what
// follows the last one is not shown.
std::string TextOf(const CommandCall& call, size_t first, bool breaks) {
  std::string text = call.Text(first);
  size_t end = std::string::npos;  // of the last line that "cr" ends
  for (size_t i = first + 1; i < call.Count(); ++i) {
    if (breaks && call.Text(i) == "cr") {
      end = text.size();
      text += '\n';
    } else {
      if (!text.ends_with('\n')) text += ' ';
      text += call.Text(i);
    }
  }
  return text.substr(0, end);
}

// Closes a bookmark over the entries that the first `entries` arguments name; the rest is its text.
void AppendHistory(TkWindow& window, kvxRenderer& renderer, const CommandCall& call,
                   size_t entries) {
  for (size_t i = 0; i < entries; ++i) {
    if (call.Int(i) < 0 || call.Int(i) >= KEL_CONTROLS)
      throw std::out_of_range("there is no control " + call.Text(i));
  }
  UndoHistory& history = renderer.GetHistory();
  for (size_t i = 0; i < entries; ++i)
    history.AddChange(call.Int(i), renderer.GetControls().GetValue(call.Int(i)));

  // A new step discards the later ones only if it changes the key: a snapshot of an earlier state
  // is there to be compared with them.
  const bool keepsLater = history.HasRedo() && !history.HasNewChange();
  if (history.HasRedo() && !keepsLater)
    window.Call({"delete_steps", std::to_string(history.DiscardRedo() + 1)});
  const size_t step = keepsLater ? history.InsertCheckpoint() : history.Checkpoint();
  window.Call({"insert_step", std::to_string(step), TextOf(call, entries, entries == 1)});
}

}  // namespace

void DefineHistoryCommands(TkWindow& window, kvxRenderer& renderer, WindowOperations& operations,
                           RenderQueue& queue) {
  window.Define("appendHistory", "entry text",
                [&](CommandCall& call) { AppendHistory(window, renderer, call, 1); });
  window.Define("appendHistoryTriple", "entry entry entry text",
                [&](CommandCall& call) { AppendHistory(window, renderer, call, 3); });
  window.Define("goToBookmark", "number", [&](CommandCall& call) {
    queue.Run("bookmark", [&operations, bookmark = static_cast<size_t>(call.Int(0))] {
      operations.GoToBookmark(bookmark);
    });
  });
  window.Define("kvx_undo", "", [&](CommandCall&) { operations.Undo(); });
  window.Define("kvx_redo", "", [&](CommandCall&) { operations.Redo(); });
}

}  // namespace kvx
