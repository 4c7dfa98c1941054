/*
 * Keeps the mapping from image to display: a zoom, a subsample step and a pan, which is where the
 * image's top left corner lies on the display. Enlarged views have a whole zoom and a subsample of
 * 1, reduced ones a zoom of 1 / subsample, so both change together in SetZoom and SetSubsample.
 * Zooming reads the pixel to hold in place first, then sets the scale, and last derives the pan
 * from both.
 */
#include "viewport.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <initializer_list>

namespace kvx {
namespace {

// The first of the choices whose measure is nearest to the target.
template <typename Measure>
int Nearest(std::initializer_list<int> choices, double target, Measure measure) {
  return *std::ranges::min_element(choices, {},
                                   [&](int choice) { return std::abs(measure(choice) - target); });
}

}  // namespace

void Viewport::SetZoom(double whole) {
  zoom = std::clamp(ToInt(whole), 1, kMostZoom);
  subsample = 1;
}

void Viewport::SetSubsample(int power) {
  subsample = std::clamp(power, 1, kMostSubsample);
  zoom = 1.0 / subsample;
}

void Viewport::SetPan(double x, double y) {
  pan = {std::clamp(ToInt(x), -kMostPan, kMostPan), std::clamp(ToInt(y), -kMostPan, kMostPan)};
}

void Viewport::MoveBy(double dx, double dy) { SetPan(pan.x + dx, pan.y + dy); }

// Cuts the pan toward zero to a multiple of the zoom: at zoom 5, -203 becomes -200.
void Viewport::SnapPan() {
  SetPan(std::trunc(pan.x / zoom) * zoom, std::trunc(pan.y / zoom) * zoom);
}

void Viewport::Resize(Size canvas) {
  // Must be taken before display is overwritten. Once placed, the picture moves by half the
  // growth: 100 more rows push it down by 50.
  const int growth = canvas.height - display.height;
  display = canvas;
  if (placed) {
    MoveBy(0, growth / 2);
  } else if (image.width > 0) {
    ActualSize(1);
  }
}

void Viewport::Center(int halves) {
  SetPan((double(display.width / halves) - Scaled(image.width)) / 2,
         (double(display.height) - Scaled(image.height)) / 2);
  placed = true;
}

void Viewport::ActualSize(int halves) {
  SetZoom(1);
  Center(halves);
}

void Viewport::Fit(int halves) {
  if (image.width < 1 || image.height < 1) return;
  const double fit =
      std::min(double(display.width) / image.width, double(display.height) / image.height);
  if (fit >= 1) {
    SetZoom(fit);
  } else {
    // The nearest step may be larger than the fit, so at 0.45 the zoom is 0.5 and the picture's
    // edges lie outside the display.
    SetSubsample(Nearest({2, 4, 8, 16}, fit, [](int power) { return 1.0 / power; }));
  }
  Center(halves);
}

void Viewport::KeepInMiddle(Point center) {
  Center(1);
  MoveBy(Scaled(double(image.width / 2) - center.x), Scaled(double(image.height / 2) - center.y));
  SnapPan();
}

void Viewport::ZoomIn() {
  const Point center = ImageCenter();
  if (zoom >= 1) {
    SetZoom(zoom * 2);
  } else {
    SetSubsample(subsample / 2);
  }
  KeepInMiddle(center);
}

void Viewport::ZoomOut() {
  const Point center = ImageCenter();
  if (zoom > 1) {
    // Zoom 3 gives 1.5, cut to 1. Zoom 7 gives 3, which is as near to 2 as to 4, and the first
    // choice, 2, wins.
    SetZoom(
        Nearest({1, 2, 4, 8, 16, 32, 64}, std::trunc(zoom / 2), [](int power) { return power; }));
  } else {
    SetSubsample(subsample * 2);
  }
  KeepInMiddle(center);
}

void Viewport::ZoomToRectangle(Point from, Point to, int halves) {
  constexpr int kLargestClick = 10;  // a rectangle up to this size is taken for a click
  const int width = std::abs(to.x - from.x), height = std::abs(to.y - from.y);
  const int factor =
      width > kLargestClick && height > kLargestClick
          ? std::max(std::min(display.width / halves / width, display.height / height), 1)
          : 2;
  const Point center = ToImage({(from.x + to.x) / 2, (from.y + to.y) / 2});
  if (zoom * factor >= 1) {
    SetZoom(zoom * factor);
  } else {
    SetSubsample(subsample / 2);
  }
  SetPan(display.width / (2 * halves) - center.x * zoom, display.height / 2 - center.y * zoom);
  SnapPan();
}

void Viewport::ZoomOutAt(Point at) {
  constexpr int kMostByTool = 32;
  const Point pixel = ToImage(at);
  if (zoom > 1) {
    SetZoom(zoom / 2);
  } else if (subsample < kMostByTool) {
    SetSubsample(subsample * 2);
  }
  // Solves for the pan that leaves the pixel under the pointer where it was.
  SetPan(at.x - pixel.x * zoom, at.y - pixel.y * zoom);
}

}  // namespace kvx
