// Finds languages of the product, and the language modules that carry their texts.
//
// A language id has the primary language in its low ten bits; only that counts in comparisons.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "file_version.h"
#include "language_table.h"

namespace dorwin {

inline constexpr uint16_t kDefaultSublanguage = 0x800;

constexpr uint16_t PrimaryLanguage(uint16_t id) { return id & 0x3FF; }

// The row of a language; null for one that isn't the product's.
const Language* FindLanguage(uint16_t id);
// The code of a language; empty for one that isn't the product's.
std::string LanguageCode(uint16_t id);
// Ignores case; 0 for an unknown code.
uint16_t LanguageFromCode(std::string_view code);

// The user's language; on a 3.x system that of the value [Intl] sLanguage in WIN.INI.
uint16_t ReadSystemLanguage();

// The file's path without extension, or that of its 16-bit sibling, followed by ".l" and the code.
std::string LanguageModulePath(std::string_view file, std::string_view code, bool is16Bit);

// The language modules of one program or library, in its folder. Their names are derived from
// `expectedName`, the original name of `file`, even if that was renamed. The accepted versions are
// read from `file` only once.
class LanguageModules {
 public:
  LanguageModules(std::string file, std::string expectedName, bool is16Bit)
      : file_(std::move(file)), expectedName_(std::move(expectedName)), is16Bit_(is16Bit) {}

  std::string Path(std::string_view code) const;

  // False when the file has no such module. Throws CBsrException when the module doesn't fit: its
  // version or the file's can't be read, it carries another name than `expectedName`'s, or its
  // version lies outside the range that the file accepts.
  bool CheckLanguageModule(std::string_view code);

 private:
  std::string file_, expectedName_;
  bool is16Bit_;
  std::optional<VersionRange> accepted_;
};

}  // namespace dorwin
