#include "standard_streams.h"

#include <fcntl.h>
#include <unistd.h>

#include <initializer_list>

namespace platform {
inline namespace quennel {

void OccupyStandardStreams() {
  for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
    if (fcntl(stream, F_GETFD) >= 0) continue;
    // O_PATH only names the folder: reading and writing fail.
    const int handle = open("/", O_PATH | O_CLOEXEC);
    if (handle > STDERR_FILENO) close(handle);  // another thread was first
  }
}

}  // namespace quennel
}  // namespace platform
