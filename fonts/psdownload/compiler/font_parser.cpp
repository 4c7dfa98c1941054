#include "font_parser.h"

#include "font_limits.h"
#include "type1_cipher.h"

namespace kerjet {
namespace {

using enum PsToken::Kind;

constexpr int32_t kMaxFontDicts = 255;
constexpr int32_t kMaxSubrs = 65536;

class FontParser {
 public:
  FontParser(FontTokenizer& tokenizer, CompilerMessages& messages)
      : tokenizer_(tokenizer), messages_(messages), font_(messages) {}

  ParsedFont Parse() {
    while (!done_) {
      switch (const PsToken token = Next(); token.kind) {
        case End:
          messages_.ParseFatal("premature EOF");
        case Integer:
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
  KeywordValues& Keys() { return font_.fontDicts.empty() ? font_.keys : font_.fontDicts.back(); }

  int32_t ReadIntegerFor(Keyword keyword) {
    Keys().Set(keyword, Next());
    return Keys().KeywordInteger(keyword);
  }

  void DispatchKeyword(Keyword keyword) {
    using enum Keyword;
    // Of the base font inside a synthetic one, only the glyphs count.
    if (font_.baseName && keyword != Packed && keyword != Encoding && keyword != CharStrings &&
        keyword != Subrs && keyword != lenIV)
      return;
    // Nothing marks where the next entry of an FDArray begins but that a key comes again.
    if (!font_.fontDicts.empty() && Keys().Seen(keyword)) OpenFD();

    switch (keyword) {
      case FontName:
      case CIDFontName:
        if (font_.name.empty()) return ReadFontName();
        if (!font_.cidKeyed) messages_.ParseFatal("duplicate FontName");
        break;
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
        return Keys().Set(Private, {});
      default:
        break;
    }
    Keys().Set(keyword, Next());
  }

  void HandleExecutable(std::string_view word) {
    if (word == "currentfile") {
      const PsToken next = Next();
      if (next.Is("eexec")) tokenizer_.StartEexec();
      if (next.Is("closefile")) tokenizer_.EndEexec();
    } else if (word == "FontDirectory" && font_.keys.Seen(Keyword::Private) && !font_.baseName) {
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

  void ReadEncoding() {
    PsToken token = Next();
    font_.encoding.reset();
    if (token.Is("StandardEncoding")) return;
    EncodingNames& names = font_.encoding.emplace();
    for (; !token.Is("dup") && !token.Is("def"); token = Next()) {
      if (token.kind == End) messages_.ParseFatal("premature EOF");
    }
    for (; token.Is("dup"); token = Next()) {
      const PsToken code = Next(), name = Next();
      if (code.kind != Integer || code.IntegerValue() < 0 || code.IntegerValue() > 255 ||
          name.kind != Name || !Next().Is("put")) {
        messages_.ParseFatal("bad encoding");
      }
      names[code.IntegerValue()] = name.text;
    }
  }

  // "length RD bytes". None for another shape.
  std::optional<platform::ByteView> ReadCountedBytes(int32_t most) {
    const PsToken length = Next();
    if (length.kind != Integer || length.IntegerValue() < 0 || length.IntegerValue() > most ||
        Next().kind != Word)
      return std::nullopt;
    return tokenizer_.ReadBytes(length.IntegerValue());
  }

  // The NP or ND after a charstring, which may be spelt out.
  bool ReadClosingWord() {
    const PsToken word = Next();
    return (word.Is("noaccess") ? Next() : word).kind == Word;
  }

  void ReadSubrs() {
    const PsToken count = Next();
    if (count.kind != Integer || count.IntegerValue() < 0 || count.IntegerValue() > kMaxSubrs)
      messages_.ParseFatal("bad /Subr count");
    font_.subrs.assign(count.IntegerValue(), {});
    tokenizer_.SkipToToken("array");
    for (size_t slot = 0; slot < font_.subrs.size() && Next().Is("dup"); ++slot) {
      const PsToken index = Next();
      const auto subr = index.kind == Integer ? ReadCountedBytes(UINT16_MAX) : std::nullopt;
      if (!subr || !ReadClosingWord()) messages_.ParseFatal("bad Subr");
      if (static_cast<size_t>(index.IntegerValue()) >= font_.subrs.size())
        messages_.ParseFatal("subr index out of range");
      font_.subrs[index.IntegerValue()] = *subr;
    }
  }

  void ReadCharStrings() {
    tokenizer_.SkipToToken("begin");
    for (PsToken name; !(name = Next()).Is("end");) {
      const auto charstring = name.kind == Name ? ReadCountedBytes(UINT16_MAX) : std::nullopt;
      if (!charstring || font_.glyphs.size() == kMaxGlyphs - 1)
        messages_.ParseFatal("bad CharString format");
      if (name.text.empty()) {
        messages_.ParseWarning("null charstring name (discarded)");
      } else {
        font_.glyphs.push_back({name.text, *charstring});
      }
      if (!ReadClosingWord()) messages_.ParseFatal("bad CharString <%s>", name.text);
    }
    done_ = true;
  }

  void ReadPacked() {
    font_.packedData = ReadCountedBytes(INT32_MAX);
    if (!font_.packedData) messages_.ParseFatal("bad Packed format");
  }

  void ReadFDArray() {
    fdCount_ = ReadIntegerFor(Keyword::FDArray);
    if (fdCount_ < 1 || fdCount_ > kMaxFontDicts) messages_.CompilerFatal("FDArray out-of-range");
    OpenFD();
  }

  void OpenFD() {
    if (std::ssize(font_.fontDicts) >= fdCount_) messages_.ParseFatal("bad FDCount");
    font_.fontDicts.emplace_back(messages_);
  }

  void ReadStartData() {
    if (fdCount_ == 0 || std::ssize(font_.fontDicts) != fdCount_)
      messages_.ParseFatal("bad FDCount");
    if (lastText_.kind != String || lastInteger_.kind != Integer)
      messages_.ParseFatal("bad StartData format");
    font_.cidDataIsHex = lastText_.text == "Hex";
    if (!font_.cidDataIsHex && lastText_.text != "Binary")
      messages_.ParseFatal("bad StartData type");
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
  bool done_ = false;
};

}  // namespace

ParsedFont ParseFontProgram(FontTokenizer& tokenizer, CompilerMessages& messages) {
  return FontParser(tokenizer, messages).Parse();
}

bool DecryptCharstring(platform::ByteView charstring, const KeywordValues& keys, Bytes& plain) {
  const int32_t lenIV = keys.KeywordInteger(Keyword::lenIV, Type1Cipher::kLeadBytes);
  plain.assign(charstring.Bytes().begin(), charstring.Bytes().end());
  if (lenIV < 0) return true;
  Type1Cipher(Type1Cipher::kCharstringKey).DecryptInPlace(plain);
  const bool whole = lenIV <= std::ssize(plain);
  plain.erase(plain.begin(), whole ? plain.begin() + lenIV : plain.end());
  return whole;
}

}  // namespace kerjet
