// Scaled outlines as Type 1 charstrings: in a Type 1 font, or in a CIDFont whose CIDs are the glyph
// ids. Both grow with later downloads.

#include <charconv>

#include "outline_charstring.h"
#include "overlap_removal.h"
#include "truetype_download.h"
#include "type1_cipher.h"

namespace kerjet {
namespace {

// Sends a TrueType font to a PostScript printer as Type 1 charstrings, defining it on the first
// download and adding glyphs to it on later ones. Both kinds of font make a glyph the same way:
// the scaler's outline has its overlaps merged, is encoded behind lead bytes and then encrypted.
// The Type 1 kind stores glyphs by name and can wrap its private part in eexec; the CID kind
// stores them by number in a GlyphDirectory. The charstring buffer is reused, so one glyph must be
// written out before the next is made.
constexpr uint32_t kFontVM = 10000;
constexpr uint32_t kGlyphVM = 500;
// Four bytes, the number that eexec drops from the start of its data. They also lead each
// charstring when record_.eexec is set, where four is the Type 1 default for lenIV.
constexpr std::string_view kEexecLead = "\x47\x24\xB5\xCA";

// Encrypts a copy, as the cipher works in place. The cipher belongs to the caller because its
// state runs on from byte to byte: the parts of one section must go through the same object, in
// order. The hex digits let the result pass an ASCII channel.
void WriteEexec(OutputChannel& channel, Type1Cipher& cipher, std::span<const uint8_t> plain) {
  Bytes bytes(plain.begin(), plain.end());
  cipher.EncryptInPlace(bytes);
  ChannelWriteHex(channel, bytes);
}

void WriteHexString(OutputChannel& channel, std::span<const uint8_t> bytes) {
  ChannelWriteString(channel, "<");
  ChannelWriteHex(channel, bytes);
  ChannelWriteString(channel, ">");
}

class OutlineDownload : public TrueTypeDownload {
 public:
  using TrueTypeDownload::TrueTypeDownload;

  uint32_t EstimateVM(const DownloadFont& font, const GlyphList& glyphs) override {
    // Three unsent glyphs in a first download come to 3 * 500 + 10000 = 11500 before the margin,
    // in a later one to 1500.
    return WithMargin(CountUnsent(font, glyphs) * kGlyphVM + (IsFirstDownload() ? kFontVM : 0));
  }

 protected:
  // The printer memory that a download reports. The first one also sends .notdef unasked.
  uint32_t UsedVM(const DownloadFont& font, const GlyphList& glyphs) {
    return EstimateVM(font, glyphs) + (IsFirstDownload() ? WithMargin(kGlyphVM) : 0);
  }

  // The glyph's charstring, encrypted, with its lead bytes. Valid until the next call.
  std::span<const uint8_t> MakeTTGlyphCharstring(uint32_t glyph) {
    Fixed advance = 0;
    // The buffer still holds the previous glyph, since it is kept to save allocations.
    outline_.clear();
    if (!record_.source->GetGlyphOutline(glyph, outline_, advance))
      throw DownloadError(DownloadStatus::BadOutline);
    // Only the shape is dropped; the advance is still encoded, so the glyph becomes a blank of the
    // right width.
    if (record_.outlineless) outline_.clear();
    // The result can be ignored: on false the outline is unchanged and is encoded with its
    // overlaps.
    RemoveOverlaps(outline_);
    // The lead must be in place before EncodeOutline, which appends. Its length has to equal the
    // font's lenIV, or the interpreter would drop too few or too many bytes after decryption.
    charstring_.assign(Type1Cipher::kLeadBytes, 0);
    if (record_.eexec) charstring_.assign(kEexecLead.begin(), kEexecLead.end());
    EncodeOutline(outline_, advance, charstring_);
    if (charstring_.size() > kMaxCharstringBytes)
      throw DownloadError(DownloadStatus::ConversionFailed);
    // A new cipher for each charstring, because the interpreter decrypts each one separately, from
    // the same starting key.
    Type1Cipher(Type1Cipher::kCharstringKey).EncryptInPlace(charstring_);
    return charstring_;
  }

 private:
  GlyphOutline outline_;
  Bytes charstring_;
};

// The private part of a Type 1 font. With eexec or without, systemdict is current inside it.
class PrivatePart {
 public:
  PrivatePart(OutputChannel& channel, bool eexec) : channel_(channel), eexec_(eexec) {
    ChannelWriteLine(channel);
    ChannelWriteLine(channel, eexec ? "currentfile eexec" : "systemdict begin");
    // Has to be the first thing through cipher_, as eexec discards the first four bytes that it
    // decrypts.
    if (eexec) Write(BytesOf(kEexecLead));
  }

