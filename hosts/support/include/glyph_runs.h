// Converts text to glyphs of the font engine, and glyphs to text runs of the graphics manager.
#pragma once

#include <cmath>
#include <cstdint>
#include <string_view>
#include <vector>

#include "kerjet.h"

inline KJFixed ToFixed(double value) { return static_cast<KJFixed>(std::lround(value * 65536)); }
inline double FromFixed(KJFixed value) { return value / 65536.0; }

// Converts a text for KJEncodingUTF16BigEndian. Throws std::runtime_error if it isn't UTF-8.
std::vector<uint8_t> Utf16FromUtf8(std::string_view text);

// The glyphs of a UTF-8 text, without positions. Throws std::runtime_error.
std::vector<KJGlyphEntry> GlyphsOfText(KJFontDict* font, std::string_view text);

// A run that starts at (x, y) and advances glyph by glyph. It points to `glyphs`.
OLMTextRun RunOfGlyphs(KJFontDict* font, double size, const std::vector<KJGlyphEntry>& glyphs,
                       double x, double y);
