// A name-keyed font as a Type 1 font program, and later additions to its CharStrings. Private and
// CharStrings stay writable for those, and CharStrings has room for every glyph from the start.
//
// An accented glyph finds its parts by their standard names, but a caller may have glyphs sent under
// others, and one glyph under several. progress.sentGlyphs marks those that the printer has under the
// font's own names, and givenKeys lists the others.

#include <algorithm>
#include <charconv>

#include "font_writers.h"
#include "procedure_sets.h"
#include "standard_strings.h"

namespace kerjet {
namespace {

using enum CffKey;

constexpr size_t kStandardGlyphs = 149;  // in StandardEncoding

std::string_view TakeWord(std::string_view& text) {
  constexpr std::string_view kSpace = " \t\r\n";
  // If nothing but space is left, the search finds no position and the whole text is dropped, so
  // the word comes out empty. That is how a caller sees the end.
  text.remove_prefix(std::min(text.find_first_not_of(kSpace), text.size()));
  const std::string_view word = text.substr(0, text.find_first_of(kSpace));
  text.remove_prefix(word.size());
  return word;
}

bool IsLiteralName(std::string_view word) {
  return word.starts_with('/') && IsRegularName(word.substr(1));
}

// Whether the entry is harmless. Its key must begin with a capital, so that it can't hide an
// operator, or the procedure that reads the charstrings.
bool IsPlainEntry(std::string_view key, std::string_view value) {
  int32_t number;
  const auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), number);
  // The number must fill the whole word: "8" passes, "8x" and "1.5" don't.
  const bool isNumber = error == std::errc() && end == value.data() + value.size();
  return IsLiteralName(key) && key[1] >= 'A' && key[1] <= 'Z' &&
         (isNumber || IsLiteralName(value) || value == "true" || value == "false");
}

// Writes one download, either the whole font program or an addition to it. The methods hand the
// printer's stacks on to each other: CffWriteFontDict leaves the font dictionary on the operand
// stack, CffWritePrivate leaves Private open, and WriteFont closes both. A change to the
// PostScript of one must therefore keep what the next one expects.
class Type1Writer {
 public:
  explicit Type1Writer(FontDownload& download)
      : download_(download),
        font_(download.font),
        options_(download.options),
        values_(font_.Top()),
        out_(download.out),
        entries_(download.Entries(values_)) {}

  void WriteFont() {
    CffWriteFontDict();
    BeginPrivatePart();
    CffWritePrivate();
    // If the caller names glyphs, a part of an accented glyph may be needed a second time under
    // its own name. A font of 300 glyphs then gets 449 places.
    const size_t secondNames = download_.glyphs.names.empty() ? 0 : kStandardGlyphs;
    // The stack holds font, font, /Private and its dictionary, so "2 index" fetches the font
    // again. The two puts at the end store CharStrings first, then Private, and leave one font for
    // definefont.
    out_.CffOutLine("2 index /CharStrings %lu dict dup begin", font_.glyphCount + secondNames);
    // Glyph 0 goes along even if the list lacks it. NoteGlyphKey keeps it from being written again
    // when the list has it.
    WriteGlyph(0, {});
    CffWriteGlyphs();
    out_.CffOutLine("end\r\nend\r\nput\r\nput\r\ndup/FontName get exch definefont pop");
    EndPrivatePart();
  }

  void AddGlyphs() {
    out_.CffOutText("\r\n\r\n");
    BeginPrivatePart();
    out_.CffOutLine("%s findfont dup", PSName(font_.name));
    // Private is opened if it can be read, because the entries use its `-|` and `|-`. A boolean
    // stays on the stack and tells the closing text whether there is a second dictionary to end.
    out_.CffOutLine(
        "/Private get dup rcheck\r\n{begin true}{pop false}ifelse exch\r\n/CharStrings get begin");
    // Strings in local memory can't be stored in a global dictionary. So allocation follows the
    // place of CharStrings, and the old mode stays on the stack for the setglobal at the end.
    // Level 1 interpreters have no gcheck and skip both.
    out_.CffOutLine("systemdict /gcheck known {currentglobal currentdict gcheck setglobal} if");
    CffWriteGlyphs();
    out_.CffOutLine("systemdict /gcheck known {setglobal} if end {end}if");
    EndPrivatePart();
  }

 private:
  void BeginPrivatePart() {
    // The eexec operator puts systemdict on the dictionary stack by itself. The plain form does
    // the same, and EndPrivatePart takes it off again.
    options_.eexec ? out_.CffBeginEexec() : out_.CffOutLine("systemdict begin");
  }

