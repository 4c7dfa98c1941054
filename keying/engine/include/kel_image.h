// Access to the pixels that a KelImg record describes. The record owns nothing and checks nothing:
// its maker is responsible for the memory behind it.
//
// The engine computes with components of 8 and 16 bits. Loops over pixels are templates on the
// component type, WithComponentType picks the right one:
//
//   WithComponentType(image, [&](auto zero) {
//     using T = decltype(zero);
//     const Pixels<T> pixels(image);
//     for (int y = 0; y < image.height; ++y) {
//       T* pixel = pixels.Row(y);
//       for (int x = 0; x < image.width; ++x, pixel += pixels.step) ...
//     }
//   });
#pragma once

#include <cstddef>
#include <cstdint>

#include "kvx32.h"

namespace kvx {

// A record over `data`, with `shift` 2, 3 or 4 over every second, fourth or eighth pixel of it.
// `order` is the pixel order, or the mask of a one-bit image.
KelImg MakeKelImg(void* data, uint32_t type, int width, int height, int channels, int rowPad,
                  int order, int shift = 1);

// A record over every `step`th pixel and row of an image: 1, 2, 4 or 8.
KelImg EveryPixel(const KelImg& image, int step);

// Whether a record can be that of an image: known type and channels, a size, and rows whose strides
// fit their fields.
bool IsImage(const KelImg& image);

int BytesPerComponent(uint32_t type);  // 0 for an unknown type

inline std::byte* RowAddress(const KelImg& image, int y) {
  return static_cast<std::byte*>(image.data) + ptrdiff_t{y} * image.rowStride;
}

inline std::byte* PixelAddress(const KelImg& image, int x, int y) {
  return RowAddress(image, y) + (ptrdiff_t{x} * image.pixelStride << (image.shift - 1));
}

// A component of any type but the one-bit images, as a number of the image's own range.
double ReadComponent(const KelImg& image, int x, int y, int component);

// Components

// A flag in the pixel order of a matte whose alpha is opaque everywhere: its gray, the red
// component, is read as its alpha.
constexpr int kGrayIsAlpha = 0x10;

// The place in a pixel of channel 0 red, 1 green, 2 blue, 3 alpha. Other numbers are returned as they are.
int ChannelOffset(int order, int channel);

struct ChannelOffsets {
  int r, g, b, a;
};

// The places of all channels in the pixels of an image. A channel that they lack is read from
// component 0: so a one-channel image is grey, and its own alpha.
ChannelOffsets GetChannelOffsets(const KelImg& image);

// Many passes see a pixel not as red, green and blue but as the channel of the backing, S, and the
// two others, P and Q. One formula then serves all backings:
//
//   colour index   P      Q      S
//   0 blue         red    green  blue
//   1 green        red    blue   green
//   2 red          blue   green  red
//
// Controls that hold a colour in this order say so (BackingColor does).
struct RoleOffsets {
  int p, q, s;
};

RoleOffsets GetRoleOffsets(const KelImg& image, int colorIndex);

// The channel, 0 red to 2 blue, that plays role 0 P, 1 Q, 2 S. The mapping is its own inverse.
int KeyChannelIndex(int colorIndex, int role);

// Rows

template <typename T>
struct Pixels {
  explicit Pixels(const KelImg& image)
      : data(static_cast<T*>(image.data)),
        rowStep(image.rowStride / ptrdiff_t{sizeof(T)}),
        step(ptrdiff_t{image.channels} << (image.shift - 1)),
        channels(image.channels) {}

  T* Row(int y) const { return data + y * rowStep; }

  T* data;
  ptrdiff_t rowStep;  // components from a row to the next
  ptrdiff_t step;     // components from a pixel to the next
  int channels;
};

// Calls body with a zero of the image's component type.
template <typename Body>
decltype(auto) WithComponentType(const KelImg& image, Body&& body) {
  return image.type == KEL_16_BIT ? body(uint16_t{}) : body(uint8_t{});
}

// A one-bit image. Up to eight of them share a plane of bytes, each with its own mask: two threads
// may write different rows of them at once, but never different images in the same rows.
class Region {
 public:
  explicit Region(const KelImg& image)
      : data_(static_cast<uint8_t*>(image.data)),
        rowStep_(image.rowStride),
        shift_(image.shift - 1),
        mask_(static_cast<uint8_t>(image.order)) {}

  // The bytes of a row, for the functions below.
  uint8_t* Row(int y) const { return data_ + y * rowStep_; }

  bool Test(const uint8_t* row, int x) const { return row[ptrdiff_t{x} << shift_] & mask_; }
  void Set(uint8_t* row, int x, bool on) const {
    uint8_t& byte = row[ptrdiff_t{x} << shift_];
    byte = static_cast<uint8_t>(on ? byte | mask_ : byte & ~mask_);
  }
  // A whole row, from bytes of 0 or 1.
  void Write(int y, const uint8_t* on, int width) const {
    uint8_t* const row = Row(y);
    const uint8_t mask = mask_, others = static_cast<uint8_t>(~mask_);
    const auto merge = [=](uint8_t byte, uint8_t bit) {
      return static_cast<uint8_t>((byte & others) | (bit ? mask : 0));
    };
    if (shift_ == 0) {
      for (int x = 0; x < width; ++x) row[x] = merge(row[x], on[x]);
    } else {
      for (int x = 0; x < width; ++x)
        row[ptrdiff_t{x} << shift_] = merge(row[ptrdiff_t{x} << shift_], on[x]);
    }
  }

 private:
  uint8_t* data_;
  ptrdiff_t rowStep_;
  int shift_;
  uint8_t mask_;
};

}  // namespace kvx
