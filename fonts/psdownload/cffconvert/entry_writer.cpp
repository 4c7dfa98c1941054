/*
 * Writes the values of one DictValues as PostScript text to a ProgramStream. Numbers pass through
 * NumberText, which blends the masters with the design's weights or lists them, depending on
 * masters_; hint arrays first go through AllowedValues and RunningSums. FontBBox and FontMatrix
 * are written with no test for presence, so ApplyDefaults or the DICT must have supplied them. The
 * size methods count keys for the dictionaries that hold the entries.
 */
#include "entry_writer.h"

#include <algorithm>
#include <numeric>

#include "cff_numbers.h"

namespace kerjet {
namespace {

using enum CffKey;

// As many of a hint array's values as Type 1 allows: a printer refuses a font that has more, or
// half an alignment zone.
std::span<const DictNumber> AllowedValues(const DictValues& dict, CffKey key) {
  constexpr size_t kMaxBlueValues = 14, kMaxOtherBlues = 10, kMaxSnapWidths = 12;
  const std::span<const DictNumber> values = dict.Numbers(key);
  const auto upTo = [&](size_t most) { return values.first(std::min(values.size(), most)); };
  if (key == StdHW || key == StdVW) return upTo(1);
  if (key == StemSnapH || key == StemSnapV) return upTo(kMaxSnapWidths);
  const size_t most = key == BlueValues || key == FamilyBlues ? kMaxBlueValues : kMaxOtherBlues;
  // Integer division drops an unpaired value: 7 BlueValues become 6. Cutting at the end leaves the
  // earlier sums unchanged, as each value is a difference from the one before.
  return upTo(std::min(most, values.size() / 2 * 2));
}

}  // namespace

Fixed EntryWriter::Blend(const DictNumber& value) const {
  if (!value.IsBlended()) return value[0];
  // The sum is kept in 64 bits and limited only at the end, so that a passing excess can't wrap.
  // Lanes 100 and 200 with weights 0.25 and 0.75 give 175.
  int64_t sum = 0;
  for (size_t i = 0; i < font_.design.weights.size(); ++i)
    sum += FixedMulRound(value[i], font_.design.weights[i]);
  return SaturateFixed(sum);
}

String EntryWriter::NumberText(const DictNumber& value, std::string_view brackets,
                               FixedFormat format) const {
  if (masters_ == Masters::Blended) {
    // Only a blended 16.16 value is held to 2 decimals; BlueScale, in 2.30, is so small that it
    // would lose nearly all its digits.
    if (value.IsBlended() && format == FixedFormat::k16_16)
      return FixedToDecimalText(Blend(value), 2);
    return FixedText(Blend(value), format);
  }
  String list = {brackets[0], ' '};
  for (size_t i = 0; i < font_.Masters(); ++i) list += FixedText(value[i], format) + ' ';
  return list + brackets[1];
}

String EntryWriter::RunningSums(CffKey key) const {
  String text;
  // The lanes are added up before NumberText blends and rounds, so rounding to decimals doesn't
  // pile up. Differences 10, 5 and -3 give 10 15 12.
  DictNumber sum = 0;
  for (const DictNumber& difference : AllowedValues(values_, key))
    text += NumberText(sum += difference, "[]") + ' ';
  return text;
}

void EntryWriter::CffOutIntEntry(std::string_view name, CffKey key) {
  if (values_.Has(key)) out_.CffOutLine("/%s %ld def", name, values_.Integer(key));
}

void EntryWriter::CffOutStringEntry(std::string_view name, CffKey key, size_t operand) {
  if (!values_.Has(key)) return;
  const std::string_view text = font_.StringForSID(values_.Integers(key)[operand]);
  out_.CffOutLine("/%s (%s) def", name, BalancedPSString(text, options_.hex));
}

void EntryWriter::CffOutNumberEntry(std::string_view name, CffKey key) {
  if (!values_.Has(key)) return;
  // This has to match the format DictValues stored: BlueScale 0.039625 read as 16.16 would come
  // out 16384 times too large, about 649.
  const FixedFormat format =
      key == BlueScale || key == ExpansionFactor ? FixedFormat::k2_30 : FixedFormat::k16_16;
  out_.CffOutLine("/%s %s def", name, NumberText(values_.Numbers(key)[0], "[]", format));
}

void EntryWriter::CffOutBoolEntry(std::string_view name, CffKey key, Fixed threshold) {
  if (!values_.Has(key)) return;
  const DictNumber& value = values_.Numbers(key)[0];
  out_.CffOutText("/%s ", name);
  if (masters_ == Masters::Blended) {
    // With lanes 0 and 1, weights 0.3 and 0.7 and a threshold of 0.5, the blend 0.7 gives true.
    // Without a blend the threshold plays no part.
    out_.CffOutText("%b ", value.IsBlended() ? Blend(value) >= threshold : value[0] != 0);
  } else {
    out_.CffOutText("[ ");
    for (size_t i = 0; i < font_.Masters(); ++i) out_.CffOutText("%b ", value[i] != 0);
    out_.CffOutText("]");
  }
  out_.CffOutLine(" def");
}

void EntryWriter::CffOutArrayEntry(std::string_view name, CffKey key) {
  if (values_.Has(key)) out_.CffOutLine("/%s [ %s] def", name, RunningSums(key));
}

void EntryWriter::FixedArrayEntry(std::string_view name, std::span<const Fixed> values) {
  out_.CffOutText("/%s [", name);
  for (Fixed value : values) out_.CffOutText("%s ", FixedText(value));
  out_.CffOutLine("] def");
}

// Lists inside the procedure need braces too: square brackets there would stay unexecuted
// operators until it runs.
void EntryWriter::FontBBoxProcedure() {
  out_.CffOutText("/FontBBox { ");
  for (const DictNumber& value : values_.Numbers(FontBBox))
    out_.CffOutText("%s ", NumberText(value, "{}"));
  out_.CffOutLine("} def");
}

void EntryWriter::FontMatrixEntry() {
  out_.CffOutText("/FontMatrix [");
  for (const String& text : values_.Texts(FontMatrix)) out_.CffOutText("%s ", text);
  out_.CffOutLine("] def");
}

void EntryWriter::XUIDEntry() {
  if (!values_.Has(XUID)) return;
  out_.CffOutText("/XUID [");
  for (int32_t number : values_.Integers(XUID)) out_.CffOutText("%ld ", number);
  out_.CffOutLine("] def");
}

void EntryWriter::FSTypeEntry() {
  if (options_.fsType) out_.CffOutLine("/FSType %ld def", *options_.fsType);
}

void EntryWriter::CffWriteStemSnap() {
  CffOutArrayEntry("StdHW", StdHW);
  CffOutArrayEntry("StdVW", StdVW);
  WriteSnapArray("StemSnapH", StemSnapH, StdHW);
  WriteSnapArray("StemSnapV", StemSnapV, StdVW);
}

// An interpreter that can't hold the whole array gets the standard width and the largest.
void EntryWriter::WriteSnapArray(std::string_view name, CffKey key, CffKey standardKey) {
  const auto differences = AllowedValues(values_, key);
  if (differences.empty()) return;
  out_.CffOutText("/%s [ %s] ", name, RunningSums(key));
  // With fewer than 3 widths the pair below would save nothing, and with several masters it would
  // hold the first one's values only.
  if (font_.IsMultipleMaster() || differences.size() < 3) return out_.CffOutLine("def");
  const Fixed largest = std::accumulate(differences.begin(), differences.end(), DictNumber(0))[0];
  // The name and the array are already on the stack. The code swaps the array for the pair if
  // StemSnapLength is below the number of widths or can't be found, and def takes whichever is
  // there. Differences 80, 10 and 20 give 80 90 110, and without a standard width the pair is 80
  // and 110.
  out_.CffOutLine(
      "\r\n systemdict /internaldict known\r\n{1183615869 systemdict /internaldict get exec\r\n"
      "/StemSnapLength 2 copy known {get %ld lt} {pop pop true} ifelse}\r\n"
      "{true} ifelse {pop [%s %s]} if def",
      differences.size(), FixedText(values_.Number(standardKey, differences[0][0])),
      FixedText(largest));
}

void EntryWriter::CffWriteErode() {
  // Number gives 0 for an absent key as well, so past this line there is a value to read.
  if (values_.Number(StdVW) == 0) return;
  const DictNumber& width = values_.Numbers(StdVW)[0];
  DictNumber eighth = width;
  for (Fixed& lane : eighth.lanes) lane = FixedDiv(lane, 8 * kFixedOne);
  // Erode takes three numbers from the stack and leaves two. It compares squares, so it needs no
  // root: a threshold made from an eighth of the stem width, 11.5 for a StdVW of 92, against the
  // width's length in device space.
  out_.CffOutLine(
      "/Erode{\r\n%s dup 3 -1 roll 0.1 mul exch 0.5 sub mul cvi sub dup mul\r\n"
      "%s 0 dtransform dup mul exch dup mul add\r\nle{pop pop 1.0 1.0}{pop pop 0.0 1.5}ifelse}def",
      NumberText(eighth, "{}"), NumberText(width, "{}"));
}

// A Level 1 interpreter can't enlarge a dictionary, so the result must not fall below the number
// of entries defined. A key that a writer newly emits needs a place in kKeys or in the fixed part.
size_t EntryWriter::FontDictSize() const {
  static constexpr CffKey kKeys[] = {FontBBox, XUID, PaintType, StrokeWidth, FontMatrix, UniqueID};
  return (font_.IsMultipleMaster() ? 25 : 10) + values_.CountPresent(kKeys);
}

size_t EntryWriter::FontInfoSize() const {
  static constexpr CffKey kKeys[] = {
      Copyright,     UnderlineThickness, UnderlinePosition, IsFixedPitch, ItalicAngle, Notice,
      Weight,        BaseFontBlend,      BaseFontName,      FamilyName,   FullName,    Version,
      BlendAxisTypes};
  // Room for FSType is reserved even when options_.fsType is unset.
  constexpr size_t kFSType = 1;
  return 5 + values_.CountPresent(kKeys) + kFSType + (font_.IsMultipleMaster() ? 4 : 0);
}

size_t EntryWriter::PrivateSize() const {
  static constexpr CffKey kKeys[] = {ForceBoldThreshold,
                                     ForceBold,
                                     BlueFuzz,
                                     BlueShift,
                                     BlueScale,
                                     StemSnapV,
                                     StemSnapH,
                                     FamilyOtherBlues,
                                     FamilyBlues,
                                     OtherBlues,
                                     BlueValues,
                                     StdVW,
                                     StdHW,
                                     LanguageGroup,
                                     InitialRandomSeed,
                                     ExpansionFactor,
                                     UniqueID,
                                     PostScript};
  static constexpr CffKey kType2Keys[] = {DefaultWidthX, NominalWidthX};
  // With fontType 1 the two width keys get no room. A charstringType of 13 adds one entry, as the
  // bool counts as 1.
  return 15 + values_.CountPresent(kKeys) +
         (options_.fontType == 1 ? 0 : values_.CountPresent(kType2Keys)) +
         (font_.IsMultipleMaster() ? 4 : 0) + (font_.charstringType == 13);
}

}  // namespace kerjet
