// A piece of a patch is halved across u until its curves along u are flat, then across v likewise,
// and ends as two triangles. A border curve that is flat is made straight, so that pieces on its
// two sides meet however far each of them is cut.

#include "patch_subdivider.h"

#include <algorithm>
#include <cmath>

namespace olm {
namespace {

// In device pixels.
constexpr float kChordDistance = 1;
constexpr float kSecondDifference = 20;  // how unevenly a flat curve may run along its chord
constexpr float kConcavity = 4;
constexpr float kDeviceSpace = 65536;  // its width and height

constexpr float kUnevenness = 1;  // how far off u and v may lie in the middle of a piece
constexpr int kMostForTwist = 5;  // halvings each way
constexpr int kDeepest = 20;

using Curve = std::array<FloatPoint, 4>;

FloatPoint operator-(FloatPoint a, FloatPoint b) { return {a.x - b.x, a.y - b.y}; }
float Cross(FloatPoint a, FloatPoint b) { return a.x * b.y - a.y * b.x; }
FloatPoint Between(FloatPoint a, FloatPoint b, float t = 0.5f) {
  return {a.x + t * (b.x - a.x), a.y + t * (b.y - a.y)};
}

bool IsFlat(const Curve& curve) {
  const FloatPoint chord = curve[3] - curve[0];
  const float extent = std::max(std::abs(chord.x), std::abs(chord.y));
  const FloatPoint middle = Between(curve[0], curve[3]);
  for (size_t i = 1; i <= 2; ++i) {
    const FloatPoint offset = curve[i] - middle;
    const FloatPoint second = (curve[i + 1] - curve[i]) - (curve[i] - curve[i - 1]);
    if (std::abs(offset.x) > std::abs(chord.x) / 2 + kChordDistance ||
        std::abs(offset.y) > std::abs(chord.y) / 2 + kChordDistance ||
        std::abs(Cross(chord, offset)) > kChordDistance * extent ||
        std::abs(std::abs(chord.x) == extent ? second.x : second.y) >= kSecondDifference)
      return false;
  }
  return true;
}

// Moves the inner points to the nearest points of the chord.
void Straighten(Curve& curve) {
  const FloatPoint chord = curve[3] - curve[0];
  const float squared = chord.x * chord.x + chord.y * chord.y;
  for (size_t i = 1; i <= 2; ++i) {
    const FloatPoint offset = curve[i] - curve[0];
    const float along = squared > 0 ? (offset.x * chord.x + offset.y * chord.y) / squared : 0;
    curve[i] = Between(curve[0], curve[3], along);
  }
}

std::array<Curve, 2> Halve(const Curve& curve) {
  const FloatPoint a = Between(curve[0], curve[1]), b = Between(curve[1], curve[2]),
                   c = Between(curve[2], curve[3]);
  const FloatPoint ab = Between(a, b), bc = Between(b, c), middle = Between(ab, bc);
  return {{{curve[0], a, ab, middle}, {middle, bc, c, curve[3]}}};
}

enum Direction { kAlongU, kAlongV };

struct Piece {
  FloatPoint points[4][4];                 // [u][v]
  float from[2] = {0, 0}, to[2] = {1, 1};  // u and v within the patch

  FloatPoint& At(Direction direction, size_t curve, size_t i) {
    return direction == kAlongU ? points[i][curve] : points[curve][i];
  }
  Curve GetCurve(Direction d, size_t curve) {
    return {At(d, curve, 0), At(d, curve, 1), At(d, curve, 2), At(d, curve, 3)};
  }
  void SetCurve(Direction direction, size_t curve, const Curve& value) {
    for (size_t i = 0; i < 4; ++i) At(direction, curve, i) = value[i];
  }
  std::array<FloatPoint, 4> Corners() const {
    return {points[0][0], points[0][3], points[3][3], points[3][0]};
  }
  RectF Bounds() const {
    RectF box{points[0][0].x, points[0][0].y, points[0][0].x, points[0][0].y};
    for (const auto& curve : points)
      for (const FloatPoint point : curve)
        box = {std::min(box.left, point.x), std::min(box.top, point.y),
               std::max(box.right, point.x), std::max(box.bottom, point.y)};
    return box;
  }
  float Size() const {
    const RectF box = Bounds();
    return std::max(box.right - box.left, box.bottom - box.top);
  }

  // Whether all four curves are flat. Border curves that are get straight.
  bool Flatten(Direction direction) {
    bool allFlat = true;
    for (const size_t border : {0, 3}) {
      Curve curve = GetCurve(direction, border);
      if (IsFlat(curve)) {
        Straighten(curve);
        SetCurve(direction, border, curve);
      } else {
        allFlat = false;
      }
    }
    return allFlat && IsFlat(GetCurve(direction, 1)) && IsFlat(GetCurve(direction, 2));
  }

