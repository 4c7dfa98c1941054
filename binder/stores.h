// Backing stores (memory, file) of the binder's own streams. Several streams may share a store,
// each with its own position.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "zev.h"

namespace binder {

class Store {
 public:
  virtual ~Store() = default;
  virtual size_t Read(int64_t position, std::span<std::byte> bytes) = 0;
  // Returns the position behind the written bytes; a file opened for appending writes only at its
  // end.
  virtual int64_t Write(int64_t position, std::span<const std::byte> bytes) = 0;
  virtual int64_t End() = 0;
  virtual bool IsValidPosition(int64_t position) { return position >= 0 && position <= End(); }
};

std::shared_ptr<Store> NewMemoryStore();                       // grows as it is written
std::shared_ptr<Store> NewBufferStore(ZEVSharedBuff* buffer);  // keeps the buffer, and its size

struct OpenedFile {
  std::shared_ptr<Store> store;
  int64_t position;
};
// A file that can't be opened reads as empty and refuses to be written.
OpenedFile NewFileStore(const char* name, const char* mode);
// Writes what the open files have accepted: nobody can release them once the binder has stopped.
void FlushFiles();

}  // namespace binder
