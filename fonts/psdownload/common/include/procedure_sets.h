// The PostScript that downloaded fonts call, as it goes to the printer. The sources are the .ps
// files of this folder.
#pragma once

#include "engine_memory.h"
#include "output_channel.h"

namespace kerjet {

// The text of a set, with its resource comments, each line ended by CR LF. A set may be sent again,
// also inside a procedure. Throws DownloadError (ProcSetRefused) for a set that the engine doesn't
// have.
String ProcedureSetText(ProcSet set);

// Three procedures, the flex OtherSubrs 0 to 2 of a Type 1 font.
String FlexOtherSubrs();
// One procedure, OtherSubr 3.
String HintReplacementOtherSubr();

}  // namespace kerjet
