/*
 * Turns the codes of a font's text into UTF-16 units. Translate walks through the text and calls
 * the virtual TranslateCode for one code at a time. One translator reads a table by byte; the
 * other maps through a CMap, first by its character set and then by the CID that a Unicode CMap of
 * the same collection gives a character. Translators for the listed CMaps, and those that work by
 * table, live in engine-local slots and are handed out as shared. Those for other CMaps are made
 * anew for each caller.
 */
#include "uni_translator.h"

#include <algorithm>

#include "character_properties.h"
#include "cjk_codes.h"
#include "cmap_choice.h"
#include "revcmap.h"
#include "system_converter.h"
#include "transcoder.h"

namespace kerjet {
namespace {

constexpr int kPurgeWeight = 5;

class KJSimpleUniTranslator final : public KJUniTranslator {
 public:
  // A null `table` stands for the symbol encoding.
  explicit KJSimpleUniTranslator(const UnicodeTable* table) : table_(table) {}

  // Reads text[0] unchecked, so the text must not be empty. Translate ensures this by calling only
  // while bytes are left.
  TranslatedCode TranslateCode(CodeBytes text, bool) override {
    return {Code::TwoBytes(table_ ? (*table_)[text[0]] : kSymbolArea + text[0])};
  }

 private:
  const UnicodeTable* table_;
};

class KJCMapUniTranslator final : public KJUniTranslator {
 public:
  KJCMapUniTranslator(CMapObj& source, CMapObj& unicode)
      : source_(source),
        unicode_(unicode),
        codePage_(source.HasUnicodeCodes() ? codepage::kUnicode
                                           : CodePageOfCMap(source.Name().view())),
        systemToUnicode_(SystemCharacterSetOfCMap(source.Name().view()), "UTF-16BE") {}

  TranslatedCode TranslateCode(CodeBytes text, bool allowEquivalents) override {
    // Plain ASCII is answered before the lock is taken, since it needs neither of the maps that
    // are made on demand.
    if (text[0] >= ' ' && text[0] <= '~' && source_.KeepsASCII(text[0]))
      return {Code::TwoBytes(text[0])};
    // toUnicode_ and values_ are filled below on first use and dropped by Purge, so the block
    // stays locked while they are in use.
    const Locked<KJUniTranslator> lock(this);
    // The status is ignored: while toUnicode_ is empty, ByCharacterSet uses the system converter
    // instead.
    if (codePage_ && !toUnicode_) GetTranscoder(*codePage_, codepage::kUnicode, toUnicode_);
    const MappedCode mapped = source_.MapCode(text);
    const CodeBytes code = text.first(mapped.length);
    const Code value = ByCharacterSet(code);
    // A private-use value isn't accepted yet, because the CID may lead to a real character.
    if (value && !IsPrivateUse(value.Value())) return {value, mapped.length};
    if (!values_) values_ = NewRevcmapCMap(unicode_, /*keepDuplicates=*/true);
    const ReverseCode found =
        mapped.HasCID() ? values_->GetCode(mapped.CID(), allowEquivalents) : ReverseCode();
    // The private-use value yields to an exact match by CID, but wins over a substituted one or
    // none.
    if (value && (!found.code || found.substituted)) return {value, mapped.length};
    if (!found.code && allowEquivalents && mapped.HasCID())
      return {CharacterOfCID(unicode_.Ordering(), mapped.CID()), mapped.length, true};
    // Without a match, the code here is empty, but the length still lets Translate step over it.
    return {found.code, mapped.length, found.substituted, found.fromEquivalenceMap};
  }

  bool Purge() override {
    toUnicode_ = Transcoder();  // so that its maps can be purged, too
    // The result tells whether a reverse map was freed; dropping the transcoder alone doesn't
    // count.
    return std::exchange(values_, nullptr) != nullptr;
  }

 private:
  bool IsUsable() const override {
    return !source_.IsHidden() && source_.IsAvailable() && !unicode_.IsHidden();
  }

  // Characters may share a CID or have none, so a known character set is preferred to them.
  Code ByCharacterSet(CodeBytes code) const {
    if (toUnicode_) return toUnicode_.TranscodeCharacter(code);
    // Room for a single UTF-16 unit.
    uint8_t value[2];
    return Code::Head({value, systemToUnicode_.Convert(code, value)});
  }

