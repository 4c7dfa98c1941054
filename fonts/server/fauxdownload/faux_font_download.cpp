// The download is a header of parameters, two fixed programs that make a font of them, a line for
// each glyph (faux_body.ps tells their forms), and a tail that defines the font. If the checks find
// the font in the printer, all that happens inside a save and is undone.
#include "faux_font_download.h"

#include <embedded/faux_body_ps.h>
#include <embedded/faux_prologue_ps.h>

#include <algorithm>
#include <cmath>

#include "postscript_text.h"
#include "roman_faux_handler.h"

namespace kerjet {
namespace {

using Text = std::string_view;

// The code below reads two coordinates for each glyph and writes two design values on its line, so
// BlendedShadowOf turns away bases with another number of axes.
constexpr size_t kAxes = 2;

// Header fills the places in the order of its arguments, so both must change together. A doubled
// percent sign comes out as one. The dictionary is entered with begin here and stays open for all
// that follows, up to the ends in kTail. The design vectors are procedures, so the test for
// ConvertDesignVector runs when they are used and not when they are defined.
constexpr Text kHeader =
    "%%%%BeginFont: %s\n"
    "userdict /Quennel_KJFauxDict 30 dict dup begin put\n"
    "/$$$SUBSTITUTEBASE %s def\n"
    "/$$$FONTNAME %s def\n"
    "/$$$UNIQUEID 0 def\n"
    "/$$$FONTBBOX { [ %ld %ld FontMatrix transform %ld %ld FontMatrix transform ] } def\n"
    "/$$$ITALICANGLE %ld def\n\n"
    "/$$$CAPHEIGHT %ld def\n/$$$STEMV %ld def\n/$$$XHEIGHT %ld def\n\n"
    "/$$$FULLNAME (%s Substitution) def\n/$$$FAMILYNAME (%s) def\n\n"
    "/$$$UNDERLINEPOSITION -150 def\n/$$$UNDERLINETHICKNESS 50 def\n\n"
    "/$$$HDESIGNVECTOR { [ [ %s currentdict /ConvertDesignVector known \n"
    "{ConvertDesignVector}{pop pop 0 0 0 1}ifelse ] 1.0 ] } def\n"
    "/$$$xDESIGNVECTOR { [ [ %s currentdict /ConvertDesignVector known \n"
    "{ConvertDesignVector}{pop pop 0 0 0 1}ifelse ] %s ] } def\n\n"
    "/$$$INFODICTSIZE 256 def\n/$$$EXPANDDICTSIZE 256 def\n/$$$COMPRESSDICTSIZE 256 def\n\n"
    "/$$$DOESSMALLCAPS %b def\n\n";

// PostScript that leaves a save object and true when the printer has the font, else false.
constexpr Text kResourceTest =
    "{{(%s)(_)search{exch pop exch pop cvn dup findfont/FontName get eq}{pop false}\n"
    "ifelse}systemdict/resourcestatus known{currentglobal exch %s /Font resourcestatus{pop pop "
    "pop\n"
    "true}{exec}ifelse exch setglobal exit}if FontDirectory%s known{pop true exit}if\n"
    "systemdict/SharedFontDirectory known{SharedFontDirectory%s known{pop true\n"
    "exit}if}if systemdict/deletefile known{{(%%font%%%s)(fonts/%s)}{{status}\n"
    "stopped{pop exit}{{4{pop}repeat pop true exit}if}ifelse}forall}if exec exit}\n"
    "loop{save true}{false}ifelse\n";

// PostScript that follows kResourceTest. Below the true it puts false, or the font's name and true
// when the printer's font has no Euro.
constexpr Text kEuroTest =
    "\nkj_EuroDict begin dup{%s dup findfont /CharStrings 2 copy known\n"
    "{get /Euro known{pop false exch}{true 3 -1 roll}ifelse}\n"
    "{pop pop pop false exch}ifelse}if end\n";

// Takes what the tests left on the stack. A lone false skips the block, and the font just defined
// stays. Under a true, a false leads to restore, which undoes the download. A second true means
// the printer's font lacks a Euro: it gets one if the new font's InfoDict has it, and otherwise
// restore runs here too.
constexpr Text kTail =
    "\nend end currentdict end\n%s exch definefont pop\nkj_EuroDict begin\n"
    "{{dup findfont /InfoDict get /Euro known\n{/Euro kj_AddGlyphToPrinterFont}\n"
    "{ pop restore }ifelse}{restore}ifelse}if end\n%%%%EndFont\nend\n";

String ThreeDigits(double value) { return FormatReal(value, 3); }
// Turns a 16.16 length into thousandths: 65536 gives 1000 and 32768 gives 500. The wide parameter
// keeps the product from overflowing.
int32_t Thousandths(int64_t length) { return std::lround(length * 1000 / 65536.0); }

// Builds the text of one font. The base must have a multiple-master handler and must outlive the
// object, which keeps references and views. An object serves for one Write: the weight variables
// stay set afterwards, so a second text would use V and W without defining them.
class FauxFontText {
 public:
  FauxFontText(KJFontDict& font, RomanFauxHandler& handler, const FontProgram& base)
      : font_(font),
        handler_(handler),
        info_(handler.GetRecipe().info),
        space_(*base.GetMMHandler()),
        glyphNames_(base.GlyphNames()),
        name_(PSName(font.FontName().view())),
        quotedName_(BalancedPSString(font.FontName().view(), true)) {}

