/*
 * Transforms a glyph's bitmap by going backwards: it computes the box of the result, then maps the
 * centre of each of its pixels through the inverse matrix and copies the source pixel found there.
 */
#include "bitmap_transform.h"

#include <utility>

#include "font_instance_cache.h"

namespace kerjet {

void TransformGlyphMap(GlyphBitmap& bitmap, const FixedMatrix& matrix) {
  const FixedBox box =
      TransformBox({IntToFixed(bitmap.left), IntToFixed(bitmap.top),
                    IntToFixed(bitmap.left + bitmap.width), IntToFixed(bitmap.top + bitmap.rows)},
                   matrix);
  // The left and top edges round down and the others up, so that pixels covered in part are kept:
  // 1.25 is 0x14000 and becomes 2.
  const auto roundUp = [](int64_t value) { return (value + kFixedOne - 1) >> 16; };
  const int64_t left = box[0] >> 16, top = box[1] >> 16;
  GlyphBitmap result;
  result.Reset(left, top, roundUp(box[2]) - left, roundUp(box[3]) - top);

  const double a = matrix.a, b = matrix.b, c = matrix.c, d = matrix.d;
  // One factor of kFixedOne is left in, which cancels that of the matrix entries in the divisions
  // below.
  const double determinant = (a * d - b * c) / kFixedOne;
  if (result.bits.empty() || determinant == 0) return bitmap.Clear();
  // A centre that lies on the border of two pixels belongs to the second, however it was rounded.
  constexpr double kTieBreak = 1e-7;
  const double perColumnX = d / determinant, perColumnY = -b / determinant;
  for (int32_t y = 0; y < result.rows; ++y) {
    const double centreX = left + 0.5, centreY = top + y + 0.5;
    const double x = (centreX * d - centreY * c) / determinant - bitmap.left + kTieBreak;
    const double fromTop = (centreY * a - centreX * b) / determinant - bitmap.top + kTieBreak;
    uint8_t* const to = result.Row(static_cast<size_t>(y));
    for (int32_t i = 0; i < result.width; ++i) {
      const double column = x + i * perColumnX, row = fromTop + i * perColumnY;
      if (!(column >= 0 && column < bitmap.width && row >= 0 && row < bitmap.rows)) continue;
      const auto at = static_cast<size_t>(column);
      // The leftmost pixel is the highest bit: column 10 is in byte 1, shifted down by 5.
      const int ink = bitmap.Row(static_cast<size_t>(row))[at / 8] >> (7 - at % 8) & 1;
      to[i / 8] |= static_cast<uint8_t>(ink << (7 - i % 8));
    }
  }
  bitmap = std::move(result);
}

}  // namespace kerjet
