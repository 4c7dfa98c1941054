#include "scanned_font.h"

#include "font_recognition.h"
#include "sfnt.h"

namespace kerjet {
namespace {

ScannedFont Recognize(platform::ByteView file, uint32_t offset) {
  ScannedFont font;
  auto& [record, names] = font;
  record.offset = offset;
  if (!ReadFontFileNames(file, record, names) || names.fontName.empty()) return {};
  if (record.technology < Technology::CMap && names.familyName.empty()) return {};
  // A cache file keeps no native names for these fonts, and a font must be the same with or without
  // a cache file.
  if (names.script == KJScriptRoman && record.technology != Technology::Rearranged) {
    names.familyNameNative = names.styleNameNative = names.fullNameNative = "";
  }
  return font;
}

}  // namespace

Vector<ScannedFont> RecognizeFonts(const FontData& data) {
  const platform::ByteView file(data.Bytes());
  Vector<ScannedFont> fonts;
  for (uint32_t offset : CollectionOffsets(file)) fonts.push_back(Recognize(file, offset));
  if (fonts.empty()) fonts.push_back(Recognize(file, 0));
  return fonts;
}

}  // namespace kerjet
