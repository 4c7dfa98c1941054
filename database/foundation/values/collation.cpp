// A character has a weight of three parts (letter_order.h). The first difference in letters ends a
// comparison; of accents and cases the first difference is remembered and counts only if the letters turn
// out equal to the end.

#include "collation.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <functional>
#include <vector>

#include "characters.h"
#include "letter_cases.h"
#include "letter_order.h"
#include "text_search.h"

namespace krv {

namespace {

// Letters are numbered in steps of two, which leaves room for one more after each.
constexpr uint16_t kDigits = 0x110;
constexpr uint16_t kLetters = 0x120;

// The unaccented forms of the small letters from 0xDF to 0xFF, and from 0x100 to 0x17F.
constexpr std::string_view kPlainLatin1 = "saaaaaaaceeeeiiiidnooooo.ouuuuyty";
constexpr std::string_view kPlainExtended =
    "aaaaaaccccccccddddeeeeeeeeeegggggggghhhhiiiiiiiiiiiijjkkkllllllllll"
    "nnnnnnnnnoooooooorrrrrrssssssssttttttuuuuuuuuuuuuwwyyyzzzzzzs";
static_assert(kPlainLatin1.size() == 33 && kPlainExtended.size() == 128);

// The weight of a character in narrow text, and in the wide text of older indexes. There, characters that the code
// page lacks go by their number.
constexpr TTextWeight Weigh(char16_t c) {
  const char16_t lower = LowerOf(c);
  const uint16_t capital = lower != c;

  char plain = 0;
  if (lower >= u'a' && lower <= u'z') {
    return {static_cast<uint16_t>(kLetters + (lower - u'a') * 2), 0, capital};
  } else if (lower >= 0xDF && lower <= 0xFF && lower != 0xF7) {
    plain = kPlainLatin1[lower - 0xDFu];
  } else if (lower >= 0x100 && lower < 0x180) {
    plain = kPlainExtended[lower - 0x100u];
  } else if (lower == 0x192) {
    plain = 'f';
  }
  if (plain) {
    // Sharp s, ae, eth, thorn and oe are letters of their own.
    const bool own =
        lower == 0xDF || lower == 0xE6 || lower == 0xF0 || lower == 0xFE || lower == 0x153;
    return {static_cast<uint16_t>(kLetters + (plain - 'a') * 2 + own), lower, capital};
  }

  if (c >= u'0' && c <= u'9') return {static_cast<uint16_t>(kDigits + (c - u'0')), 0, 0};
  // Symbols go by their byte in the code page.
  if (c < 0x100) return {c, 0, 0};
  if (const auto byte = Narrow(c)) return {static_cast<unsigned char>(*byte), c, 0};
  return {lower, 0, capital};
}

constexpr auto kWeights = [] {
  std::array<TTextWeight, 256> weights;
  for (unsigned byte = 0; byte < 256; ++byte) {
    weights[byte] = Weigh(Widen(static_cast<unsigned char>(byte)));
  }
  return weights;
}();

constexpr auto kNarrowWeights = [](unsigned char c) -> const TTextWeight& { return kWeights[c]; };

constexpr auto kNoneIsApart = [](auto) { return false; };
constexpr int kIsApart = 3;

// `left` and `right` return the character at a place, and zero from the text's end on. Zero weighs less than all
// others. Returns kIsApart when the texts differ in a character that isn't a letter in its place.
int Compare(auto left, auto right, auto weightOf, auto isApart, bool ignoreCase) {
  int accent = 0;
  int capital = 0;
  for (size_t i = 0;; ++i) {
    const auto a = left(i);
    const auto b = right(i);
    if (a == b) {
      if (a == 0) return accent != 0 ? accent : capital;
      continue;
    }
    if (isApart(a) || isApart(b)) return kIsApart;
    const TTextWeight& x = weightOf(a);
    const TTextWeight& y = weightOf(b);
    if (x.letter != y.letter) return x.letter < y.letter ? -2 : 2;
    if (x.accent != y.accent) {
      if (accent == 0) accent = x.accent < y.accent ? -1 : 1;
    } else if (capital == 0 && !ignoreCase) {
      capital = x.capital < y.capital ? -1 : 1;
    }
  }
}

auto CharactersOf(std::string_view text) {
  return [text](size_t i) {
    return i < text.size() ? static_cast<unsigned char>(text[i]) : static_cast<unsigned char>(0);
  };
}

auto WideCharactersOf(const std::byte* text, size_t size) {
  return [text, size](size_t i) {
    char16_t c = 0;
    if (i * 2 + 1 < size) std::memcpy(&c, text + i * 2, 2);
    return c;
  };
}

const std::byte* BytesOf(std::u16string_view text) {
  return reinterpret_cast<const std::byte*>(text.data());
}

// Whether `text`, which is as long, has the pattern's characters; "_" stands for any one.
template <class Text>
bool FitsCharacters(Text text, Text pattern, auto isSame) {
  return std::ranges::equal(
      text, pattern, [&](auto c, auto wanted) { return wanted == '_' || isSame(c, wanted); });
}

// Wildcard matching. The text must begin with the pattern's part before its first "%", and end with the part behind
// its last one. The parts in between must follow one another in the rest: taking each at its first match leaves most
// room for the next. `find` returns the first place of plain characters.
template <class Text>
bool MatchLike(Text text, Text pattern, auto isSame, auto find) {
  size_t run = pattern.find('%');
  if (run == Text::npos)
    return text.size() == pattern.size() && FitsCharacters(text, pattern, isSame);
  const size_t lastRun = pattern.rfind('%');
  const Text start = pattern.substr(0, run), end = pattern.substr(lastRun + 1);
  if (text.size() < start.size() + end.size() ||
      !FitsCharacters(text.substr(0, start.size()), start, isSame) ||
      !FitsCharacters(text.substr(text.size() - end.size()), end, isSame))
    return false;

  text = text.substr(start.size(), text.size() - start.size() - end.size());
  while (run != lastRun) {
    const size_t next = pattern.find('%', run + 1);
    const Text part = pattern.substr(run + 1, next - run - 1);
    const Text plain = part.substr(0, part.find('_'));
    for (size_t place = 0;; ++place) {
      place = find(text, plain, place);
      if (place == Text::npos || text.size() - place < part.size()) return false;
      if (!FitsCharacters(text.substr(place + plain.size(), part.size() - plain.size()),
                          part.substr(plain.size()), isSame))
        continue;
      text.remove_prefix(place + part.size());
      break;
    }
    run = next;
  }
  return true;
}

template <class Text>
bool MatchLike(Text text, Text pattern, auto isSame) {
  return MatchLike(text, pattern, isSame, [&](Text in, Text part, size_t from) {
    if (from > in.size()) return Text::npos;
    const auto found = std::search(in.begin() + from, in.end(), part.begin(), part.end(), isSame);
    return found == in.end() && !part.empty() ? Text::npos
                                              : static_cast<size_t>(found - in.begin());
  });
}

constexpr auto kFindText = [](auto text, auto part, size_t from) {
  return FindText(text, part, from);
};

constexpr char16_t kFinalSigma = 0x3C2, kDottedI = 0x130, kDotlessI = 0x131, kLongS = 0x17F;

// Case folding: maps characters that differ only in case to the same one. Letters whose case the collation knows are
// mapped as it does, so that indexes go on finding them; only the final sigma joins them.
char32_t Fold(char32_t c) {
  if (c < 0x80) return LowerOf(static_cast<char16_t>(c));
  const char32_t folded = ToSmallLetter(ToCapitalLetter(c));
  if (c > 0xFFFF || c == kFinalSigma) return folded;
  const auto common = static_cast<char16_t>(folded);
  return LowerOf(UpperOf(common)) != UpperOf(common) ? LowerOf(static_cast<char16_t>(c)) : folded;
}

// Letters whose other cases lie elsewhere in the order that ignores case.
class TornLetters {
 public:
  static const TornLetters& Get() {
    static const TornLetters& letters = *new TornLetters;
    return letters;
  }

