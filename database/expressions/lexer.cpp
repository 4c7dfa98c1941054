// One pass over the script. Characters fall into classes by a table; a token's text is a part of
// the script itself wherever no character had to be dropped.

#include "lexer.h"

#include <algorithm>
#include <array>

#include "code_page.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "utf8.h"

namespace krv {

namespace {

enum TCharClass : uint8_t {
  kWordChar,  // continues a word
  kSpace,
  kBreak,  // ends a word or a number and starts a token of its own
  kSign,   // ends a word, may belong to a number's exponent
  kPoint,
  kSemicolon,
};

constexpr std::array<uint8_t, 256> MakeCharClasses() {
  std::array<uint8_t, 256> classes{};
  for (unsigned char c : {' ', '\t', '\r', '\n'}) classes[c] = kSpace;
  for (unsigned char c : {'>', '<', '=', '(', ')', ',', '/', '*', ':', '?', '|'}) {
    classes[c] = kBreak;
  }
  classes['+'] = classes['-'] = kSign;
  classes['.'] = kPoint;
  classes[';'] = kSemicolon;
  return classes;
}
constexpr std::array<uint8_t, 256> kCharClasses = MakeCharClasses();

// The characters that neither end a quoted text nor change lines and columns: most of a long text.
constexpr std::array<bool, 256> MakePlainInQuotes() {
  std::array<bool, 256> plain{};
  std::fill_n(plain.begin(), 0x80, true);
  for (unsigned char c : {'\'', '"', ']', '`', '\\', '\r', '\n'}) plain[c] = false;
  return plain;
}
constexpr std::array<bool, 256> kPlainInQuotes = MakePlainInQuotes();

bool IsDigit(char c) { return c >= '0' && c <= '9'; }

}  // namespace

class TTokenizer {
 public:
  TTokenizer(TKRVLexer& lexer, const TKRVSQLParams* params)
      : lexer_(lexer),
        params_(params),
        next_(lexer.text_.data()),
        end_(next_ + lexer.text_.size()),
        lineStart_(next_) {}

  // Reads up to the end of a statement that has tokens; false at the end of the text.
  bool ReadCommand() {
    depth_ = 0;
    unterminated_ = false;
    for (SkipBlanks(); next_ != end_; SkipBlanks()) {
      if (*next_ != ';') {
        ReadToken();
        continue;
      }
      ++next_;
      if (!lexer_.tokens_.empty()) break;
    }
    if (!lexer_.tokens_.empty()) TakeForName(lexer_.tokens_.back());
    CheckEnd();
    return !lexer_.tokens_.empty();
  }

 private:
  struct TPlace {
    int32_t line = 1;
    int32_t column = 1;
  };

  char Peek(size_t distance) const {
    return static_cast<size_t>(end_ - next_) > distance ? next_[distance] : '\0';
  }
  TCharClass ClassOf(char c) const {
    return static_cast<TCharClass>(kCharClasses[static_cast<unsigned char>(c)]);
  }
  TPlace Here() const { return {line_, static_cast<int32_t>(next_ - lineStart_) + 1}; }
  bool AtComment() const {
    return (*next_ == '-' && Peek(1) == '-') || (*next_ == '/' && Peek(1) == '*');
  }

  // Steps over one byte and keeps count of lines and columns, of which a carriage return takes none
  // and a character of UTF-8 one.
  void Step() {
    const char c = *next_++;
    if (c == '\n') {
      ++line_;
      lineStart_ = next_;
    } else if (c == '\r' || IsContinuation(c)) {
      ++lineStart_;
    }
  }

  void SkipBlanks() {
    while (next_ != end_) {
      if (ClassOf(*next_) == kSpace) {
        Step();
      } else if (*next_ == '-' && Peek(1) == '-') {
        while (next_ != end_ && *next_ != '\n') ++next_;
      } else if (*next_ == '/' && Peek(1) == '*') {
        const TPlace opening = Here();
        const char* const start = next_;
        next_ += 2;
        while (next_ != end_ && !(*next_ == '*' && Peek(1) == '/')) Step();
        if (next_ == end_) {
          // An open comment hides the rest of a statement, as its WHERE, or others. A last remark hides nothing.
          if (lexer_.tokens_.empty() && std::find(start, end_, ';') == end_) return;
          throw EKRVException::CreateFmt(errors::StringUnterminated,
                                         "Unterminated comment at line %d, column %d", opening.line,
                                         opening.column);
        }
        next_ += 2;
      } else {
        return;
      }
    }
  }

