/*
 * Works out the PostScript name that stands for a font in the printer: a base name and, for a
 * composite font, a CMap name. ForText uses the caller's CMap or else derives one from the font,
 * then looks it up to learn whether it is vertical and whether its codes are CIDs. ForGlyphIDs
 * instead picks a CMap through which glyphs are reached by number. ComposeCMapFontName joins the
 * two parts with a hyphen.
 */
#include "printer_font_name.h"

#include <utility>

#include "cmap_choice.h"
#include "font_search.h"
#include "postscript_text.h"

namespace kerjet {
namespace {

using Text = std::string_view;

// Splits a name such as "Sample-90ms-RKSJ-H".
PrinterFontName StripCMapSuffix(Atom name) {
  const Text text = name.view();
  const Atom cmap = FindCMapSuffix(text);
  if (!cmap) return {name};
  // The sample has 18 characters and its CMap 11, so 18 - 11 - 1 = 6 are left for "Sample"; the
  // extra one is the hyphen.
  return {InternString(text.substr(0, text.size() - cmap.view().size() - 1)), cmap};
}

Atom VerticalFormOf(Atom cmap) {
  const Text name = cmap.view();
  // Turns "90ms-RKSJ-H" into "90ms-RKSJ-V", provided that such a CMap is found. Otherwise the
  // horizontal one stays, as does a name without the final H.
  if (name != "H" && !name.ends_with("-H")) return cmap;
  const CMapObj* vertical = FindCMapObj(FormatText("%sV", name.substr(0, name.size() - 1)));
  return vertical ? vertical->Name() : cmap;
}

PrinterFontName CMapNameForFont(KJFontDict& font, bool vertical) {
  // This name wins over the technology, and its CMap is kept even for vertical text.
  if (const Atom macintoshName = font.GetAtom(key::FONDPSName); !macintoshName.empty())
    return StripCMapSuffix(macintoshName);
  if (font.technology() == Technology::CID) {
    const CMapObj* own = FindOwnCMap(font, vertical);
    return {font.FontName(), own ? own->Name() : Atom(), /*cmapIsImplied=*/true};
  }
  PrinterFontName name = StripCMapSuffix(font.FontName());
  if (vertical) name.cmap = VerticalFormOf(name.cmap);
  return name;
}

// The CMap whose codes are the CIDs of the font's character collection; no atom without one.
Atom CIDCMapName(KJFontDict& font) {
  const Atom registry = font.GetAtom(key::registry), ordering = font.GetAtom(key::ordering);
  if (font.technology() != Technology::CID || registry.empty() || ordering.empty()) return {};
  const String name = FormatText("%s-%s-%d", registry.view(), ordering.view(),
                                 font.GetInt(key::supplement).value_or(0));
  return IsRegularName(name) ? InternString(name) : Atom();
}

Atom NameWithoutCMap(KJFontDict& font) {
  return font.technology() == Technology::CID ? font.FontName()
                                              : StripCMapSuffix(font.FontName()).base;
}

}  // namespace

bool IsCompositeInPrinter(const KJFontDict& font) {
  return font.technology() == Technology::CID ||
         (IsCJKScript(font.script) && font.technology() != Technology::Type1);
}

PrinterFontName PrinterFontName::ForText(KJFontDict& font, Atom cmap, bool vertical) {
  if (!IsCompositeInPrinter(font)) return {font.FontName()};
  PrinterFontName name =
      cmap ? PrinterFontName{NameWithoutCMap(font), cmap} : CMapNameForFont(font, vertical);
  if (CMapObj* known = FindCMapObj(name.cmap)) {
    name.vertical = known->IsVertical();
    // An identity CMap passes codes through unchanged, so they are CIDs only if the font itself is
    // keyed by CID.
    name.codesAreCIDs = known->IsIdentity() && font.technology() == Technology::CID;
  }
  return name;
}

PrinterFontName PrinterFontName::ForGlyphIDs(KJFontDict& font) {
  if (const Atom cmap = CIDCMapName(font))
    return {.base = font.FontName(), .cmap = cmap, .codesAreCIDs = true};
  return {.base = NameWithoutCMap(font), .cmap = atom::kIdentityH, .identity = true};
}

String PrinterFontName::ComposeCMapFontName() const {
  return cmap ? FormatText("%s-%s", base.view(), cmap.view()) : String(base.view());
}

}  // namespace kerjet
