// The exception barrier of the exports: no exception may leave the library.
#pragma once

#include <utility>

namespace kvx {

// Returns what `body` returns, or `failure` when it throws: memory has run out.
template <typename Result, typename Body>
Result Guarded(Result failure, Body&& body) noexcept {
  try {
    return std::forward<Body>(body)();
  } catch (...) {
    return failure;
  }
}

}  // namespace kvx
