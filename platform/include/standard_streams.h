// A program may be started with standard streams closed, as by `program >&-`. The next file that it
// opens would get the number of such a stream, and receive what is printed there.
#pragma once

namespace platform {
inline namespace quennel {

// Takes the numbers of closed standard streams. Call it before you open a file that is written.
// Reading and writing the streams still fails, and child programs find them closed.
void OccupyStandardStreams();

}  // namespace quennel
}  // namespace platform
