// The Tcl interpreter for settings and preferences files. What such a file says comes from outside,
// and must neither reach files, programs or the network, nor hang or kill the host. It has the
// control commands and, of Tcl's own, only
//
//   set incr expr if foreach break continue return error list llength lindex
//
// Scripts, values and expressions are limited in length, and a run in processor time.
#pragma once

#include <chrono>
#include <deque>
#include <string>

#include "controls.h"
#include "tcl_interp.h"

namespace kvx {

class Interpreter : public TclInterp {
 public:
  // The commands work on these controls, which must outlive the interpreter.
  explicit Interpreter(ControlTable& controls,
                       std::chrono::milliseconds timeLimit = std::chrono::seconds(2));

  // A script that passes a limit fails where it stands.
  Result Evaluate(const std::string& script) override;

 private:
  // One of Tcl's own commands, which runs behind a check of the limits.
  struct Builtin {
    std::string_view name;
    int (*run)(void*, Tcl_Interp*, int, Tcl_Obj* const*);
    void* data;
  };
  static int RunLimited(void* builtin, Tcl_Interp* tcl, int count, Tcl_Obj* const* words);

  void SetLimit();

  std::chrono::milliseconds timeLimit_;
  std::chrono::nanoseconds end_{};  // of the script that is running, in the thread's processor time
  std::deque<Builtin> builtins_;    // the commands point into it
};

}  // namespace kvx
