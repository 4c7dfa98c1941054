// Notifies observers that may be added and removed meanwhile.
#pragma once

#include <algorithm>
#include <exception>
#include <vector>

namespace krv {

// Calls `tell` with each observer that is still in the list when its turn comes. An exception
// doesn't keep the others from being called; the first one is rethrown at the end.
template <class Observer>
void TellAll(const std::vector<Observer*>& observers, auto tell) {
  std::exception_ptr failure;
  for (Observer* const observer : std::vector(observers)) {
    if (std::ranges::find(observers, observer) == observers.end()) continue;
    try {
      tell(*observer);
    } catch (...) {
      if (!failure) failure = std::current_exception();
    }
  }
  if (failure) std::rethrow_exception(failure);
}

}  // namespace krv
