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
  const char* file;
};

std::string HelpName(const Language& language, std::string (*lookUp)(int)) {
  return lookUp(kHelpShortcut) + " (" + lookUp(language.nameText) + ')';
}

constexpr Shortcut kPrograms[] = {{kMonitorShortcut, kBinFolder, "RaVeDiv.exe"},
                                  {kServerShortcut, kServerFolder, "ZoVaV32.exe"}};

// In the folders that hold such targets, and not in the whole install folder: this may be a drive.
void DeleteOwnShortcuts(CBsrProgramFolder& group, const std::string& installFolder,
                        CBsrProgramFolder::Which which) {
  for (const char* folder : {kBinFolder, kHelpFolder, kServerFolder, kSetupFolder})
    group.DeleteShortcutsInto(AppendPath(installFolder, folder), which);
}

// Those that a crash of the machine has emptied say no longer where they lead.
void DeleteEmptiedShortcuts(CBsrProgramFolder& group) {
  for (const auto lookUp : {&GetText, &GetProgramText}) {
    for (const Shortcut& shortcut : kPrograms) group.DeleteEmptied(lookUp(shortcut.nameText));
    for (const Language& language : kLanguages) group.DeleteEmptied(HelpName(language, lookUp));
  }
}

}  // namespace

void CreateShortcuts(const std::string& installFolder) {
  CBsrProgramFolder group;
  if (!group.EnterSubfolder(kProductName) && !group.CreateSubfolder(kProductName))
    throw CBsrException(status::kCannotCreateGroup);
  DeleteOwnShortcuts(group, installFolder, CBsrProgramFolder::Which::All);
  DeleteEmptiedShortcuts(group);

  bool complete = true;
  const auto create = [&](const std::string& name, const char* subfolder, const std::string& file) {
    const std::string folder = AppendPath(installFolder, subfolder);
    if (FileExists(AppendPath(folder, file)))
      complete &= group.CreateShortcut(name, folder, AppendPath(folder, file));
  };
  for (const auto& [nameText, folder, file] : kPrograms) create(GetText(nameText), folder, file);
  for (const Language& language : kLanguages)
    create(HelpName(language, GetText), kHelpFolder, HelpFileName(language.code));
  if (!complete) throw CBsrException(status::kCannotCreateGroup);
}

void RemoveShortcuts(const std::string& installFolder, bool anythingShared) {
  CBsrProgramFolder group;
  if (!group.EnterSubfolder(kProductName)) return;
  using enum CBsrProgramFolder::Which;
  DeleteOwnShortcuts(group, installFolder, anythingShared ? Broken : All);
  DeleteEmptiedShortcuts(group);
  group.RemoveIfEmpty();
}

}  // namespace dorwin
