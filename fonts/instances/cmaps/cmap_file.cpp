// The parts of a CMap resource that the reader uses:
//
//   begincmap
//   /90ms-RKSJ-H usecmap
//   /Registry (...) def  /Ordering (Japan1) def  /CMapName /90ms-RKSJ-V def  /WMode 1 def
//   1 begincodespacerange  <8140> <9ffc>               endcodespacerange
//   1 begincidrange        <8141> <8142> 7887          endcidrange     also notdefrange
//   1 begincidchar         <8143> 8268                 endcidchar      also notdefchar
//   2 usefont
//   2 beginbfrange         <20> <7e> <20>  <a1> <a2> [/one /two]  endbfrange
//   2 beginbfchar          <80> /Euro  <81><81> /bullet           endbfchar
//   endcmap
#include "cmap_file.h"

#include <algorithm>
#include <charconv>

namespace kerjet {
namespace {

// Bounds the work that a small file can ask for: one line may cover 256 rows. The largest real
// CMaps add some 20,000.
constexpr size_t kMaxRowsAdded = 1 << 20;

// The text points into the file's bytes and isn't copied, so a token is valid only as long as they
// are. A default token is the end of the input.
struct Token {
  enum Kind { End, Word, Name, Text, Hex, Other };

  Kind kind = End;
  std::string_view text = {};  // without the slash or the brackets

  // The kind must match too: the string (WMode) isn't the name /WMode.
  bool Is(Kind wanted, std::string_view content) const { return kind == wanted && text == content; }
};

// The unread rest of the text is the whole state, so a copy of the tokenizer is a cheap bookmark.
// Peek reads ahead on a copy, and RangeReader goes back by restoring one.
class Tokenizer {
 public:
  explicit Tokenizer(std::string_view text) : rest_(text) {}

  Token Next() {
    SkipSpaceAndComments();
    if (rest_.empty()) return {};
    // This must come before the switch, where the first "<" would be taken for the start of a
    // hexadecimal string.
    if (rest_.starts_with("<<")) return {Token::Other, Take(2)};
    switch (rest_[0]) {
      case '/':
        Take(1);
        return {Token::Name, TakeWord()};
      case '(':
        return {Token::Text, TakeBracketed(')')};
      case '<':
        return {Token::Hex, TakeBracketed('>')};
      default:
        // Every branch consumes at least one character, since space and comments are already gone.
        // That is what brings the reading loops to an end.
        return IsDelimiter(rest_[0]) ? Token{Token::Other, Take(1)}
                                     : Token{Token::Word, TakeWord()};
    }
  }

  Token Peek() const { return Tokenizer(*this).Next(); }

 private:
  // The parameter is unsigned so that bytes from 0x80 up don't turn negative and count as space.
  static bool IsSpace(unsigned char c) { return c <= ' '; }
  static bool IsDelimiter(char c) {
    return c == '(' || c == ')' || c == '<' || c == '>' || c == '[' || c == ']' || c == '{' ||
           c == '}' || c == '/' || c == '%';
  }

  std::string_view Take(size_t length) {
    // The length may exceed what is left, even as npos; substr cuts it. The prefix is then removed
    // by the length really taken, because remove_prefix mustn't go past the end.
    const std::string_view taken = rest_.substr(0, length);
    rest_.remove_prefix(taken.size());
    return taken;
  }
  std::string_view TakeWord() {
    return Take(std::ranges::find_if(rest_, [](char c) { return IsSpace(c) || IsDelimiter(c); }) -
                rest_.begin());
  }
  std::string_view TakeBracketed(char closing) {
    Take(1);
    // If the closing bracket is missing, the rest of the text becomes the content, and the Take
    // after it finds nothing to remove.
    const std::string_view content = Take(rest_.find(closing));
    Take(1);
    return content;
  }
  void SkipSpaceAndComments() {
    while (!rest_.empty() && (IsSpace(rest_[0]) || rest_[0] == '%')) {
      // A comment is removed up to its line break, which the next round drops as space. A comment
      // on an unfinished last line takes all that is left.
      Take(rest_[0] == '%' ? rest_.find_first_of("\r\n") : 1);
    }
  }

