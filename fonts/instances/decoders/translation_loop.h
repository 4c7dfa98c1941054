// The loop that all translators run over a text, and the small steps that they share.
#pragma once

#include <algorithm>

#include "conversion.h"
#include "transcoder.h"
#include "translator.h"

namespace kerjet {

constexpr bool IsControlCode(unsigned value) { return value < ' ' || value == 0x7F; }

// Transcodes one character, which may become a sequence. Empty also when the transcoder isn't set
// up.
inline CodeRun TranscodeToRun(const Transcoder& transcoder, CodeBytes character) {
  if (!transcoder) return {};
  uint8_t bytes[CodeRun::kCapacity];
  const Conversion result =
      transcoder.Transcode(character, bytes, kAllowSequences | kAllowDeprecated);
  return result.status == Status::Ok ? CodeRun(CodeBytes(bytes, result.written)) : CodeRun();
}

struct TranslationStep {
  CodeRun result;  // empty when the code has no translation
  size_t used;     // bytes of the source; at least 1
};

// `step(rest)` translates the first code of the rest of the source.
template <typename Step>
Conversion TranslateEach(CodeBytes source, std::span<uint8_t> output, uint32_t flags, Step step) {
  ConversionOutput out(output);
  for (size_t offset = 0; offset < source.size();) {
    const TranslationStep done = step(source.subspan(offset));
    offset = std::min(offset + done.used, source.size());
    if (done.result) {
      out.Put(done.result.Bytes(), offset);
      if (done.result.equivalent) out.NoteEquivalent();
    } else {
      out.NoteUntranslated();
      if (flags & KJTranslateStopAtFirstMiss) break;
    }
  }
  return out.Result();
}

}  // namespace kerjet
