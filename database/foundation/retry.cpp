/*
 * Keeps the pause between tries in a variable that can be replaced.
 */
#include "retry.h"

#include <thread>

namespace krv {

std::function<void(std::chrono::microseconds)> SleepBetweenTries = [](auto pause) {
  std::this_thread::sleep_for(pause);
};

}  // namespace krv
