// Stores the results of an automatic set-up in the controls.
#pragma once

#include "controls.h"

namespace kvx {

// Stores `to` times `unit`. If the set-up has left the number alone, the control stays exactly as
// it was: cutting 28.999... would lose a unit.
inline void SetChanged(ControlTable& controls, Control control, double unit, double from,
                       double to) {
  if (to != from) controls.SetRaw(control, {ToInt(to * unit)});
}

}  // namespace kvx