  // Whether letters that lie elsewhere fold to the same character as this one.
  bool HasForms(std::u16string_view text, size_t place) const {
    return IsLongLetter(text, place) || forms_[Fold(text[place])];
  }
  // Whether a change to capitals or small letters makes this character from letters that lie elsewhere. Letters that
  // sort among the accented forms of the result don't count.
  bool HasSources(std::u16string_view text, size_t place) const {
    return IsLongLetter(text, place) || sources_[text[place]];
  }

 private:
  static constexpr size_t kShortLetters = 0x10000;

  TornLetters() : forms_(kShortLetters), sources_(kShortLetters) {
    for (char32_t c = 0x80; c < kShortLetters; ++c) {
      const auto isElsewhere = [own = LowerOf(static_cast<char16_t>(c))](char32_t other) {
        return LowerOf(static_cast<char16_t>(other)) != own;
      };
      if (isElsewhere(Fold(c))) forms_[Fold(c)] = true;
      if (c == kDottedI || c == kDotlessI || c == kLongS) continue;
      for (const char32_t changed : {ToCapitalLetter(c), ToSmallLetter(c)})
        if (isElsewhere(changed)) sources_[changed] = true;
    }
  }

  static bool IsLongLetter(std::u16string_view text, size_t place) {
    return (text[place] & 0xFC00) == 0xDC00 &&
           (ChangeUnit(text, place, ToCapitalLetter) != text[place] ||
            ChangeUnit(text, place, ToSmallLetter) != text[place]);
  }

