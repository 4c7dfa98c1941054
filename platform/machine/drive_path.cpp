#include "drive_path.h"

#include <dirent.h>
#include <sys/stat.h>

#include <filesystem>
#include <map>
#include <memory>
#include <vector>

#include "ignoring_case.h"
#include "machine_root.h"

namespace platform {
namespace {

namespace fs = std::filesystem;

bool IsSeparator(char c) { return c == '\\' || c == '/'; }
bool HasDrive(std::string_view path) { return path.size() >= 2 && path[1] == ':'; }

// Adds the names of a path without drive; ".." takes the last one away.
void AddNames(std::string_view path, std::vector<std::string_view>& names) {
  while (!path.empty()) {
    const std::string_view name = path.substr(0, path.find_first_of("\\/"));
    path.remove_prefix(std::min(name.size() + 1, path.size()));
    if (name == "..") {
      if (!names.empty()) names.pop_back();
    } else if (!name.empty() && name != ".") {
      names.push_back(name);
    }
  }
}

// The entry of a host folder that has this name, ignoring case. Of several the first in byte order,
// so that the answer doesn't depend on the order of the listing. Empty when there is none.
std::string FindIgnoringCase(const std::string& folder, std::string_view name) {
  std::string found;
  const std::unique_ptr<DIR, int (*)(DIR*)> listing(opendir(folder.c_str()), closedir);
  while (const dirent* entry = listing ? readdir(listing.get()) : nullptr)
    if (EqualIgnoringCase(entry->d_name, name) && (found.empty() || entry->d_name < found))
      found = entry->d_name;
  return found;
}

// Appends a name to a host folder's path, spelled as the entry that has it. False when none has.
bool Enter(std::string& path, std::string_view name, bool followLink, struct stat& status) {
  const auto look = followLink ? stat : lstat;
  const std::string folder = path + '/';
  if (look((path = folder).append(name).c_str(), &status) == 0) return true;
  // Listing a folder costs far more than a look, and callers repeat their spelling of a path. What
  // is remembered is only a hint: the entry is looked at each time.
  constexpr size_t kMostHints = 256;
  thread_local std::map<std::string, std::string> hints;  // from the path as asked to that found
  if (const auto hint = hints.find(path);
      hint != hints.end() && look(hint->second.c_str(), &status) == 0) {
    path = hint->second;
    return true;
  }
  const std::string entry = FindIgnoringCase(folder, name);
  if (entry.empty()) return false;
  if (hints.size() == kMostHints) hints.clear();
  std::string& found = hints[path];
  path = found = folder + entry;
  return look(path.c_str(), &status) == 0;
}

// The absolute path without symbolic links, as far as it exists.
std::string RealPath(const std::string& path) {
  std::error_code error;
  const fs::path real = fs::weakly_canonical(fs::absolute(path, error), error);
  return error ? path : real.string();
}

}  // namespace

std::string FullDrivePath(std::string_view path, std::string_view base) {
  if (path.starts_with("\\\\")) return std::string(path);
  const char baseDrive = HasDrive(base) ? UpperCase(base[0]) : 'C';
  char drive = baseDrive;
  if (HasDrive(path)) {
    drive = UpperCase(path[0]);
    path.remove_prefix(2);
  }
  std::vector<std::string_view> names;
  if (drive == baseDrive && (path.empty() || !IsSeparator(path[0])))
    AddNames(base.substr(HasDrive(base) ? 2 : 0), names);
  AddNames(path, names);

  std::string full = {drive, ':'};
  for (std::string_view name : names) (full += '\\') += name;
  if (names.empty()) full += '\\';
  return full;
}

ResolvedPath ResolveDrivePath(std::string_view path) {
  using State = ResolvedPath::State;
  const std::string full = FullDrivePath(path);
  const bool onC = full.starts_with("C:");
  if ((!onC && !full.starts_with("Z:")) || full.find('\0') != std::string::npos) return {};

  std::vector<std::string_view> names;
  if (onC) names.push_back("C");
  AddNames(std::string_view(full).substr(2), names);
  if (names.empty()) return {State::Exists, "/", false};

  ResolvedPath result = {State::Exists, onC ? MachineRoot() : "", onC};
  bool inFolder = true;
  for (std::string_view name : names) {
    struct stat status;
    if (!inFolder) {
      (result.host += '/') += name;
      result.state = State::FolderMissing;
    } else if (!Enter(result.host, name, !onC, status)) {
      result.state = State::NameMissing;
      inFolder = false;
    } else if (S_ISLNK(status.st_mode)) {
      return {State::Link, "", false};
    } else {
      inFolder = S_ISDIR(status.st_mode);
    }
  }
  return result;
}

std::optional<std::string> HostPathOf(std::string_view storedPath) {
  if (storedPath.starts_with('/')) return std::string(storedPath);
  ResolvedPath resolved = ResolveDrivePath(storedPath);
  if (resolved.host.empty()) return std::nullopt;
  return std::move(resolved.host);
}

std::string DrivePathOf(const std::string& hostPath) {
  const std::string path = RealPath(hostPath) + '/';
  const std::string driveC = RealPath(MachineRoot()) + "/C/";
  return FullDrivePath(path.starts_with(driveC) ? "C:/" + path.substr(driveC.size()) : "Z:" + path);
}

}  // namespace platform
