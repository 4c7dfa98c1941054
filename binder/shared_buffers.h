// Counted blocks of bytes.
#pragma once

#include <cstddef>

#include "references.h"
#include "zev.h"

struct ZEVSharedBuff {
  size_t size;
  void* data;
  // Called with the data when the last reference goes; null leaves the data to the client.
  ZEVDeleteProc* release;
  binder::References references = {};
};

namespace binder {

void AddReference(ZEVSharedBuff* buffer);
void Release(ZEVSharedBuff* buffer);
bool RegisterSharedBufferInterface();

}  // namespace binder