  void ReadToken() {
    const TPlace place = Here();
    token_ = {};
    token_.LineNum = place.line;
    token_.ColumnNum = place.column;
    const char* const start = next_;
    switch (*next_) {
      case '\'':
      case '"':
        token_.HasDoubleQuotes = *next_ == '"';
        ReadQuoted(tktQuotedString, *next_);
        break;
      case '[':
        ReadQuoted(tktBracketedString, ']');
        break;
      case '`':
        ReadQuoted(tktString, '`');
        break;
      case '(':
        ++depth_;
        lastOpening_ = place;
        TakeSymbol(tktLeftParenthesis, 1);
        break;
      case ')':
        --depth_;
        lastClosing_ = place;
        TakeSymbol(tktRightParenthesis, 1);
        break;
      case ',':
        TakeSymbol(tktComma, 1);
        break;
      case '+':
      case '-':
      case '*':
      case '/':
      case '=':
        TakeSymbol(tktString, 1);
        break;
      case '|':
        TakeSymbol(tktString, Peek(1) == '|' ? 2 : 1);
        break;
      case '<':
        TakeSymbol(tktString, Peek(1) == '=' || Peek(1) == '>' ? 2 : 1);
        break;
      case '>':
        TakeSymbol(tktString, Peek(1) == '=' ? 2 : 1);
        break;
      case '.':
        if (IsDigit(Peek(1))) {
          ReadNumber();
        } else {
          TakeSymbol(tktDot, 1);
        }
        break;
      default:
        if (IsDigit(*next_)) {
          ReadNumber();
        } else {
          ++next_;
          while (next_ != end_ && ClassOf(*next_) == kWordChar) ++next_;
          token_.Text = {start, next_};
          lineStart_ += token_.Text.size() - CountCharacters(token_.Text);
          ClassifyWord();
        }
    }
    if (!lexer_.tokens_.empty() && token_.TokenType != tktLeftParenthesis)
      TakeForName(lexer_.tokens_.back());
    lexer_.tokens_.push_back(token_);
  }

  // A function's name without a parenthesis behind it is an ordinary name.
  static void TakeForName(TToken& word) {
    if (!IsFunctionName(word.ReservedWord)) return;
    word.ReservedWord = Keyword::None;
    word.TokenType = tktString;
  }

  void TakeSymbol(TTokenType type, size_t length) {
    token_.TokenType = type;
    token_.Text = {next_, length};
    next_ += length;
  }

  // The closing character written twice stands for itself once.
  void ReadQuoted(TTokenType type, char closing) {
    token_.TokenType = type;
    const TPlace opening = Here();
    const char* start = ++next_;
    std::string dropped;  // the text before `start` once something had to be left out
    bool whole = true;
    while (next_ != end_) {
      if (kPlainInQuotes[static_cast<unsigned char>(*next_)]) {
        ++next_;
      } else if (*next_ == closing) {
        if (Peek(1) != closing) break;
        dropped.append(start, ++next_);
        whole = false;
        start = ++next_;
      } else if (closing == '`' && *next_ == '\\') {
        dropped.append(start, next_);
        whole = false;
        start = ++next_;
        if (next_ != end_ && *next_ != closing) Step();
      } else {
        Step();
      }
    }
    if (whole) {
      token_.Text = {start, next_};
    } else {
      dropped.append(start, next_);
      token_.Text = lexer_.unquoted_.emplace_back(std::move(dropped));
    }
    if (next_ == end_) {
      unterminated_ = true;
      lastQuote_ = opening;
    } else {
      ++next_;
      CheckCharacters();
    }
  }

  // A quoted text with a character that code page 1252 lacks has a wide value.
  void CheckCharacters() {
    if (IsPlain(token_.Text) || TextFromUtf8(token_.Text)) return;
    const auto wide = WideTextFromUtf8(token_.Text);
    if (!wide) {
      throw EKRVException::CreateFmt(errors::TextNotUtf8, "Text at line %d, column %d is not UTF-8",
                                     token_.LineNum, token_.ColumnNum);
    }
    if (token_.TokenType != tktQuotedString) {
      throw EKRVException::CreateFmt(
          errors::NameCharacterUnknown,
          "Name '%s' at line %d, column %d has the character '%s', which names cannot have",
          token_.Text, token_.LineNum, token_.ColumnNum, FindUnknownCharacter(*wide));
    }
    TKRVVariant& value = lexer_.values_.emplace_back();
    value.SetAsWideString(*wide);
    token_.ParamValue = &value;
  }

