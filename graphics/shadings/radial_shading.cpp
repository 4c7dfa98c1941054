// The circles of a radial shading have centre c0 + s (c1 - c0) and radius r0 + s (r1 - r0). With
// one centre, s follows from a point's distance. Otherwise it is the larger root of a quadratic
// equation for which the radius isn't negative and the shading extends that far. Circles that touch
// from inside all meet in one point, and the equation is linear: the larger root has gone to
// infinity.

#include <cmath>

#include "raster_gradient.h"

namespace olm {
namespace {

constexpr double kTiny = 0.0001;

// The pixels of a row in the shading's space, relative to the centre of the first circle, or the second.
struct CenteredRow {
  CenteredRow(const RadialShadingCoords& circles, bool isSecond, const FloatMatrix& matrix)
      : fromDevice(matrix),
        centerX(isSecond ? circles.x1 : circles.x0),
        centerY(isSecond ? circles.y1 : circles.y0) {}

  void Start(int x, int y) {
    const FunctionRow points(x, y, fromDevice);
    startX = points.startX - centerX;
    startY = points.startY - centerY;
  }
  double X(int i) const { return startX + i * double{fromDevice.a}; }
  double Y(int i) const { return startY + i * double{fromDevice.b}; }

  FloatMatrix fromDevice;
  double centerX, centerY;
  double startX = 0, startY = 0;
};

// How long a pixel is in the shading's space.
double PixelIn(const FloatMatrix& fromDevice) { return std::hypot(fromDevice.a, fromDevice.b); }

template <typename Formula>
class RasterRadialPaintServer final : public RasterGradientPaintServer {
 public:
  explicit RasterRadialPaintServer(ShadingRadialPaintServer& paint)
      : RasterGradientPaintServer(paint, paint.Coords().t0, paint.Coords().t1), shading_(paint) {}

 private:
  void SetUpPainting(const Rect16&, const FloatMatrix&, const FloatMatrix& fromDevice) override {
    formula_.emplace(shading_, fromDevice, LastIndex());
    const double step = formula_->scale * PixelIn(fromDevice);
    SetRange(std::abs(step), kInsideX * step);
  }
  void FindEntries(const EntryArea& area) const override { FindBy(*formula_, area); }

  ExtendMode FormulaMode() const override {
    return Formula::kAppliesEnds ? std::max(paint_.GetExtendMode(), ExtendMode::Both)
                                 : paint_.GetExtendMode();
  }
  bool MayBeOutside() const override {
    return Formula::kAppliesEnds || RasterGradientPaintServer::MayBeOutside();
  }

  const ShadingRadialPaintServer& shading_;
  std::optional<Formula> formula_;
};

// ---- One centre ----

struct DistanceFormula {
  static constexpr bool kAppliesEnds = false;

  DistanceFormula(const ShadingRadialPaintServer& paint, const FloatMatrix& fromDevice,
                  double lastIndex)
      : points(paint.Coords(), false, fromDevice) {
    // The inner circle gives way by a pixel, so that rings that meet leave no gap.
    double r0 = paint.Coords().r0, r1 = paint.Coords().r1;
    (r0 <= r1 ? r0 : r1) -= PixelIn(fromDevice);
    r0 = std::max(r0, 0.0);
    r1 = std::max(r1, 0.0);
    if (!(std::abs(r1 - r0) >= kTiny)) return;
    base = r0 - kInsideX * PixelIn(fromDevice);
    scale = lastIndex / (r1 - r0);
  }

  void StartRow(int x, int y) { points.Start(x, y); }
  double At(int i) const {
    const double x = points.X(i), y = points.Y(i);
    return (std::sqrt(x * x + y * y) - base) * scale;
  }

