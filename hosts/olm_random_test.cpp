// Random drawings, made in several ways that must give the same pixels, and drawings with absurd
// numbers, which must come to an end. OLM_SEEDS=FIRST,COUNT runs other drawings than the usual
// ones.

#include <array>
#include <cmath>
#include <cstdio>
#include <random>
#include <span>

#include "surfaces.h"
#include "test_graphics_manager.h"
#include "test_square_font.h"

namespace {

// Replays one pseudo-random sequence of drawing calls on different kinds of ports and compares the
// bytes they leave behind. ForEachSeed sets the shared seed; Draw(port) restarts the generator
// from it and picks operations, paints, pictures and nested lists, so two ports that get the same
// seed and flags receive the same calls. Prepared configures a port from that seed and has to run
// before the drawing; ExpectSame then compares two pages. The helpers share one generator, so a
// random number added in one place shifts everything drawn after it.
constexpr int kWidth = 53, kHeight = 41;
constexpr OLMIntRect kPage = {0, 0, kWidth, kHeight};

// The bits are those of a whole pixel, with alpha and filler included: CMYK with alpha takes 5 * 8
// = 40, and RGB without alpha may take 32, of which 8 are unused.
struct Format {
  int32_t family, hasAlpha, bits;
  uint32_t encoding = 0;
};
// A seed picks its entry modulo the 15 formats, so the usual 30 seeds meet each format twice.
// Picture draws from the same table, so a format added here also appears among the painted images,
// and it changes which drawing a given seed stands for.
constexpr Format kFormats[] = {
    {OLMFamilyRGB, 0, 24},
    {OLMFamilyRGB, 0, 24, OLMEncodingReversed},
    {OLMFamilyRGB, 0, 32},
    {OLMFamilyRGB, 0, 32, OLMEncodingReversed},
    {OLMFamilyRGB, 1, 32},
    {OLMFamilyRGB, 1, 32, OLMEncodingAlphaLast},
    {OLMFamilyRGB, 1, 32, OLMEncodingReversed},
    {OLMFamilyRGB, 0, 16},
    {OLMFamilyRGB, 0, 16, OLMEncoding565 | OLMEncodingReversed},
    {OLMFamilyGray, 0, 8},
    {OLMFamilyGray, 0, 1},
    {OLMFamilyGray, 1, 16},
    {OLMFamilyCMYK, 0, 32},
    {OLMFamilyCMYK, 1, 40},
    {OLMFamilyLab, 0, 24},
};

class RandomDrawing : public GraphicsManager {
 protected:
  // The fixed text bounds reach far beyond the page on each side, so they hold whatever matrix a
  // run is drawn with.
  RandomDrawing() {
    Start();
    font.draw = &p;
    // The square font's own bounds ignore the matrix.
    server.GetTextBounds = [](const OLMTextRun*, const OLMMatrix*, OLMDeviceRect* box) -> uint8_t {
      *box = {-1000, -1000, 1000, 1000};
      return 0;
    };
  }

  // Sets the member seed, which Draw, Options and Prepared read, and passes on the format that
  // belongs to it. sscanf stores what it can read, so OLM_SEEDS=7 without a count runs seeds 7 to
  // 36.
  void ForEachSeed(const auto& test) {
    unsigned first = 0, count = 30;
    if (const char* seeds = std::getenv("OLM_SEEDS")) std::sscanf(seeds, "%u,%u", &first, &count);
    for (seed = first; seed < first + count; ++seed) {
      SCOPED_TRACE(testing::Message() << "seed " << seed);
      test(kFormats[seed % std::size(kFormats)]);
      // Runs even when the test's lambda returned early. The newest container goes first, and
      // nothing kept during one seed may be used in the next.
      for (; !held.empty(); held.pop_back()) containers.Release(held.back());
    }
  }

  // ---- Random arguments. Braces keep the order in which they are drawn ----

  int Below(int end) { return static_cast<int>(random() % static_cast<unsigned>(end)); }
  bool OneIn(int n) { return Below(n) == 0; }
  // A random multiple of 1/8, so that sums are exact.
  float Number(int least, int most) {
    // Besides zero, infinity and NaN these are values that strain conversions: 70000 does not fit
    // into 16 bits, 3e9 not into a signed 32-bit integer, and 1e-30f is almost but not quite zero.
    constexpr float kAbsurd[] = {0,     1e-30f, 1e-4f,  32767,    -32768,
                                 70000, 3e9f,   -3e38f, INFINITY, NAN};
    // Without isAbsurd the second operand is not evaluated and no random number is used up. The
    // same seed therefore gives a different drawing when the flag is set, not the same one with a
    // few numbers replaced.
    if (isAbsurd && OneIn(40)) return kAbsurd[Below(std::size(kAbsurd))];
    // Both ends can occur: Number(0, 1) computes (0 + Below(9)) / 8 and so gives one of the nine
    // values 0, 0.125 and so on up to 1.
    return static_cast<float>(least * 8 + Below((most - least) * 8 + 1)) / 8;
  }
  // Ranges from -10 to 63 and serves for x and y alike, so shapes cross the edges of the page or
  // miss it altogether.
  float Place() { return Number(-10, kWidth + 10); }
  // The ranges of opposite sides do not meet, so an ordinary box is at least 1 wide and 1 high: x0
  // is at most 20 and x1 at least 21. Absurd numbers can break this.
  OLMRect Box() { return {Number(-5, 20), Number(-5, 15), Number(21, 60), Number(16, 50)}; }
  OLMMatrix Matrix() {
    // The added 0.25 keeps the factor away from zero: its size is 1 or lies between 0.25 and 3.25.
    // The matrix can still be singular, for example with both scales and both shears equal to 1.
    const auto scale = [&] {
      return OneIn(2) ? 1 : (Number(0, 3) + 0.25f) * (OneIn(6) ? -1.f : 1.f);
    };
    const auto shear = [&] { return OneIn(3) ? Number(-1, 1) : 0; };
    // Half of the shifts are whole pixels and the others mostly fractions, so that edges fall both
    // on and between pixel boundaries.
    const auto shift = [&] { return OneIn(2) ? static_cast<float>(Below(20)) : Number(-5, 30); };
    return {scale(), shear(), shear(), scale(), shift(), shift()};
  }
  // Five components suffice for the widest space, CMYK with alpha. Drawing five whatever the space
  // is keeps the number of random numbers constant.
  std::vector<float> Color() {
    return {Number(0, 1), Number(0, 1), Number(0, 1), Number(0, 1), Number(0, 1)};
  }
  // With hasInks one more random number is taken here, so the flag must not change between two
  // drawings that are to be compared.
  ZEVContainer* Space(int32_t family, bool hasAlpha) {
    return Keep(OLMNewColorSpaceInterface.NewBaseColorSpace(family, hasAlpha, hasInks && OneIn(2)));
  }
  // Creates its CMYK space directly instead of through Space, and so takes no random number. The
  // four values of the color match the four components of that space.
  ZEVContainer* Ink(const char* name) {
    const float color[] = {0.1f, 0.3f, 0.9f, 0};
    ZEVContainer* cmyk = Keep(OLMNewColorSpaceInterface.NewBaseColorSpace(OLMFamilyCMYK, 0, 0));
    return Keep(OLMNewColorSpaceInterface.NewSeparationColorSpace(name, cmyk, color, 1, 0, 0));
  }
  ZEVContainer* NewImage(ZEVContainer* space, const OLMIntRect& bounds, int bits, uint32_t encoding,
                         const float* decode = nullptr, const ImageChromaKey* key = nullptr) {
    return Keep(OLMNewImageInterface.NewAlloc(space, &bounds, bits, 0, encoding, decode, key,
                                              nullptr, nullptr));
  }

