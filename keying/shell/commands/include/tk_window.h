// The interpreter of the editing window, with Tk. The main window may vanish inside any script that
// handles events: from then on scripts and pictures are dropped in silence, and scripts that are
// still running, such as one that waits for a dialog, are unwound.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "display_connection.h"
#include "tcl_interp.h"

struct Tk_Window_;
struct Tk_ErrorHandler_;
union _XEvent;

namespace kvx {

// A view of opaque pixels, and their place in a photo image.
struct PhotoBlock {
  const uint8_t* pixels = nullptr;
  int width = 0, height = 0;
  int pitch = 0, pixelSize = 0;     // bytes to the next row, which may lie before, and pixel
  std::array<int, 3> offsets = {};  // of the bytes for red, green and blue in a pixel
  int subsample = 1;                // every nth pixel and row is taken,
  int zoomX = 1, zoomY = 1;         // and repeated so often
  int x = 0, y = 0, shownWidth = 0, shownHeight = 0;

  bool operator==(const PhotoBlock&) const = default;
};

class TkWindow : public TclInterp {
 public:
  // Throws std::runtime_error, with Tk's message, when the display can't be used.
  TkWindow();
  ~TkWindow() override;

  bool IsOpen() const { return main_ && !connection_.IsLost(); }
  bool HasLostDisplay() const { return connection_.IsLost(); }
  // Handles events until the main window or its display is gone.
  void MainLoop();
  // Destroys the main window, which runs scripts of its widgets.
  void Destroy();

  // The whole number by which pictures and fonts are enlarged on a dense screen. The script has it in
  // the variable `density`.
  int Density() const { return density_; }

  // While a copy of the result lives, the user's mouse and keyboard input waits, and so do the
  // window manager's close button and scripts that other programs send.
  std::shared_ptr<void> HoldInput();

  Result Evaluate(const std::string& script) override;
  // Runs one command. Nothing in its words is interpreted; a failure is logged.
  void Call(std::initializer_list<std::string_view> words);
  // Creates a line item on a canvas through the points x, y, x, y ...
  void CreateLine(const char* canvas, std::span<const double> points, const char* color,
                  const char* tag);

  // Nothing happens when there is no photo image of that name.
  void BlankPhoto(const char* photo);
  void PutBlock(const char* photo, const PhotoBlock& block);

  // The widget of a path; null when there is none.
  Tk_Window_* FindWidget(const char* path) const;

 private:
  static void OnStructureEvent(void* window, _XEvent* event);
  static void OnLoss(void* window);
  void FollowResolution();
  void Invoke(std::span<Tcl_Obj* const> words);

  std::weak_ptr<void> hold_;
  DisplayConnection connection_{OnLoss, this};
  Tk_Window_* main_ = nullptr;
  int density_ = 1;
  Tk_ErrorHandler_* errors_ = nullptr;
};

}  // namespace kvx
