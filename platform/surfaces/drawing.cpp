// Pixels on their way to and from a context. Everything goes by colours, so any depth meets any.

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "color_rows.h"
#include "objects.h"

using namespace surfaces;

namespace {

// Which pixels of the source fall on each of the target's, along one axis.
class Stretch {
 public:
  struct Span {
    int first, end;
  };

  Stretch(int from, int to, int sourceSize, bool merges)
      : start_(std::min(from, to)),
        size_(std::abs(to - from)),
        sourceSize_(sourceSize),
        mirrored_(to < from),
        merges_(merges && sourceSize > size_) {}

  int Start() const { return start_; }
  int End() const { return start_ + size_; }

  Span SourceOf(int position) const {
    const int64_t i = mirrored_ ? End() - 1 - position : position - start_;
    if (merges_) return {int(i * sourceSize_ / size_), int((i + 1) * sourceSize_ / size_)};
    const int centre = int((2 * i + 1) * sourceSize_ / (2 * int64_t{size_}));
    return {centre, centre + 1};
  }

 private:
  int start_, size_, sourceSize_;
  bool mirrored_, merges_;
};

SurfaceColor Merge(const ColorRows& source, Stretch::Span columns, Stretch::Span rows,
                   int32_t mode) {
  SurfaceColor color = mode == SurfaceBlackOnWhite ? kWhite : 0;
  for (int y = rows.first; y < rows.end; ++y)
    for (int x = columns.first; x < columns.end; ++x)
      color = mode == SurfaceBlackOnWhite ? color & source.Get(x, y) : color | source.Get(x, y);
  return color;
}

SurfaceColor Operate(int32_t operation, SurfaceColor source, SurfaceColor old, SurfaceColor brush) {
  switch (operation) {
    case SurfaceAnd:
      return source & old;
    case SurfacePaint:
      return source | old;
    case SurfaceInvert:
      return source ^ old;
    case SurfaceBrushWhereBlack:
      return (source & old) | (~source & brush);
  }
  return source;
}

bool IsOperation(int32_t operation) {
  return operation == SurfaceCopy || operation == SurfaceAnd || operation == SurfacePaint ||
         operation == SurfaceInvert || operation == SurfaceBrushWhereBlack;
}

SurfaceRect AreaOf(const SurfaceContext& context, SurfacePoint at, const SurfacePixels& pixels) {
  const auto [x, y] = context.ToTarget(at);
  const auto end = [](int64_t start, int32_t size) {
    return static_cast<int32_t>(std::min<int64_t>(start + size, INT32_MAX));
  };
  return {x, y, end(x, pixels.width), end(y, pixels.height)};
}

}  // namespace

int32_t SurfaceStretchPixels(SurfaceContext* context, const SurfaceRect* to,
                             const SurfacePixels* pixels, int32_t operation, int32_t stretchMode) {
  return WithContext(context, [&] {
    if (!to || !IsValid(pixels) || !IsOperation(operation) || !context->device.takesPixels)
      return 0;
    const SurfacePoint start = context->ToTarget({to->left, to->top});
    const SurfacePoint end = context->ToTarget({to->right, to->bottom});
    const bool merges = stretchMode == SurfaceBlackOnWhite || stretchMode == SurfaceWhiteOnBlack;
    const Stretch across(start.x, end.x, pixels->width, merges);
    const Stretch down(start.y, end.y, pixels->height, merges);
    const SurfaceRect area =
        Intersect({across.Start(), down.Start(), across.End(), down.End()}, context->Visible());

    std::vector<Stretch::Span> columns, rows;
    for (int x = area.left; x < area.right; ++x) columns.push_back(across.SourceOf(x));
    for (int y = area.top; y < area.bottom; ++y) rows.push_back(down.SourceOf(y));
    const ColorRows source(*pixels);
    ColorRows target(context->Target().pixels);
    const SurfacePixels& whole = context->Target().pixels;
    if (operation == SurfaceCopy && !merges && pixels->depth >= 24 && whole.depth >= 24) {
      // Both have three bytes of colour in the same order.
      const size_t fromBytes = pixels->depth / 8, toBytes = whole.depth / 8;
      VisitVisible(*context, area, [&](int x, int y) {
        std::memmove(whole.base + y * whole.rowBytes + x * toBytes,
                     pixels->base + rows[y - area.top].first * pixels->rowBytes +
                         columns[x - area.left].first * fromBytes,
                     3);
      });
      return 1;
    }
    VisitVisible(*context, area, [&](int x, int y) {
      const SurfaceColor old = target.Get(x, y);
      const SurfaceColor color =
          Operate(operation, Merge(source, columns[x - area.left], rows[y - area.top], stretchMode),
                  old, context->state.brush);
      if (color != old) target.Set(x, y, color);
    });
    return 1;
  });
}

int32_t SurfaceReadPixels(SurfaceContext* context, SurfacePoint at, const SurfacePixels* pixels) {
  return WithContext(context, [&] {
    if (!IsValid(pixels)) return 0;
    const SurfacePoint corner = context->ToTarget(at);
    const SurfacePixels& whole = context->Target().pixels;
    const ColorRows target(whole);
    ColorRows copy(*pixels);
    for (int y = 0; y < pixels->height; ++y) {
      for (int x = 0; x < pixels->width; ++x) {
        const int64_t column = int64_t{corner.x} + x, row = int64_t{corner.y} + y;
        const bool inside = column >= 0 && column < whole.width && row >= 0 && row < whole.height;
        copy.Set(x, y, inside ? target.Get(int(column), int(row)) : 0);
      }
    }
    return 1;
  });
}

int32_t SurfaceWriteBackPixels(SurfaceContext* context, SurfacePoint at,
                               const SurfacePixels* pixels) {
  return WithContext(context, [&] {
    if (!IsValid(pixels)) return 0;
    const SurfaceRect area = AreaOf(*context, at, *pixels);
    ColorRows target(context->Target().pixels), copy(*pixels);
    VisitVisible(*context, area, [&](int x, int y) {
      const uint32_t value = copy.GetValue(x - area.left, y - area.top);
      if (value != copy.ValueOf(target.Get(x, y))) target.Set(x, y, copy.ColorOf(value));
    });
    return 1;
  });
}
