// An alphabet has the format's digits first, and then layout characters, which decoding skips.

#include "string_formats.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <map>

namespace krv {
namespace {

// Where in an alphabet each character stands; kAbsent when it doesn't.
constexpr uint8_t kAbsent = 0xFF;
using Places = std::array<uint8_t, 256>;

// The loop runs backwards so that a character that stands twice keeps its first place. An alphabet
// may have at most 255 characters, since 0xFF means absent.
constexpr Places FindPlaces(std::string_view alphabet) {
  Places places;
  places.fill(kAbsent);
  for (size_t i = alphabet.size(); i-- > 0;) {
    places[static_cast<uint8_t>(alphabet[i])] = static_cast<uint8_t>(i);
  }
  return places;
}

EStringFormat InvalidText(const TStringFormat& format) {
  return EStringFormat("Input is not an valid " + std::string(format.DisplayName()) + " Format.");
}

class CopyFormat final : public TStringFormat {
 public:
  int32_t FormatId() const override { return kFormatCopy; }
  std::string_view DisplayName() const override { return "copy Input to Output"; }
  std::string_view Alphabet() const override { return {}; }
  bool IsValidText(std::string_view) const override { return true; }
  std::string TextToBytes(std::string_view text) const override { return std::string(text); }
  std::string BytesToText(std::string_view bytes) const override { return std::string(bytes); }
};

// Decides validity by the alphabet alone: digits and layout characters pass in any order. Name and
// alphabet are views, so their text must outlive the format, as the literals below do.
class AlphabetFormat : public TStringFormat {
 public:
  constexpr AlphabetFormat(int32_t id, std::string_view name, std::string_view alphabet)
      : id_(id), name_(name), alphabet_(alphabet), places_(FindPlaces(alphabet)) {}

  int32_t FormatId() const override { return id_; }
  std::string_view DisplayName() const override { return name_; }
  std::string_view Alphabet() const override { return alphabet_; }
  bool IsValidText(std::string_view text) const override {
    return std::ranges::all_of(text, [this](char c) { return Place(c) != kAbsent; });
  }

 protected:
  // Without the cast, characters from 128 on could be negative and index in front of the array.
  uint8_t Place(char c) const { return places_[static_cast<uint8_t>(c)]; }

 private:
  int32_t id_;
  std::string_view name_, alphabet_;
  Places places_;
};

class HexFormat final : public AlphabetFormat {
 public:
  using AlphabetFormat::AlphabetFormat;

  std::string BytesToText(std::string_view bytes) const override {
    // Computed without a table, so that the compiler can vectorise the loop.
    const int toLetter = Alphabet()[10] - 10;
    // toLetter is 55 when digit 10 is 'A', so 11 becomes 66, which is 'B'; when it is 'a',
    // toLetter is 87.
    const auto digit = [=](int value) {
      return static_cast<char>(value + (value < 10 ? '0' : toLetter));
    };
    std::string text(2 * bytes.size(), '0');
    char* const digits = text.data();
    for (size_t i = 0; i < bytes.size(); ++i) {
      const auto byte = static_cast<uint8_t>(bytes[i]);
      digits[2 * i] = digit(byte >> 4);
      digits[2 * i + 1] = digit(byte & 15);
    }
    return text;
  }

