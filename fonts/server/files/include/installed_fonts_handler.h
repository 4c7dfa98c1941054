// The handler of the installed fonts. Fontconfig says which files these are and gives each face its
// logical font; outline fonts are then read like those of a folder.
#pragma once

#include <optional>
#include <string_view>

#include "font_dict.h"
#include "font_handler.h"

namespace kerjet {

class WinTTFontHandler final : public FontHandler {
 public:
  WinTTFontHandler() : FontHandler(HandlerId::Installed, "WinTTHandler") {}
  ~WinTTFontHandler() override;

  void Scan(FontScan& scan) override;
  bool CheckForChanges() override;

 private:
  size_t SourceSignature() const;  // of the folders and files as they are

  size_t signature_ = 0;
  Vector<String>
      otherFiles_;  // that fontconfig doesn't list: metrics, and fonts that it can't read yet
  int64_t timeToLookAgain_ = 0;  // 0: there is no need
};

// The PostScript names of the installed fonts, the best for text with serifs in `language` (a tag
// such as "th") first. None if the engine doesn't use the installed fonts.
Vector<Atom> InstalledFontsFor(const char* language);

// The families that fontconfig's settings name in the place of a missing one, the best first. None when
// they name only those that serve every family.
Vector<String> FamiliesInPlaceOf(std::string_view family);

// A name of an installed font, in any language. The texts are valid until the next scan.
struct InstalledFontName {
  std::string_view postScriptName, path;  // the font's
  std::string_view text;
  bool isFamily;  // or a menu family; otherwise the name of the face alone
};
Vector<InstalledFontName> NamesOfInstalledFonts();

// How many of the characters the font has, without reading it. Nothing for one that fontconfig
// doesn't know.
std::optional<size_t> CountInInstalledFont(const KJFontDict& font, std::u16string_view characters);

// "Regular", "Bold ", "Bold Italic", "ItalicUnderline" and so on.
String StyleFromLogFont(const KJLogFont& font);

}  // namespace kerjet
