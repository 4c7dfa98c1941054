// The driver comes in two forms, by the kind of system that the machine stands for: libRUXLIB.so on
// NT, and libRUX.so, libRUX32.so or libRUX16.so on the 95/98 line, with other procedure names and
// narrower records. Its queries answer 0 for success. Nothing that it writes is trusted to end with
// a zero byte.

#include "rux_driver.h"

#include <dlfcn.h>

#include <array>
#include <cstring>

#include "drive_path.h"
#include "system_version.h"

namespace kerjet {
namespace {

using Text = std::string_view;

constexpr int32_t kSuccess = 0, kDriverBusy = -227;
constexpr size_t kPathSize = 260, kShortPathSize = 48, kPSNameSize = 64;

// The order in which the driver writes the path fields of one record. GetDriverFontPaths uses
// these values as field positions, so they can't be rearranged, and kPathCount must stay last.
enum PathIndex : size_t { kOutlineFile, kMetricsFile, kMasterMetricsFile, kUnusedFile, kPathCount };

// A procedure is null until it is bound, and stays null when the library lacks it. Each query
// therefore tests its own pointer before the call.
struct Driver {
  void* library = nullptr;
  bool isNT = true;
  bool isStarted = false;

  int32_t (*isUp)() = nullptr;
  int32_t (*finish)() = nullptr;
  uint16_t (*getVersion)() = nullptr;
  int32_t (*getMenuName)(const char* name, RUXMenuRecord* menu) = nullptr;
  int32_t (*getFontPaths)(const RUXMenuRecord* menu, char* paths) = nullptr;
  int32_t (*getNtmFields)(const char* name, int32_t zero, uint32_t* fields) = nullptr;
  int32_t (*getPostScriptName)(const RUXMenuRecord* menu, char* name) = nullptr;