  // Under eexec raw bytes are fine even on an ASCII channel, since WriteEexec turns them into hex
  // digits. DefineFont picks the RD procedure by the same test, so the two must agree.
  bool TakesBinary() const { return eexec_ || !channel_.AsciiOnly(); }

  void Line(std::string_view text) {
    if (!eexec_) return ChannelWriteLine(channel_, text);
    // The line end has to go through the cipher too; ChannelWriteLine would put it into the
    // section unencrypted.
    Write(BytesOf(text));
    Write(BytesOf(kLineEnd));
  }

  void Charstring(std::string_view name, std::span<const uint8_t> charstring) {
    if (TakesBinary()) {
      // The count includes the lead bytes. Exactly one space may follow RD: the scanner consumes
      // it with the token, and readstring takes the very next byte as data.
      Write(BytesOf(FormatText("%s %ld RD ", PSName(name), charstring.size())));
      Write(charstring);
    } else {
      ChannelFormatLine(channel_, "%s ", PSName(name));
      WriteHexString(channel_, charstring);
    }
    Line(" ND ");
  }

  // After closefile the data is plain again. eexec may have read ahead, so 8 * 64 = 512 zeros give
  // it something harmless to swallow; those left over are scanned as numbers, and cleartomark
  // removes them down to the mark.
  void End() {
    if (!eexec_) return Line("end");
    Write(BytesOf("mark currentfile closefile "));
    ChannelWriteLine(channel_);
    for (int line = 0; line < 8; ++line) ChannelWriteLine(channel_, String(64, '0'));
    ChannelWriteLine(channel_, "cleartomark");
  }

 private:
  void Write(std::span<const uint8_t> bytes) {
    if (eexec_) return WriteEexec(channel_, cipher_, bytes);
    channel_.Write(bytes, OutputKind::Binary);
  }

  OutputChannel& channel_;
  const bool eexec_;
  Type1Cipher cipher_{Type1Cipher::kEexecKey};
};

class Type1Download final : public OutlineDownload {
 public:
  using OutlineDownload::OutlineDownload;

 private:
  uint32_t Send(DownloadFont& font, const GlyphList& glyphs) override {
    CheckGlyphIds(glyphs);
    // Taken before anything is sent, because sending changes the set of sent glyphs that the
    // figure depends on.
    const uint32_t vm = UsedVM(font, glyphs);
    if (IsFirstDownload()) {
      DefineFont(font, glyphs);
    } else if (CountUnsent(font, glyphs) != 0) {
      ExtendFont(font, glyphs);
    }
    // Runs even when there is no new glyph to send.
    UpdateEncoding(font, glyphs);
    return vm;
  }

  // The first text leaves the font dictionary on the operand stack. The private part duplicates it
  // and opens Private, and "2 index" fetches the font again for CharStrings. At the end the two
  // puts store CharStrings, then Private, which leaves one font for definefont. CharStrings is
  // sized by glyphCount_, not by this download, as ExtendFont adds to it later.
  void DefineFont(DownloadFont& font, const GlyphList& glyphs) {
    ChannelFormatLine(font.Channel(),
                      "11 dict begin\r\n"
                      "/FontName %s def\r\n"
                      "/FontMatrix [1 1000 div 0 0 1 1000 div 0 0 ] def\r\n"
                      "/Encoding %s def\r\n"
                      "/PaintType 0 def\r\n"
                      "/FontType 1 def\r\n"
                      "/FontBBox { 0 0 0 0 } def\r\n"
                      "/FontInfo 1 dict dup begin\r\n"
                      "  /OrigFontType /TrueType def\r\n"
                      "end readonly def\r\n"
                      "currentdict\r\n"
                      "end",
                      PSName(font.Name()), EncodingOf(font));
    PrivatePart part(font.Channel(), record_.eexec);
    part.Line(
        FormatText("dup /Private 7 dict dup begin\r\n"
                   "/BlueValues [-15 0 600 650] def\r\n"
                   "/MinFeature {16 16} def\r\n"
                   "%s\r\n"
                   "/ND {def} def\r\n"
                   "/NP {put} def\r\n"
                   "%s\r\n"
                   "2 index /CharStrings %d dict dup begin",
                   kPasswordEntry,
                   part.TakesBinary() ? "/RD {string currentfile exch readstring pop} def"
                                      : "/RD {string currentfile exch readhexstring pop} def",
                   glyphCount_));
    part.Charstring(".notdef", MakeTTGlyphCharstring(record_.notdefGlyph));
    // Recorded here because .notdef is written directly and doesn't go through MustSend.
    progress.sentGlyphs.Insert(record_.notdefGlyph);
    WriteGlyphs(part, font, glyphs);
    part.Line("end\r\nend\r\nput\r\nput\r\ndup /FontName get exch definefont pop");
    part.End();
  }

