#include "face_choice.h"

#include <algorithm>
#include <span>
#include <tuple>

#include "code_pages.h"
#include "coded_names.h"
#include "font_groups.h"
#include "genuine_fonts.h"
#include "known_families.h"
#include "known_fonts.h"
#include "name_words.h"

namespace kerjet {
namespace {

constexpr int32_t kResemblance = 90;  // the largest distance of faces that look about alike
constexpr Panose kBookFace = {2, 2, 6, 3, 5, 4, 5, 2, 3, 4};

// The penalty for a face of another boldness, slant or width than wanted. It counts before the
// design and the exact style. Width counts only without serifs: the few condensed faces that have
// them are as broad as the plain ones of book families.
int32_t ClassMismatch(const FaceStyle& wanted, const FaceStyle& face, bool haveSerifs) {
  return 4 * (wanted.IsBold() != face.IsBold()) + 2 * (wanted.italic != face.italic) +
         (!haveSerifs && WidthSide(wanted.width) != WidthSide(face.width));
}

// The penalty for the exact weight and width, which is added to the distance of the designs. A
// weight 100 off counts as much as a design distance of 20. The first 100 count only a quarter:
// neighbouring weights look about alike, and some families have a demibold face for a bold one.
constexpr int32_t kDesignUnit = 10, kWeightStep = 100;
int32_t StyleRemainder(const FaceStyle& wanted, FaceStyle face) {
  face.italic = wanted.italic;
  if (wanted.IsBold() != face.IsBold()) face.weight = wanted.weight;
  face.weight -= std::clamp(face.weight - wanted.weight, -kWeightStep, kWeightStep) * 3 / 4;
  return StyleDistance(wanted, face);
}

enum class DesignUse {
  Needed,     // no other design will do
  Preferred,  // any will do
  Kind,       // only serifs and fixed widths count, as for other alphabets than that of the design
};

struct FaceRequest {
  FaceStyle style;
  std::optional<Panose> design;
  DesignUse use;
  int32_t limit = kResemblance;
  bool maySlant = false;  // with DesignUse::Kind: a slanted face is no fault
};

class NearestFace {
 public:
  NearestFace(KnownFonts& known, KJFontContext* context, const FaceRequest& request, int32_t script)
      : known_(known), context_(context), request_(request), script_(script) {}

  KJFontDict* Font() const { return best_; }

  void Offer(KJFontDict& font) {
    const bool isText = !request_.design || (*request_.design)[0] != kPictorialFamily;
    const bool isForAlphabet = request_.use == DesignUse::Kind;
    if (isForAlphabet && !known_.ShowsMost(context_, font, script_)) return;
    const FaceStyle style = StyleOf(font);
    const bool haveSerifs = request_.design && HasSerifs(*request_.design);
    const int32_t mismatch = isText ? ClassMismatch(request_.style, style, haveSerifs) : 0;
    const int32_t remainder = isText ? StyleRemainder(request_.style, style) : 0;
    // Where no resemblance is needed, small differences of design are rounded away, so that the
    // number of characters decides.
    const bool isNeeded = request_.use == DesignUse::Needed;
    const int32_t precision = isNeeded ? 1 : kDesignUnit * kResemblance / 3;
    // Skip a font that can't win: the rest of its rank may have to be read from its file.
    if (best_ && Rank(0, 0, mismatch, 0, 0, remainder / precision) > rank_) return;
    const std::optional<Panose> panose = known_.PanoseOf(font);
    const std::optional<int32_t> distance = DistanceOf(panose);
    if (!distance || *distance > request_.limit) return;

    const int32_t otherKind = isForAlphabet ? IsOtherKindForAlphabet(font, panose)
                                            : request_.design && panose && IsOtherKind(*panose);
    const int32_t cost = kDesignUnit * DistanceBesidesStyle(panose).value_or(*distance) + remainder;
    const Rank rank(isForAlphabet ? LacksRare(font) : 0,
                    isNeeded ? otherKind : isForAlphabet && IsForOtherUse(font), mismatch,
                    otherKind, font.context != context_, cost / precision);
    if (best_ && rank > rank_) return;
    if (best_ && rank == rank_ && !IsBetterOfEquals(font)) return;
    if (isText && !known_.ShowsMost(context_, font, script_)) return;
    best_ = &font;
    rank_ = rank;
  }

