#include "shortcuts.h"

#include "exceptions.h"
#include "file_table.h"
#include "paths.h"
#include "product.h"
#include "program_folder.h"
#include "setup_options.h"
#include "texts.h"

namespace dorwin {
namespace {

using namespace message;

struct Shortcut {
  int nameText;
  const char* folder;
  const char* file;  // of an old help file: what stands before the language's code
};

constexpr Shortcut kPrograms[] = {{kMonitorShortcut, kBinFolder, "RaVeDiv.exe"},
                                  {kServerShortcut, kServerFolder, "ZoVaV32.exe"}};

// The ".HLP" files of older versions.
constexpr Shortcut kOldHelpFiles[] = {{kMonitorHelpShortcut, kBinFolder, "NQSVM"},
                                      {kServerHelpShortcut, kServerFolder, "NQSV"},
                                      {kSetupHelpShortcut, kSetupFolder, "README"}};

std::string HelpName(int nameText, const Language& language) {
  return GetText(nameText) + " (" + GetText(language.nameText) + ')';
}

}  // namespace

void CreateShortcuts(const std::string& installFolder) {
  CBsrProgramFolder group;
  group.RemoveFolder(kProductName);
  if (!group.CreateSubfolder(kProductName) && !group.EnterSubfolder(kProductName))
    throw CBsrException(status::kCannotCreateGroup);

  bool complete = true;
  const auto create = [&](const std::string& name, const char* subfolder, const std::string& file) {
    const std::string folder = AppendPath(installFolder, subfolder);
    if (FileExists(AppendPath(folder, file)))
      complete &= group.CreateShortcut(name, folder, AppendPath(folder, file));
  };
  for (const auto& [nameText, folder, file] : kPrograms) create(GetText(nameText), folder, file);
  for (const Language& language : kLanguages) {
    for (const auto& [nameText, folder, start] : kOldHelpFiles)
      if (FileExists(AppendPath(installFolder, folder, start) + language.code + ".HLP"))
        group.DeleteShortcut(HelpName(nameText, language));
    create(HelpName(kHelpShortcut, language), kHelpFolder, HelpFileName(language.code));
  }
  if (!complete) throw CBsrException(status::kCannotCreateGroup);
}

void RemoveShortcuts(const std::string& installFolder, bool anythingShared) {
  CBsrProgramFolder group;
  if (!group.EnterSubfolder(kProductName)) return;
  for (const auto& [nameText, folder, file] : kPrograms)
    if (!FileExists(AppendPath(installFolder, folder, file)))
      group.DeleteShortcut(GetText(nameText));
  if (!anythingShared) group.RemoveFolder();
}

}  // namespace dorwin
