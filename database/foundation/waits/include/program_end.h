// Tells static objects how the program ends: main() may return while other threads still use databases.
#pragma once

namespace krv {

// For the destructor of an object that may be static: whether it runs because the program ends. The object's thread
// must have called ThisThread() before it made the object.
bool IsProgramEnding();
bool AreOtherThreadsAlive();  // that have used a database

}  // namespace krv
