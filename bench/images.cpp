// Images beside cairo. An argument keeps the rows whose name contains it.

#include <cmath>
#include <string>

#include "beside_cairo.h"

namespace {

// Draws the same picture through our image calls and through cairo, at several sizes, scales,
// angles and filters. Source fills one image for each library from the same formula; CompareImage
// places both with the same matrix and passes the two drawing calls to Report. main runs through
// the combinations, after taking the optional row filter.
const _t_OLMPortInterface draw = ProcsOf(FetchOLMPortInterface);
const _t_OLMImageInterface images = ProcsOf(FetchOLMImageInterface);
const _t_OLMNewPaintInterface paints = ProcsOf(FetchOLMNewPaintInterface);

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
        // Stays between 28 and 228, so the cast to a byte cannot overflow.
        const auto wave = [&](double speed) {
          return 128 + 100 * std::sin((x + 2 * y) * speed / side);
        };
        const double pixel[] = {wave(3), wave(5), wave(7), hasAlpha ? wave(4) : 255};
        for (int c = 0; c < 4; ++c) {
          // Images of 24 bits take three bytes a pixel and drop the fourth value; cairo's pixels
          // have four in either format. A colour of 200 under alpha 128 is stored for cairo as 200
          // * 128 / 255, cut to 100.
          if (c < bits / 8) *ours++ = static_cast<uint8_t>(pixel[c]);
          *theirs++ = static_cast<uint8_t>(c < 3 ? pixel[c] * pixel[3] / 255 : pixel[3]);
        }
      }
    }
    // cairo must be told that its pixels were changed behind its back, or it may use stale copies.
    cairo_surface_mark_dirty(surface);
  }
  // A copy would release the same image and surface twice.
  Source(const Source&) = delete;
  ~Source() {
    ProcsOf(FetchZEVContainerInterface).Release(image);
    cairo_surface_destroy(surface);
  }

  ZEVContainer* image;
  cairo_surface_t* surface;
};

// The options and flags steer our side and the filter steers cairo's, so each row has to pair
// settings of like effect.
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
    {"enlarged, soft edges", 2.7, 0, OLMOptionAntiAliasPaths, 0, CAIRO_FILTER_NEAREST},
    {"rotated, soft edges", 1, 0.4, OLMOptionAntiAliasPaths, 0, CAIRO_FILTER_NEAREST},
    {"rotated, nearest", 1, 0.4, 0, 0, CAIRO_FILTER_NEAREST},
    {"rotated, bilinear", 1.2, 0.4, 0, OLMImageInterpolate, CAIRO_FILTER_BILINEAR},
};

// The image's middle is the page's; unless it is rotated, it fills the page.
void CompareImage(const Placement& place, int size, int bits, bool hasAlpha,
                  bool pageHasAlpha = false) {
  Pages pages(size, pageHasAlpha);
  // Rounded up so that the image covers the page: size 64 at scale 2.7 needs 23.7, so 24 pixels,
  // which become 64.8.
  const int side = static_cast<int>(std::ceil(size / place.scale));
  const Source source(side, bits, hasAlpha);
  const double a = place.scale * std::cos(place.angle), b = place.scale * std::sin(place.angle);
  // The last two values move the image's middle onto the page's. In the example above, both are
  // (64 - 64.8) / 2 = -0.4.
  const cairo_matrix_t m = {a, b, -b, a, (size - (a - b) * side) / 2, (size - (a + b) * side) / 2};
  const OLMMatrix matrix = {float(m.xx), float(m.yx), float(m.xy),
                            float(m.yy), float(m.x0), float(m.y0)};
  draw.PortOptions(pages.port, OLMOptionsAdd, place.options);
  // Has to precede cairo_set_source_surface, which ties the source to the matrix in force at that
  // moment.
  cairo_set_matrix(pages.context, &m);
  Report(
      std::string("image ") +
          (hasAlpha     ? "with alpha"
           : bits == 24 ? "24 bits"
                        : "opaque") +
          ", " + place.name + (pageHasAlpha ? ", on alpha" : ""),
      size, pages, [&] { draw.Image(pages.port, source.image, &matrix, place.flags); },
      [&] {
        cairo_set_source_surface(pages.context, source.surface, 0, 0);
        // The filter belongs to the pattern that the line above has just made, so it must be set
        // again for each drawing.
        cairo_pattern_set_filter(cairo_get_source(pages.context), place.filter);
        cairo_paint(pages.context);
      });
}

}  // namespace

int main(int count, char** arguments) {
  if (count > 1) wantedRows = arguments[1];
  PrintReportHead();
  for (const int size : {16, 64, 1000}) {
    for (const Placement& place : kPlacements) {
      CompareImage(place, size, 32, false);
      CompareImage(place, size, 24, false);
      CompareImage(place, size, 32, true);
      for (const bool hasAlpha : {false, true}) CompareImage(place, size, 32, hasAlpha, true);
    }
  }
}
