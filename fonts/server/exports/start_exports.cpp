// The engine's start and end, its raster settings, atoms and the purge.
#include <cstring>

#include "atom.h"
#include "cache_block.h"
#include "engine_file.h"
#include "engine_observer.h"
#include "engine_settings.h"
#include "export_guard.h"
#include "font_record.h"
#include "kerjet.h"
#include "profile_file.h"
#include "start_steps.h"
#include "zev_client.h"

using namespace kerjet;

namespace {

constexpr int32_t kEngineVersion = 0x00040A14;
constexpr int32_t kConfigVersion = 1;

// Counts the starts that succeeded and haven't been ended. The first start runs the start steps
// and the last KJTerminate undoes them; those between just change this number.
int32_t initCount = 0;

constexpr std::pair<const char*, int32_t RasterSettings::*> kFileSettings[] = {
    {"AAPolicy", &RasterSettings::aaPolicy},
    {"MinStemW", &RasterSettings::minStemW},
    {"UsePhase", &RasterSettings::usePhase},
    {"UseGamma", &RasterSettings::useGamma},
    {"UseGammaWorkaround", &RasterSettings::useGammaWorkaround},
    {"AdjustPixelColor", &RasterSettings::adjustPixelColor},
    {"GridRatio", &RasterSettings::gridRatio},
    {"AdjustStemColor", &RasterSettings::adjustStemColor},
    {"GrayStemColor", &RasterSettings::grayStemColor},
    {"XAlign", &RasterSettings::xAlign},
    {"HintPhase", &RasterSettings::hintPhase},
    {"PixelFormat", &RasterSettings::pixelFormat},
    {"DownsampleFilter", &RasterSettings::downsampleFilter},
};

// A setting that callers can change while the engine runs. `highest` is the largest value
// accepted, and a setting that isn't `readable`, such as "gammaWorkaround", can be set but reads
// as absent.
struct DeviceValue {
  const char* name;
  int32_t RasterSettings::*field;
  int32_t highest;
  bool readable;
};
constexpr DeviceValue kDeviceValues[] = {
    {"gamma", &RasterSettings::gamma, 15, true},
    {"gammaWorkaround", &RasterSettings::gammaWorkaround, 1, false},
    {"colorFilter", &RasterSettings::colorFilter, 2, true},
};

const DeviceValue* FindDeviceValue(const char* name) {
  for (const DeviceValue& value : kDeviceValues) {
    if (name && std::strcmp(name, value.name) == 0) return &value;
  }
  return nullptr;
}

// False when the current folder can't be told.
bool ReadRasterSettings() {
  const String folder = CurrentFolder();
  if (folder.empty()) return false;
  const platform::ProfileFile file(JoinPath(folder, "DAZ.INI"));
  for (auto [key, field] : kFileSettings) {
    // The present value serves as the fallback, so a key that the file lacks keeps what an earlier
    // start read instead of going back to its default.
    rasterSettings.*field = file.GetInteger("DAZ", key, rasterSettings.*field);
  }
  return true;
}

bool InitEngine(const KJMemProcs* memory, uint32_t flags, int32_t script,
                const KJInitConfig& config) {
  if (!ReadRasterSettings() || config.version != kConfigVersion) return false;
  // Memory, flags, script and the config's folders matter to the first start alone. A later start
  // rereads the settings and raises the count.
  if (initCount == 0) {
    if (!memory || !memory->allocate || !memory->free) return false;
    engineFlags = flags;
    // A script equal to KJScriptCount is already out of range and becomes Roman.
    defaultScript = script >= 0 && script < KJScriptCount ? script : KJScriptRoman;
    if (!RunStartSteps(*memory, config)) return false;
  }
  ++initCount;
  return true;
}

}  // namespace

KJBool KJInitialize(ZEVGetProcAddress* getProcAddress, const KJMemProcs* memory, uint32_t flags,
                    int32_t script) {
  KJInitConfig config{};
  config.version = kConfigVersion;
  return KJInitAndConfig(getProcAddress, memory, flags, script, &config);
}

KJBool KJInitAndConfig(ZEVGetProcAddress* getProcAddress, const KJMemProcs* memory, uint32_t flags,
                       int32_t script, const KJInitConfig* config) {
  if (!getProcAddress ||
      !zev::ZEVClientInitialize(getProcAddress, {}, zev::ClientForm::FontEngine)) {
    return false;
  }
  const bool started =
      config && Guarded([&] { return InitEngine(memory, flags, script, *config); });
  // With no start in force the binding has no user and is undone. When a second start fails the
  // count is still 1, and the running engine keeps the binding.
  if (initCount == 0) zev::ZEVClientTerminate();
  return started;
}

void KJTerminate(void) {
  // With two starts, the first call lowers the count to 1 and returns, and the second goes on to
  // the undoing. A call with the count at 0 does nothing.
  if (initCount == 0 || --initCount > 0) return;
  UndoStartSteps();
  zev::ZEVClientTerminate();
}

int32_t KJVersion(void) { return kEngineVersion; }

KJStatus KJRasterDevSetVal(const char* name, const int32_t* value) {
  const DeviceValue* setting = FindDeviceValue(name);
  if (!setting || !value || *value < 0 || *value > setting->highest) return KJStatusAbsent;
  if (rasterSettings.*setting->field == *value) return KJStatusOk;
  bool flushed = true;
  // `&=` has no short cut, so a failed flush doesn't keep the later observers from flushing. The
  // value is stored afterwards in either case, so KJStatusFailed doesn't mean that the old one is
  // still in force.
  NotifyObservers([&](EngineObserver& observer) { flushed &= observer.FlushGlyphCaches(); });
  rasterSettings.*setting->field = *value;
  return flushed ? KJStatusOk : KJStatusFailed;
}

KJStatus KJRasterDevGetVal(const char* name, int32_t* value) {
  const DeviceValue* setting = FindDeviceValue(name);
  if (!setting || !setting->readable || !value) return KJStatusAbsent;
  *value = rasterSettings.*setting->field;
  return KJStatusOk;
}

const char* KJMakeStringAtom(const char* text) {
  return Exported([&] { return InternString(text).c_str(); });
}

void KJBeginModalPurge(void) { BeginPurgeScan(); }

uint8_t KJPurgeNextBlock(KJBool keepHandlers) {
  const bool isPurged = Guarded(PurgeNextCacheBlock);
  // Shared buffers, tables and files aren't idle while an operation waits for memory: it may be using
  // them.
  if (IsHostAllocating()) return isPurged;
  // Idle memory goes only once no cache block is left to purge. Keeping::Nothing, below, needs
  // `keepHandlers` to be off as well.
  if (!isPurged) NotifyObservers([](EngineObserver& observer) { observer.ReleaseIdleMemory(); });
  // A file that only the purged block held is the larger part of its memory.
  ReleaseIdleFontFiles(isPurged || keepHandlers ? Keeping::RecentAndLost : Keeping::Nothing);
  return isPurged;
}

void KJEndModalPurge(void) { EndPurgeScan(); }
