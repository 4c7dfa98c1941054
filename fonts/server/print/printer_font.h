// The glyphs and encodings of one font that a printer holds under one name, for the length of a
// job.
//
// The glyphs in use are divided into components of up to 256. Once a component is defined in the
// printer, it takes only the glyphs that its encoding vector lists already: where codes were left,
// those are the font's usual ones. The PostScript font that shows it is, for
//
//   a font with glyph names     "NAME*1", "NAME*2": copies with an encoding vector of their own; or
//                               NAME itself, where its built-in encoding serves
//   a downloaded CIDFont        "NAME-Identity-H", by two-byte glyph ids
//   the printer's CJK font      "NAME-CMAP", by character codes
//   a conditional download      "NAME-CMAP+": the printer's font if it turns out to have one, else
//                               ours. Texts give both forms (core_procedures.ps, ?set).
//
// The name of a downloaded font ends in "+" unless it names a CMap, since "NAME" itself may be one of
// the printer's.
#pragma once

#include <array>
#include <memory>
#include <optional>

#include "download_plan.h"
#include "name_claim.h"
#include "print_device.h"
#include "printer_codes.h"
#include "printer_font_name.h"
#include "ps_font_stream.h"

namespace kerjet {

struct GlyphCode {
  uint32_t component = 0;
  Code code;
  Code alternate = {};  // of a conditional download: the code for the printer's own font
};

// The operations of a PrinterFont throw, except Purge.
class PrinterFont final : public Allocated {
 public:
  // Asks the controller about the font. Printer memory is counted in `record`.
  PrinterFont(KJFontDict& font, const PrinterFontName& name, KJPSResource& record,
              const PrintDevice& device);

  const PrinterFontName& Name() const { return name_; }
  bool MustDownload() const { return plan_.source != FontSource::Printer; }
  bool IsConditional() const { return plan_.source == FontSource::PrinterOrJob; }
  // A faux font that the printer blends from a multiple-master font.
  bool IsBlended() const { return blended_; }
  // Whether the font goes to the printer as bitmaps, of which it makes no paths.
  bool HasBitmaps() const { return stream_ && stream_->Kind() == PSFontKind::Type3; }
  // False when all components are shown by one PostScript font, and codes may have two bytes.
  bool HasGlyphNames() const { return static_cast<bool>(glyphNames_); }
  // Whether the printer's glyph is sure to be as wide as the engine's. Copies of a font disagree
  // about .notdef, and so do the charstrings and the 'hmtx' table of some OpenType fonts. A damaged
  // charstring may not even tell a width.
  bool KnowsAdvanceOf(uint32_t glyph) const {
    return glyph != notdef_ && glyph < glyphCount_ && !damagedGlyphs_.contains(glyph);
  }

  // The component and the code that show the glyph; a glyph not met before gets a code. An id
  // beyond the font's glyphs stands for .notdef. Nothing when the printer's composite font has no
  // code for the glyph, or when a blended font was sent with another width for it.
  std::optional<GlyphCode> AssignGlyphCode(uint32_t glyph, const PrintDevice& device);
  // Sends what the printer lacks of the component. A failed download aborts the job.
  void SetupComponent(uint32_t component, const PrintDevice& device);
  // PostScript that pushes the component's font; with `design`, that instance of it.
  String FindFontText(uint32_t component, const std::optional<DesignVector>& design);

  void Purge(int32_t kind, ZEVContainer* controller) noexcept;

 private:
  struct Component {
    Vector<uint32_t> glyphs;
    Vector<uint16_t> codes;                         // of the glyphs, if they have names
    std::array<const String*, kCodeCount> names{};  // by code, into glyphNames_; null: free
    size_t sentGlyphs = 0;
    bool defined = false;
    bool unchanged = false;  // every glyph has its code of the built-in encoding
  };

  // printer_font.cpp
  bool NeedsCharacterCodes() const { return composite_ && (IsConditional() || !MustDownload()); }
  bool SendsGlyphsLater() const { return MustDownload() && plan_.byGlyph && !blended_; }
  bool BuiltInEncodingServes() const;
  Fixed FauxWidth(uint32_t glyph) const;
  bool IsDamaged(uint32_t glyph) const;
  void ListUsualGlyphs(Component& component);
  const PrinterCodes& Codes();
  std::optional<uint16_t> UsualCode(uint32_t glyph);
  GlyphCode AssignNamedGlyph(uint32_t glyph);
  GlyphCode AssignUnnamedGlyph(uint32_t glyph, Code code);
  String OwnFontName(uint32_t component) const;
  String ShownFontName(uint32_t component) const;

  // font_setup.cpp
  void OpenFont(const PrintDevice& device);
  void OpenStream(const PrintDevice& device);
  uint32_t MemoryFor(const Component& component, bool withFont);
  Vector<ResourceInUse> HoldProcSets(const PrintDevice& device);
  void DownloadComponent(uint32_t component, bool withFont, const PrintDevice& device);
  void DownloadFirst(Component& component, const PrintDevice& device);
  bool SendGlyphsOf(Component& component);
  bool SendWholeFont(const PrintDevice& device);
  template <typename Send>
  void Download(int32_t before, int32_t after, const PrintDevice& device, Send send);
  void WriteEncoding(uint32_t component, const PrintDevice& device);
  bool NeedsEncoding(const Component& component) const;
  void Reserve(uint32_t bytes, const PrintDevice& device);
  void AnnounceName(const PrintDevice& device) const;
  void ReportStatus(int32_t status, const PrintDevice& device) const;

  KJFontDict& font_;  // not to be touched by a purge: it may be gone by then
  KJPSResource& record_;
  const PrinterFontName name_;
  const uint32_t glyphCount_, notdef_;
  const bool composite_;
  const DownloadPlan plan_;
  bool blended_ = false;
  std::optional<NameClaim> claim_;  // begins the names of all fonts that the job defines for this
  String downloadName_;             // what the font is called in a printer that has it
  String ownName_;                  // what the job calls the font that it brings along

  std::unique_ptr<PrinterCodes> printerCodes_;  // made on first use
  bool opened_ = false;                         // the next two are made
  std::unique_ptr<KJPSFontStream> stream_;      // null for a font that the printer has
  Ref<GlyphNameTable> glyphNames_;              // null for a font shown by ids or by a CMap

  bool defined_ = false;         // the font is in the printer
  Vector<Fixed> blendedWidths_;  // by glyph, as sent; a host may give a faux font more widths later
  HashMap<uint32_t, std::optional<GlyphCode>> codes_;
  HashSet<uint32_t> damagedGlyphs_;  // among those with names
  Vector<Component> components_;
  HashSet<String> instances_;  // names under which the printer keeps what it made of the components
};

}  // namespace kerjet
