// The codes of three and four bytes that some CMaps have beside the shorter ones.
#pragma once

#include <cstdint>

#include "code.h"
#include "engine_memory.h"

namespace kerjet {

struct LongCode {
  // The first `length` bytes of `text`, which must have them.
  static LongCode Head(CodeBytes text, size_t length) {
    LongCode code = {0, length};
    for (uint8_t byte : text.first(length)) code.value = code.value << 8 | byte;
    return code;
  }

  explicit operator bool() const { return length != 0; }

  uint32_t value;
  size_t length;
};

class LongCodes {
 public:
  bool HasCodeSpace() const { return !codeSpace_.empty(); }

  // `first` and `last` have `length` bytes. A code is in a space when each of its bytes is in the
  // range of the ends' bytes. The codes of a mapping stand for consecutive CIDs.
  void AddSpace(uint32_t first, uint32_t last, size_t length);
  void AddMapping(uint32_t first, uint32_t last, size_t length, uint32_t cid);
  void Finish();  // call it after the last mapping

  // The length of the long code that `text` begins with; 0 when it begins with none.
  size_t LengthOf(CodeBytes text) const;
  // The length of the shortest long code that begins with `lead`; 0 when none does.
  size_t LengthOfLead(uint8_t lead) const;
  // 0 when the code has no CID.
  uint32_t CIDOf(LongCode code) const;
  // The first code that stands for the CID; a code of length 0 when there is none.
  LongCode CodeOf(uint32_t cid) const;

 private:
  struct Range {
    size_t length;
    uint32_t first, last;
    uint32_t cid;
  };

  Vector<Range> codeSpace_;
  Vector<Range> mappings_;  // sorted by length and first code
};

}  // namespace kerjet
