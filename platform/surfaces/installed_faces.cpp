/*
 * Finds the installed face that suits a logical font best and opens it with FreeType at the wanted
 * size. Open searches the list that fontconfig read earlier, and on a miss reads the list anew and
 * searches once more. OpenListed keeps the patterns of the wanted family, takes the one with the
 * least Cost and hands its file to FreeType; SetSize then sets the height or selects a strike. The
 * FreeType library and the list belong to the object that Get shares.
 */
#include "installed_faces.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <new>
#include <span>
#include <string_view>
#include <tuple>

namespace surfaces {
namespace {

// `absent` is a copy: fontconfig overwrites it when it finds a number and else leaves it as it
// was.
int NumberOf(FcPattern* pattern, const char* property, int absent) {
  FcPatternGetInteger(pattern, property, 0, &absent);
  return absent;
}

// Null when there is no value at `index`, which is what ends the loop in IsOfFamily. The text
// belongs to the pattern.
const char* TextOf(FcPattern* pattern, const char* property, int index = 0) {
  FcChar8* text = nullptr;
  FcPatternGetString(pattern, property, index, &text);
  return reinterpret_cast<const char*>(text);
}

bool IsOfFamily(FcPattern* pattern, const char* family) {
  const auto bytes = [](const char* text) { return reinterpret_cast<const FcChar8*>(text); };
  for (int i = 0; const char* name = TextOf(pattern, FC_FAMILY, i); ++i) {
    if (FcStrCmpIgnoreCase(bytes(name), bytes(family)) == 0) return true;
  }
  return false;
}

// How badly a strike (a bitmap face's glyphs at one size) suits a height. Doubling comes right
// after the exact size, since it keeps all strokes equally thick.
int StrikeCost(int strike, int height) {
  // For a height of 20 a strike of 20 costs 0, one of 10 costs 1, and one of 19 or 21 costs 2.
  return height == 2 * strike ? 1 : 2 * std::abs(height - strike);
}

// The sort key that chooses a face of the family: the least one wins.
auto Cost(FcPattern* pattern, const SurfaceLogFont& font) {
  FcBool isOutline = FcFalse;
  FcPatternGetBool(pattern, FC_OUTLINE, 0, &isOutline);
  const bool isItalic = NumberOf(pattern, FC_SLANT, FC_SLANT_ROMAN) != FC_SLANT_ROMAN;
  const int64_t weight = FcWeightToOpenType(NumberOf(pattern, FC_WEIGHT, FC_WEIGHT_REGULAR));
  // A bitmap face that lists no sizes gets the worst cost; an outline face stays at 0, as no
  // strike costs less.
  int sizeCost = isOutline ? 0 : INT32_MAX;
  double strike = 0;
  for (int i = 0; FcPatternGetDouble(pattern, FC_PIXEL_SIZE, i, &strike) == FcResultMatch; ++i) {
    sizeCost = std::min(sizeCost, StrikeCost(int(std::lround(strike)), font.emHeight));
  }
  const char* format = TextOf(pattern, FC_FONTFORMAT);
  FcCharSet* characters = nullptr;
  FcPatternGetCharSet(pattern, FC_CHARSET, 0, &characters);
  // Compared from left to right, so an entry counts just when all before it tie. The first is a
  // preference, not a filter: a family with outlines alone still serves a font that would rather
  // have bitmaps. The character count is negated to let the larger set win. The pattern must have
  // a file, which OpenListed checks beforehand.
  return std::tuple(!isOutline != !font.outlinesOnly, isItalic != (font.italic != 0),
                    std::abs(weight - font.weight),
                    !(characters && FcCharSetHasChar(characters, 'A')),
                    std::abs(NumberOf(pattern, FC_WIDTH, FC_WIDTH_NORMAL) - FC_WIDTH_NORMAL),
                    sizeCost, format && std::string_view(format).ends_with("Type 1"),
                    characters ? -int64_t{FcCharSetCount(characters)} : 0,
                    std::string_view(TextOf(pattern, FC_FILE)));
}

bool SetSize(FT_Face face, int height) {
  if (FT_IS_SCALABLE(face)) return FT_Set_Pixel_Sizes(face, 0, height) == FT_Err_Ok;
  const std::span strikes(face->available_sizes, face->num_fixed_sizes);
  // FreeType gives y_ppem in 64ths of a pixel, so adding 32 before the division rounds to the
  // nearest whole pixel.
  const auto best = std::ranges::min_element(strikes, {}, [&](const FT_Bitmap_Size& strike) {
    return StrikeCost(int((strike.y_ppem + 32) / 64), height);
  });
  return FT_Select_Size(face, int(best - strikes.begin())) == FT_Err_Ok &&
         face->size->metrics.y_ppem > 0;
}

}  // namespace

std::shared_ptr<InstalledFaces> InstalledFaces::Get() {
  static auto& shared = *new std::weak_ptr<InstalledFaces>;  // never destroyed, like the desktop
  std::shared_ptr<InstalledFaces> faces = shared.lock();
  // Fonts own the object and `shared` merely watches it. If the constructor throws, `shared` stays
  // empty and the next call tries again.
  if (!faces) shared = faces = std::make_shared<InstalledFaces>();
  return faces;
}

InstalledFaces::InstalledFaces() {
  FT_Library library = nullptr;
  if (FT_Init_FreeType(&library) != FT_Err_Ok) throw std::bad_alloc();
  library_.reset(library);
}

Face InstalledFaces::Open(const SurfaceLogFont& font) {
  if (Face face = OpenListed(font)) return face;
  // The list was never read, or fonts may have come or gone since.
  config_.reset(FcInitLoadConfigAndFonts());
  // Replacing the list frees its patterns. None is held outside OpenListed, so nothing is left
  // pointing into the old one.
  return OpenListed(font);
}

Face InstalledFaces::OpenListed(const SurfaceLogFont& font) const {
  Face face(nullptr, FT_Done_Face);
  const FcFontSet* set = config_ ? FcConfigGetFonts(config_.get(), FcSetSystem) : nullptr;
  if (!set) return face;
  FcPattern* best = nullptr;
  for (FcPattern* pattern : std::span(set->fonts, set->nfont)) {
    if (!IsOfFamily(pattern, font.faceName) || !TextOf(pattern, FC_FILE)) continue;
    if (!best || Cost(pattern, font) < Cost(best, font)) best = pattern;
  }

  FT_Face opened = nullptr;
  if (best && FT_New_Face(Library(), TextOf(best, FC_FILE), NumberOf(best, FC_INDEX, 0), &opened) ==
                  FT_Err_Ok) {
    face.reset(opened);
    // A face that can't take the size is closed again, and the caller gets null as for a family
    // that isn't installed.
    if (!SetSize(opened, font.emHeight)) face.reset();
  }
  return face;
}

}  // namespace surfaces
