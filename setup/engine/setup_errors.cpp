#include "setup_errors.h"

#include "install_exception.h"
#include "setup_options.h"
#include "texts.h"

namespace dorwin {

using namespace message;

std::string MessageOf(const CBsrException& error, std::string (*lookUp)(int)) {
  constexpr int kCannotWriteRegistry =
      kFirstInstallError + static_cast<int>(InstallCode::RegistryWrite);
  constexpr std::pair<int, int> kMessages[] = {{status::kInternalError, kInternalError},
                                               {status::kNotAdministrator, kNeedAdministrator},
                                               {status::kAborted, kProgramAborted},
                                               {status::kNoProgramManager, kNoProgramManager},
                                               {status::kCannotCreateFolder, kUnableToCreateFolder},
                                               {status::kRegistryError, kCannotWriteRegistry},
                                               {status::kCannotCreateGroup, kCannotCreateGroup},
                                               {status::kNoTempFolder, kNoTempFolder},
                                               {status::kMachineBusy, kOtherSetupBusy}};
  if (error.code == status::kNoSpace) return {};
  if (error.code == status::kRegistryError && !error.arguments[0].empty())
    return FormatText(lookUp(kRegistryUnreadable), {error.arguments[0]});
  for (const auto& [code, text] : kMessages)
    if (code == error.code) return FormatText(lookUp(text), {error.arguments[0]});
  const std::string numbered = error.code > 0 ? lookUp(error.code) : "";
  return numbered.empty() ? FormatText(lookUp(kUnhandledError), {std::to_string(error.code)})
                          : FormatArgs(numbered, error.arguments);
}

}  // namespace dorwin
