// A CID-keyed font as a CIDFont resource with Type 1 charstrings. As a rule the glyphs lie in a
// GlyphDirectory, to which later downloads add, and the data after StartData holds only
// subroutines. The complete form has everything there:
//
//   CIDMap     for each CID and one more: FD number (if there are several), offset of 4 bytes
//   SubrMaps   for each FD: an offset of 4 bytes for each subroutine and one more
//   the subroutines of each FD, then the glyphs

#include <algorithm>

#include "font_writers.h"

namespace kerjet {
namespace {

using enum CffKey;

constexpr int kOffsetSize = 4;
constexpr uint8_t kNoFontDict = 255;
constexpr size_t kMaxDictSize = 65535;  // to begin with; it may grow

// OtherSubr 3 replaces hints. 12 leaves the counter values on the stack, and 13 drops them.
constexpr std::string_view kOtherSubrs =
    "\r\n/OtherSubrs [ {} {} {} { systemdict /internaldict known not\r\n"
    "{ pop 3 } { 1183615869 systemdict /internaldict get exec dup\r\n"
    "/startlock known { /startlock get exec }\r\n"
    "{ dup /strtlck known { /strtlck get exec } { pop 3 } ifelse } ifelse } ifelse } bind\r\n"
    "{} {} {} {} {} {} {} {} {}\r\n"
    "{ 2 {cvi { { pop 0 lt { exit } if } loop } repeat } repeat } bind\r\n"
    "{} {} {} {} {} {} {} {} {} {} {} {} {} {} {} ] def";

class CIDFontWriter {
 public:
  explicit CIDFontWriter(FontDownload& download)
      : download_(download),
        font_(download.font),
        top_(font_.Top()),
        out_(download.out),
        fdBytes_(font_.dicts.size() > 1) {}

  void WriteFont() {
    CffWriteCIDFontHeader();
    CffWriteFDArray(0);
    const GlyphList& glyphs = download_.glyphs;
    const size_t count = glyphs.wholeFont ? font_.glyphCount : glyphs.ids.size() + 1;
    out_.CffOutLine("/GlyphDirectory %d dict def", std::min(count, kMaxDictSize));
    out_.CffOutLine("kj_GlyphDirProcs begin\r\nGlyphDirectory\r\n+");
    WriteGlyph(0);
    CffWriteGlyphDirectory();
    out_.CffOutLine("end");
    Bytes data;
    AppendSubrs(data);
    CffWriteCIDStartData(data);
  }

  void AddGlyphs() {
    const GlyphList& glyphs = download_.glyphs;
    out_.CffOutLine("Quennel_Kerjet_Utility begin kj_MakeComposite begin kj_GlyphDirProcs begin");
    out_.CffOutLine("%s %ld\r\nGetGlyphDirectory", PSName(font_.name),
                    glyphs.wholeFont ? font_.glyphCount : glyphs.ids.size());
    CffWriteGlyphDirectory();
    out_.CffOutLine("end end end");
  }

  void WriteCompleteFont() {
    const size_t cidCount = top_.Integer(CIDCount);
    const size_t mapSize = (cidCount + 1) * (fdBytes_ + kOffsetSize);
    CffWriteCIDFontHeader();
    CffWriteFDArray(mapSize);

    Vector<std::optional<uint16_t>> glyphOfCID(cidCount + 1);
    download_.ForEachGlyph([&](size_t glyph, std::string_view) {
      if (glyph < font_.glyphCount) glyphOfCID[font_.charset[glyph]] = glyph;
    });
    glyphOfCID[0] = 0;

    Bytes map, data(mapSize);
    AppendSubrs(data);
    const size_t glyphsStart = data.size();
    for (const std::optional<uint16_t>& glyph : glyphOfCID) {
      const std::optional<GlyphProgram> program =
          glyph ? download_.programs.Glyph(*glyph) : std::nullopt;
      PutOffset(map, program ? program->dict : kNoFontDict, fdBytes_);
      PutOffset(map, data.size(), kOffsetSize);
      if (program) out_.AppendEncrypted(data, program->code.Bytes());
    }
    std::ranges::copy(map, data.begin());
    download_.charstringBytes = data.size() - glyphsStart;
    CffWriteCIDStartData(data);
  }

 private:
  String Comment(CffKey key, size_t operand = 0) const {
    return top_.Has(key) ? CommentText(font_.StringForSID(top_.Integers(key)[operand])) : "";
  }

