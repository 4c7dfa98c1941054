#include "cff_font.h"

#include <algorithm>
#include <cmath>

#include "cff_dict.h"
#include "font_limits.h"

namespace kerjet {
namespace {

using platform::ByteView;

// `fontDict` is a Top DICT or a member of an FDArray.
StemWidths ReadStems(ByteView cff, ByteView fontDict) {
  ByteView privateDict;
  for (CffDictReader dict(fontDict); dict.Next();) {
    if (dict.Key() == CffKey::Private)
      privateDict = cff.Slice(dict.Operand(1).Unsigned(), dict.Operand(0).Unsigned());
  }
  StemWidths stems;
  for (CffDictReader dict(privateDict); dict.Next();) {
    if (dict.Operands().empty()) continue;
    if (dict.Key() == CffKey::StdHW) stems.horizontal = dict.Operand(0).value;
    if (dict.Key() == CffKey::StdVW) stems.vertical = dict.Operand(0).value;
  }
  return stems;
}

std::optional<double> ReadVerticalScale(ByteView fontDict) {
  for (CffDictReader dict(fontDict); dict.Next();)
    if (dict.Key() == CffKey::FontMatrix) return dict.Operand(3).value;
  return std::nullopt;
}

}  // namespace

int32_t UnitsPerEmOfScale(double verticalScale) {
  const double units = std::round(1 / std::max(std::abs(verticalScale), 1e-9));
  return units >= 1 && units <= UINT16_MAX ? static_cast<int32_t>(units) : 1000;
}

CffHeader::CffHeader(ByteView cff)
    : set(cff), fontName(set.names.Text(0)), verticalScale(ReadVerticalScale(set.topDicts[0])) {
  for (CffDictReader dict(set.topDicts[0]); dict.Next();) {
    const std::span<const CffOperand> operands = dict.Operands();
    if (operands.empty()) continue;
    const CffOperand& first = operands.front();
    const auto text = [&](size_t i) { return set.StringForSID(dict.Operand(i).Unsigned()); };
    // clang-format off
    switch (dict.Key()) {
      case CffKey::FullName: fullName = text(0); break;
      case CffKey::FamilyName: familyName = text(0); break;
      case CffKey::Weight: weight = text(0); break;
      case CffKey::IsFixedPitch: isFixedPitch = first.value != 0; break;
      case CffKey::ItalicAngle: italicAngle = first.value; break;
      case CffKey::UnderlinePosition: underlinePosition = first.value; break;
      case CffKey::UnderlineThickness: underlineThickness = first.value; break;
      case CffKey::CharstringType: charstringType = first.Integer(); break;
      case CffKey::Charset: charset = first.Unsigned(); break;
      case CffKey::Encoding: encoding = first.Unsigned(); break;
      case CffKey::CharStrings: charStrings = first.Unsigned(); break;
      case CffKey::FDArray: fdArray = first.Unsigned(); break;
      case CffKey::FDSelect: fdSelect = first.Unsigned(); break;
      // clang-format on
      case CffKey::FontBBox:
        for (size_t i = 0; i < fontBBox.size(); ++i)
          fontBBox[i] = dict.Operand(i * std::max<size_t>(dict.Masters(), 1)).value;
        break;
      case CffKey::ROS:
        registry = text(0);
        ordering = text(1);
        supplement = dict.Operand(2).Integer();
        break;
      case CffKey::BlendAxisTypes:
        axisNames.clear();
        for (size_t i = 0; i < std::min(operands.size(), kMaxDesignAxes); ++i)
          axisNames.push_back(text(i));
        break;
      case CffKey::MultipleMaster:  // the number of masters, the design vector, three more
        designVector.clear();
        for (size_t i = 1; i + 3 < operands.size(); ++i) designVector.push_back(operands[i].value);
        break;
      default:
        break;
    }
  }
  if (charStrings == 0) throw platform::DamagedData();
  designVector.resize(axisNames.size());
}

CffFont::CffFont(ByteView cff) : header_(cff) {
  const size_t glyphCount = CffIndex(cff, header_.charStrings).Count();
  if (glyphCount == 0) throw platform::DamagedData();
  charset_ = ReadCffCharset(cff, header_.charset, glyphCount, header_.IsCIDKeyed());
  if (header_.IsCIDKeyed()) {
    ReadFontDicts();
    InvertCharset();
  } else {
    stems_.push_back(ReadStems(cff, header_.set.topDicts[0]));
    unitsPerEm_ = UnitsPerEmOfScale(header_.verticalScale.value_or(0.001));
  }
}

void CffFont::ReadFontDicts() {
  const ByteView cff = header_.set.data;
  const CffIndex fontDicts(cff, header_.fdArray);
  for (size_t i = 0; i < std::min<size_t>(fontDicts.Count(), UINT8_MAX + 1); ++i)
    stems_.push_back(ReadStems(cff, fontDicts[i]));
  if (header_.fdSelect) fontDictOfGlyph_ = ReadCffFDSelect(cff, header_.fdSelect, charset_.size());

  // The matrices of the font and of its dictionaries multiply; without any, the em has 1000 units.
  const std::optional<double> inner = ReadVerticalScale(fontDicts[0]);
  if (header_.verticalScale || inner)
    unitsPerEm_ = UnitsPerEmOfScale(header_.verticalScale.value_or(1) * inner.value_or(1));
}

void CffFont::InvertCharset() {
  indexOfCID_.resize(std::ranges::max(charset_) + 1);
  for (size_t index = charset_.size(); index-- > 0;) {
    indexOfCID_[charset_[index]] = static_cast<uint16_t>(index);
    identity_ &= charset_[index] == index;
  }
}

StemWidths CffFont::Stems(size_t glyphIndex) const {
  const size_t fontDict = glyphIndex < fontDictOfGlyph_.size() ? fontDictOfGlyph_[glyphIndex] : 0;
  return fontDict < stems_.size() ? stems_[fontDict] : StemWidths();
}

}  // namespace kerjet
