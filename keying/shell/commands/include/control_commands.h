// The commands that settings files and the editing window share:
//
//   setName value         setName value value value        one control, in command values
//   getName                                                its values, with blanks between them
//   setCompositeEdges ... and other settings of older releases, which do nothing
#pragma once

#include "controls.h"
#include "tcl_interp.h"

namespace kvx {

// The controls must outlive the interpreter.
void DefineControlCommands(TclInterp& tcl, ControlTable& controls);

}  // namespace kvx
