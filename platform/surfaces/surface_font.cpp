// Outlines are stretched and turned before they are scanned. Bitmap glyphs are resampled: each new
// pixel takes the old one under its centre.

#include "surface_font.h"

#include FT_OUTLINE_H
#include FT_TRUETYPE_TABLES_H
#include FT_TRUETYPE_TAGS_H

#include <algorithm>
#include <cmath>
#include <new>
#include <numbers>

using namespace surfaces;

namespace {

constexpr int32_t kLargestEm = 2048;
constexpr int32_t kLargestReach = 4 * kLargestEm;  // of a glyph from its origin
constexpr size_t kMostKeptPixels = size_t{1} << 25;
constexpr double kUnitsPerPixel = 64;  // FreeType's 26.6 numbers

int32_t Round(double value) { return int32_t(std::lround(std::clamp(value, -1e6, 1e6))); }

// The average width of a character, in pixels of the face's size.
double AverageWidth(FT_Face face) {
  if (!FT_IS_SCALABLE(face)) return face->size->metrics.max_advance / kUnitsPerPixel;
  const auto* os2 = static_cast<const TT_OS2*>(FT_Get_Sfnt_Table(face, FT_SFNT_OS2));
  const double ems =
      os2 && os2->xAvgCharWidth > 0 ? 1.0 * os2->xAvgCharWidth / face->units_per_EM : 0.5;
  return ems * face->size->metrics.x_ppem;
}

FT_UInt GlyphIndexOf(FT_Face face, uint16_t character) {
  const auto find = [&](FT_Encoding encoding, FT_ULong code) {
    return FT_Select_Charmap(face, encoding) == FT_Err_Ok ? FT_Get_Char_Index(face, code) : 0;
  };
  constexpr uint16_t kSymbolCodes = 0xF000;
  if (const FT_UInt index = find(FT_ENCODING_UNICODE, character)) return index;
  if (const FT_UInt index = find(FT_ENCODING_MS_SYMBOL, character)) return index;
  if ((character & 0xFF00) == kSymbolCodes) {
    for (FT_Encoding encoding : {FT_ENCODING_MS_SYMBOL, FT_ENCODING_ADOBE_CUSTOM,
                                 FT_ENCODING_ADOBE_STANDARD, FT_ENCODING_APPLE_ROMAN}) {
      if (const FT_UInt index = find(encoding, character & 0xFF)) return index;
    }
  }
  // A bitmap face in a character set that FreeType has no name for mostly agrees with ASCII.
  const bool isUnnamed = face->num_charmaps > 0 && face->charmaps[0]->encoding == FT_ENCODING_NONE;
  if (!isUnnamed || FT_Set_Charmap(face, face->charmaps[0]) != FT_Err_Ok) return 0;
  return FT_Get_Char_Index(face, character);
}

// Of gray pixels, the darker half are ink.
InkMask MaskOf(FT_GlyphSlot slot) {
  const FT_Bitmap& bitmap = slot->bitmap;
  const int depth = bitmap.pixel_mode == FT_PIXEL_MODE_MONO    ? 1
                    : bitmap.pixel_mode == FT_PIXEL_MODE_GRAY2 ? 2
                    : bitmap.pixel_mode == FT_PIXEL_MODE_GRAY4 ? 4
                    : bitmap.pixel_mode == FT_PIXEL_MODE_GRAY  ? 8
                                                               : 0;
  if (depth == 0 || bitmap.pitch <= 0 || !bitmap.buffer) return InkMask();
  InkMask mask({slot->bitmap_left, -slot->bitmap_top, slot->bitmap_left + int(bitmap.width),
                int(bitmap.rows) - slot->bitmap_top});
  auto pixel = mask.ink.begin();
  for (size_t y = 0; y < bitmap.rows; ++y) {
    const uint8_t* row = bitmap.buffer + y * bitmap.pitch;
    for (size_t bit = 0; bit < bitmap.width * depth; bit += depth) {
      *pixel++ = row[bit / 8] >> (7 - bit % 8) & 1;
    }
  }
  return mask;
}

}  // namespace

InkMask::InkMask(const SurfaceRect& bounds) : box(bounds) {
  for (int32_t edge : {box.left, box.top, box.right, box.bottom}) {
    if (edge < -kLargestReach || edge > kLargestReach) throw std::bad_alloc();
  }
  ink.resize(IndexOf(box.left, box.bottom));
}

