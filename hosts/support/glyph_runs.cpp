/*
 * Decodes UTF-8 strictly, writes it as big-endian UTF-16 bytes, has the font engine map those to
 * glyph entries, and describes such entries as a text run. The run borrows the font and the
 * entries, so both must outlive it.
 */
#include "glyph_runs.h"

#include <bit>
#include <stdexcept>

std::vector<uint8_t> Utf16FromUtf8(std::string_view text) {
  std::vector<uint8_t> bytes;
  const auto put = [&](char32_t unit) {
    bytes.push_back(static_cast<uint8_t>(unit >> 8));
    bytes.push_back(static_cast<uint8_t>(unit));
  };
  for (size_t at = 0; at < text.size();) {
    const auto lead = static_cast<uint8_t>(text[at++]);
    // The leading one bits give the length: 0 for ASCII, 2 to 4 for a longer sequence. A 1 marks a
    // continuation byte, which can't come first.
    const int length = std::countl_one(lead);
    char32_t value = lead & (0x7F >> length);
    bool valid = length != 1 && length <= 4;
    for (int i = 1; valid && i < length; ++i) {
      valid = at < text.size() && (text[at] & 0xC0) == 0x80;
      if (valid) value = value << 6 | (text[at++] & 0x3F);
    }
    // A value too small for its length is refused: C0 80 decodes to 0, below 0x80. The table may
    // be read only after valid has limited the length to 4.
    constexpr char32_t kSmallestOfLength[] = {0, 0, 0x80, 0x800, 0x10000};
    if (!valid || value < kSmallestOfLength[length] || value > 0x10FFFF ||
        (value >= 0xD800 && value < 0xE000)) {
      throw std::runtime_error("the text is not UTF-8");
    }
    // Values above 0xFFFF take a surrogate pair: U+1F600 becomes D83D DE00.
    if (value > 0xFFFF) put(0xD800 + ((value - 0x10000) >> 10));
    put(value > 0xFFFF ? 0xDC00 + (value & 0x3FF) : value);
  }
  return bytes;
}

std::vector<KJGlyphEntry> GlyphsOfText(KJFontDict* font, std::string_view text) {
  const std::vector<uint8_t> utf16 = Utf16FromUtf8(text);
  // There is room for one entry per byte, twice the number of UTF-16 units; count then tells how
  // many were filled.
  std::vector<KJGlyphEntry> glyphs(utf16.size());
  auto count = static_cast<int32_t>(glyphs.size());
  if (count &&
      KJGetGlyphIDs(font, utf16.data(), count, KJGetPreDefinedEncoding(KJEncodingUTF16BigEndian), 0,
                    glyphs.data(), &count) != KJStatusOk) {
    throw std::runtime_error("the font can't turn Unicode text into glyphs");
  }
  glyphs.resize(count);
  return glyphs;
}

OLMTextRun RunOfGlyphs(KJFontDict* font, double size, const std::vector<KJGlyphEntry>& glyphs,
                       double x, double y) {
  OLMTextRun run{};
  run.font = font;
  run.server = KJGetOLMFontServer();
  run.data = glyphs.data();
  run.dataLength = static_cast<int32_t>(glyphs.size() * sizeof(KJGlyphEntry));
  run.matrix = {ToFixed(size), 0, 0, ToFixed(size), 0, 0};
  run.flags = OLMRunGlyphEntries | OLMRunRelative;
  run.originX = ToFixed(x);
  run.originY = ToFixed(y);
  return run;
}
