/*
 * Locates the shared folders for fonts and looks files up in them by name. The path of the common
 * folder is put together from two registry values, each with a fallback, then turned into a host
 * path and checked on disk. SharedFolders pairs it with the data folder, and FindInSharedFolders
 * walks the result.
 */
#include "shared_folders.h"

#include <algorithm>
#include <string>

#include "data_folder.h"
#include "drive_path.h"
#include "engine_file.h"
#include "registry.h"

namespace kerjet {
namespace {

bool IsFolder(const char* path) { return GetFileStatus(path).value_or(FileStatus()).isFolder; }

// The drive, or server, on which the maker's files lie.
std::string HomeRoot(const platform::Registry& registry) {
  const std::string list =
      registry.GetText("HKEY_LOCAL_MACHINE\\SOFTWARE\\Quennel\\CommonFiles", "QuennelHome")
          .value_or("");
  // Only the first item of the list counts: "D:;E:" gives "D:".
  const std::string root = list.substr(0, list.find_first_of(";,"));
  return root.empty() ? std::string(platform::kWindowsFolder, 2) : root;
}

// The system's common-files folder without its root.
std::string CommonFilesPart(const platform::Registry& registry) {
  const std::string folder =
      registry
          .GetText("HKEY_LOCAL_MACHINE\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion",
                   "CommonFilesDir")
          .value_or("");
  // Starting at 2 steps over a drive or the two backslashes before a server name, so "C:\Program
  // Files\Common Files" loses just "C:".
  const size_t start = folder.find('\\', 2);
  return start == folder.npos ? "\\Program Files\\Common Files" : folder.substr(start);
}

}  // namespace

std::optional<String> FindCommonFilesFolder() {
  const platform::Registry registry;
  std::string path = HomeRoot(registry) + CommonFilesPart(registry) + "\\Quennel";
  // A root may be a host path already; the parts appended to it have backslashes.
  if (path.starts_with('/')) std::ranges::replace(path, '\\', '/');
  const auto host = platform::HostPathOf(path);
  if (!host || !IsFolder(host->c_str())) return std::nullopt;
  return String(*host);
}

Vector<String> SharedFolders(SharedFolder which) {
  Vector<String> folders;
  for (const String& root : {FindCommonFilesFolder().value_or(""), DataFolder()}) {
    String folder = JoinPath(root, which == SharedFolder::Fonts ? "Fonts" : "VeriVar");
    // A missing common folder arrives here as an empty root and is skipped.
    if (!root.empty() && IsFolder(folder.c_str())) folders.push_back(std::move(folder));
  }
  return folders;
}

std::optional<String> FindInSharedFolders(std::string_view fileName) {
  for (SharedFolder which : {SharedFolder::VeriVar, SharedFolder::Fonts}) {
    for (const String& folder : SharedFolders(which)) {
      String path = JoinPath(folder, fileName);
      if (GetFileStatus(path.c_str())) return path;
    }
  }
  return std::nullopt;
}

}  // namespace kerjet
