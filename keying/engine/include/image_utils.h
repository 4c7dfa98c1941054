// Operations on whole images, and on rectangles of them. Images may differ in pixel order and
// component type: values are carried from full scale to full scale.
#pragma once

#include <algorithm>
#include <vector>

#include "kel_image.h"

namespace kvx {

// From x0, y0 up to but not including x1, y1. Empty unless both pairs ascend.
struct ImgRect {
  int x0 = 0, y0 = 0, x1 = 0, y1 = 0;

  bool IsValid() const { return x0 < x1 && y0 < y1; }
  bool Inside(const ImgRect& other) const {
    return x0 >= other.x0 && y0 >= other.y0 && x1 <= other.x1 && y1 <= other.y1;
  }
  bool operator==(const ImgRect&) const = default;
};

// A record over some rows of an image: what runs on it can be split among workers.
KelImg RowsOf(const KelImg& image, int first, int last);

// How much of a keyed pixel becomes the shot again under a holdout matte that is `held` opaque, both
// from 0 to 1: as much as makes the pixel as opaque as that. So its colour gets the same part of the
// shot as its alpha, and soft edges don't glow.
inline double PartHeld(double held, double opacity) {
  return held > opacity ? (held - opacity) / (1 - opacity) : 0;
}

namespace kvxImgUtils {

inline ImgRect Intersect(const ImgRect& a, const ImgRect& b) {
  return {std::max(a.x0, b.x0), std::max(a.y0, b.y0), std::min(a.x1, b.x1), std::min(a.y1, b.y1)};
}

// The smallest rectangle around both.
inline ImgRect Union(const ImgRect& a, const ImgRect& b) {
  return {std::min(a.x0, b.x0), std::min(a.y0, b.y0), std::max(a.x1, b.x1), std::max(a.y1, b.y1)};
}

// The smallest rectangle around the pixels of a matte whose alpha is not 0, with a border of one
// pixel on all sides.
ImgRect BoundingBox(const KelImg& matte);

// Puts 0 into all bytes: in a one-bit image also those of the others that share them, in a reduced
// view also the pixels between.
void Clear(const KelImg& image);

// Copies red, green, blue and, where both have it, alpha. A grey source fills the three colours.
// The destination is no larger than the source.
void Copy(const KelImg& source, const KelImg& destination);

// Like Copy, with the source stretched or shrunk onto the destination.
void ScaleTo(const KelImg& source, const KelImg& destination);

void InvertAlpha(const KelImg& image);

// Whether an image has an alpha that says nothing: full scale everywhere.
bool IsOpaque(const KelImg& image);

// Whether the colours are a matte: all gray, some nearly black and some nearly white.
bool IsGrayMatte(const KelImg& image);

// Alpha := full scale, in images that have one.
void SetOpaque(const KelImg& image);

// Colours from one image and, where the output has an alpha, that from the matte.
void CombineColorAndMatte(const KelImg& color, const KelImg& matte, const KelImg& output);

// The first component of the source in all of the destination, whose alpha becomes full scale.
void ExpandGrey(const KelImg& source, const KelImg& destination);

// Divides the colours by alpha. False, and nothing done, without an alpha.
bool LumaPremul(const KelImg& image);

// Scales a matte, or the colours of a processed foreground, by the alpha of a garbage matte.
void ApplyGarbage(const KelImg& garbage, const KelImg& image);

// Puts the shot back into the processed foreground where the holdout matte is more opaque than the
// matte, which then takes the larger of the two. The holdout must not have been applied to either before.
void ApplyHoldout(const KelImg& foreground, const KelImg& holdout, const KelImg& processed,
                  const KelImg& matte);

// Appends the line along which alpha crosses half scale: pieces of x, y to x, y.
void OutlineSegments(const KelImg& image, std::vector<float>& segments);

// For a display that takes rows: the address of a pixel, its place lowered to a multiple of `step`,
// and the components from a row to the next. With `flip` rows count from the bottom.
std::byte* PixelAddress(const KelImg& image, bool flip, int step, int x, int y);
ptrdiff_t RowPitch(const KelImg& image, bool flip);

}  // namespace kvxImgUtils
}  // namespace kvx