  void CffWriteCIDFontHeader() {
    EntryWriter entries = download_.Entries(top_);
    const int32_t supplement = top_.Integers(ROS)[2];
    const auto version = top_.Texts(CIDFontVersion);
    out_.CffOutLine("%!PS-Quennel-3.0 Resource-CIDFont");
    out_.CffOutLine(
        "%%DocumentNeededResources: ProcSet (CIDInit)\r\n%%IncludeResource: ProcSet (CIDInit)");
    out_.CffOutLine("%%%%BeginResource: CIDFont (%s)", CommentText(font_.name));
    out_.CffOutLine("%%%%Title: (%s %s %s %ld)", Comment(FullName), Comment(ROS, 0),
                    Comment(ROS, 1), supplement);
    out_.CffOutLine("%%%%Version: %s", version.empty() ? "" : version[0]);
    out_.CffOutLine("\r\n/CIDInit /ProcSet findresource begin\r\n\r\n20 dict begin\r\n");
    out_.CffOutLine("/CIDFontName %s def", PSName(font_.name));
    if (!version.empty()) out_.CffOutLine("/CIDFontVersion %s def", version[0]);
    entries.CffOutIntEntry("CIDFontType", CIDFontType);

    out_.CffOutLine("\r\n/CIDSystemInfo 3 dict dup begin");
    entries.CffOutStringEntry("Registry", ROS, 0);
    entries.CffOutStringEntry("Ordering", ROS, 1);
    out_.CffOutLine("/Supplement %ld def\r\nend def\r\n", supplement);

    Vector<Fixed> box;
    for (const DictNumber& value : top_.Numbers(FontBBox)) box.push_back(value[0]);
    entries.FixedArrayEntry("FontBBox", box);
    out_.CffOutText(kLineEnd);
    if (download_.options.uniqueIDMode != UniqueIDMode::None) {
      entries.CffOutIntEntry("UIDBase", UIDBase);
      entries.XUIDEntry();
    }

    out_.CffOutLine("\r\n/FontInfo 4 dict dup begin");
    entries.CffOutStringEntry("Notice", Notice);
    entries.CffOutStringEntry("FullName", FullName);
    entries.FSTypeEntry();
    out_.CffOutLine("%s", kCIDTextsEntry);
    out_.CffOutLine("end def\r\n\r\n/CIDMapOffset 0 def\r\n\r\n/GDBytes 4 def\r\n/FDBytes %d def",
                    fdBytes_);
    if (font_.charstringType == 13) out_.CffOutLine("/Setup /cid_Setup load def");
    entries.CffOutIntEntry("CIDCount", CIDCount);
    if (download_.options.vertical) out_.CffOutLine("%s", VerticalMetricsEntry(font_.UnitsPerEm()));
    out_.CffOutLine("\r\n/FDArray %d array", font_.dicts.size());
  }

  size_t SubrCount(size_t dict) const { return download_.programs.Subrs(dict).Count(); }

  void CffWriteFDArray(size_t subrMapOffset) {
    for (size_t dict = 0; dict < font_.dicts.size(); ++dict) {
      CffWriteFDDict(dict, subrMapOffset);
      subrMapOffset += (SubrCount(dict) + 1) * kOffsetSize;
    }
    out_.CffOutLine("def");
  }

  void CffWriteFDDict(size_t dict, size_t subrMapOffset) {
    const DictValues& values = font_.dicts[dict].values;
    EntryWriter entries = download_.Entries(values);
    out_.CffOutLine("dup %d\r\n\r\n%%QUEBeginFontDict\r\n%ld dict\r\nbegin", dict,
                    entries.FontDictSize());
    if (values.Has(FontName))
      out_.CffOutLine("/FontName %s def", PSName(font_.StringForSID(values.Integer(FontName))));
    out_.CffOutLine("/FontType 1 def");
    entries.FontMatrixEntry();
    entries.CffOutNumberEntry("PaintType", PaintType);

    out_.CffOutLine("\r\n%%QUEBeginPrivateDict\r\n/Private %ld dict dup\r\nbegin",
                    entries.PrivateSize());
    out_.CffOutLine("/MinFeature {16 16} def\r\n/lenIV %ld def", out_.LenIV());
    entries.CffOutIntEntry("LanguageGroup", LanguageGroup);
    if (values.Integer(LanguageGroup) == 1) out_.CffOutLine("/RndStemUp false def");
    if (!values.Has(BlueValues)) out_.CffOutLine("/BlueValues [ ] def");
    entries.CffOutArrayEntry("BlueValues", BlueValues);
    entries.CffOutArrayEntry("OtherBlues", OtherBlues);
    entries.CffOutNumberEntry("BlueScale", BlueScale);
    entries.CffOutNumberEntry("BlueShift", BlueShift);
    entries.CffOutNumberEntry("BlueFuzz", BlueFuzz);
    entries.CffWriteStemSnap();
    out_.CffOutLine(kOtherSubrs);
    entries.CffWriteErode();
    out_.CffOutLine("\r\n%s\r\n", kPasswordEntry);
    if (SubrCount(dict) != 0) {
      out_.CffOutLine("/SubrMapOffset %d def\r\n/SDBytes 4 def\r\n/SubrCount %d def", subrMapOffset,
                      SubrCount(dict));
    }
    out_.CffOutLine(
        "end def\r\n%QUEEndPrivateDict\r\n\r\ncurrentdict\r\nend\r\n%QUEEndFontDict\r\n\r\nput");
  }

