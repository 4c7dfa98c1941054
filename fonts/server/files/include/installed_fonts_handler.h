// The handler of the installed fonts. Fontconfig says which files these are and gives each face its
// logical font; outline fonts are then read like those of a folder.
#pragma once

#include <fontconfig/fontconfig.h>

#include <memory>

#include "font_handler.h"

namespace kerjet {

class WinTTFontHandler final : public FontHandler {
 public:
  WinTTFontHandler() : FontHandler(HandlerId::Installed, "WinTTHandler") {}

  void Scan(FontScan& scan) override;
  bool CheckForChanges() override;

 private:
  size_t FolderSignature() const;

  std::unique_ptr<FcConfig, void (*)(FcConfig*)> config_{nullptr, FcConfigDestroy};
  size_t folderSignature_ = 0;
};

// "Regular", "Bold ", "Bold Italic", "ItalicUnderline" and so on.
String StyleFromLogFont(const KJLogFont& font);

}  // namespace kerjet