  // Gives an image of 1 to 40 pixels each way whose origin lies between -2 and 2, so callers must
  // not assume that it starts at zero. A mask is gray with 1 or 8 bits, and is not given a
  // palette.
  ZEVContainer* Picture(bool isMask = false) {
    const int left = Below(5) - 2, top = Below(5) - 2;
    const OLMIntRect bounds = {left, top, left + 1 + Below(40), top + 1 + Below(40)};
    const Format format =
        isMask ? Format{OLMFamilyGray, 0, OneIn(2) ? 1 : 8} : kFormats[Below(std::size(kFormats))];
    // The key has five components and the decode array five pairs, which is enough for CMYK with
    // alpha. The key's range is wide so that random samples often fall into it.
    const uint8_t low[] = {0, 0, 0, 0, 0}, high[] = {200, 200, 200, 200, 200};
    const ImageChromaKey key = {low, high};
    const float inverted[] = {1, 0, 1, 0, 1, 0, 1, 0, 1, 0};
    const bool isKeyed = OneIn(6), isInverted = OneIn(6);
    ZEVContainer* space = Space(format.family, format.hasAlpha);
    int bits = format.bits;
    uint32_t encoding = format.encoding;
    // The palette has three colors of three bytes. With indices of 2, 4 or 8 bits the random bytes
    // below also produce indices past the third color; with 1 bit just the first two are reached.
    if (!isMask && OneIn(5)) {
      const uint8_t table[] = {255, 0, 0, 0, 255, 0, 0, 0, 255};
      space = Keep(OLMNewColorSpaceInterface.NewIndexedColorSpace(Space(OLMFamilyRGB, false), table,
                                                                  3, 3, 0));
      bits = 1 << Below(4);
      encoding = 0;
    }
    ZEVContainer* image = NewImage(space, bounds, bits, encoding, isInverted ? inverted : nullptr,
                                   isKeyed ? &key : nullptr);
    // Takes one random number per byte of the buffer, so the size of the image decides where the
    // generator stands afterwards. Two runs stay in step because they create images of the same
    // size.
    std::ranges::generate(BytesOf(image), [&] { return static_cast<uint8_t>(random()); });
    return image;
  }

  // Records six steps into a list of its own, one level deeper. The Draw with three arguments goes
  // on with the current random sequence; the one with a single argument would restart it and
  // repeat the outer drawing.
  ZEVContainer* Cell(int depth) {
    ZEVContainer* cell = NewList(OneIn(2));
    Draw(cell, 6, depth + 1);
    return cell;
  }

  // The caller has to Keep the result. Matrix, box, backdrop and inversion are drawn before the
  // choice, although an image mask uses just the matrix. Beyond depth 1 the mask comes from a
  // picture, which ends the recursion through Cell.
  ZEVContainer* SoftMask(int depth) {
    const OLMMatrix matrix = Matrix();
    const OLMRect box = Box();
    const std::vector<float> backdrop = Color();
    const uint32_t inverted = Below(2);
    if (depth > 1 || OneIn(2)) return paints.NewImageServer(Picture(true), &matrix, 0);
    return paints.NewSoftMaskServer(Cell(depth), &matrix, &box, inverted,
                                    Space(OLMFamilyRGB, false), backdrop.data(), nullptr);
  }

  // Returns a new paint that the caller must Keep, after testing it for null.
  ZEVContainer* Paint(int depth) {
    const OLMMatrix matrix = Matrix();
    const std::vector<float> color = Color();
    const OLMRect box = Box();
    // The highest kind, 6, is the pattern, whose cell calls Draw again. From depth 2 on it is left
    // out, so that patterns cannot nest without end. The other kinds are constant for 0 to 2, a
    // shading for 3 and an image for 4 and 5.
    const int kind = Below(depth < 2 ? 7 : 6);
    if (kind < 3) {
      if (hasInks && OneIn(3))
        return paints.NewConstantServer(Ink(OneIn(3) ? "Magenta" : "Gold"), color.data());
      const int family = Below(3);
      return paints.NewConstantServer(Space(family, OneIn(4)), color.data());
    }
    if (kind == 3) {
      // The four places are drawn inside braces, which fixes their order; the last two members are
      // drawn as 0 or 1.
      const AxialShadingCoords axis = {Place(), Place(), Place(),  Place(),
                                       0,       1,       Below(2), Below(2)};
      return paints.NewAxialShadingServer(Space(OLMFamilyRGB, false), &axis,
                                          NewFunctionList({NewBlend({1, 0, 0}, {0, 0.5f, 1})}),
                                          &matrix, nullptr, OneIn(3) ? &box : nullptr, 0);
    }
    if (kind < 6) {
      ZEVContainer* picture = Picture();
      return paints.NewImageServer(picture, &matrix, Below(8) * OLMImageExtend);
    }
    ZEVContainer* cell = Cell(depth);
    // The steps differ from the size of the box by up to 3 either way, so tiles overlap or leave
    // gaps. Next to a box that is 1 wide, a step can even be zero or negative: 1 - 3 = -2.
    const OLMPoint steps = {box.x1 - box.x0 + Number(-3, 3), box.y1 - box.y0 + Number(-3, 3)};
    return paints.NewPatternServer(cell, &matrix, &box, &steps, nullptr, nullptr, 0, 0);
  }

