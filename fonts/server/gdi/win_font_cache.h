// The system's fonts that were made last, by their logical fonts. Making one opens a file, so text
// in a few fonts and sizes should find them here.
#pragma once

#include <cstddef>
#include <memory>

#include "engine_memory.h"
#include "kerjet.h"
#include "surfaces.h"

namespace kerjet {

// While one is held, its entry in the cache is locked.
using GDIFont = std::shared_ptr<SurfaceFont>;

class WinFontCache {
 public:
  static constexpr size_t kCapacity = 20;

  // Null when the system lacks the face, and when every entry is locked. A full cache gives up its
  // oldest unlocked entry. Throws std::bad_alloc.
  GDIFont GetFont(const KJLogFont& logFont);
  void FlushUnlocked() noexcept;

 private:
  struct Entry {
    KJLogFont logFont;
    GDIFont font;  // null too is remembered: looking for a face in vain is slow

    bool IsUnlocked() const { return font.use_count() <= 1; }
  };

  Vector<Entry> entries_;  // the oldest first
};

inline constinit EngineLocal<WinFontCache> winFontCache;

}  // namespace kerjet
