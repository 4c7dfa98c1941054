// Font handlers and the scan that asks them. Each handler knows one source of fonts and names its
// files; the scan reads them, or takes what the font list cache file says of them.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "folder_walker.h"
#include "scanned_font.h"

namespace kerjet {

struct ScanRequest {
  std::string_view folder;               // empty: the handlers' own sources
  std::span<const FolderEntry> entries;  // of that folder
  bool isSharedFolder = false;           // it is one of the system context's
  String cachePath;                      // empty: no cache
};

struct ScanResult {
  Vector<ScannedFont> fonts;     // fonts, CMaps and metrics files
  Vector<String> instanceNames;  // of multiple-master fonts: "Sample_400_600_"
};

class FontHandler;

// A running scan, as the handlers see it.
class FontScan {
 public:
  virtual const ScanRequest& Request() const = 0;

  // Adds what a file holds to the result and gives that for the handler to amend, until its next
  // call. `path` is a full path; `winName` is noted in the cache file.
  virtual std::span<ScannedFont> AddFile(const FontHandler& handler, std::string_view path,
                                         const FileStatus& status,
                                         std::string_view winName = {}) = 0;
  virtual void AddFont(ScannedFont font) = 0;  // one that the handler named itself
  virtual void QueueFontPath(std::string_view instanceName) = 0;

 protected:
  ~FontScan() = default;
};

class FontHandler : public Allocated {
 public:
  FontHandler(HandlerId handlerId, std::string_view handlerName)
      : id(handlerId), name(handlerName) {}
  virtual ~FontHandler() = default;

  virtual void Scan(FontScan& scan) = 0;
  // Whether its source changed since its last scan.
  virtual bool CheckForChanges() { return false; }

  const HandlerId id;
  const std::string_view name;  // in its records of a cache file
};

void BuildFontHandlers();
// Deletes the handlers, and writes the cache files that are due.
void ShutdownFontAccess() noexcept;

// Adds to `result`. A file that can't be read is passed over.
void ScanFontSources(const ScanRequest& request, ScanResult& result);

enum class FontChange {
  None,
  Forced,  // the seeds must grow, but there is nothing to scan
  Pending,
};
void SetFontChangeFlag(FontChange change);
// The greater of what was announced since the last poll and what the handlers report.
FontChange PollFontChanges();

}  // namespace kerjet
