#include "font_host.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>

#include "file_replacement.h"

namespace kjhost {
namespace {

constexpr int32_t kAllSubfolders = 1000;
// Has static lifetime, so the pointer given to KJInitialize stays valid as long as the engine
// runs.
constexpr KJMemProcs kMemory = {[](size_t size, void*) { return std::malloc(size); },
                                [](void* block, void*) { std::free(block); }, nullptr};

// The path of the engine's cache file for the fonts of a folder. It lies in the user's cache
// folder, since the font folder may be somebody else's. Without a cache folder the fonts are read
// each time.
std::string CachePath(const std::string& folder) {
  const char* const cache = std::getenv("XDG_CACHE_HOME");
  const char* const home = std::getenv("HOME");
  std::filesystem::path path;
  // Only absolute paths count, because a relative one would move the cache with the working
  // directory.
  if (cache && *cache == '/') {
    path = cache;
  } else if (home && *home == '/') {
    path = std::filesystem::path(home) / ".cache";
  } else {
    return "/dev/null";
  }
  path /= "kjhost";
  // With an error_code the call doesn't throw; if the folder can't be made, the path is returned
  // all the same.
  std::error_code error;
  std::filesystem::create_directories(path, error);
  // The canonical path gives one cache file to a folder however it is spelled or linked. Replacing
  // the slashes makes it a single file name, /usr/share/fonts becoming %usr%share%fonts. It also
  // matters to the join below, where an absolute right side would discard the cache folder.
  std::string name = std::filesystem::canonical(folder);
  std::ranges::replace(name, '/', '%');
  return path / name;
}

}  // namespace

// Delegates, so that the destructor runs when this throws.
FontHost::FontHost(Arguments folders) : FontHost() {
  // All folders are checked before anything starts, so a mistyped name costs no font loading.
  for (const std::string& folder : folders) {
    if (folder.empty()) throw Failure("a folder's name is empty");
    // The added "/." makes the check fail for a plain file, which would otherwise pass as
    // readable.
    if (access((folder + "/.").c_str(), R_OK) != 0) {
      throw Failure("can't read the folder " + folder + ": " + std::strerror(errno));
    }
  }
  // The shared folder holds the CMaps.
  const uint32_t flags = KJFlagSharedFolder | (folders.empty() ? 0 : KJFlagNoInstalledFonts);
  binder_ = ZEVInitialize(nullptr, nullptr, nullptr);
  // Each step runs only if the one before succeeded, and the members record how far the start got.
  // If KJInitialize fails, `binder_` is set and `started_` is false, so the destructor stops the
  // binder alone.
  started_ = binder_ && KJInitialize(binder_, &kMemory, flags, KJScriptRoman);
  context_ = started_ ? KJCreateFontContext() : nullptr;
  if (!context_) throw Failure("the font engine did not start");
  for (const std::string& folder : folders) {
    // One call a folder gives each its own cache file and lets the failure name the folder.
    const char* const list[] = {folder.c_str(), nullptr};
    const std::string cache = CachePath(folder);
    if (!KJAddFontsAndConfig(context_, kAllSubfolders, 0, list, cache.c_str())) {
      throw Failure("can't add the fonts of " + folder);
    }
  }
}

// The font engine was started on the binder, so it has to stop first.
FontHost::~FontHost() {
  if (started_) KJTerminate();
  if (binder_) ZEVTerminate();
}

std::vector<KJFontDict*> FontHost::AllFonts() const {
  std::vector<KJFontDict*> fonts;
  // Both indexes count up from 0 until the engine returns null.
  for (int32_t i = 0; KJFontGroup* group = KJGetIndexedFontGroup(context_, "familyname", i); ++i) {
    for (int32_t k = 0; KJFontDict* font = KJGetIndexedFont(context_, group, k); ++k) {
      fonts.push_back(font);
    }
  }
  return fonts;
}

KJFontDict* FontHost::FindInstalledFont(const std::string& name) const {
  // The kinds of name are listed in the order of the search, and kjPolicyEnd closes the list.
  constexpr int32_t kSteps[] = {kjFindAliasedName, kjFindPSName, kjFindCIDBaseName, kjPolicyEnd};
  const KJFontPolicy policy = kSteps;
  KJFontDict* font = KJFindOrFauxFont(context_, name.c_str(), &policy, nullptr, nullptr);
  // The engine may answer with an imitation; counting that as not found leaves the choice of a
  // substitute to the caller.
  return font && KJGetFindOrFauxFontStatus(font) == kjFontGenuine ? font : nullptr;
}

KJFontDict* FontHost::FindSubstitute(const std::string& name, int32_t script) const {
  KJSearchParam search{};
  search.technology = search.altTechnology = KJTechnologyAny;
  search.script = script;
  return KJFindOrFauxFont(context_, name.c_str(), nullptr, &search, nullptr);
}

// Names the shadow font if the substitute has one, otherwise the substitute itself. The line goes
// to stderr so that it doesn't mix with a verb's results on stdout.
void FontHost::ReportSubstitute(const std::string& name, KJFontDict* font) const {
  KJFontDict* shadow = KJGetShadowFont(font);
  std::fprintf(stderr, "kjhost: %s not found, using %s\n", name.c_str(),
               NameOf(shadow ? shadow : font).c_str());
}

KJFontDict* FontHost::FindFont(const std::string& name) const {
  KJFontDict* font = FindInstalledFont(name);
  if (!font) throw Failure("there is no font " + name);
  return font;
}

KJFontDict* FontHost::FindFontOrSubstitute(const std::string& name) const {
  if (KJFontDict* font = FindInstalledFont(name)) return font;
  KJFontDict* font = FindSubstitute(name, KJScriptAny);
  if (!font) throw Failure(name + " not found, and there is no font to use instead");
  ReportSubstitute(name, font);
  return font;
}

void FontHost::CheckOutput(const std::string& path) const {
  // A path that doesn't exist yet, or is a device, can't be a font's file.
  if (!std::filesystem::is_regular_file(path)) return;
  const std::string output = platform::FileIdentity(path);
  for (KJFontDict* font : AllFonts()) {
    using Files = std::array<const char*, 3>;  // outlines, metrics where they lie apart, and null
    // A font without this value yields three nulls, which the loop skips.
    const Files files = ValueOf<Files>(font, "fullpath").value_or(Files{});
    for (const char* file : files) {
      if (file && platform::FileIdentity(file) == output)
        throw Failure(path + " is the file of the font " + NameOf(font) + ": choose another name");
    }
  }
}

}  // namespace kjhost
