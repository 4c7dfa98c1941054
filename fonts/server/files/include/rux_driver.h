// The client of the type-manager driver, an outside library that manages Type 1 fonts for the whole
// system. It is bound by name when present. Its absence is an ordinary state, in which every query
// fails; once started, it stays so until the process ends.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "engine_status.h"
#include "scanned_font.h"

namespace kerjet {

// How the system's menus list a font, in the layout that the driver takes and gives.
struct RUXMenuRecord {
  static constexpr uint32_t kItalic = 1, kBold = 2;

  char name[32];
  uint32_t style;
};

bool RUXDriverStart();   // also true when it is started already
bool RUXDriverUsable();  // the answer of the latest start; the first call tries one

// The queries take a font's PostScript name or full name.
std::optional<RUXMenuRecord> GetDriverMenuName(std::string_view name);
Atom GetDriverOutlinePathAtom(std::string_view name);  // a host path, or none
uint32_t GetDriverNtmValue(std::string_view name);     // the flags of its text metrics, or 0

// The font that the driver keeps under that name, read from its file. Nothing when the file is no
// font, or when the multiple-master metrics file that the driver names is not a PFM file.
std::optional<ScannedFont> BuildDriverFontRecord(std::string_view name);

// Copies the PostScript name of a menu's font, without a terminating zero. `length` gives the room
// in `buffer` and receives the name's length. BadFont when the driver is absent or doesn't know the
// font; TooSmall.
Status GetDriverPSName(std::string_view menuName, const KJStyleRequest& style, char* buffer,
                       size_t& length);

}  // namespace kerjet
