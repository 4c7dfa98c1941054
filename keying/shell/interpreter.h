// A Tcl interpreter for settings files. What such a file says comes from outside: the interpreter
// can't reach files, programs or the network, and knows the control commands besides Tcl's own
// harmless ones:
//
//   setName value         setName value value value        one control, in command values
//   getName                                                its values, with blanks between them
//   setCompositeEdges ... and other settings of older releases, which do nothing
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "controls.h"
#include "messenger.h"

struct Tcl_Interp;
struct Tcl_Obj;

namespace kvx {

class Interpreter : public ScriptHost {
 public:
  // The commands work on these controls, which must outlive the interpreter.
  explicit Interpreter(ControlTable& controls);

  // The code is Tcl's: 0 for success, 1 for an error, which the text then describes.
  Result Evaluate(const std::string& script) override;

 private:
  // What the two commands of a control need to know.
  struct Binding {
    ControlTable* controls;
    const ControlInfo* info;
  };
  static int SetControl(void* binding, Tcl_Interp* tcl, int count, Tcl_Obj* const* words);
  static int GetControl(void* binding, Tcl_Interp* tcl, int count, Tcl_Obj* const* words);

  std::vector<Binding> bindings_;
  std::unique_ptr<Tcl_Interp, void (*)(Tcl_Interp*)> tcl_;
};

}  // namespace kvx
