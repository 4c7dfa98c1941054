// The editing window from its start to its end, and what it asks of the host meanwhile.

#include <vector>

#include "registry.h"
#include "test_window.h"

// For the leak checker: Fontconfig, which Tk draws text with, keeps its tables for good.
extern "C" [[gnu::visibility("default")]] const char* __lsan_default_suppressions() {
  return "leak:libfontconfig\n";
}

namespace kvx {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::HasSubstr;

// A host with the frames 10 to 12, of which 10 is current. Their subjects' red is 230, 231, 232.
class EditingWindowTest : public WindowTest {
 protected:
  void SetUp() override {
    WindowTest::SetUp();
    // The host's callbacks are plain functions without captures and reach the test through this
    // pointer.
    self = this;
    KelSetFrameInfo(block, 10, 10, 12);
    // The offset counts from frame 10, so 2 is frame 12 with a red of 230 + 2 = 232. It is noted
    // before the check, so offsets holds failed requests, too.
    hostCallbacks.changeFrame = [](KelImg** slots, int offset) {
      self->offsets.push_back(offset);
      if (offset == self->unreadable) return -1;
      self->frame = std::make_unique<Picture<uint8_t>>(TestShot(uint8_t(230 + offset)));
      slots[kForeground] = &self->frame->image;
      return 0;
    };
  }

  // Calls KelOpenUI, whose window runs the script as soon as it waits for the user.
  int OpenUI(const std::string& script) {
    // A second Tk application in the same thread. KelOpenUI doesn't return before its window
    // closes, but Tcl's event loop serves the timers of both, so this one can watch the other and
    // send it the script.
    TkWindow user;
    user.Call({"set", "script", script});
    // A window whose own script has an error may never be ready.
    user.Define("has_failed", "",
                [this](CommandCall& call) { call.result = std::to_string(HasScriptFault()); });
    // Asks the window every 5 ms whether it is ready; the catch covers the time before it can be
    // reached. The script is sent as a timer, so that send gets its answer before the script
    // closes the window.
    const ScriptHost::Result result = user.Evaluate(R"(
      tk appname user
      wm withdraw .
      proc act {} {
        if {[has_failed]} {
          send corvane {destroy .}
        } elseif {[catch {send corvane {expr {![getVirgin] && [kvx_isLocked] eq ""}}} idle] || !$idle} {
          after 5 act
        } else {
          send corvane [list after 0 $::script]
        }
      }
      after 0 act)");
    EXPECT_EQ(result.code, 0) << result.text;
    return KelOpenUI(images, block);
  }

  // Runs a script from inside the first pass of a render.
  void DuringRender(const std::string& script) {
    // The timer is set before the key starts the render, so it fires when the render first handles
    // events.
    Do("after 0 {set wasBusy [kvx_isLocked]; " + script + "}; key 82 0");
    // The script may have closed the window, which then answers nothing.
    if (window->GetWindow().IsOpen()) {
      EXPECT_EQ(Do("set wasBusy"), "1");
    }
  }

