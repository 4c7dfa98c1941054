// A TrueType font as a Type 42 font, or as a CIDFont of type 2 whose CIDs are the glyph ids. The
// first download sends the tables; glyphs follow one by one (common/type42_header.ps).
//
// progress.sentGlyphs marks the glyphs that were asked for, extraGlyphs those whose data the
// printer has: components too, which get no entry in CharStrings until they are asked for
// themselves.

#include <algorithm>

#include "truetype_download.h"
#include "type42_sfnt.h"
#include "vertical_cmap.h"

namespace kerjet {
namespace {

// The longest string that PostScript allows.
constexpr size_t kMaxStringSize = 65535;
constexpr size_t kSizesPerLine = 13;

// `padded` adds the odd byte that the strings of an sfnts array end with.
void WriteDataString(OutputChannel& channel, std::span<const uint8_t> data, bool padded) {
  if (data.size() + padded > kMaxStringSize) throw platform::DamagedData();
  if (channel.AsciiOnly() || data.empty()) {
    ChannelWriteString(channel, "<");
    ChannelWriteHex(channel, data);
    ChannelWriteLine(channel, padded ? "00>" : ">");
  } else {
    // The count includes the odd byte, so 1000 bytes of data are announced as 1001 and followed by
    // the character 0.
    ChannelWriteString(channel, FormatText("%ld RD ", data.size() + padded));
    channel.Write(data, OutputKind::Binary);
    ChannelWriteLine(channel, padded ? "0" : "");
  }
}

// The first download writes the header, which sets name_ and sfntStrings_; each download then adds
// glyph data, addressed by those two and by storageBreaks_. A Type 42 font also gets CharStrings
// entries, while a CIDFont finds its glyphs by id.
class Type42Download final : public TrueTypeDownload {
 public:
  Type42Download(DownloadKind kind, const TrueTypeRecord& record)
      : TrueTypeDownload(record),
        isCID_(kind != DownloadKind::Type42),
        vertical_(kind == DownloadKind::CIDType42Vertical),
        glyphs_(tables_),
        storageBreaks_(ComputeGlyphStorageBreaks(glyphs_)) {
    if (vertical_) halfWidthGlyphs_ = CollectCIDs(tables_);
  }

  uint32_t EstimateVM(const DownloadFont& font, const GlyphList& glyphs) override {
    return EstimateType42VM(tables_, glyphs_, font, CountUnsent(font, glyphs));
  }

  void UndefineFont(DownloadFont& font) override {
    // Before the first download name_ is still empty and there is nothing to undefine. All four
    // suffixes are tried, whether or not this font has a second or a turned part.
    if (isCID_ && !IsFirstDownload()) {
      for (const char* suffix : {"CID", "CIDR", "CID32K", "CID32KR"})
        ChannelFormatLine(font.Channel(), "%s /CIDFont UDR", NameWith(suffix));
    }
    TrueTypeDownload::UndefineFont(font);
  }

 private:
  // Re-encoded copies add their glyphs to the font that they were made from.
  String NameWith(std::string_view suffix) const {
    // Shortens the font's name rather than the suffix, as the names of the parts would otherwise
    // become equal when the name is long.
    return PSName(FormatText(
        "%s%s", std::string_view(name_).substr(0, kMaxPSNameLength - suffix.size()), suffix));
  }
  bool HasSecondFont() const { return glyphs_.Count() > kCIDsPerFont; }

  uint32_t Send(DownloadFont& font, const GlyphList& glyphs) override {
    OutputChannel& channel = font.Channel();
    // Taken before any glyph is marked, since the estimate counts the glyphs that have no mark.
    const uint32_t vm = EstimateVM(font, glyphs);
    // Without the marks, NewGlyphs below returns all glyphs of the list, as such a client expects
    // nothing to be left in the printer.
    if (!font.Client().incremental) ClearGlyphs();
    const Vector<uint32_t> newGlyphs = glyphs_.NewGlyphs(glyphs.ids, progress.extraGlyphs);

    channel.NeedProcSet(ProcSet::Type42Header);
    if (isCID_) channel.NeedProcSet(ProcSet::WideCMaps);
    ChannelWriteLine(channel, "kj_T42Dict begin");
    if (IsFirstDownload()) DownloadType42Header(font);
    for (uint32_t glyph : newGlyphs) DownloadType42Glyph(channel, glyph);
    // The entries come after the data they lead to. WriteCharStrings sets the marks itself and
    // skips marked glyphs, so the loop below must not run before it; for a CIDFont that loop sets
    // them all.
    if (!isCID_) {
      WriteCharStrings(font, glyphs);
      UpdateEncoding(font, glyphs);
    }
    for (uint32_t id : glyphs.ids) {
      if (id < glyphs_.Count()) progress.sentGlyphs.Insert(id);
    }
    ChannelWriteLine(channel, "end");
    return vm;
  }

