/*
 * Makes counted buffers over a client's bytes or over bytes of the binder's own. Both kinds end
 * the same way: the last Release hands the data to the buffer's release proc, if there is one, and
 * then deletes the buffer.
 */
#include "shared_buffers.h"

#include "errors.h"
#include "memory.h"
#include "registry.h"

namespace binder {
namespace {

ZEVSharedBuff* ZEVSharedBuffNewBufferProc(size_t size, void* data, ZEVDeleteProc* release) {
  return ResultOr<ZEVSharedBuff*>(nullptr, [&] {
    if (!data && release) throw HVNException("NULL client buffer with non-NULL delete proc");
    if (data) return New<ZEVSharedBuff>(size, data, release);
    void* bytes = Allocate(size);
    try {
      // With Free as its release proc, the binder's own memory needs no special case in Release.
      return New<ZEVSharedBuff>(size, bytes, Free);
    } catch (...) {
      // Until the buffer exists, nothing else owns the bytes.
      Free(bytes);
      throw;
    }
  });
}
void ZEVSharedBuffAddRefProc(ZEVSharedBuff* buffer) { AddReference(buffer); }
void ZEVSharedBuffReleaseProc(ZEVSharedBuff* buffer) { Release(buffer); }
void* ZEVSharedBuffGetBufferProc(ZEVSharedBuff* buffer) { return buffer ? buffer->data : nullptr; }
size_t ZEVSharedBuffGetSizeProc(ZEVSharedBuff* buffer) { return buffer ? buffer->size : 0; }

}  // namespace

void AddReference(ZEVSharedBuff* buffer) {
  if (buffer) buffer->references.Add();
}

void Release(ZEVSharedBuff* buffer) {
  if (!buffer || !buffer->references.Drop()) return;
  if (buffer->release) buffer->release(buffer->data);
  Delete(buffer);
}

bool RegisterSharedBufferInterface() {
  return RegisterInterface("ZEVSharedBuffInterface", {ZEVSharedBuffInterface_PROCS(ZEV_PROC_ROW)});
}

}  // namespace binder
