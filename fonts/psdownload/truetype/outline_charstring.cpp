/*
 * Turns a scaled outline into a Type 1 charstring. EncodeOutline rounds each point to whole units
 * with y up and hands it to a pen, which tracks the current point and writes relative steps.
 * Contours open lazily and are closed by the next move or by the final End, so End must come last.
 */
#include "outline_charstring.h"

#include <initializer_list>

namespace kerjet {
namespace {

struct Point {
  bool operator==(const Point&) const = default;

  int32_t x = 0, y = 0;
};

// Rounds 16.16 to the nearest integer, halves upwards: 1.5 gives 2 and -1.5 gives -1. The 64-bit
// sum can't overflow.
int32_t Rounded(Fixed value) { return static_cast<int32_t>((int64_t{value} + 0x8000) >> 16); }

Point PointOf(const OutlinePoint& point) { return {Rounded(point.x), -Rounded(point.y)}; }

// Takes absolute points, so that rounding errors don't add up, and picks the shortest operators.
class CharstringPen {
 public:
  // The zero side bearing puts the start at (0, 0), which matches the initial current_.
  CharstringPen(Bytes& out, int32_t advance) : out_(out) { Put(CharOp::Hsbw, {0, advance}); }

  void MoveTo(Point point) {
    Close();
    start_ = point;
  }

  void LineTo(Point point) {
    // Drops a line that rounding has reduced to nothing. Before the contour opens, current_ still
    // belongs to the previous one, so start_ is compared.
    if (point == (open_ ? current_ : start_)) return;
    Open();
    PutStep(point, CharOp::HLineTo, CharOp::VLineTo, CharOp::RLineTo);
  }

  void CurveTo(Point first, Point second, Point end) {
    Open();
    // Each StepTo moves current_, so these must run in this order.
    const Point a = StepTo(first), b = StepTo(second), c = StepTo(end);
    // Steps (10, 0), (10, 5), (0, 10) need only the four operands 10 10 5 10.
    if (a.y == 0 && c.x == 0) return Put(CharOp::HVCurveTo, {a.x, b.x, b.y, c.y});
    if (a.x == 0 && c.y == 0) return Put(CharOp::VHCurveTo, {a.y, b.x, b.y, c.x});
    Put(CharOp::RRCurveTo, {a.x, a.y, b.x, b.y, c.x, c.y});
  }

  void End() {
    Close();
    Put(CharOp::EndChar, {});
  }

 private:
  // The move waits for the first segment: a contour of one point is dropped.
  void Open() {
    if (!open_) PutStep(start_, CharOp::HMoveTo, CharOp::VMoveTo, CharOp::RMoveTo);
    open_ = true;
  }

  void Close() {
    if (!open_) return;
    // Returning to the start explicitly leaves current_ right for the next relative move.
    LineTo(start_);
    Put(CharOp::ClosePath, {});
    open_ = false;
  }

  Point StepTo(Point point) {
    const Point step = {point.x - current_.x, point.y - current_.y};
    current_ = point;
    return step;
  }

  void PutStep(Point point, CharOp horizontal, CharOp vertical, CharOp general) {
    const Point step = StepTo(point);
    if (step.y == 0) return Put(horizontal, {step.x});
    if (step.x == 0) return Put(vertical, {step.y});
    Put(general, {step.x, step.y});
  }

  void Put(CharOp op, std::initializer_list<int32_t> operands) {
    for (int32_t operand : operands) PutType1Int(out_, operand);
    PutOperator(out_, op);
  }

  Bytes& out_;
  Point current_, start_;
  bool open_ = false;
};

}  // namespace

void EncodeOutline(const GlyphOutline& outline, Fixed advance, Bytes& charstring) {
  using enum OutlinePoint::Kind;
  CharstringPen pen(charstring, Rounded(advance));
  for (size_t i = 0; i < outline.size(); ++i) {
    const Point point = PointOf(outline[i]);
    if (outline[i].kind == Move) {
      pen.MoveTo(point);
    } else if (outline[i].kind == Line) {
      // A curve uses three points; one cut short by the end of the outline is ignored.
      pen.LineTo(point);
    } else if (outline[i].kind == Curve && i + 2 < outline.size()) {
      pen.CurveTo(point, PointOf(outline[i + 1]), PointOf(outline[i + 2]));
      i += 2;
    }
  }
  pen.End();
}

}  // namespace kerjet