  // ---- Random operations ----

  void Path(ZEVContainer* port) {
    p.NewPath(port);
    // All eight numbers are drawn first, since the order in which a call evaluates its arguments
    // is unspecified. A rectangle uses four of them, and its corners may come in either order.
    const float v[] = {Place(), Place(), Place(), Place(), Place(), Place(), Place(), Place()};
    if (OneIn(2)) return p.Rect(port, v[0], v[1], v[2], v[3]);
    p.MoveTo(port, v[0], v[1]);
    p.CurveTo(port, v[2], v[3], v[4], v[5], v[6], v[7]);
    p.LineTo(port, v[3], v[0]);
    if (OneIn(2)) p.ClosePath(port);
  }

  // Places seven characters, the length of the string, at whole pixels from 0 to 39 in fixed
  // point.
  void Text(ZEVContainer* port) {
    const OLMTextRun run = {nullptr,
                            &font,
                            nullptr,
                            &server,
                            "squares",
                            7,
                            {kOne, 0, 0, kOne, 0, 0},
                            nullptr,
                            0,
                            OLMRunAbsolute,
                            Below(40) * kOne,
                            Below(40) * kOne};
    errors.Release(
        p.Show(port, &run, OneIn(5) && hasStrokes ? OLMShowStroke : OLMShowFill, nullptr));
  }

  // Adds a save, restore, group start or group end without its counterpart, so that a port meets
  // restores on an empty stack and groups left open. Draw calls it for absurd drawings alone.
  void Unbalance(ZEVContainer* port) {
    const OLMRect box = Box();
    switch (Below(4)) {
      case 0:
        return p.GSave(port);
      case 1:
        return p.GRestore(port);
      case 2:
        return errors.Release(p.StartTransparencyGroup(port, &box, nullptr, OneIn(2), 0));
      default:
        return errors.Release(p.EndTransparencyGroup(port));
    }
  }

  // Takes the given number of steps and calls itself for clips and groups up to depth 2, or
  // through Paint and SoftMask for cells from depth 0 or 1. At depth 3 nothing nests any further,
  // so the drawing ends.
  void Draw(ZEVContainer* port, int steps, int depth) {
    enum Step {
      kFill,
      kEOFill,
      kStroke,
      kImage,
      kShadingFill,
      kText,
      kColor,
      kAlpha,
      kSoftMask,
      kBlend,
      kConcat,
      kClipped,
      kGroup,
      kOverprint,
      kTransfer,
      kSteps
    };
    while (steps-- > 0) {
      // These are drawn in each step, needed or not. Inside the cases rare is true one time in
      // four and flag one time in two.
      const OLMMatrix matrix = Matrix();
      const OLMRect box = Box();
      const bool flag = OneIn(2), rare = OneIn(4);
      const auto step = static_cast<Step>(Below(kSteps));
      if (isAbsurd && OneIn(8)) Unbalance(port);
      switch (step) {
        case kFill:
        case kEOFill:
          Path(port);
          errors.Release(step == kFill ? p.Fill(port) : p.EOFill(port));
          break;
        case kStroke:
          Path(port);
          p.SetLineWidth(port, Number(0, 6));
          p.SetLineJoin(port, Below(3));
          // The pointer to x1 serves as an array of two floats, x1 and y1, so a dash is 21 to 60
          // long and its gap 16 to 50. A count of zero passes no dashes.
          p.SetLineDash(port, 0, rare ? 2 : 0, &box.x1);
          // Without strokes the same path is filled instead, so the random sequence stays as it
          // was.
          errors.Release(hasStrokes ? p.Stroke(port) : p.Fill(port));
          break;
        case kImage: {
          // The same flag asks for a mask here and for the stencil option below, because a stencil
          // needs the gray picture that Picture(true) makes.
          ZEVContainer* picture = Picture(rare);
          errors.Release(p.Image(port, picture, &matrix,
                                 rare   ? OLMImageStencil
                                 : flag ? OLMImageInterpolate
                                        : 0));
          break;
        }
        case kShadingFill:
          if (ZEVContainer* paint = Paint(depth)) errors.Release(p.ShadingFill(port, Keep(paint)));
          break;
        case kText:
          Text(port);
          break;
        case kColor:
          if (ZEVContainer* paint = Paint(depth))
            p.SetColorServer(port, Keep(paint), rare ? &matrix : nullptr, flag);
          break;
        case kAlpha:
          p.SetAlpha(port, flag ? 1 : Number(0, 1), rare);
          break;
        case kSoftMask: {
          ZEVContainer* paint = flag ? SoftMask(depth) : nullptr;
          p.SetAlphaServer(port, paint ? Keep(paint) : nullptr, nullptr, rare);
          break;
        }
        case kBlend: {
          // The 1 is added because Below excludes its end, so that OLMBlendOverprint itself can be
          // chosen.
          const int mode = flag ? OLMBlendNormal : Below(OLMBlendOverprint + 1);
          // These modes compute a color from all inks together, which a port that prints each ink
          // into its own image cannot do. The test relies on their constants being consecutive.
          const bool needsAllInks = mode >= OLMBlendHue && mode <= OLMBlendLuminosity;
          p.SetBlendingMode(port, hasInks && needsAllInks ? OLMBlendNormal : mode);
          break;
        }
        case kConcat:
          // The matrix stays in force for the steps that follow, until an enclosing GRestore.
          // Making this rare keeps the drawing from soon leaving the page.
          if (rare) p.Concat(port, &matrix);
          break;
        case kClipped:
          // At this depth the step counts but paints nothing; the same holds for groups.
          if (depth > 2) break;
          // The save and restore keep the clip, and whatever state the nested steps set, from the
          // rest of the drawing. Without them each clip would narrow the earlier ones until
          // nothing showed.
          p.GSave(port);
          Path(port);
          errors.Release(rare ? p.StrokePathClip(port) : p.Clip(port));
          Draw(port, 4, depth + 1);
          p.GRestore(port);
          break;
        case kGroup:
          if (depth > 2) break;
          errors.Release(p.StartTransparencyGroup(
              port, &box, OneIn(3) && !hasInks ? Space(Below(3), false) : nullptr, flag, rare));
          Draw(port, 5, depth + 1);
          errors.Release(p.EndTransparencyGroup(port));
          break;
        case kTransfer: {
          ZEVContainer* functions[4] = {};
          // The flag does not change within the loop, so either four functions are passed or four
          // nulls.
          for (ZEVContainer*& function : functions)
            if (rare) function = NewBlend({Number(0, 1)}, {Number(0, 1)});
          p.SetTransfer(port, functions[0], functions[1], functions[2], functions[3]);
          break;
        }
        // Reached for kOverprint alone, because Below(kSteps) cannot give kSteps itself.
        default:
          p.SetOverPrint(port, hasInks ? flag : rare);
      }
    }
  }

