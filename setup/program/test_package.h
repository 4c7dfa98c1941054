// For the tests of the whole program: an empty machine, a package beside it, and runs of the setup.
#pragma once

#include <fcntl.h>
#include <gmock/gmock.h>
#include <spawn.h>
#include <sys/file.h>
#include <sys/wait.h>

#include <map>
#include <set>
#include <string>
#include <vector>

#include "file_descriptor.h"
#include "registry.h"
#include "resource_module.h"
#include "test_machine.h"

namespace dorwin {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

inline const std::string kIdA = "{AAAAAAAA-0000-4000-8000-000000000001}";
inline const std::string kIdB = "{BBBBBBBB-0000-4000-8000-000000000002}";
inline const std::string kProductKey = "HKEY_LOCAL_MACHINE\\Software\\DUVO-SYSTEMS\\DUVO-KEY";
inline const std::string kServices = "HKEY_LOCAL_MACHINE\\System\\CurrentControlSet\\Services";
inline const std::string kUninstallKey =
    "HKEY_LOCAL_MACHINE\\Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall\\";

// Relative to the machine's root.
inline const fs::path kInstalled = "C/Program Files/DUVOKEY";
inline const fs::path kSystem = "C/WINDOWS/SYSTEM32";
inline const fs::path kRuntime = kSystem / "NqWin32.dll";
inline const fs::path kGroup = "C/Documents and Settings/All Users/Start Menu/Programs/DUVO-KEY";

// A file with the version record 3.`minor`.
inline std::string Versioned(int minor, std::string_view content = "program") {
  const char record[] = {
      '\xF0', 0, 'd', 'u',    'v', 'o', 0x0F, 0, 1, 0, 9, 0, 27, 0, 3, 0, static_cast<char>(minor),
      0,      0, 0,   '\xF4', 1};
  return std::string(content).append(record, sizeof record);
}

// A PE file of the version 3.`minor`, as a language module or a program that has such.
inline ResourceModule Module(const std::string& name, uint32_t minor) {
  ResourceModule module;
  module.versionHigh = 3 << 16 | minor;
  module.versionTexts = {{"OriginalFilename", name}, {"DuvoLangVersion", "3.05"}};
  return module;
}

class PackageTest : public testing::Test {
 protected:
  PackageTest() {
    fs::create_directories(package);
    std::error_code otherFileSystem;
    fs::create_hard_link(PROGRAM, program, otherFileSystem);
    if (otherFileSystem) fs::copy_file(PROGRAM, program);
    Add("NqWin32.dll", Versioned(10));
  }

  void Add(const std::string& name, std::string_view content, int disk = 1) {
    machine.Write(package / name, content);
    listed[name] = std::to_string(disk) + ',' + name;
  }

  // `settings` are lines of [General] and further sections.
  void Configure(const std::string& settings = "", const std::string& id = kIdA) const {
    std::string text = "[General]\nAppId=" + id + '\n' + settings + "\n[Files]\n";
    for (const auto& [name, value] : listed) text += name + '=' + value + '\n';
    machine.Write(package / "SETUP.INI", text);
  }

  // Starts the setup, with the text front if there is input. Its output and errors go to one file.
  pid_t Start(std::vector<std::string> words, const char* input = nullptr) const {
    std::vector<std::string> variables = environment;
    variables.push_back("MACHINE_ROOT=" + machine.Root().string());
    if (input) variables.push_back("DUVO_UI=text");
    const fs::path in = machine.Folder() / "input", out = machine.Folder() / "output";
    machine.Write(in, input ? input : "");
    posix_spawn_file_actions_t streams;
    posix_spawn_file_actions_init(&streams);
    posix_spawn_file_actions_addopen(&streams, 0, in.c_str(), O_RDONLY, 0);
    posix_spawn_file_actions_addopen(&streams, 1, out.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
    posix_spawn_file_actions_adddup2(&streams, 1, 2);
    words.insert(words.begin(), program);
    pid_t child = -1;
    EXPECT_EQ(posix_spawn(&child, program.c_str(), &streams, nullptr, Pointers(words).data(),
                          Pointers(variables).data()),
              0);
    posix_spawn_file_actions_destroy(&streams);
    return child;
  }

  // The exit code; a run that crashed fails the test.
  int Finish(pid_t child) {
    int state = 0;
    waitpid(child, &state, 0);
    output = machine.Read(machine.Folder() / "output");
    EXPECT_TRUE(WIFEXITED(state) && (WEXITSTATUS(state) == 0 || WEXITSTATUS(state) == 255))
        << output;
    return WEXITSTATUS(state);
  }

  int Run(std::vector<std::string> words = {}, const char* input = nullptr) {
    return Finish(Start(std::move(words), input));
  }

  // Returns `SetupStatus`.
  int Install(const std::string& settings = "", const std::string& id = kIdA,
              const char* input = nullptr) {
    Configure(settings, id);
    const int exitCode = Run({}, input);
    const int status = std::stoi(Text(kProductKey + "\\Setup", "SetupStatus"));
    EXPECT_EQ(exitCode == 0, status == 0);
    return status;
  }

  int Remove(const std::string& id = kIdA) { return Run({"/RS:" + id}); }

  static std::string Text(const std::string& key, const std::string& name) {
    return platform::Registry().GetText(key, name).value_or("<missing>");
  }
  static void SetText(const std::string& key, const std::string& name, const std::string& text) {
    platform::Registry registry;
    registry.SetText(key, name, text);
    ASSERT_FALSE(registry.Flush());
  }
  static bool HasKey(const std::string& key) { return platform::Registry().HasKey(key); }
  static std::string Owners(const std::string& file) {
    return Text(kProductKey + "\\Setup\\Files", file);
  }
  std::string Log() const { return machine.Read(kInstalled / "Setup/SETUP.LOG"); }

  // The power of the machine fails at this sync of the next run, or at its end.
  void CutPowerAt(size_t sync) {
    environment = {"LD_PRELOAD=" POWER_PROBE, "ASAN_OPTIONS=verify_asan_link_order=0",
                   "PROBE_CUT=" + std::to_string(sync)};
  }

  // The file is in use while the result lives.
  platform::FileDescriptor Use(const fs::path& path) const {
    platform::FileDescriptor file(open((machine.Root() / path).c_str(), O_RDONLY | O_CLOEXEC));
    EXPECT_EQ(flock(file.Get(), LOCK_SH), 0);
    return file;
  }

  // The names in a folder of the machine, sorted, with a blank after each.
  std::string Names(const fs::path& folder) const {
    std::set<std::string> names;
    for (const auto& entry : fs::directory_iterator(machine.Root() / folder))
      names.insert(entry.path().filename());
    std::string text;
    for (const std::string& name : names) text += name + ' ';
    return text;
  }

  platform::TestMachine machine;
  const fs::path package = machine.Folder() / "package";
  fs::path program = package / "DORWIN32.EXE";
  std::map<std::string, std::string> listed;
  std::vector<std::string> environment;
  std::string output;

 private:
  static std::vector<char*> Pointers(std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (std::string& text : texts) pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
  }
};

}  // namespace dorwin
