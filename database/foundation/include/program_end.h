// For what ends with the program: main() may return while other threads still work with databases.
#pragma once

namespace krv {

// For the destructor of an object whose thread had called ThisThread() before it was made: whether it is a static
// one, and the program ends.
bool IsProgramEnding();
bool AreOtherThreadsAlive();  // that have used a database

}  // namespace krv
