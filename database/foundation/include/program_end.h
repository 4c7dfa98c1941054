// For what ends with the program: main() may return while other threads still work with databases.
#pragma once

namespace krv {

bool IsProgramEnding();       // asked by a destructor: static objects are being destroyed
bool AreOtherThreadsAlive();  // that have used a database

}  // namespace krv
