// The objects behind the handles of surfaces.h.
#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "surfaces.h"

struct SurfaceBitmap {
  SurfaceBitmap(int32_t width, int32_t height, int32_t depth, const SurfacePalette* palette);
  void SetPalette(std::vector<SurfaceColor> palette);

  std::vector<uint8_t> bytes;
  std::vector<SurfaceColor> colors;
  SurfacePixels pixels;  // of these two
};

struct SurfaceWindow {
  std::optional<SurfaceRect> place;  // none: the whole desktop
};

struct SurfaceContext {
  // Coordinates in here count from the corner of the bitmap or desktop.
  struct State {
    SurfacePoint origin = {0, 0};
    std::optional<std::vector<SurfaceRect>> clip;  // rectangles that don't overlap
    const SurfacePalette* palette = nullptr;
    SurfaceColor brush = 0;
  };

  SurfaceBitmap& Target() const;
  SurfaceRect Frame() const;    // of the window, or all of the target
  SurfaceRect Visible() const;  // the bounds of the clip within the frame and the target
  SurfacePoint ToTarget(SurfacePoint point) const;  // from the context's coordinates

  SurfaceDevice device;
  std::shared_ptr<SurfaceWindow> window;
  std::shared_ptr<SurfaceBitmap> bitmap;
  State state;
  std::vector<State> saved;
};

namespace surfaces {

// The objects of one kind whose handles are valid.
template <typename T>
class Handles {
 public:
  static T* Add(std::shared_ptr<T> object) {
    T* handle = object.get();
    Live().emplace(handle, std::move(object));
    return handle;
  }
  static void Remove(T* handle) { Live().erase(handle); }
  static bool IsLive(T* handle) { return Live().contains(handle); }
  static std::shared_ptr<T> Share(T* handle) { return IsLive(handle) ? Live()[handle] : nullptr; }

 private:
  static std::unordered_map<T*, std::shared_ptr<T>>& Live() {
    static auto& live = *new std::unordered_map<T*, std::shared_ptr<T>>;  // see Desktop()
    return live;
  }
};

// Runs the body of an exported function; a want of memory makes it answer 0 or null.
template <typename Body>
auto Guarded(Body body) -> decltype(body()) {
  try {
    return body();
  } catch (const std::bad_alloc&) {
    return decltype(body())();
  }
}

// Like Guarded, but answers 0 or null when the context is not valid.
template <typename Body>
auto WithContext(SurfaceContext* context, Body body) -> decltype(body()) {
  if (!Handles<SurfaceContext>::IsLive(context)) return decltype(body())();
  return Guarded(body);
}

SurfaceRect Intersect(const SurfaceRect& a, const SurfaceRect& b);  // zeros when they don't meet
inline bool IsEmpty(const SurfaceRect& rect) {
  return rect.left >= rect.right || rect.top >= rect.bottom;
}

// Calls visit(y, left, right) for the spans of the target in `area` that the clip lets through. No
// two spans overlap.
template <typename Visit>
void VisitVisibleSpans(const SurfaceContext& context, SurfaceRect area, Visit visit) {
  area = Intersect(area, context.Visible());
  const auto visitRows = [&](const SurfaceRect& part) {
    for (int y = part.top; y < part.bottom; ++y) visit(y, part.left, part.right);
  };
  if (!context.state.clip) return visitRows(area);
  for (const SurfaceRect& rect : *context.state.clip) visitRows(Intersect(rect, area));
}

}  // namespace surfaces
