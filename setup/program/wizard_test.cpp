// The wizard through the text front, and in Tk.

#include <regex>
#include <sstream>

#include "test_await.h"
#include "test_display.h"
#include "test_package.h"
#include "test_wish.h"
#include "texts.h"

namespace dorwin {
namespace {

const std::string kNext = "press 1005\n", kBack = "press 1002\n", kFinish = "press 1003\n";
const std::string kOk = "answer 1\n", kYes = "answer 6\n", kNo = "answer 7\n";

// Repeats `poll` until it returns true or the child has ended. A child that hangs is killed.
void AwaitEndOr(pid_t child, auto poll) {
  const auto hasEnded = [child] {
    siginfo_t ended = {};
    waitid(P_PID, child, &ended, WEXITED | WNOHANG | WNOWAIT);
    return ended.si_pid != 0;
  };
  if (!platform::Await([&] { return poll() || hasEnded(); })) kill(child, SIGKILL);
}

class Wizard : public PackageTest {
 protected:
  int Drive(const std::string& input, const std::string& settings = "") {
    return Install("Gui=1\nErrorMessages=1\n" + settings, kIdA, input.c_str());
  }

  // The windows that were shown, without repeats: "1110 1021 message".
  std::string Windows() const {
    std::istringstream lines(output);
    std::string windows, last;
    for (std::string line; std::getline(lines, line);) {
      if (line != "message" && !line.starts_with("dialog ")) continue;
      if (line != last) windows += (last.empty() ? "" : " ") + line.substr(line.find(' ') + 1);
      last = line;
    }
    return windows;
  }
};

TEST_F(Wizard, GoesThroughEveryPageAndPlansAfreshAfterBack) {
  Add("RaVeDiv.exe", Versioned(10));
  Add("ZoVaV32.exe", Versioned(10));
  Add("NqWin32.dll", Module("NqWin32.dll", 10).Write());
  Add("NQWIN32.LDE", Module("NqWin32.lDe", 10).Write());
  const std::string withLess =
      kNext + kNext + "text 1022 Z:\\tmp\n" + kNext + kOk + "text 1022 C:\\what?\n" + kNext + kOk +
      "text 1022  C:\\My Tools \n" + kNext + kYes + "check 1026 0\n" + kNext;
  const std::string withMore =
      "check 1117 1\n" + kNext + kNext + "check 1026 1\ncheck 1029 1\n" + kNext;
  ASSERT_EQ(Drive(withLess + kBack + kBack + kBack + withMore + kNext + kNext + kFinish + kOk), 0)
      << output;
  EXPECT_EQ(
      Windows(),
      "1110 1115 1021 message 1021 message 1021 message 1023 1111 1023 1021 1115 1021 1023 1111 "
      "1112 message");
  EXPECT_THAT(output, HasSubstr("control 1026 enabled checked\n| ZaVAV/VaRur Network Monitor"));
  EXPECT_THAT(output, HasSubstr("| Installing files ... done.\n"));
  EXPECT_TRUE(machine.Has("C/My Tools/Bin/RaVeDiv.exe") && machine.Has(kSystem / "NQWIN32.LDE"));
  EXPECT_TRUE(HasKey(kServices + "\\ZOVAV32"));
  const std::string log = machine.Read("C/My Tools/Setup/SETUP.LOG");
  EXPECT_EQ(log.find("Sourcepath:"), log.rfind("Sourcepath:")) << log;
  EXPECT_EQ(Names("C/WINDOWS/TEMP"), "");

  EXPECT_EQ(Run({"/R:" + kIdA}, (kNext + kNext).c_str()), 0) << output;
  EXPECT_THAT(output, HasSubstr("| Uninstalling folders ... done.\n"));
  EXPECT_FALSE(machine.Has("C/My Tools"));
}

TEST_F(Wizard, CancellingOrTheEndOfInputAbortsAndCleansUp) {
  const std::string toSummary = kNext + kNext + kYes;
  EXPECT_EQ(Drive(toSummary + "close\npress 1\npress 1010\npress 2\n"), -7);
  EXPECT_EQ(Windows(), "1110 1021 message 1111 134 1111 134");
  EXPECT_EQ(Drive(kNext), -7);
  EXPECT_EQ(Windows(), "1110 1021");
  EXPECT_EQ(Names("C/WINDOWS/TEMP"), "");
  EXPECT_FALSE(machine.Has(kRuntime));
}

TEST_F(Wizard, CancellingWhenAllIsDoneOnlyEndsIt) {
  EXPECT_EQ(Drive(kNext + kNext + kYes + kNext + "press 1010\n"), 0);
  EXPECT_EQ(Windows(), "1110 1021 message 1111");
  EXPECT_EQ(Drive(kNext + kNext + kNext + "press 1010\n"), 0);
  EXPECT_EQ(Windows(), "1110 1111 1112");
  EXPECT_TRUE(machine.Has(kRuntime));
}

TEST_F(Wizard, RestartsWithoutMindingTheChangesOfOthers) {
  ASSERT_EQ(Install(), 0);
  Add("NqWin32.dll", Versioned(11));
  machine.Write("C/Other/busy.dll", "old");
  machine.Write("C/Other/new.dll", "new");
  const std::string waiting = "[rename]\r\nC:\\Other\\busy.dll=C:\\Other\\new.dll\r\n";
  machine.Write("C/WINDOWS/WININIT.INI", waiting);
  const auto user = Use(kRuntime), other = Use("C/Other/busy.dll");
  const std::string ignore = "check 5 1\npress 1\n", restart = "check 1031 1\npress 1\n";
  EXPECT_EQ(Drive(kNext + kNext + ignore + kNext + kFinish + restart + kOk), 0);
  EXPECT_THAT(output, Not(HasSubstr("Unable to shutdown")));
  EXPECT_EQ(machine.Read("C/WINDOWS/WININIT.INI"), waiting);
}

TEST_F(Wizard, AnAbandonedDestinationLeavesNoTrace) {
  const std::string wrong = kNext + "text 1022 C:\\Wrong\\Deep\n" + kNext + kYes;
  machine.Write("C/Program Files/DUVOKEY/mine", "");
  SetText(kProductKey + "\\General\\CurrentVersion", "Install Folder", "C:\\Gone");
  EXPECT_EQ(Drive(wrong + "press 1010\npress 2\n"), -7);
  EXPECT_EQ(Names("C"), "Documents and Settings Program Files WINDOWS ");
  EXPECT_EQ(
      Drive(wrong + kBack + "text 1022 C:\\Right\n" + kNext + kYes + kNext + kNext + kFinish + kOk),
      0);
  EXPECT_EQ(Windows(), "1110 1021 message 1111 1021 message 1111 1112 message");
  EXPECT_EQ(Names("C"), "Documents and Settings Program Files Right WINDOWS ");
}

TEST_F(Wizard, StopsAtAFailedCheckOrPreparation) {
  machine.Write("C/file", "");
  EXPECT_EQ(Drive(kNext + "text 1022 C:\\file\\x\n" + kNext + kYes + kOk), -9);
  EXPECT_FALSE(HasKey(kProductKey + "\\General"));

  fs::permissions(machine.Root(), fs::perms{0500});
  EXPECT_EQ(Run({}, (kNext + kOk).c_str()), 255);
  fs::permissions(machine.Root(), fs::perms{0700});
  EXPECT_EQ(Windows(), "1110 message");
  EXPECT_THAT(output, HasSubstr("administrator rights"));
}

TEST_F(Wizard, AsksForDisksLockedFilesSettingsAndTheRestart) {
  machine.Write(package / "DUVOKEY.INI", "[Driver]\nA=1\nB=1\nC=1\n");
  ASSERT_EQ(Install(), 0);
  machine.Write(package / "DUVOKEY.INI", "[Driver]\nA=2\nB=2\nC=2\n");
  Add("NqWin32.dll", Versioned(11));
  machine.Write(package / "two/NQU.EXE", Versioned(10));
  listed["NQU.EXE"] = "2,NQU.EXE";
  const auto user = Use(kRuntime);
  const std::string disk =
      "text 1034 Z:\\\npress 1024\npress 2\n"
      "text 1034 Z:\\mistyped\npress 1\ntext 1034 Z:" +
      (package / "two").string() + " \npress 1\n";
  const std::string retryThenIgnore = "press 1\ncheck 5 1\npress 1\n";
  EXPECT_EQ(Drive(kNext + kNext + disk + retryThenIgnore + "press 7\npress 1016\n" + kNext +
                  kFinish + "check 1032 1\npress 1\n" + kOk),
            -14);
  EXPECT_EQ(Windows(), "1110 1111 132 0 132 1116 1114 1111 1112 133 message");
  EXPECT_THAT(output, HasSubstr("dialog 0\ncontrol -1 enabled\n| Z:\\\n"));
  EXPECT_TRUE(machine.Has(kInstalled / "Bin/NQU.EXE"));
  const std::string driver = kProductKey + "\\Driver\\CurrentVersion";
  EXPECT_EQ(Text(driver, "A") + Text(driver, "B") + Text(driver, "C"), "122");
}

TEST_F(Wizard, AnAbortedRunEndsWithItsInstallCodeAndCanBeRepeated) {
  ASSERT_EQ(Install(), 0);
  Add("RaVeDiv.exe", "");
  fs::remove(package / "RaVeDiv.exe");
  const std::string failing = kNext + kNext + kNext + "answer 3\n" + kOk;
  EXPECT_EQ(Drive(failing + "press 1010\n"), 208);
  EXPECT_THAT(output, HasSubstr("control 1005 disabled"));
  EXPECT_EQ(Install("Gui=1", kIdA, (kNext + kNext + kNext).c_str()), 208);
  EXPECT_THAT(output, HasSubstr("RaVeDiv.exe not found.\n| Setup aborted by user.\n"));
  EXPECT_EQ(Drive(failing + kBack + "check 1026 0\n" + kNext + kNext + kNext + kFinish + kOk), 0);
  fs::create_symlink("/proc/self/mem", package / "DUVOKEY.INI");  // unreadable, even for root
  EXPECT_EQ(Install("Gui=1", kIdA, (kNext + kNext + kNext).c_str()), 1140);
  EXPECT_THAT(output, HasSubstr("failed.\n| no access to"));
}

TEST_F(Wizard, AnUpdateLeavesOutTheToolThatTheCustomerDidNotWant) {
  Add("ZoVaV32.exe", Versioned(10));
  ASSERT_EQ(Drive(kNext + kNext + kYes + "check 1025 0\n" + kNext + kNext + kNext + kFinish + kOk),
            0)
      << output;
  Add("RaVeDiv.exe", Versioned(10));
  ASSERT_EQ(Drive(kNext + kNext + kNext + kNext + kFinish + kOk), 0) << output;
  EXPECT_FALSE(machine.Has(kInstalled / "Server/ZoVaV32.exe"));
  EXPECT_TRUE(machine.Has(kInstalled / "Bin/RaVeDiv.exe"));

  // The server stays declined even after a package that lacks it. A package that offers no choice
  // installs all tools.
  const std::string server = std::exchange(listed["ZoVaV32.exe"], "");
  ASSERT_EQ(Drive(kNext + kNext + kNext + kNext + kFinish + kOk), 0) << output;
  listed["ZoVaV32.exe"] = server;
  ASSERT_EQ(Drive(kNext + kNext + kNext + kNext + kFinish + kOk), 0) << output;
  EXPECT_FALSE(machine.Has(kInstalled / "Server/ZoVaV32.exe"));
  ASSERT_EQ(Drive(kNext + kNext + kNext + kFinish + kOk, "[Tools]\nNoToolSelect=1"), 0) << output;
  EXPECT_TRUE(machine.Has(kInstalled / "Server/ZoVaV32.exe"));
}

TEST_F(Wizard, NamesTheFilesThatItHasSetAside) {
  machine.Write(kRuntime, Versioned(9, "another's"));
  machine.Write(kSystem / "Duvoke32.cpl", Versioned(9, "another's"));
  Add("Duvoke32.cpl", Versioned(10, "can't be registered"));
  const std::string ignore = "answer 5\n";
  ASSERT_EQ(Drive(kNext + kNext + kYes + kNext + ignore + ignore + kNext + kFinish + kOk), 211);
  const std::string path = "C:\\WINDOWS\\SYSTEM32\\NqWin32.dll";
  EXPECT_THAT(output, HasSubstr("| " + path + " is kept as " + path + ".before-setup\n"));
  EXPECT_THAT(output, Not(HasSubstr("Duvoke32.cpl is kept")));  // it has its name back
}

TEST_F(Wizard, EndsWhenNobodyReadsItsWindowsAnyMore) {
  Configure("Gui=1");
  const fs::path ended = machine.Folder() / "ended";
  std::system(("(yes | DUVO_UI=text timeout 20 '" + program.string() + "' 2>&1; echo $? >'" +
               ended.string() + "') | head -1 >/dev/null")
                  .c_str());
  EXPECT_EQ(machine.Read(ended), "255\n");

  // A run without window goes on.
  listed["Wrong.dll"] = "1,x";
  Configure("ErrorMessages=1");
  EXPECT_EQ(
      std::system(("echo answer 1 | DUVO_UI=text '" + program.string() + "' >/dev/full").c_str()),
      0);
}

TEST_F(Wizard, AsksWhenSpaceIsShort) {
  const auto offer = [&](const std::string& kilobytes) {
    environment = {"LD_PRELOAD=" FULL_DISK_PROBE, "ASAN_OPTIONS=verify_asan_link_order=0",
                   "PROBE_FREE_KB=" + kilobytes};
  };
  const std::string abort = "answer 3\n", retry = "answer 4\n", ignore = "answer 5\n";
  const std::string toCheck = kNext + kNext + kYes;
  machine.Write(kInstalled / "Setup/SETUP.LOG", "today\r\nOS: NT\r\nsuccessfully finished");
  machine.Write(kInstalled / "Setup/SETUP.LOG.part/file", "");  // as if no new file could be made
  offer("4999");
  EXPECT_EQ(Install(), -12);
  EXPECT_THAT(Log(), HasSubstr("Setup has finished with errors (-12)\r\n"));
  machine.Write(kInstalled / "Setup/SETUP.LOG", "the user's");
  EXPECT_EQ(Install(), -12);
  EXPECT_EQ(Log(), "the user's");
  fs::remove_all(machine.Root() / kInstalled);
  EXPECT_EQ(Drive(toCheck + retry + abort + kOk), -7);
  EXPECT_THAT(output, HasSubstr("for temporary files\n| on C:\\WINDOWS\\TEMP\\~drv"));
  EXPECT_EQ(Names("C/WINDOWS/TEMP"), "");
  EXPECT_FALSE(machine.Has(kRuntime));

  offer("5000 999 1000 4999");
  EXPECT_EQ(Drive(toCheck + retry + ignore + kNext + kNext + kFinish + kOk), 0);
  EXPECT_THAT(output, HasSubstr("system files\n| on C:\\WINDOWS\\SYSTEM32\n| At least 1000 KB"));
  EXPECT_THAT(output, HasSubstr("on C:\\Program Files\\DUVOKEY\n| At least 5000 KB"));
  EXPECT_THAT(output, Not(HasSubstr("temporary files")));
}

TEST_F(Wizard, OpensTheReadmeOrSaysThatItCannot) {
  machine.Write(package / "ViRudUs.chm", "help");
  ASSERT_EQ(Install(), 0);
  const fs::path viewer = machine.Folder() / "xdg-open", shown = machine.Folder() / "shown";
  environment = {"PATH=" + machine.Folder().string()};
  const auto complains = [&](const std::string& onLastPage) {
    EXPECT_EQ(Drive(kNext + kNext + kNext + onLastPage + kFinish + kOk + kOk, "Readme=1"), 0);
    return output.find("Unable to open online help file.") != std::string::npos;
  };
  EXPECT_TRUE(complains(""));
  EXPECT_FALSE(complains("check 1001 0\n"));

  machine.Write(viewer, "#!/bin/sh\necho chatter\n/bin/cat \"$1\" >" + shown.string());
  fs::permissions(viewer, fs::perms::owner_all);
  EXPECT_FALSE(complains(""));
  EXPECT_EQ(machine.Read(shown), "help");
  EXPECT_THAT(output, Not(HasSubstr("chatter")));

  machine.Write(viewer, "#!/bin/sh\nexit 3");
  fs::permissions(viewer, fs::perms::owner_all);
  EXPECT_TRUE(complains(""));
}

TEST_F(Wizard, BrowsesForTheFolder) {
  machine.Write("C/Apps/Keys/file", "");
  const std::string browse = "press 1024\n", first = "press 101\n", parent = "press 100\n";
  EXPECT_EQ(
      Drive(kNext + "text 1022 C:\\WINDOWS\\missing\n" + browse + parent + parent + first + first +
            "press 1\n" + browse + parent + "press 2\n" + kNext + kNext + kNext + kFinish + kOk),
      0);
  EXPECT_EQ(Windows(), "1110 1021 0 1021 0 1021 1111 1112 message");
  EXPECT_THAT(output, HasSubstr("dialog 0\ncontrol -1 enabled\n| C:\\\n"));
  EXPECT_THAT(output, Not(testing::ContainsRegex("control 10. enabled\n. C:")));  // it is open
  EXPECT_TRUE(machine.Has("C/Apps/Keys/Setup/SETUP.LOG"));
}

TEST_F(Wizard, KeepsTheFilesOfAFolderThatFollowsOneDeletedByHand) {
  machine.Write(package / "ViRudUs.chm", "help");
  ASSERT_EQ(Install(), 0);
  fs::remove_all(machine.Root() / kInstalled);
  const std::string mine[] = {"C/Mine/Setup/DORWIN32.EXE", "C/Mine/Help/VIRUDUS.CHM"};
  for (const std::string& file : mine) machine.Write(file, "mine");
  EXPECT_EQ(Drive(kNext + "text 1022 C:\\Mine\n" + kNext + kNext + kNext + kFinish + kOk), 0);
  EXPECT_EQ(machine.Read(mine[1]), "help");
  EXPECT_EQ(Remove(), 0);
  for (const std::string& file : mine) EXPECT_EQ(machine.Read(file), "mine") << file;
}

TEST_F(Wizard, SpeaksTheLanguageOfItsModuleAndLogsInEnglish) {
  fs::copy(MODULE_FOLDER, package);
  environment = {"LANG=de_DE.UTF-8"};
  EXPECT_EQ(Drive(kNext + kNext + kYes + kNext + kNext + kFinish + kOk), 0);
  EXPECT_THAT(output, HasSubstr("control 1002 enabled\n| < &Zurück\n"));
  EXPECT_THAT(output, HasSubstr("|  Zielordner \n"));
  EXPECT_THAT(output, HasSubstr("| Dateien installieren ... fertig.\n"));
  EXPECT_THAT(Log(), HasSubstr("successfully finished"));
  Run({"/lus"}, "");
  EXPECT_THAT(output, HasSubstr("&Next >"));
  program = machine.Root() / kInstalled / "Setup/DORWIN32.EXE";
  Run({"/R:" + kIdA}, "");
  EXPECT_THAT(output, HasSubstr("Deinstallation"));
  program = package / "MySetup.exe";
  fs::rename(package / "DORWIN32.EXE", program);

  const std::pair<std::string, const char*> cancelButtons[] = {
      {"da", "Annuller"}, {"el", "Άκυρο"},   {"es", "Cancelar"},   {"fr", "Annuler"},
      {"hu", "Mégse"},    {"it", "Annulla"}, {"ja", "キャンセル"}, {"nl", "Annuleren"},
      {"pt", "Cancelar"}, {"sv", "Avbryt"}};
  for (const auto& [locale, text] : cancelButtons) {
    environment = {"LANG=" + locale};
    Run({}, "");
    EXPECT_THAT(output, HasSubstr("control 1010 enabled\n| " + std::string(text) + '\n'));
  }
}

TEST_F(Wizard, EveryTranslationHasThePlaceholdersOfTheEnglishText) {
  const std::regex form("%(ld|.)");
  const auto placeholders = [&](const std::string& text) {
    std::vector<std::string> found(std::sregex_token_iterator(text.begin(), text.end(), form), {});
    // "%1" is filled by its number, "%s" and "%ld" in their order.
    if (text.find("%1") != text.npos) std::ranges::sort(found);
    return found;
  };
  for (const auto& module : fs::directory_iterator(MODULE_FOLDER)) {
    SetLanguageModule(machine.Read(module.path()));
    for (int number = 0; number <= UINT16_MAX; ++number) {
      const std::string english = GetProgramText(number);
      if (english.empty()) continue;
      EXPECT_EQ(placeholders(GetText(number)), placeholders(english)) << GetText(number);
    }
  }
  SetLanguageModule("");
}

TEST_F(Wizard, InstallsInTkWithReturnAlone) {
  const platform::TestDisplay display;
  if (!display || !display.Type("")) GTEST_SKIP() << "needs Xvfb and xdotool";
  // Tcl's own syntax in a text must stay text. Tk doesn't free all it has at exit.
  machine.Write("C/[exit 3] $x/file", "");
  SetText(kProductKey + "\\General\\CurrentVersion", "Install Folder", "C:\\[exit 3] $x");
  // Fontconfig complains on stderr when it has no cache folder to write to.
  environment = {"DISPLAY=" + display.Name(), "ASAN_OPTIONS=detect_leaks=0",
                 "XDG_CACHE_HOME=" + (machine.Folder() / "cache").string()};
  Configure("Gui=1\nErrorMessages=1\nSourcePath=Z:" + package.string() + "\\[exit 3]\\..");
  const pid_t child = Start({});
  AwaitEndOr(child, [&] { return !display.Type("Return"); });
  EXPECT_EQ(Finish(child), 0);
  EXPECT_EQ(output, "");
  EXPECT_EQ(machine.Read(kRuntime), Versioned(10));
}

class WizardInTk : public Wizard {
 protected:
  void SetUp() override {
    if (!display) GTEST_SKIP() << "needs Xvfb";
    environment = {"DISPLAY=" + display.Name(), "ASAN_OPTIONS=detect_leaks=0"};
  }