  static inline EditingWindowTest* self;
  std::unique_ptr<Picture<uint8_t>> frame;
  std::vector<int> offsets;
  // No offset in this shot, as its first frame is the current one.
  int unreadable = -1;
};

TEST_F(EditingWindowTest, OKKeepsTheEditsAndWritesTheCurrentFrame) {
  EXPECT_EQ(OpenUI("setBackingColor 30 60 200; setHue 7; frameAdvance 12; key 119 0; key 119 0;"
                   " key 105 0; key 79 0"),
            1);
  EXPECT_EQ(controls.GetHue(), 7);
  EXPECT_EQ(controls.GetProxy(), 1) << "was coarser with the zoom";
  EXPECT_EQ(controls.GetControlsValid(), 1);
  for (const Control control :
       {Control::OK, Control::FrameOffset, Control::DetailRect, Control::SuspendRendering})
    EXPECT_EQ(controls.Get(control)[0], 0) << InfoOf(control).key;
  // OK leaves frame 12 and returns to frame 10 for the output, hence a red of 230 and not 232.
  EXPECT_THAT(offsets, ElementsAre(2, 0));
  EXPECT_THAT(output.Pixel(251, 131), ElementsAre(230, 151, 51, 255));
  EXPECT_EQ(output.Pixel(5, 5)[3], 0);
  // The host's array isn't left with a picture of the window.
  EXPECT_EQ(images[kComposite], nullptr);
}

TEST_F(EditingWindowTest, EveryOtherEndRestoresTheBlock) {
  controls.SetControlsValid(1);  // of an earlier OK
  controls.SetSliderBank(99);
  std::vector<int32_t> expected(block, block + KEL_CONTROLS);
  ControlTable(expected.data()).SetControlsValid(0);
  ControlTable(expected.data()).SetDetailRect(0);
  // The third ending runs the script of the close button while vwait waits for an answer, so the
  // window closes inside a nested event loop.
  for (const char* ending : {"kvx_Cancel", "destroy .",
                             "after 0 [wm protocol . WM_DELETE_WINDOW]; vwait dialogAnswer"}) {
    offsets.clear();
    EXPECT_EQ(OpenUI(std::string("setBackingColor 30 60 200; frameAdvance 11; process; ") + ending),
              0)
        << ending;
    EXPECT_THAT(block, ElementsAreArray(expected)) << ending;
    // The window moved to frame 11, and the host is brought back to frame 10 without an OK, too.
    EXPECT_THAT(offsets, ElementsAre(1, 0));
    EXPECT_THAT(output.Pixel(251, 131), ElementsAre(0, 0, 0, 0));
  }
}

TEST_F(EditingWindowTest, OKFailsWhenTheHostCannotReturnToItsFrame) {
  // Offset 0 is the frame that the output needs, so the return from frame 12 fails.
  unreadable = 0;
  EXPECT_EQ(OpenUI("setBackingColor 30 60 200; frameAdvance 12; key 79 0"), 0);
  EXPECT_THAT(output.Pixel(251, 131), ElementsAre(0, 0, 0, 0));
}

TEST_F(EditingWindowTest, WithoutADisplayItSaysSoAndChangesNothing) {
  // No server is expected at this number. OpenUI can't be used here, as its own window would need
  // a display.
  setenv("DISPLAY", ":4711", 1);
  controls.SetControlsValid(1);
  testing::internal::CaptureStderr();
  EXPECT_EQ(KelOpenUI(images, block), 0);
  EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("4711"));
  EXPECT_EQ(controls.GetControlsValid(), 0);
  EXPECT_THAT(offsets, ElementsAre());
}

TEST_F(EditingWindowTest, OKWorksWithoutAForeground) {
  images[kForeground] = nullptr;
  Create();
  // A drag and a move over no picture, then keys that end with O for OK.
  Do("mouse 1 0 9 9 0; motion 5 5 0; mouse 1 1 5 5 0; passive 5 5 0");
  Keys("tMSmO");
  EXPECT_TRUE(window->Run());
}

TEST_F(EditingWindowTest, ThePictureFitsIntoWhatTheLowerPanelLeaves) {
  frame = std::make_unique<Picture<uint8_t>>(TestShot(230, 300, 240));
  images[kForeground] = &frame->image;
  for (const auto& [more, zoom] : {std::pair{0, "300 "}, {1, "200 "}}) {
    // More is read when a window starts, so each case needs a new one.
    window.reset();
    controls.SetMore(more);
    Create();
    EXPECT_EQ(Do(".cStatus itemcget mpct -text"), zoom);
    EXPECT_EQ(Do("winfo ismapped .cmore"), std::to_string(more));
  }
}

TEST_F(EditingWindowTest, OKDuringARenderWaitsForItsEnd) {
  OpenKeyed();
  DuringRender("setSolidBGColor 1 2 3; setOutBuff 23; hok_proc");
  EXPECT_TRUE(window->Run());
  // The colour was set while the first render was under way, so the output comes from a later one.
  EXPECT_THAT(output.Pixel(5, 5), ElementsAre(1, 2, 3, testing::_));
}

TEST_F(EditingWindowTest, StagesMayBeSwitchedAtAnyMomentOfARender) {
  controls.SetAlgorithm(kClassicAlgorithm);  // which has the fewest buffers
  OpenKeyed();
  DuringRender("setAlgorithm 0");                                 // between passes
  DuringRender("setScreenCorrect 1; setShadow 1; setCleanup 1");  // while buffers are made
  EXPECT_EQ(Shown({251, 131}), "230 151 51");
}

TEST_F(EditingWindowTest, OKEndsPlayback) {
  OpenKeyed();
  Do("after 20 {setOK 1; process}; key 32 0");
  EXPECT_TRUE(window->Run());
  // Playback may have reached another frame, but the output is of frame 10.
  EXPECT_EQ(output.Pixel(251, 131)[0], 230);
}

