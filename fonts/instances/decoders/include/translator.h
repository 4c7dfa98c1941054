// Translators are the reverse of decoders: they find the code of a target encoding that stands for
// a glyph. By way of glyphs or CIDs they also re-encode whole texts.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "cache_block.h"
#include "cmap_obj.h"
#include "code.h"
#include "conversion.h"
#include "encoding.h"
#include "font_dict.h"
#include "linked_list.h"

namespace kerjet {

// The translation of one glyph or one code: mostly one code, but a ligature may give its letters.
class CodeRun {
 public:
  static constexpr size_t kCapacity = 32;

  CodeRun() = default;
  CodeRun(Code code, bool isEquivalent = false) : equivalent(isEquivalent) { Append(code.Bytes()); }
  explicit CodeRun(CodeBytes bytes) { Append(bytes); }

  explicit operator bool() const { return length_ != 0; }
  CodeBytes Bytes() const { return {bytes_.data(), length_}; }
  // Does nothing when `bytes` don't fit.
  void Append(CodeBytes bytes) {
    if (bytes.size() > kCapacity - length_) return;
    for (uint8_t byte : bytes) bytes_[length_++] = byte;
  }

  bool equivalent = false;  // the code of an equivalent CID, or of a horizontal form

 private:
  std::array<uint8_t, kCapacity> bytes_;
  uint8_t length_ = 0;
};

// A flag beside those of kerjet.h: Unicode text gets letters for the glyphs of their presentation
// forms, though the font shows other glyphs for letters.
constexpr uint32_t kTranslateToLetters = uint32_t{1} << 31;

// All `flags` are those of kerjet.h: KJTranslateEquivalents and its kin. The operations throw
// StatusError: NoTranslator when the font was deleted or this translator doesn't support the
// request, and the errors of GetStringDecoder.
class KJTranslator : public EngineObject, public KJCacheBlock {
 public:
  ~KJTranslator() override;

  // A null encoding is KJEncodingPlatform.
  virtual Conversion Translate(CodeBytes source, const KJEncoding* encoding,
                               std::span<uint8_t> output, uint32_t flags) = 0;
  // Empty when the glyph has no code.
  virtual CodeRun TranslateGlyph(uint32_t glyph, uint32_t flags);

  // A null font stands for all fonts.
  virtual void Invalidate(const KJFontDict*) noexcept {}
  virtual void ForgetFont(const KJFontDict&) noexcept {}

  ListLinks<KJTranslator> listLinks;  // of the list of all translators

 protected:
  KJTranslator();
};

// A translator from Unicode or from CIDs, which needs no font.
class FontlessTranslator : public KJTranslator {
 public:
  // Equivalents are allowed. Empty when the value has no code.
  virtual Code CodeOfUnicode(char16_t value) = 0;
};

// Keeps its own copy of the encoding; null is KJEncodingPlatform. `option` is that of the decoder,
// and also keeps CMaps out of a CJK font's translation. Throws as GetStringDecoder, also when the
// font's codes can't be reversed.
std::unique_ptr<KJTranslator> NewTranslator(KJFontDict& font, const KJEncoding* target,
                                            bool option = false);

// Makes a translator from the codes of any CMap, or from UCS-2, to those of `cmap`. Null when
// `cmap` is null.
std::unique_ptr<FontlessTranslator> NewCIDTranslator(CMapObj* cmap);

// The engine's own translator into a code page, or null.
FontlessTranslator* GetSharedCIDTranslator(int32_t codePage);

// The translators of the font (null: of all fonts) are set up anew before their next use.
void InvalidateTranslatorsForFont(const KJFontDict* font) noexcept;
void ForgetFontInTranslators(const KJFontDict& font) noexcept;
void DeleteAllTranslators() noexcept;

}  // namespace kerjet
