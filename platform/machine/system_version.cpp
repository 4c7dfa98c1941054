/*
 * Derives the system's version from two registry values, asking for the NT one first and falling
 * back to the default version when neither can be read. The kind of system then decides the name
 * of its folder.
 */
#include "system_version.h"

#include <charconv>
#include <cstdint>

#include "drive_path.h"

namespace platform {
namespace {

// "4.10", or "4.10.2222" with a build number.
std::optional<SystemVersion> Parse(const std::optional<std::string>& text, bool isNT) {
  if (!text) return std::nullopt;
  const char* end = text->data() + text->size();
  uint8_t majorNumber = 0, minorNumber = 0;
  const auto [dot, error] = std::from_chars(text->data(), end, majorNumber);
  if (error != std::errc()) return std::nullopt;
  // A missing or unreadable second number stays 0, so "4" means 4.0. Parsing stops at the next
  // dot, which leaves out the build number.
  if (dot != end && *dot == '.') std::from_chars(dot + 1, end, minorNumber);
  return SystemVersion{majorNumber, minorNumber, isNT};
}

}  // namespace

SystemVersion SystemVersion::Read(const Registry& registry) {
  if (const auto nt = Parse(registry.GetText(kNtVersionKey, "CurrentVersion"), true)) return *nt;
  return Parse(registry.GetText(kWindowsVersionKey, "VersionNumber"), false)
      .value_or(SystemVersion());
}

std::string SystemVersion::SystemFolder() const {
  return std::string(kWindowsFolder) + (isNT ? "\\SYSTEM32" : "\\SYSTEM");
}

}  // namespace platform
