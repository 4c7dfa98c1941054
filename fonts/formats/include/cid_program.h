// A CID-keyed font with Type 1 charstrings. Everything here points into the bytes of the file.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "byte_view.h"
#include "engine_memory.h"
#include "ps_entries.h"

namespace kerjet {

// The definitions in the text before "StartData".
struct CIDHeader {
  explicit CIDHeader(std::string_view text);

  PsEntries entries;            // of the font itself, with its FontInfo and CIDSystemInfo
  Vector<PsEntries> fontDicts;  // each with the entries of its Private dictionary
  std::string_view data;        // all that follows "StartData" and one blank
  bool dataIsHex = false;
};

class CIDProgram {
 public:
  struct CharString {
    uint32_t fontDict;
    platform::ByteView bytes;  // still encrypted, unless the dictionary's lenIV is -1
  };

  explicit CIDProgram(platform::ByteView file);  // throws DamagedData
  CIDProgram(const CIDProgram&) = delete;

  const PsEntries& Entries() const { return header_.entries; }
  std::span<const PsEntries> FontDicts() const { return header_.fontDicts; }
  uint32_t CIDCount() const { return cidCount_; }

  // Nothing for a CID without data. Throws DamagedData.
  std::optional<CharString> GetCharString(uint32_t cid) const;

  // The functions below answer 0 or nothing for a dictionary that doesn't exist. GetSubrMap and
  // GetSubrs throw DamagedData.
  uint32_t GetSubrCount(size_t fontDict) const;
  uint32_t GetSDBytes(size_t fontDict) const;
  // GetSubrCount + 1 offsets of GetSDBytes bytes; the first is that of GetSubrs' first byte.
  platform::ByteView GetSubrMap(size_t fontDict) const;
  platform::ByteView GetSubrs(size_t fontDict) const;

 private:
  uint32_t DictNumber(size_t fontDict, std::string_view key) const;

  CIDHeader header_;
  String decoded_;  // of hexadecimal data
  platform::ByteView data_;
  platform::ByteView cidMap_;
  uint32_t cidCount_ = 0;
  uint32_t fdBytes_ = 0;
  uint32_t gdBytes_ = 0;
};

}  // namespace kerjet
