#include "shortcuts.h"

#include <algorithm>
#include <array>
#include <functional>
#include <vector>

#include "exceptions.h"
#include "file_record.h"
#include "file_system.h"
#include "file_table.h"
#include "machine.h"
#include "paths.h"
#include "product.h"
#include "program_folder.h"
#include "restart_list.h"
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

// Whether the setup has made the shortcut. Shortcuts of older setups have no record. They are
// recognised by a target in the install folder, together with a known name or a help file of older
// versions as the target. A shortcut that a crash of the machine has emptied has no target, so its
// name decides.
bool IsOwn(const CBsrProgramFolder::Shortcut& shortcut, const std::string& installFolder) {
  const Holder holder = HolderOf(shortcut.path);
  if (holder == Holder::Setup) return true;
  const bool leadsHere = std::ranges::any_of(
      std::array{kBinFolder, kHelpFolder, kServerFolder, kSetupFolder}, [&](const char* folder) {
        return IsInFolder(shortcut.target, AppendPath(installFolder, folder));
      });
  if (!leadsHere && !shortcut.target.empty()) return false;
  const auto isNamed = [&](const std::string& name) {
    return platform::EqualIgnoringCase(shortcut.name, name);
  };
  return platform::EqualIgnoringCase(PathPart(shortcut.target, kExtension), ".HLP") ||
         std::ranges::any_of(std::array{&GetText, &GetProgramText}, [&](auto lookUp) {
           return std::ranges::any_of(kPrograms,
                                      [&](auto& row) { return isNamed(lookUp(row.nameText)); }) ||
                  std::ranges::any_of(kLanguages, [&](const Language& language) {
                    return isNamed(HelpName(language, lookUp));
                  });
         });
}

// Deletes the setup's shortcuts for which `isDoomed` is true. False when one is in use, and is
// deleted at the restart.
bool DeleteOwnShortcuts(
    const CBsrProgramFolder& group, const std::string& installFolder,
    const std::function<bool(const CBsrProgramFolder::Shortcut& shortcut)>& isDoomed) {
  bool allGone = true;
  for (const CBsrProgramFolder::Shortcut& shortcut : group.ListShortcuts()) {
    if (!IsOwn(shortcut, installFolder) || !isDoomed(shortcut)) continue;
    if (group.DeleteShortcut(shortcut.name)) ForgetPath(shortcut.path);
    allGone &= !FileExists(shortcut.path);
  }
  return allGone;
}

// Enters the setup's group. On 95 and 98, older setups have made it in the Windows folder.
bool EnterGroup(CBsrProgramFolder& programs) {
  const std::string older = AppendPath(WindowsFolder(), kProductName),
                    group = AppendPath(programs.Path(), kProductName);
  if (!MachineVersion().isNT && !Failed(MoveFile(older, group, IfExists::Fail)))
    MoveRecords(older, group);
  return programs.EnterSubfolder(kProductName);
}

struct NewShortcut {
  std::string name, folder, target;
  std::string Text() const { return CBsrProgramFolder::TextOfShortcut(name, folder, target); }
};

// The shortcuts that the group should have: one for each installed program and help file.
std::vector<NewShortcut> ListNewShortcuts(const std::string& installFolder) {
  std::vector<NewShortcut> list;
  const auto add = [&](const std::string& name, const char* subfolder, const std::string& file) {
    const std::string folder = AppendPath(installFolder, subfolder);
    const std::string target = AppendPath(folder, file);
    if (!FileAfterRestart(target).empty()) list.push_back({name, folder, target});
  };
  for (const auto& [nameText, folder, file] : kPrograms) add(GetText(nameText), folder, file);
  for (const Language& language : kLanguages)
    add(HelpName(language, GetText), kHelpFolder, HelpFileName(language.code));
  return list;
}

}  // namespace

void CreateShortcuts(const std::string& installFolder) {
  CBsrProgramFolder group;
  if (!EnterGroup(group) && !group.CreateSubfolder(kProductName))
    throw CBsrException(status::kCannotCreateGroup);
  std::vector<NewShortcut> missing = ListNewShortcuts(installFolder);
  // An up-to-date shortcut stays: on a full disk it couldn't be made again.
  DeleteOwnShortcuts(group, installFolder, [&](const CBsrProgramFolder::Shortcut& shortcut) {
    // Compares the content, which includes the name. The file itself may have a number in its name,
    // if the user has a shortcut of the same name.
    const std::string digest = MarkOfCopy(shortcut.path).digest;
    const auto same = std::ranges::find_if(missing, [&](const NewShortcut& wanted) {
      return MarkOfText(wanted.Text()).digest == digest;
    });
    if (same == missing.end()) return true;
    AdoptFile(shortcut.path, MarkOfText(same->Text()));
    missing.erase(same);
    return false;
  });

  bool complete = true;
  const auto record = [](const std::string& path, const std::string& text) {
    AdoptFile(path, MarkOfText(text));
    return CommitRegistry();
  };
  for (const auto& [name, folder, target] : missing)
    complete &= group.CreateShortcut(name, folder, target, record);
  if (!complete) throw CBsrException(status::kCannotCreateGroup);
}

bool RemoveShortcuts(const std::string& installFolder, bool anythingShared) {
  CBsrProgramFolder group;
  if (!EnterGroup(group)) return true;
  const bool allGone =
      DeleteOwnShortcuts(group, installFolder, [&](const CBsrProgramFolder::Shortcut& shortcut) {
        return !anythingShared || FileAfterRestart(shortcut.target).empty();
      });
  group.RemoveIfEmpty();
  return allGone;
}

}  // namespace dorwin
