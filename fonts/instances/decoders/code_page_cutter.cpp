/*
 * Chooses the transcoder by which a CodePageCutter cuts text, leaving it unset for CMap text,
 * Unicode text and code pages of scripts that aren't CJK.
 */
#include "code_page_cutter.h"

#include <new>

#include "cmap_choice.h"
#include "recoder.h"

namespace kerjet {

CodePageCutter::CodePageCutter(const KJEncoding& encoding, KJFontDict& font) {
  if (IsCMapText(encoding, font) || IsUnicodeText(encoding)) return;
  const int32_t codePage = CharacterSet::Of(encoding, font).codePage;
  if (!IsCJKScript(CodePageToScript(codePage))) return;
  const Status status = GetTranscoder(codePage, codepage::kUnicode, codePage_);
  // A refusal is reported as lack of memory; other statuses let construction finish.
  if (status == Status::Refused) throw std::bad_alloc();
}

}  // namespace kerjet
