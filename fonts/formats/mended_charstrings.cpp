#include "mended_charstrings.h"

#include <algorithm>

#include "standard_strings.h"
#include "type1_cipher.h"

namespace kerjet {
namespace {

enum Op : uint8_t {
  kVMoveTo = 4,
  kRLineTo = 5,
  kRRCurveTo = 8,  // the last of the simple lines and curves
  kClosePath = 9,
  kEscape = 12,
  kRMoveTo = 21,
  kHMoveTo = 22,
  kVHCurveTo = 30,
  kHVCurveTo = 31,
  kFirstNumber = 32,
};
constexpr uint8_t kZero = 139, kFirstPair = 247, kWord = 255;

bool Draws(uint8_t op) {
  return (op >= kRLineTo && op <= kRRCurveTo) || op == kVHCurveTo || op == kHVCurveTo;
}

size_t LengthAt(uint8_t byte) {
  if (byte == kWord) return 5;
  return byte >= kFirstPair || byte == kEscape ? 2 : 1;
}

Vector<uint8_t> Decrypt(std::string_view charstring, int leadBytes) {
  Vector<uint8_t> bytes(charstring.begin(), charstring.end());
  if (leadBytes < 0) return bytes;
  Type1Cipher(Type1Cipher::kCharstringKey).DecryptInPlace(bytes);
  bytes.erase(bytes.begin(), bytes.begin() + std::min<size_t>(leadBytes, bytes.size()));
  return bytes;
}

// Answers whether a move was missing. One too many does no harm, as when a subroutine moves.
bool InsertMoves(Vector<uint8_t>& charstring) {
  constexpr uint8_t kMove[] = {kZero, kZero, kRMoveTo};
  bool isMended = false;
  size_t end = 0;  // of the last "closepath" without a move behind it
  for (size_t at = 0; at < charstring.size();) {
    const uint8_t byte = charstring[at];
    at += LengthAt(byte);
    if (byte == kClosePath) end = at;
    if (byte == kVMoveTo || byte == kRMoveTo || byte == kHMoveTo) end = 0;
    if (!Draws(byte) || !end) continue;
    charstring.insert(charstring.begin() + end, std::begin(kMove), std::end(kMove));
    at += std::size(kMove);
    end = 0;
    isMended = true;
  }
  return isMended;
}

}  // namespace

MendedCharstrings::MendedCharstrings(std::span<const std::string_view> charstrings,
                                     std::span<const std::string_view> glyphNames, int leadBytes)
    : glyphNames_(glyphNames) {
  bool isMended = false;
  for (std::string_view charstring : charstrings) {
    mended_.push_back(Decrypt(charstring, leadBytes));
    isMended |= InsertMoves(mended_.back());
  }
  if (!isMended) mended_ = {};
}

std::span<const uint8_t> MendedCharstrings::CharstringOf(uint32_t glyph) const {
  return glyph < mended_.size() ? std::span<const uint8_t>(mended_[glyph])
                                : std::span<const uint8_t>();
}

uint32_t MendedCharstrings::GlyphOfStandardCode(uint32_t code) const {
  const auto codes = PredefinedEncoding(kStandardEncodingID);
  const std::string_view name = StandardString(codes[std::min<size_t>(code, codes.size() - 1)]);
  return std::ranges::find(glyphNames_, name) - glyphNames_.begin();
}

}  // namespace kerjet
