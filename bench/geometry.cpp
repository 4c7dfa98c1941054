// From a path to its run, anti-aliased, beside what cairo takes to fill or stroke the same shape
// into an image. `ratio` is cairo's time by ours: above 1 we are faster. Half of cairo's time and
// more is painting, which the graphics manager still has to do.
#include <benchmark/benchmark.h>
#include <cairo/cairo.h>

#include <chrono>
#include <cmath>
#include <vector>

#include "stroke.h"

namespace olm {
namespace {

// Builds each shape once as a start point and a list of lines and curves, then replays that list
// into our path code and into cairo, so both get the same coordinates. Time finds the best
// microseconds per drawing for either target, and Draw reports both and their quotient as
// counters. Hatch times our strokes alone, with a growing number of lines in one path.
enum ShapeKind { Aligned, Rotated, Triangle, Polygon10, Polygon40, Circle, Stroked, StrokedCurve };

struct Shape {
  struct Step {
    int points;  // 1 a line, 3 a curve
    FloatPoint p[3];
  };
  FloatPoint start;
  std::vector<Step> steps;
  bool closes = true;

  Shape(ShapeKind kind, float size) {
    // The odd 10.3 keeps the centre off the pixel grid. At size 256 the centre is 138.3 and the
    // radius 128, so the outline ends at 266.3, inside the 300 pixels both sides draw into.
    const float middle = size / 2 + 10.3f, r = size / 2;
    const auto at = [&](double turns, double radius) {
      return FloatPoint{middle + static_cast<float>(std::cos(turns * 2 * M_PI) * radius),
                        middle + static_cast<float>(std::sin(turns * 2 * M_PI) * radius)};
    };
    // The first corner becomes the start, so only count - 1 steps follow. Odd corners lie at r *
    // inner: 10 corners with 0.5 give a star of five points, while 1 gives a regular polygon.
    const auto corners = [&](int count, double first, double inner) {
      start = at(first, r);
      for (int i = 1; i < count; ++i)
        steps.push_back({1, {at(first + static_cast<double>(i) / count, i % 2 ? r * inner : r)}});
    };
    switch (kind) {
      case Aligned:
        corners(4, 0.125, 1);
        break;
      case Rotated:
        corners(4, 0.07, 1);
        break;
      case Triangle:
        corners(3, 0.07, 1);
        break;
      case Polygon10:
        corners(10, 0.07, 0.5);
        break;
      case Polygon40:
        corners(40, 0.07, 0.7);
        break;
      case Stroked:
        corners(5, 0.07, 0.5);
        closes = false;
        break;
      case Circle:
      case StrokedCurve:
        start = at(0, r);
        for (int i = 0; i < 4; ++i) {
          const FloatPoint from = at(i / 4.0, r), to = at((i + 1) / 4.0, r);
          // Moves p at right angles to its radius, by `way` radii, to get a control point; 0.5523
          // is the usual factor for a quarter circle. At size 64 the first curve starts at (74.3,
          // 42.3), and its first control point is (74.3, 59.97). The negative factor goes back
          // from the curve's end.
          const auto along = [middle](FloatPoint p, float way) {
            return FloatPoint{p.x - way * (p.y - middle), p.y + way * (p.x - middle)};
          };
          steps.push_back({3, {along(from, 0.5523f), along(to, -0.5523f), to}});
        }
    }
  }
};

struct Ours {
  DevicePath path{TransformMatrix()};
  StrokeParams stroke;
  ScanScratch scratch;
  RunBuffer run;

  void Draw(const Shape& shape, bool strokes) {
    // The path outlives each drawing, so it must be emptied or the shapes would pile up.
    path.NewPath();
    path.MoveTo(shape.start.x, shape.start.y);
    for (const Shape::Step& step : shape.steps) {
      if (step.points == 1)
        path.LineTo(step.p[0].x, step.p[0].y);
      else
        path.CurveTo(step.p[0], step.p[1], step.p[2]);
    }
    if (shape.closes) path.ClosePath();
    const Rect16 clip{0, 0, 300, 300};
    if (strokes)
      stroke.StrokeToRun(run, path, clip, scratch, {.antiAlias = true});
    else
      run.SetFromPath(path, FillRule::NonZero, clip, scratch, true);
  }
};

struct Cairo {
  cairo_surface_t* surface = cairo_image_surface_create(CAIRO_FORMAT_RGB24, 300, 300);
  cairo_t* cr = cairo_create(surface);

