/*
 * Checks raster painting by comparing raw pixel bytes with values worked out by hand. A test
 * builds a small in-memory device, paints a constant colour, a row-wise test paint or an image
 * onto it, and reads the first row back. The Painter helper holds the state and port that reach
 * SetupRasterPaint, and both persist between its calls, so an option or alpha set for one case
 * stays in force for later cases on the same painter. Expected bytes depend on the device's colour
 * family, depth, alpha and encoding.
 */
#include "raster_painter.h"

#include <gtest/gtest.h>

#include <vector>

#include "alpha_tables.h"
#include "constant_paint_server.h"
#include "group_device.h"
#include "interp_function.h"

namespace olm {
namespace {

using Bytes = std::vector<int>;

Ref<ImageObj> Image(ColorFamily family, int bits, bool alpha, int encoding, int width) {
  const ImageLayout layout{.bounds = {0, 0, width, 2},
                           .bitsPerPixel = bits,
                           .encoding = static_cast<uint16_t>(encoding)};
  const auto image = New<ImageObj>(ColorSpace::NewBase(family, alpha), layout);
  image->InitBuffer(0);
  return image;
}
Ref<RasDev> Device(ColorFamily family, int bits, bool alpha = false, int encoding = 0,
                   int width = 8) {
  return New<RasDev>(DeviceKind::LowResMemory, Image(family, bits, alpha, encoding, width));
}

// The count is in bytes, not pixels, and is not checked against the row, so callers must keep it
// within width * bits / 8. At 24 bits, 9 bytes are three pixels.
Bytes FirstRow(const RasDev& device, int bytes) {
  const uint8_t* row = device.Image()->Rows().base;
  return Bytes(row, row + bytes);
}

// Only a bare pointer to the floats is handed on, without a count, so the list must hold a value
// for each component of the space, plus one more when alpha is set: three for RGB, two for gray
// with alpha.
IRasterPaint Constant(ColorFamily family, std::initializer_list<float> values, bool alpha = false) {
  return IRasterPaint(Ref<PaintServer>(
      New<ConstantPaintServer>(ColorSpace::NewBase(family, alpha), values.begin())));
}

struct Painter {
  PaintState state;
  PaintPort port;

