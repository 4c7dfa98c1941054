// The floating-point mode of a library that a host calls: numbers are rounded to nearest and nothing
// traps, whatever the host has set for its thread. So the same calls always make the same pixels.
#pragma once

#ifdef __SSE__
#include <xmmintrin.h>
#else
#include <cfenv>
#endif

namespace platform {

// Scope in which that mode holds.
class OwnRounding {
 public:
  OwnRounding(const OwnRounding&) = delete;

#ifdef __SSE__
  OwnRounding() {
    const unsigned mode = _mm_getcsr();
    if ((mode & ~kPastExceptions) != kStandard) [[unlikely]] {
      hosts_ = mode;
      _mm_setcsr(kStandard);
    }
  }
  ~OwnRounding() {
    if (hosts_) [[unlikely]]
      _mm_setcsr(hosts_);
  }

 private:
  static constexpr unsigned kPastExceptions = _MM_EXCEPT_MASK;
  static constexpr unsigned kStandard = _MM_MASK_MASK | _MM_ROUND_NEAREST;

  unsigned hosts_ = 0;  // 0: the same mode, as it mostly is
#else
  OwnRounding() {
    std::feholdexcept(&hosts_);
    std::fesetround(FE_TONEAREST);
  }
  ~OwnRounding() { std::fesetenv(&hosts_); }

 private:
  std::fenv_t hosts_;
#endif
};

}  // namespace platform
