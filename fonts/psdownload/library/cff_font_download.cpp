// CFF fonts and CID-keyed Type 1 fonts, written by the CFF converter. Each download is converted
// before anything is sent, so a bad glyph leaves no half font in the printer.

#include "cid_font_program.h"
#include "ps_font_kinds.h"

namespace kerjet {
namespace {

// Downloads CFF and CID-keyed fonts by converting the glyphs asked for to PostScript text and
// sending it to the printer. The two functions at the end choose the options for the printer and
// build a CffFontState, which keeps the converter across downloads. DownloadGlyphs maps the
// request to glyph indexes, converts, and then sends the result as a Type 1 or a CID font. The
// progress decides what goes out: the surroundings of a font are sent with its first part, and
// later parts may be just the new glyphs.
constexpr uint32_t kVMPerGlyph = 500;
constexpr uint32_t kVMPerFont = 10000;
// Interpreters up to this version have no flex of their own.
constexpr int32_t kLastOldVersion = 51;

// Gives the converter access to a CID-keyed Type 1 font.
class CIDType1Supplier final : public CIDFontSupplier, public Allocated {
 public:
  explicit CIDType1Supplier(platform::ByteView program) : program_(program) {}

  platform::ByteView TopDict() const override { return platform::ByteView(program_.TopDict()); }
  Vector<FontDict> FontDicts() const override {
    Vector<FontDict> dicts;
    for (const CIDFontProgram::FontDict& dict : program_.FontDicts()) {
      // The entries are views and a pointer, not copies, so the program's dictionaries must stay
      // in place while the converter uses them.
      dicts.push_back(
          {platform::ByteView(dict.fontDict), platform::ByteView(dict.privateDict), &dict.subrs});
    }
    return dicts;
  }
  std::string_view StringForSID(uint32_t sid) const override { return program_.StringForSID(sid); }
  size_t CIDCount() const override { return program_.CIDCount(); }
  std::optional<uint8_t> GetCharString(size_t cid, Bytes& charstring) const override {
    return program_.GetCharString(cid, charstring);
  }

 private:
  CIDFontProgram program_;
};

bool IsWide(DownloadKind kind) {
  return kind == DownloadKind::CffWideCIDHorizontal || kind == DownloadKind::CffWideCIDVertical;
}

// Under a wide CMap, the composite font takes the font's name.
String WideCIDFontName(std::string_view name) { return FormatText("%s%s", name, "R"); }

class CffFontState final : public DownloadFontState {
 public:
  CffFontState(const PSFontRecord& record, CffConvOptions options)
      : record_(record), converter_(record.program, std::move(options)) {}
  CffFontState(const PSFontRecord& record, CffConvOptions options,
               std::unique_ptr<CIDType1Supplier> supplier)
      : record_(record),
        supplier_(std::move(supplier)),
        converter_(*supplier_, std::move(options)) {}

  bool IsCIDKeyed() const { return converter_.IsCIDKeyed(); }

  uint32_t DownloadGlyphs(DownloadFont& font, const GlyphList& asked) override {
    // Has to be read before the phase changes below, or the first download would look like a later
    // one.
    const bool first = !IsFontSent();
    const Vector<uint32_t> indexes = GlyphIndexes(converter_, asked, record_);
    GlyphList glyphs = asked;
    glyphs.ids = indexes;
    uint32_t vm = 0;
    const String text =
        Converting([&] { return converter_.CffConvDownloadGlyphs(glyphs, progress, &vm); });
    progress.phase = DownloadPhase::FontSent;
    if (IsCIDKeyed()) {
      SendCIDFont(font, text, first);
    } else {
      SendType1Font(font, text, first, glyphs);
    }
    return vm;
  }

