/*
 * Decides how a font gets into a print job: whether the job sends it, whole or glyph by glyph, and
 * in which format. PlanDownload asks the controller whether the printer needs the font and weighs
 * the answer against the portion that the settings allow. ChooseDownloadKind picks the format
 * separately, from the same settings, the font's technology and its protection. Both read the
 * TrueType setting through one table, so portion and format come from the same row. Nothing is
 * stored between calls; the controller is asked anew each time.
 */
#include "download_plan.h"

#include <algorithm>

#include "code_pages.h"
#include "font_program.h"
#include "font_queries.h"

namespace kerjet {
namespace {

using enum DownloadKind;

constexpr uint32_t kSmallFontGlyphs = 350;

// How much of a font is sent at once.
enum class Portion { Nothing, Whole, ByGlyph, LargeByGlyph };

struct TrueTypeSetting {
  int32_t value;
  DownloadKind kind;
  Portion portion;
};
// The first row with a matching value wins. The row that forbids downloads still names a format,
// since KindOfTrueTypeFont reads the kind without looking at the portion.
constexpr TrueTypeSetting kTrueTypeSettings[] = {
    {KJTTDownloadDefault, TrueTypeAsType1, Portion::ByGlyph},
    {KJTTDownloadCIDWhole, TrueTypeAsCID, Portion::Whole},
    {KJTTDownloadCID, TrueTypeAsCID, Portion::ByGlyph},
    {KJTTDownloadCIDLarge, TrueTypeAsCID, Portion::LargeByGlyph},
    {KJTTDownloadType1Whole, TrueTypeAsType1, Portion::Whole},
    {KJTTDownloadType1, TrueTypeAsType1, Portion::ByGlyph},
    {KJTTDownloadType1Large, TrueTypeAsType1, Portion::LargeByGlyph},
    {KJTTDownloadBitmapsWhole, Bitmaps, Portion::Whole},
    {KJTTDownloadBitmaps, Bitmaps, Portion::ByGlyph},
    {KJTTDownloadBitmapsLarge, Bitmaps, Portion::LargeByGlyph},
    {KJTTDownloadType42Whole, Type42, Portion::Whole},
    {KJTTDownloadType42, Type42, Portion::ByGlyph},
    {KJTTDownloadType42Large, Type42, Portion::LargeByGlyph},
    {KJTTDownloadFile, TrueTypeFile, Portion::Whole},
    {KJTTDownloadNever, TrueTypeAsType1, Portion::Nothing},
};

TrueTypeSetting ReadTrueTypeSetting(const ControllerRef& controller) {
  const int32_t value = controller.Call<&Controller::GetTTFontDownload>();
  const auto* known = std::ranges::find(kTrueTypeSettings, value, &TrueTypeSetting::value);
  // A value without a row sends the font whole, as Type 1.
  return known != std::end(kTrueTypeSettings)
             ? *known
             : TrueTypeSetting{value, TrueTypeAsType1, Portion::Whole};
}

Portion PostScriptPortion(Technology technology, const ControllerRef& controller) {
  switch (controller.Call<&Controller::GetPSFontDownload>()) {
    case KJPSDownloadDefault:
    case KJPSDownloadByGlyph:
      return Portion::ByGlyph;
    case KJPSDownloadLargeByGlyph:
      // A CID font goes by glyph here whatever its size, so its glyphs needn't be counted.
      return technology == Technology::CID ? Portion::ByGlyph : Portion::LargeByGlyph;
    case KJPSDownloadNever:
      // Only Type 1 fonts can be held back; a CID font is sent whole even under this setting.
      return technology == Technology::Type1 ? Portion::Nothing : Portion::Whole;
    default:
      return Portion::Whole;
  }
}

Portion PortionOf(KJFontDict& font, const ControllerRef& controller) {
  if (font.technology() == Technology::System) return Portion::ByGlyph;
  const Portion portion = font.technology() == Technology::TrueType
                              ? ReadTrueTypeSetting(controller).portion
                              : PostScriptPortion(font.technology(), controller);
  // Resolves LargeByGlyph, which PlanDownload doesn't know: it tests for ByGlyph and Nothing only.
  // With 350 glyphs a font is still sent whole, with 351 it goes by glyph.
  if (portion != Portion::LargeByGlyph) return portion;
  return GlyphCountOf(font) > kSmallFontGlyphs ? Portion::ByGlyph : Portion::Whole;
}

// Printers may hold these fonts without the host's knowing; an OpenType CID font they don't.
bool MayBeInPrinter(KJFontDict& font) {
  if (!IsCJKScript(font.script)) return false;
  return font.technology() != Technology::CID || !font.fontRecord.isCFF ||
         font.GetInt(key::type13Font).value_or(0);
}

// Whether this is a TrueType font without glyph names. A printer that has such a font may name the
// glyphs as it likes, so the job sends the font unless that is forbidden. Most printers name them
// by their characters, as the engine does.
bool LacksGlyphNames(KJFontDict& font) {
  if (font.technology() != Technology::TrueType || IsCompositeInPrinter(font)) return false;
  const Ref<FontProgram> program = GetFontProgram(font);
  // A font whose program can't be had counts as having names, so the printer's copy is accepted
  // for it.
  return program && program->GlyphNames().empty();
}

DownloadKind KindOfPostScriptFont(KJFontDict& font, int32_t setting) {
  const bool isCIDKeyed = font.technology() == Technology::CID;
  const Ref<FontProgram> program = GetFontProgram(font);
  if (program && program->Cff()) {
    if (setting == KJPSDownloadSubset)
      return font.GetInt(key::type13Font).value_or(0) ? CffRecompiled : CffSubset;
  } else {
    // Without a CFF program, a CID font keeps its own format unless a subset is asked for. Type 1
    // fonts that aren't compiled, and CID fonts to be subset, fall through to the conversion to
    // CFF below.
    if (setting == KJPSDownloadCompiled) return isCIDKeyed ? CompiledCID : CompiledType1;
    if (isCIDKeyed && setting != KJPSDownloadSubset) return CIDType1;
  }
  return isCIDKeyed ? CffAsCID : CffAsType1;
}

DownloadKind KindOfTrueTypeFont(const ControllerRef& controller,
                                const KJPSDownloadOptions& options) {
  const DownloadKind kind = ReadTrueTypeSetting(controller).kind;
  // Bitmaps come first, so not even a request for the CID format turns them into outlines.
  if (kind == Bitmaps) return Bitmaps;
  if (options.format == KJPSFormatCID) return TrueTypeAsCID;
  return kind == TrueTypeAsCID ? TrueTypeAsType1 : kind;  // the options alone ask for a CIDFont
}

}  // namespace

DownloadPlan PlanDownload(KJFontDict& font, const PrinterFontName& name,
                          const ControllerRef& controller) {
  // These values stand if the query writes nothing: the font is then downloaded and not kept.
  uint8_t mustDownload = true, keep = false;
  controller.Call<&Controller::QueryPrinterRes>("font", name.ComposeCMapFontName().c_str(),
                                                &mustDownload, &keep);
  // For glyph ids another name of the font may have sent all of it already.
  const Portion portion = name.identity ? Portion::ByGlyph : PortionOf(font, controller);
  DownloadPlan plan = {.keep = keep != 0,
                       .byGlyph = portion == Portion::ByGlyph,
                       .isForbidden = portion == Portion::Nothing};
  plan.asCIDFont =
      IsCJKScript(font.script) || ReadTrueTypeSetting(controller).kind == TrueTypeAsCID;
  // The portion was set to ByGlyph above, so a plan for glyph ids is never forbidden, whatever the
  // settings say.
  if (name.identity) return plan;
  // Testing isForbidden first also spares loading the font program when the answer can't matter.
  if (!mustDownload && (plan.isForbidden || !LacksGlyphNames(font))) {
    plan.source = FontSource::Printer;
  } else if (IsCompositeInPrinter(font) && MayBeInPrinter(font)) {
    plan.source = FontSource::PrinterOrJob;
  }
  return plan;
}

DownloadKind ChooseDownloadKind(KJFontDict& font, const ControllerRef& controller,
                                const KJPSDownloadOptions& options) {
  const Technology technology = font.technology();
  const bool isPostScript = technology == Technology::Type1 || technology == Technology::CID;
  const int32_t setting = controller.Call<&Controller::GetPSFontDownload>();
  // This comes before the tests of outlines, protection and faux fonts, so these two settings
  // override them all for PostScript fonts.
  if (isPostScript && (setting == KJPSDownloadCompiled || setting == KJPSDownloadSubset))
    return KindOfPostScriptFont(font, setting);
  if (options.flags & KJPSOptionNoOutlines) return TrueTypeAsCID;
  const int32_t protection = font.GetInt(key::protection).value_or(0);
  if (protection & KJProtectProgram || font.GetInt(key::type13Font).value_or(0)) {
    // Bitmaps need both protections; with the program alone protected, or for a type13Font, the
    // outlines are sent in a CIDFont instead.
    const bool onlyBitmaps = protection & KJProtectProgram && protection & KJProtectOutlines;
    return onlyBitmaps ? Bitmaps : TrueTypeAsCID;
  }
  if (technology == Technology::System)
    return BitmapFontHasOutlines(font) ? TrueTypeAsCID : Bitmaps;
  if (!isPostScript) return KindOfTrueTypeFont(controller, options);
  // The compiled and subset settings were handled above, so this yields CIDType1 for a CID font
  // without CFF, and otherwise CffAsCID or CffAsType1.
  if (!font.fauxHandler) return KindOfPostScriptFont(font, setting);
  // The glyphs of a faux font exist only as the outlines that the engine fits.
  return technology == Technology::CID ? TrueTypeAsCID : TrueTypeAsType1;
}

}  // namespace kerjet
