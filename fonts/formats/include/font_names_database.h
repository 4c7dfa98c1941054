// "FntNames.db": the names under which menus show fonts, which need not be installed.
#pragma once

#include <cstdint>
#include <string_view>

#include "engine_memory.h"
#include "font_record.h"
#include "kerjet.h"

namespace kerjet {

inline constexpr std::string_view kFontNamesFileName = "FntNames.db";

// One font of the database. A name that isn't given is empty.
struct MenuNameEntry {
  // The PostScript name of the family's face in `style`; empty if unknown.
  std::string_view LinkedName(const KJStyleRequest& style) const;
  int LinkCount() const;

  std::string_view postScriptName;
  std::string_view bold, italic, boldItalic;  // PostScript names
  std::string_view family, subfamily;         // the preferred ones
  std::string_view windowsName;
  String macintoshName;
  int16_t weight = 400, width = 5;
  double italicAngle = 0;
};

class FontNamesDatabase {
 public:
  // Nothing in the text makes this fail: a syntax error ends its section.
  explicit FontNamesDatabase(String text);
  FontNamesDatabase(const FontNamesDatabase&) = delete;
  FontNamesDatabase& operator=(const FontNamesDatabase&) = delete;

  int MajorVersion() const { return majorVersion_; }  // 0 when the file tells none

  // Null when no font has the name. Of the fonts that share a menu name, the one with most style
  // links stands for it. KJPlatformAny asks for a Macintosh name, then for a Windows name.
  const MenuNameEntry* FindPSName(std::string_view name) const;
  const MenuNameEntry* FindMenuName(std::string_view name, int32_t platform, bool ignoreCase) const;

 private:
  class MenuNameTree {
   public:
    void InsertOrImprove(std::string_view name, const MenuNameEntry& entry);
    const MenuNameEntry* Find(std::string_view name, bool ignoreCase) const;

   private:
    struct Menu {
      std::string_view spelling;
      const MenuNameEntry* entry;
    };
    HashMap<String, Menu> menus_;  // by the name in upper case
  };

  void ParseSections();

  const String text_;
  Map<std::string_view, MenuNameEntry> entries_;  // by PostScript name
  MenuNameTree macintosh_, windows_;
  int majorVersion_ = 0;
};

// Sets the path of the engine's database, for as long as the engine runs.
void OpenNamesFile(String path);
// Reads the engine's database on first use. Null when no path is set or the file can't be read.
const FontNamesDatabase* LoadFontNames();

// Looks `names.fontName` up in the engine's database, and sets the family, style and classes stated
// there. False when the font isn't listed, or the database states no version.
bool GetNamesOfPSName(FontNameRecord& names);

}  // namespace kerjet
