// Knows for each stand-in (a faux font or a substitute) its shadow font: the genuine font whose
// glyphs it draws. Handles stay valid as fonts come and go. A font whose file is deleted becomes a
// stand-in, and a stand-in that loses its shadow font gets another one. A new search chooses the
// shadow font, as in a program that starts now. A stand-in becomes genuine when a font of its name
// is found.
#pragma once

#include <optional>
#include <string_view>

#include "engine_observer.h"
#include "font_search.h"
#include "known_fonts.h"

namespace kerjet {

class ShadowFontTable final : public ShadowFonts {
 public:
  // The start-up step, after the first fonts were found, and its undoing.
  static void Start();
  static void Stop();
  static ShadowFontTable* Get();  // null while the engine is down

  // An unlocked font of the context for text of that script. Without a name it has the base's.
  KJFontDict& NewStandIn(KJFontContext* context, std::string_view name, int32_t script,
                         Ref<SearchRequest> request, const StandInPlan& plan);
  // The stand-in that an earlier search, or the host itself, made for that name and script; or
  // null. If the widths of the missing font are known by now, a stand-in that was made without them
  // doesn't count. It isn't changed either, since text in it may have been drawn.
  KJFontDict* FindStandIn(KJFontContext* context, std::string_view name, int32_t script,
                          Technology technology, bool areWidthsKnown);
  // Whether the fonts or the host's defaults have changed since it was searched.
  bool IsOutdated(const KJFontDict& standIn) const;
  // Once a file that couldn't be opened can be, makes all stand-ins outdated, since it may be a better font.
  void NoticeFilesThatAreBack();
  // Rebuilds an outdated stand-in by the plan of a new search. Its handle stays valid.
  void Renew(KJFontDict& standIn, Ref<SearchRequest> request, StandInPlan plan);

  // Notes that a search handed out this genuine font for text of the script.
  void NoteText(const KJFontDict& font, int32_t script) noexcept;

  // The request of the new search for a font that has lost its file or its shadow font. `style` is
  // set when the name of a font whose file is gone doesn't tell its style.
  struct Wish {
    Ref<SearchRequest> request;
    std::optional<FaceStyle> style;
    Vector<int32_t> scripts;            // of the text; KJScriptAny where the name should tell it
    int32_t ownScript = KJScriptRoman;  // that for which the lost font was made
  };
  Wish WishOf(const KJFontDict& font) const;

  void RefreshShadow(KJFontDict& font) override;
  KJFontDict* FindShadow(const KJFontDict& font) override;
  void PrepareForGoneFonts() override;
  void FontVanished(KJFontDict& font) override;
  void AdoptNewFont(KJFontDict& font, const FontRecord&, const FontNameRecord&) override;
  void FontDestroyed(KJFontDict& font) noexcept;
  void FontSetChanged();

  // Sets the host's default font for a script. Existing stand-ins are outdated then.
  void SetDefaultFont(int32_t script, KJFontDict* font);

  KnownFonts known;

 private:
  // How a search made a stand-in.
  struct Answer {
    int32_t script;   // that of the text, asked for or told by the name
    size_t searched;  // the number of the state that was searched
    Ref<SearchRequest> request;
  };

  struct Links {
    KJFontDict* shadow = nullptr;       // of a stand-in
    std::optional<Answer> answer;       // of a stand-in that a search made, even if its font came
    std::optional<FaceStyle> ownStyle;  // of an installed font whose file is gone
    int32_t ownScript = KJScriptRoman;  // of the same font
    uint32_t textScripts = 0;           // of a genuine font, one bit for each script noted
    Vector<KJFontDict*> dependents;     // the stand-ins whose shadow this font is
  };

  const Links& LinksOf(const KJFontDict& font) const;  // empty ones for a font without

  bool LacksWidths(const KJFontDict& standIn);
  bool WouldAccept(const KJFontDict& standIn, KJFontDict& genuine);
  bool HasOtherWholeFont(const KJFontDict& standIn, const KJFontDict* shadow);
  void Link(KJFontDict& font, const StandInPlan& plan);
  void Unlink(const KJFontDict& font) noexcept;
  void Reattach(KJFontDict& font, StandInPlan plan);
  void SearchLater(KJFontDict& font) noexcept;
  void SearchLaterForDependents(const KJFontDict& base) noexcept;
  static void CopyLater(KJFontDict& standIn) noexcept;

  HashMap<const KJFontDict*, Links> links_;
  size_t state_ = 0;         // counts the changes of the fonts and of the host's defaults
  size_t scannedFonts_ = 0;  // hash of those that the last change left
};

}  // namespace kerjet
