// What a printer holds of one font, for the length of a job.
//
// The glyphs in use are divided into components. A component of a font with glyph names is a
// re-encoded copy of it, "NAME*1", "NAME*2" and so on, with up to 256 codes. A CIDFont is shown
// through "NAME-Identity-H" by two-byte glyph ids; its components only group the downloads. A
// component takes no more glyphs once it is defined in the printer.
#pragma once

#include <array>
#include <memory>
#include <optional>

#include "print_device.h"
#include "ps_font_stream.h"
#include "translator.h"

namespace kerjet {

struct GlyphCode {
  uint32_t component;
  uint16_t code;
};

// The controller owns it, as the font's resource record. Its operations throw.
class FontGlyphTree final : public KJPSResource, public Allocated {
 public:
  // The font's tree on the device; a new one is registered.
  static FontGlyphTree& Of(KJFontDict& font, const PrintDevice& device);

  FontGlyphTree(KJFontDict& font, const PrintDevice& device);

  bool ShowsGlyphIDs() const { return stream_ && stream_->Kind() == PSFontKind::CID; }

  // Where the glyph is shown; one not met before gets a code. An id beyond the font's glyphs stands
  // for .notdef.
  GlyphCode AssignGlyphCode(uint32_t glyph, const PrintDevice& device);
  // Sends what the printer lacks of the component. A failed download aborts the job.
  void SetupComponent(uint32_t component, const PrintDevice& device);
  // The name under which findfont gives the component; with `design`, that instance of it.
  String ComponentName(uint32_t component, const std::optional<DesignVector>& design = {}) const;

 private:
  struct Component {
    Vector<uint32_t> glyphs;
    std::array<const String*, kCodeCount> names{};  // by code, into glyphNames_; null: free
    bool defined = false;
  };

  void Adopt(KJFontDict& font, const PrintDevice& device);
  void OpenFont(const PrintDevice& device);
  std::optional<uint16_t> FreeCode(const Component& component, uint32_t glyph);
  void DownloadFirst(const Component& component, const PrintDevice& device);
  void Download(const GlyphList& glyphs, int32_t before, int32_t after, const PrintDevice& device);
  void WriteEncoding(uint32_t component, const PrintDevice& device);
  void Reserve(uint32_t bytes, const PrintDevice& device);
  void ReportStatus(int32_t status, const PrintDevice& device) const;
  void PurgeFromPrinter(int32_t kind, ZEVContainer* controller) noexcept;
  void Forget() noexcept;

  KJFontDict* font_ = nullptr;  // not to be touched by a purge: it may be gone by then
  uint64_t fontSerial_ = 0;
  Atom fontName_;
  size_t axisCount_ = 0;
  uint32_t glyphCount_ = 0, notdef_ = 0;
  bool mustDownload_ = true;
  bool keep_ = false;  // a purge doesn't undefine the font itself
  bool incremental_ = false;

  bool opened_ = false;                       // the next three are made
  std::unique_ptr<KJPSFontStream> stream_;    // null for a font that the printer has
  std::unique_ptr<KJTranslator> translator_;  // to the glyphs' usual codes; may be null
  Ref<GlyphNameTable> glyphNames_;

  bool defined_ = false;  // the font is in the printer
  HashMap<uint32_t, GlyphCode> codes_;
  Vector<Component> components_;
};

}  // namespace kerjet
