/*
 * Finds the fonts that a composite font names as its components and ties them to it.
 * ResolveComponents does so for one font; ResolveAllComposites repeats it for the genuine
 * composites that a context sees, and marks those that can't be resolved as unusable.
 */
#include "components.h"

#include <algorithm>

#include "cmap_choice.h"
#include "code_pages.h"
#include "font_handler.h"
#include "postscript_names.h"

namespace kerjet {
namespace {

// The order of technologies is a preference: a Type 1 font wins over a TrueType font of the same
// name.
PSNameMatch FindComponent(KJFontContext* context, Atom name) {
  for (Technology technology :
       {Technology::Type1, Technology::CID, Technology::System, Technology::TrueType}) {
    const FontFilter filter = {.technology = technology, .genuineOnly = true};
    if (PSNameMatch match = FindFontByPSName(context, name.view(), filter); match.font)
      return match;
  }
  return {};
}

void ResetCompositeProgram(KJFontDict& font) {
  font.Detach();
  font.UndefKey(key::kj_rearrangedprogram);
  font.Purge();  // all that was computed from the components
}

// The codes of a font from a file are those of its first component's CMap.
bool HasCMap(KJFontDict& font) {
  // Relies on the script that ResolveComponents has just copied from the first component.
  const int32_t codePage = ScriptToCodePage(font.script, CodePageKind::Windows);
  return !font.compositeParts.empty() || CMapOfComponentName(font, 0) || FindDefaultCMap(codePage);
}

}  // namespace

bool HasAllComponents(const KJFontDict& font) {
  return !font.componentFonts.empty() && !std::ranges::count(font.componentFonts, nullptr);
}

Atom CMapOfComponentName(const KJFontDict& font, size_t component) {
  return FindComponent(font.context, font.componentNames[component]).cmapName;
}

bool ResolveComponents(KJFontDict& font) {
  Vector<KJFontDict*> components;
  for (Atom name : font.componentNames) {
    // A missing component ends the search before anything in the font has changed.
    if (!components.emplace_back(FindComponent(font.context, name).font)) return false;
  }
  if (components.empty()) return false;
  font.script = components.front()->script;
  if (!HasCMap(font)) return false;
  if (components != font.componentFonts) {
    // A font that lacked a component has no instances, and may just be making its first.
    if (HasAllComponents(font)) ResetCompositeProgram(font);
    font.UndefKey(key::OKZComponentDicts);
    font.UndefKey(key::writingscript);
    font.componentFonts = std::move(components);
  }
  return true;
}

void ResolveAllComposites(KJFontContext* context) {
  for (KJFontDict& font : AllFonts()) {
    if (font.technology() != Technology::Rearranged || !IsVisibleIn(font.context, context) ||
        font.findOrFauxStatus != FontStatus::Genuine) {
      continue;
    }
    // ResolveComponents resets a font only when its components differ; here the program goes even
    // if the same fonts are found again.
    ResetCompositeProgram(font);
    const bool resolved = ResolveComponents(font);
    // Only a font that has just become unusable raises the flag, not one that was so before.
    if (!resolved && !font.Has(kFontUnusable)) SetFontChangeFlag(FontChange::Forced);
    font.Set(kFontUnusable, !resolved);
  }
}

}  // namespace kerjet
