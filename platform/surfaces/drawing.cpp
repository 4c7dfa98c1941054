// Pixels on their way to and from a context. Everything goes by colours, so any depth meets any;
// rows that are stored alike are copied.

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>

#include "color_rows.h"
#include "objects.h"

using namespace surfaces;

namespace {

// Which pixels of the source fall on each of the target's, along one axis.
class Stretch {
 public:
  // The end is one past the last pixel, and a span holds at least one.
  struct Span {
    int first, end;
  };

  // Ends in reverse order mirror the picture. Merging applies only where the source is larger than
  // the target on this axis, so one axis can merge while the other repeats pixels.
  Stretch(int from, int to, int sourceSize, bool merges)
      : start_(std::min(from, to)),
        size_(std::abs(to - from)),
        sourceSize_(sourceSize),
        mirrored_(to < from),
        merges_(merges && sourceSize > size_) {}

  int Start() const { return start_; }
  int End() const { return start_ + size_; }

  // Merging shares out the source without gaps: 10 pixels on 4 give 0 to 2, 2 to 5, 5 to 7 and 7
  // to 10, ends excluded. Otherwise the pixel under the centre is taken: 2 on 4 give 0, 0, 1, 1.
  // The position must lie from Start() up to but not including End(), which also keeps a size of 0
  // from being a divisor.
  Span SourceOf(int position) const {
    const int64_t i = mirrored_ ? End() - 1 - position : position - start_;
    if (merges_) return {int(i * sourceSize_ / size_), int((i + 1) * sourceSize_ / size_)};
    const int centre = int((2 * i + 1) * sourceSize_ / (2 * int64_t{size_}));
    return {centre, centre + 1};
  }

 private:
  // The order matters: merges_ is initialised from size_, which must be set before it.
  int start_, size_, sourceSize_;
  bool mirrored_, merges_;
};

SurfaceColor Merge(const ColorRows& source, Stretch::Span columns, Stretch::Span rows,
                   int32_t mode) {
  // With AND, which starts from white, black wins; with OR, which starts from 0, white does. A
  // span of one pixel comes out unchanged either way, so stretching without merging can use this
  // too.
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
    // White in the source keeps the old colour and black takes the brush; other colours choose bit
    // by bit.
    case SurfaceBrushWhereBlack:
      return (source & old) | (~source & brush);
  }
  return source;
}

// Has to be asked before Operate, which treats an unknown operation as a copy.
bool IsOperation(int32_t operation) {
  return operation == SurfaceCopy || operation == SurfaceAnd || operation == SurfacePaint ||
         operation == SurfaceInvert || operation == SurfaceBrushWhereBlack;
}

// Between pixels that are stored alike. The spare bytes of the target stay.
void CopySpan(const SurfacePixels& to, SurfacePoint toAt, const SurfacePixels& from,
              SurfacePoint fromAt, int count) {
  uint8_t* target = AddressOf(to, toAt.x, toAt.y);
  const uint8_t* source = AddressOf(from, fromAt.x, fromAt.y);
  // Whole bytes are enough here, because AreStoredAlike accepts no depth below 8.
  if (to.depth < 32) {
    std::memmove(target, source, size_t(count) * BitsPerPixel(to.depth) / 8);
    return;
  }
  for (int i = 0; i < count; ++i, target += 4, source += 4) {
    uint32_t pixel, color;
    std::memcpy(&pixel, target, 4);
    std::memcpy(&color, source, 4);
    pixel = (pixel & ~kWhite) | (color & kWhite);
    std::memcpy(target, &pixel, 4);
  }
}

// A span from pixels of 24 or 32 bits to pixels of more than 8.
void StretchTrueColor(const SurfacePixels& to, SurfacePoint at, const SurfacePixels& from, int row,
                      std::span<const Stretch::Span> columns) {
  const size_t fromBytes = from.depth / 8, toBytes = BitsPerPixel(to.depth) / 8;
  const uint8_t* source = AddressOf(from, 0, row);
  uint8_t* target = AddressOf(to, at.x, at.y);
  for (const Stretch::Span& column : columns) {
    // Only the first pixel of a span is read, so this suits stretching without merging.
    const uint8_t* pixel = source + column.first * fromBytes;
    if (toBytes == 2) {
      const uint16_t value = ToFiveBitsEach(pixel[0] | pixel[1] << 8 | pixel[2] << 16);
      std::memcpy(target, &value, sizeof value);
    } else {
      std::memmove(target, pixel, 3);
    }
    target += toBytes;
  }
}

