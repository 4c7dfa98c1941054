// The exports that save and load settings files.

#include <optional>
#include <string>

#include "control_text.h"
#include "guarded.h"
#include "interpreter.h"
#include "kvx32.h"
#include "log.h"

int KelSaveControls(ControlBlock block, const char* path) {
  return kvx::Guarded(0, [&]() -> int {
    return kvx::WriteTextFile(path, kvx::WriteSettings(kvx::ControlTable(block)));
  });
}

// Returns 0 on success. An unreadable file gives 1, the same as a Tcl error, before any control is
// touched.
int KelExecuteCommands(void*, ControlBlock block, const char* path) {
  return kvx::Guarded(1, [&] {
    const std::optional<std::string> text = kvx::ReadTextFile(path);
    if (!text) return 1;
    kvx::ControlTable controls(block);
    controls.ResumeShadow();
    // These two come ahead of the script, so that whatever the file sets itself prevails.
    controls.SetAlgorithm(kvx::kMainAlgorithm);
    controls.SetBGMode(kvx::kOverImage);
    kvx::TclInterp::Result result;
    // A Tcl interpreter belongs to the thread that created it, so this one is made, used and
    // destroyed within the one call.
    kvx::RunInTclThread([&] { result = kvx::Interpreter(controls).Evaluate(*text); });
    if (result.code != 0) kvx::LogPrintf("%s: %s", path, result.text.c_str());
    return result.code;
  });
}
