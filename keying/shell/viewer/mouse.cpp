// The mouse tools. The script says which one is at work in the control MouseTool, and in Event
// which guide or dot is being dragged.

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <utility>

#include "event_handler.h"
#include "log.h"

namespace kvx {
namespace {

// The sampled colour is kept beside the one under the pointer.
constexpr const char* kKeepReadoutColor =
    ".ccolorbox itemconfigure cbox2 -fill [.ccolorbox itemcget cbox -fill]";

bool IsSamplingTool(int tool) {
  return (tool >= kSampleBacking && tool <= kSampleOpaque) || tool == kHoldDetail ||
         tool == kRemoveNoise || tool == kRemoveSpill || tool == kTintShadow ||
         tool == kRestoreSpill;
}

// Whether all points of a drag count, not only its last.
bool CollectsPath(int tool) {
  return (tool >= kPointer && tool < kRemoveSpill) || tool == kTintShadow;
}

constexpr struct {
  Control pixels, share;  // the guide's place, and the same in 1/10000 of the frame
  bool isVertical;
  int least;  // share: a right or lower side of 0 would count as not cropped
} kGuides[] = {{Control::CropLeft, Control::CropLeftPer10K, true, 0},
               {Control::CropTop, Control::CropTopPer10K, false, 0},
               {Control::CropRight, Control::CropRightPer10K, true, 1},
               {Control::CropBottom, Control::CropBottomPer10K, false, 1}};

// A guide's place in 1/10000 of the frame. Later renders take the place from this and round it
// down, so it lies a little past the edge of the guide's pixel.
int ShareOfFrame(int place, int size) {
  const int share = ToInt(10000.0 * place / size);
  return ToInt(share / 10000.0 * size) < place ? ToInt(share + 1.0) : share;
}

}  // namespace

// The pixel of the buffers that a position of the display stands for: one that Proxy computes.
Point kvxEventHandler::PixelUnder(Point pointer) const {
  Point pixel = view_.ToImage(Halves() == 2 ? view_.InLeftHalf(pointer) : pointer);
  if (controls_.GetInvertDisplay()) pixel.y = view_.FlippedRow(pointer.y);
  const int step = controls_.ProxyStep();
  return {pixel.x / step * step, pixel.y / step * step};
}

// The same, or the pixel at the edge of the frame for a position beside it.
Point kvxEventHandler::NearestPixel(Point pointer) const {
  const auto [x, y] = PixelUnder(pointer);
  return {std::clamp(x, 0, renderer_.GetWidth() - 1), std::clamp(y, 0, renderer_.GetHeight() - 1)};
}

bool kvxEventHandler::IsInFrame(Point pixel) const {
  return pixel.x >= 0 && pixel.x < renderer_.GetWidth() && pixel.y >= 0 &&
         pixel.y < renderer_.GetHeight();
}

void kvxEventHandler::Mouse(bool isRelease, Point pointer, Canvas canvas) {
  if (canvas == Canvas::kColorBox) return ClickColorBox(pointer);
  if (controls_.GetCancel()) return;
  playing_ = false;
  lastPointer_ = pointer;
  if (!isRelease) operations_.ForgetSamplePoints();  // of a drag that ended beside the picture
  int tool = controls_.GetMouseTool();
  if (tool == kZoomIn && controls_.GetAlt()) {
    tool = kZoomOut;
    script_.Send("customCursorSet .cdisplay zoom_out");
  }
  if (!isRelease && IsInFrame(PixelUnder(pointer))) return Press(tool, pointer);

  if (isRelease) {
    Release(tool, pointer);
  } else {
    ClearTrail();
  }
  if (controls_.GetDynaProxy()) FollowZoomWithProxy();
}

// Removes the trail that the drag of a tool has drawn.
void kvxEventHandler::ClearTrail() {
  controls_.SetSampleRect(0);
  controls_.SetSnailTrail(0);
  script_.Send(".cdisplay coords sample_rect 0 0 0 0 ");
  script_.Send(".cdisplay delete snail_trail");
}

void kvxEventHandler::Press(int tool, Point pointer) {
  const auto [x, y] = pointer;
  controls_.SetSnailTrail(IsSamplingTool(tool));
  controls_.SetSampleRect(tool == kZoomIn);
  if (IsSamplingTool(tool)) {
    if (tool != kMatchColor) controls_.SetAbort(1);  // a running render is about to be out of date
    script_.Send(".cdisplay create rect %d %d %d %d -width 0 -fill #FF0000 -tag snail_trail", x - 1,
                 y - 1, x + 1, y + 1);
  } else if (tool == kZoomIn) {
    anchor_ = pointer;
    script_.Send(".cdisplay raise sample_rect idis");
    script_.Send(".cdisplay coords sample_rect %d %d %d %d", x, y, x + 1, y + 1);
  } else if (tool == kPointer && !controls_.GetNodeView()) {
    OpenBufferMenu(pointer);
  } else if (tool == kDragWiper && MoveWiper(PixelUnder(pointer))) {
    Redraw();
  }
}

// The buffer chosen from the menu arrives as `display`. With a split it goes to the side clicked.
void kvxEventHandler::OpenBufferMenu(Point pointer) {
  const auto [width, height] = view_.display;
  pick_.reset();
  if (const int split = controls_.GetSplit()) {
    const bool onCurrent =
        split == kHorizontalWiper ? pointer.y < height / 2 : pointer.x > width / 2;
    pick_ = onCurrent ? Side::kCurrent : Side::kComparison;
  }
  static constexpr const char* kAnchors[] = {"nw", "w", "sw"};  // by the third of the display
  script_.Send(".cdisplay create window %d %d -anchor %s -window .fbuffers -tag buf_pop", pointer.x,
               pointer.y, kAnchors[std::clamp(pointer.y * 3 / height, 0, 2)]);
}

void kvxEventHandler::Release(int tool, Point pointer) {
  script_.Send(".cdisplay lower sample_rect idis");
  const Point pixel = PixelUnder(pointer);
  // Guides and the dot are placed by the rows of the display, also when it is upside down.
  const Point place{pixel.x, view_.ToImage(pointer).y};
  const bool isGuide = DropGuide(place);
  if (!isGuide && controls_.GetEvent() == static_cast<int>(Control::SampleDot)) {
    controls_.SetEvent(0);
    controls_.SetSampleX(place.x);
    controls_.SetSampleY(place.y);
    script_.Send("appendHistory %d moved SampleDot to x=%d y=%d",
                 static_cast<int>(Control::SampleDot), place.x, place.y);
    renderer_.InvalidateAll();
    tool = kSampleBacking;
    controls_.SetMouseTool(tool);
  }
  const bool isInFrame = IsInFrame(pixel), samples = isInFrame && IsSamplingTool(tool);
  if (samples) operations_.AddSamplePoint(pixel.x, pixel.y);
  script_.Send("if {$mouseTools ne {}} {setMouseTool [popMouseTool]}");  // which a handle replaced
  script_.Send("update idletasks");
  LogPrintf("kvxEventHandler::mouse tool = %d", tool);
  if (isInFrame && (tool == kZoomIn || tool == kZoomOut)) Zoom(tool, pointer);
  ClearTrail();

  // Nothing of this drag is left now: the next one may begin in the renders that follow.
  if (isGuide) return RenderAndRedraw();
  if (samples) {
    if (tool == kSampleBacking || tool == kMatchColor) script_.Send("%s", kKeepReadoutColor);
    SampleInTurn(pixel, &kvxEventHandler::Sample);
  }
  Redraw();
}

// False when no crop guide was being dragged.
bool kvxEventHandler::DropGuide(Point at) {
  for (const auto& [pixels, share, isVertical, least] : kGuides) {
    const int entry = static_cast<int>(pixels);
    if (controls_.GetEvent() != entry) continue;
    controls_.SetEvent(0);
    const int place = isVertical ? at.x : at.y;
    const int size = isVertical ? renderer_.GetWidth() : renderer_.GetHeight();
    controls_.Set(pixels, {place});
    controls_.Set(share, {std::max(ShareOfFrame(place, std::max(size, 1)), least)});
    renderer_.Record(share);
    script_.Send("appendHistory %d moved %s to %s=%d", entry, ControlTable::GetLabel(entry),
                 isVertical ? "x" : "y", place);
    return true;
  }
  return false;
}

// Turns the points of a click or a drag into controls. The tool and the points are those of the click,
// whatever the user chooses before its turn comes.
void kvxEventHandler::SampleInTurn(Point pixel, SampleWith evaluate) {
  queue_.Interrupt([=, this, clicked = operations_.TakeSamplePoints()] {
    if (!controls_.GetCancel() && window_.IsOpen()) (this->*evaluate)(clicked, pixel);
  });
}

// Sets controls from the clicked points. Input waits meanwhile, since the user's next click is for
// the new controls.
void kvxEventHandler::SetControls(const WindowOperations::Clicked& clicked, const KelImg* picked) {
  const std::shared_ptr<void> hold = window_.HoldInput();
  operations_.samplesToIntelligence(clicked, picked);
}

// Applies a sample, and shows the buffer that tells its effect best.
void kvxEventHandler::Sample(const WindowOperations::Clicked& clicked, Point pixel) {
  const int tool = clicked.tool;
  const size_t source = (tool == kSampleBacking ? Shown(kForeground) : Current()).slot;
  SetControls(clicked, nullptr);
  if (tool == kSampleBacking || tool == kMatchColor)
    DrawPickerFor({source, renderer_.GetFullImage(source)}, pixel);

  const int shown = controls_.GetCurrBuff();
  switch (tool) {
    case kMatchColor:  // it takes two samples, but the first one switches the stage on
      if (!controls_.HasColorMatch()) return RenderAndRedraw();
      [[fallthrough]];
    case kSampleBacking:
    case kHoldDetail:
    case kRemoveNoise:
      return ShowResult(shown == kForeground || shown == kCorrectedForeground ? kComposite : shown);
    case kAddClear:
    case kRemoveClear:
      return Display(kOverlay);
    case kSampleOpaque:
      return RenderAndRedraw();
    default:
      return ShowResult(kComposite);
  }
}

// A split display keeps the two buffers that the user chose.
void kvxEventHandler::ShowResult(int slot) {
  if (controls_.GetSplit()) {
    RenderAndRedraw();
  } else {
    Display(slot);
  }
}

void kvxEventHandler::Zoom(int tool, Point pointer) {
  Point anchor = controls_.GetSampleRect() ? anchor_ : pointer;
  if (Halves() == 2) {
    const Point folded = view_.InLeftHalf(pointer);
    anchor.x += folded.x - pointer.x;
    pointer = folded;
  }
  if (tool == kZoomIn) {
    script_.Send("customCursorSet .cdisplay zoom");
    view_.ZoomToRectangle(anchor, pointer, Halves());
    LogPrintf("kvxEventHandler::mouse::zoom_factor = %f sub = %d", view_.zoom, view_.subsample);
  } else {
    view_.ZoomOutAt(pointer);
    LogPrintf("kvxEventHandler::mouse::\tzoom_factor = %f sub = %d", view_.zoom, view_.subsample);
  }
}

// With DynaProxy, no more pixels are keyed than the zoom shows. Buffers that are there serve a
// coarser Proxy, too.
void kvxEventHandler::FollowZoomWithProxy() {
  Redraw();
  const int before = controls_.ProxyStep();
  controls_.SetProxy(view_.DynamicProxy());
  if (controls_.GetProxy() < before && !IsClosing()) RenderAndRedraw();
}

void kvxEventHandler::ClickColorBox(Point pointer) {
  const std::optional<Point> pixel = Swatch::PixelAt(pointer);
  const int tool = controls_.GetMouseTool();
  const bool picks = tool == kMatchColor || tool == kRemoveSpill || tool == kTintShadow ||
                     tool == kSolidBackground;
  if (!pixel || !picks) return;
  if (tool == kMatchColor || tool == kTintShadow) script_.Send("%s", kKeepReadoutColor);
  operations_.ForgetSamplePoints();
  operations_.AddSamplePoint(pixel->x, pixel->y);
  SampleInTurn(*pixel, &kvxEventHandler::PickColor);
}

void kvxEventHandler::PickColor(const WindowOperations::Clicked& clicked, Point pixel) {
  // The renderer's sample points lie within the frame, which may be smaller than the swatch.
  KelImg picked = swatch_.Image();
  picked.data = PixelAddress(picked, pixel.x, pixel.y);
  picked.width = picked.height = 1;
  SetControls(clicked, &picked);
  if (clicked.tool == kTintShadow) DrawPickerFor({kForeground, &swatch_.Image()}, pixel);
  if (clicked.tool == kMatchColor && !controls_.HasColorMatch()) return RenderAndRedraw();
  ShowResult(kComposite);
}

void kvxEventHandler::Motion(Point pointer, Canvas canvas) {
  if (canvas == Canvas::kColorBox) {
    if (const auto pixel = Swatch::PixelAt(pointer))
      DrawPickerFor({kForeground, &swatch_.Image()}, *pixel);
    return;
  }
  if (controls_.GetCancel() || !renderer_.GetFullImage(kForeground)) return;
  const Point last = std::exchange(lastPointer_, pointer);
  const int tool = controls_.GetMouseTool();
  if (CollectsPath(tool)) SampleLine(last, pointer);
  if (tool == kPan) PanBy(pointer.x - last.x, pointer.y - last.y);
  if (tool == kDragWiper && MoveWiper(NearestPixel(pointer))) PaintWiperStrip();

  if (controls_.GetSampleRect()) {
    script_.Send(".cdisplay coords sample_rect %d %d %d %d", std::min(anchor_.x, pointer.x),
                 std::min(anchor_.y, pointer.y), std::max(anchor_.x, pointer.x),
                 std::max(anchor_.y, pointer.y));
  }
  if (controls_.GetSnailTrail() && tool != kDragWiper) {
    script_.Send(".cdisplay create line %d %d %d %d -width 3 -fill #FF0000 -tag snail_trail",
                 last.x, last.y, pointer.x, pointer.y);
  }
}

// Samples what the trail of a drag covers: when a render is running, or the hand is quick, the window
// tells of few places along the way.
void kvxEventHandler::SampleLine(Point from, Point to) {
  const int x = to.x - from.x, y = to.y - from.y;
  const int steps = std::max({std::abs(x), std::abs(y), 1});
  for (int i = 1; i <= steps; ++i) {
    const Point pixel = NearestPixel({from.x + x * i / steps, from.y + y * i / steps});
    operations_.AddSamplePoint(pixel.x, pixel.y);
  }
}

// Moves the items of the canvas; the picture is painted anew when the button is released.
void kvxEventHandler::PanBy(int dx, int dy) {
  view_.MoveBy(dx, dy);
  if (Halves() == 2) return Redraw();  // one photo image holds both halves
  for (const char* item : {"idis", "sampleDot"})
    script_.Send(".cdisplay move %s %d %d", item, dx, dy);
  for (const char* item : {"crop_left", "crop_right"})
    script_.Send(".cdisplay move %s %d %d", item, dx, 0);
  for (const char* item : {"crop_top", "crop_bottom"})
    script_.Send(".cdisplay move %s %d %d", item, 0, dy);
  FollowOutline();
}

// False when the display has no wiper.
bool kvxEventHandler::MoveWiper(Point pixel) {
  const auto moveTo = [&](int at, int size) {
    controls_.SetSplitPercent(std::clamp(ToInt(10000.0 * at / std::max(size - 1, 1)), 0, 10000));
    return true;
  };
  const auto [width, height] = view_.image;
  if (controls_.GetSplit() == kVerticalWiper) return moveTo(pixel.x, width);
  if (controls_.GetSplit() != kHorizontalWiper) return false;
  return moveTo(controls_.GetInvertDisplay() ? height - 1 - pixel.y : pixel.y, height);
}

}  // namespace kvx
