// Installed files that are in use make no difference after the next start: each history here is
// played on two machines, with the files in use and without.

#include <functional>
#include <sstream>

#include "system_version.h"
#include "test_package.h"

namespace dorwin {
namespace {

using Files = std::map<std::string, std::string>;

const std::string kNotes =
    "HKEY_LOCAL_MACHINE\\System\\CurrentControlSet\\Control\\Session Manager\\PendingFiles";

class Restart : public PackageTest {
 protected:
  // NT 5.0, else Windows 98.
  void BeginMachine(bool isNT) {
    fs::remove_all(machine.Root());
    if (!isNT) SetText(platform::kWindowsVersionKey, "VersionNumber", "4.10");
    runtime = isNT ? kRuntime : fs::path("C/WINDOWS/SYSTEM/NqWin32.dll");
  }

  void Package(int minor, const std::string& id = kIdA) {
    for (const char* name : {"NqWin32.dll", "Duvokey2.sys", "RaVeDiv.exe"})
      Add(name, Versioned(minor, name));
    machine.Write(package / "ViRudUs.chm", "help " + std::to_string(minor));
    Install("[Tools]\nShortcuts=1", id);
  }

  // All files of the machine are in use until Free.
  void Hold() {
    if (!areUsed) return;
    for (const auto& entry : fs::recursive_directory_iterator(machine.Root() / "C"))
      if (entry.is_regular_file()) users.push_back(Use(entry.path()));
  }
  void Free() { users.clear(); }
  // Replaces an installed file by one of the user's.
  void Replace(const fs::path& path) {
    fs::remove(machine.Root() / path);
    machine.Write(path, "the user's");
  }

  // The files after a restart. Of a log, only the names of the files in it count, and the setup
  // program itself is left out.
  Files Restarted() {
    Free();
    Run({"no such configuration"});
    Files files;
    for (const auto& entry : fs::recursive_directory_iterator(machine.Root() / "C"))
      if (entry.is_regular_file())
        files[entry.path().lexically_relative(machine.Root())] = machine.Read(entry.path());
    std::string told;
    std::istringstream log(Log());
    for (std::string line; std::getline(log, line);)
      if (line.starts_with("Installing file")) told += line + '\n';
    for (auto& [path, content] : files) {
      if (path.ends_with("SETUP.LOG")) content = told;
      if (path.ends_with("DORWIN32.EXE")) content.clear();
    }
    return files;
  }

  void CompareHistories(bool isNT);

