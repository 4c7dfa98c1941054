/*
 * Finds fonts by any of their names, whatever the case, spaces, hyphens and commas. The plain
 * letters of the names lie end to end in letters_, and entries_ refer to them by offset, sorted by
 * hash and then by letters for a binary search. Find and FindOtherReleases first call Update,
 * which adds the fonts that joined the list since the last call and sorts again, and only then
 * FindLetters, which relies on that order.
 */
#include "name_index.h"

#include <algorithm>
#include <tuple>

#include "font_list.h"
#include "installed_fonts_handler.h"
#include "name_words.h"

namespace kerjet {

std::span<const NameIndex::Entry> NameIndex::Find(std::string_view name) {
  Update();
  // The result is a view of entries_, so it holds only until a later search adds entries.
  return FindLetters(PlainLetters(name));
}

Vector<NameIndex::Entry> NameIndex::FindOtherReleases(std::string_view name) {
  constexpr std::string_view kMarks[] = {"o",  "g",  "t",   "l",   "mt",  "lt",
                                         "ps", "bt", "pro", "std", "itc", "urw"};
  Update();
  Vector<Entry> entries;
  const auto add = [&](std::string_view letters) {
    const auto found = FindLetters(letters);
    entries.insert(entries.end(), found.begin(), found.end());
  };
  // Taken by value, as it is lengthened and cut back for each mark. The plain name itself isn't
  // looked up here.
  const auto addReleasesOf = [&](String plain) {
    const size_t length = plain.size();
    for (std::string_view mark : kMarks) {
      add(plain.append(mark));
      plain.resize(length);
    }
  };
  const String letters = PlainLetters(name);
  addReleasesOf(letters);
  for (std::string_view mark : kMarks) {
    // Only one mark is taken off at a time, and never the whole name. "ArialMT" loses "t" and also
    // "mt", and each rest gets the marks again, so the name's own entries are among the results,
    // even repeatedly.
    if (letters.size() <= mark.size() || !letters.ends_with(mark)) continue;
    const String plain = letters.substr(0, letters.size() - mark.size());
    add(plain);
    addReleasesOf(plain);
  }
  return entries;
}

std::span<const NameIndex::Entry> NameIndex::FindLetters(std::string_view letters) const {
  const auto order = [this](const Entry& entry) { return std::pair(entry.hash, LettersOf(entry)); };
  // Names with the same hash are told apart by their letters. The order must agree with that of
  // Sort.
  const std::pair key(std::hash<std::string_view>()(letters), letters);
  return {std::ranges::lower_bound(entries_, key, {}, order),
          std::ranges::upper_bound(entries_, key, {}, order)};
}

// Younger fonts stand before older ones in the list.
void NameIndex::Update() try {
  const size_t known = entries_.size();
  HashMap<Atom, Atom> fontsByPath;
  const uint64_t youngest = AllFonts().Head() ? AllFonts().Head()->serial : 0;
  for (KJFontDict& font : AllFonts()) {
    if (font.serial <= lastSerial_) break;
    // lastSerial_ moves past the skipped fonts too, so later calls don't look at them again.
    if (!font.fromScan || font.findOrFauxStatus != FontStatus::Genuine) continue;
    const Atom name = font.FontName();
    Add(name.view(), name, false);
    for (Atom text : {font.fullName, font.fullNameNative}) Add(text.view(), name, false);
    for (Atom text : {font.familyName, font.familyNameNative}) Add(text.view(), name, true);
    for (Atom text : font.otherFullNames) Add(text.view(), name, false);
    for (Atom text : font.otherFamilyNames) Add(text.view(), name, true);
    if (!hasInstalledNames_) fontsByPath[font.fontRecord.outlinePath] = name;
  }
  lastSerial_ = youngest;

  // Fontconfig makes up a PostScript name where a font has none.
  if (!std::exchange(hasInstalledNames_, true)) {
    for (const InstalledFontName& name : NamesOfInstalledFonts()) {
      Atom font = FindAtom(name.postScriptName);
      // With no font of that PostScript name, the font scanned from the same file takes the entry.
      // A name that leads to neither is left out.
      if (FontsNamed(font).empty()) {
        const auto ofFile = fontsByPath.find(FindAtom(name.path));
        if (ofFile == fontsByPath.end()) continue;
        font = ofFile->second;
      }
      Add(name.text, font, name.isFamily);
    }
  }
  if (entries_.size() > known) Sort();
} catch (...) {
  Clear();  // half an index would hide fonts
  throw;
}

void NameIndex::Sort() {
  // Fonts are ordered by name, not by atom: the address of an atom depends on which fonts came
  // earlier.
  const auto rest = [this](const Entry& entry) {
    return std::tuple(LettersOf(entry), entry.font.view(), entry.isFamily, entry.spelling);
  };
  std::ranges::sort(entries_, [&](const Entry& a, const Entry& b) {
    return a.hash != b.hash ? a.hash < b.hash : rest(a) < rest(b);
  });
  const auto isSame = [&](const Entry& a, const Entry& b) {
    return a.hash == b.hash && rest(a) == rest(b);
  };
  // Only neighbours are compared, so this must follow the sort. The letters of dropped entries
  // stay in letters_, which keeps the offsets of the others right.
  entries_.erase(std::unique(entries_.begin(), entries_.end(), isSame), entries_.end());
}

void NameIndex::Add(std::string_view name, Atom font, bool isFamily) {
  if (name.empty() || font.empty()) return;
  // An offset and not a pointer, since letters_ may move when it grows.
  const size_t start = letters_.size();
  AppendPlainLetters(letters_, name);
  const std::string_view letters = std::string_view(letters_).substr(start);
  const std::hash<std::string_view> hash;
  entries_.push_back(
      {hash(letters), uint32_t(start), uint32_t(letters.size()), font, hash(name), isFamily});
}

}  // namespace kerjet
