// Patterns, soft masks and display lists on a 32-bit image. Each row is one kind of work at one
// size: microseconds for us and for the other way, and how many times as fast ours is.
//
// Patterns and masks stand beside cairo (the aim is 1 or more). A "fresh" cell is drawn for every
// fill, by cairo too, into an image that it then repeats; a "kept" one is drawn once. A display
// list stands beside the same calls made directly (the aim is 0.91 or more).
#include <cmath>
#include <cstring>
#include <functional>
#include <string>
#include <vector>

#include "beside_cairo.h"

namespace {

const auto ports = ProcsOf(FetchOLMPortInterface);
const auto rasterPorts = ProcsOf(FetchOLMRasterPortInterface);
const auto newPaint = ProcsOf(FetchOLMNewPaintInterface);
const auto lists = ProcsOf(FetchOLMDisplayListPortInterface);
const auto streams = ProcsOf(FetchZEVStreamFactoryInterface);

const char* wanted = "";

void Compare(const char* name, int side, const std::function<void()>& ours,
             const std::function<void()>& other, const Pages* pages) {
  if (!std::strstr(name, wanted)) return;
  ours();
  other();
  const double difference = pages ? pages->Difference() : 0;
  double ourTime = 1e9, otherTime = 1e9;
  for (int round = 0; round < 3; ++round) {
    ourTime = std::min(ourTime, Measure(ours, 1));
    otherTime = std::min(otherTime, Measure(other, 1));
  }
  std::printf("%-33s %5d %10.1f %10.1f %7.2fx %10.2f\n", name, side, ourTime, otherTime,
              otherTime / ourTime, difference);
}

ZEVContainer* NewList() {
  ZEVContainer* stream = nullptr;
  streams.NewPositionableMemoryStream(&stream);
  return Keep(lists.NewPort(stream, false, false));
}

// ---- What cells and masks show: a diamond, on a ground or on nothing ----

constexpr float kGround[] = {0.9f, 0.9f, 0.9f}, kFigure[] = {0.4f, 0.4f, 0.4f};

ZEVContainer* RecordCell(ZEVContainer* rgb, float side, bool hasGround) {
  ZEVContainer* cell = NewList();
  if (hasGround) {
    ports.SetColorServer(cell, newPaint.NewConstantServer(rgb, kGround), nullptr, 0);
    ports.Rect(cell, 0, 0, side, side);
    ports.Fill(cell);
  }
  ports.SetColorServer(cell, newPaint.NewConstantServer(rgb, kFigure), nullptr, 0);
  ports.MoveTo(cell, side / 2, 0), ports.LineTo(cell, side, side / 2);
  ports.LineTo(cell, side / 2, side), ports.LineTo(cell, 0, side / 2);
  ports.Fill(cell);
  return cell;
}

// Draws the cell with cairo. In a mask, its gray is its alpha.
cairo_surface_t* DrawCell(cairo_format_t format, double side, bool hasGround) {
  const int pixels = static_cast<int>(std::ceil(side));
  cairo_surface_t* surface = cairo_image_surface_create(format, pixels, pixels);
  cairo_t* cell = cairo_create(surface);
  cairo_set_operator(cell, format == CAIRO_FORMAT_A8 ? CAIRO_OPERATOR_SOURCE : CAIRO_OPERATOR_OVER);
  const auto color = [&](double gray) {
    cairo_set_source_rgba(cell, gray, gray, gray, format == CAIRO_FORMAT_A8 ? gray : 1);
  };
  if (hasGround) color(kGround[0]), cairo_paint(cell);
  color(kFigure[0]);
  cairo_move_to(cell, side / 2, 0), cairo_line_to(cell, side, side / 2);
  cairo_line_to(cell, side / 2, side), cairo_line_to(cell, 0, side / 2);
  cairo_fill(cell);
  cairo_destroy(cell);
  return surface;
}

struct Tiling {
  const char* name;
  float cell, scale, degrees;
  bool hasGround;
};
constexpr Tiling kTilings[] = {
    {"tiles of 16", 16, 1, 0, true},        {"tiles of 16, transparent", 16, 1, 0, false},
    {"tiles of 4", 4, 1, 0, true},          {"tiles of 200", 200, 1, 0, true},
    {"tiles of 21.9", 16, 1.37f, 0, true},  {"tiles of 16, turned", 16, 1, 30, true},
    {"tiles of 4, turned", 4, 1, 30, true}, {"tiles of 90, turned", 90, 1, 30, false},
};

void CompareTiling(const Tiling& tiling, int side) {
  Pages pages(side);
  ports.PortOptions(pages.port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
  cairo_matrix_t matrix;
  cairo_matrix_init_rotate(&matrix, tiling.degrees * M_PI / 180);
  cairo_matrix_scale(&matrix, tiling.scale, tiling.scale);
  const OLMMatrix placed = {
      float(matrix.xx), float(matrix.yx), float(matrix.xy), float(matrix.yy), 0, 0};
  cairo_matrix_invert(&matrix);
  const OLMRect bounds = {0, 0, tiling.cell, tiling.cell};
  const OLMPoint steps = {tiling.cell, tiling.cell};
  ZEVContainer* paint =
      Keep(newPaint.NewPatternServer(RecordCell(pages.rgb, tiling.cell, tiling.hasGround), &placed,
                                     &bounds, &steps, nullptr, nullptr, 0, 0));
  const auto ours = [&] {
    ports.SetColorServer(pages.port, paint, nullptr, 0);
    ports.FillClip(pages.port);
  };
  const auto cairos = [&] {
    cairo_surface_t* cell = DrawCell(CAIRO_FORMAT_ARGB32, tiling.cell, tiling.hasGround);
    cairo_set_source_surface(pages.context, cell, 0, 0);
    cairo_pattern_set_extend(cairo_get_source(pages.context), CAIRO_EXTEND_REPEAT);
    cairo_pattern_set_matrix(cairo_get_source(pages.context), &matrix);
    cairo_paint(pages.context);
    cairo_surface_destroy(cell);
  };
  const std::string name = tiling.name;
  rasterPorts.SetPatternCache(pages.port, 0, 0, 1);
  Compare((name + ", fresh").c_str(), side, ours, cairos, &pages);
  rasterPorts.SetPatternCache(pages.port, 1 << 20, 0, 1);
  Compare((name + ", kept").c_str(), side, ours, [&] { cairo_paint(pages.context); }, &pages);
}

void CompareMask(const char* name, int side, bool hasGround) {
  Pages pages(side);
  ports.PortOptions(pages.port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
  const OLMRect bounds = {0, 0, float(side), float(side)};
  constexpr float kBlack[] = {0, 0, 0}, kBlue[] = {0.1f, 0.3f, 0.8f};
  ZEVContainer* mask =
      Keep(newPaint.NewSoftMaskServer(RecordCell(pages.rgb, bounds.x1, hasGround), nullptr, &bounds,
                                      0, pages.rgb, kBlack, nullptr));
  ports.SetColorServer(pages.port, newPaint.NewConstantServer(pages.rgb, kBlue), nullptr, 0);
  cairo_set_source_rgb(pages.context, kBlue[0], kBlue[1], kBlue[2]);
  const auto ours = [&] {
    ports.SetAlphaServer(pages.port, mask, nullptr, 0);
    ports.FillClip(pages.port);
  };
  const auto cairos = [&] {
    cairo_surface_t* cell = DrawCell(CAIRO_FORMAT_A8, side, hasGround);
    cairo_mask_surface(pages.context, cell, 0, 0);
    cairo_surface_destroy(cell);
  };
  Compare(name, side, ours, cairos, &pages);
}

// Small fills under one mask, which cairo too draws once.
void CompareFillsUnderMask(int fills, int objects) {
  constexpr int kSide = 800;
  constexpr float kBox = 10;
  Pages pages(kSide);
  ports.PortOptions(pages.port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
  const auto forBoxes = [](int count, auto box) {
    for (int i = 0; i < count; ++i) box(float(i * 37 % kSide), float(i * 101 % kSide));
  };
  const OLMRect bounds = {0, 0, kSide, kSide};
  constexpr float kBlack[] = {0, 0, 0}, kBlue[] = {0.1f, 0.3f, 0.8f};
  ZEVContainer* cell = NewList();
  ports.SetColorServer(cell, newPaint.NewConstantServer(pages.rgb, kFigure), nullptr, 0);
  forBoxes(objects, [&](float x, float y) {
    ports.Rect(cell, x, y, x + kBox, y + kBox);
    ports.Fill(cell);
  });
  ports.SetColorServer(pages.port, newPaint.NewConstantServer(pages.rgb, kBlue), nullptr, 0);
  const auto ours = [&] {
    ZEVContainer* mask =
        Keep(newPaint.NewSoftMaskServer(cell, nullptr, &bounds, 0, pages.rgb, kBlack, nullptr));
    ports.SetAlphaServer(pages.port, mask, nullptr, 0);
    forBoxes(fills, [&](float x, float y) {
      ports.Rect(pages.port, x, y, x + kBox, y + kBox);
      ports.Fill(pages.port);
    });
  };
  const auto cairos = [&] {
    cairo_surface_t* mask = cairo_image_surface_create(CAIRO_FORMAT_A8, kSide, kSide);
    cairo_t* context = cairo_create(mask);
    cairo_set_operator(context, CAIRO_OPERATOR_SOURCE);
    cairo_set_source_rgba(context, 0, 0, 0, kFigure[0]);
    forBoxes(objects, [&](float x, float y) {
      cairo_rectangle(context, x, y, kBox, kBox);
      cairo_fill(context);
    });
    cairo_destroy(context);
    cairo_set_source_rgb(pages.context, kBlue[0], kBlue[1], kBlue[2]);
    forBoxes(fills, [&](float x, float y) {
      cairo_save(pages.context);
      cairo_rectangle(pages.context, x, y, kBox, kBox);
      cairo_clip(pages.context);
      cairo_mask_surface(pages.context, mask, 0, 0);
      cairo_restore(pages.context);
    });
    cairo_surface_destroy(mask);
  };
  const std::string name =
      std::to_string(fills) + " fills, mask of " + std::to_string(objects) + " objects";
  Compare(name.c_str(), kSide, ours, cairos, &pages);
}

// `shapes` polygons in changing colours.
void CompareList(const char* name, int shapes, int corners, float radius) {
  constexpr int kSide = 256;
  Pages pages(kSide);
  ZEVContainer* const colors[] = {Keep(newPaint.NewConstantServer(pages.rgb, kGround)),
                                  Keep(newPaint.NewConstantServer(pages.rgb, kFigure))};
  std::vector<OLMPoint> points;
  for (int i = 0; i < shapes * corners; ++i) {
    const double angle = 2 * M_PI * i / corners;
    points.push_back({float(i / corners * 37 % kSide + radius * std::sin(angle)),
                      float(i / corners * 101 % kSide + radius * std::cos(angle))});
  }
  const auto draw = [&](ZEVContainer* port) {
    const OLMPoint* point = points.data();
    for (int shape = 0; shape < shapes; ++shape) {
      ports.SetColorServer(port, colors[shape % 2], nullptr, 0);
      for (int i = 0; i < corners; ++i, ++point)
        (i ? ports.LineTo : ports.MoveTo)(port, point->x, point->y);
      ports.Fill(port);
    }
  };
  ZEVContainer* list = NewList();
  draw(list);
  Compare(
      name, kSide, [&] { lists.PlayDisplayList(list, pages.port, nullptr); },
      [&] { draw(pages.port); }, nullptr);
}

}  // namespace

// An argument keeps the rows whose name contains it.
int main(int count, char** arguments) {
  if (count > 1) wanted = arguments[1];
  std::printf("%-33s %5s %10s %10s %8s %10s\n", "work", "size", "ours us", "other us", "faster",
              "difference");
  for (const int side : {64, 1000}) {
    for (const Tiling& tiling : kTilings) CompareTiling(tiling, side);
    CompareMask("soft mask", side, true);
    CompareMask("soft mask, half empty", side, false);
  }
  for (const int objects : {1, 1000}) CompareFillsUnderMask(100, objects);
  CompareList("list of tiny triangles", 1000, 3, 3);
  CompareList("list of long paths", 20, 500, 20);
  CompareList("list of large shapes", 50, 12, 80);
  CompareList("list of five triangles", 5, 3, 8);
}