  void DownloadType42Header(DownloadFont& font) {
    OutputChannel& channel = font.Channel();
    // Kept for later downloads, and needed by NameWith below.
    name_ = font.Name();
    const HeadTable& head = glyphs_.Head();
    // In 256ths of an em: -512 in a font of 2048 units gives -64, a quarter of an em.
    const auto inEms = [&](int value) { return value * 256 / head.unitsPerEm; };
    ChannelFormatLine(channel, "%f %f %f %f", inEms(head.xMin), inEms(head.yMin), inEms(head.xMax),
                      inEms(head.yMax));
    ChannelFormatLine(channel, "%s %s", EncodingOf(font), NameWith(isCID_ ? "CID" : ""));
    if (isCID_) {
      ChannelFormatLine(channel, "(Quennel) (WideIdentity) 0 %d dup 1 sub IDStr %d",
                        std::min(glyphs_.Count(), kCIDsPerFont), vertical_);
    }
    ChannelWriteLine(channel, isCID_ ? "CIDT42Begin" : "Type42DictBegin");

    const Type42Sfnt sfnt(tables_, !isCID_);
    // The storage for glyphs follows these strings in the same array, so this is the index of its
    // first string.
    sfntStrings_ = sfnt.stringEnds.size();
    ChannelWriteString(channel, "[");
    size_t start = 0;
    // The ends are offsets into the data as a whole, each also the start of the next string.
    for (size_t end : sfnt.stringEnds) {
      WriteDataString(channel, std::span(sfnt.data).subspan(start, end - start), true);
      start = end;
    }
    WriteAllocGlyphStorage(channel);
    ChannelWriteLine(channel, "]def ");
    ChannelFormatLine(channel, "%ld %ld PrepFor2015", sfnt.locaEntry, sfnt.glyfEntry);
    if (isCID_) {
      WriteCompositeFont(channel);
    } else {
      ChannelFormatLine(channel, "/FontInfo 1 dict dup begin %s end def Type42DictEnd",
                        kCIDTextsEntry);
    }
  }

  void WriteAllocGlyphStorage(OutputChannel& channel) const {
    ChannelWriteString(channel, "[");
    for (size_t i = 1; i < storageBreaks_.size(); ++i) {
      // One byte more than the glyphs take, for the odd byte at the end of each string: breaks at
      // 0, 60000 and 90000 give 60001 and 30001.
      ChannelWriteString(channel, FormatText("%ld%s", storageBreaks_[i] - storageBreaks_[i - 1] + 1,
                                             i % kSizesPerLine == 0 ? kLineEnd : " "));
    }
    ChannelWriteLine(channel, "] AllocGlyphStorage");
  }

  void WriteCompositeFont(OutputChannel& channel) const {
    String cmap =
        FormatText("WideIdentity-%s%s", vertical_ ? "V" : "H", HasSecondFont() ? "2" : "");
    ChannelFormatLine(channel, "CIDT42End CMAP-%s", cmap);
    if (HasSecondFont()) {
      ChannelFormatLine(channel, "%d dup 1 sub IDStr %s %s T42CIDCP32K",
                        glyphs_.Count() - kCIDsPerFont, NameWith("CID32K"), NameWith("CID"));
    }
    String descendants;
    // A vertical font has each part twice, upright and turned. The CMap refers to the descendants
    // by their position, so the order is fixed: CID, CIDR, CID32K, CID32KR.
    const auto addDescendant = [&](const char* suffix, const char* rotatedSuffix) {
      descendants += NameWith(suffix) + ' ';
      if (!vertical_) return;
      ChannelFormatLine(channel, "%s %s T42CIDCPR", NameWith(rotatedSuffix), NameWith(suffix));
      descendants += NameWith(rotatedSuffix) + ' ';
    };
    addDescendant("CID", "CIDR");
    if (HasSecondFont()) addDescendant("CID32K", "CID32KR");
    if (vertical_) {
      // The vertical CMap builds on the common one and bears the font's name too, since its ranges
      // depend on this font's glyphs: WideIdentity-V becomes WideIdentity-VF for the font F.
      const String base = cmap;
      cmap += name_;
      WriteVerticalCMap(channel, halfWidthGlyphs_, base, cmap, glyphs_.Count());
    }
    ChannelFormatLine(channel, "%s %s [%s] composefont pop", PSName(name_), PSName(cmap),
                      descendants);
  }

