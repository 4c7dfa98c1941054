// For tests: `kvxhost --edit` on a small shot of three frames, in a display and a machine of its
// own, worked with real pointer and key events and inspected through Tk's `send`.
#pragma once

#include <gmock/gmock.h>
#include <spawn.h>
#include <sys/wait.h>

#include <csignal>
#include <filesystem>
#include <optional>
#include <string>

#include "png_file.h"
#include "studio_shot.h"
#include "test_await.h"
#include "test_machine.h"
#include "test_wish.h"

// Every test also checks that the script logged no error.
class EditSession : public testing::Test {
 protected:
  static constexpr int kWidth = 320, kHeight = 180;
  static constexpr const char* kClick = "mousedown 1 mouseup 1 ";  // "click" would sleep

  // Stands in the log, followed by the reason, when the window's script has an error.
  static constexpr const char* kScriptFault = "script parsing returned error";

  // The folder holds f0.png to f2.png, which differ, and background.png.
  explicit EditSession(const std::string& screen = "1280x1024") : display_(screen) {
    StudioShot studio = DrawStudioShot(kWidth, kHeight);
    WritePng(Path("background.png"), studio.background);
    for (const char* name : {"f0.png", "f1.png", "f2.png"}) {
      WritePng(Path(name), studio.frame);
      studio.frame.pixels[studio.frame.pixels.size() / 2 + kWidth * 3 / 2] += 40;
    }
  }

  void TearDown() override {
    if (host_ != 0 && kill(host_, SIGKILL) == 0) waitpid(host_, nullptr, 0);
    const std::string log = Read("log");
    for (const char* fault : {"bgerror", "bad message", kScriptFault}) {
      if (const size_t at = log.find(fault); at != log.npos) ADD_FAILURE() << log.substr(at, 400);
    }
  }

  std::string Path(const std::string& name) const { return machine_.Folder() / name; }
  std::string Read(const std::string& name) const { return machine_.Read(Path(name)); }

  // Starts kvxhost in the folder; what it prints goes to the file "said".
  void Start(const std::string& arguments) {
    // Tk never frees some of what Fontconfig gives it.
    machine_.Write(Path("leaks"), "leak:libfontconfig\n");
    const std::string command =
        "cd '" + Path("") + "' && DISPLAY=" + display_.Name() +
        " LSAN_OPTIONS=suppressions=$PWD/leaks KVX_LOG_FILE=log exec " PROGRAM " " + arguments +
        " >said 2>&1";
    const char* const words[] = {"sh", "-c", command.c_str(), nullptr};
    ASSERT_EQ(
        posix_spawnp(&host_, "sh", nullptr, nullptr, const_cast<char* const*>(words), environ), 0);
  }

  // Opens the window on the three frames, and waits until it stands. Results go to "keyed".
  void Open(const std::string& options = "") {
    Start("--edit --set Logging=1 -o keyed " + options + " f0.png f1.png f2.png");
    const auto hasFailed = [&] { return Read("log").find(kScriptFault) != std::string::npos; };
    if (!platform::Await([&] {
          return hasFailed() ||
                 (wish_.IsApplicationThere() && Ask("focus") == ".cdisplay" && IsAtRest());
        }) ||
        hasFailed())
      throw std::runtime_error("no window: " + Read("said"));
  }

  // The same where the user has chosen a resolution for all texts.
  void OpenAt(int dotsPerInch, const std::string& options = "") {
    machine_.Write(Path("resources"), "Xft.dpi: " + std::to_string(dotsPerInch));
    setenv("XENVIRONMENT", Path("resources").c_str(), 1);
    Open(options);
    unsetenv("XENVIRONMENT");
  }

  // Waits for the end of kvxhost; -1 if it crashes or stays.
  int ExitStatus() {
    int status = 0;
    if (!platform::Await([&] { return waitpid(host_, &status, WNOHANG) == host_; })) return -1;
    host_ = 0;
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  }

  // Interrupts kvxhost by a signal that is never ignored, as SIGINT is in the background of a
  // script.
  void Interrupt() { kill(host_, SIGTERM); }

  std::string Ask(const std::string& script) { return wish_.Send(script); }
  void Post(const std::string& script) { wish_.Post(script); }

  // Runs a script, and waits for what it started.
  void Do(const std::string& script) {
    EXPECT_THAT(Ask(script), testing::Not(testing::StartsWith("error:")));
    Settle();
  }

  // The xdotool command that moves the pointer to the middle of a canvas item, or so far from it, in the
  // pixels of the canvas.
  std::string At(const std::string& canvas, const std::string& tag, int right = 0, int down = 0) {
    return "mousemove " +
           Ask("apply {{c tag right down} {update idletasks; lassign [$c bbox $tag] l t r b\n"
               "  set scale [expr {$c eq {.cdisplay} ? 1 : $::density}]\n"
               "  set x [expr {$scale * (($l + $r) / 2 - [$c canvasx 0] + $right)}]\n"
               "  set y [expr {$scale * (($t + $b) / 2 - [$c canvasy 0] + $down)}]\n"
               "  list [expr {int([winfo rootx $c] + $x)}] [expr {int([winfo rooty $c] + $y)}]}} " +
               canvas + " " + tag + " " + std::to_string(right) + " " + std::to_string(down)) +
           " ";
  }

  // The same for a widget.
  std::string At(const std::string& widget) {
    return "mousemove " +
           Ask("apply {w {update idletasks\n"
               "  list [expr {[winfo rootx $w] + [winfo width $w] / 2}]"
               "       [expr {[winfo rooty $w] + [winfo height $w] / 2}]}} " +
               widget) +
           " ";
  }

  // Real events, as commands of xdotool. Waits until the window has dealt with them.
  void Act(const std::string& commands) {
    ASSERT_TRUE(display_.Xdotool(commands)) << commands;
    Settle();
  }
  void Click(const std::string& canvas, const std::string& tag) { Act(At(canvas, tag) + kClick); }
  void Click(const std::string& widget) { Act(At(widget) + kClick); }
  void Press(const std::string& keys) { Act("key --delay 2 " + keys); }
  void Enter(const std::string& text) {
    Act("type --delay 1 -- '" + text + "'");
    Press("Return");
  }

  void Settle() {
    EXPECT_TRUE(platform::Await([&] { return IsAtRest(); }));
  }

  platform::TestMachine machine_;
  platform::TestDisplay display_;

 private:
  // No handler of an event is under way, unless it waits in a dialog; or the window is gone.
  bool IsAtRest() {
    const std::string answer = Ask(
        "update idletasks; if {[kvx_isLocked] eq {} && ([info frame] <= 2 || $openDialogs ne {} || "
        "[grab current] ne {}) && [after info] eq {}} {list rests}");
    return answer == "rests" || (answer.starts_with("error:") && !wish_.IsApplicationThere());
  }

  platform::TestWish wish_{display_, "corvane"};
  pid_t host_ = 0;
};
