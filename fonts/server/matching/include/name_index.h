// All names of the fonts that scans found: PostScript names, families, menu families and full
// names, in every language that they have them in. Blanks, hyphens, commas and capitals don't
// matter.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string_view>

#include "atom.h"
#include "engine_memory.h"

namespace kerjet {

class NameIndex {
 public:
  struct Entry {
    size_t hash;
    uint32_t start, length;  // of the name's plain letters in `letters_`
    Atom font;               // the PostScript name of the font that has this name
    size_t spelling;         // hash of the name as it is
    bool isFamily;           // otherwise that of the face alone

    bool IsSpelt(std::string_view name) const {
      return spelling == std::hash<std::string_view>()(name);
    }
  };

  // The entries of this name. Ask the font list for their fonts, since some may have come or gone.
  // The span is valid until the next call.
  std::span<const Entry> Find(std::string_view name);

  // The entries of names that differ only in the letters that makers add for a release, as the "O"
  // of "Linux Libertine O".
  Vector<Entry> FindOtherReleases(std::string_view name);

  // For a change of the font set. The next search reads the names anew.
  void Clear() { *this = {}; }

 private:
  void Update();
  std::span<const Entry> FindLetters(std::string_view letters) const;
  void Add(std::string_view name, Atom font, bool isFamily);
  void Sort();
  std::string_view LettersOf(const Entry& entry) const {
    return std::string_view(letters_).substr(entry.start, entry.length);
  }

  Vector<Entry> entries_;  // ordered by hash and letters
  String letters_;         // of all names
  uint64_t lastSerial_ = 0;
  bool hasInstalledNames_ = false;
};

}  // namespace kerjet
