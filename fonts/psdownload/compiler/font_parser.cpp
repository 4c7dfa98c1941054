/*
 * Walks the tokens of a Type 1 or CID-keyed font program and gathers its keys, encoding,
 * subroutines and glyphs into a ParsedFont. Known literal names go to DispatchKeyword and
 * executable words to HandleExecutable; both may take further tokens, or hand the scanner to a
 * table reader. Values land in the font's own keys or in the newest font dictionary, as Keys
 * decides. The loop ends with the glyphs, with the CharStrings of a Packed font, after StartData,
 * or at the end of the input.
 */
#include "font_parser.h"

#include "type1_cipher.h"

namespace kerjet {
namespace {

using enum PsToken::Kind;

// Keeps a dictionary's index within the single byte that a CFF FDSelect table has for it.
constexpr int32_t kMaxFontDicts = 255;

class FontParser {
 public:
  FontParser(FontTokenizer& tokenizer, CompilerMessages& messages)
      : tokenizer_(tokenizer), messages_(messages), font_(messages) {}

  ParsedFont Parse() {
    while (!done_) {
      switch (const PsToken token = Next(); token.kind) {
        case End:
          if (!sawCharStrings_) messages_.ParseFatal("premature EOF");
          done_ = true;
          break;
        case Integer:
          // StartData has its operands before it, as in "(Binary) 5000 StartData", so the last
          // integer and string are remembered.
          lastInteger_ = token;
          break;
        case String:
          lastText_ = token;
          break;
        case Word:
          HandleExecutable(token.text);
          break;
        case Name:
          if (const auto keyword = FindKeyword(token.text)) DispatchKeyword(*keyword);
          break;
        default:
          break;
      }
    }
    return std::move(font_);
  }

 private:
  PsToken Next() { return tokenizer_.NextToken(); }
  KeywordValues& Keys() { return inFontDict_ ? font_.fontDicts.back() : font_.keys; }

  int32_t ReadIntegerFor(Keyword keyword) {
    Keys().Set(keyword, Next());
    return Keys().KeywordInteger(keyword);
  }

  // Cases that break have the next token stored as the key's value; those that return have dealt
  // with the key themselves. A value left unread, as after a duplicate /FontName, just passes
  // through the main loop.
  void DispatchKeyword(Keyword keyword) {
    using enum Keyword;
    // Of the base font inside a synthetic one, only the glyphs count.
    if (font_.baseName && keyword != Packed && keyword != Encoding && keyword != CharStrings &&
        keyword != Subrs && keyword != lenIV)
      return;
    // As on the screen, the first value of a font dictionary's key counts.
    if (inFontDict_ && Keys().Seen(keyword)) return;

    switch (keyword) {
      case FontName:
      case CIDFontName:
        if (font_.name.empty()) return ReadFontName();
        if (font_.cidKeyed) break;
        return messages_.ParseWarning("duplicate /FontName (ignored)");
      case FamilyBlues:
        if (!Keys().Seen(FamilyBlues) || Keys().Seen(WeightVector)) break;
        return messages_.ParseWarning("duplicate /FamilyBlues (ignored)");
      case FontType:
        if (const int32_t type = ReadIntegerFor(keyword); type != 1)
          messages_.ParseFatal("FontType %d unsupported", type);
        return;
      case CIDFontType:
        if (const int32_t type = ReadIntegerFor(keyword); type != 0)
          messages_.ParseFatal("CIDFontType %d unsupported", type);
        return;
      case lenIV:
        ReadIntegerFor(keyword);
        return;
      case Encoding:
        return ReadEncoding();
      case Subrs:
        return ReadSubrs();
      case CharStrings:
        return ReadCharStrings();
      case Packed:
        return ReadPacked();
      case CIDInit:
        font_.cidKeyed = true;
        return;
      case FDArray:
        return ReadFDArray();
      case Private:
        // Only marks the key as seen, which the test for FontDirectory needs. No token is taken,
        // so the dictionary's entries reach the main loop.
        return Keys().Set(Private, {});
      default:
        break;
    }
    Keys().Set(keyword, Next());
  }

  void HandleExecutable(std::string_view word) {
    if (word == "CharStrings") {
      ReadCharStrings();
    } else if (word == "put") {
      // The font dictionary is complete, and keys go to the font itself again.
      inFontDict_ = false;
    } else if (word == "dup" && fdCount_ > 0 && BeginsFontDict(tokenizer_.Scanner())) {
      OpenFD();
    } else if (word == "currentfile") {
      const PsToken next = Next();
      if (next.Is("eexec")) tokenizer_.StartEexec();
      if (next.Is("closefile")) tokenizer_.EndEexec();
    } else if (word == "FontDirectory" && font_.keys.Seen(Keyword::Private) && !font_.baseName) {
      // Reached once at most, after the synthetic font's own Private. Its encoding is set aside
      // and its subroutines are dropped, to make room for those of the base font that follows:
      // ReadSubrs would otherwise keep the first set.
      const PsToken name = Next();
      if (name.kind != Name) messages_.ParseFatal("expecting synthetic base name\n");
      font_.baseName = name.text;
      font_.syntheticEncoding = std::exchange(font_.encoding, std::nullopt);
      font_.subrs.clear();
    } else if (word == "StartData" && font_.cidKeyed) {
      ReadStartData();
    }
  }

  void ReadFontName() {
    const PsToken name = Next();
    if (name.kind != Name) font_.keys.BadValue(Keyword::FontName);
    font_.name = name.text;
  }