  uint32_t EstimateVM(const DownloadFont&, const GlyphList& asked) override {
    const Vector<uint32_t> indexes = GlyphIndexes(converter_, asked, record_);
    const size_t count = Converting([&] {
      return converter_.CffConvCountNewGlyphs(
          {.ids = indexes, .names = asked.names, .wholeFont = asked.wholeFont}, progress);
    });
    // For 20 new glyphs of a font not sent yet this gives 20 * 500 + 10000 = 20000; once the font
    // is sent, the same glyphs count 10000.
    return static_cast<uint32_t>(count) * kVMPerGlyph + (IsFontSent() ? 0 : kVMPerFont);
  }

  void UndefineFont(DownloadFont& font) override {
    if (!IsFontSent()) return;
    // A wide font put two resources in the printer, so the CIDFont has to go as well as the
    // composite font made from it.
    if (IsWide(font.Kind()))
      ChannelFormatLine(font.Channel(), "%s /CIDFont UDR", PSName(WideCIDFontName(font.Name())));
    ChannelFormatLine(font.Channel(), "%s UDF", PSName(font.Name()));
  }

  bool CanCopyWithEncoding() const override { return true; }

 private:
  bool IsFontSent() const { return progress.phase != DownloadPhase::NothingSent; }

  void SendType1Font(DownloadFont& font, std::string_view text, bool first,
                     const GlyphList& glyphs) {
    OutputChannel& channel = font.Channel();
    const int32_t version = font.Client().setup.interpreterVersion;
    // Needed only with the first part. An unknown version doesn't count as old, so it gets the
    // procedures only if the record asks for OtherSubrs.
    const bool needsProcSet =
        first && (record_.otherSubrs ||
                  (version != DownloadOutputSetup::kUnknown && version <= kLastOldVersion));
    if (needsProcSet) {
      channel.NeedProcSet(ProcSet::Cff);
      ChannelWriteLine(channel, "kj_CffDict begin");
    }
    channel.Write(BytesOf(text), OutputKind::Binary);
    // Entries are added only if the font was written with an encoding of .notdef, no encoding text
    // came with it, and the codes are known.
    if (record_.notdefEncoding && font.EncodingText().empty() && !glyphs.codes.empty())
      DownloadCFFEncoding(font, glyphs);
    // Closes the dictionary opened above; both depend on the same flag, so the printer's
    // dictionary stack stays balanced.
    if (needsProcSet) ChannelWriteLine(channel, "end");
  }

  void DownloadCFFEncoding(DownloadFont& font, const GlyphList& glyphs) {
    font.DownloadEncodingEntries(glyphs, [&](size_t i) {
      return Converting([&] { return converter_.GlyphName(glyphs.ids[i], glyphs.Name(i)); });
    });
  }

  void SendCIDFont(DownloadFont& font, std::string_view text, bool first) {
    OutputChannel& channel = font.Channel();
    // A later part is only the converter's text, while a complete font needs the composite font
    // around it again.
    const bool whole = first || converter_.WritesCompleteFonts();
    if (whole && IsWide(font.Kind())) channel.NeedProcSet(ProcSet::WideCMaps);
    if (whole) BeginCompositeFont(channel);
    channel.Write(BytesOf(text), OutputKind::Binary);
    if (!whole) return;
    if (!IsWide(font.Kind())) return EndCompositeFont(channel, font.Name(), record_.vertical);
    const char* cmap =
        font.Kind() == DownloadKind::CffWideCIDVertical ? "WideIdentity-V" : "WideIdentity-H";
    // Closes by hand what BeginCompositeFont opened, instead of calling EndCompositeFont, because
    // the wide CMap must be sent before the font is composed. A font F is then made from that CMap
    // and the CIDFont FR.
    ChannelWriteLine(channel, " kj_restoreCIDInit end end");
    ChannelFormatLine(channel, "CMAP-%s", cmap);
    ChannelWriteString(channel, FormatText("%s /%s [%s] composefont pop ", PSName(font.Name()),
                                           cmap, PSName(WideCIDFontName(font.Name()))));
  }

