// The exports that search for substitutes, and those that set how.
#include "export_guard.h"
#include "kerjet.h"
#include "roman_faux_handler.h"
#include "shadow_font_table.h"

using namespace kerjet;

namespace {

// Runs `use` with the table if the engine is started.
template <typename Use>
auto WithTable(Use use) {
  // Without a table the answer is a value-initialized result of the type that `use` returns: null
  // for a font, zeros for a plain structure. The operand of decltype isn't evaluated, so the null
  // table is never dereferenced there.
  return Exported([&] {
    ShadowFontTable* table = ShadowFontTable::Get();
    return table ? use(*table) : decltype(use(*table))();
  });
}

}  // namespace

KJFontDict* KJFindOrFauxFont(KJFontContext* context, const char* name, const KJFontPolicy* policy,
                             KJSearchParam* searchParam, KJFindOrFauxFontResult* result) {
  // The search fills a local result that starts out zeroed. The caller may therefore pass null,
  // and gets zeros rather than old contents when the engine isn't started.
  KJFindOrFauxFontResult found{};
  KJFontDict* font = WithTable([&](ShadowFontTable& table) {
    return FindOrFauxFontFor(table, context, name ? name : "", policy, searchParam, found);
  });
  if (result) *result = found;
  return font;
}

int32_t KJGetFindOrFauxFontStatus(KJFontDict* font) {
  // A font that is gone has a status of its own, kjFontGone, since there is no dictionary left to
  // read one from.
  return Live(font) ? int32_t(font->findOrFauxStatus) : kjFontGone;
}

KJFontDict* KJGetShadowFont(KJFontDict* font) {
  return WithTable([&](ShadowFontTable& table) {
    return IsFontUsable(font) ? table.FindShadow(*font) : nullptr;
  });
}

int32_t KJGetFontScriptAndEncodingFromPSFontName(KJFontContext* context, const char* name,
                                                 int32_t technology, int32_t* script,
                                                 const char** cmapName) {
  const NameScript told = WithTable([&](ShadowFontTable&) {
    return ScriptOfPSName(context, name ? name : "", Technology(technology));
  });
  if (script) *script = told.script;
  // When isOfFont is set, the caller's pointer keeps what it held before the call.
  if (cmapName && !told.isOfFont) *cmapName = told.cmapName.c_str();
  return told.script;
}

void KJSetFontPolicy(KJFontDict* font, const KJFontPolicy* policy) {
  // A font without a context is passed over without a report.
  if (Live(font) && font->context) Exported([&] { font->SetPolicy(policy); });
}

const KJFontPolicy* KJGetFontPolicy(KJFontDict* font) {
  return Live(font) ? font->GetPolicy(false) : nullptr;
}

void KJSetSearchParam(KJFontDict* font, const KJSearchParam* searchParam) {
  if (Live(font) && font->context) font->SetSearchParam(searchParam);
}

const KJSearchParam* KJGetSearchParam(KJFontDict* font) {
  return Live(font) ? font->GetSearchParam(false) : nullptr;
}

void KJSetSystemDefaultFonts(const KJSystemDefaultFonts* defaults) {
  ShadowFontTable* table = ShadowFontTable::Get();
  if (!table || !defaults || !defaults->fonts || !defaults->scripts ||
      defaults->lastIndex >= KJScriptCount) {
    return;
  }
  // The last index is inclusive: 0 sets one pair and 2 sets three, while a negative one sets none.
  // The check above keeps it below KJScriptCount, and both arrays must reach that far.
  for (int32_t i = 0; i <= defaults->lastIndex; ++i)
    table->SetDefaultFont(defaults->scripts[i], defaults->fonts[i]);
}

KJFontDict* KJGetSystemDefaultFont(int32_t script) {
  return WithTable([&](ShadowFontTable& table) {
    // KJScriptAny is answered with the default of the Roman script.
    return table.known.defaults.Get(script == KJScriptAny ? KJScriptRoman : script);
  });
}

// The null test has to come first, because CopyPanose reads through the pointer.
KJBool KJVerifyPanose(const uint8_t* panose) { return panose && IsValidPanose(CopyPanose(panose)); }

KJBool KJSetPanoseMatchingPolicy(const KJPanoseMatchingPolicy* policy) {
  ShadowFontTable* table = ShadowFontTable::Get();
  if (!table || !policy) return false;
  table->known.matcher.SetPolicy(*policy);
  return true;
}

KJBool KJGetPanoseMatchingPolicy(KJPanoseMatchingPolicy* policy) {
  const ShadowFontTable* table = ShadowFontTable::Get();
  // On false the caller's policy is left untouched.
  if (!table || !policy) return false;
  *policy = table->known.matcher.Policy();
  return true;
}

KJBool KJRomanFauxFontAddWidths(KJFontDict* font, const int16_t* widths, int32_t count,
                                const KJEncoding* encoding) {
  return Exported([&] {
    FauxHandler* handler = IsFontUsable(font) ? font->GetFauxHandler<FauxHandler>() : nullptr;
    // The cast gives null for a null handler and for one that isn't Roman, and the widths are then
    // dropped. The answer tells only whether the font has a faux handler, so it can be true with
    // no width added.
    if (auto* roman = dynamic_cast<RomanFauxHandler*>(handler)) {
      roman->AddWidths({widths, count, encoding});
    }
    return handler != nullptr;
  });
}
