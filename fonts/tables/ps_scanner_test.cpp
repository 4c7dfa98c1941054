#include "ps_scanner.h"

#include <gtest/gtest.h>

namespace kerjet {
namespace {

using Kind = PsToken::Kind;
using Fault = PsToken::Fault;

TEST(PsScanner, ListsEndAtTheirOwnBrackets) {
  for (std::string_view list : {"[1 {]} (]) %]\n [2] 3]", "{[ {1} (}) }", "[1 } 2]", "[]"}) {
    PsScanner scanner(list);
    const PsToken token = scanner.Next();
    EXPECT_TRUE(token.IsList()) << list;
    EXPECT_EQ(token.text, list.substr(1, list.size() - 2));
    EXPECT_FALSE(scanner.Next());
  }
  // A damaged array isn't closed by what follows it, where that is asked for.
  const std::string_view damaged = "[1 { 2] /Name {x}";
  EXPECT_FALSE(PsScanner(damaged).Next());
  EXPECT_EQ(PsScanner(damaged, PsScanner::Nesting::Whole).Next().text, "1 { 2");
}

TEST(PsScanner, DictionariesAreOpenedOrWhole) {
  const std::string_view text = "<< /A <</B <3e3E>>> >> end";
  PsScanner whole(text, PsScanner::Nesting::Whole), opened(text);
  EXPECT_EQ(whole.Next().text, " /A <</B <3e3E>>> ");
  EXPECT_TRUE(whole.Next().Is("end"));
  for (std::string_view expected : {"<<", "A", "<<", "B", "3e3E", ">", ">", ">", ">", "end"})
    EXPECT_EQ(opened.Next().text, expected);
}

TEST(PsScanner, TellsWhatIsWrong) {
  const std::tuple<std::string_view, Kind, Fault> cases[] = {
      {"% no line end", Kind::End, Fault::Unclosed}, {"(a\\)", Kind::End, Fault::Unclosed},
      {"[1 (2]", Kind::End, Fault::Unclosed},        {"<< /A", Kind::End, Fault::Unclosed},
      {"<12", Kind::Word, Fault::Unclosed},          {"<12~", Kind::Word, Fault::BadHexDigit},
      {"<~z~", Kind::Word, Fault::Unclosed},         {"<~{~>", Kind::Word, Fault::BadASCII85Digit},
      {"<~z~z", Kind::Word, Fault::BadASCII85End},
  };
  for (const auto& [text, kind, fault] : cases) {
    const PsToken token = PsScanner(text, PsScanner::Nesting::Whole).Next();
    EXPECT_EQ(token.kind, kind) << text;
    EXPECT_EQ(token.fault, fault) << text;
  }
  PsScanner scanner("<12x /Name");
  for (std::string_view expected : {"<", "12x", "Name"}) EXPECT_EQ(scanner.Next().text, expected);
}

}  // namespace
}  // namespace kerjet