  // A null name leaves the pointer as it was; a name that the library doesn't export sets it to
  // null.
  template <typename Procedure>
  void Bind(Procedure*& procedure, const char* onNT, const char* on95) {
    const char* name = isNT ? onNT : on95;
    if (name) procedure = reinterpret_cast<Procedure*>(dlsym(library, name));
  }
};

constinit Driver driver;
constinit bool startWasTried = false;

void* OpenDriverLibrary(bool isNT) {
  // With RTLD_NOW a library whose functions can't all be resolved fails here, and the next name
  // gets its turn, instead of failing in the middle of a query.
  constexpr int kMode = RTLD_NOW | RTLD_LOCAL;
  if (isNT) return dlopen("libRUXLIB.so", kMode);
  for (const char* name : {"libRUX.so", "libRUX32.so", "libRUX16.so"}) {
    if (void* library = dlopen(name, kMode)) return library;
  }
  return nullptr;
}

// Undoes a failed start. A busy driver stays loaded.
void RUXDriverStop() {
  // After this return `library` is still set while `isStarted` is false, so a later RUXDriverStart
  // binds to the loaded library without opening it again.
  if (driver.finish && driver.finish() == kDriverBusy) return;
  dlclose(driver.library);
  // Clears the procedures too, which would otherwise point into the unloaded library.
  driver = {};
}

Text FieldText(const char* field, size_t size) { return {field, strnlen(field, size)}; }

// Host paths; none for a field that is empty or names a place that the machine refuses.
using FontPaths = std::array<Atom, kPathCount>;

std::optional<FontPaths> GetDriverFontPaths(Text name) {
  const std::optional<RUXMenuRecord> menu = GetDriverMenuName(name);
  // Sized for the wider layout. The zeros make whatever the driver leaves unwritten read as empty
  // fields.
  char record[kPathCount * kPathSize] = {};
  if (!menu || !driver.getFontPaths || driver.getFontPaths(&*menu, record) != kSuccess) {
    return std::nullopt;
  }

  constexpr int kMajorVersionBits = 0x0F, kFirstWithLongPaths = 4;
  // Only the low four bits count: 0x0A04 gives 4, and so long paths. Without the procedure the
  // version is 0, which on the 95/98 line means short ones.
  const int version = driver.getVersion ? driver.getVersion() & kMajorVersionBits : 0;
  const size_t size = driver.isNT || version >= kFirstWithLongPaths ? kPathSize : kShortPathSize;
  FontPaths paths;
  for (size_t i = 0; i < kPathCount; ++i) {
    // The fields lie end to end at the width in use: the third starts at byte 520 with long paths,
    // at byte 96 with short ones.
    const Text stored = FieldText(record + i * size, size);
    if (stored.empty()) continue;
    if (const auto host = platform::HostPathOf(stored)) paths[i] = InternString(*host);
  }
  return paths;
}

// The first font of a file; Technology::Invalid when there is none.
ScannedFont ReadFirstFont(Atom path) {
  // An empty path ends up at the same empty result as a file that can't be read, so callers need
  // only look at the technology.
  const auto status = path ? GetFileStatus(path.c_str()) : std::nullopt;
  const Ref<FontData> data = status ? FontData::Glance(path.c_str()) : nullptr;
  if (!data) return {};
  ScannedFont font = std::move(RecognizeFonts(*data).front());
  font.record.handler = HandlerId::Directory;
  font.record.outlinePath = path;
  font.record.fileTime = status->time;
  font.record.fileLength = status->length;
  font.record.fileNode = status->inode;
  return font;
}

}  // namespace

bool RUXDriverStart() {
  // Set before anything can fail, so that RUXDriverUsable doesn't search for an absent library on
  // every query. Only a direct call tries again.
  startWasTried = true;
  if (driver.isStarted) return true;
  if (!driver.library) {
    driver.isNT = platform::SystemVersion::Read(platform::Registry()).isNT;
    driver.library = OpenDriverLibrary(driver.isNT);
    if (!driver.library) return false;
  }
  driver.Bind(driver.isUp, "RUXProperlyLoaded", "RUXIsUp");
  driver.Bind(driver.finish, "RUXFinish", nullptr);
  driver.Bind(driver.getVersion, "RUXGetVersion", "RUXGetVersion");
  driver.Bind(driver.getMenuName, "RUXGetMenuNameA", "RUXGetMenuName");
  driver.Bind(driver.getFontPaths, "RUXGetFontPathsA", "RUXGetFontPaths");
  driver.Bind(driver.getNtmFields, "RUXGetNtmFieldsA", "RUXGetNtmFields");
  driver.Bind(driver.getPostScriptName, "RUXGetPostScriptNameA", "RUXGetPostScriptName");
  // This procedure alone is indispensable; without any other, just the queries that need it fail.
  driver.isStarted = driver.isUp && driver.isUp() != 0;
  if (!driver.isStarted) RUXDriverStop();
  return driver.isStarted;
}

bool RUXDriverUsable() { return startWasTried ? driver.isStarted : RUXDriverStart(); }

std::optional<RUXMenuRecord> GetDriverMenuName(Text name) {
  RUXMenuRecord menu{};
  if (!RUXDriverUsable() || !driver.getMenuName ||
      driver.getMenuName(String(name).c_str(), &menu) != kSuccess) {
    return std::nullopt;
  }
  // A name that fills all 32 bytes loses its last one. GetDriverFontPaths hands this record back
  // to the driver.
  menu.name[sizeof menu.name - 1] = '\0';
  return menu;
}

Atom GetDriverOutlinePathAtom(Text name) {
  const std::optional<FontPaths> paths = GetDriverFontPaths(name);
  return paths ? (*paths)[kOutlineFile] : Atom();
}

uint32_t GetDriverNtmValue(Text name) {
  uint32_t fields[4] = {};  // in the narrower record too, the first has 32 bits
  const bool known = RUXDriverUsable() && driver.getNtmFields &&
                     driver.getNtmFields(String(name).c_str(), 0, fields) == kSuccess;
  return known ? fields[0] : 0;
}

std::optional<ScannedFont> BuildDriverFontRecord(Text name) {
  const std::optional<FontPaths> paths = GetDriverFontPaths(name);
  if (!paths) return std::nullopt;
  ScannedFont font = ReadFirstFont((*paths)[kOutlineFile]);
  FontRecord& record = font.record;
  // The order of the Technology values matters here: those from CMap on are not accepted as fonts.
  if (record.technology == Technology::Invalid || record.technology >= Technology::CMap) {
    return std::nullopt;
  }

  const Atom masterMetrics = (*paths)[kMasterMetricsFile];
  if (masterMetrics && ReadFirstFont(masterMetrics).record.technology != Technology::PFM) {
    return std::nullopt;
  }
  // The multiple-master file takes precedence over the ordinary metrics file, whose contents are
  // not checked here.
  record.metricsPath = masterMetrics ? masterMetrics : (*paths)[kMetricsFile];
  record.hasMetricsFile = bool(record.metricsPath);
  return font;
}

Status GetDriverPSName(Text menuName, const KJStyleRequest& style, char* buffer, size_t& length) {
  RUXMenuRecord menu{};
  // Copies at most 31 bytes into the zeroed record, so the name stays terminated; a longer one is
  // cut.
  menuName.copy(menu.name, sizeof menu.name - 1);
  if (style.bold) menu.style |= RUXMenuRecord::kBold;
  if (style.italic) menu.style |= RUXMenuRecord::kItalic;
  char field[kPSNameSize] = {};
  if (!RUXDriverUsable() || !driver.getPostScriptName ||
      driver.getPostScriptName(&menu, field) != kSuccess) {
    return Status::BadFont;
  }

  const Text name = FieldText(field, sizeof field);
  const bool fits = name.size() <= length;
  if (fits) name.copy(buffer, name.size());
  // Set even when nothing was copied: a name of 12 bytes with room for 8 gives TooSmall and a
  // length of 12, enough for a second call. BadFont leaves it alone.
  length = name.size();
  return fits ? Status::Ok : Status::TooSmall;
}

}  // namespace kerjet