  CenteredRow points;
  double base = 0, scale = 0;
};

// ---- Two centres ----

// A point p lies on the circle s when a s^2 - 2 b s + c = 0, with b = p . centers + radius growth
// and c = p . p - radius^2, all measured from the first circle. If that is so far away that the
// point's place would lose its precision, they are measured from the second, and s is less by 1.
struct Cone {
  double centersX, centersY;  // from the first to the second
  double radius, growth;
  double a;
  double least, most;  // of s
  bool fillsPlane;     // a circle is a point inside the other: every point has a root
  bool isFromSecond;
};

Cone ConeOf(const ShadingRadialPaintServer& paint) {
  const RadialShadingCoords& circles = paint.Coords();
  const ExtendMode mode = paint.GetExtendMode();
  constexpr double kEndless = 0x1p31, kNudge = 0.005, kFar = 0x1p24;
  double r0 = std::max(circles.r0, 0.0f), r1 = std::max(circles.r1, 0.0f);
  const double dx = double{circles.x1} - circles.x0, dy = double{circles.y1} - circles.y0;
  const bool hasPoint = r0 == 0 || r1 == 0;
  const double distance = std::hypot(dx, dy);
  // Tolerances shrink with circles smaller than a unit, which the matrix may well enlarge.
  const double unit = std::min(std::max({r0, r1, distance}), 1.0);
  // The focus of a gradient is moved inside the other circle, so that the shading fills the plane.
  if (paint.Gradient() && hasPoint) {
    if (std::abs(distance - r0) < kTiny * unit)
      r0 += kNudge * unit;
    else if (std::abs(distance - r1) < kTiny * unit)
      r1 += kNudge * unit;
  }

  Cone cone{dx, dy, r0, r1 - r0, 0, -kEndless, kEndless, false, false};
  cone.a = dx * dx + dy * dy - cone.growth * cone.growth;
  // Circles that touch needn't do so exactly in single precision. Nearly equal circles don't touch.
  const double largest =
      std::max({std::abs(double{circles.x0}), std::abs(double{circles.y0}),
                std::abs(double{circles.x1}), std::abs(double{circles.y1}), r0, r1});
  const double least = std::max(kTiny * unit * unit, largest * distance * 0x1p-21);
  if (std::abs(cone.a) < std::min(least, distance * distance / 100)) cone.a = 0;
  cone.fillsPlane = cone.a < 0 && hasPoint;
  if (cone.growth < 0) cone.most = -r0 / cone.growth + kTiny;
  if (cone.growth > 0) cone.least = -r0 / cone.growth - kTiny;
  if (mode == ExtendMode::None || mode == ExtendMode::Before) cone.most = 1 + kTiny;
  if (mode == ExtendMode::None || mode == ExtendMode::After) cone.least = -kTiny;
  const auto reach = [](double x, double y) { return std::max(std::abs(x), std::abs(y)); };
  const double first = reach(circles.x0, circles.y0);
  cone.isFromSecond = cone.a != 0 && first > kFar && first > reach(circles.x1, circles.y1);
  if (cone.isFromSecond) cone.radius = r1;
  return cone;
}

// The formula for two centres, which applies the shading's ends itself.
struct ConeFormula {
  static constexpr bool kAppliesEnds = true;

  ConeFormula(const ShadingRadialPaintServer& paint, const FloatMatrix& fromDevice,
              double lastIndex)
      : cone(ConeOf(paint)),
        points(paint.Coords(), cone.isFromSecond, fromDevice),
        scale(lastIndex),
        perA(1 / cone.a),
        start(cone.isFromSecond ? 1 : 0),
        floor(cone.fillsPlane ? 0 : -1),
        belowStart(cone.fillsPlane ? 0 : kOutside),
        beyondEnd(cone.fillsPlane ? 1 : kOutside) {
    // Circles a little wider have the corners inside through which they or their common tangents pass,
    // however those are rounded.
    cone.radius += kInsideX * PixelIn(fromDevice);
  }

