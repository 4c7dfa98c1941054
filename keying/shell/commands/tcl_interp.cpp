#include "tcl_interp.h"

#include <langinfo.h>
#include <signal.h>
#include <tcl.h>

#include <algorithm>
#include <cctype>
#include <climits>
#include <clocale>
#include <future>
#include <stdexcept>
#include <string_view>
#include <utility>

namespace kvx {
namespace {

// Tcl's start sets the locale of the process and ignores SIGPIPE. So it starts while the library is loaded,
// when most hosts have no other threads yet, and the host gets both back.
const struct TclStart {
  TclStart() {
    const std::string locale = std::setlocale(LC_ALL, nullptr);
    struct sigaction onBrokenPipe;
    sigaction(SIGPIPE, nullptr, &onBrokenPipe);
    Tcl_FindExecutable(nullptr);  // a host that uses Tcl itself has told it the program's name
    // File names are bytes. In the C locale Tcl would write a question mark for all but Western European
    // letters, and two names could become one file.
    if (const std::string_view charset = nl_langinfo(CODESET); charset == "ANSI_X3.4-1968")
      Tcl_SetSystemEncoding(nullptr, "utf-8");
    std::setlocale(LC_ALL, locale.c_str());
    sigaction(SIGPIPE, &onBrokenPipe, nullptr);
  }
} tclStart;

// Runs one of Tcl's two conversions between its own encoding and the system's.
std::string Recode(decltype(Tcl_UtfToExternalDString) convert, const char* text) {
  Tcl_DString converted;
  const std::unique_ptr<Tcl_DString, void (*)(Tcl_DString*)> release(&converted, Tcl_DStringFree);
  return convert(nullptr, text, -1, &converted);
}

}  // namespace

int CommandCall::Int(size_t index) const {
  // Tcl would work out a number of any length before it finds it too large.
  constexpr int kLongestNumber = 64;
  int length = 0;
  const char* const text = Tcl_GetStringFromObj(arguments_[index], &length);
  if (length > kLongestNumber) throw std::invalid_argument("expected integer but got a long text");
  // To Tcl, a zero in front means octal digits.
  const char* digits = text + (*text == '+' || *text == '-');
  while (digits[0] == '0' && std::isdigit(static_cast<unsigned char>(digits[1]))) ++digits;
  const std::string decimal = (*text == '-' ? "-" : "") + std::string(digits);
  Tcl_Obj* const object = Tcl_NewStringObj(decimal.data(), static_cast<int>(decimal.size()));
  Tcl_IncrRefCount(object);
  Tcl_WideInt number = 0;
  const bool isNumber = Tcl_GetWideIntFromObj(tcl_, object, &number) == TCL_OK;
  Tcl_DecrRefCount(object);
  if (!isNumber) throw std::invalid_argument(Tcl_GetStringResult(tcl_));
  if (number < INT_MIN || number > INT_MAX)
    throw std::invalid_argument("integer value too large to represent");
  return static_cast<int>(number);
}

double CommandCall::Real(size_t index) const {
  double number = 0;
  if (Tcl_GetDoubleFromObj(tcl_, arguments_[index], &number) != TCL_OK)
    throw std::invalid_argument(Tcl_GetStringResult(tcl_));
  return number;
}

std::string CommandCall::Text(size_t index) const { return Tcl_GetString(arguments_[index]); }

std::string CommandCall::Path(size_t index) const {
  return Recode(Tcl_UtfToExternalDString, Tcl_GetString(arguments_[index]));
}

std::string PathText(const std::string& path) {
  return Recode(Tcl_ExternalToUtfDString, path.c_str());
}

ScriptLocale::ScriptLocale() : before_(uselocale(nullptr)), own_(duplocale(before_)) {
  // Each step leaves the locale as it was where it fails, as for a language that isn't installed.
  for (const auto& [part, name] : {std::pair(LC_CTYPE_MASK, ""), std::pair(LC_NUMERIC_MASK, "C")}) {
    if (const locale_t changed = newlocale(part, name, own_)) own_ = changed;
  }
  if (own_) uselocale(own_);
}

ScriptLocale::~ScriptLocale() {
  uselocale(before_);
  if (own_) freelocale(own_);
}

void RunInTclThread(const std::function<void()>& work) {
  const auto run = [&work] {
    const struct End {
      ~End() { Tcl_FinalizeThread(); }
    } end;
    work();
  };
  std::async(std::launch::async, run).get();
}

TclInterp::TclInterp() : tcl_(Tcl_CreateInterp(), Tcl_DeleteInterp) {}

void TclInterp::Define(const std::string& name, const char* usage, Command command) {
  const size_t least = *usage ? 1 + std::ranges::count(std::string_view(usage), ' ') : 0;
  Binding& binding = bindings_.emplace_back(Binding{usage, least, std::move(command)});
  Tcl_CreateObjCommand(Handle(), name.c_str(), Dispatch, &binding, nullptr);
}

ScriptHost::Result TclInterp::Evaluate(const std::string& script) {
  if (script.size() > INT_MAX) return {TCL_ERROR, "the script is too long"};
  const int code =
      Tcl_EvalEx(Handle(), script.data(), static_cast<int>(script.size()), TCL_EVAL_GLOBAL);
  return {code, Tcl_GetStringResult(Handle())};
}

int TclInterp::Dispatch(void* data, Tcl_Interp* tcl, int count, Tcl_Obj* const* words) {
  const Binding& binding = *static_cast<const Binding*>(data);
  CommandCall call(tcl, {words + 1, words + count});
  if (call.Count() < binding.least) {
    Tcl_WrongNumArgs(tcl, 1, words, binding.usage);
    return TCL_ERROR;
  }
  const auto finish = [tcl](int code, const char* text) {
    Tcl_ResetResult(tcl);  // of scripts that the command has evaluated
    Tcl_SetObjResult(tcl, Tcl_NewStringObj(text, -1));
    return code;
  };
  try {
    binding.command(call);
  } catch (const std::exception& error) {
    return finish(TCL_ERROR, error.what());
  }
  return finish(TCL_OK, call.result.c_str());
}

}  // namespace kvx
