// The folders of a context, and whether their contents changed since they were last listed.
//
// Every poll compares the modification times of the folders. A folder is walked again when one of
// these differs, and else twice a second at most, which notices files that were overwritten. Only a
// different listing is a change: writing a cache file is none.
#pragma once

#include <cstdint>
#include <span>

#include "engine_memory.h"
#include "folder_walker.h"

namespace kerjet {

class WatchedFolder {
 public:
  // Lists the folder, and takes that as the state to compare with.
  Vector<FolderEntry> List();
  bool HasChanged();

  String path;       // full
  String cachePath;  // of its font list cache file
  int32_t depth = 0;
  uint32_t flags = 0;

 private:
  Vector<FolderEntry> Walk();
  bool IsWalkDue() const;

  Vector<FolderEntry> folders_;  // as the last walk saw them
  int64_t walkTime_ = 0;
  size_t signature_ = 0;
};

class FontFolderMonitor {
 public:
  // A folder that is there already takes the new settings. Valid until the next call.
  WatchedFolder& AddFolder(String path, String cachePath, int32_t depth, uint32_t flags);
  std::span<WatchedFolder> Folders() { return folders_; }

  // Keeps answering true until the folders are listed again. A greater depth than a folder's own
  // replaces that; folders on the drives that `flags` skip are not looked at.
  bool Poll(int32_t depth, uint32_t flags);

 private:
  Vector<WatchedFolder> folders_;
};

}  // namespace kerjet
