/*
 * Draws a page on itself and compares it byte for byte with the same drawing made from a separate
 * copy. For each format, matrix and way of drawing, two pages start with equal bytes; one is its
 * own source, the other reads from a third page. Reading pixels already painted over would make
 * them differ.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "image_paint_server.h"
#include "olm.h"
#include "raster_port.h"

namespace olm {
namespace {

constexpr int kSide = 40;

struct Format {
  ColorFamily family;
  int bits;
};

Ref<ImageObj> NewPage(const Format& format) {
  const ImageLayout layout{.bounds = {0, 0, kSide, kSide}, .bitsPerPixel = format.bits};
  auto page = New<ImageObj>(ColorSpace::NewBase(format.family, false), layout);
  // The low 8 bits of i * i * 7 repeat every 128 bytes; i / 13 breaks that: byte 0 is 0, byte 128
  // is 9.
  for (size_t i = 0; i < page->PixelBytes(); ++i)
    page->Pixels()[i] = static_cast<std::byte>(i * i * 7 + i / 13);
  return page;
}

// A page that is drawn on itself shows what it was before.
TEST(RasterPort, DrawsAPageOnItself) {
  constexpr Format kFormats[] = {{ColorFamily::Gray, 1}, {ColorFamily::Gray, 4},
                                 {ColorFamily::Gray, 8}, {ColorFamily::RGB, 24},
                                 {ColorFamily::RGB, 32}, {ColorFamily::CMYK, 32}};
  // Opposite moves need opposite copying orders: moved by 3, pixel 0 lands on 3, and copying
  // upwards would carry it on to 6.
  constexpr FloatMatrix kMatrices[] = {{1, 0, 0, 1, 0, 5},      {1, 0, 0, 1, 0, -5},
                                       {1, 0, 0, 1, 3, 0},      {1, 0, 0, 1, -3, 0},
                                       {2, 0, 0, 1.5f, -9, -9}, {0, 1, -1, 0, kSide, 0},
                                       {-1, 0, 0, 1, kSide, 0}, {.8f, .3f, -.3f, .8f, 9, 2}};
  using Draw = void(RasterPort&, const Ref<ImageObj>&, const FloatMatrix&);
  constexpr Draw* kWays[] = {
      [](RasterPort& port, const Ref<ImageObj>& image, const FloatMatrix& matrix) {
        // FindPlainDevice refuses an image that shares the device's memory, so the page goes
        // through BasePort::Image, while the copy may be transferred directly.
        port.Image(image, matrix, 0);
      },
      [](RasterPort& port, const Ref<ImageObj>& image, const FloatMatrix& matrix) {
        port.PortOptions(OLMOptionsAdd, OLMOptionAntiAliasPaths | OLMOptionSmoothImages);
        port.SetAlpha(0.5f, false);
        port.Image(image, matrix, 0);
      },
      [](RasterPort& port, const Ref<ImageObj>& image, const FloatMatrix& matrix) {
        port.SetColorServer(New<ImagePaintServer>(image, matrix, 0), {}, false);
        port.Rect(5, 5, 35, 30);
        port.Fill();
      },
      [](RasterPort& port, const Ref<ImageObj>& image, const FloatMatrix& matrix) {
        // For other families both pages stay untouched and compare equal.
        if (image->GetColorSpace()->GetFamily() != ColorFamily::Gray) return;
        port.SetAlphaServer(New<ImagePaintServer>(image, matrix, 0), {}, false);
        port.Rect(0, 0, kSide, kSide);
        port.Fill();
      },
      [](RasterPort& port, const Ref<ImageObj>& image, const FloatMatrix& matrix) {
        if (image->GetColorSpace()->GetFamily() != ColorFamily::Gray) return;
        port.SetAlphaServer(New<ImagePaintServer>(image, matrix, 0), {}, false);
        // The mask is set before the group opens, so it applies when EndGroup paints the group on
        // the page.
        port.StartTransparencyGroup({0, 0, kSide, kSide}, {}, 0);
        port.Rect(0, 0, kSide, kSide);
        port.Fill();
        port.EndTransparencyGroup();
      },
  };
  for (const Format& format : kFormats) {
    for (const FloatMatrix& matrix : kMatrices) {
      for (size_t way = 0; way < std::size(kWays); ++way) {
        const Ref<ImageObj> page = NewPage(format), other = NewPage(format);
        // The temporary port is released at the end of the statement, before the comparison.
        kWays[way](*New<RasterPort>(page), page, matrix);
        kWays[way](*New<RasterPort>(other), NewPage(format), matrix);
        EXPECT_EQ(std::memcmp(page->Pixels(), other->Pixels(), page->PixelBytes()), 0)
            << format.bits << " bits, way " << way << ", moved by " << matrix.tx << ", "
            << matrix.ty;
      }
    }
  }
}

}  // namespace
}  // namespace olm
