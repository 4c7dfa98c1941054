// A page drawn by the graphics manager, which this host knows by names alone. From the top: fills
// under both rules, every join with every cap, dashes, clips, the blend modes, transparency, and a
// wheel without and with anti-aliasing under a magnifying glass.

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <initializer_list>
#include <numbers>
#include <string>
#include <utility>

#include "color_engine.h"
#include "olm.h"
#include "png_file.h"

namespace {

// Draws one page with the procedures that Find collects in the global table `names`. A Canvas owns
// a colour space, an image and a port; its methods build a path on the port, and Fill, EOFill or
// Stroke then paints it in the current colour. Each section of the page is a function that takes
// the canvas and a place, and wraps lasting changes of the graphics state in a Saved. The table
// must be filled before the first Canvas is made and stay usable until the last is gone.
struct Names {
  _t_ZEVContainerInterface containers;
  _t_OLMNewColorSpaceInterface newSpace;
  _t_OLMNewImageInterface newImage;
  _t_OLMImageInterface image;
  _t_OLMNewPaintInterface newPaint;
  _t_OLMNewRasterPortInterface newPort;
  _t_OLMPortInterface port;

  bool Find(ZEVGetProcAddress* find) {
    return FetchZEVContainerInterface(find, &containers) &&
           FetchOLMNewColorSpaceInterface(find, &newSpace) &&
           FetchOLMNewImageInterface(find, &newImage) && FetchOLMImageInterface(find, &image) &&
           FetchOLMNewPaintInterface(find, &newPaint) &&
           FetchOLMNewRasterPortInterface(find, &newPort) && FetchOLMPortInterface(find, &port);
  }
};
Names names;

// Ends the program after an error. The library has already reported it to ReportError.
void Check(ZEVError* error) {
  if (error) std::exit(1);
}
void ReportError(const char* text) { std::fprintf(stderr, "The library reports: %s\n", text); }

struct Point {
  double x, y;
};
Point OnCircle(Point center, double radius, double turn) {
  const double angle = 2 * std::numbers::pi * turn;
  return {center.x + radius * std::sin(angle), center.y - radius * std::cos(angle)};
}

// A picture in memory and the port that draws on it.
class Canvas {
 public:
  Canvas(int width, int height) {
    space_ = Keep(names.newSpace.NewBaseColorSpace(OLMFamilyRGB, 0, 0));
    const OLMIntRect bounds = {0, 0, width, height};
    // Each pixel takes 24 bits and each row 3 * width bytes without padding, which At and Write
    // rely on.
    image_ = Keep(names.newImage.NewAlloc(space_, &bounds, 24, 3 * width, 0, nullptr, nullptr,
                                          nullptr, nullptr));
    ZEVError* error = nullptr;
    port = Keep(names.newPort.NewImagePort(image_, &error));
    names.port.PortOptions(port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
  }
  ~Canvas() {
    // Released in the opposite order to their making: the port draws on the image, and the image
    // uses the colour space.
    for (ZEVContainer* handle : {port, image_, space_}) names.containers.Release(handle);
  }
  // A copy would release the same three handles a second time.
  Canvas(const Canvas&) = delete;

  void Color(uint32_t rgb) {
    // 0xD9482B splits into 217, 72 and 43, which become about 0.85, 0.28 and 0.17.
    const float values[] = {(rgb >> 16) / 255.0f, (rgb >> 8 & 255) / 255.0f, (rgb & 255) / 255.0f};
    names.port.SetColorServer(port, names.newPaint.NewConstantServer(space_, values), nullptr, 0);
  }

  // ---- Paths ----
  void Lines(std::initializer_list<Point> points) {
    bool first = true;
    // The first point moves the pen and the others draw lines. The path stays open, so that a
    // stroke shows its caps.
    for (const Point& p : points) Go(p, std::exchange(first, false));
  }
  void Star(Point center, double radius, int corners, int step) {
    // Goes on by `step` corners at a time: 5 corners with step 2 are visited as 0, 2, 4, 1, 3. The
    // lines cross, which makes the two fill rules differ in the middle. Step and corners should
    // share no factor, or corners are left out.
    for (int i = 0; i < corners; ++i)
      Go(OnCircle(center, radius, double(i * step) / corners), i == 0);
    names.port.ClosePath(port);
  }
  void Circle(Point c, double r) {
    // The usual factor for drawing a quarter of a circle as one Bézier curve: with a radius of 100
    // the control points lie 55.23 along the tangents.
    const double k = 0.5523 * r;
    Go({c.x + r, c.y}, true);
    Curve({c.x + r, c.y + k}, {c.x + k, c.y + r}, {c.x, c.y + r});
    Curve({c.x - k, c.y + r}, {c.x - r, c.y + k}, {c.x - r, c.y});
    Curve({c.x - r, c.y - k}, {c.x - k, c.y - r}, {c.x, c.y - r});
    Curve({c.x + k, c.y - r}, {c.x + r, c.y - k}, {c.x + r, c.y});
    names.port.ClosePath(port);
  }
  void Petals(Point center, double radius, int count) {
    Go(center, true);
    // Every petal is one curve from the centre back to it. Its control points are 1.2 / count of a
    // turn apart, but the petals only 1 / count, so neighbours overlap. Seven petals of radius 75
    // reach about 72 units out.
    for (int i = 0; i < count; ++i)
      Curve(OnCircle(center, radius * 1.5, (i - 0.6) / count),
            OnCircle(center, radius * 1.5, (i + 0.6) / count), center);
    names.port.ClosePath(port);
  }
  void Box(double x, double y, double width, double height) {
    names.port.Rect(port, x, y, x + width, y + height);
  }

  // ---- Painting ----
  void Fill() { Check(names.port.Fill(port)); }
  void EOFill() { Check(names.port.EOFill(port)); }
  void Stroke(double width) {
    names.port.SetLineWidth(port, width);
    Check(names.port.Stroke(port));
  }

  // The point must lie within the picture, as nothing is checked.
  uint32_t At(int x, int y) const {
    const uint8_t* p = Row(y) + 3 * x;
    return uint32_t(p[0]) << 16 | p[1] << 8 | p[2];
  }
  void Write(const std::string& path) const {
    const OLMIntRect& bounds = *names.image.GetBounds(image_);
    // The bounds start at zero, so x1 and y1 are the width and height. The pixels are copied as
    // one range, from the first row to the end of the last.
    WritePng(path, {bounds.x1, bounds.y1, 3, 8, {Row(0), Row(bounds.y1)}});
  }

  ZEVContainer* port;

 private:
  static ZEVContainer* Keep(ZEVContainer* handle) {
    // Also catches a handle that could not be made, if AddRef answers null for it.
    if (!names.containers.AddRef(handle)) std::exit(1);
    return handle;
  }
  const uint8_t* Row(int y) const {
    return static_cast<const uint8_t*>(names.image.PeekBaseAddr(image_)) +
           size_t(y) * names.image.GetByteWidth(image_);
  }
  void Go(Point to, bool move) { (move ? names.port.MoveTo : names.port.LineTo)(port, to.x, to.y); }
  void Curve(Point a, Point b, Point to) {
    names.port.CurveTo(port, a.x, a.y, b.x, b.y, to.x, to.y);
  }

  ZEVContainer* space_;
  ZEVContainer* image_;
};

// Saves the graphics state of a canvas, and restores it at the end of the scope.
class Saved {
 public:
  // Only the handle is kept, so the canvas must outlive this object.
  explicit Saved(Canvas& canvas) : port_(canvas.port) { names.port.GSave(port_); }
  ~Saved() { names.port.GRestore(port_); }

