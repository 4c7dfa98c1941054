// The state of one window: a page of the wizard, or a dialog. A front shows it and knows nothing of
// its meaning.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "dialog_templates.h"

namespace dorwin {

struct Dialog : DialogTemplate {
  explicit Dialog(DialogId dialogId);

  // Null when there is no such control.
  Control* Find(int controlId);
  // The control must exist.
  Control& operator[](int controlId) { return *Find(controlId); }

  // Checking a radio button clears the others.
  void Check(int controlId, bool checked = true);

  DialogId id;
  uint64_t serial;    // differs for every window of the run
  int focus;          // the control that has the keyboard
  bool busy = false;  // shows the wait cursor
};

// Appends to a text view of a dialog, which keeps showing the end of its text.
class CBsrProgressView {
 public:
  explicit CBsrProgressView(Control& view) : view_(view) {}

  void AppendText(std::string_view text, bool endLine) {
    view_.text.append(text).append(endLine ? "\r\n" : "");
  }
  void ClearText() { view_.text.clear(); }

 private:
  Control& view_;
};

}  // namespace dorwin
