/*
 * Tests the path functions, files, versions, the file finder and the program folders. Apart from
 * the first, the tests run on the machine of the MachineTest fixture, where a file written as
 * "C/large" is seen by the code as "C:\large". CodeOf yields the message number of the exception
 * that a call throws, so failures are compared by number.
 */
#include "file_version.h"
#include "finder.h"
#include "named_file.h"
#include "paths.h"
#include "program_folder.h"
#include "test_errors.h"

namespace dorwin {
namespace {

using Files = MachineTest;

// The cases cover the edges: a dot in a folder name doesn't start an extension, the name ends at
// the last dot, and the drive of a network path is its server and share. The width of 12 shortens
// the middle of a path but keeps its last folder, even though the result is longer.
TEST(Paths, PartsAndForms) {
  const std::pair<std::string, const char*> cases[] = {
      {PathPart("C:\\A\\b.txt", kParentFolder), "C:\\A"},
      {PathPart("C:\\b.txt", kParentFolder), "C:\\"},
      {PathPart("\\\\server\\share\\a.b\\c", kDrive), "\\\\server\\share"},
      {PathPart("a.b/c", kExtension), ""},
      {PathPart("C:x.y.z", kName), "x.y"},
      {AppendPath("C:\\", "x"), "C:\\x"},
      {Name16("C:\\S\\ZOVAV32.EXE"), "C:\\S\\ZOVAV"},
      {Name16("7"), "7"},
      {DisplayForm("c:\\one\\two\\three\\a b", 12, 0), "\"C:\\...\\three\\a b\""},
      {DisplayForm(CurrentFolder() + "\\x\\y", 0, kRelativeForm | kUnquotedForm), "x\\y"},
      {FormatVersion({3, 10, 0, 250}, true), "3.10Beta (Level 50)"},
      {FormatVersion({3, 1, 0, 502}, true), "3.01b"},
      {FormatVersion({3, 1, 0, 502}, false), "3.1.0.502"}};
  for (const auto& [result, expected] : cases) EXPECT_EQ(result, expected);
}

TEST_F(Files, ErrorsCarryTheMessageOfTheirCause) {
  // Two objects for the same file, whose names differ in case, so that one can get in the way of
  // the other.
  CBsrFile file("C:\\two"), second("c:\\TWO");
  EXPECT_EQ(CodeOf([&] { file.Open(FileAccess::Read); }), 1001);
  EXPECT_EQ(CodeOf([&] { file.Close(); }), 1005);
  EXPECT_EQ(CodeOf([&] { CBsrFile("C:\\no\\folder").Create(); }), 1002);
  file.Create();
  file.Write("\1\2");
  // The first object still has the file open after writing, so the second can neither open it for
  // writing nor delete it.
  EXPECT_EQ(CodeOf([&] { second.Open(FileAccess::ReadWrite); }), 1022);
  EXPECT_EQ(CodeOf([&] { second.Delete(); }), 1022);
  file.Open(FileAccess::Read);
  // The file holds two bytes, fewer than the four that are asked for.
  EXPECT_EQ(CodeOf([&] { file.ReadValue(4); }), 1009);
  file.SetAttributes(true);
  EXPECT_EQ(CodeOf([&] { second.Delete(); }), 1013);
  // The attribute that blocked the deletion must be cleared before the file is wiped.
  file.SetAttributes(false);

  EXPECT_TRUE(file.Wipe());
  EXPECT_THAT(file.GetName(), testing::StartsWith("C:\\~Set"));
  EXPECT_EQ(file.GetAttributes().size, 0u);
  // Wiping has given the file another name, so nothing is left under the old one. Delete reports
  // that with false and doesn't throw.
  EXPECT_FALSE(second.Delete());
}

TEST_F(Files, ATimeStampServesAsVersionWhereAllowed) {
  using enum CBsrFileVersion::TimeStamp;
  CBsrFile file("C:\\plain");
  file.Create();
  tm local = {};
  // The year counts from 1900 and the month, left at 0, is January: this is 2 January 2001, 03:10.
  // The -1 lets mktime find out about summer time. As the version is read in local time too, the
  // result doesn't depend on the time zone.
  local.tm_year = 101, local.tm_mday = 2, local.tm_hour = 3, local.tm_min = 10, local.tm_isdst = -1;
  const timespec time = {mktime(&local), 0};
  file.SetTimes({time, time});
  EXPECT_EQ(CBsrFileVersion("C:\\plain", Allowed).GetVersion(), (Version{3, 10}));
  EXPECT_EQ(CBsrFileVersion("C:\\plain", Allowed).GetDate(), (Date{2001, 1, 2}));
  EXPECT_EQ(CodeOf([] { CBsrFileVersion("C:\\plain", Refused).GetVersion(); }), 1031);
}

TEST_F(Files, AVersionRecordIsFoundAcrossTheReadingWindows) {
  // The length is given because the record contains zero bytes, at which the string would
  // otherwise end.
  const std::string record("\xF0\0duvo\x0F\0\1\0\x09\0\x1B\0\3\0\x0A\0\2\0\xF4\1", 22);
  // The record of 22 bytes first ends exactly with the first window, then sticks out by one byte,
  // then has just its first byte inside. The last offset, 524288, is reached in the fifth window.
  for (size_t offset : {(1 << 17) - 22, (1 << 17) - 21, (1 << 17) - 1, 1 << 19}) {
    machine.Write("C/large", std::string(offset, 'x') + record);
    EXPECT_EQ(CBsrFileVersion("C:\\large", CBsrFileVersion::TimeStamp::Refused).GetVersion(),
              (Version{3, 10, 2, 500}));
  }
}

TEST_F(Files, TheFinderReportsEachFolderBeforeItsSubfolders) {
  struct Recorder : CBsrFinder {
    void OnFile(const std::string& path) override { seen += path + ' '; }
    void OnFolderDone(const std::string& folder) override { seen += '[' + folder + "] "; }
    std::string seen;
  } finder;
  for (const char* name : {"C/t/a", "C/t/z.EXE", "C/t/.hidden", "C/t/s/b"}) machine.Write(name, "");
  finder.Start({"C:\\t", true, {{"*.exe"}, {"*.*", true}}}, {});
  finder.Run();
  // Files come in the order of the patterns, so z.EXE precedes a, and a file that matched the
  // first pattern isn't reported again by the second. The hidden file is left out.
  EXPECT_EQ(finder.seen, "C:\\t\\z.EXE C:\\t\\a [C:\\t] C:\\t\\s\\b [C:\\t\\s] ");

  finder.Start({"C:\\missing"}, {.allByDefault = true, .stopAtError = true});
  EXPECT_EQ(CodeOf([&] { finder.Run(); }), 1002);
}

TEST_F(Files, AGroupListsItsShortcutsAndGoesOnlyWhenItIsEmpty) {
  CBsrProgramFolder group;
  group.RemoveIfEmpty();  // never "Programs" itself
  EXPECT_FALSE(group.CreateSubfolder(".."));
  ASSERT_TRUE(group.CreateSubfolder("Group"));
  // The assertion sits in a lambda without a result because a failed ASSERT returns from the
  // function around it.
  const auto create = [&](const char* name, const char* target) {
    ASSERT_TRUE(
        group.CreateShortcut(name, "C:\\", target, [](auto&, auto&) { return SystemError::None; }));
  };
  create("One", "C:\\App\\one.exe");
  create("Two", "C:\\App\\two.exe");
  const auto list = [&] {
    std::string text;
    for (const auto& shortcut : group.ListShortcuts())
      text += shortcut.name + '=' + shortcut.target + ' ';
    return text;
  };
  EXPECT_EQ(list(), "One=C:\\App\\one.exe Two=C:\\App\\two.exe ");
  EXPECT_TRUE(group.DeleteShortcut("One"));
  // The second deletion finds no shortcut and returns false.
  EXPECT_FALSE(group.DeleteShortcut("One"));
  const std::filesystem::path folder =
      machine.Root() / "C/Documents and Settings/All Users/Start Menu/Programs/Group";
  // The shortcut Two is still there, so the folder has to survive this call.
  group.RemoveIfEmpty();
  EXPECT_TRUE(std::filesystem::exists(folder));
  ASSERT_TRUE(group.EnterSubfolder("Group"));
  EXPECT_TRUE(group.DeleteShortcut("Two"));
  group.RemoveIfEmpty();
  EXPECT_FALSE(std::filesystem::exists(folder));
}

}  // namespace
}  // namespace dorwin
