// The plan: which of the listed files are installed, and where.

#include "ignoring_case.h"
#include "install_engine.h"
#include "paths.h"
#include "system_helpers.h"
#include "texts.h"

namespace dorwin {
namespace {

using namespace message;
using platform::UpperCase;

bool HasWin32s() { return FolderExists(AppendPath(SystemFolder(), "WIN32S")); }

}  // namespace

void InstallEngine::PlanInstall(unsigned tools) {
  tools_ = tools;
  log_.Restart();  // the user may have gone back from another plan
  installTime_ = log_.WriteTimeStamp();
  SetTargetFolders();
  SelectSystemFiles();
  files[slot::kServer].selected &= (tools & tool::kServer) != 0;
  files[slot::kNetwareServer].selected &= (tools & tool::kNetwareServer) != 0;
  files[slot::kMonitor].selected &= (tools & tool::kMonitor32) != 0;
  DeselectLanguages();
  for (FileTableEntry& entry : files)
    if (entry.category == Category::LanguageModule) entry.selected &= files[entry.parent].selected;

  TellSystem();
  Say(GetText(kSourcePath) + options_.sourcePath);
  Say("");
  log_.Line(kLogSourcePath, options_.sourcePath);
  log_.WriteToolsList(tools);
  log_.EmptyLine();
  TellLanguages();
  TellComponents();
  for (const std::string& name : options_.unknownFiles) log_.Line(kLogUnknownFile, name);
}

void InstallEngine::SetTargetFolders() {
  using namespace slot;
  const auto setFolder = [&](std::initializer_list<size_t> places, const std::string& folder) {
    for (size_t place : places) files[place].targetFolder = folder;
  };
  setFolder({kOleAutomation, kOleProperties, kControlPanel, kRuntime32, kDosRuntime, kVxd},
            SystemFolder());
  setFolder({kRuntime16}, AppendPath(WindowsFolder(), "SYSTEM"));
  setFolder({kKernelDriver, kDeviceDriver}, AppendPath(WindowsFolder(), "SYSTEM32\\DRIVERS"));
  setFolder({kComControl}, AppendPath(options_.installFolder, kBinFolder));
  setFolder({kShellExtension}, AppendPath(options_.companyFolder, kCompanySystemFolder));
  for (FileTableEntry& entry : files) {
    if (!entry.subfolder.empty())
      entry.targetFolder = UpperCase(AppendPath(options_.installFolder, entry.subfolder));
    if (entry.category == Category::LanguageModule)
      entry.targetFolder = UpperCase(files[entry.parent].targetFolder);
  }
}

// Selects the listed files that suit the system.
void InstallEngine::SelectSystemFiles() {
  using namespace slot;
  for (FileTableEntry& entry : files) entry.selected = entry.listed;
  const auto deselect = [&](std::initializer_list<size_t> places) {
    for (size_t place : places) files[place].selected = false;
  };
  const CBsrOsInfo system = GetOsInfo();
  if (!system.Is95()) deselect({kOleAutomation, kOleProperties});
  if (!system.isNT) deselect({kKernelDriver});
  if (system.isNT || system.IsBefore4()) deselect({kVxd});
  if (!system.Is2000OrLater() && !system.Is98OrLater()) deselect({kDeviceDriver});
  if (!system.isNT && system.IsBefore4()) deselect({kControlPanel, kDosRuntime});
  if (system.IsBefore4() || !files[kComControl].selected || !files[kShellExtension].selected)
    deselect({kOleAutomation, kOleProperties, kShellExtension, kComControl});
}

void InstallEngine::DeselectLanguages() {
  for (const LanguageEntry& language : languages)
    for (FileTableEntry& entry : files)
      if (entry.language == language.id && !language.selected) entry.selected = false;
}

void InstallEngine::TellSystem() {
  const CBsrOsInfo system = GetOsInfo();
  const auto tell = [this](int text, int logText) {
    Say(text);
    log_.Line(logText);
  };
  if (system.Is2000OrLater()) return tell(kSystem2000, kLogSystem2000);
  if (system.isNT) return tell(kSystemNt, kLogSystemNt);
  if (system.Is98OrLater()) return tell(kSystem98, kLogSystem98);
  if (system.Is95()) return tell(kSystem95, kLogSystem95);
  if (HasWin32s()) return tell(kSystemWin32s, kLogSystemWin32s);
  tell(kSystem3, kLogSystem3);
}

void InstallEngine::TellLanguages() {
  Say(kSelectedLanguages);
  std::string codes;
  for (const LanguageEntry& language : languages) {
    if (!language.selected) continue;
    Say(language.nameText);
    codes += language.code + ' ';
  }
  Say("");
  log_.Line(kLogSelectedLanguages, codes);
  log_.EmptyLine();
}

void InstallEngine::TellComponents() {
  Say(kComponents);
  Say(kDriverComponent);
  if (files[slot::kComControl].selected) Say(kComControlComponent);
  if (files[slot::kShellExtension].selected) Say("DUVO-SYSTEMS Shell Extension");
  if (tools_ & (tool::kServer | tool::kNetwareServer)) Say(kServerComponent);
  if (tools_ & (tool::kMonitor32 | tool::kMonitor16 | tool::kAdditional)) Say(kToolsComponent);
}

}  // namespace dorwin