 private:
  // The faults of a face, the worst first: lack of rare letters (for other alphabets); another kind
  // of face where the design is needed, or one for another use; another boldness, slant or width;
  // another kind of face; a font of the system context instead of the context's own; the distance
  // of the design and the exact style.
  using Rank = std::tuple<int32_t, int32_t, int32_t, int32_t, int32_t, int32_t>;

  // A design that tells no proportion is that of a proportional face.
  bool IsOtherKind(const Panose& panose) const {
    return !IsSameKindOfFace(*request_.design, panose) ||
           (IsMonospaced(panose) && !IsMonospaced(*request_.design));
  }

  // The name counts too, since makers often give faces with and without serifs the same PANOSE
  // number.
  bool IsOtherKindForAlphabet(KJFontDict& font, const std::optional<Panose>& panose) const {
    const bool hasSerifs = (panose && HasSerifs(*panose)) || IsOfBookHand(font.FontName().view());
    return HasSerifs(*request_.design) != hasSerifs;
  }

  // Whether the font is ornate, or a typewriter font where none is wanted.
  bool IsForOtherUse(KJFontDict& font) const {
    return (!IsMonospaced(*request_.design) && known_.IsFixedPitch(font)) || IsOrnate(font);
  }

  // The number of rare letters that the font lacks. Lesser faults break ties, the worst first: the
  // font is slanted; is made for East Asian text, and its other letters suit text least; is bold or
  // ornate; isn't the typewriter font that is wanted.
  int32_t LacksRare(KJFontDict& font) const {
    const int32_t lacking = CountAllLetters(script_).rare - known_.CountRare(font, script_);
    const FaceStyle style = StyleOf(font);
    return 16 * lacking + 8 * (style.italic && !request_.maySlant) + 4 * IsCJKScript(font.script) +
           2 * (style.IsBold() || IsOrnate(font)) +
           (IsMonospaced(*request_.design) && !known_.IsFixedPitch(font));
  }

  // For other scripts than Roman a font without a PANOSE number may do, since few have one.
  std::optional<int32_t> DistanceOf(const std::optional<Panose>& panose) const {
    if (request_.use == DesignUse::Kind) return 0;
    if (request_.design && panose) return PanoseDistanceOfFont(*request_.design, *panose);
    const bool mayBeUnknown = request_.use == DesignUse::Preferred && script_ != KJScriptRoman;
    return mayBeUnknown ? std::optional(request_.limit) : std::nullopt;
  }

  // Leaves weight and slant out, since the faces of a family often share one PANOSE number.
  std::optional<int32_t> DistanceBesidesStyle(const std::optional<Panose>& panose) const {
    if (!request_.design || !panose || request_.use == DesignUse::Kind) return std::nullopt;
    return PanoseDistanceOfFont(*request_.design, WithStyleOf(*panose, *request_.design));
  }

  // How many characters the font has. For Roman text the Latin ones count first.
  std::pair<size_t, size_t> CharactersOf(KJFontDict& font) const {
    const CharacterCount count = known_.CharactersOf(font);
    return {script_ == KJScriptRoman ? count.latin : count.all, count.all};
  }

  // Fonts may come in any order, so the name decides last.
  bool IsBetterOfEquals(KJFontDict& font) const {
    const auto characters = CharactersOf(font), ofBest = CharactersOf(*best_);
    return characters != ofBest ? characters > ofBest
                                : font.FontName().view() < best_->FontName().view();
  }

