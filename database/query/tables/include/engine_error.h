// EKRVEngineError: a record could not be stored, because of another user's lock or change, or a
// constraint.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "database_error.h"

namespace krv {

class EKRVEngineError : public EDatabaseError {
 public:
  // `text` is the reason behind code -8; the others have theirs (TKRVCursorStatus).
  EKRVEngineError(int32_t errorCode, std::string_view text);

  int32_t ErrorCode;
  std::string ErrorText;
};

// Throws EKRVEngineError unless `status`, a cursor's StatusCode, is 0.
void CheckEngineResult(int32_t status, std::string_view text);

}  // namespace krv
