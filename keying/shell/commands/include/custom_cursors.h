// The mouse cursors of the editing window's tools:
//
//   customCursorsCreate              makes them, and defines the two other commands
//   customCursorSet path cursorname  arrow, pan, zoom, zoom_out, dropper, dropper_plus,
//                                    dropper_minus, tune or sleepy; unknown names change nothing
//   customCursorsDestroy
#pragma once

#include <set>
#include <string>
#include <vector>

#include "tk_window.h"

struct _XDisplay;
struct Tk_Cursor_;

namespace kvx {

class CustomCursors {
 public:
  explicit CustomCursors(TkWindow& window);
  ~CustomCursors() { Destroy(); }
  CustomCursors(const CustomCursors&) = delete;
  CustomCursors& operator=(const CustomCursors&) = delete;

 private:
  void Create();
  void Destroy();
  void SetWidgetCursor(const std::string& path, const std::string& name);

  TkWindow& window_;
  _XDisplay* display_ = nullptr;
  std::vector<Tk_Cursor_*> cursors_;  // null where X could not make one
  std::set<std::string> widgets_;     // the paths of those that were given one
};

}  // namespace kvx
