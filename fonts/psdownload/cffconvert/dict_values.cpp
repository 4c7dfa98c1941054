/*
 * Turns the bytes of a DICT into a map from keys to checked values, and fills the gaps with
 * defaults. Parse finds an entry's rule in kRules, tests the operand count and stores numbers,
 * integers or texts; numbers go through ReadNumbers, which also splits blends by master. Several
 * DICTs can go into one object, where the first value of a key wins and blendMasters_ carries
 * over, so ApplyDefaults has to come after the last Parse.
 */
#include "dict_values.h"

#include <algorithm>
#include <charconv>

#include "cff_converter.h"
#include "cff_numbers.h"
#include "postscript_text.h"

namespace kerjet {
namespace {

using enum CffKey;

enum class Form { Integer, Fixed, Fixed230, Text };

struct KeyRule {
  CffKey key;
  Form form;
  // Both limits count raw operands, before a blend is split: 14 BlueValues for 16 masters make
  // 224.
  uint16_t fewest = 1;
  uint16_t most = 1;  // where the value may be blended, enough for 16 masters
};

// clang-format off
constexpr KeyRule kRules[] = {
    {Version, Form::Integer},                {Notice, Form::Integer},
    {FullName, Form::Integer},               {FamilyName, Form::Integer},
    {Weight, Form::Integer},                 {FontBBox, Form::Fixed, 4, 64},
    {BlueValues, Form::Fixed, 0, 224},       {OtherBlues, Form::Fixed, 0, 160},
    {FamilyBlues, Form::Fixed, 0, 224},      {FamilyOtherBlues, Form::Fixed, 0, 160},
    {StdHW, Form::Fixed, 0, 16},             {StdVW, Form::Fixed, 0, 16},
    {UniqueID, Form::Integer},               {XUID, Form::Integer, 1, 16},
    {Charset, Form::Integer},                {Encoding, Form::Integer},
    {CharStrings, Form::Integer},            {Private, Form::Integer, 2, 2},
    {Subrs, Form::Integer},                  {DefaultWidthX, Form::Fixed},
    {NominalWidthX, Form::Fixed},            {Copyright, Form::Integer},
    {IsFixedPitch, Form::Fixed, 1, 16},      {ItalicAngle, Form::Fixed, 1, 16},
    {UnderlinePosition, Form::Fixed, 1, 16}, {UnderlineThickness, Form::Fixed, 1, 16},
    {PaintType, Form::Fixed},                {CharstringType, Form::Integer},
    {FontMatrix, Form::Text, 6, 6},          {StrokeWidth, Form::Fixed, 1, 16},
    {BlueScale, Form::Fixed230, 1, 16},      {BlueShift, Form::Fixed, 1, 16},
    {BlueFuzz, Form::Fixed, 1, 16},          {StemSnapH, Form::Fixed, 0, 192},
    {StemSnapV, Form::Fixed, 0, 192},        {ForceBold, Form::Fixed, 1, 16},
    {ForceBoldThreshold, Form::Fixed},       {LenIV, Form::Integer},
    {LanguageGroup, Form::Integer},          {ExpansionFactor, Form::Fixed230},
    {InitialRandomSeed, Form::Fixed},        {PostScript, Form::Integer},
    {BaseFontName, Form::Integer},           {BaseFontBlend, Form::Fixed, 1, 16},
    {MultipleMaster, Form::Fixed, 5, 8},     {BlendAxisTypes, Form::Integer, 1, 4},
    {ROS, Form::Integer, 3, 3},              {CIDFontVersion, Form::Text},
    {CIDFontType, Form::Integer},            {CIDCount, Form::Integer},
    {UIDBase, Form::Integer},                {FDArray, Form::Integer},
    {FDSelect, Form::Integer},               {FontName, Form::Integer},
};
// clang-format on

// The text goes into the font program as it is, so it must be a number and nothing else.
String NumberText(const CffOperand& operand) {
  if (operand.IsReal()) {
    String text = CffRealToText(operand.real);
    double value;
    // The end must be tested because from_chars stops at the first character that doesn't fit: of
    // 1.2.3 it reads 1.2 and reports no error. Such a text gives way to one made from
    // operand.value.
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error == std::errc() && end == text.data() + text.size()) return text;
  }
  return FormatReal(operand.value, 10);
}

}  // namespace