  void EndPrivatePart() {
    if (!options_.eexec) return out_.CffOutLine("end");
    // These words must still be encrypted, since the interpreter reads them through eexec. Only
    // after them may the cipher be dropped.
    out_.CffOutText("mark currentfile closefile\n");
    out_.CffEndEexec();
    out_.CffOutText(kLineEnd);
    // The 512 zeros follow in plain text. If the interpreter executes some of them as numbers,
    // cleartomark removes them down to the mark.
    for (int line = 0; line < 8; ++line) out_.CffOutLine(String(64, '0'));
    out_.CffOutLine("cleartomark");
  }

  void CffWriteFontDict() {
    // Without arguments the text isn't taken as a format, so the percent sign is written as it
    // stands.
    out_.CffOutLine("%!FontType1");
    // A Level 1 dictionary can't grow, so the sizes from `entries_` must cover every entry that is
    // written below, including those for multiple masters.
    out_.CffOutLine("%ld dict begin\r\n/FontInfo %ld dict dup begin", entries_.FontDictSize(),
                    entries_.FontInfoSize());
    WriteFontInfo();
    out_.CffOutLine("end def\r\n/FontName %s def", PSName(font_.name));
    CffWriteEncoding();
    entries_.CffOutNumberEntry("PaintType", PaintType);
    out_.CffOutLine("/FontType %ld def", options_.fontType);
    if (font_.IsMultipleMaster()) WriteDesignVectors(download_);
    entries_.FontMatrixEntry();
    entries_.FontBBoxProcedure();
    if (font_.IsMultipleMaster()) WriteBlendDictAndProcs(download_);
    WriteUniqueID();
    if (options_.uniqueIDMode != UniqueIDMode::None) entries_.XUIDEntry();
    entries_.CffOutNumberEntry("StrokeWidth", StrokeWidth);
    out_.CffOutLine("currentdict end");
  }

  void WriteFontInfo() {
    entries_.CffOutStringEntry("Notice", Notice);
    entries_.CffOutStringEntry("Copyright", Copyright);
    entries_.CffOutStringEntry("version", Version);
    entries_.CffOutStringEntry("FullName", FullName);
    entries_.CffOutStringEntry("FamilyName", FamilyName);
    entries_.CffOutStringEntry("BaseFontName", BaseFontName);
    if (values_.Has(BaseFontBlend)) {
      out_.CffOutText("/BaseFontBlend [");
      // The DICT stores differences, while the printer needs the values: 300 and 200 are written
      // as 300 500.
      DictNumber sum = 0;
      for (const DictNumber& difference : values_.Numbers(BaseFontBlend))
        out_.CffOutText(" %s", FixedText((sum += difference)[0]));
      out_.CffOutLine("] def");
    }
    entries_.CffOutStringEntry("Weight", Weight);
    entries_.CffOutNumberEntry("ItalicAngle", ItalicAngle);
    entries_.CffOutBoolEntry("isFixedPitch", IsFixedPitch, kFixedOne / 2);
    entries_.CffOutNumberEntry("UnderlinePosition", UnderlinePosition);
    entries_.CffOutNumberEntry("UnderlineThickness", UnderlineThickness);
    entries_.FSTypeEntry();
    if (font_.IsMultipleMaster()) WriteBlendFontInfo(download_);
  }

  void CffWriteEncoding() {
    // The caller's text comes first, then the name StandardEncoding if the font uses that, and
    // last an array. With notdefEncoding even a standard encoding becomes an array, as the caller
    // needs one to fill.
    if (!options_.encodingText.empty())
      return out_.CffOutLine("/Encoding %s def", options_.encodingText);
    const size_t offset = values_.Offset(Encoding);
    if (!options_.notdefEncoding && offset == kStandardEncodingID)
      return out_.CffOutLine("/Encoding StandardEncoding def");
    out_.CffOutLine("/Encoding 256 array\r\n0 1 255 {1 index exch /.notdef put} for");
    if (options_.notdefEncoding) {
      out_.CffOutLine("dup 0 /.notdef put");
    } else {
      const std::array<uint16_t, 256> sids =
          ReadCffEncoding(font_.set->data, offset, font_.charset);
      for (size_t code = 0; code < sids.size(); ++code) {
        // A code whose name the font lacks gives 0 and keeps the .notdef from the loop above. The
        // name passes through GlyphName, so it equals the key under which the glyph is sent.
        const uint32_t glyph = font_.GlyphByName(font_.StringForSID(sids[code])).value_or(0);
        if (glyph != 0) out_.CffOutLine("dup %ld %s put", code, PSName(font_.GlyphName(glyph)));
      }
    }
    out_.CffOutLine(" def");
  }

