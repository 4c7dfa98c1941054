// duvomodule SOURCE MODULE writes a language module from a profile file:
//
//   [Version]
//   FileVersion=3.10.0.500            major, minor, build and level
//   OriginalFilename=Dorwin32.lDe     every key of this section becomes a version text
//   [Strings]
//   5007=fertig.                      "\n" and "\r" stand for those characters
//   [Dialog 1110]
//   Caption=...
//   1005=&Weiter >                    a control, by its number
//   #1=...                            the unnumbered controls, in the order of the dialog

#include <charconv>
#include <cstdio>
#include <filesystem>
#include <iostream>
#include <stdexcept>

#include "file_replacement.h"
#include "profile_file.h"
#include "resource_module.h"

namespace {

using dorwin::ResourceModule;
using platform::EqualIgnoringCase;

int NumberOf(std::string_view text) {
  uint16_t number = 0;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
  if (error != std::errc() || end != text.end())
    throw std::runtime_error('"' + std::string(text) + "\" is no number from 0 to 65535");
  return number;
}

std::string Unescaped(std::string text) {
  for (const auto& [escape, meaning] : {std::pair("\\n", "\n"), std::pair("\\r", "\r")})
    for (size_t at = 0; (at = text.find(escape, at)) != text.npos;) text.replace(at, 2, meaning);
  return text;
}

void SetVersion(ResourceModule& module, const std::string& text) {
  uint16_t numbers[4] = {};
  if (std::sscanf(text.c_str(), "%hu.%hu.%hu.%hu", numbers, numbers + 1, numbers + 2, numbers + 3) <
      2)
    throw std::runtime_error("[Version] needs a FileVersion such as 3.10.0.500");
  module.versionHigh = uint32_t{numbers[0]} << 16 | numbers[1];
  module.versionLow = uint32_t{numbers[2]} << 16 | numbers[3];
}

void Add(ResourceModule& module, const std::string& section, const std::string& key,
         const std::string& text) {
  constexpr std::string_view kDialog = "Dialog ";
  if (EqualIgnoringCase(section, "Version")) {
    module.versionTexts[key] = text;
  } else if (EqualIgnoringCase(section, "Strings")) {
    module.strings[NumberOf(key)] = text;
  } else if (platform::StartsWithIgnoringCase(section, kDialog)) {
    dorwin::DialogTexts& dialog = module.dialogs[NumberOf(section.substr(kDialog.size()))];
    if (EqualIgnoringCase(key, "Caption"))
      dialog.caption = text;
    else
      dialog.controls.push_back({key.starts_with('#') ? -1 : NumberOf(key), text});
  } else {
    throw std::runtime_error("unknown section [" + section + ']');
  }
}

ResourceModule ReadSource(const std::filesystem::path& path) {
  const platform::ProfileFile source(std::filesystem::canonical(path).string());
  if (source.ReadError()) throw std::system_error(source.ReadError(), path);
  ResourceModule module;
  SetVersion(module, source.Get("Version", "FileVersion").value_or(""));
  for (const std::string& section : source.Sections())
    for (const std::string& key : source.Keys(section))
      Add(module, section, key, Unescaped(source.Get(section, key).value()));
  return module;
}

}  // namespace

int main(int argc, char** argv) try {
  if (argc != 3) {
    std::cerr << "Use: duvomodule SOURCE MODULE\n"
                 "Writes a language module of the setup program from a text file.\n";
    return 2;
  }
  if (platform::FileIdentity(argv[1]) == platform::FileIdentity(argv[2]))
    throw std::runtime_error(std::string(argv[1]) + " would be overwritten by the module");
  if (const auto error = platform::ReplaceFile(argv[2], ReadSource(argv[1]).Write(),
                                               platform::FileReplacement::Devices::AreRefused))
    throw std::system_error(error, argv[2]);
} catch (const std::exception& error) {
  std::cerr << "duvomodule: " << error.what() << '\n';
  return 1;
}
