// A font of bitmaps, one image mask for each glyph, in a glyph space with y down. The printer
// always gets a Type 3 font NAME. One that knows Type 32 fonts also gets +NAME-Identity-H, which
// shows the same glyphs by two-byte ids (common/bitmap_header.ps).

#include "charstring_code.h"
#include "truetype_download.h"

namespace kerjet {
namespace {

constexpr uint32_t kFontVM = 15000;
constexpr size_t kMaxStringSize = 65535;
constexpr int32_t kEm = TrueTypeRecord::kBitmapUnits;
constexpr uint32_t kGlyphVM = kEm * kEm / 8;  // in an estimate: an image that fills the em

// The image goes out as an array of one string, in the densest form that the channel and the
// language level take: binary, ASCII85 above level 1, or hex, because level 1 can't read ASCII85.
void WriteBitmapData(const DownloadClient& client, OutputChannel& channel, const Bytes& data) {
  if (!channel.AsciiOnly()) {
    ChannelWriteString(channel, "[(");
    ChannelWritePSString(channel, data);
    ChannelWriteLine(channel, ")\r\n ]");
  } else if (client.setup.languageLevel > 1) {
    ChannelWriteString(channel, "[<~");
    ChannelWriteASCII85(channel, data);
    ChannelWriteLine(channel, "~>\r\n ]");
  } else {
    ChannelWriteString(channel, "[<");
    ChannelWriteHex(channel, data);
    ChannelWriteLine(channel, ">\r\n ]");
  }
}

class BitmapDownload final : public TrueTypeDownload {
 public:
  using TrueTypeDownload::TrueTypeDownload;

  // Ten unsent glyphs in a first download count as 10 * 1250 + 15000 = 27500 before the margin.
  // Send adds up the real image sizes instead.
  uint32_t EstimateVM(const DownloadFont& font, const GlyphList& glyphs) override {
    return WithMargin(CountUnsent(font, glyphs) * kGlyphVM + (IsFirstDownload() ? kFontVM : 0));
  }

  // Before the first download name_ is still empty and there is nothing to remove. The flag is
  // written twice because each ifelse consumes one.
  void UndefineFont(DownloadFont& font) override {
    if (IsFirstDownload()) return;
    ChannelFormatLine(font.Channel(),
                      "kj_T3HdrDict begin Is2016andT32? %s Is2016andT32? %s UDF3 end", ShownName(),
                      StoreName());
  }

 private:
  // PostScript that takes Is2016andT32? from the stack and picks a name by it.
  String ShownName() const {
    return FormatText("{%s} {%s} ifelse", PSName(FormatText("+%s-Identity-H", name_)),
                      PSName(name_));
  }
  // Goes with ShownName: for a font F, a true flag gives +F-Identity-H there and F here, a false
  // one F there and __F here.
  String StoreName() const {
    return FormatText("{%s} {%s} ifelse", PSName(name_), PSName("__" + name_));
  }

  uint32_t Send(DownloadFont& font, const GlyphList& glyphs) override {
    CheckGlyphIds(glyphs);
    OutputChannel& channel = font.Channel();
    channel.NeedProcSet(ProcSet::Type3Header);
    // The header leaves its operands on the PostScript stack for KjNewFont, so it has to be
    // written before that.
    if (IsFirstDownload()) WriteHeader(font);
    ChannelWriteLine(channel, "kj_T3HdrDict begin");
    size_t vm = 0;
    if (IsFirstDownload()) {
      // The dictionaries of level 1 don't grow.
      if (font.Client().setup.languageLevel < 2)
        ChannelFormatLine(channel, "/kj_GlyphRoom %d def", glyphCount_ + 1);
      ChannelWriteLine(channel, "KjNewFont");
      vm = kFontVM;
    }
    // A list without new glyphs writes no empty T32RsrcBegin and T32RsrcEnd pair, but its encoding
    // is still updated below.
    if (CountUnsent(font, glyphs) != 0) {
      ChannelWriteLine(channel, "T32RsrcBegin");
      for (size_t i = 0; i < glyphs.ids.size(); ++i) {
        if (MustSend(font, glyphs.ids[i])) vm += WriteGlyph(font, glyphs, i);
      }
      ChannelWriteLine(channel, "T32RsrcEnd");
    }
    UpdateEncoding(font, glyphs);
    ChannelWriteLine(channel, "end");
    return WithMargin(vm);
  }

