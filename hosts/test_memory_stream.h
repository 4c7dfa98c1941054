// For tests of libKerjet.so: a host's stream over a string. Writing appends.
#pragma once

#include <algorithm>
#include <cstdint>
#include <fstream>
#include <iterator>
#include <sstream>
#include <string>
#include <utility>

#include "kerjet.h"

// Answers size, seek, read and write requests from one string, through Serve, which the
// constructor puts in the base record. Reads start at the position and shorten the count at the
// end of the data; writes ignore the position and fall short once the room is used up.
struct MemoryStream : KJStream {
  explicit MemoryStream(std::string data = {}) : KJStream{Serve}, bytes(std::move(data)) {}

  // One of make_test_fonts.py's files.
  static MemoryStream OfTestFont(const std::string& file) {
    std::ifstream in(TEST_FONTS_FOLDER "/" + file, std::ios::binary);
    return MemoryStream((std::ostringstream() << in.rdbuf()).str());
  }

  static void Serve(KJStream* stream, int32_t operation, void* buffer, size_t* count) {
    auto& self = *static_cast<MemoryStream*>(stream);
    if (operation == KJStreamSize) *count = self.bytes.size();
    if (operation == KJStreamSeek) self.position = *count;
    if (operation == KJStreamRead) {
      *count = self.bytes.copy(static_cast<char*>(buffer), *count, self.position);
      self.position += *count;
    }
    if (operation == KJStreamWrite) {
      *count = std::min(*count, self.room);
      // With 5 bytes of room, a write of 8 stores 5, answers 5 and leaves a room of 0.
      self.room -= *count;
      self.bytes.append(static_cast<const char*>(buffer), *count);
    }
  }

  std::string bytes;
  size_t position = 0;
  size_t room = SIZE_MAX;  // for writing
};
