// What becomes of the memory that a process has inherited from the one that forked it. What all threads share
// begins anew, as other threads may have been changing it; what belongs to the other process is left alone.
#pragma once

#include <pthread.h>

#include <memory>

namespace krv {

// The object stays in memory, and its destructor never runs. Threads may call it at the same time.
void KeepForever(void* object);
template <class T>
void LeaveToOtherProcess(std::unique_ptr<T>& owned) {
  if (owned) KeepForever(owned.release());
}

// What all threads of a process share, and sessions still find that end with it: it is never destroyed. A
// process that was forked off begins with a new one, whatever other threads were doing to the old one.
template <class T>
T& OfThisProcess() {
  static T* object = nullptr;
  static const int isWatched = (object = new T, pthread_atfork(nullptr, nullptr, [] {
                                  KeepForever(object);
                                  object = new T;
                                }));
  static_cast<void>(isWatched);
  return *object;
}

// Part of what only the process that has made it may use.
class TKRVProcessMark {
 public:
  bool IsInherited() const { return process_ != &OfThisProcess<Process>(); }

 private:
  struct Process {};
  const Process* const process_ = &OfThisProcess<Process>();
};

}  // namespace krv
