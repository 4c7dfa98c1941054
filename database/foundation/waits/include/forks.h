// Handles the memory that a forked process inherits. Data that all threads share start anew, since another thread may
// have been changing them during the fork; objects that belong to the parent process are left alone.
#pragma once

#include <pthread.h>

#include <memory>

namespace krv {

// Keeps the object in memory, and its destructor from running. Safe to call from several threads.
void KeepForever(void* object);
template <class T>
void LeaveToOtherProcess(std::unique_ptr<T>& owned) {
  if (owned) KeepForever(owned.release());
}

// The one T that all threads of this process share. It is never destroyed, since sessions that end with the process
// still use it. A forked process starts with a new T, as another thread may have been changing the old one.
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

// A member of objects that only the process which made them may use.
class TKRVProcessMark {
 public:
  bool IsInherited() const { return process_ != &OfThisProcess<Process>(); }

 private:
  struct Process {};
  const Process* const process_ = &OfThisProcess<Process>();
};

}  // namespace krv
