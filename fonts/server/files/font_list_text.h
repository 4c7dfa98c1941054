// The text of a font list cache file. font_list_text.cpp shows the format.
#pragma once

#include <string_view>

#include "scanned_font.h"

namespace kerjet {

inline constexpr std::string_view kFontListHeader = "%!Quennel-FontList 1.06";

// A record that has been found but not read. The views point into the file's text.
struct CachedFontInfo {
  std::string_view handler;
  std::string_view path;
  std::string_view text;  // the whole record
};

// The records in order; none when the header is not ours.
Vector<CachedFontInfo> ReadFontList(std::string_view text);

// Fills an empty `font`, but for handler, path and file time. False when a key is missing or has a
// bad value.
bool ReadFontListRecord(const CachedFontInfo& info, ScannedFont& font);

// `winName` is written when it isn't empty. The path must hold no line end.
void WriteFontListRecord(String& text, std::string_view handler, const ScannedFont& font,
                         std::string_view winName = {});

}  // namespace kerjet
