// A cursor is two planes of 16 x 16 bits in the layout of X bitmaps: 2 bytes a row, the lowest bit
// the leftmost pixel. Where the mask is 1 the pixel is black if the source is 1, else white.

#include "custom_cursors.h"

#include <tk.h>

#include <array>
#include <stdexcept>
#include <string_view>

namespace kvx {
namespace {

constexpr int kSide = 16;
using Bits = std::array<char, kSide * kSide / 8>;

// Turns two hex digits into a byte, the high one first, while compiling. In the arrow's source the
// second row is "0200", bytes 0x02 and 0x00: bit 1 is set, the second pixel from the left. Needs
// 64 digits, in lower case, as the search doesn't match capitals.
consteval Bits Plane(std::string_view hex) {
  const auto digit = [&](size_t at) { return std::string_view("0123456789abcdef").find(hex[at]); };
  Bits bits{};
  for (size_t i = 0; i < bits.size(); ++i)
    bits[i] = static_cast<char>(digit(2 * i) << 4 | digit(2 * i + 1));
  return bits;
}

// The hot spot is the pixel that points, counted from the top left: 0, 15 is the bottom left
// corner.
struct Shape {
  std::string_view name;
  int hotX, hotY;
  Bits source, mask;
};

// clang-format off
constexpr Shape kShapes[] = {
    {"arrow", 0, 0,
     Plane("0000020006000e001e003e007e00fe00fe01fe033e006e006600c200c0000000"),
     Plane("030007000f001f003f007f00ff00ff01ff03ff07ff07ff00ff01f701e301e001")},
    {"pan", 8, 8,
     Plane("8001580e6412645248b248921e90198011c00240044004200820101020102010"),
     Plane("8001d80ffc1ffc5ff8fff8fffefffffffffffe7ffc7ffc3ff83ff01fe01fe01f")},
    {"zoom", 8, 8,
     Plane("f0010c060208020841104114f11541144114020ee20f0c1ef039007000e000c0"),
     Plane("f001fc07fe0ffe0fff1fff1fff1fff1fff1ffe0ffe0ffc1ff039007000e000c0")},
    {"zoom_out", 8, 8,
     Plane("f0010c060208020801100114f11501140114020ee20f0c1ef039007000e000c0"),
     Plane("f001fc07fe0ffe0fff1fff1fff1fff1fff1ffe0ffe0ffc1ff039007000e000c0")},
    {"dropper", 8, 8,
     Plane("00008000800080000000000000008e3800000000000080008000800000000000"),
     Plane("00008000800180010001000000008e381c710000000080008001800100010000")},
    {"dropper_plus", 8, 8,
     Plane("00008000800080000000000000008e380000000000108010807c801000100000"),
     Plane("00008000800180010001000000008e381c71000000108030807d80f900310020")},
    {"dropper_minus", 8, 8,
     Plane("00008000800080000000000000008e380000000000008000807c800000000000"),
     Plane("00008000800180010001000000008e381c71000000008000807d80f900010000")},
    {"tune", 4, 3,
     Plane("c001700ea814241514752455c4540450084008200810040c0203c10020001000"),
     Plane("c001f00fb81f3c1f1c7f3c7ffc7ffc7ff87ff83ff81ffc0ffe03ff003f001f00")},
    {"sleepy", 0, 15,
     Plane("88080000800081408000800080008000f9400000000000000140000088080000"),
     Plane("88081011800081418281800180018001f941f281000000000140028088081011")},
};
// clang-format on

}  // namespace

// Makes no cursors yet, as Create needs the main window. The commands hold this object's address,
// so it must outlive their last call.
CustomCursors::CustomCursors(TkWindow& window) : window_(window) {
  window.Define("customCursorsCreate", "", [this](CommandCall& call) {
    Create();
    call.result = "kvx cursors initialized";
  });
}

void CustomCursors::Create() {
  const Tk_Window main = window_.FindWidget(".");
  // Without a main window nothing is made and a later call can try again. A call while cursors
  // exist must not append a second set, as a cursor is found by its index in kShapes.
  if (!main || !cursors_.empty()) return;
  // Kept for Destroy, which may run when the main window is gone.
  display_ = Tk_Display(main);
  for (const Shape& shape : kShapes) {
    // A null result is stored too, or the later cursors would no longer line up with their shapes.
    cursors_.push_back(Tk_GetCursorFromData(Tk_Interp(main), main, shape.source.data(),
                                            shape.mask.data(), kSide, kSide, shape.hotX, shape.hotY,
                                            Tk_GetUid("black"), Tk_GetUid("white")));
  }
  window_.Define("customCursorsDestroy", "", [this](CommandCall&) { Destroy(); });
  window_.Define("customCursorSet", "", [this](CommandCall& call) {
    // Count leaves out the command's own name: "customCursorSet .view pan" has 2.
    if (call.Count() != 2)
      throw std::invalid_argument("wrong # of args: should be \"customCursorSet path cursorname\"");
    SetWidgetCursor(call.Text(0), call.Text(1));
  });
}

// Takes the cursors off the widgets before it frees them. The destructor calls it again, which is
// harmless because both containers are empty by then.
void CustomCursors::Destroy() {
  // X ends the process when a widget that is first shown later names a cursor that is gone.
  for (const std::string& path : widgets_)
    if (const Tk_Window widget = window_.FindWidget(path.c_str())) Tk_UndefineCursor(widget);
  widgets_.clear();
  for (const Tk_Cursor cursor : cursors_)
    if (cursor) Tk_FreeCursor(display_, cursor);
  // With the list empty, customCursorSet changes nothing, and Create may make a new set.
  cursors_.clear();
}

void CustomCursors::SetWidgetCursor(const std::string& path, const std::string& name) {
  const Tk_Window widget = window_.FindWidget(path.c_str());
  // An unknown path gives a null widget, and the loop doesn't start.
  for (size_t i = 0; widget && i < cursors_.size(); ++i) {
    if (kShapes[i].name != name || !cursors_[i]) continue;
    // The path is kept, not the window, since the widget may be destroyed before Destroy looks it
    // up again. Setting a second cursor adds no second entry.
    widgets_.insert(path);
    Tk_DefineCursor(widget, cursors_[i]);
  }
}

}  // namespace kvx
