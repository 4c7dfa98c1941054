// A font of which some glyphs have outlines and others only bitmaps: a CIDFont and a bitmap font,
// joined as NAME-Identity-H by common/mixed_font.ps.

#include <algorithm>

#include "truetype_download.h"

namespace kerjet {
namespace {

constexpr uint32_t kJoinVM = 4000;

// Turns the status that an inner DownloadFont returns into the exception that this class reports
// errors with.
void Check(DownloadStatus status) {
  if (status != DownloadStatus::Success) throw DownloadError(status);
}

// Each part is a complete DownloadFont that keeps its own record of sent glyphs. This class only
// divides the glyphs between them and writes the joined font once.
class MixedDownload final : public TrueTypeDownload {
 public:
  MixedDownload(DownloadClient& client, std::string_view name, const TrueTypeRecord& record)
      : TrueTypeDownload(record),
        bitmaps_(client, {DownloadKind::Bitmaps, &record, FormatText("%s+T3", name)},
                 NewType3DownloadFont(record)),
        outlines_(client, {DownloadKind::TrueTypeAsCID, &record, FormatText("%s+CID", name)},
                  NewTTCIDDownloadFont(record)) {}

  uint32_t EstimateVM(const DownloadFont&, const GlyphList& glyphs) override {
    const Parts parts = Split(glyphs);
    uint32_t outlinesVM, bitmapsVM;
    Check(outlines_.EstimateDownloadVM({.ids = parts.outlines, .wholeFont = glyphs.wholeFont},
                                       outlinesVM));
    Check(bitmaps_.EstimateDownloadVM({.ids = parts.bitmaps}, bitmapsVM));
    return outlinesVM + bitmapsVM + kJoinVM;
  }

  void ClearGlyphs() override {
    Check(outlines_.ClearDownloadedGlyphs());
    Check(bitmaps_.ClearDownloadedGlyphs());
  }

  // The joined font refers to both parts, so it goes first.
  void UndefineFont(DownloadFont& font) override {
    if (IsFirstDownload()) return;
    ChannelFormatLine(font.Channel(), "%s UDF", PSName(font.Name() + "-Identity-H"));
    Check(bitmaps_.UndefineFont());
    Check(outlines_.UndefineFont());
  }

  // Send passes ids and names to the parts but no codes, and the joined font is addressed by id.
  bool CanCopyWithEncoding() const override { return false; }

 private:
  struct Parts {
    Vector<uint32_t> outlines, bitmaps;
  };

  // Keeps the list's order within each part. A space has an empty outline and so goes to the
  // bitmaps, as does a glyph whose outline can't be scaled.
  Parts Split(const GlyphList& glyphs) const {
    CheckGlyphIds(glyphs);
    Parts parts;
    for (uint32_t id : glyphs.ids) {
      GlyphOutline outline;
      Fixed advance;
      const bool drawn = record_.source->GetGlyphOutline(id, outline, advance) && !outline.empty();
      (drawn ? parts.outlines : parts.bitmaps).push_back(id);
    }
    return parts;
  }

  uint32_t Send(DownloadFont& font, const GlyphList& glyphs) override {
    const Parts parts = Split(glyphs);
    // The joined font looks for a bitmap under the name "g" and the id.
    Vector<String> names;
    for (uint32_t id : parts.bitmaps) names.push_back(FormatText("g%ld", id));
    Vector<const char*> nameTexts(names.size());
    // The pointers are taken only when `names` is complete, since growing it could move the
    // strings. It must also stay alive until the bitmaps are sent.
    std::ranges::transform(names, nameTexts.begin(), &String::c_str);

    uint32_t outlinesVM, bitmapsVM;
    // Both parts are sent before the join below, which looks them up by name. The sizes are read
    // only after Check has let a success through.
    Check(outlines_.DownloadFontGlyphs({.ids = parts.outlines}, &outlinesVM));
    Check(bitmaps_.DownloadFontGlyphs({.ids = parts.bitmaps, .names = nameTexts}, &bitmapsVM));
    // Later calls add glyphs to the parts alone, so kJoinVM counts once.
    if (!IsFirstDownload()) return outlinesVM + bitmapsVM;
    font.Channel().NeedProcSet(ProcSet::Mix);
    // For a font F the operands are F-Identity-H, F+T3 and F+CID-Identity-H. Only the last changes
    // to Identity-V for vertical text; UndefineFont relies on the first staying the same.
    ChannelFormatLine(
        font.Channel(), "Quennel_Kerjet_Utility begin\r\n%s %s %s ?use\r\nend",
        PSName(font.Name() + "-Identity-H"), PSName(bitmaps_.Name()),
        PSName(outlines_.Name() + (record_.vertical ? "-Identity-V" : "-Identity-H")));
    return outlinesVM + bitmapsVM + kJoinVM;
  }

  DownloadFont bitmaps_;
  DownloadFont outlines_;
};

}  // namespace

std::unique_ptr<DownloadFontState> NewMixedDownloadFont(DownloadClient& client,
                                                        const FontRequest& request,
                                                        const TrueTypeRecord& record) {
  return std::make_unique<MixedDownload>(client, request.fontName, record);
}

}  // namespace kerjet
