// The commands that render, reset, load and save, and those that answer the script's questions.

#include <iterator>
#include <utility>

#include "host_callbacks.h"
#include "log.h"
#include "slider_banks.h"
#include "window_commands.h"

namespace kvx {
namespace {

// DefineRendererCommands turns each row into a command without arguments, so another reset needs
// only a row here.
constexpr std::pair<const char*, void (WindowOperations::*)()> kResets[] = {
    {"kvx_reset_defaults", &WindowOperations::ResetDefaults},
    {"kvx_reset_roto", &WindowOperations::ResetRoto},
    {"kvx_reset_film", &WindowOperations::ResetFilm},
    {"kvx_reset_video", &WindowOperations::ResetVideo},
    {"kvx_reset_matte", &WindowOperations::ResetMatte},
    {"kvx_reset_flare", &WindowOperations::ResetFlare},
    {"kvx_reset_shadow", &WindowOperations::ResetShadow},
    {"kvx_reset_color", &WindowOperations::ResetColor},
    {"kvx_reset_cleanup", &WindowOperations::ResetCleanup},
};

// A Mono other than 0 takes precedence over the color index: Mono 4 gives "Gray logic" whatever
// the index, while Mono 0 with index 1 gives "Green logic". A number outside the table gives an
// empty text.
const char* LogicName(const ControlTable& controls) {
  // By BackingChannel and MonoBacking.
  static constexpr const char* kNames[] = {"Blue logic",  "Green logic", "Red logic",
                                           "Black logic", "Gray logic",  "White logic"};
  const int index = controls.GetMono() ? controls.GetMono() : controls.GetColorIndex();
  return index >= 0 && index < std::ssize(kNames) ? kNames[index] : "";
}

void DefineQueries(TkWindow& window, kvxRenderer& renderer) {
  // The answer is "1" or empty, never "0".
  window.Define("kvx_isLocked", "", [&](CommandCall& call) {
    if (renderer.IsBusy()) call.result.push_back('1');
  });
  window.Define("kvxPlatform", "", [](CommandCall& call) { call.result = "win32"; });
  window.Define("kvxGlueVersion", "", [](CommandCall& call) {
    // Both the callback and the text it returns may be null. The result then stays empty, as a
    // std::string can't be assigned from null.
    const char* const version = hostCallbacks.glueVersion ? hostCallbacks.glueVersion(0) : nullptr;
    if (version) call.result = version;
  });
  window.Define("image_name_from_index", "slot", [&](CommandCall& call) {
    const int slot = call.Int(0);
    // A slot out of range gives an empty name, not an error; an argument that is no integer makes
    // the command fail.
    if (slot >= 0 && slot < kBuffers) call.result = renderer.GetBufferNames().GetName(slot);
  });
  window.Define("getLogicString", "",
                [&](CommandCall& call) { call.result = LogicName(renderer.GetControls()); });
}

}  // namespace

void DefineRendererCommands(TkWindow& window, kvxRenderer& renderer, WindowOperations& operations,
                            RenderQueue& queue) {
  DefineQueries(window, renderer);
  window.Define("process", "", [&](CommandCall&) { queue.Render(); });
  // Turns the argument into work for the queue. The text is copied because the work may run long
  // after this call and its arguments are gone.
  const auto script = [&](const CommandCall& call) {
    return [&window, text = call.Text(0)] {
      // A lost display unwinds the scripts that wait for the user.
      const ScriptHost::Result result = window.Evaluate(text);
      // Work that waited has no caller left to take the error, so it goes to the log. Once the
      // window is closed, errors are expected and dropped.
      if (result.code != 0 && window.IsOpen())
        LogPrintf("bgerror:  %s: %s", text.c_str(), result.text.c_str());
    };
  };
  // The script's text serves as its name, so the same script requested repeatedly during a render
  // runs once, while different scripts don't replace each other. The helper is a local variable
  // and must be copied into the command.
  window.Define("between_renders", "script",
                [&, script](CommandCall& call) { queue.Run(call.Text(0), script(call)); });
  // Nothing is merged here: the same script sent twice runs twice.
  window.Define("interrupt", "script",
                [&, script](CommandCall& call) { queue.Interrupt(script(call)); });
  for (const auto& [name, reset] : kResets)
    window.Define(name, "", [&operations, reset = reset](CommandCall&) { (operations.*reset)(); });
  window.Define("open_bank", "number", [&](CommandCall& call) {
    ShowBank(call.Int(0), renderer.GetControls(), renderer.GetMessenger());
  });
  // All requests share the name "open", so of several files chosen during a render only the last
  // is loaded, unless an interrupt stands between them. The path is read now, while the arguments
  // exist.
  window.Define("kvx_open", "path", [&](CommandCall& call) {
    queue.Run("open", [&operations, path = call.Path(0)] { operations.LoadSettings(path); });
  });
  window.Define("kvx_save_as", "path",
                [&](CommandCall& call) { operations.SaveSettingsAs(call.Path(0)); });
  window.Define("kvx_save", "", [](CommandCall&) {});  // only kvx_save_as writes files
  // The text is passed as an argument, not as the format, so a percent sign in it is logged as it
  // stands.
  window.Define("logString", "text",
                [](CommandCall& call) { LogPrintf("%s", call.Text(0).c_str()); });
}

}  // namespace kvx
