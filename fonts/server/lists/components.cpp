#include "components.h"

#include "font_handler.h"
#include "postscript_names.h"

namespace kerjet {
namespace {

KJFontDict* FindComponent(KJFontContext* context, Atom name) {
  for (Technology technology :
       {Technology::Type1, Technology::CID, Technology::System, Technology::TrueType}) {
    const FontFilter filter = {.technology = technology, .genuineOnly = true};
    if (KJFontDict* font = FindFontByPSName(context, name.view(), filter).font) return font;
  }
  return nullptr;
}

void ResetCompositeProgram(KJFontDict& font) {
  font.Detach();
  for (Atom made : {key::kj_rearrangedprogram, key::numglyphs, key::OKZComponentDicts}) {
    font.UndefKey(made);
  }
}

}  // namespace

bool ResolveComponents(KJFontDict& font) {
  Vector<KJFontDict*> components;
  for (Atom name : font.componentNames) {
    if (!components.emplace_back(FindComponent(font.context, name))) return false;
  }
  if (components.empty()) return false;
  font.script = components.front()->script;
  if (components != font.componentFonts) {
    ResetCompositeProgram(font);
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
    ResetCompositeProgram(font);
    const bool resolved = ResolveComponents(font);
    if (!resolved && !font.Has(kFontUnusable)) SetFontChangeFlag(FontChange::Forced);
    font.Set(kFontUnusable, !resolved);
  }
}

}  // namespace kerjet
