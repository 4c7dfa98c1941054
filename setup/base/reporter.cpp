#include "reporter.h"

#include <iostream>

#include "paths.h"
#include "texts.h"

namespace dorwin {
namespace {

using namespace message;

int GenericNumber(int number) {
  if (number < kGenericError) return kGenericFatalError;
  return number < kGenericWarning ? kGenericError : kGenericWarning;
}

Level LevelOf(int number) {
  if (number < kGenericError) return Level::Fatal;
  return number < kGenericWarning ? Level::Error : Level::Warning;
}

std::string WithCapitalLines(std::string text) {
  for (size_t i = 0; i < text.size(); ++i)
    if (i == 0 || text[i - 1] == '\n') text[i] = platform::UpperCase(text[i]);
  return text;
}

}  // namespace

std::string CBsrReporter::Report(const CBsrException& exception) {
  int number = exception.code;
  level_ = LevelOf(number);
  answer = static_cast<int>(level_);
  if (number == kOutOfMemory) {
    ShowMessageBox(WithCapitalLines(GetText(kFatalErrorWord) + ' ' + prefix_ +
                                    std::to_string(number) + " - " + GetText(number) + '.'));
    return {};
  }

  const bool generic = number == GenericNumber(number);
  const std::string pattern = generic ? exception.arguments[0] : GetMessageText(number);
  std::string body = FormatArgs(pattern, std::span(exception.arguments).subspan(generic ? 1 : 0));
  if (pattern.empty()) {
    body = FormatText(builtInTexts.empty() ? GetText(kUndocumented) : "undocumented/internal (%u)",
                      {std::to_string(static_cast<uint32_t>(number))});
    number = GenericNumber(number);
  }

  std::string text = WriteContext(exception) + WriteLevel();
  if (!generic) text += prefix_ + std::to_string(number) + ' ';
  text += (oneLine ? "- " : "- \n") + body + '.';
  if (!oneLine) text = WithCapitalLines(text);
  if (output == Output::MessageBox) ShowMessageBox(text);
  if (output == Output::Console) PrintToConsole(text);
  return text;
}

void CBsrReporter::ShowMessageBox(const std::string& text) {
  using enum MessageBox::Buttons;
  const auto icon = level_ == Level::Fatal ? MessageBox::Icon::Error : MessageBox::Icon::Warning;
  const Answer unattended = buttons == Ok      ? Answer::Ok
                            : buttons == YesNo ? Answer::No
                                               : Answer::Abort;
  const Answer pressed = ShowMessage({text, icon, buttons, unattended, GetText(kReporterCaption)});
  if (std::exchange(buttons, Ok) != Ok) answer = static_cast<int>(pressed);
}

void CBsrReporter::PrintToConsole(const std::string& text) { std::cout << text << std::endl; }

std::string CBsrReporter::GetMessageText(int number) const {
  if (builtInTexts.empty()) return GetText(number);
  const auto found = builtInTexts.find(number);
  return found == builtInTexts.end() ? "" : found->second;
}

std::string CBsrReporter::WriteContext(const CBsrException& exception) const {
  std::string text = exception.context.empty() ? context : exception.context;
  if (namesProgram) text = PathPart(ModuleFile(), kName) + (text.empty() ? "" : ", ") + text;
  return text.empty() ? text : text + (oneLine ? ": " : ":\n");
}

std::string CBsrReporter::WriteLevel() const {
  const int word = level_ == Level::Fatal   ? kFatalErrorWord
                   : level_ == Level::Error ? kErrorWord
                                            : kWarningWord;
  return (builtInTexts.empty() ? GetText(word) : GetProgramText(word)) + ' ';
}

}  // namespace dorwin
