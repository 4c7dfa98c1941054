// Observers: lower rooms of the engine notify higher ones through them. A room that caches data
// about fonts, encodings or contexts has one static observer, and its start-up step adds it.
#pragma once

#include "kerjet.h"

namespace kerjet {

struct FontRecord;
struct FontNameRecord;

class EngineObserver {
 public:
  // The font is about to be deleted. DetachFont follows.
  virtual void FontDying(KJFontDict&) noexcept {}
  // Drop what was made from the font's contents (instances, decoders): they are about to go or to
  // be replaced.
  virtual void DetachFont(KJFontDict&) noexcept {}
  virtual void EncodingChanging(const KJEncoding&) noexcept {}  // or dying
  virtual void ContextDying(KJFontContext&) noexcept {}         // its fonts are gone already
  // Fonts and CMaps may have come or gone in the context.
  virtual void FontSetChanged(KJFontContext&) {}
  // A raster setting changes. False when some glyphs had to stay.
  virtual bool FlushGlyphCaches() noexcept { return true; }
  // A purge found no more cache blocks: free the shared tables that are not in use.
  virtual void ReleaseIdleMemory() noexcept {}

 protected:
  constexpr EngineObserver() = default;
  ~EngineObserver() = default;

 private:
  friend void AddObserver(EngineObserver&);
  template <typename Call>
  friend void NotifyObservers(Call);
  friend void RemoveAllObservers();

  static inline constinit EngineObserver* first_ = nullptr;
  EngineObserver* next_ = nullptr;
};

// Adding an observer twice does nothing. The one added last is told first.
inline void AddObserver(EngineObserver& observer) {
  for (EngineObserver* known = EngineObserver::first_; known; known = known->next_) {
    if (known == &observer) return;
  }
  observer.next_ = EngineObserver::first_;
  EngineObserver::first_ = &observer;
}

inline void RemoveAllObservers() { EngineObserver::first_ = nullptr; }

template <typename Call>
void NotifyObservers(Call call) {
  for (EngineObserver* observer = EngineObserver::first_; observer; observer = observer->next_) {
    call(*observer);
  }
}

// The interface through which the font list calls ShadowFontTable, which knows the shadow font of
// each stand-in.
class ShadowFonts {
 public:
  // Rebuilds a stand-in that had the flag kFontRefreshDue, which its caller has cleared.
  virtual void RefreshShadow(KJFontDict& font) = 0;
  virtual KJFontDict* FindShadow(const KJFontDict& font) = 0;  // null for a genuine font
  virtual void PrepareForGoneFonts() = 0;                      // before a round of FontVanished
  virtual void FontVanished(KJFontDict& font) = 0;
  // A scan found this font: its stand-ins may become it.
  virtual void AdoptNewFont(KJFontDict& font, const FontRecord&, const FontNameRecord&) = 0;

 protected:
  ~ShadowFonts() = default;
};

// Null while there is no such table, and while the engine frees all fonts.
inline constinit ShadowFonts* shadowFonts = nullptr;

}  // namespace kerjet
