// The viewer of the editing window: shows one or two of the renderer's buffers on the canvas
// .cdisplay, and does what mouse and keyboard ask for there. The widgets belong to the window's
// script, which calls the viewer through the commands of DefineViewerCommands.
//
// A render handles events: any member may be entered again meanwhile, and images may be replaced.
// For that reason, the viewer keeps no pointer to an image, and asks the controls each time.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "render_queue.h"
#include "renderer.h"
#include "swatch.h"
#include "tk_window.h"
#include "transfer.h"
#include "viewport.h"
#include "window_operations.h"

namespace kvx {

// Where a mouse event happened.
enum class Canvas { kDisplay = 0, kColorBox = 1 };

class kvxEventHandler {
 public:
  // The arguments must outlive the viewer.
  kvxEventHandler(kvxRenderer& renderer, WindowOperations& operations, RenderQueue& queue,
                  TkWindow& window)
      : renderer_(renderer),
        controls_(renderer.GetControls()),
        script_(renderer.GetMessenger()),
        operations_(operations),
        queue_(queue),
        window_(window) {}

  // display.cpp

  // Makes a buffer the one on display, or with a split one of the two, and renders it.
  void Display(int slot);
  // Paints the display as the controls say. The picture is left alone when it would be the same.
  void Redraw();
  // Places the wiper, the crop guides and the sample dot by the controls. Renders begin with this,
  // since the next click may come before their picture.
  void PlaceHandles();
  // Renders what the controls ask for, and shows it.
  void RenderAndRedraw();
  void InitDisplay(Size canvas);

  // readout.cpp

  // Shows the position and the colour of the pixel under the pointer.
  void ShowReadout(Point pointer, Canvas canvas);
  void UpdateThumbs();
  void DrawPicker(const Color& base);

  // inputs.cpp. During a render, FrameAdvance and LoadInput are put off until its end, and answer
  // as if there were nothing to do.

  // 0 when the host has changed the frame, 1 when there is nothing to do, else the host's failure.
  int FrameAdvance(int frame);
  // Has the host load a file as an optional input, and switches that on.
  bool LoadInput(size_t slot, const std::string& path);

  // mouse.cpp. A tool samples the picture of the controls at its click. So a click during a render waits
  // for its end, and whatever the user does next waits until the sample is taken.

  void Mouse(bool isRelease, Point pointer, Canvas canvas);
  // The pointer moved with the button down.
  void Motion(Point pointer, Canvas canvas);

  // keys.cpp

  void Key(int keysym);

 private:
  // The content of the display's photo image.
  struct Painting {
    std::vector<Transfer> transfers;
    std::vector<uint64_t> revisions;  // of their pixels
  };
  enum class Side { kComparison, kCurrent };

  // display.cpp
  ShownBuffer Shown(int slot) const;
  ShownBuffer Current() const { return Shown(controls_.GetCurrBuff()); }
  ShownBuffer Comparison() const { return Shown(controls_.GetCurrBuff2()); }
  int Halves() const { return controls_.GetSplit() == kSideBySide ? 2 : 1; }
  bool IsClosing() const { return controls_.GetOK() || controls_.GetCancel() || !window_.IsOpen(); }
  int WiperPixel(int size) const;
  int WiperRow() const;
  void Select(int slot);
  std::vector<Transfer> PlanPicture() const;
  void Paint(std::vector<Transfer> transfers);
  void PaintWiperStrip();
  void HideMarks();
  void PlaceWiper();
  void PlaceLabels();
  void PlaceSampleDot();
  void PlaceGuides(bool visible);
  void DrawOutline();
  void FollowOutline();

  // readout.cpp
  Triple ColorAt(const ShownBuffer& buffer, Point pixel) const;
  void DrawPickerFor(const ShownBuffer& buffer, Point pixel);

  // inputs.cpp
  int Frame() const {
    return ToInt(double(controls_.GetFrameCurrent()) + controls_.GetFrameOffset());
  }
  int NearestFrame(int frame) const;
  void StepFrame(int step);
  void Play();

  // mouse.cpp
  Point PixelUnder(Point pointer) const;
  Point NearestPixel(Point pointer) const;
  bool IsInFrame(Point pixel) const;
  void Press(int tool, Point pointer);
  void OpenBufferMenu(Point pointer);
  void Release(int tool, Point pointer);
  void ClearTrail();
  bool DropGuide(Point at);
  using SampleWith = void (kvxEventHandler::*)(const WindowOperations::Clicked&, Point);
  void SampleInTurn(Point pixel, SampleWith evaluate);
  void SetControls(const WindowOperations::Clicked& clicked, const KelImg* picked);
  void Sample(const WindowOperations::Clicked& clicked, Point pixel);
  void PickColor(const WindowOperations::Clicked& clicked, Point pixel);
  void ShowResult(int slot);
  void Zoom(int tool, Point pointer);
  void ClickColorBox(Point pointer);
  void SampleLine(Point from, Point to);
  void PanBy(int dx, int dy);
  bool MoveWiper(Point pixel);
  void FollowZoomWithProxy();

  // keys.cpp
  void RunKey(int keysym);
  void Toggle(Control control) { controls_.Set(control, {!controls_.Get(control)[0]}); }
  void EndOutline();
  void ToggleOutline();
  void ToggleCompactWindow();
  void TakeSnapshot();

  kvxRenderer& renderer_;
  ControlTable& controls_;
  const kvxMessenger& script_;
  WindowOperations& operations_;
  RenderQueue& queue_;
  TkWindow& window_;

  Viewport view_;
  std::optional<Painting> painted_;      // none: not known
  int paintedWiper_ = 0;                 // the column or row of the image at which it is split
  std::optional<Viewport> outlineView_;  // for which the outline's items lie; none: there are none
  uint64_t outlineRevision_ = 0;         // of the pixels that it was traced from
  std::vector<uint8_t> scratch_;
  Swatch swatch_;

  std::optional<Side> pick_;  // what the next buffer chosen from the pop-up menu becomes
  Point lastPointer_;
  Point anchor_;  // where the zoom rectangle began
  bool playing_ = false;
  std::optional<int> nextFrame_;  // to which the user has stepped during a render
  int snapshotNumber_ = 1;
};

//   display slot       redraw       update_picture       place_handles
//   initDisplay width height       resize width height       passive x y canvas
//   update_thumbs       draw_picker red green blue
//   frameAdvance frame       kvx_GetCleanPlate path, kvx_GetBackground ...
//   mouse button state x y canvas       motion x y canvas       key keysym
void DefineViewerCommands(TkWindow& window, kvxEventHandler& viewer);

}  // namespace kvx
