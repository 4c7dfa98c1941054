#include "command_line.h"

#include "ignoring_case.h"
#include "languages.h"
#include "paths.h"
#include "texts.h"

namespace dorwin {
namespace {

class CommandLineParser : public CBsrOptionParser {
 public:
  CommandLineParser(const std::string& line, SetupOptions& options)
      : CBsrOptionParser(line), options_(options) {}

  void Parse(std::string& context) {
    ParseOptions(context);
    std::string file;
    if (!AtEnd() && !options_.removeMode) file = ReadFileSpec(kHostNames).path;
    SkipBlanks();
    StartToken();
    if (!AtEnd()) RaiseAtToken(message::kEndOfLineExpected, TokenEnd::EndOfText);
    options_.configurationFile = file;
  }

  CommandLine result;

 private:
  bool Switch(char letter) override {
    switch (letter) {
      case '?':
        result.usageRequested = true;
        return true;
      case '-':  // --help, the usual form on this host
        result.usageRequested = MatchWord("help");
        return result.usageRequested;
      case 'l':
        if (!MatchWord("us")) throw CBsrException(message::kBadOptionArgument);
        options_.setupLang = "us";
        options_.setupLanguageId = kEnglish;
        options_.interfaceOptionsGiven = true;
        return true;
      case 'n':
        if (MatchWord("ogui"))
          options_.gui = false;
        else if (MatchWord("omsg"))
          options_.errorMessages = false;
        else
          throw CBsrException(message::kBadOptionArgument);
        options_.interfaceOptionsGiven = true;
        return true;
      case 'r':
        options_.removeMode = true;
        if (MatchWord("s")) options_.gui = options_.errorMessages = false;
        if (MatchChar(':')) {
          SkipBlanks();
          options_.appId = ReadAppId(*this);
        }
        return true;
      case 'x':
        result.isTemporaryCopy = true;
        return true;
      default:
        return false;
    }
  }

  bool MatchWord(std::string_view word) {
    if (!platform::StartsWithIgnoringCase(Rest(), word)) return false;
    for (size_t i = 0; i < word.size(); ++i) Take();
    return true;
  }

  SetupOptions& options_;
};

}  // namespace

CommandLine ParseCommandLine(const std::string& line, SetupOptions& options,
                             CBsrReporter& reporter) {
  CommandLineParser parser(line, options);
  reporter.context = "Command line";
  try {
    parser.Parse(reporter.context);
  } catch (const CBsrException& error) {
    if (error.code < message::kGenericError) throw;
    reporter.Report(error);
    parser.result.valid = false;
  }
  reporter.context.clear();
  return parser.result;
}

void ShowUsage() {
  const std::string name = PathPart(ModuleFile(), kName);
  const std::string text = FormatText(
      "%s - DUVO-KEY Enduser Setup, %s for Win32.\n\n"
      "Use: %s Options [SetupIniFileSpec].\n"
      "\nThe following options can be used:\n"
      "  /R[S]:Guid - removes all DUVO-KEY drivers from the system (only Win32),\n"
      "               S disables user interface.\n\n"
      "  »SetupIniFileSpec« specifies where to search for the setup\n  configuration file.",
      {name, kVersionText, name});
  ShowMessage({.text = text, .caption = name});
}

std::string ReadAppId(CBsrOptionParser& parser) {
  return FormatGuid(parser.ReadGuid(CBsrOptionParser::kBraces), true);
}

}  // namespace dorwin
