// Reading a mapped page beyond the end of its file raises SIGBUS. The handler puts zero pages in
// place of that page and all after it, and the read is repeated; to the readers the file is then
// merely damaged.

#include "file_mapping.h"

#include <pthread.h>
#include <sched.h>
#include <signal.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>

namespace platform {
inline namespace quennel {
namespace {

using Pages = FileMapping::Pages;

// The lock of the list of mappings. It is held only for moments and never while a mapping is read,
// so that the signal handler may take it, too.
constinit std::atomic_flag isLocked;
class ListLock {
 public:
  ListLock() { Take(); }
  ~ListLock() { Release(); }
  ListLock(const ListLock&) = delete;

  static void Take() {
    while (isLocked.test_and_set(std::memory_order_acquire)) sched_yield();
  }
  static void Release() { isLocked.clear(std::memory_order_release); }
};

Pages* mappings = nullptr;
struct sigaction hostAction;
bool isHandlerSet = false;

bool ReplaceByZeros(std::byte* start, size_t size) {
  return mmap(start, size, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED, -1, 0) != MAP_FAILED;
}

// Runs in the child after fork(), with the list still locked by the thread that forked.
void BeginProcess() {
  for (const Pages* pages = mappings; pages; pages = pages->next)
    if (pages->isForgotten) ReplaceByZeros(pages->start, pages->size);
  ListLock::Release();
}

bool ReplaceByZeros(const void* address) {
  const ListLock lock;
  const size_t pageSize = static_cast<size_t>(sysconf(_SC_PAGESIZE));
  for (const Pages* pages = mappings; pages; pages = pages->next) {
    const size_t offset =
        reinterpret_cast<uintptr_t>(address) - reinterpret_cast<uintptr_t>(pages->start);
    if (offset >= pages->size) continue;
    const size_t kept = offset / pageSize * pageSize;
    return ReplaceByZeros(pages->start + kept, pages->size - kept);
  }
  return false;
}

void OnBusError(int signal, siginfo_t* info, void* context) {
  const int error = errno;
  const bool mended = info->si_code == BUS_ADRERR && ReplaceByZeros(info->si_addr);
  errno = error;
  if (mended) return;
  if (hostAction.sa_handler == SIG_DFL || hostAction.sa_handler == SIG_IGN) {
    sigaction(signal, &hostAction, nullptr);
    isHandlerSet = false;
    raise(signal);
  } else if (hostAction.sa_flags & SA_SIGINFO) {
    hostAction.sa_sigaction(signal, info, context);
  } else {
    hostAction.sa_handler(signal);
  }
}

void SetHandler() {
  if (isHandlerSet) return;
  struct sigaction action = {};
  action.sa_sigaction = OnBusError;
  action.sa_flags = SA_SIGINFO | SA_ONSTACK;
  isHandlerSet = sigaction(SIGBUS, &action, &hostAction) == 0;
}

// A handler that the host set after ours stays. It may call ours, which then still counts as set.
void RemoveHandler() {
  struct sigaction current;
  if (sigaction(SIGBUS, nullptr, &current) != 0 || current.sa_sigaction != OnBusError) return;
  sigaction(SIGBUS, &hostAction, nullptr);
  isHandlerSet = false;
}

}  // namespace

FileMapping::FileMapping(int descriptor, int64_t position, size_t size) {
  static const int isWatched = pthread_atfork(&ListLock::Take, &ListLock::Release, BeginProcess);
  static_cast<void>(isWatched);
  const int64_t before = position % sysconf(_SC_PAGESIZE);
  const size_t mapped = static_cast<size_t>(before) + size;
  void* const start = mmap(nullptr, mapped, PROT_READ, MAP_SHARED, descriptor, position - before);
  if (start == MAP_FAILED) return;
  pages_.start = static_cast<std::byte*>(start);
  pages_.size = mapped;
  bytes_ = {pages_.start + before, size};
  const ListLock lock;
  pages_.next = mappings;
  mappings = &pages_;
  SetHandler();
}

FileMapping::~FileMapping() {
  if (!pages_.start) return;
  {
    const ListLock lock;
    Pages** link = &mappings;
    while (*link != &pages_) link = &(*link)->next;
    *link = pages_.next;
    if (!mappings) RemoveHandler();
  }
  munmap(pages_.start, pages_.size);
}

}  // namespace quennel
}  // namespace platform
