// A stand-in for the type-manager driver. With ON_NT it has the procedure names of that system.

#include "test_type_manager.h"

#include <cstring>

#ifdef ON_NT
// Answers the driver's procedures from the record testTypeManager, so a test that changes the
// record changes what the next call tells.
#define IS_UP RUXProperlyLoaded
// QUERY(RUXGetMenuName) defines RUXGetMenuNameA here and RUXGetMenuName elsewhere, so one body
// serves both.
#define QUERY(name) name##A
#else
#define IS_UP RUXIsUp
#define QUERY(name) name
#endif

#pragma GCC visibility push(default)
extern "C" {

struct MenuRecord {
  char name[32];
  uint32_t style;
};

TestTypeManager testTypeManager;

static constexpr int32_t kSuccess = 0, kUnknownFont = -1;
static TestTypeManager& font = testTypeManager;

static bool IsManaged(const MenuRecord* menu) {
  return menu->name == font.menuName && menu->style == font.style;
}

int32_t IS_UP() { return font.isUp; }
uint16_t RUXGetVersion() { return font.version; }

int32_t RUXFinish() {
  ++font.finishCalls;
  return kSuccess;
}

int32_t QUERY(RUXGetMenuName)(const char* name, MenuRecord* menu) {
  if (name != font.name) return kUnknownFont;
  // Copies at most 32 characters and no closing zero. The caller must pass a zeroed record, as
  // IsManaged later reads the name up to a zero.
  font.menuName.copy(menu->name, sizeof menu->name);
  menu->style = font.style;
  return kSuccess;
}

int32_t QUERY(RUXGetFontPaths)(const MenuRecord* menu, char* paths) {
  if (!IsManaged(menu)) return kUnknownFont;
  // With the default size the three paths start at bytes 0, 260 and 520.
  for (size_t i = 0; i < 3; ++i) font.paths[i].copy(paths + i * font.pathSize, font.pathSize);
  return kSuccess;
}

int32_t QUERY(RUXGetNtmFields)(const char* name, int32_t, uint32_t* fields) {
  // The flags are written even when the name turns out to be unknown.
  fields[0] = font.ntmFlags;
  return name == font.name ? kSuccess : kUnknownFont;
}

int32_t QUERY(RUXGetPostScriptName)(const MenuRecord* menu, char* name) {
  if (!IsManaged(menu)) return kUnknownFont;
  std::strncpy(name, font.psName.c_str(), 63);
  return kSuccess;
}

}  // extern "C"
#pragma GCC visibility pop
