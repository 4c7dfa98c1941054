// Two runs on one machine: one works at a time, and decides on what it finds then.

#include <sys/stat.h>

#include <fstream>

#include "test_await.h"
#include "test_package.h"

namespace dorwin {
namespace {

const std::string kNext = "press 1005\n", kFinish = "press 1003\n", kOk = "answer 1\n";
const fs::path kTool = kInstalled / "Bin/NQU.EXE";

class TwoRuns : public PackageTest {
 protected:
  TwoRuns() { Add("NQU.EXE", Versioned(10)); }

  // The machine's lock, as another run holds it.
  platform::FileDescriptor TakeMachine() const {
    platform::FileDescriptor root(open(machine.Root().c_str(), O_RDONLY | O_CLOEXEC));
    EXPECT_EQ(flock(root.Get(), LOCK_EX), 0);
    return root;
  }

  void AwaitOutput(const std::string& text) const {
    const auto isThere = [&] {
      return machine.Read(machine.Folder() / "output").find(text) != std::string::npos;
    };
    ASSERT_TRUE(platform::Await(isThere)) << text;
  }

  size_t FileCount() {
    Run({"no such configuration"});
    size_t count = 0;
    for (const auto& entry : fs::recursive_directory_iterator(machine.Root() / "C"))
      count += !entry.is_directory();
    return count;
  }
};

TEST_F(TwoRuns, AtOnceEndAsOneAfterTheOther) {
  for (int round = 0; round < 3; ++round) {
    Configure();
    pid_t other = Start({});
    EXPECT_EQ(Run(), 0);
    EXPECT_EQ(Finish(other), 0);
    EXPECT_EQ(Owners("NQU.EXE"), kIdA);

    other = Start({"/RS:" + kIdA});
    EXPECT_EQ(Install("", kIdB), 0);
    EXPECT_EQ(Finish(other), 0);
    EXPECT_EQ(Owners("NQU.EXE"), kIdB);
    EXPECT_TRUE(machine.Has(kTool) && machine.Has(kInstalled / "Setup/DORWIN32.EXE"));

    ASSERT_EQ(Install("", kIdA), 0);
    other = Start({"/RS:" + kIdA});
    EXPECT_EQ(Remove(kIdB), 0);
    EXPECT_EQ(Finish(other), 0);
    EXPECT_EQ(FileCount(), 0u);
  }
}

TEST_F(TwoRuns, ARemovalWizardKeepsWhatAnotherApplicationOwnsByNow) {
  ASSERT_EQ(Install(), 0);
  auto atWork = TakeMachine();
  // The line after the first belongs to the page that follows the wait.
  const pid_t wizard = Start({"/R:" + kIdA}, (kNext + kNext).c_str());
  AwaitOutput("| Another setup program is changing the software on this computer.");
  SetText(kProductKey + "\\Setup\\Files", "NQU.EXE", kIdA + ", " + kIdB);
  atWork = {};
  EXPECT_EQ(Finish(wizard), 0) << output;
  EXPECT_TRUE(machine.Has(kTool));
  EXPECT_FALSE(machine.Has(kRuntime));
  EXPECT_EQ(Owners("NQU.EXE"), kIdB);
}

TEST_F(TwoRuns, AWizardCanGiveUpWaitingAndHoldsUpNobodyBefore) {
  ASSERT_EQ(Install(), 0);
  const auto atWork = TakeMachine();
  EXPECT_EQ(Run({"/R:" + kIdA}, (kNext + "press 2\npress 1010\npress 2\n").c_str()), 255);
  EXPECT_THAT(output, Not(HasSubstr("Uninstalling")));
  EXPECT_TRUE(machine.Has(kTool));
}

TEST_F(TwoRuns, RemovingWhatIsGoneByNowSucceeds) {
  ASSERT_EQ(Install(), 0);
  auto atWork = TakeMachine();
  const pid_t wizard = Start({"/R:" + kIdA}, (kNext + kNext).c_str());
  AwaitOutput("dialog 1117");
  platform::Registry registry;
  for (const std::string& key : {kProductKey, kUninstallKey + kIdA}) registry.DeleteKey(key);
  ASSERT_FALSE(registry.Flush());
  atWork = {};
  EXPECT_EQ(Finish(wizard), 0);
  EXPECT_THAT(output, HasSubstr("There is nothing to remove."));
  // The application may also have been removed while the program made way for its copy.
  EXPECT_EQ(Run({"/X", "/RS:" + kIdA}), 0);
}

TEST_F(TwoRuns, TheWizardFollowsAnInstallationThatIsElsewhereByNow) {
  Configure("Gui=1\nErrorMessages=1");
  machine.Write("C/Mine/file", "");
  auto atWork = TakeMachine();
  const std::string input = kNext + "text 1022 C:\\Other\n" + kNext + "answer 6\n" + kNext + kOk +
                            kNext + kNext + kFinish + kOk;
  const pid_t wizard = Start({}, input.c_str());
  AwaitOutput("dialog 1117");
  SetText(kProductKey + "\\General\\CurrentVersion", "Install Folder", "C:\\Mine");
  SetText(kProductKey + "\\Setup\\Files", "NQU32.EXE", kIdB);
  for (const auto& entry : fs::directory_iterator(machine.Root() / "C/WINDOWS/TEMP"))
    fs::remove_all(entry);  // as systems do with what is old there
  atWork = {};
  EXPECT_EQ(Finish(wizard), 0) << output;
  EXPECT_THAT(output, HasSubstr("meanwhile been installed in\n|    C:\\Mine\n"));
  EXPECT_TRUE(machine.Has("C/Mine/Bin/NQU.EXE"));
  EXPECT_FALSE(machine.Has("C/Other"));
}

TEST_F(TwoRuns, ARemovalBesideAWizardThatShowsItsLastPageLeavesNothing) {
  Add("RaVeDiv.exe", Versioned(10));
  fs::copy(MODULE_FOLDER, package);
  Configure("Gui=1\nErrorMessages=1\n[Tools]\nShortcuts=1");
  const std::string rest = machine.Folder() / "rest", setup = std::exchange(program, "/bin/sh");
  ASSERT_EQ(mkfifo(rest.c_str(), 0600), 0);
  environment = {
      "LANG=de_DE.UTF-8"};  // an English removal knows the shortcuts only by their records
  const pid_t wizard =
      Start({"-c", "(echo '" + kNext + kNext + "answer 6\n" + kNext + kNext + kNext + "'; cat '" +
                       rest + "') | DUVO_UI=text '" + setup + "'"});
  AwaitOutput("dialog 1112");
  EXPECT_TRUE(machine.Has(kGroup / "Servermonitor.lnk"));
  program = setup;
  environment = {};
  EXPECT_EQ(Remove(), 0) << output;
  std::ofstream(rest) << kFinish << kOk;
  EXPECT_EQ(Finish(wizard), 0) << output;
  EXPECT_FALSE(HasKey(kProductKey));
  EXPECT_EQ(FileCount(), 0u);
}

}  // namespace
}  // namespace dorwin
