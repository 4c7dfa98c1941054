/*
 * Gives Macintosh CJK characters that Unicode writes as sequences a single value each. For every
 * sequence in a code page's transcoding maps, the value comes from the Unicode translator of the
 * matching CMap or, failing that, from the private-use value of the CID. The sequence then leads
 * to that value in the primary map.
 */
#include "unicode2_filler.h"

#include "cjk_codes.h"
#include "cmap_obj.h"
#include "code_pages.h"
#include "trans_map_cache.h"
#include "uni_translator.h"
#include "unicode_library.h"

namespace kerjet {
namespace {

constexpr size_t kMaxUnits = 32;

// An exception ends the work on this encoding only: entries already added stay, and
// FillUnicode2Map goes on with the next one.
void AddEncoding(int32_t codePage, std::string_view cmapName, bool byCMapOnly, TransMap& primary,
                 TransMap& deprecated) try {
  CMapObj* cmap = FindCMapObj(cmapName);
  if (!cmap) return;
  const UniTranslatorPtr translator = byCMapOnly ? nullptr : NewCMapUnicodeTranslator(cmap);
  if (!translator && !byCMapOnly) return;

  const Locked<TransMapCache> cache = GetTransMapCache(codePage);
  const TransMapCache::Maps& maps = cache->Use();
  for (const auto& [code, units] : maps.primary.Sequences()) {
    Code value = translator ? translator->TranslateCode(code.Bytes(), true).value : Code();
    if (!value) {
      const char16_t privateUse =
          PrivateUseOfCID(CodePageToScript(codePage), cmap->MapCode(code.Bytes()).CID());
      if (!privateUse) continue;
      value = Code::TwoBytes(privateUse);
      TransMap::UnitBuffer buffer;
      // What the deprecated map gave for this code must lead to the new value as well.
      const Units old = maps.deprecated.ToUnicode(code, true, buffer);
      if (!old.empty()) deprecated.Add(old, value);
    }
    if (units.size() > kMaxUnits) continue;
    // A value outside the private-use area also maps to itself.
    const char16_t unit = value.Value();
    if (unit < 0xF000 || unit > 0xF8FF) primary.Add({&unit, 1}, value);
    primary.Add(units, value);
  }
} catch (const KJUException&) {
}

}  // namespace

void FillUnicode2Map(TransMap& primary, TransMap& deprecated) {
  AddEncoding(codepage::kMacJapanese, "90pv-RKSJ-H", false, primary, deprecated);
  AddEncoding(codepage::kMacKorean, "KSCpc-EUC-H", true, primary, deprecated);
  AddEncoding(codepage::kMacTraditionalChinese, "B5pc-H", true, primary, deprecated);
}

}  // namespace kerjet
