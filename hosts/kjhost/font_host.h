// The running engine with its fonts, and the exception for failures. All verbs of kjhost use both.
#pragma once

#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

#include "kerjet.h"

namespace kjhost {

// Ends the program with the line "kjhost: MESSAGE".
struct Failure : std::runtime_error {
  explicit Failure(const std::string& message, int exitStatus = 1)
      : std::runtime_error(message), status(exitStatus) {}
  int status;
};

using Arguments = std::span<const std::string>;

class FontHost {
 public:
  // With folders only their fonts count, subfolders included; otherwise the installed ones.
  explicit FontHost(Arguments folders);
  FontHost(const FontHost&) = delete;
  FontHost& operator=(const FontHost&) = delete;
  ~FontHost();

  ZEVGetProcAddress* Binder() const { return binder_; }
  KJFontContext* Context() const { return context_; }

  std::vector<KJFontDict*> AllFonts() const;
  // Finds a font by any of its names; null when it isn't installed.
  KJFontDict* FindInstalledFont(const std::string& name) const;
  // The engine's substitute for a missing font in text of that script, or null.
  KJFontDict* FindSubstitute(const std::string& name, int32_t script) const;
  // Writes a line to stderr that names the font used instead.
  void ReportSubstitute(const std::string& name, KJFontDict* font) const;

  // Never null: these throw Failure.
  KJFontDict* FindFont(const std::string& name) const;
  KJFontDict* FindFontOrSubstitute(const std::string& name) const;

  // Throws Failure when output to that path would overwrite one of the fonts.
  void CheckOutput(const std::string& path) const;

 private:
  FontHost() = default;

  ZEVGetProcAddress* binder_ = nullptr;
  bool started_ = false;
  KJFontContext* context_ = nullptr;
};

template <typename T>
std::optional<T> ValueOf(KJFontDict* font, const char* key) {
  T value{};
  return KJGetVal(font, key, &value, sizeof value) ? std::optional(value) : std::nullopt;
}

inline std::string NameOf(KJFontDict* font, const char* key = "fontname") {
  return ValueOf<const char*>(font, key).value_or("");
}

}  // namespace kjhost
