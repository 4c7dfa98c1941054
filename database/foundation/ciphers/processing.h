// Scope guard that pairs the start of a cipher's or hash's run with its end.
#pragma once

#include "protection.h"

namespace krv {

class Processing {
 public:
  Processing(TProtection& protection, TCodingAction action)
      : protection_(protection), action_(action) {
    protection_.BeginProcess(action_);
  }
  ~Processing() { protection_.EndProcess(action_); }
  Processing(const Processing&) = delete;
  Processing& operator=(const Processing&) = delete;

 private:
  TProtection& protection_;
  TCodingAction action_;
};

}  // namespace krv