  void StartRow(int x, int y) { points.Start(x, y); }
  double At(int i) const {
    const double x = points.X(i), y = points.Y(i);
    const double b = x * cone.centersX + y * cone.centersY + cone.radius * cone.growth;
    const double discriminant = b * b - cone.a * (x * x + y * y - cone.radius * cone.radius);
    // The root of a negative number is NaN, and so is everything computed from it.
    const double spread = std::sqrt(discriminant > floor ? discriminant : floor) * std::abs(perA);
    const double middle = b * perA + start, larger = middle + spread, smaller = middle - spread;
    double s = larger <= 0 ? belowStart : smaller >= 1 ? beyondEnd : kOutside;
    s = (smaller >= cone.least) & (smaller <= cone.most) ? smaller : s;
    s = (larger >= cone.least) & (larger <= cone.most) ? larger : s;
    return s * scale;
  }

  Cone cone;
  CenteredRow points;
  double scale, perA, start, floor, belowStart, beyondEnd;
};

// The formula for two centres when a = 0.
struct LinearConeFormula {
  static constexpr bool kAppliesEnds = true;

  LinearConeFormula(const ShadingRadialPaintServer& paint, const FloatMatrix& fromDevice,
                    double lastIndex)
      : cone(ConeOf(paint)), points(paint.Coords(), false, fromDevice), scale(lastIndex) {}

  void StartRow(int x, int y) { points.Start(x, y); }
  double At(int i) const {
    const double x = points.X(i), y = points.Y(i);
    const double b = x * cone.centersX + y * cone.centersY + cone.radius * cone.growth;
    const double s = (x * x + y * y - cone.radius * cone.radius) / (2 * b);
    return ((s >= cone.least) & (s <= cone.most) ? s : kOutside) * scale;
  }

  Cone cone;
  CenteredRow points;
  double scale;
};

RectF BoxOf(float x, float y, float radius) {
  return {x - radius, y - radius, x + radius, y + radius};
}

}  // namespace

ShadingRadialPaintServer::ShadingRadialPaintServer(ShadingParameters parameters,
                                                   const RadialShadingCoords& coords,
                                                   Ref<OLMGradient> gradient)
    : GradientPaintServer(PaintKind::RadialShading, ShadingType::Radial, std::move(parameters),
                          std::move(gradient), coords.extendBefore, coords.extendAfter),
      coords_(coords) {
  coords_.extendBefore = coords.extendBefore != 0;
  coords_.extendAfter = coords.extendAfter != 0;

  // Beyond the larger circle the shading grows without end. Beyond the smaller one it stays within
  // the box of the larger, if that circle does.
  const bool shrinks = coords.r0 > coords.r1;
  const RectF first = BoxOf(coords.x0, coords.y0, coords.r0);
  const RectF second = BoxOf(coords.x1, coords.y1, coords.r1);
  const RectF both{std::min(first.left, second.left), std::min(first.top, second.top),
                   std::max(first.right, second.right), std::max(first.bottom, second.bottom)};
  if (shrinks ? ReachesBefore() : ReachesAfter()) return;
  if ((shrinks ? ReachesAfter() : ReachesBefore()) && both != (shrinks ? first : second)) return;
  LimitTo(both);
}

Ref<PaintServer> ShadingRadialPaintServer::ConvertToColorSpace(const Ref<ColorSpace>& target,
                                                               ConstBlender& blender) {
  std::optional<ShadingParameters> parameters = ConvertedParameters(target, blender);
  return parameters ? New<ShadingRadialPaintServer>(std::move(*parameters), coords_) : nullptr;
}

Ref<RasterPaintServer> ShadingRadialPaintServer::MakeRasterServer() {
  // Between circles that are the same there is nothing: by the linear formula no point has a colour.
  const bool areSameSize = std::max(coords_.r0, 0.0f) == std::max(coords_.r1, 0.0f);
  if (coords_.x0 == coords_.x1 && coords_.y0 == coords_.y1 && !areSameSize)
    return New<RasterRadialPaintServer<DistanceFormula>>(*this);
  if (ConeOf(*this).a == 0) return New<RasterRadialPaintServer<LinearConeFormula>>(*this);
  return New<RasterRadialPaintServer<ConeFormula>>(*this);
}

}  // namespace olm
