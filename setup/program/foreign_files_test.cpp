// A model of what installing and removing may change: random packages come and go on a machine with
// foreign files in every folder, and runs are killed, lose their power, meet a full disk or files in use. In the end
// the foreign files are as they were, and nothing else is left.

#include <random>
#include <thread>

#include "test_package.h"

namespace dorwin {
namespace {

using Files = std::map<std::string, std::string>;

// Draws all choices from one generator, so a seed repeats the packages and accidents, though not
// the exact point where a kill strikes.
class ForeignFiles : public PackageTest {
 protected:
  // The flag's default of 0 gives seed 1. Without the addition 0 and 1 would be the same seed, as
  // minstd_rand replaces 0 by 1.
  explicit ForeignFiles(unsigned seed = static_cast<unsigned>(GTEST_FLAG_GET(random_seed)) + 1)
      : random_(seed) {}

  // Gives 0 to limit - 1; a limit of 0 would divide by zero.
  size_t Below(size_t limit) { return random_() % limit; }

  // All files of drive C: but those that wait for the next start.
  Files Snapshot() {
    // This run installs nothing, but like a restart it first carries out the renames and deletions
    // that wait.
    Run({"no such configuration"});
    Files files;
    for (const auto& entry : fs::recursive_directory_iterator(machine.Root() / "C"))
      if (!entry.is_directory())
        files[entry.path().lexically_relative(machine.Root())] = machine.Read(entry.path());
    return files;
  }

  void AddForeignFiles() {
    const fs::path folders[] = {kInstalled,
                                kInstalled / "Bin",
                                kInstalled / "Bin/deep/deeper",
                                kInstalled / "Help",
                                kInstalled / "Server",
                                kInstalled / "Setup",
                                "C/Program Files/DUVO-SYSTEMS",
                                "C/Program Files/DUVO-SYSTEMS/System",
                                kSystem,
                                kSystem / "DRIVERS",
                                "C/WINDOWS/INF",
                                "C/WINDOWS/TEMP",
                                "C/WINDOWS/TEMP/~drvmine.tmp",
                                kGroup,
                                kGroup / "mine"};
    // Several names are those the setup uses itself, such as SETUP.LOG, alpha.key or NqWin32.dl_,
    // so it can't tell its own files by name alone. With 15 folders and 16 names, one in three
    // makes about 80 files a round.
    constexpr const char* kNames[] = {"thesis.doc", "a.dll",        "SETUP.LOG.txt", "README.txt",
                                      "old.lnk",    "VIRUDXX.CHM",  "alpha.key.bak", "DORWIN32.LXX",
                                      ".hidden",    "NqWin32.dll2", "Monitor.lnk",   "alpha.key",
                                      "SETUP.LOG",  "NqWin32.tmp",  "NqWin32.dl_",   "RaVeDiv.ex_"};
    for (const fs::path& folder : folders)
      for (const char* name : kNames)
        if (Below(3) == 0)
          machine.Write(folder / name,
                        "[Shortcut]\nTarget=C:\\Other\\" + std::to_string(random_()));
  }

