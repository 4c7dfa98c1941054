// The exports that write fonts and procedure sets to a host's stream.

#include "download_plan.h"
#include "export_guard.h"
#include "faux_font_download.h"
#include "kerjet.h"
#include "procedure_sets.h"
#include "ps_font_stream.h"

using namespace kerjet;

namespace {

// As a count it stands for the whole font, so it is the one negative count that
// KJPSFontStreamDownloadIncr accepts.
constexpr int32_t kAllGlyphs = -1;

// Builds the stream for both exports below. Bad arguments throw, so it must be called inside the
// guarded body. The sender says who supplies the procedure sets, the stream itself or the caller.
std::unique_ptr<KJPSFontStream> NewHostStream(KJFontDict* font, const KJPSDownloadOptions* options,
                                              const KJPSDeviceSettings* device, KJStream* output,
                                              ProcSetSender sender) {
  if (!font || !font->IsUsable() || !options || !device || !output)
    throw StatusError(Status::Refused);
  const ControllerRef controller = NewStreamDeviceController(output, output, *device);
  return std::make_unique<KJPSFontStream>(*font, ChooseDownloadKind(*font, controller, *options),
                                          controller, *options, sender);
}

// The multiple-master font from which the printer can blend a faux font. Null for any other font,
// and where the settings ask for a bare file. A font with synthetic bold goes as outlines, since
// the printer wouldn't thicken it.
KJFontDict* ShadowToBlendInPrinter(KJFontDict* font, const KJPSDeviceSettings* device) {
  // A null font or device isn't an error here: the result is null, and NewHostStream then refuses
  // the same arguments.
  if (!font || !device || device->psFontDownload == KJPSDownloadCompiled ||
      font->Has(kFontSyntheticBold)) {
    return nullptr;
  }
  return BlendedShadowOf(*font);
}

}  // namespace

KJBool KJStreamPSProcSet(const char* name, int16_t, int32_t* size, KJStream* output) {
  // Cleared first, so that an unknown name or an exception leaves 0 and not an old number.
  if (size) *size = 0;
  return Exported([&] {
    const std::optional<ProcSet> set = ProcSetByName(name ? name : "");
    if (!set) return false;
    const String text = ProcedureSetText(*set);
    // A host may accept only a part. Of 500 bytes with 300 written, the size is 300 and the result
    // false.
    const size_t written = WriteToStream(output, BytesOf(text));
    if (size) *size = static_cast<int32_t>(written);
    return written == text.size();
  });
}

KJBool KJStreamPSFont(KJFontDict* font, const KJPSDownloadOptions* options,
                      const KJPSDeviceSettings* device, KJStream* output) {
  return Exported([&] {
    KJFontDict* shadow = ShadowToBlendInPrinter(font, device);
    // For a faux font with a shadow, the shadow is what gets downloaded.
    const auto stream =
        NewHostStream(shadow ? shadow : font, options, device, output, ProcSetSender::Stream);
    // The faux font is written after its shadow, to the same output, and only if the shadow's
    // download succeeded. For an ordinary font the download alone decides.
    return stream->DownloadWithCodes(shadow ? *shadow : *font) &&
           (!shadow || WriteFauxFontPS(*font, stream->Output(), false));
  });
}

KJPSFontStream* KJNewPSFontStream(KJFontDict* font, const KJPSDownloadOptions* options,
                                  const KJPSDeviceSettings* device, KJStream* output,
                                  int32_t* kind) {
  return Exported([&] {
    // The unique pointer owns the stream until the last step, so an exception before that frees
    // it. Afterwards the caller owns it and ends it with KJDeletePSFontStream.
    auto stream = NewHostStream(font, options, device, output, ProcSetSender::Caller);
    if (kind) *kind = static_cast<int32_t>(stream->Kind());
    return stream.release();
  });
}

KJBool KJPSFontStreamDownloadIncr(KJPSFontStream* stream, int32_t count, const uint32_t* glyphs,
                                  const char* const* names, const uint16_t* codes, uint32_t* vm) {
  if (vm) *vm = 0;
  // A count of -1 needs no glyphs, 0 allows a null array, and -2 is refused. This keeps the later
  // conversion to size_t from seeing a negative number.
  if (!stream || count < kAllGlyphs || (count > 0 && !glyphs)) return false;
  return Exported([&] {
    if (count == kAllGlyphs) return stream->Download(GlyphList::WholeFont(), vm);
    const size_t n = count;
    // Names and codes are optional. A null array becomes an empty span, while a given one must
    // have as many entries as the glyphs.
    return stream->Download({{glyphs, n}, {names, names ? n : 0}, {codes, codes ? n : 0}}, vm);
  });
}

KJBool KJClearIncrGlyphList(KJPSFontStream* stream) {
  // False means either that the stream isn't live or that clearing the list failed.
  return Live(stream) && stream->ClearGlyphList();
}

void KJDeletePSFontStream(KJPSFontStream* stream) { delete Live(stream); }