// A copy of pixels that are the target's own, as of a window that scrolls; else nothing.
std::vector<uint8_t> CopyOfShared(const SurfacePixels& drawn, const SurfacePixels& target) {
  // The last row counts without its padding. The copy keeps the distance between rows, so a record
  // needs only a new base to use it.
  const size_t lastRow = (size_t(drawn.width) * BitsPerPixel(drawn.depth) + 7) / 8;
  const uint8_t* end = AddressOf(drawn, 0, drawn.height - 1) + lastRow;
  const bool isShared = drawn.base < AddressOf(target, 0, target.height) && end > target.base;
  return isShared ? std::vector<uint8_t>(const_cast<const uint8_t*>(drawn.base), end)
                  : std::vector<uint8_t>();
}

SurfaceRect AreaOf(const SurfaceContext& context, SurfacePoint at, const SurfacePixels& pixels) {
  const auto [x, y] = context.ToTarget(at);
  // The sum is made in 64 bits because a start near the upper limit plus a size would overflow;
  // the end is then cut to INT32_MAX.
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
    const SurfacePixels& whole = context->Target().pixels;
    SurfacePixels from = *pixels;
    // Without the copy, rows already drawn could be read again as source for later ones. It must
    // live until the visit is over, as from.base points into it.
    std::vector<uint8_t> copy = CopyOfShared(from, whole);
    if (!copy.empty()) from.base = copy.data();
    // The corners are converted separately and not sorted, since their order tells Stretch whether
    // to mirror.
    const SurfacePoint start = context->ToTarget({to->left, to->top});
    const SurfacePoint end = context->ToTarget({to->right, to->bottom});
    const bool merges = stretchMode == SurfaceBlackOnWhite || stretchMode == SurfaceWhiteOnBlack;
    const Stretch across(start.x, end.x, from.width, merges);
    const Stretch down(start.y, end.y, from.height, merges);
    const SurfaceRect area =
        Intersect({across.Start(), down.Start(), across.End(), down.End()}, context->Visible());

    // Computed for the visible area only, so entry 0 belongs to area.left or area.top and not to
    // the start of the stretch.
    std::vector<Stretch::Span> columns, rows;
    for (int x = area.left; x < area.right; ++x) columns.push_back(across.SourceOf(x));
    for (int y = area.top; y < area.bottom; ++y) rows.push_back(down.SourceOf(y));
    const ColorRows source(from);
    ColorRows target(whole);
    const bool isCopy = operation == SurfaceCopy && !merges;
    // An equal, positive width means that the source columns follow each other in order. The
    // height may still be stretched or mirrored, because each row picks its own source row.
    const bool copiesSpans = isCopy && end.x - start.x == from.width && AreStoredAlike(whole, from);
    VisitVisibleSpans(*context, area, [&](int y, int left, int right) {
      const Stretch::Span row = rows[y - area.top];
      const Stretch::Span* column = &columns[left - area.left];
      if (copiesSpans)
        return CopySpan(whole, {left, y}, from, {column->first, row.first}, right - left);
      if (isCopy && from.depth >= 24 && whole.depth > 8)
        return StretchTrueColor(whole, {left, y}, from, row.first, {column, size_t(right - left)});
      for (int x = left; x < right; ++x, ++column) {
        const SurfaceColor old = target.Get(x, y);
        const SurfaceColor color =
            Operate(operation, Merge(source, *column, row, stretchMode), old, context->state.brush);
        // Skipping equal colours saves the search for a palette index and keeps the old index
        // where the palette has that colour twice.
        if (color != old) target.Set(x, y, color);
      }
    });
    return 1;
  });
}