  void OfferRandomPackage() {
    listed.clear();
    // One number serves the whole package, and the next package may have a lower one, so updates
    // and older packages both occur.
    const int minor = static_cast<int>(Below(40));
    for (const char* name :
         {"NqWin32.dll", "Duvokey.sys", "Duvokey2.sys", "RaVeDiv.exe", "ZoVaV32.exe", "NQU.EXE"})
      if (Below(2) == 0) Add(name, Versioned(minor, std::string(Below(200'000), 'x')));
    if (Below(2) == 0) Add("Duvoke32.cpl", Versioned(minor, machine.Read(REGISTER_PROBE)));
    if (listed.empty()) Add("NQU32.EXE", Versioned(minor));
    std::string settings;
    for (const char* name : {"alpha", "beta"})
      if (Below(2) == 0)
        settings += "[VaRur:" + std::string(name) + "]\nServerFile=D:\\" + name + ".key\n";
    machine.Write(package / "DUVOKEY.INI", settings);
    Configure("[Tools]\nZoVaV32Service=1\nShortcuts=1", Below(2) ? kIdA : kIdB);
  }

  // Ends normally, on a full disk, by a kill, or with the power of the machine.
  void RunWithAccidents(const std::vector<std::string>& words) {
    const size_t accident = Below(4);
    // Half of the limits lie below 300 KB, where a plain draw up to 20,000 would fall in only 1.5
    // percent of the cases. The second variable lets a program built with AddressSanitizer start
    // although another library is loaded before its runtime.
    if (accident == 1)
      environment = {"LD_PRELOAD=" FULL_DISK_PROBE, "ASAN_OPTIONS=verify_asan_link_order=0",
                     "PROBE_WRITE_KB=" + std::to_string(Below(Below(2) ? 300 : 20'000))};
    if (accident == 3) CutPowerAt(1 + Below(40));
    const fs::path used[] = {kRuntime, "C/WINDOWS/SYSTEM/NqWin32.dll",
                             kInstalled / "Bin/RaVeDiv.exe", kSystem / "DRIVERS/Duvokey.sys",
                             kInstalled / "Setup/DORWIN32.EXE"};
    const fs::path& busy = used[Below(std::size(used))];
    // Holds the file in use until this function returns, and so for as long as the child runs.
    const auto user = Below(3) == 0 && machine.Has(busy) ? Use(busy) : platform::FileDescriptor();
    const pid_t child = Start(words);
    // The child has its copy by now; later runs must not inherit the accident.
    environment.clear();
    if (accident == 2) {
      std::this_thread::sleep_for(std::chrono::microseconds(Below(80'000)));
      kill(child, SIGKILL);
      waitpid(child, nullptr, 0);
      return;
    }
    if (accident == 3) {
      waitpid(child, nullptr, 0);
      return;
    }
    const int exitCode = Finish(child);
    // A full disk can also stop the log and the status from being written, so neither is checked.
    // The prefix covers the "/RS:" words of the test below; `words` must not be empty.
    if (accident == 1 || words[0].starts_with("/R")) return;
    const std::string status = Text(kProductKey + "\\Setup", "SetupStatus");
    EXPECT_EQ(exitCode == 0, status == "0") << Log();
    // Status -14 asks for a restart: the exit code is not 0, yet the log reports success.
    EXPECT_THAT(Log(), HasSubstr(status == "0" || status == "-14"
                                     ? "successfully finished"
                                     : "finished with errors (" + status + ')'));
  }

 private:
  std::minstd_rand random_;
};

TEST_F(ForeignFiles, OutlastEveryInstallationAndNothingElseDoes) {
  if (Below(3) == 0)
    SetText("HKEY_LOCAL_MACHINE\\Software\\Microsoft\\Windows\\CurrentVersion", "VersionNumber",
            "4.10");
  machine.Write(package / "alpha.key", "key");
  machine.Write(package / "beta.key", "key");
  for (int round = 0; round < 4; ++round) {
    AddForeignFiles();
    const Files before = Snapshot();
    // Runs two to seven steps, since the counter is tested before it is lowered.
    for (size_t step = 2 + Below(6); step--;) {
      OfferRandomPackage();
      RunWithAccidents(Below(3) ? std::vector<std::string>{package / "SETUP.INI"}
                                : std::vector<std::string>{"/RS:" + (Below(2) ? kIdA : kIdB)});
    }
    // The first id comes twice, so a removal is also tried after its package has gone, where 255
    // is expected.
    for (const std::string& id : {kIdA, kIdB, kIdA}) {
      const bool installed = HasKey(kProductKey + "\\Setup\\Applications\\" + id);
      EXPECT_EQ(Remove(id), installed ? 0 : 255);
    }
    const Files after = Snapshot();
    // This loop finds lost files, the next one added or altered files; together they demand equal
    // snapshots. The assertion there ends the test, as a further round would start from a spoiled
    // machine.
    for (const auto& [path, content] : before) EXPECT_EQ(after.count(path), 1u) << path;
    for (const auto& [path, content] : after) {
      const auto found = before.find(path);
      ASSERT_TRUE(found != before.end() && found->second == content) << path;
    }
    ASSERT_FALSE(HasKey(kProductKey + "\\Setup\\Files") || HasKey(kServices + "\\DUVOKEY") ||
                 HasKey(kServices + "\\ZOVAV32"));
  }
}

}  // namespace
}  // namespace dorwin
