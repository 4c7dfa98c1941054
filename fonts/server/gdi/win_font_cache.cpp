/*
 * Finds a system font by its logical font, or makes it on a miss. Both methods work on one vector
 * in order of insertion, where the use count of a shared pointer tells whether a caller still
 * holds the font.
 */
#include "win_font_cache.h"

#include <algorithm>
#include <cstring>
#include <functional>

#include "logical_font.h"

namespace kerjet {
namespace {

GDIFont CreateFont(const KJLogFont& logFont) {
  // One byte longer than the field, so that a name that fills it still ends in a null.
  char faceName[sizeof logFont.faceName + 1] = {};
  std::ranges::copy(logFont.faceName, faceName);
  const SurfaceLogFont description = {
      .faceName = faceName,
      .emHeight = -logFont.height,
      .averageWidth = logFont.width,
      .escapement = logFont.escapement,
      .weight = logFont.weight ? logFont.weight : kRegularWeight,
      .italic = logFont.italic,
      .outlinesOnly = logFont.outPrecision == kOutlinesOnly,
  };
  SurfaceFont* font = SurfaceNewFont(&description);
  return font ? GDIFont(font, SurfaceDeleteFont, Allocator<SurfaceFont>()) : nullptr;
}

}  // namespace

GDIFont WinFontCache::GetFont(const KJLogFont& logFont) {
  for (const Entry& entry : entries_) {
    // A hit doesn't move the entry, so "oldest" means made first, not used longest ago.
    if (std::memcmp(&entry.logFont, &logFont, sizeof logFont) == 0) return entry.font;
  }
  if (entries_.size() == kCapacity) {
    const auto oldest = std::ranges::find_if(entries_, &Entry::IsUnlocked);
    if (oldest == entries_.end()) return nullptr;
    entries_.erase(oldest);
  }
  entries_.push_back({logFont, CreateFont(logFont)});
  return entries_.back().font;
}

void WinFontCache::FlushUnlocked() noexcept {
  std::erase_if(entries_, std::mem_fn(&Entry::IsUnlocked));
}

}  // namespace kerjet
