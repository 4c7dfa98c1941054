// The common parts of all kinds of font download: the client (a printer and the way to it), the
// request, and the font object through which a caller sends glyphs.
//
// A kind is a subclass of DownloadFontState with a subclass of FontRequestData for its input, and a
// case in NewDownloadFont (library/font_download.cpp). Its operations throw; DownloadFont turns
// that into a status and takes back the marks of a failed call, so that a retry sends the glyphs
// again. A client and its fonts belong to one thread.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "bit_set.h"
#include "engine_memory.h"
#include "output_channel.h"

namespace kerjet {

struct DownloadOutputSetup {
  static constexpr int32_t kUnknown = -1;

  int32_t languageLevel = kUnknown;
  int32_t interpreterVersion = kUnknown;  // as the printer reports it: 52, 2015
  bool asciiOnly = true;                  // the device takes no binary data
};

// The client must outlive its fonts, and the stream must outlive the client.
struct DownloadClient : Allocated {
  DownloadClient(bool isIncremental, const DownloadOutputSetup& outputSetup, DownloadStream& stream)
      : incremental(isIncremental), setup(outputSetup), channel(stream, outputSetup.asciiOnly) {}

  const bool incremental;  // glyphs are sent only once
  const DownloadOutputSetup setup;
  OutputChannel channel;
};

enum class DownloadKind {
  CIDType1 = 2,          // a CID-keyed Type 1 font as a CIDFont
  CffAsType1,            // a CFF font as a Type 1 font
  CffWideCIDHorizontal,  // a CID-keyed CFF font over the CMap WideIdentity-H
  CffWideCIDVertical,    // over WideIdentity-V
  CffAsCID,              // over Identity-H or -V
  CffSubset,             // a bare CFF file from the CFF builder
  CffRecompiled,         // a bare CFF file, through the converter and the font compiler
  TrueTypeAsCID,
  TrueTypeAsType1,
  Bitmaps,  // Type 3 or Type 32
  Type42,
  CIDType42Horizontal,
  CIDType42Vertical,
  TrueTypeFile,
  CompiledType1,  // a bare CFF file from a Type 1 font
  CompiledCID,    // from a CID-keyed Type 1 font
  MixedBitmapsAndOutlines,
};

// Base of the records that describe a font to one family of kinds.
struct FontRequestData {
  virtual ~FontRequestData() = default;
};

// A request is only needed while NewDownloadFont runs; the font bytes that `data` names must
// outlive the font.
struct FontRequest {
  DownloadKind kind;
  const FontRequestData* data = nullptr;
  std::string_view fontName;
  std::string_view encodingText = {};  // PostScript for the Encoding; empty: filled code by code
  bool useGlyphNames = true;           // trust the caller's glyph names
};

// The characters that a CID shows, or a glyph of a Type 42 font, in UTF-16 with the high byte first.
struct CIDText {
  uint16_t cid;
  String characters;
};

// The glyphs of one call. `names` and `codes` are empty or as long as `ids`.
struct GlyphList {
  static GlyphList WholeFont() { return {.wholeFont = true}; }

  // Empty where the caller gave none.
  std::string_view Name(size_t i) const { return i < names.size() && names[i] ? names[i] : ""; }

  std::span<const uint32_t> ids = {};
  std::span<const char* const> names = {};
  std::span<const uint16_t> codes = {};
  bool wholeFont = false;  // then the lists are empty
  // The texts of any glyphs, for CIDFonts that the library makes. Type 42 fonts take those that names such as
  // "uni0416" can't tell.
  std::span<const CIDText> texts = {};
};

enum class DownloadPhase { NothingSent = 1, HeaderSent, FontSent, Reopened };

// The parts of a font that the printer has.
struct DownloadProgress {
  DownloadPhase phase = DownloadPhase::NothingSent;
  BitSet sentGlyphs;
  BitSet extraGlyphs;                   // a second set of marks, for the kind to use
  HashMap<String, uint32_t> givenKeys;  // glyphs by the keys of CharStrings that the caller chose
};

class DownloadFont;

// The work and the data of one kind, shared by a font and its re-encoded copies. The operations
// throw DownloadError, std::bad_alloc or DamagedData; those not overridden give NoSuchOperation.
class DownloadFontState : public Allocated {
 public:
  virtual ~DownloadFontState() = default;

