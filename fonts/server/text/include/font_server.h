// The entries of the OLMFontServer table through which the graphics manager shows text on pixels
// and keeps runs. olm_text.h says what each does; none lets an exception out.
#pragma once

#include "olm_text.h"

namespace kerjet {

OLMGetGlyphMapsProc FontServerGetGlyphMaps;
OLMReleaseGlyphMapsProc FontServerReleaseGlyphMaps;
OLMGetTextBoundsProc FontServerGetTextBounds;

OLMNewOutlineIterProc FontServerNewOutlineIter;
// Without a device matrix, and with OLMGlyphsAdvance, `origin` moves to the end of the run.
OLMNewOutlineIterExProc FontServerNewOutlineIterEx;
OLMAppendOutlineProc FontServerAppendOutline;
OLMDeleteOutlineIterProc FontServerDeleteOutlineIter;
OLMGetRunOutlinePathProc FontServerGetRunOutlinePath;

OLMCopyTextRunProc FontServerCopyTextRun;
OLMFreeTextRunCopyProc FontServerFreeTextRunCopy;
OLMSplitTextRunProc FontServerSplitTextRun;
OLMNextSplitRunProc FontServerNextSplitRun;
OLMFreeSplitRunsProc FontServerFreeSplitRuns;
OLMFreeTextRunProc FontServerFreeTextRun;
// The run's `server` is left for the caller, who knows the table.
OLMNewTextRunProc FontServerNewTextRun;

}  // namespace kerjet
