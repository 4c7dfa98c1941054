// Counted blocks of bytes.
#pragma once

#include <atomic>
#include <cstddef>

#include "zev.h"

struct ZEVSharedBuff {
  std::atomic<int32_t> references = 1;
  size_t size;
  void* data;
  ZEVDeleteProc* release;
};

namespace binder {

void AddReference(ZEVSharedBuff* buffer);
void Release(ZEVSharedBuff* buffer);
bool RegisterSharedBufferInterface();

}  // namespace binder
