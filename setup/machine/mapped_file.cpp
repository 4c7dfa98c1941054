/*
 * Maps a whole file privately and read-only, and unmaps it with the object; a failed fstat or mmap
 * leaves an empty view and an error.
 */
#include "mapped_file.h"

#include <sys/mman.h>
#include <sys/stat.h>

namespace dorwin {

MappedFile::MappedFile(const platform::FileDescriptor& file) {
  struct stat status;
  if (fstat(file.Get(), &status) != 0) {
    error_ = SystemErrorOf(errno);
  } else if (const auto size = static_cast<size_t>(status.st_size)) {
    void* bytes = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file.Get(), 0);
    if (bytes == MAP_FAILED) {
      error_ = SystemErrorOf(errno);
    } else {
      bytes_ = bytes;
      size_ = size;
    }
  }
}

MappedFile::~MappedFile() {
  if (bytes_) munmap(bytes_, size_);
}

}  // namespace dorwin
