// Draws the display: the picture in the photo image .idisplay, and over it the labels, the wiper,
// the sample dot, the crop guides and the matte's outline, which are items of the canvas.

#include <algorithm>
#include <charconv>
#include <iterator>
#include <string_view>
#include <utility>

#include "event_handler.h"
#include "log.h"
#include "matte_outline.h"

namespace kvx {
namespace {

constexpr const char* kPhoto = ".idisplay";
constexpr int kLabelMargin = 32;

bool IsSlot(int slot) { return slot >= 0 && slot < kBuffers; }

bool IsKeyed(int slot) { return slot >= kCorrectedForeground && slot <= kShadowMatte; }

}  // namespace

// The buffer that stands for a slot. Mattes and processed foregrounds have one for each stage, and
// the last is meant. Until there is a backing nothing is keyed, and the shot stands for the
// results.
ShownBuffer kvxEventHandler::Shown(int slot) const {
  if (!IsSlot(slot)) return {};
  size_t shown = renderer_.ResolveBufferIndex(slot);
  if (!renderer_.GetFullImage(shown)) shown = slot;
  if (IsKeyed(slot) && !controls_.HasBacking()) shown = kForeground;
  if (slot == kOverlay && controls_.IsClassic()) shown = kForeground;  // it has no overlay
  return {shown, renderer_.GetFullImage(shown)};
}

void kvxEventHandler::Select(int slot) {
  if (!controls_.GetSplit() || pick_ == Side::kCurrent) {
    controls_.SetCurrBuff(slot);
  } else if (pick_ || (slot != controls_.GetCurrBuff() && slot != controls_.GetCurrBuff2())) {
    controls_.SetCurrBuff2(slot);
  }
  pick_.reset();
}

void kvxEventHandler::Display(int slot) {
  BufferNameTable& buffers = renderer_.GetBufferNames();
  // Before the first render no buffer but the inputs exists: the comparison starts with the shot.
  if (!IsSlot(controls_.GetCurrBuff2()) || !buffers.IsPresent(controls_.GetCurrBuff2()))
    controls_.SetCurrBuff2(kForeground);
  const auto lastStage = [&] { return static_cast<int>(renderer_.ResolveBufferIndex(slot)); };
  LogPrintf("kvxEventHandler::display::%s (%s)", pick_ == Side::kCurrent ? "current" : "comparison",
            buffers.GetName(slot));
  if (IsSlot(slot) && (buffers.IsPresent(slot) || buffers.IsPresent(lastStage())))
    Select(lastStage());

  if (slot == kOverlay) buffers.Invalidate(kOverlay);
  if (renderer_.IsBusy()) Redraw();  // with what there is
  queue_.Run("display", [this, slot, &buffers] {
    // Only the renderer can tell whether a control has changed since the buffer was made.
    LogPrintf("kvxEventHandler:image not clean, rendering");
    renderer_.process();
    // Redraw repeats a render that was stopped.
    const bool isDone = Shown(slot).image && buffers.IsValid(Shown(slot).slot);
    if (!isDone && !renderer_.WasAborted()) {
      LogPrintf("kvxEventHandler::image cannot be rendered::display failed");
      return;
    }
    renderer_.Record(Control::CurrBuff);
    script_.Send("focus .cdisplay");
    Redraw();
  });
}

void kvxEventHandler::RenderAndRedraw() {
  if (renderer_.IsBusy()) Redraw();  // with what there is
  queue_.Run("picture", [this] {
    renderer_.process();
    Redraw();
  });
}

void kvxEventHandler::InitDisplay(Size canvas) {
  view_.image = {renderer_.GetWidth(), renderer_.GetHeight()};
  view_.Resize(canvas);
  painted_.reset();
}

void kvxEventHandler::Redraw() {
  if (IsClosing()) return;
  const KelImg* const image = Current().image;
  view_.image =
      image ? Size{image->width, image->height} : Size{renderer_.GetWidth(), renderer_.GetHeight()};
  if (controls_.GetNodeView()) {
    Paint({});
    return PlaceHandles();
  }
  script_.Send(".cStatus itemconfigure mpct -text \"%d \"\n", ToInt(view_.zoom * 100));
  view_.SnapPan();
  script_.Send(".cdisplay coords idis 0 0 ");
  Paint(PlanPicture());
  paintedWiper_ =
      controls_.GetSplit() == kHorizontalWiper ? WiperRow() : WiperPixel(view_.image.width);

  const bool sideBySide = controls_.GetSplit() == kSideBySide;
  if (sideBySide) {
    const int middle = view_.display.width / 2;
    script_.Send(".cdisplay coords divider %d %d %d %d", middle - 1, 0, middle + 1,
                 view_.display.height);
  } else {
    script_.Send(".cdisplay coords divider 0 0 0 0");
  }
  PlaceLabels();
  PlaceHandles();
  if (controls_.GetOutlineView() && !renderer_.IsBusy()) DrawOutline();
  if (renderer_.WasAborted() && !renderer_.IsBusy()) queue_.Render();
}

void kvxEventHandler::PlaceHandles() {
  if (IsClosing()) return;
  if (controls_.GetNodeView()) return HideMarks();
  PlaceWiper();
  if (controls_.GetEvent()) return;  // one of the others is being dragged
  PlaceSampleDot();
  PlaceGuides(controls_.GetGuides() && controls_.GetSplit() != kSideBySide);
}

// Where the wiper stands along a side of the image.
int kvxEventHandler::WiperPixel(int size) const {
  return static_cast<int>(int64_t{size} * std::clamp(controls_.GetSplitPercent(), 0, 10000) /
                          10000);
}

// While one field is shown, the wiper stands between pairs of rows.
int kvxEventHandler::WiperRow() const {
  const int row = WiperPixel(view_.image.height);
  return controls_.GetInterlaced() && controls_.ProxyStep() == 1 ? row / 2 * 2 : row;
}

std::vector<Transfer> kvxEventHandler::PlanPicture() const {
  std::vector<Transfer> transfers;
  const ShownBuffer current = Current(), comparison = Comparison();
  if (!current.image || !view_.placed || controls_.GetHideDisplay()) return transfers;
  const auto add = [&](const ShownBuffer& buffer, const ImgRect& region, Pane pane = Pane::kWhole) {
    if (const auto transfer = RegionTransfer(buffer, region, pane, view_, controls_))
      transfers.push_back(*transfer);
  };
  const auto [width, height] = view_.image;
  switch (comparison.image ? controls_.GetSplit() : kNoSplit) {
    case kVerticalWiper:
      add(comparison, {0, 0, WiperPixel(width), height});
      add(current, {WiperPixel(width), 0, width, height});
      break;
    case kHorizontalWiper:
      add(current, {0, 0, width, WiperRow()});
      add(comparison, {0, WiperRow(), width, height});
      break;
    case kSideBySide:
      add(current, {0, 0, width, height}, Pane::kRightHalf);
      add(comparison, {0, 0, width, height}, Pane::kLeftHalf);
      break;
    default:
      add(current, {0, 0, width, height});
  }
  return transfers;
}

void kvxEventHandler::Paint(std::vector<Transfer> transfers) {
  Painting painting{std::move(transfers), {}};
  for (const Transfer& transfer : painting.transfers) {
    painting.revisions.push_back(renderer_.PixelRevision(transfer.part));
    // The renderer keys what is visible first.
    controls_.SetDetailRectX(transfer.part.x0);
    controls_.SetDetailRectY(transfer.part.y0);
    controls_.SetDetailRectW(transfer.part.x1 - transfer.part.x0);
    controls_.SetDetailRectH(transfer.part.y1 - transfer.part.y0);
  }
  const bool coversTheSame = painted_ && painted_->transfers == painting.transfers;
  if (coversTheSame && painted_->revisions == painting.revisions) return;
  if (!coversTheSame) window_.BlankPhoto(kPhoto);
  for (const Transfer& transfer : painting.transfers) transfer.Put(window_, kPhoto, scratch_);
  painted_ = std::move(painting);
}

// While the wiper is dragged, only the strip that it has passed over is painted.
void kvxEventHandler::PaintWiperStrip() {
  if (controls_.GetNodeView() || controls_.GetHideDisplay() || !view_.placed) return;
  script_.Send(".ccolorbox itemconfigure zpc -text \"%d percent\"\n", ToInt(view_.zoom * 100));
  PlaceWiper();
  const bool vertical = controls_.GetSplit() == kVerticalWiper;
  const int now = vertical ? WiperPixel(view_.image.width) : WiperRow();
  const int before = std::exchange(paintedWiper_, now);
  if (now == before || !Comparison().image) return;

  // The strip overlaps what is right already, so that rounding leaves no gap.
  const int cell = 2 * std::max(controls_.ProxyStep(), view_.subsample);
  const int first = now > before ? (before / cell - 1) * cell : now;
  const int last = now > before ? now : before + cell;
  // The comparison lies left of a vertical wiper, and below a horizontal one.
  const ShownBuffer uncovered = (now > before) == vertical ? Comparison() : Current();
  const ImgRect strip = vertical ? ImgRect{first, 0, last, view_.image.height}
                                 : ImgRect{0, first, view_.image.width, last};
  if (const auto transfer = RegionTransfer(uncovered, strip, Pane::kWhole, view_, controls_))
    transfer->Put(window_, kPhoto, scratch_);
  painted_.reset();
}

// The items that mark places in the picture, or name it, would lie across the node tree.
void kvxEventHandler::HideMarks() {
  PlaceGuides(false);
  script_.Send(".cdisplay coords divider 0 0 0 0");
  script_.Send(".cdisplay itemconfigure {cur_buf_text || comp_buf_text} -text {}");
  script_.Send(
      ".cdisplay itemconfigure {wiper || wipertab || sampleDot || cur_buf_text_plate ||"
      " comp_buf_text_plate} -state hidden");
}

void kvxEventHandler::PlaceWiper() {
  const Point at = view_.ToDisplay({WiperPixel(view_.image.width), WiperPixel(view_.image.height)});
  if (!controls_.GetSplit()) {
    script_.Send("position_wiper 0 0");
  } else if (controls_.GetSplit() == kHorizontalWiper) {
    script_.Send("position_wiper %d %d", 0, at.y);
  } else {
    script_.Send("position_wiper %d %d", at.x, view_.display.height);
  }
}

void kvxEventHandler::PlaceLabels() {
  const auto label = [&](const char* item, const ShownBuffer& buffer, int x, int y) {
    script_.Send(".cdisplay itemconfigure %s -text {%s %s}", item,
                 buffer.image ? renderer_.GetBufferNames().GetName(buffer.slot) : "", "");
    script_.Send(".cdisplay coords %s %d %d", item, x, y);
  };
  const int width = view_.display.width, margin = kLabelMargin * window_.Density();
  const int bottom = view_.display.height - margin;
  if (!controls_.GetSplit()) {
    label("cur_buf_text", Current(), width / 2, bottom);
    script_.Send(".cdisplay itemconfigure comp_buf_text -text {}");
  } else if (controls_.GetSplit() == kHorizontalWiper) {
    label("cur_buf_text", Current(), width / 2, margin);
    label("comp_buf_text", Comparison(), width / 2, bottom);
  } else {
    label("cur_buf_text", Current(), width / 4 * 3, bottom);
    label("comp_buf_text", Comparison(), width / 4, bottom);
  }
}

void kvxEventHandler::PlaceSampleDot() {
  if (!controls_.GetSampleDot() || controls_.GetSplit() == kSideBySide) {
    script_.Send("position_sample_dot 0  [winfo screenheight .]");
    return;
  }
  const double y = controls_.GetSampleY();
  const Point at =
      view_.ToDisplay({controls_.GetSampleX(),
                       ToInt(controls_.GetInvertDisplay() ? renderer_.GetHeight() - 1 - y : y)});
  script_.Send(".cdisplay raise sampleDot idis");
  script_.Send("position_sample_dot %d %d", at.x, at.y);
}

void kvxEventHandler::PlaceGuides(bool visible) {
  Point first, last;
  Size length;
  if (visible) {
    // The left and the top guide lie on the far edge of their pixel.
    first = view_.ToDisplay({controls_.GetCropLeft(), controls_.GetCropTop()});
    first = {ToInt(first.x + view_.zoom - 1), ToInt(first.y + view_.zoom - 1)};
    last = view_.ToDisplay({controls_.GetCropRight(), controls_.GetCropBottom()});
    length = view_.display;
  }
  script_.Send(
      ".cdisplay coords crop_left %d 0 %d %d\n.cdisplay coords crop_top 0 %d %d %d\n"
      ".cdisplay coords crop_right %d 0 %d %d\n.cdisplay coords crop_bottom 0 %d %d %d",
      first.x, first.x, length.height, first.y, length.width, first.y, last.x, last.x,
      length.height, last.y, length.width, last.y);
}

// Traces the matte anew when it has changed, else moves the lines that there are.
void kvxEventHandler::DrawOutline() {
  const size_t slot = renderer_.MatteBufferIndex();
  if (!renderer_.GetBufferNames().IsValid(slot)) return;
  const KelImg& matte = *renderer_.GetFullImage(slot);
  const uint64_t revision = renderer_.PixelRevision({0, 0, matte.width, matte.height});
  if (outlineView_ && outlineRevision_ == revision) return FollowOutline();
  outlineRevision_ = revision;
  script_.Send(".cdisplay delete matte_line");
  const MatteOutline outline = TraceOutline(matte, controls_.ProxyStep());
  LogPrintf("matte contains %d segments", static_cast<int>(outline.segments));
  const bool flip = controls_.GetInvertDisplay();
  std::vector<double> points;
  for (const std::vector<Point>& line : outline.lines) {
    points.clear();
    for (const auto [x, y] : line) {
      points.push_back(x * view_.zoom + view_.pan.x);
      points.push_back((flip ? matte.height - 1 - y : y) * view_.zoom + view_.pan.y);
    }
    window_.CreateLine(".cdisplay", points, "#808080", "matte_line");
  }
  script_.Send(".cdisplay lower matte_line idis");
  outlineView_ = view_;
}

// Keeps the outline's items on the picture when that has been zoomed or moved.
void kvxEventHandler::FollowOutline() {
  if (!outlineView_) return;
  const Viewport before = *std::exchange(outlineView_, view_);
  if (const double factor = view_.zoom / before.zoom; factor != 1) {
    // Unlike printf's, the decimal point of std::to_chars doesn't follow the host's locale.
    char digits[32];
    const std::string_view by(digits, std::to_chars(digits, std::end(digits), factor).ptr);
    window_.Call({".cdisplay", "scale", "matte_line", std::to_string(before.pan.x),
                  std::to_string(before.pan.y), by, by});
  }
  if (view_.pan != before.pan)
    script_.Send(".cdisplay move matte_line %d %d", view_.pan.x - before.pan.x,
                 view_.pan.y - before.pan.y);
}

}  // namespace kvx