  Cairo() { cairo_set_source_rgb(cr, 0.2, 0.4, 0.6); }
  ~Cairo() {
    // The context draws on the surface, so it goes first.
    cairo_destroy(cr);
    cairo_surface_destroy(surface);
  }
  void Draw(const Shape& shape, bool strokes) {
    cairo_move_to(cr, shape.start.x, shape.start.y);
    for (const Shape::Step& s : shape.steps) {
      if (s.points == 1)
        cairo_line_to(cr, s.p[0].x, s.p[0].y);
      else
        cairo_curve_to(cr, s.p[0].x, s.p[0].y, s.p[1].x, s.p[1].y, s.p[2].x, s.p[2].y);
    }
    if (shape.closes) cairo_close_path(cr);
    // Both calls also clear cairo's current path, which is why the next Draw can start without
    // emptying it.
    if (strokes)
      cairo_stroke(cr);
    else
      cairo_fill(cr);
  }
};

// The best of many short runs: others use this machine too.
template <typename Target>
double Time(Target& target, const Shape& shape, bool strokes) {
  double best = 1e9;
  for (int run = 0; run < 200; ++run) {
    // Twenty drawings share one pair of clock readings, so the clock's own cost hardly counts; the
    // division below brings the time back to one drawing.
    constexpr int kEach = 20;
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < kEach; ++i) target.Draw(shape, strokes);
    const std::chrono::duration<double, std::micro> time = std::chrono::steady_clock::now() - start;
    best = std::min(best, time.count() / kEach);
  }
  return best;
}

void Draw(benchmark::State& state, ShapeKind kind) {
  const Shape shape(kind, static_cast<float>(state.range(0)));
  const bool strokes = kind == Stroked || kind == StrokedCurve;
  Ours ours;
  Cairo cairo;
  ours.stroke.SetLineWidth(3);
  cairo_set_line_width(cairo.cr, 3);
  double us = 0, peer = 0;
  // Runs once, as SHAPE sets one iteration, because Time does its own repeating. The figures to
  // read are the counters, not the benchmark's own time, which spans both libraries.
  for (auto _ : state) {
    us = Time(ours, shape, strokes);
    peer = Time(cairo, shape, strokes);
  }
  state.counters["us"] = us;
  state.counters["cairo_us"] = peer;
  state.counters["ratio"] = peer / us;
}
#define SHAPE(kind) BENCHMARK_CAPTURE(Draw, kind, kind)->Arg(8)->Arg(64)->Arg(256)->Iterations(1)
SHAPE(Aligned);
SHAPE(Rotated);
SHAPE(Triangle);
SHAPE(Polygon10);
SHAPE(Polygon40);
SHAPE(Circle);
SHAPE(Stroked);
SHAPE(StrokedCurve);

// Strokes of many lines side by side, 2000 pixels long: the time for a line should stay the same.
void Hatch(benchmark::State& state) {
  Ours ours;
  ours.stroke.SetLineWidth(1);
  const auto lines = static_cast<int>(state.range(0));
  const Rect16 clip{0, 0, 8000, 2000};
  double best = 1e9;
  for (auto _ : state) {
    ours.path.NewPath();
    for (int i = 0; i < lines; ++i) {
      ours.path.MoveTo(static_cast<float>(3 * i), 0);
      ours.path.LineTo(static_cast<float>(3 * i + 40), 2000);
    }
    // The clock starts after the path is built, so the counter covers stroking only, whereas the
    // benchmark's own time includes both.
    const auto start = std::chrono::steady_clock::now();
    ours.stroke.StrokeToRun(ours.run, ours.path, clip, ours.scratch, {.antiAlias = true});
    const std::chrono::duration<double, std::micro> time = std::chrono::steady_clock::now() - start;
    best = std::min(best, time.count() / lines);
  }
  state.counters["us_per_line"] = best;
}
BENCHMARK(Hatch)->Arg(150)->Arg(600)->Arg(2400)->Iterations(5)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace olm

BENCHMARK_MAIN();
