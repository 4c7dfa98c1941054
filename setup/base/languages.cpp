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
  const std::string name = platform::ProfileFile("WIN.INI").Get("Intl", "sLanguage").value_or("");
  for (const Language& language : kLanguages)
    if (platform::StartsWithIgnoringCase(name, language.profileName)) return language.id;
  return kEnglish;
}

// 0 for a language that isn't the product's.
uint16_t UserLanguage() {
  const std::string locale = UserLocale();
  const auto* found = std::ranges::find(kLanguages, locale, &Language::locale);
  return found != std::end(kLanguages) ? found->id : 0;
}

}  // namespace

const Language* FindLanguage(uint16_t id) {
  const auto* found = std::ranges::find(kLanguages, PrimaryLanguage(id), &Language::id);
  return found != std::end(kLanguages) ? found : nullptr;
}

std::string LanguageCode(uint16_t id) {
  const Language* language = FindLanguage(id);
  return language ? language->code : "";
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

std::string LanguageModules::Path(std::string_view code) const {
  return AppendPath(PathPart(file_, kParentFolder),
                    LanguageModulePath(expectedName_, code, is16Bit_));
}

bool LanguageModules::CheckLanguageModule(std::string_view code) {
  const std::string module = Path(code);
  if (!FileExists(module)) return false;
  constexpr auto kNoTimeStamp = CBsrFileVersion::TimeStamp::Refused;
  if (!accepted_ &&
      !Succeeds([&] { accepted_ = CBsrFileVersion(file_, kNoTimeStamp).GetLanguageVersion(); }))
    throw CBsrException(kProgramVersionInvalid, expectedName_);
  std::string name;
  Version version;
  try {
    CBsrFileVersion own(module, kNoTimeStamp);
    name = own.GetStringValue("OriginalFilename");
    version = own.GetVersion();
  } catch (CBsrException& error) {
    error.code = kModuleVersionInvalid;
    throw;
  }
  if (!platform::EqualIgnoringCase(name, LanguageModulePath(expectedName_, code, is16Bit_)))
    throw CBsrException(kModuleNameWrong, name);
  if (version.majorNumber > 255 || version.minorNumber > 255)
    throw CBsrException(kModuleVersionInvalid);
  if (accepted_->InRange(version)) return true;
  const std::string low = FormatMajorAndMinor(accepted_->low);
  const std::string high = FormatMajorAndMinor(accepted_->high);
  throw CBsrException(kModuleVersionWrong, FormatMajorAndMinor(version),
                      low == high ? low : low + " - " + high);
}

}  // namespace dorwin
