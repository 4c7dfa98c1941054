/*
 * Starts the engine twice without ending it in between, to show which state a second start
 * changes: the raster settings it finds in DAZ.INI, but not the default script.
 */
#include <gtest/gtest.h>

#include "engine_settings.h"
#include "kerjet.h"
#include "test_host_memory.h"
#include "test_machine.h"

namespace kerjet {
namespace {

TEST(EngineStart, EveryStartReadsTheRasterSettingsAndKeepsThoseItDoesNotFind) {
  const platform::TestMachine machine;
  const auto current = std::filesystem::current_path();
  // The settings file is looked for in the current folder.
  current_path(machine.Folder());
  TestHostMemory host;
  const KJMemProcs procs = host.Procs();
  ZEVGetProcAddress* binder = ZEVInitialize(nullptr, nullptr, nullptr);
  const auto start = [&](const char* settings, int32_t script) {
    machine.Write(machine.Folder() / "DAZ.INI", settings);
    EXPECT_TRUE(KJInitialize(binder, &procs, KJFlagNoInstalledFonts, script));
  };

  start("[DAZ]\nUsePhase=0\n", KJScriptCount);
  // UsePhase is missing here and so stays 0, while XAlign is under another section and is ignored.
  start("[daz]\nGridRatio = 3\n[Other]\nXAlign=1\n", KJScriptKorean);
  EXPECT_EQ(rasterSettings.usePhase, 0);
  EXPECT_EQ(rasterSettings.gridRatio, 3);
  EXPECT_EQ(rasterSettings.xAlign, 0);
  EXPECT_EQ(rasterSettings.adjustStemColor, 81920);
  EXPECT_EQ(defaultScript, KJScriptRoman);

  KJTerminate();
  KJTerminate();
  ZEVTerminate();
  // This global outlives the engine and would reach later tests.
  rasterSettings = {};
  current_path(current);
}

}  // namespace
}  // namespace kerjet
