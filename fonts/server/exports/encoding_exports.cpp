// Making, changing and reading encodings.
#include "encoding.h"
#include "export_guard.h"
#include "font_keys.h"
#include "kerjet.h"

using namespace kerjet;

namespace {

// `apply` may throw only before it changes anything.
template <typename Apply>
KJBool Change(KJEncoding* encoding, Apply apply) {
  // The handle must be live before it is asked whether it is predefined, and a predefined encoding
  // is refused because callers share it. False therefore means a stale handle, a predefined
  // encoding, a stopped engine or an exception from the body.
  return Live(encoding) && !encoding->IsPredefined() && Exported([&] {
           // This comes before the edit, so it still sees the encoding as it was, and for
           // KJDeleteEncoding it is the last call on a living object.
           encoding->BeginChange();
           apply();
           return true;
         });
}

// Each getter below passes its results through here, so a caller may give null for what it doesn't
// want.
template <typename T, typename Value>
void Tell(T* out, Value value) {
  if (out) *out = value;
}

}  // namespace

// The result can be read like any other encoding, but the setters and KJDeleteEncoding refuse it.
KJEncoding* KJGetPreDefinedEncoding(int32_t number) {
  return Exported([&] { return GetPredefinedEncoding(number); });
}

KJEncoding* KJNewEncoding(void) {
  // The caller owns the new encoding and gives it back with KJDeleteEncoding.
  return Exported([] { return new KJEncoding; });
}

void KJDeleteEncoding(KJEncoding* encoding) {
  Change(encoding, [&] { delete encoding; });
}

KJBool KJSetType1Encoding(KJEncoding* encoding, const char* const* names, KJBool keepBuiltIn,
                          KJBool matchTrueTypeNames) {
  // With names, exactly kCodeCount pointers are read, one for each code. Null for the whole array
  // leaves the list empty, which KJGetType1Encoding later reports as false.
  return Change(encoding, [&] {
    // The list is built aside because allocation and interning can throw. The encoding is touched
    // only from the move on, which can't fail halfway.
    Vector<Atom> atoms(names ? kCodeCount : 0);
    for (size_t code = 0; code < atoms.size(); ++code) {
      atoms[code] = names[code] ? InternString(names[code]) : atom::kNotdef;
    }
    encoding->glyphNames = std::move(atoms);
    encoding->keepsBuiltIn = keepBuiltIn;
    encoding->matchesTrueTypeNames = matchTrueTypeNames;
  });
}

KJBool KJGetType1Encoding(const KJEncoding* encoding, const char** names, KJBool* keepBuiltIn,
                          KJBool* matchTrueTypeNames) {
  if (!Live(encoding)) return false;
  // The caller's array needs room for the whole list, kCodeCount entries once names were set. With
  // an empty list nothing is written to it, yet both flags are still delivered.
  if (names) {
    for (Atom name : encoding->glyphNames) *names++ = name.c_str();
  }
  Tell(keepBuiltIn, encoding->keepsBuiltIn);
  Tell(matchTrueTypeNames, encoding->matchesTrueTypeNames);
  return !encoding->glyphNames.empty();
}

KJBool KJSetTrueTypeEncoding(KJEncoding* encoding, int32_t platform, int32_t encodingID,
                             int32_t option, int32_t language) {
  return Change(encoding, [&] { encoding->cmap = {platform, encodingID, option, language}; });
}

KJBool KJGetTrueTypeEncoding(const KJEncoding* encoding, int32_t* platform, int32_t* encodingID,
                             int32_t* option, int32_t* language) {
  // The four numbers are delivered even when the result is false, so the return value tells
  // whether they were set.
  if (!Live(encoding)) return false;
  Tell(platform, encoding->cmap.platform);
  Tell(encodingID, encoding->cmap.encodingID);
  Tell(option, encoding->cmap.option);
  Tell(language, encoding->cmap.language);
  return encoding->cmap.IsSet();
}

KJBool KJSetTrueTypeEncodingCodePage(KJEncoding* encoding, int32_t codePage) {
  // Setting kNoCodePage takes the code page away again, as the getter returns false for that
  // value.
  return Change(encoding, [&] { encoding->codePage = codePage; });
}

KJBool KJGetTrueTypeEncodingCodePage(const KJEncoding* encoding, int32_t* codePage) {
  if (!Live(encoding)) return false;
  Tell(codePage, encoding->codePage);
  return encoding->codePage != kNoCodePage;
}

KJBool KJSetCIDEncoding(KJEncoding* encoding, const char* cmapName, KJBool useCMap) {
  return Change(encoding, [&] {
    // Interning can throw, so it precedes the flag. A failure leaves the old name and the old flag
    // together.
    encoding->cmapName = InternString(cmapName);
    encoding->usesCMap = useCMap;
  });
}

KJBool KJGetCIDEncoding(const KJEncoding* encoding, const char** cmapName, KJBool* useCMap) {
  if (!Live(encoding)) return false;
  Tell(cmapName, encoding->cmapName.c_str());
  Tell(useCMap, encoding->usesCMap);
  return bool(encoding->cmapName);
}
