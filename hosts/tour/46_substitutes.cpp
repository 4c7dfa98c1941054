// Lines set in fonts that aren't there, fitted to the missing fonts' widths, each below the real
// thing; and a text taken from Shift-JIS to glyphs and back to Unicode.

#include <array>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>
#include <string>
#include <vector>

#include "glyph_runs.h"
#include "raster_page.h"
#include "text_scene.h"

namespace {

constexpr int kWidth = 1000, kHeight = 700, kMargin = 30, kTextSize = 34;
constexpr uint32_t kInk = 0x000000, kNote = 0x707070, kBlue = 0x1850A0;
constexpr char kSample[] = "Sphinx of black quartz, judge my vow.";

std::string NameOf(KJFontDict* font) {
  const char* name = "";
  // The call stores a pointer to the name, not its letters, so the size given is that of the
  // pointer. The result is a copy.
  KJGetVal(font, "fontname", &name, sizeof name);
  return name;
}

// The widths of a font's characters, as a document stores them for a font that it doesn't embed.
std::array<int16_t, 256> WidthsOf(KJFontDict* font) {
  // Codes outside the printable ASCII range keep a width of 0.
  std::array<int16_t, 256> widths{};
  KJFontInst* instance = KJCreateFontInstance(font, nullptr, nullptr, nullptr, 0);
  for (uint8_t code = ' '; code <= '~'; ++code) {
    KJFixed advance;
    KJGet1GlyphMetrics(instance, KJGet1GlyphID(instance, &code, 1, nullptr), &advance, nullptr,
                       nullptr, nullptr, nullptr);
    // The instance has no scale, so advances are fractions of the font's size and are stored in
    // thousandths: 0.5 becomes 500.
    widths[code] = int16_t(std::lround(1000 * FromFixed(advance)));
  }
  KJDeleteFontInstance(instance);
  return widths;
}

// The page is filled from the top down: Note and Line both move y_, so the order of the calls is
// the layout. Each comparison takes 131.25 pixels, as does the last section, which ends at about
// 656 of 700.
class SubstitutesPage {
 public:
  explicit SubstitutesPage(ZEVGetProcAddress* find) : page_(find, kWidth, kHeight) {}

  Picture Draw() {
    Compare("P052-Roman", {.flags = KJFauxSerif, .xHeight = 469});
    Compare("NimbusSansNarrow-Bold", {.flags = KJFauxBold, .xHeight = 532});
    Compare("URWGothic-BookOblique", {.flags = KJFauxItalic, .xHeight = 547, .italicAngle = -10});
    Compare("C059-Roman", {.flags = KJFauxSerif | KJFauxSmallCapitals, .xHeight = 464});
    RoundTrip();
    return page_.ToPicture();
  }

 private:
  // What the caller must say about a missing font. Compare reads its widths and bounding box from
  // the real one.
  struct Look {
    uint32_t flags = 0;
    int32_t xHeight = 0, italicAngle = 0;
  };

  KJFontDict* Installed(const std::string& name) const {
    KJFontDict* font = KJFindFont(context_, name.c_str(), KJTechnologyAny);
    if (!font) throw std::runtime_error("the font " + name + " is missing");
    return font;
  }

  void Line(KJFontDict* font, double size, const std::vector<KJGlyphEntry>& glyphs,
            uint32_t color) {
    // Moves down first and then draws, so y_ is always the baseline of the last line; at size 34
    // the step is 42.5.
    y_ += 1.25 * size;
    page_.SetColor(color);
    page_->MoveTo(page_.Port(), 0, 0);
    page_.Show(RunOfGlyphs(font, size, glyphs, kMargin, y_));
    page_->NewPath(page_.Port());
  }

  void Note(const std::string& text) {
    KJFontDict* font = Installed("DejaVuSans");
    // Extra space above a note sets each group of lines apart from the one before.
    y_ += kMargin;
    Line(font, 13, GlyphsOfText(font, text), kNote);
  }

