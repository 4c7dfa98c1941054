#include "option_parser.h"

#include "reporter.h"
#include "test_errors.h"

namespace dorwin {
namespace {

using P = CBsrOptionParser;

// The text that was read, or the number of the error.
std::string Outcome(const char* text, auto read) {
  P parser(text);
  std::string result;
  const int code = CodeOf([&] { result = read(parser); });
  return code ? "error " + std::to_string(code) : result;
}

struct Case {
  const char* text;
  unsigned flags;
  const char* outcome;
};

TEST(OptionParser, Numbers) {
  const Case unsignedCases[] = {{"0x1F", 0, "31"},
                                {"017", 0, "17"},
                                {"017", P::kOctal, "15"},
                                {" ff", P::kSkipBlanks | P::kHexadecimal, "255"},
                                {"4294967296", 0, "error 2005"},
                                {"4294967296", P::kSaturate, "4294967295"},
                                {"0x100000001", P::kSaturate, "4294967295"},
                                {"0x", 0, "error 2021"},
                                {" 1", 0, "error 2021"}};
  for (const Case& c : unsignedCases)
    EXPECT_EQ(Outcome(c.text, [&](P& p) { return std::to_string(p.ReadUnsigned(c.flags)); }),
              c.outcome)
        << c.text;
  const Case signedCases[] = {{"-2147483648", 0, "-2147483648"},
                              {"-2147483649", 0, "error 2005"},
                              {"+2147483648", P::kSaturate, "2147483647"},
                              {"-", 0, "error 2020"}};
  for (const Case& c : signedCases)
    EXPECT_EQ(Outcome(c.text, [&](P& p) { return std::to_string(p.ReadSigned(c.flags)); }),
              c.outcome)
        << c.text;
}

TEST(OptionParser, Identifiers) {
  const Case cases[] = {{"{7d2e41b8-93a6-4c5f-b1e0-5a84f3c92d67}", P::kBraces,
                         "7D2E41B8-93A6-4C5F-B1E0-5A84F3C92D67"},
                        {"1-2-3-abc-5", 0, "00000001-0002-0003-0ABC-000000000005"},
                        {"{1-2-3-4-5", P::kBraces, "error 2023"},
                        {"1-12345-3-4-5", 0, "error 2005"}};
  for (const Case& c : cases)
    EXPECT_EQ(Outcome(c.text, [&](P& p) { return FormatGuid(p.ReadGuid(c.flags), false); }),
              c.outcome)
        << c.text;
}

TEST(OptionParser, Strings) {
  const Case cases[] = {{R"("a b" "c" d)", P::kSkipBlanks, "a bc"},
                        {R"(\\\q\101\x142\n)", 0, "\\qAB\r\n"},
                        {R"("a\n")", P::kAsWritten, R"("a\n")"},
                        {"\"a\"\n\r\"b\"", P::kLineBreaks, "a\r\nb"},
                        {"a\tb", P::kEndAtBlank, "a"},
                        {"a\tb", 0, "error 2006"},
                        {"\"open", 0, "error 2006"},
                        {"12345678", 0, "12345678"},
                        {"123456789", 0, "error 2007"},
                        {"bare", P::kQuotesRequired, "error 2023"},
                        {"", 0, "error 2024"}};
  for (const Case& c : cases)
    EXPECT_EQ(Outcome(c.text, [&](P& p) { return p.ReadString(c.flags, 8); }), c.outcome) << c.text;
}

TEST(OptionParser, FileSpecifications) {
  const Case cases[] = {{"c:\\a\\*.x", P::kWildcards, "C:\\a\\*.x 271"},
                        {"c:\\a\\*.x", 0, "error 1016"},
                        {"*\\a", P::kWildcards, "error 1016"},
                        {"\"a b/c\"d", 0, "a b\\c.ini 2"},
                        {"a.b/x", 0, "a.b 3"},
                        {"..\\..\\x", P::kMakeFullPath, "C:\\x.ini 2"},
                        {"1:x", 0, "error 1015"},
                        {"/x", 0, "error 2019"}};
  for (const Case& c : cases) {
    const auto read = [&](P& p) {
      const auto [path, flags] = p.ReadFileSpec(c.flags, ".ini", "C:\\base");
      return path + ' ' + std::to_string(flags);
    };
    EXPECT_EQ(Outcome(c.text, read), c.outcome) << c.text;
  }
}

TEST(Reporter, NamesTheFailedOptionAndFallsBackOnUnknownNumbers) {
  struct KnowsX : P {
    using P::P;
    bool Switch(char letter) override { return letter == 'x'; }
  } parser("/X -quiet file");
  CBsrReporter reporter("NQ");
  reporter.output = CBsrReporter::Output::None;
  reporter.context = "Command line";
  const int code = CodeOf([&] { parser.ParseOptions(reporter.context); });
  EXPECT_EQ(reporter.Report(CBsrException(code)),
            "Command line, option -quiet:\nError NQ2001 - \nInvalid option.");

  reporter.context.clear();
  reporter.oneLine = true;
  EXPECT_EQ(reporter.Report(CBsrException(2999)), "error NQ2000 - Undocumented/internal (2999).");
  EXPECT_EQ(reporter.Report(CBsrException(4000, "%1%% of %2%3", "5", "x")), "warning - 5% of x.");
  EXPECT_EQ(reporter.Report(CBsrFileException("C:\\a b", 1003, SystemError::NotReady)),
            "file \"C:\\a b\": fatal error NQ1018 - disk C: cannot be selected.");
}

}  // namespace
}  // namespace dorwin
