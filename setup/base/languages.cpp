#include "languages.h"

#include "exceptions.h"
#include "file_version.h"
#include "machine.h"
#include "paths.h"
#include "profile_file.h"

namespace dorwin {
namespace {

using namespace message;

uint16_t ProfileLanguage() {
  constexpr std::pair<const char*, uint16_t> kPrefixes[] = {
      {"ar", 1},  {"dan", 6},  {"nl", 19}, {"fr", 12},  {"de", 7},  {"ell", 8}, {"hun", 14},
      {"it", 16}, {"jpn", 17}, {"pt", 22}, {"esm", 10}, {"es", 10}, {"svc", 29}};
  const std::string name = platform::ProfileFile("WIN.INI").Get("Intl", "sLanguage").value_or("");
  for (const auto& [prefix, id] : kPrefixes)
    if (platform::StartsWithIgnoringCase(name, prefix)) return id;
  return kEnglish;
}

struct ModuleFacts {
  VersionRange accepted;
  std::string name;
  Version version;
};

ModuleFacts ReadFacts(const std::string& file, const std::string& module) try {
  CBsrFileVersion owner(file, CBsrFileVersion::TimeStamp::Refused);
  CBsrFileVersion own(module, CBsrFileVersion::TimeStamp::Refused);
  return {owner.GetLanguageVersion(), own.GetStringValue("OriginalFilename"), own.GetVersion()};
} catch (CBsrException& error) {
  error.code = kModuleVersionInvalid;
  throw;
}

}  // namespace

std::string LanguageCode(uint16_t id) {
  for (const Language& language : kLanguages)
    if (language.id == PrimaryLanguage(id)) return language.code;
  return {};
}

uint16_t LanguageFromCode(std::string_view code) {
  for (const Language& language : kLanguages)
    if (platform::EqualIgnoringCase(language.code, code)) return language.id;
  return 0;
}

uint16_t ReadSystemLanguage() {
  const platform::SystemVersion system = MachineVersion();
  const bool isWin32s = !system.isNT && system.majorNumber < 4;
  return (isWin32s ? ProfileLanguage() : UserLanguage()) | kDefaultSublanguage;
}

std::string LanguageModulePath(std::string_view file, std::string_view code, bool is16Bit) {
  return (is16Bit ? Name16(file) + "16" : PathPart(file, kAllButExtension))
      .append(".l")
      .append(code);
}

bool CheckLanguageModule(const std::string& file, std::string_view code,
                         std::string_view expectedName, bool is16Bit) {
  const std::string module = LanguageModulePath(file, code, is16Bit);
  if (!FileExists(module)) return false;
  const auto [accepted, name, version] = ReadFacts(file, module);
  if (!platform::EqualIgnoringCase(name, LanguageModulePath(expectedName, code, is16Bit)))
    throw CBsrException(kModuleNameWrong, name);
  if (version.majorNumber > 255 || version.minorNumber > 255)
    throw CBsrException(kModuleVersionInvalid);
  if (accepted.InRange(version)) return true;
  const std::string low = FormatMajorAndMinor(accepted.low);
  const std::string high = FormatMajorAndMinor(accepted.high);
  throw CBsrException(kModuleVersionWrong, FormatMajorAndMinor(version),
                      low == high ? low : low + " - " + high);
}

}  // namespace dorwin
