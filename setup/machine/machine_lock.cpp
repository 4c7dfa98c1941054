#include "machine_lock.h"

#include <fcntl.h>
#include <sys/file.h>

#include "machine.h"
#include "machine_root.h"

namespace dorwin {

// A root that can't even be opened can't be changed either: the run goes on, and its work fails with
// a message of its own. It also goes on where the host has no such locks, as on some network drives.
bool MachineLock::TryTake() {
  platform::FileDescriptor root(
      open(platform::MachineRoot().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (root && flock(root.Get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) return false;
  root_ = std::move(root);
  CommitRegistry();  // changes that an earlier commit couldn't store would be lost below
  StartMachine();
  return true;
}

MachineLock::~MachineLock() {
  if (root_) CommitRegistry();
}

}  // namespace dorwin