  // Everything up to the first "x" or "$" is a prefix.
  std::string TextToBytes(std::string_view text) const override {
    // The 0 in "0x1F" would otherwise count as a digit.
    if (const size_t prefix = text.find_first_of("xX$"); prefix != text.npos) {
      text.remove_prefix(prefix + 1);
    }
    // These digits and toupper accept both cases in both hexadecimal formats, while each alphabet
    // has one case among its digits and the other among its layout characters.
    constexpr Places kDigits = FindPlaces("0123456789ABCDEF");
    std::string bytes;
    // The first digit of a pair, or -1 while none waits. A single digit left at the end gives no
    // byte: "ABC" decodes to 0xAB.
    int high = -1;
    for (const char c : text) {
      const int digit = kDigits[std::toupper(static_cast<uint8_t>(c))];
      if (digit == kAbsent) continue;
      if (high < 0) {
        high = digit;
      } else {
        bytes += static_cast<char>(high << 4 | digit);
        high = -1;
      }
    }
    return bytes;
  }
};

// Three bytes are four characters of 64. The last, incomplete group is filled up with zero bits.
void AppendGroups(std::string& text, std::string_view bytes, std::string_view alphabet) {
  for (size_t at = 0; at < bytes.size(); at += 3) {
    uint32_t group = 0;
    for (size_t i = at; i < at + 3; ++i) {
      group = group << 8 | (i < bytes.size() ? static_cast<uint8_t>(bytes[i]) : 0);
    }
    // Takes six bits at a time from the top. The single byte 77 makes the group 0x4D0000 and the
    // places 19, 16, 0 and 0, which are "TQAA" in MIME Base 64.
    for (int shift = 18; shift >= 0; shift -= 6) text += alphabet[group >> shift & 63];
  }
}

// Appends the first `count` bytes of a 24-bit group, at most 3; the cast drops the higher bits.
void AppendBytes(std::string& bytes, uint32_t group, size_t count) {
  for (size_t i = 0; i < count; ++i) bytes += static_cast<char>(group >> (16 - 8 * i));
}

class Mime64Format final : public AlphabetFormat {
 public:
  using AlphabetFormat::AlphabetFormat;

  std::string BytesToText(std::string_view bytes) const override {
    std::string text;
    text.reserve((bytes.size() + 2) / 3 * 4);
    AppendGroups(text, bytes, Alphabet());
    // Characters that hold nothing but filling become "=": one byte left over gives two of them,
    // so "TQAA" turns into "TQ==", and two bytes give one.
    if (const size_t rest = bytes.size() % 3; rest != 0)
      std::fill(text.end() - (3 - rest), text.end(), '=');
    return text;
  }

  std::string TextToBytes(std::string_view text) const override {
    // The place of "=", right behind the 64 digits. Higher places are layout or absent, and are
    // skipped.
    constexpr uint8_t kPad = 64;
    std::string bytes;
    bytes.reserve(text.size() / 4 * 3);
    uint32_t group = 0, characters = 0, pads = 0;
    // Each pad adds six zero bits and takes one byte from the group: "TQ==" has two, so one byte
    // is left. Missing pads are supplied at the end of the text, so "TQ" decodes alike.
    const auto add = [&](uint8_t place) {
      group = group << 6 | (place & 63);
      pads += place == kPad;
      if (++characters < 4) return;
      AppendBytes(bytes, group, 3 - std::min(pads, 3u));
      group = characters = pads = 0;
    };
    for (const char c : text) {
      if (Place(c) <= kPad) add(Place(c));
    }
    while (characters != 0) add(kPad);
    return bytes;
  }
};

// Lines of up to 45 bytes, each behind a character for its length, without line breaks.
class LinesFormat final : public AlphabetFormat {
 public:
  using AlphabetFormat::AlphabetFormat;

  std::string BytesToText(std::string_view bytes) const override {
    std::string text;
    for (; !bytes.empty(); bytes.remove_prefix(std::min(kLine, bytes.size()))) {
      const std::string_view line = bytes.substr(0, kLine);
      // The length is written as the digit at that place: 45 is "M" in UU Coding and "h" in XX
      // Coding.
      text += Alphabet()[line.size()];
      AppendGroups(text, line, Alphabet());
    }
    return text;
  }

  // The characters that fill up a line's last group read as empty lines here.
  bool IsValidText(std::string_view text) const override {
    size_t expected = 0;
    for (const char c : text) {
      const uint8_t place = Place(c);
      if (place == kAbsent) return false;
      if (place >= 64) continue;
      if (expected > 0) {
        --expected;
      } else {
        if (place > kLine) return false;
        // Rounds up to the characters that carry bits: 1 byte needs 2, 3 bytes need 4, and 45 need
        // 60. A length of 0 expects none, which is why filling characters, whose place is 0, pass.
        expected = (place * 4 + 2) / 3;
      }
    }
    return expected == 0;
  }

