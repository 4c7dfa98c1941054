// kjhost draw FONT SIZE TEXT -o OUT.png: one run of text, anti-aliased, black on white. The
// baseline starts at (SIZE, 2 SIZE); the picture is 3 SIZE high and 2 SIZE wider than the text.
#include <algorithm>
#include <charconv>
#include <cmath>
#include <numeric>

#include "glyph_runs.h"
#include "line_layout.h"
#include "raster_page.h"
#include "text_font.h"
#include "verbs.h"

namespace kjhost {
namespace {

constexpr double kLongestSide = 32767;  // of the graphics manager's devices

double SizeOfArgument(const std::string& text) {
  double size = 0;
  const char* last = text.data() + text.size();
  const auto [end, error] = std::from_chars(text.data(), last, size);
  if (error != std::errc() || end != last || !(size >= 0.01 && 3 * size <= kLongestSide))
    throw Failure("the size " + text + " is not a number of pixels from 0.01 to 10922");
  return size;
}

class RunningGraphicsManager {
 public:
  explicit RunningGraphicsManager(ZEVGetProcAddress* binder) {
    if (!OLMInitialize(binder)) throw Failure("the graphics manager did not start");
  }
  ~RunningGraphicsManager() { OLMTerminate(); }
};

}  // namespace

void Draw(const FontHost& host, Arguments arguments) {
  if (arguments.size() != 5 || arguments[3] != "-o")
    throw Failure("draw takes a font, a size, a text and -o OUT.png");
  const double size = SizeOfArgument(arguments[1]);
  host.CheckOutput(arguments[4]);
  KJFontDict* font = FindFontForText(host, arguments[0], arguments[2]);
  const std::vector<KJGlyphEntry> glyphs = GlyphsOfText(font, arguments[2]);
  const std::vector<double> advances = Advances(font, glyphs);
  const double advance = std::accumulate(advances.begin(), advances.end(), 0.0);
  const double width = std::ceil(std::max(advance, 0.0) * size / kUnitsPerEm + 2 * size - 1e-6);
  if (width > kLongestSide) throw Failure("the picture would be wider than 32767 pixels");

  const RunningGraphicsManager running(host.Binder());
  RasterPage page(host.Binder(), int(width), int(std::ceil(3 * size)));
  page->MoveTo(page.Port(), 0, 0);
  page.Show(RunOfGlyphs(font, size, glyphs, size, 2 * size));
  WritePng(arguments[4], page.ToPicture());
  CheckGlyphs(font, glyphs, "draw", IsDrawn);
}

}  // namespace kjhost
