// Contexts, their folders, and the search by a PostScript name with suffixes.
#include <algorithm>

#include "cmap_obj.h"
#include "export_guard.h"
#include "font_database.h"
#include "kerjet.h"
#include "postscript_names.h"

using namespace kerjet;

KJFontContext* KJCreateFontContext(void) { return Exported(NewLocalDirFontContext); }
KJFontContext* KJCreateInternetFontContext(void) { return Exported(NewInternetFontContext); }

void KJDeleteFontContext(KJFontContext* context) {
  if (Live(context)) DeleteFontContext(*context);
}

void KJDeleteInternetFontContext(KJFontContext* context) { KJDeleteFontContext(context); }

int32_t KJGetContextType(KJFontContext* context) {
  // A context that isn't live is reported as the system's.
  return Live(context) ? context->type : KJContextSystem;
}

// The engine makes no network access.
void KJAddFontsInInternetDirectory(void) {}

KJBool KJAddFontsAndConfig(KJFontContext* context, int32_t depth, uint32_t flags,
                           const char* const* folders, const char* cachePath) {
  context = ContextOrSystem(context);
  // The order matters: `folders` is tested before its first entry is read. Only that entry is
  // used; further ones are ignored.
  return context && folders && folders[0] && Exported([&] {
           AddFolderToContext(*context, folders[0], cachePath, depth, flags);
           return true;
         });
}

void KJAddFontsInCurDirectory(KJFontContext* context, int32_t depth, uint32_t flags) {
  const char* const current = ".";
  // A null context does nothing here, whereas KJAddFontsAndConfig would pass it to
  // ContextOrSystem. The address of `current` serves as a list of one, which needs no end mark as
  // only the first entry is read.
  if (context) KJAddFontsAndConfig(context, depth, flags, &current, nullptr);
}

int32_t KJGetFontSetSeed(KJFontContext* context, int32_t depth, uint32_t flags) {
  context = ContextOrSystem(context);
  if (!Live(context)) return 0;
  // Has to come before the seed is read, so that changes found now show in the answer.
  Exported([&] { CheckFontSetChanges(*context, depth, flags); });
  return FontSetSeed(*context);
}

KJFontDict* KJFindFontPS(KJFontContext* context, const char* name, int32_t technology,
                         const char** cmapName, int32_t* cmapValue, KJFixed* designVector,
                         int32_t* designCount, KJBool excludeStandIns) {
  PSNameMatch match = Exported([&] {
    const FontFilter filter = {Technology(technology), KJScriptAny, excludeStandIns != 0};
    return name ? FindFontByPSName(context, name, filter) : PSNameMatch();
  });
  // `designCount` comes in as the room in `designVector`; without either pointer there is none.
  const int32_t room = designVector && designCount ? *designCount : 0;
  // A design that doesn't fit drops the whole match: with 4 values and room for 2, the host gets
  // no font, not a truncated design. This also keeps the copy below from touching a null
  // `designVector`, as the count is then 0.
  if (match.designCount && int32_t(match.designCount) > room) match = {};
  std::copy_n(match.design.begin(), match.designCount, designVector);
  if (designCount) *designCount = match.designCount;
  if (cmapName) *cmapName = match.cmapName.c_str();
  if (cmapValue) {
    *cmapValue = Exported([&] {
      // The value is 1 for a vertical CMap, and 0 for a horizontal one or when the name has none.
      CMapObj* cmap = match.cmapName ? FindCMapObj(match.cmapName) : nullptr;
      return cmap && cmap->IsVertical();
    });
  }
  return match.font;
}
