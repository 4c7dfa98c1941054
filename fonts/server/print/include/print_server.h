// The entries of the OLMFontServer table that show text on PostScript printers. olm_text.h and
// kerjet_print.h say what each does; none lets an exception out.
#pragma once

#include "olm_text.h"

namespace kerjet {

OLMDownloadProcSetsProc FontServerDownloadProcSets;
OLMPrintSectionProc FontServerDocSetup;
OLMPrintSectionProc FontServerDocTrailer;
OLMPrintSectionProc FontServerPageSetup;
OLMPrintSectionProc FontServerPageTrailer;

OLMPrepareDownloadProc FontServerPrepareDownload;
OLMPrepareDownloadExProc FontServerPrepareDownloadEx;
OLMPathOnPrintDeviceProc FontServerPathOnPrintDevice;

}  // namespace kerjet
