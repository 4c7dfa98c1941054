// Reading a mapped page beyond the end of its file raises SIGBUS. The handler puts zero pages in
// place of that page and all after it, and the read is repeated; to the readers the font is then
// merely damaged.
#include "file_mapping.h"

#include <signal.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <memory>

#include "engine_memory.h"
#include "linked_list.h"

namespace kerjet {
namespace {

struct Mapping : Allocated {
  char* start = nullptr;
  size_t size = 0;
  ListLinks<Mapping> links;
};

constinit LinkedList<Mapping, &Mapping::links> mappings;
size_t pageSize = 0;
struct sigaction hostAction;
bool isHandlerSet = false;

bool ReplaceByZeros(const void* address) {
  for (const Mapping& mapping : mappings) {
    const size_t offset = uintptr_t(address) - uintptr_t(mapping.start);
    if (offset >= mapping.size) continue;
    const size_t kept = offset / pageSize * pageSize;
    return mmap(mapping.start + kept, mapping.size - kept, PROT_READ,
                MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED, -1, 0) != MAP_FAILED;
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
  pageSize = sysconf(_SC_PAGESIZE);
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

void* MapFile(int descriptor, size_t size) {
  auto mapping = std::make_unique<Mapping>();
  void* address = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, descriptor, 0);
  if (address == MAP_FAILED) return nullptr;
  mapping->start = static_cast<char*>(address);
  mapping->size = size;
  mappings.PushFront(mapping.release());
  SetHandler();
  return address;
}

void UnmapFile(void* address) noexcept {
  for (Mapping& mapping : mappings) {
    if (mapping.start != address) continue;
    mappings.Remove(&mapping);
    munmap(address, mapping.size);
    delete &mapping;
    break;
  }
  if (!mappings.Head()) RemoveHandler();
}

}  // namespace kerjet