  void ExtendFont(DownloadFont& font, const GlyphList& glyphs) {
    PrivatePart part(font.Channel(), record_.eexec);
    // Private stays open below CharStrings, so that RD and ND are found there while ND's def
    // stores into CharStrings.
    part.Line(FormatText("%s \r\nfindfont dup\r\n/Private get begin\r\n/CharStrings get begin",
                         PSName(font.Name())));
    // A dictionary in global VM can't hold strings from local VM, so allocation is switched to
    // wherever CharStrings lives. The old mode waits on the operand stack for the closing
    // setglobal. Interpreters without gcheck skip both steps.
    part.Line("systemdict /gcheck known {currentglobal currentdict gcheck setglobal} if");
    WriteGlyphs(part, font, glyphs);
    part.Line("systemdict /gcheck known {setglobal} if end end");
    part.End();
  }

  void WriteGlyphs(PrivatePart& part, const DownloadFont& font, const GlyphList& glyphs) {
    for (size_t i = 0; i < glyphs.ids.size(); ++i) {
      if (MustSend(font, glyphs.ids[i]))
        part.Charstring(GlyphKey(font, glyphs, i), MakeTTGlyphCharstring(glyphs.ids[i]));
    }
  }
};

class CIDDownload final : public OutlineDownload {
 public:
  using OutlineDownload::OutlineDownload;

 private:
  uint32_t Send(DownloadFont& font, const GlyphList& glyphs) override {
    CheckGlyphIds(glyphs);
    OutputChannel& channel = font.Channel();
    const uint32_t vm = UsedVM(font, glyphs);
    if (IsFirstDownload()) {
      BeginCompositeFont(channel);
      // One more than the glyphs asked for, to make room for CID 0, which is sent unasked: three
      // glyphs give a directory of four.
      WriteHeader(font, glyphs.ids.size() + 1);
      progress.sentGlyphs.Insert(0);
      WriteGlyph(channel, 0, 0);
      WriteGlyphs(font, glyphs);
      ChannelWriteLine(channel, "end");
      WriteDataTrailer(channel);
      EndCompositeFont(channel, font.Name(), record_.vertical);
    } else if (CountUnsent(font, glyphs) != 0) {
      ChannelWriteLine(
          channel, "Quennel_Kerjet_Utility begin kj_MakeComposite begin kj_GlyphDirProcs begin");
      ChannelFormatLine(channel, "%s %d\r\nGetGlyphDirectory", PSName(font.Name()),
                        glyphs.ids.size());
      WriteGlyphs(font, glyphs);
      ChannelWriteLine(channel, "end end end");
    }
    return vm;
  }

  int OS2EmbeddingType() const {
    constexpr size_t kFsTypeOffset = 8;
    constexpr int kPreviewAndPrint = 4;
    const platform::ByteView os2 = tables_.Table("OS/2"_tag);
    // fsType follows four 16-bit fields, hence offset 8. A table that is missing or too short to
    // hold it gives 4.
    return os2.Has(kFsTypeOffset, 2) ? os2.U16(kFsTypeOffset) : kPreviewAndPrint;
  }

  void WriteHeader(DownloadFont& font, size_t directorySize) const {
    const String title = CommentText(font.Name()), name = PSName(font.Name());
    const auto& [left, bottom, right, top] = record_.fontBBox;
    ChannelFormatLine(font.Channel(),
                      "%%!PS-Quennel-3.0 Resource-CIDFont\r\n"
                      "%%%%DocumentNeededResources: procset CIDInit\r\n"
                      "%%%%IncludeResource: procset CIDInit\r\n"
                      "%%%%BeginResource: CIDFont %s\r\n"
                      "%%%%Title: (%s Quennel Identity 0)\r\n"
                      "%%%%Version: 1\r\n"
                      "/CIDInit /ProcSet findresource begin\r\n"
                      "20 dict begin\r\n"
                      "/CIDFontName %s def\r\n"
                      "/CIDFontVersion 1 def\r\n"
                      "/CIDFontType 0 def\r\n"
                      "/CIDSystemInfo 3 dict dup begin\r\n"
                      "  /Registry (Quennel) def\r\n"
                      "  /Ordering (Identity) def\r\n"
                      "  /Supplement 0 def\r\n"
                      "end def\r\n"
                      "/CIDMapOffset 0 def\r\n"
                      "/FDBytes 0 def\r\n"
                      "/GDBytes 3 def\r\n"
                      "/FontBBox [%d %d %d %d] def\r\n"
                      "/FontInfo 3 dict dup begin\r\n"
                      "/FSType %ld def\r\n"
                      "/OrigFontType /TrueType def\r\n"
                      "%s\r\n"
                      "end readonly def\r\n"
                      "/CIDCount 65535 def",
                      title, title, name, left, bottom, right, top, OS2EmbeddingType(),
                      kCIDTextsEntry);
    if (record_.vertical)
      ChannelWriteLine(font.Channel(), VerticalMetricsEntry(TrueTypeRecord::kOutlineUnits));
    // With FDBytes 0 no glyph selects a font dictionary, so the single entry of FDArray serves
    // them all. lenIV is written from the constant that sizes the lead bytes in
    // MakeTTGlyphCharstring, so the two stay equal.
    ChannelFormatLine(font.Channel(),
                      "/FDArray 1 array\r\n"
                      "dup 0\r\n"
                      "  %%QUEBeginFontDict\r\n"
                      "  10 dict begin\r\n"
                      "  /FontType 1 def\r\n"
                      "  /PaintType 0 def\r\n"
                      "  /FontName %s def\r\n"
                      "/FontMatrix [1 1000 div 0 0 1 1000 div 0 0 ] def\r\n"
                      "  %%QUEBeginPrivateDict\r\n"
                      "  /Private 8 dict dup begin\r\n"
                      "  /BlueValues [-15 0 600 650] def\r\n"
                      "  /MinFeature {16 16} def\r\n"
                      "  /LanguageGroup 1 def\r\n"
                      "  %s\r\n"
                      "  /lenIV %ld def\r\n"
                      "  end def\r\n"
                      "  %%QUEEndPrivateDict\r\n"
                      "currentdict end\r\n"
                      "%%QUEEndFontDict\r\n"
                      "put def\r\n"
                      "/GlyphDirectory %d dict def\r\n"
                      "kj_GlyphDirProcs begin GlyphDirectory +",
                      name, kPasswordEntry, Type1Cipher::kLeadBytes, directorySize);
  }

