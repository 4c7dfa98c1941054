// Keeps two runs of the setup from changing one machine at the same time.
//
// The lock lies on the machine's root folder itself, so it leaves no file. The host takes it away
// when the process ends, however it ends or starts another program, and no child process keeps it.
#pragma once

#include <utility>

#include "file_descriptor.h"

namespace dorwin {

// The machine is this run's own from TryTake until the object ends. Then the next run finds in the registry all
// that this one has put there.
class MachineLock {
 public:
  MachineLock() = default;
  MachineLock(MachineLock&&) = default;
  MachineLock& operator=(MachineLock&& other) noexcept {
    std::swap(root_, other.root_);
    return *this;
  }
  ~MachineLock();

  // False while another run has the machine; never waits. What this run knew of the registry may be
  // out of date by now, so it is read again.
  bool TryTake();

 private:
  platform::FileDescriptor root_;
};

}  // namespace dorwin
