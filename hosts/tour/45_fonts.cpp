// A page of text that the graphics manager shows in the font engine's fonts: TrueType, CFF, Type 1
// and CID-keyed fonts from 8 to 200 pixels, then text rotated, stroked, as a clip, filled with a
// shading, and without and with OpenType features.

#include <cstdio>
#include <cstdlib>
#include <stdexcept>
#include <string>
#include <vector>

#include "glyph_runs.h"
#include "olm_function.h"
#include "raster_page.h"
#include "text_scene.h"

namespace {

constexpr int kWidth = 1200, kHeight = 1400, kMargin = 30;
constexpr uint32_t kInk = 0x000000, kNote = 0x707070, kRed = 0xB02020, kBlue = 0x1850A0;

// A context for each folder, since the CFF and the Type 1 fonts have the same names.
KJFontDict* FontIn(const std::string& folder, const char* name) {
  const std::string path = "/usr/share/fonts/" + folder;
  // The list of folders ends with a null pointer.
  const char* const list[] = {path.c_str(), nullptr};
  KJFontContext* context = KJCreateFontContext();
  KJAddFontsAndConfig(context, 1, 0, list, nullptr);
  return KJFindFont(context, name, KJTechnologyAny);
}

// Draw places each section by a fixed baseline. Colour and line width carry over from one section
// to the next, so a section sets its colour itself or relies on Note, which leaves the ink set.
class TextPage {
 public:
  explicit TextPage(ZEVGetProcAddress* find) : find_(find), page_(find, kWidth, kHeight) {
    // The fonts are found by the members' initializers, which run before this body. The CJK font
    // isn't tested, because Sizes can do without it.
    if (!trueType_ || !cff_ || !type1_)
      throw std::runtime_error("the fonts of fonts-dejavu and fonts-urw-base35 are missing");
  }

  Picture Draw() {
    Sizes();
    Kerning(700);
    Shaded(980);
    Stroked(1130);
    Clipped(1330);
    Rotated(960, 1190);
    return page_.ToPicture();
  }

 private:
  void Show(KJFontDict* font, double size, const std::string& text, double x, double y,
            uint32_t mode = OLMShowFill) {
    // The position is in the run itself, so the current point is only set to the origin. NewPath
    // then clears what is left of it, so that the next path starts empty.
    page_->MoveTo(page_.Port(), 0, 0);
    page_.Show(RunOfGlyphs(font, size, GlyphsOfText(font, text), x, y), mode);
    page_->NewPath(page_.Port());
  }

  void Note(const std::string& text, double x, double y) {
    page_.SetColor(kNote);
    Show(trueType_, 12, text, x, y);
    page_.SetColor(kInk);
  }

  // Each column is (1200 - 60) / 4 = 285 wide. The 13 lines take 1.3 × 300 + 13 × 14 = 572, so the
  // last baseline is at 602, clear of the section at 700.
  void Sizes() {
    const struct {
      KJFontDict* font;
      const char *kind, *text;
    } columns[] = {{trueType_, "TrueType", "Hamburg"},
                   {cff_, "CFF", "Hamburg"},
                   {type1_, "Type 1", "Hamburg"},
                   {cjk_, "CID-keyed CFF", "漢字かな"}};
    double x = kMargin;
    for (const auto& [font, kind, text] : columns) {
      double y = kMargin;
      // Without the CJK font the heading says what to install, and the column below it stays
      // empty.
      Note(std::string(kind) + (font ? "" : ": install fonts-noto-cjk"), x, y);
      for (int size : {8, 9, 10, 11, 12, 14, 16, 20, 24, 32, 40, 48, 56}) {
        y += 1.3 * size + 14;
        // Only sizes up to 20 get the longer text, since larger letters would run into the next
        // column.
        if (font) Show(font, size, text + std::string(size <= 20 ? " quick, brown fox" : ""), x, y);
      }
      x += (kWidth - 2 * kMargin) / 4;
    }
  }

  void Kerning(double y) {
    constexpr double kSize = 44;
    const std::string text = "AVATAR, To office";
    Note("as the advances have it", kMargin, y - 50);
    Show(trueType_, kSize, text, kMargin, y);

    Note("with ligatures and kerning", kWidth / 2, y - 50);
    const KJMatrix scale = {ToFixed(kSize), 0, 0, ToFixed(kSize)};
    std::vector<KJGlyphEntry> glyphs = GlyphsOfText(trueType_, text);
    // The count goes in as the number of glyphs and comes back as what the feature left. A
    // ligature puts one glyph in the place of several, so the vector is cut to the new count.
    const auto apply = [&](int32_t kind, const char* feature) {
      KJOTRequest request{};
      request.kind = kind;
      request.tags = feature;
      request.count = 1;
      auto count = static_cast<int32_t>(glyphs.size());
      if (KJOTFeature(trueType_, &request, glyphs.data(), &count, nullptr, &scale) != KJStatusOk)
        throw std::runtime_error(std::string("the font has no feature ") + feature);
      glyphs.resize(size_t(count));
    };
    // The order matters: ligatures change which glyphs there are, then the advances give each
    // glyph a location, and only then can kerning shift those locations.
    apply(KJOTSubstitution, "liga");
    KJFixedPoint pen = {ToFixed(kWidth / 2), ToFixed(y)};
    KJGetGlyphLocations(trueType_, glyphs.data(), int32_t(glyphs.size()), &scale, nullptr, &pen,
                        false);
    apply(KJOTPositioning, "kern");
    OLMTextRun run = RunOfGlyphs(trueType_, kSize, glyphs, kWidth / 2, y);
    // The entries now hold final positions on the page, so the run must take them as absolute;
    // otherwise the kerning would not show.
    run.flags = OLMRunGlyphEntries | OLMRunAbsolute;
    page_.Show(run);
  }

