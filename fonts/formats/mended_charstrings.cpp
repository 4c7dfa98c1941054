/*
 * Rewrites Type 1 charstrings in which drawing resumes after a "closepath" without a move, by
 * adding a move of zero length there. The constructor decrypts subroutines and glyphs, and has
 * Flattener inline the calls that it can resolve; only then can InsertMoves follow a contour
 * through one run of bytes. If no glyph needed a move, all results are dropped, and CharstringOf
 * answers with empty spans.
 */
#include "mended_charstrings.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "standard_strings.h"
#include "type1_cipher.h"

namespace kerjet {
namespace {

enum Op : uint8_t {
  kVMoveTo = 4,
  kRLineTo = 5,
  kRRCurveTo = 8,  // the last of the simple lines and curves
  kClosePath = 9,
  kCallSubr = 10,
  kReturn = 11,
  kEscape = 12,
  kRMoveTo = 21,
  kHMoveTo = 22,
  kVHCurveTo = 30,
  kHVCurveTo = 31,
  kFirstNumber = 32,
};
constexpr uint8_t kZero = 139, kLargestByte = 107, kFirstPair = 247, kFirstNegativePair = 251,
                  kWord = 255;

bool Draws(uint8_t op) {
  // The range takes in operators 6 and 7, the horizontal and vertical lines, which have no name
  // above.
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
  // The lead bytes can go only after decryption, since the key for each byte depends on the
  // encrypted bytes before it. A charstring shorter than that becomes empty.
  bytes.erase(bytes.begin(), bytes.begin() + std::min<size_t>(leadBytes, bytes.size()));
  return bytes;
}

// Inlines subroutines, since a contour may begin in one and end in another.
class Flattener {
 public:
  explicit Flattener(Vector<Vector<uint8_t>> subrs) : subrs_(std::move(subrs)) {}

  Vector<uint8_t> Flatten(std::span<const uint8_t> charstring) {
    flat_.clear();
    number_.reset();
    Append(charstring, 0);
    return std::move(flat_);
  }

 private:
  struct Number {
    size_t place;  // in flat_
    int64_t value;
  };

  void Append(std::span<const uint8_t> bytes, int depth) {
    constexpr int kDeepest = 10;
    for (size_t at = 0; at < bytes.size();) {
      const uint8_t byte = bytes[at];
      const auto token = bytes.subspan(at, std::min(LengthAt(byte), bytes.size() - at));
      at += token.size();
      // number_ survives the return, so a number that a subroutine leaves last can serve the
      // caller's next "callsubr".
      if (byte == kReturn && depth > 0) return;
      // A call stays in the output, number and all, if no literal number stands right before it
      // (as after "pop"), if Find refuses, or at depth 10, where a subroutine that calls itself
      // stops, too.
      const Vector<uint8_t>* subr =
          byte == kCallSubr && number_ && depth < kDeepest ? Find(number_->value) : nullptr;
      if (subr) {
        // Takes back the subroutine's number, which was copied like any other token.
        flat_.resize(number_->place);
        number_.reset();
        Append(*subr, depth + 1);
        continue;
      }
      number_ = ReadNumber(token);
      flat_.insert(flat_.end(), token.begin(), token.end());
    }
  }

  // Null if there is no such subroutine, or if inlining it would exceed the font's limit.
  const Vector<uint8_t>* Find(int64_t number) {
    if (number < 0 || number >= int64_t(subrs_.size())) return nullptr;
    const Vector<uint8_t>& subr = subrs_[size_t(number)];
    if (subr.empty() || subr.size() > room_) return nullptr;
    // Charged for each inlining, not once per subroutine, so that nested calls can't multiply the
    // output without bound.
    room_ -= subr.size();
    return &subr;
  }

  std::optional<Number> ReadNumber(std::span<const uint8_t> token) const {
    const uint8_t first = token[0];
    if (first < kFirstNumber) return std::nullopt;
    if (first < kFirstPair) return Number{flat_.size(), first - kZero};
    // Bytes 248 and 10 give 1 * 256 + 10 + 108 = 374.
    if (first < kFirstNegativePair && token.size() == 2)
      return Number{flat_.size(), (first - kFirstPair) * 256 + token[1] + kLargestByte + 1};
    return std::nullopt;  // no subroutine has a negative number, nor one beyond these
  }

  const Vector<Vector<uint8_t>> subrs_;
  size_t room_ = 16 << 20;  // for the subroutines of all glyphs, in bytes
  Vector<uint8_t> flat_;
  std::optional<Number> number_;  // the last token, if it is one
};

// Inserts the moves that are missing. False if none is.
bool InsertMoves(Vector<uint8_t>& charstring) {
  constexpr uint8_t kMove[] = {kZero, kZero, kRMoveTo};
  Vector<size_t> places;
  size_t end = 0;  // of the last "closepath" without a move behind it
  for (size_t at = 0; at < charstring.size();) {
    const uint8_t byte = charstring[at];
    at += LengthAt(byte);
    if (byte == kClosePath) end = at;
    if (byte == kVMoveTo || byte == kRMoveTo || byte == kHMoveTo) end = 0;
    // The move goes right behind "closepath", ahead of the operands of the drawing operator, which
    // it would otherwise consume: 9 239 139 5 becomes 9 139 139 21 239 139 5. Resetting `end`
    // limits each gap to one move.
    if (Draws(byte) && end) places.push_back(std::exchange(end, 0));
  }
  if (places.empty()) return false;

  Vector<uint8_t> mended;
  size_t from = 0;
  for (const size_t place : places) {
    mended.insert(mended.end(), charstring.begin() + from, charstring.begin() + place);
    mended.insert(mended.end(), std::begin(kMove), std::end(kMove));
    from = place;
  }
  mended.insert(mended.end(), charstring.begin() + from, charstring.end());
  charstring = std::move(mended);
  return true;
}

}  // namespace

MendedCharstrings::MendedCharstrings(std::span<const std::string_view> charstrings,
                                     std::span<const platform::ByteView> subrs,
                                     std::span<const std::string_view> glyphNames, int leadBytes)
    : glyphNames_(glyphNames) {
  Vector<Vector<uint8_t>> subroutines;
  for (const platform::ByteView& subr : subrs)
    subroutines.push_back(Decrypt(subr.Text(), leadBytes));
  Flattener flattener(std::move(subroutines));
  bool isMended = false;
  for (std::string_view charstring : charstrings) {
    mended_.push_back(flattener.Flatten(Decrypt(charstring, leadBytes)));
    // InsertMoves has to run for each glyph, even after one was mended; `||` could skip it.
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
  // Codes past the table share its last entry. For a name that the font lacks, the result is the
  // number of names, one past the last id.
  const std::string_view name = StandardString(codes[std::min<size_t>(code, codes.size() - 1)]);
  return std::ranges::find(glyphNames_, name) - glyphNames_.begin();
}

}  // namespace kerjet
