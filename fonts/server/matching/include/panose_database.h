// The optional file that tells the PANOSE numbers of fonts by their PostScript names.
#pragma once

#include <optional>
#include <string_view>

#include "engine_memory.h"
#include "panose.h"

namespace kerjet {

class PanoseDatabase {
 public:
  PanoseDatabase() = default;            // knows no name
  explicit PanoseDatabase(String file);  // nor does one with a bad header
  // Nothing when the file is there, but can't be read, as for want of descriptors.
  static std::optional<PanoseDatabase> OfSharedFolders();

  // Nothing also where the file is damaged.
  std::optional<Panose> LookupPanoseByName(std::string_view name) const;
  // For a font that the file doesn't name, the number of that style in its family: "Sample" and
  // "Sample-Bold" serve "Sample-Black" and "Sample Pro-LightIt" too.
  std::optional<Panose> LookupPanoseOfFamily(std::string_view name, const FaceStyle& style) const;

 private:
  String file_;
};

}  // namespace kerjet
