/*
 * Shares out the files of one scan by their place: WinDirectoryHandler takes those outside the
 * CMap folder, RUXDataHandler those inside it, and the latter only in a shared folder.
 */
#include "folder_handlers.h"

#include "ignoring_case.h"

namespace kerjet {
namespace {

enum class Place { OutsideCMapFolder, InsideCMapFolder };

void AddFiles(const FontHandler& handler, FontScan& scan, Place place) {
  const String cmapFolder = JoinPath(scan.Request().folder, "Reqrd/CMaps/");
  for (const FolderEntry& entry : scan.Request().entries) {
    const bool isInside = platform::StartsWithIgnoringCase(entry.path, cmapFolder);
    // Folders are skipped, and no file suits both places.
    if (!entry.status.isFolder && isInside == (place == Place::InsideCMapFolder)) {
      scan.AddFile(handler, entry.path, entry.status);
    }
  }
}

}  // namespace

void WinDirectoryHandler::Scan(FontScan& scan) { AddFiles(*this, scan, Place::OutsideCMapFolder); }

void RUXDataHandler::Scan(FontScan& scan) {
  if (scan.Request().isSharedFolder) AddFiles(*this, scan, Place::InsideCMapFolder);
}

}  // namespace kerjet
