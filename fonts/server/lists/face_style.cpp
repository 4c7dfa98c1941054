/*
 * Tells the weight, width and slant of a face from a font's fields, a request or a PostScript
 * name, and measures how far two styles lie apart. A name is first spelt out, then split into
 * family and style, and both parts are classified, the style's words taking precedence. Distances
 * are sums of penalties, and the smallest is the nearest.
 */
#include "face_style.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>

#include "coded_names.h"
#include "logical_font.h"
#include "style_names.h"
#include "style_words.h"

namespace kerjet {
namespace {

constexpr int32_t kSemiBoldWeight = 600, kLargestWidth = 9, kNormalWidth = 5;

// Makers of CJK fonts number their weights: W3 is that of books. 0 when the name has no such
// number.
int32_t NumberedWeight(std::string_view name) {
  // The digit is the index: W3 and W4 give 400, W5 gives 500 and W7 gives 700.
  constexpr int32_t kWeights[] = {0, 200, 300, 400, 400, 500, 600, 700, 800, 900};
  const size_t at = name.find("-W");
  if (at == name.npos || at + 2 == name.size()) return 0;
  // A leading zero is skipped, so "-W03" reads as 3, while a lone "-W0" at the end gives 0.
  const char digit = name[at + 2] == '0' && at + 3 < name.size() ? name[at + 3] : name[at + 2];
  return digit > '0' && digit <= '9' ? kWeights[digit - '0'] : 0;
}

}  // namespace

int32_t WidthSide(int32_t width) { return (width > kNormalWidth) - (width < kNormalWidth); }

bool FaceStyle::IsBold() const { return weight >= kSemiBoldWeight; }

FaceStyle StyleOf(const KJFontDict& font) {
  FaceStyle style;
  style.italic = font.IsItalic();
  if (font.width > 0 && font.width <= kLargestWidth) style.width = font.width;
  // The font's own weight comes first; the logical font's is used only when there is none, and
  // then its slant can add italic but not take it away.
  if (font.weight != FontFields::kNoClass) {
    style.weight = font.weight;
  } else if (const auto& face = font.fontRecord.logFont) {
    style.weight = face->weight;
    style.italic = style.italic || face->italic;
  }
  return style;
}

FaceStyle StyleOfRequest(const KJStyleRequest& request) {
  FaceStyle style;
  if (request.bold) style.weight = kBoldWeight;
  style.italic = request.italic != 0;
  return style;
}

FaceStyle WithAddedStyle(FaceStyle style, const StyleClasses& added) {
  constexpr StyleClasses kPlain;
  // A plain value means that the added words say nothing of this property, so "Light" with an
  // added "Italic" keeps its 300.
  if (added.weight != kPlain.weight) style.weight = added.weight;
  if (added.width != kPlain.width) style.width = added.width;
  if (added.italic) style.italic = true;
  return style;
}

FaceStyle StyleOfPSName(std::string_view name) {
  // Words behind a comma were added to a name that may tell a style of its own.
  if (const size_t comma = name.rfind(','); comma != name.npos) {
    // Only a name with a single comma is split, so the recursion goes one level deep. For
    // "Sample-Light,Bold" the inner call gives 300 and the added word makes it 700.
    const std::string_view before = name.substr(0, comma);
    if (const auto added = ReadStyle(name.substr(comma + 1));
        added && before.find(',') == name.npos)
      return WithAddedStyle(StyleOfPSName(before), *added);
  }
  String spelt = SpellOutStyleWords(SpellOutPSName(name)), family, styleName;
  std::ranges::replace(spelt, ',', '-');
  // DFKai's regular face has "-SB" in its name, which means semibold elsewhere.
  constexpr std::string_view kSeries = "-SB";
  if (const size_t at = spelt.find(kSeries); at != spelt.npos && spelt.find("DFKai") < at)
    spelt.erase(at, kSeries.size());
  DeriveFamilyAndStyle({spelt, "", ""}, family, styleName, false);

  // The first word names the design: "Blackletter" isn't black.
  const size_t blank = std::min(family.find(' '), family.size());
  const StyleClasses ofStyle = ClassifyStyleName(styleName);
  const StyleClasses ofFamily = ClassifyStyleName(std::string_view(family).substr(blank));
  constexpr StyleClasses kPlain;
  FaceStyle style;
  style.weight = ofStyle.weight != kPlain.weight ? ofStyle.weight : ofFamily.weight;
  style.width = ofStyle.width != kPlain.width ? ofStyle.width : ofFamily.width;
  if (family.ends_with(" Cond")) style.width = ClassifyStyleName("Condensed").width;
  style.italic = ofStyle.italic || ofFamily.italic;
  // Comes after the words, so a numbered weight overrides theirs.
  if (const int32_t weight = NumberedWeight(spelt)) style.weight = weight;
  return style;
}

int32_t DesignSizeOf(std::string_view name) {
  constexpr int32_t kUsualSize = 10;
  const size_t at = name.find_first_of("0123456789");
  int32_t size = kUsualSize;
  // On failure, as with a number too large for the type, from_chars leaves the usual size in
  // place.
  if (at != name.npos) std::from_chars(name.data() + at, name.data() + name.size(), size);
  return size;
}

int32_t DesignSizeDistance(int32_t wanted, std::string_view face) {
  const int32_t size = DesignSizeOf(face);
  // Doubling makes room for the tie-break: from 10, size 12 is at 3 and size 8 at 4.
  return 2 * std::abs(size - wanted) - (size > wanted);
}

int32_t StyleDistance(const FaceStyle& wanted, const FaceStyle& face) {
  constexpr int32_t kOtherBoldness = 3000, kOtherSlant = 2000, kOtherWidth = 250, kWidthStep = 50;
  int32_t distance = 2 * std::abs(face.weight - wanted.weight) - (face.weight > wanted.weight);
  distance += kWidthStep * std::abs(face.width - wanted.width);
  if (face.IsBold() != wanted.IsBold()) distance += kOtherBoldness;
  if (face.italic != wanted.italic) distance += kOtherSlant;
  if (WidthSide(face.width) != WidthSide(wanted.width)) distance += kOtherWidth;
  return distance;
}

bool IsSameStyleClass(const FaceStyle& a, const FaceStyle& b) {
  return a.IsBold() == b.IsBold() && a.italic == b.italic &&
         WidthSide(a.width) == WidthSide(b.width);
}

}  // namespace kerjet
