// Installing, updating and removing without a window.

#include <sys/stat.h>

#include <chrono>
#include <random>
#include <thread>

#include "test_await.h"
#include "test_package.h"

namespace dorwin {
namespace {

using namespace std::string_literals;

// Runs the program without a window and compares the files, registry and log it leaves. Install
// gives the setup's own status, such as -14 when a restart is needed, while Run and Remove give
// the exit code, where failures appear as 255.
class Silent : public PackageTest {
 protected:
  void AddDriversAndTools() {
    for (const char* name :
         {"Duvokey.sys", "Duvokey2.sys", "Duvokey.vxd", "ZoVaV32.exe", "RaVeDiv.exe"})
      Add(name, Versioned(10, name));
    machine.Write(package / "ViRudUs.chm", "help");
  }
  void Become98() {
    // The setup takes this version for Windows 98; without it the machine behaves as Windows NT.
    SetText("HKEY_LOCAL_MACHINE\\Software\\Microsoft\\Windows\\CurrentVersion", "VersionNumber",
            "4.10");
  }
  // Stands for a restart of the machine: the run finds no configuration, but renames and deletions
  // that wait are carried out.
  void Restart() { Run({"no such configuration"}); }

  const std::string kEverything = "[Tools]\nZoVaV32Service=1\nShortcuts=1";
};

TEST_F(Silent, InstallsEverythingAndRemovesItAgain) {
  AddDriversAndTools();
  ASSERT_EQ(Install(kEverything), 0) << Log();
  EXPECT_EQ(output, "");
  EXPECT_EQ(machine.Read(kRuntime), Versioned(10));
  // The copy keeps the time of its source, because drivers without a version are later compared by
  // date.
  EXPECT_EQ(fs::last_write_time(machine.Root() / kRuntime),
            fs::last_write_time(package / "NqWin32.dll"));
  EXPECT_EQ(Names(kSystem), "DRIVERS NqWin32.dll ");
  EXPECT_EQ(Names(kSystem / "DRIVERS"), "Duvokey.sys Duvokey2.sys ");
  EXPECT_EQ(Names("C/WINDOWS/TEMP"), "");
  EXPECT_EQ(Names(kGroup), "DUVO-KEY Help (English).lnk Network Server.lnk Server Monitor.lnk ");
  EXPECT_THAT(machine.Read("C/WINDOWS/INF/DUVOKEY.INF"), HasSubstr("Class=DUVOKEY"));
  EXPECT_EQ(Text(kServices + "\\DUVOKEY", "ImagePath"), "SYSTEM32\\DRIVERS\\Duvokey.sys");
  EXPECT_EQ(Text(kServices + "\\ZOVAV32", "ImagePath"),
            "\"C:\\PROGRAM FILES\\DUVOKEY\\SERVER\\ZoVaV32.exe\"");
  EXPECT_EQ(Text(kUninstallKey + kIdA, "UninstallString"),
            "\"C:\\Program Files\\DUVOKEY\\Setup\\DORWIN32.EXE\" /R:" + kIdA);
  EXPECT_THAT(Log(), HasSubstr("Install as service is selected\r\n"));
  EXPECT_THAT(Log(), HasSubstr("Installing file C:\\WINDOWS\\SYSTEM32\\NqWin32.dll\r\ndone\r\n"));
  EXPECT_THAT(Log(), testing::EndsWith("Setup has been successfully finished\r\n"));

  // The installed copy can install again, and remove itself.
  program = machine.Root() / kInstalled / "Setup/DORWIN32.EXE";
  // The program now runs from the installed folder, which is not the package, so the configuration
  // has to name the package on drive Z.
  Configure("SourcePath=Z:" + package.string());
  EXPECT_EQ(Run({package / "SETUP.INI"}), 0) << Log();
  EXPECT_THAT(Log(), HasSubstr("Install as service is not selected\r\n"));
  EXPECT_EQ(Remove(), 0) << output;
  EXPECT_EQ(Names("C/Program Files"), "");
  EXPECT_EQ(Names(kSystem / "DRIVERS") + Names("C/WINDOWS/INF") + Names(kGroup.parent_path()), "");
  for (const std::string& key :
       {kProductKey, kUninstallKey + kIdA, kServices + "\\DUVOKEY", kServices + "\\ZOVAV32"})
    EXPECT_FALSE(HasKey(key)) << key;

  // The installed copy has just removed itself, so the package's copy takes over. TEMP is checked
  // after a restart, when anything left there for later deletion must be gone.
  program = package / "DORWIN32.EXE";
  Restart();
  EXPECT_EQ(Names("C/WINDOWS/TEMP"), "");
}

TEST_F(Silent, SharedFilesStayUntilTheirLastOwnerGoes) {
  AddDriversAndTools();
  ASSERT_EQ(Install(kEverything, kIdA), 0);
  ASSERT_EQ(Install(kEverything, kIdB), 0);
  EXPECT_EQ(Owners("NqWin32.dll"), kIdA + ", " + kIdB);
  // Keeps the company folder from being empty, so the last removal has to leave the folder and
  // this file.
  machine.Write("C/Program Files/DUVO-SYSTEMS/foreign.txt", "");

  EXPECT_EQ(Remove(kIdA), 0);
  EXPECT_EQ(Owners("ZoVaV32.exe"), kIdB);
  // The second package still owns everything, so the first removal takes away no more than its own
  // uninstall entry and its name in the owner lists.
  EXPECT_TRUE(machine.Has(kRuntime) && machine.Has(kInstalled / "Help/VIRUDUS.CHM"));
  EXPECT_TRUE(machine.Has(kGroup / "Network Server.lnk"));
  EXPECT_TRUE(HasKey(kServices + "\\ZOVAV32") && HasKey(kServices + "\\DUVOKEY"));
  EXPECT_FALSE(HasKey(kUninstallKey + kIdA));

  EXPECT_EQ(Remove(kIdB), 0);
  EXPECT_FALSE(machine.Has(kRuntime) || machine.Has(kInstalled));
  EXPECT_EQ(Names("C/Program Files/DUVO-SYSTEMS"), "foreign.txt ");
}

TEST_F(Silent, AnUpdateDecidesByVersionAndNeverTakesABadSource) {
  std::string otherProcessor = Module("", 20).Write();
  // A PE header at offset 64 begins with a signature of four bytes; the two after it name the
  // processor.
  otherProcessor.replace(68, 2, "\x84\x01");
  // With equal versions the size decides: "aaa" stays although "bbb" differs, but "a" gives way to
  // "bbb". An older source is passed over and still ends with 0, whereas a source that can't be
  // used ends with an error and leaves the installed file as it was.
  const struct {
    std::string installed, source;
    bool replaced;
    int status;
  } cases[] = {{Versioned(10), Versioned(11), true, 0},
               {Versioned(10, "aaa"), Versioned(10, "bbb"), false, 0},
               {Versioned(10, "a"), Versioned(10, "bbb"), true, 0},
               {"no version", Versioned(11), true, 0},
               {Versioned(10), "no version", false, 213},
               {Versioned(10), Versioned(11).substr(0, 20), false, 213},
               {"no version", otherProcessor, false, 214},
               {Versioned(10),
                "SZDD\x88\xF0\x27\x33"
                "A\0\x10\0\0\0\xFF"
                "short"s,
                false, 204},
               {Versioned(12), Versioned(11), false, 0}};
  for (const auto& [installed, source, replaced, status] : cases) {
    const bool isDamaged = installed == "no version";
    // Without this the file of the previous row would take part in the comparison, and a lower
    // version would not be installed.
    fs::remove(machine.Root() / kRuntime);
    Add("NqWin32.dll", isDamaged ? Versioned(10) : installed);
    ASSERT_EQ(Install(), 0);
    // A source without a version is refused, so the damaged state can't be installed. It is made
    // by hand after a good installation, which also records the owner.
    if (isDamaged) machine.Write(kRuntime, installed);
    Add("NqWin32.dll", source);
    EXPECT_EQ(Install(), status) << Log();
    EXPECT_EQ(machine.Read(kRuntime), replaced ? source : installed) << Log();
    EXPECT_EQ(Names(kSystem), "DRIVERS NqWin32.dll ");
    EXPECT_EQ(Owners("NqWin32.dll"), kIdA);
    EXPECT_EQ(Log().ends_with("successfully finished\r\n"), status == 0);
  }
}

TEST_F(Silent, ADriverWithAVersionIsNewerThanOneWithout) {
  const fs::path driver = kSystem / "DRIVERS/Duvokey.sys";
  Add("Duvokey.sys", Versioned(10));
  ASSERT_EQ(Install(), 0);
  machine.Write(driver, "torn");  // now, which is a later time of day than that of most versions
  // The same package again: the source's version outweighs the later date of the torn file.
  ASSERT_EQ(Install(), 0);
  EXPECT_EQ(machine.Read(driver), Versioned(10));
  // In the other direction a source without a version loses, and leaving it out is no error.
  Add("Duvokey.sys", "no version");
  ASSERT_EQ(Install(), 0);
  EXPECT_EQ(machine.Read(driver), Versioned(10));
}

TEST_F(Silent, ADriverWithoutVersionGivesWayToOneOfALaterDay) {
  using namespace std::chrono;
  // Offers a driver whose content names its own time, and tells whether it was taken. Without such
  // content an unchanged file could not be told from a replaced one.
  const auto addFrom = [&](sys_seconds time) {
    Add("Duvokey.sys", "of second " + std::to_string(time.time_since_epoch().count()));
    fs::last_write_time(package / "Duvokey.sys", file_clock::from_sys(time));
    EXPECT_EQ(Install(), 0);
    return machine.Read(kSystem / "DRIVERS/Duvokey.sys") == machine.Read(package / "Duvokey.sys");
  };
  const sys_days day = 2020y / 3 / 1;
  EXPECT_TRUE(addFrom(day + 17h));
  // Forty days after 1 March is 10 April. 9 o'clock is earlier than the 17 o'clock of the
  // installed file, so the day has to decide and not the time of day.
  EXPECT_TRUE(addFrom(day + days(40) + 9h));
  EXPECT_FALSE(addFrom(day + 17h));
  // April is the date of the installed file, which the log names when it refuses the one from
  // March.
  EXPECT_THAT(Log(), HasSubstr("Duvokey.sys (2020-04-"));
}

TEST_F(Silent, AFailedCopyOverAFileInUseLeavesTheOldFileAndItsOwner) {
  ASSERT_EQ(Install(), 0);
  Add("NqWin32.dll", Versioned(11));
  // A folder with the name of the partial copy makes the copying fail, while the descriptor below
  // makes the old file count as in use. Both have to hold to reach the step where the old file
  // could be lost.
  fs::create_directory(machine.Root() / kSystem / "NqWin32.dll.part");
  const auto user = Use(kRuntime);
  // Retry, then Ignore.
  EXPECT_EQ(Install("ErrorMessages=1", kIdA, "answer 4\nanswer 5\n"), 204) << output;
  EXPECT_EQ(machine.Read(kRuntime), Versioned(10));
  // The name under which a file in use is moved aside must not remain either.
  EXPECT_FALSE(machine.Has(kSystem / "NqWin32.dl_"));
  EXPECT_EQ(Owners("NqWin32.dll"), kIdA);
  EXPECT_THAT(Log(), HasSubstr("User answered: Ignore\r\nfailed\r\n"));
}

TEST_F(Silent, AReadOnlyFileIsReplacedAndStaysReadOnly) {
  ASSERT_EQ(Install(), 0);
  chmod((machine.Root() / kRuntime).c_str(), 0444);
  Add("NqWin32.dll", Versioned(11));
  // The leading 6 sets the set-user-ID and set-group-ID bits. The installed file must not take
  // them over, so 0555 is expected below.
  chmod((package / "NqWin32.dll").c_str(), 06555);
  EXPECT_EQ(Install(), 0);
  EXPECT_EQ(machine.Read(kRuntime), Versioned(11));
  EXPECT_EQ(fs::status(machine.Root() / kRuntime).permissions(), fs::perms{0555});
}

TEST_F(Silent, OnNtAFileInUseIsReplacedAtOnceAndTheOldOneDeletedLater) {
  ASSERT_EQ(Install(), 0);
  Add("NqWin32.dll", Versioned(11));
  {
    const auto user = Use(kRuntime);
    // The new file is in place at once, yet the status asks for a restart, because the old one
    // still exists under another name.
    EXPECT_EQ(Install(), -14);
    EXPECT_EQ(machine.Read(kRuntime), Versioned(11));
    // At this start the old file is still in use, so its deletion has to wait again instead of
    // being forgotten. Once `user` is closed, the next start completes it.
    Restart();
    EXPECT_EQ(machine.Read(kSystem / "NqWin32.dl_"), Versioned(10));
  }
  Restart();
  EXPECT_EQ(Names(kSystem), "DRIVERS NqWin32.dll ");
}

TEST_F(Silent, On98AFileInUseWaitsInWininit) {
  const fs::path runtime = "C/WINDOWS/SYSTEM/NqWin32.dll";
  Become98();
  AddDriversAndTools();
  ASSERT_EQ(Install(kEverything), 0) << Log();
  // On this system the files go to SYSTEM instead of SYSTEM32, the .vxd takes the place of the
  // .sys drivers, and no service is made although it is selected.
  EXPECT_EQ(Names("C/WINDOWS/SYSTEM"), "Duvokey.vxd NqWin32.dll ");
  EXPECT_FALSE(HasKey(kServices + "\\ZOVAV32"));
  const fs::path menu = "C/WINDOWS/Start Menu/Programs";
  EXPECT_EQ(Names(menu / "DUVO-KEY"),
            "DUVO-KEY Help (English).lnk Network Server.lnk Server Monitor.lnk ");

  // These lines belong to others. They must come back byte for byte once the setup's own entries
  // are done, including the [rename] section that is empty again.
  machine.Write("C/WINDOWS/WININIT.INI", "[rename]\r\n[other]\r\nkey=1\r\n");
  {
    const auto user = Use(runtime);
    // Two updates in a row wait for the same file; the later one has to win, so version 12 is
    // expected after the restart and not 11.
    for (int minor : {11, 12}) {
      Add("NqWin32.dll", Versioned(minor));
      EXPECT_EQ(Install(), -14);
      EXPECT_EQ(machine.Read(runtime), Versioned(10));
    }
  }
  // A change that fails at the restart waits for the next one.
  fs::permissions(machine.Root() / runtime.parent_path(), fs::perms{0555});
  Restart();
  EXPECT_EQ(machine.Read(runtime), Versioned(10));
  // Renaming needs write access to the folder, which the start before lacked. Its entry must have
  // stayed in the list for this start to find it.
  fs::permissions(machine.Root() / runtime.parent_path(), fs::perms{0755});
  Restart();
  EXPECT_EQ(machine.Read(runtime), Versioned(12));
  EXPECT_EQ(machine.Read("C/WINDOWS/WININIT.INI"), "[rename]\r\n[other]\r\nkey=1\r\n");
  EXPECT_EQ(Remove(), 0);
  EXPECT_EQ(Names("C/WINDOWS/SYSTEM"), "");
  EXPECT_EQ(Names(menu), "");
}

TEST_F(Silent, On98TheGroupOfAnOlderSetupMovesIntoTheStartMenu) {
  const auto namePrograms = [](const std::string& folder) {
    SetText(
        "HKEY_USERS\\.DEFAULT\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Shell "
        "Folders",
        "Programs", folder);
  };
  Become98();
  Add("RaVeDiv.exe", Versioned(10));
  namePrograms("C:\\WINDOWS");  // what older setups took
  ASSERT_EQ(Install("[Tools]\nShortcuts=1"), 0);
  const fs::path older = "C/WINDOWS/DUVO-KEY", menu = "C/WINDOWS/Start Menu/Programs";
  // A shortcut of the user in the setup's group: it has to move along with the group, and must
  // outlast the removal.
  machine.Write(older / "Mine.lnk", "[Shortcut]\r\nTarget=C:\\Mine.exe\r\n");
  EXPECT_EQ(Names(older), "Mine.lnk Server Monitor.lnk ");
  namePrograms("C:\\WINDOWS\\Start Menu\\Programs");
  // The same installation again, with the start menu now known: the group is taken out of
  // C:\WINDOWS and its old folder disappears.
  ASSERT_EQ(Install("[Tools]\nShortcuts=1"), 0);
  EXPECT_EQ(Names(menu / "DUVO-KEY"), "Mine.lnk Server Monitor.lnk ");
  EXPECT_FALSE(machine.Has(older));
  EXPECT_EQ(Remove(), 0);
  EXPECT_EQ(Names(menu / "DUVO-KEY"), "Mine.lnk ");
}

TEST_F(Silent, On98ALoadedVxdOfAnotherVersionNeedsARestart) {
  Become98();
  Add("Duvokey.vxd", Module("Duvokey.vxd", 10).Write());
  // The file on offer is version 3.10. A loaded 3.09 calls for a restart, a loaded 3.10 does not.
  for (const auto& [minor, status] : {std::pair('\x09', -14), std::pair('\x0A', 0)}) {
    platform::Registry registry;
    // The value holds version numbers of two bytes with the low byte first, here 3 and `minor`.
    // The s suffix is needed, as plain literals would end at their first zero byte.
    registry.Set(
        kServices + "\\Vxd\\DuvoKey",
        {"LoadedVersion", platform::RegistryValue::Type::Binary, "\3\0"s + minor + "\0\0\0\0\0"s});
    ASSERT_FALSE(registry.Flush());
    EXPECT_EQ(Install(), status);
    EXPECT_EQ(Log().find("Unable stop running Vxd") != std::string::npos, status != 0);
    // The log grows from run to run, so the message of the first round would still be found in the
    // second.
    fs::remove(machine.Root() / kInstalled / "Setup/SETUP.LOG");
  }
}

TEST_F(Silent, ADriverThatStaysPendingIsNotReplaced) {
  AddDriversAndTools();
  ASSERT_EQ(Install(), 0);
  constexpr uint32_t kStopPending = 3;
  platform::Registry registry;
  // Records a stop that does not end. The setup has to give up waiting, report the failure and
  // leave the old driver, because replacing a driver that may still be loaded is no option.
  registry.SetNumber(kServices + "\\DUVOKEY", "State", kStopPending);
  ASSERT_FALSE(registry.Flush());
  Add("Duvokey.sys", Versioned(11));
  EXPECT_EQ(Install(), 211);
  EXPECT_THAT(Log(), HasSubstr("cannot be installed properly (1139)"));
  EXPECT_EQ(machine.Read(kSystem / "DRIVERS/Duvokey.sys"), Versioned(10, "Duvokey.sys"));
}

TEST_F(Silent, On98ModulesOfSimilarNamesWaitApart) {
  const fs::path system = "C/WINDOWS/SYSTEM";
  const auto offer = [&](uint32_t minor) {
    // The two language modules differ in their last letter alone. Replacing that letter by "_", as
    // is done for a DLL in use, would give both the same name, and one would overwrite the other
    // while they wait.
    for (const char* name : {"NqWin32.dll", "NQWIN32.LDE", "NQWIN32.LDK"})
      Add(name, Module(name, minor).Write());
  };
  Become98();
  offer(10);
  ASSERT_EQ(Install(), 0);
  {
    const auto german = Use(system / "NQWIN32.LDE"), danish = Use(system / "NQWIN32.LDK");
    for (uint32_t minor : {11, 12}) {
      offer(minor);
      EXPECT_EQ(Install(), -14);
    }
  }
  Restart();
  // Both modules must have arrived in their latest version under their own names, with none
  // swapped and no waiting name left.
  for (const char* name : {"NQWIN32.LDE", "NQWIN32.LDK"})
    EXPECT_TRUE(machine.Read(system / name) == machine.Read(package / name)) << name;
  EXPECT_EQ(Names(system), "NQWIN32.LDE NQWIN32.LDK NqWin32.dll ");
}

TEST_F(Silent, InstallingAgainCancelsADeferredDeletion) {
  const fs::path driver = kSystem / "DRIVERS/Duvokey.sys";
  const fs::path uninstaller = kInstalled / "Setup/DORWIN32.EXE";
  AddDriversAndTools();
  ASSERT_EQ(Install(), 0);
  {
    const auto driverUser = Use(driver), uninstallerUser = Use(uninstaller);
    // Both files are in use, so their deletion is put off to the next start, while the service is
    // gone already.
    EXPECT_EQ(Remove(), 255);
    EXPECT_FALSE(HasKey(kServices + "\\DUVOKEY"));
    // The files are wanted again. If the deletions stayed in the list, the restart below would
    // delete the files just installed.
    EXPECT_EQ(Install(), 0);
  }
  Restart();
  EXPECT_TRUE(machine.Has(driver) && machine.Has(uninstaller));
  EXPECT_TRUE(HasKey(kServices + "\\DUVOKEY"));
}

TEST_F(Silent, TheFolderOfAToolInUseGoesWithItAtTheNextStart) {
  AddDriversAndTools();
  ASSERT_EQ(Install(), 0);
  {
    const auto user = Use(kInstalled / "Bin/RaVeDiv.exe");
    EXPECT_EQ(Remove(), 255);
  }
  // The tool goes now that nobody uses it, and the folders that could not be deleted while they
  // held it must follow.
  Restart();
  EXPECT_FALSE(machine.Has(kInstalled));
}

TEST_F(Silent, FilesDeletedByHandLeaveBothOwnersAbleToRemove) {
  Add("Duvokey.sys", "driver");
  ASSERT_EQ(Install("", kIdA), 0);
  ASSERT_EQ(Install("", kIdB), 0);
  fs::remove(machine.Root() / kRuntime);
  fs::remove(machine.Root() / kSystem / "DRIVERS/Duvokey.sys");
  // A missing file is no error: the first owner leaves the lists, and the second must still find
  // what it needs to remove the driver's service.
  EXPECT_EQ(Remove(kIdA), 0);
  EXPECT_EQ(Remove(kIdB), 0);
  EXPECT_FALSE(HasKey(kUninstallKey + kIdB));
  EXPECT_FALSE(HasKey(kServices + "\\DUVOKEY"));
}

TEST_F(Silent, AFirstInstallKilledWhileRegisteringRegistersAtTheNextRun) {
  Add("Duvoke32.cpl", Versioned(10, machine.Read(REGISTER_PROBE)));
  Configure();
  environment = {"PROBE_FAULT=kill"};
  waitpid(Start({}), nullptr, 0);
  // The file is in place, but the run ended before its registration was complete.
  ASSERT_TRUE(machine.Has(kSystem / "Duvoke32.cpl"));
  environment.clear();
  // The installed version equals the offered one, so there is nothing to copy; the missing
  // registration must be made up for all the same.
  EXPECT_EQ(Install(), 0);
  EXPECT_THAT(Log(), testing::EndsWith("successfully finished\r\n"));
  EXPECT_THAT(machine.Read("probe"), testing::EndsWith("+"));
  EXPECT_EQ(Names(kSystem), "DRIVERS Duvoke32.cpl NqWin32.dll ");
}

// A killed run can leave such a registry, or a user who deletes the folders.
TEST_F(Silent, RecordsWithoutFoldersAreRemoved) {
  // A record of the application and nothing else, as if the run had ended right after writing it.
  SetText(kProductKey + "\\Setup\\Applications\\" + kIdA, "AppName", "killed");
  EXPECT_EQ(Remove(), 0) << output;
  EXPECT_FALSE(HasKey(kProductKey));

  ASSERT_EQ(Install(), 0);
  fs::remove_all(machine.Root() / kInstalled);
  // With the folders gone the setup can't tell whether all files are, so it reports a failure, but
  // it still deletes the uninstall entry and the shared file in the system folder.
  EXPECT_EQ(Remove(), 255) << "the files may be elsewhere";
  EXPECT_FALSE(HasKey(kUninstallKey + kIdA) || machine.Has(kRuntime));
}

TEST_F(Silent, AnUpdateLeavesTheServerRunningOrPausedAsItWas) {
  const std::string service = kServices + "\\ZOVAV32";
  platform::Registry registry;
  for (uint32_t state : {1u, 4u, 7u}) {  // stopped, running and paused
    // Gives 3.11, 3.14 and 3.17: rising versions, so that the server's file is replaced in all
    // three rounds and the service has to be stopped for it.
    Add("ZoVaV32.exe", Versioned(static_cast<int>(10 + state)));
    // In the first round the service does not exist yet, and a new one is expected to be stopped.
    if (state > 1) registry.SetNumber(service, "State", state);
    ASSERT_FALSE(registry.Flush());
    ASSERT_EQ(Install(kEverything), 0);
    EXPECT_EQ(platform::Registry().GetNumber(service, "State"), state);
  }
}

TEST_F(Silent, AnEventSourceWhoseServiceIsGoneIsRemoved) {
  AddDriversAndTools();
  ASSERT_EQ(Install(kEverything), 0);
  const std::string source = kServices + "\\EventLog\\Application\\DUVO-KEY Server";
  ASSERT_TRUE(HasKey(source));
  platform::Registry registry;
  // Deletes the service behind the setup's back. The event source lies under another key, so its
  // removal must not depend on finding the service.
  registry.DeleteKey(kServices + "\\ZOVAV32");
  ASSERT_FALSE(registry.Flush());
  EXPECT_EQ(Remove(), 0);
  EXPECT_FALSE(HasKey(source));
}

TEST_F(Silent, AFileThatCannotBeDeletedKeepsTheUninstallEntry) {
  ASSERT_EQ(Install(), 0);
  // Deleting a file needs write access to its folder, not to the file.
  chmod((machine.Root() / kSystem).c_str(), 0555);
  EXPECT_EQ(Remove(), 255);
  // The owner and the uninstall entry have to stay, since the second removal below relies on them
  // to finish the work.
  EXPECT_EQ(Owners("NqWin32.dll"), kIdA);
  EXPECT_TRUE(HasKey(kUninstallKey + kIdA));
  chmod((machine.Root() / kSystem).c_str(), 0755);
  EXPECT_EQ(Remove(), 0);
  EXPECT_FALSE(machine.Has(kRuntime));
}

TEST_F(Silent, TakesAllDisksFromOnePathAndEntersALeftOverGroup) {
  for (const char* name : {"NqWin32.dll", "RaVeDiv.exe"})
    machine.Write(package / "disks" / name, Versioned(10));
  // The list spreads the files over disks 3 and 2, but both lie in the one folder that SourcePath
  // names. As no answers are given and the output stays empty, nobody is asked to change disks.
  listed = {{"NqWin32.dll", "3,NqWin32.dll"}, {"RaVeDiv.exe", "2,RaVeDiv.exe"}};
  machine.Write(kGroup / "mine/old.lnk", "");
  // An empty folder for programs counts as none, so the tools go below C:\WINDOWS, as the
  // shortcut's target shows.
  SetText("HKEY_LOCAL_MACHINE\\Software\\Microsoft\\Windows\\CurrentVersion", "ProgramFilesDir",
          "");
  EXPECT_EQ(Install("SourcePath=disks\n[Tools]\nShortcuts=1", kIdA, ""), 0) << Log();
  EXPECT_EQ(output, "");
  EXPECT_TRUE(machine.Has(kRuntime));
  EXPECT_THAT(machine.Read(kGroup / "Server Monitor.lnk"),
              HasSubstr("C:\\WINDOWS\\DUVOKEY\\Bin\\RaVeDiv.exe"));
}

TEST_F(Silent, EachOlderSystemGetsItsOwnFiles) {
  AddDriversAndTools();
  Add("NqWin.dll", Versioned(10));
  // Version 4.00 gets the .vxd and an INF file, 3.10 gets neither; both take the 16-bit library
  // beside the 32-bit one.
  const std::pair<const char*, const char*> cases[] = {
      {"4.00", "Duvokey.vxd NqWin.dll NqWin32.dll "}, {"3.10", "NqWin.dll NqWin32.dll "}};
  for (const auto& [version, files] : cases) {
    SetText("HKEY_LOCAL_MACHINE\\Software\\Microsoft\\Windows\\CurrentVersion", "VersionNumber",
            version);
    ASSERT_EQ(Install(), 0) << Log();
    EXPECT_EQ(Names("C/WINDOWS/SYSTEM"), files);
    // The s suffix makes this compare the texts; two plain literals would be compared by address.
    EXPECT_EQ(machine.Has("C/WINDOWS/INF/DUVOKEY.INF"), version == "4.00"s);
    EXPECT_EQ(Remove(), 0);
    EXPECT_EQ(Names("C/WINDOWS/SYSTEM") + Names("C/WINDOWS/INF") + Names(kSystem), "DRIVERS ");
  }
}

TEST_F(Silent, AMistypedRemoveSwitchRemovesNothing) {
  ASSERT_EQ(Install("", ""), 0);
  // Taken loosely, some of these lines would pass for a bare "/RS", which does remove the
  // installation, as the end of the test shows. So one faulty or surplus word must stop the whole
  // run.
  const std::vector<std::string> lines[] = {
      {"/RS:{typo}"}, {"/repair"}, {"/RS", kIdB}, {"/RS", "/q"}};
  for (const auto& line : lines) {
    EXPECT_EQ(Run(line), 255);
    EXPECT_THAT(output, HasSubstr("Command line"));
    EXPECT_TRUE(machine.Has(kRuntime)) << line[0];
  }
  EXPECT_EQ(Run({"/RS"}), 0);
  EXPECT_FALSE(machine.Has(kRuntime));
}

TEST_F(Silent, BadConfigurationsEndTheRunWithTheirStatus) {
  EXPECT_EQ(Run({"/?"}), 0);
  EXPECT_THAT(output, HasSubstr("Use: DORWIN32 Options [SetupIniFileSpec]."));
  EXPECT_EQ(Run({"/nogui"}), 255);
  EXPECT_EQ(output, "Setup configuration file not found.\n");
  EXPECT_EQ(Install("", "no braces"), -4);
  EXPECT_EQ(Install("Gui=2"), -5);
  EXPECT_THAT(output, HasSubstr("NQ1143 - \n\"Gui\" in registration is out of range"));
  EXPECT_EQ(Install("Gui=1"), -5);  // there is no display
  // A blank instead of the comma between disk and name. The list is checked before anything is
  // created, so the installed folder does not exist afterwards.
  listed["NqWin32.dll"] = "1 NqWin32.dll";
  EXPECT_EQ(Install(), -5);
  EXPECT_THAT(output, HasSubstr("NQ2023"));
  EXPECT_FALSE(machine.Has(kInstalled));
}

TEST_F(Silent, PathsMayBeAsLongAsOnTheHost) {
  // A name has 32 characters, which are 96 bytes in UTF-8. Six of them with their slashes make 581
  // bytes, more than the 260 of Windows' MAX_PATH.
  fs::path folders;
  for (int i = 0; i < 6; ++i)
    folders /= "日本語の長い名前日本語の長い名前日本語の長い名前日本語の長い名前";
  std::string onDrive = "C:\\" + folders.string();
  std::ranges::replace(onDrive, '/', '\\');
  SetText(kProductKey + "\\General\\CurrentVersion", "Install Folder", onDrive);
  machine.Write(fs::path("C") / folders / "thesis.doc", "");
  fs::create_directories(package / folders);
  // Source, configuration and target all get long paths, as the package's file and SETUP.INI are
  // moved down too.
  fs::rename(package / "NqWin32.dll", package / folders / "NqWin32.dll");
  Configure("SourcePath=Z:" + (package / folders).string());
  fs::rename(package / "SETUP.INI", package / folders / "SETUP.INI");

  EXPECT_EQ(Run({package / folders / "SETUP.INI"}), 0) << output;
  EXPECT_TRUE(machine.Has(kRuntime));
  EXPECT_EQ(Remove(), 0);
  EXPECT_FALSE(machine.Has(kRuntime));
  // The user's file keeps the long chain of folders alive, and the setup's own folders below it
  // are gone.
  EXPECT_EQ(Names(fs::path("C") / folders), "thesis.doc ");
}

TEST_F(Silent, LibrariesRegisterThemselvesAndAFailureRestoresTheOldOne) {
  const std::string probe = machine.Read(REGISTER_PROBE);
  const fs::path applet = kSystem / "Duvoke32.cpl";
  Add("Duvoke32.cpl", "no library");
  // The file can be copied but not loaded as a library, so the new file is taken away again.
  EXPECT_EQ(Install(), 211);
  EXPECT_THAT(Log(), HasSubstr("cannot be installed properly (LoadLibrary)"));
  EXPECT_FALSE(machine.Has(applet));
  EXPECT_EQ(Install("ErrorMessages=1", kIdB, ""), 211);  // aborted
  EXPECT_THAT(Log(), HasSubstr("cannot be installed properly (LoadLibrary)"));

  Add("Duvoke32.cpl", Versioned(10, probe));
  ASSERT_EQ(Install(), 0) << Log();
  Add("Duvoke32.cpl", Versioned(11, probe));
  // One fault is an error code returned by the registration, the other a crash in the middle of
  // it. Both must end in the same way: the setup survives, and the old library and its owner are
  // back.
  for (const auto& [fault, detail] :
       {std::pair("error", "(80004005)"), std::pair("crash", "(DllRegisterServer)")}) {
    environment = {"PROBE_FAULT="s + fault};
    EXPECT_EQ(Install(), 211);
    EXPECT_THAT(Log(), HasSubstr(detail));
    EXPECT_TRUE(machine.Read(applet) == Versioned(10, probe));
    EXPECT_EQ(Owners("Duvoke32.cpl"), kIdA);
    fs::remove(machine.Root() / "failed");
  }
  EXPECT_EQ(Remove(), 0);
  // A "+" is a registration and a "-" its withdrawal. The first installation gives "+", both
  // failed updates withdraw the old library and register it again, "-+-+", and the removal adds
  // the last "-".
  EXPECT_EQ(machine.Read("probe"), "+-+-+-");
}

TEST_F(Silent, DevicesAndInfFilesOfOlderVersionsGo) {
  const std::string devices = "HKEY_LOCAL_MACHINE\\System\\CurrentControlSet\\Enum\\USB\\";
  SetText(devices + "Key", "DeviceDesc", "duvo-box/U");
  SetText(devices + "Mouse", "DeviceDesc", "Mouse");
  // The name oem1.inf tells nothing, so the file is known by its class; oem2.inf has another class
  // and stays. The .PNF beside the first is its precompiled form and goes with it.
  machine.Write("C/WINDOWS/INF/oem1.inf",
                "[Version]\nClassGUID={E6B07C3D-24F1-4A98-9C15-73D8AF260B4E}");
  machine.Write("C/WINDOWS/INF/oem1.PNF", "");
  machine.Write("C/WINDOWS/INF/oem2.inf", "[Version]\nClassGUID={other}");
  Add("Duvokey2.sys", "driver");
  ASSERT_EQ(Install(), 0);
  EXPECT_EQ(Names("C/WINDOWS/INF"), "DUVOKEY.INF oem2.inf ");
  EXPECT_THAT(platform::Registry().Subkeys(devices), testing::ElementsAre("Mouse"));
}

TEST_F(Silent, SettingsMoveIntoTheRegistry) {
  const std::string server = kProductKey + "\\Server\\03.00\\", old = "C/WINDOWS/DUVOKEY.INI";
  const std::string sections =
      "[VaRur:alpha]\nServerFile=D:\\keys\\alpha.key\n[VaRur]\nx=1\n[Server HLM "
      "files]\nFile1=a.hlm\n";
  // Port is no number, so it is left out and the transfer counts as failed. The machine's own Mode
  // stands against the one in the package below.
  machine.Write(old, sections + "[Server]\nPort=many\nAppWindowPos=1\n[Driver]\nMode=old\n");
  machine.Write(package / "DUVOKEY.INI",
                sections + "[Driver]\nMode=new\n[ZaVAV Server]\nTimeout=0x10\n");
  machine.Write(package / "alpha.key", "key");
  EXPECT_EQ(Install(), -10);
  EXPECT_THAT(Log(), HasSubstr("Transfering settings failed"));
  EXPECT_THAT(Log(), testing::EndsWith("finished with errors (-10)\r\n"));
  // After a failed transfer the old file stays, so that the settings left out are not lost.
  EXPECT_TRUE(machine.Has(old));
  // Without ForceOverwrite the machine's setting wins over the package's.
  EXPECT_EQ(Text(kProductKey + "\\Driver\\CurrentVersion", "Mode"), "old");
  EXPECT_EQ(platform::Registry().Values(server + "Setting").size(), 1u);
  // The hexadecimal 0x10 becomes the number 16, and the section's name passes into that of the
  // value.
  EXPECT_EQ(platform::Registry().GetNumber(server + "Setting", "ZaVAVTimeout"), 16u);
  EXPECT_THAT(Log(), HasSubstr("Setting is left out: VaRur\\x\r\n"));
  EXPECT_THAT(Log(), HasSubstr("Setting is left out: Server\\Port (number expected: many)\r\n"));
  EXPECT_THAT(Log(), HasSubstr("Key file missing in the package: a.hlm\r\n"));

  // Without the faulty line the transfer succeeds, and the old file is renamed at the end.
  machine.Write(old, sections);
  EXPECT_EQ(Install("ForceOverwrite=1"), 0);
  EXPECT_EQ(Text(kProductKey + "\\Driver\\CurrentVersion", "Mode"), "new");
  // The path on drive D was that of another machine; since the package brings alpha.key, the
  // setting is turned to the installed copy.
  EXPECT_EQ(Text(server + "VaRur\\Files\\alpha", "ServerFile"),
            "C:\\Program Files\\DUVOKEY\\Server\\alpha.key");
  EXPECT_EQ(Text(server + "HlmFiles", "File1"), "a.hlm");  // which the package lacks
  EXPECT_EQ(machine.Read(kInstalled / "Server/ALPHA.KEY"), "key");
  EXPECT_TRUE(!machine.Has(old) && machine.Has("C/WINDOWS/DUVOKEY.old"));
}

TEST_F(Silent, LanguageModulesThatDoNotFitAreDeleted) {
  Add("NqWin32.dll", Module("NqWin32.dll", 10).Write());
  Add("NQWIN32.LDE", Module("NqWin32.lDe", 7).Write());
  // The French module is 3.04 and the program takes 3.05 to 3.10, so it goes. The Italian one is
  // named Other inside, and the Swedish one fits but is not among the chosen languages.
  Add("NQWIN32.LFR", Module("NqWin32.lFr", 4).Write());
  Add("NQWIN32.LIT", Module("Other.lIt", 7).Write());
  Add("NQWIN32.LSE", Module("NqWin32.lSe", 7).Write());
  EXPECT_EQ(Install("Languages=DE,fr,it"), 231);
  EXPECT_EQ(Names(kSystem), "DRIVERS NQWIN32.LDE NqWin32.dll ");
  EXPECT_THAT(Log(), HasSubstr("wrong version 3.04 (3.05 - 3.10 required)"));
  // All chosen languages are recorded, even those whose modules were deleted, and in an order
  // other than that of the configuration.
  EXPECT_EQ(Text(kProductKey + "\\Setup", "Languages"), "us fr de it ");
}

TEST_F(Silent, AProgramThatIsNoPeFileTakesTheModulesOfItsMajorVersionUpToItsOwn) {
  // Builds the smallest 16-bit program the setup has to recognise: "MZ" at the start, at offset 60
  // the character "@", which is 64, and at 64 the signature "NE".
  std::string dll16(128, '\0');
  dll16.replace(0, 2, "MZ").replace(60, 1, "@").replace(64, 2, "NE");
  Add("NqWin.dll", Versioned(10, dll16));
  Add("NQWIN16.LDE", Module("NqWin16.lDe", 0).Write());
  ResourceModule older = Module("Duvoke32.lDk", 0);
  // Major version 2 and minor 99: close below 3.00, but of another major version.
  older.versionHigh = 2 << 16 | 99;
  Add("Duvoke32.cpl", Versioned(10, machine.Read(REGISTER_PROBE)));
  Add("DUVOKE32.LDE", Module("Duvoke32.lDe", 0).Write());
  Add("DUVOKE32.LFR", Module("Duvoke32.lFr", 10).Write());
  ASSERT_EQ(Install(), 0) << Log();
  // Version 3.11 is newer than the program's 3.10. The modules with 3.00 and 3.10, the two ends of
  // the range, were accepted before and have to stay.
  Add("DUVOKE32.LIT", Module("Duvoke32.lIt", 11).Write());
  Add("DUVOKE32.LDK", older.Write());
  EXPECT_EQ(Install(), 231);
  EXPECT_EQ(Names(kSystem), "DRIVERS DUVOKE32.LDE DUVOKE32.LFR Duvoke32.cpl NqWin32.dll ");
  EXPECT_EQ(Names("C/WINDOWS/SYSTEM"), "NQWIN16.LDE NqWin.dll ");
  EXPECT_THAT(Log(), HasSubstr("wrong version 3.11 (3.00 - 3.10 required)"));
}

TEST_F(Silent, AnUpdateKilledAnywhereLosesNoFile) {
  using Clock = std::chrono::steady_clock;
  const std::map<std::string, fs::path> targets = {{"NqWin32.dll", kRuntime},
                                                   {"Duvokey.sys", kSystem / "DRIVERS/Duvokey.sys"},
                                                   {"NQU32.EXE", kInstalled / "Bin/NQU32.EXE"}};
  // A long content stretches the copying, so that more kills fall into it.
  const std::string content(300'000, 'x');
  const auto offer = [&](int minor) {
    for (const auto& target : targets) Add(target.first, Versioned(minor, content));
  };
  offer(0);
  ASSERT_EQ(Install(), 0);
  std::minstd_rand random(1);
  for (int minor = 1; minor <= 12; ++minor) {
    // The kill comes up to a millisecond after the log has named one of the files.
    offer(minor);
    // An old log would already name the files, and the wait below would end before the new run has
    // begun its work.
    fs::remove(machine.Root() / kInstalled / "Setup/SETUP.LOG");
    const pid_t child = Start({});
    // The rounds take turns among the files in the order of the map: minor 1 waits for NQU32.EXE,
    // 2 for NqWin32.dll and 3 for Duvokey.sys.
    const std::string awaited = '\\' + std::next(targets.begin(), minor % 3)->first;
    for (const auto limit = Clock::now() + std::chrono::seconds(30);
         Log().find(awaited) == std::string::npos && Clock::now() < limit;)
      std::this_thread::yield();
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 1000));
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    for (const auto& [name, path] : targets) {
      // At any moment the name must lead to a whole file, the old or the new one; a missing, empty
      // or mixed file fails here.
      const std::string left = machine.Read(path);
      ASSERT_TRUE(left == Versioned(minor - 1, content) || left == Versioned(minor, content))
          << name;
    }

    // The next run must finish what the killed one began, without owners entered twice and without
    // temporary files left over.
    ASSERT_EQ(Install(), 0) << Log();
    for (const auto& [name, path] : targets) {
      ASSERT_TRUE(machine.Read(path) == Versioned(minor, content)) << name;
      ASSERT_EQ(Owners(name), kIdA);
    }
    ASSERT_TRUE(HasKey(kServices + "\\DUVOKEY"));
    ASSERT_EQ(Names(kSystem), "DRIVERS NqWin32.dll ");
  }
}

TEST_F(Silent, APowerFailureAnywhereEmptiesNoFileThatIsInstalled) {
  const std::map<std::string, fs::path> targets = {
      {"NqWin32.dll", kRuntime},
      {"Duvokey2.sys", kSystem / "DRIVERS/Duvokey2.sys"},
      {"RaVeDiv.exe", kInstalled / "Bin/RaVeDiv.exe"}};
  // An older library that was there before the setup. The removal at the end of a round must bring
  // it back, so version 5 is expected then.
  machine.Write(kRuntime, Versioned(5));
  machine.Write(package / "ViRudUs.chm", "help");
  bool isFinished = false;
  // Cuts the power at the 1st, 4th, 7th sync and so on, until a run ends before it reaches the
  // chosen one.
  for (size_t sync = 1; !isFinished; sync += 3) {
    const std::string before = machine.Has(kInstalled) ? "old" : "";
    // Brings a round back to version 3.10 before the update to 3.11 is disturbed.
    for (const auto& target : targets) Add(target.first, Versioned(10, "old"));
    ASSERT_EQ(Install(kEverything), 0) << Log();
    for (const auto& target : targets) Add(target.first, Versioned(11, "new"));
    Configure(kEverything);
    CutPowerAt(sync);
    int state = 0;
    waitpid(Start({}), &state, 0);
    // False if a signal ended the run, which is how the power failure shows.
    isFinished = WIFEXITED(state);
    environment.clear();
    for (const auto& [name, path] : targets) {
      const std::string left = machine.Read(path);
      // Once the run gets to its end, the old content is no longer accepted.
      EXPECT_TRUE(left == Versioned(11, "new") || (!isFinished && left == Versioned(10, "old")))
          << name << " after sync " << sync;
    }
    // These files may be missing after the failure, but not empty: a name must not appear on the
    // disk before its content.
    for (const fs::path& file : {kInstalled / "Setup/DORWIN32.EXE", kInstalled / "Help/VIRUDUS.CHM",
                                 kGroup / "Server Monitor.lnk",
                                 fs::path("C/WINDOWS/INF/DUVOKEY.INF"), fs::path("registry.reg")})
      EXPECT_FALSE(machine.Has(file) && machine.Read(file).empty()) << file << " after " << sync;
    EXPECT_EQ(Remove(), 0);
    EXPECT_EQ(Names(kSystem), "DRIVERS NqWin32.dll ");
    EXPECT_EQ(machine.Read(kRuntime), Versioned(5));
    EXPECT_FALSE(machine.Has(kInstalled) || machine.Has(kGroup) || HasKey(kProductKey));
  }
}

TEST_F(Silent, ACommandLineThatIsNotUnderstoodInstallsNothing) {
  Configure();
  // The first line names a valid configuration, and still nothing may be installed, because the
  // word after it is out of place.
  for (const auto& line : {std::vector<std::string>{package / "SETUP.INI", "/nogui"},
                           std::vector<std::string>{"/q"}}) {
    EXPECT_EQ(Run(line), 255);
    EXPECT_THAT(output, HasSubstr("Command line"));
    // The failure is recorded in the registry too: -3 for the command line and -4 for a missing
    // configuration, while the exit code is 255 for both.
    EXPECT_EQ(Text(kProductKey + "\\Setup", "SetupStatus"), "-3");
  }
  for (const char* mistyped : {"SETPU.INI", "pakcage/SETUP.INI"}) {
    EXPECT_EQ(Run({package / mistyped}), 255);
    EXPECT_THAT(output, HasSubstr("configuration file not found"));
    EXPECT_EQ(Text(kProductKey + "\\Setup", "SetupStatus"), "-4");
  }
  EXPECT_FALSE(machine.Has(kRuntime));
}

TEST_F(Silent, WithMessagesTellsWhyARunDidNotSucceed) {
  ASSERT_EQ(Install(), 0);
  {
    // The library can't be deleted while it is held, so the removal is incomplete until a restart,
    // and the message has to say so.
    const auto user = Use(kRuntime);
    EXPECT_EQ(Run({"/nogui", "/R:" + kIdA}), 255);
    EXPECT_EQ(output, "System needs to be rebooted.\n");
  }
  machine.Write(package / "DUVOKEY.INI", "[Server]\nPort=abc\n");
  EXPECT_EQ(Install("ErrorMessages=1"), -10);
  EXPECT_THAT(output, HasSubstr("failed. (C:\\Program Files\\DUVOKEY\\Setup\\SETUP.LOG)"));
}

TEST_F(Silent, GoesOnWhenNobodyReadsItsMessages) {
  // A file the setup doesn't know causes a message, so there is something to write.
  listed["Unknown.dll"] = "1,missing";
  Configure("ErrorMessages=1");
  // The ":" ends at once and closes the pipe, so writing the message fails. The status is that of
  // ":", and therefore the library checked below tells whether the setup went on.
  EXPECT_EQ(std::system(("'" + program.string() + "' 2>&1 | :").c_str()), 0);
  EXPECT_TRUE(machine.Has(kRuntime));
}

TEST_F(Silent, ALibraryThatHangsEndsWithTheSetup) {
  Add("Duvoke32.cpl", Versioned(10, machine.Read(REGISTER_PROBE)));
  Configure();
  environment = {"PROBE_FAULT=hang"};
  const pid_t child = Start({});
  while (machine.Read("hanging").empty()) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  // The library runs in a process of its own, whose number it leaves in this file; ending the
  // setup would not by itself end that process.
  const pid_t library = std::stoi(machine.Read("hanging"));
  kill(child, SIGTERM);
  waitpid(child, nullptr, 0);
  const auto isRunning = [&] {  // its new parent may not have reaped it yet
    // The state follows the name in parentheses, and Z means ended but not yet reaped. An empty
    // text means that the process is gone.
    const std::string stat = machine.Read("/proc/" + std::to_string(library) + "/stat");
    return !stat.empty() && stat.find(") Z ") == std::string::npos;
  };
  EXPECT_TRUE(platform::Await([&] { return !isRunning(); }));
}

TEST_F(Silent, ALibraryThatWasNotRegisteredIsWithAnOlderPackageToo) {
  const std::string probe = machine.Read(REGISTER_PROBE);
  // The newer library is copied, but the run is killed while registering it, so the file is there
  // without its registration.
  Add("Duvoke32.cpl", Versioned(11, probe));
  Configure();
  environment = {"PROBE_FAULT=kill"};
  waitpid(Start({}), nullptr, 0);
  environment.clear();
  Add("Duvoke32.cpl", Versioned(10, probe));
  // The older package doesn't replace the file, but the first run has to register it. The second
  // must not do so again, hence the single "+" below.
  for (int run = 0; run < 2; ++run) EXPECT_EQ(Install("", kIdB), 0);
  EXPECT_EQ(machine.Read("probe"), "+");
  EXPECT_TRUE(machine.Read(kSystem / "Duvoke32.cpl") == Versioned(11, probe));
  EXPECT_EQ(Names(kSystem), "DRIVERS Duvoke32.cpl NqWin32.dll ");
}

TEST_F(Silent, EveryServerGetsItsKeyFile) {
  std::string servers;
  // Twelve servers take the numbering to two digits, and the last two files are the ones checked.
  for (int i = 1; i <= 12; ++i) {
    const std::string name = std::to_string(i) + ".key";
    servers += "[VaRur:s" + std::to_string(i) + "]\nServerFile=" + name + '\n';
    machine.Write(package / name, "key");
  }
  machine.Write(package / "DUVOKEY.INI", servers);
  EXPECT_EQ(Install(), 0);
  EXPECT_TRUE(machine.Has(kInstalled / "Server/11.KEY") &&
              machine.Has(kInstalled / "Server/12.KEY"));
  EXPECT_EQ(Remove(), 0);
  EXPECT_FALSE(machine.Has(kInstalled));
}

TEST_F(Silent, TheServerFindsTheKeyFilesOfEveryPackage) {
  const std::string server = kProductKey + "\\Server\\03.00\\";
  const std::string alpha = server + "VaRur\\Files\\alpha", hlm = server + "HlmFiles";
  const std::string folder = "C:\\Program Files\\DUVOKEY\\Server\\";
  // Both packages call their list entry File1 but mean different files, so the second can't simply
  // overwrite or skip it.
  const auto install = [&](const std::string& id, const std::string& name) {
    machine.Write(package / (name + ".hlm"), name);
    machine.Write(package / "alpha.key", "key");
    machine.Write(package / "DUVOKEY.INI",
                  "[VaRur:alpha]\nServerFile=D:\\make\\alpha.key\nPort=0x10\n"
                  "[Server HLM files]\nFile1=" +
                      name + ".hlm\n");
    EXPECT_EQ(Install("", id), 0) << Log();
    EXPECT_THAT(Log(), Not(HasSubstr("is kept")));
  };
  // The second round must find its entries again: after four installations there are still two
  // values, File1 for a.hlm and File2 for b.hlm.
  for (int run = 0; run < 2; ++run) {
    install(kIdA, "a");
    install(kIdB, "b");
  }
  EXPECT_EQ(Text(alpha, "ServerFile"), folder + "alpha.key");
  EXPECT_EQ(Text(hlm, "File1") + Text(hlm, "File2"), folder + "a.hlm" + folder + "b.hlm");
  EXPECT_EQ(platform::Registry().Values(hlm).size(), 2u);

  // A path the user has chosen is left alone, unlike the one on drive D that the package brought.
  SetText(alpha, "ServerFile", "Z:\\mine\\alpha.key");
  Install();
  EXPECT_EQ(Text(alpha, "ServerFile"), "Z:\\mine\\alpha.key");

  // The setup program of another package may install this package, too.
  const fs::path other = machine.Folder() / "other";
  fs::create_directory(other);
  fs::rename(program, other / "DORWIN32.EXE");
  program = other / "DORWIN32.EXE";
  machine.Write(package / "alpha.key", "new key");
  // The program now lies in a folder without any package, so the dot has to mean the folder of
  // SETUP.INI.
  Configure("SourcePath=.");
  EXPECT_EQ(Run({package / "SETUP.INI"}), 0) << Log();
  EXPECT_EQ(machine.Read(kInstalled / "Server/ALPHA.KEY"), "new key");
}

TEST_F(Silent, FaultsAreToldOnceWithTheirPlace) {
  listed["NqWin23.dll"] = "1,NqWin32.dll";
  // None of these faults stops the run. Readme and NoToolSelect are known and correct, so the log
  // below leaves them out; the empty line at its end shows that nothing more is listed.
  ASSERT_EQ(Install("ErrorMessages=1\nLanguages=Us,German\nReadMi=1\nReadme=0\n"
                    "SetupLang=German\n"
                    "[Tools]\nShortcuts=yes\nNoToolSelect=1"),
            0);
  EXPECT_THAT(output, HasSubstr("leaves out: NqWin23.dll\n"));
  EXPECT_THAT(Log(), HasSubstr("Unknown file in the package's list: NqWin23.dll\r\n"
                               "Setting is left out: [General] Languages=Us,German\r\n"
                               "Setting is left out: [General] ReadMi=1\r\n"
                               "Setting is left out: [General] SetupLang=German\r\n"
                               "Setting is left out: [Tools] Shortcuts=yes\r\n"
                               "\r\n"));
  listed.erase("NqWin23.dll");
  listed["NQU.EXE"] = "1," + std::string(51, 'x');
  // Unlike the unknown name above, a faulty entry for a known file ends the run, and the message
  // gives file, section and entry.
  EXPECT_EQ(Install(), -5);
  EXPECT_THAT(output, HasSubstr("SETUP.INI, [Files], NQU.EXE:\nError NQ2007"));
  listed.erase("NQU.EXE");

  Configure("ErrorMessages=1");
  machine.Write("registry.reg", "REGEDIT4\n\nbad line\n");
  // Installing and removing must both stop, with the same message. The third line is the bad one,
  // as the header and an empty line come before it.
  for (const auto& words : {std::vector<std::string>{}, {"/nogui", "/R:" + kIdA}}) {
    EXPECT_EQ(Run(words), 255);
    EXPECT_EQ(output, "The registry can't be read:\n   " +
                          (machine.Root() / "registry.reg").string() +
                          " (line 3)\nSetup changes nothing without it.\n");
  }
}

}  // namespace
}  // namespace dorwin