  String Write(Atom baseName, bool withChecks) {
    const bool hasOrigin = info_.flags & KJFauxHasOrigin;
    String text = Header(baseName);
    if (hasOrigin) {
      text += FormatText("/$$$ORIGFONTTYPE %s def\n/$$$ASCENT %ld def\n/$$$DESCENT %ld def\n",
                         PSName(info_.sourceFontType ? info_.sourceFontType : "Unknown"),
                         info_.ascent, info_.descent);
    }
    // Without checks a plain false takes the place of the test results, so kTail finds a boolean
    // in either case.
    text += withChecks ? FormatText(kResourceTest, quotedName_, name_, name_, name_, quotedName_,
                                    quotedName_) +
                             FormatText(kEuroTest, name_)
                       : "false\n";
    text += CompactProgram(embedded::faux_prologue_ps);
    // These lines use names that the header defines under the same condition.
    if (hasOrigin) {
      text += "/Ascent $$$ASCENT def/Descent $$$DESCENT def/OrigFontType $$$ORIGFONTTYPE def\n";
    }
    text += CompactProgram(embedded::faux_body_ps);
    for (uint32_t glyph = 0; glyph < handler_.GlyphCount(); ++glyph) AddGlyphLine(text, glyph);
    return text + FormatText(kTail, name_);
  }

 private:
  bool DrawsCapitals() const { return info_.flags & (KJFauxAllCapitals | KJFauxSmallCapitals); }

  String Header(Atom baseName) {
    // The box is widened to at least -350, -265 and 1075, and its right edge grows by a fifth. A
    // box from 0, 0 to 0.5, 0.7 em thus becomes -350 -265 600 1075.
    const auto [left, bottom, right, top] = info_.fontBBox;
    return FormatText(kHeader, CommentText(font_.FontName().view()), PSName(baseName.view()), name_,
                      std::min(Thousandths(left), -350), std::min(Thousandths(bottom), -265),
                      Thousandths(right) + Thousandths(right) / 5, std::max(Thousandths(top), 1075),
                      info_.italicAngle, info_.capHeight, info_.stemWidth, info_.xHeight,
                      quotedName_, quotedName_, DesignOfLetter('H'), DesignOfLetter('x'),
                      ThreeDigits(FixedToDouble(handler_.LowercaseScale())), DrawsCapitals());
  }

  MMHandler::Coordinates CoordinatesOf(uint32_t glyph) {
    // A glyph without a transform, or with one that sets no design, is drawn at the base's default
    // coordinates.
    const auto change = handler_.FauxGlyphTransform(glyph, nullptr);
    return change && change->design ? space_.NormalizeDesignVector(change->design->data())
                                    : space_.DefaultCoordinates();
  }

  String DesignOfLetter(uint8_t letter) {
    // The letter goes through the font's own encoding, so the vector is that of the glyph the font
    // shows for it.
    const auto at = CoordinatesOf(KJFontInst(font_, nullptr, nullptr).GlyphID({&letter, 1}));
    return ThreeDigits(at[0]) + " " + ThreeDigits(at[1]);
  }

  // The first weight between the ends of the axis becomes a variable, one for each letter case.
  String DesignValue(String& text, size_t axis, double value, bool isLowercase) {
    String number = ThreeDigits(value);
    // The ends of the axis are written out, as they are no longer than a variable's name.
    if (space_.Axes()[axis].name != "Weight" || number == "0" || number == "1") return number;
    const char* variable = isLowercase ? "V" : "W";
    String& defined = weightVariables_[isLowercase];
    // The definition goes into the text at once, ahead of the glyph line that is still being put
    // together. If the first capital has weight 0.35, W is defined as that; a later capital of
    // 0.35 writes W, and one of 0.4 writes its number.
    if (defined.empty()) {
      defined = number;
      text += FormatText("/%s %s def\n", variable, number);
    }
    return number == defined ? variable : number;
  }

