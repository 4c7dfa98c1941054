// One page, recorded once in a display list and played into a picture in memory, into a window on a
// desktop of 256 colours, and for a printer of black and white. From the top: a picture enlarged,
// reduced and rotated; each kind of shading; patterns, a soft mask and transparency groups.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <string>
#include <vector>

#include "color_engine.h"
#include "olm.h"
#include "png_file.h"
#include "studio_shot.h"
#include "surfaces.h"

namespace {

// A page of four by three panels.
constexpr float kPanel = 180, kGap = 20;
// The size follows from the panels: 4 × 180 plus 5 gaps of 20 make 820, and 3 × 180 plus 4 gaps
// make 620. Change them together.
constexpr int kWidth = 820, kHeight = 620;
constexpr OLMRect kWholePanel = {0, 0, kPanel, kPanel};

// One list serves two expansions: DECLARE turns each row into a global table of functions, and
// FETCH in main turns it into a call that fills that table. An interface added here is therefore
// declared and fetched at once.
#define INTERFACES(USE)                     \
  USE(ZEVContainerInterface, containers)    \
  USE(ZEVSharedBuffInterface, buffers)      \
  USE(ZEVStreamFactoryInterface, streams)   \
  USE(OLMNewColorSpaceInterface, newSpace)  \
  USE(OLMNewImageInterface, newImage)       \
  USE(OLMImageInterface, images)            \
  USE(OLMNewDataSourceInterface, newSource) \
  USE(OLMNewFunctionInterface, newFunction) \
  USE(OLMNewFunctionListInterface, newList) \
  USE(OLMNewPaintInterface, newPaint)       \
  USE(OLMNewRasterPortInterface, newPort)   \
  USE(OLMPortInterface, draw)               \
  USE(OLMDisplayListPortInterface, lists)   \
  USE(OLMResourcePortInterface, resources)
#define DECLARE(Interface, name) _t_##Interface name;
INTERFACES(DECLARE)

std::vector<ZEVContainer*> kept;  // until the scene ends
// The colour space of every paint and picture here. It is set in main before recording starts, and
// must be, since the helpers below read it without a check.
ZEVContainer* rgb;

// The library reports every error here, so the program can end without a message of its own.
void ReportError(const char* text) { std::fprintf(stderr, "The library reports: %s\n", text); }
// Takes a reference that main gives back at the end, so a handle stays valid across recording and
// all the playing. A null handle ends the program, which lets callers nest calls without testing
// the results.
ZEVContainer* Keep(ZEVContainer* handle) {
  if (!handle) std::exit(1);
  containers.AddRef(handle);
  return kept.emplace_back(handle);
}

// Red, green and blue from 0 to 1, in that order, because the bare array is handed to the library
// as the components of a colour.
struct Color {
  float values[3];
};
constexpr Color kPaper = {0.98f, 0.97f, 0.94f}, kNavy = {0.11f, 0.2f, 0.4f},
                kRed = {0.85f, 0.25f, 0.2f}, kGold = {0.97f, 0.76f, 0.2f},
                kTeal = {0.15f, 0.62f, 0.6f}, kWhite = {1, 1, 1}, kBlack = {0, 0, 0};

// ---- Drawing. Recording fails only for want of memory, which the list keeps as its error ----

ZEVContainer* NewList() {
  // The handle returned is a port to draw on while recording, and afterwards the thing that is
  // played, tiled as a pattern's cell or used as a mask's group.
  ZEVContainer* stream = nullptr;
  streams.NewPositionableMemoryStream(&stream);
  return Keep(lists.NewPort(stream, true, false));
}

// Two overloads, so that FillBox and FillDisc take a plain Color or a ready paint through the same
// parameter.
void Use(ZEVContainer* port, ZEVContainer* paint) { draw.SetColorServer(port, paint, nullptr, 0); }
void Use(ZEVContainer* port, const Color& color) {
  Use(port, newPaint.NewConstantServer(rgb, color.values));
}
void FillBox(ZEVContainer* port, const auto& paint, const OLMRect& box = kWholePanel) {
  Use(port, paint);
  draw.Rect(port, box.x0, box.y0, box.x1, box.y1);
  draw.Fill(port);
}
void FillDisc(ZEVContainer* port, const auto& paint, float x, float y, float r) {
  // Distance of the control points that makes a cubic curve nearly a quarter of a circle; with r =
  // 50 it is about 27.6. The four curves end where MoveTo began, so the outline closes on itself.
  const float k = 0.5523f * r;
  Use(port, paint);
  draw.MoveTo(port, x + r, y);
  draw.CurveTo(port, x + r, y + k, x + k, y + r, x, y + r);
  draw.CurveTo(port, x - k, y + r, x - r, y + k, x - r, y);
  draw.CurveTo(port, x - r, y - k, x - k, y - r, x, y - r);
  draw.CurveTo(port, x + k, y - r, x + r, y - k, x + r, y);
  draw.Fill(port);
}

// ---- Pictures ----

ZEVContainer* NewImage(int width, int height) {
  // Three bytes a pixel and rows without padding, 2460 bytes for a width of 820. NewPhotograph and
  // ShowInMemory copy all rows in one run and depend on this.
  const OLMIntRect bounds = {0, 0, width, height};
  return Keep(
      newImage.NewAlloc(rgb, &bounds, 24, 3 * width, 0, nullptr, nullptr, nullptr, nullptr));
}
ZEVContainer* NewPhotograph(int side) {
  ZEVContainer* image = NewImage(side, side);
  const Picture frame = DrawStudioShot(side, side).frame;
  // The copy checks no sizes: the frame must have the image's layout, 3 × side × side bytes
  // without gaps between the rows.
  std::copy(frame.pixels.begin(), frame.pixels.end(),
            static_cast<uint8_t*>(images.PeekBaseAddr(image)));
  return image;
}

// Side and flags are template parameters so that each variant is a plain function of one port, as
// the table in RecordPage needs.
template <int kSide, uint32_t kFlags>
void Photograph(ZEVContainer* port) {
  // Scales pixels to the panel whatever the side: 30 pixels are enlarged 6 times, 720 are reduced
  // to a quarter. kPanel is a float, so the division keeps its fraction.
  const OLMMatrix fitted = {kPanel / kSide, 0, 0, kPanel / kSide, 0, 0};
  draw.Image(port, NewPhotograph(kSide), &fitted, kFlags);
}
void RotatedPhotograph(ZEVContainer* port) {
  // Read from the last call to the first: the panel's centre goes to the origin, the picture is
  // shrunk and turned there, and then moved back. At 20 degrees a square needs 1.28 times its
  // side, and 1.28 × 0.77 is just under 1, so the corners stay inside the panel.
  draw.Translate(port, kPanel / 2, kPanel / 2);
  draw.Rotate(port, -20);
  draw.Scale(port, 0.77f, 0.77f);
  draw.Translate(port, -kPanel / 2, -kPanel / 2);
  Photograph<128, OLMImageInterpolate>(port);
}

// ---- Shadings ----

ZEVContainer* Blend(const Color& from, const Color& to) {
  // A single function gives all three colour components for one input. The parameters only point
  // into both colours, which have to live until the call returns.
  const OLMInterpFunctionParams params = {from.values, to.values, 1};
  return Keep(
      newList.NewFunctionList(newFunction.NewInterpFunction(1, nullptr, 3, nullptr, &params)));
}
ZEVContainer* NewRadial(const RadialShadingCoords& circles, const Color& from, const Color& to) {
  return Keep(newPaint.NewRadialShadingServer(rgb, &circles, Blend(from, to), nullptr, nullptr,
                                              nullptr, 0));
}

void AxialAndRadial(ZEVContainer* port) {
  // The axis runs from (0, 0) to (40, 180), so the bands of colour lie slightly askew.
  const AxialShadingCoords axis = {0, 0, 40, kPanel, 0, 1, 1, 1};
  FillBox(port, Keep(newPaint.NewAxialShadingServer(rgb, &axis, Blend(kNavy, kGold), nullptr,
                                                    nullptr, nullptr, 0)));
  // The small white circle sits up and to the left of the centre, which makes the disc look like a
  // lit ball. The outer circle has radius 58, so the disc of 56 lies wholly within the shading.
  FillDisc(port, NewRadial({72, 68, 2, 90, 90, 58, 0, 1, 1, 1}, kWhite, kRed), 90, 90, 56);
}

// Red and green are x and y; blue ripples with their product.
void FunctionShading(ZEVContainer* port) {
  const auto number = [](int value) { return OLMCalculatorItem{OLMItemInteger, {value}}; };
  const auto op = [](int code) { return OLMCalculatorItem{OLMItemOperator, {code}}; };
  // A program for a stack that starts with x and y. Copying two values and multiplying them leaves
  // x, y and xy; the rest turns xy into (cos(1440 xy) + 1) / 2, which stays within 0 and 1. Where
  // x or y is 0 the cosine is 1 and blue is full. What remains on the stack is red, green and
  // blue.
  const OLMCalculatorItem items[] = {number(2),    op(OLMOpCopy), op(OLMOpMul), number(1440),
                                     op(OLMOpMul), op(OLMOpCos),  number(1),    op(OLMOpAdd),
                                     number(2),    op(OLMOpDiv)};
  const OLMCalculatorBlock program = {std::size(items), items};
  // Pairs of lower and upper limits, used twice: the first two pairs bound the inputs, and all
  // three bound the outputs.
  const float unit[] = {0, 1, 0, 1, 0, 1};
  // The function works on a unit square, which this matrix stretches over the panel.
  OLMMatrix fitted = {kPanel, 0, 0, kPanel, 0, 0};
  const FunctionShadingDomain domain = {&fitted, 0, 1, 0, 1};
  ZEVContainer* functions =
      Keep(newList.NewFunctionList(newFunction.NewPCFunction(2, unit, 3, unit, &program)));
  FillBox(port, Keep(newPaint.NewFunctionShadingServer(rgb, &domain, functions, nullptr, nullptr,
                                                       nullptr, 0)));
}

// Gathers the numbers of a mesh in the exact order in which the shading reads them. Nothing marks
// where a vertex ends, so one number too many or too few shifts all that follow.
struct MeshData {
  void Add(std::initializer_list<float> numbers) { floats.insert(floats.end(), numbers); }
  void Add(const Color& color) { Add({color.values[0], color.values[1], color.values[2]}); }
  ZEVContainer* Source() const {
    // The size is in bytes, while the copy counts floats. The buffer is released once the source
    // has been made from it, and must not be touched here after that.
    ZEVSharedBuff* buffer = buffers.NewBuffer(floats.size() * sizeof(float), nullptr, nullptr);
    std::copy(floats.begin(), floats.end(), static_cast<float*>(buffers.GetBuffer(buffer)));
    ZEVContainer* source = Keep(newSource.NewFloatArrayMeshDataSource(buffer));
    buffers.Release(buffer);
    return source;
  }
  ZEVContainer* Paint(int32_t type) const {
    return Keep(newPaint.NewMeshShadingServer(rgb, type, Source(), nullptr, nullptr, nullptr,
                                              nullptr, 0, 0));
  }

