// Updates what surrounds the display: the colour under the pointer, the thumbnails and the colour
// picker.

#include <algorithm>
#include <utility>

#include "event_handler.h"

namespace kvx {
namespace {

// The toolbar's icons show the buffers that these controls name.
constexpr Size kIconBox{74, 48};
constexpr std::pair<const char*, Control> kIcons[] = {{".ifgr", Control::ForegroundView},
                                                      {".ifgi", Control::OverlayView},
                                                      {".imai", Control::MatteView},
                                                      {".icoi", Control::CompositeView}};

constexpr Size kThumbnailBox{38, 26};
// kMainForeground feeds two photos, so one valid buffer fills both of them.
constexpr std::pair<const char*, Buffer> kThumbnails[] = {
    {".fg_thumb", kForeground},       {".bg_thumb", kBackground},   {".cp_thumb", kCleanPlate},
    {".gr_thumb", kGarbageMatte},     {".ho_thumb", kHoldoutMatte}, {".pfg_thumb", kMainForeground},
    {".pfga_thumb", kMainForeground}, {".mat_thumb", kMainMatte},   {".comp_thumb", kComposite},
    {".shad_thumb", kShadowMatte},    {".snp_thumb", kSnapshot},    {".oly_thumb", kOverlay}};

// Both ranges are half open, so the pixel -1, -1 that ShowReadout uses for a position beside the
// swatch is rejected too.
bool Holds(const KelImg& image, Point pixel) {
  return pixel.x >= 0 && pixel.x < image.width && pixel.y >= 0 && pixel.y < image.height;
}

}  // namespace

// The colour of a pixel, in the image's own range. In a buffer that was computed with Proxy, it is
// that of the nearest computed pixel.
Triple kvxEventHandler::ColorAt(const ShownBuffer& buffer, Point pixel) const {
  const KelImg& image = *buffer.image;
  // Slots before kCorrectedForeground are read pixel by pixel, the others in steps of the proxy.
  const int step = buffer.slot < kCorrectedForeground ? 1 : controls_.ProxyStep();
  const auto computed = [step](int at, int size) {
    // Finds the start of the cell and stops at the last whole one. At step 4, 302 rows hold 75
    // cells, so row 301 is limited to cell 74 and read at row 296. The clamp also catches
    // positions outside the image, which ShowReadout needs when it reads the matte before it has
    // called Holds.
    return std::clamp(at / step, 0, std::max(size / step - 1, 0)) * step;
  };
  const int x = computed(pixel.x, image.width), y = computed(pixel.y, image.height);
  const auto read = [&](int component) {
    const int value = ToInt(ReadComponent(image, x, y, component));
    // In a one-bit image, order is the mask of the pixel's bit within the value read.
    return image.type != KEL_ONE_BIT ? value : value & image.order ? 255 : 0;
  };
  const ChannelOffsets at = GetChannelOffsets(image);
  return {read(at.r), read(at.g), read(at.b)};
}

void kvxEventHandler::ShowReadout(Point pointer, Canvas canvas) {
  ShownBuffer source = Current();
  if (controls_.GetCancel() || !source.image) return;
  // Stays at full opacity, in the source's own range, unless a matte is read below.
  int alpha = ToInt(source.image->maxValue);
  const bool flip = controls_.GetInvertDisplay();
  Point pixel;
  if (canvas == Canvas::kColorBox) {
    source = {kForeground, &swatch_.Image()};
    pixel = Swatch::PixelAt(pointer).value_or(Point{-1, -1});
  } else {
    // Without a comparison image a split is ignored, so the source is not replaced by an empty
    // one.
    const int split = Comparison().image ? controls_.GetSplit() : kNoSplit;
    // Side by side, both halves show the same pixels, so a pointer in the right half is first
    // moved to its place in the left one.
    pixel = view_.ToImage(split == kSideBySide ? view_.InLeftHalf(pointer) : pointer);
    if ((split == kVerticalWiper && pixel.x < WiperPixel(view_.image.width)) ||
        (split == kHorizontalWiper && pixel.y >= WiperRow()) ||
        (split == kSideBySide && pointer.x <= view_.display.width / 2))
      source = Comparison();
    // Follows the wiper tests, which compare rows as they lie on the display.
    if (flip) pixel.y = view_.FlippedRow(pointer.y);
    const size_t matte = renderer_.MatteBufferIndex();
    if (playing_) {
      source = Shown(kForeground);  // whatever was on display: nobody keys the frames that play
    } else if (const KelImg* image = renderer_.GetFullImage(matte);
               image && controls_.HasBacking()) {
      alpha = ColorAt({matte, image}, pixel)[0];
    }
  }
  if (!Holds(*source.image, pixel)) return;

  const auto [r, g, b] = ColorAt(source, pixel);
  // The fill takes two hex digits per channel, so of the 16-bit value 12291, or 0x3003, only 30 is
  // used.
  const int shift = source.image->type == KEL_16_BIT ? 8 : 0;
  for (const char* widget : {".ccolorbox", ".cStatus"}) {
    const auto show = [&](const char* item, int number) {
      script_.Send("%s itemconfigure %s -text \"%04d\"\n", widget, item, number);
    };
    if (canvas == Canvas::kDisplay) {
      show("mpos_x", pixel.x);
      // Mirrors the row back to its place on the display: with 302 rows, image row 170 is reported
      // as 131.
      show("mpos_y", flip ? view_.image.height - 1 - pixel.y : pixel.y);
    }
    show("mcol_r", r);
    show("mcol_g", g);
    show("mcol_b", b);
    show("mcol_a", alpha);
    script_.Send("%s itemconfigure cbox -fill #%02X%02X%02X\n", widget, r >> shift, g >> shift,
                 b >> shift);
  }
}

void kvxEventHandler::UpdateThumbs() {
  const auto draw = [&](const char* photo, int slot, Size box) {
    // A buffer that is not valid keeps its old thumbnail.
    if (slot < 0 || slot >= kBuffers || !renderer_.GetBufferNames().IsValid(slot)) return;
    // A fitted picture may leave part of the box free, where the previous thumbnail would
    // otherwise remain.
    window_.BlankPhoto(photo);
    if (!view_.placed) return;
    const Size enlarged{box.width * window_.Density(), box.height * window_.Density()};
    ThumbnailTransfer({static_cast<size_t>(slot), renderer_.GetFullImage(slot)}, enlarged,
                      controls_)
        .Put(window_, photo, scratch_);
  };
  for (const auto& [photo, control] : kIcons) draw(photo, controls_.Get(control)[0], kIconBox);
  for (const auto& [photo, slot] : kThumbnails) draw(photo, slot, kThumbnailBox);
}

void kvxEventHandler::DrawPicker(const Color& base) {
  // Must precede Block, which points into the swatch's pixels. ShowReadout later reads the same
  // pixels.
  swatch_.Fill(base);
  window_.PutBlock(".color_picker_lg", swatch_.Block(window_.Density()));
}

void kvxEventHandler::DrawPickerFor(const ShownBuffer& buffer, Point pixel) {
  if (!buffer.image) return;
  const auto [r, g, b] = ColorAt(buffer, pixel);
  // DrawPicker takes shares of full intensity, so 51 of 255 becomes 0.2.
  const double full = buffer.image->maxValue;
  DrawPicker({r / full, g / full, b / full});
}

}  // namespace kvx
