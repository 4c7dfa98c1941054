// How a font gets into a PostScript printer: from where, in which format, and whole or glyph by glyph.
// A controller's GetTTFontDownload and GetPSFontDownload are read here alone.
#pragma once

#include "print_device_controller.h"
#include "printer_font_name.h"
#include "ps_font_stream.h"

namespace kerjet {

enum class FontSource {
  Printer,  // has the font, or substitutes it
  Job,      // brings the font along
  // The job brings it along in a procedure that the printer runs only if it lacks the font.
  PrinterOrJob,
};

struct DownloadPlan {
  FontSource source = FontSource::Job;
  bool keep = false;         // once sent, the font isn't to be undefined
  bool byGlyph = false;      // texts send the glyphs that they use; otherwise the first sends all
  bool isForbidden = false;  // the job is to end rather than send the font whole
  bool asCIDFont = false;    // if the printer gets TrueType outlines
};

// The plan for the texts that show the font under this name.
DownloadPlan PlanDownload(KJFontDict& font, const PrinterFontName& name,
                          const ControllerRef& controller);

// The format in which a stream with these options sends the font.
DownloadKind ChooseDownloadKind(KJFontDict& font, const ControllerRef& controller,
                                const KJPSDownloadOptions& options);

}  // namespace kerjet
