// Smooth shadings over a whole 32-bit image, beside cairo. Each row is one shading at one size:
// microseconds for each library, how many times as fast ours is (the aim is 1 or more), and how far
// the two pictures differ. "fresh" makes the paint anew for every fill; "circle" fills a circle with
// soft edges instead of the page.
#include <cstring>
#include <utility>
#include <vector>

#include "beside_cairo.h"

namespace {

using Floats = std::vector<float>;

// The tables of procedures are fetched once, before main starts, so no timed fill pays for
// fetching them.
const auto newPaint = ProcsOf(FetchOLMNewPaintInterface);
const auto newFunction = ProcsOf(FetchOLMNewFunctionInterface);
const auto newList = ProcsOf(FetchOLMNewFunctionListInterface);
const auto lists = ProcsOf(FetchOLMFunctionListInterface);
const auto newSource = ProcsOf(FetchOLMNewDataSourceInterface);
const auto buffers = ProcsOf(FetchZEVSharedBuffInterface);
const auto ports = ProcsOf(FetchOLMPortInterface);

// Alpha, red, green, blue.
constexpr float kColors[4][4] = {{1, 0.9f, 0.1f, 0.1f},
                                 {0.3f, 0.9f, 0.9f, 0.1f},
                                 {0.8f, 0.1f, 0.2f, 0.9f},
                                 {0.5f, 0.1f, 0.7f, 0.3f}};

// Coordinates are parts of the page's side.
struct Shading {
  const char* name;
  // The order counts: NewCairos treats every kind up to Radial as a gradient with colour stops, so
  // a new gradient belongs before Triangles.
  enum { Axial, Radial, Triangles, Patches } kind;
  Floats
      numbers;  // the coordinates; for meshes the cells along a side, and how far their sides bend
  // Only the axial and radial shadings read this. It must be at least 2, because the positions of
  // the stops are divided by stops - 1.
  int stops = 3;
  // Adds a fourth colour component. Meshes must leave it false, as NewMeshData writes three
  // components for a colour whatever stands here.
  bool alpha = false;
};
const Shading kShadings[] = {
    {"axial across", Shading::Axial, {0.1f, 0, 0.9f, 0}},
    {"axial down", Shading::Axial, {0, 0.1f, 0, 0.9f}},
    {"axial slanted", Shading::Axial, {0.1f, 0.2f, 0.9f, 0.7f}},
    {"axial 20 stops", Shading::Axial, {0.1f, 0.2f, 0.9f, 0.7f}, 20},
    {"axial with alpha", Shading::Axial, {0.1f, 0.2f, 0.9f, 0.7f}, 3, true},
    {"radial", Shading::Radial, {0.5f, 0.5f, 0, 0.5f, 0.5f, 0.6f}},
    {"radial off centre", Shading::Radial, {0.3f, 0.4f, 0.05f, 0.5f, 0.5f, 0.5f}},
    {"radial cone", Shading::Radial, {0.2f, 0.3f, 0.1f, 0.7f, 0.6f, 0.3f}},
    {"2 triangles", Shading::Triangles, {1}},
    {"512 triangles", Shading::Triangles, {16}},
    {"1 patch", Shading::Patches, {1, 0.2f}},
    {"64 patches", Shading::Patches, {8, 0.2f}},
};

// Calls patch(points, colours) with the 12 points and the numbers of the 4 colours of each cell.
template <typename Patch>
void ForCells(const Shading& shading, Patch patch) {
  // The way round one cell in thirds of its side: down the left, along the bottom, up the right
  // and back along the top. Points 0, 3, 6 and 9 are the corners; the two between each pair are
  // the control points of a Bézier curve.
  constexpr float kBorder[12][2] = {{0, 0}, {0, 1}, {0, 2}, {0, 3}, {1, 3}, {2, 3},
                                    {3, 3}, {3, 2}, {3, 1}, {3, 0}, {2, 0}, {1, 0}};
  const int cells = static_cast<int>(shading.numbers[0]);
  const float bend = shading.kind == Shading::Patches ? shading.numbers[1] : 0;
  // Moves the first control point of a side by bend and the second by as much the other way, which
  // gives an S; corners have the thirds 0 and 3 and stay put. With one cell and a bend of 0.2,
  // point (0, 1) lands at x 0.2 and point (0, 2) at x -0.2. Cells that share a side bend it alike,
  // so no gap opens between them.
  const auto offset = [&](float third) { return third == 1 ? bend : third == 2 ? -bend : 0; };
  for (int cell = 0; cell < cells * cells; ++cell) {
    const int column = cell % cells, row = cell / cells;
    Floats points;
    std::vector<int> colors;
    for (const auto& [u, v] : kBorder) {
      points.push_back((static_cast<float>(column) + u / 3 + offset(v)) /
                       static_cast<float>(cells));
      points.push_back((static_cast<float>(row) + v / 3 + offset(u)) / static_cast<float>(cells));
      // Both remainders are 0 at the four corners only. The colour depends on whether the corner's
      // column and row in the whole grid are odd, so neighbours agree on it: the right top corner
      // of cell 0 and the left top corner of cell 1 both get colour 1. Cell 0 yields 0, 2, 3, 1.
      if (static_cast<int>(u) % 3 + static_cast<int>(v) % 3 == 0)
        colors.push_back((column + (u > 0)) % 2 + 2 * ((row + (v > 0)) % 2));
    }
    patch(points, colors);
  }
}
// Cuts a cell along the diagonal from corner 0 to corner 2. These count corners, not border
// points: corner c begins at number 6 * c of the points, since three points of two numbers lie
// between corners.
constexpr int kTriangleCorners[] = {0, 1, 2, 0, 2, 3};

// ---- Ours ----

ZEVContainer* NewStops(const Shading& shading) {
  // One function with several outputs covers all components, so this count must agree with the
  // colour space that Compare makes.
  const uint32_t components = 3 + shading.alpha;
  ZEVContainer* pieces = newList.NewFunctionList(nullptr);
  Floats bounds;
  for (int i = 1; i < shading.stops; ++i) {
    // Piece i runs from the colour of stop i - 1 to that of stop i, going round the four colours.
    // Without alpha the pointer skips the first number of each colour.
    const OLMInterpFunctionParams piece = {kColors[(i - 1) % 4] + !shading.alpha,
                                           kColors[i % 4] + !shading.alpha, 1};
    lists.AddFunction(pieces,
                      newFunction.NewInterpFunction(1, nullptr, components, nullptr, &piece));
    // The position where piece i ends. Three stops give two pieces and the bounds 0.5 and 1.
    bounds.push_back(static_cast<float>(i) / static_cast<float>(shading.stops - 1));
  }
  const OLMStitchFunctionParams stitch = {pieces, bounds.data(), nullptr};
  return newList.NewFunctionList(
      newFunction.NewStitchFunction(1, nullptr, components, nullptr, &stitch));
}

// Writes the mesh as plain floats. A patch takes 37 of them: a 0, 24 coordinates and four colours
// of three. A cell of triangles takes 36: six corners, each with a 0, two coordinates and its own
// colour.
ZEVContainer* NewMeshData(const Shading& shading) {
  Floats data;
  const auto addColor = [&](int color) {
    data.insert(data.end(), kColors[color] + 1, kColors[color] + 4);
  };
  ForCells(shading, [&](const Floats& points, const std::vector<int>& colors) {
    if (shading.kind == Shading::Patches) {
      data.push_back(0);
      data.insert(data.end(), points.begin(), points.end());
      return void(std::ranges::for_each(colors, addColor));
    }
    for (const int corner : kTriangleCorners) {
      data.insert(data.end(), {0, points[6 * corner], points[6 * corner + 1]});
      addColor(colors[corner]);
    }
  });
  ZEVSharedBuff* buffer = buffers.NewBuffer(data.size() * sizeof(float), nullptr, nullptr);
  std::ranges::copy(data, static_cast<float*>(buffers.GetBuffer(buffer)));
  ZEVContainer* source = newSource.NewFloatArrayMeshDataSource(buffer);
  // Given up only once the source has been made from it; the buffer must not be touched here
  // afterwards.
  buffers.Release(buffer);
  return source;
}

ZEVContainer* NewOurs(const Shading& shading, ZEVContainer* space, float side) {
  // Stretches the unit square to the page: 0.1 becomes pixel 100 on a side of 1000. NewCairos
  // needs the inverse.
  const OLMMatrix matrix = {side, 0, 0, side, 0, 0};
  const float* n = shading.numbers.data();
  if (shading.kind == Shading::Axial) {
    const AxialShadingCoords axis = {n[0], n[1], n[2], n[3], 0, 1, 1, 1};
    return newPaint.NewAxialShadingServer(space, &axis, NewStops(shading), &matrix, nullptr,
                                          nullptr, 0);
  }
  if (shading.kind == Shading::Radial) {
    const RadialShadingCoords circles = {n[0], n[1], n[2], n[3], n[4], n[5], 0, 1, 1, 1};
    return newPaint.NewRadialShadingServer(space, &circles, NewStops(shading), &matrix, nullptr,
                                           nullptr, 0);
  }
  const int32_t type = shading.kind == Shading::Patches ? OLMMeshCoonsPatches : OLMMeshFreeForm;
  return newPaint.NewMeshShadingServer(space, type, NewMeshData(shading), &matrix, nullptr, nullptr,
                                       nullptr, 0, 0);
}

// ---- Cairo's ----

cairo_pattern_t* NewCairoMesh(const Shading& shading) {
  cairo_pattern_t* mesh = cairo_pattern_create_mesh();
  const auto setColor = [&](unsigned corner, int color) {
    const float* c = kColors[color];
    cairo_mesh_pattern_set_corner_color_rgb(mesh, corner, c[1], c[2], c[3]);
  };
  ForCells(shading, [&](const Floats& p, const std::vector<int>& colors) {
    if (shading.kind == Shading::Patches) {
      cairo_mesh_pattern_begin_patch(mesh);
      cairo_mesh_pattern_move_to(mesh, p[0], p[1]);
      // Each side takes two control points and an end point, six numbers in all, starting behind
      // corner 0. For the last side i is 20, and the remainder by 24 brings its end back to the
      // first point.
      for (unsigned side = 0, i = 2; side < 4; ++side, i += 6) {
        cairo_mesh_pattern_curve_to(mesh, p[i], p[i + 1], p[i + 2], p[i + 3], p[(i + 4) % 24],
                                    p[(i + 5) % 24]);
        // Cairo's corner n is where side n begins, which is the order in which ForCells lists the
        // colours.
        setColor(side, colors[side]);
      }
      return cairo_mesh_pattern_end_patch(mesh);
    }
    for (unsigned i = 0; i < 6; ++i) {
      const int corner = kTriangleCorners[i];
      if (i % 3 == 0) cairo_mesh_pattern_begin_patch(mesh);
      // With no current point yet, the first line of a patch acts as a move. Ending the patch
      // after the third corner closes it, so three corners suffice for a triangle.
      cairo_mesh_pattern_line_to(mesh, p[6 * corner], p[6 * corner + 1]);
      setColor(i % 3, colors[corner]);
      if (i % 3 == 2) cairo_mesh_pattern_end_patch(mesh);
    }
  });
  return mesh;
}

cairo_pattern_t* NewCairos(const Shading& shading, double side) {
  const float* n = shading.numbers.data();
  cairo_pattern_t* pattern = shading.kind == Shading::Axial
                                 ? cairo_pattern_create_linear(n[0], n[1], n[2], n[3])
                             : shading.kind == Shading::Radial
                                 ? cairo_pattern_create_radial(n[0], n[1], n[2], n[3], n[4], n[5])
                                 : NewCairoMesh(shading);
  // Skipped for meshes: a colour stop would put a mesh pattern into an error state.
  for (int i = 0; shading.kind <= Shading::Radial && i < shading.stops; ++i) {
    const float* c = kColors[i % 4];
    cairo_pattern_add_color_stop_rgba(pattern, i / (shading.stops - 1.0), c[1], c[2], c[3],
                                      shading.alpha ? c[0] : 1);
  }
  // Cairo's pattern matrix leads from the page to the pattern, so it shrinks: pixel 500 of 1000
  // becomes 0.5.
  const cairo_matrix_t matrix = {1 / side, 0, 0, 1 / side, 0, 0};
  cairo_pattern_set_matrix(pattern, &matrix);
  return pattern;
}

// ---- Comparing ----

enum class Way { Kept, Fresh, Circle };
// In the order of Way, whose values are the indexes.
constexpr const char* kWayNames[] = {"kept", "fresh", "circle"};

// Hands four curves to the procs of either library.
template <typename Move, typename Curve>
void TraceCircle(float side, Move moveTo, Curve curveTo) {
  // k is the length of the handles with which a cubic curve comes very close to a quarter of a
  // circle.
  const float middle = side / 2, r = 0.45f * side, k = 0.5523f * r;
  moveTo(middle + r, middle);
  float x = 1, y = 0;
  for (int quarter = 0; quarter < 4; ++quarter) {
    // Turns the direction (x, y) by a quarter: (1, 0), (0, 1), (-1, 0), (0, -1). On a side of 1000
    // the first curve goes from (950, 500) to (500, 950), with handles at about (950, 748.5) and
    // (748.5, 950).
    const float nextX = -y, nextY = x;
    curveTo(middle + r * x - k * y, middle + r * y + k * x, middle + r * nextX + k * nextY,
            middle + r * nextY - k * nextX, middle + r * nextX, middle + r * nextY);
    x = nextX, y = nextY;
  }
}

void Compare(const Shading& shading, int side, Way way) {
  Pages pages(side);
  const float length = static_cast<float>(side);
  ports.PortOptions(pages.port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
  // The space and this paint serve many fills and go through Keep; the paint of a fresh fill is
  // handed straight to the port.
  ZEVContainer* space = Keep(
      ProcsOf(FetchOLMNewColorSpaceInterface).NewBaseColorSpace(OLMFamilyRGB, shading.alpha, 0));
  ZEVContainer* paint = Keep(NewOurs(shading, space, length));
  cairo_pattern_t* pattern = NewCairos(shading, side);
  const auto paintOurs = [&] {
    ports.SetColorServer(pages.port, way == Way::Fresh ? NewOurs(shading, space, length) : paint,
                         nullptr, 0);
    if (way != Way::Circle) return void(ports.FillClip(pages.port));
    TraceCircle(
        length, [&](float x, float y) { ports.MoveTo(pages.port, x, y); },
        [&](auto... points) { ports.CurveTo(pages.port, points...); });
    ports.Fill(pages.port);
  };
  const auto paintCairos = [&] {
    // The new pattern is made before the old one is destroyed, and the variable always holds a
    // live one for the last destroy below.
    if (way == Way::Fresh) cairo_pattern_destroy(std::exchange(pattern, NewCairos(shading, side)));
    cairo_set_source(pages.context, pattern);
    if (way != Way::Circle) return cairo_paint(pages.context);
    TraceCircle(
        length, [&](float x, float y) { cairo_move_to(pages.context, x, y); },
        [&](auto... points) { cairo_curve_to(pages.context, points...); });
    cairo_fill(pages.context);
  };
  paintOurs();
  paintCairos();
  // Taken after exactly one painting by each library. Colours with alpha blend with what is on the
  // page, so further paintings would change the pictures.
  const double difference = pages.Difference();
  const double ours = Measure(paintOurs, 1), theirs = Measure(paintCairos, 1);
  std::printf("%-20s %5d %-6s %10.1f %10.1f %7.2fx %10.2f\n", shading.name, side,
              kWayNames[static_cast<int>(way)], ours, theirs, theirs / ours, difference);
  cairo_pattern_destroy(pattern);
}

}  // namespace

// An argument keeps the shadings whose name contains it.
int main(int count, char** arguments) {
  // The widths must match those of the rows in Compare, where the x after the ratio fills the
  // eighth column.
  std::printf("%-20s %5s %-6s %10s %10s %8s %10s\n", "shading", "size", "paint", "ours us",
              "cairo us", "faster", "difference");
  for (const Shading& shading : kShadings) {
    // The case of letters counts, and an empty argument keeps every shading.
    if (count > 1 && !std::strstr(shading.name, arguments[1])) continue;
    for (const Way way : {Way::Kept, Way::Fresh, Way::Circle}) Compare(shading, 64, way);
    for (const Way way : {Way::Fresh, Way::Circle}) Compare(shading, 1000, way);
  }
}
