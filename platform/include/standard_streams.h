// A program may be started with standard streams closed, as by `program >&-`. The next file that it opens
// gets the number of one, and then receives what the program prints, or the messages of a library.
#pragma once

namespace platform {
inline namespace quennel {

// Call it before you open a file that is written: the numbers of closed standard streams are taken then. To
// whoever uses these streams they still seem closed, and so they are for programs that are started.
void OccupyStandardStreams();

}  // namespace quennel
}  // namespace platform
