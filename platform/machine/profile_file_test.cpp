#include "profile_file.h"

#include <gmock/gmock.h>

#include "drive_path.h"
#include "test_machine.h"

namespace platform {
namespace {

using testing::ElementsAre;

TEST(ProfileFile, TheFirstMatchCountsStrippedOfBlanksAndQuotes) {
  TestMachine machine;
  machine.Write("C/WINDOWS/App.ini",
                "[ One ]\r\n;a=comment\r\n a = \" x \" \r\nA=second\r\nn=-12px\r\nempty=\r\n"
                "[Two]\r\nb=1\r\n[one]\r\nlate=1");
  const ProfileFile file("app.INI");
  EXPECT_THAT(file.Sections(), ElementsAre("One", "Two", "one"));
  EXPECT_THAT(file.Keys("ONE"), ElementsAre("a", "A", "n", "empty"));
  EXPECT_EQ(file.Get("one", "A"), " x ");
  EXPECT_EQ(file.Get("one", "b"), std::nullopt);
  EXPECT_EQ(file.GetInteger("one", "n", 7), -12);
  EXPECT_EQ(file.GetInteger("one", "a", 7), 0);
  EXPECT_EQ(file.GetInteger("one", "empty", 7), 7);
  EXPECT_EQ(file.GetInteger("one", "late", 7), 7);
}

TEST(ProfileFile, SavingKeepsAllOtherLines) {
  TestMachine machine;
  const std::string path = machine.Folder() / "host.ini";
  machine.Write(path, "stray\n[A]\nx=1\n\n; about B\n[B]\n");
  ProfileFile file(path);
  EXPECT_TRUE(file.Set("a", "x", "2"));
  EXPECT_TRUE(file.Set("a", "y", " padded"));
  EXPECT_TRUE(file.Set("C", "z", ""));
  EXPECT_FALSE(file.Set("C", "z", "1\n[D]"));
  EXPECT_FALSE(file.Set("C", "z=", "1"));
  ASSERT_FALSE(file.Save());
  EXPECT_EQ(machine.Read(path), "stray\n[A]\nx=2\ny=\" padded\"\n\n; about B\n[B]\n[C]\nz=\n");
  EXPECT_EQ(ProfileFile(DrivePathOf(path)).Save(), std::errc::read_only_file_system);
}

TEST(ProfileFile, OnlySavingCreatesTheWindowsFolder) {
  TestMachine machine;
  ProfileFile file("New.ini");
  file.Set("A", "x", "1");
  EXPECT_FALSE(machine.Has(""));
  ASSERT_FALSE(file.Save());
  EXPECT_EQ(machine.Read("C/WINDOWS/New.ini"), "[A]\r\nx=1\r\n");
}

}  // namespace
}  // namespace platform
