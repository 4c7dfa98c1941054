#include "named_face.h"

#include <algorithm>
#include <tuple>

#include "face_choice.h"
#include "font_search.h"
#include "known_fonts.h"
#include "logical_font.h"
#include "name_words.h"
#include "style_words.h"

namespace kerjet {
namespace {

constexpr size_t kLongestName = 255;  // that could be a family with a style behind it

FaceStyle With(FaceStyle style, const KJStyleRequest& beside) {
  if (beside.bold && !style.IsBold()) style.weight = kBoldWeight;
  if (beside.italic) style.italic = true;
  return style;
}

enum class NameOf { Family, Face, Either };

class NamedFaceSearch {
 public:
  NamedFaceSearch(KnownFonts& known, KJFontContext* context, const FontFilter& filter,
                  Releases releases)
      : known_(known), context_(context), filter_(filter), releases_(releases) {
    filter_.script = KJScriptAny;
    filter_.genuineOnly = true;
    script_ = filter.script;
  }

  KJFontDict* OfPSName(std::string_view name) const {
    KJFontDict* font = FindFontByName(context_, FindAtom(name), filter_);
    return font && known_.CanShow(context_, *font, script_) ? font : nullptr;
  }

  // The face nearest to the style among those that have this name; nothing when there are none. If
  // that face lacks letters, the next one in the same class of styles is taken, such as a semibold
  // for a bold one. A face of another class is taken only if no font has more letters. Without any
  // of these the answer has no font. Embedded fonts answer to their PostScript names only.
  std::optional<NamedFace> Nearest(std::string_view name, NameOf kind,
                                   const FaceStyle& style) const {
    FontFilter filter = filter_;
    filter.noEmbedded = true;
    const int32_t size = DesignSizeOf(name);
    Vector<std::pair<Rank, NamedFace>> faces;
    // A copy, since refreshing a font may search again.
    for (const NameIndex::Entry& entry : EntriesOf(name)) {
      if (kind != NameOf::Either && entry.isFamily != (kind == NameOf::Family)) continue;
      KJFontDict* font = FindFontByName(context_, entry.font, filter);
      if (!font) continue;
      const FaceStyle found = StyleOf(*font);
      // A bitmap font counts only under its own name, and only if it is as bold and slanted as
      // wanted.
      const bool lacksStyle =
          (style.IsBold() && !found.IsBold()) || (style.italic && !found.italic);
      if (IsBitmapFont(*font) && (releases_ == Releases::Others || lacksStyle)) continue;
      faces.emplace_back(
          Rank(!entry.IsSpelt(name), !IsSameStyleClass(style, found), StyleDistance(style, found),
               StyleDistance(style, StyleOfPSName(font->FontName().view())),
               DesignSizeDistance(size, font->FontName().view()),
               font->context != ContextOrSystem(context_)),
          NamedFace{font});
    }
    if (faces.empty()) return std::nullopt;
    std::ranges::stable_sort(faces, {}, &std::pair<Rank, NamedFace>::first);
    KJFontDict* const first = faces.front().second.font;
    const FaceStyle best = StyleOf(*first);
    for (const auto& [rank, face] : faces) {
      // A font of symbols may show any text, but only if it is the one that was asked for.
      if (face.font != first && known_.IsOfSymbols(*face.font)) continue;
      if (IsSameStyleClass(StyleOf(*face.font), best)
              ? known_.CanShow(context_, *face.font, script_)
              : known_.ShowsMostWithRare(context_, *face.font, script_))
        return face;
    }
    // A full name has one face, but another of its family may look alike. Without the rare letters it is
    // no better than other fonts.
    if (kind == NameOf::Family) return NamedFace();
    const String family(first->familyName.view());
    const std::optional<NamedFace> other = Nearest(family, NameOf::Family, best);
    const bool willDo = other && other->font && IsSameStyleClass(StyleOf(*other->font), best) &&
                        known_.HasMostRare(context_, *other->font, script_);
    return willDo ? *other : NamedFace();
  }

  // Menus have families such as "Sample Light", whose bold face is that of "Sample".
  NamedFace Styled(NamedFace face, const KJStyleRequest& added) const {
    if (!face.font) return face;
    const FaceStyle own = StyleOf(*face.font), style = With(own, added);
    if (style != own)
      face.font = &NearestOfFamily(known_, context_, *face.font, style, script_, FaceUse::AskedFor);
    return face;
  }