  explicit Painter(IRasterPaint color) { state.color = std::move(color); }
  // A new colour generation is taken on each call, because tests change the state or switch to
  // another device while keeping the same port.
  void Paint(RasDev& device, const Run& shape, const Run& clip) {
    port.colorGeneration = NewColorGeneration();
    SetupRasterPaint(device, IRasterPaintRun(shape), IRasterPaintRun(clip), {}, state, port);
  }
  void Paint(RasDev& device, const Rect16& rect) {
    // The temporary runs live until the end of this full expression, so the references stay valid
    // for the whole nested call.
    Paint(device, *NewRectRun(rect), *NewRectRun(kWholeRange));
  }
};

// An entry gives an x, the coverage at that x, and the coverage from there to the next entry.
// Pixels 0 to 4 therefore get 0, 128, 255, 64 and 0: a soft left edge, one full pixel and a
// fainter right edge.
RunRef EdgeRun() {
  const CoverageEntry row[] = {{1, 128, 255}, {3, 64, 0}};
  CoverageRunBuilder builder(0);
  builder.AddRow(row);
  return builder.Finish();
}

TEST(RunPainter, OneColorOnEveryKindOfDevice) {
  Painter painter(Constant(ColorFamily::RGB, {1, 0.5f, 0}));
  const Rect16 second{1, 0, 2, 1};

  auto device = Device(ColorFamily::RGB, 24);
  painter.Paint(*device, second);
  EXPECT_EQ(FirstRow(*device, 9), (Bytes{0, 0, 0, 255, 128, 0, 0, 0, 0}));

  // Reversed order stores blue, green, red and then the unused byte, so the second pixel reads 0,
  // 128, 255, 0.
  device = Device(ColorFamily::RGB, 32, false, kReversed);
  painter.Paint(*device, second);
  EXPECT_EQ(FirstRow(*device, 9), (Bytes{0, 0, 0, 0, 0, 128, 255, 0, 0}));

  // With alpha the first byte of a pixel is its alpha, here 255 because the paint is opaque.
  device = Device(ColorFamily::RGB, 32, true);
  painter.Paint(*device, second);
  EXPECT_EQ(FirstRow(*device, 9), (Bytes{0, 0, 0, 0, 255, 255, 128, 0, 0}));

  device = Device(ColorFamily::Gray, 8);
  painter.Paint(*device, second);
  EXPECT_EQ(FirstRow(*device, 3), (Bytes{0, 152, 0}));  // 0.3 red and half of 0.59 green

  device = Device(ColorFamily::CMYK, 32);
  painter.Paint(*device, second);
  EXPECT_EQ(FirstRow(*device, 8), (Bytes{0, 0, 0, 0, 0, 128, 255, 0}));

  device = Device(ColorFamily::RGB, 16, false, k565);
  painter.state.options = OLMOptionNoDither;
  painter.Paint(*device, second);
  // Red 255 becomes 31 of 31 and green 128 becomes 32 of 63, giving the bits 11111 100000 00000,
  // or 0xFC00, stored high byte first.
  EXPECT_EQ(FirstRow(*device, 6), (Bytes{0, 0, 0xFC, 0x00, 0, 0}));

  device = Device(ColorFamily::Gray, 1);
  Painter(Constant(ColorFamily::Gray, {1})).Paint(*device, {3, 0, 6, 2});
  // The leftmost pixel is the highest bit and the right edge is exclusive, so pixels 3, 4 and 5
  // give 00011100. The braces matter: parentheses would make a vector of 28 zeros.
  EXPECT_EQ(FirstRow(*device, 1), Bytes{0x1C});
}

TEST(RunPainter, CoverageAndAlpha) {
  for (const int bits : {8, 4}) {
    const auto device = Device(ColorFamily::Gray, bits);
    Painter painter(Constant(ColorFamily::Gray, {1}));
    // The clip ends before x = 3, so the pixel with coverage 64 stays 0. At 4 bits the first byte
    // holds pixels 0 and 1, and coverage 128 of white lands near 8 in the low half.
    painter.Paint(*device, *EdgeRun(), *NewRectRun({0, 0, 3, 9}));
    if (bits == 8)
      EXPECT_EQ(FirstRow(*device, 5), (Bytes{0, 128, 255, 0, 0}));
    else
      EXPECT_NEAR(FirstRow(*device, 1)[0], 8, 1);  // as near as 4 bits and dither come
  }
  const auto device = Device(ColorFamily::Gray, 8);
  Painter half(Constant(ColorFamily::Gray, {0.5f, 1}, true));  // half by the colour itself
  half.Paint(*device, *EdgeRun(), *NewRectRun(kWholeRange));
  EXPECT_EQ(FirstRow(*device, 5), (Bytes{0, 64, 128, 32, 0}));
  half.state.alpha = 0.5f;
  // Pixel 5 is still black after the first paint. The half from the colour and the half from the
  // state multiply: 255 / 4 rounds to 64.
  half.Paint(*device, {5, 0, 6, 1});
  EXPECT_EQ(FirstRow(*device, 6)[5], 64);
}

// Painting row by row must give the same pixels as painting a run at once.
TEST(RunPainter, RowsAgreeWithRuns) {
  const RunRef edge = EdgeRun(), all = NewRectRun(kWholeRange);
  for (const auto& [family, bits, alpha] : {std::tuple{ColorFamily::Gray, 8, false},
                                            {ColorFamily::RGB, 24, false},
                                            {ColorFamily::RGB, 32, true},
                                            {ColorFamily::CMYK, 40, true},
                                            {ColorFamily::RGB, 16, false}}) {
    const auto direct = Device(family, bits, alpha), rows = Device(family, bits, alpha);
    Painter painter(Constant(ColorFamily::RGB, {0.9f, 0.2f, 0.6f}));
    painter.state.options = OLMOptionNoDither;
    painter.Paint(*direct, *edge, *all);
    // A mask of constant 1 lets everything through, so it should change the way the pixels are
    // painted but not their values.
    painter.state.softMask.paint = Constant(ColorFamily::Gray, {1});
    painter.Paint(*rows, *edge, *all);
    // A row of 8 pixels takes 8 * bits / 8 bytes, so the depth is also the length of the whole row
    // in bytes.
    const Bytes expected = FirstRow(*direct, bits), actual = FirstRow(*rows, bits);
    for (int i = 0; i < bits; ++i) EXPECT_NEAR(actual[i], expected[i], 1) << bits << " at " << i;
  }
}

TEST(RunPainter, MasksBlendAndTransfer) {
  // Each call starts from a fresh device filled with 128, so results do not build up from case to
  // case.
  const auto gray = [](const PaintState& state) {
    const auto device = Device(ColorFamily::Gray, 8);
    device->Image()->InitBuffer(128);
    Painter painter(state.color);
    painter.state = state;
    painter.Paint(*device, {0, 0, 1, 1});
    return FirstRow(*device, 1)[0];
  };
  PaintState state;
  state.color = Constant(ColorFamily::Gray, {0.5f});
  EXPECT_EQ(gray(state), 128);
  state.blendMode = static_cast<int32_t>(BlendMode::Multiply);
  // Multiply gives 128 * 128 / 255, about 64.
  EXPECT_EQ(gray(state), 64);
  state.blendMode = 99;
  EXPECT_EQ(gray(state), 128);
  state.options = OLMOptionPaintNothing;
  state.color = Constant(ColorFamily::Gray, {0});
  // Black would have turned the pixel to 0, so 128 means the backdrop was left alone.
  EXPECT_EQ(gray(state), 128);

  state = {};
  state.color = Constant(ColorFamily::Gray, {1});
  state.softMask.paint = Constant(ColorFamily::Gray, {0.5f});
  // Half of the way from 128 to white: 128 + 127 / 2 rounds to 192.
  EXPECT_EQ(gray(state), 192);

  state.softMask = {};
  state.xorMode = true;
  // The mask has to be cleared first so that white applies in full: 255 xor 128 is 127.
  EXPECT_EQ(gray(state), 127);
}

// A paint whose colour grows to the right and whose alpha falls.
class Slope : public PaintServer {
 public:
  Slope(Ref<ColorSpace> space, bool channels)
      : PaintServer(PaintKind::AxialShading, std::move(space)), channels_(channels) {}
  Ref<RasterPaintServer> MakeRasterServer() override {
    return New<Raster>(Ref<PaintServer>(this), channels_);
  }
  // Static because the raster server is created during painting and the test has no handle on it.
  // The test must set it to 0 before each paint.
  static inline int finished;

