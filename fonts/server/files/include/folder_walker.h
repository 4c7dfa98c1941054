// A depth-first walk over a font folder, each folder's entries in the order of their names.
//
// Symbolic links are followed, and no folder is entered twice. The walk passes over hidden folders,
// the engine's cache files, shortcuts (".lnk" files, which can't be resolved here) and whatever
// can't be read.
#pragma once

#include <dirent.h>

#include <cstdint>
#include <memory>
#include <string_view>
#include <utility>

#include "engine_file.h"
#include "engine_memory.h"

namespace kerjet {

struct FolderEntry {
  String path;
  FileStatus status;
  bool isEntered = false;  // the walk lists this folder too
};

// One folder's entries, in no order.
class FolderReader {
 public:
  explicit FolderReader(String path);
  bool Next(FolderEntry& entry);

 private:
  String path_;
  std::unique_ptr<DIR, int (*)(DIR*)> listing_;
};

class WinFileWalker {
 public:
  // `depth` counts levels of folders: 0 and 1 give the entries of the root only.
  WinFileWalker(std::string_view root, int32_t depth);

  // Files and folders; false at the end.
  bool Next(FolderEntry& entry);

 private:
  struct Folder {
    String path;
    int32_t level;
  };
  void Read(const Folder& folder);

  int32_t depth_;
  Vector<Folder> pending_;
  Vector<FolderEntry> entries_;  // of the folder read last; the next one at the end
  Map<std::pair<uint64_t, uint64_t>, bool> visited_;  // by device and inode
};

// The root itself, if it is a folder, and all that the walk finds.
Vector<FolderEntry> ListFolder(std::string_view root, int32_t depth);

// Whether the path lies on a kind of drive that `flags` (KJFlagSkipRemote, ...) name.
bool IsOnSkippedDrive(const char* path, uint32_t flags);

}  // namespace kerjet
