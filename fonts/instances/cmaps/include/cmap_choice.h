// Picks, for a font and an encoding, the code page, the cmap subtable or the CMap to use.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "cmap_obj.h"
#include "cmap_subtable.h"
#include "encoding.h"
#include "font_dict.h"
#include "supplementary_characters.h"

namespace kerjet {

// Whether `encoding` is the predefined encoding with this number (KJEncodingFont and so on), or a
// copy of it.
bool IsPredefinedEncoding(const KJEncoding& encoding, int32_t number);
// Whether the encoding asks for the CMap "Identity-H" or "Identity-V".
bool IsIdentityEncoding(const KJEncoding& encoding);

// Whether the text is UCS-2 or UTF-16; ByteOrderOf tells its byte order.
inline bool IsUnicodeText(const KJEncoding& encoding) {
  return encoding.kind >= EncodingKind::UCS2BigEndian;
}
inline ByteOrder ByteOrderOf(const KJEncoding& encoding) {
  const bool lowFirst = encoding.kind == EncodingKind::UCS2LittleEndian ||
                        encoding.kind == EncodingKind::UTF16LittleEndian;
  return lowFirst ? ByteOrder::LowFirst : ByteOrder::HighFirst;
}

// ---- Code pages ----

// Flags of a record of the font's "codepages": which encoding reaches the code page's glyphs.
constexpr int32_t kCodePageIsBuiltIn = 1 << 1;   // KJEncodingFont
constexpr int32_t kCodePageIsPlatform = 1 << 2;  // KJEncodingPlatform

// The code page of an encoding's text, or codepage::kNone. `script` is used only when `font` is
// null.
int32_t GetEncodingCodePage(const KJEncoding& encoding, KJFontDict* font,
                            int32_t script = KJScriptRoman);

// The Windows character set, 177 to 179, of a Hebrew or Arabic font from before Unicode; else 0.
int GetBidiCharSet(KJFontDict& font);

// ---- The subtables of sfnt fonts ----

// Finds the record that matches `wanted`, among the formats that the engine reads. If any encoding
// will do, a Unicode subtable is preferred, then a symbol subtable. If no record has the wanted
// language, one with language 0 will do, provided that `wanted` names an encoding. If any language
// will do, the last record wins.
std::optional<CmapRecord> FindCmapRecord(std::span<const CmapRecord> records, CmapIds wanted);

struct CmapChoice {
  CmapRecord record;
  bool throughCMap = false;  // the text is in the encoding's CMap, and must be translated
};
std::optional<CmapChoice> ChooseCmapSubtable(KJFontDict& font, const KJEncoding& encoding);

SupplementaryCharacters SupplementaryCharactersOf(KJFontDict& font);

// The Copy... functions give null when the font has no such subtable.
std::unique_ptr<CmapSubtable> CopyCmapSubtable(KJFontDict& font, CmapIds ids);
std::unique_ptr<CmapSubtable> CopyUnicodeSubtable(KJFontDict& font);
// A subtable that is marked as Unicode, but has the codes of the Type 1 symbol font from which the
// font was converted.
std::unique_ptr<CmapSubtable> CopySubtableOfSymbols(KJFontDict& font);
std::unique_ptr<CmapSubtable> CopyCodePageSubtable(KJFontDict& font, int32_t codePage);
// The Macintosh subtable of a CJK font's own script.
std::unique_ptr<CmapSubtable> CopyMacintoshCJKSubtable(KJFontDict& font);

// The high byte under which a symbol subtable keeps its characters.
uint8_t FindSymbolArea(const CmapSubtable& subtable);

// ---- CMaps ----
// The functions give null when there is no CMap. A CID-keyed font gets only CMaps of its own
// ordering.

// The names to try for the script of a CJK font.
std::span<const std::string_view> DefaultCMapNames(KJFontDict& font, bool vertical);
bool IsCMapAvailableForFont(KJFontDict& font, const CMapObj* cmap);

// The CMap of that name or, without a name, the font's own. For vertical text "…-V" is preferred to
// "…-H". Fonts that are neither CID-keyed nor rearranged get a CMap only with `anyTechnology`.
CMapObj* FindCMapByName(KJFontDict& font, Atom name, bool vertical, bool anyTechnology);
inline CMapObj* FindOwnCMap(KJFontDict& font, bool vertical = false) {
  return FindCMapByName(font, Atom(), vertical, true);
}
// Unless `strict`, settles for any CMap of the font that has the right writing direction.
CMapObj* FindCMapForCodePage(KJFontDict& font, int32_t codePage, bool vertical, bool strict);
CMapObj* GetCMapForEncoding(KJFontDict& font, const KJEncoding& encoding, int32_t codePage,
                            bool vertical);

bool HasCIDs(const KJFontDict& font);  // CID-keyed or rearranged
// Whether the text is in the codes of the CMap that the encoding names. Fonts without CIDs use that
// CMap only if `usesCMap` is set.
bool IsCMapText(const KJEncoding& encoding, const KJFontDict& font);

// The CMap that a text in a byte encoding is written in: the one that the encoding names, else that
// of its code page, else the font's own. Never an identity CMap that the encoding doesn't name.
CMapObj* FindCMapOfText(KJFontDict& font, const KJEncoding& encoding, bool vertical);

// The usual CMap of a CJK code page, whatever the font.
CMapObj* FindDefaultCMap(int32_t codePage);

enum class UnicodeCMapForm {
  Horizontal,
  Vertical,
  ForReversing,  // horizontal; for Japanese "UniJISB-UCS2-H" if it is there
};
// The CMap from UCS-2 to the CIDs of the font's script, or of another CMap's collection.
CMapObj* FindUnicodeCMap(KJFontDict& font, UnicodeCMapForm form);
CMapObj* FindUnicodeCMapOfCollection(const CMapObj& cmap);
// The horizontal CMap from UTF-16, which has more characters than the one from UCS-2.
CMapObj* FindUTF16CMap(KJFontDict& font);

// The UCS-2 value of a CID in the collection's own list. The list also has CIDs that no Unicode
// CMap leads to: other widths and variant forms have the value of the usual form. Empty when the
// CID has no value.
Code CharacterOfCID(Atom ordering, uint16_t cid);

// Sets the makers of "availablecmaps", "availableCMaps" and "codepages".
void SetCharacterMapValueMakers();

}  // namespace kerjet
