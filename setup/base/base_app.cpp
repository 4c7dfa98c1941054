#include "base_app.h"

#include <csignal>
#include <iostream>

#include "named_file.h"
#include "paths.h"
#include "texts.h"

namespace dorwin {
namespace {

using namespace message;

void ConsoleEvent(int signal) {
  for (std::string_view text : {"\n", kApplicationName, ": Program aborted.\n"})
    if (write(STDOUT_FILENO, text.data(), text.size()) < 0) break;
  std::signal(signal, SIG_DFL);
  std::raise(signal);
}

}  // namespace

CBsrApp::CBsrApp() : reporter(kMessagePrefix) {
  for (int signal : {SIGINT, SIGQUIT, SIGHUP, SIGTERM})
    if (std::signal(signal, ConsoleEvent) == SIG_IGN) std::signal(signal, SIG_IGN);
  // With these handlers a write fails with an error instead of ending the process. A run goes on
  // when nobody reads its output any more, and is undone where a file would exceed the size limit.
  // A viewer that the setup starts would inherit SIG_IGN, but it doesn't inherit a handler.
  for (int signal : {SIGPIPE, SIGXFSZ}) std::signal(signal, [](int) {});
}

int CBsrApp::ReportException() {
  try {
    throw;
  } catch (const CBsrAbortException& abort) {
    return abort.exitCode;
  } catch (const CBsrException& error) {
    reporter.Report(error);
  } catch (const std::bad_alloc&) {
    reporter.Report(CBsrException(kOutOfMemory));
  } catch (const std::exception& error) {
    reporter.Report(CBsrException(kGenericFatalError, error.what()));
  }
  return reporter.answer;
}

void CBsrApp::RunTextMode() { std::cerr << "[Press any key to continue]"; }

void CBsrApp::SelectUILanguage(std::string_view expectedName, uint16_t language) {
  language_ = PrimaryLanguage(language) ? language | kDefaultSublanguage : ReadSystemLanguage();
  const std::string code = LanguageCode(language_);
  if (PrimaryLanguage(language_) != kEnglish &&
      (code.empty() || !LoadLanguageModule(expectedName, code)))
    language_ = kEnglish | kDefaultSublanguage;
  SetWindowLanguage(FindLanguage(language_)->locale);
}

bool CBsrApp::LoadLanguageModule(std::string_view expectedName, const std::string& code) {
  LanguageModules modules(ModuleFile(), std::string(expectedName), false);
  CBsrFile module(modules.Path(code));
  try {
    if (!modules.CheckLanguageModule(code)) return false;
    std::string bytes;
    if (!Succeeds([&] { module.Open(FileAccess::Read); }) || !module.Handle().ReadRest(bytes))
      throw CBsrException(kModuleVersionInvalid);
    SetLanguageModule(std::move(bytes));
    return true;
  } catch (CBsrException& error) {
    error.context = FormatArgs(GetText(kModuleContext),
                               std::array{DisplayForm(module.GetName(), 0, kRelativeForm)});
    const auto output = std::exchange(reporter.output, CBsrReporter::Output::None);
    const std::string text = reporter.Report(error);
    reporter.output = output;
    reporter.ShowMessageBox(text + "\n\n" + GetText(kModuleIgnored));
    return false;
  }
}

}  // namespace dorwin