  // Returns once the window is there, with `named TEXT`, which finds a control of the top window.
  pid_t Open(std::vector<std::string> words = {}) {
    const pid_t child = Start(std::move(words));
    AwaitEndOr(child, [&] { return wish.IsApplicationThere(); });
    wish.Send(
        "proc named {text} {lsearch -inline [lmap w [winfo children [topWindow].page] {expr "
        "{[catch {$w cget -text} found] || $found ne $text ? {} : $w}}] .*}");
    return child;
  }

  void End(pid_t child) {
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    wish.AwaitEnd();
  }

  const platform::TestDisplay display;
  platform::TestWish wish{display, "dorwin32"};
};

TEST_F(WizardInTk, ALetterOfTwoButtonsLeadsToEachInTurn) {
  Configure("Gui=1");
  const pid_t child = Open();
  wish.Send("pressMarked 0 n");
  AwaitEndOr(child, [&] { return wish.Send("named Browse...") != ""; });
  std::string reached;
  for (int i = 0; i < 3; ++i)
    reached += wish.Send("pressMarked 0 b; update; [focus] cget -text") + ' ';
  EXPECT_EQ(reached, "Browse... < Back Browse... ");
  End(child);
}

TEST_F(WizardInTk, TheFolderBrowserShowsTheMachinesFoldersByTheirPaths) {
  const char* const deepest = "C/Apps/a/1/2/3/4/5/6/7/8/9/10/11/12/13/14/15/16/17/18/19/20";
  for (const char* folder : {"C/Apps/[exit 3] {$x/b \"c", "C/Apps/a/日本", "C/.hidden", deepest})
    fs::create_directories(machine.Root() / folder);
  SetText(kProductKey + "\\General\\CurrentVersion", "Install Folder", "c:\\apps\\A\\missing");
  Configure("Gui=1");
  const pid_t child = Open();
  wish.Send("pressDefault 0");
  AwaitEndOr(child, [&] { return wish.Send("named Browse...") != ""; });
  wish.Send("[named Browse...] invoke");
  AwaitEndOr(child, [&] { return wish.Send("focus") == ".window1.page.tree"; });
  EXPECT_EQ(wish.Send("[focus] focus"), "C:\\Apps\\a");

  std::set<std::string> folders, shown;
  for (const auto& entry : fs::recursive_directory_iterator(machine.Root() / "C"))
    if (entry.is_directory())
      folders.insert("C:\\" + entry.path().lexically_relative(machine.Root() / "C").string());
  wish.Send(
      "proc below {tree folder} {listFolder $tree $folder; concat {*}[lmap child [$tree children "
      "$folder] {list $child {*}[below $tree $child]}]}");
  std::istringstream paths(wish.Send("join [below [focus] C:\\\\] \\n"));
  for (std::string path; std::getline(paths, path);) {
    std::ranges::replace(path.begin() + 3, path.end(), '\\', '/');
    shown.insert(path);
  }
  EXPECT_EQ(shown, folders);

  // The row of a deep folder is scrolled into view.
  wish.Send(
      "set tree [focus]; set deepest [lsearch -inline [below $tree C:\\\\] *20]; $tree focus "
      "$deepest; $tree selection set [list $deepest]; update");
  EXPECT_EQ(wish.Send("set width [$tree column #0 -width]; lassign [$tree xview] from to; lassign "
                      "[nameReach $tree $deepest] left right; expr {$from > 0 && $left >= $from * "
                      "$width && $right <= $to * $width + 1}"),
            "1");

  wish.Send("[focus] focus [lsearch -inline [below [focus] C:\\\\] *c]; pressDefault 1");
  AwaitEndOr(child, [&] { return wish.Send("winfo exists .window1") == "0"; });
  EXPECT_EQ(
      wish.Send("[lsearch -inline [lmap w [winfo children .window0.page] {expr {[winfo class $w] "
                "eq {TEntry} ? $w : {}}}] .*] get"),
      "C:\\Apps\\[exit 3] {$x\\b \"c");
  End(child);
}

TEST_F(WizardInTk, GrowsWithTheFontsOfTheDesktop) {
  Configure("Gui=1");
  for (const char* resolution : {"96", "120", "168"}) {
    const fs::path resources = machine.Folder() / "resources";
    machine.Write(resources, std::string("Xft.dpi: ") + resolution);
    environment.push_back("XENVIRONMENT=" + resources.string());
    const pid_t child = Open();
    const std::string growth = std::string(" * 96.0 - ") + resolution;
    EXPECT_EQ(
        wish.Send("expr {abs([font metrics TkDefaultFont -linespace] / 12.0" + growth + ") < 10}"),
        "1");
    // No text reaches into the next one.
    EXPECT_EQ(
        wish.Send("update; set end 0; lmap w [lsort -command {apply {{a b} {expr {[winfo y $a] - "
                  "[winfo y $b]}}}} [winfo children .window0.page]] {if {[winfo class $w] ne "
                  "{TLabel} || [$w cget -image] ne {}} continue; set top [winfo y $w]; set over "
                  "[expr {max(0, $end - $top - $::accent)}]; set end [expr {$top + [winfo "
                  "reqheight $w]}]; set over}"),
        "0 0 0 0");
    End(child);
  }
}

TEST_F(WizardInTk, AQuestionBehindTheWizardComesForwardAtAClick) {
  if (!display.Type("")) GTEST_SKIP() << "needs xdotool";
  Configure("Gui=1");
  const pid_t child = Open();
  const auto isAbove = [&] {
    return wish.Send("update; wm stackorder .window1 isabove .window0") == "1";
  };
  wish.Send("[named Cancel] invoke");
  AwaitEndOr(child, isAbove);
  wish.Send("raise .window0");
  AwaitEndOr(child, [&] { return !isAbove(); });
  const std::string place = wish.Send("concat [winfo rootx .window0] [winfo rooty .window0]");
  display.Xdotool("mousemove " + place + " click 1");
  AwaitEndOr(child, isAbove);
  EXPECT_TRUE(isAbove());
  End(child);
}

TEST_F(WizardInTk, TheKeyboardAloneAnswersTheDialogs) {
  if (!display.Type("")) GTEST_SKIP() << "needs xdotool";
  ASSERT_EQ(Install(), 0);
  Add("NqWin32.dll", Versioned(11));
  machine.Write(package / "two/NQU.EXE", Versioned(10));
  listed["NQU.EXE"] = "2,NQU.EXE";
  const auto user = Use(kRuntime);
  Configure("Gui=1\nErrorMessages=1");
  const pid_t child = Open();
  const auto awaitWindow = [&](const std::string& title) {
    AwaitEndOr(child, [&] { return wish.Send("update; wm title [topWindow]") == title; });
  };
  for (int page = 0; page < 2; ++page) wish.Send("pressDefault 0");
  awaitWindow("Setup Needs The Next Disk");
  // Typed text replaces the path that is there.
  display.Xdotool("type Z:" + (package / "two").string());
  display.Type("Return");
  awaitWindow("File is locked");
  display.Type("Tab Down Return");  // from the first choice to the second
  AwaitEndOr(child, [&] { return wish.Send("[named {Next >}] instate !disabled") == "1"; });
  wish.Send("pressDefault 0");
  AwaitEndOr(child, [&] { return wish.Send("named Finish") != ""; });
  wish.Send("pressDefault 0");
  awaitWindow("Restart Windows");
  display.Type("Tab Down Return");
  AwaitEndOr(child, [&] { return !display.Type("Return"); });
  EXPECT_EQ(Finish(child), 255) << output;
  EXPECT_EQ(Text(kProductKey + "\\Setup", "SetupStatus"), "-14");
  EXPECT_TRUE(machine.Has(kInstalled / "Bin/NQU.EXE"));
}

TEST_F(WizardInTk, ClosingTheWindowStopsTheEngineOnlyWhereASecondRunCanGoOn) {
  ASSERT_EQ(Install(), 0);
  // Presses Next, and closes the window as soon as it shows the step. Returns the exit code.
  const auto closeAt = [&](std::vector<std::string> words, int presses, const std::string& step) {
    const pid_t child = Open(std::move(words));
    wish.Send("trace add execution setText leave {apply {{call args} {if {[string match {*" + step +
              "*} $call]} {eval [wm protocol .window0 WM_DELETE_WINDOW]}}}}");
    while (presses-- > 0) wish.Send("pressDefault 0");
    AwaitEndOr(child, [] { return false; });
    return Finish(child);
  };

  Add("NqWin32.dll", Versioned(11));
  Configure("Gui=1");
  EXPECT_EQ(closeAt({}, 2, "Installing files"), 255);
  EXPECT_EQ(Text(kProductKey + "\\Setup", "SetupStatus"), "-7");
  EXPECT_THAT(Log(), HasSubstr("Setup aborted by user"));
  EXPECT_EQ(machine.Read(kRuntime), Versioned(10));
  EXPECT_EQ(Names("C/WINDOWS/TEMP"), "");

  // Closing also ends the wait for a library that hangs.
  Add("Duvoke32.cpl", Versioned(10, machine.Read(REGISTER_PROBE)));
  Configure("Gui=1");
  environment.push_back("PROBE_FAULT=hang");
  const pid_t child = Open();
  for (int press = 0; press < 2; ++press) wish.Send("pressDefault 0");
  AwaitEndOr(child, [&] { return machine.Has("hanging"); });
  wish.Post("eval [wm protocol .window0 WM_DELETE_WINDOW]");
  EXPECT_EQ(Finish(child), 255);
  EXPECT_THAT(Log(), HasSubstr("Duvoke32.cpl cannot be installed properly (DllRegisterServer"));
  EXPECT_FALSE(machine.Has(kSystem / "Duvoke32.cpl"));
  environment.pop_back();

  EXPECT_EQ(closeAt({"/nomsg", "/R:" + kIdA}, 1, "Uninstalling folders"), 0);
  EXPECT_FALSE(machine.Has(kInstalled));
}

}  // namespace
}  // namespace dorwin