  String GlyphName(uint32_t glyph) const {
    return PSName(glyph < glyphNames_.size() ? glyphNames_[glyph] : ".notdef");
  }

  void AddGlyphLine(String& text, uint32_t glyph) {
    const RomanFauxHandler::FauxGlyphEntry& entry = handler_.Fitted(glyph);
    // In a font that draws capitals, a lowercase glyph refers to the glyph it is drawn from. If
    // both flags are set, small capitals win.
    const bool isLinked = entry.isLowercase && DrawsCapitals();
    const bool isCapital = isLinked && !(info_.flags & KJFauxSmallCapitals);
    // A glyph without a line keeps the base's width, and has no other size or shape.
    if (!entry.width && !entry.isLowercase && !handler_.GetRecipe().metricsDefaulted) return;

    const MMHandler::Coordinates at = CoordinatesOf(glyph);
    // Each call may add a definition to the text, so both must be done before the line itself is
    // added.
    const String first = DesignValue(text, 0, at[0], entry.isLowercase);
    const String second = DesignValue(text, 1, at[1], entry.isLowercase);
    String extra;
    char command = 'X';
    // Narrowing comes before centring: a compressed glyph gets Z and its factor, and its offset
    // isn't written. Otherwise Y carries twice the offset, so an offset of 3277 (0.05 em) gives
    // 100. X is for glyphs with neither.
    if (entry.compression < kFixedOne) {
      extra = FormatText(" %s", ThreeDigits(FixedToDouble(entry.compression)));
      command = 'Z';
    } else if (const int32_t spare = Thousandths(int64_t{2} * entry.offset); spare > 0) {
      extra = FormatText(" %ld", spare);
      command = 'Y';
    }
    // The spaces matter: L and S are words of their own, while R joins the command letter to make
    // RX, RY or RZ.
    String link = entry.isLowercase ? " L " : " ";
    if (isLinked) link = GlyphName(entry.drawn) + (isCapital ? " R" : " S ");
    // No space precedes the glyph's name, so the text from PSName must begin with a character that
    // ends a number.
    text += FormatText("%s %s %ld%s%s%s%c\n", first, second,
                       std::clamp(Thousandths(entry.advance), INT16_MIN, INT16_MAX), extra,
                       GlyphName(glyph), link, command);
  }

  KJFontDict& font_;
  RomanFauxHandler& handler_;
  const KJFauxInfo& info_;
  const MMHandler& space_;
  const Vector<Text> glyphNames_;
  const String name_, quotedName_;
  std::array<String, 2> weightVariables_;  // the values of W and V
};

}  // namespace

KJFontDict* BlendedShadowOf(KJFontDict& font) {
  // Each step may end in null: another kind of handler, no shadow, no program, no multiple-master
  // handler, or a wrong number of axes. WriteFauxFontPS relies on all of them when it dereferences
  // without further tests.
  if (!dynamic_cast<RomanFauxHandler*>(font.GetFauxHandler<FauxHandler>())) return nullptr;
  KJFontDict* shadow = font.GetFauxBaseFont();
  const Ref<FontProgram> program = shadow ? GetFontProgram(*shadow) : nullptr;
  const MMHandler* space = program ? program->GetMMHandler() : nullptr;
  return space && space->Axes().size() == kAxes ? shadow : nullptr;
}

bool WriteFauxFontPS(KJFontDict& font, DownloadStream& output, bool withChecks) {
  KJFontDict* shadow = BlendedShadowOf(font);
  if (!shadow) return false;
  const Ref<FontProgram> base = GetFontProgram(*shadow);
  // The text is complete before the stream is touched, so an exception on the way leaves no
  // half-written font.
  const String text = FauxFontText(font, *font.GetFauxHandler<RomanFauxHandler>(), *base)
                          .Write(shadow->FontName(), withChecks);
  if (!output.NeedProcSet(ProcSet::MMFauxFont)) return false;
  try {
    OutputChannel channel(output, true);
    ChannelWriteString(channel, text);
    // Flushing inside the try lets a write that fails late count as a failure too.
    channel.Flush();
    return true;
  } catch (const DownloadError&) {
    return false;
  }
}

}  // namespace kerjet
