/*
 * Turns the names that a scan read into those under which a font is listed, and interns them as
 * atoms. `SetFontNames` first settles the family, then takes the style from the record or cuts it
 * out of the full or PostScript name with `DeriveStyle`, and only then lets the later steps
 * correct family, style and full name. The native style comes last of the names, since it may be a
 * copy of the finished style.
 */
#include "font_naming.h"

#include <algorithm>
#include <span>
#include <string_view>

namespace kerjet {
namespace {

using Text = std::string_view;

bool Contains(Text text, Text part) { return text.find(part) != text.npos; }

Text WithoutLeadingSeparators(Text text) {
  // For a text of nothing but separators the search gives `npos`, with which `substr` would throw;
  // the size gives an empty text instead.
  return text.substr(std::min(text.find_first_not_of(" \t-"), text.size()));
}

Atom AtomOrNone(const String& name) { return name.empty() ? Atom() : InternString(name); }

Vector<Atom> AtomsOf(std::span<const String> names) {
  Vector<Atom> atoms;
  for (const String& name : names) atoms.push_back(InternString(name));
  return atoms;
}

// Cuts off the style that some families carry in their name.
Text TrimmedFamily(Text family) {
  // The order of the marks decides, not their place in the name: "KaiLight-Bold" is cut at the
  // hyphen and gives "KaiLight", though "Light" comes earlier.
  for (Text mark : {"-", " ", "Ultra", "Bold", "Light", "Italic"}) {
    if (Contains(family, mark)) return family.substr(0, family.find(mark));
  }
  return family;
}

// Takes the words of `words`, but never the last, off both texts while `other` begins with them.
void DropCommonWords(Text& words, Text& other) {
  for (size_t blank; (blank = words.find(' ')) != words.npos;) {
    // Compares letters, not whole words: for "New Heavy Wide" against "Newest Gothic", "New" comes
    // off both and leaves "Heavy Wide" and "est Gothic".
    if (!other.starts_with(words.substr(0, blank))) return;
    words.remove_prefix(blank + 1);
    other.remove_prefix(blank);
    if (other.starts_with(' ')) other.remove_prefix(1);
  }
}

Atom StyleFromRest(Text rest) {
  constexpr size_t kLongestRespaced = 99;
  String style(WithoutLeadingSeparators(rest));
  if (style.size() <= kLongestRespaced) std::ranges::replace(style, '-', ' ');
  return InternString(style);
}

Atom DeriveStyle(Text full, Text family, Text postScriptName) {
  if (full.empty() || family.empty()) {
    // Without a family the full name is the style. With a family but no full name the PostScript
    // name serves, if it begins with the family: "Sample-Thin" less "Sample" gives "Thin".
    if (family.empty() || !postScriptName.starts_with(family)) return InternString(full);
    return StyleFromRest(postScriptName.substr(family.size()));
  }
  if (full.starts_with(family)) return StyleFromRest(full.substr(family.size()));
  if (full.starts_with(family.substr(0, family.find(' ')))) {
    DropCommonWords(family, full);
  } else if (Contains(full, " ")) {
    // Now the full name is the text that keeps its last word, so that something is left for the
    // style.
    DropCommonWords(full, family);
  } else {
    return InternString(full);
  }
  return StyleFromRest(full);
}

// One foundry marks its fonts with "BT" in the PostScript name only.
void AddFoundryMark(KJFontDict& font, const FontNameRecord& names, Text family) {
  const Text name = names.fontName;
  if (!Contains(name, "BT-") || Contains(names.styleName, "BT") || Contains(family, "BT")) return;
  // Must come before the full name is built, which ends in the style: "DutchBT-Roman" of the
  // family "Dutch" becomes "Dutch BT Roman".
  if (font.styleName.empty()) font.styleName = InternString(name.substr(name.find('-') + 1));
  String marked = String(family) + " BT";
  font.familyName = InternString(marked);
  if (!font.styleName.empty()) {
    font.fullName = InternString(marked.append(" ").append(font.styleName.view()));
  }
}

}  // namespace

void SetFontNames(KJFontDict& font, const FontNameRecord& names) {
  Text full = names.fullName, family = names.familyName;
  font.fullName = InternString(full);
  font.fullNameNative = AtomOrNone(names.fullNameNative);
  font.familyNameNative = AtomOrNone(names.familyNameNative);
  if (font.fontRecord.handler != HandlerId::Installed) {  // fontconfig has the names of those
    font.otherFamilyNames = AtomsOf(names.otherFamilyNames);
    font.otherFullNames = AtomsOf(names.otherFullNames);
  }
  if (!names.fontName.empty()) font.SetFontName(InternString(names.fontName));

  // These family names are shared by unrelated fonts; the PostScript name tells more.
  const bool isAbbreviation = family == "RF" || family == "RFP";
  if (isAbbreviation || family == "NIS-Numeric") {
    // With "RF" and "Maru-Bold" the family becomes "Maru" and the style "Bold". The listed full
    // name is replaced for the two abbreviations only.
    full = names.fontName;
    family = TrimmedFamily(full);
    if (isAbbreviation) font.fullName = InternString(full);
  } else if (font.technology() == Technology::CID && names.styleName.empty() &&
             (full.starts_with(family) || full.ends_with(family))) {
    // The family name may carry the style here: "KaiLight" becomes "Kai", so that `DeriveStyle`
    // finds "Light" in the full name.
    family = TrimmedFamily(family);
  }
  font.familyName = InternString(family);

  font.styleName = names.styleName.empty() ? DeriveStyle(full, family, names.fontName)
                                           : InternString(names.styleName);
  AddFoundryMark(font, names, family);
  // A style that is the same as the full name tells nothing new, so what follows the family in the
  // PostScript name takes its place: with "Sample-Black" the style "Other" becomes "Black".
  if (const Text name = names.fontName, listed = font.familyName.view();
      !font.fullName.empty() && font.fullName == font.styleName && Contains(name, listed)) {
    font.styleName =
        InternString(WithoutLeadingSeparators(name.substr(name.find(listed) + listed.size())));
  }

  if (!names.styleNameNative.empty()) {
    font.styleNameNative = InternString(names.styleNameNative);
  } else if (!names.styleName.empty() || !font.fullNameNative ||
             font.fullNameNative == font.fullName) {
    font.styleNameNative = font.styleName;
  } else {
    const Text nativeFamily = font.familyNameNative ? font.familyNameNative.view() : family;
    font.styleNameNative = DeriveStyle(names.fullNameNative, nativeFamily, names.fontName);
  }

  font.weight = uint16_t(names.weightClass);
  font.width = uint16_t(names.widthClass);
  font.italic = uint16_t(names.angleClass);
  font.script = names.script;
  font.Set(kFontStandardEncoding, names.usesStandardEncoding);
  // Clamped before the loop, which uses the count as its bound for indexing the axis names; a
  // negative count becomes 0.
  font.axisCount = std::clamp<int32_t>(names.axisCount, 0, kMaxDesignAxes);
  for (size_t axis = 0; axis < font.axisCount; ++axis) {
    if (names.axisNames[axis]) font.axisAtoms[axis] = names.axisNames[axis];
  }
  font.SetComponentNames(names.componentNames);
}

}  // namespace kerjet
