// How the engine's operations fail, and the guard that keeps exceptions from leaving an export.
#pragma once

#include <exception>
#include <new>
#include <type_traits>

#include "kerjet.h"

namespace kerjet {

// The values of KJStatus, which kerjet.h explains.
enum class Status : KJStatus {
  Ok = KJStatusOk,
  NotDrawn = KJStatusNotDrawn,
  BadGlyph = KJStatusBadGlyph,
  NoSuchGlyph = KJStatusNoSuchGlyph,
  BadFont = KJStatusBadFont,
  Refused = KJStatusRefused,  // also: out of memory
  TooSmall = KJStatusTooSmall,
  NoDecoder = KJStatusNoDecoder,
  NoTranslator = KJStatusNoTranslator,
  Untranslated = KJStatusUntranslated,
  Equivalent = KJStatusEquivalent,
  Absent = KJStatusAbsent,
  Failed = KJStatusFailed,
};

// Whether only one glyph failed: others of the font may still work.
constexpr bool IsAboutGlyph(Status status) {
  return status == Status::NotDrawn || status == Status::BadGlyph || status == Status::NoSuchGlyph;
}

// The exception that carries a status from deep inside the engine to the export.
class StatusError : public std::exception {
 public:
  explicit StatusError(Status status) : status(status) {}
  const char* what() const noexcept override { return "a font operation failed"; }

  const Status status;
};

// The body of an export that answers a status. Lack of memory gives KJStatusRefused; any other
// exception (damaged data, mostly) gives KJStatusBadFont.
template <typename Body>
KJStatus GuardedStatus(Body body) noexcept {
  try {
    return static_cast<KJStatus>(body());
  } catch (const StatusError& error) {
    return static_cast<KJStatus>(error.status);
  } catch (const std::bad_alloc&) {
    return KJStatusRefused;
  } catch (...) {
    return KJStatusBadFont;
  }
}

// The body of any other export: an exception gives null, false, 0 or nothing.
template <typename Body>
auto Guarded(Body body) noexcept -> decltype(body()) {
  static_assert(!std::is_same_v<decltype(body()), Status>, "use GuardedStatus");
  try {
    return body();
  } catch (...) {
    return decltype(body())();
  }
}

}  // namespace kerjet