  std::vector<bool> forms_, sources_;
};

// UTF-16 text at any address, up to its first zero character.
class WideTextAt {
 public:
  WideTextAt(const std::byte* text, size_t size) : character_(WideCharactersOf(text, size)) {}
  char16_t operator[](size_t place) const { return character_(place); }

 private:
  decltype(WideCharactersOf(nullptr, 0)) character_;
};

constexpr char16_t kFirstMark = 0x300;

bool IsApart(const TTextWeight* weights, char16_t c) {
  return c >= kFirstMark && (weights[c].letter == 0 || IsThaiOrLao(c));
}

// Reads the letters of wide text in their order, also behind combining marks, and where vowels are written in front
// of their consonants.
class LetterReader {
 public:
  LetterReader(const std::byte* text, size_t size) : text_(text, size) {}

  // The next combining mark; 0 where there is none.
  uint16_t TakeMark() {
    const char16_t c = GetInOrder(text_, place_);
    if (c == 0 || weights_[c].letter != 0) return 0;
    ++place_;
    return weights_[c].accent;
  }
  // The next letter, after all marks before it were taken; a weight of zeros at the end.
  TTextWeight TakeLetter() {
    const char16_t c = GetInOrder(text_, place_);
    place_ += c != 0;
    return weights_[c];
  }
  uint16_t SkipToLetter() {
    while (TakeMark() != 0) {
    }
    return TakeLetter().letter;
  }

