/*
 * Checks reading and saving of profile files on a TestMachine, which each test makes before it
 * opens a ProfileFile. Contents are written as raw bytes, looked up through the object and
 * compared in full after Save. Save returns an error code, so ASSERT_FALSE on it means that saving
 * succeeded.
 */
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
  // Both spellings are listed as keys, but a lookup stops at the first; the quotes keep its inner
  // blanks.
  EXPECT_EQ(file.Get("one", "A"), " x ");
  EXPECT_EQ(file.Get("one", "b"), std::nullopt);
  EXPECT_EQ(file.GetInteger("one", "n", 7), -12);
  // Text without a leading number counts as 0, whereas an empty or missing value gives the
  // default.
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
  // Written out, the line break would start a section [D], and the "=" would end the name early.
  EXPECT_FALSE(file.Set("C", "z", "1\n[D]"));
  EXPECT_FALSE(file.Set("C", "z=", "1"));
  ASSERT_FALSE(file.Save());
  EXPECT_EQ(machine.Read(path), "stray\n[A]\nx=2\ny=\" padded\"\n\n; about B\n[B]\n[C]\nz=\n");
  EXPECT_EQ(ProfileFile(DrivePathOf(path)).Save(), std::errc::read_only_file_system);
}

TEST(ProfileFile, IsReadInTheEncodingsOfEditors) {
  TestMachine machine;
  const std::string path = machine.Folder() / "host.ini", text = "[Ä]\nx=€ 1\n";
  const std::string marked = "\xEF\xBB\xBF" + text;
  std::string littleEndian, bigEndian;
  for (const char16_t unit : std::u16string_view(u"\uFEFF[Ä]\nx=€ 1\n")) {
    const char low = static_cast<char>(unit), high = static_cast<char>(unit >> 8);
    littleEndian += {low, high};
    bigEndian += {high, low};
  }
  // Plain UTF-8 is saved as it was; the other forms end as UTF-8 with a mark. The last pair mixes
  // a UTF-8 line with one in code page 1252.
  for (const auto& [bytes, saved] :
       {std::pair(text, text), std::pair(marked, marked), std::pair(littleEndian, marked),
        std::pair(bigEndian, marked), std::pair(std::string("[\xC4]\nx=\x80 1\n"), marked),
        std::pair(std::string("[Ä]\nx=\x80 1\n"), marked)}) {
    machine.Write(path, bytes);
    const ProfileFile file(path);
    EXPECT_EQ(file.Get("Ä", "x"), "€ 1");
    ASSERT_FALSE(file.Save());
    EXPECT_EQ(machine.Read(path), saved);
  }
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
