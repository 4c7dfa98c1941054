// Where the picture lies on the display canvas: image pixel x, y is shown at x * zoom + pan.x,
// y * zoom + pan.y. The zoom is a whole number, or 1 / subsample with a power of two.
#pragma once

#include "to_int.h"

namespace kvx {

struct Point {
  int x = 0, y = 0;
  bool operator==(const Point&) const = default;
};

struct Size {
  int width = 0, height = 0;
};

struct Viewport {
  // Limits that keep every position within an int.
  static constexpr int kMostZoom = 1024, kMostSubsample = 1024, kMostPan = 1 << 29;

  Size display{1024, 768};
  Size image{720, 486};
  double zoom = 1;
  int subsample = 1;
  Point pan;
  bool placed = false;  // nothing is drawn until the picture has a place

  int Scaled(double pixels) const { return ToInt(pixels * zoom); }
  Point ToDisplay(Point at) const {
    return {ToInt(at.x * zoom + pan.x), ToInt(at.y * zoom + pan.y)};
  }
  Point ToImage(Point at) const {
    return {ToInt((double(at.x) - pan.x) / zoom), ToInt((double(at.y) - pan.y) / zoom)};
  }
  // The image row under a row of the display when the picture is shown upside down.
  int FlippedRow(int y) const { return image.height - 1 - ToImage({0, y}).y; }
  // Side by side, a position in the right half as the same one in the left.
  Point InLeftHalf(Point at) const {
    return {at.x > display.width / 2 ? at.x - display.width / 2 : at.x, at.y};
  }
  // The coarsest Proxy that shows no less than full resolution would.
  int DynamicProxy() const { return subsample < 8 ? subsample : 8; }

  // The canvas has a new size. The first call with a picture centres it.
  void Resize(Size canvas);
  void MoveBy(double dx, double dy);
  // Lowers the pan to whole image pixels.
  void SnapPan();

  // `halves` is 2 side by side, where each picture has half the width, else 1.
  void Center(int halves);
  void ActualSize(int halves);
  void Fit(int halves);

  // By a factor of two, about the middle of the display.
  void ZoomIn();
  void ZoomOut();
  Point ImageCenter() const { return ToImage({display.width / 2, display.height / 2}); }

  // Fills the display with the rectangle between two positions; doubles the zoom for a small one.
  void ZoomToRectangle(Point from, Point to, int halves);
  // Halves the zoom; what is at the position stays there.
  void ZoomOutAt(Point at);

 private:
  void SetZoom(double whole);
  void SetSubsample(int power);
  void SetPan(double x, double y);
  void KeepInMiddle(Point center);
};

}  // namespace kvx