  // The tables are read as for the screen, which shows every font that can be printed.
  template <typename Table>
  Table ReadTable(Table (*read)(PsScanner&)) {
    try {
      return read(tokenizer_.Scanner());
    } catch (const platform::DamagedData&) {
      messages_.CompilerFatal("premature end of input");
    }
  }

  void ReadEncoding() {
    const std::optional<Type1Encoding> encoding = ReadTable(ReadType1Encoding);
    // Without a result the earlier encoding stays. A standard one clears it, as none stands for
    // StandardEncoding.
    if (!encoding) return;
    font_.encoding.reset();
    if (!encoding->isStandard) font_.encoding = encoding->names;
  }

  // A font may have several sets of subroutines, for devices of different resolution. The first set
  // counts.
  void ReadSubrs() {
    // A later set is read as well, to get past it, and then dropped. An empty set leaves room for
    // the next.
    auto subrs = ReadTable(ReadType1Subrs);
    if (font_.subrs.empty()) font_.subrs = std::move(subrs);
  }

  void ReadCharStrings() {
    font_.glyphs = ReadTable(ReadType1Glyphs);
    if (std::erase_if(font_.glyphs, [](const Type1Glyph& glyph) { return glyph.name.empty(); }))
      messages_.ParseWarning("null charstring name (discarded)");
    // Some programs define their subroutines last.
    if (!font_.glyphs.empty() && font_.subrs.empty()) FindSubrs();
    sawCharStrings_ = true;
    // An empty dictionary doesn't end the parse, since a later CharStrings may bring the glyphs.
    // With Packed data none are needed.
    done_ = font_.packedData || !font_.glyphs.empty();
  }

  // Looks ahead with the bare scanner, so other keys on the way are skipped and faults go
  // unreported. The parse ends right after this, as there are glyphs. At closefile or the end of
  // the input the search gives up and leaves the subroutines empty.
  void FindSubrs() {
    PsScanner& scanner = tokenizer_.Scanner();
    for (PsToken token;
         font_.subrs.empty() && (token = scanner.Next()) && !token.Is("closefile");) {
      if (token.kind == Name && token.text == "Subrs") ReadSubrs();
    }
  }

  // Reads "length RD bytes". None if the tokens are others.
  std::optional<platform::ByteView> ReadCountedBytes(int32_t most) {
    // The word is read only if the length was good. "5 RD abcde" gives "abcde", as ReadBytes skips
    // the blank.
    const PsToken length = Next();
    if (length.kind != Integer || length.IntegerValue() < 0 || length.IntegerValue() > most ||
        Next().kind != Word)
      return std::nullopt;
    return tokenizer_.ReadBytes(length.IntegerValue());
  }

  void ReadPacked() {
    font_.packedData = ReadCountedBytes(INT32_MAX);
    if (!font_.packedData) messages_.ParseFatal("bad Packed format");
  }

  void ReadFDArray() {
    fdCount_ = ReadIntegerFor(Keyword::FDArray);
    if (fdCount_ < 1 || fdCount_ > kMaxFontDicts) messages_.CompilerFatal("FDArray out-of-range");
  }

  // Until the next "put", Keys refers to the new dictionary. With an FDArray of 2, a third one is
  // fatal here.
  void OpenFD() {
    if (std::ssize(font_.fontDicts) >= fdCount_) messages_.ParseFatal("bad FDCount");
    font_.fontDicts.emplace_back(messages_);
    inFontDict_ = true;
  }

  void ReadStartData() {
    if (fdCount_ == 0 || std::ssize(font_.fontDicts) != fdCount_)
      messages_.ParseFatal("bad FDCount");
    if (lastText_.kind != String || lastInteger_.kind != Integer)
      messages_.ParseFatal("bad StartData format");
    font_.cidDataIsHex = lastText_.text == "Hex";
    if (!font_.cidDataIsHex && lastText_.text != "Binary")
      messages_.ParseFatal("bad StartData type");
    // Hexadecimal data runs up to its ">" whatever the count says; binary data has exactly that
    // many bytes.
    font_.cidData = font_.cidDataIsHex ? tokenizer_.ReadHexBytes()
                                       : tokenizer_.ReadBytes(lastInteger_.IntegerValue());
    done_ = true;
  }

  FontTokenizer& tokenizer_;
  CompilerMessages& messages_;
  ParsedFont font_;
  PsToken lastInteger_;
  PsToken lastText_;
  int32_t fdCount_ = 0;
  bool inFontDict_ = false;
  bool sawCharStrings_ = false;  // perhaps only their dictionary, to be filled later
  bool done_ = false;
};

}  // namespace

ParsedFont ParseFontProgram(FontTokenizer& tokenizer, CompilerMessages& messages) {
  return FontParser(tokenizer, messages).Parse();
}

bool DecryptCharstring(platform::ByteView charstring, const KeywordValues& keys, Bytes& plain) {
  const int32_t lenIV = keys.KeywordInteger(Keyword::lenIV, Type1Cipher::kLeadBytes);
  plain.assign(charstring.Bytes().begin(), charstring.Bytes().end());
  // A negative lenIV means that the charstring isn't encrypted.
  if (lenIV < 0) return true;
  Type1Cipher(Type1Cipher::kCharstringKey).DecryptInPlace(plain);
  // With a lenIV of 4, 10 bytes leave 6, while 3 bytes leave `plain` empty and give false.
  const bool whole = lenIV <= std::ssize(plain);
  plain.erase(plain.begin(), whole ? plain.begin() + lenIV : plain.end());
  return whole;
}

}  // namespace kerjet
