// A cache of the system's fonts, by their logical fonts. Making a font opens a file, so the cache
// holds enough for text in several fonts and sizes.
#pragma once

#include <cstddef>
#include <memory>

#include "engine_memory.h"
#include "kerjet.h"
#include "surfaces.h"

namespace kerjet {

// While a caller holds such a pointer, the font's cache entry is locked.
using GDIFont = std::shared_ptr<SurfaceFont>;

class WinFontCache {
 public:
  static constexpr size_t kCapacity = 20;

  // Null when the system lacks the face, and when every entry is locked. A full cache drops its
  // oldest unlocked entry. Throws std::bad_alloc.
  GDIFont GetFont(const KJLogFont& logFont);
  void FlushUnlocked() noexcept;

 private:
  struct Entry {
    KJLogFont logFont;
    GDIFont font;  // null is cached too: looking for a face in vain is slow

    bool IsUnlocked() const { return font.use_count() <= 1; }
  };

  Vector<Entry> entries_;  // the oldest first
};

inline constinit EngineLocal<WinFontCache> winFontCache;

}  // namespace kerjet
