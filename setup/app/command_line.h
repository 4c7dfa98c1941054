// The setup's command line: switches, then the name of a configuration file.
//
//   /?   /lus   /nogui   /nomsg   /R[S][:{id}]   /X
#pragma once

#include <string>

#include "option_parser.h"
#include "reporter.h"
#include "setup_options.h"

namespace dorwin {

struct CommandLine {
  bool usageRequested = false;
  bool isTemporaryCopy = false;
  bool valid = true;  // nothing had to be reported
};

// An error in an option is reported and ends the parsing: what stood before it counts. In remove
// mode a file name is such an error. A fatal error is thrown as CBsrException.
CommandLine ParseCommandLine(const std::string& line, SetupOptions& options,
                             CBsrReporter& reporter);

void ShowUsage();

// An application id in braces, returned in capitals.
std::string ReadAppId(CBsrOptionParser& parser);

}  // namespace dorwin