 private:
  // The faults of a face, the worst first: the name differs in capitals and blanks; so does the
  // boldness, slant or width; the distance of the style that the font's data tell, then of the
  // style that its name tells, since some condensed faces have the data of plain ones; the distance
  // of the size for which the face was drawn; the font belongs to the system context, not to the
  // one that is searched.
  using Rank = std::tuple<bool, bool, int32_t, int32_t, int32_t, bool>;

  Vector<NameIndex::Entry> EntriesOf(std::string_view name) const {
    if (releases_ == Releases::Others) return known_.names.FindOtherReleases(name);
    const auto named = known_.names.Find(name);
    return {named.begin(), named.end()};
  }

  KnownFonts& known_;
  KJFontContext* const context_;
  FontFilter filter_;
  int32_t script_;
  const Releases releases_;
};

}  // namespace

NamedFace FindNamedFace(KnownFonts& known, KJFontContext* context, std::string_view name,
                        const std::optional<KJStyleRequest>& beside, const FontFilter& filter,
                        Releases releases) {
  const NamedFaceSearch search(known, context, filter, releases);
  const KJStyleRequest added = beside.value_or(KJStyleRequest());
  KJFontDict* const face = releases == Releases::This ? search.OfPSName(name) : nullptr;
  if (face && !beside) return {face};
  // A document's own font goes before the installed family, and only a subset has the codes of its
  // text.
  if (face && IsEmbedded(*face) &&
      (WithoutSubsetTag(name) != name || With(StyleOf(*face), added) == StyleOf(*face)))
    return {face};
  const NameOf kind = beside ? NameOf::Family : NameOf::Either;
  if (const auto named = search.Nearest(name, kind, With({}, added)))
    return search.Styled(*named, added);
  if (face) return search.Styled({face}, added);
  if (const auto named =
          beside ? search.Nearest(name, NameOf::Face, With({}, added)) : std::nullopt)
    return search.Styled(*named, added);

  // The longest name first, so that "Sample Light Italic" may be the italic of "Sample Light".
  if (name.size() > kLongestName) return {};
  for (size_t at = name.size(); at-- > 1;) {
    if (!BeginsWord(name, at)) continue;
    const std::optional<StyleClasses> told = ReadStyle(name.substr(at));
    if (!told) continue;
    std::string_view plain = name.substr(0, at);
    plain = plain.substr(0, plain.find_last_not_of(" ,-") + 1);
    const FaceStyle style = With(WithAddedStyle({}, *told), added);
    std::optional<NamedFace> named = search.Nearest(plain, NameOf::Family, style);
    // "Sample-Roman,Bold" names a face, and then the style of another one.
    if (!named && name[plain.size()] == ',') named = search.Nearest(plain, NameOf::Face, style);
    if (!named) continue;
    named = search.Styled(*named, {style.IsBold(), style.italic});
    // "Sample Narrow,Bold" tells no width beside that of the family.
    const int32_t side = WidthSide(style.width);
    if (named->font) named->hasWidth = side == 0 || side == WidthSide(StyleOf(*named->font).width);
    return *named;
  }
  return {};
}

KJFontDict* FindFaceOfMenuFamily(KnownFonts& known, KJFontContext* context,
                                 const MenuQuery& query) {
  const bool ignoreCase = query.ignoreCase || query.script == KJScriptAny;
  const auto isAsked = [&](const NameIndex::Entry& entry) {
    return entry.isFamily && (ignoreCase || entry.IsSpelt(query.name));
  };
  if (query.platform == KJPlatformMacintosh ||
      std::ranges::none_of(known.names.Find(query.name), isAsked))
    return nullptr;
  KJFontDict* const font =
      FindNamedFace(known, context, query.name, query.style, {.genuineOnly = true}).font;
  const bool isIt = font && font->IsBold() == bool(query.style.bold) &&
                    font->IsItalic() == bool(query.style.italic) &&
                    (query.script == KJScriptAny || query.script == font->script);
  return isIt ? font : nullptr;
}

}  // namespace kerjet
