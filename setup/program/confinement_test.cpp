// Hostile packages and machines change nothing outside the root.

#include <sys/stat.h>

#include "test_package.h"

namespace dorwin {
namespace {

// Encloses a test in a comparison: the constructor fills `outside` and takes a snapshot, and
// TearDown demands an equal one after the last run.
class Hostile : public PackageTest {
 protected:
  Hostile() {
    for (const char* name : {"victim", "Bin/victim", "System/victim", "DUVO-KEY/victim"})
      machine.Write(outside / name, "untouched");
    before_ = Snapshot();
  }
  void TearDown() override { EXPECT_EQ(Snapshot(), before_); }

  const fs::path outside = machine.Folder() / "outside";
  const std::string outsideOnZ = "Z:" + outside.string();

 private:
  std::map<fs::path, std::string> Snapshot() const {
    std::map<fs::path, std::string> files;
    // Folders are recorded with empty content, so an added or deleted empty folder is noticed too.
    for (const auto& entry : fs::recursive_directory_iterator(outside))
      files[entry] = entry.is_directory() ? "" : machine.Read(entry);
    return files;
  }

  std::map<fs::path, std::string> before_;
};

TEST_F(Hostile, StoredFoldersOffDriveCAreRefused) {
  const std::string general = kProductKey + "\\General\\CurrentVersion";
  ASSERT_EQ(Install(), 0);
  // The same folder is given once through drive Z and once as a bare host path without a drive.
  for (const std::string& folder : {outsideOnZ, outside.string()}) {
    SetText(general, "Install Folder", folder);
    EXPECT_EQ(Install(), -9);
    EXPECT_EQ(Remove(), 255);
  }
  SetText(general, "Install Folder", "C:\\..\\..\\outside");
  SetText(
      "HKEY_LOCAL_MACHINE\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Shell Folders",
      "Common Programs", outsideOnZ);
  EXPECT_EQ(Install("[Tools]\nShortcuts=1"), -11);
  // The two ".." climb no higher than the root of drive C, so the stored path ends up as
  // C:\outside, inside the machine.
  EXPECT_TRUE(machine.Has("C/outside/Setup/SETUP.LOG"));
  SetText(general, "Company Folder", outsideOnZ);
  EXPECT_EQ(Remove(), 0);
}

TEST_F(Hostile, LinksOnDriveCAreNotFollowed) {
  Add("NQU32.EXE", Versioned(10));
  ASSERT_EQ(Install(), 0);
  for (const fs::path& file : {kRuntime, kInstalled / "Setup/DORWIN32.EXE"}) {
    fs::remove(machine.Root() / file);
    fs::create_symlink(outside / "victim", machine.Root() / file);
  }
  fs::remove(machine.Root() / kInstalled / "Setup/SETUP.LOG");
  // A hard link can't be told by its path: appending to this log in place would change the victim,
  // whereas a new file under the same name does not.
  fs::create_hard_link(outside / "victim", machine.Root() / kInstalled / "Setup/SETUP.LOG");
  EXPECT_EQ(Install(), 204);

  fs::remove_all(machine.Root() / kInstalled / "Bin");
  fs::create_directory_symlink(outside / "Bin", machine.Root() / kInstalled / "Bin");
  EXPECT_EQ(Install(), -9);
  // The result is left open; what counts is that deleting does not pass through the linked Bin
  // folder, which TearDown checks.
  Remove();
}

TEST_F(Hostile, TheRestartListsReachOnlyDriveC) {
  const std::string victim = outsideOnZ + "/victim";
  machine.Write("C/a", "a");
  // In this list the target stands before the source, and NUL deletes. The four entries would
  // delete the victim, move C:\a over it, move it to C:\b, and delete it again by its path without
  // "Z:".
  machine.Write("C/WINDOWS/WININIT.INI", "[rename]\nNUL=" + victim + '\n' + victim +
                                             "=C:\\a\nC:\\b=" + victim +
                                             "\nNUL=" + victim.substr(2));
  SetText("HKEY_LOCAL_MACHINE\\System\\CurrentControlSet\\Control\\Session Manager",
          "PendingFileRenameOperations", victim);
  EXPECT_EQ(Install(), 0);
  EXPECT_TRUE(machine.Has("C/a") && !machine.Has("C/b"));
}

TEST_F(Hostile, SourcesMustBeRegularFiles) {
  ASSERT_EQ(mkfifo((package / "pipe").c_str(), 0600), 0);
  // Reading this link would not come to an end, as opening the pipe would wait for a writer.
  fs::create_symlink("/dev/zero", package / "endless");
  for (const char* source : {"1,pipe", "1,endless", "1,..", "1,a\\0b"}) {
    listed["NqWin32.dll"] = source;
    EXPECT_EQ(Install(), 208) << source;
  }
  EXPECT_FALSE(machine.Has(kRuntime));
}

TEST_F(Hostile, ALanguageModuleSteersNeitherPathsNorFormats) {
  ResourceModule module = Module("Dorwin32.lDe", 10);
  module.strings = {{5088, "..\\..\\escaped"}, {11208, "%n%s %s %s %999999999d"}};
  machine.Write(package / "Dorwin32.lDe", module.Write());
  Add("RaVeDiv.exe", Versioned(10));
  listed["NQU.EXE"] = "1,missing";
  EXPECT_EQ(Install("SetupLang=de\nErrorMessages=1\n[Tools]\nShortcuts=1"), 208);
  // The text is filled in by hand, not by printf: %n stays, the first %s becomes the path, the
  // other two become nothing and leave their spaces, and the wide %d stays.
  EXPECT_THAT(output, testing::ContainsRegex("^%nZ:.*missing   %999999999d\n"));
  EXPECT_THAT(Log(), HasSubstr("Creating shortcuts ... failed"));
  // A group name with ".." would have put a second folder beside Programs.
  EXPECT_EQ(Names(kGroup / "../.."), "Programs ");

  machine.Write(package / "Dorwin32.lDe", module.Write().substr(0, 600));
  Install("SetupLang=de");
  EXPECT_THAT(output, HasSubstr("NQ1131"));
  EXPECT_THAT(output, HasSubstr("Module ignored."));
}

TEST_F(Hostile, ADamagedRegistryIsLeftAloneAndNothingIsRemoved) {
  ASSERT_EQ(Install(), 0);
  const std::string damaged = machine.Read("registry.reg") + "garbage\n";
  machine.Write("registry.reg", damaged);
  Add("NqWin32.dll", Versioned(11));
  EXPECT_EQ(Run(), 255);
  EXPECT_EQ(Remove(), 255);
  // Byte for byte the same, so the run neither repairs the file nor drops the line it can't read.
  EXPECT_EQ(machine.Read("registry.reg"), damaged);
  EXPECT_EQ(machine.Read(kRuntime), Versioned(10));
}

}  // namespace
}  // namespace dorwin
