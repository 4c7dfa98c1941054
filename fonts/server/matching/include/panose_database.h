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
  static PanoseDatabase OfSharedFolders();

  // Nothing also where the file is damaged.
  std::optional<Panose> LookupPanoseByName(std::string_view name) const;
  // The same for a font that the file doesn't name, if it names a plain face of its family: that of
  // "Sample" serves "Sample-Black" and "SamplePro-LightIt". The style is still that of the plain
  // face.
  std::optional<Panose> LookupPanoseOfFamily(std::string_view name) const;

 private:
  String file_;
};

}  // namespace kerjet
