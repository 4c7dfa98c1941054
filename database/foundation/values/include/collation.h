// The order of text. It is part of the database file, since indexes are stored in it, and therefore
// the same on every machine: symbols, digits, letters; a, A, accented a, b.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>

namespace krv {

// Compares two texts: below 0, 0 or above 0. Letters decide first, over the whole text, then accents, then case. 2
// and -2 mean that the texts differ in their letters, 1 and -1 that only accents or case tell them apart. When both
// texts are only the beginnings of longer ones, 1 and -1 decide nothing, as letters behind them may.
//
// Unless case is ignored, 0 means equal characters throughout, so equal text can be found by
// hashing its bytes. Text ends at its first zero character or at the end of the view.
int CompareText(std::string_view left, std::string_view right, bool ignoreCase = false);

// A number for the first letters of a text: of two texts with different numbers, the one with the
// lower number comes first. Equal numbers decide nothing. Saves sorts most comparisons.
inline constexpr size_t kTextPrefixLetters = 7;
uint64_t GetTextPrefix(std::string_view text);

// GetTextPrefix for UTF-16 text, with `size` in bytes, for the letters behind the first `from`.
inline constexpr size_t kWideTextPrefixLetters = 3;
uint64_t GetWideTextPrefix(const std::byte* text, size_t size, size_t from = 0);

// A text that comes after every text that begins with `prefix`, whatever their case and accents;
// empty when there is none.
std::string GetTextAfterPrefix(std::string_view prefix);

// Where texts that begin with a UTF-16 prefix lie in the order: from the first text on, and before the
// second one. These may be empty: then there is no such bound.
std::pair<std::u16string, std::u16string> GetWideTextsAround(std::u16string_view prefix);

// The first or the last one, in the order, of all texts that equal this one when case is ignored. For narrow text,
// these are LowerCase and UpperCase.
std::u16string GetSpelling(std::u16string_view text, bool last);

// CompareText for UTF-16 text at any address, such as inside a record. The sizes are in bytes.
int CompareWideText(const std::byte* left, size_t leftSize, const std::byte* right,
                    size_t rightSize, bool ignoreCase = false);
int CompareWideText(std::u16string_view left, std::u16string_view right, bool ignoreCase = false);

// The collation knows the case of Latin, plain Greek and Russian letters only, since indexes depend on it. The
// functions below know the case of all letters.

// Whether two texts of UTF-16 are the same but for case. The signs of kelvin and the like, which
// some texts have in place of a letter, stay characters of their own.
bool IsSameInAnyCase(const std::byte* left, size_t leftSize, const std::byte* right,
                     size_t rightSize);
// Case folding: the same result for all texts that differ only in case, and for no other text.
std::u16string FoldCase(std::u16string_view text);
// Whether all texts that are the same but for case lie together in the order that ignores case.
bool IsTogetherInOrder(std::u16string_view text);
// For a text in capitals or in small letters: the end of the range, in the order that ignores case, in which all
// texts lie that a change of case turns into it. The range begins with the text itself. Nothing when other texts lie
// in between.
std::optional<std::u16string> GetLastOfAnyCase(std::u16string_view text);

// The beginning of a UTF-16 text in an index key, which is compared before the whole texts are read. Its bytes are
// the text's characters if each of them is a letter in its place. Combining marks, and vowels that are written before
// their consonant, would shift the rest: then the bytes are the numbers of the letters.
struct TCutWideText {
  std::span<const std::byte> Bytes;
  bool HasLetters = false;
};
bool HasLettersInPlace(const std::byte* text, size_t size);
void WriteLetters(const std::byte* text, size_t size, std::span<std::byte> letters);
int CompareLetters(TCutWideText left, TCutWideText right);  // -2, 2, or 0, which decides nothing
uint64_t GetLettersPrefix(std::span<const std::byte> letters, size_t from);

// The order that wide text had in older versions, and still has in their indexes: characters that code page 1252 and
// the Latin alphabet lack go by their number. The same texts are equal in both orders.
int CompareWideTextByNumbers(const std::byte* left, const std::byte* right, size_t size,
                             bool ignoreCase);

// SQL's LIKE: '%' stands for any run of characters, '_' for any one; there is no escape character.
bool MatchLikePattern(std::string_view text, std::string_view pattern, bool ignoreCase);
bool MatchLikePatternWide(std::u16string_view text, std::u16string_view pattern, bool ignoreCase);

}  // namespace krv