int32_t SurfaceReadPixels(SurfaceContext* context, SurfacePoint at, const SurfacePixels* pixels) {
  return WithContext(context, [&] {
    if (!IsValid(pixels)) return 0;
    const SurfacePixels& whole = context->Target().pixels;
    const SurfaceRect area = AreaOf(*context, at, *pixels);
    const SurfaceRect inside = Intersect(area, {0, 0, whole.width, whole.height});
    const ColorRows target(whole);
    ColorRows copy(*pixels);
    // Where the area juts out beyond the target there is nothing to read, so the whole record is
    // blackened first and the part inside is written over it. With a palette, black is the entry
    // nearest to it.
    if (inside.right - inside.left < pixels->width || inside.bottom - inside.top < pixels->height) {
      const std::vector<uint32_t> black(pixels->width, copy.ValueOf(0));
      for (int y = 0; y < pixels->height; ++y) copy.SetValues(0, y, black);
    }
    const bool areAlike = AreStoredAlike(whole, *pixels);
    ValueMap map(target, whole.depth, copy);
    std::vector<uint32_t> values(inside.right - inside.left);
    for (int y = inside.top; y < inside.bottom; ++y) {
      if (areAlike) {
        CopySpan(*pixels, {inside.left - area.left, y - area.top}, whole, {inside.left, y},
                 inside.right - inside.left);
        continue;
      }
      target.GetValues(inside.left, y, values);
      map.Apply(values);
      copy.SetValues(inside.left - area.left, y - area.top, values);
    }
    return 1;
  });
}

int32_t SurfaceWriteBackPixels(SurfaceContext* context, SurfacePoint at,
                               const SurfacePixels* pixels) {
  return WithContext(context, [&] {
    if (!IsValid(pixels)) return 0;
    const SurfaceRect area = AreaOf(*context, at, *pixels);
    const SurfacePixels& whole = context->Target().pixels;
    ColorRows target(whole), copy(*pixels);
    const bool areAlike = AreStoredAlike(whole, *pixels);
    // Converts in the same direction as SurfaceReadPixels, so that the target's pixels can be
    // compared with the caller's in the caller's format.
    ValueMap map(target, whole.depth, copy);
    std::vector<uint32_t> before, now;
    VisitVisibleSpans(*context, area, [&](int y, int left, int right) {
      if (areAlike)
        return CopySpan(whole, {left, y}, *pixels, {left - area.left, y - area.top}, right - left);
      before.resize(right - left);
      now.resize(right - left);
      target.GetValues(left, y, before);
      map.Apply(before);
      copy.GetValues(left - area.left, y - area.top, now);
      // Pixels equal to a fresh reading are left alone, since writing them would lose colour. A
      // 32-bit 0x123456 reads as 0x08CA in 16 bits, and that widens to 0x103152.
      for (int x = left; x < right; ++x)
        if (const uint32_t value = now[x - left]; value != before[x - left])
          target.Set(x, y, copy.ColorOf(value));
    });
    return 1;
  });
}

int32_t SurfaceWritePaintedPixels(SurfaceContext* context, SurfacePoint at,
                                  const SurfacePixels* pixels, uint8_t unpainted) {
  return WithContext(context, [&] {
    if (!IsValid(pixels) || pixels->depth != 8) return 0;
    const SurfaceRect area = AreaOf(*context, at, *pixels);
    ColorRows target(context->Target().pixels);
    const ColorRows source(*pixels);
    ValueMap map(source, pixels->depth, target);
    // The product repeats the byte eight times: 0x2A becomes 0x2A2A2A2A2A2A2A2A.
    const uint64_t eightUnpainted = unpainted * 0x0101010101010101u;
    VisitVisibleSpans(*context, area, [&](int y, int left, int right) {
      // Moved back by area.left, so that the target's x is also the index into this row.
      const uint8_t* const row = AddressOf(*pixels, 0, y - area.top) - area.left;
      for (int x = left; x < right;) {
        uint64_t eight;
        // The length is tested first, so that the eight bytes read stay within the span; memcpy is
        // used because they can begin at any address. If one of them is painted, only the pixel at
        // x is dealt with and the next eight are tried from x + 1.
        if (right - x >= 8 && (std::memcpy(&eight, row + x, 8), eight == eightUnpainted)) {
          x += 8;
          continue;
        }
        if (row[x] != unpainted) target.SetValue(x, y, map.Of(row[x]));
        ++x;
      }
    });
    return 1;
  });
}
