/*
 * Finds out what kind of font, CMap or metrics file some data holds, and collects the names and
 * style classes by which the font will be known. Recognise() tries the metrics formats first, then
 * opens the container and hands the data to the reader for its kind; the readers fill a shared
 * FontNameRecord and answer the technology. CompleteNames() afterwards fills the gaps, so the
 * readers may leave fields empty. Data that proves damaged on the way counts as Invalid and raises
 * no exception for the caller.
 */
#include "font_recognition.h"

#include <algorithm>

#include "cff_font.h"
#include "cid_program.h"
#include "cmap_file.h"
#include "code_pages.h"
#include "font_container.h"
#include "font_names_database.h"
#include "metrics_files.h"
#include "sfnt_names.h"
#include "standard_strings.h"
#include "style_names.h"
#include "type1_file.h"
#include "type1_program.h"

namespace kerjet {
namespace {

using platform::ByteView;
using std::string_view;

// The limit is in bytes of the source. Those from 0x80 up take two bytes in the result, which can
// thus be up to 254 bytes long.
constexpr size_t kLongestName = 127;

// Names in PostScript and CFF fonts are Latin-1 at best.
String CleanName(string_view text) {
  String name;
  for (const uint8_t byte : text.substr(0, kLongestName)) {
    // This turns Latin-1 into UTF-8: 0xE9 becomes 0xC3, from 0xC0 | 3, and then 0xA9, from 0xE9 &
    // 0xBF. Control characters below the space are dropped.
    if (byte >= 0x80) name += static_cast<char>(0xC0 | byte >> 6);
    if (byte >= ' ') name += static_cast<char>(byte < 0x80 ? byte : byte & 0xBF);
  }
  return name;
}

void SetScriptByOrdering(string_view ordering, FontNameRecord& names) {
  names.script = std::max<int32_t>(ScriptOfOrdering(ordering), KJScriptRoman);
}

void AddAxis(string_view name, FontNameRecord& names) {
  names.axisNames[names.axisCount++] = InternString(name);
}

void ReadFontInfo(const PsEntries& entries, string_view nameKey, FontNameRecord& names) {
  names.fontName = CleanName(entries[nameKey].Text());
  names.fullName = CleanName(entries["FullName"].Text());
  names.familyName = CleanName(entries["FamilyName"].Text());
  // An angle of 0 or a missing one decides nothing here, which leaves the class for
  // CompleteNames() to take from the style name.
  if (entries["ItalicAngle"].Number().value_or(0) != 0) names.angleClass = 1;
  names.weightWord = CleanName(entries["Weight"].Text());
}

// The readers below answer the technology, or Invalid when the data isn't of their kind.

Technology ReadCff(ByteView cff, FontNameRecord& names) {
  const CffHeader header(cff);
  names.fontName = CleanName(header.fontName);
  names.fullName = CleanName(header.fullName);
  names.familyName = CleanName(header.familyName);
  if (header.italicAngle != 0) names.angleClass = 1;
  names.weightWord = CleanName(header.weight);
  for (string_view axis : header.axisNames) AddAxis(axis, names);
  SetScriptByOrdering(header.ordering, names);
  // A CID-keyed font has no encoding, and the default of 0 that the header then holds would pass
  // for the standard one.
  names.usesStandardEncoding = !header.IsCIDKeyed() && header.encoding == kStandardEncodingID;
  return header.IsCIDKeyed() ? Technology::CID : Technology::Type1;
}

Technology ReadCID(string_view text, FontNameRecord& names) {
  const CIDHeader header(text);
  if (header.data.empty()) return Technology::Invalid;
  ReadFontInfo(header.entries, "CIDFontName", names);
  SetScriptByOrdering(header.entries["Ordering"].Text(), names);
  return Technology::CID;
}

Technology ReadType1(string_view text, FontNameRecord& names) {
  const Type1Header header(text);
  // A missing FontType counts as 1. The refusal comes before anything is written to names, so
  // ReadPostScript() can go on to another attempt with the same record.
  if (!header.hasEexec || header.entries["FontType"].Integer().value_or(1) != 1)
    return Technology::Invalid;
  ReadFontInfo(header.entries, "FontName", names);
  names.usesStandardEncoding = header.encoding.isStandard;
  if (const auto blend = MMHandler::Read(header.entries, {}))
    for (const MMHandler::Axis& axis : blend->Axes()) AddAxis(axis.name, names);
  return Technology::Type1;
}

// "/Name [/Component ...] beginrearrangedfont"
Technology ReadRearranged(string_view text, FontNameRecord& names) {
  PsScanner scanner(text);
  PsToken name, components;
  // The loop keeps the last two tokens before the current one. When the operator in "/Mix [/One
  // /Two] beginrearrangedfont" is reached, components holds the list and name holds /Mix.
  for (PsToken token; (token = scanner.Next()); name = std::exchange(components, token)) {
    if (!token.Is("beginrearrangedfont") || !components.IsList()) continue;
    names.fontName = CleanName(name.Text());
    PsScanner members(components.text);
    while (const PsToken member = members.Next()) {
      // A list longer than the limit refuses the whole font instead of being cut short; exactly
      // kMaxComponentFonts names are still accepted.
      if (names.componentNames.size() == kMaxComponentFonts) return Technology::Invalid;
      names.componentNames.push_back(InternString(member.Text()));
    }
    return names.componentNames.empty() ? Technology::Invalid : Technology::Rearranged;
  }
  return Technology::Invalid;
}

Technology ReadCMap(ByteView file, FontNameRecord& names) {
  const auto header = ReadCMapHeader(file);
  if (!header) return Technology::Invalid;
  names.fontName = CleanName(header->name);
  names.registry = CleanName(header->registry);
  names.ordering = CleanName(header->ordering);
  names.useCMap = CleanName(header->useCMap);
  return Technology::CMap;
}

Technology ReadPostScript(const FontContainer& container, FontNameRecord& names) {
  const ByteView file = container.postScript;
  const string_view text = FirstTextSegment(file).Text();
  // A program inside an sfnt container is let through without "%!", because the container already
  // tells that it is a font.
  if (!text.starts_with("%!") && !container.isSfnt) {
    // Without "%!" the text can only be a CMap that a document embeds.
    const PsToken first = PsScanner(text).Next();
    const bool isCMap = first.kind == PsToken::Kind::Name && first.text == "CIDInit";
    return isCMap ? ReadCMap(file, names) : Technology::Invalid;
  }

  // The first line tells the kind of resource, if the file keeps to the conventions.
  const string_view firstLine = text.substr(0, text.find_first_of("\r\n"));
  if (firstLine.find("Resource-CMap") != text.npos) return ReadCMap(file, names);
  if (container.isWrappedCID || firstLine.find("Resource-CIDFont") != text.npos)
    return ReadCID(text, names);
  Technology found = ReadType1(text, names);
  if (found != Technology::Invalid) return found;
  // The sizes differ if the file is divided into segments, and the header may then go on beyond
  // the first one. Type 1 is tried once more on the joined text, and nothing else is tried for
  // such a file.
  if (text.size() != file.Size())
    return ReadType1(JoinSegments(file, DamagedSegments::Refuse), names);
  // A CMap comes last, for files whose first line doesn't announce one.
  found = ReadRearranged(text, names);
  return found != Technology::Invalid ? found : ReadCMap(file, names);
}

// The handler at the end covers the whole body. After damage the names may be partly filled, so a
// caller has to look at the technology before using them.
FontFormat Recognise(ByteView file, uint32_t offset, FontNameRecord& names) try {
  if (const auto pfm = PfmFile::Read(file)) {
    names.fontName = CleanName(pfm->fontName);
    return {Technology::PFM};
  }
  if (const auto afm = AfmFile::Read(file)) {
    names.fontName = CleanName(afm->fontName);
    return {Technology::AFM};
  }

  const FontContainer container(file, offset);
  FontFormat format = {Technology::Invalid, container.isSfnt, !container.cff.Empty()};
  // The order matters: an OpenType font with CFF data also has tables, but its technology, Type1
  // or CID, has to come from the CFF data.
  if (format.isCFF) {
    format.technology = ReadCff(container.cff, names);
  } else if (!container.postScript.Empty()) {
    format.technology = ReadPostScript(container, names);
  } else if (container.tables.HasTable("glyf"_tag) || container.tables.HasTable("CFF2"_tag)) {
    // A variable CFF2 font has no PostScript program of its own: like a TrueType font it is known
    // through its tables alone.
    format.technology = Technology::TrueType;
  }
  // The empty result also clears the isSfnt and isCFF flags set above, so an unusable font in a
  // valid container claims neither.
  if (format.technology == Technology::Invalid) return {};
  if (format.isSfnt) ReadSfntNames(container.tables, names);
  return format;
} catch (const platform::DamagedData&) {
  return {};
}

String WithoutBlanks(String name) {
  std::erase(name, ' ');
  return name;
}

// The weight that the font's Weight entry states. Medium counts as regular, since many makers call
// the regular face so.
int32_t StatedWeight(const FontNameRecord& names) {
  constexpr int kMedium = 500;
  const int weight = ClassifyStyleName(names.weightWord).weight;
  return weight == kMedium ? StyleClasses().weight : weight;
}

void CompleteNames(FontNameRecord& names, string_view nameForUnnamed) {
  // The font name has to be settled first, as the lookup and the derivation below start from it. A
  // full name of "Sample Bold" gives "SampleBold"; nameForUnnamed is the last resort, and if that
  // is empty too, the record stays unnamed and ReadFontFileNames() answers false.
  if (names.fontName.empty()) {
    names.fontName = names.fullName.empty() ? names.familyName : names.fullName;
    std::erase(names.fontName, ' ');
    if (names.fontName.empty()) names.fontName = nameForUnnamed;
    if (names.fontName.empty()) return;
  }
  // A name table that has both is believed, even where the family is the PostScript name.
  if (names.familyName.empty() || names.styleName.empty()) GetNamesOfPSName(names);
  // The condition is tested again because the lookup may have filled the gaps.
  if (names.familyName.empty() || names.styleName.empty()) {
    // Copies are needed, since the call below writes to both fields. If it splits a stated
    // "TestDrawnOn" into "Test Drawn On", the two agree without blanks and the stated form is put
    // back.
    const String style = names.styleName, stated = names.familyName;
    DeriveFamilyAndStyle({names.fontName, style, names.fullName}, names.familyName, names.styleName,
                         names.familyName == names.fontName);
    // A plain face may be named like its family, whose other faces state that name as it is.
    if (!stated.empty() && WithoutBlanks(names.familyName) == stated) names.familyName = stated;
  }
  if (names.familyName.empty()) names.familyName = names.fontName;
  if (names.fullName.empty()) names.fullName = names.fontName;

  const StyleClasses classes = ClassifyStyleName(names.styleName);
  // Classes that a reader has already set are kept. Otherwise a style such as Bold decides the
  // weight, and if the style name implies just the regular weight, the font's Weight entry is
  // asked.
  if (names.weightClass == FontNameRecord::kNoClass)
    names.weightClass =
        classes.weight != StyleClasses().weight ? classes.weight : StatedWeight(names);
  if (names.widthClass == FontNameRecord::kNoClass) names.widthClass = classes.width;
  if (names.angleClass == FontNameRecord::kNoClass) names.angleClass = classes.italic;
}

}  // namespace

FontFormat DetectFontFormat(ByteView file, uint32_t offset) {
  FontNameRecord unused;
  return Recognise(file, offset, unused);
}

// The caller sets record.offset beforehand; names is emptied here. The technology and flags are
// written to the record even if the answer is false.
bool ReadFontFileNames(ByteView file, FontRecord& record, FontNameRecord& names,
                       string_view nameForUnnamed) {
  names = {};
  const FontFormat format = Recognise(file, record.offset, names);
  record.technology = format.technology;
  record.isSfnt = format.isSfnt;
  record.isCFF = format.isCFF;
  record.axisCount = names.axisCount;
  if (format.technology == Technology::Invalid) return false;
  // This relies on the order of the enumeration: technologies from CMap on keep their names just
  // as they were read, with no family or style derived.
  if (format.technology < Technology::CMap) CompleteNames(names, nameForUnnamed);
  return !names.fontName.empty();
}

}  // namespace kerjet
