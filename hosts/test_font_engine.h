// For tests of libKerjet.so: a binder, a host that counts and can refuse memory, and a temporary
// folder that also stands for the machine and the user's cache. At the end the engine must have
// given all memory back.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <optional>
#include <string>

#include "kerjet.h"
#include "test_host_memory.h"
#include "test_machine.h"

class FontEngine : public testing::Test {
 protected:
  using Path = std::filesystem::path;

  static constexpr const char* kDejaVuFolder = "/usr/share/fonts/truetype/dejavu";
  static constexpr uint32_t kCMapsOnly = KJFlagNoInstalledFonts | KJFlagSharedFolder;

  FontEngine() { setenv("XDG_CACHE_HOME", (machine.Folder() / "cache").c_str(), 1); }
  ~FontEngine() override {
    Stop();
    ZEVTerminate();
    unsetenv("FONTCONFIG_FILE");
  }

  // Starts the font engine and makes `context`.
  bool Start(uint32_t flags = KJFlagNoInstalledFonts) {
    const KJMemProcs procs = memory.Procs();
    started_ = KJInitialize(binder, &procs, flags, KJScriptRoman);
    context = started_ ? KJCreateFontContext() : nullptr;
    return context;
  }

  void Stop() {
    if (std::exchange(started_, false)) KJTerminate();
    EXPECT_EQ(memory.liveBlocks, 0);
  }

  bool AddFolder(const Path& folder, int32_t depth = 1000) {
    const char* const list[] = {folder.c_str(), nullptr};
    return KJAddFontsAndConfig(context, depth, 0, list, nullptr);
  }

  // A folder of the test's own, and a copy in it of a file: one of make_test_fonts.py's, or any by
  // its full path.
  Path Fonts() const { return machine.Folder() / "fonts"; }
  Path Install(const Path& file, const Path& name = {}) const {
    const Path copy = Fonts() / (name.empty() ? file.filename() : name);
    create_directories(copy.parent_path());
    copy_file(TEST_FONTS_FOLDER / file, copy, std::filesystem::copy_options::overwrite_existing);
    return copy;
  }

  // Looks for changes of the fonts until it has seen all folders. A call stops after 50 ms, which pass
  // at once on a busy machine, and the next goes on with at least one more file.
  static int32_t NoticeChanges(KJFontContext* context, int32_t depth = 0, uint32_t flags = 0) {
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::milliseconds kSurelyInTime(40);
    constexpr int kCalls = 50;  // more than a test has files
    int32_t seed = 0;
    for (int i = 0; i < kCalls; ++i) {
      const Clock::time_point start = Clock::now();
      seed = KJGetFontSetSeed(context, depth, flags);
      if (Clock::now() - start < kSurelyInTime) break;
    }
    return seed;
  }

  // Makes the test's folder the only one of installed fonts.
  void UseOwnInstalledFonts() const {
    const Path config = machine.Folder() / "fonts.conf";
    machine.Write(config, "<fontconfig><dir>" + Fonts().string() + "</dir><cachedir>" +
                              (machine.Folder() / "fontconfig").string() +
                              "</cachedir></fontconfig>");
    setenv("FONTCONFIG_FILE", config.c_str(), 1);
  }

  KJFontDict* Find(const std::string& name, int32_t technology = KJTechnologyAny) const {
    return KJFindFont(context, name.c_str(), technology);
  }

  template <typename T = int32_t>
  static std::optional<T> ValueOf(KJFontDict* font, const char* key) {
    T value{};
    return KJGetVal(font, key, &value, sizeof value) ? std::optional(value) : std::nullopt;
  }
  static std::string NameOf(KJFontDict* font, const char* key = "fontname") {
    return ValueOf<const char*>(font, key).value_or("(none)");
  }

  static void PurgeAll() {
    KJBeginModalPurge();
    while (KJPurgeNextBlock(false)) {
    }
    KJEndModalPurge();
  }

  platform::TestMachine machine;
  kerjet::TestHostMemory memory;
  ZEVGetProcAddress* binder = ZEVInitialize(nullptr, nullptr, nullptr);
  KJFontContext* context = nullptr;

 private:
  bool started_ = false;
};
