// Reverse character maps: from a glyph, a CID or a Unicode value back to its code. Each is built
// once from a forward map, to which it keeps no reference. Where several codes share a value, the
// comment of the function that makes the map says which one wins. With `keepDuplicates` the most
// natural Unicode value wins.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "byte_trie.h"
#include "cmap_obj.h"
#include "cmap_subtable.h"
#include "code.h"
#include "code_pages.h"
#include "engine_memory.h"

namespace kerjet {

struct ReverseCode {
  Code code;                        // empty when there is none
  bool substituted = false;         // `code` belongs to an equivalent CID
  bool fromEquivalenceMap = false;  // the equivalent CID is that of the other writing direction
};

class Revcmap : public Allocated {
 public:
  // With `allowEquivalents` a CID without a code gets that of its form in the other width or the
  // other writing direction. Only maps made from a CMap have such equivalents. Finding them may
  // load a CMap.
  ReverseCode GetCode(uint32_t value, bool allowEquivalents = false) const;

 private:
  friend class RevcmapBuilder;

  ByteTrie<Code> codes_;
  int32_t collectionScript_ = KJScriptAny;
};

// From a table of glyphs by one-byte code: the lowest code above 31, or else the highest.
std::unique_ptr<Revcmap> NewRevcmapTable(std::span<const uint32_t, 256> glyphs);

// Formats 0 and 6: the highest code. Format 2: the lowest. Format 4: the lowest segment, and in a
// glyph array the highest code.
std::unique_ptr<Revcmap> NewSfntRevcmap(const CmapSubtable& subtable, bool keepDuplicates);

// A one-byte code, or else the highest code; a CMap's own before those of the CMap that it uses.
std::unique_ptr<Revcmap> NewRevcmapCMap(CMapObj& cmap, bool keepDuplicates = false);

// From the Unicode values of a single-byte code page: the lowest code.
std::unique_ptr<Revcmap> NewRevcmapUniMap(const UnicodeTable& values, int32_t codePage);

// Frees the maps of equivalent CIDs. They are built again when needed.
void FreeCIDEquivalenceMaps();

// A Shift-JIS code's vertical form, where it has one, has a lead byte this much higher.
constexpr unsigned kVerticalRowOffset = 0x6A00;
// Whether a Shift-JIS code lies in the rows of the vertical forms.
constexpr bool IsInVerticalRows(unsigned code) {
  return (code >= 0xEB40 && code <= 0xEB9E) || (code >= 0xEC9F && code <= 0xED9E);
}

}  // namespace kerjet
