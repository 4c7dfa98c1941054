// Images, transparency groups and small shapes under a round clip, beside cairo. Each row gives the
// microseconds of both, how many times as fast ours is, and how far the two pictures are apart.
// An argument keeps the rows whose name contains it.

#include <cmath>
#include <cstring>
#include <functional>
#include <numbers>
#include <string>

#include "beside_cairo.h"

namespace {

const _t_OLMPortInterface draw = ProcsOf(FetchOLMPortInterface);
const _t_OLMImageInterface images = ProcsOf(FetchOLMImageInterface);
const _t_OLMNewPaintInterface paints = ProcsOf(FetchOLMNewPaintInterface);
const char* wanted = "";

void Report(const std::string& name, int size, const Pages& pages,
            const std::function<void()>& ours, const std::function<void()>& theirs) {
  if (name.find(wanted) == std::string::npos) return;
  ours();
  theirs();
  const double difference = pages.Difference();
  const int calls = size > 100 ? 1 : 16;
  const double our = Measure(ours, calls), their = Measure(theirs, calls);
  std::printf("%-42s %5d %10.2f %10.2f %7.2fx %6.2f\n", name.c_str(), size, our, their, their / our,
              difference);
}

// ---- Images ----

// The same smooth colours for both libraries; cairo's are premultiplied.
struct Source {
  Source(int side, int bits, bool hasAlpha)
      : surface(cairo_image_surface_create(hasAlpha ? CAIRO_FORMAT_ARGB32 : CAIRO_FORMAT_RGB24,
                                           side, side)) {
    const OLMIntRect bounds = {0, 0, side, side};
    image = Keep(ProcsOf(FetchOLMNewImageInterface)
                     .NewAlloc(ProcsOf(FetchOLMNewColorSpaceInterface)
                                   .NewBaseColorSpace(OLMFamilyRGB, hasAlpha, 0),
                               &bounds, bits, 0, OLMEncodingReversed, nullptr, nullptr, nullptr,
                               nullptr));
    for (int y = 0; y < side; ++y) {
      auto* ours =
          static_cast<uint8_t*>(images.PeekBaseAddr(image)) + y * images.GetByteWidth(image);
      uint8_t* theirs = cairo_image_surface_get_data(surface) + y * side * 4;
      for (int x = 0; x < side; ++x) {
        const auto wave = [&](double speed) {
          return 128 + 100 * std::sin((x + 2 * y) * speed / side);
        };
        const double pixel[] = {wave(3), wave(5), wave(7), hasAlpha ? wave(4) : 255};
        for (int c = 0; c < 4; ++c) {
          if (c < bits / 8) *ours++ = static_cast<uint8_t>(pixel[c]);
          *theirs++ = static_cast<uint8_t>(c < 3 ? pixel[c] * pixel[3] / 255 : pixel[3]);
        }
      }
    }
    cairo_surface_mark_dirty(surface);
  }
  Source(const Source&) = delete;
  ~Source() {
    ProcsOf(FetchZEVContainerInterface).Release(image);
    cairo_surface_destroy(surface);
  }

