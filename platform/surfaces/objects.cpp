// Bitmaps, the desktop, and the state of contexts. Drawing is in drawing.cpp.

#include "objects.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "color_rows.h"

using namespace surfaces;

namespace {

// Stands in for the device of each window context, and of a bitmap context that was made without
// one.
constexpr SurfaceDevice kDisplay = {SurfaceDisplay, 96, 96, 1};
constexpr int32_t kLargestSide = 32767;
// Depths up to this one have a palette; a desktop of exactly this depth can have its palette
// changed.
constexpr int32_t kPaletteDepth = 8;

// Coordinates are held where sums of a few of them can't overflow.
int32_t Limit(int32_t value) { return std::clamp(value, -(1 << 27), 1 << 27); }

bool IsFormat(int32_t width, int32_t height, int32_t depth) {
  return width > 0 && width <= kLargestSide && height > 0 && height <= kLargestSide &&
         IsDepth(depth);
}

std::vector<SurfaceColor> StandardColors(int32_t depth) {
  if (depth == 1) return {0, kWhite};
  std::vector<SurfaceColor> colors;
  if (depth == 4) {
    // Bit 0 of the index is red, bit 1 green, bit 2 blue, and bit 3 selects full brightness: 1
    // gives 0x800000 and 9 gives 0xFF0000. Index 8 would be a second black, so it becomes the
    // light gray instead.
    for (uint32_t i = 0; i < 16; ++i)
      colors.push_back(((i & 1) << 16 | (i & 2) << 7 | (i & 4) >> 2) * (i < 8 ? 128 : 255));
    colors[8] = 0xC0C0C0;
  } else if (depth == 8) {
    // Six levels of each primary, 51 apart: index 30 has the digits 0, 5, 0 in base 6 and gives
    // 0x00FF00, and 215 gives white.
    for (uint32_t i = 0; i < 216; ++i)
      colors.push_back((i / 36 << 16 | i / 6 % 6 << 8 | i % 6) * 51);
    // Fills the 40 entries that the cube leaves with grays from 6 to 248. The rounding never hits
    // a multiple of 51, so none repeats a gray of the cube.
    for (uint32_t i = 1; i <= 40; ++i) colors.push_back(i * 255 / 41 * 0x010101);
  }
  return colors;
}

// Never destroyed, like the windows on it: other threads may be drawing when the program ends.
std::unique_ptr<SurfaceBitmap>& Desktop() {
  // The pointer itself is handed out by reference, so that SurfaceSetDesktop can put another
  // bitmap in its place.
  static auto& desktop =
      *new std::unique_ptr(std::make_unique<SurfaceBitmap>(1024, 768, 32, nullptr));
  return desktop;
}

SurfaceContext* NewContext(const SurfaceDevice& device, std::shared_ptr<SurfaceWindow> window,
                           std::shared_ptr<SurfaceBitmap> bitmap) {
  // Callers fill one of the two and leave the other null; if that one is null too, its handle was
  // no good and there is nothing to draw on. The context becomes a co-owner of what it gets.
  if (!window && !bitmap) return nullptr;
  return Handles<SurfaceContext>::Add(std::make_shared<SurfaceContext>(
      SurfaceContext{device, std::move(window), std::move(bitmap), {}, {}}));
}

// The region as rectangles that don't overlap, merged where possible: their number stays small,
// however often the clip is narrowed.
std::vector<SurfaceRect> Separate(std::vector<SurfaceRect> rects) {
  // Every top and bottom edge cuts the region into horizontal bands, within which no rectangle
  // begins or ends. For {0,0,10,10} and {5,5,15,15} the edges are 0, 5, 10, 15 and the result is
  // {0,0,10,5}, {0,5,15,10}, {5,10,15,15}. The rectangles passed in must not be empty; without
  // any, the loop doesn't run and the region is empty.
  std::vector<int32_t> edges;
  for (const SurfaceRect& rect : rects) edges.insert(edges.end(), {rect.top, rect.bottom});
  std::ranges::sort(edges);
  const auto repeated = std::ranges::unique(edges);
  edges.erase(repeated.begin(), repeated.end());
  // In this order `next` has to pass over the rectangles just once, since each top is also an edge
  // at which the loop stops.
  std::ranges::sort(rects, {}, &SurfaceRect::top);

  std::vector<SurfaceRect> bands, crossing;
  size_t above = 0;  // where the latest band begins
  auto next = rects.begin();
  for (size_t i = 1; i < edges.size(); ++i) {
    const int32_t top = edges[i - 1], bottom = edges[i];
    // `bottom` lies outside, so a rectangle that ends at this band's top is no longer part of it.
    std::erase_if(crossing, [&](const SurfaceRect& rect) { return rect.bottom <= top; });
    for (; next != rects.end() && next->top == top; ++next) crossing.push_back(*next);
    std::ranges::sort(crossing, {}, &SurfaceRect::left);
    const size_t band = bands.size();
    for (const SurfaceRect& rect : crossing) {
      // The first test keeps a rectangle from being joined to one of the band above. Those that
      // touch are joined as well as those that overlap, so gaps remain between the rectangles of a
      // band.
      if (bands.size() > band && rect.left <= bands.back().right)
        bands.back().right = std::max(bands.back().right, rect.right);
      else
        bands.push_back({rect.left, top, rect.right, bottom});
    }
    const auto continues = [&](const SurfaceRect& upper, const SurfaceRect& lower) {
      return upper.bottom == top && upper.left == lower.left && upper.right == lower.right;
    };
    const std::span all(bands), upper = all.subspan(above, band - above), lower = all.subspan(band);
    // A band with the same columns as the one right above it only makes that one taller:
    // {0,0,10,5} and {0,5,10,10} become {0,0,10,10}. `above` then stays, so that a third band can
    // join them too.
    if (!std::ranges::equal(upper, lower, continues)) {
      above = band;
      continue;
    }
    // Comes before the resize, as `upper` is a view into `bands`.
    for (SurfaceRect& rect : upper) rect.bottom = bottom;
    bands.resize(band);
  }
  return bands;
}

}  // namespace