  void WriteUniqueID() {
    // This is called for the font dictionary and again for Private, where Type 1 fonts repeat the
    // ID, and both must agree.
    if (options_.uniqueIDMode == UniqueIDMode::Given)
      out_.CffOutLine("/UniqueID %ld def", options_.uniqueID);
    if (options_.uniqueIDMode == UniqueIDMode::Keep) entries_.CffOutIntEntry("UniqueID", UniqueID);
  }

  void CffWritePrivate() {
    // Private stays open here, and its dictionary stays on the operand stack, until WriteFont has
    // written the CharStrings.
    out_.CffOutLine("dup /Private %ld dict dup begin", entries_.PrivateSize());
    // `-|` takes a length and reads that many bytes from the file. Inside eexec the interpreter
    // has already removed any hexadecimal digits, so readstring is right there even if the
    // download is to hold no binary data.
    out_.CffOutLine("/-|{string currentfile exch %s pop}executeonly def",
                    out_.BinaryIsHex() ? "readhexstring" : "readstring");
    out_.CffOutLine("/|-{def}executeonly def\r\n/|{put}executeonly def");
    WriteUniqueID();
    WriteHintEntries();
    if (options_.fontType == 2) {
      entries_.CffOutNumberEntry("defaultWidthX", DefaultWidthX);
      entries_.CffOutNumberEntry("nominalWidthX", NominalWidthX);
      // The design programs that may follow the subroutines don't change the numbers in the glyphs.
      const CffIndex& subrs = font_.dicts[0].subrs;
      // With 1239 source subroutines the bias is 107. Counted together with the two design
      // programs it would be 1131, and every call in the glyphs would miss.
      if (subrs.Count() != 0) out_.CffOutLine("/subroutineNumberBias %ld def", subrs.Bias());
    }
    // This is the value for the charstrings as AppendEncrypted writes them, which may differ from
    // the source font's.
    out_.CffOutLine("/lenIV %ld def", out_.LenIV());
    if (font_.IsMultipleMaster()) WriteDesignProgramEntries(download_);
    out_.CffOutLine("/MinFeature {16 16} def");
    out_.CffOutLine(kPasswordEntry);
    entries_.CffWriteErode();
    if (font_.IsMultipleMaster()) WriteBlendPrivate(download_);
    if (values_.Has(PostScript)) WritePlainEntries(font_.StringForSID(values_.Integer(PostScript)));
    CffWriteOtherSubrs();
    CffWriteSubrs();
  }

  void WriteHintEntries() {
    // Type 1 requires BlueValues, so a font without them gets an empty array.
    if (!values_.Has(BlueValues)) out_.CffOutLine("/BlueValues [ ] |-");
    entries_.CffOutArrayEntry("BlueValues", BlueValues);
    entries_.CffOutArrayEntry("OtherBlues", OtherBlues);
    entries_.CffOutArrayEntry("FamilyBlues", FamilyBlues);
    entries_.CffOutArrayEntry("FamilyOtherBlues", FamilyOtherBlues);
    entries_.CffWriteStemSnap();
    entries_.CffOutNumberEntry("BlueScale", BlueScale);
    entries_.CffOutNumberEntry("BlueShift", BlueShift);
    entries_.CffOutNumberEntry("BlueFuzz", BlueFuzz);
    entries_.CffOutBoolEntry("ForceBold", ForceBold,
                             values_.Number(ForceBoldThreshold, kFixedOne / 2));
    entries_.CffOutNumberEntry("ForceBoldThreshold", ForceBoldThreshold);
    if (values_.Integer(LanguageGroup) == 1) out_.CffOutLine("/RndStemUp false def");
    entries_.CffOutIntEntry("LanguageGroup", LanguageGroup);
    entries_.CffOutNumberEntry("ExpansionFactor", ExpansionFactor);
    entries_.CffOutNumberEntry("initialRandomSeed", InitialRandomSeed);
  }

  // A font may bring any PostScript along. Only entries like "/FSType 8 def" reach the printer.
  void WritePlainEntries(std::string_view text) {
    std::string_view key, value;
    // `key` and `value` hold the two words before `word`. In "/FSType 8 def" they are "/FSType"
    // and "8" when "def" comes up. The entry is written anew from these words, so nothing that
    // stands around it is carried over.
    for (std::string_view word; !(word = TakeWord(text)).empty();
         key = std::exchange(value, word)) {
      if (word == "def" && IsPlainEntry(key, value)) out_.CffOutLine("%s %s def", key, value);
    }
  }

