// The options of one run, from the command line, the configuration file and the wizard.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "paths.h"

namespace dorwin {

inline constexpr char kDefaultAppId[] = "{7D2E41B8-93A6-4C5F-B1E0-5A84F3C92D67}";
inline constexpr char kDefaultAppName[] = "DUVO-KEY Setup";

// The profile file of the key's settings, in a package and in the Windows folder.
inline constexpr char kKeyProfile[] = "DUVOKEY.INI";

// The subfolders of the install folder, and that of the company folder.
inline constexpr char kBinFolder[] = "Bin";
inline constexpr char kHelpFolder[] = "Help";
inline constexpr char kServerFolder[] = "Server";
inline constexpr char kSetupFolder[] = "Setup";
inline constexpr char kCompanySystemFolder[] = "System";

// The optional components, as bits of a set.
namespace tool {
enum : unsigned {
  kServer = 0x01,
  kService = 0x02,  // the server runs as a service
  kNetwareServer = 0x04,
  kMonitor32 = 0x08,
  kMonitor16 = 0x10,
  kAdditional = 0x20,
};
inline constexpr int kCount = 6;
inline constexpr unsigned kTickedAtFirst = kServer | kMonitor32;
}  // namespace tool

struct SetupOptions {
  bool removeMode = false;
  bool gui = true;
  bool errorMessages = true;
  bool interfaceOptionsGiven = false;  // on the command line, which then overrules the file
  std::string setupLang;               // the code of the wizard's language
  uint16_t setupLanguageId = 0;

  std::string configurationFile;
  std::string appId = kDefaultAppId;
  std::string appName = kDefaultAppName;
  std::string displayName;
  std::string languages;  // the codes of the languages to offer
  std::string sourcePath;
  std::vector<std::string> unknownFiles;     // listed files that the setup doesn't know
  std::vector<std::string> ignoredSettings;  // "[Section] Key=value": misspelt keys or values
  bool readme = true;
  bool forceOverwrite = false;
  bool serverAsService = false;  // counts in a run without window
  bool noToolSelect = false;
  bool shortcuts = true;

  unsigned offeredTools = 0;
  unsigned chosenTools = 0;

  std::string installFolder;
  std::string companyFolder;

  std::string PackageFolder() const { return PathPart(configurationFile, kParentFolder); }
  std::string PackageProfile() const { return AppendPath(PackageFolder(), kKeyProfile); }
  bool ShowsComponents() const { return offeredTools != 0 && !noToolSelect; }
};

// How a run ended, as `SetupStatus` tells it. The errors are thrown as the codes of CBsrException.
// A run that failed at a file ends with the install code, which is positive.
namespace status {
enum : int {
  kSuccess = 0,
  kRunning = -1,
  kBadCommandLine = -3,
  kBadConfiguration = -4,
  kInternalError = -5,
  kNotAdministrator = -6,
  kAborted = -7,
  kNoProgramManager = -8,
  kCannotCreateFolder = -9,
  kRegistryError = -10,
  kCannotCreateGroup = -11,
  kNoSpace = -12,
  kNoTempFolder = -13,
  kRestartRequired = -14,
  kMachineBusy = -15,
  kCannotStartCopy = -400,
};
}  // namespace status

}  // namespace dorwin
