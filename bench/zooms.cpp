// A drawing seen at zooms from 1 to 64 in a window of one size, beside cairo: what lies outside of
// the window should cost next to nothing. An argument keeps the rows whose name contains it.

#include <cmath>
#include <functional>
#include <numbers>
#include <string>

#include "beside_cairo.h"

namespace {

const _t_OLMPortInterface draw = ProcsOf(FetchOLMPortInterface);
const _t_OLMNewPaintInterface paints = ProcsOf(FetchOLMNewPaintInterface);

constexpr int kWindow = 800;

// The same gray square for both libraries.
struct Picture {
  static constexpr int kSide = 16;
  Picture() {
    const OLMIntRect bounds = {0, 0, kSide, kSide};
    image = Keep(
        ProcsOf(FetchOLMNewImageInterface)
            .NewAlloc(ProcsOf(FetchOLMNewColorSpaceInterface).NewBaseColorSpace(OLMFamilyRGB, 0, 0),
                      &bounds, 32, 0, OLMEncodingReversed, nullptr, nullptr, nullptr, nullptr));
    constexpr int kGray = 0x80;
    ProcsOf(FetchOLMImageInterface).InitBuffer(image, kGray);
    // Rows of 16 pixels with 4 bytes each need no padding, so one run of bytes covers the image.
    // Equal bytes give the same gray in whatever order the channels lie.
    std::fill_n(cairo_image_surface_get_data(surface), kSide * kSide * 4, kGray);
    // Cairo has to be told of pixels written past it.
    cairo_surface_mark_dirty(surface);
  }
  ZEVContainer* image;
  // Made before the constructor's body runs, which writes into it.
  cairo_surface_t* surface = cairo_image_surface_create(CAIRO_FORMAT_RGB24, kSide, kSide);
};

// One path on both pages.
class Path {
 public:
  // Keeps a reference, so the pages must outlive the path.
  explicit Path(const Pages& pages, bool isOurs) : pages_(pages), isOurs_(isOurs) {}

  // Four curves, begun at the right. Like the other shapes it starts with a move and closes
  // itself, so several can be gathered in one path before a fill.
  void Round(double x, double y, double radius) const {
    const double k = 0.5523 * radius;
    To(true, x + radius, y);
    Curve(x + radius, y + k, x + k, y + radius, x, y + radius);
    Curve(x - k, y + radius, x - radius, y + k, x - radius, y);
    Curve(x - radius, y - k, x - k, y - radius, x, y - radius);
    Curve(x + k, y - radius, x + radius, y - k, x + radius, y);
    Close();
  }
  void Star(double x, double y, double radius) const {
    constexpr int kCorners = 40;
    for (int i = 0; i < kCorners; ++i) {
      // The 40 corners lie 9 degrees apart, by turns at the full and at half the radius, which
      // makes 20 points.
      const double angle = 0.2 + 2 * std::numbers::pi * i / kCorners,
                   r = i % 2 ? radius / 2 : radius;
      To(i == 0, x + r * std::cos(angle), y + r * std::sin(angle));
    }
    Close();
  }
  void Box(double left, double top, double right, double bottom) const {
    To(true, left, top), To(false, right, top), To(false, right, bottom), To(false, left, bottom);
    Close();
  }

  // The casts give both branches the type void, which the conditional operator needs.
  void Fill() const { isOurs_ ? void(draw.Fill(pages_.port)) : cairo_fill(pages_.context); }
  void Stroke() const { isOurs_ ? void(draw.Stroke(pages_.port)) : cairo_stroke(pages_.context); }
  void Clip() const {
    if (!isOurs_) return cairo_clip(pages_.context);
    draw.Clip(pages_.port);
    // cairo_clip also clears the path. Without this the next shape on our page would be added to
    // the clip's circle.
    draw.NewPath(pages_.port);
  }
  // Draws the image at its own size, with the corner on a whole pixel.
  void Image(double x, double y) const {
    // Made at the first call and then shared by both libraries and all zooms.
    static const Picture picture;
    if (isOurs_) {
      const OLMMatrix place = {1, 0, 0, 1, float(std::floor(x)), float(std::floor(y))};
      draw.Image(pages_.port, picture.image, &place, 0);
    } else {
      // Setting the image as source replaces the blue set in main; restoring brings it back for
      // the next fill.
      cairo_save(pages_.context);
      cairo_set_source_surface(pages_.context, picture.surface, std::floor(x), std::floor(y));
      cairo_paint(pages_.context);
      cairo_restore(pages_.context);
    }
  }
  void Save() const { isOurs_ ? draw.GSave(pages_.port) : cairo_save(pages_.context); }
  void Restore() const { isOurs_ ? draw.GRestore(pages_.port) : cairo_restore(pages_.context); }

 private:
  // Coordinates are computed in double for both and narrowed to float for our port only.
  void To(bool begins, double x, double y) const {
    if (isOurs_)
      (begins ? draw.MoveTo : draw.LineTo)(pages_.port, float(x), float(y));
    else
      (begins ? cairo_move_to : cairo_line_to)(pages_.context, x, y);
  }
  void Curve(double ax, double ay, double bx, double by, double x, double y) const {
    if (isOurs_)
      draw.CurveTo(pages_.port, float(ax), float(ay), float(bx), float(by), float(x), float(y));
    else
      cairo_curve_to(pages_.context, ax, ay, bx, by, x, y);
  }
  void Close() const { isOurs_ ? draw.ClosePath(pages_.port) : cairo_close_path(pages_.context); }