  void Compare(const std::string& name, const Look& look) {
    KJFontDict* real = Installed(name);
    const auto widths = WidthsOf(real);
    KJFauxInfo info{};
    info.flags = look.flags;
    info.capHeight = 700;
    info.xHeight = look.xHeight;
    info.italicAngle = look.italicAngle;
    // Only a pointer is stored, so the array has to outlive the search below.
    info.widths = widths.data();
    info.widthCount = widths.size();
    KJGetVal(real, "fontbbox", info.fontBBox, sizeof info.fontBBox);
    KJSearchParam param{};
    param.technology = KJTechnologyAny;
    param.fauxInfo = &info;
    // The prefix makes a name that no font is expected to have, so the search must make a font
    // from the description instead of finding the real one.
    KJFontDict* faux =
        KJFindOrFauxFont(context_, ("Lost" + name).c_str(), nullptr, &param, nullptr);
    // The shadow font is the installed one whose shapes the faux font borrows. Having none means
    // that nothing was made.
    if (!KJGetShadowFont(faux)) throw std::runtime_error("no faux font was made for " + name);

    Note(name + ", and a faux font of its widths made of " + NameOf(KJGetShadowFont(faux)) +
         (look.flags & KJFauxSmallCapitals ? ", in small capitals" : ""));
    // Same text, size and left edge on both lines, so any difference in widths shows at the right
    // end.
    Line(real, kTextSize, GlyphsOfText(real, kSample), kInk);
    Line(faux, kTextSize, GlyphsOfText(faux, kSample), kBlue);
  }

  void RoundTrip() {
    constexpr uint8_t kShiftJis[] = {0x93, 0xFA, 0x96, 0x7B, 0x8C, 0xEA,
                                     0x82, 0xCC, 0x95, 0xB6, 0x8E, 0x9A};
    constexpr int32_t kShiftJisCodePage = 932;
    KJFontDict* font = KJFindFont(context_, "NotoSansCJKjp-Regular", KJTechnologyAny);
    // This font is optional: a note takes the section's place and the page is still written,
    // whereas Installed would throw.
    if (!font) return Note("Shift-JIS text needs the fonts of fonts-noto-cjk.");

    KJEncoding* encoding = KJNewEncoding();
    KJSetTrueTypeEncodingCodePage(encoding, kShiftJisCodePage);
    // Room for one glyph a byte is always enough, since a character in Shift-JIS takes one byte or
    // two. The call puts the real number in count.
    std::vector<KJGlyphEntry> glyphs(std::size(kShiftJis));
    int32_t count = glyphs.size();
    KJStatus status =
        KJGetGlyphIDs(font, kShiftJis, std::size(kShiftJis), encoding, 0, glyphs.data(), &count);
    KJDeleteEncoding(encoding);
    // After a failure no glyphs are left, so the loop below does nothing and the error is raised
    // further on.
    glyphs.resize(status == KJStatusOk ? count : 0);

    KJTranslator* toUnicode =
        KJNewTranslator(font, KJGetPreDefinedEncoding(KJEncodingUCS2BigEndian));
    std::string values;
    for (const KJGlyphEntry& entry : glyphs) {
      uint8_t code[2] = {};
      int32_t size = sizeof code;
      // Failures are gathered and tested once after the loop, when the translator has been
      // deleted, so the exception doesn't skip that.
      status |= KJTranslateGlyphID(toUnicode, entry.glyph, code, &size, 0);
      // Exactly enough: a space, U+, four digits and the closing zero make 8. The high byte comes
      // first, so 00 and 41 give U+0041.
      char text[8];
      std::snprintf(text, sizeof text, " U+%02X%02X", code[0], code[1]);
      values += text;
    }
    KJDeleteTranslator(toUnicode);
    if (status != KJStatusOk) throw std::runtime_error("the Shift-JIS text was not translated");
    Note("From Shift-JIS to glyphs, and from those to Unicode:" + values);
    Line(font, 2 * kTextSize, glyphs, kInk);
  }

  RasterPage page_;
  KJFontContext* context_ = KJCreateFontContext();
  double y_ = 0;
};

}  // namespace

int main(int argc, char** argv) {
  const std::string folder = argc > 1 ? argv[1] : ".";
  return RunTextScene<SubstitutesPage>(folder + "/substitutes.png", KJFlagSharedFolder,
                                       "Faux fonts beside the fonts that they stand in for");
}