  // Whether no corner lies far on the wrong side of the line between its neighbours.
  bool IsNearlyConvex() const {
    const std::array<FloatPoint, 4> corners = Corners();
    bool left = false, right = false;
    for (size_t i = 0; i < 4; ++i) {
      const FloatPoint diagonal = corners[(i + 2) % 4] - corners[i];
      const float side = Cross(diagonal, corners[(i + 1) % 4] - corners[i]);
      const float limit = kConcavity * std::max(std::abs(diagonal.x), std::abs(diagonal.y));
      left |= side > limit;
      right |= side < -limit;
    }
    return !(left && right);
  }
};

class PatchSubdivider {
 public:
  explicit PatchSubdivider(const Rect16& area) : area_(area) { triangles_.values = kPatchValues; }

  void Add(std::span<const FloatPoint> points, size_t number) {
    constexpr size_t kStoredAt[4][4] = {
        {0, 1, 2, 3}, {11, 12, 13, 4}, {10, 15, 14, 5}, {9, 8, 7, 6}};
    // Products of coordinates must not overflow.
    const auto isNear = [](FloatPoint p) { return std::abs(p.x) < 1e15f && std::abs(p.y) < 1e15f; };
    if (!std::ranges::all_of(points, isNear)) return;
    Piece piece;
    for (size_t u = 0; u < 4; ++u)
      for (size_t v = 0; v < 4; ++v) piece.points[u][v] = points[kStoredAt[u][v]];
    number_ = static_cast<float>(number);

    // Two triangles miss a quarter of how a piece differs from a parallelogram, and each halving both ways
    // leaves a quarter of that.
    const std::array<FloatPoint, 4> corners = piece.Corners();
    const FloatPoint twist = (corners[0] - corners[1]) - (corners[3] - corners[2]);
    leastDepth_ = 0;
    for (float missed = std::max(std::abs(twist.x), std::abs(twist.y)) / 4;
         missed > kUnevenness && leastDepth_ < kMostForTwist; missed /= 4)
      ++leastDepth_;
    Subdivide(piece, 0);
  }

  Mesh Finish() { return std::move(triangles_); }

 private:
  bool TouchesArea(const Piece& piece) const {
    const RectF box = piece.Bounds();
    // Making a curve straight moves it by up to a pixel.
    return box.right >= area_.left - kChordDistance && box.left <= area_.right + kChordDistance &&
           box.bottom >= area_.top - kChordDistance && box.top <= area_.bottom + kChordDistance;
  }

  void Subdivide(Piece& piece, int depth) {
    if (!TouchesArea(piece)) return;
    if (depth >= kDeepest) return Write(piece);
    const bool flatAlongU = piece.Flatten(kAlongU), flatAlongV = piece.Flatten(kAlongV);
    // Long strips of a huge patch would all reach the area: it is cut both ways in turn.
    if (!flatAlongU && depth % 2 && piece.Size() > kDeviceSpace)
      return Split(piece, kAlongV, depth);
    if (!flatAlongU || depth < leastDepth_) return Split(piece, kAlongU, depth);
    if (flatAlongV && depth >= 2 * leastDepth_ && piece.IsNearlyConvex()) return Write(piece);
    Split(piece, kAlongV, depth);
  }

  void Split(Piece& piece, Direction direction, int depth) {
    Piece second = piece;
    for (size_t curve = 0; curve < 4; ++curve) {
      const std::array<Curve, 2> halves = Halve(piece.GetCurve(direction, curve));
      piece.SetCurve(direction, curve, halves[0]);
      second.SetCurve(direction, curve, halves[1]);
    }
    piece.to[direction] = second.from[direction] =
        (piece.from[direction] + piece.to[direction]) / 2;
    Subdivide(piece, depth + 1);
    Subdivide(second, depth + 1);
  }

  void Write(const Piece& piece) {
    const auto first = static_cast<uint32_t>(triangles_.points.size());
    const std::array<FloatPoint, 4> corners = piece.Corners();
    for (size_t corner = 0; corner < 4; ++corner) {
      const float u = corner < 2 ? piece.from[kAlongU] : piece.to[kAlongU];
      const float v = corner == 0 || corner == 3 ? piece.from[kAlongV] : piece.to[kAlongV];
      triangles_.points.push_back(corners[corner]);
      triangles_.colors.insert(triangles_.colors.end(), {u, v, number_ + v, number_});
    }
    triangles_.triangles.push_back({first, first + 1, first + 2});
    triangles_.triangles.push_back({first, first + 2, first + 3});
  }

  Rect16 area_;
  Mesh triangles_;

  // These belong to the present patch.
  float number_ = 0;
  int leastDepth_ = 0;
};

}  // namespace

Mesh SubdividePatches(const Mesh& patches, const Rect16& area) {
  PatchSubdivider subdivider(area);
  for (size_t i = 0; i < patches.points.size() / Mesh::kPatchPoints; ++i)
    subdivider.Add(std::span(patches.points).subspan(i * Mesh::kPatchPoints, Mesh::kPatchPoints),
                   i);
  return subdivider.Finish();
}

}  // namespace olm
