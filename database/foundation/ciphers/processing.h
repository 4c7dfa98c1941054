// One run of a coding object: what has begun ends, whatever happens in between.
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
