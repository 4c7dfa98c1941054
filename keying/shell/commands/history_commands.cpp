// The history list: a line " number text " for each bookmark of the renderer's history.

#include <stdexcept>
#include <string>
#include <vector>

#include "format_text.h"
#include "window_commands.h"

namespace kvx {
namespace {

// Joins the words from `first` on. Where `breaks` allows it the word "cr" ends a line, and what
// follows the last one is not shown.
std::vector<std::string> LinesOf(const CommandCall& call, size_t first, bool breaks) {
  std::vector<std::string> lines{call.Text(first)};
  for (size_t i = first + 1; i < call.Count(); ++i) {
    lines.back() += ' ';
    if (breaks && call.Text(i) == "cr") {
      lines.emplace_back();
    } else {
      lines.back() += call.Text(i);
    }
  }
  if (lines.size() > 1) lines.pop_back();
  return lines;
}

// Closes a bookmark over the entries that the first `entries` arguments name; the rest is its text.
void AppendHistory(TkWindow& window, kvxRenderer& renderer, const CommandCall& call,
                   size_t entries) {
  for (size_t i = 0; i < entries; ++i) {
    if (call.Int(i) < 0 || call.Int(i) >= KEL_CONTROLS)
      throw std::out_of_range("there is no control " + call.Text(i));
  }
  UndoHistory& history = renderer.GetHistory();
  if (history.HasRedo())
    window.Call({".list", "delete", std::to_string(history.DiscardRedo() + 1), "end"});
  for (size_t i = 0; i < entries; ++i)
    history.AddChange(call.Int(i), renderer.GetControls().GetValue(call.Int(i)));

  std::vector<std::string> lines = LinesOf(call, entries, entries == 1);
  lines.front() = FormatText("%zu %s", history.Checkpoint(), lines.front().c_str());
  window.Call({".list", "selection", "clear", "0", "end"});
  for (const std::string& line : lines)
    window.Call({".list", "insert", "end", FormatText(" %s ", line.c_str())});
  window.Call({".list", "see", "end"});
  window.Call({".list", "selection", "set", "end"});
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
