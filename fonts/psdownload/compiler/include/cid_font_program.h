// A CID-keyed Type 1 font, read but not compiled: its dictionaries as CFF DICTs, its charstrings as
// they are. Throws like the font compiler.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "byte_view.h"
#include "cff_numbers.h"
#include "engine_memory.h"

namespace kerjet {

class CIDFontProgram {
 public:
  struct FontDict {
    Bytes fontDict;
    Bytes privateDict;
    IndexBuilder subrs;  // decrypted
  };

  explicit CIDFontProgram(platform::ByteView program);  // which must outlive the object
  ~CIDFontProgram();

  const Bytes& TopDict() const { return topDict_; }
  std::span<const FontDict> FontDicts() const { return dicts_; }
  std::string_view StringForSID(uint32_t sid) const;
  size_t CIDCount() const;
  // Stores the decrypted charstring and gives the number of its font dictionary, if there is one.
  std::optional<uint8_t> GetCharString(size_t cid, Bytes& charstring) const;

 private:
  struct Parts;
  std::unique_ptr<Parts> parts_;
  Bytes topDict_;
  Vector<FontDict> dicts_;
};

}  // namespace kerjet
