/*
 * Compares the files in fontconfig's font folders with its cache, and has a folder read again when
 * the cache lacks a recent font file or is older than one. LookAgainForFonts goes through the
 * folders, and IsOutdated judges each by the change times of its files and of the cache file.
 * Files the cache lacks are gathered along the way, so the caller can examine them again.
 */
#include "unread_fonts.h"

#include <sys/stat.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <string_view>

#include "folder_walker.h"
#include "ignoring_case.h"

namespace kerjet {
namespace {

int64_t Nanoseconds(const timespec& time) { return time.tv_sec * 1'000'000'000 + time.tv_nsec; }

// The later one of a file's modification and status-change times: a copy may have the modification
// time of its original.
int64_t LastChangeOf(const char* path) {
  struct stat status;
  // Zero stands for a file that is gone or not a regular one. As a cache time it ends the
  // comparison, and as a font's time it is too old to matter.
  if (stat(path, &status) != 0 || !S_ISREG(status.st_mode)) return 0;
  return std::max(Nanoseconds(status.st_mtim), Nanoseconds(status.st_ctim));
}

bool IsNamedLikeAFont(std::string_view path) {
  constexpr std::string_view kEndings[] = {".ttf", ".otf", ".ttc", ".otc", ".pfb", ".pfa", ".t1"};
  // Without a dot, rfind gives npos, which min turns into the path's length; the ending is then
  // empty and matches nothing.
  const std::string_view ending = path.substr(std::min(path.rfind('.'), path.size()));
  return std::ranges::any_of(
      kEndings, [&](std::string_view known) { return platform::EqualIgnoringCase(ending, known); });
}

using Cache = std::unique_ptr<FcCache, decltype(&FcDirCacheUnload)>;

HashSet<String> FilesIn(const FcCache* cache) {
  HashSet<String> files;
  const std::unique_ptr<FcFontSet, decltype(&FcFontSetDestroy)> fonts(FcCacheCopySet(cache),
                                                                      FcFontSetDestroy);
  for (int i = 0; fonts && i < fonts->nfont; ++i) {
    FcChar8* path = nullptr;
    if (FcPatternGetString(fonts->fonts[i], FC_FILE, 0, &path) == FcResultMatch)
      files.insert(reinterpret_cast<const char*>(path));
  }
  return files;
}

// Whether the folder has to be read again.
bool IsOutdated(FcConfig* config, const FcChar8* folder, Vector<SecondLook::UnreadFont>& doubtful) {
  FcChar8* cachePath = nullptr;
  const Cache cache(FcDirCacheLoad(folder, config, &cachePath), FcDirCacheUnload);
  const int64_t cacheTime = cachePath ? LastChangeOf(reinterpret_cast<char*>(cachePath)) : 0;
  if (cachePath) FcStrFree(cachePath);
  if (!cache || !cacheTime) return false;

  bool isOutdated = false;
  // Filled at the first recent file, so a folder with only old files costs no copy of the cache's
  // font set.
  std::optional<HashSet<String>> known;
  FolderReader reader(reinterpret_cast<const char*>(folder));
  for (FolderEntry entry; reader.Next(entry);) {
    if (entry.status.isFolder || !IsNamedLikeAFont(entry.path)) continue;
    const int64_t time = LastChangeOf(entry.path.c_str());
    // With a cache written at 100 s, a file of 97 s is passed over. One of 99 s makes the folder
    // outdated only if the cache lacks it, one of 101 s even if it is listed.
    if (time < cacheTime - kMomentOfDoubt) continue;
    if (!known) known = FilesIn(cache.get());
    const bool isKnown = known->contains(entry.path);
    isOutdated |= !isKnown || time > cacheTime;
    if (!isKnown) doubtful.push_back({entry.path, time});
  }
  return isOutdated;
}

}  // namespace

SecondLook LookAgainForFonts(FcConfig* config) {
  SecondLook look;
  FcStrList* folders = FcConfigGetFontDirs(config);
  if (!folders) return look;
  while (const FcChar8* folder = FcStrListNext(folders)) {
    if (!IsOutdated(config, folder, look.doubtful)) continue;
    // FcTrue forces a new scan although the folder's own modification time may be unchanged.
    const Cache renewed(FcDirCacheRead(folder, FcTrue, config), FcDirCacheUnload);
    look.hasRead |= bool(renewed);
  }
  FcStrListDone(folders);
  return look;
}

}  // namespace kerjet
