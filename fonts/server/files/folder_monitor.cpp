/*
 * Finds out whether watched font folders have changed since they were last listed. List records a
 * status and a signature for each folder it enters, and HasChanged rereads only folders whose
 * status differs or is too fresh to trust. Files overwritten in place don't show there, so Poll
 * also rereads folders in turn, in short slices of time. A look that runs out of time is kept and
 * goes on at the next call.
 */
#include "folder_monitor.h"

#include <algorithm>

namespace kerjet {
namespace {

constexpr int64_t kMillisecond = 1'000'000;
// Slices take 50 milliseconds and start more than 500 apart.
constexpr int64_t kSliceTime = 50 * kMillisecond, kSliceInterval = 10 * kSliceTime;
// File times advance in ticks: a change in the tick of the last look may not show in them.
constexpr int64_t kClockTick = 20 * kMillisecond;

// The sum over a folder's entries is its signature, whatever their order. A folder's own time is
// left out, since it tells of cache files too.
size_t SignatureOf(const FolderEntry& entry) {
  size_t signature = Hash<String>()(entry.path);
  const auto mix = [&](size_t value) { signature = (signature ^ value) * 0x9E3779B97F4A7C15; };
  // A subfolder adds only its path, so a change inside it leaves its parent's signature as it was.
  if (entry.status.isFolder) return signature;
  mix(entry.status.time);
  mix(entry.status.length);
  mix(entry.status.inode);
  return signature;
}

}  // namespace

Vector<FolderEntry> WatchedFolder::List() {
  hasChanged_ = true;  // should memory run out
  look_.reset();
  folders_.clear();
  nextInTurn_ = 0;
  // Taken before the listing, so that a change made during it counts as later than the look.
  const int64_t start = FileTimeNow();
  Vector<FolderEntry> entries = ListFolder(path, depth);
  HashMap<std::string_view, size_t> signatures;  // by folder
  for (const FolderEntry& entry : entries) signatures[FolderOf(entry.path)] += SignatureOf(entry);
  // The first entry is taken for the watched folder itself, which isn't part of any folder's
  // contents here.
  if (!entries.empty()) signatures[FolderOf(path)] -= SignatureOf(entries.front());
  hasDeeperFolders_ = false;
  for (const FolderEntry& entry : entries) {
    if (entry.isEntered) {
      folders_.push_back({entry.path, entry.status, start, signatures[entry.path]});
    } else {
      hasDeeperFolders_ |= entry.status.isFolder;
    }
  }
  hasChanged_ = false;
  return entries;
}

void WatchedFolder::SetDepth(int32_t newDepth) {
  if (newDepth > depth) hasChanged_ |= hasDeeperFolders_;
  depth = newDepth;
}

bool WatchedFolder::LookInto(size_t index, int64_t deadline) {
  KnownFolder& folder = folders_[index];
  // Status and time are taken before reading, so a change made meanwhile is noticed next time.
  // Asking for another folder drops an unfinished look.
  if (!look_ || look_->folder != index) {
    const auto status = GetFileStatus(folder.path.c_str());
    look_.emplace(
        Look{index, status.value_or(FileStatus()), FileTimeNow(), FolderReader(folder.path)});
  }
  for (FolderEntry entry; look_->reader.Next(entry);) {
    // The entry is added before the clock is checked, so none is lost between slices and each call
    // gets further.
    look_->signature += SignatureOf(entry);
    if (FileTimeNow() > deadline) return false;
  }
  hasChanged_ = look_->signature != folder.signature;
  folder.status = look_->status;
  folder.lookTime = look_->startTime;
  look_.reset();
  return true;
}

bool WatchedFolder::HasChanged(int64_t deadline) {
  // Nothing was listed, yet the folder exists now.
  if (folders_.empty() && GetFileStatus(path.c_str())) hasChanged_ = true;
  for (size_t i = 0; i < folders_.size() && !hasChanged_; ++i) {
    const KnownFolder& folder = folders_[i];
    // With a look at 100 milliseconds, a folder time of 85 lies within the tick of 20, so the
    // folder is read again even if its status is the same.
    const bool isTouched = folder.status.time > folder.lookTime - kClockTick ||
                           GetFileStatus(folder.path.c_str()) != folder.status;
    if (isTouched && !LookInto(i, deadline)) break;
  }
  return hasChanged_;
}

bool WatchedFolder::HasOverwrittenFiles(int64_t deadline) {
  for (; nextInTurn_ < folders_.size() && !hasChanged_; ++nextInTurn_) {
    if (!LookInto(nextInTurn_, deadline)) return false;
  }
  nextInTurn_ = 0;
  return hasChanged_;
}

WatchedFolder& FontFolderMonitor::AddFolder(String path, String cachePath, int32_t depth,
                                            uint32_t flags) {
  const auto known = std::ranges::find(folders_, path, &WatchedFolder::path);
  WatchedFolder& folder = known == folders_.end() ? folders_.emplace_back() : *known;
  folder.path = std::move(path);
  folder.cachePath = std::move(cachePath);
  // The depth can only grow, so one caller can't narrow what another asked for.
  folder.SetDepth(std::max(folder.depth, depth));
  folder.flags = flags;
  return folder;
}

bool FontFolderMonitor::Poll(int32_t depth, uint32_t flags) {
  const int64_t start = FileTimeNow(), deadline = start + kSliceTime;
  bool changed = false;
  for (WatchedFolder& folder : folders_) {
    folder.SetDepth(std::max(folder.depth, depth));
    if (!IsOnSkippedDrive(folder.path.c_str(), flags)) changed |= folder.HasChanged(deadline);
  }
  const auto isTimeUp = [&] { return FileTimeNow() > deadline; };
  // The absolute value lets slices go on after the clock has been set back.
  if (changed || isTimeUp() || std::abs(start - sliceTime_) <= kSliceInterval) return changed;

  sliceTime_ = start;
  for (size_t left = folders_.size(); left > 0 && !changed; --left) {
    WatchedFolder& folder = folders_[nextInTurn_ % folders_.size()];
    if (!IsOnSkippedDrive(folder.path.c_str(), flags))
      changed = folder.HasOverwrittenFiles(deadline);
    // An unfinished folder keeps its turn for the next slice.
    if (!folder.IsRoundOver()) break;
    ++nextInTurn_;
    if (isTimeUp()) break;
  }
  return changed;
}

}  // namespace kerjet