  void WriteHeader(DownloadFont& font) {
    name_ = font.Name();
    constexpr double kScale = double{kEm} / TrueTypeRecord::kOutlineUnits;
    const auto scaled = [&](double value) { return FormatReal(value * kScale); };
    const auto& [left, bottom, right, top] = record_.fontBBox;
    // kj_T3HdrDict isn't open yet here, so the flag is fetched by key. WriteGlyph runs after the
    // "begin" and can use the bare name.
    ChannelFormatLine(font.Channel(), "kj_T3HdrDict /Is2016andT32? get %s", ShownName());
    ChannelFormatLine(font.Channel(), "[%d 0 0 0 0 0 ] \r\n%s", kEm, EncodingOf(font));
    // The scale is 100 / 1000 = 0.1 and y changes sign, so top comes before bottom to keep the
    // smaller y first: a top of 900 and a bottom of -200 become -90 and 20.
    ChannelFormatLine(font.Channel(), "[%s %s %s %s ] ", scaled(left), scaled(-1.0 * top),
                      scaled(right), scaled(-1.0 * bottom));
    ChannelFormatLine(font.Channel(), "[1 %d div 0 0 -1 %d div 0 0 ]", kEm, kEm);
    ChannelFormatLine(font.Channel(), "kj_T3HdrDict /Is2016andT32? get %s", StoreName());
  }

  // Returns the size of the image. A glyph that can't be rendered is left out.
  size_t WriteGlyph(const DownloadFont& font, const GlyphList& glyphs, size_t i) {
    const uint32_t glyph = glyphs.ids[i];
    Fixed advance = 0;
    // Nothing has been written yet at this return or the one for size below, so a skipped glyph
    // leaves no partial entry.
    if (!record_.source->GetGlyphBitmap(glyph, bitmap_, advance)) return 0;
    // Rows are padded to whole bytes: a width of 13 takes (13 + 7) / 8 = 2 bytes.
    const size_t rowBytes = (bitmap_.width + 7) / 8;
    Bytes data;
    for (int32_t y = 0; y < bitmap_.rows; ++y) PutBytes(data, {bitmap_.Row(y), rowBytes});
    // The image must fit in one PostScript string.
    if (data.size() > kMaxStringSize) return 0;

    OutputChannel& channel = font.Channel();
    const size_t code = glyphs.codes.empty() ? i : glyphs.codes[i];
    ChannelWriteLine(channel);
    // A true flag picks the glyph id, a false one the code: glyph 36 at code 65 gives {36} {65}.
    // When they are equal one number serves both.
    ChannelFormatLine(channel, glyph == code ? "%d" : "Is2016andT32? {%d} {%d} ifelse", glyph,
                      code);
    const String name = PSName(GlyphKey(font, glyphs, i));
    ChannelWriteString(channel, FormatText("%s [%s0 ", name, FormatFixed(advance, 4)));
    // A glyph without pixels, such as a space, is still sent for its advance, with an empty box
    // and string.
    if (data.empty()) {
      ChannelFormatLine(channel, "0 0 0 0 ] \r\n%s []\r\n[<>]", name);
    } else {
      // The box is in y-down space, and the mask's matrix holds the negated origin. With left 5,
      // top -70 and 40 by 70 pixels, the box is 5 -70 45 0 and the offsets are -5 and 70.
      const int32_t left = bitmap_.left, top = bitmap_.top;
      ChannelFormatLine(channel, "%d %d %d %d ] ", left, top, left + bitmap_.width,
                        top + bitmap_.rows);
      ChannelFormatLine(channel, "%s [%ld %ld true [1 0 0 1 %d %d ]  0 0]", name, bitmap_.width,
                        bitmap_.rows, -left, -top);
      WriteBitmapData(font.Client(), channel, data);
    }
    ChannelFormatLine(channel, "Is2016andT32? %s AddT3T32Char", ShownName());
    return data.size();
  }

  String name_;  // of the font that the re-encoded copies were made from
  GlyphBitmap bitmap_;
};

}  // namespace

std::unique_ptr<DownloadFontState> NewType3DownloadFont(const TrueTypeRecord& record) {
  return std::make_unique<BitmapDownload>(record);
}

}  // namespace kerjet
