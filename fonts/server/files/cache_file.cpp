/*
 * Keeps the text of font lists, one object for each path, between the memory and the disk. Load
 * reads a file when its text is first wanted, Store replaces the text in memory only, and Flush
 * writes what was stored and frees the text, after which Load reads the file again.
 */
#include "cache_file.h"

#include <climits>
#include <cstdlib>
#include <memory>

#include "engine_file.h"
#include "engine_status.h"
#include "font_limits.h"

namespace kerjet {
namespace {

constinit EngineLocal<HashMap<String, std::unique_ptr<KJCacheFile>>> cacheFiles;

// Whether the folder lies below /usr. It belongs to the system's packages then, and the engine
// doesn't write there, not even as root.
bool IsPackageFolder(std::string_view folder) {
  // Links are resolved first, so a link that leads into /usr counts as well. When that fails, as
  // for a missing folder, the path is judged as given.
  char resolved[PATH_MAX];
  const String given(folder);
  const String real = realpath(given.c_str(), resolved) ? resolved : given;
  return JoinPath(real, "").starts_with("/usr/");
}

bool FolderExists(std::string_view path) {
  return GetFileStatus(String(FolderOf(path)).c_str()).has_value();
}

}  // namespace

KJCacheFile::KJCacheFile(String path)
    : KJCacheBlock(OnPurge::Keep, 1),
      path_(std::move(path)),
      makesFolder_(!FolderExists(path_) || path_ == UserCachePath("VeriVar")) {}

const KJCacheFile::Contents& KJCacheFile::Load() {
  // Empty text means not loaded, so a failed read is tried again at the next call.
  if (!contents_.text.empty()) return contents_;
  FileStatus status;
  if (auto text = ReadWholeFile(path_.c_str(), kMaxFontListBytes, &status)) {
    contents_ = {std::move(*text), status.time};
  }
  return contents_;
}

void KJCacheFile::Store(Contents contents) {
  contents_ = std::move(contents);
  dirty_ = true;
}

bool KJCacheFile::Flush() noexcept {
  if (contents_.text.empty()) return false;
  // A failure needs no report: the next scan finds the old file outdated, and stores a new one.
  if (std::exchange(dirty_, false)) {
    Guarded([this] {
      // A folder that existed when the object was made and has vanished since isn't made anew,
      // except the user's own cache folder.
      if (!IsPackageFolder(FolderOf(path_)) && (makesFolder_ || FolderExists(path_)))
        ReplaceFile(path_, contents_.text, contents_.time);
    });
  }
  // Clearing the string would keep its memory; the swap releases it.
  String().swap(contents_.text);
  return true;
}

Locked<KJCacheFile> GetCacheFile(const String& fullPath) {
  auto known = cacheFiles->find(fullPath);
  if (known == cacheFiles->end()) {
    known = cacheFiles->emplace(fullPath, std::make_unique<KJCacheFile>(fullPath)).first;
    known->second->Unlock();
  }
  return Locked(known->second.get());
}

void FlushAllCacheFiles() noexcept {
  if (!cacheFiles.IfMade()) return;
  for (auto& [path, file] : *cacheFiles) file->Flush();
}

void DeleteAllCacheFiles() noexcept { cacheFiles.Reset(); }

String UserCachePath(std::string_view part) {
  // A variable that is set but empty counts as unset. With neither, the path is empty.
  const char* cache = std::getenv("XDG_CACHE_HOME");
  const char* home = std::getenv("HOME");
  String folder;
  if (cache && *cache) {
    folder = FullPath(cache);
  } else if (home && *home) {
    folder = JoinPath(FullPath(home), ".cache");
  } else {
    return {};
  }
  return JoinPath(JoinPath(JoinPath(folder, "Quennel"), part), kFontListFileName);
}

}  // namespace kerjet
