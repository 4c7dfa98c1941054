// kjhost glyphs FONT TEXT [--feature TAG]... [--script TAG]: a line a glyph, id|x|y|advance
#include <cmath>
#include <iostream>
#include <string_view>

#include "glyph_runs.h"
#include "line_layout.h"
#include "text_font.h"
#include "verbs.h"

namespace kjhost {
namespace {

constexpr size_t kTagSize = 4;
// One in 16.16 fixed point, kept as a double so that products and quotients with it aren't cut to
// integers.
constexpr double kFixedOne = 65536;

// Pads with spaces to four characters, "ab" becoming "ab  ", because Features strings its tags
// together without separators.
std::string Tag(std::string text) {
  if (text.empty() || text.size() > kTagSize) {
    throw Failure("'" + text + "' is no tag: a tag has one to four characters");
  }
  text.resize(kTagSize, ' ');
  return text;
}

// The requested features, four characters a tag and back to back, and the script's tag, empty if
// none was given. Glyphs applies them twice: for substitution before measuring, for positioning
// after.
struct Features {
  void Apply(int32_t kind, KJFontDict* font, std::vector<KJGlyphEntry>& glyphs) const {
    if (tags.empty()) return;
    KJOTRequest request{};
    request.kind = kind;
    // The request borrows the strings' memory, so they mustn't change during the call. Eight
    // characters here make a count of two.
    request.tags = tags.c_str();
    request.count = static_cast<int32_t>(tags.size() / kTagSize);
    request.script = script.empty() ? nullptr : script.c_str();
    const KJMatrix thousandths = {ToFixed(1000), 0, 0, ToFixed(1000)};
    auto count = static_cast<int32_t>(glyphs.size());
    int32_t capacity = count;
    KJStatus status;
    // The first try offers just the room the glyphs take now. The loop relies on the engine
    // raising `capacity` when it answers KJStatusTooSmall; with the same capacity it would never
    // end.
    do {
      glyphs.resize(size_t(capacity));
      status = KJOTFeature(font, &request, glyphs.data(), &count, &capacity, &thousandths);
    } while (status == KJStatusTooSmall);
    if (status == KJStatusBadFont) throw Failure("the font's layout tables are damaged");
    // KJStatusAbsent is no failure: a font may lack the features asked for.
    if (status != KJStatusOk && status != KJStatusAbsent) throw Failure("no memory for the text");
    // The buffer may have grown beyond the glyphs in it; the surplus entries go.
    glyphs.resize(size_t(count));
  }

  // Steps by whole tags, so that "kern" isn't found across the border of two others, as in "abke"
  // and "rnxx".
  bool Has(std::string_view tag) const {
    for (size_t at = 0; at < tags.size(); at += kTagSize)
      if (tags.compare(at, kTagSize, tag) == 0) return true;
    return false;
  }

  std::string tags, script;
};

// The kerning after each glyph, in thousandths of an em, from the font's 'kern' table or a metrics
// file beside the font. All zeros if the font has an OpenType feature for kerning, which takes
// precedence.
std::vector<double> KerningWithoutFeature(KJFontDict* font,
                                          const std::vector<KJGlyphEntry>& glyphs) {
  std::vector<double> kerning(glyphs.size());
  if (glyphs.size() < 2 ||
      KJOTAvailableFeatures(font, KJOTPositioning, "kern", nullptr, nullptr) == KJStatusOk)
    return kerning;
  KJFontInst* instance = KJCreateFontInstance(font, nullptr, nullptr, nullptr, 0);
  if (!instance) return kerning;
  std::vector<uint32_t> ids;
  for (const KJGlyphEntry& glyph : glyphs) ids.push_back(glyph.glyph);
  std::vector<KJFixed> x(ids.size()), y(ids.size());
  // Entries for which the engine reports no pair keep their zero. A pair kerned by -0.05 em gives
  // -50.
  const int32_t pairs =
      KJGet1Kern(instance, ids.data(), static_cast<int32_t>(ids.size()), x.data(), y.data());
  KJDeleteFontInstance(instance);
  for (size_t i = 0; i < static_cast<size_t>(pairs); ++i) kerning[i] = 1000 * FromFixed(x[i]);
  return kerning;
}

}  // namespace

void Glyphs(const FontHost& host, Arguments arguments) {
  Features features;
  std::vector<std::string> operands;
  for (size_t i = 0; i < arguments.size(); ++i) {
    const std::string argument = arguments[i];
    // Anything but the two options is an operand, wherever it stands. The test below moves `i` on
    // to the option's value. Repeated features add up, while a later script replaces an earlier
    // one.
    if (argument != "--feature" && argument != "--script") {
      operands.push_back(argument);
    } else if (++i == arguments.size()) {
      throw Failure(argument + " takes a tag");
    } else if (argument == "--feature") {
      features.tags += Tag(arguments[i]);
    } else {
      features.script = Tag(arguments[i]);
    }
  }
  if (operands.size() != 2) throw Failure("glyphs takes a font and a text");
  KJFontDict* font = FindFontForText(host, operands[0], operands[1]);
  std::vector<KJGlyphEntry> glyphs = GlyphsOfText(font, operands[1]);
  // Substitution may change the number and the ids of the glyphs, so it has to come before
  // advances and kerning, which are matched to the glyphs by index.
  features.Apply(KJOTSubstitution, font, glyphs);

  // On a long line 16.16 positions wrap around; the distances between neighbours stay right.
  const std::vector<double> advances = Advances(font, glyphs);
  const std::vector<double> kerning = features.Has("kern") ? KerningWithoutFeature(font, glyphs)
                                                           : std::vector<double>(glyphs.size());
  double pen = 0;
  for (size_t i = 0; i < glyphs.size(); pen += advances[i] + kerning[i], ++i) {
    glyphs[i].x = static_cast<KJFixed>(std::llround(pen * kFixedOne));
    glyphs[i].y = 0;
  }
  // Positioning starts from the places set above and may shift them, so the output reads x and y
  // back from the glyphs.
  features.Apply(KJOTPositioning, font, glyphs);
  int64_t x = 0;
  for (size_t i = 0; i < glyphs.size(); ++i) {
    // Cutting the difference to 32 bits undoes the wrap. After 32767, a glyph at 33267 is stored
    // as -32269; the difference of -65036 wraps to 500, and `x` becomes 33267. This holds while
    // neighbours are less than 32768 units apart.
    x += static_cast<KJFixed>(glyphs[i].x - x);
    // The engine's y runs downwards, so its sign is turned for the output.
    std::cout << glyphs[i].glyph << '|' << Length(double(x) / kFixedOne) << '|'
              << Length((0.0 - glyphs[i].y) / kFixedOne) << '|' << Length(advances[i]) << '\n';
  }
  CheckGlyphs(font, glyphs, "measure", IsMeasured);
}

}  // namespace kjhost