 private:
  class Raster : public RasterPaintServer {
   public:
    Raster(Ref<PaintServer> paint, bool channels)
        : RasterPaintServer(std::move(paint)), channels_(channels) {}
    void Prepare(Rect16& device, const FloatMatrix&, const FloatMatrix&, PaintContext&,
                 bool) override {
      // Narrows the area the caller passed in, so the painter must honour a paint that covers less
      // than the shape.
      device.right = std::min<int16_t>(device.right, 4);
    }
    void PaintRow(const RowRequest& request, RowResult& result) override {
      const int components = GetColorSpace()->NumComponents();
      for (int i = 0; i < request.width; ++i) {
        std::fill_n(request.color + i * components, components,
                    static_cast<uint8_t>((request.x + i) * 10));
        request.alpha[i] = request.x + i < 3 ? 255 : 128;
      }
      result.colorStride = components;
      result.alpha = request.alpha;
      if (!channels_) return;
      // Describes the same interleaved buffer a second way, one channel per component: each starts
      // at its own byte and steps by the component count.
      for (int c = 0; c < components; ++c) list_.push_back({request.color + c, components, false});
      result.channels = list_;
    }
    void Finish() noexcept override { ++finished; }

   private:
    bool channels_;
    std::vector<RowChannel> list_;
  };
  bool channels_;
};

TEST(RunPainter, ColorsThatComeInRows) {
  for (const bool channels : {false, true}) {
    for (const ColorFamily family : {ColorFamily::Gray, ColorFamily::RGB}) {
      Slope::finished = 0;
      const auto device = Device(ColorFamily::Gray, 8);
      Painter painter(
          IRasterPaint(Ref<PaintServer>(New<Slope>(ColorSpace::NewBase(family, false), channels))));
      painter.Paint(*device, {1, 0, 8, 1});
      // Pixel 0 lies left of the rectangle. Pixel 3 has colour 30 at alpha 128 over black, hence
      // 15, and pixels 4 and 5 stay 0 because Prepare cut the area at 4. RGB gives the same
      // numbers since its three components are equal.
      EXPECT_EQ(FirstRow(*device, 6), (Bytes{0, 10, 20, 30 / 2, 0, 0}));
      EXPECT_EQ(Slope::finished, 1);
    }
  }
}

// The first pixel of an image over white, painted by itself.
Bytes OverWhite(const IRasterPaint& color, const LinearizationTable* gamma = nullptr) {
  const auto device = Device(ColorFamily::RGB, 24);
  device->Image()->InitBuffer(255);
  Painter painter(color);
  painter.port.linearization = gamma;
  painter.Paint(*device, {0, 0, 3, 1});
  return FirstRow(*device, 3);
}
Ref<ImageObj> ImageOf(std::initializer_list<uint8_t> pixel, bool alpha, int encoding = 0) {
  // The number of bytes sets the depth: four make 32 bits, five make 40. Only the first of the two
  // rows gets the pixel; the other stays 0.
  const auto image =
      Image(ColorFamily::RGB, 8 * static_cast<int>(pixel.size()), alpha, encoding, 1);
  std::ranges::copy(pixel, image->Rows().base);
  return image;
}

Ref<Function> Square() {
  return New<InterpFunction>(FunctionSignature{}, OLMInterpFunctionParams{nullptr, nullptr, 2});
}

TEST(RunPainter, PixelsThatPaintThemselves) {
  // Half of 155, 55 and 5 under what white leaves.
  const Bytes half = {205, 155, 130};
  const auto group = [](const Ref<ImageObj>& image, bool keepsShape) {
    const auto device =
        New<RasDev>(Device(ColorFamily::RGB, 24), image, GroupFlags{.keepsShape = keepsShape});
    return GroupPaint(*device, nullptr, true);
  };
  EXPECT_EQ(OverWhite(group(ImageOf({128, 155, 55, 5}, true), false)), half);
  // The extra leading byte is the shape. With shape and alpha both 128 the result is still a half,
  // not a quarter, so the shape must not be multiplied in again.
  EXPECT_EQ(OverWhite(group(ImageOf({128, 128, 155, 55, 5}, true), true)), half);
  EXPECT_EQ(OverWhite(IRasterPaint::OfDevice(ImageOf({128, 155, 55, 5}, true))), half);
  EXPECT_EQ(OverWhite(IRasterPaint::OfDevice(ImageOf({5, 55, 155, 128}, true, kReversed))), half);
  // Without alpha the leading byte is padding, so its 0 does not make the pixel transparent.
  EXPECT_EQ(OverWhite(IRasterPaint::OfDevice(ImageOf({0, 155, 55, 5}, false))),
            (Bytes{155, 55, 5}));

  // In linear light a quarter is the square of a half.
  LinearizationTable gamma;
  gamma.SetFunction(Square());
  // The table is applied backwards: 64 / 255 is about a quarter, its root is a half, giving 128.
  // The values 0 and 255 are their own squares and stay put.
  EXPECT_EQ(OverWhite(IRasterPaint::OfDevice(ImageOf({255, 64, 0, 255}, true)), &gamma),
            (Bytes{128, 0, 255}));
}

TEST(RunPainter, GroupsThatKeepTheirShape) {
  const auto device =
      New<RasDev>(Device(ColorFamily::Gray, 8), Image(ColorFamily::RGB, 40, true, 0, 8),
                  GroupFlags{.keepsShape = true});
  Painter painter(Constant(ColorFamily::RGB, {1, 1, 1}));
  painter.state.alpha = 0.5f;
  painter.Paint(*device, {0, 0, 1, 1});
  // Shape comes first and ignores the state's alpha, so it is 255, while the alpha byte after it
  // takes the half. The colour stays at full white, and the last 0 belongs to the untouched next
  // pixel.
  EXPECT_EQ(FirstRow(*device, 6), (Bytes{255, 128, 255, 255, 255, 0}));
}

TEST(RasterDevice, TakesOtherPixelsOfTheSameKind) {
  const auto device = Device(ColorFamily::Gray, 8);
  EXPECT_FALSE(device->Reset(Device(ColorFamily::RGB, 24)->Image()));
  const auto larger = Device(ColorFamily::Gray, 8, false, 0, 20)->Image();
  EXPECT_TRUE(device->Reset(larger));
  EXPECT_EQ(device->Bounds().right, 20);
  // Pixel 15 lies beyond the old width of 8, so this paint succeeds only if the device took over
  // the new bounds and writes into the new image's own buffer.
  Painter(Constant(ColorFamily::Gray, {1})).Paint(*device, {15, 0, 16, 1});
  EXPECT_EQ(larger->Rows().base[15], 255);

  EXPECT_THROW(Device(ColorFamily::CMYK, 16), OLMInternalException);
  DeviceKind kind;
  EXPECT_TRUE(LookupNamedDevice("QUENNEL_WinP", kind));
  EXPECT_EQ(kind, DeviceKind::Printer);
  // The whole name has to match; beginning with a known name is not enough.
  EXPECT_FALSE(LookupNamedDevice("QUENNEL_WinPrinter2", kind));
}

}  // namespace
}  // namespace olm
