// The exports that make fonts from streams and from other fonts, and write fonts and CMaps to
// streams.
#include "cmap_obj.h"
#include "export_guard.h"
#include "font_file_copy.h"
#include "kerjet.h"
#include "postscript_text.h"
#include "print_device_controller.h"
#include "rearranged_font.h"
#include "stream_fonts.h"
#include "temp_font_file.h"

using namespace kerjet;

namespace {

// A missing output is refused before size is touched, so the zero the exports put there stays.
// After a short write, size tells how many bytes did go out and the status is Failed.
Status Send(std::span<const uint8_t> bytes, size_t* size, KJStream* output) {
  if (!output) return Status::Refused;
  const size_t written = WriteToStream(output, bytes);
  if (size) *size = written;
  return written == bytes.size() ? Status::Ok : Status::Failed;
}

}  // namespace

KJFontDict* KJNewFont(KJFontContext* context, KJStream* stream, int32_t index) {
  return Exported([&]() -> KJFontDict* {
    if (!context) return nullptr;
    // An index counts only together with a stream. Without one the caller gets a bare dictionary
    // in the context.
    if (stream) return NewStreamFont(*context, *stream, index);
    auto* dictionary = new KJFontDict(context, nullptr);
    dictionary->Unlock();
    return dictionary;
  });
}

KJTempFontsHandle* KJNewTempFontsHandle(void) {
  return Exported([] { return new KJTempFontsHandle(TempFolderAtom(/*useTemp=*/false)); });
}

KJFontDict* KJNewTempFont(KJFontContext* context, KJStream* stream, int32_t index,
                          KJTempFontsHandle* handle) {
  if (!context || !stream || !handle) return nullptr;
  return Exported([&] { return handle->NewFont(*context, *stream, index); });
}

// Deleting null does nothing, so a handle for which Live answers null is left alone.
void KJDeleteTempFontsHandle(KJTempFontsHandle* handle) { delete Live(handle); }

KJFontDict* KJComposeFont(KJFontContext* context, const char* name, const char* const* components,
                          const KJMatrix2x3* const* matrices, const KJEncoding* const* encodings,
                          int32_t count) {
  // The cast turns a negative count into a huge one, so a single comparison refuses both ends of
  // the range. A count of 0 is allowed, and only then may components be null.
  if (!context || !name || size_t(count) > kMaxComponentFonts || (count && !components))
    return nullptr;
  return Exported([&]() -> KJFontDict* {
    Vector<CompositePart> parts(count);
    for (int32_t i = 0; i < count; ++i) {
      // One null name gives up the whole font, and the parts gathered so far go with the vector.
      // The matrices are optional as an array and one by one; a part without one keeps the matrix
      // it was made with.
      if (!components[i]) return nullptr;
      parts[i].name = InternString(components[i]);
      if (matrices && matrices[i]) parts[i].matrix = *matrices[i];
      if (encodings) parts[i].encoding = KeepEncoding(encodings[i]);
    }
    return NewComposedFont(*context, InternString(name), std::move(parts));
  });
}

KJStatus KJStreamFont(KJFontDict* font, size_t* size, KJStream* output, int32_t, int32_t) {
  if (size) *size = 0;
  return ExportedStatus([&] {
    // The reference holds the file's bytes while Send writes them.
    const Ref<FontData> file =
        font && font->IsUsable() ? StandaloneFontFile(font->fontRecord) : nullptr;
    return file ? Send(file->Bytes(), size, output) : Status::BadFont;
  });
}

KJStatus KJStreamCMap(const char* name, size_t* size, KJStream* output) {
  if (size) *size = 0;
  return ExportedStatus([&] {
    const CMapObj* cmap = FindCMapObj(FindAtom(name));
    // An unknown name and a CMap without a file are both Absent, while a file that can't be opened
    // is BadFont.
    if (!cmap || !cmap->FileRecord()) return Status::Absent;
    const Ref<FontData> file = OpenFontData(*cmap->FileRecord());
    return file ? Send(file->Bytes(), size, output) : Status::BadFont;
  });
}

KJStatus KJStreamRearrangement(KJFontDict* font, size_t* size, KJStream* output) {
  if (size) *size = 0;
  return ExportedStatus([&] {
    if (!font || !font->IsUsable()) return Status::BadFont;
    // A temporary lives to the end of the full expression, so the text outlasts the write.
    return Send(BytesOf(RearrangementText(*font)), size, output);
  });
}