void DictValues::Parse(platform::ByteView dict) {
  for (CffDictReader entry(dict); entry.Next();) {
    const KeyRule* rule = std::ranges::find(kRules, entry.Key(), &KeyRule::key);
    if (rule == std::end(kRules) || Has(entry.Key())) continue;
    const auto operands = entry.Operands();
    const bool blendable = rule->form == Form::Fixed || rule->form == Form::Fixed230;
    const bool fits = operands.size() >= rule->fewest && operands.size() <= rule->most &&
                      (entry.Masters() == 0 || blendable);
    // The rule for BlueValues allows no operands, yet an empty entry is not stored: Number and
    // Integer read index 0 of a key that is present.
    if (!fits || operands.empty()) continue;

    Value& value = values_[entry.Key()];
    if (blendable) {
      value.numbers =
          ReadNumbers(entry, rule->form == Form::Fixed ? FloatToFixed : FloatToFixed230);
      continue;
    }
    for (const CffOperand& operand : operands) {
      if (rule->form == Form::Text) {
        value.texts.push_back(NumberText(operand));
      } else {
        value.integers.push_back(operand.Integer());
      }
    }
  }
}

Vector<DictNumber> DictValues::ReadNumbers(const CffDictReader& entry, int32_t (*convert)(double)) {
  const auto operands = entry.Operands();
  const size_t masters = std::max<size_t>(entry.Masters(), 1);
  if (masters > 1) {
    // A wrong operand count only skips the entry, but a wrong number of masters fails the
    // conversion, since lanes are later matched with weights by index. After a blend for 4
    // masters, one for 2 fails even in a later DICT.
    if (masters > kMaxMasters || operands.size() % masters != 0 ||
        (blendMasters_ != 0 && blendMasters_ != masters)) {
      CffConvFail(CffConvFault::WrongMasterCount);
    }
    blendMasters_ = masters;
  }
  Vector<DictNumber> numbers;
  for (size_t i = 0; i < operands.size(); ++i) {
    const Fixed number = convert(operands[i].value);
    // The operands of one value stand together: with 4 masters, operand 5 is lane 1 of the second
    // value. Without a blend, each operand starts a value of its own.
    if (i % masters == 0) numbers.emplace_back(number);
    numbers.back()[i % masters] = number;
  }
  return numbers;
}

void DictValues::ApplyDefaults(int32_t unitsPerEm) {
  // Each number must be in the format that kRules gives its key, hence 2.30 for BlueScale and
  // ExpansionFactor.
  const std::pair<CffKey, Fixed> numbers[] = {
      {IsFixedPitch, 0},
      {ItalicAngle, 0},
      {UnderlinePosition, -100 * kFixedOne},
      {UnderlineThickness, 50 * kFixedOne},
      {PaintType, 0},
      {StrokeWidth, 0},
      {BlueScale, FloatToFixed230(0.039625)},
      {BlueShift, 7 * kFixedOne},
      {BlueFuzz, kFixedOne},
      {ExpansionFactor, FloatToFixed230(0.06)},
      {InitialRandomSeed, 0},
  };
  for (auto [key, number] : numbers) values_.try_emplace(key, Value{.numbers = {number}});
  constexpr std::pair<CffKey, int32_t> kIntegers[] = {
      {CharstringType, 2}, {LenIV, -1}, {CIDFontType, 0}, {CIDCount, 8720}};
  for (auto [key, integer] : kIntegers) values_.try_emplace(key, Value{.integers = {integer}});
  const String unit = FormatReal(1.0 / unitsPerEm, 9);
  values_.try_emplace(FontMatrix, Value{.texts = {unit, "0", "0", unit, "0", "0"}});
  values_.try_emplace(FontBBox, Value{.numbers = Vector<DictNumber>(4, 0)});
}

size_t DictValues::CountPresent(std::span<const CffKey> keys) const {
  return std::ranges::count_if(keys, [&](CffKey key) { return Has(key); });
}

// An offset of two bytes counts as unsigned.
size_t DictValues::Offset(CffKey key, size_t index) const {
  // Read as signed, 40000 in two bytes arrives as -25536, and the cast to uint16_t gives 40000
  // again. An absent key gives 0.
  const int32_t offset = Has(key) ? Integers(key)[index] : 0;
  return offset < 0 && offset >= INT16_MIN ? static_cast<uint16_t>(offset)
                                           : static_cast<uint32_t>(offset);
}

// Absent keys share one empty Value, so the getters need no special case. Their spans point into
// the map and are stale once SetIntegers or SetTexts replaces the vector they view.
const DictValues::Value& DictValues::Find(CffKey key) const {
  static const Value kAbsent;
  const auto found = values_.find(key);
  return found == values_.end() ? kAbsent : found->second;
}

}  // namespace kerjet
