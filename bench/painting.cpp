// Anti-aliased shapes on a 32-bit image, beside cairo on its image surface. Each row is one shape
// at one size: microseconds for each library, and how many times as fast ours is. The aim is more
// than 1 in every row.
#include <cairo/cairo.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <numbers>
#include <vector>

#include "beside_cairo.h"

namespace {

constexpr int kSide = 320;
constexpr double kPi = std::numbers::pi;

// A shape is drawn by the same calls on either side. Sizes are the width of its bounds.
struct Step {
  enum { Move, Line, Curve, Close } kind;
  double x[6] = {};
};
struct Shape {
  const char* name;
  std::vector<Step> (*make)(double size);
  double lineWidth = 0;  // a stroke, in parts of the size
};

std::vector<Step> Polygon(int corners, double size, double turn, double inner = 1) {
  std::vector<Step> steps;
  const double center = kSide / 2 + 0.3, radius = size / 2;
  for (int i = 0; i < corners; ++i) {
    const double angle = turn + 2 * kPi * i / corners, r = i % 2 ? radius * inner : radius;
    steps.push_back({i ? Step::Line : Step::Move,
                     {center + r * std::cos(angle), center + r * std::sin(angle)}});
  }
  steps.push_back({Step::Close});
  return steps;
}

std::vector<Step> Blob(int petals, double size) {
  std::vector<Step> steps;
  const double center = kSide / 2 + 0.3, radius = size / 2;
  const auto at = [&](double angle, double r) {
    return std::pair{center + r * std::cos(angle), center + r * std::sin(angle)};
  };
  const auto [x0, y0] = at(0, radius * 0.7);
  steps.push_back({Step::Move, {x0, y0}});
  for (int i = 0; i < petals; ++i) {
    const double from = 2 * kPi * i / petals, width = 2 * kPi / petals;
    const auto [x1, y1] = at(from + width * 0.2, radius);
    const auto [x2, y2] = at(from + width * 0.8, radius);
    const auto [x3, y3] = at(from + width, radius * 0.7);
    steps.push_back({Step::Curve, {x1, y1, x2, y2, x3, y3}});
  }
  steps.push_back({Step::Close});
  return steps;
}

const Shape kShapes[] = {
    {"aligned rectangle",
     [](double size) {
       const double a = std::floor(kSide / 2 - size / 2), b = a + size;
       return std::vector<Step>{{Step::Move, {a, a}},
                                {Step::Line, {b, a}},
                                {Step::Line, {b, b}},
                                {Step::Line, {a, b}},
                                {Step::Close}};
     }},
    {"rotated rectangle", [](double size) { return Polygon(4, size, 0.3); }},
    {"triangle", [](double size) { return Polygon(3, size, 0.2); }},
    {"polygon of 10", [](double size) { return Polygon(10, size, 0.1, 0.5); }},
    {"polygon of 40", [](double size) { return Polygon(40, size, 0.1, 0.7); }},
    {"curved outline", [](double size) { return Blob(6, size); }},
    {"stroked polygon", [](double size) { return Polygon(7, size * 0.9, 0.1, 0.6); }, 0.06},
    {"stroked curves", [](double size) { return Blob(5, size * 0.9); }, 0.06},
};

// Ours is drawn as clients draw it: through procs that the binder found by name.
struct Ours {
  Ours() {
    ZEVGetProcAddress* find = ZEVInitialize(nullptr, nullptr, nullptr);
    _t_ZEVContainerInterface containers;
    _t_OLMNewColorSpaceInterface newSpace;
    _t_OLMNewImageInterface newImage;
    _t_OLMNewRasterPortInterface newPort;
    if (!OLMInitialize(find) || !FetchZEVContainerInterface(find, &containers) ||
        !FetchOLMNewColorSpaceInterface(find, &newSpace) ||
        !FetchOLMNewImageInterface(find, &newImage) ||
        !FetchOLMNewRasterPortInterface(find, &newPort) ||
        !FetchOLMNewPaintInterface(find, &newPaint) || !FetchOLMPortInterface(find, &procs))
      std::exit(1);
    space = newSpace.NewBaseColorSpace(OLMFamilyRGB, 0, 0);
    containers.AddRef(space);
    const OLMIntRect bounds = {0, 0, kSide, kSide};
    ZEVContainer* image = newImage.NewAlloc(space, &bounds, 32, 0, OLMEncodingReversed, nullptr,
                                            nullptr, nullptr, nullptr);
    ZEVError* error = nullptr;
    port = newPort.NewImagePort(image, &error);
    containers.AddRef(port);
    procs.PortOptions(port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
  }
  void Draw(const std::vector<Step>& steps, double lineWidth, double alpha) {
    const float color[] = {0.8f, 0.3f, 0.1f};
    procs.SetColorServer(port, newPaint.NewConstantServer(space, color), nullptr, 0);
    procs.SetAlpha(port, static_cast<float>(alpha), 0);
    for (const Step& step : steps) {
      float x[6];
      std::copy(step.x, step.x + 6, x);
      switch (step.kind) {
        case Step::Move:
          procs.MoveTo(port, x[0], x[1]);
          break;
        case Step::Line:
          procs.LineTo(port, x[0], x[1]);
          break;
        case Step::Curve:
          procs.CurveTo(port, x[0], x[1], x[2], x[3], x[4], x[5]);
          break;
        case Step::Close:
          procs.ClosePath(port);
          break;
      }
    }
    if (lineWidth > 0) {
      procs.SetLineWidth(port, static_cast<float>(lineWidth));
      procs.Stroke(port);
    } else {
      procs.Fill(port);
    }
  }
  _t_OLMPortInterface procs;
  _t_OLMNewPaintInterface newPaint;
  ZEVContainer* space;
  ZEVContainer* port;
};

struct Cairo {
  Cairo()
      : surface(cairo_image_surface_create(CAIRO_FORMAT_RGB24, kSide, kSide)),
        context(cairo_create(surface)) {}
  ~Cairo() {
    cairo_destroy(context);
    cairo_surface_destroy(surface);
  }
  void Draw(const std::vector<Step>& steps, double lineWidth, double alpha) {
    cairo_set_source_rgba(context, 0.8, 0.3, 0.1, alpha);
    for (const Step& step : steps) {
      const double* x = step.x;
      switch (step.kind) {
        case Step::Move:
          cairo_move_to(context, x[0], x[1]);
          break;
        case Step::Line:
          cairo_line_to(context, x[0], x[1]);
          break;
        case Step::Curve:
          cairo_curve_to(context, x[0], x[1], x[2], x[3], x[4], x[5]);
          break;
        case Step::Close:
          cairo_close_path(context);
          break;
      }
    }
    if (lineWidth > 0) {
      cairo_set_line_width(context, lineWidth);
      cairo_stroke(context);
    } else {
      cairo_fill(context);
    }
  }
  cairo_surface_t* surface;
  cairo_t* context;
};

// Compares the shapes whose name contains `name`, at one size if `onlySize` isn't 0.
void Compare(const char* name, int onlySize) {
  Ours ours;
  Cairo cairo;
  std::printf("%-20s %5s %-11s %9s %9s %8s\n", "shape", "size", "colour", "ours us", "cairo us",
              "faster");
  double slowest = 1e9;
  for (const Shape& shape : kShapes) {
    if (!std::strstr(shape.name, name)) continue;
    for (const int size : {8, 64, 256}) {
      if (onlySize && size != onlySize) continue;
      for (const double alpha : {1.0, 0.5}) {
        const std::vector<Step> steps = shape.make(size);
        const double width = shape.lineWidth * size;
        const double our = Measure([&] { ours.Draw(steps, width, alpha); });
        const double their = Measure([&] { cairo.Draw(steps, width, alpha); });
        std::printf("%-20s %5d %-11s %9.2f %9.2f %7.2fx\n", shape.name, size,
                    alpha < 1 ? "half clear" : "opaque", our, their, their / our);
        slowest = std::min(slowest, their / our);
      }
    }
  }
  std::printf("least: %.2fx\n", slowest);
}

}  // namespace

int main(int count, char** arguments) {
  Compare(count > 1 ? arguments[1] : "", count > 2 ? std::atoi(arguments[2]) : 0);
}
