// Fonts as dictionaries, their copies, and the search by name.
#include "export_guard.h"
#include "faux_handler.h"
#include "font_dict.h"
#include "font_list.h"
#include "kerjet.h"

using namespace kerjet;

namespace {

// Runs `use` with the key's atom if the font is usable and there is such an atom.
template <typename Use>
auto WithKey(KJFontDict* font, const char* name, Use use) {
  return Exported([&] {
    // The name is only looked up, never added: a key without an atom can't be in a dictionary, and
    // queries don't make the atom table grow. The fallback is the zero value of whatever the
    // callback returns, so false or 0.
    const Atom key = FindAtom(name);
    return key && IsFontUsable(font) ? use(key) : decltype(use(key))();
  });
}

// Metrics and glyphs may have been made of the value that a host has changed.
bool Changed(KJFontDict& font) {
  font.Detach();
  return true;
}

}  // namespace

KJBool KJGetVal(KJFontDict* font, const char* name, void* buffer, size_t length) {
  // The buffer is tested first, so a null one gives false without a lookup.
  return buffer && WithKey(font, name, [&](Atom key) { return font->GetVal(key, buffer, length); });
}

size_t KJGetValDataLength(KJFontDict* font, const char* name) {
  return WithKey(font, name, [&](Atom key) {
    // The reference keeps the value alive while its length is read. A key without a value has
    // length 0.
    const Ref<DictVal> value = font->GetDictVal(key);
    return value ? value->GetDataLength() : 0;
  });
}

KJBool KJIsKeyDefed(KJFontDict* font, const char* name) {
  return WithKey(font, name, [&](Atom key) { return font->IsKeyDefined(key); });
}

KJBool KJDefKeyVal(KJFontDict* font, const char* name, const void* value) {
  // WithKey won't do here, since a name that is new to the engine needs an atom made for it. The
  // tests stand before InternString so that a refused call adds no atom, and Changed comes last so
  // that only a successful definition detaches the font.
  return Exported([&] {
    return name && IsFontUsable(font) && font->context &&
           font->DefineRawVal(InternString(name), value) && Changed(*font);
  });
}

KJBool KJUndefKey(KJFontDict* font, const char* name) {
  // The comma drops what ForgetVal returns, so the result is Changed's true once the key has been
  // found and the font is usable.
  return WithKey(font, name, [&](Atom key) { return font->ForgetVal(key), Changed(*font); });
}

KJBool KJShareVal(KJFontDict* font, const char* name, KJFontDict* other) {
  // The font must already hold a value for the key, and it is detached only after the sharing
  // succeeded.
  return WithKey(font, name, [&](Atom key) {
    return other && font->context && font->GetDictVal(key) && font->ShareVal(key, *other) &&
           Changed(*font);
  });
}

KJFontDict* KJShallowCopyFont(KJFontContext* context, KJFontDict* font) {
  return Exported([&]() -> KJFontDict* {
    if (!context || !IsFontUsable(font)) return nullptr;
    // The copy belongs to the given context, which may differ from the font's own. It is unlocked
    // before it is handed out, and the caller deletes it with KJDeleteFont and that same context.
    auto* copy = new KJFontDict(context, *font);
    copy->Unlock();
    return copy;
  });
}

KJFontDict* KJNewFauxFont(KJFontContext* context, KJFontDict* base, FauxHandler* handler) {
  return Exported([&] {
    return context && IsFontUsable(base)
               ? NewFauxFont(context, *base, Ref<FauxHandler>::Share(handler))
               : nullptr;
  });
}

void KJDeleteFont(KJFontContext* context, KJFontDict* font) {
  // A font is deleted only through the context it belongs to. A stale handle or another context
  // makes the call do nothing.
  if (Live(font) && font->context == context) delete font;
}

KJFontDict* KJFindFont(KJFontContext* context, const char* postScriptName, int32_t technology) {
  return Exported(
      [&] { return FindFontByName(context, FindAtom(postScriptName), {Technology(technology)}); });
}
