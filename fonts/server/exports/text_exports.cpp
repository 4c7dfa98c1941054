// The table through which the graphics manager reaches the engine.

#include "font_server.h"
#include "gdi_text.h"
#include "kerjet.h"
#include "print_server.h"

namespace kerjet {
namespace {

// Stands in the table in place of FontServerNewTextRun, and stamps each run it makes with the
// table itself, so that whoever holds the run can find the functions that serve it. When the inner
// call fails, the run pointer isn't followed, since it may not have been set.
uint8_t NewServedTextRun(void* font, const OLMFixedMatrix* matrix, uint8_t wantDesign,
                         int32_t designCount, uint32_t glyph, OLMTextRun** run) {
  if (!FontServerNewTextRun(font, matrix, wantDesign, designCount, glyph, run)) return false;
  (*run)->server = KJGetOLMFontServer();
  return true;
}

// Designated initializers must keep the order in which the structure declares its members, and a
// member left out would silently become null or zero.
constexpr OLMFontServer kFontServer = {
    .GetGlyphMaps = FontServerGetGlyphMaps,
    .ReleaseGlyphMaps = FontServerReleaseGlyphMaps,
    .PrepareDownload = FontServerPrepareDownload,
    .PathOnPrintDevice = FontServerPathOnPrintDevice,
    .GetTextBounds = FontServerGetTextBounds,
    .DrawWithGDI = FontServerDrawWithGDI,
    .NewOutlineIter = FontServerNewOutlineIter,
    .AppendOutline = FontServerAppendOutline,
    .DeleteOutlineIter = FontServerDeleteOutlineIter,
    .CopyTextRun = FontServerCopyTextRun,
    .FreeTextRunCopy = FontServerFreeTextRunCopy,
    .DownloadProcSets = FontServerDownloadProcSets,
    .DocSetup = FontServerDocSetup,
    .DocTrailer = FontServerDocTrailer,
    .PageSetup = FontServerPageSetup,
    .PageTrailer = FontServerPageTrailer,
    .FlushGDIFonts = FontServerFlushGDIFonts,
    .SplitTextRun = FontServerSplitTextRun,
    .NextSplitRun = FontServerNextSplitRun,
    .FreeSplitRuns = FontServerFreeSplitRuns,
    .GetRunOutlinePath = FontServerGetRunOutlinePath,
    .NewTextRun = NewServedTextRun,
    .FreeTextRun = FontServerFreeTextRun,
    .marker = OLMFontServerMarker,
    .NewOutlineIterEx = FontServerNewOutlineIterEx,
    .PrepareDownloadEx = FontServerPrepareDownloadEx,
};

}  // namespace
}  // namespace kerjet

// The table is constant and lives as long as the program, so callers may keep the pointer and must
// not free it.
const OLMFontServer* KJGetOLMFontServer() { return &kerjet::kFontServer; }
