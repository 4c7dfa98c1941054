#include "dialog.h"

#include <algorithm>

namespace dorwin {

Dialog::Dialog(DialogId dialogId) : DialogTemplate(LoadDialogTemplate(dialogId)), id(dialogId) {
  static uint64_t count = 0;
  serial = ++count;
  focus = std::ranges::find(controls, ControlKind::DefaultButton, &Control::kind)->id;
}

Control* Dialog::Find(int controlId) {
  const auto found = std::ranges::find(controls, controlId, &Control::id);
  return found == controls.end() ? nullptr : &*found;
}

void Dialog::Check(int controlId, bool checked) {
  Control& chosen = (*this)[controlId];
  if (checked && chosen.kind == ControlKind::RadioButton)
    for (Control& control : controls)
      if (control.kind == ControlKind::RadioButton) control.checked = false;
  chosen.checked = checked;
}

}  // namespace dorwin
