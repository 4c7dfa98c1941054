#include "style_words.h"

#include <algorithm>

#include "ignoring_case.h"

namespace kerjet {
namespace {

// clang-format off
struct StyleWord {
  std::string_view english, others;  // parted by blanks; letters beyond ASCII in both cases
};
constexpr StyleWord kStyleWords[] = {
    {"Bold",
     "fett gras grassetto negrita negreta negrito vet fet fed halvfet lihavoitu lihava kalın krepko "
     "lodia pogrubiony pogrubiona félkövér tučné tučný полужирный Полужирный жирный Жирный έντονα "
     "Έντονα đậm Đậm 粗体 粗體 太字 ボールド 굵게 굵은"},
    {"Semibold", "halbfett demigras"},
    {"Italic",
     "ita kursiv kursivoitu kursivoi italique itálico itálica cursiva cursivo cursief corsivo kursywa "
     "kurzíva dőlt italik İtalik poševno ležeče etzana курсив Курсив πλάγια Πλάγια nghiêng 斜体 斜體 "
     "イタリック 기울임꼴 slanted inclined"},
    {"Light", "leicht mager maigre"},
    {"Condensed", "schmal étroit"}};
// clang-format on

bool IsSmall(char c) { return c >= 'a' && c <= 'z'; }
bool IsSeparator(char c) { return c == ' ' || c == '-' || c == ','; }

bool EndsWithWord(std::string_view text, std::string_view word) {
  if (text.size() < word.size()) return false;
  const size_t start = text.size() - word.size();
  return platform::EqualIgnoringCase(text.substr(start), word) &&
         (start == 0 || IsSeparator(text[start - 1]) ||
          (IsSmall(text[start - 1]) && !IsSmall(text[start])));
}

// The row and the length of the word that ends the text.
std::pair<const StyleWord*, size_t> FindLastWord(std::string_view text) {
  for (const StyleWord& row : kStyleWords) {
    for (std::string_view rest = row.others; !rest.empty();) {
      const std::string_view word = rest.substr(0, rest.find(' '));
      if (EndsWithWord(text, word)) return {&row, word.size()};
      rest.remove_prefix(std::min(word.size() + 1, rest.size()));
    }
  }
  return {};
}

}  // namespace

String SpellOutStyleWords(std::string_view name) {
  constexpr int kMostWords = 4;
  String spelt(name);
  if (spelt.ends_with('O') && spelt.find('-') < spelt.size() - 2 && IsSmall(spelt.end()[-2]))
    spelt += "blique";
  size_t end = spelt.size();
  for (int words = 0; words < kMostWords && end > 0; ++words) {
    const auto [row, length] = FindLastWord(std::string_view(spelt).substr(0, end));
    if (!row) break;
    end -= length;
    spelt.replace(end, length, row->english);
    while (end > 0 && IsSeparator(spelt[end - 1])) --end;
  }
  return spelt;
}

std::optional<StyleClasses> ReadStyle(std::string_view text) {
  constexpr size_t kLongest = 127;
  if (text.size() > kLongest) return std::nullopt;
  return ReadStyleWords(SpellOutStyleWords(String("-").append(text)));
}

}  // namespace kerjet
