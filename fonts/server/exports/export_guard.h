// The frame of an export. No exception leaves it, and while the engine is down its body doesn't
// run: every handle is stale then, and a new object would not survive the start.
#pragma once

#include "engine_status.h"
#include "font_context.h"

namespace kerjet {

inline bool IsEngineStarted() { return systemFontContext != nullptr; }

// A failure gives null, false, 0 or nothing.
template <typename Body>
auto Exported(Body body) noexcept -> decltype(body()) {
  return IsEngineStarted() ? Guarded(body) : decltype(body())();
}

template <typename Body>
KJStatus ExportedStatus(Body body) noexcept {
  return IsEngineStarted() ? GuardedStatus(body) : KJStatusRefused;
}

// The handle; null while the engine is down.
template <typename T>
T* Live(T* handle) {
  return IsEngineStarted() ? handle : nullptr;
}

}  // namespace kerjet
