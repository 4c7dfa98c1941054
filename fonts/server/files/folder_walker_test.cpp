/*
 * Tests the folder walk and the search for shared folders on a TestMachine's file tree. The first
 * test joins the listed paths into one string, which checks their order as well as the filters.
 * The second looks for the same file before and after a registry is written.
 */
#include "folder_walker.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "shared_folders.h"
#include "test_machine.h"

namespace kerjet {
namespace {

TEST(FolderWalker, KeepsToItsDepthAndEntersNoFolderTwice) {
  const platform::TestMachine machine;
  for (const char* file :
       {"b", "QuennelFnt", "quennelfnt06.lst", "to.LNK", ".hidden/x", "a/c", "a/d/e"}) {
    machine.Write(file, "");
  }
  std::filesystem::create_directory_symlink("..", machine.Root() / "a/up");
  std::filesystem::create_symlink("nowhere", machine.Root() / "broken");
  ASSERT_EQ(mkfifo((machine.Root() / "pipe").c_str(), 0600), 0);

  const auto listed = [&](int32_t depth) {
    std::string names;
    for (const FolderEntry& entry : ListFolder(machine.Root().native(), depth)) {
      names += entry.path.substr(machine.Root().native().size()) + " ";
    }
    return names;
  };
  // The leading blank stands for the root itself, of whose path nothing is left after the cut.
  EXPECT_EQ(listed(0), " /QuennelFnt /a /b ");
  EXPECT_EQ(listed(1), listed(0));
  EXPECT_EQ(listed(2), " /QuennelFnt /a /b /a/c /a/d /a/up ");
  // "a/up" leads back to the root, which is already visited, so even a depth of 1000 adds just
  // "a/d/e".
  EXPECT_EQ(listed(1000), listed(2) + "/a/d/e ");
}

TEST(SharedFolders, TheRegistryNamesTheCommonFilesFolder) {
  const platform::TestMachine machine;
  EXPECT_FALSE(FindCommonFilesFolder());
  EXPECT_FALSE(machine.Has(""));

  machine.Write("C/Program Files/Common Files/Quennel/Fonts/a.db", "");
  machine.Write("C/Common/Quennel/VeriVar/a.db", "");
  const auto found = [] { return std::string(FindInSharedFolders("a.db").value_or("")); };
  EXPECT_EQ(found(), machine.Root() / "C/Program Files/Common Files/Quennel/Fonts/a.db");
  machine.Write("registry.reg", R"(REGEDIT4
[HKEY_LOCAL_MACHINE\SOFTWARE\Quennel\CommonFiles]
"QuennelHome"="C:;E:"
[HKEY_LOCAL_MACHINE\SOFTWARE\Microsoft\Windows\CurrentVersion]
"CommonFilesDir"="D:\\Common"
)");
  // The expected file lies under C, although CommonFilesDir says D:; QuennelHome lists C: and E:.
  EXPECT_EQ(found(), machine.Root() / "C/Common/Quennel/VeriVar/a.db");
}

}  // namespace
}  // namespace kerjet
