// Fonts whose bytes a host supplies, such as those embedded in a document.
#pragma once

#include <cstdint>

#include "font_dict.h"

namespace kerjet {

// An unlocked font that reads from `stream` whenever it needs to. A CMap is registered instead, and
// gives KJ_FONT_IS_CMAP. Null for any other data, and for an index beyond a collection's members.
KJFontDict* NewStreamFont(KJFontContext& context, KJStream& stream, int32_t index);

// An unlocked rearranged font without a file. Components that are missing now are looked for again
// when it is used.
KJFontDict* NewComposedFont(KJFontContext& context, Atom name, Vector<CompositePart> parts);

// Owns fonts that read from temporary copies of their streams. A copy is deleted with the last font
// that reads from it; that of a CMap lasts as the CMap does, until the engine ends.
class KJTempFontsHandle : public Allocated {
 public:
  explicit KJTempFontsHandle(Atom folder) : folder_(folder) {}
  KJTempFontsHandle(const KJTempFontsHandle&) = delete;
  KJTempFontsHandle& operator=(const KJTempFontsHandle&) = delete;
  ~KJTempFontsHandle();  // deletes its fonts

  // Like NewStreamFont, but from a copy of the stream. Also null when the copy can't be written.
  KJFontDict* NewFont(KJFontContext& context, KJStream& stream, int32_t index);

 private:
  Atom folder_;
};

}  // namespace kerjet
