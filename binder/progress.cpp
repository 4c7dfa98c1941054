/*
 * Wraps a client's progress callback in a counted object and registers the procs that clients call
 * on it. An update goes straight to the client's proc, and dropping the last reference ends first
 * the client's data, then the object.
 */
#include "progress.h"

#include "errors.h"
#include "memory.h"
#include "references.h"
#include "registry.h"

// A progress object. Without procs it is the null progress.
struct ZEVProgress {
  // New fills this aggregate by position, so the first three members must stay in the order user,
  // update, release.
  void* user = nullptr;
  ZEVProgressClientUpdate* update = nullptr;
  ZEVDeleteProc* release = nullptr;
  binder::References references = {};
};

namespace binder {
namespace {

ZEVProgress* ZEVProgressNewNullProgressProc() {
  return ResultOr<ZEVProgress*>(nullptr, [] { return New<ZEVProgress>(); });
}
ZEVProgress* ZEVProgressNewClientProgressProc(void* user, ZEVProgressClientUpdate* update,
                                              ZEVDeleteProc* release) {
  return ResultOr<ZEVProgress*>(nullptr, [&] { return New<ZEVProgress>(user, update, release); });
}
void ZEVProgressAddRefProc(ZEVProgress* progress) {
  if (progress) progress->references.Add();
}
void ZEVProgressReleaseProc(ZEVProgress* progress) {
  if (!progress || !progress->references.Drop()) return;
  if (progress->release) progress->release(progress->user);
  Delete(progress);
}
// Any nonzero answer becomes 1. A null object, or one without an update proc, gives 0.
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
