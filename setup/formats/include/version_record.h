// The version record that the maker's build tools leave somewhere among a file's bytes.
// version_record.cpp draws its two forms.
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string_view>

#include "byte_view.h"

namespace dorwin {

struct Version {
  uint16_t majorNumber = 0, minorNumber = 0, build = 0, level = 0;
  auto operator<=>(const Version&) const = default;
};

struct Date {
  int year = 0, month = 0, day = 0;
  auto operator<=>(const Date&) const = default;
};

struct VersionRecord {
  Version version;
  Date date;
};

// The first complete record with this tag.
std::optional<VersionRecord> FindVersionRecord(platform::LittleEndianView file,
                                               std::string_view tag);

}  // namespace dorwin
