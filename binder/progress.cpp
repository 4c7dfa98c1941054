#include "progress.h"

#include <atomic>

#include "errors.h"
#include "memory.h"
#include "registry.h"

// Without procs it is the null progress.
struct ZEVProgress {
  std::atomic<int32_t> references = 1;
  void* user = nullptr;
  ZEVProgressClientUpdate* update = nullptr;
  ZEVDeleteProc* release = nullptr;
};

namespace binder {
namespace {

ZEVProgress* ZEVProgressNewNullProgressProc() {
  return ResultOr<ZEVProgress*>(nullptr, [] { return New<ZEVProgress>(); });
}
ZEVProgress* ZEVProgressNewClientProgressProc(void* user, ZEVProgressClientUpdate* update,
                                              ZEVDeleteProc* release) {
  return ResultOr<ZEVProgress*>(nullptr,
                                [&] { return New<ZEVProgress>(1, user, update, release); });
}
void ZEVProgressAddRefProc(ZEVProgress* progress) {
  if (progress) progress->references.fetch_add(1, std::memory_order_relaxed);
}
void ZEVProgressReleaseProc(ZEVProgress* progress) {
  if (!progress || progress->references.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
  if (progress->release) progress->release(progress->user);
  Delete(progress);
}
uint8_t ZEVProgressUpdateProc(ZEVProgress* progress, float fraction, intptr_t detail,
                              intptr_t code) {
  return progress && progress->update &&
         progress->update(progress->user, fraction, detail, code) != 0;
}

}  // namespace

bool RegisterProgressInterface() {
  return RegisterInterface("ZEVProgressInterface", {ZEVProgressInterface_PROCS(ZEV_PROC_ROW)});
}

}  // namespace binder
