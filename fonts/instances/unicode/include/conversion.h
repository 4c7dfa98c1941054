// The output rule that transcoders and translators share: write codes while they fit, go on
// counting when they don't, and report the worst thing that happened.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

#include "code.h"
#include "engine_status.h"

namespace kerjet {

struct Conversion {
  Status status = Status::Ok;
  // Source bytes up to the last code that was written. Untranslatable codes at the end of the
  // source don't count, so a loop that runs until all is consumed must watch the status too.
  size_t consumed = 0;
  size_t needed = 0;  // output bytes of the whole conversion
  size_t written = 0;
};

class ConversionOutput {
 public:
  explicit ConversionOutput(std::span<uint8_t> buffer) : buffer_(buffer) {}

  // Appends the result of the source code that ends at `sourceEnd`. False when it didn't fit; from
  // then on nothing is written, so that the output has no gaps.
  bool Put(CodeBytes bytes, size_t sourceEnd) {
    result_.needed += bytes.size();
    if (result_.needed > buffer_.size()) {
      result_.status = Status::TooSmall;
      return false;
    }
    std::ranges::copy(bytes, buffer_.begin() + result_.written);
    result_.written = result_.needed;
    result_.consumed = sourceEnd;
    return true;
  }

  void NoteUntranslated() {
    if (result_.status != Status::TooSmall) result_.status = Status::Untranslated;
  }
  void NoteEquivalent() {
    if (result_.status == Status::Ok) result_.status = Status::Equivalent;
  }

  bool IsFull() const { return result_.needed >= buffer_.size(); }
  Conversion Result() const { return result_; }
  Conversion ResultWith(Status status) const {
    return {status, result_.consumed, result_.needed, result_.written};
  }

 private:
  std::span<uint8_t> buffer_;
  Conversion result_;
};

}  // namespace kerjet
