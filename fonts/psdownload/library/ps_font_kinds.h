// The kinds of download for fonts with PostScript outlines.
#pragma once

#include <memory>

#include "cff_converter.h"
#include "download_font.h"
#include "font_compiler.h"
#include "ps_font_record.h"

namespace kerjet {

// cff_font_download.cpp: fonts that go out as PostScript, and grow glyph by glyph.
std::unique_ptr<DownloadFontState> NewCFFDownloadFont(const DownloadClient& client,
                                                      const FontRequest& request,
                                                      const PSFontRecord& record);
std::unique_ptr<DownloadFontState> NewCIDDownloadFont(const DownloadClient& client,
                                                      const FontRequest& request,
                                                      const PSFontRecord& record);

// converted_font_download.cpp: fonts that go out as bare CFF files, whole on every call.
std::unique_ptr<DownloadFontState> NewConvertedDownloadFont(const PSFontRecord& record);

// The options that come from the request alone.
CffConvOptions ConverterOptions(const PSFontRecord& record, std::string_view fontName,
                                std::string_view encodingText);

// The list's ids as glyph indexes of the converter's font. CIDs that it lacks become glyph 0.
Vector<uint32_t> GlyphIndexes(const CffConverter& converter, const GlyphList& glyphs,
                              const PSFontRecord& record);

// Runs a conversion. The library's caller gets the same status for any fault that a converter finds
// in a font.
template <typename Work>
auto Converting(Work work) {
  try {
    return work();
  } catch (const FontCompilerError&) {
  } catch (const platform::DamagedData&) {
  }
  throw DownloadError(DownloadStatus::ConversionFailed);
}

}  // namespace kerjet
