// Composites of several paints, which only the library itself makes.

#include "process_conversion.h"

#include <gmock/gmock.h>

#include "color_engine.h"
#include "color_mgr.h"
#include "composite_color_space.h"
#include "composite_paint_server.h"
#include "constant_paint_server.h"
#include "image_paint_server.h"
#include "interp_function.h"
#include "stitch_function.h"
#include "virtual_image_iterator.h"

namespace olm {
namespace {

using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;
using Floats = std::vector<float>;

auto Near(const Floats& color) { return Pointwise(FloatNear(0.01f), color); }

// Starts a binder with a colour engine, for as long as it lives.
struct Library {
  Library() {
    ZEVGetProcAddress* find = ZEVInitialize(nullptr, nullptr, nullptr);
    // The colour engine is registered before the client starts, and a failed registration skips
    // the start.
    EXPECT_TRUE(RegisterColorEngine(find) && zev::ZEVClientInitialize(find));
    CreateColorMgr();
  }
  ~Library() {
    // The cached spaces go first, while the colour manager still exists. The rest is taken down in
    // the reverse order of the constructor.
    FlushCompositeSpaceCache();
    DestroyColorMgr();
    zev::ZEVClientTerminate();
    ZEVTerminate();
  }
};

// A process colour, and an ink that takes the blue away.
class Composites : public testing::Test {
 protected:
  Ref<PaintServer> Convert(Ref<PaintServer> process, Ref<PaintServer> spot, bool spotMode = false) {
    const Ref<ColorSpace> spaces[] = {rgb, ink};
    // The composite space lists RGB first and the ink second, the same order in which the members
    // are added.
    return ConvertPaintToProcess(CombinePaints(process, spot, MakeCompositeColorSpace(spaces)),
                                 {rgb, 0, spotMode});
  }
  static Ref<PaintServer> Constant(const Ref<ColorSpace>& space, const Floats& color) {
    return New<ConstantPaintServer>(space, color.data());
  }
  static Floats ColorAt(const Ref<PaintServer>& shading, float t) {
    Floats color(3);
    dynamic_cast<ShadingPaintServer&>(*shading).Functions()[0]->Evaluate(&t, color.data());
    return color;
  }

