// Which files a removal leaves, when a removal can be repeated, and which runs count as failed.

#include <sys/resource.h>

#include <csignal>

#include "system_version.h"
#include "test_package.h"

namespace dorwin {
namespace {

// The NT loader's list of renames and deletions for the next start is the value
// PendingFileRenameOperations under this key. The tests read it to see whether a removal has left
// paths of the install folder waiting there.
const std::string kRestartKey =
    "HKEY_LOCAL_MACHINE\\System\\CurrentControlSet\\Control\\Session Manager";

// Most tests here follow one course: put foreign files on the machine, install, change something
// in between, remove, then compare names and contents with what was there before. Files in use are
// played by an object from Use, which holds the file until its scope ends. A run with the words
// "no such configuration" then stands for the restart, after which whatever waited is expected to
// be done. A removal gives 0 when it is complete, and 255 when files wait for a restart, the
// application is not installed or the disk is full.
class Removal : public PackageTest {
 protected:
  std::string Status() const { return Text(kProductKey + "\\Setup", "SetupStatus"); }
  // NT 5.0, else Windows 98.
  static void BeSystem(bool isNT) {
    platform::Registry registry;
    // The loops over both systems go from NT to 98 on the same machine, so the version of NT has
    // to go first. Otherwise the second pass would find both versions in the registry.
    registry.DeleteValue(platform::kNtVersionKey, "CurrentVersion");
    if (isNT)
      registry.SetText(platform::kNtVersionKey, "CurrentVersion", "5.0");
    else
      registry.SetText(platform::kWindowsVersionKey, "VersionNumber", "4.10");
    // Flush reports success as false. The setup runs as a process of its own, so the version has
    // to be stored before it starts.
    ASSERT_FALSE(registry.Flush());
  }
  // This installs nothing itself, but sets the folder that the next Install uses. A removal can
  // take the whole product key and this value with it, so a test that installs again has to call
  // it again.
  void InstallInto(const std::string& folder) {
    SetText(kProductKey + "\\General\\CurrentVersion", "Install Folder", folder);
  }
};

TEST_F(Removal, TakesOnlyWhatTheSetupPutThere) {
  Add("RaVeDiv.exe", Versioned(10));
  // Each section is another case: a key that the package has, no key at all, a name that only the
  // user's folder has, and a key whose name the user has taken already. The folders under
  // [General] must lose against the one in the registry, which is checked below.
  machine.Write(package / "DUVOKEY.INI",
                "[General]\nInstall Folder=C:\\WINDOWS\\SYSTEM\nCompany Folder=C:\\Other\nx=1\n"
                "[VaRur:one]\nServerFile=D:\\one.key\n[VaRur:two]\nx=1\n"
                "[VaRur:three]\nServerFile=thesis.doc\n[VaRur:four]\nServerFile=my.key\n");
  machine.Write(package / "one.key", "key");
  machine.Write(package / "my.key", "key");
  InstallInto("C:\\Projects");
  // The first six merely lie in folders that the setup uses too. The last four are harder: my.key
  // and SETUP.LOG have names that the setup needs itself, and the other two look like its
  // temporary and set-aside files.
  const std::vector<fs::path> foreign = {
      "C/Projects/Server/thesis.doc", "C/Projects/Bin/a.dll",
      "C/Projects/Setup/notes.txt",   "C/WINDOWS/SYSTEM/mine.dll",
      kGroup / "mine/old.lnk",        kGroup / "mine.lnk",
      "C/Projects/Server/my.key",     "C/Projects/Setup/SETUP.LOG",
      "C/Projects/Bin/RaVeDiv.tmp",   "C/Projects/Server/old.before-setup"};
  for (const fs::path& file : foreign) machine.Write(file, "mine");
  // The second run finds the setup's own files under the names it took in the first. It must not
  // take them for the user's, nor lose track of the files set aside before.
  for (int run = 0; run < 2; ++run) ASSERT_EQ(Install("[Tools]\nShortcuts=1"), 0) << Log();
  EXPECT_EQ(machine.Read("C/Projects/Server/my.key"), "key");
  EXPECT_TRUE(machine.Has("C/Projects/Server/ONE.KEY") &&
              machine.Has(kGroup / "Server Monitor.lnk"));
  EXPECT_EQ(Text(kProductKey + "\\General\\CurrentVersion", "Install Folder"), "C:\\Projects");
  // This plays a copy of the key that was cut off halfway. The removal has to take it along, as
  // the list of names below has no .part file.
  machine.Write("C/Projects/Server/ONE.KEY.part", "cut");

  EXPECT_EQ(Run({"/R:" + kIdA}, "press 1005\npress 1005\n"), 0);
  EXPECT_THAT(output, HasSubstr("Not all files/folders could be removed."));
  for (const fs::path& file : foreign) EXPECT_EQ(machine.Read(file), "mine") << file;
  // Names puts a space after each entry, so the joined text fixes the exact contents of three
  // folders. One file of the setup too many, or one of the user's too few, changes it.
  EXPECT_EQ(Names("C/Projects") + Names("C/Projects/Server") + Names("C/Projects/Setup"),
            "Bin Server Setup my.key old.before-setup thesis.doc SETUP.LOG notes.txt ");
  EXPECT_EQ(Names(kGroup), "mine mine.lnk ");
  EXPECT_THAT(Text(kRestartKey, "PendingFileRenameOperations"), Not(HasSubstr("Projects")));
}

// Here the user's files have exactly the names that the setup installs. They have to step aside
// for the time of the installation and then return with their old contents and rights.
TEST_F(Removal, GivesTheUsersFilesTheirNamesBackAsTheyWere) {
  machine.Write(package / "DUVOKEY.INI", "[VaRur:one]\nServerFile=D:\\my.key\n");
  machine.Write(package / "my.key", "key");
  machine.Write(package / "ViRudUs.chm", "help");
  Add("NQU.EXE", Versioned(10));
  // The removal puts a copy of its own program under this name unless there is a file already.
  // That file is the user's here and must survive both the removal and the next start.
  machine.Write("C/WINDOWS/TEMP/DORWIN32.EXE", "mine");
  machine.Write(kGroup / "DUVO-KEY Help (English).lnk", "mine");
  InstallInto("C:\\Projects");
  const std::string names[] = {"Server/MY.KEY", "Setup/SETUP.LOG", "Setup/DORWIN32.EXE",
                               "Help/VIRUDUS.CHM", "Bin/NQU.EXE"};
  // The second mode makes the files read-only, which must neither keep the setup from replacing
  // them nor be lost when they come back.
  for (const fs::perms mode : {fs::perms{0644}, fs::perms{0444}}) {
    for (const std::string& name : names) {
      machine.Write("C/Projects/" + name, "mine");
      fs::permissions(machine.Root() / "C/Projects" / name, mode);
    }
    for (int run = 0; run < 2; ++run) {
      EXPECT_EQ(Install("[Tools]\nShortcuts=1"), 0);
      // The user's shortcut keeps its name and the setup's gets the "(2)". After the second run
      // there must still be just these two, so the setup has to know its own again instead of
      // going on to "(3)".
      EXPECT_EQ(Names(kGroup), "DUVO-KEY Help (English) (2).lnk DUVO-KEY Help (English).lnk ");
      for (const std::string& name : names) {
        EXPECT_NE(machine.Read("C/Projects/" + name), "mine");
        // Now the setup's own files get the mode too, so in the read-only pass the second run has
        // to replace or keep files that it can't simply open for writing.
        fs::permissions(machine.Root() / "C/Projects" / name, mode);
      }
    }
    EXPECT_EQ(Remove(), 0);
    for (const std::string& name : names) {
      EXPECT_EQ(machine.Read("C/Projects/" + name), "mine") << name;
      EXPECT_EQ(fs::status(machine.Root() / "C/Projects" / name).permissions(), mode) << name;
      fs::remove(machine.Root() / "C/Projects" / name);
    }
    InstallInto("C:\\Projects");
    Run({"no such configuration"});
    EXPECT_EQ(machine.Read("C/WINDOWS/TEMP/DORWIN32.EXE"), "mine");
    EXPECT_EQ(Names(kGroup), "DUVO-KEY Help (English).lnk ");
    EXPECT_EQ(machine.Read(kGroup / "DUVO-KEY Help (English).lnk"), "mine");
  }
}

// The second text is what the user makes of the file that the setup has put there.
TEST_F(Removal, KeepsWhatTheUserPutsUnderTheSetupsNamesLater) {
  machine.Write(package / "DUVOKEY.INI", "[VaRur:one]\nServerFile=D:\\my.key\n");
  const std::pair<const char*, const char*> files[] = {{"my.key", "Server/MY.KEY"},
                                                       {"ViRudUs.chm", "Help/VIRUDUS.CHM"}};
  // In the first pass the package lacks both files at the first installation, so the user's files
  // are not in place of anything the setup has put there. In the second pass they replace the
  // setup's "first".
  for (const bool isThereFirst : {false, true}) {
    const auto pack = [&](const std::string& content) {
      for (const auto& [source, target] : files) machine.Write(package / source, content);
    };
    for (const auto& [source, target] : files) fs::remove(package / source);
    if (isThereFirst) pack("first");
    ASSERT_EQ(Install(), 0);
    for (const auto& [source, target] : files) machine.Write(kInstalled / target, "mine");
    // The repeated "second" tries a run with nothing new, and "third" a real update. In both, the
    // file in place is the setup's own, so it must not be set aside, and "mine" has to stay in
    // .before-setup throughout.
    for (const char* version : {"second", "second", "third"}) {
      pack(version);
      ASSERT_EQ(Install(), 0);
      for (const auto& [source, target] : files) {
        EXPECT_EQ(machine.Read(kInstalled / target), version);
        EXPECT_EQ(machine.Read((kInstalled / target) += ".before-setup"), "mine");
      }
    }
    for (int run = 0; run < 2; ++run) {  // the same again needs no further name
      // The name .before-setup is taken by "mine", so this other text has to go to .before-setup2.
      // The second pass writes the same text again, which is already kept there.
      machine.Write(kInstalled / "Server/MY.KEY", "also mine");
      ASSERT_EQ(Install(), 0);
    }
    EXPECT_EQ(machine.Read(kInstalled / "Server/MY.KEY.before-setup2"), "also mine");
    // No installation follows this change, so the removal itself has to notice that the file is no
    // longer the one the setup put there.
    machine.Write(kInstalled / "Setup/READMEDE.HLP", "mine");
    EXPECT_EQ(Remove(), 0);
    // There is no MY.KEY.before-setup left, as that file has its old name back. Only one file can
    // have that name, so the later one stays as .before-setup2.
    EXPECT_EQ(Names(kInstalled) + Names(kInstalled / "Server") + Names(kInstalled / "Help") +
                  Names(kInstalled / "Setup"),
              "Help Server Setup MY.KEY MY.KEY.before-setup2 VIRUDUS.CHM READMEDE.HLP ");
    fs::remove_all(machine.Root() / kInstalled);
  }
}

// Without the record of support files, the removal can't compare READMEDE.HLP with what was
// installed. It has to take the file by its name, though its content differs, both directly and
// after an update.
TEST_F(Removal, TakesTheSupportFilesOfVersionsThatDidNotRecordThem) {
  ASSERT_EQ(Install(), 0);
  for (const bool isUpdated : {false, true}) {
    ASSERT_EQ(Install(), 0);
    platform::Registry registry;
    ASSERT_TRUE(registry.DeleteKey(kProductKey + "\\Setup\\SupportFiles"));
    ASSERT_FALSE(registry.Flush());
    machine.Write(kInstalled / "Setup/READMEDE.HLP", "old");
    if (isUpdated) {
      EXPECT_EQ(Install(), 0);
    }
    EXPECT_EQ(Remove(), 0);
    EXPECT_FALSE(machine.Has(kInstalled));
  }
}

TEST_F(Removal, AFolderWhereNothingCanBeSetAsideFailsTheInstallation) {
  const fs::path folder = kInstalled / "Setup";
  machine.Write(folder / "SETUP.LOG", "mine");
  // Without the right to write in the folder, no file in it can be renamed, while SETUP.LOG itself
  // could still be overwritten. The installation has to fail before it does that.
  fs::permissions(machine.Root() / folder, fs::perms{0555});
  EXPECT_NE(Install(), 0);
  fs::permissions(machine.Root() / folder, fs::perms{0755});
  EXPECT_EQ(machine.Read(folder / "SETUP.LOG"), "mine");
  EXPECT_EQ(Install(), 0);
}

// The machine's folders lie on a file system that tells my.key from MY.KEY, but to the setup both
// are the same name. Both files have to survive two installations and a removal.
TEST_F(Removal, LosesNeitherOfTwoFilesWhoseNamesDifferInCaseOnly) {
  machine.Write(package / "DUVOKEY.INI", "[VaRur:one]\nServerFile=D:\\my.key\n");
  machine.Write(package / "my.key", "key");
  const fs::path server = machine.Root() / kInstalled / "Server";
  for (const bool isReadOnly : {false, true}) {
    machine.Write(kInstalled / "Server/my.key", "one");
    machine.Write(kInstalled / "Server/MY.KEY", "two");
    if (isReadOnly) fs::permissions(server / "MY.KEY", fs::perms{0444});
    for (int run = 0; run < 2; ++run) EXPECT_EQ(Install(), 0);
    EXPECT_EQ(Remove(), 0);
    // Which of the two ends under which name is left open, so only the contents are compared. The
    // set is sorted, hence "one" before "two", and a remaining "key" of the setup would be a third
    // element.
    std::set<std::string> contents;
    for (const auto& file : fs::directory_iterator(server))
      contents.insert(machine.Read(file.path()));
    EXPECT_THAT(contents, testing::ElementsAre("one", "two"));
    fs::remove_all(server);
  }
}

// The folder of the package is also one of the folders that the setup fills, so source and target
// can be the same file. With Help, for example, the package's ViRudUs.chm already lies where the
// help file goes.
TEST_F(Removal, LeavesAPackageThatWasUnpackedIntoTheInstallFolder) {
  machine.Write(package / "ViRudUs.chm", "help");
  for (const std::string folder : {"Setup", "Help"}) {
    Configure();
    const fs::path unpacked = machine.Root() / "C/Keys" / folder;
    fs::create_directories(unpacked);
    fs::copy(package, unpacked);
    program = unpacked / "DORWIN32.EXE";
    const std::string before = Names("C/Keys/" + folder);
    InstallInto("C:\\Keys");
    ASSERT_EQ(Run(), 0) << output;
    EXPECT_EQ(Remove(), 0) << output;
    // The names taken before the installation must all be there again and no others. Beside the
    // unpacked folder, no other folder of the setup may remain.
    EXPECT_EQ(Names("C/Keys") + Names("C/Keys/" + folder), folder + ' ' + before);
    fs::remove_all(machine.Root() / "C/Keys");
  }
}

TEST_F(Removal, TakesTheFoldersAlongThatItMadeAboveItsOwn) {
  for (const bool isShared : {false, true}) {
    InstallInto("C:\\Programme\\Tools\\Keys");
    ASSERT_EQ(Install(), 0);
    // With a file of another program in it, Programme has to stay while Tools and Keys go. A
    // folder above the install folder that stays for this reason is no failure, so the dialog must
    // not say "Not all".
    if (isShared) machine.Write("C/Programme/other/file", "");
    EXPECT_EQ(Run({"/R:" + kIdA}, "press 1005\npress 1005\n"), 0);
    EXPECT_THAT(output, Not(HasSubstr("Not all")));
    EXPECT_EQ(Names("C"), isShared ? "Documents and Settings Program Files Programme WINDOWS "
                                   : "Documents and Settings Program Files WINDOWS ");
  }
  EXPECT_EQ(Names("C/Programme"), "other ");
}

// Where the install folder is the drive, every path on it lies below that folder. The removal must
// therefore not conclude from the location alone that something belongs to the setup.
TEST_F(Removal, LeavesNothingWhereTheDriveItselfIsTheInstallFolder) {
  Add("RaVeDiv.exe", Versioned(10));
  InstallInto("C:\\");
  machine.Write(kGroup / "mine.lnk", "[Shortcut]\nTarget=C:\\WINDOWS\\notes.txt");
  ASSERT_EQ(Install("[Tools]\nShortcuts=1"), 0);
  EXPECT_TRUE(machine.Has("C/Bin/RaVeDiv.exe") && machine.Has(kGroup / "Server Monitor.lnk"));
  {
    const auto user = Use("C/Bin/RaVeDiv.exe");
    EXPECT_EQ(Remove(), 255);
  }
  EXPECT_EQ(Names(kGroup), "mine.lnk ");
  Run({"no such configuration"});
  EXPECT_EQ(Names("C"), "Documents and Settings Program Files WINDOWS ");
  // Text gives "<missing>" for a value that does not exist. After the restart the whole list has
  // to be gone, not just emptied.
  EXPECT_EQ(Text(kRestartKey, "PendingFileRenameOperations"), "<missing>");
}

TEST_F(Removal, LeavesARuntimeThatWasThereBefore) {
  // In the first pass the newer runtime stays as it was. In the second, another program puts one
  // there with the package's version but other content, so the version alone can't tell whose it
  // is.
  for (const std::string& later : {Versioned(12), Versioned(10, "another")}) {
    machine.Write(kRuntime, Versioned(12));
    ASSERT_EQ(Install(), 0);
    // The application counts as a user of the runtime even though the setup kept the newer file
    // instead of installing its own.
    EXPECT_EQ(Owners("NqWin32.dll"), kIdA);
    machine.Write(kRuntime, later);
    EXPECT_EQ(Remove(), 0);
    EXPECT_EQ(machine.Read(kRuntime), later);
    EXPECT_FALSE(HasKey(kProductKey));
  }

  // An older one is replaced, and comes back.
  machine.Write(kRuntime, Versioned(9));
  ASSERT_EQ(Install(), 0);
  EXPECT_EQ(machine.Read(kRuntime), Versioned(10));
  EXPECT_EQ(Remove(), 0);
  EXPECT_EQ(machine.Read(kRuntime), Versioned(9));
  EXPECT_EQ(Names(kSystem), "DRIVERS NqWin32.dll ");
}

TEST_F(Removal, GivesBackTheFilesOfOthersAndLeavesWhatTheyPutThereLater) {
  Add("Duvokey.sys", Versioned(10));
  Add("Duvokey2.sys", "driver");
  Add("NQU.EXE", Versioned(10));
  // Each of these stands where the setup installs a file of the same name. The empty NQU.EXE
  // counts like the others: it has to come back empty and not be taken for missing.
  const std::map<fs::path, std::string> before = {{kRuntime, Versioned(9, "a")},
                                                  {kSystem / "DRIVERS/Duvokey.sys", "mine"},
                                                  {kInstalled / "Bin/NQU.EXE", ""},
                                                  {"C/WINDOWS/INF/DUVOKEY.INF", "mine"},
                                                  {kSystem / "NQCPL_US.HLP", "mine"}};
  for (const auto& [file, content] : before) machine.Write(file, content);
  // The second pass is an update over the setup's own files. What is kept for the removal has to
  // remain the runtime of version 9, not the version 10 from the first pass.
  for (int minor : {10, 11}) {
    Add("NqWin32.dll", Versioned(minor));
    ASSERT_EQ(Install(), 0);
    EXPECT_EQ(machine.Read(kRuntime), Versioned(minor));
    EXPECT_EQ(machine.Read(kSystem / "DRIVERS/Duvokey.sys"), Versioned(10));
    EXPECT_THAT(machine.Read("C/WINDOWS/INF/DUVOKEY.INF"), HasSubstr("Class=DUVOKEY"));
  }
  // Windows Help makes such an index beside a help file when it is opened. It goes with the
  // removal, though the setup did not install it.
  machine.Write(kSystem / "NQCPL_US.GID", "index");
  EXPECT_EQ(Remove(), 0);
  for (const auto& [file, content] : before) EXPECT_EQ(machine.Read(file), content) << file;
  EXPECT_EQ(Names(kSystem) + Names(kSystem / "DRIVERS") + Names("C/WINDOWS/INF"),
            "DRIVERS NQCPL_US.HLP NqWin32.dll Duvokey.sys DUVOKEY.INF ");

  // Another program brings a newer runtime, or another build of the same, while a tool is damaged.
  for (const std::string& later : {Versioned(12), Versioned(11, "another build")}) {
    fs::remove(machine.Root() / kRuntime);
    fs::remove_all(machine.Root() / kInstalled);
    ASSERT_EQ(Install(), 0);
    machine.Write(kRuntime, later);
    // A damaged tool does not count as a file of the user's, so the install folder has to go
    // completely.
    machine.Write(kInstalled / "Bin/NQU.EXE", "torn");
    EXPECT_EQ(Remove(), 0);
    EXPECT_EQ(machine.Read(kRuntime), later);
    EXPECT_FALSE(machine.Has(kInstalled));
  }
}

TEST_F(Removal, ThatIsRepeatedAfterAPowerFailureStillKnowsTheFilesOfOthers) {
  const fs::path help = kSystem / "NQCPL_US.HLP";
  machine.Write(help, "mine");
  machine.Write(kRuntime, Versioned(9));
  bool isFinished = false;
  // Each pass stops the removal at a later sync, so every point between two stored states gets its
  // turn without the test knowing how many there are.
  for (size_t sync = 1; !isFinished; ++sync) {
    ASSERT_EQ(Install(), 0);
    CutPowerAt(sync);
    int state = 0;
    waitpid(Start({"/RS:" + kIdA}), &state, 0);
    // WIFEXITED is true when the process ended by itself and not by a signal. That is the removal
    // the power cut no longer reached, and the last pass.
    isFinished = WIFEXITED(state);
    environment.clear();
    Remove();  // fails where the first one had come to its end
    EXPECT_EQ(machine.Read(help), "mine") << sync;
    EXPECT_EQ(machine.Read(kRuntime), Versioned(9)) << sync;
    EXPECT_FALSE(machine.Has(kInstalled) || HasKey(kProductKey + "\\Setup\\Files")) << sync;
  }
}

// The first installation brought the runtime itself, but by the second another program has put
// version 12 there. What was noted for the old folder must not make the removal delete it.
TEST_F(Removal, LeavesWhatOthersBroughtBeforeTheInstallFolderChanged) {
  ASSERT_EQ(Install(), 0);
  fs::remove_all(machine.Root() / kInstalled);
  machine.Write(kRuntime, Versioned(12));
  InstallInto("C:\\Keys");
  ASSERT_EQ(Install(), 0);
  EXPECT_EQ(Remove(), 0);
  EXPECT_EQ(machine.Read(kRuntime), Versioned(12));
  EXPECT_FALSE(machine.Has("C/Keys"));
}

TEST_F(Removal, LeavesTheSettingsOfTheCompanysOtherProducts) {
  ASSERT_EQ(Install(), 0);
  const std::string company = "HKEY_CURRENT_USER\\Software\\DUVO-SYSTEMS";
  SetText(company, "Licence", "mine");
  // This value is written after the installation, yet it goes with the product's own key. The key
  // of the company above it stays because of the other value.
  SetText(company + "\\DUVO-KEY", "Address", "server");
  EXPECT_EQ(Remove(), 0);
  EXPECT_EQ(Text(company, "Licence"), "mine");
  EXPECT_FALSE(HasKey(company + "\\DUVO-KEY"));
}

TEST_F(Removal, LeavesTheDriversAndLibrariesOfOthersInService) {
  const std::string probe = machine.Read(REGISTER_PROBE);
  for (const int minor : {9, 11}) {  // replaced, and kept
    machine.Write(kSystem / "DRIVERS/Duvokey.sys", Versioned(minor));
    machine.Write(kSystem / "Duvoke32.cpl", Versioned(minor, probe));
    platform::Registry registry;
    // The service is there before the setup comes. Its key has to outlive the removal, or the
    // driver of the others would be left without one.
    registry.SetNumber(kServices + "\\DUVOKEY", "Type", 1);
    ASSERT_FALSE(registry.Flush());
    Add("Duvokey.sys", Versioned(10));
    Add("Duvoke32.cpl", Versioned(10, probe));
    ASSERT_EQ(Install(), 0);
    EXPECT_EQ(Remove(), 0);
    EXPECT_EQ(machine.Read(kSystem / "DRIVERS/Duvokey.sys"), Versioned(minor));
    EXPECT_TRUE(HasKey(kServices + "\\DUVOKEY"));
    EXPECT_EQ(machine.Read("probe"), "-+-+");
  }
}

// While the setup's library is in use, the old one can't return to its name. It comes back with
// the restart and has to be registered then, on both systems.
TEST_F(Removal, KeepsALibraryOfOthersRegisteredThatReturnsAtTheRestart) {
  const std::string probe = machine.Read(REGISTER_PROBE);
  for (const bool isNT : {true, false}) {
    BeSystem(isNT);
    const fs::path folder = isNT ? kSystem : "C/WINDOWS/SYSTEM";
    machine.Write(folder / "Duvoke32.cpl", Versioned(9, probe));
    Add("Duvoke32.cpl", Versioned(10, probe));
    ASSERT_EQ(Install(), 0);
    {
      const auto user = Use(folder / "Duvoke32.cpl");
      EXPECT_EQ(Remove(), 255);
    }
    Run({"no such configuration"});
    EXPECT_EQ(machine.Read(folder / "Duvoke32.cpl"), Versioned(9, probe)) << isNT;
    // What the probe wrote last is what holds, so the earlier entries do not matter here.
    EXPECT_THAT(machine.Read("probe"), testing::EndsWith("+")) << isNT;
  }
}

TEST_F(Removal, FindsTheFilesThatOlderSetupsInstalled) {
  machine.Write(package / "DUVOKEY.INI", "[VaRur:one]\nServerFile=D:\\one.key\n");
  machine.Write(package / "one.key", "key");
  machine.Write(package / "ViRudUs.chm", "help");
  for (const bool isUpdated : {false, true}) {
    Add("NqWin32.dll", Versioned(10));
    ASSERT_EQ(Install(), 0);
    platform::Registry registry;  // as the oldest setups left it
    registry.DeleteKey(kProductKey + "\\Setup\\SupportFiles");
    registry.DeleteValue(kProductKey + "\\Setup", "ServerFiles");
    ASSERT_FALSE(registry.Flush());
    // The package now differs from what is installed, in the key as well as in the runtime. The
    // removal can't find the installed files by comparing them with the package.
    machine.Write(package / "one.key", "new key");
    Add("NqWin32.dll", Versioned(11));
    if (isUpdated) {
      ASSERT_EQ(Install(), 0);
    }
    EXPECT_EQ(Remove(), 0);
    EXPECT_FALSE(machine.Has(kInstalled) || HasKey(kProductKey));
    EXPECT_EQ(Names(kSystem), "DRIVERS ");
  }
}

TEST_F(Removal, OfAnApplicationThatIsNotInstalledFailsAndSaysSo) {
  ASSERT_EQ(Install("", kIdA), 0);
  EXPECT_EQ(Remove(kIdB), 255);
  constexpr const char* kNextAndFinish = "press 1005\npress 1005\n";
  for (const bool hasWindow : {false, true}) {
    const std::vector<std::string> words = {hasWindow ? "/lus" : "/nogui", "/R:" + kIdB};
    EXPECT_EQ(Run(words, hasWindow ? kNextAndFinish : nullptr), 255);
    EXPECT_THAT(output, HasSubstr("This software is not installed on this computer."));
    EXPECT_THAT(output, Not(HasSubstr("not complete")));
  }
  // The failed removal of one application must leave the stored status of the installed one alone.
  // The same goes for a run that only shows the help, which is tried with 208 below.
  EXPECT_EQ(Status(), "0");
  SetText(kProductKey + "\\Setup", "SetupStatus", "208");
  Run({"/?"});
  EXPECT_EQ(Status(), "208");
  EXPECT_TRUE(machine.Has(kRuntime));
}

TEST_F(Removal, KeepsWhatAnotherApplicationNeeds) {
  ASSERT_EQ(Install("", kIdA), 0);
  listed.clear();
  // The second package lists a file that it does not have, so its installation fails with 208. The
  // application still counts as one that needs the setup program, until it is removed itself.
  listed["NQU.EXE"] = "1,missing";
  EXPECT_EQ(Install("", kIdB), 208);
  EXPECT_EQ(Remove(kIdA), 0);
  EXPECT_FALSE(machine.Has(kRuntime));
  EXPECT_TRUE(machine.Has(kInstalled / "Setup/DORWIN32.EXE"));
  EXPECT_EQ(Remove(kIdB), 0);
  EXPECT_FALSE(machine.Has(kInstalled) || HasKey(kProductKey));
}

// The runtime can go only with the restart, but the driver's service key has to be gone at once.
TEST_F(Removal, WithTheRuntimeInUseForgetsTheDriver) {
  Add("Duvokey.sys", "driver");
  ASSERT_EQ(Install(), 0);
  {
    const auto user = Use(kRuntime);
    EXPECT_EQ(Remove(), 255);
  }
  EXPECT_FALSE(HasKey(kServices + "\\DUVOKEY"));
  Run({"no such configuration"});
  EXPECT_EQ(Names(kSystem) + Names(kSystem / "DRIVERS"), "DRIVERS ");
}

TEST_F(Removal, OfAHelpFileInUseIsForgottenWithTheNextInstallation) {
  machine.Write(package / "ViRudUs.chm", "help");
  ASSERT_EQ(Install(), 0);
  {
    const auto reader = Use(kInstalled / "Help/VIRUDUS.CHM");
    EXPECT_EQ(Remove(), 255) << "it needs a restart";
    // The installation puts the help file back while its deletion still waits for the restart.
    // That deletion has to be withdrawn, or the next start would take the new file.
    EXPECT_EQ(Install(), 0);
  }
  Run({"no such configuration"});
  EXPECT_TRUE(machine.Has(kInstalled / "Help/VIRUDUS.CHM"));
  EXPECT_EQ(Remove(), 0);
  EXPECT_FALSE(machine.Has(kInstalled));
}

TEST_F(Removal, GivesNamesThatAreInUseBackWithTheRestart) {
  machine.Write(package / "ViRudUs.chm", "help");
  Add("NQU.EXE", Versioned(10));
  const fs::path names[] = {kInstalled / "Help/VIRUDUS.CHM", kInstalled / "Bin/NQU.EXE"};
  for (const bool isNT : {true, false}) {
    BeSystem(isNT);
    for (const fs::path& name : names) machine.Write(name, "mine");
    ASSERT_EQ(Install(), 0);
    {
      const auto reader = Use(names[0]), user = Use(names[1]);
      EXPECT_EQ(Remove(), 255);
      // As long as the setup's files are in use, they keep the names, and the user's files have to
      // wait for the restart.
      for (const fs::path& name : names) EXPECT_NE(machine.Read(name), "mine");
    }
    Run({"no such configuration"});
    for (const fs::path& name : names) EXPECT_EQ(machine.Read(name), "mine");
    EXPECT_EQ(Names(kInstalled / "Help") + Names(kInstalled / "Bin"), "VIRUDUS.CHM NQU.EXE ");
  }
}

TEST_F(Removal, GoesOnInPlaceWhereItsCopyHasNoRoom) {
  Add("Duvokey.sys", "driver");
  ASSERT_EQ(Install(), 0);
  // Started from the install folder, the program would have to delete itself, which is why it
  // normally goes on from a copy elsewhere.
  program = machine.Root() / kInstalled / "Setup/DORWIN32.EXE";
  rlimit usual;
  getrlimit(RLIMIT_FSIZE, &usual);
  // Only the soft limit is lowered. The hard one stays, as an ordinary process could not raise it
  // again afterwards.
  const rlimit small = {1'000'000, usual.rlim_max};
  // A write beyond the limit would end the process with this signal. Ignored, which the started
  // program inherits, it lets the write fail with an error that the removal can handle.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &small);
  EXPECT_EQ(Remove(), 0) << output;
  setrlimit(RLIMIT_FSIZE, &usual);
  std::signal(SIGXFSZ, handler);
  EXPECT_FALSE(machine.Has(kInstalled) || machine.Has(kRuntime) || HasKey(kProductKey));
}

TEST_F(Removal, NeedsARestartWhileTheOldFileOfAnUpdateIsInUse) {
  ASSERT_EQ(Install(), 0);
  const auto user = Use(kRuntime);
  Add("NqWin32.dll", Versioned(11));
  ASSERT_EQ(Install(), -14);
  EXPECT_EQ(Remove(), 255);
  // The old runtime was moved to this name by the update and is held until the test ends. The new
  // one is not in use and is gone already.
  EXPECT_EQ(Names(kSystem), "DRIVERS NqWin32.dl_ ");
}

// On a full disk, the first removal can't store that the file is the user's again. It must not put
// the file where the second removal deletes.
TEST_F(Removal, OnAFullDiskLeavesTheUsersFilesToTheNextOne) {
  Add("NQU.EXE", Versioned(10));
  machine.Write(kInstalled / "Bin/NQU.EXE", "mine");
  machine.Write(kInstalled / "Setup/DORWIN32.EXE", "mine");
  ASSERT_EQ(Install(), 0);
  // The preloaded library leaves no room for writing. AddressSanitizer refuses to start when
  // another library is loaded before its own, so that check is switched off.
  environment = {"LD_PRELOAD=" FULL_DISK_PROBE, "ASAN_OPTIONS=verify_asan_link_order=0",
                 "PROBE_WRITE_KB=0"};
  EXPECT_EQ(Remove(), 255);
  environment.clear();
  EXPECT_EQ(Remove(), 0);
  EXPECT_EQ(machine.Read(kInstalled / "Bin/NQU.EXE"), "mine");
  EXPECT_EQ(machine.Read(kInstalled / "Setup/DORWIN32.EXE"), "mine");
}

// The leftovers are told from the user's files by the full form of their names. ~drv0a1f.tmp goes
// but ~drvmine.tmp stays, and registry.reg.4711-0.new goes but registry.reg.backup stays.
TEST_F(Removal, TheNextRunDeletesWhatKilledOnesLeft) {
  machine.Write("C/WINDOWS/TEMP/~drv0a1f.tmp/NqWin32.dll", "copy");
  machine.Write("C/WINDOWS/TEMP/~drvmine.tmp/file", "mine");
  machine.Write("C/WINDOWS/WININIT.INI.123-0.new", "[rename]");
  machine.Write("registry.reg.4711-0.new", "REGEDIT4");
  machine.Write("registry.reg.backup", "REGEDIT4");
  ASSERT_EQ(Install(), 0);
  EXPECT_EQ(Names("C/WINDOWS/TEMP"), "~drvmine.tmp ");
  EXPECT_EQ(Names("C/WINDOWS"), "INF SYSTEM SYSTEM32 TEMP ");
  EXPECT_EQ(Names(""), "C registry.lock registry.reg registry.reg.backup ");

  machine.Write("C/WINDOWS/TEMP/DORWIN32.EXE",
                "mine");  // so the removal needs no copy of its program
  machine.Write("C/WINDOWS/TEMP/DORWIN32.EXE.part", "copy");
  EXPECT_EQ(Remove(), 0);
  EXPECT_EQ(Names("C/WINDOWS/TEMP"), "DORWIN32.EXE ~drvmine.tmp ");
}

TEST_F(Removal, AFailedStepIsTheStatusOfTheRun) {
  machine.Write(kGroup, "a file where the group should be");
  machine.Write("C/WINDOWS/DUVOKEY.INI", "[Driver]\nx=1\n");
  // A folder that is not empty can't be replaced by a file, so DUVOKEY.INI can't be renamed to
  // DUVOKEY.old. With the shortcuts failing as well, the run ends with -11; without them, this
  // step alone gives -10.
  machine.Write("C/WINDOWS/DUVOKEY.old/file", "");
  EXPECT_EQ(Install("[Tools]\nShortcuts=1"), -11);
  EXPECT_THAT(Log(),
              HasSubstr("Creating shortcuts ... failed\r\nUnable to create program group!\r\n"));
  EXPECT_THAT(Log(), testing::EndsWith("\r\n\r\nSetup has finished with errors (-11)\r\n"));
  EXPECT_EQ(Install(), -10);
  EXPECT_THAT(Log(), Not(HasSubstr("aborted")));
}

TEST_F(Removal, ABadSourceIsRefusedAtTheFirstInstallationToo) {
  std::string otherProcessor = Module("", 20).Write();
  // These two bytes hold the module's processor type, low byte first, so it becomes 0x0184. The
  // file is otherwise intact and has to be refused for its processor, with another status than the
  // empty one.
  otherProcessor.replace(68, 2, "\x84\x01");
  for (const auto& [source, status] :
       {std::pair(std::string(), 213), std::pair(otherProcessor, 214)}) {
    Add("NqWin32.dll", source);
    EXPECT_EQ(Install(), status);
    // A refused file must leave no trace, neither a copy in the system folder nor an owner in the
    // registry.
    EXPECT_EQ(Names(kSystem), "DRIVERS ");
    EXPECT_EQ(Owners("NqWin32.dll"), "<missing>");
  }
  listed.clear();
  EXPECT_EQ(Install(), -4);
  EXPECT_THAT(output, HasSubstr("[Files]"));
}

TEST_F(Removal, LeavesTheSettingsFileOfAnOlderRuntimeAndNoSettings) {
  const fs::path profile = "C/WINDOWS/DUVOKEY.INI";
  const std::string users = "HKEY_CURRENT_USER\\Software\\DUVO-SYSTEMS";
  for (const std::string settings :
       {"[Driver]\nx=1\n", "[Server]\nRetry=\n", "[VaRur Clients]\nserver=old\n"}) {
    machine.Write(profile, settings);
    SetText(users + "\\DUVO-KEY\\Network\\03.00\\User", "server", "old");
    Install();
    // The settings file is set aside as DUVOKEY.old except where it has just the Retry line. For
    // "[Driver]" the search gives npos, so the .old file is expected; for "Retry=" it is not.
    EXPECT_EQ(machine.Has("C/WINDOWS/DUVOKEY.old"), settings.find("Retry") == std::string::npos);
    EXPECT_EQ(Remove(), 0);
    EXPECT_EQ(machine.Read(profile), settings);
    EXPECT_FALSE(machine.Has("C/WINDOWS/DUVOKEY.old") || HasKey(users));
  }
  fs::remove(machine.Root() / profile);
  ASSERT_EQ(Install(), 0);
  // This file came after the installation, so the removal has no older one to give back and must
  // leave it.
  machine.Write(profile, "later");
  EXPECT_EQ(Remove(), 0);
  EXPECT_EQ(machine.Read(profile), "later");
}

TEST_F(Removal, TakesEmptiedShortcutsAlong) {
  Add("RaVeDiv.exe", Versioned(10));
  for (const bool isUpdated : {true, false}) {
    ASSERT_EQ(Install("[Tools]\nShortcuts=1"), 0);
    // An emptied shortcut no longer shows its target, so the setup has to know it by its name. An
    // update must not make a second one beside it, and the removal has to take it and the group.
    machine.Write(kGroup / "Server Monitor.lnk", "");
    if (isUpdated) {
      ASSERT_EQ(Install("[Tools]\nShortcuts=1"), 0);
      EXPECT_EQ(Names(kGroup), "Server Monitor.lnk ");
    }
    EXPECT_EQ(Remove(), 0);
    EXPECT_FALSE(machine.Has(kGroup));
  }
}

}  // namespace
}  // namespace dorwin
