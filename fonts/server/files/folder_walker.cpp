/*
 * Lists folders and regular files below a root, down to a given depth. FolderReader goes through
 * one folder and filters what it finds. WinFileWalker hands out the entries of the folder last
 * read and, when they run out, pops the next folder from a stack and reads that. Folders are told
 * apart by device and inode, so a link back to a visited one is listed but not entered again.
 */
#include "folder_walker.h"

#include <linux/magic.h>
#include <sys/vfs.h>

#include <algorithm>

#include "ignoring_case.h"

namespace kerjet {
namespace {

bool IsCacheFileName(std::string_view name) {
  constexpr std::string_view kPrefix = "QuennelFnt";
  // At least 14 characters are needed: "quennelfnt06.lst" matches, a file called just "QuennelFnt"
  // doesn't.
  return name.size() >= kPrefix.size() + 4 && platform::StartsWithIgnoringCase(name, kPrefix);
}

bool IsShortcutName(std::string_view name) {
  constexpr std::string_view kEnd = ".lnk";
  return name.size() >= kEnd.size() &&
         platform::EqualIgnoringCase(name.substr(name.size() - kEnd.size()), kEnd);
}

uint32_t SkipFlagOf(uint32_t fileSystem) {
  switch (fileSystem) {
    case MSDOS_SUPER_MAGIC:
    case EXFAT_SUPER_MAGIC:
      return KJFlagSkipRemovable;
    case NFS_SUPER_MAGIC:
    case CIFS_SUPER_MAGIC:
    case SMB2_SUPER_MAGIC:
      return KJFlagSkipRemote;
    case TMPFS_MAGIC:
    case RAMFS_MAGIC:
      return KJFlagSkipRamDisk;
    case ISOFS_SUPER_MAGIC:
    case UDF_SUPER_MAGIC:
      return KJFlagSkipOptical;
    default:
      return 0;
  }
}

}  // namespace

FolderReader::FolderReader(String path)
    : path_(std::move(path)), listing_(opendir(path_.c_str()), closedir) {}

bool FolderReader::Next(FolderEntry& entry) {
  // A folder that can't be opened leaves `listing_` null and reads as empty.
  while (const dirent* found = listing_ ? readdir(listing_.get()) : nullptr) {
    const std::string_view name = found->d_name;
    if (IsShortcutName(name)) continue;
    const auto status = GetFileStatus(found->d_name, dirfd(listing_.get()));
    if (!status) continue;
    // The test for the dot drops "." and ".." along with hidden folders. Hidden regular files are
    // kept; pipes and devices are not.
    if (status->isFolder ? !name.starts_with('.') : status->isRegular && !IsCacheFileName(name)) {
      entry = {JoinPath(path_, name), *status};
      return true;
    }
  }
  return false;
}

WinFileWalker::WinFileWalker(std::string_view root, int32_t depth) : depth_(depth) {
  pending_.push_back({String(root), 1});
  if (const auto status = GetFileStatus(pending_.back().path.c_str())) {
    visited_[{status->device, status->inode}] = true;
  }
}

bool WinFileWalker::Next(FolderEntry& entry) {
  while (entries_.empty()) {
    if (pending_.empty()) return false;
    const Folder folder = std::move(pending_.back());
    pending_.pop_back();
    Read(folder);
  }
  entry = std::move(entries_.back());
  entries_.pop_back();
  return true;
}

void WinFileWalker::Read(const Folder& folder) {
  FolderReader reader(folder.path);
  for (FolderEntry entry; reader.Next(entry);) entries_.push_back(std::move(entry));
  // Descending, because Next takes entries off the back. The loop below pushes folders in the same
  // order, so the first by path is popped first.
  std::ranges::sort(entries_, std::greater(), &FolderEntry::path);
  // The root's level is 1, so depths 0 and 1 both stop at its own entries.
  if (folder.level >= depth_) return;
  for (FolderEntry& entry : entries_) {
    const FileStatus& status = entry.status;
    if (status.isFolder && !std::exchange(visited_[{status.device, status.inode}], true)) {
      pending_.push_back({entry.path, folder.level + 1});
      entry.isEntered = true;
    }
  }
}

Vector<FolderEntry> ListFolder(std::string_view root, int32_t depth) {
  Vector<FolderEntry> entries;
  FolderEntry entry = {String(root), {}, true};
  entry.status = GetFileStatus(entry.path.c_str()).value_or(FileStatus());
  if (!entry.status.isFolder) return entries;
  WinFileWalker walker(root, depth);
  do {
    entries.push_back(std::move(entry));
  } while (walker.Next(entry));
  return entries;
}

bool IsOnSkippedDrive(const char* path, uint32_t flags) {
  struct statfs drive;
  // A path that statfs can't query counts as not skipped.
  return statfs(path, &drive) == 0 && (SkipFlagOf(drive.f_type) & flags);
}

}  // namespace kerjet
