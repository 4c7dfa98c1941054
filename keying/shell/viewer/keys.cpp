// The keys of the display, by their X key symbols: those of letters and digits are their codes.

#include <algorithm>
#include <memory>
#include <utility>

#include "event_handler.h"
#include "log.h"

namespace kvx {
namespace {

constexpr int kEscapeCode = 27, kEscape = 0xFF1B;
constexpr int kLeft = 0xFF51, kUp = 0xFF52, kRight = 0xFF53, kDown = 0xFF54;

// Case matters here: 'c' shows the composite and 'C' the clear region. The matte and the
// foreground of 'm' and 'p' are missing because the renderer says at run time which slots those
// are.
constexpr std::pair<int, Buffer> kBufferKeys[] = {
    {'f', kForeground},     {'d', kCleanPlate},          {'b', kBackground},  {'G', kGarbageMatte},
    {'H', kHoldoutMatte},   {'q', kCorrectedForeground}, {'C', kClearRegion}, {'s', kOverlay},
    {'P', kMainForeground}, {'e', kShadowForeground},    {'c', kComposite},   {'h', kShadowMatte},
    {'l', kSnapshot}};

constexpr std::pair<int, Control> kToggleKeys[] = {
    {'D', Control::HideDisplay}, {'I', Control::InvertMattes}, {'g', Control::SampleDot}};

// The height that the window needs below the display, with and without the lower panel.
constexpr int kPanelsHeight = 390, kToolbarHeight = 162;

}  // namespace

void kvxEventHandler::Key(int keysym) {
  // Whatever the key, it ends playback: Play looks at playing_ before each frame. The old value is
  // kept so that a space during playback only stops it and does not queue a new one.
  const bool wasPlaying = std::exchange(playing_, false);
  switch (keysym) {
    case ' ':
      if (!wasPlaying) queue_.Run("frame", [this] { Play(); });
      return;
    case kEscapeCode:
    case kEscape:
      script_.Send("cancel_proc\n");
      return;
    case 'O':
      script_.Send("hok_proc\n");
      return;
  }
  // The keys above return without a Redraw. Those in RunKey may just change controls or view_, and
  // rely on the one that follows.
  RunKey(keysym);
  Redraw();
  // RunKey may have rendered, and events handled meanwhile can have closed the window, so this is
  // asked afterwards.
  if (!controls_.GetDynaProxy() || IsClosing()) return;
  controls_.SetProxy(view_.DynamicProxy());
  // The renderer sees by itself whether Proxy has changed, and else repeats nothing.
  const BufferNameTable& buffers = renderer_.GetBufferNames();
  // A new Proxy makes no difference to buffers of full resolution. With a split, both sides must
  // be of that kind for the render to be skipped.
  if (!buffers.IsFullResolution(Current().slot) ||
      (controls_.GetSplit() && !buffers.IsFullResolution(Comparison().slot)))
    queue_.Render();
  Redraw();
}

void kvxEventHandler::RunKey(int keysym) {
  for (const auto& [key, slot] : kBufferKeys)
    if (key == keysym) return Display(slot);
  for (const auto& [key, control] : kToggleKeys)
    if (key == keysym) return Toggle(control);

  const Point center = view_.ImageCenter();
  // A sixth of the picture at the present zoom, in pixels of the display: 720 columns give 120 at
  // zoom 1 and 240 at zoom 2.
  const int stepX = view_.Scaled(view_.image.width / 6),
            stepY = view_.Scaled(view_.image.height / 6);
  switch (keysym) {
    case 'm':
      return Display(static_cast<int>(renderer_.MatteBufferIndex()));
    case 'p':
      return Display(static_cast<int>(renderer_.ForegroundBufferIndex()));
    case '2':
      // The split is set before centring, since Halves() reads it.
      controls_.SetSplit(kSideBySide);
      view_.Center(Halves());
      Redraw();  // what is clicked during the render is meant for this arrangement
      return Display(controls_.GetCurrBuff2());
    case 'Y':
      // The middle of the left half becomes the middle of the whole display: with a width of 1024
      // it goes from 256 to 512. This has to precede SetSplit, which ends the arrangement that is
      // tested for.
      if (controls_.GetSplit() == kSideBySide) view_.MoveBy(view_.display.width / 4, 0);
      return controls_.SetSplit(kNoSplit);
    case 'M':
      return ToggleOutline();
    case 'N':
      script_.Send("clear_tree");
      Toggle(Control::NodeView);
      // The node view and the outline exclude each other; ToggleOutline switches the node view off
      // in turn.
      if (controls_.GetNodeView() && controls_.GetOutlineView()) EndOutline();
      return queue_.Render();
    case 'F':
      return ToggleCompactWindow();
    case 'S':
      return queue_.Interrupt([this] { TakeSnapshot(); });
    case 'L':
      Toggle(Control::Logging);
      loggingEnabled = controls_.GetLogging() != 0;
      return;

    case 'R':
      // Without this, as with 'r', the renderer repeats only what it finds out of date.
      renderer_.InvalidateAll();
      return queue_.Render();
    case 'r':
      return queue_.Render();
    case 'i':  // the renderer gives the display the colour that tells which it is
      Toggle(Control::SuspendRendering);
      return queue_.Render();
    case '<':
      return StepFrame(-1);
    case '>':
      return StepFrame(1);

    case 'a':
      // From here on only view_ changes. Key then redraws and, with DynaProxy, adapts Proxy to the
      // new zoom.
      return view_.Fit(Halves());
    case 'z':
      return view_.ActualSize(Halves());
    case 't':
      LogPrintf("zoom_in center : x = %d, y = %d", center.x, center.y);
      return view_.ZoomIn();
    case 'w':
      LogPrintf("zoom_out center: x = %d, y = %d", center.x, center.y);
      return view_.ZoomOut();
    case kLeft:
      return view_.MoveBy(-stepX, 0);
    case kRight:
      return view_.MoveBy(stepX, 0);
    case kUp:
      return view_.MoveBy(0, -stepY);
    case kDown:
      return view_.MoveBy(0, stepY);
  }
}

// Resetting outlineView_ records that the canvas has no outline items any more, so it goes
// together with the delete. Nothing is painted here; callers have to do that.
void kvxEventHandler::EndOutline() {
  controls_.SetOutlineView(0);
  controls_.SetHideDisplay(0);
  script_.Send(".cdisplay delete matte_line");
  outlineView_.reset();
}

void kvxEventHandler::ToggleOutline() {
  if (controls_.GetOutlineView()) {
    EndOutline();
    return Display(controls_.GetCurrBuff());
  }
  controls_.SetOutlineView(1);
  controls_.SetHideDisplay(1);
  controls_.SetNodeView(0);
  script_.Send("clear_tree");
  // The controls are set at once, but the outline needs a rendered matte, so the picture follows
  // when the queue gets to it.
  queue_.Run("outline", [this] {
    renderer_.process();
    Redraw();
  });
}

// Switches between a window of 1024 x 768 and one that fills the screen.
void kvxEventHandler::ToggleCompactWindow() {
  Toggle(Control::MiniGUI);
  const bool compact = controls_.GetMiniGUI();
  // The brackets are Tcl commands, which the script evaluates when it gets the text.
  const char* const width = compact ? "[enlarged 1024]" : "[winfo screenwidth .]";
  const char* const height = compact ? "[enlarged 768]" : "[winfo screenheight .]";
  script_.Send("wm attributes . -fullscreen %d", !compact);
  script_.Send("wm geometry . %sx%s%s", width, height, compact ? "+10+10" : "+0+0");
  // With the lower panel, the compact display gets 768 - 390 = 378 rows before enlargement,
  // without it 606.
  script_.Send(".cdisplay configure -width %s -height [expr {%s - [enlarged %d]}]", width, height,
               controls_.GetMore() ? kPanelsHeight : kToolbarHeight);
  script_.Send(".idisplay configure -height [.cdisplay cget -height]");
  script_.Send(".idisplay configure -width [.cdisplay cget -width]");
  // Reads the canvas size back, so it follows the configure commands. The Fit at the end depends
  // on the size passed on here.
  script_.Send("initDisplay [.cdisplay cget -width] [.cdisplay cget -height]");
  script_.Send("wm deiconify .");
  script_.Send("restore_about");
  script_.Send("focus .cdisplay");
  view_.Fit(Halves());
}

void kvxEventHandler::TakeSnapshot() {
  // The snapshot may be looked at with any zoom later, so it needs every pixel.
  const std::shared_ptr<void> hold = window_.HoldInput();
  renderer_.process(RenderGoal::Snapshot);
  // The buffer is looked up after the render, which may have replaced images. An empty slot or a
  // failure leaves no history entry and uses up no number.
  if (!Current().image || !renderer_.TakeSnapshot(Current().slot)) return;
  script_.Send("appendHistory %zu Took Snapshot %d", UndoHistory::kNothing, snapshotNumber_++);
  UpdateThumbs();
}

}  // namespace kvx
