// A profile (INI) file: "[section]" lines, each followed by its "key=value" lines.
//
// Names are compared ignoring case, and the first section and the first key of a name count. Blanks
// around names and values are stripped, and so is one outer pair of quotes around a value. Lines
// that begin with ";" are comments. An object is a snapshot; saving keeps every line that wasn't
// set.
//
// The file may be in UTF-8, UTF-16 or code page 1252. Saving leaves one that isn't plain UTF-8 in UTF-8 with
// a byte order mark.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

#include "ignoring_case.h"

namespace platform {

class ProfileFile {
 public:
  // Reads the file and creates nothing. The path is a drive path, a host path that begins with "/",
  // or a bare name, which lives in the Windows folder. A missing file is empty; so is one that
  // can't be read, which ReadError() tells.
  explicit ProfileFile(std::string_view path);
  std::error_code ReadError() const { return readError_; }

  // In the order of the file.
  std::vector<std::string> Sections() const;
  std::vector<std::string> Keys(std::string_view section) const;

  std::optional<std::string> Get(std::string_view section, std::string_view key) const;
  // The decimal number, with optional sign, that the value begins with: 0 when it begins with none,
  // and `fallback` when the key is missing or its value empty. Wraps at 32 bits.
  int32_t GetInteger(std::string_view section, std::string_view key, int32_t fallback) const;

  // Adds the section and the key where they are missing. False for a name or value that wouldn't
  // read back, as one with a line break.
  bool Set(std::string_view section, std::string_view key, std::string_view value);

  // Replaces the file in one step. Fails for a file on Z:, and for one that couldn't be read.
  std::error_code Save() const;

 private:
  // The lines after a section's header, and in them the first of each key.
  struct Section {
    size_t begin, end;
    std::map<std::string, size_t, LessIgnoringCase> keys;
  };
  void FindSections();
  const Section* FindSection(std::string_view section) const;

  std::string hostPath_;
  bool writable_ = true;
  bool onDriveC_ = false;
  bool hasByteOrderMark_ = false;  // when saved
  std::string_view lineEnd_ = "\r\n";
  std::vector<std::string> lines_;
  std::map<std::string, Section, LessIgnoringCase> sections_;  // the first of each name
  std::error_code readError_;
};

}  // namespace platform