  void WriteGlyphs(const DownloadFont& font, const GlyphList& glyphs) {
    for (size_t i = 0; i < glyphs.ids.size(); ++i) {
      if (MustSend(font, glyphs.ids[i]))
        WriteGlyph(font.Channel(), glyphs.ids[i], CIDOf(font, glyphs, i));
    }
    // Written even when no glyph was sent, since both callers have already opened the directory.
    ChannelWriteLine(font.Channel(), "!");
  }

  // The glyph's id, unless the caller names it by a number.
  static uint32_t CIDOf(const DownloadFont& font, const GlyphList& glyphs, size_t i) {
    const std::string_view name = font.UsesGlyphNames() ? glyphs.Name(i) : "";
    uint16_t cid = 0;
    const auto [end, error] = std::from_chars(name.begin(), name.end(), cid);
    // The whole name must be a number of 16 bits: "27" gives CID 27, while "27b", "A27", "70000"
    // and an empty name give the glyph's id.
    return error == std::errc() && end == name.end() ? cid : glyphs.ids[i];
  }

  void WriteGlyph(OutputChannel& channel, uint32_t glyph, uint32_t cid) {
    // Made before anything is written, so that a glyph that throws leaves no half entry behind.
    const std::span<const uint8_t> charstring = MakeTTGlyphCharstring(glyph);
    ChannelWriteString(channel, FormatText("%d ", cid));
    // Inside a procedure nothing can be read from currentfile.
    if (channel.AsciiOnly() || record_.dataEexec) {
      WriteHexString(channel, charstring);
    } else {
      ChannelWriteString(channel, FormatText("%d : ", charstring.size()));
      channel.Write(charstring, OutputKind::Binary);
    }
    ChannelWriteLine(channel, " |");
  }

  void WriteDataTrailer(OutputChannel& channel) const {
    // StartData gets 0 bytes, as the charstrings are already in GlyphDirectory.
    constexpr std::string_view kNoData =
        "%%BeginData: 21 Binary Bytes\r\n(Binary) 0 StartData\r\n%%EndData";
    if (record_.dataEexec) {
      // eexec makes a file of the string, from which StartData can read.
      Type1Cipher cipher(Type1Cipher::kEexecKey);
      ChannelWriteString(channel, "(");
      // eexec drops the first four characters and pushes systemdict; the "end" after them pops it
      // again, so that StartData finds the font's dictionary current. Hex digits need no escapes
      // inside the parentheses.
      WriteEexec(channel, cipher, BytesOf(FormatText("mpzaend\r\n%s", kNoData)));
      ChannelWriteLine(channel, ") eexec");
    } else {
      ChannelWriteLine(channel, kNoData);
    }
    ChannelWriteLine(channel, "%%EndResource");
  }
};

}  // namespace

std::unique_ptr<DownloadFontState> NewTTCIDDownloadFont(const TrueTypeRecord& record) {
  return std::make_unique<CIDDownload>(record);
}

std::unique_ptr<DownloadFontState> NewTTType1DownloadFont(const TrueTypeRecord& record) {
  return std::make_unique<Type1Download>(record);
}

}  // namespace kerjet