  void ReadNumber() {
    const char* const start = next_;
    bool isInteger = true;
    for (; next_ != end_; ++next_) {
      const char c = *next_;
      if (IsDigit(c)) continue;
      const TCharClass kind = ClassOf(c);
      const bool afterExponent = next_ != start && (next_[-1] == 'E' || next_[-1] == 'e');
      if (kind == kSpace || kind == kBreak || kind == kSemicolon || AtComment() ||
          (kind == kSign && !afterExponent)) {
        break;
      }
      if (kind == kWordChar && c != 'E' && c != 'e') {
        const TPlace place = Here();
        const char* behind = next_ + 1;
        while (behind != end_ && IsContinuation(*behind)) ++behind;
        throw EKRVException::CreateFmt(errors::NumberInvalid,
                                       "Invalid numeric symbol '%s' at line %d, column %d",
                                       std::string_view(next_, behind), place.line, place.column);
      }
      if (kind != kSign) isInteger = false;
    }
    token_.TokenType = isInteger ? tktInt : tktFloat;
    token_.Text = {start, next_};
  }

  void ClassifyWord() {
    const char first = token_.Text.front();
    if (first == ':' || first == '?') {
      ResolveParameter(first == '?');
      return;
    }
    token_.ReservedWord = FindKeyword(token_.Text);
    token_.TokenType = token_.ReservedWord == Keyword::None ? tktString : tktReservedWord;
    CheckCharacters();
  }

  void ResolveParameter(bool byOrder) {
    const TKRVSQLParam* param = nullptr;
    if (byOrder) {
      const size_t index = questionMarks_++;
      token_.Text = lexer_.unquoted_.emplace_back("Param" + std::to_string(questionMarks_));
      // In a text that also has named parameters, the list has the question mark's parameter under
      // this name.
      if (params_) param = params_->FindParam(token_.Text);
      if (!param && params_ && index < params_->Count()) param = &params_->Items(index);
    } else {
      token_.Text.remove_prefix(1);
      if (params_) param = params_->FindParam(token_.Text);
    }
    // In 10:00 without quotes, ":00" is read as a parameter.
    const bool isTime = !lexer_.tokens_.empty() && lexer_.tokens_.back().TokenType == tktInt;
    const std::string_view hint =
        isTime ? ". A date or time needs quotes, as '2026-05-15 10:00'" : "";
    if (!param) {
      throw EKRVException::CreateFmt(errors::ParameterMissing,
                                     "Value for parameter '%s' not found%s", token_.Text, hint);
    }
    if (param->DataType() == BaseType::None) {
      throw EKRVException::CreateFmt(errors::ParameterTypeUnknown,
                                     "Parameter \"%s\" is of an unknown data type%s", param->Name,
                                     hint);
    }
    token_.TokenType = tktParameter;
    token_.ParamValue = &lexer_.values_.emplace_back(*param);
  }

  void CheckEnd() const {
    if (depth_ > 0) {
      throw EKRVException::CreateFmt(errors::ClosingParenthesisMissing,
                                     "Missing symbol ')' at line %d, column %d", lastOpening_.line,
                                     lastOpening_.column);
    }
    if (depth_ < 0) {
      throw EKRVException::CreateFmt(errors::ClosingParenthesisUnexpected,
                                     "Unexpected symbol ')' found at line %d, column %d",
                                     lastClosing_.line, lastClosing_.column);
    }
    if (unterminated_) {
      throw EKRVException::CreateFmt(errors::StringUnterminated,
                                     "Unterminated string at line %d, column %d", lastQuote_.line,
                                     lastQuote_.column);
    }
  }

  TKRVLexer& lexer_;
  const TKRVSQLParams* const params_;
  const char* next_;
  const char* const end_;
  const char* lineStart_;
  int32_t line_ = 1;
  TToken token_;
  size_t questionMarks_ = 0;  // in the whole text
  int64_t depth_ = 0;         // of the statement's parentheses
  bool unterminated_ = false;
  TPlace lastOpening_, lastClosing_, lastQuote_;
};

TKRVLexer::TKRVLexer(std::string text, const TKRVSQLParams* params)
    : text_(std::move(text)), params_(params) {
  Restart();
}
TKRVLexer::~TKRVLexer() = default;

void TKRVLexer::Restart() {
  tokens_.clear();
  tokenizer_ = std::make_unique<TTokenizer>(*this, params_);
}

bool TKRVLexer::NextCommand() {
  tokens_.clear();
  unquoted_.clear();
  values_.clear();
  position_ = 0;
  return tokenizer_->ReadCommand();
}

bool TKRVLexer::GetNextToken(TToken& token) {
  const bool found = PeekNextToken(token);
  if (position_ < tokens_.size()) ++position_;
  return found;
}

bool TKRVLexer::TokenAt(size_t position, TToken& token) const {
  if (position < tokens_.size()) {
    token = tokens_[position];
    return true;
  }
  token = {};
  if (!tokens_.empty()) {
    token.LineNum = tokens_.back().LineNum;
    token.ColumnNum = tokens_.back().ColumnNum;
  }
  return false;
}

}  // namespace krv
