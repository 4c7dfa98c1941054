// The one exception by which the database engine reports a failure.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string_view>

#include "format_text.h"

namespace krv {

// `NativeError` names the place that failed, so every raise has a number of its own:
//   10000-10999  the engine's own state and arguments
//   20000-20999  storage
//   30000-30999  what users wrote, and the environment
// The message ends with " - Native error: " and that number.
//
//   throw EKRVException(30001, "Invalid pointer");
//   throw EKRVException::CreateFmt(20134, "Table '%s' not found", name);
class EKRVException : public std::runtime_error {
 public:
  EKRVException(int32_t nativeError, std::string_view message);

  // For `format` see FormatText.
  template <class... Args>
  static EKRVException CreateFmt(int32_t nativeError, std::string_view format,
                                 const Args&... args) {
    return EKRVException(FormatText(format, {FormatArg(args)...}), nativeError);
  }

  int32_t NativeError;

 private:
  EKRVException(const std::string& formatted, int32_t nativeError);
};

// A file didn't take what was to be stored in it: the disk is full, failed or is gone. It would not
// take what comes next either.
class EKRVWriteFailure : public EKRVException {
 public:
  explicit EKRVWriteFailure(const EKRVException& failure) : EKRVException(failure) {}
};

}  // namespace krv
