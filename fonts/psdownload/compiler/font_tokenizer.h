// The tokens of a font program, through its eexec sections. A program that can't be read gives a
// fatal message.
#pragma once

#include <cstddef>
#include <deque>
#include <string_view>

#include "compiler_messages.h"
#include "ps_scanner.h"

namespace kerjet {

// Tokens and bytes point into the program or into the tokenizer, and stay valid while both do.
class FontTokenizer {
 public:
  // A damaged PFB file is read as far as its segments go.
  FontTokenizer(platform::ByteView program, CompilerMessages& messages);

  PsToken NextToken();  // a dictionary is one token
  // For functions that read the following tokens themselves. They aren't told of faults.
  PsScanner& Scanner() { return scanner_; }
  // The binary data after the last token and the one blank or line end that follows it.
  platform::ByteView ReadBytes(size_t count);
  // The bytes that the hexadecimal digits after the last token stand for, up to a ">".
  platform::ByteView ReadHexBytes();

  void StartEexec();
  void EndEexec();

 private:
  struct Section {
    std::string_view outer;  // from the first byte of the cipher text on
    size_t plainSize;
    bool hex;
  };

  std::string_view Keep(String bytes) { return buffers_.emplace_back(std::move(bytes)); }
  void ReadFrom(std::string_view text);
  std::string_view Take(size_t count);

  CompilerMessages& messages_;
  std::deque<String, Allocator<String>> buffers_;  // which don't move when one is added
  PsScanner scanner_;
  Vector<Section> sections_;  // the open ones
};

}  // namespace kerjet
