// How the base library fails. Exceptions are thrown by value; reporter.h turns them into messages.
#pragma once

#include <array>
#include <exception>
#include <string>
#include <utility>

#include "messages.h"
#include "system_error_code.h"

namespace dorwin {

class CBsrException : public std::exception {
 public:
  explicit CBsrException(int messageNumber, std::string first = {}, std::string second = {},
                         std::string third = {})
      : code(messageNumber), arguments{std::move(first), std::move(second), std::move(third)} {}
  const char* what() const noexcept override { return "a numbered error of the setup"; }

  int code;                              // a message number, or one of the setup's negative codes
  std::array<std::string, 3> arguments;  // for %1, %2 and %3
  std::string context;                   // where not empty, replaces the reporter's context
};

class CBsrFileException : public CBsrException {
 public:
  // A system error that has a message of its own replaces `messageNumber`.
  CBsrFileException(std::string filePath, int messageNumber, SystemError error);

  SystemError systemError;
  std::string path;
};

// Ends the program in an orderly way; nothing is reported.
class CBsrAbortException : public std::exception {
 public:
  explicit CBsrAbortException(int code) : exitCode(code) {}
  const char* what() const noexcept override { return "the program ends"; }

  int exitCode;
};

[[noreturn]] void RaiseFileError(const std::string& path, int messageNumber, SystemError error);

// Runs a step whose failure needs no report. False when it threw a CBsrException.
template <class Step>
bool Succeeds(Step step) {
  try {
    step();
    return true;
  } catch (const CBsrException&) {
    return false;
  }
}

}  // namespace dorwin
