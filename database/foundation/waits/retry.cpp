#include "retry.h"

#include "nap.h"

namespace krv {

std::function<void(std::chrono::microseconds)> SleepBetweenTries = [](auto pause) {
  TKRVNap::OfThisThread().Sleep(pause);
};

}  // namespace krv