  ZEVContainer* image;
  cairo_surface_t* surface;
};

const struct Placement {
  const char* name;
  double scale, angle;
  uint32_t options, flags;
  cairo_filter_t filter;
} kPlacements[] = {
    {"own size", 1, 0, 0, 0, CAIRO_FILTER_GOOD},
    {"enlarged, nearest", 2.7, 0, 0, 0, CAIRO_FILTER_NEAREST},
    {"enlarged, bilinear", 2.7, 0, 0, OLMImageInterpolate, CAIRO_FILTER_BILINEAR},
    {"reduced, nearest", 0.43, 0, 0, 0, CAIRO_FILTER_NEAREST},
    {"reduced, averaged", 0.43, 0, OLMOptionSmoothImages, 0, CAIRO_FILTER_GOOD},
    {"rotated, nearest", 1, 0.4, 0, 0, CAIRO_FILTER_NEAREST},
    {"rotated, bilinear", 1.2, 0.4, 0, OLMImageInterpolate, CAIRO_FILTER_BILINEAR},
};

// The image's middle is the page's; unless it is rotated, it fills the page.
void CompareImage(const Placement& place, int size, int bits, bool hasAlpha) {
  Pages pages(size);
  const int side = static_cast<int>(std::ceil(size / place.scale));
  const Source source(side, bits, hasAlpha);
  const double a = place.scale * std::cos(place.angle), b = place.scale * std::sin(place.angle);
  const cairo_matrix_t m = {a, b, -b, a, (size - (a - b) * side) / 2, (size - (a + b) * side) / 2};
  const OLMMatrix matrix = {float(m.xx), float(m.yx), float(m.xy),
                            float(m.yy), float(m.x0), float(m.y0)};
  draw.PortOptions(pages.port, OLMOptionsAdd, place.options);
  cairo_set_matrix(pages.context, &m);
  Report(
      std::string("image ") +
          (hasAlpha     ? "with alpha"
           : bits == 24 ? "24 bits"
                        : "opaque") +
          ", " + place.name,
      size, pages, [&] { draw.Image(pages.port, source.image, &matrix, place.flags); },
      [&] {
        cairo_set_source_surface(pages.context, source.surface, 0, 0);
        cairo_pattern_set_filter(cairo_get_source(pages.context), place.filter);
        cairo_paint(pages.context);
      });
}

// ---- Groups and clips ----

void SetColor(const Pages& pages, float red) {
  const float color[] = {red, 0.3f, 0.1f};
  draw.SetColorServer(pages.port, paints.NewConstantServer(pages.rgb, color), nullptr, 0);
}

template <typename To>
void Polygon(int corners, double x, double y, double radius, To to) {
  for (int i = 0; i < corners; ++i) {
    const double angle = 0.2 + 2 * std::numbers::pi * i / corners;
    to(i == 0, x + radius * std::cos(angle), y + radius * std::sin(angle));
  }
}
void OurPolygon(const Pages& pages, int corners, double x, double y, double radius) {
  Polygon(corners, x, y, radius, [&](bool isFirst, double u, double v) {
    (isFirst ? draw.MoveTo : draw.LineTo)(pages.port, float(u), float(v));
  });
}
void TheirPolygon(const Pages& pages, int corners, double x, double y, double radius) {
  Polygon(corners, x, y, radius,
          [&](bool, double u, double v) { cairo_line_to(pages.context, u, v); });
}

// Two shapes that overlap, as one at half their strength.
void CompareGroup(int size, bool isolated, float shapeAlpha) {
  Pages pages(size);
  draw.PortOptions(pages.port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
  const OLMRect bounds = {0, 0, float(size), float(size)};
  Report(
      std::string(isolated ? "group" : "group not isolated") +
          (shapeAlpha < 1 ? ", half clear shapes" : ", opaque shapes"),
      size, pages,
      [&] {
        draw.SetAlpha(pages.port, 0.5f, 0);
        draw.StartTransparencyGroup(pages.port, &bounds, nullptr, isolated, 0);
        draw.SetAlpha(pages.port, shapeAlpha, 0);
        for (const float at : {0.4f, 0.6f}) {
          SetColor(pages, at);
          OurPolygon(pages, 8, at * size, at * size, 0.4 * size);
          draw.Fill(pages.port);
        }
        draw.EndTransparencyGroup(pages.port);
      },
      [&] {
        cairo_push_group(pages.context);
        for (const float at : {0.4f, 0.6f}) {
          cairo_set_source_rgba(pages.context, at, 0.3, 0.1, shapeAlpha);
          TheirPolygon(pages, 8, at * size, at * size, 0.4 * size);
          cairo_fill(pages.context);
        }
        cairo_pop_group_to_source(pages.context);
        cairo_paint_with_alpha(pages.context, 0.5);
      });
}

// A triangle of 8 pixels at a height of the clip, from 0 to 1.
void CompareClipped(int size, const char* place, double height) {
  Pages pages(size);
  draw.PortOptions(pages.port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
  const double middle = size / 2.0;
  OurPolygon(pages, 64, middle, middle, middle);
  draw.Clip(pages.port);
  draw.NewPath(pages.port);
  TheirPolygon(pages, 64, middle, middle, middle);
  cairo_clip(pages.context);
  SetColor(pages, 1);
  cairo_set_source_rgb(pages.context, 1, 0.3, 0.1);
  constexpr int kRepeats = 16;
  Report(
      std::string("16 triangles in a round clip, ") + place, size, pages,
      [&] {
        for (int i = 0; i < kRepeats; ++i) {
          OurPolygon(pages, 3, middle, height * size, 4);
          draw.Fill(pages.port);
        }
      },
      [&] {
        for (int i = 0; i < kRepeats; ++i) {
          TheirPolygon(pages, 3, middle, height * size, 4);
          cairo_fill(pages.context);
        }
      });
}

}  // namespace

int main(int count, char** arguments) {
  if (count > 1) wanted = arguments[1];
  std::printf("%-42s %5s %10s %10s %8s %6s\n", "", "size", "ours us", "cairo us", "faster",
              "apart");
  for (const int size : {64, 1000}) {
    for (const Placement& place : kPlacements) {
      CompareImage(place, size, 32, false);
      CompareImage(place, size, 24, false);
      CompareImage(place, size, 32, true);
    }
    for (const bool isolated : {true, false})
      for (const float shapeAlpha : {1.0f, 0.6f}) CompareGroup(size, isolated, shapeAlpha);
    CompareClipped(size, "top", 0.1);
    CompareClipped(size, "bottom", 0.9);
    CompareClipped(size, "edge", 1);
  }
}