  std::vector<float> floats;
};

// Two triangles above a waving lattice.
void Triangles(ZEVContainer* port) {
  MeshData free;
  // A vertex is a flag, x, y and a colour. Three vertices with flag 0 make the first triangle;
  // flag 1 joins the fourth to the last two, so the second triangle is (50, 0), (120, 80), (180,
  // 0).
  free.Add({0, 0, 80}), free.Add(kRed), free.Add({0, 50, 0}), free.Add(kGold);
  free.Add({0, 120, 80}), free.Add(kTeal), free.Add({1, kPanel, 0}), free.Add(kNavy);
  draw.ShadingFill(port, free.Paint(OLMMeshFreeForm));

  constexpr int kColumns = 13;
  MeshData lattice;
  // A lattice has no flags: vertices come row by row, and the column count given to the server
  // tells where rows end. Columns are 180 / 12 = 15 apart. The lowest row lies at 169 and waves by
  // 11, so it reaches 180 at most and stays in the panel.
  for (int i = 0; i < 3 * kColumns; ++i) {
    const float column = i % kColumns, row = i / kColumns;
    lattice.Add({column * kPanel / (kColumns - 1), 105 + 32 * row + 11 * std::sin(column * 0.7f)});
    // The middle row is gold. In the outer rows columns 0 to 5 are navy and 6 to 12 red, and the
    // mesh blends them between columns 5 and 6.
    lattice.Add(row == 1 ? kGold : i % kColumns < kColumns / 2 ? kNavy : kRed);
  }
  draw.ShadingFill(
      port, Keep(newPaint.NewLatticeShadingServer(rgb, lattice.Source(), kColumns, nullptr, nullptr,
                                                  nullptr, nullptr, 0, 0)));
}

void Patch(ZEVContainer* port) {
  MeshData patch;
  // A flag of 0, then twelve points around the edge, of which every third is a corner: (15, 15),
  // (15, 165), (165, 165), (165, 15). Control points such as x = -25 lie outside the panel, but
  // the curves swing only about 11.5 to either side of the corners' line.
  patch.Add({0, 15, 15, -25, 65, 55, 115, 15, 165, 65, 205, 115, 125, 165, 165});
  patch.Add({205, 115, 125, 65, 165, 15, 115, -25, 65, 55});
  // One colour for each corner, in the order in which the edge passes them.
  for (const Color& color : {kRed, kGold, kTeal, kNavy}) patch.Add(color);
  draw.ShadingFill(port, patch.Paint(OLMMeshCoonsPatches));
}

// ---- Patterns, masks and groups ----

ZEVContainer* NewPattern(ZEVContainer* cell, float side, float degrees, const Color* color) {
  // From degrees to radians; the arc cosine of -1 is pi. Only the tiling is turned, not the shape
  // that is filled with it.
  const float angle = degrees * std::acos(-1.0f) / 180;
  const OLMMatrix turned = {
      std::cos(angle), std::sin(angle), -std::sin(angle), std::cos(angle), 0, 0};
  const OLMRect bounds = {0, 0, side, side};
  // Steps as long as the cell's side put the tiles edge to edge.
  const OLMPoint steps = {side, side};
  // Without a colour the cell brings its own colours; with one, the cell is only a shape that is
  // painted in that colour.
  return Keep(newPaint.NewPatternServer(cell, &turned, &bounds, &steps, rgb,
                                        color ? color->values : nullptr, 0, 0));
}
ZEVContainer* NewStripes(const Color& color, float degrees) {
  ZEVContainer* cell = NewList();
  // The cell sets no colour, since NewPattern supplies it. The bar spans the cell's whole width,
  // so neighbours join into stripes 5 wide with 7 between them, where the page shows through.
  draw.Rect(cell, 0, 0, 12, 5);
  draw.Fill(cell);
  return NewPattern(cell, 12, degrees, &color);
}

void Patterns(ZEVContainer* port) {
  ZEVContainer* cell = NewList();
  FillBox(cell, kNavy, {0, 0, 30, 30});
  FillDisc(cell, kGold, 15, 15, 9);
  // Discs centred on the corners are cut by the cell's bounds to a quarter each, and four
  // neighbouring tiles make them whole again.
  for (const float x : {0, 30})
    for (const float y : {0, 30}) FillDisc(cell, kTeal, x, y, 6);
  FillBox(port, NewPattern(cell, 30, 0, nullptr));
  // The white disc is larger by 4 and remains as a ring that parts the turned pattern from the
  // upright one.
  FillDisc(port, kWhite, 90, 90, 58);
  FillDisc(port, NewPattern(cell, 30, 30, nullptr), 90, 90, 54);
}

void SoftMask(ZEVContainer* port) {
  FillBox(port, NewStripes(kGold, 0));
  ZEVContainer* group = NewList();
  // White up to radius 40, then darker to black at 88, with mid grey at 64. White keeps the
  // photograph and black hides it, so the stripes appear towards the edge.
  FillBox(group, NewRadial({90, 90, 40, 90, 90, 88, 0, 1, 1, 1}, kWhite, kBlack));
  // Set after the stripes, which must stay whole, and before the group, which it fades as one
  // object. It is never reset here: GRestore in RecordPage ends it.
  draw.SetAlphaServer(port,
                      Keep(newPaint.NewSoftMaskServer(group, nullptr, &kWholePanel, 0, rgb,
                                                      kBlack.values, nullptr)),
                      nullptr, 0);
  draw.StartTransparencyGroup(port, &kWholePanel, nullptr, true, false);
  Photograph<360, OLMImageInterpolate>(port);
  draw.EndTransparencyGroup(port);
}

void ThreeDiscs(ZEVContainer* port) {
  // The centres are 64 to 66 apart and the radius is 50, so each disc overlaps both others, which
  // is what the two groups below need to show their effect.
  FillDisc(port, kRed, 90, 60, 50);
  FillDisc(port, kGold, 58, 118, 50);
  FillDisc(port, kTeal, 122, 118, 50);
}

// The discs hide one another, and the stripes show through them all alike.
void TranslucentGroup(ZEVContainer* port) {
  FillBox(port, NewStripes(kNavy, 0));
  // Set before the group starts, so it applies to the finished group. Set inside, it would apply
  // to each disc, and the discs would show through one another.
  draw.SetAlpha(port, 0.75f, false);
  draw.StartTransparencyGroup(port, &kWholePanel, nullptr, true, false);
  ThreeDiscs(port);
  draw.EndTransparencyGroup(port);
}

// Each disc multiplies with the page, but not with the discs before it.
void KnockoutGroup(ZEVContainer* port) {
  FillBox(port, NewStripes({0.6f, 0.6f, 0.6f}, 90));
  // The group isn't isolated, so the discs can blend with the stripes behind it, and it knocks
  // out, so each disc replaces the earlier ones. The blending mode is set inside because it
  // belongs to the discs and not to the group.
  draw.StartTransparencyGroup(port, &kWholePanel, nullptr, false, true);
  draw.SetBlendingMode(port, OLMBlendMultiply);
  ThreeDiscs(port);
  draw.EndTransparencyGroup(port);
}

ZEVContainer* RecordPage() {
  // The place in the table is the place on the page, filled row by row with four in a row.
  constexpr void (*kPanels[])(ZEVContainer*) = {Photograph<30, 0>,
                                                Photograph<30, OLMImageInterpolate>,
                                                Photograph<720, OLMImageInterpolate>,
                                                RotatedPhotograph,
                                                AxialAndRadial,
                                                FunctionShading,
                                                Triangles,
                                                Patch,
                                                Patterns,
                                                SoftMask,
                                                TranslucentGroup,
                                                KnockoutGroup};
  ZEVContainer* page = NewList();
  FillBox(page, kPaper, {0, 0, kWidth, kHeight});
  for (size_t i = 0; i < std::size(kPanels); ++i) {
    // Panels change the matrix, mask, alpha and blending and leave them so; saving and restoring
    // keeps that from the next panel. Panel 6, the triangles, is in column 2 of row 1, so its
    // origin is (420, 220).
    draw.GSave(page);
    draw.Translate(page, kGap + i % 4 * (kPanel + kGap), kGap + i / 4 * (kPanel + kGap));
    kPanels[i](page);
    draw.GRestore(page);
  }
  return page;
}

// ---- Playing ----

void Play(ZEVContainer* page, ZEVContainer* port) {
  lists.PlayDisplayList(page, port, nullptr);
  // The one check for all the drawing: the list holds an error from recording, the port one from
  // playing.
  if (draw.GetError(page) || draw.GetError(port)) std::exit(1);
}

ZEVContainer* PlayIntoMemory(ZEVContainer* page, int scale) {
  ZEVContainer* image = NewImage(kWidth * scale, kHeight * scale);
  ZEVError* error = nullptr;
  ZEVContainer* port = Keep(newPort.NewImagePort(image, &error));
  draw.PortOptions(port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
  // The page is played anew at the larger size, so outlines and shadings gain detail instead of
  // being enlarged as pixels. Its first box covers the whole picture.
  draw.Scale(port, scale, scale);
  Play(page, port);
  return image;
}

// Reads the context's pixels and then deletes it, so a caller can't use the context afterwards.
void WriteContext(SurfaceContext* context, int scale, const std::string& path) {
  Picture picture{kWidth * scale, kHeight * scale, 3, 8, {}};
  picture.pixels.resize(picture.RowBytes() * picture.height);
  const SurfacePixels pixels = {
      picture.pixels.data(), picture.RowBytes(), picture.width, picture.height, 24, {}};
  SurfaceReadPixels(context, {0, 0}, &pixels);
  SurfaceDeleteContext(context);
  // The pixels arrive with blue first, and a PNG wants red first. Steps of three over the whole
  // buffer are right only while rows have no padding.
  for (size_t i = 0; i < picture.pixels.size(); i += 3)
    std::swap(picture.pixels[i], picture.pixels[i + 2]);
  WritePng(path, picture);
}

void ShowInMemory(ZEVContainer* page, const std::string& path) {
  const auto* pixels = static_cast<const uint8_t*>(images.PeekBaseAddr(PlayIntoMemory(page, 1)));
  WritePng(path, {kWidth, kHeight, 3, 8, {pixels, pixels + 3 * kWidth * kHeight}});
  std::printf("%s is a recorded page, played into memory.\n", path.c_str());
}

void ShowInWindow(ZEVContainer* page, const std::string& path) {
  // A depth of 8 bits gives the 256 colours, and it has to be set before the window is made.
  SurfaceSetDesktop(1024, 768, 8);
  const SurfaceRect place = {101, 53, 101 + kWidth, 53 + kHeight};
  SurfaceWindow* window = SurfaceNewWindow(&place);
  ZEVError* error = nullptr;
  Play(page, Keep(newPort.NewWindowPort(window, nullptr, &error)));
  WriteContext(SurfaceNewWindowContext(window), 1, path);
  std::printf("%s is the same in a window of 256 colours.\n", path.c_str());
}

// A printer can't mix with what it has printed, so a page with transparency goes there as a
// picture.
void Print(ZEVContainer* page, const std::string& path) {
  constexpr int kScale = 3;
  // A unit of the page is 1/72 inch, so three dots to the unit make 216 dots to the inch, and the
  // bitmap is 2460 by 1860 dots.
  constexpr SurfaceDevice kPrinter = {SurfacePrinter, 72 * kScale, 72 * kScale, true};
  SurfaceContext* printer = SurfaceNewBitmapContext(
      SurfaceNewBitmap(kWidth * kScale, kHeight * kScale, 1, nullptr), &kPrinter);
  // This port collects what the page uses and is only asked about transparency; the printer's
  // bitmap isn't touched by it.
  ZEVContainer* survey = Keep(resources.NewPort());
  Play(page, survey);
  if (resources.HasTransparency(survey)) {
    ZEVContainer* picture = PlayIntoMemory(page, kScale);
    // Undoes the enlargement, and the port's scale of 3 applies it again, so one pixel of the
    // picture falls on one dot of the printer.
    const OLMMatrix toPage = {1.0f / kScale, 0, 0, 1.0f / kScale, 0, 0};
    // Only the local pointer changes. The new list is in page units like the old one, so the code
    // below serves both cases.
    page = NewList();
    draw.Image(page, picture, &toPage, 0);
  }
  ZEVError* error = nullptr;
  ZEVContainer* port = Keep(newPort.NewBitmapPort(printer, nullptr, &error));
  draw.Scale(port, kScale, kScale);
  Play(page, port);
  WriteContext(printer, kScale, path);
  std::printf("%s is the same from a printer, as a picture because of its transparency.\n",
              path.c_str());
}

}  // namespace

int main(int, char** words) {
  ZEVGetProcAddress* find = ZEVInitialize(nullptr, nullptr, ReportError);
#define FETCH(Interface, name) &&Fetch##Interface(find, &name)
  // The && chain sets the order: the library is initialized before any table is fetched, and the
  // first failure stops the rest.
  if (!(find && RegisterColorEngine(find) && OLMInitialize(find) INTERFACES(FETCH))) return 1;
  try {
    const std::string folder = words[1];
    rgb = Keep(newSpace.NewBaseColorSpace(OLMFamilyRGB, 0, 0));
    ZEVContainer* page = RecordPage();
    ShowInMemory(page, folder + "/page_memory.png");
    ShowInWindow(page, folder + "/page_window.png");
    Print(page, folder + "/page_printer.png");
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
  // Matches the references taken in Keep, and has to come before the libraries are shut down.
  for (ZEVContainer* handle : kept) containers.Release(handle);
  OLMTerminate();
  ZEVTerminate();
  return 0;
}
