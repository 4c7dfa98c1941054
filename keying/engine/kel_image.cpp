#include "kel_image.h"

#include <bit>
#include <limits>
#include <utility>

#include "control_values.h"

namespace kvx {

int BytesPerComponent(uint32_t type) {
  switch (type) {
    case KEL_8_BIT:
    case KEL_ONE_BIT:
      return 1;
    case KEL_16_BIT:
      return 2;
    case KEL_FLOAT:
      return 4;
    default:
      return 0;
  }
}

KelImg MakeKelImg(void* data, uint32_t type, int width, int height, int channels, int rowPad,
                  int order, int shift) {
  const int bytes = BytesPerComponent(type);
  const int64_t row = (int64_t{rowPad} + (int64_t{channels} * width << (shift - 1))) * bytes;
  return {.width = width,
          .height = height,
          .channels = channels,
          .rowPad = rowPad,
          .shift = shift,
          .type = type,
          .order = order,
          .data = data,
          .pixelStride = channels * bytes,
          .rowStride = row == static_cast<int32_t>(row) ? static_cast<int32_t>(row) : 0,
          .maxValue = type == KEL_FLOAT    ? 1.0f
                      : type == KEL_16_BIT ? 65535.0f
                                           : 255.0f};
}

KelImg EveryPixel(const KelImg& image, int step) {
  KelImg reduced = image;
  reduced.width /= step;
  reduced.height /= step;
  reduced.shift += std::countr_zero(static_cast<unsigned>(step));
  reduced.rowStride *= step;
  return reduced;
}

bool IsImage(const KelImg& image) {
  return image.data && image.width > 0 && image.height > 0 && image.channels >= 1 &&
         image.channels <= 4 && image.rowPad >= 0 && image.shift >= 1 && image.shift <= 4 &&
         image.pixelStride > 0 && image.rowStride > 0;
}

double ReadComponent(const KelImg& image, int x, int y, int component) {
  const std::byte* pixel = PixelAddress(image, x, y);
  switch (image.type) {
    case KEL_16_BIT:
      return reinterpret_cast<const uint16_t*>(pixel)[component];
    case KEL_FLOAT:
      return reinterpret_cast<const float*>(pixel)[component];
    default:
      return reinterpret_cast<const uint8_t*>(pixel)[component];
  }
}

int ChannelOffset(int order, int channel) {
  static constexpr int kOffsets[][4] = {
      {0, 1, 2, 3}, {1, 2, 3, 0}, {3, 2, 1, 0}, {2, 1, 0, 3}, {1, 0, 3, 2}};
  if (order & kGrayIsAlpha) return ChannelOffset(order & ~kGrayIsAlpha, channel == 3 ? 0 : channel);
  if (channel < 0 || channel > 3 || order < KEL_RGBA || order > KEL_GRAB) return channel;
  return kOffsets[order][channel];
}

ChannelOffsets GetChannelOffsets(const KelImg& image) {
  const int alpha = ChannelOffset(image.order, 3);
  const auto place = [&](int channel) {
    int offset = ChannelOffset(image.order, channel);
    // Without an alpha the colours behind its place move up.
    if (image.channels == 3 && offset > alpha) --offset;
    return offset < image.channels ? offset : 0;
  };
  return {place(0), place(1), place(2), place(3)};
}

int KeyChannelIndex(int colorIndex, int role) {
  if (colorIndex == kGreenBacking && role > 0 && role < 3) return 3 - role;
  if (colorIndex == kRedBacking && role >= 0 && role < 3) return 2 - role;
  return role;
}

RoleOffsets GetRoleOffsets(const KelImg& image, int colorIndex) {
  const ChannelOffsets at = GetChannelOffsets(image);
  const int channels[] = {at.r, at.g, at.b};
  return {channels[KeyChannelIndex(colorIndex, 0)], channels[KeyChannelIndex(colorIndex, 1)],
          channels[KeyChannelIndex(colorIndex, 2)]};
}

}  // namespace kvx