 private:
  ZEVContainer* port_;
};

constexpr uint32_t kPaper = 0xF7F4EC, kInk = 0x1D2433, kRed = 0xD9482B, kBlue = 0x2E7DA8,
                   kYellow = 0xF0B030, kGreen = 0x3C8D5A;
constexpr int kWidth = 1000, kHeight = 1060, kMargin = 40;

void Fills(Canvas& page, double y) {
  page.Color(kBlue);
  page.Star({125, y}, 85, 5, 2);
  page.Fill();
  page.Star({312, y}, 85, 5, 2);
  page.EOFill();
  page.Color(kRed);
  // The radii 80, 64, 48, 32 and 16 all go into one path. The even-odd rule then fills every other
  // ring, the innermost disc included.
  for (double radius = 80; radius > 0; radius -= 16) page.Circle({500, y}, radius);
  page.EOFill();
  page.Color(kGreen);
  page.Star({688, y}, 85, 9, 4);
  page.EOFill();
  page.Color(kYellow);
  page.Petals({875, y}, 75, 7);
  page.EOFill();
}

void JoinsAndCaps(Canvas& page, double y) {
  for (int i = 0; i < 9; ++i) {
    const Saved saved(page);
    const double x = kMargin + 18 + i * 102.5;
    const auto zigzag = [&] {
      page.Lines({{x, y + 45}, {x + 22, y - 45}, {x + 44, y + 45}, {x + 66, y}});
    };
    // Joins change every three figures and caps with each one: figure 5 has join 1 and cap 2.
    names.port.SetLineJoin(page.port, i / 3);
    names.port.SetLineCap(page.port, i % 3);
    zigzag();
    page.Color(kInk);
    page.Stroke(18);
    // The path is built anew for the thin line, which shows where the wide stroke's centre runs.
    zigzag();
    page.Color(kYellow);
    page.Stroke(1.5);
  }
}

void Dashes(Canvas& page, double x, double y) {
  const Saved saved(page);
  // The last row sets only two lengths and is used with a count of 2. Its pairs of 27.64 fit about
  // 15 times into the circle of radius 66, some 414.7 long, so the dashes meet evenly where it
  // closes.
  const float patterns[][4] = {
      {18, 6, 18, 6}, {2, 8, 2, 8}, {0, 14, 0, 14}, {24, 8, 4, 8}, {13.82f, 13.82f}};
  for (int i = 0; i < 4; ++i) {
    // The third pattern has dashes of length zero. Round caps turn them into dots as wide as the
    // line; butt caps would leave nothing to see.
    names.port.SetLineCap(page.port, i == 2 ? OLMCapRound : OLMCapButt);
    names.port.SetLineDash(page.port, 0, 4, patterns[i]);
    page.Lines({{x, y - 60 + 40.0 * i}, {x + 230, y - 60 + 40.0 * i}});
    page.Color(kInk);
    page.Stroke(i == 2 ? 9 : 6);
  }
  names.port.SetLineCap(page.port, OLMCapRound);
  names.port.SetLineDash(page.port, 0, 2, patterns[4]);
  page.Circle({x + 330, y}, 66);
  page.Color(kRed);
  page.Stroke(8);
}

void Clips(Canvas& page, double x, double y) {
  {
    // The block ends this state before the rings are drawn; otherwise their clip would be cut by
    // the star as well.
    const Saved saved(page);
    page.Star({x, y}, 85, 5, 2);
    Check(names.port.Clip(page.port));
    // Drops the star once it is the clip, so that it does not become part of the first stripe's
    // path.
    names.port.NewPath(page.port);
    for (int i = -9; i < 9; ++i) {
      page.Color(i & 1 ? kRed : kYellow);
      page.Lines({{x + i * 10 - 30, y + 90}, {x + i * 10 + 30, y - 90}});
      // The slanted stripes are 10 apart across the page but only about 9.49 at right angles to
      // themselves, so a width of 9.7 leaves no gaps.
      page.Stroke(9.7);
    }
  }
  const Saved saved(page);
  x += 200;
  // The radii are 80, 66, 52, 38 and 24; by the even-odd rule the clip is two rings and a disc.
  for (double radius = 80; radius > 10; radius -= 14) page.Circle({x, y}, radius);
  Check(names.port.EOClip(page.port));
  names.port.NewPath(page.port);
  for (int i = 0; i < 24; ++i) {
    page.Color(i & 1 ? kBlue : kGreen);
    // The wedges reach 90 units, and even the middles of their straight outer edges are about 89
    // away. The clip at 80 therefore gives the round outline.
    page.Lines({{x, y}, OnCircle({x, y}, 90, i / 24.0), OnCircle({x, y}, 90, (i + 1) / 24.0)});
    page.Fill();
  }
}

// Bars of colour from top to bottom, and over them bands drawn in a blend mode.
void Blends(Canvas& page, double top) {
  constexpr uint32_t kBars[] = {0xE03030, 0xE0C020, 0x30A040, 0x3060D0,
                                0x101010, 0x808080, 0xF8F8F8};
  constexpr uint32_t kBands[] = {0xF08030, 0x4080C0, 0x707070};
  // Nine modes to a row: mode 10 stands in the second column of the second row. This relies on the
  // modes being numbered without gaps.
  for (int mode = OLMBlendNormal; mode <= OLMBlendOverprint; ++mode) {
    const Saved saved(page);
    const double x = kMargin + mode % 9 * 103.5, y = top + mode / 9 * 100;
    for (int i = 0; i < 7; ++i) {
      page.Color(kBars[i]);
      page.Box(x + i * 13, y, 13, 88);
      page.Fill();
    }
    // Set only after the bars are painted, so that they stay plain. The Saved undoes it before the
    // next mode's bars.
    names.port.SetBlendingMode(page.port, mode);
    for (int i = 0; i < 3; ++i) {
      page.Color(kBands[i]);
      page.Box(x, y + 11 + i * 24, 91, 18);
      page.Fill();
    }
  }
}

void Transparency(Canvas& page, double x, double y) {
  const Saved saved(page);
  names.port.SetAlpha(page.port, 0.5f, 0);
  const uint32_t colors[] = {kRed, kGreen, kBlue};
  for (int i = 0; i < 3; ++i) {
    page.Color(colors[i]);
    // The centres are 34 from the middle and the radius is 52, so all three discs cover the
    // middle.
    page.Circle(OnCircle({x, y}, 34, i / 3.0), 52);
    page.Fill();
  }
  x += 130;
  // Back to full opacity, or the dark bar would be drawn half transparent too.
  names.port.SetAlpha(page.port, 1, 0);
  page.Color(kInk);
  page.Box(x, y - 10, 250, 20);
  page.Fill();
  page.Color(kYellow);
  for (int i = 0; i < 5; ++i) {
    // The opacity rises from 0.2 to 1, so the last box hides the bar completely.
    names.port.SetAlpha(page.port, (i + 1) / 5.0f, 0);
    page.Box(x + 10 + i * 48, y - 60, 38, 120);
    page.Fill();
  }
}

// Draws a small picture and shows each of its pixels as a square.
void Magnified(Canvas& page, double x, double y, bool antiAlias) {
  constexpr int kSide = 28, kScale = 6;
  Canvas small(kSide, kSide);
  // The constructor turns anti-aliasing on, so it has to be cleared for the plain picture.
  names.port.PortOptions(small.port, antiAlias ? OLMOptionsAdd : OLMOptionsClear,
                         OLMOptionAntiAliasPaths);
  small.Color(kPaper);
  small.Box(0, 0, kSide, kSide);
  small.Fill();
  small.Color(kInk);
  for (int i = 0; i < 7; ++i) {
    const Point center = {kSide / 2.0, kSide / 2.0};
    // Each wedge takes half of a seventh of a turn, which leaves a gap of the same size after it.
    small.Lines({center, OnCircle(center, 13.5, i / 7.0), OnCircle(center, 13.5, (i + 0.5) / 7)});
    small.Fill();
  }
  for (int row = 0; row < kSide; ++row) {
    for (int column = 0; column < kSide; ++column) {
      page.Color(small.At(column, row));
      // A pixel becomes a square of 6 by 6 at whole coordinates, so its edges stay sharp. The
      // whole picture takes 168 units each way.
      page.Box(x + column * kScale, y + row * kScale, kScale, kScale);
      page.Fill();
    }
  }
}

void DrawPage(const std::string& path) {
  Canvas page(kWidth, kHeight);
  page.Color(kPaper);
  page.Box(0, 0, kWidth, kHeight);
  page.Fill();
  Fills(page, 130);
  JoinsAndCaps(page, 320);
  Dashes(page, kMargin, 500);
  Clips(page, 640, 500);
  Blends(page, 625);
  Transparency(page, 130, 945);
  Magnified(page, 600, 861, false);
  Magnified(page, 792, 861, true);
  page.Color(0xD8D2C4);
  for (const double y : {230, 402, 600, 836}) {
    // A line of width 1 centred on 230.5 covers just the row from 230 to 231; centred on 230 it
    // would touch two rows.
    page.Lines({{kMargin, y + 0.5}, {kWidth - kMargin, y + 0.5}});
    page.Stroke(1);
  }
  page.Write(path);
}

}  // namespace

int main(int, char** words) {
  const std::string path = std::string(words[1]) + "/graphics.png";
  ZEVGetProcAddress* find = ZEVInitialize(nullptr, nullptr, ReportError);
  // The steps run from left to right and stop at the first that fails. The names come last, after
  // both libraries have been set up.
  if (!find || !RegisterColorEngine(find) || !OLMInitialize(find) || !names.Find(find)) return 1;
  try {
    // The canvases are destroyed before this returns, while the procedures they release their
    // handles with still work.
    DrawPage(path);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
  // Shut down in the opposite order, since the graphics library was started with the binder's
  // lookup procedure.
  OLMTerminate();
  ZEVTerminate();
  std::printf("%s is a page of shapes, drawn through procedures found by name.\n", path.c_str());
  return 0;
}