  void DownloadType42Glyph(OutputChannel& channel, uint32_t glyph) const {
    const size_t offset = glyphs_.Offset(glyph);
    // Finds the last break at or before the offset. With breaks at 0, 60000 and 90000, offset
    // 60000 is byte 0 of the second string. The final break is left out of the search, so that an
    // empty glyph at the very end, offset 90000, falls into the second string and not behind it.
    const auto storage =
        std::upper_bound(storageBreaks_.begin(), storageBreaks_.end() - 1, offset) - 1;
    ChannelWriteString(channel,
                       FormatText("%ld %ld %ld ", sfntStrings_ + (storage - storageBreaks_.begin()),
                                  offset - *storage, glyph));
    WriteDataString(channel, glyphs_.Data(glyph).Bytes(), false);
    if (!isCID_) return ChannelFormatLine(channel, "%s AddT42Char ", NameWith(""));
    // The data goes to the first CIDFont whatever the id; only the metrics below go to the part
    // that the id belongs to.
    ChannelFormatLine(channel, "%s T0AddT42Char ", NameWith("CID"));
    if (std::ranges::binary_search(halfWidthGlyphs_, glyph)) {
      WriteType42Metrics2(channel, tables_, glyph,
                          NameWith(glyph < kCIDsPerFont ? "CID" : "CID32K"));
    }
  }

  // Gathers all entries before writing, so that a download without new glyphs touches neither
  // dictionary. A glyph listed twice gets one entry, such as "/A 36 def", under the key of its
  // first appearance.
  void WriteCharStrings(DownloadFont& font, const GlyphList& glyphs) {
    OutputChannel& channel = font.Channel();
    String entries;
    Vector<std::pair<String, std::string_view>> texts;  // by the glyphs' names
    for (size_t i = 0; i < glyphs.ids.size(); ++i) {
      const uint32_t id = glyphs.ids[i];
      // Skips ids beyond the font without an error, and glyphs that have their entry already.
      if (id >= glyphs_.Count() || !progress.sentGlyphs.Insert(id)) continue;
      const String name = PSName(GlyphKey(font, glyphs, i));
      entries += FormatText("%s %d def\r\n", name, id);
      const auto text = std::ranges::find(glyphs.texts, id, &CIDText::cid);
      if (text != glyphs.texts.end()) texts.emplace_back(name, text->characters);
    }
    if (entries.empty()) return;
    ChannelFormatLine(channel, "%s findfont /CharStrings get begin\r\n%send", NameWith(""),
                      entries);
    if (texts.empty()) return;
    ChannelFormatLine(channel, "%s findfont /FontInfo get /GlyphNames2Unicode get begin",
                      NameWith(""));
    for (const auto& [name, text] : texts) {
      ChannelWriteString(channel, name + " <");
      ChannelWriteHex(channel, BytesOf(text));
      ChannelWriteLine(channel, "> def");
    }
    ChannelWriteLine(channel, "end");
  }

  const bool isCID_;
  const bool vertical_;
  const GlyphTable glyphs_;
  // Ascending offsets into 'glyf' at which a new storage string begins, with the end of the last
  // one. Computed from glyphs_, which must be declared first.
  const Vector<size_t> storageBreaks_;
  // Sorted, as it is searched by bisection; empty unless the font is vertical.
  Vector<uint32_t> halfWidthGlyphs_;
  // The name at the first download. A copy under another name leaves it as it is.
  String name_;
  size_t sfntStrings_ = 0;
};

}  // namespace

std::unique_ptr<DownloadFontState> NewType42DownloadFont(DownloadKind kind,
                                                         const TrueTypeRecord& record) {
  return std::make_unique<Type42Download>(kind, record);
}

}  // namespace kerjet
