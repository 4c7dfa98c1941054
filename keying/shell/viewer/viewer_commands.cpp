// The viewer's members as commands of the window's script.

#include <algorithm>
#include <string>
#include <utility>

#include "event_handler.h"

namespace kvx {
namespace {

// Positions and sizes of X have 16 bits; the viewer's arithmetic relies on it.
int Coordinate(const CommandCall& call, size_t index) { return ToInt<int16_t>(call.Int(index)); }

// Takes x at the index and y right after it, both limited to 16 bits by Coordinate.
Point PointAt(const CommandCall& call, size_t index) {
  return {Coordinate(call, index), Coordinate(call, index + 1)};
}

// Only 0 means the display; every other number selects the colour box.
Canvas CanvasAt(const CommandCall& call, size_t index) {
  return call.Int(index) == 0 ? Canvas::kDisplay : Canvas::kColorBox;
}

constexpr std::pair<const char*, Buffer> kImports[] = {{"kvx_GetForeground", kForeground},
                                                       {"kvx_GetCleanPlate", kCleanPlate},
                                                       {"kvx_GetBackground", kBackground},
                                                       {"kvx_GetGarbage", kGarbageMatte},
                                                       {"kvx_GetHoldout", kHoldoutMatte}};

}  // namespace

// The handlers hold a reference to the viewer, so it has to exist for as long as the script can
// call them.
void DefineViewerCommands(TkWindow& window, kvxEventHandler& viewer) {
  window.Define("display", "slot", [&](CommandCall& call) { viewer.Display(call.Int(0)); });
  window.Define("redraw", "", [&](CommandCall&) { viewer.Redraw(); });
  window.Define("place_handles", "", [&](CommandCall&) { viewer.PlaceHandles(); });
  window.Define("update_picture", "", [&](CommandCall&) { viewer.RenderAndRedraw(); });
  window.Define("initDisplay", "width height", [&](CommandCall& call) {
    // A width or height below 1 is raised to 1, so the viewer is never given an empty display.
    viewer.InitDisplay({std::max(Coordinate(call, 0), 1), std::max(Coordinate(call, 1), 1)});
  });
  window.Define("resize", "", [](CommandCall&) {});  // initDisplay tells the viewer of every size

  window.Define("passive", "x y canvas", [&](CommandCall& call) {
    viewer.ShowReadout(PointAt(call, 0), CanvasAt(call, 2));
  });
  window.Define("update_thumbs", "", [&](CommandCall&) { viewer.UpdateThumbs(); });
  // The channels are shares of full intensity, so "draw_picker 1 0 0" starts from pure red.
  window.Define("draw_picker", "red green blue", [&](CommandCall& call) {
    viewer.DrawPicker({call.Real(0), call.Real(1), call.Real(2)});
  });

  window.Define("frameAdvance", "frame", [&](CommandCall& call) {
    // The script gets the returned number as decimal text.
    call.result = std::to_string(viewer.FrameAdvance(call.Int(0)));
  });
  for (const auto& [name, slot] : kImports) {
    // The slot is copied into the handler, so each command keeps its own input when the loop moves
    // on.
    window.Define(name, "path", [&viewer, slot = slot](CommandCall& call) {
      call.result = std::to_string(viewer.LoadInput(slot, call.Path(0)));
    });
  }

  window.Define("mouse", "button state x y canvas", [&](CommandCall& call) {
    // The button at index 0 is not read. Any state but 0 counts as pressed, so "mouse 1 1 135 200
    // 1" is a press in the colour box.
    viewer.Mouse(call.Int(1) != 0, PointAt(call, 2), CanvasAt(call, 4));
  });
  window.Define("motion", "x y canvas",
                [&](CommandCall& call) { viewer.Motion(PointAt(call, 0), CanvasAt(call, 2)); });
  // The key arrives as a number, such as 99 for c.
  window.Define("key", "keysym", [&](CommandCall& call) { viewer.Key(call.Int(0)); });
}

}  // namespace kvx
