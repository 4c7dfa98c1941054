// Finds the character that makes the system draw a certain glyph of one of the engine's fonts: its
// text output takes characters, not glyphs.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "font_dict.h"
#include "system_code_page.h"
#include "translator.h"

namespace kerjet {

// The logical font by which the system knows the font or, for a faux font, its base.
std::optional<KJLogFont> LogFontOf(KJFontDict& font);

class GDICodes : public RefCounted {
 public:
  // One object a font, kept until the font changes or goes. Throws as NewTranslator.
  static Ref<GDICodes> Of(KJFontDict& font);
  static void Forget(const KJFontDict& font) noexcept;
  static void ForgetAll() noexcept;

  explicit GDICodes(KJFontDict& font);

  // Whether glyphs are found by their codes in the font's own character set, not by Unicode.
  bool IsSymbolic() const { return isSymbolic_; }
  // The character for SurfaceDrawText that shows the glyph. Nothing when no single character does.
  std::optional<uint16_t> GlyphToGDICode(uint32_t glyph);

 private:
  std::optional<uint16_t> GlyphToUnicodeCode(uint32_t glyph);
  Code GlyphToCodePageCode(uint32_t glyph);

  const bool isSymbolic_;
  const bool isJapanese_;
  std::unique_ptr<KJTranslator> translator_;  // none for a system face, whose glyph ids are codes
  std::optional<SystemCodePage> codePage_;    // made on first use
  const int charSet_;
};

}  // namespace kerjet
