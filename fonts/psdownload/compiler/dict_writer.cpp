/*
 * Translates the keywords of a Type 1 or CID-keyed font into CFF dictionaries. Each Emit method
 * walks a table of rules, or picks a few from it, and hands them to EmitDictKey, which calls the
 * rule's handler for keywords that the font has. A handler appends the operands and returns true,
 * or appends nothing and returns false; the operator follows only in the first case. The handler
 * for FontMatrix depends on impliedMatrix_, so the Emit methods that use it set that first.
 */
#include "dict_writer.h"

#include <algorithm>

#include "cff_numbers.h"
#include "font_limits.h"

namespace kerjet {
namespace {

constexpr size_t kMaxArrayValues = 64;
constexpr size_t kMaxDeltaValues = 14;  // for each master
constexpr double kDefaultMatrix[] = {0.001, 0, 0, 0.001, 0, 0};
constexpr double kUnitMatrix[] = {1, 0, 0, 1, 0, 0};

void PutReals(Bytes& dict, std::span<const double> values) {
  for (double value : values) DictPutReal(dict, value);
}

Vector<double> ReadFontMatrix(const KeywordValues& keys) {
  // The limit given to ReadNumberArray is the wanted count, and the check below catches shorter
  // arrays.
  Vector<double> values = keys.ReadNumberArray(Keyword::FontMatrix, std::size(kDefaultMatrix));
  if (values.size() != std::size(kDefaultMatrix)) keys.BadValue(Keyword::FontMatrix);
  return values;
}

}  // namespace

struct DictWriter::Rule {
  Keyword keyword;
  CffKey key;
  Handler handler;
  // The value that a reader assumes if the entry is missing, which is therefore left out. Without
  // one, the comparison in PutNumberKey is false and the number is written.
  std::optional<double> byDefault = {};
};

using K = Keyword;
using W = DictWriter;

// The rules leave out UniqueID, UIDBase and XUID, by which a printer finds glyphs that it has drawn
// before: two fonts of a job may have the same.
const W::Rule W::kTopRules[] = {
    {K::Registry, CffKey::ROS, &W::PutROS},
    {K::version, CffKey::Version, &W::PutStringKey},
    {K::Notice, CffKey::Notice, &W::PutStringKey},
    {K::FullName, CffKey::FullName, &W::PutStringKey},
    {K::FamilyName, CffKey::FamilyName, &W::PutStringKey},
    {K::Weight, CffKey::Weight, &W::PutStringKey},
    {K::isFixedPitch, CffKey::IsFixedPitch, &W::PutBooleanKey},
    {K::ItalicAngle, CffKey::ItalicAngle, &W::PutNumberOrBlend, 0},
    {K::UnderlinePosition, CffKey::UnderlinePosition, &W::PutNumberOrBlend, -100},
    {K::UnderlineThickness, CffKey::UnderlineThickness, &W::PutNumberOrBlend, 50},
    {K::FontName, CffKey::FontName, &W::PutStringKey},
    {K::FontBBox, CffKey::FontBBox, &W::PutFontBBox},
    {K::PaintType, CffKey::PaintType, &W::PutNumberKey, 0},
    {K::FontMatrix, CffKey::FontMatrix, &W::PutFontMatrix},
    {K::StrokeWidth, CffKey::StrokeWidth, &W::PutNumberOrBlend, 0},
    {K::BlendAxisTypes, CffKey::BlendAxisTypes, &W::PutBlendAxisTypes},
    {K::CIDFontVersion, CffKey::CIDFontVersion, &W::PutNumberKey, 0},
    {K::CIDFontRevision, CffKey::CIDFontRevision, &W::PutNumberKey, 0},
    {K::CIDCount, CffKey::CIDCount, &W::PutNumberKey, 8720},
    {K::BaseFontName, CffKey::BaseFontName, &W::PutStringKey},
    {K::BaseFontBlend, CffKey::BaseFontBlend, &W::PutDeltaArray},
};

// Two rules write LanguageGroup. PutLanguageGroup gives way if the font has RndStemUp, so the
// operator can't appear twice.
const W::Rule W::kPrivateRules[] = {
    {K::BlueValues, CffKey::BlueValues, &W::PutDeltaArray},
    {K::OtherBlues, CffKey::OtherBlues, &W::PutDeltaArray},
    {K::FamilyBlues, CffKey::FamilyBlues, &W::PutDeltaArray},
    {K::FamilyOtherBlues, CffKey::FamilyOtherBlues, &W::PutDeltaArray},
    {K::BlueScale, CffKey::BlueScale, &W::PutNumberOrBlend, 0.039625},
    {K::BlueShift, CffKey::BlueShift, &W::PutNumberOrBlend, 7},
    {K::BlueFuzz, CffKey::BlueFuzz, &W::PutNumberOrBlend, 1},
    {K::StdHW, CffKey::StdHW, &W::PutDeltaArray},
    {K::StdVW, CffKey::StdVW, &W::PutDeltaArray},
    {K::StemSnapH, CffKey::StemSnapH, &W::PutDeltaArray},
    {K::StemSnapV, CffKey::StemSnapV, &W::PutDeltaArray},
    {K::ForceBold, CffKey::ForceBold, &W::PutForceBold},
    {K::ForceBoldThreshold, CffKey::ForceBoldThreshold, &W::PutNumberKey, 0},
    {K::RndStemUp, CffKey::LanguageGroup, &W::PutRndStemUp},
    {K::LanguageGroup, CffKey::LanguageGroup, &W::PutLanguageGroup, 0},
    {K::ExpansionFactor, CffKey::ExpansionFactor, &W::PutNumberKey, 0.06},
    {K::initialRandomSeed, CffKey::InitialRandomSeed, &W::PutNumberKey, 0},
};

void DictWriter::EmitTopDict(Bytes& dict) { EmitDictRange(dict, kDefaultMatrix); }

// In a CIDFont the matrix that can be left out is the identity, as the scaling to 0.001 is
// expected from the font dictionaries.
void DictWriter::EmitCIDTopDict(Bytes& dict) { EmitDictRange(dict, kUnitMatrix); }

// A glyph's matrix is the product of the CIDFont's and the font dictionary's. A missing one counts
// as the identity, unless both are missing.
void DictWriter::EmitFontDict(Bytes& dict, const KeywordValues& cidFont) {
  const bool hasOuterMatrix =
      cidFont.Seen(K::FontMatrix) && !std::ranges::equal(ReadFontMatrix(cidFont), kUnitMatrix);
  // The empty span equals no matrix of six values, so under an outer matrix such as 0.001 0 0
  // 0.001 0 0 the font dictionary's own is written whatever it is. Otherwise the default one is
  // left out.
  EmitDictRange(dict, hasOuterMatrix ? std::span<const double>() : kDefaultMatrix);
}

void DictWriter::EmitDictRange(Bytes& dict, std::span<const double> impliedMatrix) {
  impliedMatrix_ = impliedMatrix;
  // The table's order is the order in the dictionary. Registry stands first because CFF wants ROS
  // to be the first operator of a CID-keyed font.
  for (const Rule& rule : kTopRules) EmitDictKey(rule, dict);
}

void DictWriter::EmitPrivateDict(Bytes& dict) {
  for (const Rule& rule : kPrivateRules) EmitDictKey(rule, dict);
}

void DictWriter::EmitSyntheticDict(Bytes& dict) {
  impliedMatrix_ = kDefaultMatrix;
  // The result of find is used unchecked, so these keywords must stay in kTopRules.
  for (Keyword keyword : {K::FullName, K::ItalicAngle, K::FontMatrix})
    EmitDictKey(*std::ranges::find(kTopRules, keyword, &Rule::keyword), dict);
}

void DictWriter::StdVWFromErode(Bytes& dict) {
  constexpr size_t kWidthWord = 15;  // in the usual text of the procedure
  // Derives the stem width from the Erode procedure if the font gives no StdVW itself. A procedure
  // that is too short, or has no number at the expected word, adds nothing.
  if (keys_.Seen(K::StdVW) || !keys_.Seen(K::Erode) || !keys_.Value(K::Erode).IsList()) return;
  const Vector<std::string_view> words = keys_.Words(K::Erode);
  const std::optional<double> width =
      words.size() > kWidthWord ? ParseDecimal(words[kWidthWord]) : std::nullopt;
  if (!width) return;
  DictPutReal(dict, std::trunc(*width));
  PutOperator(dict, CffKey::StdVW);
}

void DictWriter::EmitDictKey(const Rule& rule, Bytes& dict) {
  // The operator comes after its operands in a CFF dictionary, so it can wait for the handler's
  // answer.
  if (keys_.Seen(rule.keyword) && (this->*rule.handler)(rule, dict)) PutOperator(dict, rule.key);
}

bool DictWriter::WarnEmptyArray(const Rule& rule) {
  // An empty BlueValues is usual in Type 1 fonts and brings no warning. The result is false so
  // that handlers can return it directly.
  if (rule.keyword != K::BlueValues)
    messages_.ParseWarning("empty /%s array (ignored)", KeywordName(rule.keyword));
  return false;
}

bool DictWriter::PutROS(const Rule&, Bytes& dict) {
  // The rule tests for Registry alone; Ordering and Supplement are read here without a test of
  // their own. CFF fixes this order of the three operands.
  for (Keyword keyword : {K::Registry, K::Ordering})
    CffEncodeInt(dict, strings_.AddString(keys_.KeywordString(keyword)));
  CffEncodeInt(dict, keys_.KeywordInteger(K::Supplement));
  return true;
}

// Warns of a bad value, and leaves the entry out: the glyphs look the same without it.
bool DictWriter::WarnBadValue(const Rule& rule) {
  messages_.ParseWarning("/%s bad value (ignored)", KeywordName(rule.keyword));
  return false;
}

// Strings keep their PostScript escapes.
bool DictWriter::PutStringKey(const Rule& rule, Bytes& dict) {
  const PsToken& value = keys_.Value(rule.keyword);
  const bool isText = value.kind == PsToken::Kind::String || value.kind == PsToken::Kind::Name;
  if (!isText && !value.IsNumber()) return WarnBadValue(rule);
  // A number is also accepted, and is stored as its text, not its value.
  CffEncodeInt(dict, strings_.AddString(value.text));
  return true;
}

bool DictWriter::PutBooleanKey(const Rule& rule, Bytes& dict) {
  const PsToken& value = keys_.Value(rule.keyword);
  const std::optional<double> number = value.Number();
  // False is the default in CFF, so it is left out. Numbers are accepted as well: 0 counts as
  // false and others as true.
  if (value.Is("false") || number == 0) return false;
  if (!value.Is("true") && !number) return WarnBadValue(rule);
  CffEncodeInt(dict, 1);
  return true;
}

bool DictWriter::PutNumberKey(const Rule& rule, Bytes& dict) {
  const PsToken& value = keys_.Value(rule.keyword);
  if (!value.IsNumber()) return WarnBadValue(rule);
  // Text that ParseDecimal can't read counts as 0, which drops the entry if its default is 0.
  const double number = value.kind == PsToken::Kind::Integer ? value.IntegerValue()
                                                             : ParseDecimal(value.text).value_or(0);
  if (number == rule.byDefault) return false;
  DictPutReal(dict, number);
  return true;
}

bool DictWriter::PutNumberOrBlend(const Rule& rule, Bytes& dict) {
  // An array holds one value for each master; a single number holds for the whole font.
  if (keys_.Value(rule.keyword).kind != PsToken::Kind::Array) return PutNumberKey(rule, dict);
  return PutBlend(rule, keys_.ReadNumberArray(rule.keyword, kMaxMasters), dict);
}

bool DictWriter::PutNumberArray(const Rule& rule, Bytes& dict) {
  if (!keys_.Value(rule.keyword).IsList()) return WarnBadValue(rule);
  const Vector<double> values = keys_.ReadNumberArray(rule.keyword, kMaxArrayValues);
  PutReals(dict, values);
  return !values.empty() || WarnEmptyArray(rule);
}

bool DictWriter::PutFontBBox(const Rule& rule, Bytes& dict) {
  // Tests for an empty list here, so it brings the warning of a bad value and not that of an empty
  // array.
  if (!keys_.Value(rule.keyword).IsList() || keys_.Words(rule.keyword).empty())
    return WarnBadValue(rule);
  // Nested arrays hold, for each side of the box, a value for each master. A flat array is written
  // without blending even if the font has several masters.
  if (masters_ == 1 || !keys_.IsNestedArray(rule.keyword)) return PutNumberArray(rule, dict);
  return PutBlend(rule, keys_.ReadNumberArray(rule.keyword, kMaxArrayValues), dict);
}

bool DictWriter::PutFontMatrix(const Rule&, Bytes& dict) {
  const Vector<double> values = ReadFontMatrix(keys_);
  // The comparison is exact, so a matrix that differs slightly from the implied one is written.
  if (std::ranges::equal(values, impliedMatrix_)) return false;
  PutReals(dict, values);
  return true;
}

bool DictWriter::PutDeltaArray(const Rule& rule, Bytes& dict) {
  if (!keys_.Value(rule.keyword).IsList()) return WarnBadValue(rule);
  // The limit grows with the masters because nested arrays arrive as one flat list.
  Vector<double> values = keys_.ReadNumberArray(rule.keyword, kMaxDeltaValues * masters_);
  if (values.empty()) return WarnEmptyArray(rule);
  const size_t stride = keys_.IsNestedArray(rule.keyword) ? masters_ : 1;
  // Runs from the end so that each value is reduced by its still unchanged predecessor: -15 0 700
  // 715 becomes -15 15 700 15. In nested arrays the predecessor of the same master lies masters_
  // places back, so with two masters -15 -20 0 0 becomes -15 -20 15 20.
  for (size_t i = values.size(); i-- > stride;) values[i] -= values[i - stride];
  if (stride > 1) return PutBlend(rule, values, dict);
  PutReals(dict, values);
  return true;
}

bool DictWriter::PutBlendAxisTypes(const Rule& rule, Bytes& dict) {
  const Vector<std::string_view> types = keys_.Words(rule.keyword);
  for (std::string_view type : types) CffEncodeInt(dict, strings_.AddString(type));
  return !types.empty() || WarnEmptyArray(rule);
}

bool DictWriter::PutForceBold(const Rule& rule, Bytes& dict) {
  if (!keys_.Value(rule.keyword).IsList()) return PutBooleanKey(rule, dict);
  Vector<double> values;
  for (std::string_view word : keys_.Words(rule.keyword)) {
    if (word != "true" && word != "false") keys_.BadValue(rule.keyword);
    // Booleans blend as 0 and 1: with two masters, false true gives 0 and the difference 1.
    values.push_back(word == "true");
  }
  return PutBlend(rule, values, dict);
}

// CFF has no RndStemUp; the fonts that have one are those of language group 1.
bool DictWriter::PutRndStemUp(const Rule&, Bytes& dict) {
  CffEncodeInt(dict, 1);
  return true;
}

bool DictWriter::PutLanguageGroup(const Rule& rule, Bytes& dict) {
  return !keys_.Seen(K::RndStemUp) && PutNumberKey(rule, dict);
}

// `values` are groups of one value for each master.
bool DictWriter::PutBlend(const Rule& rule, std::span<const double> values, Bytes& dict) {
  if (values.empty()) return WarnEmptyArray(rule);
  // The loops below take whole groups, and a rest would make them read past the end.
  if (values.size() % masters_ != 0) keys_.BadValue(rule.keyword);
  if (masters_ == 1) {
    DictPutReal(dict, values[0]);
    return true;
  }
  // Between the begin and end bytes, numbers are in charstring form, so DictPutReal does not fit
  // here.
  const auto put = [&](double value) { CffEncodeFixed(dict, FloatToFixed(value)); };
  dict.push_back(kDictBeginBlends);
  while (!values.empty()) {
    // Each round must fit the stack together with its count, hence the 1 taken off. With a limit
    // of 48 and four masters, 47 / 4 gives 11 groups, or 44 values and the count.
    const size_t groups = std::min(values.size(), kType2StackLimit - 1) / masters_;
    // First come the first master's values for the whole round, then the differences, group by
    // group. For two masters, 100 110 200 220 becomes 100 200 10 20 2. This loop must not advance
    // values, since the next one reads the same groups.
    for (size_t group = 0; group < groups; ++group) put(values[group * masters_]);
    for (size_t group = 0; group < groups; ++group, values = values.subspan(masters_)) {
      for (size_t master = 1; master < masters_; ++master) put(values[master] - values[0]);
    }
    put(static_cast<double>(groups));
    dict.push_back(kDictBlend);
  }
  dict.push_back(kDictEndBlends);
  return true;
}

}  // namespace kerjet
