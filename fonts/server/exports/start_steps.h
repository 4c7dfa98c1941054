// The steps of the engine's first start, which its last termination undoes.
#pragma once

#include "kerjet.h"

namespace kerjet {

// When a step fails, all is undone and the answer is false.
bool RunStartSteps(const KJMemProcs& memory, const KJInitConfig& config);
void UndoStartSteps();

}  // namespace kerjet
