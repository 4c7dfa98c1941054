// Keeps two runs of the setup from changing one machine at the same time.
//
// The lock lies on the machine's root folder itself, so it leaves no file. The host releases it
// when the process ends in any way, or replaces itself by another program. No child process
// inherits it.
#pragma once

#include <utility>

#include "file_descriptor.h"

namespace dorwin {

// Held from TryTake until the object ends. The destructor first commits the registry, so that the
// next run finds all changes there.
class MachineLock {
 public:
  MachineLock() = default;
  MachineLock(MachineLock&&) = default;
  MachineLock& operator=(MachineLock&& other) noexcept {
    std::swap(root_, other.root_);
    return *this;
  }
  ~MachineLock();

  // False while another run holds the lock; never waits. Reads the registry again, since another
  // run may have changed it.
  bool TryTake();

 private:
  platform::FileDescriptor root_;
};

}  // namespace dorwin
