// Small questions to the machine, and small chores. None of them throws.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "system_error_code.h"

namespace dorwin {

struct CBsrOsInfo {
  static constexpr int kVersion95 = 0x400, kVersion98 = 0x40A, kVersion2000 = 0x500;

  int version;  // major * 256 + minor
  bool isNT;

  bool IsBefore4() const { return version < kVersion95; }
  bool Is95() const { return !isNT && !IsBefore4() && version < kVersion98; }
  bool Is98OrLater() const { return !isNT && version >= kVersion98; }
  bool Is2000OrLater() const { return isNT && version >= kVersion2000; }
};

CBsrOsInfo GetOsInfo();

// "~", three characters of the prefix, four hexadecimal digits and the suffix.
std::string MakeTempName(std::string_view prefix, uint16_t number, std::string_view suffix);

// Lets `create` make a file or folder with a temporary name in `folder`, and sets `path` to it. The
// name's number is taken from the clock, and counted on while that name exists.
SystemError CreateUnderTempName(const std::string& folder, std::string_view prefix,
                                std::string& path,
                                const std::function<SystemError(const std::string&)>& create);

// The folder if it exists, else the Windows folder.
std::string FolderOrWindows(const std::string& folder);

// Deletes a registry key with everything below it, and commits that.
SystemError DeleteKeyTree(const std::string& key);

// Whether `path` has room for so many bytes. Also true when the free space is unknown.
bool HasFreeSpace(const std::string& path, uint64_t bytes);

// Returns how many files were deleted.
int DeleteMatching(const std::string& folder, std::string_view pattern);
bool IsFolderEmpty(const std::string& folder);

// The local time by a pattern of strftime, with English names.
std::string FormatCurrentTime(const char* pattern);

}  // namespace dorwin
