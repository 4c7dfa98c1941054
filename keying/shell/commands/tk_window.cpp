#include "tk_window.h"

#include <tk.h>

#include <algorithm>
#include <cstdlib>
#include <stdexcept>
#include <vector>

#include "format_text.h"
#include "log.h"

namespace kvx {
namespace {

constexpr int kAny = -1;  // error, request, or part of one

Tk_RestrictAction DeferInput(void*, XEvent* event) {
  switch (event->type) {
    case KeyPress:
    case KeyRelease:
    case ButtonPress:
    case ButtonRelease:
    case MotionNotify:
    case EnterNotify:
    case LeaveNotify:
    case PropertyNotify:  // brings the scripts of other programs
    case ClientMessage:   // the window manager's close button
      return TK_DEFER_EVENT;
    default:
      return TK_PROCESS_EVENT;
  }
}

Tcl_Obj* Word(std::string_view text) {
  return Tcl_NewStringObj(text.data(), static_cast<int>(text.size()));
}

}  // namespace

TkWindow::TkWindow() {
  // Tk takes the name under which `send` finds the application from its command line.
  Tcl_SetVar(Handle(), "argv", "-name corvane", TCL_GLOBAL_ONLY);
  if (const std::string display = connection_.NameForTk(); !display.empty()) {
    for (const char* word : {"-display", display.c_str()})
      Tcl_SetVar(Handle(), "argv", word, TCL_GLOBAL_ONLY | TCL_APPEND_VALUE | TCL_LIST_ELEMENT);
  }
  if (Tcl_Init(Handle()) != TCL_OK || Tk_Init(Handle()) != TCL_OK)
    throw std::runtime_error(Tcl_GetStringResult(Handle()));
  main_ = Tk_MainWindow(Handle());
  FollowResolution();
  connection_.Watch(Tk_Display(main_));
  // Other programs can destroy the window. Its widgets then are errors to the X server, and Xlib
  // would end the host's process for the first of them.
  errors_ = Tk_CreateErrorHandler(
      Tk_Display(main_), kAny, kAny, kAny,
      [](void*, XErrorEvent* error) {
        LogPrintf("X error %d for request %d", error->error_code, error->request_code);
        return 0;
      },
      nullptr);
  Tk_CreateEventHandler(main_, StructureNotifyMask, OnStructureEvent, this);
}

// Fonts have to fit the pictures around them, so their sizes are in pixels. Tk turns these into points
// by the resolution of the display, and Xft those into pixels by the one that the user has set for all
// texts: Tk gets the same. Where that is twice the usual one, so are the pictures, if the screen has room.
void TkWindow::FollowResolution() {
  constexpr int kUsual = 96, kLeastWidth = 1024, kLeastHeight = 768;
  const char* const resolution = XGetDefault(Tk_Display(main_), "Xft", "dpi");
  const int dots = resolution ? std::atoi(resolution) : 0;
  if (dots > 0) Evaluate(FormatText("tk scaling [expr {%d / 72.0}]", dots));
  const Screen* const screen = Tk_Screen(main_);
  const int most =
      std::min(WidthOfScreen(screen) / kLeastWidth, HeightOfScreen(screen) / kLeastHeight);
  density_ = std::max(std::min((dots + kUsual / 2) / kUsual, most), 1);
  Evaluate(FormatText("set density %d", density_));
}

TkWindow::~TkWindow() {
  Destroy();
  // Tk talks to the X server while it looks for events: else the window would stay on the screen.
  while (Tcl_DoOneEvent(TCL_WINDOW_EVENTS | TCL_DONT_WAIT)) {
  }
  if (errors_) Tk_DeleteErrorHandler(errors_);
}

void TkWindow::OnStructureEvent(void* data, XEvent* event) {
  if (event->type != DestroyNotify) return;
  TkWindow& window = *static_cast<TkWindow*>(data);
  window.main_ = nullptr;
  Tcl_CancelEval(window.Handle(), nullptr, nullptr, TCL_CANCEL_UNWIND);
}

void TkWindow::OnLoss(void* data) {
  Tcl_CancelEval(static_cast<TkWindow*>(data)->Handle(), nullptr, nullptr, TCL_CANCEL_UNWIND);
  Tcl_ThreadAlert(Tcl_GetCurrentThread());  // or the main loop might wait for an event
}

void TkWindow::MainLoop() {
  while (IsOpen()) Tcl_DoOneEvent(TCL_ALL_EVENTS);
}

void TkWindow::Destroy() {
  if (main_) Tk_DestroyWindow(main_);
}

std::shared_ptr<void> TkWindow::HoldInput() {
  std::shared_ptr<void> hold = hold_.lock();
  if (hold) return hold;
  void* before = nullptr;
  Tk_RestrictEvents(DeferInput, nullptr, &before);
  hold.reset(static_cast<void*>(this), [](void*) {
    void* own = nullptr;
    Tk_RestrictEvents(nullptr, nullptr, &own);
  });
  hold_ = hold;
  return hold;
}

ScriptHost::Result TkWindow::Evaluate(const std::string& script) {
  if (!main_) return {};
  const Result result = TclInterp::Evaluate(script);
  return main_ ? result : Result{};
}

void TkWindow::Invoke(std::span<Tcl_Obj* const> words) {
  Tcl_Obj* const command = Tcl_NewListObj(static_cast<int>(words.size()), words.data());
  Tcl_IncrRefCount(command);
  if (Tcl_EvalObjv(Handle(), static_cast<int>(words.size()), words.data(), TCL_EVAL_GLOBAL) !=
          TCL_OK &&
      main_) {
    LogPrintf("kvxMessenger::bad message %s returned:%s", Tcl_GetString(command),
              Tcl_GetStringResult(Handle()));
  }
  Tcl_DecrRefCount(command);
}

void TkWindow::Call(std::initializer_list<std::string_view> words) {
  if (!main_) return;
  std::vector<Tcl_Obj*> objects(words.size());
  std::ranges::transform(words, objects.begin(), Word);
  Invoke(objects);
}

void TkWindow::CreateLine(const char* canvas, std::span<const double> points, const char* color,
                          const char* tag) {
  if (!main_) return;
  Tcl_Obj* const coordinates = Tcl_NewListObj(0, nullptr);
  for (const double at : points)
    Tcl_ListObjAppendElement(nullptr, coordinates, Tcl_NewDoubleObj(at));
  Invoke(std::array{Word(canvas), Word("create"), Word("line"), coordinates, Word("-fill"),
                    Word(color), Word("-tag"), Word(tag)});
}

void TkWindow::BlankPhoto(const char* name) {
  if (const Tk_PhotoHandle photo = main_ ? Tk_FindPhoto(Handle(), name) : nullptr)
    Tk_PhotoBlank(photo);
}

void TkWindow::PutBlock(const char* name, const PhotoBlock& block) {
  const Tk_PhotoHandle photo = main_ ? Tk_FindPhoto(Handle(), name) : nullptr;
  if (!photo || block.width < 1 || block.height < 1) return;
  constexpr int kNoAlpha = -1;
  Tk_PhotoImageBlock pixels{const_cast<uint8_t*>(block.pixels),
                            block.width,
                            block.height,
                            block.pitch,
                            block.pixelSize,
                            {block.offsets[0], block.offsets[1], block.offsets[2], kNoAlpha}};
  // Tk would fill a larger area by repeating the block.
  const auto covered = [&](int size, int zoom) {
    return ((size - 1) / block.subsample + 1) * zoom;
  };
  const int width = std::min(block.shownWidth, covered(block.width, block.zoomX));
  const int height = std::min(block.shownHeight, covered(block.height, block.zoomY));
  if (width < 1 || height < 1) return;
  Tk_PhotoPutZoomedBlock(Handle(), photo, &pixels, block.x, block.y, width, height, block.zoomX,
                         block.zoomY, block.subsample, block.subsample, TK_PHOTO_COMPOSITE_SET);
}

Tk_Window TkWindow::FindWidget(const char* path) const {
  return main_ ? Tk_NameToWindow(nullptr, path, main_) : nullptr;
}

}  // namespace kvx