  std::vector<platform::FileDescriptor> users;
  const fs::path tool = kInstalled / "Bin/RaVeDiv.exe";
  fs::path runtime;
  bool areUsed = false;
};

void Restart::CompareHistories(bool isNT) {
  // The application is removed, and the user puts a copy of its runtime back.
  const auto removeButCopy = [&](const std::function<void()>& then) {
    const std::string file = "'" + (machine.Root() / runtime).string() + "'",
                      copy = "\"$MACHINE_ROOT.copy\"";
    std::system(("cp -p " + file + ' ' + copy).c_str());
    Remove();
    Free();
    then();
    std::system(("rm -f " + file + "; cp -p " + copy + ' ' + file).c_str());
  };
  // Makes the notes as short as those of older setups: without the last word, or only the first.
  const auto shortenNotes = [](bool toOneWord) {
    platform::Registry registry;
    for (const auto& [name, type, note] : registry.Values(kNotes))
      registry.SetText(kNotes, name, note.substr(0, toOneWord ? note.find(' ') : note.rfind(' ')));
    ASSERT_FALSE(registry.Flush());
  };
  const std::pair<const char*, std::function<void()>> histories[] = {
      {"removed and installed again", [&] { Remove(), Package(12); }},
      {"removed by an older setup, which notes no files, and installed again",
       [&] {
         Remove();
         platform::Registry registry;
         registry.DeleteKey(kNotes);
         ASSERT_FALSE(registry.Flush());
         Package(13);
       }},
      {"removed by an older setup, whose notes are shorter, and the user has put a copy there",
       [&] { removeButCopy([&] { shortenNotes(false); }); }},
      {"removed by one of the oldest that note files, and the user has put a copy there",
       [&] { removeButCopy([&] { shortenNotes(true); }); }},
      {"updated by one of the oldest that note files", [&] { Package(14), shortenNotes(true); }},
      {"removed, and the user has put a copy there and changed the rights of all files",
       [&] { removeButCopy([] { std::system("chmod -R u+w \"$MACHINE_ROOT\""); }); }},
      {"removed, and an older one installed", [&] { Remove(), Package(9); }},
      {"updated, then an older one of another application",
       [&] { Package(14), Package(13, kIdB); }},
      {"updated and removed", [&] { Package(14), Package(13, kIdB), Remove(), Remove(kIdB); }},
      {"removed twice", [&] { Remove(), Package(14), Hold(), Remove(); }},
      {"removed, and the user has put a file there",
       [&] {
         Remove();
         Free();
         Replace(runtime);
       }},
      {"updated, and the user has put a file there",
       [&] {
         Package(14);
         Free();
         Replace(runtime);
       }},
  };
  bool hasForeign = isNT;
  for (const auto& [name, history] : histories) {
    hasForeign = !hasForeign;
    SCOPED_TRACE(name + std::string(hasForeign ? ", another program's tool" : ""));
    Files expected;
    for (const bool used : {false, true}) {
      areUsed = used;
      BeginMachine(isNT);
      if (hasForeign) machine.Write(tool, Versioned(11, "another's"));
      Package(12);
      Hold();
      history();
      const Files files = Restarted();
      if (used)
        EXPECT_EQ(files, expected);
      else
        expected = files;
    }
  }
}

TEST_F(Restart, OfNtEndsAsIfNoFileHadBeenInUse) { CompareHistories(true); }

TEST_F(Restart, Of98EndsAsIfNoFileHadBeenInUse) { CompareHistories(false); }

// Copies and backups keep the times of files, some of them only in seconds, but not their inodes.
TEST_F(Restart, OfAMovedOrRestoredMachineEndsAsThatOfTheFirst) {
  // Between a backup and its return, a restart has ended what waited.
  const std::pair<const char*, const char*> moves[] = {
      {"stays", ":"},
      {"copied", "cp -a $R $R.copy && rm -r $R && mv $R.copy $R"},
      {"moved by tar", "tar cf $R.tar -C $R . && rm -r $R && mkdir $R && tar xf $R.tar -C $R"},
      {"moved behind a link", "cp -a $R $R.real && rm -r $R && ln -s $R.real $R"},
      {"restored by tar", "tar cf $R.tar -C $R . && ! $SETUP none && tar xf $R.tar -C $R"},
      {"restored by cp", "cp -a $R $R.copy && ! $SETUP none && cp -a $R.copy/. $R"},
      {"restored by cp while another file still waits",
       "cp -a $R $R.copy && ! flock -s $R/C/Prog*/DUVOKEY/Bin/RaVeDiv.exe $SETUP none &&"
       " cp -a $R.copy/. $R"},
      {"moved by a zip with even seconds",
       "cp -a $R $R.copy && cd $R.copy && find C -type f | while read -r file; do"
       " touch -d @$((($(stat -c %Y \"$file\") + 1) / 2 * 2)) \"$file\"; done; rm -r $R; mv "
       "$R.copy $R"},
  };
  setenv("SETUP", program.c_str(), 1);
  for (const bool isNT : {true, false}) {
    Files expected;
    for (const auto& [name, move] : moves) {
      SCOPED_TRACE(name);
      areUsed = true;
      BeginMachine(isNT);
      Package(12);
      std::system("find $MACHINE_ROOT/C -type f -exec touch -d '1 hour ago' {} +");
      Hold();
      Package(14);
      Free();
      ASSERT_EQ(
          std::system(
              ("exec 2>/dev/null; R=$MACHINE_ROOT; rm -rf $R.*; " + std::string(move)).c_str()),
          0);
      const Files files = Restarted();
      EXPECT_EQ(files.at(runtime), Versioned(14, "NqWin32.dll"));
      if (expected.empty())
        expected = files;
      else
        EXPECT_EQ(files, expected);
    }
  }
}

// On the copy of a machine, a new file passes for the old one whose deletion waits. What other programs and older
// setups want deleted has no note of which file is meant.
TEST_F(Restart, KeepsWhatWasInstalledAnewBeforeTheMachineWasCopied) {
  for (const bool isNT : {true, false}) {
    for (const bool isNoted : {true, false}) {
      SCOPED_TRACE(isNT ? "NT" : "98");
      Files expected;
      for (const bool used : {false, true}) {
        areUsed = used;
        BeginMachine(isNT);
        Package(12);
        Hold();
        Remove();
        platform::Registry registry;
        if (!isNoted && registry.DeleteKey(kNotes)) {
          ASSERT_FALSE(registry.Flush());
        }
        Package(12);
        Free();
        ASSERT_EQ(std::system("R=$MACHINE_ROOT; cp -a $R $R.copy && rm -r $R && mv $R.copy $R"), 0);
        const Files files = Restarted();
        EXPECT_TRUE(files.contains(kInstalled / "Setup/DORWIN32.EXE"));
        if (!used) expected = files;
        EXPECT_EQ(files, expected);
      }
    }
  }
}

// A script that repeats an update must not take it for done while the old program runs.
TEST_F(Restart, IsAskedForByEveryRunWhileAFileOfThePackageWaits) {
  for (const bool isNT : {true, false}) {
    SCOPED_TRACE(isNT ? "NT" : "98");
    BeginMachine(isNT);
    Add("RaVeDiv.exe", Versioned(12));
    Add("NqWin32.dll", Versioned(12));
    EXPECT_EQ(Install(), 0);
    users.push_back(Use(runtime));
    Add("NqWin32.dll", Versioned(14));
    EXPECT_EQ(Install(), -14);
    EXPECT_EQ(Install(), -14);
    fs::remove(machine.Root() / runtime);
    EXPECT_EQ(Install(), isNT ? -14 : 0) << "the user has deleted the file";
    if (isNT) fs::permissions(machine.Root() / "C/WINDOWS/SYSTEM32/NqWin32.dl_", fs::perms{0444});
    listed.erase("NqWin32.dll");
    EXPECT_EQ(Install("", kIdB), 0) << "a package without that file";
    Free();
    Add("NqWin32.dll", Versioned(14));
    EXPECT_EQ(Install(), 0);
    EXPECT_EQ(machine.Read(runtime), Versioned(14));
  }
}

TEST_F(Restart, Of98LeavesAFileThatHasTakenTheNameOfAWaitingOne) {
  areUsed = true;
  BeginMachine(false);
  Package(12);
  Hold();
  Package(14);
  const fs::path waiting = runtime.parent_path() / "NqWin32.dl_";
  Replace(waiting);
  const Files files = Restarted();
  EXPECT_EQ(files.at(runtime), Versioned(12, "NqWin32.dll"));
  EXPECT_EQ(files.at(waiting), "the user's");
}

}  // namespace
}  // namespace dorwin
