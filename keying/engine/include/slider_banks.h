// The editing window shows one panel of sliders at a time, a bank. Some banks are counterparts: the
// main keyer, the classic one and grey backings each have their own.
#pragma once

#include "control_values.h"
#include "controls.h"
#include "messenger.h"

namespace kvx {

// The bank itself, or its counterpart for the algorithm and backing that are set.
Bank CounterpartOf(int bank, const ControlTable& controls);

// Opens the counterpart of a bank in the window. The tabs of the window do the same, by the command open_bank.
void ShowBank(int bank, const ControlTable& controls, const kvxMessenger& window);

}  // namespace kvx
