// What the first start builds and the last termination takes down.
#pragma once

#include "kerjet.h"

namespace kerjet {

// When a step fails, all is undone and the answer is false.
bool RunStartSteps(const KJMemProcs& memory, const KJInitConfig& config);
void UndoStartSteps();

}  // namespace kerjet