  // Operations that only raster ports offer.
  void Query(ZEVContainer* port) {
    const auto& raster = OLMRasterPortInterface;
    // One edge in ten is any 16-bit value, the others lie between 0 and 59. The edges are not
    // sorted, so rectangles may be empty or turned around.
    const auto edge = [&] { return static_cast<int16_t>(OneIn(10) ? random() : Below(60)); };
    const OLMDeviceRect rect = {edge(), edge(), edge(), edge()};
    const OLMIntRect area = {edge(), edge(), edge(), edge()};
    Path(port);
    raster.InFill(port, &rect);
    raster.InStroke(port, &rect);
    raster.ClipClassDev(port, &rect);
    raster.GetImageData(port, 0, &area);
    raster.SetXORMode(port, OneIn(3));
    OLMRun *run = raster.CurrentFillRun(port, 0, 1), *clip = raster.CurrentClipRun(port);
    // Either run may be null, and the operations that combine them need both.
    if (run && clip) {
      OLMUtilsInterface.TranslateRun(run, rect.x0, rect.y0, 0);
      OLMRun* both = OneIn(2) ? OLMUtilsInterface.UnionRuns(run, clip)
                              : OLMUtilsInterface.IntersectRuns(run, clip);
      raster.InCache(port, &rect, both);
      raster.RunFill(port, both);
      if (OneIn(3)) raster.RunClip(port, run);
      OLMUtilsInterface.ReleaseRun(both);
    }
    // The two runs obtained from the port are freed here in either case, whereas the combined run
    // was given back through ReleaseRun above.
    memory.Free(run);
    memory.Free(clip);
  }

  // Copies one area out of the picture in tiled, which must be set beforehand, and packs its rows
  // without padding. Pixels must take whole bytes, since with fewer than 8 bits pixelBytes would
  // be zero.
  ZEVContainer* TileOf(const OLMIntRect& area) {
    const OLMIntRect& bounds = *OLMImageInterface.GetBounds(tiled);
    const int pixelBytes = OLMImageInterface.GetBitsPerPixel(tiled) / 8,
              rowBytes = (area.x1 - area.x0) * pixelBytes;
    std::vector<uint8_t> bytes;
    // The area is given in the coordinates of the image, while At counts from the first byte of
    // the buffer. In a 24-bit picture that starts at x = -2, an area from x = 5 begins at byte (5
    // + 2) * 3 = 21.
    for (int y = area.y0; y < area.y1; ++y)
      for (int i = 0; i < rowBytes; ++i)
        bytes.push_back(
            static_cast<uint8_t>(At(tiled, (area.x0 - bounds.x0) * pixelBytes + i, y - bounds.y0)));
    return OLMNewVirtualImageInterface.NewVirtualImageTile(NewBuffer(bytes), &area, rowBytes);
  }

  // The drawing of the current seed.
  void Draw(ZEVContainer* port) {
    random.seed(seed);
    Draw(port, 14, 0);
  }

  // ---- Pages ----

  std::span<uint8_t> BytesOf(ZEVContainer* image) {
    return {static_cast<uint8_t*>(OLMImageInterface.PeekBaseAddr(image)),
            OLMImageInterface.GetBufferSize(image)};
  }
  ZEVContainer* NewList(bool snapshots) {
    ZEVContainer* stream = nullptr;
    streams.NewPositionableMemoryStream(&stream);
    return Keep(OLMDisplayListPortInterface.NewPort(stream, snapshots, false));
  }
  // The fill of 0xC0 is neither black nor white, so painting in either shows. As pages start out
  // alike, pixels that a drawing leaves alone compare equal.
  ZEVContainer* NewPage(const Format& format, const OLMIntRect& bounds = kPage) {
    ZEVContainer* page =
        NewImage(Space(format.family, format.hasAlpha), bounds, format.bits, format.encoding);
    OLMImageInterface.InitBuffer(page, 0xC0);
    return page;
  }
  // Changes with the seed in a cycle of 4, against 15 for the formats. Seeds 1 and 16 share a
  // format but not the options, and it takes 60 seeds to meet each pair.
  uint32_t Options() const {
    constexpr uint32_t kOptions[] = {
        0, OLMOptionAntiAliasPaths | OLMOptionAntiAliasText, OLMOptionSmoothImages,
        OLMOptionAntiAliasPaths | OLMOptionSmoothImages | OLMOptionInterpolateImages};
    return kOptions[seed % std::size(kOptions)];
  }
  // Both settings depend on the seed alone, so ports prepared during one seed agree. The glyph
  // format changes after every seven seeds and is stored in the font, which the ports share.
  ZEVContainer* Prepared(ZEVContainer* port) {
    constexpr uint8_t kMaps[] = {OLMGlyphMaps1Bit, OLMGlyphMaps4Bit, OLMGlyphMaps8Bit,
                                 OLMGlyphMaps32Bit, OLMGlyphMapsUseOutlines};
    font.format = kMaps[seed / 7 % std::size(kMaps)];
    p.PortOptions(port, OLMOptionsAdd, Options());
    return port;
  }
  ZEVContainer* Drawn(const Format& format, const OLMIntRect& bounds = kPage) {
    ZEVContainer *page = NewPage(format, bounds), *port = Prepared(NewPort(page));
    Draw(port);
    ZEVError* error = p.GetZEVError(port);
    // An ordinary drawing must leave no error on the port. An absurd one may, and its error is
    // just released.
    if (!isAbsurd) {
      EXPECT_EQ(TextOf(error), "");
    }
    errors.Release(error);
    return page;
  }

