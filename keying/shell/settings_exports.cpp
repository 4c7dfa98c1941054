// The exports that save and load settings files.

#include <cstdio>
#include <memory>
#include <optional>
#include <string>

#include "control_text.h"
#include "guarded.h"
#include "interpreter.h"
#include "kvx32.h"
#include "log.h"

namespace {

// With line ends as scripts know them.
std::optional<std::string> ReadTextFile(const char* path) {
  const std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen(path, "r"), std::fclose);
  if (!file) return std::nullopt;
  std::string text;
  char buffer[8192];
  while (const size_t count = std::fread(buffer, 1, sizeof buffer, file.get())) {
    text.append(buffer, count);
  }
  if (std::ferror(file.get())) return std::nullopt;
  std::erase(text, '\r');
  return text;
}

}  // namespace

int KelSaveControls(ControlBlock block, const char* path) {
  return kvx::Guarded(0, [&]() -> int {
    return kvx::WriteTextFile(path, kvx::WriteSettings(kvx::ControlTable(block)));
  });
}

int KelExecuteCommands(void*, ControlBlock block, const char* path) {
  kvx::ControlTable controls(block);
  controls.SetAlgorithm(0);
  controls.SetBGMode(2);
  return kvx::Guarded(1, [&] {
    const std::optional<std::string> text = ReadTextFile(path);
    if (!text) return 1;
    const auto result = kvx::Interpreter(controls).Evaluate(*text);
    if (result.code != 0) kvx::LogPrintf("%s: %s", path, result.text.c_str());
    return result.code;
  });
}