  std::string_view rest_;
};

std::optional<uint32_t> NumberOf(std::string_view digits, int base) {
  uint32_t value;
  const char* end = digits.data() + digits.size();
  const auto [stop, error] = std::from_chars(digits.data(), end, value, base);
  // The whole text must be digits of the base. Empty text, a stray character or a value beyond 32
  // bits gives no number.
  if (error != std::errc() || stop != end) return std::nullopt;
  return value;
}

// A hexadecimal string of one to four bytes.
std::optional<RangeValue> CodeOf(const Token& token) {
  if (token.kind != Token::Hex || token.text.size() > 8) return std::nullopt;
  const std::optional<uint32_t> number = NumberOf(token.text, 16);
  if (!number) return std::nullopt;
  // The length follows from the digits written, not from the value: <20> is a one-byte code and
  // <0020> a two-byte one.
  return RangeValue{*number, static_cast<uint8_t>((token.text.size() + 1) / 2)};
}

std::optional<RangeValue> DestinationOf(const Token& token) {
  // A destination has three forms: /Euro is a glyph name, the word 7887 a decimal CID of at most
  // 65535, and a hexadecimal string a code with its length. Anything else gives no value, and the
  // entry is dropped.
  if (token.kind == Token::Name) return RangeValue{.glyphName = InternString(token.text)};
  if (token.kind != Token::Word) return CodeOf(token);
  const std::optional<uint32_t> cid = NumberOf(token.text, 10);
  if (!cid || *cid > UINT16_MAX) return std::nullopt;
  return RangeValue{*cid};
}

bool EndsBlock(const Token& token) {
  // The end of the text counts as the end of a block, so a truncated file doesn't keep the block
  // loops running.
  return token.kind == Token::End || (token.kind == Token::Word && token.text.starts_with("end"));
}

// One pass over the file fills the trees. The operators of a CMap follow their operands, so Read
// keeps the previous token at hand and leaves the blocks to ReadCodeSpace and ReadMappings.
class RangeReader {
 public:
  RangeReader(std::string_view text, CMapTrees& trees) : tokens_(text), trees_(trees) {}

  bool Read() {
    Token previous;
    for (Token token; (token = tokens_.Next()).kind != Token::End; previous = token) {
      if (token.kind != Token::Word) continue;
      if (token.text == "endcmap" || token.text == "endrearrangedfont") {
        // The long codes are finished once, after their last mapping. This is the only way to
        // success, and a file that ran past the row limit fails even here.
        trees_.longCodes.Finish();
        return rowsAdded_ <= kMaxRowsAdded;
      }
      // In "/WMode 1 def" the value is the word and the key is the token before it. Any word but 1
      // means horizontal.
      if (previous.Is(Token::Name, "WMode")) trees_.vertical = token.text == "1";
      // The number applies to all ranges after it, until the next usefont. It is cut to 16 bits,
      // and a missing number gives font 0.
      if (token.text == "usefont") fontNumber_ = NumberOf(previous.text, 10).value_or(0) & 0xFFFF;
      if (token.text == "begincodespacerange") ReadCodeSpace();
      if (token.text.starts_with("begincid") || token.text.starts_with("beginbf")) {
        ReadMappings(token.text.ends_with("range"), trees_.oneByteMap, trees_.twoByteMap);
      }
      if (token.text.starts_with("beginnotdef")) {
        ReadMappings(token.text.ends_with("range"), trees_.oneByteNotdef, trees_.twoByteNotdef);
      }
    }
    // The text ran out before the closing word, so the file is incomplete and what was read
    // doesn't count.
    return false;
  }

 private:
  void ReadCodeSpace() {
    for (Token token; !EndsBlock(token = tokens_.Next());) {
      const std::optional<RangeValue> first = CodeOf(token);
      const std::optional<RangeValue> last = CodeOf(NextInBlock());
      // A pair with a missing or different length is skipped. The reading goes on with the next
      // token.
      if (!first || !last || first->codeLength != last->codeLength) continue;
      // For the code space only the presence of a range matters, so its value stays empty.
      // One-byte ranges aren't stored.
      if (first->codeLength == 2) Add(trees_.codeSpace, first->number, last->number, {});
      if (first->codeLength > 2)
        trees_.longCodes.AddSpace(first->number, last->number, first->codeLength);
    }
  }

