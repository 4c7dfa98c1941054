// The list of all translators, and the translators that need no font.
#include "translator.h"

#include <algorithm>

#include "cjk_codes.h"
#include "cmap_choice.h"
#include "revcmap.h"
#include "translation_loop.h"

namespace kerjet {
namespace {

constexpr int kPurgeWeight = 2;

constinit LinkedList<KJTranslator, &KJTranslator::listLinks> translators;
constinit EngineLocal<HashMap<int32_t, std::unique_ptr<FontlessTranslator>>> sharedByCodePage;

class KJCIDTranslator final : public FontlessTranslator {
 public:
  explicit KJCIDTranslator(CMapObj& target) : target_(target) {}

  Conversion Translate(CodeBytes source, const KJEncoding* encoding, std::span<uint8_t> output,
                       uint32_t flags) override {
    if (!encoding) return {Status::Refused};
    const bool isUnicode = IsUnicodeText(*encoding);
    CMapObj* cmap = isUnicode ? FindUnicodeCMapOfCollection(target_)
                              : FindCMapObj(encoding->cmapName, target_.Context());
    if (!cmap) return {Status::Refused};

    bool allMapped = true;
    Conversion result =
        TranslateEach(source, output, flags, [&](CodeBytes rest) -> TranslationStep {
          if (!allMapped) return {{}, rest.size()};
          const bool swap = isUnicode && ByteOrderOf(*encoding) == ByteOrder::LowFirst;
          const Code swapped = swap ? Code::Head(rest).Swapped() : Code();
          const MappedCode mapped = cmap->MapCode(swap ? swapped.Bytes() : rest);
          // A Unicode value that the collection lacks is only untranslatable; any other code is
          // wrong.
          allMapped = mapped.HasCID() || isUnicode;
          return {RunOf(mapped, flags & KJTranslateEquivalents), isUnicode ? 2 : mapped.length};
        });
    if (!allMapped) result.status = Status::Refused;
    return result;
  }

  Code CodeOfUnicode(char16_t value) override {
    CMapObj* cmap = FindUnicodeCMapOfCollection(target_);
    return cmap ? CodeOf(cmap->MapCode(Code::TwoBytes(value).Bytes()), true).code : Code();
  }

  bool Purge() override { return std::exchange(codes_, nullptr) != nullptr; }

 private:
  // Prefers a one- or two-byte code of the CID, then its long code, then the code of an equivalent
  // CID.
  CodeRun RunOf(const MappedCode& mapped, bool allowEquivalents) {
    const ReverseCode found = CodeOf(mapped, allowEquivalents);
    const bool mayBeLong = mapped.HasCID() && (!found.code || found.substituted);
    const LongCode code = mayBeLong ? target_.LongCodeOf(mapped.CID()) : LongCode();
    if (!code) return {found.code, found.substituted};
    uint8_t bytes[sizeof code.value];
    for (size_t i = 0; i < code.length; ++i)
      bytes[i] = code.value >> 8 * (code.length - 1 - i) & 0xFF;
    return CodeRun(CodeBytes(bytes, code.length));
  }
  ReverseCode CodeOf(const MappedCode& mapped, bool allowEquivalents) {
    if (!mapped.HasCID()) return {};
    const Locked<KJTranslator> lock(this);
    if (!codes_) codes_ = NewRevcmapCMap(target_);
    return codes_->GetCode(mapped.CID(), allowEquivalents);
  }

  CMapObj& target_;
  std::unique_ptr<Revcmap> codes_;
};

// Translates UCS-2 into a single-byte code page or, without a table, into the symbol encoding.
class KJSimpleFromUniTranslator final : public FontlessTranslator {
 public:
  KJSimpleFromUniTranslator(const UnicodeTable* table, int32_t codePage)
      : codes_(table ? NewRevcmapUniMap(*table, codePage) : nullptr) {}

  Conversion Translate(CodeBytes source, const KJEncoding* encoding, std::span<uint8_t> output,
                       uint32_t flags) override {
    if (!encoding || !IsUnicodeText(*encoding) || encoding->IsUTF16())
      return {Status::NoTranslator};
    return TranslateEach(source, output, flags, [&](CodeBytes rest) -> TranslationStep {
      return {rest.size() < 2 ? Code() : CodeOfUnicode(UnitAt(rest, 0, ByteOrderOf(*encoding))), 2};
    });
  }

  Code CodeOfUnicode(char16_t value) override {
    return codes_ ? codes_->GetCode(value).code : Code::OneByte(value - kSymbolArea);
  }

 private:
  std::unique_ptr<Revcmap> codes_;
};

std::unique_ptr<FontlessTranslator> NewCodePageTranslator(int32_t codePage) {
  if (IsCJKScript(CodePageToScript(codePage))) {
    CMapObj* cmap = FindDefaultCMap(codePage);
    return cmap ? MakeUnlocked<KJCIDTranslator>(*cmap) : nullptr;
  }
  const UnicodeTable* table = GetCodePageUnicodeTable(codePage);
  if (!table && !IsSymbolCodePage(codePage)) return nullptr;
  return MakeUnlocked<KJSimpleFromUniTranslator>(table, codePage);
}

}  // namespace

KJTranslator::KJTranslator() : KJCacheBlock(OnPurge::Keep, kPurgeWeight) {
  translators.PushFront(this);
}

KJTranslator::~KJTranslator() { translators.Remove(this); }

CodeRun KJTranslator::TranslateGlyph(uint32_t, uint32_t) {
  throw StatusError(Status::NoTranslator);
}

std::unique_ptr<FontlessTranslator> NewCIDTranslator(CMapObj* cmap) {
  return cmap ? MakeUnlocked<KJCIDTranslator>(*cmap) : nullptr;
}

FontlessTranslator* GetSharedCIDTranslator(int32_t codePage) {
  std::unique_ptr<FontlessTranslator>& slot = (*sharedByCodePage)[codePage];
  if (!slot) slot = NewCodePageTranslator(codePage);
  return slot.get();
}

void InvalidateTranslatorsForFont(const KJFontDict* font) noexcept {
  for (KJTranslator& translator : translators) translator.Invalidate(font);
}

void ForgetFontInTranslators(const KJFontDict& font) noexcept {
  for (KJTranslator& translator : translators) translator.ForgetFont(font);
}

void DeleteAllTranslators() noexcept {
  sharedByCodePage.Reset();
  while (KJTranslator* translator = translators.Tail()) delete translator;
}

}  // namespace kerjet
