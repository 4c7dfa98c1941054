// All glyphs get their codes first, so that each call downloads a font only once. Then each stretch
// of glyphs that one PostScript font shows becomes
//
//     /NAME*1 findfont [12 0 0 -12 0 0 ]mfnt sfnt
//     72 72 mov
//     (Text) sh
//
// Rearranged fonts are shown through their components. A stand-in is shown through the font that it
// stands on, unless the printer has the font that was asked for or blends the stand-in itself.
// Downloaded fonts are horizontal, so vertical text places each glyph at its horizontal origin.

#include "show_commands.h"

#include <algorithm>
#include <optional>

#include "faux_handler.h"
#include "font_queries.h"
#include "font_resource.h"
#include "glyph_locations.h"
#include "rearranged_components.h"
#include "run_geometry.h"
#include "show_state.h"

namespace kerjet {
namespace {

constexpr int kMaxFontNesting = 8;
// How far above the baseline a printer's CJK font has its vertical origins: 0.88 em.
constexpr Fixed kPrinterVerticalOrigin = 57672;
// Synthetic bold overstrikes a text at these offsets, in ems. They span the width by which bitmaps
// are thickened.
constexpr FixedPoint kBoldStrikes[] = {{0, 0},   {885, 0},   {1769, 0},
                                       {0, 799}, {885, 799}, {1769, 799}};

struct Face {
  bool operator==(const Face&) const = default;

  KJFontDict* font;
  FixedMatrix matrix;
  std::optional<DesignVector> design;
  Atom cmap;  // that the text's encoding names
  bool vertical;
  bool bold = false;  // synthetic
};

struct PlacedGlyph {
  Face face;
  uint32_t id;
  FixedPoint place;  // of the horizontal origin
  PrinterFont* printerFont = nullptr;
  GlyphCode code{};
};

// The printer's fonts that one call uses. Their records are marked as in use, so that a controller
// that makes room doesn't purge them.
class FontsInUse {
 public:
  explicit FontsInUse(const PrintDevice& device) : device_(device) {}

  PrinterFont& OfText(const Face& face) { return *Find(face).ofText; }

  // False when the font has no code for the glyph under that name.
  bool AssignByText(PlacedGlyph& glyph) { return Assign(glyph, OfText(glyph.face)); }

  void AssignByID(PlacedGlyph& glyph) {
    Entry& entry = Find(glyph.face);
    if (!entry.ofIDs)
      entry.ofIDs = &entry.record->Named(PrinterFontName::ForGlyphIDs(*entry.font), device_);
    if (!Assign(glyph, *entry.ofIDs)) throw StatusError(Status::BadGlyph);
  }

 private:
  struct Entry {
    KJFontDict* font;
    Atom cmap;
    bool vertical;
    FontResource* record;
    PrinterFont* ofText;
    ResourceInUse inUse;
    PrinterFont* ofIDs = nullptr;
  };

  Entry& Find(const Face& face) {
    for (Entry& entry : entries_) {
      if (entry.font == face.font && entry.cmap == face.cmap && entry.vertical == face.vertical)
        return entry;
    }
    FontResource& record = FontResource::Of(*face.font, device_);
    PrinterFont& printerFont =
        record.Named(PrinterFontName::ForText(*face.font, face.cmap, face.vertical), device_);
    return entries_.emplace_back(
        Entry{face.font, face.cmap, face.vertical, &record, &printerFont, ResourceInUse(&record)});
  }

  bool Assign(PlacedGlyph& glyph, PrinterFont& printerFont) {
    const std::optional<GlyphCode> code = printerFont.AssignGlyphCode(glyph.id, device_);
    if (!code) return false;
    glyph.printerFont = &printerFont;
    glyph.code = *code;
    return true;
  }