TEST_F(EditingWindowTest, FramesChangeWithinTheShot) {
  OpenKeyed();
  EXPECT_EQ(Do("frameAdvance 5"), "1");
  // Frame 25 is past the end: the last frame, 12, is shown.
  EXPECT_EQ(Do("frameAdvance 25"), "0");
  EXPECT_EQ(Shown({251, 131}), "232 151 51");
  Keys("<");
  EXPECT_EQ(Shown({50, 50}), "127 127 127");
  Do("kvx_undo; kvx_redo");
  EXPECT_EQ(controls.GetFrameOffset(), 1);

  unreadable = 2;
  EXPECT_EQ(Do("frameAdvance 12"), "-1");
  EXPECT_EQ(controls.GetFrameOffset(), 1);
  unreadable = -1;

  // Key 62 is ">". During a render the offset stays at 1; the step to 2 follows afterwards.
  DuringRender("key 62 0; set offsetThen [getFrameOffset]");
  EXPECT_EQ(Do("set offsetThen"), "1");
  EXPECT_EQ(Shown({251, 131}), "232 151 51");
}

TEST_F(EditingWindowTest, PlaybackShowsEveryFrameAndStopsWithAKeyedOne) {
  OpenKeyed();
  // The third step of the playback reads the colour under the pointer and then stops. Playback
  // shows the unkeyed shot, so the backing's red of 30 is read.
  Do(
      FormatText("proc step_f {} {if {[incr ::steps] == 3} {after 0 {passive %d %d 0;"
                 " set red [.cStatus itemcget mcol_r -text]; key 32 0}}}; key 32 0",
                 pan.x + 50, pan.y + 50));
  EXPECT_EQ(Do("set red"), "0030") << "the shot's, as on display";
  // After offset 2 playback starts again at 0.
  EXPECT_THAT(offsets, ElementsAre(1, 2, 0, 1));
  EXPECT_EQ(controls.GetFrameOffset(), 1);
  EXPECT_EQ(Shown({50, 50}), "127 127 127");
}

TEST_F(EditingWindowTest, InputsAreImportedThroughTheHost) {
  hostCallbacks.loadBackground = [](KelImg** slots, const char* path) {
    if (std::string_view(path) != "a {b") return *path == 'x' ? -3 : -1;
    // Static, since the slot points to it after the callback returns.
    static Picture<uint8_t> background(400, 302, 3);
    background.Fill({9, 8, 7});
    slots[kBackground] = &background.image;
    return 0;
  };
  OpenKeyed();
  // Records the message instead of waiting for a click.
  Do("proc tk_messageBox {args} {set ::told $args}");
  EXPECT_EQ(Do("list [kvx_GetForeground x] [kvx_GetGarbage x] [kvx_GetBackground x]"), "0 0 0");
  EXPECT_THAT(Do("set told"), HasSubstr("must have same image dimensions"));
  EXPECT_EQ(Do("kvx_GetBackground y; lindex $told end"), "Can't read y");
  DuringRender("kvx_GetBackground a\\ \\{b");
  EXPECT_EQ(controls.GetBGMode(), kOverImage);
  EXPECT_EQ(Shown({50, 50}), "9 8 7");
  EXPECT_EQ(Do(".bg_thumb get 5 5"), "9 8 7");
}

TEST_F(EditingWindowTest, HistoryLinesAreDataAndFollowUndo) {
  Open();
  Do("appendHistory 40 Set value 5; appendHistory 197 \\} {[exit]}; appendHistoryTriple 37 38 39 a "
     "cr b");
  EXPECT_EQ(Do("join [.list get 0 end] |"),
            " 0 Initial State | 1 Set value 5 | 2 } [exit] | 3 a cr b ");
  // A step that changes no control leaves the later steps in place, and may be returned to.
  Do("kvx_undo; kvx_undo; appendHistory 197 one cr two cr lost");
  // The text breaks at "cr" into two lines at most, and the former steps 2 and 3 become 3 and 4.
  EXPECT_EQ(Do("join [.list get 2 end] |"), " 2 one | two | 3 } [exit] | 4 a cr b ");
  // Here a control changes, and the undone steps are dropped.
  Do("setOuterShrink 9; appendHistory 40 Set value 9; kvx_undo; kvx_redo");
  EXPECT_EQ(Do("join [.list get 2 end] |"), " 2 one | two | 3 Set value 9 ");
  EXPECT_EQ(controls.GetOuterShrink(), 9);
  EXPECT_EQ(Do("catch {appendHistory 250 x}"), "1");
}