  // Compares the rows of `part` with those of the page, except for the unused bits of each pixel.
  void ExpectSame(ZEVContainer* page, ZEVContainer* part, const Format& format) {
    // RGB without alpha in 32 bits has a byte without meaning, the first of the pixel or, in
    // reversed order, the last. A 16-bit pixel in the default encoding has one such bit at the top
    // of its first byte, which the mask 127 removes.
    const bool isFilledUp = format.bits == 32 && format.family == OLMFamilyRGB && !format.hasAlpha;
    const int filler = format.encoding & OLMEncodingReversed ? 3 : 0;
    const bool hasSpareBit = format.bits == 16 && format.family == OLMFamilyRGB && !format.encoding;
    const OLMIntRect& bounds = *OLMImageInterface.GetBounds(part);
    int count = 0, worst = 0, firstByte = 0, firstRow = 0;
    for (int y = bounds.y0; y < bounds.y1; ++y) {
      // Counts bytes, not pixels: 53 * 24 / 8 = 159 for a 24-bit page. A 1-bit page gives 53 / 8 =
      // 6 whole bytes, which hold the first 48 pixels.
      for (int x = 0; x < kWidth * format.bits / 8; ++x) {
        if (isFilledUp && x % 4 == filler) continue;
        const int used = hasSpareBit && x % 2 == 0 ? 127 : 255;
        const int difference =
            std::abs((At(page, x, y) & used) - (At(part, x, y - bounds.y0) & used));
        // The count rises only for bytes that differ, and the position is noted just for the first
        // of them.
        if (difference > 0 && count++ == 0) firstByte = x, firstRow = y;
        worst = std::max(worst, difference);
      }
    }
    EXPECT_EQ(count, 0) << "bytes differ by up to " << worst << ", from byte " << firstByte
                        << " of row " << firstRow;
  }

