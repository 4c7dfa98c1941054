/*
 * Checks that replacing a file and changing its owners can be undone. The fixture puts an old
 * target on a test machine, but no source, so a test decides what is offered, and the assertions
 * read the machine's files and registry directly.
 */
#include "install_file.h"

#include <gtest/gtest.h>

#include "machine.h"
#include "test_machine.h"

namespace dorwin {
namespace {

class InstallFile : public testing::Test {
 protected:
  InstallFile() {
    StartMachine();
    machine.Write("C/to/a.dll", "old");
    file.SetOwner("{B}");
  }
  static std::string Owners() {
    return MachineRegistry().GetText(kSharedFilesKey, "a.dll").value_or("none");
  }

  platform::TestMachine machine;
  CInstallFile file = {"a.dll", "C:\\from", "C:\\to"};
};

TEST_F(InstallFile, TheOldFileOutlastsRepeatedFailuresAndARollback) {
  // C/from is still empty, so both calls throw. The second shows that a failure leaves nothing
  // behind that spoils the next attempt.
  for (int attempt = 0; attempt < 2; ++attempt) {
    EXPECT_THROW(file.Replace(), CInstallException);
    EXPECT_EQ(machine.Read("C/to/a.dll"), "old");
  }
  machine.Write("C/from/a.dll", "new");
  file.Replace();
  EXPECT_EQ(machine.Read("C/to/a.dll"), "new");
  file.Rollback();
  EXPECT_EQ(machine.Read("C/to/a.dll"), "old");
  EXPECT_FALSE(machine.Has("C/to/a.tmp"));
}

TEST_F(InstallFile, ARollbackNeitherLosesNorInventsOwners) {
  const struct {
    // In the first row {B} leaves the middle and comes back at the end: the order may change, the
    // set of owners may not.
    const char *before, *without, *after;
  } cases[] = {{"{A}, {B}, {C}", "{A}, {C}", "{A}, {C}, {B}"},
               {"{A}, {B}", "{A}", "{A}, {B}"},
               {"{B}", "none", "{B}"},
               {"{A}", "{A}", "{A}"}};
  for (const auto& [before, without, after] : cases) {
    MachineRegistry().SetText(kSharedFilesKey, "a.dll", before);
    try {
      file.RemoveShared();
    } catch (const CInstallException& error) {
      EXPECT_EQ(error.code, InstallCode::Shared);
    }
    EXPECT_EQ(Owners(), without);
    file.AddShared();
    file.Rollback();
    EXPECT_EQ(Owners(), after);
  }
  // A number names no owners, so the file counts as used by others.
  MachineRegistry().SetNumber(kSharedFilesKey, "a.dll", 1);
  EXPECT_TRUE(file.IsSharedByOthers());
}

}  // namespace
}  // namespace dorwin
