#include "named_face.h"

#include <tuple>

#include "face_choice.h"
#include "font_search.h"
#include "logical_font.h"
#include "name_words.h"
#include "shadow_font_table.h"
#include "style_names.h"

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
  NamedFaceSearch(ShadowFontTable& table, KJFontContext* context, const FontFilter& filter)
      : table_(table), context_(context), filter_(filter) {
    filter_.script = KJScriptAny;
    filter_.genuineOnly = true;
    script_ = filter.script;
  }

  KJFontDict* OfPSName(std::string_view name) const {
    KJFontDict* font = FindFontByName(context_, FindAtom(name), filter_);
    return font && table_.CanShow(*font, script_) ? font : nullptr;
  }

  // The face nearest to the style among those that have this name. Embedded fonts answer to their
  // PostScript names only.
  KJFontDict* Nearest(std::string_view name, NameOf kind, const FaceStyle& style) const {
    FontFilter filter = filter_;
    filter.noEmbedded = true;
    const auto named = table_.names.Find(name);
    KJFontDict* best = nullptr;
    Rank bestRank;
    // A copy, since refreshing a font may search again.
    for (const NameIndex::Entry& entry : Vector<NameIndex::Entry>(named.begin(), named.end())) {
      if (kind != NameOf::Either && entry.isFamily != (kind == NameOf::Family)) continue;
      KJFontDict* font = FindFontByName(context_, entry.font, filter);
      if (!font) continue;
      const FaceStyle found = StyleOf(*font);
      const Rank rank(!entry.IsSpelt(name), !IsSameStyleClass(style, found),
                      StyleDistance(style, found), font->context != ContextOrSystem(context_));
      if ((best && rank >= bestRank) || !table_.CanShow(*font, script_)) continue;
      best = font;
      bestRank = rank;
    }
    return best;
  }

  // Menus have families such as "Sample Light", whose bold face is that of "Sample".
  KJFontDict& Styled(KJFontDict& font, const KJStyleRequest& added) const {
    const FaceStyle own = StyleOf(font), style = With(own, added);
    return style == own ? font : NearestOfFamily(table_, context_, font, style, script_);
  }

 private:
  // Whether the name differs in capitals and blanks; whether the boldness, slant or width does; by how
  // much; whether the font is the system's though the context may have one.
  using Rank = std::tuple<bool, bool, int32_t, bool>;

  ShadowFontTable& table_;
  KJFontContext* const context_;
  FontFilter filter_;
  int32_t script_;
};

}  // namespace

NamedFace FindNamedFace(ShadowFontTable& table, KJFontContext* context, std::string_view name,
                        const std::optional<KJStyleRequest>& beside, const FontFilter& filter) {
  const NamedFaceSearch search(table, context, filter);
  const KJStyleRequest added = beside.value_or(KJStyleRequest());
  KJFontDict* const face = search.OfPSName(name);
  if (face && !beside) return {face};
  // A document's own font goes before the installed family, and only a subset has the codes of its
  // text.
  if (face && IsEmbedded(*face) &&
      (WithoutSubsetTag(name) != name || With(StyleOf(*face), added) == StyleOf(*face)))
    return {face};
  const NameOf kind = beside ? NameOf::Family : NameOf::Either;
  if (KJFontDict* font = search.Nearest(name, kind, With({}, added)))
    return {&search.Styled(*font, added)};
  if (KJFontDict* font = face ? face : search.Nearest(name, NameOf::Face, With({}, added)))
    return {&search.Styled(*font, added)};

  // The longest family first, so that "Sample Light Italic" may be the italic of "Sample Light".
  if (name.size() > kLongestName) return {};
  for (size_t at = name.size(); at-- > 1;) {
    if (!BeginsWord(name, at)) continue;
    std::string_view family = name.substr(0, at);
    family = family.substr(0, family.find_last_not_of(" ,-") + 1);
    if (table.names.Find(family).empty()) continue;
    const std::optional<StyleClasses> told = ReadStyleWords(name.substr(at));
    if (!told) continue;
    const FaceStyle style = With({told->weight, told->width, told->italic}, added);
    // "Sample Narrow,Bold" tells no width beside that of the family.
    const int32_t side = WidthSide(style.width);
    if (KJFontDict* font = search.Nearest(family, NameOf::Family, style))
      return {font, side == 0 || side == WidthSide(StyleOf(*font).width)};
  }
  return {};
}

}  // namespace kerjet
