// The one exception by which the database engine reports a failure.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string_view>

#include "format_text.h"

namespace krv {

// `NativeError` names the place that failed; native_errors.h has them all, for the files that name
// one. The message ends with " - Native error: " and that number.
//
//   throw EKRVException(errors::InvalidPointer, "Invalid pointer");
//   throw EKRVException::CreateFmt(errors::TableUnknown, "Table '%s' not found", name);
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

// There is no field, or column, of that name.
EKRVException FieldNotFound(int32_t nativeError, std::string_view name);

// Writing to a file failed: the disk is full, damaged or gone. Further writes would fail too.
class EKRVWriteFailure : public EKRVException {
 public:
  explicit EKRVWriteFailure(const EKRVException& failure) : EKRVException(failure) {}
};

}  // namespace krv
