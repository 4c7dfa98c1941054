#include "install_plan.h"

#include "ignoring_case.h"
#include "paths.h"
#include "system_helpers.h"
#include "texts.h"

namespace dorwin {
namespace {

using namespace message;
using platform::UpperCase;

bool HasWin32s() { return FolderExists(AppendPath(SystemFolder(), "WIN32S")); }

void DeselectForSystem(std::span<FileTableEntry> files) {
  using namespace slot;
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

void TellSystem(RunReport& report) {
  const CBsrOsInfo system = GetOsInfo();
  const auto tell = [&](int text, int logText) {
    report.Say(text);
    report.log.Line(logText);
  };
  if (system.Is2000OrLater()) return tell(kSystem2000, kLogSystem2000);
  if (system.isNT) return tell(kSystemNt, kLogSystemNt);
  if (system.Is98OrLater()) return tell(kSystem98, kLogSystem98);
  if (system.Is95()) return tell(kSystem95, kLogSystem95);
  if (HasWin32s()) return tell(kSystemWin32s, kLogSystemWin32s);
  tell(kSystem3, kLogSystem3);
}

void TellLanguages(std::span<const LanguageEntry> languages, RunReport& report) {
  report.Say(kSelectedLanguages);
  std::string codes;
  for (const LanguageEntry& language : languages) {
    if (!language.selected) continue;
    report.Say(language.nameText);
    codes += language.code + ' ';
  }
  report.Say("");
  report.log.Line(kLogSelectedLanguages, codes);
  report.log.EmptyLine();
}

void TellComponents(unsigned tools, std::span<const FileTableEntry> files, RunReport& report) {
  report.Say(kComponents);
  report.Say(kDriverComponent);
  if (files[slot::kComControl].selected) report.Say(kComControlComponent);
  if (files[slot::kShellExtension].selected) report.Say("DUVO-SYSTEMS Shell Extension");
  if (tools & (tool::kServer | tool::kNetwareServer)) report.Say(kServerComponent);
  if (tools & (tool::kMonitor32 | tool::kMonitor16 | tool::kAdditional))
    report.Say(kToolsComponent);
}

}  // namespace

void SetTargetFolders(const SetupOptions& options, std::span<FileTableEntry> files) {
  using namespace slot;
  const auto setFolder = [&](std::initializer_list<size_t> places, const std::string& folder) {
    for (size_t place : places) files[place].targetFolder = folder;
  };
  setFolder({kOleAutomation, kOleProperties, kControlPanel, kRuntime32, kDosRuntime, kVxd},
            SystemFolder());
  setFolder({kRuntime16}, AppendPath(WindowsFolder(), "SYSTEM"));
  setFolder({kKernelDriver, kDeviceDriver}, AppendPath(WindowsFolder(), "SYSTEM32\\DRIVERS"));
  setFolder({kComControl}, AppendPath(options.installFolder, kBinFolder));
  setFolder({kShellExtension}, AppendPath(options.companyFolder, kCompanySystemFolder));
  for (FileTableEntry& entry : files) {
    if (!entry.subfolder.empty())
      entry.targetFolder = UpperCase(AppendPath(options.installFolder, entry.subfolder));
    if (entry.category == Category::LanguageModule)
      entry.targetFolder = UpperCase(files[entry.parent].targetFolder);
  }
}

void SelectFiles(const SetupOptions& options, std::span<const LanguageEntry> languages,
                 std::span<FileTableEntry> files) {
  for (FileTableEntry& entry : files) entry.selected = entry.listed;
  DeselectForSystem(files);
  files[slot::kServer].selected &= (options.chosenTools & tool::kServer) != 0;
  files[slot::kNetwareServer].selected &= (options.chosenTools & tool::kNetwareServer) != 0;
  files[slot::kMonitor].selected &= (options.chosenTools & tool::kMonitor32) != 0;
  for (const LanguageEntry& language : languages)
    for (FileTableEntry& entry : files)
      if (entry.language == language.id && !language.selected) entry.selected = false;
  for (FileTableEntry& entry : files)
    if (entry.category == Category::LanguageModule) entry.selected &= files[entry.parent].selected;
}

void TellPlan(const SetupOptions& options, std::span<const LanguageEntry> languages,
              std::span<const FileTableEntry> files, RunReport& report) {
  TellSystem(report);
  report.Say(GetText(kSourcePath) + options.sourcePath);
  report.Say("");
  report.log.Line(kLogSourcePath, options.sourcePath);
  report.log.WriteToolsList(options.chosenTools);
  report.log.EmptyLine();
  TellLanguages(languages, report);
  TellComponents(options.chosenTools, files, report);
  for (const std::string& name : options.unknownFiles) report.log.Line(kLogUnknownFile, name);
  for (const std::string& text : options.ignoredSettings) report.log.Line(kLogSettingLeftOut, text);
}

}  // namespace dorwin