  KnownFonts& known_;
  KJFontContext* const context_;
  const FaceRequest& request_;
  const int32_t script_;
  KJFontDict* best_ = nullptr;
  Rank rank_;
};

// Whether the font may show text of the filter's script, if it has the letters. Roman and East
// Asian text need a font made for them. Any other text may use all fonts but East Asian ones, since
// most fonts count as Roman, or as made for just one of their scripts.
bool MayShow(KJFontDict& font, FontFilter filter) {
  const int32_t script = std::exchange(filter.script, KJScriptAny);
  return (script == KJScriptAny || script == font.script ||
          (script != KJScriptRoman && !IsCJKScript(script) && !IsCJKScript(font.script))) &&
         filter.Accepts(font);
}

KJFontDict* FindNearestFace(KnownFonts& known, KJFontContext* context, const FaceRequest& request,
                            const FontFilter& filter) {
  NearestFace nearest(known, ContextOrSystem(context), request, filter.script);
  // For other alphabets the letters of each font are counted, whatever text it is made for.
  FontFilter offered = filter;
  if (request.use == DesignUse::Kind) offered.script = KJScriptAny;
  for (KJFontDict& font : AllFonts()) {
    if (IsVisibleIn(font.context, context) && IsUsableBaseFont(font) && MayShow(font, offered))
      nearest.Offer(font);
  }
  return nearest.Font();
}

// The face nearest to that style in these families, the best first. ClassMismatch counts before the
// family, and the size for which a face was drawn last.
template <typename Predicate>
KJFontDict* FindFaceOfFamilies(KJFontContext* context, std::span<const std::string_view> families,
                               std::string_view name, const FaceStyle& style,
                               const FontFilter& filter, bool haveSerifs, Predicate canShow) {
  if (families.empty()) return nullptr;
  const int32_t size = DesignSizeOf(SpellOutPSName(name));
  using Rank = std::tuple<int32_t, ptrdiff_t, int32_t, int32_t>;
  Vector<std::pair<Rank, KJFontDict*>> faces;
  for (const KJFontGroup* family : ListFontGroups(GroupSet::Family, context)) {
    const auto isOfFamily = [&](std::string_view letters) {
      return IsSpeltWith(family->name.view(), letters);
    };
    const auto place = std::ranges::find_if(families, isOfFamily);
    if (place == families.end()) continue;
    for (KJFontDict* font : family->members) {
      if (!IsUsableBaseFont(*font) || !MayShow(*font, filter)) continue;
      const FaceStyle found = StyleOf(*font);
      const Rank rank(ClassMismatch(style, found, haveSerifs), place - families.begin(),
                      StyleDistance(style, found),
                      DesignSizeDistance(size, font->FontName().view()));
      faces.emplace_back(rank, font);
    }
  }
  // Fonts may have to be read to tell their letters, so the best are asked first.
  std::ranges::stable_sort(faces, {}, &std::pair<Rank, KJFontDict*>::first);
  const auto best = std::ranges::find_if(faces, [&](auto& face) { return canShow(*face.second); });
  return best == faces.end() ? nullptr : best->second;
}

}  // namespace

KJFontDict* FindFaceByDesign(KnownFonts& known, KJFontContext* context, const Panose& design,
                             const FaceStyle& style, const FontFilter& filter, int32_t limit) {
  KJFontDict* font =
      FindNearestFace(known, context, {style, design, DesignUse::Needed, limit}, filter);
  if (!font || design[0] == kPictorialFamily || IsSameStyleClass(style, StyleOf(*font)))
    return font;
  // A face of the same family will do even if its own PANOSE number is beyond the limit.
  return &NearestOfFamily(known, context, *font, style, filter.script);
}

KJFontDict* FindFaceForAlphabet(KnownFonts& known, KJFontContext* context, const Panose& design,
                                const FaceStyle& style, const FontFilter& filter) {
  FaceRequest request = {FaceStyle(), design, DesignUse::Kind};
  request.maySlant = style.italic;
  KJFontDict* plain = FindNearestFace(known, context, request, filter);
  return FindFaceInStyle(known, context, plain, style, filter.script);
}

KJFontDict& NearestOfFamily(KnownFonts& known, KJFontContext* context, KJFontDict& face,
                            const FaceStyle& style, int32_t script, FaceUse use) {
  const auto hasLetters = [&](KJFontDict& font) {
    return use == FaceUse::AskedFor ? known.CanShow(context, font, script)
                                    : known.ShowsAsMuch(font, face, script);
  };
  const int32_t size = DesignSizeOf(face.FontName().view());
  const auto distance = [&](const KJFontDict& font) {
    return std::pair(StyleDistance(style, StyleOf(font)),
                     DesignSizeDistance(size, font.FontName().view()));
  };
  KJFontDict* best = &face;
  const KJFontGroup* family =
      FindGroup(GroupSet::Family, context, face.familyName, face.technology());
  if (!family) return face;
  for (KJFontDict* font : family->members) {
    if (font->script == face.script && IsUsableBaseFont(*font) &&
        distance(*font) < distance(*best) && hasLetters(*font)) {
      best = font;
    }
  }
  return *best;
}

KJFontDict* FindFaceOfStandInFamily(KnownFonts& known, KJFontContext* context,
                                    std::string_view name, const FaceStyle& style,
                                    const FontFilter& filter) {
  const StandInFamilies families = StandInFamiliesFor(name);
  const auto showsMost = [&](KJFontDict& face) {
    return known.ShowsMostWithRare(context, face, filter.script);
  };
  KJFontDict* font = FindFaceOfFamilies(
      context, families.names, name, style, filter, families.haveSerifs,
      [&](KJFontDict& face) { return showsMost(face) || known.IsOfSymbols(face); });
  if (font || filter.script == KJScriptRoman) return font;
  // Here fonts of symbols don't count, since fontconfig's lists for text end with them.
  const Vector<String>& ofMachine = known.defaults.MachineFamiliesFor(name);
  const Vector<std::string_view> names(ofMachine.begin(), ofMachine.end());
  font = FindFaceOfFamilies(context, names, name, style, filter, families.haveSerifs, showsMost);
  // Many of these have one face only, and a title should be bold.
  return font && StyleOf(*font).IsBold() == style.IsBold() ? font : nullptr;
}

bool ServesStyle(KnownFonts& known, KJFontDict& face, const FaceStyle& style) {
  FaceStyle found = StyleOf(face);
  if (IsSameStyleClass(style, found)) return true;
  const std::optional<Panose> panose = known.PanoseOf(face);
  if (panose && HasSerifs(*panose)) found.width = style.width;
  return IsSameStyleClass(style, found);
}

KJFontDict* FindFaceInStyle(KnownFonts& known, KJFontContext* context, KJFontDict* base,
                            FaceStyle style, int32_t script) {
  if (!base || base->axisCount > 0) return base;  // masters are blended for the style
  KJFontDict* const best = &NearestOfFamily(known, context, *base, style, script);
  const FaceStyle found = StyleOf(*best);
  // A slightly different weight is better than another family. So is upright East Asian text: few
  // fonts have slanted letters for it, and mostly fonts for titles or source code.
  if (ServesStyle(known, *best, style)) return best;
  if (IsCJKScript(script == KJScriptAny ? base->script : script)) style.italic = false;
  if (ServesStyle(known, *best, style)) return best;
  if (script != KJScriptAny && script != base->script) {
    KJFontDict* other = known.defaults.FindMachineFontLike(context, script, *base, style);
    if (!other && std::exchange(style.italic, false) && !ServesStyle(known, *best, style))
      other = known.defaults.FindMachineFontLike(context, script, *base, style);
    return other ? other : best;
  }
  FaceRequest request = {style, known.PanoseOf(*base), DesignUse::Preferred};
  if (!request.design && base->script == KJScriptRoman) request.design = kBookFace;
  KJFontDict* other = FindNearestFace(known, context, request, {.script = base->script});
  if (other) other = &NearestOfFamily(known, context, *other, style, script);
  return other && StyleDistance(style, StyleOf(*other)) < StyleDistance(style, found) ? other
                                                                                      : best;
}

}  // namespace kerjet
