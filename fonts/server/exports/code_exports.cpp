// The exports that turn text into glyph ids, and glyphs and codes into other codes.
#include <algorithm>
#include <climits>

#include "character_boundaries.h"
#include "cmap_choice.h"
#include "export_guard.h"
#include "kerjet.h"
#include "string_decoder.h"
#include "translator.h"
#include "uni_translator.h"

namespace kerjet {
namespace {

// A host's array; null or a negative count make it empty.
template <typename T>
std::span<T> ArrayOf(T* items, int32_t count) {
  // The sign is tested before the cast, since -1 would become a huge size.
  return {items, items && count > 0 ? static_cast<size_t>(count) : 0};
}

// Caps a count that doesn't fit, where a plain cast could turn it negative.
int32_t HostCount(size_t count) { return static_cast<int32_t>(std::min<size_t>(count, INT32_MAX)); }

// The code page by which a text is cut into characters. None where only the font's decoder knows:
// for most CMaps, and for the codes of a font or of a host.
int32_t CodePageOfText(const KJEncoding& encoding, int32_t script, ClusterAnalysis analysis) {
  // Only a custom encoding without a code page of its own goes on to the tests below.
  if (encoding.kind != EncodingKind::Custom || encoding.codePage != kNoCodePage)
    return GetEncodingCodePage(encoding, nullptr, script);
  if (!encoding.usesCMap) return codepage::kNone;
  const std::string_view name = encoding.cmapName.view();
  const bool isUTF16 = name.find("-UTF16-") != name.npos;
  // A name such as UniJIS-UTF16-H is cut as Unicode only for the full analysis; for the simple
  // one, the lookup by name below decides.
  if (isUTF16 && analysis == ClusterAnalysis::Full) return codepage::kUnicode;
  return CMapNameToCodePage(name).value_or(codepage::kNone);
}

// Runs `translate(source, output)` and reports its counts.
template <typename Translate>
KJStatus Convert(const uint8_t* source, int32_t* sourceLength, uint8_t* output, int32_t* outputSize,
                 int32_t* written, Translate translate) {
  // Both lengths are read and written, so neither may be null. They come in as the sizes of the
  // arrays and go out as the bytes consumed and the size needed.
  if (!sourceLength || !outputSize) return KJStatusRefused;
  Conversion result;
  const KJStatus status = ExportedStatus([&] {
    result = translate(ArrayOf(source, *sourceLength), ArrayOf(output, *outputSize));
    return result.status;
  });
  *sourceLength = HostCount(result.consumed);
  *outputSize = HostCount(result.needed);
  // Optional, and apart from `outputSize`, which reports the need and not what was stored.
  if (written) *written = HostCount(result.written);
  return status;
}

}  // namespace
}  // namespace kerjet

using namespace kerjet;

KJStatus KJGetGlyphIDs(KJFontDict* font, const uint8_t* text, int32_t length,
                       const KJEncoding* encoding, int32_t direction, KJGlyphEntry* glyphs,
                       int32_t* count) {
  // `count` comes in as the room in `glyphs` and goes out as the number found. It is left alone
  // when the font or the count itself is refused.
  return ExportedStatus([&] {
    if (!font || !font->IsUsable()) return Status::BadFont;
    if (!count) return Status::Refused;
    size_t found = 0;
    // Only a direction of exactly 1 sets the flag; any other value counts as 0 does.
    const Status status = GetGlyphIDs(*font, ArrayOf(text, length), encoding, direction == 1,
                                      ArrayOf(glyphs, *count), found);
    *count = HostCount(found);
    // The count has been stored by now, whatever the status is.
    return status;
  });
}

KJBool KJEncodingIsValid(KJFontDict* font, const KJEncoding* encoding) {
  // Valid means that a decoder can be had for this very font, so the same encoding may pass with
  // one font and not with another.
  return Exported([&] { return font && font->IsUsable() && GetStringDecoder(*font, encoding); });
}

// The context has no influence; the CMap is looked up by name alone.
KJBool KJCMapIsAvailable(KJFontContext*, const char* name) {
  return Exported([&] { return name && FindCMapObj(FindAtom(name)); });
}