std::shared_ptr<SurfaceFont> SurfaceFont::Make(const SurfaceLogFont& description) {
  if (description.emHeight < 1 || description.emHeight > kLargestEm) return nullptr;
  auto font = std::make_shared<SurfaceFont>();
  font->installed = InstalledFaces::Get();
  font->face = font->installed->Open(description);
  if (!font->face) return nullptr;

  const FT_Size_Metrics& size = font->face->size->metrics;
  font->scaleX = font->scaleY = 1.0 * description.emHeight / size.y_ppem;
  int32_t width = std::max(Round(AverageWidth(font->face.get()) * font->scaleY), 1);
  if (description.averageWidth > 0) {
    font->scaleX *= 1.0 * description.averageWidth / width;
    width = description.averageWidth;
  }
  if (font->scaleX * size.y_ppem > kLargestEm) return nullptr;
  font->metrics = {Round(size.ascender / kUnitsPerPixel * font->scaleY),
                   Round(-size.descender / kUnitsPerPixel * font->scaleY), width};

  const double angle = description.escapement * std::numbers::pi / 1800;
  const bool isRightAngle = description.escapement % 900 == 0;
  font->cosine = isRightAngle ? std::round(std::cos(angle)) : std::cos(angle);
  font->sine = isRightAngle ? std::round(std::sin(angle)) : std::sin(angle);
  return font;
}

const FontGlyph& SurfaceFont::GlyphOf(uint16_t character) {
  if (const auto known = glyphs_.find(character); known != glyphs_.end()) return known->second;
  if (keptPixels_ > kMostKeptPixels) {
    glyphs_.clear();
    keptPixels_ = 0;
  }
  const FontGlyph& glyph = glyphs_.emplace(character, MakeGlyph(character)).first->second;
  keptPixels_ += glyph.mask.ink.size();
  return glyph;
}

FontGlyph SurfaceFont::MakeGlyph(uint16_t character) const {
  FT_Int32 flags = FT_LOAD_TARGET_MONO | FT_LOAD_NO_AUTOHINT;
  if (FT_IS_SCALABLE(face)) flags |= FT_LOAD_NO_BITMAP;
  if (sine * cosine != 0 || scaleX != scaleY) flags |= FT_LOAD_NO_HINTING;
  const FT_UInt index = GlyphIndexOf(face.get(), character);
  if (FT_Load_Glyph(face.get(), index, flags) != FT_Err_Ok) return {};

  const FT_GlyphSlot slot = face->glyph;
  const auto along = [&](FT_Pos length) { return length / kUnitsPerPixel * scaleX; };
  const auto across = [&](FT_Pos length) { return length / kUnitsPerPixel * scaleY; };
  const FT_Glyph_Metrics& ink = slot->metrics;
  FontGlyph glyph;
  glyph.isMissing = index == 0;
  glyph.advance = Round(along(slot->advance.x));
  glyph.uprightBox = {Round(std::floor(along(ink.horiBearingX))),
                      Round(std::floor(across(-ink.horiBearingY))),
                      Round(std::ceil(along(ink.horiBearingX + ink.width))),
                      Round(std::ceil(across(ink.height - ink.horiBearingY)))};
  glyph.mask = slot->format == FT_GLYPH_FORMAT_OUTLINE ? ScanOutline(slot) : Resample(MaskOf(slot));
  return glyph;
}

InkMask SurfaceFont::ScanOutline(FT_GlyphSlot slot) const {
  const auto fixed = [](double value) { return std::lround(value * 0x10000); };
  const FT_Matrix matrix = {fixed(cosine * scaleX), fixed(-sine * scaleY), fixed(sine * scaleX),
                            fixed(cosine * scaleY)};
  FT_Outline_Transform(&slot->outline, &matrix);
  // A font's 'prep' program says whether thin strokes may vanish (dropout control). In a font
  // without one, FreeType would let them vanish.
  FT_ULong programSize = 0;
  if (FT_Load_Sfnt_Table(slot->face, TTAG_prep, 0, nullptr, &programSize) || !programSize)
    slot->outline.flags &= ~FT_OUTLINE_IGNORE_DROPOUTS;
  return FT_Render_Glyph(slot, FT_RENDER_MODE_MONO) == FT_Err_Ok ? MaskOf(slot) : InkMask();
}

InkMask SurfaceFont::Resample(const InkMask& upright) const {
  if (upright.ink.empty()) return InkMask();
  const SurfaceRect& from = upright.box;
  SurfaceRect to = {INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};
  for (double along : {from.left * scaleX, from.right * scaleX}) {
    for (double down : {from.top * scaleY, from.bottom * scaleY}) {
      const int32_t x = Round(along * cosine + down * sine);
      const int32_t y = Round(down * cosine - along * sine);
      to = {std::min(to.left, x), std::min(to.top, y), std::max(to.right, x),
            std::max(to.bottom, y)};
    }
  }

  InkMask mask(to);
  for (int y = to.top; y < to.bottom; ++y) {
    for (int x = to.left; x < to.right; ++x) {
      const double column = std::floor(((x + 0.5) * cosine - (y + 0.5) * sine) / scaleX);
      const double row = std::floor(((x + 0.5) * sine + (y + 0.5) * cosine) / scaleY);
      if (column >= from.left && column < from.right && row >= from.top && row < from.bottom) {
        mask.ink[mask.IndexOf(x, y)] = upright.ink[upright.IndexOf(int(column), int(row))];
      }
    }
  }
  return mask;
}
