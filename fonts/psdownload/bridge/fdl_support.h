// The bridge between a font of the engine and the download library. A subclass for each family of
// kinds describes the font to the library; this base leads the output to a print-device controller.
#pragma once

#include <memory>

#include "download_font.h"
#include "font_program.h"
#include "print_device_controller.h"
#include "ps_font_stream.h"

namespace kerjet {

// The arguments from which every bridge is made.
struct BridgeRequest {
  KJFontDict& font;
  DownloadKind kind;
  const ControllerRef& controller;
  const KJPSDownloadOptions& options;
  StreamRole role;
};

class FDLSupport : public Allocated, private DownloadStream {
 public:
  FDLSupport(const FDLSupport&) = delete;
  virtual ~FDLSupport() = default;

  PSFontKind Kind() const;
  // Whether the library uses GlyphList::texts.
  bool TakesTexts() const;

  // Glyph ids are the engine's. The next three functions answer false on failure.
  bool DownloadGlyphs(const GlyphList& glyphs, uint32_t* vm);
  bool EstimateVM(const GlyphList& glyphs, uint32_t& vm);
  bool ClearGlyphList();
  DownloadStream& Output() { return *this; }

  // Whether the library takes GlyphList::WholeFont; otherwise the caller lists all glyphs.
  virtual bool TakesWholeFont() const { return false; }

  bool noProcSets = false;  // the caller sends the procedure sets

 protected:
  explicit FDLSupport(const BridgeRequest& request);

  // Throws DownloadError when the library refuses the font.
  void CreateDownloadFont(const FontRequestData& data);
  // Turns the engine's glyph ids into those of the data that the library reads.
  virtual void MapGlyphs(Vector<uint32_t>&) const {}

  const DownloadKind kind_;
  const Ref<FontProgram> program_;  // null for a system face

 private:
  size_t Write(OutputKind kind, std::span<const uint8_t> data) override;
  bool NeedProcSet(ProcSet set) override;

  const ControllerRef controller_;
  const Atom fontName_;
  KJStream* const asciiStream_;
  KJStream* const binaryStream_;
  DownloadClient client_;
  std::unique_ptr<DownloadFont> downloadFont_;
  bool baselineReported_ = false;
};

// The New... functions throw on failure, and never answer null.
// NewPostScriptBridge serves the kinds made from Type 1, CFF and CID-keyed fonts, NewTrueTypeBridge
// those made from TrueType tables, or from the outlines or bitmaps of any font.
std::unique_ptr<FDLSupport> NewPostScriptBridge(const BridgeRequest& request);
std::unique_ptr<FDLSupport> NewTrueTypeBridge(const BridgeRequest& request);
std::unique_ptr<FDLSupport> NewFDLSupport(const BridgeRequest& request);  // either, by the kind

}  // namespace kerjet