  // This must stay the first field, so that the library starts before the colour spaces below are
  // made and ends after they are gone.
  Library library;
  const OLMCalRGB cal{{0.95f, 1, 1.09f},
                      {},
                      {0.41f, 0.21f, 0.02f, 0.36f, 0.72f, 0.12f, 0.18f, 0.07f, 0.95f},
                      {2, 2, 2}};
  Ref<ColorSpace> rgb = ColorSpace::NewCal(New<ColorProfile>(cal), false, false);
  // A full tint is 1, 1, 0 in RGB, so a tint t leaves red and green alone and multiplies blue by 1
  // - t.
  Ref<ColorSpace> ink = ColorSpace::NewSeparation("Lemon", rgb, Floats{1, 1, 0}, true, false, 0);
};

TEST_F(Composites, ConstantsMixInTheEngineOrHere) {
  for (const bool spotMode : {false, true}) {
    // Blue becomes 0.8 * (1 - 0.5) = 0.4, and both modes must agree on it.
    const auto paint = Convert(Constant(rgb, {0.4f, 1, 0.8f}), Constant(ink, {0.5f}), spotMode);
    EXPECT_THAT(dynamic_cast<ConstantPaintServer&>(*paint).GetValues(), Near({0.4f, 1, 0.4f}));
  }
  // Two paints in process colours are refused by AddMember, before any conversion.
  EXPECT_THROW(Convert(Constant(rgb, {0, 0, 0}), Constant(rgb, {0, 0, 0})), OLMInternalException);
}

// Each pixel has the tint 51 x.
class TintClient : public VirtualImageClient {
 public:
  int32_t Begin(const Rect32&) override { return 1; }
  Ref<VirtualImageTileObj> GetTile(const Rect32& area, bool) override {
    // Four bytes hold one row of the test image, so an area may be at most four pixels wide and
    // one high.
    zev::TZEVSharedBuffer bytes(4);
    for (int x = area.left; x < area.right; ++x)
      bytes.data()[x - area.left] = static_cast<std::byte>(51 * x);
    return New<VirtualImageTileObj>(bytes, area, 4);
  }
  void End() override {}
};

TEST_F(Composites, VirtualImagesAreConvertedTileByTile) {
  const Rect32 bounds{0, 0, 4, 1};
  // The process image has real pixels with a spare byte each, and all its bytes are 200. Only the
  // tints are virtual, which is enough to make the result virtual.
  const auto process = New<ImageObj>(rgb, ImageLayout{bounds, 32});
  process->InitBuffer(200);
  // Tiles two pixels wide make the reader fetch the four pixels in more than one tile.
  const auto tints =
      New<ImageObj>(New<TintClient>(), ink, ImageLayout{bounds}, ImageObj::TileSize{2, 1});
  const auto paint = Convert(NewImageServer(process, {}, 0), NewImageServer(tints, {}, 0));
  const Ref<ImageObj>& image = dynamic_cast<ImagePaintServer&>(*paint).Image();
  ASSERT_TRUE(image->IsVirtual());
  const Ref<ImageObj> read = ReadVirtualImage(image);
  const auto* bytes = reinterpret_cast<const uint8_t*>(read->Pixels());
  // The first pixel is skipped. The next ones have tints of 51, 102 and 153, or 0.2, 0.4 and 0.6,
  // which turn a blue of 200 into 160, 120 and 80.
  EXPECT_THAT(std::vector<int>(bytes + 3, bytes + 12),
              ElementsAre(200, 200, 160, 200, 200, 120, 200, 200, 80));

  // Images with different matrices lie differently, so they can't become one image.
  EXPECT_FALSE(Convert(NewImageServer(process, {.tx = 1}, 0), NewImageServer(tints, {}, 0)));
}

TEST_F(Composites, ShadingsAreConvertedTogether) {
  // The colour runs from c0 to c1 up to `bound` and then back to c0, in two pieces of one
  // stitching function.
  const auto axial = [](const Ref<ColorSpace>& space, const Floats& c0, const Floats& c1,
                        float bound) {
    const FunctionSignature signature{.outputs = static_cast<uint32_t>(c0.size())};
    auto pieces = New<FunctionList>(
        New<InterpFunction>(signature, OLMInterpFunctionParams{c0.data(), c1.data(), 1}));
    pieces->Add(New<InterpFunction>(signature, OLMInterpFunctionParams{c1.data(), c0.data(), 1}));
    return New<ShadingAxialPaintServer>(
        ShadingParameters{
            space, New<FunctionList>(New<StitchFunction>(signature, pieces, &bound, nullptr)), {}},
        AxialShadingCoords{0, 0, 1, 0, 0, 1, 0, 0});
  };
  const auto process = axial(rgb, {0, 1, 1}, {1, 1, 1}, 0.5f);
  // At 0.9 the second piece is 0.8 of the way back. Red has fallen from 1 to 0.2, and the tint of
  // 0.2 leaves a blue of 0.8.
  EXPECT_THAT(ColorAt(Convert(process, axial(ink, {0}, {1}, 0.5f)), 0.9f), Near({0.2f, 1, 0.8f}));
  // A constant tint of 0.5 halves the blue along the whole shading.
  EXPECT_THAT(ColorAt(Convert(process, Constant(ink, {0.5f})), 0.9f), Near({0.2f, 1, 0.5f}));
  // The pieces meet at different places, so the two functions can't be converted piece by piece.
  EXPECT_FALSE(Convert(process, axial(ink, {0}, {1}, 0.7f)));
}

TEST_F(Composites, AGradientSplitsIntoPlatesAndJoinsAgain) {
  const auto gradient = New<OLMGradient>(OLMGradient::kLinear, 2, 0);
  // The ink stop comes first on purpose: the plates must still begin with the process space.
  gradient->SetColorStop(0, 0, 0.5f, ink, Floats{1}.data());
  gradient->SetColorStop(1, 1, 0.5f, rgb, Floats{0, 0.4f, 1}.data());
  const Ref<ColorSpace> spaces[] = {rgb, ink};
  const auto composite = SplitIntoPlates(*GradientPaintServer::OfGradient(gradient, {}),
                                         MakeCompositeColorSpace(spaces));
  ASSERT_EQ(composite->Members().size(), 2u);
  // The first stop has no colour in RGB, so its place in the RGB plate is white.
  EXPECT_THAT(ColorAt(composite->Members()[0], 0), Near({1, 1, 1}));
  const auto joined = ConvertPaintToProcess(composite, {rgb});
  // At the start, white under a full tint loses its blue. At the end there is no tint, so the RGB
  // stop comes back unchanged.
  EXPECT_THAT(ColorAt(joined, 0), Near({1, 1, 0}));
  EXPECT_THAT(ColorAt(joined, 1), Near({0, 0.4f, 1}));
}

}  // namespace
}  // namespace olm
