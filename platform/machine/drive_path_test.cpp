/*
 * Checks the mapping between drive paths and host files, first on text alone, then in temporary
 * machines that hold real files and links.
 */
#include "drive_path.h"

#include <gtest/gtest.h>

#include "machine_root.h"
#include "test_machine.h"

namespace platform {
namespace {

namespace fs = std::filesystem;
using State = ResolvedPath::State;

TEST(DrivePath, FullPathsStopAtTheDrive) {
  // The base has two folders, so the third ".." finds nothing to take away and x lands at C:\x. In
  // "z:x" the drive isn't the base's, so the base's folders don't count.
  const std::pair<const char*, const char*> cases[] = {
      {"x", "C:\\a\\b\\x"},    {"..\\..\\..\\x", "C:\\x"}, {"\\x/./y//", "C:\\x\\y"},
      {"c:x", "C:\\a\\b\\x"},  {"z:x", "Z:\\x"},           {"C:\\..", "C:\\"},
      {"\\\\s\\t", "\\\\s\\t"}};
  for (const auto& [path, full] : cases) EXPECT_EQ(FullDrivePath(path, "C:\\a\\b"), full);
}

TEST(DrivePath, NamesAreFoundIgnoringCaseAndKeptWhenNew) {
  TestMachine machine;
  machine.Write("C/Tools/Read.me", "");
  // The last case leads through a file: Read.me is found, but as it is no folder, x is appended
  // without a look and the state becomes FolderMissing.
  const std::tuple<const char*, State, const char*> cases[] = {
      {"c:\\TOOLS\\read.ME", State::Exists, "C/Tools/Read.me"},
      {"C:\\..\\tools\\New", State::NameMissing, "C/Tools/New"},
      {"C:\\tools\\New\\File", State::FolderMissing, "C/Tools/New/File"},
      {"C:\\tools\\read.me\\x", State::FolderMissing, "C/Tools/Read.me/x"}};
  for (const auto& [path, state, host] : cases) {
    const ResolvedPath resolved = ResolveDrivePath(path);
    EXPECT_EQ(resolved.state, state) << path;
    EXPECT_EQ(resolved.host, machine.Root() / host);
    EXPECT_TRUE(resolved.writable);
  }
  EXPECT_EQ(ResolveDrivePath("D:\\x").state, State::BadDrive);
  EXPECT_EQ(ResolveDrivePath("\\\\server\\share").state, State::BadDrive);
}

TEST(DrivePath, LinksOnDriveCAreRefused) {
  TestMachine machine;
  ASSERT_FALSE(CreateMachineRoot());
  EXPECT_EQ(fs::status(machine.Root()).permissions(), fs::perms::owner_all);
  fs::create_directory_symlink(machine.Folder(), machine.Root() / "C/out");
  // A link is refused even when its target is missing, as names on C: are looked up with lstat.
  fs::create_symlink(machine.Folder() / "missing", machine.Root() / "C/dangling");
  for (const char* path : {"C:\\OUT", "C:\\out\\file", "C:\\dangling"}) {
    EXPECT_EQ(ResolveDrivePath(path).state, State::Link) << path;
    EXPECT_EQ(HostPathOf(path), std::nullopt);
  }
}

TEST(DrivePath, HostFilesLieOnDriveZUnlessInsideDriveC) {
  TestMachine machine;
  machine.Write("C/a/b", "");
  machine.Write(machine.Folder() / "outside", "");
  EXPECT_EQ(DrivePathOf(machine.Root() / "C/a/b"), "C:\\a\\b");
  EXPECT_EQ(DrivePathOf(machine.Root() / "C"), "C:\\");

  // No entry is spelled OUTSIDE, so DrivePathOf keeps the name as given, and the lookup on Z: then
  // finds the file ignoring case.
  const ResolvedPath outside = ResolveDrivePath(DrivePathOf(machine.Folder() / "OUTSIDE"));
  EXPECT_EQ(outside.host, machine.Folder() / "outside");
  EXPECT_FALSE(outside.writable);
  EXPECT_EQ(HostPathOf("/usr/share/Fonts"), "/usr/share/Fonts");
}

}  // namespace
}  // namespace platform
