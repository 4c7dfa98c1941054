// The bytes of an open file, mapped for reading.
#pragma once

#include "byte_view.h"
#include "file_descriptor.h"
#include "system_error_code.h"

namespace dorwin {

class MappedFile {
 public:
  // The mapping outlives the descriptor. After a failure it is empty.
  explicit MappedFile(const platform::FileDescriptor& file);
  MappedFile(const MappedFile&) = delete;
  MappedFile& operator=(const MappedFile&) = delete;
  ~MappedFile();

  SystemError Error() const { return error_; }
  platform::LittleEndianView View() const {
    return platform::LittleEndianView(std::span(static_cast<const uint8_t*>(bytes_), size_));
  }

 private:
  void* bytes_ = nullptr;
  size_t size_ = 0;
  SystemError error_ = SystemError::None;
};

}  // namespace dorwin
