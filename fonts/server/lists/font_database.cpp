/*
 * Owns the font contexts and keeps their fonts in step with the folders and installed fonts that
 * they come from. Scanning gathers the sources into a ScanResult, PopulateFontContext takes it
 * over, and UpdateFontSet follows. The system context has to be created before the rest is used,
 * because refreshing or polling another context works on it too. Polling raises a seed for each
 * context that changed, by which callers can notice it.
 */
#include "font_database.h"

#include <algorithm>

#include "cache_file.h"
#include "cmap_obj.h"
#include "data_folder.h"
#include "engine_observer.h"
#include "engine_settings.h"
#include "engine_status.h"
#include "font_groups.h"
#include "font_list.h"
#include "population.h"
#include "shared_folders.h"

namespace kerjet {
namespace {

constexpr int32_t kSharedFolderDepth = 1000;

constinit EngineLocal<Vector<std::unique_ptr<KJFontContext>>> contexts;

// Font groups hold plain pointers to their members, so a dying font must leave them.
struct GroupKeeper final : EngineObserver {
  void FontDying(KJFontDict& font) noexcept override { RemoveFromFontGroups(font); }
};
constinit GroupKeeper groupKeeper;

template <typename Context>
Context& NewContext() {
  // The vector owns each context through a pointer, so the reference stays good when the vector
  // grows.
  return static_cast<Context&>(*contexts->emplace_back(std::make_unique<Context>()));
}

KJSystemFontContextObj& System() {
  return static_cast<KJSystemFontContextObj&>(*systemFontContext);
}

// Null for an internet context.
FontFolderMonitor* MonitorOf(KJFontContext& context) {
  auto* local = dynamic_cast<KJLocalDirFontContextObj*>(ResolveFontContext(&context));
  return local ? &local->monitor : nullptr;
}

// The file that keeps what is learnt of a folder's fonts.
String CachePathOf(std::string_view folder) {
  // The folder that comes with the library belongs to its package, which wouldn't remove the file.
  const String data = DataFolder();
  if (!data.empty() && folder.starts_with(JoinPath(data, ""))) return UserCachePath("Fonts");
  return JoinPath(folder, kFontListFileName);
}

WatchedFolder& Watch(FontFolderMonitor& monitor, std::string_view folder, const char* cachePath,
                     int32_t depth, uint32_t flags) {
  String path = FullPath(folder);
  // CachePathOf reads `path`, so this has to happen before the move below.
  String cache = cachePath ? FullPath(cachePath) : CachePathOf(path);
  return monitor.AddFolder(std::move(path), std::move(cache), depth, flags);
}

void ScanFolder(const KJFontContext& owner, WatchedFolder& folder, ScanResult& found) {
  const Vector<FolderEntry> entries = folder.List();
  if (entries.empty()) return;  // there is no such folder, and writing a cache must not make it
  ScanFontSources({folder.path, entries, &owner == systemFontContext, folder.cachePath}, found);
}

ScanResult ScanAllSources(KJFontContext& owner) {
  ScanResult found;
  if (FontFolderMonitor* monitor = MonitorOf(owner)) {
    for (WatchedFolder& folder : monitor->Folders()) ScanFolder(owner, folder, found);
  }
  if (&owner == systemFontContext && System().hasInstalledFonts) {
    ScanFontSources({{}, {}, false, System().installedCachePath}, found);
  }
  return found;
}

void RefreshFontSet(KJFontContext& context) {
  const bool isSystem = &context == systemFontContext;
  // Both scans finish before the CMaps are hidden or a context is populated, so an exception while
  // scanning can't leave the refresh half done.
  ScanResult ofSystem = ScanAllSources(System());
  ScanResult ofContext = isSystem ? ScanResult() : ScanAllSources(context);
  HideCMaps(&context);
  PopulateFontContext(System(), std::move(ofSystem), Population::Refresh);
  if (!isSystem) PopulateFontContext(context, std::move(ofContext), Population::Refresh);
  UpdateFontSet(context);
  MarkGoneFonts();
  FlushAllCacheFiles();
}

}  // namespace

void CreateSystemFontContext(const KJInitConfig& config) {
  AddObserver(groupKeeper);
  auto& system = NewContext<KJSystemFontContextObj>();
  systemFontContext = &system;
  system.companion = std::make_unique<KJLocalDirFontContextObj>();
  if (config.systemContextName && !(engineFlags & KJFlagNoInstalledFonts)) {
    system.name = InternString(*config.systemContextName);
  }
}

void DeleteSystemFontContext() {
  // The groups go first, since their keys and members are plain pointers to contexts and fonts.
  FreeFontGroups();
  contexts.Reset();
  systemFontContext = nullptr;
}

void PopulateSystemFontContext(const KJInitConfig& config) {
  KJSystemFontContextObj& system = System();
  FontFolderMonitor& monitor = *MonitorOf(system);
  const char* folder = config.fontFolders ? config.fontFolders[0] : nullptr;
  const char* cachePath = config.fontListCachePath;
  system.hasInstalledFonts = !(engineFlags & KJFlagNoInstalledFonts);

  // The configured cache file serves the first source.
  const auto watch = [&](std::string_view path, int32_t depth) {
    // The exchange hands the configured path to the first folder watched; later folders get null,
    // and CachePathOf picks their file.
    Watch(monitor, path, std::exchange(cachePath, nullptr), depth, engineFlags);
  };
  // Without the shared flag, taking the folder turns the installed fonts off in the same step; if
  // they were off already, the folder isn't watched.
  if (!(engineFlags & KJFlagSharedFolder)) {
    // Here a configured folder takes the place of the installed fonts.
    if (folder && std::exchange(system.hasInstalledFonts, false)) watch(folder, 0);
  } else if (folder) {
    watch(folder, kSharedFolderDepth);
  } else {
    for (const String& shared : SharedFolders(SharedFolder::Fonts))
      watch(shared, kSharedFolderDepth);
  }
  // The configured path is still there only if no folder took it, and then it serves the installed
  // fonts.
  system.installedCachePath = cachePath ? FullPath(cachePath) : UserCachePath("VeriVar");

  PopulateFontContext(system, ScanAllSources(system), Population::Add);
  UpdateFontSet(system);
}

KJFontContext* NewLocalDirFontContext() { return &NewContext<KJLocalDirFontContextObj>(); }
KJFontContext* NewInternetFontContext() { return &NewContext<KJInternetFontContextObj>(); }

void DeleteFontContext(KJFontContext& context) noexcept {
  if (&context == systemFontContext) return;
  context.type = KJContextDying;
  // The fonts must go before the groups that they leave empty can be removed, and observers are
  // told while the context still exists.
  DeleteFontsOfContext(&context);
  RemoveEmptyFontGroups();
  NotifyObservers([&](EngineObserver& observer) { observer.ContextDying(context); });
  // UpdateFontSet may throw, and this function is noexcept, so the call is guarded.
  if (ForgetContextInCMaps(&context)) Guarded([] { UpdateFontSet(System()); });
  // Destroys the context, so `context` must not be used after this.
  std::erase_if(*contexts, [&](const auto& owned) { return owned.get() == &context; });
}

void AddFolderToContext(KJFontContext& context, std::string_view folder, const char* cachePath,
                        int32_t depth, uint32_t flags) {
  FontFolderMonitor* monitor = MonitorOf(context);
  // An internet context has no folders to watch, so the call does nothing.
  if (!monitor) return;
  ScanResult found;
  ScanFolder(context, Watch(*monitor, folder, cachePath, depth, flags), found);
  PopulateFontContext(context, std::move(found), Population::Add);
  UpdateFontSet(context);
}

void CheckFontSetChanges(KJFontContext& context, int32_t depth, uint32_t flags) {
  FontChange change = flags & KJFlagNoInstalledFonts ? FontChange::None : PollFontChanges();
  // The system's folders are polled whichever context is asked about, and always at depth 0;
  // `depth` is for the context's own folders.
  if (MonitorOf(System())->Poll(0, flags)) change = FontChange::Pending;
  if (change != FontChange::None) ++System().seed;

  if (&context != systemFontContext) {
    FontFolderMonitor* monitor = MonitorOf(context);
    if (monitor && monitor->Poll(depth, flags)) {
      change = FontChange::Pending;
      ++context.seed;
    }
  }
  // A change of another kind has raised the seed above but needs no new scan.
  if (change == FontChange::Pending) {
    try {
      RefreshFontSet(context);
    } catch (...) {
      SetFontChangeFlag(FontChange::Pending);  // the next call tries again
      throw;
    }
  }
}

// With a system seed of 3 and a context seed of 2 the answer is 5, and raising either one changes
// it.
int32_t FontSetSeed(const KJFontContext& context) {
  // Every context sees the system's fonts, whichever context's call noticed their change.
  return System().seed + (&context == systemFontContext ? 0 : context.seed);
}

}  // namespace kerjet
