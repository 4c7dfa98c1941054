// The operating system's conversion (iconv) between two character sets, one character at a time.
#pragma once

#include <iconv.h>

#include <span>
#include <utility>

#include "code.h"

namespace kerjet {

class SystemConverter {
 public:
  SystemConverter() = default;  // converts nothing
  // With a null name, the converter converts nothing.
  SystemConverter(const char* from, const char* to);
  SystemConverter(SystemConverter&& other) noexcept { *this = std::move(other); }
  SystemConverter& operator=(SystemConverter&& other) noexcept {
    std::swap(converter_, other.converter_);
    return *this;
  }
  ~SystemConverter();

  // False when the system lacks one of the character sets; then nothing converts.
  explicit operator bool() const { return converter_ != kNotOpen; }

  // Converts all of `character` into `output`. Gives the bytes written; 0 when there is no
  // counterpart or too little room.
  size_t Convert(CodeBytes character, std::span<uint8_t> output) const;

 private:
  static inline const iconv_t kNotOpen = reinterpret_cast<iconv_t>(-1);

  iconv_t converter_ = kNotOpen;
};

}  // namespace kerjet
