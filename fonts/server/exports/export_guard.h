// The frame of an export. No exception leaves it, and it rounds to nearest. While the engine is down
// its body doesn't run: every handle is stale then, and a new object would not survive the start.
#pragma once

#include "engine_status.h"
#include "font_context.h"
#include "own_rounding.h"

namespace kerjet {

// A failure gives null, false, 0 or nothing.
template <typename Body>
auto Exported(Body body) noexcept -> decltype(body()) {
  const platform::OwnRounding rounding;
  return IsEngineStarted() ? Guarded(body) : decltype(body())();
}

template <typename Body>
KJStatus ExportedStatus(Body body) noexcept {
  const platform::OwnRounding rounding;
  return IsEngineStarted() ? GuardedStatus(body) : KJStatusRefused;
}

}  // namespace kerjet
