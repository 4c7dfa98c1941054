/*
 * Reads a package's configuration file into SetupOptions and the file table, then works out which
 * languages and tools the wizard offers and ticks. The calls build on each other: FindSetupIni
 * settles the path that ReadSetupIni opens, ReadSetupIni marks the listed files,
 * ApplySetupSettings derives the offer from those marks, and ChooseAtFirst ticks tools within that
 * offer. The table kSettings drives both the reading of the settings and the search for misspelt
 * ones, so a new key in one of its sections needs a row there, or it is noted as ignored.
 */
#include "setup_ini.h"

#include <algorithm>
#include <iostream>
#include <iterator>
#include <sstream>
#include <variant>

#include "command_line.h"
#include "drive_path.h"
#include "install_record.h"
#include "language_table.h"
#include "network_server.h"
#include "paths.h"
#include "settings.h"
#include "setup_registry.h"
#include "system_helpers.h"
#include "texts.h"

namespace dorwin {
namespace {

using namespace message;
using Parser = CBsrOptionParser;

using TextOption = std::string SetupOptions::*;
using SwitchOption = bool SetupOptions::*;

// A setting of a package, and the option that it sets.
struct PackageSetting {
  const char *section, *key;
  std::variant<TextOption, SwitchOption> option;     // null: none
  enum { Always, UnlessOverruled } isRead = Always;  // see SetupOptions::interfaceOptionsGiven
};

// All but [Files], in the order in which they are read.
constexpr PackageSetting kSettings[] = {
    {"General", "AppId", TextOption()},  // read by ReadSetupIni
    {"General", "AppName", &SetupOptions::appName},
    {"General", "DisplayName", &SetupOptions::displayName},
    {"General", "SetupLang", &SetupOptions::setupLang, PackageSetting::UnlessOverruled},
    {"General", "Gui", &SetupOptions::gui, PackageSetting::UnlessOverruled},
    {"General", "ErrorMessages", &SetupOptions::errorMessages, PackageSetting::UnlessOverruled},
    {"General", "Languages", &SetupOptions::languages},
    {"General", "SourcePath", &SetupOptions::sourcePath},
    {"General", "Readme", &SetupOptions::readme},
    {"General", "ForceOverwrite", &SetupOptions::forceOverwrite},
    {"Tools", "ZoVaV32Service", &SetupOptions::serverAsService},
    {"Tools", "NoToolSelect", &SetupOptions::noToolSelect},
    {"Tools", "Shortcuts", &SetupOptions::shortcuts},
    {"Driver", "Win32", SwitchOption()},  // like the next two, it is only checked
    {"Driver", "nqdos.exe", SwitchOption()},
    {"Driver", "nqwin.dll", SwitchOption()},
};

// Whether each word has the code of a language.
bool HasOnlyLanguages(std::string text) {
  // Turns the separators into blanks, at which the stream splits the words: "EN;DE,fr" is checked
  // as "en", "de" and "fr".
  std::ranges::replace_if(
      text, [](char c) { return c == ',' || c == ';'; }, ' ');
  std::istringstream words(platform::LowerCase(text));
  const auto names = [](const std::string& word) {
    return std::ranges::any_of(kLanguages, [&](const Language& language) {
      // The code may stand anywhere in the word, because OfferLanguages also searches the text
      // with find.
      return word.find(platform::LowerCase(language.code)) != std::string::npos;
    });
  };
  // The empty braces are the end-of-stream iterator. A text without words, such as ";", passes,
  // since all_of is true for an empty range.
  return std::all_of(std::istream_iterator<std::string>(words), {}, names);
}

// Whether the value has an effect.
bool IsUnderstood(const PackageSetting& setting, const std::string& value) {
  if (value.empty()) return true;
  if (const auto* text = std::get_if<TextOption>(&setting.option)) {
    // Of the text options, languages and setupLang alone have a limited set of values; other texts
    // are taken as they are.
    if (*text == &SetupOptions::languages) return HasOnlyLanguages(value);
    return *text != &SetupOptions::setupLang || LanguageFromCode(value) != 0;
  }
  // Becomes 1 after a sign and 0 otherwise, so it is the index of the first digit: "-1" passes,
  // while "+" and "yes" don't. A number such as 2 passes too, because ReadSwitch has already
  // thrown for it.
  const size_t digits = value.starts_with('-') || value.starts_with('+');
  return value.size() > digits && value[digits] >= '0' && value[digits] <= '9';
}

// Notes the misspelt keys and values, for the log.
void FindIgnoredSettings(CBsrSettings& ini, SetupOptions& options) {
  for (const std::string section : {"General", "Tools", "Driver"}) {
    ini.Select(section);
    for (const std::string& key : ini.EnumValues()) {
      const std::string value = ini.ReadString(key);
      const bool isUnderstood = std::ranges::any_of(kSettings, [&](const PackageSetting& known) {
        // The key must match before the value counts, so a correct value under a misspelt key is
        // noted, and so is a bad value under a correct key.
        return known.section == section && platform::EqualIgnoringCase(known.key, key) &&
               IsUnderstood(known, value);
      });
      if (!isUnderstood)
        options.ignoredSettings.push_back('[' + section + "] " + key + '=' + value);
    }
  }
}

// A key that is missing, or doesn't begin with a number, is off.
bool ReadSwitch(CBsrSettings& ini, const char* key) {
  Parser parser(ini.ReadString(key));
  int32_t number = 0;
  // When the parser throws, the assignment doesn't happen and the number stays 0, which means off.
  Succeeds([&] { number = parser.ReadSigned(Parser::kSaturate); });
  // The cast shows a negative number as unsigned: -1 is reported as 4294967295.
  if (number != 0 && number != 1)
    ini.RaiseSettingsError(kSettingOutOfRange, key, std::to_string(static_cast<uint32_t>(number)));
  return number == 1;
}

void ReadSettings(CBsrSettings& ini, SetupOptions& options) {
  for (const PackageSetting& setting : kSettings) {
    // The skipped keys keep the values that the options already have, and their range isn't
    // checked either.
    if (setting.isRead == PackageSetting::UnlessOverruled && options.interfaceOptionsGiven)
      continue;
    ini.Select(setting.section);
    if (const auto* flag = std::get_if<SwitchOption>(&setting.option)) {
      // The switch is read even if it sets no option, because ReadSwitch throws for a number other
      // than 0 and 1. A missing key overwrites its option with false.
      const bool isOn = ReadSwitch(ini, setting.key);
      if (*flag) options.*(*flag) = isOn;
    } else if (const auto text = std::get<TextOption>(setting.option)) {
      options.*text = ini.ReadString(setting.key);
    }
  }
}

// The value is "disk, path".
void ReadFile(const std::string& value, FileTableEntry& entry) {
  constexpr size_t kLongestPath = 50;
  Parser parser(value);
  // A file without a value stays unlisted, which isn't an error.
  if (parser.AtEnd()) return;
  entry.disk = static_cast<int>(parser.ReadUnsigned(Parser::kSkipBlanks, UINT16_MAX));
  parser.ExpectChar(',', Parser::kSkipBlanks);
  entry.sourcePath = parser.ReadString(Parser::kSkipBlanks, kLongestPath);
  // Set last, so that a value that fails to parse doesn't leave its file marked as listed. For "2,
  // BIN\A.EXE" the entry gets disk 2 and the path BIN\A.EXE.
  entry.listed = true;
}

// Expects [Files] to be the selected section. The table decides what is read; names in the section
// that the table lacks are collected afterwards.
void ReadFiles(CBsrSettings& ini, SetupOptions& options, std::span<FileTableEntry> files) {
  for (FileTableEntry& entry : files) {
    try {
      ReadFile(ini.ReadString(entry.name), entry);
    } catch (CBsrException& error) {
      error.context = PathPart(options.configurationFile, kFileName) + ", [Files], " + entry.name;
      // Rethrows the caught object itself, so the context that was added by reference goes with
      // it.
      throw;
    }
  }
  for (const std::string& name : ini.EnumValues())
    if (std::ranges::none_of(
            files, [&](auto& entry) { return platform::EqualIgnoringCase(entry.name, name); }))
      options.unknownFiles.push_back(name);
}

// Removes the modules of programs that aren't listed from the list. Names are compared with their
// case, so the modules of some programs stay listed.
void DropModulesWithoutProgram(std::span<FileTableEntry> files) {
  for (const FileTableEntry& program : files) {
    if (program.category != Category::HasModules || program.listed) continue;
    // The module path with an empty language code, cut to its name, is the beginning that the
    // modules of this program share.
    const std::string start =
        PathPart(LanguageModulePath(program.name, "", program.is16Bit), kName);
    for (FileTableEntry& entry : files)
      if (entry.category == Category::LanguageModule && entry.name.starts_with(start))
        entry.listed = false;
  }
}

void OfferLanguages(const std::string& wanted, std::span<const FileTableEntry> files,
                    std::span<LanguageEntry> languages) {
  for (LanguageEntry& language : languages) {
    // The wanted text comes in lower case, so the code must be lowered as well for find to match.
    // The entry keeps the lowered code.
    if (!wanted.empty()) language.code = platform::LowerCase(language.code);
    const bool available = std::ranges::any_of(
        files, [&](auto& entry) { return entry.listed && entry.language == language.id; });
    // Without a wanted text, each available language is preselected. With "en;de", an available
    // language with the code "fr" isn't.
    language.preselected =
        available && (wanted.empty() || wanted.find(language.code) != std::string::npos);
  }
}

void OfferTools(SetupOptions& options, std::span<const FileTableEntry> files) {
  unsigned& offered = options.offeredTools;
  if (files[slot::kServer].listed) offered |= tool::kServer;
  // The service needs both the server's file and a system of the NT family.
  if (files[slot::kServer].listed && GetOsInfo().isNT) offered |= tool::kService;
  if (files[slot::kNetwareServer].listed) offered |= tool::kNetwareServer;
  if (files[slot::kMonitor].listed) offered |= tool::kMonitor32;
}

// The full path of the package's files, which doesn't depend on the current folder.
std::string SourceFolder(const SetupOptions& options) {
  const std::string& path = options.sourcePath;
  if (path.empty()) return PathPart(ModuleFile(), kParentFolder);
  if (path[0] == '/') return platform::DrivePathOf(path);
  // One leading backslash means the root of the drive that holds the configuration file: "\Files"
  // with "D:\Pkg\SETUP.INI" gives "D:\Files". Two begin a network path, which goes to RelativeTo.
  const bool isRooted = path[0] == '\\' && !path.starts_with("\\\\");
  return isRooted ? PathPart(options.configurationFile, kDrive) + path
                  : RelativeTo(path, options.PackageFolder());
}

}  // namespace

bool FindSetupIni(SetupOptions& options) {
  std::string& path = options.configurationFile;
  path = path.empty() ? AppendPath(PathPart(ModuleFile(), kParentFolder), "SETUP.INI")
                      : FullPath(path);
  if (FileExists(path)) return true;
  if (options.gui)
    std::cerr << GetText(kNoConfiguration) << " (" << path << ")\n";
  else
    ShowMessage({GetText(kNoConfiguration), MessageBox::Icon::Error});
  return false;
}

bool ReadSetupIni(SetupOptions& options, std::span<FileTableEntry> files) {
  CBsrSettings ini;
  ini.UseProfile(options.configurationFile);
  ini.tolerateMissing = true;
  ini.Select("General");
  Parser id(ini.ReadString("AppId"));
  // The id is read before the other settings, so an invalid one ends the reading while they are
  // still untouched.
  if (id.SkipBlanks() && !Succeeds([&] { options.appId = ReadAppId(id); })) {
    ShowMessage({GetText(kInvalidAppId), MessageBox::Icon::Error});
    return false;
  }
  ReadSettings(ini, options);
  FindIgnoredSettings(ini, options);

  // The calls above leave another section selected, and ReadFiles doesn't select its own.
  ini.Select("Files");
  ReadFiles(ini, options, files);
  // The parent is an index into the same table. A package that lists a language module but not its
  // program therefore counts as empty.
  const bool listsFiles = std::ranges::any_of(files, [&](const FileTableEntry& entry) {
    // A module is installed with its program only.
    return entry.listed &&
           (entry.category != Category::LanguageModule || files[entry.parent].listed);
  });
  if (!listsFiles) {
    const std::string section = options.configurationFile + ", [Files]";
    ShowMessage(
        {FormatArgs(GetText(kSettingKeyMissing), std::array{section}), MessageBox::Icon::Error});
  }
  return listsFiles;
}

void ApplySetupSettings(SetupOptions& options, std::span<FileTableEntry> files,
                        std::span<LanguageEntry> languages) {
  if (options.appName.empty()) options.appName = kDefaultAppName;
  options.sourcePath = SourceFolder(options);
  options.setupLanguageId = LanguageFromCode(options.setupLang);
  // Must come before OfferLanguages, which would otherwise offer a language because of a module
  // whose program isn't in the package.
  DropModulesWithoutProgram(files);
  OfferLanguages(platform::LowerCase(options.languages), files, languages);
  OfferTools(options, files);
}

void ChooseAtFirst(SetupOptions& options, std::span<const FileTableEntry> files,
                   std::span<LanguageEntry> languages, uint16_t systemLanguage) {
  for (LanguageEntry& language : languages) {
    // A module counts as installed when its name has an owner list, whichever application the
    // owners are.
    const bool isInstalled = std::ranges::any_of(files, [&](const FileTableEntry& entry) {
      return entry.category == Category::LanguageModule && entry.language == language.id &&
             HasOwnerList(entry.name);
    });
    // Adds to the selection and never clears it, so a language that was selected before stays so.
    language.selected |= language.preselected && (isInstalled || language.id == systemLanguage);
  }
  options.chosenTools = tool::kTickedAtFirst;
  // Declined tools are removed before the installed ones are added, so a tool that was once
  // declined but is installed by now is ticked again.
  if (options.ShowsComponents()) options.chosenTools &= ~ReadDeclinedTools(options.appId);
  if (HasServerService()) options.chosenTools |= tool::kService;
  constexpr std::pair<size_t, unsigned> kTools[] = {{slot::kServer, tool::kServer},
                                                    {slot::kMonitor, tool::kMonitor32},
                                                    {slot::kNetwareServer, tool::kNetwareServer}};
  for (const auto& [place, bit] : kTools)
    if (HasOwnerList(files[place].name)) options.chosenTools |= bit;
  // Comes last, because the steps above add tools without asking whether the package has them: an
  // installed monitor isn't chosen if its file isn't listed.
  options.chosenTools &= options.offeredTools;
}

}  // namespace dorwin