  _t_OLMPortInterface& p = OLMPortInterface;
  _t_OLMNewPaintInterface& paints = OLMNewPaintInterface;
  SquareFont font;
  OLMFontServer server = SquareFont::Server();
  std::mt19937 random;
  unsigned seed = 0;
  // To be set before drawing. isAbsurd and hasInks change how many random numbers are taken,
  // hasStrokes does not. Each test gets a fresh fixture, so a flag set in one does not carry over.
  bool isAbsurd = false, hasStrokes = true, hasInks = false;
  ZEVContainer* tiled = nullptr;  // the image whose tiles TileOf cuts
};

TEST_F(RandomDrawing, PlayingAListGivesThePixelsOfDrawingDirectly) {
  ForEachSeed([&](const Format& format) {
    ZEVContainer *list = NewList(true), *multiplex = Keep(OLMMultiPlexPortInterface.NewPort(list));
    // A second port behind the multiplexer sees the same calls, which must not disturb what the
    // list records.
    OLMMultiPlexPortInterface.AppendPort(multiplex, Keep(OLMResourcePortInterface.NewPort()));
    Draw(multiplex);
    ZEVContainer* played = NewPage(format);
    OLMDisplayListPortInterface.PlayDisplayList(list, Prepared(NewPort(played)), nullptr);
    ExpectSame(Drawn(format), played, format);
  });
}

TEST_F(RandomDrawing, ABandShowsItsRowsOfTheWholePage) {
  ForEachSeed([&](const Format& format) {
    // The band holds rows 13 to 26. Each call restarts the random sequence, so the order in which
    // the two arguments are evaluated does not matter.
    ExpectSame(Drawn(format), Drawn(format, {0, 13, kWidth, 27}), format);
  });
}

// One rectangle of the path ends where the band begins.
TEST_F(RandomDrawing, TheBoundaryOfABandLeavesNoMark) {
  const Format gray = {OLMFamilyGray, 0, 8};
  const auto drawn = [&](const OLMIntRect& bounds) {
    ZEVContainer *page = NewPage(gray, bounds), *port = Prepared(NewPort(page));
    p.Rect(port, 2, 3, 20, 13);
    // Lies inside the band, so that there is something to paint besides the rectangle that ends at
    // row 13.
    p.Rect(port, 30, 15, 40, 20);
    errors.Release(p.Fill(port));
    return page;
  };
  // Sets the member directly because Prepared reads it: seed 0 draws without options and seed 1
  // with antialiased paths.
  for (seed = 0; seed < 2; ++seed) ExpectSame(drawn(kPage), drawn({0, 13, kWidth, 27}), gray);
}

// The bounding box of the shading, which the band cuts, is slanted.
TEST_F(RandomDrawing, ABandShowsTheEdgesOfAShadingInAMask) {
  const Format gray = {OLMFamilyGray, 0, 8};
  const AxialShadingCoords axis = {0, 0, 40, 20, 0, 1, 1, 1};
  // The second matrix is singular, 1 * 0.5 - 1 * 0.5 = 0, and squeezes the shading onto a line.
  const OLMMatrix slanted = {1, 0, 0.25f, 1, 8, -2}, flat = {1, 1, 0.5f, 0.5f, 0, 0};
  const OLMRect box = {4, 1, 35, 37}, all = {0, 0, kWidth, kHeight};
  const auto shading = [&](const OLMMatrix& matrix) {
    return Keep(paints.NewAxialShadingServer(Space(OLMFamilyGray, false), &axis,
                                             NewFunctionList({NewBlend({1}, {0.5f})}), &matrix,
                                             nullptr, &box, 0));
  };
  const auto drawn = [&](const OLMIntRect& bounds) {
    ZEVContainer *page = NewPage(gray, bounds), *port = NewPort(page), *mask = NewList(false);
    p.PortOptions(port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
    errors.Release(p.ShadingFill(port, shading(flat)));  // nothing
    // Row 9 exists in the band as well, whose buffer has 14 rows.
    EXPECT_EQ(At(page, 9, 9), 0xC0);
    // The mask is recorded before it is turned into a server, and FillClip then paints through it.
    errors.Release(p.ShadingFill(mask, shading(slanted)));
    const float black = 0;
    p.SetAlphaServer(port,
                     Keep(paints.NewSoftMaskServer(mask, nullptr, &all, 0,
                                                   Space(OLMFamilyGray, false), &black, nullptr)),
                     nullptr, 0);
    errors.Release(p.FillClip(port));
    return page;
  };
  ExpectSame(drawn(kPage), drawn({0, 13, kWidth, 27}), gray);
}

TEST_F(RandomDrawing, ABandBesideAnImageShowsItsExtendedEdge) {
  const Format gray = {OLMFamilyGray, 0, 8};
  ZEVContainer* picture = NewPage(gray, {0, 0, 30, 30});  // too large to be recorded inline
  OLMImageInterface.InitBuffer(picture, 7);
  // Moves the picture up to rows -25 to 4, entirely above the band, so whatever shows in the band
  // comes from extending its edge.
  const OLMMatrix above = {1, 0, 0, 1, 0, -25};
  ZEVContainer *list = NewList(true), *band = NewPage(gray, {0, 13, kWidth, 27});
  p.SetColorServer(list, paints.NewImageServer(picture, &above, OLMImageExtend), nullptr, 0);
  errors.Release(p.FillClip(list));
  OLMDisplayListPortInterface.PlayDisplayList(list, NewPort(band), nullptr);
  // Row 5 of the band is row 18 of the page, and x = 40 lies to the right of the picture, which
  // ends at 30.
  EXPECT_EQ(At(band, 40, 5), 7);
}

TEST_F(RandomDrawing, TheOrderOfBytesDoesNotChangeTheColors) {
  ForEachSeed([&](const Format&) {
    const Format plain = {OLMFamilyRGB, 0, 24};
    ZEVContainer *wide = Drawn({OLMFamilyRGB, 0, 32, OLMEncodingReversed}), *copy = NewPage(plain);
    // Painting the 32-bit page onto a 24-bit one converts the layout so that bytes can be
    // compared. The port gets no options, which leaves the image unsmoothed.
    errors.Release(p.Image(NewPort(copy), wide, nullptr, 0));
    ExpectSame(Drawn(plain), copy, plain);
  });
}

TEST_F(RandomDrawing, AbsurdNumbersDoNoHarm) {
  isAbsurd = true;
  // Drawn ignores errors while isAbsurd is set, so returning at all is what passes.
  ForEachSeed([&](const Format& format) { Drawn(format); });
}

// From a random allocation on, memory fails for a while or for good. The drawing must then end in
// an error, or in the right pixels if the library could do without. Strokes are then painted in
// pieces and images unsmoothed, which gives other pixels.
TEST_F(RandomDrawing, AWantOfMemoryEndsInAnError) {
  ForEachSeed([&](const Format& format) {
    // Must be set before the list is recorded, as it decides what goes into it.
    hasStrokes = seed % 3 == 0;
    ZEVContainer* list = NewList(true);
    Draw(list);
    const auto play = [&](ZEVContainer* port) {
      OLMDisplayListPortInterface.PlayDisplayList(list, port, nullptr);
    };
    ZEVContainer *whole = NewPage(format), *port = Prepared(NewPort(whole));
    int needed = 0;
    // Refuses nothing and just counts the requests of an undisturbed run.
    isRefused = [&] { return ++needed, false; };
    play(port);
    isRefused = nullptr;

    ZEVContainer *page = NewPage(format), *copy = NewList(true);
    port = Prepared(NewPort(page));
    ZEVContainer* both = Keep(OLMMultiPlexPortInterface.NewPort(port));
    // For odd seeds a second list records along, so that recording runs short of memory too.
    if (seed % 2) OLMMultiPlexPortInterface.AppendPort(both, copy);
    // With needed = 100 and first = 40, a count of 1 refuses request 41 alone, while a count of
    // 100 refuses 41 to 140. If first equals needed, a run with the same requests as the first one
    // meets no refusal.
    const int first = Below(needed + 1), count = OneIn(2) ? 1 : needed;
    isRefused = [=, made = 0]() mutable { return ++made > first && made <= first + count; };
    play(both);
    // Has to be cleared before the comparison, which would otherwise run with memory still being
    // refused.
    isRefused = nullptr;
    const bool hasFailed = std::ranges::any_of(std::array{list, copy, port, both}, p.GetError);
    // Pixels are compared if no port reports an error and the drawing has neither strokes nor
    // smoothed images. The options leave out smoothing for seeds whose remainder by 4 is 0 or 1.
    if (!hasFailed && !hasStrokes && !(Options() & OLMOptionSmoothImages))
      ExpectSame(whole, page, format);
  });
}

TEST_F(RandomDrawing, AListWhoseStreamIsFullAnswersWithAnError) {
  ZEVContainer* picture = NewGrayImage(1, 1);
  for (int offset = 0; offset < 32; ++offset) {  // so that the failure meets each record of Image
    ZEVContainer* list =
        Keep(OLMDisplayListPortInterface.NewPort(NewStream(std::vector<uint8_t>(9)), false, false));
    for (int i = 0; i < offset; ++i) p.NewPath(list);
    // The single errors are released unread; the port itself must remember that writing failed.
    for (int i = 0; i < 100; ++i) errors.Release(p.Image(list, picture, nullptr, 0));
    EXPECT_TRUE(p.GetError(list));
  }
}

TEST_F(RandomDrawing, WindowsOfEveryDepthTakeEverything) {
  ForEachSeed([&](const Format&) {
    constexpr int kDepths[] = {1, 4, 8, 16, 24, 32};
    // The depth changes after every four seeds, so each depth meets all four sets of options
    // within 24 seeds.
    SurfaceSetDesktop(kWidth, kHeight, kDepths[seed / 4 % std::size(kDepths)]);
    ZEVError* error = nullptr;
    ZEVContainer* port =
        Keep(OLMNewRasterPortInterface.NewWindowPort(SurfaceGetDesktopWindow(), nullptr, &error));
    Draw(Prepared(port));
    error = p.GetZEVError(port);
    EXPECT_EQ(TextOf(error), "");
    errors.Release(error);
  });
}

// If the clip has two rectangles, the window is painted in a copy, else in place.
TEST_F(RandomDrawing, AWindowShowsThePixelsOfAPage) {
  // Static because lend is passed as a plain function pointer and therefore cannot capture
  // anything.
  static bool isSplit;
  const auto lend = [](int32_t action, void* window, void** context, uint32_t*, void*) {
    if (action == OLMContextRelease)
      return SurfaceDeleteContext(static_cast<SurfaceContext*>(*context));
    // Together the halves cover the whole window, so the split clip hides no pixel and the result
    // must be the same in both cases.
    constexpr SurfaceRect kHalves[] = {{0, 0, 20, kHeight}, {20, 0, kWidth, kHeight}};
    *context = SurfaceNewWindowContext(static_cast<SurfaceWindow*>(window));
    if (isSplit)
      SurfaceSelectClip(static_cast<SurfaceContext*>(*context), kHalves, 2, SurfaceClipCopy);
  };
  // Keeps the window away from the corner of the desktop, so that confusing window and desktop
  // coordinates would show. It ends at 64 by 47, within the desktop of 73 by 61.
  constexpr SurfaceRect kPlace = {11, 6, 11 + kWidth, 6 + kHeight};
  SurfaceWindow* window = SurfaceNewWindow(&kPlace);
  SurfaceContext* context = SurfaceNewWindowContext(window);
  ForEachSeed([&](const Format&) {
    const Format format = {OLMFamilyRGB, 0, 24, OLMEncodingReversed};
    isSplit = seed / 4 % 2;
    SurfaceSetDesktop(kWidth + 20, kHeight + 20, 24);
    ZEVContainer* shown = NewPage(format);
    // Describes the memory of the page itself. The same structure first carries the page's initial
    // fill into the window and later brings the window's pixels back into it.
    const SurfacePixels pixels = {
        BytesOf(shown).data(), OLMImageInterface.GetByteWidth(shown), kWidth, kHeight, 24, {}};
    SurfaceWriteBackPixels(context, {0, 0}, &pixels);
    ZEVError* error = nullptr;
    ZEVContainer* port = Keep(OLMNewRasterPortInterface.NewWindowPort(window, nullptr, &error));
    // Must come before the drawing, so that the port gets its contexts from lend.
    OLMRasterPortInterface.SetWinDCProc(port, lend, nullptr);
    Draw(Prepared(port));
    SurfaceReadPixels(context, {0, 0}, &pixels);
    ExpectSame(Drawn(format), shown, format);
  });
  SurfaceDeleteContext(context);
  SurfaceDeleteWindow(window);
}

TEST_F(RandomDrawing, PlatesPrintersAndPalettesTakeAbsurdDrawings) {
  isAbsurd = true;
  ForEachSeed([&](const Format& format) {
    ZEVError* error = nullptr;
    ZEVContainer* images = Keep(OLMNewImageListInterface.NewImageList(NewPage(format)));
    const float red[] = {1, 0, 0};
    const uint8_t table[] = {255, 0, 0, 0, 255, 0, 0, 0, 255};
    ZEVContainer* rgb = Space(OLMFamilyRGB, false);
    ZEVContainer* plate =
        Keep(OLMNewColorSpaceInterface.NewSeparationColorSpace("Red", rgb, red, 1, 0, 0));
    ZEVContainer* palette =
        Keep(OLMNewColorSpaceInterface.NewIndexedColorSpace(rgb, table, 3, 3, 0));
    ZEVContainer* second =
        NewImage(seed % 2 ? plate : palette, {-7, 9, 30, 70}, seed % 2 || seed % 4 ? 8 : 4, 0);
    OLMImageInterface.InitBuffer(second, 255);
    OLMImageListInterface.AddImage(images, second);
    constexpr SurfaceDevice kPrinter = {SurfacePrinter, 600, 600, 1};
    constexpr int kDepths[] = {1, 4, 8, 16, 24, 32, 8};
    SurfaceBitmap* bitmap =
        SurfaceNewBitmap(kWidth, kHeight, kDepths[seed % std::size(kDepths)], nullptr);
    SurfaceContext* context = SurfaceNewBitmapContext(bitmap, seed % 3 ? nullptr : &kPrinter);
    for (ZEVContainer* port :
         {Keep(OLMNewRasterPortInterface.NewCompositePort(images, &error)),
          Keep(OLMNewRasterPortInterface.NewBitmapPort(context, nullptr, &error))}) {
      Draw(Prepared(port));
      // Queries go on with the random sequence where the drawing stopped, and find the state it
      // left.
      for (int i = 0; i < 6; ++i) Query(port);
      errors.Release(OLMRasterPortInterface.PlatformDevice(port, context));
    }
    // Both ports are handed this context, so it goes after the loop, and the bitmap it draws on
    // after it.
    SurfaceDeleteContext(context);
    SurfaceDeleteBitmap(bitmap);
  });
}

TEST_F(RandomDrawing, AnImageInTilesIsPaintedLikeTheWhole) {
  ForEachSeed([&](const Format& format) {
    // Needed because Picture and Matrix are called directly and not through Draw, which would
    // restart the generator.
    random.seed(seed);
    ZEVContainer* picture = Picture();
    const OLMMatrix matrix = Matrix();
    const auto& images = OLMImageInterface;
    using Test = decltype(this);
    const auto tileOf = [](void* test, const OLMIntRect* area, int32_t) {
      return static_cast<Test>(test)->TileOf(*area);
    };
    tiled = picture;
    // TileOf cuts whole bytes, so pictures with smaller pixels are passed over.
    if (images.GetBitsPerPixel(picture) < 8) return;
    ZEVContainer* client = Keep(
        OLMNewVirtualImageInterface.NewVirtualImageClient(this, nullptr, tileOf, nullptr, nullptr));
    ZEVContainer* inTiles = Keep(OLMNewVirtualImageInterface.NewVirtualImage(
        client, images.GetColorSpace(picture), images.GetBounds(picture),
        images.GetBitsPerPixel(picture), 7, 5, images.GetEncoding(picture),
        images.GetDecode(picture), images.GetChromaKey(picture), nullptr, nullptr));
    const auto painted = [&](ZEVContainer* image) {
      ZEVContainer *page = NewPage(format), *port = Prepared(NewPort(page));
      // The remainder of the seed by 4 combines the cases: 0 and 2 paint at half alpha, 2 and 3
      // extend the image when it serves as a paint. The image is thus painted both directly and as
      // the color of a path.
      p.SetAlpha(port, seed % 2 ? 1 : 0.5f, 0);
      errors.Release(p.Image(port, image, &matrix, 0));
      p.SetColorServer(port, paints.NewImageServer(image, &matrix, seed % 4 / 2 * OLMImageExtend),
                       nullptr, 0);
      p.Rect(port, 5, 5, 45, 30);
      errors.Release(p.Fill(port));
      return page;
    };
    ExpectSame(painted(picture), painted(inTiles), format);
  });
}

// The inks are printed into an image each, or all process inks into one. The difference matters
// only to blend modes that need all inks at once.
TEST_F(RandomDrawing, PlatesPrintWhatOneImagePrints) {
  // Must be set before anything is drawn: it brings in separation paints and keeps out the blend
  // modes that need all inks.
  hasInks = true;
  ForEachSeed([&](const Format&) {
    ZEVContainer* cmyk =
        Keep(OLMNewColorSpaceInterface.NewBaseColorSpace(OLMFamilyCMYK, 0, seed % 4 == 0));
    const auto drawn = [&](const std::vector<ZEVContainer*>& inks) {
      ZEVContainer* list = nullptr;
      std::vector<ZEVContainer*> pages;
      // The pages come back in the order of the inks, which the comparison uses as an index.
      for (ZEVContainer* space : inks) {
        const int bits = 8 * OLMColorSpaceInterface.NumComponents(space);
        ZEVContainer* page = pages.emplace_back(NewImage(space, kPage, bits, 0));
        OLMImageInterface.InitBuffer(page, 0x40);
        if (list)
          OLMImageListInterface.AddImage(list, page);
        else
          list = Keep(OLMNewImageListInterface.NewImageList(page));
      }
      ZEVError* error = nullptr;
      ZEVContainer* port = Keep(OLMNewRasterPortInterface.NewCompositePort(list, &error));
      Draw(Prepared(port));
      return pages;
    };
    std::vector<ZEVContainer*> inks;
    for (uint32_t ink = 0; ink < 4; ++ink)
      inks.push_back(Keep(OLMNewColorSpaceInterface.NewSeparation3ColorSpace(cmyk, ink, 0)));
    inks.push_back(Ink("Gold"));
    // Gold has an image of its own in both sets, so the sets differ just in how the four process
    // inks are stored.
    const std::vector<ZEVContainer*> whole = drawn({cmyk, Ink("Gold")}), plates = drawn(inks);
    for (int ink = 0; ink < 5; ++ink) {
      int count = 0, worst = 0;
      for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
          // The CMYK page stores four bytes per pixel: ink 2 at x = 10 is byte 42 there and byte
          // 10 on its own plate.
          const int wanted = ink < 4 ? At(whole[0], 4 * x + ink, y) : At(whole[1], x, y);
          const int difference = std::abs(At(plates[static_cast<size_t>(ink)], x, y) - wanted);
          // A difference of 1 or 2 is accepted, since the two ways of computing may round
          // differently.
          count += difference > 2;
          worst = std::max(worst, difference);
        }
      }
      EXPECT_EQ(count, 0) << "ink " << ink << " differs by up to " << worst;
    }
  });
}