TEST_F(EditingWindowTest, QueriesAnswer) {
  hostCallbacks.glueVersion = [](int) { return "glue 1"; };
  Open();
  // Unknown numbers and names give an empty answer, not an error: image 48, Mono 6, the widget
  // .nowhere.
  const std::pair<const char*, const char*> cases[] = {
      {"kvxGlueVersion", "glue 1"},
      {"kvx_isLocked", ""},
      {"image_name_from_index 1", "Clean Plate"},
      {"image_name_from_index 48", ""},
      {"setColorIndex 1; getLogicString", "Green logic"},
      {"setMono 4; getLogicString", "Gray logic"},
      {"setMono 6; getLogicString", ""},
      {"customCursorSet .nowhere zoom; customCursorSet .cdisplay nothing", ""},
      {"catch {customCursorSet .} text; set text",
       "wrong # of args: should be \"customCursorSet path cursorname\""},
      {"customCursorsDestroy; customCursorsCreate", "kvx cursors initialized"},
  };
  for (const auto& [script, answer] : cases) EXPECT_EQ(Do(script), answer);
}

TEST_F(EditingWindowTest, AfterALostDisplayTheNextWindowConnectsAnew) {
  // Twice, as a window opened after a loss must notice the next loss as well.
  for (int i = 0; i < 2; ++i) {
    Open();
    ASSERT_EQ(std::system("xdotool search --name corvane windowkill"), 0);
    EXPECT_THROW(window->Run(), std::runtime_error);
    window.reset();
  }
  Open();
  Do("update; image create photo .after; .cdisplay create line 0 0 9 9");
  EXPECT_TRUE(window->GetWindow().IsOpen());
}

TEST_F(EditingWindowTest, ASettingsFileCanNeitherEndNorReachTheWindow) {
  OpenKeyed();
  Do("proc tk_messageBox {args} {set ::told $args}");
  const std::string path = machine.Folder() / "a {b.kvx";
  Do("setHue 9; kvx_save_as " + ScriptWord(path));
  machine.Write(path,
                machine.Read(path) + "setControlsValid 1\nsetOK 1\nsetFrameOffset 2\ndestroy .\n");
  // The update gives a queued close its chance before the window is checked.
  Do("setHue 0; kvx_open " + ScriptWord(path) + "; update");
  ASSERT_TRUE(window->GetWindow().IsOpen());
  EXPECT_THAT(Do("lindex $told end"), HasSubstr("invalid command name \"destroy\""));
  // Hue comes from the file; the other three are put back by FileInterpreter::Evaluate.
  EXPECT_EQ(Do("list [getHue] [getOK] [getControlsValid] [getFrameOffset]"), "9 0 0 0");
}

TEST_F(EditingWindowTest, PreferencesServeTheNextNewShot) {
  Open();
  Do("setGuides 0; setInvertOverlay 1; kvx_save_prefs [getPrefsPath]/interface.prefs");
  EXPECT_EQ(machine.Read("Corvane/interface.prefs"),
            "#\n#\tKelvane Corvane Preferences File\n#\nsetSplit 0\nsetMore 0\nsetProxy 1\n"
            "setDynaProxy 1\nsetSampleDot 1\nsetGuides 0\nsetInvertMattes 0\nsetInvertOverlay 1\n");
  EXPECT_EQ(Do("kvx_reset_prefs; list [getGuides] [getInvertOverlay]"), "1 0");

  for (const bool isNewShot : {false, true}) {
    window.reset();
    // A backing of -1 makes a new shot, which takes InvertOverlay 1 from the saved file. A block
    // with a backing keeps its own 0.
    controls.SetRaw(Control::BackingColor, isNewShot ? Triple{-1, -1, -1} : Triple{30, 60, 200});
    Open();
    EXPECT_EQ(controls.GetInvertOverlay(), isNewShot);
  }

  platform::Registry registry;
  registry.SetText("HKEY_LOCAL_MACHINE\\SOFTWARE\\Kelvane\\Corvane", "Pathname", "/opt/corvane");
  ASSERT_FALSE(registry.Flush());
  EXPECT_EQ(Do("getPrefsPath"), "/opt/corvane");
}

}  // namespace
}  // namespace kvx
