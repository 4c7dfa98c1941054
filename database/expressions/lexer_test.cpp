#include "lexer.h"

#include <gtest/gtest.h>

#include "expect_error.h"
#include "krv_exception.h"

namespace krv {
namespace {

// The tokens as "kind:text", statements closed by a semicolon.
std::string Describe(const std::string& text, const TKRVSQLParams* params = nullptr) {
  static constexpr const char* kKinds[] = {"",    "word",  "text", "name", "int", "float",
                                           "key", "param", "(",    ")",    ",",   "."};
  TKRVLexer lexer(text, params);
  std::string result;
  while (lexer.NextCommand()) {
    TToken token;
    for (bool more = lexer.GetCurrentToken(token); more; more = lexer.GetNextToken(token)) {
      if (!result.empty()) result += ' ';
      result += kKinds[token.TokenType];
      if (token.TokenType < tktLeftParenthesis) result.append(":").append(token.Text);
    }
    result += " ;";
  }
  return result;
}

TEST(Lexer, SplitsTextIntoStatementsAndTokens) {
  const struct {
    const char* text;
    const char* tokens;
  } cases[] = {
      {" \t\r\n;; -- nothing\n/* at all", ""},
      {"a;b;", "word:a ; word:b ;"},
      {"select 'a;b'", "key:select text:a;b ;"},
      {"a--x\nb/* c\n*/d", "word:a word:b word:d ;"},
      {"1.5E+3 7 .5 2e-1", "float:1.5E+3 int:7 float:.5 float:2e-1 ;"},
      {"1-2+3", "int:1 word:- int:2 word:+ int:3 ;"},
      {"1--2", "int:1 ;"},
      {"t.5 t.a .", "word:t float:.5 word:t . word:a . ;"},
      {"a<>b<=c||d!=e>",
       "word:a word:<> word:b word:<= word:c word:|| word:d! word:= word:e word:> ;"},
      {"'it''s' \"a\"\"b\" '' 'a\nb'", "text:it's text:a\"b text: text:a\nb ;"},
      {"[two words] [a]]b] `select` `a\\b``c`", "name:two words name:a]b word:select word:ab`c ;"},
      {"absolute Select", "word:absolute key:Select ;"},
      {"f(a,b)", "word:f ( word:a , word:b ) ;"},
  };
  for (const auto& c : cases) EXPECT_EQ(Describe(c.text), c.tokens) << c.text;
}

TEST(Lexer, GivesParametersTheirValues) {
  TKRVSQLParams params;
  TKRVSQLParam& first = params.Add();
  first.Name = "p1";
  first.SetAsInteger(5);
  params.Add().SetAsString("x");
  EXPECT_EQ(Describe("? :P1,?", &params), "param:Param1 param:P1 , param:Param2 ;");

  // Behind a named parameter, the first question mark isn't the first parameter.
  TKRVSQLParams mixed;
  for (const char* name : {"a", "Param1"}) {
    TKRVSQLParam& param = mixed.Add();
    param.Name = name;
    param.SetAsString(name);
  }
  TKRVLexer both(":a ?", &mixed);
  TToken mark;
  both.NextCommand();
  both.GetNextToken(mark);
  EXPECT_EQ(mark.ParamValue->GetAsString(), "Param1");

  TKRVLexer lexer(":P1", &params);
  TToken token;
  ASSERT_TRUE(lexer.NextCommand());
  first.SetAsInteger(6);  // the token has a copy
  ASSERT_TRUE(lexer.GetCurrentToken(token));
  EXPECT_EQ(token.ParamValue->GetAsInteger(), 5);
}

TEST(Lexer, ReadsUtf8) {
  EXPECT_EQ(Describe("größe = '€' -- ł"), "word:größe word:= text:€ ;");
  EXPECT_EQ(Describe("'Łódź'"), "text:Łódź ;");
  const struct {
    const char* text;
    int code;
  } broken[] = {{"'\xFF'", 30615}, {"[ł]", 30616}, {"ł", 30616}, {"'\xC0\x80'", 30615}};
  for (const auto& c : broken) {
    EXPECT_KRV_ERROR(Describe(c.text), c.code, "");
  }
  TKRVLexer lexer("'öł\nł' a", nullptr);
  TToken token;
  ASSERT_TRUE(lexer.NextCommand());
  lexer.GetCurrentToken(token);
  EXPECT_EQ(token.ParamValue->GetAsWideString(), u"öł\nł");
  lexer.GetNextToken(token);
  EXPECT_EQ(token.ColumnNum, 4) << "a character is one column";
}

TEST(Lexer, CountsLinesAndColumns) {
  TKRVLexer lexer("a\r\n 'x\ny' b -- c\n/* \n */ d", nullptr);
  ASSERT_TRUE(lexer.NextCommand());
  std::string places;
  TToken token;
  for (bool more = lexer.GetCurrentToken(token); more; more = lexer.GetNextToken(token)) {
    places += std::to_string(token.LineNum) + ":" + std::to_string(token.ColumnNum) + " ";
  }
  EXPECT_EQ(places, "1:1 2:2 3:4 5:5 ");
  EXPECT_EQ(token.TokenType, tktNone);
  EXPECT_EQ(token.LineNum, 5) << "the end of a statement is reported at its last token";
}

TEST(Lexer, RefusesBrokenText) {
  TKRVSQLParams params;
  params.Add().Name = "untyped";
  const struct {
    const char* text;
    int code;
    const char* message;
  } cases[] = {
      {"a (b (c)", 30059, "Missing symbol ')' at line 1, column 6"},
      {"(a))\n", 30060, "Unexpected symbol ')' found at line 1, column 4"},
      {"a\n 'b;c", 30061, "Unterminated string at line 2, column 2"},
      {"a\n /* b", 30061, "Unterminated comment at line 2, column 2"},
      {"/* a; b", 30061, "Unterminated comment at line 1, column 1"},
      {"12abc", 30062, "Invalid numeric symbol 'a' at line 1, column 3"},
      {":nobody", 30358, "Value for parameter 'nobody' not found"},
      {":untyped", 20271, "Parameter \"untyped\" is of an unknown data type"},
  };
  for (const auto& c : cases) {
    try {
      Describe(c.text, &params);
      ADD_FAILURE() << c.text;
    } catch (const EKRVException& e) {
      EXPECT_EQ(e.NativeError, c.code) << c.text;
      EXPECT_EQ(std::string(e.what()).find(c.message), 0u) << e.what();
    }
  }
  params.Items(0).SetAsInteger(1);
  EXPECT_THROW(Describe("?; ?", &params), EKRVException) << "more question marks than parameters";
}

}  // namespace
}  // namespace krv