  const Pages& pages_;
  const bool isOurs_;
};

// 400 places in a grid that fills the window at zoom 1.
template <typename At>
void ForGrid(double zoom, At at) {
  constexpr int kSide = 20;
  // The centres lie 40 apart, from 20 to 780, and the zoom moves them away from the middle. At
  // zoom 2 the first goes from 20 to -360, and 100 of the 400 stay in the window.
  constexpr double kStep = double(kWindow) / kSide, kMiddle = kWindow / 2.0;
  for (int i = 0; i < kSide * kSide; ++i)
    at(kMiddle + (kStep * (i % kSide + 0.5) - kMiddle) * zoom,
       kMiddle + (kStep * (i / kSide + 0.5) - kMiddle) * zoom);
}

struct Scene {
  const char* name;
  // Called once for each library with the same zoom, so both get the same shapes. It must leave
  // the clip as it found it.
  std::function<void(const Path&, double zoom)> paint;
};
const Scene kScenes[] = {
    {"400 round clips",
     [](const Path& path, double zoom) {
       // Clips only ever shrink, so each place needs its own Save and Restore; otherwise the
       // second circle would leave nothing to paint in.
       ForGrid(zoom, [&](double x, double y) {
         path.Save();
         path.Round(x, y, 15 * zoom);
         path.Clip();
         // The box keeps its size at every zoom and lies wholly within the circle, whose radius is
         // at least 15: the clip costs time but cuts nothing off.
         path.Box(x - 5, y - 5, x + 5.5, y + 5.5);
         path.Fill();
         path.Restore();
       });
     }},
    {"400 images in round clips",
     [](const Path& path, double zoom) {
       ForGrid(zoom, [&](double x, double y) {
         path.Save();
         // At zoom 1 the circle cuts the corners of the image, which reach 11.3 from the centre;
         // from zoom 2 on the image is whole.
         path.Round(x, y, 10 * zoom);
         path.Clip();
         path.Image(x - 8, y - 8);
         path.Restore();
       });
     }},
    {"8 nested clips",
     [](const Path& path, double zoom) {
       path.Save();
       for (int i = 0; i < 8; ++i) {
         // Each circle lies 3 further right, so every clip narrows the one before. From zoom 2 on
         // they all contain the box painted below.
         path.Round(kWindow / 2 + 3 * i, kWindow / 2, 300 * zoom);
         path.Clip();
       }
       path.Box(100, 100, 700, 700);
       path.Fill();
       path.Restore();
     }},
    {"400 round fills",
     [](const Path& path, double zoom) {
       ForGrid(zoom, [&](double x, double y) {
         path.Round(x, y, 15 * zoom);
         path.Fill();
       });
     }},
    {"a path of 400 rounds",
     [](const Path& path, double zoom) {
       ForGrid(zoom, [&](double x, double y) { path.Round(x, y, 15 * zoom); });
       path.Fill();
     }},
    {"a path of 100 wide boxes",
     [](const Path& path, double zoom) {
       // Bands 4 high with gaps of 4 at zoom 1, from 0 to 796. Only their heights grow: at zoom 64
       // two of them still reach into the window, at -112 to 144 and 400 to 656.
       for (int i = 0; i < 100; ++i)
         path.Box(0, (8 * i - 400) * zoom + 400, kWindow, (8 * i - 396) * zoom + 400);
       path.Fill();
     }},
    {"a star",
     [](const Path& path, double zoom) {
       path.Star(kWindow / 2, kWindow / 2, 300 * zoom);
       path.Fill();
     }},
    {"a round stroke",
     [](const Path& path, double zoom) {
       // From zoom 8 on the radius of 800 exceeds the 566 from the middle to a corner of the
       // window, so no part of the line is visible.
       path.Round(kWindow / 2, kWindow / 2, 100 * zoom);
       path.Stroke();
     }},
};

}  // namespace

int main(int count, char** arguments) {
  if (count > 1) wantedRows = arguments[1];
  PrintReportHead();
  for (const Scene& scene : kScenes) {
    for (int zoom = 1; zoom <= 64; zoom *= 2) {
      // New pages for each row, so no clip, path or colour carries over.
      Pages pages(kWindow);
      draw.PortOptions(pages.port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
      constexpr float kBlue[] = {0.1f, 0.3f, 0.8f};
      draw.SetColorServer(pages.port, paints.NewConstantServer(pages.rgb, kBlue), nullptr, 0);
      cairo_set_source_rgb(pages.context, kBlue[0], kBlue[1], kBlue[2]);
      // The scenes multiply their coordinates by the zoom themselves and the port is not scaled,
      // so lines stay 3 wide at all zooms.
      draw.SetLineWidth(pages.port, 3);
      cairo_set_line_width(pages.context, 3);
      // The zoom is part of the row's name, so an argument can also select by zoom.
      Report(
          std::string(scene.name) + ", zoom " + std::to_string(zoom), kWindow, pages,
          [&] { scene.paint(Path(pages, true), zoom); },
          [&] { scene.paint(Path(pages, false), zoom); });
    }
  }
}