  std::string TextToBytes(std::string_view text) const override {
    std::string bytes;
    size_t missing = 0;  // bytes of the line
    uint32_t group = 0, characters = 0;
    const auto finishGroup = [&] {
      // The last group of a line holds 1 to 3 of its bytes; the rest is filling.
      const size_t count = std::min<size_t>(missing, 3);
      AppendBytes(bytes, group, count);
      missing -= count;
      group = characters = 0;
    };
    for (const char c : text) {
      const uint8_t place = Place(c);
      if (place >= 64) continue;
      if (missing == 0) {
        if (place > kLine) throw InvalidText(*this);
        missing = place;
        continue;
      }
      group = group << 6 | place;
      if (++characters == 4) finishGroup();
    }
    // The text may end without the filling characters; the shift puts the bits where a full group
    // has them.
    if (characters != 0) {
      group <<= 6 * (4 - characters);
      finishGroup();
    }
    return bytes;
  }

 private:
  static constexpr size_t kLine = 45;
};

// The formats and the map below are never destroyed: threads may use them until the program ends.
const CopyFormat& kCopy = *new CopyFormat;
const HexFormat& kHex = *new HexFormat(kFormatHex, "Hexadecimal",
                                       "0123456789ABCDEFX$ abcdefhHx()[]{},;:-_/\\*+\"'\t\n\r");
// Differs from the format above only in the letters it writes; both accept the same characters and
// decode them alike.
const HexFormat& kHexLowercase =
    *new HexFormat(kFormatHexLowercase, "Hexadecimal lowercase",
                   "0123456789abcdefX$ ABCDEFhHx()[]{},;:-_/\\*+\"'\t\n\r");
const Mime64Format& kMime64 =
    *new Mime64Format(kFormatMime64, "MIME Base 64",
                      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/="
                      " $()[]{},;:-_\\*\"'\t\n\r");
// Zero is the backtick; a blank is layout and is skipped.
const LinesFormat& kUU =
    *new LinesFormat(kFormatUU, "UU Coding",
                     "`!\"#$%&'()*+,-./0123456789:;<=>?@ABCDEFGHIJKLMNOPQRSTUVWXYZ[\\]^_"
                     " \t\n\r");
const LinesFormat& kXX =
    *new LinesFormat(kFormatXX, "XX Coding",
                     "+-0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz"
                     " \"()[]'\t\n\r");

std::map<int32_t, const TStringFormat*>& Formats() {
  static auto& formats = *new std::map<int32_t, const TStringFormat*>{
      {kFormatCopy, &kCopy},     {kFormatHex, &kHex}, {kFormatHexLowercase, &kHexLowercase},
      {kFormatMime64, &kMime64}, {kFormatUU, &kUU},   {kFormatXX, &kXX}};
  return formats;
}

const TStringFormat& GetFormat(int32_t formatId) {
  if (const TStringFormat* format = FindStringFormat(formatId)) return *format;
  throw EStringFormat("String Format \"" + std::to_string(formatId) + "\" not exists.");
}

}  // namespace

void RegisterStringFormats(std::initializer_list<const TStringFormat*> formats) {
  for (const TStringFormat* format : formats) {
    // A later format replaces an earlier one with the same number. -1 can't be registered, since
    // FindStringFormat takes it for MIME Base 64. The map keeps the pointers, so the formats must
    // live as long as it is used.
    if (format != nullptr && format->FormatId() != -1) Formats()[format->FormatId()] = format;
  }
}

const TStringFormat* FindStringFormat(int32_t formatId) {
  const auto found = Formats().find(formatId == -1 ? int32_t{kFormatMime64} : formatId);
  return found != Formats().end() ? found->second : nullptr;
}

std::string EncodeToFormat(std::string_view bytes, int32_t formatId) {
  // Comes before the lookup, so empty input doesn't throw even when the format is unknown.
  if (bytes.empty() || formatId == 0) return {};
  return GetFormat(formatId).BytesToText(bytes);
}

std::string DecodeFromFormat(std::string_view text, int32_t formatId) {
  if (text.empty() || formatId == 0) return {};
  const TStringFormat& format = GetFormat(formatId);
  // Needed because the decoders skip characters they don't know: without it, "1G2" would pass as
  // hexadecimal 12.
  if (!format.IsValidText(text)) {
    throw InvalidText(format);
  }
  return format.TextToBytes(text);
}

}  // namespace krv
