// Tcl checks its time limit between commands only, and ends the process when a value outgrows its
// memory or the parser its stack. So no single command may be able to take long, no value to grow
// and no script to nest deeply.

#include "interpreter.h"

#include <tcl.h>

#include <algorithm>
#include <ctime>
#include <new>

#include "control_commands.h"

namespace kvx {
namespace {

constexpr const char* kAllowed[] = {"set",      "incr",   "expr",  "if",   "foreach", "break",
                                    "continue", "return", "error", "list", "llength", "lindex"};

// Reading a number takes the square of its length, and an expression can join values into one.
constexpr size_t kLongestScript = 256 << 10;
constexpr size_t kLongestValue = 128;
constexpr size_t kLongestExpression = 256;
constexpr ptrdiff_t kMostBrackets = 2000;  // the parser recurses at each that is still open
constexpr int kDeepestNesting = 64;

// Lists the commands of all namespaces, except the functions of expressions.
constexpr const char* kListCommands = R"(apply {{} {
  set commands {}
  for {set spaces ::} {[llength $spaces]} {} {
    set spaces [lassign $spaces space]
    if {$space ne "::tcl::mathfunc"} {lappend commands {*}[info commands ${space}::*]}
    lappend spaces {*}[namespace children $space]
  }
  return $commands
}})";

std::string_view TextOf(Tcl_Obj* word) {
  int length = 0;
  const char* const text = Tcl_GetStringFromObj(word, &length);
  return {text, static_cast<size_t>(length)};
}

bool IsSafeToParse(std::string_view script) {
  return script.size() <= kLongestScript && std::ranges::count_if(script, [](char c) {
                                              return c == '[' || c == '(';
                                            }) <= kMostBrackets;
}

// Powers and shifts make numbers of any length in one step.
bool IsCheapExpression(std::string_view text) {
  return text.size() <= kLongestExpression && text.find("**") == text.npos &&
         text.find("<<") == text.npos;
}

bool AreWithinLimits(std::string_view command, std::span<Tcl_Obj* const> arguments) {
  const bool takesScripts = command == "if" || command == "foreach";
  size_t total = 0;
  for (size_t i = 0; i < arguments.size(); ++i) {
    const std::string_view text = TextOf(arguments[i]);
    total += text.size();
    const bool isCondition = command == "if" && (i == 0 || TextOf(arguments[i - 1]) == "elseif");
    const bool isLoopList = command == "foreach" && i + 1 < arguments.size();
    if (!IsSafeToParse(text) || ((isCondition || command == "expr") && !IsCheapExpression(text)) ||
        (isLoopList && text.size() > kLongestValue))
      return false;
  }
  return total <= (takesScripts ? kLongestScript : kLongestExpression);
}

int Refuse(Tcl_Interp* tcl, std::string_view command) {
  Tcl_SetObjResult(tcl,
                   Tcl_ObjPrintf("\"%s\" asks for more than a settings file may", command.data()));
  return TCL_ERROR;
}

// The processor time that the thread has taken.
std::chrono::nanoseconds ProcessorTime() {
  timespec time = {};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

void DeleteAllCommands(Tcl_Interp* tcl) {
  int count = 0;
  const char** names = nullptr;
  if (Tcl_EvalEx(tcl, kListCommands, -1, TCL_EVAL_GLOBAL) != TCL_OK ||
      Tcl_SplitList(tcl, Tcl_GetStringResult(tcl), &count, &names) != TCL_OK)
    throw std::bad_alloc();
  for (const char* name : std::span(names, count)) Tcl_DeleteCommand(tcl, name);
  Tcl_Free(reinterpret_cast<char*>(names));
}

}  // namespace

Interpreter::Interpreter(ControlTable& controls, std::chrono::milliseconds timeLimit)
    : timeLimit_(timeLimit) {
  if (Tcl_MakeSafe(Handle()) != TCL_OK) throw std::bad_alloc();
  for (const char* name : kAllowed) {
    Tcl_CmdInfo info;
    if (Tcl_GetCommandInfo(Handle(), name, &info))
      builtins_.push_back({name, info.objProc, info.objClientData});
  }
  DeleteAllCommands(Handle());
  for (Builtin& builtin : builtins_)
    Tcl_CreateObjCommand(Handle(), builtin.name.data(), RunLimited, &builtin, nullptr);
  Tcl_SetRecursionLimit(Handle(), kDeepestNesting);
  Tcl_LimitSetGranularity(Handle(), TCL_LIMIT_TIME, 1);
  Tcl_LimitAddHandler(
      Handle(), TCL_LIMIT_TIME,
      [](void* self, Tcl_Interp*) { static_cast<Interpreter*>(self)->SetLimit(); }, this, nullptr);
  DefineControlCommands(*this, controls);
}

ScriptHost::Result Interpreter::Evaluate(const std::string& script) {
  if (!IsSafeToParse(script)) return {TCL_ERROR, "too long or too intricate for a settings file"};
  end_ = ProcessorTime() + timeLimit_;
  SetLimit();
  Tcl_LimitTypeSet(Handle(), TCL_LIMIT_TIME);
  const Result result = TclInterp::Evaluate(script);
  Tcl_LimitTypeReset(Handle(), TCL_LIMIT_TIME);
  return result;
}

// Tcl's limit is a time of day. When it is reached, a script that had to wait on a busy machine
// gets the rest of its processor time.
void Interpreter::SetLimit() {
  using namespace std::chrono;
  const nanoseconds left = end_ - ProcessorTime();
  if (left <= nanoseconds(0)) return;
  const auto end = ceil<microseconds>(system_clock::now().time_since_epoch() + left);
  Tcl_Time limit{duration_cast<seconds>(end).count(), (end % seconds(1)).count()};
  Tcl_LimitSetTime(Handle(), &limit);
}

int Interpreter::RunLimited(void* data, Tcl_Interp* tcl, int count, Tcl_Obj* const* words) {
  const Builtin& builtin = *static_cast<const Builtin*>(data);
  if (!AreWithinLimits(builtin.name, {words + 1, words + count})) return Refuse(tcl, builtin.name);
  const int code = builtin.run(builtin.data, tcl, count, words);
  if (code == TCL_OK && TextOf(Tcl_GetObjResult(tcl)).size() > kLongestValue)
    return Refuse(tcl, builtin.name);
  return code;
}

}  // namespace kvx
