#include "module_check.h"

#include <algorithm>

#include "exceptions.h"
#include "file_record.h"
#include "paths.h"
#include "restart_changes.h"
#include "restart_list.h"
#include "texts.h"

namespace dorwin {
namespace {

using namespace message;

// Returns the number of the message that tells why the module doesn't fit; 0 when it fits or is missing.
int CheckModule(LanguageModules& modules, const std::string& code, SetupLog& log) {
  try {
    modules.CheckLanguageModule(code);
    return 0;
  } catch (const CBsrException& error) {
    const std::string module = PathPart(modules.Path(code), kFileName);
    const std::string reason = FormatArgs(GetProgramText(error.code), error.arguments);
    log.Line(kLogModuleWrong, module + " (" + reason + ')');
    return error.code;
  }
}

}  // namespace

bool CheckNewModules(const std::string& folder, std::span<const LanguageEntry> languages,
                     std::span<const FileTableEntry> files, RunReport& report) {
  bool sound = true;
  for (const FileTableEntry& entry : files) {
    if (!entry.selected || entry.category != Category::HasModules) continue;
    LanguageModules modules(AppendPath(folder, entry.name), entry.name, entry.is16Bit);
    for (const LanguageEntry& language : languages) {
      if (!language.selected || language.id == kEnglish) continue;
      const std::string module = modules.Path(language.code);
      const bool present = FileExists(module);
      if (!present) report.log.Line(kLogModuleMissing, PathPart(module, kFileName));
      sound &= present && !CheckModule(modules, language.code, report.log);
    }
  }
  return sound;
}

bool CheckInstalledModules(std::span<const LanguageEntry> languages,
                           std::span<const FileTableEntry> files, RunReport& report) {
  bool allFit = true;
  for (const FileTableEntry& entry : files) {
    const std::string target = entry.TargetPath();
    // A program in use is replaced at the machine's start, and its modules have to fit the new one.
    const std::string file = FileAfterRestart(target);
    if (entry.category != Category::HasModules || file.empty()) continue;
    LanguageModules modules(file, entry.name, entry.is16Bit);
    for (const LanguageEntry& language : languages) {
      const std::string module = modules.Path(language.code);
      if (language.id == kEnglish || HolderOf(module) != Holder::Setup ||
          FileAfterRestart(module) != module)
        continue;
      const int fault = CheckModule(modules, language.code, report.log);
      if (fault == 0) continue;
      const CInstallException outOfDate(InstallCode::ModuleOutOfDate, module, file);
      const Answer answer = fault == kModuleVersionWrong ? report.Ask(outOfDate) : Answer::Yes;
      if (answer == Answer::Abort) throw outOfDate;
      if (answer != Answer::Yes) continue;
      report.restartRequired |= DeleteNowOrAtRestart(module) == Deletion::AtRestart;
      const bool isNew = std::ranges::any_of(files, [&](const FileTableEntry& other) {
        return other.selected && other.category == Category::LanguageModule &&
               other.language == language.id && &files[other.parent] == &entry;
      });
      if (isNew) report.FailStep(static_cast<int>(outOfDate.code));
      allFit &= !isNew;
    }
  }
  return allFit;
}

}  // namespace dorwin
