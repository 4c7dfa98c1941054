// A font list cache file, and the text that the last scan made for it.
//
// The file is written when the object is purged or flushed and when the engine ends, and only if a
// scan learnt something new. It gets the time at which that scan began, so a font that changed
// since is not older than the file.
#pragma once

#include <cstdint>
#include <string_view>

#include "cache_block.h"

namespace kerjet {

inline constexpr std::string_view kFontListFileName = "QuennelFnt06.lst";

class KJCacheFile final : public KJCacheBlock {
 public:
  struct Contents {
    String text;
    int64_t time = 0;  // its records are true of the files that are older than this
  };

  explicit KJCacheFile(String path);
  ~KJCacheFile() override { Flush(); }

  // The text that the last scan stored, else that of the file; empty without either.
  const Contents& Load();
  void Store(Contents contents);

  // Writes the text if it is new and the place may be written, and drops it from memory. False
  // when there was none.
  bool Flush() noexcept;
  bool Purge() override { return Flush(); }

 private:
  const String path_;
  // Whether writing may create the folder. A font folder that its user has deleted must not come
  // back.
  const bool makesFolder_;
  Contents contents_;
  bool dirty_ = false;
};

Locked<KJCacheFile> GetCacheFile(const String& fullPath);  // one object a path
void FlushAllCacheFiles() noexcept;
void DeleteAllCacheFiles() noexcept;

// A cache file in the user's cache folder, for fonts in folders that aren't the user's: "VeriVar" for
// the installed ones, "Fonts" for those that come with the library. Empty when there is no such folder.
String UserCachePath(std::string_view part);

}  // namespace kerjet
