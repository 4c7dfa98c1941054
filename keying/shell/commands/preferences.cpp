// The display preferences, which last from one editing window to the next in "interface.prefs":
//
//   #
//   #<tab>Kelvane Corvane Preferences File
//   #
//   setSplit 0            a line for each of kPreferences, in their order
//   ...

#include <filesystem>
#include <optional>
#include <string>
#include <system_error>

#include "control_text.h"
#include "log.h"
#include "machine_root.h"
#include "plugin_folder.h"
#include "window_commands.h"

namespace kvx {
namespace {

// The order here is the order of lines in the file. A control that isn't listed is neither saved
// nor reset with the preferences.
constexpr struct {
  Control control;
  int32_t factory;
} kPreferences[] = {{Control::Split, 0},        {Control::More, 0},         {Control::Proxy, 1},
                    {Control::DynaProxy, 1},    {Control::SampleDot, 1},    {Control::Guides, 1},
                    {Control::InvertMattes, 0}, {Control::InvertOverlay, 0}};

// A missing file leaves the controls as they are. An error in the file is only logged, so the
// command still succeeds, and the lines before the bad one keep their effect.
void LoadPreferences(const std::string& path, ScriptHost& settings) {
  LogPrintf("Loading preferences as %s", path.c_str());
  const std::optional<std::string> commands = ReadTextFile(path.c_str());
  if (!commands) return;  // nobody has saved any yet
  const ScriptHost::Result result = settings.Evaluate(*commands);
  if (result.code != 0) LogPrintf("%s: %s", path.c_str(), result.text.c_str());
}

// Each line is itself a command, such as "setSplit 0", so loading is nothing more than running the
// file.
void SavePreferences(const std::string& path, const ControlTable& controls) {
  LogPrintf("Saving preferences as %s", path.c_str());
  std::string text = "#\n#\tKelvane Corvane Preferences File\n#\n";
  for (const auto& [control, factory] : kPreferences)
    text += "set" + std::string(InfoOf(control).key) + ' ' + ValuesText(controls, control) + '\n';
  // Only the default folder is created on demand; the slash keeps out a sibling whose name merely
  // begins the same. create_directory is the fallback when CreateMachineRoot returns false. With
  // an error code it doesn't throw, and a failure shows when the file can't be written.
  if (path.starts_with(DefaultPluginFolder() + '/') && !platform::CreateMachineRoot()) {
    std::error_code toldByTheWrite;
    std::filesystem::create_directory(DefaultPluginFolder(), toldByTheWrite);
  }
  if (!WriteTextFile(path.c_str(), text)) LogPrintf("Can't write %s", path.c_str());
}

}  // namespace

void DefinePreferenceCommands(TkWindow& window, ControlTable& controls, ScriptHost& settings) {
  // PathText here and Path in the commands below are opposite conversions, so a script can add a
  // file name to this folder and hand it back intact.
  window.Define("getPrefsPath", "",
                [](CommandCall& call) { call.result = PathText(PluginFolder()); });
  window.Define("kvx_load_prefs", "path",
                [&](CommandCall& call) { LoadPreferences(call.Path(0), settings); });
  window.Define("kvx_save_prefs", "path",
                [&](CommandCall& call) { SavePreferences(call.Path(0), controls); });
  // Changes the table only; the saved file stays as it is until kvx_save_prefs.
  window.Define("kvx_reset_prefs", "", [&](CommandCall&) {
    for (const auto& [control, factory] : kPreferences) controls.Set(control, {factory});
  });
}

}  // namespace kvx
