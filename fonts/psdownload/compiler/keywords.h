// The keys of a font program that the compiler knows, and the values found for them.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "compiler_messages.h"
#include "ps_scanner.h"

namespace kerjet {

// Keywords that become DICT entries come first, in the order in which they are written.
// clang-format off
#define KERJET_KEYWORDS(X)                                                                        \
  X(WeightVector) X(Registry) X(version) X(Notice) X(FullName) X(FamilyName) X(Weight)            \
  X(isFixedPitch) X(ItalicAngle) X(UnderlinePosition) X(UnderlineThickness) X(FontName)           \
  X(FontBBox) X(PaintType) X(FontMatrix) X(UniqueID) X(StrokeWidth) X(XUID) X(BlendAxisTypes)     \
  X(CIDFontVersion) X(CIDFontRevision) X(CIDCount) X(UIDBase) X(BaseFontName) X(BaseFontBlend)    \
  X(BlueValues) X(OtherBlues) X(FamilyBlues) X(FamilyOtherBlues) X(BlueScale) X(BlueShift)        \
  X(BlueFuzz) X(StdHW) X(StdVW) X(StemSnapH) X(StemSnapV) X(ForceBold) X(ForceBoldThreshold)      \
  X(RndStemUp) X(LanguageGroup) X(ExpansionFactor) X(initialRandomSeed) X(Packed) X(Encoding)     \
  X(FontType) X(Private) X(CharStrings) X(lenIV) X(Erode) X(Subrs) X(BlendDesignPositions)        \
  X(BlendDesignMap) X(NDV) X(CDV) X(lenBuildCharArray) X(CIDInit) X(CIDFontName) X(CIDFontType)   \
  X(Ordering) X(Supplement) X(CIDMapOffset) X(FDBytes) X(GDBytes) X(FDArray) X(SubrMapOffset)     \
  X(SDBytes) X(SubrCount)
// clang-format on

#define KERJET_ENUMERATOR(name) name,
enum class Keyword { KERJET_KEYWORDS(KERJET_ENUMERATOR) Count };
#undef KERJET_ENUMERATOR

std::string_view KeywordName(Keyword keyword);
std::optional<Keyword> FindKeyword(std::string_view name);

// The number that a word holds; none unless the whole word is a finite decimal number.
std::optional<double> ParseDecimal(std::string_view word);

// The last value of each keyword in one dictionary and its Private dictionary. A value of the wrong
// type, or none where one is required, is fatal.
class KeywordValues {
 public:
  explicit KeywordValues(CompilerMessages& messages) : messages_(&messages) {}

  bool Seen(Keyword keyword) const { return Slot(keyword).has_value(); }
  void Set(Keyword keyword, const PsToken& value) { values_[static_cast<size_t>(keyword)] = value; }

  const PsToken& Value(Keyword keyword) const;
  int32_t KeywordInteger(Keyword keyword) const;
  int32_t KeywordInteger(Keyword keyword, int32_t absent) const {
    return Seen(keyword) ? KeywordInteger(keyword) : absent;
  }
  std::string_view KeywordString(Keyword keyword) const;
  // The words of an array or procedure, without regard to the brackets inside.
  Vector<std::string_view> Words(Keyword keyword) const;
  // Warns, and drops the rest, if there are more than `most`.
  Vector<double> ReadNumberArray(Keyword keyword, size_t most) const;
  bool IsNestedArray(Keyword keyword) const {
    return Value(keyword).text.find_first_of("[{") != std::string_view::npos;
  }

  [[noreturn]] void BadValue(Keyword keyword) const {
    messages_->ParseFatal("/%s bad value", KeywordName(keyword));
  }

 private:
  const std::optional<PsToken>& Slot(Keyword keyword) const {
    return values_[static_cast<size_t>(keyword)];
  }

  CompilerMessages* messages_;
  std::array<std::optional<PsToken>, static_cast<size_t>(Keyword::Count)> values_;
};

}  // namespace kerjet