  // DownloadGlyphs and EstimateVM return bytes of printer memory.
  virtual uint32_t DownloadGlyphs(DownloadFont& font, const GlyphList& glyphs) = 0;
  virtual uint32_t EstimateVM(const DownloadFont& font, const GlyphList& glyphs);
  virtual void ClearGlyphs();  // by default clears both sets of marks
  virtual void UndefineFont(DownloadFont& font);
  virtual bool CanCopyWithEncoding() const { return false; }

  DownloadProgress progress;
};

class DownloadFont : public Allocated {
 public:
  DownloadFont(DownloadClient& client, const FontRequest& request,
               std::unique_ptr<DownloadFontState> state);

  // The first call sends the font with these glyphs, later ones add the glyphs not yet sent.
  DownloadStatus DownloadFontGlyphs(const GlyphList& glyphs, uint32_t* vm = nullptr) noexcept;
  // Makes later calls send their glyphs again.
  DownloadStatus ClearDownloadedGlyphs() noexcept;
  DownloadStatus EstimateDownloadVM(const GlyphList& glyphs, uint32_t& vm) noexcept;
  DownloadStatus UndefineFont() noexcept;
  // Defines a font in the printer that shares this one's glyphs. Null before the first download,
  // without a name, for kinds that have no copies, and on failure.
  std::unique_ptr<DownloadFont> CopyWithEncoding(std::string_view newName,
                                                 std::string_view encodingText) noexcept;

  // For the subclasses of DownloadFontState.
  DownloadKind Kind() const { return kind_; }
  DownloadClient& Client() const { return client_; }
  OutputChannel& Channel() const { return client_.channel; }
  const String& Name() const { return name_; }  // goes into PostScript through PSName
  const String& EncodingText() const { return encodingText_; }
  bool UsesGlyphNames() const { return useGlyphNames_; }
  DownloadPhase Phase() const { return state_->progress.phase; }

  // Puts the glyphs' names into the Encoding of the font in the printer: those whose code is below
  // 256, each time, since the caller may have given the code to another glyph meanwhile. Without
  // codes, glyph i gets code i.
  // `nameOf(i)` gives the CharStrings key of the list's entry i.
  void DownloadEncodingEntries(const GlyphList& glyphs,
                               const std::function<String(size_t)>& nameOf);

 private:
  template <typename Operation>
  DownloadStatus Run(Operation operation) noexcept;
  void DownloadTexts(std::span<const CIDText> texts);
  void DefineReencodedFont(std::string_view newName, std::string_view encodingText);

  DownloadKind kind_;
  DownloadClient& client_;
  String name_;
  String encodingText_;
  bool useGlyphNames_;
  std::shared_ptr<DownloadFontState> state_;
};

// The Encoding of a font that has no encoding text.
inline constexpr std::string_view kNotdefEncodingText =
    " 256 array 0 1 255 {1 index exch /.notdef put} for ";

// The frame around the first download of a CIDFont. The beginning asks for ProcSet::MakeComposite;
// the end defines the composite font NAME-Identity-H or -V over the CIDFont NAME.
void BeginCompositeFont(OutputChannel& channel);
void EndCompositeFont(OutputChannel& channel, std::string_view name, bool vertical);
// The entry of FontInfo that is filled with the texts of a CIDFont's CIDs, and of some glyphs of a Type 42 font by
// their names. A program that converts the job into a document takes the text of the glyphs from there, so that
// readers can search and copy it.
inline constexpr std::string_view kCIDTextsEntry = "/GlyphNames2Unicode 1 dict def";
// The entry by which a CIDFont's glyphs follow each other downwards under a vertical CMap.
String VerticalMetricsEntry(double unitsPerEm);

}  // namespace kerjet
