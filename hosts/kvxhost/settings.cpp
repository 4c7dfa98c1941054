#include "settings.h"

#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string_view>

#include "backing.h"
#include "kvx32.h"
#include "plugin_folder.h"
#include "user_error.h"

namespace {

struct TemporaryFile {
  TemporaryFile() : path((std::filesystem::temp_directory_path() / "kvxhost.XXXXXX").string()) {
    const int file = mkstemp(path.data());
    if (file < 0) throw UserError(path + ": " + std::strerror(errno));
    close(file);
  }
  ~TemporaryFile() { std::remove(path.c_str()); }
  TemporaryFile(const TemporaryFile&) = delete;
  TemporaryFile& operator=(const TemporaryFile&) = delete;
  std::string path;
};

int RunCommands(int32_t* controls, const std::string& commands) {
  const TemporaryFile file;
  if (!(std::ofstream(file.path, std::ios::binary) << commands << std::flush)) {
    throw UserError(file.path + ": " + std::strerror(errno));
  }
  return KelExecuteCommands(nullptr, controls, file.path.c_str());
}

// The controls of three values that are kept in the order of the backing's channels. Users tell them as
// red, green, blue, as the editing window shows them.
constexpr std::string_view kInRoles[] = {
    "Reflected", "ClassicReflected", "Veiling",       "ClassicVeiling",  "Tolerance",
    "MonoGloss", "MonoDensity",      "MonoRotoGloss", "MonoRotoDensity", "Correction"};

// Running commands resets two controls. These commands, run first, restore them.
std::string KeepingCommands(int32_t* controls) {
  return "setAlgorithm " + std::to_string(controls[KEL_ALGORITHM]) + "\nsetBGMode " +
         std::to_string(KelInputIsEnabled(controls, KEL_BACKGROUND)) + "\n";
}

// Says which controls a user may have meant by a name there is not: those that contain it, else
// all.
std::string SuggestControls(int32_t* controls, const std::string& name) {
  const auto lower = [](std::string text) {
    for (char& c : text) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
    return text;
  };
  const TemporaryFile file;
  KelSaveControls(controls, file.path.c_str());
  std::ifstream lines(file.path);
  std::string all, alike;
  for (std::string line; std::getline(lines, line);) {
    const std::string control = line.substr(3, line.find(' ') - 3);  // "setName value"
    all += " " + control;
    if (lower(control).find(lower(name)) != std::string::npos) alike += " " + control;
  }
  return alike.empty() ? "; there are" + all : "; there is" + alike;
}

}  // namespace

void LoadSettings(int32_t* controls, const std::string& path) {
  std::ifstream file(path);
  if (!file) throw UserError(path + ": " + std::strerror(errno));
  if (KelExecuteCommands(nullptr, controls, path.c_str()) == 0) return;

  // The library takes no longer file. One without end, such as a device, is read no further either.
  constexpr size_t kLongestFile = 256 << 10;
  std::string text(kLongestFile + 1, '\0');
  text.resize(static_cast<size_t>(file.read(text.data(), std::ssize(text)).gcount()));
  if (text.size() > kLongestFile)
    throw UserError(path + " is no settings file: those have at most 256 KB");

  // Finds the bad line by bisection: it follows the longest beginning of the file that works.
  std::vector<std::string> lines;
  std::istringstream stream(text);
  for (std::string line; std::getline(stream, line);) lines.push_back(line);
  if (lines.empty()) throw UserError(path + " can't be read");
  const auto works = [&](size_t count) {
    std::string commands;
    for (size_t i = 0; i < count; ++i) commands += lines[i] + "\n";
    ControlBlock scratch;
    KelInitControls(scratch);
    return RunCommands(scratch, commands) == 0;
  };
  size_t bad = 0;  // the first line that doesn't work
  for (size_t end = lines.size() - 1; bad < end;) {
    const size_t middle = bad + (end - bad) / 2;
    works(middle + 1) ? bad = middle + 1 : end = middle;
  }
  const bool isText = std::ranges::none_of(
      lines, [](const std::string& line) { return line.find('\0') != std::string::npos; });
  if (!isText) throw UserError(path + " is no settings file");
  throw UserError(path + ", line " + std::to_string(bad + 1) +
                  " is no setting: " + lines[bad].substr(0, 100));
}

void LoadPreferences(int32_t* controls) {
  std::ostringstream commands;
  if (commands << std::ifstream(kvx::PluginFolder() + "/interface.prefs").rdbuf())
    RunCommands(controls, KeepingCommands(controls) + commands.str());
}

void ApplySetting(int32_t* controls, const Setting& setting) {
  std::string commands = KeepingCommands(controls);
  if (RunCommands(controls, commands + "get" + setting.control) != 0) {
    throw UserError("--set: there is no control '" + setting.control + "'" +
                    SuggestControls(controls, setting.control));
  }
  const std::string count = std::to_string(setting.values.size());
  if (RunCommands(controls, commands + "if {[llength [get" + setting.control + "]] != " + count +
                                "} {error count}") != 0) {
    throw UserError("--set: " + setting.control + " takes " +
                    (setting.values.size() == 1 ? "three values" : "one value"));
  }
  commands += "set" + setting.control;
  std::vector<int> values = setting.values;
  if (std::ranges::count(kInRoles, setting.control))
    std::ranges::copy(InRoles({values[0], values[1], values[2]}, controls[KEL_COLOR_INDEX]),
                      values.begin());
  for (const int value : values) commands.append(" ").append(std::to_string(value));
  RunCommands(controls, commands);
}
