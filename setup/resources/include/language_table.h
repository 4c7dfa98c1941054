// The languages of the product, a row each. A new one also needs
// - its texts, a file in setup/languages/,
// - its name, under the number `nameText`, in english_texts.cpp and the files of all other languages,
// - its code among those of `SetupLang` in docs/setup-packages.md.
#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>

namespace dorwin {

struct Language {
  uint16_t id;
  int nameText;      // the number of its name, in english_texts.cpp and the files of all languages
  const char* code;  // in the names of modules and help files, and in SETUP.INI
  const char* locale;       // in $LANG, and for Tk
  const char* profileName;  // the start of its name in a 3.x system's WIN.INI
};

inline constexpr uint16_t kEnglish = 9;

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

}  // namespace dorwin