SurfaceRect surfaces::Intersect(const SurfaceRect& a, const SurfaceRect& b) {
  const SurfaceRect common = {std::max(a.left, b.left), std::max(a.top, b.top),
                              std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
  // Every empty result becomes all zeros, so no caller meets a rectangle turned inside out.
  return IsEmpty(common) ? SurfaceRect{} : common;
}

// ---- Bitmaps ----

SurfaceBitmap::SurfaceBitmap(int32_t width, int32_t height, int32_t depth,
                             const SurfacePalette* palette) {
  // Rows are padded to a multiple of 4 bytes: 3 pixels of 24 bits are 72 bits, which take 12
  // bytes.
  const size_t rowBytes = (size_t(width) * BitsPerPixel(depth) + 31) / 32 * 4;
  pixels = {nullptr, rowBytes, width, height, depth, {}};
  uint8_t white = 255;
  if (depth <= kPaletteDepth) {
    SetPalette(palette ? std::vector(palette->colors,
                                     palette->colors + std::min(palette->count, 1 << depth))
                       : StandardColors(depth));
    // Repeats the index of the colour nearest to white across the byte: at 4 bits the factor is
    // 17, and index 15 gives 0xFF. The palette has to be set by now, since the index is looked up
    // in it.
    white = static_cast<uint8_t>(ColorRows(pixels).ValueOf(kWhite) * (255 / ((1 << depth) - 1)));
  }
  bytes.assign(rowBytes * height, white);
  pixels.base = bytes.data();
}

// `pixels.palette` points into `colors`, so the two change together here. Copies of `pixels` that
// were taken earlier still point to the old colours, which are gone.
void SurfaceBitmap::SetPalette(std::vector<SurfaceColor> palette) {
  colors = std::move(palette);
  pixels.palette = {colors.data(), static_cast<int32_t>(colors.size())};
}

SurfaceBitmap* SurfaceNewBitmap(int32_t width, int32_t height, int32_t depth,
                                const SurfacePalette* palette) {
  if (!IsFormat(width, height, depth) || (palette && (!palette->colors || palette->count <= 0)))
    return nullptr;
  return Guarded([&] {
    return Handles<SurfaceBitmap>::Add(
        std::make_shared<SurfaceBitmap>(width, height, depth, palette));
  });
}

void SurfaceDeleteBitmap(SurfaceBitmap* bitmap) { Handles<SurfaceBitmap>::Remove(bitmap); }

int32_t SurfaceGetBitmapPixels(SurfaceBitmap* bitmap, SurfacePixels* pixels) {
  // The copy borrows the bitmap's memory and does not keep it alive.
  if (!Handles<SurfaceBitmap>::IsLive(bitmap) || !pixels) return 0;
  *pixels = bitmap->pixels;
  return 1;
}

// ---- The desktop and its windows ----

int32_t SurfaceSetDesktop(int32_t width, int32_t height, int32_t depth) {
  if (!IsFormat(width, height, depth)) return 0;
  return Guarded([&] {
    // The new bitmap is complete before the old one goes, so a want of memory leaves the desktop
    // as it was. Window contexts look the desktop up at each use and so follow the change.
    Desktop() = std::make_unique<SurfaceBitmap>(width, height, depth, nullptr);
    return 1;
  });
}

SurfaceWindow* SurfaceGetDesktopWindow() {
  return Guarded([] {
    // This window has no place of its own, which lets Frame answer the desktop's current size even
    // after a change.
    static SurfaceWindow* const window =
        Handles<SurfaceWindow>::Add(std::make_shared<SurfaceWindow>());
    return window;
  });
}

SurfaceWindow* SurfaceNewWindow(const SurfaceRect* place) {
  if (!place || IsEmpty(*place)) return nullptr;
  const SurfaceRect limited = {Limit(place->left), Limit(place->top), Limit(place->right),
                               Limit(place->bottom)};
  return Guarded([&] {
    return Handles<SurfaceWindow>::Add(std::make_shared<SurfaceWindow>(SurfaceWindow{limited}));
  });
}

void SurfaceDeleteWindow(SurfaceWindow* window) {
  // The desktop's window is made once and its pointer kept for good, so it must not be removed.
  if (window != SurfaceGetDesktopWindow()) Handles<SurfaceWindow>::Remove(window);
}

// ---- Contexts ----

SurfaceBitmap& SurfaceContext::Target() const { return bitmap ? *bitmap : *Desktop(); }

SurfaceRect SurfaceContext::Frame() const {
  // A window's place may reach beyond the desktop; Visible cuts it to what exists.
  if (window && window->place) return *window->place;
  return {0, 0, Target().pixels.width, Target().pixels.height};
}

SurfaceRect SurfaceContext::Visible() const {
  const SurfaceRect frame =
      Intersect(Frame(), {0, 0, Target().pixels.width, Target().pixels.height});
  // No clip and an empty clip differ: the first leaves the whole frame, the second nothing. With
  // no rectangles `bounds` stays inside out, and Intersect turns that into an empty rectangle.
  if (!state.clip) return frame;
  SurfaceRect bounds = {INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};
  for (const SurfaceRect& rect : *state.clip)
    bounds = {std::min(bounds.left, rect.left), std::min(bounds.top, rect.top),
              std::max(bounds.right, rect.right), std::max(bounds.bottom, rect.bottom)};
  return Intersect(frame, bounds);
}

SurfacePoint SurfaceContext::ToTarget(SurfacePoint point) const {
  const SurfaceRect frame = Frame();
  // Each of the three parts is at most 2^27 either way, so the sum stays below 2^29 and can't
  // overflow.
  return {Limit(point.x) + state.origin.x + frame.left,
          Limit(point.y) + state.origin.y + frame.top};
}

SurfaceContext* SurfaceNewWindowContext(SurfaceWindow* window) {
  return Guarded([&] { return NewContext(kDisplay, Handles<SurfaceWindow>::Share(window), {}); });
}

SurfaceContext* SurfaceNewBitmapContext(SurfaceBitmap* bitmap, const SurfaceDevice* device) {
  return Guarded([&] {
    return NewContext(device ? *device : kDisplay, {}, Handles<SurfaceBitmap>::Share(bitmap));
  });
}

void SurfaceDeleteContext(SurfaceContext* context) { Handles<SurfaceContext>::Remove(context); }

int32_t SurfaceGetInfo(SurfaceContext* context, SurfaceInfo* info) {
  return WithContext(context, [&] {
    if (!info) return 0;
    // The size is that of the whole window, including what lies off the desktop.
    const SurfaceRect frame = context->Frame();
    const int32_t depth = context->Target().pixels.depth;
    *info = {.device = context->device,
             .width = frame.right - frame.left,
             .height = frame.bottom - frame.top,
             .depth = depth,
             .paletteSize = context->window && depth == kPaletteDepth ? 256 : 0,
             .window = context->window.get(),
             .bitmap = context->bitmap.get()};
    return 1;
  });
}

int32_t SurfaceMapPixels(SurfaceContext* context, SurfaceMapping* mapping) {
  return WithContext(context, [&] {
    if (!mapping) return 0;
    // This is where the context's point 0, 0 lies on the target. With a window at 100, 50 and a
    // viewport origin of 10, 0 it is 110, 50, so the corner of the pixels is -110, -50 for the
    // client.
    const auto [x, y] = context->ToTarget({0, 0});
    const SurfaceRect visible = context->Visible();
    // Lent from the context's state, and left in the target's coordinates, unlike `visible`.
    const std::span<const SurfaceRect> clip =
        context->state.clip ? std::span<const SurfaceRect>(*context->state.clip)
                            : std::span<const SurfaceRect>();
    *mapping = {
        .pixels = context->Target().pixels,
        .corner = {-x, -y},
        .visible = {visible.left - x, visible.top - y, visible.right - x, visible.bottom - y},
        .clip = clip.data(),
        .clipCount = clip.size()};
    return 1;
  });
}

// ---- Their state ----

int32_t SurfaceSave(SurfaceContext* context) {
  return WithContext(context, [&] {
    // Of the palette only the pointer is saved, so it must also stay for as long as a saved state
    // refers to it.
    context->saved.push_back(context->state);
    return 1;
  });
}

int32_t SurfaceRestore(SurfaceContext* context) {
  return WithContext(context, [&] {
    // Without a saved state the current one is left alone.
    if (context->saved.empty()) return 0;
    context->state = std::move(context->saved.back());
    context->saved.pop_back();
    return 1;
  });
}

void SurfaceSetViewportOrigin(SurfaceContext* context, SurfacePoint origin) {
  // Limited for the sake of the sum in ToTarget; an origin farther out than that reads back as the
  // limit.
  WithContext(context, [&] { context->state.origin = {Limit(origin.x), Limit(origin.y)}; });
}

SurfacePoint SurfaceGetViewportOrigin(SurfaceContext* context) {
  return WithContext(context, [&] { return context->state.origin; });
}

int32_t SurfaceSelectClip(SurfaceContext* context, const SurfaceRect* rects, size_t count,
                          int32_t mode) {
  return WithContext(context, [&] {
    if ((count > 0 && !rects) || (mode != SurfaceClipAnd && mode != SurfaceClipCopy)) return 0;
    const std::vector<SurfaceRect> whole = {context->Frame()};
    // Without an earlier clip, narrowing is the same as replacing: both start from the whole
    // frame.
    const bool narrows = mode == SurfaceClipAnd && context->state.clip;
    std::vector<SurfaceRect> clip;
    for (const SurfaceRect& rect : std::span(rects, count)) {
      // The clip is kept in the target's coordinates, so moving the viewport origin later doesn't
      // move it. With a window at 100, 50 and an origin of 10, 0, {0,0,20,20} becomes
      // {110,50,130,70}.
      const auto [left, top] = context->ToTarget({rect.left, rect.top});
      const auto [right, bottom] = context->ToTarget({rect.right, rect.bottom});
      for (const SurfaceRect& before : narrows ? *context->state.clip : whole)
        if (const SurfaceRect part = Intersect(before, {left, top, right, bottom}); !IsEmpty(part))
          clip.push_back(part);
    }
    // Stored after the loop, which still reads the old clip. When nothing is left, or `count` is
    // 0, the clip is set but empty and no pixel may be drawn on.
    context->state.clip = Separate(std::move(clip));
    return 1;
  });
}

const SurfacePalette* SurfaceSelectPalette(SurfaceContext* context, const SurfacePalette* palette) {
  return WithContext(context, [&] { return std::exchange(context->state.palette, palette); });
}

void SurfaceRealizePalette(SurfaceContext* context) {
  WithContext(context, [&] {
    const SurfacePalette* palette = context->state.palette;
    SurfaceBitmap& desktop = context->Target();
    // Contexts of bitmaps leave here, so `desktop` is the desktop from here on.
    if (!context->window || desktop.pixels.depth != kPaletteDepth || !palette || !palette->colors ||
        palette->count <= 0)
      return;
    const std::span colors(palette->colors, std::min(palette->count, 256));
    // Realizing the same colours again is spared the pass over all pixels.
    if (std::ranges::equal(colors, desktop.colors)) return;

    // Must be copied before SetPalette replaces them, while `rows` must be made after it, to
    // search the new colours.
    const std::vector<SurfaceColor> before = desktop.colors;
    desktop.SetPalette({colors.begin(), colors.end()});
    ColorRows rows(desktop.pixels);
    uint8_t nearest[256];
    // Maps each old index to the new one with the nearest colour: if red moves from entry 3 to
    // entry 7, pixels of 3 become 7. Indices past the end of the old palette count as black, as
    // they do when shown.
    for (size_t i = 0; i < std::size(nearest); ++i)
      nearest[i] = static_cast<uint8_t>(rows.ValueOf(i < before.size() ? before[i] & kWhite : 0));
    for (uint8_t& pixel : desktop.bytes) pixel = nearest[pixel];
  });
}

void SurfaceSelectBrush(SurfaceContext* context, SurfaceColor color) {
  // Drops the top byte, which is no part of a colour.
  WithContext(context, [&] { context->state.brush = color & kWhite; });
}
