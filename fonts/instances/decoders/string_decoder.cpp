// The list of all decoders, and the deletion of those whose font or encoding changes.
#include "string_decoder.h"

#include "blank_glyphs.h"
#include "cmap_choice.h"
#include "engine_observer.h"
#include "font_decoder.h"
#include "translator.h"
#include "uni_translator.h"
#include "unicode2_filler.h"

namespace kerjet {
namespace {

constexpr int kPurgeWeight = 5;

constinit LinkedList<StringDecoder, &StringDecoder::listLinks> decoders;

template <typename Predicate>
void DeleteDecoders(Predicate isDoomed) {
  for (StringDecoder& decoder : decoders) {
    if (isDoomed(decoder)) delete &decoder;
  }
}

StringDecoder* FindStringDecoder(const DecoderKey& key) {
  StringDecoder* cached = key.font->cachedDecoder.Get();
  if (cached && cached->Key() == key) return cached;
  for (StringDecoder& decoder : decoders) {
    if (decoder.Key() == key) return &decoder;
  }
  return nullptr;
}

StringDecoder* MakeStringDecoder(const DecoderKey& key, const KJEncoding& encoding) {
  if (encoding.IsUTF16()) return NewUniStringDecoder(key, encoding);
  if (IsUnicodeText(encoding)) return NewUcs2StringDecoder(key, encoding);
  return NewByteStringDecoder(key, encoding);
}

class DecoderObserver final : public EngineObserver {
  void FontDying(KJFontDict& font) noexcept override { ForgetFontInTranslators(font); }
  void DetachFont(KJFontDict& font) noexcept override {
    DeleteDecoders([&](StringDecoder& decoder) { return decoder.Key().font == &font; });
    InvalidateTranslatorsForFont(&font);
  }
  void EncodingChanging(const KJEncoding& encoding) noexcept override {
    DeleteDecoders(
        [&](StringDecoder& decoder) { return decoder.Key().encodingStamp == encoding.stamp; });
  }
  // A CJK font's decoder may have been set up without a CMap that exists by now.
  void FontSetChanged(KJFontContext&) override {
    DeleteDecoders([](StringDecoder& decoder) {
      return decoder.LockCount() == 0 &&
             (decoder.UsesCMap() || IsCJKScript(decoder.Key().font->script));
    });
    InvalidateTranslatorsForFont(nullptr);
  }
  void ReleaseIdleMemory() noexcept override { FreeCIDEquivalenceMaps(); }
};

constinit DecoderObserver observer;

}  // namespace

StringDecoder::StringDecoder(const DecoderKey& key, const KJEncoding& encoding)
    : KJCacheBlock(OnPurge::Delete, kPurgeWeight),
      key_(key),
      encodingCodePage_(GetEncodingCodePage(encoding, key.font)),
      fontCodePage_(GetEncodingCodePage(*GetPredefinedEncoding(KJEncodingPlatform), key.font)),
      notdefGlyph_(key.font->GetInt(key::notdefglyphid).value_or(0)) {
  decoders.PushFront(this);
}

StringDecoder::~StringDecoder() { decoders.Remove(this); }

Locked<StringDecoder> GetStringDecoder(KJFontDict& font, const KJEncoding* encoding, bool vertical,
                                       bool option) {
  Ref<RearrangedCodes> program;
  if (!encoding && font.technology() == Technology::Rearranged) {
    program = font.Get<RearrangedCodes>(key::kj_rearrangedprogram);
    if (program) encoding = program->FirstEncoding();
  }
  if (!encoding) encoding = GetPredefinedEncoding(KJEncodingPlatform);

  const DecoderKey key = {&font, encoding->stamp, vertical, option};
  Locked<StringDecoder> decoder(FindStringDecoder(key));
  if (!decoder) {
    const Locked<KJFontDict> lock(&font);
    decoder = Locked<StringDecoder>::Adopt(MakeStringDecoder(key, *encoding));
  }
  font.cachedDecoder.Set(decoder.get());
  return decoder;
}

Status GetGlyphIDs(KJFontDict& font, CodeBytes text, const KJEncoding* encoding, bool vertical,
                   std::span<KJGlyphEntry> entries, size_t& count) {
  // Also overwrites `spare`, where layout or glyph maps may have left data of the entry's former
  // glyph.
  const auto put = [&](size_t at, uint32_t glyph, Blank blank) {
    entries[at].glyph = glyph;
    entries[at].spare = BlankGlyphMark(blank, glyph);
  };
  const Locked<StringDecoder> decoder = GetStringDecoder(font, encoding, vertical);
  if (const GlyphTable* table = decoder->CodeTable()) {
    count = text.size();
    if (count > entries.size()) return Status::TooSmall;
    for (size_t i = 0; i < count; ++i)
      put(i, (*table)[text[i]], decoder->HidesByte(text[i]) ? Blank::Hidden : Blank::None);
    return Status::Ok;
  }

  const bool skipsZeros =
      encoding && IsIdentityEncoding(*encoding) && font.technology() != Technology::CID;
  size_t found = 0;
  while (!text.empty()) {
    if (skipsZeros && Code::Head(text) == Code::TwoBytes(0)) {
      text = text.subspan(2);
      continue;
    }
    const Decoded decoded = decoder->Decode(text);
    if (found < entries.size()) put(found, decoded.glyph, decoded.blank);
    ++found;
    text = text.subspan(decoded.used);
  }
  count = found;
  return count > entries.size() ? Status::TooSmall : Status::Ok;
}

Boundaries GetCodeBoundaries(KJFontDict& font, CodeBytes text, const KJEncoding& encoding,
                             bool firstOnly, std::span<int32_t> offsets) {
  if (text.empty()) return {};
  const Locked<StringDecoder> decoder = GetStringDecoder(font, &encoding);
  const auto collect = [&](auto lengthOf) {
    return CollectBoundaries(text.size(), firstOnly, offsets, [&](size_t offset) {
      return offset + lengthOf(text.subspan(offset));
    });
  };
  if (decoder->CodeTable()) return collect([](CodeBytes) { return 1; });
  // Where a CMap cuts the text, there is no need to look for glyphs.
  CMapObj* cmap = encoding.usesCMap && !IsIdentityEncoding(encoding)
                      ? FindCMapObj(encoding.cmapName, font.context)
                      : nullptr;
  if (cmap) return collect([&](CodeBytes rest) { return cmap->MapCode(rest).length; });
  return collect([&](CodeBytes rest) { return decoder->Decode(rest).used; });
}

void StartDecoders() {
  SetCharacterMapValueMakers();
  SetUnicode2Filler(FillUnicode2Map);
  AddObserver(observer);
}

void DeleteDecodersAndTranslators() {
  // Decoders own translators.
  DeleteDecoders([](StringDecoder&) { return true; });
  DeleteAllTranslators();
  FreeSharedUnicodeTranslators();
  FreeCIDEquivalenceMaps();
}

}  // namespace kerjet
