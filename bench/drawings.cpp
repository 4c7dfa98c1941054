// Drawings of many shapes beside cairo: small shapes, each with a colour of its own, half clear
// ones on pages with alpha, groups, clips, and an illustration. An argument keeps the rows whose
// name contains it.

#include <array>
#include <cmath>
#include <numbers>
#include <random>
#include <string>
#include <vector>

#include "beside_cairo.h"

namespace {

// Draws every scene twice, once through the port and once through cairo, and hands both drawings
// to Report as callables. Each comparison makes its own Pages and sets up what isn't to be timed,
// such as clips and scales, before calling Report. The callables run many times, so each must
// leave path, groups and colours fit for its next run. The proc tables are fetched before main,
// which starts the library.
const _t_OLMPortInterface draw = ProcsOf(FetchOLMPortInterface);
const _t_OLMNewPaintInterface paints = ProcsOf(FetchOLMNewPaintInterface);

using Color = std::array<float, 3>;
constexpr Color kRed = {1, 0.3f, 0.1f};

// Asks for a new constant server on every call, so a drawing that calls this inside its timed part
// pays for that too. The three floats match the colour space without alpha in pages.rgb.
void SetColor(const Pages& pages, const Color& color) {
  draw.SetColorServer(pages.port, paints.NewConstantServer(pages.rgb, color.data()), nullptr, 0);
}
void SetColors(const Pages& pages, const Color& color, double alpha = 1) {
  SetColor(pages, color);
  // The port takes its alpha apart from the colour, while cairo takes both in one source. Later
  // calls of SetColor therefore pass no alpha.
  draw.SetAlpha(pages.port, float(alpha), 0);
  cairo_set_source_rgba(pages.context, color[0], color[1], color[2], alpha);
}

template <typename To>
void Polygon(int corners, double x, double y, double radius, To to) {
  for (int i = 0; i < corners; ++i) {
    // The turn of 0.2 radians keeps the corners of an octagon off the axes through its centre. No
    // closing point is sent, as filling or clipping closes the outline.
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
  // The flag for the first corner can be ignored: without a current point cairo_line_to acts as
  // cairo_move_to. This needs an empty path, which cairo_fill and cairo_clip leave behind.
  Polygon(corners, x, y, radius,
          [&](bool, double u, double v) { cairo_line_to(pages.context, u, v); });
}

// Two overlapping shapes, drawn as one group at half strength.
void CompareGroup(int size, bool isolated, float shapeAlpha) {
  Pages pages(size);
  draw.PortOptions(pages.port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
  const OLMRect bounds = {0, 0, float(size), float(size)};
  Report(
      std::string(isolated ? "group" : "group not isolated") +
          (shapeAlpha < 1 ? ", half clear shapes" : ", opaque shapes"),
      size, pages,
      [&] {
        // Set before the group starts, this alpha is for the group as a whole, like the 0.5 in
        // cairo_paint_with_alpha. The one set after the start is for the shapes. Every run sets
        // both again, because the run before ended with the shapes' alpha.
        draw.SetAlpha(pages.port, 0.5f, 0);
        draw.StartTransparencyGroup(pages.port, &bounds, nullptr, isolated, 0);
        draw.SetAlpha(pages.port, shapeAlpha, 0);
        // On a page of 64 the centres lie at 25.6 and 38.4 with a radius of 25.6, so the shapes
        // overlap widely and just fit the page.
        for (const float at : {0.4f, 0.6f}) {
          SetColor(pages, {at, 0.3f, 0.1f});
          OurPolygon(pages, 8, at * size, at * size, 0.4 * size);
          draw.Fill(pages.port);
        }
        draw.EndTransparencyGroup(pages.port);
      },
      [&] {
        // A cairo group begins fully clear, so `isolated` changes only our side and both kinds of
        // row are set beside the same cairo drawing.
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

// Groups of the page's size within one another, around one shape.
void CompareNestedGroups(int size, int depth, double radius) {
  Pages pages(size);
  draw.PortOptions(pages.port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
  SetColors(pages, kRed);
  const OLMRect bounds = {0, 0, float(size), float(size)};
  const double middle = size / 2.0;
  Report(
      std::to_string(depth) + (radius < 0.1 ? " groups around a small shape" : " groups"), size,
      pages,
      [&] {
        // All groups are opened before the shape and closed after it, so they lie within one
        // another instead of side by side.
        for (int i = 0; i < depth; ++i)
          draw.StartTransparencyGroup(pages.port, &bounds, nullptr, 1, 0);
        OurPolygon(pages, 8, middle, middle, radius * size);
        draw.Fill(pages.port);
        for (int i = 0; i < depth; ++i) draw.EndTransparencyGroup(pages.port);
      },
      [&] {
        for (int i = 0; i < depth; ++i) cairo_push_group(pages.context);
        // Needed in every run, because the pops below leave a group as the source. Our colour is
        // set once before Report.
        cairo_set_source_rgb(pages.context, kRed[0], kRed[1], kRed[2]);
        TheirPolygon(pages, 8, middle, middle, radius * size);
        cairo_fill(pages.context);
        // Each pop makes the finished group the source, and the paint puts it on the group around
        // it. The last paint reaches the page.
        for (int i = 0; i < depth; ++i) {
          cairo_pop_group_to_source(pages.context);
          cairo_paint(pages.context);
        }
      });
}

// ---- Small shapes ----

void AntiAlias(const Pages& pages) {
  draw.PortOptions(pages.port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
}

// Sixteen triangles, 8 pixels wide, side by side at a height of the page, from 0 to 1.
void CompareTriangles(Pages& pages, const std::string& name, int size, double height,
                      bool ownColors) {
  // Also brings back the common colour when an earlier comparison on the same page has used own
  // colours.
  SetColors(pages, kRed);
  // Hands the same colours and places to either side. The centres are one pixel apart, on a page
  // of 64 from x = 24 to 39, so triangles of radius 4 overlap and the order of drawing shows in
  // the picture.
  const auto forEach = [&](auto triangle) {
    for (int i = 0; i < 16; ++i)
      triangle(Color{float(i) / 16, 0.5f, 1 - float(i) / 16}, size / 2.0 + i - 8, height * size);
  };
  Report(
      "16 triangles" + name + (ownColors ? ", own colours" : ""), size, pages,
      [&] {
        forEach([&](const Color& color, double x, double y) {
          if (ownColors) SetColor(pages, color);
          OurPolygon(pages, 3, x, y, 4);
          draw.Fill(pages.port);
        });
      },
      [&] {
        forEach([&](const Color& color, double x, double y) {
          if (ownColors) cairo_set_source_rgb(pages.context, color[0], color[1], color[2]);
          TheirPolygon(pages, 3, x, y, 4);
          cairo_fill(pages.context);
        });
      });
}

void CompareSmallShapes(int size, bool hasAlpha) {
  Pages pages(size, hasAlpha);
  AntiAlias(pages);
  for (const bool ownColors : {false, true})
    CompareTriangles(pages, hasAlpha ? " on alpha" : "", size, 0.5, ownColors);
}

// The small signs that maps, charts and icons are full of: 256 of them, each 8 pixels wide.
struct Sign {
  const char* name;
  bool isCurved;
  // A curved sign has a starting point and then threes of two control points and an end, so its
  // count must be 3n + 1. The dots have 13 points for four curves. Other signs list their corners.
  std::vector<std::array<float, 2>> points;
};

std::vector<Sign> Signs() {
  // For a circle of radius 4 around (4, 4) these are about 1.79 and 6.21.
  constexpr float kNear = 4 - 4 * 0.5523f, kFar = 4 + 4 * 0.5523f;  // of a circle's control points
  Sign star{"stars", false, {}};
  // Radii of 2.5 and 4 take turns every 9 degrees, which gives 20 tips. The centre at (4.1, 4.2)
  // keeps the star off the pixel grid.
  for (int i = 0; i < 40; ++i) {
    const double angle = 2 * std::numbers::pi * i / 40, radius = i % 2 ? 4 : 2.5;
    star.points.push_back(
        {float(4.1 + radius * std::cos(angle)), float(4.2 + radius * std::sin(angle))});
  }
  return {{"houses", false, {{0, 8}, {0, 3}, {4, 0}, {8, 3}, {8, 8}}},
          {"octagons", false, {{2, 0}, {6, 0}, {8, 2}, {8, 6}, {6, 8}, {2, 8}, {0, 6}, {0, 2}}},
          {"dots",
           true,
           {{8, 4},
            {8, kFar},
            {kFar, 8},
            {4, 8},
            {kNear, 8},
            {0, kFar},
            {0, 4},
            {0, kNear},
            {kNear, 0},
            {4, 0},
            {kFar, 0},
            {8, kNear},
            {8, 4}}},
          star};
}

void CompareSigns(bool hasAlpha) {
  // Cells are 10 pixels wide and signs about 8, so neighbours don't touch. Sign 17 starts at (10,
  // 10), and the page is 160 wide.
  constexpr int kSide = 16, kStep = 10;
  for (const Sign& sign : Signs()) {
    Pages pages(kSide * kStep, hasAlpha);
    AntiAlias(pages);
    SetColors(pages, kRed);
    const auto forEach = [&](auto moveTo, auto lineTo, auto curveTo, auto fill) {
      const auto* p = sign.points.data();
      for (int i = 0; i < kSide * kSide; ++i) {
        const float x = float(i % kSide * kStep), y = float(i / kSide * kStep);
        moveTo(x + p[0][0], y + p[0][1]);
        // Point 0 went to moveTo. For curves k is 1, 4, 7 and 10 with 13 points, so k + 2 ends
        // exactly at the last one.
        for (size_t k = 1; k < sign.points.size(); k += sign.isCurved ? 3 : 1) {
          if (sign.isCurved)
            curveTo(x + p[k][0], y + p[k][1], x + p[k + 1][0], y + p[k + 1][1], x + p[k + 2][0],
                    y + p[k + 2][1]);
          else
            lineTo(x + p[k][0], y + p[k][1]);
        }
        fill();
      }
    };
    Report(
        std::string("256 small ") + sign.name + (hasAlpha ? " on alpha" : ""), kSide * kStep, pages,
        [&] {
          forEach([&](float x, float y) { draw.MoveTo(pages.port, x, y); },
                  [&](float x, float y) { draw.LineTo(pages.port, x, y); },
                  [&](auto... points) { draw.CurveTo(pages.port, points...); },
                  [&] { draw.Fill(pages.port); });
        },
        [&] {
          forEach([&](float x, float y) { cairo_move_to(pages.context, x, y); },
                  [&](float x, float y) { cairo_line_to(pages.context, x, y); },
                  [&](auto... points) { cairo_curve_to(pages.context, points...); },
                  [&] { cairo_fill(pages.context); });
        });
  }
}

void CompareClipped(int size) {
  Pages pages(size);
  AntiAlias(pages);
  const double middle = size / 2.0;
  OurPolygon(pages, 64, middle, middle, middle);
  draw.Clip(pages.port);
  // Drops the outline used for clipping, so that it can't become part of the first triangle's
  // path. cairo_clip empties cairo's path by itself.
  draw.NewPath(pages.port);
  TheirPolygon(pages, 64, middle, middle, middle);
  cairo_clip(pages.context);
  // At 0.1 and 0.9 the triangles lie near the top and bottom of the circle. At 1.0 their centres
  // are on the page's lower edge, so clip and page cut through them. The clip set above holds for
  // all six rows.
  for (const auto& [name, height] : {std::pair{"top", 0.1}, {"bottom", 0.9}, {"edge", 1.0}})
    for (const bool ownColors : {false, true})
      CompareTriangles(pages, std::string(" in a round clip, ") + name, size, height, ownColors);
}

// ---- Pages with alpha ----

void CompareOnAlpha(int size, double alpha) {
  Pages pages(size, true);
  AntiAlias(pages);
  // Holds for both rows below: clearing the pages between calls rewrites pixels but leaves the
  // sources and the port's alpha as they are.
  SetColors(pages, kRed, alpha);
  const std::string clearness = alpha < 1 ? "half clear " : "opaque ";
  Report(
      clearness + "rectangle on alpha", size, pages,
      [&] {
        draw.Rect(pages.port, 0, 0, float(size), float(size));
        draw.Fill(pages.port);
      },
      [&] {
        cairo_rectangle(pages.context, 0, 0, size, size);
        cairo_fill(pages.context);
      });
  const double middle = size / 2.0;
  Report(
      clearness + "polygon of 40 on alpha", size, pages,
      [&] {
        OurPolygon(pages, 40, middle, middle, middle);
        draw.Fill(pages.port);
      },
      [&] {
        TheirPolygon(pages, 40, middle, middle, middle);
        cairo_fill(pages.context);
      });
}

// ---- An illustration ----

// A closed path of curves or of lines.
struct Path {
  Color color;
  bool isCurved;
  // In units of the page's width. Curved paths hold 3n + 1 points, a start and then threes for
  // each curve; the others hold corners.
  std::vector<std::array<float, 2>> points;
};

// An illustration as drawing programs export it: some large areas below, on them ever smaller ones,
// and many strands that are long and thin. The page is 1 wide.
std::vector<Path> Illustration(int count) {
  // The fixed seed gives the same paths in every run and at every size.
  std::minstd_rand random(5);
  // Works in 100000 steps and never reaches `most`, which the whole numbers taken from it below
  // rely on.
  const auto between = [&](double least, double most) {
    return least + (most - least) * (random() % 100000) / 100000;
  };
  std::vector<Path> paths;
  for (int i = 0; i < count; ++i) {
    // Values in braces are computed from left to right, so the random numbers are used in a fixed
    // order. Every sixth path, starting with the first, consists of lines.
    Path path{{float(between(0, 1)), float(between(0, 1)), float(between(0, 1))}, i % 6 != 0, {}};
    // Sizes start around 0.3 and fall quickly at first: halfway through they are about 0.021, at
    // the end about 0.009, each times a factor from 0.5 to 1.5. As later paths are drawn on top,
    // the small ones stay visible.
    const double size = 0.3 * std::pow(0.03, std::pow(double(i) / count, 0.4)) * between(0.5, 1.5);
    const double x = between(0.1, 0.9), y = between(0.1, 0.9), turn = between(0, 6.3);
    // Odd paths are squeezed to between a twentieth and a fifth of their length, which makes the
    // strands.
    const double flatness = i % 2 ? between(0.05, 0.2) : between(0.5, 1);
    // Cutting off the fraction gives 2 to 4 parts for strands and 2 to 15 for the others.
    const int parts = static_cast<int>(between(2, i % 2 ? 5 : 16));
    const int points = path.isCurved ? 3 * parts + 1 : parts + 2;
    for (int p = 0; p < points; ++p) {
      // The last point of a curved path comes to a full turn and so meets the first. With lines it
      // stops one step short, and ClosePath draws the remaining side.
      const double angle = 2 * std::numbers::pi * p / (path.isCurved ? points - 1 : points);
      // Both ends keep the plain radius. If they varied, a curved path wouldn't end where it
      // began.
      const double radius = size * (p == 0 || p == points - 1 ? 1 : between(0.7, 1.2));
      const double along = radius * std::cos(angle), across = radius * std::sin(angle) * flatness;
      // The turn comes after the flattening, so a strand stays thin whatever its direction.
      path.points.push_back({float(x + along * std::cos(turn) - across * std::sin(turn)),
                             float(y + along * std::sin(turn) + across * std::cos(turn))});
    }
    paths.push_back(path);
  }
  return paths;
}

void CompareIllustration(int size) {
  constexpr int kPaths = 1155;
  const std::vector<Path> paths = Illustration(kPaths);
  Pages pages(size);
  AntiAlias(pages);
  // Paths are given on a page 1 wide, so both sides are scaled to pixels. This is done once, as a
  // second call would multiply the scale.
  draw.Scale(pages.port, float(size), float(size));
  cairo_scale(pages.context, size, size);
  Report(
      "illustration of " + std::to_string(kPaths) + " paths", size, pages,
      [&] {
        for (const Path& path : paths) {
          SetColor(pages, path.color);
          const auto* p = path.points.data();
          draw.MoveTo(pages.port, p[0][0], p[0][1]);
          for (size_t i = 1; i < path.points.size(); i += path.isCurved ? 3 : 1) {
            if (path.isCurved)
              draw.CurveTo(pages.port, p[i][0], p[i][1], p[i + 1][0], p[i + 1][1], p[i + 2][0],
                           p[i + 2][1]);
            else
              draw.LineTo(pages.port, p[i][0], p[i][1]);
          }
          draw.ClosePath(pages.port);
          draw.Fill(pages.port);
        }
      },
      [&] {
        for (const Path& path : paths) {
          cairo_set_source_rgb(pages.context, path.color[0], path.color[1], path.color[2]);
          const auto* p = path.points.data();
          cairo_move_to(pages.context, p[0][0], p[0][1]);
          for (size_t i = 1; i < path.points.size(); i += path.isCurved ? 3 : 1) {
            if (path.isCurved)
              cairo_curve_to(pages.context, p[i][0], p[i][1], p[i + 1][0], p[i + 1][1], p[i + 2][0],
                             p[i + 2][1]);
            else
              cairo_line_to(pages.context, p[i][0], p[i][1]);
          }
          cairo_close_path(pages.context);
          cairo_fill(pages.context);
        }
      });
}

}  // namespace

int main(int count, char** arguments) {
  // Must come before the comparisons, since Report reads it for every row. Skipped rows still have
  // their pages made.
  if (count > 1) wantedRows = arguments[1];
  PrintReportHead();
  for (const bool hasAlpha : {false, true}) CompareSigns(hasAlpha);
  // Report times 16 calls a run on the small page without alpha, and single calls on the large one
  // or with alpha.
  for (const int size : {64, 1000}) {
    CompareSmallShapes(size, false);
    CompareSmallShapes(size, true);
    CompareClipped(size);
    for (const bool isolated : {true, false})
      for (const float shapeAlpha : {1.0f, 0.6f}) CompareGroup(size, isolated, shapeAlpha);
    // A share of the page's size: 0.02 is 1.28 pixels on a page of 64 and 20 on one of 1000.
    // Values under 0.1 also change the row's name.
    for (const double radius : {0.02, 0.4}) CompareNestedGroups(size, 3, radius);
  }
  for (const int size : {64, 256, 1000})
    for (const double alpha : {1.0, 0.5}) CompareOnAlpha(size, alpha);
  for (const int size : {1000, 4000}) CompareIllustration(size);
}
