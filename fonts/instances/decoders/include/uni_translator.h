// Unicode translators turn the codes of one encoding into UCS-2 values, high byte first, without
// any font: by a table, or by a CMap and the reverse of its collection's Unicode CMap.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "atom.h"
#include "cache_block.h"
#include "cmap_obj.h"
#include "code.h"
#include "conversion.h"

namespace kerjet {

struct TranslatedCode {
  Code value;                       // empty when the code has none
  uint32_t used = 1;                // bytes of the text
  bool substituted = false;         // the value is that of an equivalent CID
  bool fromEquivalenceMap = false;  // that CID is of the other direction
};

class KJUniTranslator : public KJCacheBlock {
 public:
  // Translates the first code of a text that isn't empty.
  virtual TranslatedCode TranslateCode(CodeBytes text, bool allowEquivalents) = 0;

  // `flags` are KJTranslateEquivalents, KJTranslateStopAtFirstMiss and KJTranslateStopWhenFull.
  // NoDecoder when a CMap has been withdrawn.
  Conversion Translate(CodeBytes source, std::span<uint8_t> output, uint32_t flags);

  bool shared = false;  // it lives until the engine ends

 protected:
  KJUniTranslator();
  virtual bool IsUsable() const { return true; }
};

// Deletes a translator unless it is shared.
struct DeleteUniTranslator {
  void operator()(KJUniTranslator* translator) const {
    if (!translator->shared) delete translator;
  }
};
using UniTranslatorPtr = std::unique_ptr<KJUniTranslator, DeleteUniTranslator>;

// Null when the CMap or its collection's Unicode CMap is missing. Common CMaps have a shared
// translator.
UniTranslatorPtr NewCMapUnicodeTranslator(CMapObj* cmap);
// Null for a code page without a translator.
UniTranslatorPtr GetSharedUnicodeTranslator(int32_t codePage);

void FreeSharedUnicodeTranslators();

}  // namespace kerjet