KJStatus KJGetCharacterBoundaries(KJFontDict* font, const KJEncoding* encoding, const uint8_t* text,
                                  int32_t length, int32_t* offsets, int32_t* count,
                                  uint32_t flags) {
  return ExportedStatus([&] {
    if (!encoding) encoding = GetPredefinedEncoding(KJEncodingPlatform);
    // Without a font the script is unknown, and then only an encoding that uses a code page can be
    // cut.
    const int32_t script = font ? font->script : KJScriptAny;
    if (script == KJScriptAny && !encoding->UsesCodePage()) return Status::NoDecoder;
    if (!(flags & (KJBoundariesSimple | KJBoundariesFull))) return Status::Absent;
    if (!count) return Status::Refused;
    // Simple wins when a host sets both flags.
    const ClusterAnalysis analysis =
        flags & KJBoundariesSimple ? ClusterAnalysis::Simple : ClusterAnalysis::Full;
    const bool firstOnly = flags & KJBoundariesFirstOnly;
    const int32_t codePage = CodePageOfText(*encoding, script, analysis);
    // A usable font is needed only where its decoder has to cut the text. With a code page, `font`
    // may be null.
    if (codePage == codepage::kNone && !(font && font->IsUsable())) return Status::BadFont;
    const Boundaries found =
        codePage == codepage::kNone
            ? GetCodeBoundaries(*font, ArrayOf(text, length), *encoding, firstOnly,
                                ArrayOf(offsets, *count))
            : FindCharacterBoundaries(codePage, ArrayOf(text, length), analysis, firstOnly,
                                      ArrayOf(offsets, *count));
    *count = HostCount(found.count);
    // `count`, which came in as the room in `offsets`, has been replaced even if this is a
    // failure.
    return found.status;
  });
}

KJTranslator* KJNewTranslator(KJFontDict* font, const KJEncoding* target) {
  // The host owns the released translator and gives it back through KJDeleteTranslator.
  return Exported([&] { return font ? NewTranslator(*font, target).release() : nullptr; });
}

KJTranslator* KJNewCIDTranslator(const char* cmapName) {
  return Exported([&] { return NewCIDTranslator(FindCMapObj(FindAtom(cmapName))).release(); });
}

// Where Live answers null, the delete does nothing.
void KJDeleteTranslator(KJTranslator* translator) { delete Live(translator); }

// `encoding` describes the source; the target was chosen when the translator was made.
KJStatus KJTranslateEncoding(KJTranslator* translator, const uint8_t* source, int32_t* sourceLength,
                             const KJEncoding* encoding, uint8_t* output, int32_t* outputSize,
                             int32_t* written, uint32_t flags) {
  if (!translator) return KJStatusNoTranslator;
  return Convert(source, sourceLength, output, outputSize, written, [&](auto from, auto to) {
    return translator->Translate(from, encoding, to, flags);
  });
}

KJStatus KJTranslateGlyphID(KJTranslator* translator, uint32_t glyph, uint8_t* output,
                            int32_t* outputSize, uint32_t flags) {
  if (!translator) return KJStatusNoTranslator;
  if (!outputSize) return KJStatusRefused;
  return ExportedStatus([&] {
    // Translation to letters is switched on whatever flags the host passes.
    const CodeRun code = translator->TranslateGlyph(glyph, flags | kTranslateToLetters);
    ConversionOutput out(ArrayOf(output, *outputSize));
    out.Put(code.Bytes(), 0);
    // The notes have to precede Result, whose status is what the host gets.
    if (!code) out.NoteUntranslated();
    if (code.equivalent) out.NoteEquivalent();
    *outputSize = HostCount(code.Bytes().size());
    // The size stored above is that of the whole code, even if the output had no room: with a null
    // output, a code of two bytes still reports 2.
    return out.Result().status;
  });
}

KJUniTranslator* KJNewCMapUnicodeTranslator(KJFontContext* context, const char* cmapName) {
  // Unlike KJNewCIDTranslator, this looks the CMap up with the host's context.
  return Exported(
      [&] { return NewCMapUnicodeTranslator(FindCMapObj(FindAtom(cmapName), context)).release(); });
}

void KJDeleteUniTranslator(KJUniTranslator* translator) {
  // This kind of translator goes through its own deleter, not through a plain delete.
  if (Live(translator)) DeleteUniTranslator()(translator);
}

KJStatus KJTranslateUnicode(KJUniTranslator* translator, const uint8_t* source,
                            int32_t* sourceLength, uint8_t* output, int32_t* outputSize,
                            int32_t* written, uint32_t flags) {
  if (!translator) return KJStatusNoTranslator;
  // Convert treats the lengths here as it does for KJTranslateEncoding.
  return Convert(source, sourceLength, output, outputSize, written,
                 [&](auto from, auto to) { return translator->Translate(from, to, flags); });
}
