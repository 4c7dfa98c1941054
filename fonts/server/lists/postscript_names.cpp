#include "postscript_names.h"

#include <algorithm>

#include "cmap_obj.h"

namespace kerjet {
namespace {

using Text = std::string_view;

// Names that one font has in different releases.
constexpr std::pair<Text, Text> kSpellings[] = {
    {"Arial", "ArialMT"},
    {"Arial-Bold", "Arial-BoldMT"},
    {"Arial-Italic", "Arial-ItalicMT"},
    {"Arial-BoldItalic", "Arial-BoldItalicMT"},
    {"Symbol", "SymbolMT"},
    {"MSMincho", "MS-Mincho"},
    {"MSPMincho", "MS-PMincho"},
    {"MSGothic", "MS-Gothic"},
    {"MSPGothic", "MS-PGothic"},
};

PSNameMatch FindInstance(KJFontContext* context, Text name, const FontFilter& filter) {
  const size_t underscore = name.find('_');
  if (underscore == name.npos) return {};
  KJFontDict* font = FindFontByName(context, FindAtom(name.substr(0, underscore)), filter);
  const auto design = font ? font->ParseDesignVector(name.substr(underscore + 1)) : std::nullopt;
  return design ? PSNameMatch{font, {}, *design, font->axisCount} : PSNameMatch();
}

}  // namespace

PSNameMatch FindFontByPSName(KJFontContext* context, Text name, const FontFilter& filter) {
  PSNameMatch match;
  const auto finds = [&](Text exact) {
    return match.font = FindFontByName(context, FindAtom(exact), filter);
  };
  if (finds(name)) return match;

  // Tries each dash from the left, so that the longest CMap name wins.
  for (size_t dash = FindCMapDash(name); dash != name.npos; dash = FindCMapDash(name, dash + 1)) {
    const CMapObj* cmap = FindCMapObj(name.substr(dash + 1));
    if (cmap && finds(name.substr(0, dash))) {
      match.cmapName = cmap->Name();
      return match;
    }
  }

  constexpr Text kWindowsSuffix = "-WIN-RKSJ-H";
  if (name.ends_with(kWindowsSuffix) &&
      finds(name.substr(0, name.size() - kWindowsSuffix.size()))) {
    return match;
  }
  FontFilter forOtherName = filter;
  forOtherName.noEmbedded = true;
  for (const auto& [one, other] : kSpellings) {
    if (name != one && name != other) continue;
    match.font = FindFontByName(context, FindAtom(name == one ? other : one), forOtherName);
    if (match.font) return match;
  }
  return FindInstance(context, name, filter);
}

bool AddInstanceByName(Text name, KJFontContext* context) {
  const PSNameMatch match = FindInstance(context, name, {});
  if (!match.font) return false;
  if (!std::ranges::count(match.font->installedInstances, match.design,
                          &InstalledInstance::design)) {
    match.font->AddInstalledInstance(match.design, name.substr(name.find('_') + 1));
  }
  return true;
}

}  // namespace kerjet
