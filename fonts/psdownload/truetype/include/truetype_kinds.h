// The kinds of download that take a TrueTypeRecord.
#pragma once

#include <memory>

#include "download_font.h"
#include "truetype_record.h"

namespace kerjet {

// For the kinds TrueTypeAsCID to TrueTypeFile, and MixedBitmapsAndOutlines. All take
// GlyphList::WholeFont(), which writes no Encoding entries. Throws DownloadError when the record
// lacks what the kind needs, and DamagedData.
std::unique_ptr<DownloadFontState> NewTrueTypeKind(DownloadClient& client,
                                                   const FontRequest& request,
                                                   const TrueTypeRecord& record);

}  // namespace kerjet
