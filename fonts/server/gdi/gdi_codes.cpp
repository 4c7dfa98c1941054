/*
 * Maps glyphs to the UTF-16 characters that the system's text output takes. Each font gets one
 * GDICodes object, kept in a table under the font's address, so Forget has to run before that
 * address can serve another font. A lookup goes straight to Unicode where the font's translator
 * allows it, and otherwise through a code of one or two bytes.
 */
#include "gdi_codes.h"

#include "font_queries.h"

namespace kerjet {
namespace {

constexpr uint16_t kFirstSymbolCharacter = 0xF000;

constinit EngineLocal<HashMap<const KJFontDict*, Ref<GDICodes>>> codesOfFonts;

// Macintosh fonts keep their vertical forms in these rows of Shift-JIS; the system doesn't.
bool IsVerticalFormRow(uint8_t lead) { return lead >= 0xEB && lead <= 0xED; }

}  // namespace

std::optional<KJLogFont> LogFontOf(KJFontDict& font) {
  if (font.fontRecord.logFont || !font.fauxHandler) return font.fontRecord.logFont;
  const KJFontDict* base = font.GetFauxBaseFont();
  return base ? base->fontRecord.logFont : std::nullopt;
}

Ref<GDICodes> GDICodes::Of(KJFontDict& font) {
  if (const auto known = codesOfFonts->find(&font); known != codesOfFonts->end()) {
    return known->second;
  }
  return codesOfFonts->emplace(&font, MakeRef<GDICodes>(font)).first->second;
}

void GDICodes::Forget(const KJFontDict& font) noexcept {
  // IfMade avoids creating the table just to erase from it.
  if (auto* table = codesOfFonts.IfMade()) table->erase(&font);
}

void GDICodes::ForgetAll() noexcept { codesOfFonts.Reset(); }

// The translator's encoding depends on isSymbolic_, which is therefore settled first. A system
// face is not asked for its character set and counts as not symbolic.
GDICodes::GDICodes(KJFontDict& font)
    : isSymbolic_(font.technology() != Technology::System && UsesSymbolCharSet(font)),
      isJapanese_(font.script == KJScriptJapanese),
      charSet_(CharSetOfScript(font.script)) {
  if (font.technology() == Technology::System) return;
  translator_ = NewTranslator(font, GetPredefinedEncoding(isSymbolic_ ? KJEncodingPlatformBuiltin
                                                                      : KJEncodingUTF16BigEndian));
}

std::optional<uint16_t> GDICodes::GlyphToGDICode(uint32_t glyph) {
  if (translator_ && !isSymbolic_) return GlyphToUnicodeCode(glyph);
  const Code code = GlyphToCodePageCode(glyph);
  if (!code) return std::nullopt;
  // One-byte codes of a symbolic font are moved up to the symbol range: 0x41 becomes 0xF041.
  // Two-byte codes go through the code page below.
  if (isSymbolic_ && code.Bytes().size() == 1) return kFirstSymbolCharacter | code.Value();
  if (!codePage_) codePage_.emplace(charSet_);
  const Code character = codePage_->ToUnicode(code);
  return character ? std::optional<uint16_t>(character.Value()) : std::nullopt;
}

std::optional<uint16_t> GDICodes::GlyphToUnicodeCode(uint32_t glyph) {
  const CodeRun run = translator_->TranslateGlyph(glyph, 0);
  // A character outside the basic plane takes four bytes, a surrogate pair, and can't be returned
  // as one uint16_t.
  if (run.Bytes().size() != 2 || run.equivalent) return std::nullopt;
  return Code::Head(run.Bytes()).Value();
}

Code GDICodes::GlyphToCodePageCode(uint32_t glyph) {
  if (!translator_) {
    // The glyph id is split by its size: 0x41 gives one byte, 0x8140 the bytes 81 40, and anything
    // above 0xFFFF no code.
    if (glyph > UINT16_MAX) return {};
    return glyph > UINT8_MAX ? Code::TwoBytes(glyph) : Code::OneByte(glyph);
  }
  const CodeRun run = translator_->TranslateGlyph(glyph, 0);
  const CodeBytes bytes = run.Bytes();
  if (bytes.empty() || bytes.size() > 2 || run.equivalent) return {};
  // A leading zero byte carries nothing, so 00 41 is shortened to 41.
  if (bytes.size() == 1 || bytes[0] == 0) return Code::OneByte(bytes.back());
  return isJapanese_ && IsVerticalFormRow(bytes[0]) ? Code() : Code::Head(bytes);
}

}  // namespace kerjet
