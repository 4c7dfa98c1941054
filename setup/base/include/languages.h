// The languages of the product, and the language modules that carry their texts.
//
// A language id has the primary language in its low ten bits; only that counts in comparisons.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "file_version.h"

namespace dorwin {

// All that the setup knows of a language. What else a new one needs is a file in languages/, and the text
// with its name.
struct Language {
  uint16_t id;
  int nameText;             // the number of its name
  const char* code;         // in the names of modules and help files, and in SETUP.INI
  const char* locale;       // in $LANG, and for Tk
  const char* profileName;  // the start of its name in a 3.x system's WIN.INI
};

inline constexpr uint16_t kEnglish = 9;
inline constexpr uint16_t kDefaultSublanguage = 0x800;

// In the order in which the wizard offers them.
inline constexpr Language kLanguages[] = {
    {kEnglish, 5052, "Us", "en", "en"}, {1, 5053, "Sa", "ar", "ar"},  {6, 5054, "Dk", "da", "dan"},
    {19, 5055, "Nl", "nl", "nl"},       {12, 5056, "Fr", "fr", "fr"}, {7, 5057, "De", "de", "de"},
    {8, 5058, "Gr", "el", "ell"},       {16, 5059, "It", "it", "it"}, {14, 5104, "Hu", "hu", "hun"},
    {17, 5060, "Jp", "ja", "jpn"},      {22, 5061, "Br", "pt", "pt"}, {10, 5062, "Es", "es", "es"},
    {29, 5063, "Se", "sv", "svc"},
};
static_assert(kLanguages[0].id == kEnglish, "English is always offered, as the first");
static_assert(std::ranges::all_of(kLanguages,
                                  [](const Language& language) {
                                    return language.id && language.nameText && language.code &&
                                           language.locale && language.profileName &&
                                           std::ranges::count(kLanguages, language.id,
                                                              &Language::id) == 1;
                                  }),
              "a row is incomplete, or there are two of one id");

constexpr uint16_t PrimaryLanguage(uint16_t id) { return id & 0x3FF; }

// Null for a language that isn't the product's.
const Language* FindLanguage(uint16_t id);
// Empty for such a one.
std::string LanguageCode(uint16_t id);
// Ignores case; 0 for an unknown code.
uint16_t LanguageFromCode(std::string_view code);

// The user's language; on a 3.x system that of the value [Intl] sLanguage in WIN.INI.
uint16_t ReadSystemLanguage();

// The file's path without extension, or its 16-bit sibling's; then ".l" and the code.
std::string LanguageModulePath(std::string_view file, std::string_view code, bool is16Bit);

// The language modules beside one file, which itself is read once for all of them. They go by the
// name that the file was made with, whatever it is called now.
class LanguageModules {
 public:
  LanguageModules(std::string file, std::string expectedName, bool is16Bit)
      : file_(std::move(file)), expectedName_(std::move(expectedName)), is16Bit_(is16Bit) {}

  std::string Path(std::string_view code) const;

  // False when the file has no such module. One that doesn't fit throws CBsrException: its version
  // can't be read, it carries another name than `expectedName`'s, or its version lies outside the
  // range that the file accepts.
  bool CheckLanguageModule(std::string_view code);

 private:
  std::string file_, expectedName_;
  bool is16Bit_;
  std::optional<VersionRange> accepted_;
};

}  // namespace dorwin
