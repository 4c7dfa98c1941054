// Every file that the setup can install, and the languages. A package lists some of the files; the
// plan narrows those to the selected ones.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "languages.h"

namespace dorwin {

enum class EntryKind {
  NetwareModule = 1,
  Program = 3,  // must have a version of its own
  KernelDriver = 5,
  DeviceDriver = 6,
  Vxd = 7,
  SelfRegistering = 8,
};

enum class Category { Plain, HasModules, LanguageModule };

struct FileTableEntry {
  std::string name;
  EntryKind kind = EntryKind::Program;
  Category category = Category::Plain;
  std::string subfolder = {};  // of the install folder, for a tool
  bool is16Bit = false;
  size_t parent = 0;  // of a language module
  uint16_t language = kEnglish;

  // From the configuration.
  bool listed = false;
  int disk = 0;
  std::string sourcePath = {};

  // From the plan.
  bool selected = false;
  std::string targetFolder = {};

  // This run has made the application an owner of the file, and hasn't installed it yet.
  bool claimed = false;
  // A foreign file has the name, and is set aside before it is replaced.
  bool isForeign = false;

  std::string TargetPath() const;
};

// Places in the file table. Files are installed in this order. The driver package comes first, then the
// tools, then five language modules for each language.
namespace slot {
enum : size_t {
  kOleAutomation = 0,
  kOleProperties = 1,
  kShellExtension = 2,
  kControlPanel = 3,
  kRuntime16 = 4,
  kRuntime32 = 5,
  kVxd = 6,
  kKernelDriver = 7,
  kDeviceDriver = 8,
  kDosRuntime = 9,
  kComControl = 10,
  kFirstTool = 11,
  kServer = 15,
  kNetwareServer = 16,
  kMonitor = 17,
  kFirstModule = 18,
};
}  // namespace slot

std::vector<FileTableEntry> BuildFileTable();

struct LanguageEntry {
  uint16_t id;
  int nameText;
  std::string code;
  bool preselected = false;  // the package has files in it, and offers it
  bool selected = false;
};

// English comes first, and is always selected.
std::vector<LanguageEntry> BuildLanguageTable();

std::string HelpFileName(const std::string& languageCode);

}  // namespace dorwin