  void ReadMappings(bool ofRanges, RangeTree& oneByte, RangeTree& twoByte) {
    for (Token token; !EndsBlock(token = tokens_.Next());) {
      const std::optional<RangeValue> first = CodeOf(token);
      // A single code is a range whose ends are equal, which lets both kinds of block share the
      // code below.
      std::optional<RangeValue> last = first;
      Token destination = NextInBlock();
      // The engine's own writer gives both ends of a range also under "beginbfchar".
      if (ofRanges || (destination.kind == Token::Hex && tokens_.Peek().kind == Token::Name)) {
        last = CodeOf(destination);
        destination = NextInBlock();
      }
      // The address tells which block is being read: long codes are kept for real mappings, not
      // for the notdef ones.
      if (first && last && first->codeLength > 2 && &twoByte == &trees_.twoByteMap) {
        AddLongCodes(*first, *last, destination);
      }
      // An entry that isn't usable is still read to its end, so that the next one starts at the
      // right token.
      const bool usable =
          first && last && first->codeLength == last->codeLength && first->codeLength <= 2;
      const auto add = [&](uint32_t from, uint32_t to, const Token& target) {
        if (const std::optional<RangeValue> value = DestinationOf(target)) {
          Add(first->codeLength == 1 ? oneByte : twoByte, from, to, *value);
        }
      };
      if (!destination.Is(Token::Other, "[")) {
        if (usable) add(first->number, last->number, destination);
        continue;
      }
      // With <a1> <a2> [/one /two], a1 gets /one and a2 gets /two, each as a range of one code.
      // Surplus items are read but not added.
      uint32_t code = usable ? first->number : 0;
      for (Token item; (item = NextInBlock()).kind != Token::End && !item.Is(Token::Other, "]");
           ++code) {
        if (usable && code <= last->number) add(code, code, item);
      }
    }
  }

  // Keeps a mapping of long codes only if it leads to CIDs.
  void AddLongCodes(const RangeValue& first, const RangeValue& last, const Token& destination) {
    const std::optional<RangeValue> value = DestinationOf(destination);
    if (!value || !value->IsCID() || first.codeLength != last.codeLength) return;
    trees_.longCodes.AddMapping(first.number, last.number, first.codeLength, value->number);
  }

  // Leaves the block's closing word in place, so that a short entry doesn't swallow it.
  Token NextInBlock() {
    const Tokenizer before = tokens_;
    const Token token = tokens_.Next();
    if (!EndsBlock(token)) return token;
    tokens_ = before;
    // The end of the block looks like the end of the text to the caller, which stops its entry
    // there and lets its own loop meet the closing word.
    return {};
  }

  void Add(RangeTree& tree, uint32_t first, uint32_t last, RangeValue value) {
    // A reversed range must go before the row count, since the unsigned subtraction would wrap.
    if (first > last) return;
    // Rows are counted by the high byte: <8140> to <9ffc> covers 0x81 to 0x9f, which makes 31.
    rowsAdded_ += (last >> 8) - (first >> 8) + 1;
    value.fontNumber = fontNumber_;
    // Past the limit nothing more is added, but the count stays too high, and by that Read knows
    // that it must fail.
    if (rowsAdded_ <= kMaxRowsAdded) tree.AddRange(first, last, value);
  }

  Tokenizer tokens_;
  CMapTrees& trees_;
  int32_t fontNumber_ = 0;
  size_t rowsAdded_ = 0;
};

}  // namespace

std::optional<CMapHeader> ReadCMapHeader(platform::ByteView file) {
  // Headers, with their licence, take some 3 KB; a large file of another kind isn't read through.
  constexpr size_t kMaxHeaderBytes = 1 << 16;

  Tokenizer tokens(file.Text().substr(0, kMaxHeaderBytes));
  CMapHeader header;
  bool begun = false;
  Token previous;
  for (Token token; (token = tokens.Next()).kind != Token::End; previous = token) {
    if (token.kind == Token::Word) {
      if (token.text == "begincmap") begun = true;
      // The name stands before the operator, as in "/90ms-RKSJ-H usecmap". It is accepted before
      // begincmap as well as after.
      if (token.text == "usecmap" && previous.kind == Token::Name) header.useCMap = previous.text;
      const bool opensRanges = token.text.ends_with("range") || token.text.ends_with("char");
      // Everything wanted stands before the first block of ranges, so the reading stops there.
      // Words with these endings don't count before begincmap.
      if (begun && (opensRanges || token.text == "endcmap")) break;
    } else if (previous.kind == Token::Name) {
      // Here the key is the previous token and the value is the current one, a name or a string.
      // If a key occurs twice, the later value wins.
      if (previous.text == "CMapName") header.name = token.text;
      if (previous.text == "Registry") header.registry = token.text;
      if (previous.text == "Ordering") header.ordering = token.text;
    }
  }
  // The name is required, because CMaps are found by it. The other entries may stay empty.
  if (!begun || header.name.empty()) return std::nullopt;
  return header;
}

bool LoadCMapFile(platform::ByteView file, CMapTrees& trees) {
  return RangeReader(file.Text(), trees).Read();
}

}  // namespace kerjet
