// A font context: a set of fonts that a host sees. The contexts that scan folders are in
// server/files.
#pragma once

#include <cstdint>
#include <memory>

#include "engine_memory.h"
#include "kerjet.h"

namespace kerjet {

class KJBaseFontContextObj : public Allocated {
 public:
  explicit KJBaseFontContextObj(int32_t contextType) : type(contextType) {}
  virtual ~KJBaseFontContextObj() = default;

  int32_t type;      // KJContextSystem and so on
  int32_t seed = 0;  // grows with each change of the font set
  // Holds the folders of the system context. The fonts found there belong to the system context
  // itself.
  std::unique_ptr<KJBaseFontContextObj> companion;
};

// Null while the engine is down.
inline constinit KJFontContext* systemFontContext = nullptr;
inline KJFontContext* GetSystemFontContext() { return systemFontContext; }

inline bool IsEngineStarted() { return systemFontContext != nullptr; }

// The handle; null while the engine is down, since then every handle is stale.
template <typename T>
T* Live(T* handle) {
  return IsEngineStarted() ? handle : nullptr;
}

inline KJFontContext* ContextOrSystem(KJFontContext* context) {
  return context ? context : systemFontContext;
}

// Whether a search in `context` covers what `owner` holds.
inline bool IsVisibleIn(const KJFontContext* owner, const KJFontContext* context) {
  return owner == context || owner == systemFontContext;
}

// The context that holds the folders.
inline KJFontContext* ResolveFontContext(KJFontContext* context) {
  return context && context->companion ? context->companion.get() : context;
}

}  // namespace kerjet
