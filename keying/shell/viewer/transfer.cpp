#include "transfer.h"

#include <algorithm>
#include <cstring>

#include "buffer_names.h"

namespace kvx {
namespace {

constexpr int kColorChannels = 3;  // DisplayChannel below this shows one of them as grey
constexpr int kSecondField = 2;    // of Interlaced

bool IsComputedMatte(size_t slot) {
  return slot == kShadowChannel || slot == kMainMatte || slot == kCleanupMatte ||
         slot == kShadowedMatte || slot == kShadowMatte;
}

bool IsMatte(size_t slot) {
  return IsComputedMatte(slot) || slot == kGarbageMatte || slot == kHoldoutMatte;
}

// A block over all pixels from `first` to the far edges of the image, or an empty one. At a Proxy
// above 1 only those at multiples of it from the top left hold results, and only in whole cells: the
// cuts then say how many pixels and rows of the image the first cell has before `first`, or, when
// negative, how many are missing after it.
Transfer PixelsFrom(const ShownBuffer& buffer, Point first, int channel,
                    const ControlTable& controls) {
  const KelImg& image = *buffer.image;
  const int step = controls.ProxyStep();
  const auto lowered = [step](int at) { return at - at % step; };
  const bool flip = controls.GetInvertDisplay();
  const int lastRow = lowered(image.height) - step;
  const int x = lowered(first.x);
  const int y = flip ? std::min(lowered(image.height - 1 - first.y), lastRow) : lowered(first.y);

  Transfer transfer;
  if (x >= lowered(image.width) || y < 0 || y > lastRow) return transfer;
  transfer.cutX = first.x - x;
  transfer.cutY = flip ? first.y - (image.height - step - y) : first.y - y;
  PhotoBlock& block = transfer.block;
  block.pixels = reinterpret_cast<const uint8_t*>(PixelAddress(image, x, y));
  block.width = lowered(image.width) - x;
  block.height = (flip ? y : lastRow - y) + 1;
  block.pitch = flip ? -image.rowStride : image.rowStride;
  block.pixelSize = image.pixelStride << (image.shift - 1);

  const ChannelOffsets at = GetChannelOffsets(image);
  block.offsets = {at.r, at.g, at.b};
  if (image.channels < kColorChannels || IsMatte(buffer.slot)) {
    block.offsets.fill(at.a);
  } else if (channel >= 0 && channel < kColorChannels) {
    block.offsets.fill(int{block.offsets[channel]});
  }
  // Of 16 bits the high byte is shown.
  for (int& offset : block.offsets)
    offset = offset * BytesPerComponent(image.type) + (image.type == KEL_16_BIT);

  if (image.type == KEL_FLOAT) transfer.conversion = Transfer::Conversion::kFromFloat;
  if (image.type == KEL_ONE_BIT) {
    transfer.conversion = Transfer::Conversion::kFromBit;
    transfer.mask = static_cast<uint8_t>(image.order);
  }
  return transfer;
}

// A block of the pixels that a transfer shows, with each component passed through `convert`. Where
// cells are cut they are repeated here, else by Tk.
template <int kChannels, typename Convert>
PhotoBlock Converted(const Transfer& transfer, std::vector<uint8_t>& scratch, Convert convert) {
  const PhotoBlock& source = transfer.block;
  const bool isCut = transfer.cutX || transfer.cutY;
  const int zoomX = isCut ? source.zoomX : 1, zoomY = isCut ? source.zoomY : 1;
  int width = ((source.width - 1) / source.subsample + 1) * zoomX - transfer.cutX;
  int height = ((source.height - 1) / source.subsample + 1) * zoomY - transfer.cutY;
  if (isCut) {
    width = std::min(width, source.shownWidth);
    height = std::min(height, source.shownHeight);
  }
  PhotoBlock block = source;
  if (width < 1 || height < 1) {
    block.width = 0;
    return block;
  }
  const ptrdiff_t step = ptrdiff_t{source.pixelSize} * source.subsample;
  const std::array offsets = source.offsets;
  scratch.resize(size_t(width) * height * kChannels);
  uint8_t* to = scratch.data();
  for (int y = 0; y < height; ++y) {
    const uint8_t* const row =
        source.pixels + ptrdiff_t{(y + transfer.cutY) / zoomY} * source.subsample * source.pitch;
    for (int x = 0; x < width; ++x) {
      const uint8_t* const pixel = row + (x + transfer.cutX) / zoomX * step;
      for (int i = 0; i < kChannels; ++i) *to++ = convert(pixel + offsets[i]);
    }
  }
  block.pixels = scratch.data();
  block.width = width;
  block.height = height;
  block.pitch = width * kChannels;
  block.pixelSize = kChannels;
  block.offsets = kChannels == 1 ? std::array{0, 0, 0} : std::array{0, 1, 2};
  block.subsample = 1;
  if (isCut) block.zoomX = block.zoomY = 1;
  return block;
}

// One direction of a region on a pane.
struct Span {
  int first = 0, count = 0;  // the visible pixels of the image
  int at = 0, shown = 0;     // where they go on the pane, and how much of it they take
};

Span VisibleSpan(int first, int last, int pan, int paneSize, const Viewport& view) {
  const int64_t start = int64_t{view.Scaled(first)} + pan, end = start + view.Scaled(last - first);
  if (start >= paneSize || end <= 0) return {};
  const int cutBefore = start < 0 ? ToInt(-start / view.zoom) : 0;
  const int cutBehind = end > paneSize ? ToInt((end - paneSize) / view.zoom) : 0;
  Span span{first + cutBefore, last - first - cutBefore - cutBehind,
            static_cast<int>(std::max<int64_t>(start, 0))};
  span.shown = std::min(view.Scaled(span.count), paneSize - span.at);
  return span;
}

}  // namespace

void Transfer::Put(TkWindow& window, const char* photo, std::vector<uint8_t>& scratch) const {
  if (block.width < 1 || block.height < 1) return;
  const auto asIs = [](const uint8_t* at) { return *at; };
  const auto inverted = [](const uint8_t* at) { return static_cast<uint8_t>(~*at); };
  const auto fromBit = [bit = mask](const uint8_t* at) -> uint8_t { return *at & bit ? 255 : 0; };
  const auto fromFloat = [](const uint8_t* at) {
    float share;
    std::memcpy(&share, at, sizeof share);
    return ToInt<uint8_t>(share * 255.0 + 0.5);
  };
  switch (conversion) {
    case Conversion::kAsIs:
      if (!cutX && !cutY) return window.PutBlock(photo, block);
      return window.PutBlock(photo, Converted<kColorChannels>(*this, scratch, asIs));
    case Conversion::kInverted:
      return window.PutBlock(photo, Converted<1>(*this, scratch, inverted));
    case Conversion::kFromBit:
      return window.PutBlock(photo, Converted<1>(*this, scratch, fromBit));
    case Conversion::kFromFloat:
      return window.PutBlock(photo, Converted<kColorChannels>(*this, scratch, fromFloat));
  }
}

std::optional<Transfer> RegionTransfer(const ShownBuffer& buffer, const ImgRect& region, Pane pane,
                                       const Viewport& view, const ControlTable& controls) {
  if (!buffer.image) return std::nullopt;
  const ImgRect inside =
      kvxImgUtils::Intersect(region, {0, 0, buffer.image->width, buffer.image->height});
  if (!inside.IsValid()) return std::nullopt;
  const int paneWidth = pane == Pane::kWhole ? view.display.width : view.display.width / 2;
  const Span across = VisibleSpan(inside.x0, inside.x1, view.pan.x, paneWidth, view);
  const Span down = VisibleSpan(inside.y0, inside.y1, view.pan.y, view.display.height, view);
  if (across.count < 1 || down.count < 1) return std::nullopt;

  const int step = controls.ProxyStep();
  const int field = step == 1 ? controls.GetInterlaced() : 0;
  const int firstRow = field ? down.first / 2 * 2 + (field == kSecondField) : down.first;
  Transfer transfer =
      PixelsFrom(buffer, {across.first, firstRow}, controls.GetDisplayChannel(), controls);
  transfer.part = {across.first, down.first, across.first + across.count, down.first + down.count};
  if (controls.GetInvertMattes() && IsComputedMatte(buffer.slot))
    transfer.conversion = Transfer::Conversion::kInverted;

  PhotoBlock& block = transfer.block;
  if (field) transfer.cutY = down.first % 2;  // a row of the field is shown over two
  block.width = std::min(block.width, across.count + transfer.cutX);
  block.height = std::min(block.height, down.count + std::max(transfer.cutY, 0));
  block.subsample = std::max(step, view.subsample);
  block.zoomX = block.zoomY = block.subsample / view.subsample * std::max(ToInt(view.zoom), 1);
  if (field) {  // every second row, twice as tall
    block.height = (block.height + 1) / 2;
    block.pitch *= 2;
    block.zoomY *= 2;
  }
  block.x = across.at + (pane == Pane::kRightHalf ? paneWidth : 0);
  transfer.cutX = view.Scaled(transfer.cutX);
  transfer.cutY = view.Scaled(transfer.cutY);
  const int missing = std::max(-transfer.cutY, 0);
  transfer.cutY += missing;
  block.y = down.at + missing;
  block.shownWidth = across.shown;
  block.shownHeight = down.shown - missing;
  return transfer;
}

Transfer ThumbnailTransfer(const ShownBuffer& buffer, Size box, const ControlTable& controls) {
  Transfer transfer = PixelsFrom(buffer, {0, 0}, kColorChannels, controls);
  transfer.cutX = transfer.cutY = 0;
  PhotoBlock& block = transfer.block;
  if (!block.pixels) return transfer;
  const int step = controls.ProxyStep();
  const double width = buffer.image->width / step, height = buffer.image->height / step;
  // The scale has single precision, the divisions by it double: 720 pixels in 38 become 37.
  float scale = static_cast<float>(width / box.width);
  const bool isTall = ToInt(height / scale) > box.height;
  if (isTall) scale = static_cast<float>(height / box.height);
  scale = std::max(scale, 1.0f);
  block.shownWidth = ToInt(width / scale);
  block.shownHeight = ToInt(height / scale);
  block.x = std::max((box.width - block.shownWidth) / 2, 0);
  block.y = std::max((box.height - block.shownHeight) / 2, 0);
  block.subsample = ToInt(scale) * step;
  return transfer;
}

}  // namespace kvx
