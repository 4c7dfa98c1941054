// The handler of the Type 1 fonts that the system's Type 1 installer lists in the registry, and the
// type manager in its profile file. They belong to the installed fonts.
#pragma once

#include <optional>

#include "font_handler.h"

namespace kerjet {

class RUXFontHandler final : public FontHandler {
 public:
  RUXFontHandler();  // starts the type-manager driver, if there is one
  void Scan(FontScan& scan) override;
  bool CheckForChanges() override;

 private:
  std::optional<size_t> signature_;  // of both lists, once scanned
};

}  // namespace kerjet
