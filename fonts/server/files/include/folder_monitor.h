// The folders of a context, and whether their contents changed since they were last listed.
//
// Every poll compares the modification times of the folders, and lists at once those where they
// differ: only a different listing is a change, and writing a cache file is none. Files that were
// overwritten in place don't show in these times. To notice them too, all folders are listed in
// turn, in slices of 50 ms that are at least 500 ms apart. A poll never lists for longer than that.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "engine_memory.h"
#include "folder_walker.h"

namespace kerjet {

class WatchedFolder {
 public:
  // Lists the folder, and takes that as the state to compare with.
  Vector<FolderEntry> List();
  // Lists the folders whose modification time has changed. Once there was a change, this keeps
  // answering true until the next List.
  bool HasChanged(int64_t deadline);
  // Lists the next folders in turn.
  bool HasOverwrittenFiles(int64_t deadline);
  bool IsRoundOver() const { return nextInTurn_ == 0; }  // it has been through all folders

  void SetDepth(int32_t newDepth);

  String path;       // full
  String cachePath;  // of its font list cache file
  int32_t depth = 0;
  uint32_t flags = 0;

 private:
  struct KnownFolder {
    String path;
    FileStatus status;
    int64_t lookTime;  // when it was listed
    size_t signature;  // of what it held then
  };
  // A listing that may take several polls.
  struct Look {
    size_t folder;
    FileStatus status;
    int64_t startTime;
    FolderReader reader;
    size_t signature = 0;
  };

  bool LookInto(size_t folder, int64_t deadline);  // false when the time is up

  Vector<KnownFolder> folders_;
  std::optional<Look> look_;
  size_t nextInTurn_ = 0;
  bool hasDeeperFolders_ = false;  // below the last level that was listed
  bool hasChanged_ = true;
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
  size_t nextInTurn_ = 0;
  int64_t sliceTime_ = 0;
};

}  // namespace kerjet
