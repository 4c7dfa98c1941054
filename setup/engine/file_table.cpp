#include "file_table.h"

#include <algorithm>

#include "ignoring_case.h"
#include "paths.h"
#include "setup_options.h"

namespace dorwin {

std::string FileTableEntry::TargetPath() const { return AppendPath(targetFolder, name); }

std::vector<FileTableEntry> BuildFileTable() {
  using enum EntryKind;
  using enum Category;
  constexpr bool k16Bit = true;
  std::vector<FileTableEntry> table = {
      {"oleaut32.dll"},
      {"olepro32.dll"},
      {"DuvoShellExt.dll", SelfRegistering},
      {"Duvoke32.cpl", SelfRegistering, HasModules},
      {"NqWin.dll", Program, HasModules, "", k16Bit},
      {"NqWin32.dll", Program, HasModules},
      {"Duvokey.vxd", Vxd},
      {"Duvokey.sys", KernelDriver},
      {"Duvokey2.sys", DeviceDriver},
      {"NQDOS.EXE", Program, Plain, "", k16Bit},
      {"Duvokey.dll", SelfRegistering},
      {"ZOVDEC32.EXE", Program, Plain, kBinFolder},
      {"ZOVENC32.EXE", Program, Plain, kBinFolder},
      {"NQU.EXE", Program, Plain, kBinFolder, k16Bit},
      {"NQU32.EXE", Program, Plain, kBinFolder},
      {"ZoVaV32.exe", Program, HasModules, kServerFolder},
      {"NQSVNW.NLM", NetwareModule, Plain, kServerFolder},
      {"RaVeDiv.exe", Program, HasModules, kBinFolder},
  };

  const std::pair<std::string, size_t> modules[] = {{"DUVOKE32", slot::kControlPanel},
                                                    {"NQWIN16", slot::kRuntime16},
                                                    {"NQWIN32", slot::kRuntime32},
                                                    {"ZoVaV32", slot::kServer},
                                                    {"RaVeDiv", slot::kMonitor}};
  // The three oldest languages come first.
  std::vector<const Language*> languages = {FindLanguage(7), FindLanguage(12), FindLanguage(19)};
  for (const Language& language : kLanguages)
    if (language.id != kEnglish && !std::ranges::count(languages, &language))
      languages.push_back(&language);
  for (const Language* language : languages)
    for (const auto& [name, parent] : modules)
      table.push_back({name + ".L" + platform::UpperCase(language->code), Program, LanguageModule,
                       "", table[parent].is16Bit, parent, language->id});
  return table;
}

std::vector<LanguageEntry> BuildLanguageTable() {
  std::vector<LanguageEntry> table;
  for (const Language& language : kLanguages)
    table.push_back({language.id, language.nameText, language.code});
  table.front().selected = true;
  return table;
}

std::string HelpFileName(const std::string& languageCode) {
  return "ViRud" + languageCode + ".chm";
}

}  // namespace dorwin
