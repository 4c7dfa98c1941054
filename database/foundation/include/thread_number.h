// Numbers that tell the threads of this process apart: who has locked something, and whether he still lives.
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
bool IsThreadAlive(int thread);  // one that knows its number by ThisThread

}  // namespace krv
