#include "setup_registry.h"

#include "exceptions.h"
#include "machine.h"
#include "paths.h"
#include "product.h"
#include "settings.h"
#include "system_helpers.h"

namespace dorwin {
namespace {

constexpr char kUninstallKeys[] =
    "HKEY_LOCAL_MACHINE\\Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall";
constexpr char kUninstallString[] = "UninstallString", kInstallLocation[] = "InstallLocation";
constexpr char kDeclinedTools[] = "DeclinedTools";
// The machine's settings and those of the user.
constexpr const char* kCompanyKeys[] = {"HKEY_LOCAL_MACHINE\\Software\\DUVO-SYSTEMS",
                                        "HKEY_CURRENT_USER\\Software\\DUVO-SYSTEMS"};

// The key of the settings that hold the install folders.
constexpr char kGeneralKey[] =
    "HKEY_LOCAL_MACHINE\\Software\\DUVO-SYSTEMS\\DUVO-KEY\\General\\CurrentVersion";

void DeleteIfEmpty(const std::string& key) {
  platform::Registry& registry = MachineRegistry();
  if (registry.Subkeys(key).empty() && registry.Values(key).empty()) registry.DeleteKey(key);
}

std::string UninstallCommand(const std::string& installFolder, const std::string& appId) {
  return QuotedIfNeeded(AppendPath(installFolder, kSetupFolder, kProgramFile)) + " /R:" + appId;
}

void MovePathsIn(const std::string& key, const std::string& from, const std::string& to) {
  platform::Registry& registry = MachineRegistry();
  for (const platform::RegistryValue& value : registry.Values(key)) {
    if (value.type != platform::RegistryValue::Type::Text) continue;
    if (const auto moved = PathAfterMove(value.data, from, to))
      registry.SetText(key, value.name, *moved);
  }
  for (const std::string& subkey : registry.Subkeys(key))
    MovePathsIn(AppendPath(key, subkey), from, to);
}

void Require(SystemError result) {
  if (Failed(result)) throw CBsrException(status::kRegistryError);
}

std::string StoredFolder(const char* valueName, const char* defaultName) {
  CBsrSettings settings;
  settings.SelectLocation(CBsrSettings::Location::General, CBsrSettings::Access::Read);
  std::string folder;
  if (Succeeds([&] { folder = settings.ReadString(valueName); }) && !folder.empty()) return folder;
  folder = ProgramFilesFolder();
  return AppendPath(folder.empty() ? WindowsFolder() : folder, defaultName);
}

}  // namespace

std::string ProgramFilesFolder() {
  return MachineRegistry().GetText(platform::kWindowsVersionKey, "ProgramFilesDir").value_or("");
}

std::string ApplicationKey(const std::string& appId) {
  return AppendPath(kSetupKey, "Applications", appId);
}

std::string UninstallKey(const std::string& appId) { return AppendPath(kUninstallKeys, appId); }

void WriteUninstallEntry(const SetupOptions& options, const std::string& sourcePath) {
  platform::Registry& registry = MachineRegistry();
  const std::string key = UninstallKey(options.appId);
  registry.DeleteKey(UninstallKey("DUVO-KEY Driver"));  // that of older versions
  registry.DeleteKey(key);
  const std::pair<const char*, std::string> texts[] = {
      {"DisplayName", options.appName + " (DUVO-KEY Remove)"},
      {kUninstallString, UninstallCommand(options.installFolder, options.appId)},
      {"DisplayVersion", std::string(kVersionText) + " (Setup)"},
      {"Publisher", kPublisher},
      {kInstallLocation, options.installFolder},
      {"InstallSource", sourcePath},
      {"URLUpdateInfo", kWebAddress},
      {"URLInfoAbout", kWebAddress},
      {"HelpLink", kWebAddress},
      {"InstallDate", FormatCurrentTime("%d.%m.%Y")}};
  for (const auto& [name, text] : texts) registry.SetText(key, name, text);
  registry.SetNumber(key, "VersionMajor", kMajorVersion);
  registry.SetNumber(key, "VersionMinor", kMinorVersion);
  Require(CommitRegistry());
}

void WriteSetupValues(const SetupOptions& options, const std::string& installTime,
                      std::span<const LanguageEntry> languages) {
  platform::Registry& registry = MachineRegistry();
  const std::string key = ApplicationKey(options.appId);
  registry.SetText(key, "AppName", options.appName);
  registry.SetText(key, "InstallTime", installTime);
  registry.SetText(key, "SourcePath", options.sourcePath);
  // A tool that isn't in this package stays declined.
  const unsigned declined = (ReadDeclinedTools(options.appId) & ~options.offeredTools) |
                            (tool::kTickedAtFirst & options.offeredTools & ~options.chosenTools);
  if (declined != 0)
    registry.SetNumber(key, kDeclinedTools, declined);
  else
    registry.DeleteValue(key, kDeclinedTools);
  std::string codes;
  for (const LanguageEntry& language : languages)
    if (language.selected) codes += language.code + ' ';
  registry.SetText(kSetupKey, "Languages", codes);
}

unsigned ReadDeclinedTools(const std::string& appId) {
  return MachineRegistry().GetNumber(ApplicationKey(appId), kDeclinedTools).value_or(0);
}

bool WriteSetupStatus(int status) {
  MachineRegistry().SetText(kSetupKey, "SetupStatus", std::to_string(status));
  return !Failed(CommitRegistry());
}

bool ReadInstallFolders(SetupOptions& options) {
  options.installFolder = StoredFolder(kInstallFolderName, "DUVOKEY");
  options.companyFolder = StoredFolder(kCompanyFolderName, kCompanyName);
  return IsOnSystemDrive(options.installFolder) && FolderExists(options.installFolder);
}

bool IsStoredInstallFolder(const std::string& folder) {
  SetupOptions stored;
  ReadInstallFolders(stored);
  return platform::EqualIgnoringCase(FullPath(stored.installFolder), FullPath(folder));
}

void WriteInstallFolders(const SetupOptions& options) try {
  CBsrSettings settings;
  settings.SelectLocation(CBsrSettings::Location::General, CBsrSettings::Access::ReadWrite);
  settings.WriteString(kInstallFolderName, options.installFolder);
  settings.WriteString(kCompanyFolderName, options.companyFolder);
  settings.Flush();
} catch (const CBsrException&) {
  throw CBsrException(status::kRegistryError);
}

void MoveStoredPaths(const std::string& from, const std::string& to) {
  MovePathsIn(AppendPath(kCompanyKeys[0], kProductName), from, to);
  platform::Registry& registry = MachineRegistry();
  for (const std::string& appId : registry.Subkeys(ApplicationKey(""))) {
    const std::string key = UninstallKey(appId);
    if (!registry.HasKey(key)) continue;
    registry.SetText(key, kUninstallString, UninstallCommand(to, appId));
    registry.SetText(key, kInstallLocation, to);
  }
}

void RemoveKeys(const std::string& appId, Leaving leaving) {
  platform::Registry& registry = MachineRegistry();
  // A run that was killed may have left only one of the two.
  registry.DeleteKey(ApplicationKey(appId));
  registry.DeleteKey(UninstallKey(appId));
  if (leaving != Leaving::Application) {
    registry.DeleteKey(kSetupKey);
    for (const char* name : {kInstallFolderName, kCompanyFolderName})
      registry.DeleteValue(kGeneralKey, name);
  }
  if (leaving == Leaving::Settings)
    for (const char* company : kCompanyKeys) registry.DeleteKey(AppendPath(company, kProductName));
  // The company's keys are deleted only if they are empty: other products may have settings there.
  if (leaving != Leaving::Application) {
    for (std::string key = kGeneralKey; key.size() >= std::string_view(kCompanyKeys[0]).size();
         key = PathPart(key, kParentFolder))
      DeleteIfEmpty(key);
    DeleteIfEmpty(kCompanyKeys[1]);
  }
  Require(CommitRegistry());
}

void CheckAdministrator() {
  if (GetOsInfo().isNT && !IsAdministrator()) throw CBsrException(status::kNotAdministrator);
}

}  // namespace dorwin
