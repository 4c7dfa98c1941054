// Thread numbers: for the owner of a lock, and to ask whether that thread is still alive.
#pragma once

namespace krv {

namespace threads {
inline constinit thread_local int number = 0;  // of this one, once it has asked for it
}

int BeginThread();  // for ThisThread
// A number that no other living thread has.
inline int ThisThread() {
  if (threads::number == 0) threads::number = BeginThread();
  return threads::number;
}
bool IsThreadAlive(int thread);  // a thread that has called ThisThread

}  // namespace krv
