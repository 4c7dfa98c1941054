// Second runs: an update, a repair or a removal after something has changed on the machine.

#include "test_package.h"

namespace dorwin {
namespace {

const std::string kNext = "press 1005\n", kFinish = "press 1003\n", kOk = "answer 1\n",
                  kYes = "answer 6\n", kCancel = "press 1010\n";
const std::string kDriverService = kServices + "\\DUVOKEY",
                  kServerService = kServices + "\\ZOVAV32";
const std::string kServer = "[Tools]\nZoVaV32Service=1";
const fs::path kDriver = kSystem / "DRIVERS/Duvokey.sys", kInf = "C/WINDOWS/INF/DUVOKEY.INF";

class SecondRun : public PackageTest {
 protected:
  int Drive(const std::string& input) {
    return Install("Gui=1\nErrorMessages=1\n[Tools]\nShortcuts=1", kIdA, input.c_str());
  }
  void AddModules(int version) {
    Add("RaVeDiv.exe", Module("RaVeDiv.exe", version).Write());
    for (const char* code : {"De", "Fr"})
      Add("RaVeDiv.L" + platform::UpperCase(code),
          Module(std::string("RaVeDiv.l") + code, version).Write());
  }
};

TEST_F(SecondRun, RegistersADriverThatHasNoServiceAlsoWhileTheRuntimeIsInUse) {
  Add("Duvokey.sys", Versioned(10));
  ASSERT_EQ(Install(), 0);
  {
    const auto user = Use(kRuntime);
    EXPECT_EQ(Remove(), 255) << "it needs a restart";
    EXPECT_FALSE(HasKey(kDriverService));
    Add("Duvokey.sys", Versioned(11));
    Add("NqWin32.dll", Versioned(11));
    EXPECT_EQ(Install(), -14);
    EXPECT_TRUE(HasKey(kDriverService));
  }
  EXPECT_EQ(Install(), 0);
  EXPECT_TRUE(HasKey(kDriverService));
}

TEST_F(SecondRun, BringsBackWhatADriverNeeds) {
  Add("Duvokey.sys", Versioned(10));
  Add("Duvokey2.sys", Versioned(10));
  ASSERT_EQ(Install(), 0);
  platform::Registry registry;
  registry.DeleteKey(kDriverService);
  ASSERT_FALSE(registry.Flush());
  fs::remove(machine.Root() / kInf);
  EXPECT_EQ(Install(), 0);
  EXPECT_TRUE(HasKey(kDriverService));
  EXPECT_TRUE(machine.Has(kInf));

  fs::permissions(machine.Root() / kInf, fs::perms{0400});
  Add("Duvokey2.sys", Versioned(11));
  EXPECT_EQ(Install(), 0) << Log();
}

// The file may have been copied there, or the registry was lost. A driver of another program stays, and
// goes out of service with the setup that has put it there.
TEST_F(SecondRun, ADriverWithoutServiceGetsOne) {
  Add("Duvokey.sys", Versioned(10, "driver"));
  for (const int minor : {10, 11}) {
    machine.Write(kDriver, Versioned(minor, "driver"));
    for (int run = 0; run < 2; ++run) {
      EXPECT_EQ(Install(), 0);
      EXPECT_TRUE(HasKey(kDriverService));
    }
    EXPECT_EQ(Remove(), 0);
    EXPECT_FALSE(HasKey(kDriverService));
    EXPECT_EQ(machine.Read(kDriver), Versioned(minor, "driver"));
  }
}

TEST_F(SecondRun, ALibraryWithoutRegistrationGetsOne) {
  const std::string probe = Versioned(10, machine.Read(REGISTER_PROBE));
  Add("Duvoke32.cpl", probe);
  machine.Write(kSystem / "Duvoke32.cpl", probe);
  EXPECT_EQ(Install(), 0);
  EXPECT_EQ(machine.Read("probe"), "+");
}

TEST_F(SecondRun, LeavesTheLanguageModulesOfOthers) {
  machine.Write(kSystem / "NqWin32.dll", Versioned(20));
  machine.Write(kSystem / "NQWIN32.LDE", "theirs");
  AddModules(10);
  EXPECT_EQ(Install(), 0);
  EXPECT_EQ(machine.Read(kSystem / "NQWIN32.LDE"), "theirs");
}

TEST_F(SecondRun, KeepsAStoredSettingOfAnotherType) {
  const std::string driver = kProductKey + "\\Driver\\CurrentVersion";
  platform::Registry registry;
  registry.SetNumber(driver, "Rate", 7);
  ASSERT_FALSE(registry.Flush());
  machine.Write(package / "DUVOKEY.INI", "[Driver]\nRate=package\n");
  EXPECT_EQ(Install(), 0);
  EXPECT_EQ(platform::Registry().GetNumber(driver, "Rate"), 7u);
  EXPECT_THAT(Log(), HasSubstr("Driver\\Rate"));
}

TEST_F(SecondRun, ByWizardBeginsWithWhatIsInstalled) {
  AddModules(10);
  Add("ZoVaV32.exe", Versioned(10));
  const std::string german = "check 1117 0\ncheck 1118 1\n",
                    withService = "check 1026 1\ncheck 1029 1\n";
  ASSERT_EQ(Drive(kNext + german + kNext + kNext + kYes + withService + kNext + kNext + kNext +
                  kFinish + kOk),
            0)
      << output;
  const std::string bin = Names(kInstalled / "Bin");
  ASSERT_THAT(bin, HasSubstr("LDE"));
  ASSERT_THAT(bin, Not(HasSubstr("LFR")));
  ASSERT_TRUE(HasKey(kServerService));

  AddModules(11);
  fs::rename(machine.Root() / kInstalled, machine.Root() / "C/Moved");
  const std::string folder = "text 1022 C:\\Moved\n";
  ASSERT_EQ(Drive(kNext + kNext + folder + kNext + kNext + kNext + kNext + kFinish + kOk), 0)
      << output;
  EXPECT_EQ(Names("C/Moved/Bin"), bin);
  EXPECT_THAT(Text(kServerService, "ImagePath"), HasSubstr("C:\\MOVED"));
}

TEST_F(SecondRun, ByWizardBeginsWithTheLanguagesOfOtherApplicationsToo) {
  AddModules(10);
  ASSERT_EQ(Install(), 0);
  AddModules(11);
  const std::string wizard = kNext + kNext + kNext + kNext + kNext + kFinish + kOk;
  ASSERT_EQ(Install("Gui=1\nErrorMessages=1", kIdB, wizard.c_str()), 0) << output;
  EXPECT_EQ(machine.Read(kInstalled / "Bin/RaVeDiv.LDE"), Module("RaVeDiv.lDe", 11).Write());
}

// Application A has the server and a key file, B is updated into the new place.
TEST_F(SecondRun, IntoAMovedFolderTakesAllApplicationsAlong) {
  Add("ZoVaV32.exe", Versioned(10));
  machine.Write(package / "DUVOKEY.INI", "[Server HLM files]\nFile1=first.hlm\n");
  machine.Write(package / "first.hlm", "key");
  ASSERT_EQ(Install(kServer), 0);
  listed.erase("ZoVaV32.exe");
  fs::remove(package / "DUVOKEY.INI");
  fs::rename(machine.Root() / kInstalled, machine.Root() / "C/Moved");
  const std::string wizard =
      kNext + "text 1022 C:\\Moved\n" + kNext + kNext + kNext + kFinish + kOk;
  ASSERT_EQ(Install("Gui=1\nErrorMessages=1", kIdB, wizard.c_str()), 0) << output;
  EXPECT_EQ(Text(kProductKey + "\\Server\\03.00\\HlmFiles", "File1"),
            "C:\\Moved\\Server\\first.hlm");
  EXPECT_EQ(Text(kUninstallKey + kIdA, "UninstallString"),
            "C:\\Moved\\Setup\\DORWIN32.EXE /R:" + kIdA);
  EXPECT_THAT(Text(kServerService, "ImagePath"), HasSubstr("C:\\MOVED"));
}

TEST_F(SecondRun, DeletesItsOutdatedLanguageModulesInUseOrReadOnly) {
  AddModules(10);
  ASSERT_EQ(Install(), 0);
  listed.erase("RaVeDiv.LDE");
  listed.erase("RaVeDiv.LFR");
  auto newer = Module("RaVeDiv.exe", 11);
  newer.versionTexts["DuvoLangVersion"] = "3.11";
  Add("RaVeDiv.exe", newer.Write());
  fs::permissions(machine.Root() / kInstalled / "Bin/RaVeDiv.LDE", fs::perms{0400});
  {
    const auto user = Use(kInstalled / "Bin/RaVeDiv.LFR");
    EXPECT_EQ(Install(), -14);
  }
  Run({"nothing"});  // a start
  EXPECT_EQ(Names(kInstalled / "Bin"), "RaVeDiv.exe ");
}

TEST_F(SecondRun, NamesAProgramThatAcceptsNoLanguageModule) {
  AddModules(10);
  auto program = Module("RaVeDiv.exe", 10);
  program.versionTexts.erase("DuvoLangVersion");
  Add("RaVeDiv.exe", program.Write());
  EXPECT_EQ(Install(), 231);
  EXPECT_THAT(Log(), HasSubstr("RaVeDiv.lDe (RaVeDiv.exe has no valid DuvoLangVersion in"));
}

TEST_F(SecondRun, RemovesWhatIsLeftWhereTheInstallFolderWasMoved) {
  Add("Duvokey.sys", Versioned(10));
  Add("ZoVaV32.exe", Versioned(10));
  ASSERT_EQ(Install(kServer), 0);
  fs::rename(machine.Root() / kInstalled, machine.Root() / "C/Moved");
  EXPECT_EQ(Run({"/R:" + kIdA}, (kNext + kNext).c_str()), 255);
  EXPECT_THAT(output, HasSubstr("folder not found: C:\\Program Files\\DUVOKEY"));
  EXPECT_THAT(output, HasSubstr("Not all files/folders could be removed."));
  EXPECT_FALSE(HasKey(kDriverService) || HasKey(kServerService) || HasKey(kProductKey));
  EXPECT_FALSE(machine.Has(kRuntime) || machine.Has(kDriver));
}

// The folder's name has the character "=", which divides a line of WININIT.INI.
TEST_F(SecondRun, On98AProgramInUseKeepsItsNewLanguageModule) {
  const std::string folder = "C:\\A=B",
                    version = "HKEY_LOCAL_MACHINE\\Software\\Microsoft\\Windows\\CurrentVersion";
  SetText(version, "VersionNumber", "4.10");
  SetText(kProductKey + "\\General\\CurrentVersion", "Install Folder", folder);
  AddModules(10);
  ASSERT_EQ(Install(), 0);
  auto newer = Module("RaVeDiv.exe", 30);
  newer.versionTexts["DuvoLangVersion"] = "3.30";
  Add("RaVeDiv.exe", newer.Write());
  Add("RaVeDiv.LDE", Module("RaVeDiv.lDe", 30).Write());
  listed.erase("RaVeDiv.LFR");
  {
    const auto user = Use("C/A=B/Bin/RaVeDiv.exe");
    EXPECT_EQ(Install(), -14) << machine.Read("C/A=B/Setup/SETUP.LOG");
  }
  Run({"nothing"});  // a start
  EXPECT_EQ(machine.Read("C/A=B/Bin/RaVeDiv.exe"), newer.Write());
  EXPECT_EQ(machine.Read("C/A=B/Bin/RaVeDiv.LDE"), Module("RaVeDiv.lDe", 30).Write());
}

TEST_F(SecondRun, LeavesTheUsersShortcutsAndTakesThoseOfFilesThatGo) {
  Add("RaVeDiv.exe", Versioned(10));
  const std::string shortcuts = "[Tools]\nShortcuts=1";
  ASSERT_EQ(Install(shortcuts), 0);
  const std::string target = "C:\\Program Files\\DUVOKEY\\Bin\\RaVeDiv.exe";
  machine.Write(kGroup / "Mine.lnk", "[Shortcut]\r\nTarget=" + target + "\r\n");
  const fs::path own = machine.Root() / kGroup / "Server Monitor.lnk";
  const auto made = fs::last_write_time(own);
  ASSERT_EQ(Install(shortcuts), 0);
  EXPECT_EQ(fs::last_write_time(own), made) << "on a full disk it couldn't be made again";
  EXPECT_EQ(Names(kGroup), "Mine.lnk Server Monitor.lnk ");

  listed.erase("RaVeDiv.exe");
  ASSERT_EQ(Install(shortcuts, kIdB), 0);
  const auto user = Use(kInstalled / "Bin/RaVeDiv.exe");
  EXPECT_EQ(Remove(kIdA), 255);
  EXPECT_EQ(Names(kGroup), "Mine.lnk ");
}

TEST_F(SecondRun, KeepsItsShortcutBesideTheUsersOfThatName) {
  Add("RaVeDiv.exe", Versioned(10));
  machine.Write("C/Other.exe", "");
  machine.Write(kGroup / "Server Monitor.lnk", "[Shortcut]\r\nTarget=C:\\Other.exe\r\n");
  const std::string shortcuts = "[Tools]\nShortcuts=1";
  ASSERT_EQ(Install(shortcuts), 0);
  const fs::path own = machine.Root() / kGroup / "Server Monitor (2).lnk";
  const auto made = fs::last_write_time(own);
  ASSERT_EQ(Install(shortcuts), 0);
  EXPECT_EQ(fs::last_write_time(own), made);
}

TEST_F(SecondRun, ListsAFileAsSomebodyElsesOnlyWhileItIs) {
  ASSERT_EQ(Install(), 0);
  SetText(kProductKey + "\\Setup", "FoundFiles",
          "NqWin32.dll");  // as a run that was killed leaves it
  ASSERT_EQ(Install(), 0);
  EXPECT_EQ(Text(kProductKey + "\\Setup", "FoundFiles"), "<missing>");
}

TEST_F(SecondRun, AfterACancelledFirstOneAsksForTheFolderAgain) {
  listed["NqWin32.dll"] = "2,NqWin32.dll";  // from a disk that the user doesn't have
  const std::string start = kNext + "text 1022 C:\\Wrong\n" + kNext + kYes + kNext;
  EXPECT_EQ(Drive(start + "press 2\n" + kOk + kCancel + "press 1\n"), -7) << output;
  EXPECT_EQ(Names("C"), "Documents and Settings Program Files WINDOWS ");
  Drive(kNext);
  EXPECT_THAT(output, HasSubstr("dialog 1021"));
}

TEST_F(SecondRun, ACancelledFirstOneLeavesNoRecordBesideTheDefaultApplication) {
  ASSERT_EQ(Install("", ""), 0);
  listed["NqWin32.dll"] = "2,NqWin32.dll";
  EXPECT_EQ(Drive(kNext + kNext + "press 2\n" + kOk + kCancel + "press 1\n"), -7) << output;
  EXPECT_FALSE(HasKey(kProductKey + "\\Setup\\Applications\\" + kIdA));
}

}  // namespace
}  // namespace dorwin
