// The definitions in a stretch of a PostScript font program, in order, whichever dictionary each
// belongs to.
#pragma once

#include <string_view>

#include "engine_memory.h"
#include "ps_scanner.h"

namespace kerjet {

// Points into the program.
class PsEntries {
 public:
  // Keeps the entry, if what follows `key` in `scanner` is a value and not an operator.
  void Read(const PsToken& key, PsScanner& scanner);

  // The first value of the key; an End token without one.
  PsToken operator[](std::string_view key) const;
  // The first value that is an array of arrays, as are the blended values of multiple masters.
  PsToken Nested(std::string_view key) const;

 private:
  struct Entry {
    std::string_view key;
    PsToken value;
  };
  Vector<Entry> entries_;
};

}  // namespace kerjet
