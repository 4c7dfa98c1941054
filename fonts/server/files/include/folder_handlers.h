// The handlers of a scanned folder: one for its fonts, one for the CMaps in its "Reqrd/CMaps".
#pragma once

#include "font_handler.h"

namespace kerjet {

// Every file of the folder but those below "Reqrd/CMaps".
class WinDirectoryHandler final : public FontHandler {
 public:
  WinDirectoryHandler() : FontHandler(HandlerId::Directory, "DirectoryHandler") {}
  void Scan(FontScan& scan) override;
};

// The files below "Reqrd/CMaps", in the folders of the system context only.
class RUXDataHandler final : public FontHandler {
 public:
  RUXDataHandler() : FontHandler(HandlerId::TypeManagerData, "WinRUXDataHandler") {}
  void Scan(FontScan& scan) override;
};

}  // namespace kerjet
