// The time to learn which fonts there are, beside fontconfig: a folder of 250 font files without
// and with a cache, and the installed fonts with one.
//
// The folder holds copies of the installed fonts below 2 MB, repeated until there are 250.

#include <benchmark/benchmark.h>
#include <fontconfig/fontconfig.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <set>
#include <string>

#include "kerjet.h"

namespace {

namespace fs = std::filesystem;

// Times how long the font engine and fontconfig each take to start, find their fonts and shut down
// again. Before main runs, a temporary folder is filled with font files, and it is removed at
// exit; the engine gets that folder as an argument, fontconfig through a configuration file. Start
// runs either library's function for one Source, and the function drops its cache first when the
// source asks for none.
constexpr int kFileCount = 250;
constexpr KJMemProcs kMemory = {[](size_t size, void*) { return std::malloc(size); },
                                [](void* block, void*) { std::free(block); }, nullptr};
ZEVGetProcAddress* const binder = ZEVInitialize(nullptr, nullptr, nullptr);

struct Folders {
  Folders() {
    create_directories(fonts);
    setenv("XDG_CACHE_HOME", (root / "cache").c_str(), 1);
    std::ofstream(config) << "<fontconfig><dir>" << fonts.string() << "</dir><cachedir>"
                          << peerCache.string() << "</cachedir></fontconfig>";
    std::set<fs::path> sources;
    for (const auto& file : fs::recursive_directory_iterator("/usr/share/fonts")) {
      const fs::path type = file.path().extension();
      // The shift binds tighter than the comparison, so the limit is 2 << 20 = 2097152 bytes.
      if ((type == ".ttf" || type == ".otf" || type == ".pfb") && file.file_size() < 2 << 20) {
        sources.insert(file);
      }
    }
    if (sources.empty()) std::abort();
    for (int i = 0; i < kFileCount; ++i) {
      // Sources are reused in turn: with 100 of them, file 100 is a copy of source 0 again. The
      // check above keeps the divisor from being zero.
      const fs::path& source = *std::next(sources.begin(), i % sources.size());
      copy_file(source, fonts / (std::to_string(i) + source.filename().string()));
    }
  }
  ~Folders() { remove_all(root); }

  // Initialised in this order before the constructor's body runs, so root must stay ahead of the
  // paths built from it.
  const fs::path root = fs::temp_directory_path() / ("font-scan-" + std::to_string(getpid()));
  const fs::path fonts = root / "fonts", config = root / "fonts.conf", peerCache = root / "peer";
};
const Folders folders;

enum class Source { FolderWithoutCache, Folder, Installed };

void StartKerjet(Source source) {
  if (source == Source::FolderWithoutCache) remove(folders.fonts / "QuennelFnt06.lst");
  const bool installed = source == Source::Installed;
  if (!KJInitialize(binder, &kMemory, installed ? 0 : KJFlagNoInstalledFonts, 0)) std::abort();
  KJFontContext* context = KJCreateFontContext();
  const char* const list[] = {folders.fonts.c_str()};
  if (!installed) KJAddFontsAndConfig(context, 1000, 0, list, nullptr);
  if (KJGetNumFontGroups(context, "familyname") == 0) std::abort();
  KJTerminate();
}

void StartFontconfig(Source source) {
  if (source == Source::FolderWithoutCache) remove_all(folders.peerCache);
  FcConfig* config = source == Source::Installed ? FcInitLoadConfig() : FcConfigCreate();
  if (source != Source::Installed) {
    FcConfigParseAndLoad(config, reinterpret_cast<const FcChar8*>(folders.config.c_str()), FcTrue);
  }
  // Loading the configuration reads no fonts; building is the step that scans. The count is read
  // only if that succeeded.
  if (!FcConfigBuildFonts(config) || FcConfigGetFonts(config, FcSetSystem)->nfont == 0)
    std::abort();
  FcConfigDestroy(config);
}

void Start(benchmark::State& state, void (*start)(Source), Source source) {
  // One untimed start fills the cache that the timed ones then find. Without a cache it would gain
  // nothing, as each start deletes the cache first.
  if (source != Source::FolderWithoutCache) start(source);
  for (auto _ : state) start(source);
}

#define COMPARE(source)                                                          \
  BENCHMARK_CAPTURE(Start, source##_Kerjet, StartKerjet, Source::source)         \
      ->Unit(benchmark::kMillisecond);                                           \
  BENCHMARK_CAPTURE(Start, source##_Fontconfig, StartFontconfig, Source::source) \
      ->Unit(benchmark::kMillisecond)
COMPARE(FolderWithoutCache);
COMPARE(Folder);
COMPARE(Installed);

}  // namespace

BENCHMARK_MAIN();
