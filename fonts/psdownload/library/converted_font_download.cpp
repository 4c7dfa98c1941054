// For printers that take CFF: every call makes a complete font set of the glyphs asked for, and
// nothing is remembered between calls.

#include <algorithm>
#include <numeric>

#include "cff_builder.h"
#include "ps_font_kinds.h"

namespace kerjet {
namespace {

// One call goes from glyph list to finished CFF along the route that the kind selects: the builder
// alone, the converter and then the compiler, or the compiler with the builder behind it when the
// record asks for names or an instance.
class ConvertedFontState final : public DownloadFontState {
 public:
  explicit ConvertedFontState(const PSFontRecord& record) : record_(record) {}

  uint32_t DownloadGlyphs(DownloadFont& font, const GlyphList& glyphs) override {
    // The set is finished in memory before the Write below, so an exception from a conversion
    // leaves no partial font in the output.
    const Bytes cff = Converting([&] {
      switch (font.Kind()) {
        case DownloadKind::CffSubset:
          // The ids are those of the file, where two glyphs may have one name.
          return DownloadBuiltCFFGlyphs(font, record_.program, Narrowed(glyphs.ids),
                                        {.codes = glyphs.codes, .wholeFont = glyphs.wholeFont});
        case DownloadKind::CffRecompiled:
          return DownloadCFFThroughCompiler(font, glyphs);
        default:
          return DownloadCompiledGlyphs(font, glyphs);
      }
    });
    font.Channel().Write(cff, OutputKind::Binary);
    return 0;
  }

 private:
  // Stops ids that would wrap: 65535 passes, while 65536 would turn into glyph 0 and throws
  // BadArgument instead.
  static Vector<uint16_t> Narrowed(std::span<const uint32_t> ids) {
    if (std::ranges::any_of(ids, [](uint32_t id) { return id > UINT16_MAX; }))
      throw DownloadError(DownloadStatus::BadArgument);
    return {ids.begin(), ids.end()};
  }

  Bytes DownloadBuiltCFFGlyphs(const DownloadFont& font, platform::ByteView cff,
                               std::span<const uint16_t> ids, const GlyphList& glyphs) const {
    // Without ids the whole font is refused here. The call from DownloadCompiledGlyphs leaves
    // wholeFont unset and so passes.
    if (ids.empty() && glyphs.wholeFont) throw DownloadError(DownloadStatus::WholeFontRefused);
    CffSubsetRequest request = {cff, font.Name(), ids, record_.cidSubsetByNames};
    if (record_.cidSubsetByNames) request.glyphNames = glyphs.names;
    if (record_.designVector) request.designVector = *record_.designVector;
    request.glyphsAreCIDs = record_.idsAreCIDs;
    request.codes = glyphs.codes;
    request.unitsPerEm = record_.unitsPerEm;
    return CFFBuilderSubset(request);
  }

  Bytes DownloadCFFThroughCompiler(const DownloadFont& font, GlyphList glyphs) const {
    CffConvOptions options = ConverterOptions(record_, font.Name(), font.EncodingText());
    options.lenIV = 0;
    options.completeCIDFont = true;
    CffConverter converter(record_.program, std::move(options));
    const Vector<uint32_t> indexes = GlyphIndexes(converter, glyphs, record_);
    // The parameter is a copy, so the caller's list keeps its ids. The indexes are a local that
    // outlives the converter's use of them.
    glyphs.ids = indexes;
    DownloadProgress fromScratch;
    return FontCompilerCompileFont(
               platform::ByteView(converter.CffConvDownloadGlyphs(glyphs, fromScratch)))
        .cff;
  }

  // The glyphs that the compiler shall take; nothing for all of them. In a name-keyed font they are
  // selected by their codes; without codes from the caller, the glyphs are numbered.
  std::optional<FontSubsetRequest> Selection(const DownloadFont& font,
                                             const GlyphList& glyphs) const {
    // With cidSubsetByNames the compiler takes the whole font, because the builder does the
    // selecting afterwards.
    if (glyphs.wholeFont || record_.cidSubsetByNames) return std::nullopt;
    FontSubsetRequest request = {.fontName = font.Name()};
    if (font.Kind() == DownloadKind::CompiledCID) {
      request.codes = Narrowed(glyphs.ids);
      return request;
    }
    const size_t count = glyphs.ids.size();
    // Codes must be absent or match the glyphs one to one. Where the encoding can't express the
    // selection, the whole font is compiled instead of failing.
    if (count >= request.encoding.size() || (!glyphs.codes.empty() && glyphs.codes.size() != count))
      return std::nullopt;
    for (size_t i = 0; i < count; ++i) {
      // Names Aacute and C with codes 32 and 33 fill encoding[32] and encoding[33]; without codes
      // they get 0 and 1. If a code occurs twice, the later name replaces the earlier.
      const size_t code = glyphs.codes.empty() ? i : glyphs.codes[i];
      if (code >= request.encoding.size()) return std::nullopt;
      request.codes.push_back(static_cast<uint16_t>(code));
      request.encoding[code] = glyphs.Name(i);
    }
    return request;
  }

  Bytes DownloadCompiledGlyphs(const DownloadFont& font, const GlyphList& glyphs) const {
    const std::optional<FontSubsetRequest> selection = Selection(font, glyphs);
    CompiledFontSet compiled =
        FontCompilerCompileFont(record_.program, selection ? &*selection : nullptr);
    if (!record_.cidSubsetByNames && !record_.designVector) return std::move(compiled.cff);

    // For an instance the compiler has already made the selection, so the builder takes the
    // compiled glyphs 0 to glyphCount - 1 as they are.
    Vector<uint16_t> ids(compiled.glyphCount);
    std::iota(ids.begin(), ids.end(), 0);
    if (record_.cidSubsetByNames && !glyphs.wholeFont) {
      ids = Narrowed(glyphs.ids);
      // Ids 3 and 2 become 3, 2 and notdefGlyph, and the names C and B are then padded with
      // .notdef to the same length.
      if (ids.size() < compiled.glyphCount)
        ids.push_back(static_cast<uint16_t>(record_.notdefGlyph));
    }
    // The builder gets a name for each id.
    Vector<const char*> names(glyphs.names.begin(), glyphs.names.end());
    if (!names.empty()) names.resize(ids.size(), ".notdef");
    return DownloadBuiltCFFGlyphs(font, platform::ByteView(compiled.cff), ids, {.names = names});
  }

  // A copy, since the caller's record may end before the download font. The bytes behind `program`
  // are still the caller's.
  const PSFontRecord record_;
};

}  // namespace

std::unique_ptr<DownloadFontState> NewConvertedDownloadFont(const PSFontRecord& record) {
  return std::make_unique<ConvertedFontState>(record);
}

}  // namespace kerjet
