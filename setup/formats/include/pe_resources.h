// The resources of a PE executable, read as data: version block, string table and the texts of
// dialogs. Nothing of the file is ever loaded as code. pe_resources.cpp draws the formats.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "byte_view.h"
#include "ignoring_case.h"

namespace dorwin {

// The language and code page under which the version texts of this product's files stand.
inline constexpr char kEnglishVersionBlock[] = "040904E4";

struct VersionResource {
  static constexpr size_t kFixedBlockSize = 52;

  size_t fixedBlockSize = 0;  // 0 when there is none; any size but the right one is damage
  uint32_t high = 0;          // major * 65536 + minor
  uint32_t low = 0;           // build * 65536 + level
  // By block and name: "040904E4\OriginalFilename".
  std::map<std::string, std::string, platform::LessIgnoringCase> texts;
};

struct DialogTexts {
  struct Control {
    int id;  // -1 for one without a number
    std::string text;
    bool operator==(const Control&) const = default;
  };
  std::string caption;
  std::vector<Control> controls;
};

// Doesn't own the file's bytes. A resource that is missing or damaged, and every resource of a file
// that is no PE executable, reads as nothing. Texts come back in UTF-8.
class PeResources {
 public:
  explicit PeResources(platform::LittleEndianView file) : file_(file) {}

  std::optional<VersionResource> Version() const;
  std::optional<std::string> String(int number) const;  // at most 255 characters
  std::optional<DialogTexts> Dialog(int number) const;

 private:
  platform::LittleEndianView file_;
};

}  // namespace dorwin