  CMapObj& source_;
  CMapObj& unicode_;
  const std::optional<int32_t> codePage_;
  Transcoder toUnicode_;
  const SystemConverter systemToUnicode_;
  std::unique_ptr<Revcmap> values_;
};

struct SharedCMap {
  std::string_view name;
  // Places left out are 0, which is why GetSharedUnicodeTranslator rules out code page 0 before it
  // searches them.
  int32_t codePages[2];
};

constexpr SharedCMap kSharedCMaps[] = {
    {"ETen-B5-H", {codepage::kBig5}},
    {"B5pc-H", {codepage::kMacTraditionalChinese}},
    {"GBK-EUC-H", {codepage::kGBK}},
    {"GBpc-EUC-H", {codepage::kMacSimplifiedChinese}},
    {"90pv-RKSJ-H", {codepage::kMacJapanese}},
    {"90ms-RKSJ-H", {codepage::kShiftJIS}},
    {"90ms-RKSJ-V", {}},
    {"KSCpc-EUC-H", {codepage::kMacKorean}},
    {"KSCms-UHC-H", {codepage::kKorean}},
};

struct SharedTranslators {
  HashMap<const CMapObj*, std::unique_ptr<KJUniTranslator>> byCMap;
  // The null key holds the translator of the symbol encoding.
  HashMap<const UnicodeTable*, std::unique_ptr<KJUniTranslator>> byTable;
};
constinit EngineLocal<SharedTranslators> sharedTranslators;

// Makes the translator of a slot on first use.
template <typename Make>
UniTranslatorPtr Share(std::unique_ptr<KJUniTranslator>& slot, Make make) {
  if (!slot) slot.reset(make());
  // The slot goes on owning the translator, so the mark is needed to set it apart from one that
  // belongs to its caller.
  slot->shared = true;
  return UniTranslatorPtr(slot.get());
}

}  // namespace

KJUniTranslator::KJUniTranslator() : KJCacheBlock(OnPurge::Keep, kPurgeWeight) {}

Conversion KJUniTranslator::Translate(CodeBytes source, std::span<uint8_t> output, uint32_t flags) {
  if (!IsUsable()) return {Status::NoDecoder};
  ConversionOutput out(output);
  for (size_t offset = 0; offset < source.size();) {
    // With offset > 0, the first code is tried even if the output has no room. Output that the
    // last code fills exactly isn't reported as too small, since the loop ends before this test.
    if ((flags & KJTranslateStopWhenFull) && offset > 0 && out.IsFull()) {
      return out.ResultWith(Status::TooSmall);
    }
    const TranslatedCode code =
        TranslateCode(source.subspan(offset), flags & KJTranslateEquivalents);
    // Advanced before the test for a miss, so that a code without a value is skipped and not read
    // again.
    offset += code.used;
    if (!code.value) {
      out.NoteUntranslated();
      if (flags & KJTranslateStopAtFirstMiss) break;
      continue;
    }
    out.Put(code.value.Bytes(), offset);
    if (code.substituted) out.NoteEquivalent();
  }
  return out.Result();
}

UniTranslatorPtr NewCMapUnicodeTranslator(CMapObj* source) {
  CMapObj* unicode = source ? FindUnicodeCMapOfCollection(*source) : nullptr;
  if (!unicode) return nullptr;
  const auto make = [&] { return MakeUnlocked<KJCMapUniTranslator>(*source, *unicode).release(); };
  // Sharing is decided by name, but the slot is chosen by object: two CMaps of one name get a
  // translator each.
  const bool isShared = std::ranges::count(kSharedCMaps, source->Name().view(), &SharedCMap::name);
  return isShared ? Share(sharedTranslators->byCMap[source], make) : UniTranslatorPtr(make());
}

UniTranslatorPtr GetSharedUnicodeTranslator(int32_t codePage) {
  for (const SharedCMap& cmap : kSharedCMaps) {
    if (codePage != 0 && std::ranges::count(cmap.codePages, codePage)) {
      return NewCMapUnicodeTranslator(FindCMapObj(cmap.name));
    }
  }
  const UnicodeTable* table = GetCodePageUnicodeTable(codePage);
  if (!table && !IsSymbolCodePage(codePage)) return nullptr;
  return Share(sharedTranslators->byTable[table],
               [&] { return MakeUnlocked<KJSimpleUniTranslator>(table).release(); });
}

void FreeSharedUnicodeTranslators() { sharedTranslators.Reset(); }

}  // namespace kerjet