  void CffWriteOtherSubrs() {
    const bool shared = options_.sharedOtherSubrs;
    if (shared) {
      out_.CffOutLine("/OtherSubrs [");
      // Charstrings call these by their place in the array, 0 to 2 for flex and 3 for hint
      // replacement, so the order is fixed.
      for (const char* name : {"F0Subr", "F1Subr", "F2Subr", "HSSubr"})
        out_.CffOutText("{kj_CffDict/%s get exec}executeonly", name);
    } else {
      // Without flex, three empty procedures hold places 0 to 2, and hint replacement keeps number
      // 3.
      out_.CffOutText("/OtherSubrs\r\n[%s%s",
                      download_.programs.MayUseFlex() ? FlexOtherSubrs() : " {} {} {}\r\n",
                      HintReplacementOtherSubr());
    }
    if (!shared || font_.IsMultipleMaster()) out_.CffOutLine("{} {} {}");
    if (font_.IsMultipleMaster()) CffWriteBlendOtherSubrs(download_);
    out_.CffOutLine(shared ? "] |-" : "]|-");
  }

  void CffWriteSubrs() {
    const IndexBuilder& subrs = download_.programs.Subrs(0);
    if (subrs.Count() == 0) return;
    out_.CffOutLine("/Subrs %u  array", subrs.Count());
    for (size_t i = 0; i < subrs.Count(); ++i) {
      // The length includes the lead bytes but counts no hexadecimal digits: 11 bytes of code with
      // a lenIV of 4 are announced as 15. The one space after `-|` ends that word, and the data
      // must follow at once.
      out_.CffOutText("dup %ld %lu -| ", i, out_.CharstringSize(subrs[i].Size()));
      out_.CffOutCharstring(subrs[i].Bytes());
      out_.CffOutLine(" |");
    }
    out_.CffOutLine("|-");
  }

  void CffWriteGlyphs() {
    download_.ForEachGlyph([&](size_t glyph, std::string_view name) { WriteGlyph(glyph, name); });
  }

  void WriteGlyph(size_t glyph, std::string_view name) {
    if (glyph >= font_.glyphCount) CffConvFail(CffConvFault::NoSuchGlyph);
    // The key is noted before anything is written, so an exception from here on leaves `progress`
    // ahead of the printer until the caller restores it.
    if (!NoteGlyphKey(font_, glyph, name, download_.progress)) return;
    const AccentCodes accents = WriteEntry(glyph, name);
    // If the whole font is sent, the parts come along anyway.
    if (!accents || download_.glyphs.wholeFont) return;
    for (uint8_t code : *accents) {
      // The codes 65 and 194 ask for "A" and "acute". A part that the font lacks gives 0 and is
      // passed over. Parts go out under the font's own names, whatever name the accented glyph was
      // given.
      const uint32_t component = font_.GlyphByName(CffStandardEncodingName(code)).value_or(0);
      if (component != 0 && NoteGlyphKey(font_, component, {}, download_.progress))
        WriteEntry(component, {});
    }
  }

  AccentCodes WriteEntry(size_t glyph, std::string_view name) {
    // A name-keyed font has no supplier, so there is always a program to dereference. Its code may
    // lie in a shared buffer and must be written before the next glyph is fetched.
    const GlyphProgram program = *download_.programs.Glyph(glyph);
    const size_t size = out_.CharstringSize(program.code.Size());
    out_.CffOutText("%s %lu -| ", PSName(font_.GlyphName(glyph, name)), size);
    out_.CffOutCharstring(program.code.Bytes());
    out_.CffOutLine(" |-");
    download_.charstringBytes += size;
    return program.accents;
  }

  FontDownload& download_;
  const SourceFont& font_;
  const CffConvOptions& options_;
  const DictValues& values_;
  ProgramStream& out_;
  EntryWriter entries_;
};

}  // namespace

// A key that the caller chose may be another glyph's own, whose place the glyph then takes.
bool NoteGlyphKey(const SourceFont& font, size_t glyph, std::string_view name,
                  DownloadProgress& progress) {
  // The result says whether the entry must be written, and `progress` is updated on the way.
  const String own = font.GlyphName(glyph);
  const String key = name.empty() ? own : font.GlyphName(glyph, name);
  if (key == own) {
    // If glyph 9 was sent under the name of glyph 5, asking for glyph 5 again removes that mark
    // and sends it anew, although `sentGlyphs` has it. The erase must happen in either case, so it
    // stands before the `||`.
    const bool wasTaken = progress.givenKeys.erase(key) != 0;
    return progress.sentGlyphs.Insert(glyph) || wasTaken;
  }
  const auto [entry, isNew] = progress.givenKeys.emplace(key, glyph);
  // A new key holds `glyph` already, and `isNew` makes the result true. For a known key the
  // exchange gives the former glyph: the same one needs no entry, another one is replaced.
  return std::exchange(entry->second, glyph) != glyph || isNew;
}

void CffWriteType1Font(FontDownload& download) { Type1Writer(download).WriteFont(); }

void CffAddType1Glyphs(FontDownload& download) { Type1Writer(download).AddGlyphs(); }

}  // namespace kerjet
