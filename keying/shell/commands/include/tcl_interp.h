// A Tcl interpreter whose commands are C++ functions. It belongs to the thread that made it.
#pragma once

#include <locale.h>

#include <deque>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "messenger.h"

struct Tcl_Interp;
struct Tcl_Obj;

namespace kvx {

// One call of a command. Arguments count from 0, the first after the command's name. Reading a
// number from an argument that is none throws, which makes the command fail.
class CommandCall {
 public:
  CommandCall(Tcl_Interp* tcl, std::span<Tcl_Obj* const> arguments)
      : tcl_(tcl), arguments_(arguments) {}

  size_t Count() const { return arguments_.size(); }
  int Int(size_t index) const;
  double Real(size_t index) const;
  std::string Text(size_t index) const;
  std::string Path(size_t index) const;  // in the encoding of the file system

  std::string result;

 private:
  Tcl_Interp* tcl_;
  std::span<Tcl_Obj* const> arguments_;
};

// A path of the file system as scripts spell it.
std::string PathText(const std::string& path);

// The locale that Tcl needs, for the thread that makes it: the user's characters, and numbers with a
// point. The thread gets its own back at the end; others never notice.
class ScriptLocale {
 public:
  ScriptLocale();
  ~ScriptLocale();
  ScriptLocale(const ScriptLocale&) = delete;
  ScriptLocale& operator=(const ScriptLocale&) = delete;

 private:
  locale_t before_, own_;
};

// Calls `work`, which uses Tcl, in a thread that ends with it, as Tcl releases what it keeps for a thread only then. The
// host's own threads must not be told to: the host may use Tcl there itself.
void RunInTclThread(const std::function<void()>& work);

class TclInterp : public ScriptHost {
 public:
  // An exception that leaves a command becomes an error of the script, with what() as its message.
  using Command = std::function<void(CommandCall&)>;

  TclInterp();
  TclInterp(const TclInterp&) = delete;
  TclInterp& operator=(const TclInterp&) = delete;

  // `usage` names the arguments, with single blanks between them. A call with fewer fails.
  void Define(const std::string& name, const char* usage, Command command);

  // At global level. The code is Tcl's: 0 for success, 1 for an error, which the text describes.
  Result Evaluate(const std::string& script) override;

 protected:
  Tcl_Interp* Handle() const { return tcl_.get(); }

 private:
  struct Binding {
    const char* usage;
    size_t least;  // of arguments
    Command command;
  };
  static int Dispatch(void* binding, Tcl_Interp* tcl, int count, Tcl_Obj* const* words);

  ScriptLocale locale_;
  std::deque<Binding> bindings_;  // the commands point into it
  std::unique_ptr<Tcl_Interp, void (*)(Tcl_Interp*)> tcl_;
};

}  // namespace kvx