 private:
  const TTextWeight* const weights_ = GetWideTextWeights();
  const WideTextAt text_;
  size_t place_ = 0;
};

// Compare for text that needs a LetterReader. Combining marks count as further accents of the letter before them.
int CompareByLetters(LetterReader left, LetterReader right, bool ignoreCase) {
  int accent = 0, capital = 0;
  const auto compareAccents = [&](uint16_t a, uint16_t b) {
    if (accent == 0) accent = (a > b) - (a < b);
  };
  for (;;) {
    for (;;) {
      const uint16_t a = left.TakeMark(), b = right.TakeMark();
      if (a == 0 && b == 0) break;
      compareAccents(a, b);
    }
    const TTextWeight x = left.TakeLetter(), y = right.TakeLetter();
    if (x.letter != y.letter) return x.letter < y.letter ? -2 : 2;
    if (x.letter == 0) return accent != 0 ? accent : capital;
    compareAccents(x.accent, y.accent);
    if (capital == 0 && !ignoreCase) capital = x.capital - y.capital;
  }
}

// Appends a letter to a prefix: the first letters whole, and of the last one the bits that still fit.
uint64_t AddToWidePrefix(uint64_t prefix, size_t place, uint64_t letter) {
  constexpr int kLetterBits = 16, kPrefixBits = 63;
  constexpr int kRest = kPrefixBits - kWideTextPrefixLetters * kLetterBits;
  return place < kWideTextPrefixLetters ? prefix << kLetterBits | letter
                                        : prefix << kRest | letter >> (kLetterBits - kRest);
}

// `nextLetter` gives 0 from the end on.
uint64_t MakeWidePrefix(auto nextLetter) {
  uint64_t prefix = 0;
  for (size_t i = 0; i <= kWideTextPrefixLetters; ++i)
    prefix = AddToWidePrefix(prefix, i, nextLetter());
  return prefix;
}

}  // namespace

int CompareText(std::string_view left, std::string_view right, bool ignoreCase) {
  return Compare(CharactersOf(left), CharactersOf(right), kNarrowWeights, kNoneIsApart, ignoreCase);
}

uint64_t GetTextPrefix(std::string_view text) {
  constexpr int kLetterBits = 9;
  static_assert(kLetters + 26 * 2 <= 1 << kLetterBits);
  const auto characters = CharactersOf(text);
  uint64_t prefix = 0;
  bool hasEnded = false;
  for (size_t i = 0; i < kTextPrefixLetters; ++i) {
    const unsigned char c = hasEnded ? 0 : characters(i);
    hasEnded = c == 0;
    prefix = prefix << kLetterBits | kWeights[c].letter;
  }
  return prefix;
}

uint64_t GetWideTextPrefix(const std::byte* text, size_t size, size_t from) {
  const TTextWeight* const weights = GetWideTextWeights();
  const auto characters = WideCharactersOf(text, size);
  uint64_t prefix = 0;
  for (size_t i = 0; i < from + kWideTextPrefixLetters + 1; ++i) {
    const char16_t c = characters(i);
    if (IsApart(weights, c)) {
      LetterReader letters(text, size);
      for (size_t skipped = 0; skipped < from; ++skipped) letters.SkipToLetter();
      return MakeWidePrefix([&] { return letters.SkipToLetter(); });
    }
    if (i >= from) prefix = AddToWidePrefix(prefix, i - from, weights[c].letter);
  }
  return prefix;
}

bool HasLettersInPlace(const std::byte* text, size_t size) {
  unsigned all = 0;
  for (size_t i = 0; i + 1 < size; i += 2) {
    char16_t c;
    std::memcpy(&c, text + i, sizeof c);
    all |= c;
  }
  if (all < kFirstMark) return true;
  const TTextWeight* const weights = GetWideTextWeights();
  const auto characters = WideCharactersOf(text, size);
  for (size_t i = 0; const char16_t c = characters(i); ++i)
    if (IsApart(weights, c)) return false;
  return true;
}

void WriteLetters(const std::byte* text, size_t size, std::span<std::byte> letters) {
  LetterReader reader(text, size);
  for (size_t i = 0; i + 1 < letters.size(); i += 2) {
    const uint16_t letter = reader.SkipToLetter();
    std::memcpy(&letters[i], &letter, sizeof letter);
  }
}

int CompareLetters(TCutWideText left, TCutWideText right) {
  const TTextWeight* const weights = GetWideTextWeights();
  const auto lettersOf = [weights](const TCutWideText& text) {
    return [weights, text,
            characters = WideCharactersOf(text.Bytes.data(), text.Bytes.size())](size_t i) {
      return text.HasLetters ? characters(i) : weights[characters(i)].letter;
    };
  };
  const auto a = lettersOf(left), b = lettersOf(right);
  for (size_t i = 0;; ++i) {
    if (a(i) != b(i)) return a(i) < b(i) ? -2 : 2;
    if (a(i) == 0) return 0;
  }
}

uint64_t GetLettersPrefix(std::span<const std::byte> letters, size_t from) {
  const auto letter = WideCharactersOf(letters.data(), letters.size());
  return MakeWidePrefix([&] { return uint16_t{letter(from++)}; });
}

std::string GetTextAfterPrefix(std::string_view prefix) {
  // For each character, one of the next letter; 0 behind the last letter.
  static const auto kNextLetter = [] {
    std::array<unsigned char, 256> next = {};
    for (unsigned c = 0; c < 256; ++c) {
      for (unsigned other = 1; other < 256; ++other) {
        const uint16_t letter = kWeights[other].letter;
        if (letter > kWeights[c].letter && (!next[c] || letter < kWeights[next[c]].letter)) {
          next[c] = static_cast<unsigned char>(other);
        }
      }
    }
    return next;
  }();
  std::string after(prefix);
  const auto nextOfLast = [&] { return kNextLetter[static_cast<unsigned char>(after.back())]; };
  while (!after.empty() && !nextOfLast()) after.pop_back();
  if (!after.empty()) after.back() = static_cast<char>(nextOfLast());
  return after;
}

std::pair<std::u16string, std::u16string> GetWideTextsAround(std::u16string_view prefix) {
  // Whether nothing that follows the character can move it in the order. Marks, Thai and Lao letters, and surrogates
  // can be moved.
  const auto isInPlace = [weights = GetWideTextWeights()](char16_t c) {
    return !IsApart(weights, c) && (c & 0xF800) != 0xD800;
  };
  // For each letter, by its number, a character of the next one; 0 behind the last letter.
  static const auto& kNextLetter = *new std::vector<char16_t>([&] {
    std::vector<char16_t> next(0x10001);
    for (size_t c = 0xFFFF; c > 0; --c) {
      const uint16_t letter = GetWideTextWeights()[c].letter;
      if (letter > 0 && isInPlace(static_cast<char16_t>(c)))
        next[letter - 1u] = static_cast<char16_t>(c);
    }
    for (size_t letter = next.size() - 1; letter-- > 0;)
      if (next[letter] == 0) next[letter] = next[letter + 1];
    return next;
  }());
  std::u16string first(prefix.begin(), std::ranges::find_if_not(prefix, isInPlace)), behind = first;
  const auto nextOfLast = [&] { return kNextLetter[GetWideTextWeights()[behind.back()].letter]; };
  while (!behind.empty() && nextOfLast() == 0) behind.pop_back();
  if (!behind.empty()) behind.back() = nextOfLast();
  return {std::move(first), std::move(behind)};
}

std::u16string GetSpelling(std::u16string_view text, bool last) {
  std::u16string spelling(text);
  std::ranges::transform(spelling, spelling.begin(), last ? UpperOf : LowerOf);
  return spelling;
}

int CompareWideText(const std::byte* left, size_t leftSize, const std::byte* right,
                    size_t rightSize, bool ignoreCase) {
  const TTextWeight* const weights = GetWideTextWeights();
  const int order = Compare(
      WideCharactersOf(left, leftSize), WideCharactersOf(right, rightSize),
      [weights](char16_t c) -> const TTextWeight& { return weights[c]; },
      [weights](char16_t c) { return IsApart(weights, c); }, ignoreCase);
  if (order != kIsApart) return order;
  const int byLetters = CompareByLetters({left, leftSize}, {right, rightSize}, ignoreCase);
  if (byLetters != 0) return byLetters;
  // The texts may still differ in where a vowel is written.
  const WideTextAt a(left, leftSize), b(right, rightSize);
  for (size_t i = 0; a[i] != 0 || b[i] != 0; ++i) {
    const char16_t x = ignoreCase ? LowerOf(a[i]) : a[i], y = ignoreCase ? LowerOf(b[i]) : b[i];
    if (x != y) return x < y ? -1 : 1;
  }
  return 0;
}

int CompareWideTextByNumbers(const std::byte* left, const std::byte* right, size_t size,
                             bool ignoreCase) {
  return Compare(WideCharactersOf(left, size), WideCharactersOf(right, size), Weigh, kNoneIsApart,
                 ignoreCase);
}

int CompareWideText(std::u16string_view left, std::u16string_view right, bool ignoreCase) {
  return CompareWideText(BytesOf(left), left.size() * 2, BytesOf(right), right.size() * 2,
                         ignoreCase);
}

bool IsSameInAnyCase(const std::byte* left, size_t leftSize, const std::byte* right,
                     size_t rightSize) {
  const WideTextAt a(left, leftSize), b(right, rightSize);
  for (size_t i = 0;; ++i) {
    if (a[i] != b[i] && ChangeUnit(a, i, Fold) != ChangeUnit(b, i, Fold)) return false;
    if (a[i] == 0) return true;
  }
}

std::u16string FoldCase(std::u16string_view text) {
  std::u16string folded(text.substr(0, text.find(u'\0')));
  for (size_t i = 0; i < folded.size(); ++i) folded[i] = ChangeUnit(text, i, Fold);
  return folded;
}

bool IsTogetherInOrder(std::u16string_view text) {
  const TornLetters& torn = TornLetters::Get();
  for (size_t i = 0; i < text.size(); ++i)
    if (torn.HasForms(text, i)) return false;
  return true;
}

std::optional<std::u16string> GetLastOfAnyCase(std::u16string_view text) {
  const TornLetters& torn = TornLetters::Get();
  std::u16string last(text);
  for (size_t i = 0; i < text.size(); ++i) {
    if (torn.HasSources(text, i)) return {};
    if (LowerOf(text[i]) == u'i') last[i] = kDotlessI;
    if (LowerOf(text[i]) == u's') last[i] = kLongS;
  }
  return last;
}

bool MatchLikePattern(std::string_view text, std::string_view pattern, bool ignoreCase) {
  if (!ignoreCase) return MatchLike(text, pattern, std::ranges::equal_to(), kFindText);
  return MatchLike(text, pattern, [](unsigned char a, unsigned char b) {
    return kWeights[a].letter == kWeights[b].letter && kWeights[a].accent == kWeights[b].accent;
  });
}

bool MatchLikePatternWide(std::u16string_view text, std::u16string_view pattern, bool ignoreCase) {
  if (!ignoreCase) return MatchLike(text, pattern, std::ranges::equal_to(), kFindText);
  return MatchLike(text, pattern, [](char16_t a, char16_t b) { return Fold(a) == Fold(b); });
}

}  // namespace krv
