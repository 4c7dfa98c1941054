#include "engine_error.h"

#include "cursor.h"
#include "format_text.h"

namespace krv {

namespace {

std::string_view TextOf(int32_t status, std::string_view text) {
  return status == csPostFailed ? text : GetCursorStatusText(status);
}

}  // namespace

EKRVEngineError::EKRVEngineError(int32_t errorCode, std::string_view text)
    : EDatabaseError(
          FormatText("Korvel Engine Error # %d %s", {errorCode, TextOf(errorCode, text)})),
      ErrorCode(errorCode),
      ErrorText(TextOf(errorCode, text)) {}

void CheckEngineResult(int32_t status, std::string_view text) {
  if (status != csOk) throw EKRVEngineError(status, text);
}

}  // namespace krv