  const PSFontRecord record_;
  // Must be declared before converter_, which is built from *supplier_: members are initialized in
  // this order and destroyed in reverse, so the supplier outlives the converter.
  const std::unique_ptr<CIDType1Supplier> supplier_;
  CffConverter converter_;
};

// Level 1 interpreters know only the standard lenIV; an unknown level counts as 1.
CffConvOptions PrinterOptions(const DownloadClient& client, const FontRequest& request,
                              const PSFontRecord& record, int shortestLenIV) {
  CffConvOptions options = ConverterOptions(record, request.fontName, request.encodingText);
  // The converter writes the CIDFont, so it gets the changed name and leaves the plain one free
  // for the composite font.
  if (IsWide(request.kind)) options.fontName = WideCIDFontName(request.fontName);
  if (client.setup.languageLevel > 1) options.lenIV = shortestLenIV;
  // A printer setup limited to ASCII turns on both hex and eexec; otherwise the record decides
  // about each through its own flag.
  options.hex = client.setup.asciiOnly || record.dataEexec;
  options.eexec = client.setup.asciiOnly || record.eexec;
  options.notdefEncoding = record.notdefEncoding;
  options.sharedOtherSubrs = record.otherSubrs && client.setup.interpreterVersion < kLastOldVersion;
  options.hideCIDData = record.dataEexec;
  options.vertical = record.vertical;
  return options;
}

}  // namespace

// Holds what follows from the font alone; PrinterOptions adds what depends on the printer and the
// kind of download.
CffConvOptions ConverterOptions(const PSFontRecord& record, std::string_view fontName,
                                std::string_view encodingText) {
  return {.unitsPerEm = record.unitsPerEm,
          .advances = record.advances,
          .uniqueIDMode = record.uniqueIDMode,
          .uniqueID = record.uniqueID,
          .perGlyph = record.perGlyph,
          .fsType = record.fsType,
          .fontName = String(fontName),
          .encodingText = String(encodingText),
          .blendDesignPositions = record.designPositions,
          .blendDesignMap = record.designMap};
}

Vector<uint32_t> GlyphIndexes(const CffConverter& converter, const GlyphList& glyphs,
                              const PSFontRecord& record) {
  // The result keeps the length and order of the ids, so names and codes at the same position
  // still belong together.
  Vector<uint32_t> indexes(glyphs.ids.begin(), glyphs.ids.end());
  for (size_t i = 0; i < indexes.size(); ++i) {
    // A CID the font doesn't have becomes glyph 0. A name that is found then overrides the index,
    // and one that isn't leaves it as it was.
    if (converter.IsCIDKeyed() && record.idsAreCIDs)
      indexes[i] = converter.GlyphByCID(indexes[i]).value_or(0);
    if (record.findsByName && !glyphs.Name(i).empty())
      indexes[i] = converter.GlyphByName(glyphs.Name(i)).value_or(indexes[i]);
  }
  return indexes;
}

std::unique_ptr<DownloadFontState> NewCFFDownloadFont(const DownloadClient& client,
                                                      const FontRequest& request,
                                                      const PSFontRecord& record) {
  auto state = std::make_unique<CffFontState>(record, PrinterOptions(client, request, record, 0));
  // Whether the font is CID-keyed is known only once the converter exists, so the state is built
  // first and given up if it doesn't suit the kind. The caller must expect null.
  if (request.kind != DownloadKind::CffAsType1 && !state->IsCIDKeyed()) return nullptr;
  return state;
}

// The supplier reads the same program as the record. Charstrings are left unencrypted where the
// language level allows it, and otherwise keep the default lenIV.
std::unique_ptr<DownloadFontState> NewCIDDownloadFont(const DownloadClient& client,
                                                      const FontRequest& request,
                                                      const PSFontRecord& record) {
  return std::make_unique<CffFontState>(
      record, PrinterOptions(client, request, record, CffConvOptions::kUnencrypted),
      std::make_unique<CIDType1Supplier>(record.program));
}

}  // namespace kerjet
