#include "krv_exception.h"

namespace krv {

// The two constructors print codes of fewer than five digits differently: with zeros, and with
// blanks.
EKRVException::EKRVException(int32_t nativeError, std::string_view message)
    : std::runtime_error(std::string(message) +
                         FormatText(" - Native error: %.5d", {FormatArg(nativeError)})),
      NativeError(nativeError) {}

EKRVException::EKRVException(const std::string& formatted, int32_t nativeError)
    : std::runtime_error(formatted + FormatText(" - Native error: %5d", {FormatArg(nativeError)})),
      NativeError(nativeError) {}

EKRVException FieldNotFound(int32_t nativeError, std::string_view name) {
  return EKRVException::CreateFmt(nativeError, "Field '%s' not found", name);
}

}  // namespace krv
