#include "face_choice.h"

#include <tuple>

#include "font_groups.h"
#include "genuine_fonts.h"
#include "shadow_font_table.h"

namespace kerjet {
namespace {

constexpr int32_t kResemblance = 90;  // the largest distance of faces that look about alike
constexpr Panose kBookFace = {2, 2, 6, 3, 5, 4, 5, 2, 3, 4};

// Whole steps of the weight: what differs by less is the same style under another number.
int32_t StyleSteps(const FaceStyle& wanted, const FaceStyle& face) {
  constexpr int32_t kStep = 200;
  return (StyleDistance(wanted, face) + kStep / 2) / kStep;
}

struct FaceRequest {
  FaceStyle style;
  std::optional<Panose> design;
  bool isOfThisDesign;  // otherwise any design will do, and this one is preferred
  int32_t limit;
};

class NearestFace {
 public:
  NearestFace(ShadowFontTable& table, const KJFontContext* context, const FaceRequest& request,
              int32_t script)
      : table_(table), context_(context), request_(request), script_(script) {}

  KJFontDict* Font() const { return best_; }

  void Offer(KJFontDict& font) {
    const bool isText = !request_.design || (*request_.design)[0] != kPictorialFamily;
    const int32_t steps = isText ? StyleSteps(request_.style, StyleOf(font)) : 0;
    // The rest of the rank may have to be read from the font's file.
    if (best_ && Rank(0, steps, 0, 0, 0) > rank_) return;
    const std::optional<Panose> panose = table_.PanoseOf(font);
    const std::optional<int32_t> distance = DistanceOf(panose);
    if (!distance || *distance > request_.limit) return;

    const int32_t otherKind =
        request_.design && panose && !IsSameKindOfFace(*request_.design, *panose);
    // A resemblance that nobody asked for needn't be exact, so that more characters count.
    const int32_t precision = request_.isOfThisDesign ? 1 : kResemblance / 3;
    const Rank rank(request_.isOfThisDesign * otherKind, steps, otherKind, font.context != context_,
                    DistanceBesidesStyle(panose).value_or(*distance) / precision);
    if (best_ && rank > rank_) return;
    if (best_ && rank == rank_ && CharactersOf(font) <= CharactersOf(*best_)) return;
    if (isText && !table_.HasLetter(font, script_)) return;
    best_ = &font;
    rank_ = rank;
  }

 private:
  // Whether it is another kind of face where the kind is known; steps to the style; whether it is
  // another kind at all; whether it belongs to the system context; the distance of the designs.
  using Rank = std::tuple<int32_t, int32_t, int32_t, int32_t, int32_t>;

  // Few fonts for other scripts have PANOSE numbers.
  std::optional<int32_t> DistanceOf(const std::optional<Panose>& panose) const {
    if (request_.design && panose) return PanoseDistanceOfFont(*request_.design, *panose);
    const bool mayBeUnknown = !request_.isOfThisDesign && script_ != KJScriptRoman;
    return mayBeUnknown ? std::optional(request_.limit) : std::nullopt;
  }

  // The faces of a family often share the number of one.
  std::optional<int32_t> DistanceBesidesStyle(const std::optional<Panose>& panose) const {
    if (!request_.design || !panose) return std::nullopt;
    return PanoseDistanceOfFont(*request_.design, WithStyleOf(*panose, *request_.design));
  }

  // Those that text of the script is made of come first.
  std::pair<size_t, size_t> CharactersOf(KJFontDict& font) const {
    const CharacterCount count = table_.CharactersOf(font);
    return {script_ == KJScriptRoman ? count.latin : count.all, count.all};
  }

  ShadowFontTable& table_;
  const KJFontContext* const context_;
  const FaceRequest& request_;
  const int32_t script_;
  KJFontDict* best_ = nullptr;
  Rank rank_;
};

KJFontDict* FindNearestFace(ShadowFontTable& table, KJFontContext* context,
                            const FaceRequest& request, const FontFilter& filter) {
  NearestFace nearest(table, ContextOrSystem(context), request, filter.script);
  for (KJFontDict& font : AllFonts()) {
    if (IsVisibleIn(font.context, context) && IsUsableBaseFont(font) && filter.Accepts(font))
      nearest.Offer(font);
  }
  return nearest.Font();
}

// Of equals `face` itself.
KJFontDict& NearestOfFamily(KJFontContext* context, KJFontDict& face, const FaceStyle& style) {
  KJFontDict* best = &face;
  const KJFontGroup* family =
      FindGroup(GroupSet::Family, context, face.familyName, face.technology());
  if (!family) return face;
  for (KJFontDict* font : family->members) {
    if (font->script == face.script && IsUsableBaseFont(*font) &&
        StyleDistance(style, StyleOf(*font)) < StyleDistance(style, StyleOf(*best))) {
      best = font;
    }
  }
  return *best;
}

}  // namespace

KJFontDict* FindFaceByDesign(ShadowFontTable& table, KJFontContext* context, const Panose& design,
                             const FaceStyle& style, const FontFilter& filter, int32_t limit) {
  KJFontDict* font = FindNearestFace(table, context, {style, design, true, limit}, filter);
  if (!font || design[0] == kPictorialFamily || StyleSteps(style, StyleOf(*font)) == 0) return font;
  return &NearestOfFamily(context, *font, style);  // whose number may be beyond the limit
}

KJFontDict* FindFaceInStyle(ShadowFontTable& table, KJFontContext* context, KJFontDict* base,
                            const FaceStyle& style) {
  if (!base || base->axisCount > 0) return base;  // masters are blended for the style
  const auto steps = [&](const KJFontDict& font) { return StyleSteps(style, StyleOf(font)); };
  if (steps(*base) == 0) return base;

  KJFontDict* const best = &NearestOfFamily(context, *base, style);
  const FaceStyle found = StyleOf(*best);
  // Few fonts for other scripts tell their look, so that a mere shade of the weight could bring a
  // handwriting.
  const bool isNear = base->script != KJScriptRoman && found.IsBold() == style.IsBold() &&
                      found.italic == style.italic;
  if (steps(*best) == 0 || isNear) return best;
  FaceRequest request = {style, table.PanoseOf(*base), false, kResemblance};
  if (!request.design && base->script == KJScriptRoman) request.design = kBookFace;
  KJFontDict* other = FindNearestFace(table, context, request, {.script = base->script});
  return other && steps(*other) < steps(*best) ? other : best;
}

}  // namespace kerjet
