// Turns runs of glyphs into font set-ups, font selections and show commands.
#pragma once

#include <span>

#include "olm_text.h"
#include "print_device.h"

namespace kerjet {

enum class ShowMode { Show, Path };

// The runs hold glyph entries at their places on the device, and their matrices lead from ems to
// the device. False, and nothing is written, for the path of glyphs that the printer has as bitmaps.
// Throws on failure.
bool DownloadRuns(std::span<const OLMTextRun* const> runs, const PrintDevice& device,
                  ShowMode mode);

}  // namespace kerjet