  void Shaded(double y) {
    _t_OLMNewFunctionInterface newFunction;
    _t_OLMNewFunctionListInterface newList;
    _t_OLMFunctionListInterface lists;
    _t_OLMNewPaintInterface newPaint;
    if (!FetchOLMNewFunctionInterface(find_, &newFunction) ||
        !FetchOLMNewFunctionListInterface(find_, &newList) ||
        !FetchOLMFunctionListInterface(find_, &lists) ||
        !FetchOLMNewPaintInterface(find_, &newPaint)) {
      throw std::runtime_error("the graphics manager has no shadings");
    }
    const float orange[] = {0.95f, 0.55f, 0.1f}, violet[] = {0.3f, 0.1f, 0.6f};
    const OLMInterpFunctionParams blend = {orange, violet, 1};
    // The list starts empty and gets its one function from the call below.
    ZEVContainer* functions = page_.Keep(newList.NewFunctionList(nullptr));
    lists.AddFunction(functions,
                      page_.Keep(newFunction.NewInterpFunction(1, nullptr, 3, nullptr, &blend)));
    // The axis goes from x = 30 to 1170 in the page's coordinates, so the colours depend on where
    // a letter stands on the page, not on the length of the text.
    const AxialShadingCoords axis = {kMargin, 0, kWidth - kMargin, 0, 0, 1, 1, 1};
    ZEVContainer* shading = page_.Keep(newPaint.NewAxialShadingServer(
        page_.ColorSpace(), &axis, functions, nullptr, nullptr, nullptr, 0));

    Note("200 pixels, filled with a shading", kMargin, y - 170);
    // This has to follow Note, which sets the ink as the colour and would replace the shading.
    page_->SetColorServer(page_.Port(), shading, nullptr, 0);
    Show(cff_, 200, "Typography", kMargin, y);
  }

  void Stroked(double y) {
    page_.SetColor(kRed);
    page_->SetLineWidth(page_.Port(), 1.5f);
    Show(type1_, 110, "Stroked", kMargin, y, OLMShowStroke);
  }

  void Clipped(double y) {
    ZEVContainer* port = page_.Port();
    // The clip lasts until GRestore. Without the pair, the spokes that Rotated draws next would be
    // cut to these letters.
    page_->GSave(port);
    Show(trueType_, 170, "As a clip", kMargin, y, OLMShowClip);
    // 24 stripes of 8 cover 192 pixels, from 140 above the baseline to 52 below it, enough for the
    // capital and the descender at size 170. Only what falls inside the letters is painted.
    for (int stripe = 0; stripe < 24; ++stripe) {
      const auto top = static_cast<float>(y - 140 + 8 * stripe);
      page_.SetColor(stripe % 2 ? kBlue : 0x70B0E8);
      page_->Rect(port, 0, top, kWidth, top + 8);
      page_->Fill(port);
    }
    page_->GRestore(port);
  }

  void Rotated(float x, float y) {
    ZEVContainer* port = page_.Port();
    KJFontDict* const fonts[] = {trueType_, cff_, type1_};
    page_.SetColor(kInk);
    page_->GSave(port);
    page_->Translate(port, x, y);
    // Each turn adds to the one before, and 18 × 20 degrees make a full circle, with six spokes
    // for each font. The text starts 70 from the centre, and its baseline is 7 lower so that the
    // letters lie about the middle of the spoke.
    for (int spoke = 0; spoke < 18; ++spoke) {
      Show(fonts[spoke % 3], 22, "Rotated", 70, 7);
      page_->Rotate(port, 20);
    }
    page_->GRestore(port);
  }

  ZEVGetProcAddress* find_;
  RasterPage page_;
  KJFontDict* trueType_ = FontIn("truetype/dejavu", "DejaVuSans");
  KJFontDict* cff_ = FontIn("opentype/urw-base35", "P052-Italic");
  KJFontDict* type1_ = FontIn("type1/urw-base35", "NimbusRoman-Regular");
  KJFontDict* cjk_ = FontIn("opentype/noto", "NotoSansCJKjp-Regular");  // may be missing
};

}  // namespace

int main(int argc, char** argv) {
  const std::string folder = argc > 1 ? argv[1] : ".";
  return RunTextScene<TextPage>(folder + "/text.png", KJFlagNoInstalledFonts,
                                "A page of text in every font technology that is installed");
}
