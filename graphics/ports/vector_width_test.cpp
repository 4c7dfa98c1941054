// The loops that draw exist for several widths of vectors. A page that needs most of them must have
// the same pixels with each.

#include "vector_width.h"

#include <gtest/gtest.h>

#include <vector>

#include "constant_paint_server.h"
#include "gradient_paint_server.h"
#include "raster_port.h"

namespace olm {
namespace {

// What the page under test is made of: its colour family, whether it has an alpha channel, and the
// bits of a whole pixel.
struct Format {
  ColorFamily family;
  bool hasAlpha;
  int bits;
};

// The constructor does all the drawing, so vectorWidth must be set before an object is made; Bytes
// only collects the result.
class Drawing {
 public:
  explicit Drawing(const Format& format)
      : page_(NewImage(format, 150, 90)), port_(New<RasterPort>(page_)) {
    // Translucent fills and the group blend with what is already there, so each page has to start
    // from the same bytes.
    page_->InitBuffer(0x90);
    port_->PortOptions(OLMOptionsAdd, OLMOptionAntiAliasPaths);
    Shapes();
    Gradients();
    Images(format);
  }
  std::vector<uint8_t> Bytes() const {
    // The 90 rows must match the height given to NewImage. Whole rows are taken, so bytes that pad
    // a row are compared too.
    const PixelRows rows = page_->Rows();
    return {rows.base, rows.base + rows.rowBytes * 90};
  }

 private:
  static Ref<ImageObj> NewImage(const Format& format, int width, int height) {
    return New<ImageObj>(ColorSpace::NewBase(format.family, format.hasAlpha),
                         ImageLayout{.bounds = {0, 0, width, height}, .bitsPerPixel = format.bits});
  }

  void SetColor(float red, float green, float blue, float alpha) {
    const float color[] = {red, green, blue};
    port_->SetColorServer(
        New<ConstantPaintServer>(ColorSpace::NewBase(ColorFamily::RGB, false), color), {}, false);
    port_->SetAlpha(alpha, false);
  }

  void Shapes() {
    // The first pass has to blend with the page and the second can replace it. The same number
    // also serves as the blue component, so the colours differ.
    for (const float alpha : {0.3f, 1.0f}) {
      SetColor(0.9f, 0.4f, alpha, alpha);
      port_->Rect(3, 5, 140, 40);
      port_->Fill();
      // The slanted sides and fractional corners give pixels that are only partly covered, which
      // the rectangle on whole coordinates doesn't.
      port_->MoveTo(10, 2.5f);
      port_->LineTo(149, 30);
      port_->LineTo(20, 71.3f);
      port_->Fill();
    }
    port_->StartTransparencyGroup({5, 5, 145, 60}, nullptr, 0);
    SetColor(0.5f, 0.5f, 0.5f, 0.6f);
    port_->Rect(10, 10, 100, 50);
    port_->Fill();
    port_->EndTransparencyGroup();
  }

  void Gradients() {
    for (const ExtendMode mode : {ExtendMode::None, ExtendMode::Both, ExtendMode::Reflect}) {
      // Each gradient kind runs with each extend mode and focus, 12 gradients in all, and each
      // fills the clip and then a triangle.
      for (const int32_t kind : {OLMGradient::kLinear, OLMGradient::kLinear + 1}) {
        for (const float focus : {0.0f, 0.6f}) {
          const auto gradient = New<OLMGradient>(kind, 2, static_cast<int32_t>(mode));
          const float colors[2][3] = {{1, 0, 0.3f}, {0.1f, 0.9f, 0.5f}};
          for (int i = 0; i < 2; ++i)
            gradient->SetColorStop(i, static_cast<float>(i), 0.5f,
                                   ColorSpace::NewBase(ColorFamily::RGB, false), colors[i]);
          // Long, so that neighbours have neighbouring colours, and then short.
          const float length = focus > 0 ? 25 : 600;
          // The cases with a focus are also the short, translucent ones: 0.6 goes with length 25
          // and alpha 0.7, while 0 goes with length 600 and alpha 1.
          port_->SetAlpha(focus > 0 ? 0.7f : 1, false);
          port_->SetColorServer(GradientPaintServer::OfGradient(gradient, {.matrix = {},
                                                                           .originX = 60,
                                                                           .originY = 30,
                                                                           .length = length,
                                                                           .angle = 20,
                                                                           .focalDistance = focus}),
                                {}, false);
          port_->FillClip();
          port_->MoveTo(20, 3.5f);
          port_->LineTo(140, 40);
          port_->LineTo(30, 85.3f);
          port_->Fill();
        }
      }
    }
  }

  void Images(const Format& format) {
    // The first image has the page's own format, the second is 32-bit RGB and needs converting on
    // the pages of other formats.
    for (const Format& own : {format, Format{ColorFamily::RGB, false, 32}}) {
      const Ref<ImageObj> image = NewImage(own, 40, 30);
      const PixelRows rows = image->Rows();
      // Keeps the low byte of the square, so the steps between neighbours vary: 15 gives 225, 16
      // gives 0 and 17 gives 33.
      for (size_t i = 0; i < rows.rowBytes * 30; ++i) rows.base[i] = static_cast<uint8_t>(i * i);
      // Each image is drawn with and without interpolation: only moved, then enlarged by unequal
      // factors, then turned and scaled.
      for (const uint32_t flags : {uint32_t{0}, uint32_t{OLMImageInterpolate}})
        for (const FloatMatrix& matrix : {FloatMatrix{1, 0, 0, 1, 3, 4},
                                          {2.7f, 0, 0, 1.9f, 9, 9},
                                          {0.9f, 0.5f, -0.5f, 0.9f, 60, 40}})
          port_->Image(image, matrix, flags);
      // The option isn't taken back, so the second image is drawn with it from the start.
      port_->PortOptions(OLMOptionsAdd, OLMOptionSmoothImages);
      port_->Image(image, {0.4f, 0, 0, 0.4f, 100, 3}, 0);
    }
  }

  Ref<ImageObj> page_;
  Ref<RasterPort> port_;
};

TEST(VectorWidth, DoesNotChangePixels) {
  for (const Format& format :
       {Format{ColorFamily::RGB, false, 32}, Format{ColorFamily::RGB, true, 32},
        Format{ColorFamily::RGB, false, 24}, Format{ColorFamily::RGB, false, 16},
        Format{ColorFamily::Gray, false, 8}, Format{ColorFamily::Gray, true, 16},
        Format{ColorFamily::CMYK, false, 32}, Format{ColorFamily::Lab, false, 24}}) {
    // The narrowest width supplies the expected bytes, which are computed anew for each format.
    vectorWidth = VectorWidth::Bits128;
    const std::vector<uint8_t> expected = Drawing(format).Bytes();
    for (const VectorWidth width : {VectorWidth::Bits256, VectorWidth::Bits512}) {
      if (width > WidestVectors()) continue;
      vectorWidth = width;
      EXPECT_TRUE(Drawing(format).Bytes() == expected)
          << static_cast<int>(format.family) << ", " << format.bits << " bits, width "
          << static_cast<int>(width);
    }
  }
  // The width is a global, so it is set back for whatever runs later in the process.
  vectorWidth = WidestVectors();
}

}  // namespace
}  // namespace olm
