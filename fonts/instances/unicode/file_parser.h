// Finds the Unicode library's data files and reads them line by line.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "code.h"
#include "engine_memory.h"

namespace kerjet {

enum class DataFolderKind { UniData, Mac, Win, Quennel };

struct DataFile {
  DataFolderKind folder;
  const char* name;
};

constexpr DataFile kCorporateCharactersFile = {DataFolderKind::Mac, "CORPCHAR.TXT"};

// The folder above the data files; null means the engine's own.
void SetDataLocation(const char* path);

// A cursor in the current line of a data file. It only moves forward.
class FileParser {
 public:
  enum class Comments { Anywhere, AtLineStart };  // where a '#' begins one

  // When the file's folder doesn't exist, the file is looked for in the current directory.
  FileParser(DataFile file, Comments comments);
  FileParser(const FileParser&) = delete;
  FileParser& operator=(const FileParser&) = delete;
  ~FileParser();

  bool IsOpen() const { return descriptor_ >= 0; }

  // Goes to the next line that begins with a number for ReadHex, and reads the number. The empty
  // code at the end of the file.
  Code NextCodeLine();
  // Reads one to four hexadecimal digits after white space and an optional "0x". Up to two digits
  // make a one-byte code. The empty code when there are none or more.
  Code ReadHex();
  // Moves past white space and then past `separator`, if that comes next.
  bool SkipSeparator(char separator);
  // Moves past the next occurrence of `text`, if the line has one.
  bool FindText(std::string_view text);
  // The text after white space up to `delimiter` or the end of the line.
  std::string_view NextToken(char delimiter);

 private:
  bool NextLine();
  bool ReadBlock();
  void SkipSpace();

  int descriptor_;
  Comments comments_;
  String buffer_;
  size_t unread_ = 0;      // offset in buffer_ of the next line
  std::string_view rest_;  // of the current line
};

}  // namespace kerjet
