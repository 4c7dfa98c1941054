// Sends one font to a PostScript device, for the font server and for the streaming exports. The
// stream keeps the font's program and a reference to the controller.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "download_font.h"
#include "font_dict.h"
#include "print_device_controller.h"
#include "translator.h"

namespace kerjet {

class FDLSupport;

enum class PSFontKind : int32_t {
  Type1 = KJPSKindType1,
  Type42 = KJPSKindType42,
  CID = KJPSKindCID,
  Type3 = KJPSKindType3,
  File = KJPSKindFile,
};

enum class ProcSetSender { Stream, Caller };

// The place of a download in a job of the font server.
struct StreamRole {
  Atom name = {};            // of the font in the printer; none: its own
  bool inProcedure = false;  // between braces, where nothing can be read from currentfile
};

uint32_t GlyphCountOf(KJFontDict& font);  // 256 for a font that doesn't tell

// The name of each glyph in the printer: the font's own, unless that is missing, unsafe or taken by
// an earlier glyph; then that of a character it shows or of the text that layout features turn into it,
// or else "g" and the id. None for a CID-keyed font.
struct GlyphNameTable final : DictVal {
  Vector<String> names;
};
// `glyphCount` is the result of GlyphCountOf. The table is kept as a value of the font. With `isOfJob`,
// the font server's job sends the font and alone uses the names: more of them then tell their text. A
// host, or the printer's own font, may know the others.
Ref<GlyphNameTable> PrinterGlyphNames(KJFontDict& font, uint32_t glyphCount, bool isOfJob);

// Finds a procedure set by one of the names that kerjet.h lists.
std::optional<ProcSet> ProcSetByName(std::string_view name);

// Sends the set unless the printer has it, and keeps it there as long as the answer lives. Nothing
// when it can't be sent.
std::optional<ResourceInUse> HoldProcSet(const ControllerRef& controller, ProcSet set);
// For a set that the caller has sent itself: streams on this controller won't send it again.
void NoteProcSetSent(const ControllerRef& controller, ProcSet set);

class KJPSFontStream final : public EngineObject {
 public:
  // Writes nothing. Throws when the font can't be sent as asked.
  KJPSFontStream(KJFontDict& font, DownloadKind kind, const ControllerRef& controller,
                 const KJPSDownloadOptions& options, ProcSetSender sender,
                 const StreamRole& role = {});
  ~KJPSFontStream() override;

  PSFontKind Kind() const;

  // A list without names gets those of PrinterGlyphNames. False on failure, also for an id beyond
  // the font's glyphs; the same call may then be made again. A call from inside the output's write
  // procedure fails, and so does ClearGlyphList there.
  bool Download(const GlyphList& glyphs, uint32_t* vm = nullptr);
  // Sends the stream's whole font. If the font is shown by one-byte codes, a Type 1 font gets those
  // of its own encoding, any other font those of the platform's.
  bool DownloadWithCodes(KJFontDict& font);
  // Sends the glyphs listed in two tables of kCodeCount slots; slots named ".notdef" are empty. The
  // font's Encoding stays as it is.
  bool DownloadGlyphNames(std::span<const Atom> names, std::span<const uint32_t> ids);
  // The printer memory that Download would use; 0 if that isn't known. Only the first answer
  // includes what the font needs without any glyph.
  uint32_t EstimateMemory(const GlyphList& glyphs);
  bool ClearGlyphList();
  DownloadStream& Output();  // for output that follows the font

 private:
  template <typename Operation>
  bool WithCompleteList(GlyphList glyphs, Operation operation) const;
  Vector<CIDText> TextsOf(const GlyphList& glyphs) const;

  KJFontDict& font_;  // may have been deleted: then toText_ throws, so ask it first
  std::unique_ptr<FDLSupport> bridge_;
  uint32_t glyphCount_;
  Ref<GlyphNameTable> glyphNames_;        // null for a CIDFont
  std::unique_ptr<KJTranslator> toText_;  // of a CIDFont's glyphs; null for others
  bool writing_ = false;
};

}  // namespace kerjet