  void CffWriteGlyphDirectory() {
    download_.ForEachGlyph([&](size_t glyph, std::string_view) { WriteGlyph(glyph); });
    out_.CffOutLine("!");
  }

  void WriteGlyph(size_t glyph) {
    if (glyph >= font_.glyphCount || !download_.progress.sentGlyphs.Insert(glyph)) return;
    const std::optional<GlyphProgram> program = download_.programs.Glyph(glyph);
    if (!program) return;
    entry_.assign(fdBytes_, program->dict);
    out_.AppendEncrypted(entry_, program->code.Bytes());
    const bool hex = out_.BinaryIsHex();
    out_.CffOutText(hex ? "%d <" : "%d %d : ", font_.charset[glyph], entry_.size());
    out_.CffOutBytes(entry_);
    out_.CffOutLine(hex ? "> |" : " |");
    download_.charstringBytes += entry_.size() - fdBytes_;
  }

  // Appends the subroutines of all font dictionaries, and their maps. Appends nothing, not even the
  // maps, for a font without subroutines.
  void AppendSubrs(Bytes& data) const {
    size_t subrCount = 0;
    for (size_t dict = 0; dict < font_.dicts.size(); ++dict) subrCount += SubrCount(dict);
    if (subrCount == 0) return;
    const size_t start = data.size() + (subrCount + font_.dicts.size()) * kOffsetSize;
    Bytes code;
    for (size_t dict = 0; dict < font_.dicts.size(); ++dict) {
      const IndexBuilder& subrs = download_.programs.Subrs(dict);
      for (size_t i = 0; i <= subrs.Count(); ++i) {
        PutOffset(data, start + code.size(), kOffsetSize);
        if (i < subrs.Count()) out_.AppendEncrypted(code, subrs[i].Bytes());
      }
    }
    PutBytes(data, code);
  }

  // The count after %%BeginData includes the line of StartData.
  void CffWriteCIDStartData(const Bytes& data) {
    const bool hidden = download_.options.hideCIDData;
    if (hidden) {
      out_.CffOutText("(");
      out_.BeginEexecString();
      out_.CffOutText("end ");  // eexec has pushed systemdict over the CIDFont
    }
    const bool hex = out_.BinaryIsHex() && !data.empty();
    out_.CffOutLine("%%%%BeginData: %8ld Binary Bytes",
                    hex ? 2 * data.size() + 27 : data.size() + 28);
    out_.CffOutText(hex ? "(Hex) %8ld StartData\r\n" : "(Binary) %8ld StartData ", data.size());
    out_.CffOutBytes(data);
    if (hex) out_.CffOutText(font_.supplier ? ">\r\n" : ">");
    out_.CffOutLine("\r\n%%EndData");
    if (hidden) {
      out_.CffOutText(" currentfile closefile");
      out_.CffEndEexec();
      out_.CffOutLine(") eexec");
    }
    out_.CffOutLine("%%EndResource");
  }

  FontDownload& download_;
  const SourceFont& font_;
  const DictValues& top_;
  ProgramStream& out_;
  const int fdBytes_;
  Bytes entry_;
};

}  // namespace

void CffWriteCIDFont(FontDownload& download) { CIDFontWriter(download).WriteFont(); }

void CffAddCIDGlyphs(FontDownload& download) { CIDFontWriter(download).AddGlyphs(); }

void CffWriteType13CIDFont(FontDownload& download) { CIDFontWriter(download).WriteCompleteFont(); }

}  // namespace kerjet
