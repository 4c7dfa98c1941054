/*
 * Supplies the PostScript text of the procedure sets from programs embedded in the binary. Most
 * requests pass one embedded program through CompactProgram; the CFF set joins three of them into
 * one resource, reusing the two functions that also give the flex and hint programs alone.
 */
#include "procedure_sets.h"

#include <embedded/bitmap_header_ps.h>
#include <embedded/cff_dict_ps.h>
#include <embedded/flex_other_subrs_ps.h>
#include <embedded/hint_other_subr_ps.h>
#include <embedded/make_composite_ps.h>
#include <embedded/mixed_font_ps.h>
#include <embedded/mm_faux_font_ps.h>
#include <embedded/type42_header_ps.h>
#include <embedded/wide_cmaps_ps.h>

namespace kerjet {

String FlexOtherSubrs() { return CompactProgram(embedded::flex_other_subrs_ps); }

String HintReplacementOtherSubr() { return CompactProgram(embedded::hint_other_subr_ps); }

String ProcedureSetText(ProcSet set) {
  switch (set) {
    case ProcSet::Type3Header:
      return CompactProgram(embedded::bitmap_header_ps);
    case ProcSet::Type42Header:
      return CompactProgram(embedded::type42_header_ps);
    case ProcSet::Mix:
      return CompactProgram(embedded::mixed_font_ps);
    case ProcSet::Cff:
      // FormatText turns each %% into %, so four are needed for the two that begin a structuring
      // comment.
      return FormatText("%%%%BeginResource: file Kerjet_CFF PSVER\r\n%s%s%s%%%%EndResource\r\n",
                        FlexOtherSubrs(), HintReplacementOtherSubr(),
                        CompactProgram(embedded::cff_dict_ps));
    case ProcSet::WideCMaps:
      return CompactProgram(embedded::wide_cmaps_ps);
    case ProcSet::MMFauxFont:
      return CompactProgram(embedded::mm_faux_font_ps);
    case ProcSet::MakeComposite:
      return CompactProgram(embedded::make_composite_ps);
    // A set without a text here ends in an exception, so a caller can't mistake it for an empty
    // set.
    default:
      throw DownloadError(DownloadStatus::ProcSetRefused);
  }
}

}  // namespace kerjet
