// Start and end of the Unicode library: character properties and transcoding maps, both read from
// data files on first use.
#pragma once

#include <exception>

namespace kerjet {

// Thrown when a data file is missing or a code page has no map. The library's memory comes from the
// engine, so its other exception is std::bad_alloc.
class KJUException : public std::exception {
 public:
  explicit KJUException(const char* staticMessage) : message_(staticMessage) {}
  const char* what() const noexcept override { return message_; }

 private:
  const char* message_;
};

// `dataLocation` is the folder that holds "UniData" and "Mappings"; null means "VeriVar/Unicode" of
// the data folder. Reads no file. Throws std::bad_alloc.
void InitUnicodeLibrary(const char* dataLocation);

// Frees all tables and maps. No Transcoder may be left.
void TerminateUnicodeLibrary();

}  // namespace kerjet
