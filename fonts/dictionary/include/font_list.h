// The list of all fonts, the youngest first, and the searches over it.
#pragma once

#include <cstdint>
#include <span>

#include "font_dict.h"

namespace kerjet {

using FontList = LinkedList<KJFontDict, &KJFontDict::listLinks>;
const FontList& AllFonts();
// The fonts with this PostScript name, in any context and state. The span is valid until a font is
// named or deleted.
std::span<KJFontDict* const> FontsNamed(Atom name);

// Whether a host made the font from a stream. Documents embed few of a font's letters, so such a font
// should serve no other name than its own.
inline bool IsEmbedded(const KJFontDict& font) {
  return font.fontRecord.handler == HandlerId::Stream;
}

// Which fonts a search accepts, besides being usable.
struct FontFilter {
  Technology technology = Technology::Any;
  int32_t script = KJScriptAny;
  bool genuineOnly = false;  // no faux font or substitute
  bool noEmbedded = false;   // no font that a host made from a stream

  bool Accepts(KJFontDict& font) const;  // refreshes the font if it is due
};

// Keeps the best of the fonts offered to it. Genuine fonts rank above stand-ins, and among these
// the context's own above those of the system context. Of equals the first stays.
class BestFont {
 public:
  BestFont(KJFontContext* context, const FontFilter& filter)
      : context_(ContextOrSystem(context)), filter_(filter) {}

  bool CouldImprove(const KJFontDict& font) const;
  void Offer(KJFontDict& font);
  KJFontDict* Font() const { return best_; }

 private:
  int Rank(const KJFontDict& font) const;

  KJFontContext* context_;
  FontFilter filter_;
  KJFontDict* best_ = nullptr;
};

// These answer null when there is no such font. A null context is the system context.
KJFontDict* FindFontByName(KJFontContext* context, Atom name, const FontFilter& filter = {});

template <typename Predicate>
KJFontDict* FindFontByPredicate(KJFontContext* context, Predicate matches,
                                const FontFilter& filter = {}) {
  BestFont best(context, filter);
  for (KJFontDict& font : AllFonts()) {
    if (best.CouldImprove(font) && matches(font)) best.Offer(font);
  }
  return best.Font();
}

KJFontDict* FirstUsableFontOfScript(int32_t script, KJFontContext* context);

// For the end of a refresh: marks the fonts that are still unusable as gone, and gives them
// stand-ins.
void MarkGoneFonts();

void UndefKeyInRealFonts(Atom key);
void DeleteFontsOfContext(const KJFontContext* context);
void DeleteAllFonts();

}  // namespace kerjet
