// The base class of this room's kinds of download: the font's tables, its glyph names, and the
// marks of sent glyphs.
#pragma once

#include <memory>

#include "download_font.h"
#include "sfnt.h"
#include "truetype_record.h"

namespace kerjet {

class TrueTypeDownload : public DownloadFontState {
 public:
  explicit TrueTypeDownload(const TrueTypeRecord& record);

  // Spells out a list that stands for the whole font, and calls Send.
  uint32_t DownloadGlyphs(DownloadFont& font, const GlyphList& glyphs) final;
  void UndefineFont(DownloadFont& font) override;
  bool CanCopyWithEncoding() const override { return true; }

 protected:
  virtual uint32_t Send(DownloadFont& font, const GlyphList& glyphs) = 0;

  bool IsFirstDownload() const { return progress.phase == DownloadPhase::NothingSent; }
  void CheckGlyphIds(const GlyphList& glyphs) const;  // throws BadArgument
  // Marks the glyph as sent. False if the printer has it, so that it needn't be sent again.
  bool MustSend(const DownloadFont& font, uint32_t glyph);
  // How many glyphs a download of the list would send.
  uint32_t CountUnsent(const DownloadFont& font, const GlyphList& glyphs) const;

  // The key in CharStrings of the list's entry i: the caller's name if the font trusts it, else
  // that of the 'post' table, else the caller's, else "g" and the id. A glyph keeps the first key
  // it gets, and no two glyphs get the same.
  const String& GlyphKey(const DownloadFont& font, const GlyphList& glyphs, size_t i);
  // Writes the Encoding entries of the list's codes, if the font is filled code by code.
  void UpdateEncoding(DownloadFont& font, const GlyphList& glyphs);
  static std::string_view EncodingOf(const DownloadFont& font);
  // Figures of printer memory are reported a fifth higher than they are counted.
  static uint32_t WithMargin(size_t vm) { return static_cast<uint32_t>(vm * 12 / 10); }

  const TrueTypeRecord record_;
  const Sfnt tables_;
  const uint32_t glyphCount_;

 private:
  std::string_view PostName(uint32_t glyph);

  std::optional<Vector<std::string_view>> postNames_;
  HashMap<uint32_t, String> keys_;
  HashSet<String> takenKeys_;
};

// type42_download.cpp
std::unique_ptr<DownloadFontState> NewType42DownloadFont(DownloadKind kind,
                                                         const TrueTypeRecord& record);
// truetype_file_download.cpp
std::unique_ptr<DownloadFontState> NewTrueTypeDownloadFont(const TrueTypeRecord& record);
// outline_download.cpp
std::unique_ptr<DownloadFontState> NewTTCIDDownloadFont(const TrueTypeRecord& record);
std::unique_ptr<DownloadFontState> NewTTType1DownloadFont(const TrueTypeRecord& record);
// bitmap_download.cpp
std::unique_ptr<DownloadFontState> NewType3DownloadFont(const TrueTypeRecord& record);
// mixed_download.cpp
std::unique_ptr<DownloadFontState> NewMixedDownloadFont(DownloadClient& client,
                                                        const FontRequest& request,
                                                        const TrueTypeRecord& record);

}  // namespace kerjet
