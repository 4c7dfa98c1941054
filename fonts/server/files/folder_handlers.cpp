#include "folder_handlers.h"

#include "ignoring_case.h"

namespace kerjet {
namespace {

enum class Place { OutsideCMapFolder, InsideCMapFolder };

void AddFiles(const FontHandler& handler, FontScan& scan, Place place) {
  const String cmapFolder = JoinPath(scan.Request().folder, "Reqrd/CMaps/");
  for (const auto& [path, status] : scan.Request().entries) {
    const bool isInside = platform::StartsWithIgnoringCase(path, cmapFolder);
    if (!status.isFolder && isInside == (place == Place::InsideCMapFolder)) {
      scan.AddFile(handler, path, status);
    }
  }
}

}  // namespace

void WinDirectoryHandler::Scan(FontScan& scan) { AddFiles(*this, scan, Place::OutsideCMapFolder); }

void RUXDataHandler::Scan(FontScan& scan) {
  if (scan.Request().isSharedFolder) AddFiles(*this, scan, Place::InsideCMapFolder);
}

}  // namespace kerjet