TEST_F(RandomDrawing, PaintImageGivesTheSamePixelsWhateverItsBudget) {
  ForEachSeed([&](const Format&) {
    random.seed(seed);
    // Depth 1 still allows a pattern, which is sorted out below.
    ZEVContainer* paint = Paint(1);
    if (!paint) return;
    Keep(paint);
    const OLMRect area = {0, 0, kWidth, kHeight};
    struct Delivered {
      std::vector<uint8_t> alphas;
      size_t columns = 0;
      double stretch = 0;  // of the last band, beyond its rows
    };
    const auto deliver = [&](uint32_t budget) {
      Delivered delivered;
      const auto take = [](double, double, double, double height, int32_t columns, int32_t count,
                           const void* pixels, int32_t, const OLMOutline*, int32_t,
                           void* client) -> int32_t {
        auto& got = *static_cast<Delivered*>(client);
        // Each band after the first is taken to begin with the last row of the one before, so its
        // first row is skipped: 4 rows of 53 columns then add 3 * 53 = 159 values. The first byte
        // of each 4-byte pixel is the alpha.
        for (int i = got.alphas.empty() ? 0 : columns; i < columns * count; ++i)
          got.alphas.push_back(static_cast<const uint8_t*>(pixels)[4 * i]);
        got.columns = static_cast<size_t>(columns);
        // Overwritten by each band, so the value of the last one remains.
        got.stretch = height - count;
        return 0;
      };
      OLMUtilsInterface.PaintImage(paint, Space(OLMFamilyRGB, true), &area, 72, budget, 0,
                                   &delivered, nullptr, take, nullptr);
      return delivered;
    };
    // Large and small fills place the tiles of a pattern in different ways.
    if (OLMPaintInterface.GetType(paint) == OLMPaintPattern) return;
    // The large budget gives the reference, the small one the bands to be checked against it. The
    // alphas are compared, not the colors.
    std::vector<uint8_t> whole = deliver(1 << 20).alphas;
    const auto [inBands, columns, stretch] = deliver(2000);
    // No band is begun for the last fifth of a row or less.
    if (stretch > 0 && inBands.size() < whole.size()) whole.resize(whole.size() - columns);
    EXPECT_TRUE(whole == inBands);
  });
}

}  // namespace