  const PrintDevice& device_;
  Vector<Entry> entries_;
};

void TakeComponent(PlacedGlyph& glyph) {
  Face& face = glyph.face;
  const Locked instance = GetFontInst(*face.font);
  const RearrangedComponent& part = instance->ComponentOf(glyph.id);
  glyph.place +=
      FixedDTransform(instance->ComponentOffset(glyph.id, Direction::Horizontal), face.matrix);
  glyph.id = GlyphInComponent(glyph.id);
  face.font = part.font;
  face.matrix = ConcatFixedMatrix2x2(face.matrix, part.matrix);
  face.design.reset();
}

void TakeBaseFont(PlacedGlyph& glyph, KJFontDict& base) {
  Face& face = glyph.face;
  if (auto* handler = face.font->GetFauxHandler<FauxHandler>()) {
    const auto change =
        handler->FauxGlyphTransform(glyph.id, face.design ? face.design->data() : nullptr);
    if (!change) throw StatusError(Status::BadGlyph);
    glyph.place += FixedDTransform(change->offset, face.matrix);
    face.matrix =
        change->matrix.a ? ConcatFixedMatrix2x2(face.matrix, change->matrix) : FixedMatrix{};
    face.design = change->design;
    glyph.id = handler->FauxGlyphMap(glyph.id);
  }
  face.bold |= face.font->Has(kFontSyntheticBold);
  face.font = &base;
}

// False when the glyph has to come from the font that the stand-in stands on.
bool AssignToStandIn(PlacedGlyph& glyph, const KJFontDict& base, FontsInUse& fonts) {
  KJFontDict& font = *glyph.face.font;
  if (HasRealFauxBaseFont(font) || font.FontName() == base.FontName() ||
      font.technology() == Technology::Rearranged) {
    return false;
  }
  const PrinterFont& printerFont = fonts.OfText(glyph.face);
  return (!printerFont.MustDownload() || printerFont.IsBlended()) && fonts.AssignByText(glyph);
}

bool IsDegenerate(const FixedMatrix& m) { return int64_t{m.a} * m.d == int64_t{m.b} * m.c; }

// Finds the font, component and code that show the glyph. False for a glyph without extent.
bool AssignGlyph(PlacedGlyph& glyph, FontsInUse& fonts) {
  for (int depth = 0; depth < kMaxFontNesting; ++depth) {
    if (IsDegenerate(glyph.face.matrix)) return false;
    KJFontDict& font = UsableFont(glyph.face.font);
    if (KJFontDict* base = font.GetFauxBaseFont()) {
      if (AssignToStandIn(glyph, *base, fonts)) return true;
      TakeBaseFont(glyph, *base);
    } else if (font.technology() == Technology::Rearranged) {
      TakeComponent(glyph);
    } else {
      if (!fonts.AssignByText(glyph)) fonts.AssignByID(glyph);
      return true;
    }
  }
  throw StatusError(Status::BadFont);
}

Vector<PlacedGlyph> AssignGlyphsOverRuns(std::span<const OLMTextRun* const> runs,
                                         FontsInUse& fonts) {
  Vector<PlacedGlyph> glyphs;
  for (const OLMTextRun* run : runs) {
    KJFontDict& font = UsableFont(static_cast<KJFontDict*>(run->font));
    const auto* encoding = static_cast<const KJEncoding*>(run->encoding);
    const Face face = {&font,
                       {run->matrix.a, run->matrix.b, run->matrix.c, run->matrix.d},
                       DesignOfRun(*run, font, false),
                       encoding ? encoding->cmapName : Atom(),
                       (run->flags & OLMRunVertical) != 0};
    RunGeometry geometry(*run, {});
    geometry.AdjustForVerticalText();
    for (const KJGlyphEntry& entry : geometry.Glyphs()) {
      PlacedGlyph glyph = {face, entry.glyph, {entry.x, entry.y}};
      if (AssignGlyph(glyph, fonts)) glyphs.push_back(glyph);
    }
  }
  return glyphs;
}

bool InSameStretch(const PlacedGlyph& a, const PlacedGlyph& b) {
  return a.printerFont == b.printerFont && a.face == b.face &&
         (a.code.component == b.code.component || !a.printerFont->HasGlyphNames());
}

// y grows upward in a PostScript font.
void SelectFont(const PlacedGlyph& glyph, const PrintDevice& device) {
  const FixedMatrix& m = glyph.face.matrix;
  device.WriteLine(
      "%s [%s]mfnt sfnt", glyph.printerFont->FindFontText(glyph.code.component, glyph.face.design),
      NumbersText({m.a, m.b, FixedMulSat(m.c, -kFixedOne), FixedMulSat(m.d, -kFixedOne), 0, 0}));
}

// Writes the strings of a stretch, moved by `offset` ems.
void ShowGlyphs(std::span<const PlacedGlyph> stretch, FixedPoint offset, const PrintDevice& device,
                ShowMode mode) {
  const Face& face = stretch.front().face;
  const PrinterFont& printerFont = *stretch.front().printerFont;
  const bool mayShowByVerticalCMap =
      printerFont.Name().vertical && (!printerFont.MustDownload() || printerFont.IsConditional());
  GlyphAdvances advancesInEms(*face.font, nullptr, face.design ? face.design->data() : nullptr,
                              Direction::Horizontal);
  ShowState state(device, mode,
                  printerFont.HasGlyphNames() && !face.vertical && !IsCJKScript(face.font->script));
  for (const PlacedGlyph& glyph : stretch) {
    const FixedPoint advance = MeasureOrNothing([&] { return advancesInEms(glyph.id); });
    ShownGlyph shown = {glyph.code, glyph.place + FixedDTransform(offset, face.matrix),
                        FixedDTransform(advance, face.matrix)};
    if (mayShowByVerticalCMap) {
      if (printerFont.IsConditional()) shown.alternatePlace = shown.place;
      shown.place += FixedDTransform({advance.x / 2, -kPrinterVerticalOrigin}, face.matrix);
    }
    state.Add(shown);
    if (mayShowByVerticalCMap || !printerFont.KnowsAdvanceOf(glyph.id)) state.WriteShow();
  }
  state.WriteShow();
}

}  // namespace

bool DownloadRuns(std::span<const OLMTextRun* const> runs, const PrintDevice& device,
                  ShowMode mode) {
  FontsInUse fonts(device);
  const Vector<PlacedGlyph> glyphs = AssignGlyphsOverRuns(runs, fonts);
  const auto isBitmap = [](const PlacedGlyph& glyph) { return glyph.printerFont->HasBitmaps(); };
  if (mode == ShowMode::Path && std::ranges::any_of(glyphs, isBitmap)) return false;
  for (auto first = glyphs.begin(); first != glyphs.end();) {
    const std::span stretch(first, std::find_if(first, glyphs.end(), [&](const PlacedGlyph& glyph) {
                              return !InSameStretch(*first, glyph);
                            }));
    for (const PlacedGlyph& glyph : stretch)
      glyph.printerFont->SetupComponent(glyph.code.component, device);
    SelectFont(*first, device);
    // A path gets the plain outlines, as it does on any other device.
    const size_t strikes = first->face.bold && mode == ShowMode::Show ? std::size(kBoldStrikes) : 1;
    for (FixedPoint offset : std::span(kBoldStrikes, strikes))
      ShowGlyphs(stretch, offset, device, mode);
    first += std::ssize(stretch);
  }
  return true;
}

}  // namespace kerjet
