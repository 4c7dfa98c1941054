#include "folder_monitor.h"

#include <algorithm>

namespace kerjet {
namespace {

constexpr int64_t kMillisecond = 1'000'000;
constexpr int64_t kWalkInterval = 500 * kMillisecond;
// File times advance in ticks: a change in the tick of the last walk may not show in them.
constexpr int64_t kClockTick = 20 * kMillisecond;

size_t SignatureOf(std::span<const FolderEntry> entries) {
  size_t signature = 0;
  const auto mix = [&](size_t value) { signature = (signature ^ value) * 0x100000001B3; };
  for (const auto& [path, status] : entries) {
    if (status.isFolder) continue;
    mix(Hash<String>()(path));
    mix(status.time);
    mix(status.length);
  }
  return signature;
}

}  // namespace

Vector<FolderEntry> WatchedFolder::Walk() {
  walkTime_ = 0;  // should memory run out
  const int64_t start = FileTimeNow();
  Vector<FolderEntry> entries = ListFolder(path, depth);
  folders_.clear();
  std::ranges::copy_if(entries, std::back_inserter(folders_),
                       [](const FolderEntry& entry) { return entry.status.isFolder; });
  walkTime_ = start;
  return entries;
}

Vector<FolderEntry> WatchedFolder::List() {
  Vector<FolderEntry> entries = Walk();
  signature_ = SignatureOf(entries);
  return entries;
}

bool WatchedFolder::IsWalkDue() const {
  if (folders_.empty() || std::abs(FileTimeNow() - walkTime_) > kWalkInterval) return true;
  return std::ranges::any_of(folders_, [this](const FolderEntry& folder) {
    return folder.status.time > walkTime_ - kClockTick ||
           GetFileStatus(folder.path.c_str()) != folder.status;
  });
}

bool WatchedFolder::HasChanged() {
  if (!IsWalkDue() || SignatureOf(Walk()) == signature_) return false;
  walkTime_ = 0;
  return true;
}

WatchedFolder& FontFolderMonitor::AddFolder(String path, String cachePath, int32_t depth,
                                            uint32_t flags) {
  const auto known = std::ranges::find(folders_, path, &WatchedFolder::path);
  WatchedFolder& folder = known == folders_.end() ? folders_.emplace_back() : *known;
  folder.path = std::move(path);
  folder.cachePath = std::move(cachePath);
  folder.depth = std::max(folder.depth, depth);
  folder.flags = flags;
  return folder;
}

bool FontFolderMonitor::Poll(int32_t depth, uint32_t flags) {
  bool changed = false;
  for (WatchedFolder& folder : folders_) {
    folder.depth = std::max(folder.depth, depth);
    if (!IsOnSkippedDrive(folder.path.c_str(), flags)) changed |= folder.HasChanged();
  }
  return changed;
}

}  // namespace kerjet
