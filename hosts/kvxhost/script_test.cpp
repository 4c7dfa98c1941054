// The editing window's script at work: sliders, banks, toolbar, history, time controls and dialogs.

#include <filesystem>

#include "test_session.h"

namespace {

using testing::EndsWith;
using testing::HasSubstr;

// Drives the window with real mouse and keyboard input and then asks its script for the outcome.
// LastStep reads the newest line of the history, number included, so a check of it also tells how
// many steps were recorded.
class Script : public EditSession {
 protected:
  std::string LastStep() { return Ask(".list get end"); }

  // Chooses an entry of the menu under a button of the toolbar.
  void Choose(const std::string& button, const std::string& menu, const std::string& entry) {
    Click(".cLess", button);
    Click(menu, entry);
  }
};

TEST_F(Script, ASliderFollowsRockerTrackTypingAndToggles) {
  Open("--set More=1");
  const std::string bank = ".frammc", value = "getMatteDensity";
  // Offsets from the middle of the rocker pick its side: 5 to the right raises the density from
  // 100 to 105.
  Act(At(bank, "rockMatteDensity", 5) + kClick);
  EXPECT_EQ(Ask(value), "105");
  EXPECT_EQ(LastStep(), " 1 Set Matte Density Brights 105 ");
  // Held down and pulled further left, the rocker goes on past a single step of 5.
  Act(At(bank, "rockMatteDensity", -5) + "mousedown 1 " + At(bank, "rockMatteDensity", -8) +
      "mouseup 1");
  EXPECT_EQ(Ask(value), "85");
  Act(At(bank, "markMatteDensity") + "mousedown 1 " + At(bank, "uMatteDensity") + "mouseup 1");
  EXPECT_EQ(Ask(value), "1000");

  // The brackets must not be run as a command, so the 1000 from before stays. -3 is clamped to 0,
  // and 0120 is decimal: read as octal it would be 80.
  for (const auto& [typed, expected] :
       {std::pair{"1+[exit]", "1000"}, {"-3", "0"}, {"0120", "120"}}) {
    Click(bank, "txtMatteDensity");
    Enter(typed);
    EXPECT_EQ(Ask(value), expected) << typed;
  }
  Click(bank, "txtMatteDensity");
  // Typed without Enter, so that ctrl+a has something to select. Were it not replaced, the field
  // would hold both numbers.
  Act("type --delay 1 150");
  Press("ctrl+a");
  Enter("120");
  EXPECT_EQ(Ask(value), "120") << "instead of what was there";
  // The lower mark brings back the default of 100, the upper one the 120 that was set before.
  Click(bank, "dMatteDensity");
  EXPECT_EQ(Ask(value), "100");
  Click(bank, "uMatteDensity");
  EXPECT_EQ(Ask(value), "120");

  // Values that the library sends are clamped for display only.
  EXPECT_EQ(Ask("sync_slider_MatteDensity 1500; list [.frammc itemcget txtMatteDensity -text] "
                "[expr {round([lindex [.frammc coords markMatteDensity] 0])}] [getMatteDensity]"),
            "1000 395 120");
  EXPECT_EQ(Ask("sync_slider_BackingColor 0 0 51; lindex [.frammc coords markbluBackingColor] 0"),
            "251.0");
}

TEST_F(Script, TypingOutlastsARenderAndEndsWithAClickElsewhere) {
  Open("--set More=1");
  Click(".frammc", "txtMatteDensity");
  Press("1");
  Do("process");  // which gives the focus to the display
  // These digits must still reach the field and complete the 1 to 120, though the render has moved
  // the focus. The click on another row then ends the typing and sets that row as well.
  Press("2 0");
  Act(At(".frammc", "rockBlackGloss", 5) + kClick);
  EXPECT_EQ(Ask("list [getMatteDensity] [getBlackGloss] [getSplit] [focus]"), "120 5 0 .cdisplay");

  // The same for a note in the history. It is step 3, after the density and the gloss.
  Click(".ehist");
  Do("process");
  Enter("OK");
  EXPECT_EQ(LastStep(), " 3 OK ");
  EXPECT_EQ(Ask("focus"), ".cdisplay");
}

TEST_F(Script, TheDisplayTakesWhatTheWindowManagerLeaves) {
  Open();
  Do("wm geometry . 1100x700; after 50 {}");
  // The image takes the full width and 538 of the 700 rows; the other 162 are left to the rest of
  // the window.
  EXPECT_EQ(Ask("list [image width .idisplay] [image height .idisplay]"), "1100 538");
}

TEST_F(Script, OnAGreenBackingRowsKeepTheirColors) {
  Open("--set More=1 --backing 20,200,40");
  EXPECT_EQ(Ask("held_values BackingColor {}"), "20 200 40");
  Do("flip_down_pmc");
  Act(At(".frapmc", "rockgrnTolerance", 5) + kClick);
  // Tolerance starts as 5 5 10 in stored order, so 5 more on the green row gives 5 5 15. Level is
  // stored as red, green, blue, and its middle value changes.
  EXPECT_EQ(Ask("getTolerance"), "5 5 15");  // the backing's channel comes last
  Do("flip_down_cc");
  Act(At(".fracc", "rockgrnLevel", 5) + kClick);
  EXPECT_EQ(Ask("getLevel"), "100 105 100");

  const std::string labels =
      "list [.frapmc itemcget labelOuterBlackGloss -image] [.frafc itemcget maxGate1 -image] "
      "[held_values Tolerance def] [held_values Gate2 def] [held_values YCrCbVal auto]";
  // Labels and defaults follow the colour index. Shown as red, green, blue, the 10 of Tolerance
  // stands at green here and moves to blue with index 0.
  EXPECT_EQ(Ask(labels), ".SSLDarkBR .XMax1Blu {5 10 5} 50 50");
  Do("setColorIndex 0; relabel");
  EXPECT_EQ(Ask(labels), ".SSLDarkGR .XMax1Grn {5 5 10} 100 30");
}

// Types a value 9 above the top into every line and expects the top: 1009 for a density gives
// 1000. Sorting out duplicates leaves one value if all lines of a control agree. Then every
// control is set one below its default, so that a reset which misses one shows.
TEST_F(Script, EveryRowOfEveryBankSetsItsControl) {
  Open("--set More=1 --set Algorithm=1 --set SliderBank=12 --set SuspendRendering=1");
  EXPECT_EQ(Ask("pack slaves .fmiddle"), ".scrollcfc .fracfc");
  // Answers the rows that fail.
  EXPECT_EQ(Ask(R"(apply {{} {
    set wrong {}
    foreach name $::row(all) {
      set top [lindex [slider_range $name] 1]
      foreach line $::row($name,lines) {enter_typed_value $name $line [expr {$top + 9}]}
      if {[lsort -unique [get$::row($name,key)]] != $top} {lappend wrong $name}
    }
    return $wrong
  }})"),
            "");
  // Some tops are defaults.
  Do(R"(foreach name $::row(all) {
    set key $::row($name,key)
    set$key {*}[lmap value [factory_setting $key] {expr {$value - 1}}]
  })");
  // The overlay looks as before: that is no part of the key.
  Do("resetall_proc");
  // The continue drops rows that are back at their default, so the answer names those that the
  // reset missed.
  EXPECT_EQ(Ask(R"(lmap name $::row(all) {
    set key $::row($name,key)
    if {$key eq "OverlayAlpha" || [get$key] eq [factory_setting $key]} continue
    set name
  })"),
            "")
      << "stand in no list of window_operations.cpp";

  // The order matters, as a row with an empty state keeps what earlier rows set: "cu" opens bank 8
  // under algorithm 0, but 11 under algorithm 1.
  const struct {
    const char *state, *tab, *bank;
  } tabs[] = {{"setAlgorithm 0", "md", "1"},
              {"", "ss", "6"},
              {"", "sdw", "0"},
              {"", "cu", "8"},
              {"", "cc", "7"},
              {"", "rsc", "2"},
              {"", "fc", "4"},
              {"setAlgorithm 1", "md", "10"},
              {"", "cu", "11"},
              {"", "ss", "12"},
              {"setMono 3", "md", "5"},
              {"", "rsc", "9"}};
  for (const auto& [state, tab, bank] : tabs)
    EXPECT_EQ(Ask(std::string(state) + "; ptab" + tab + "_proc; getSliderBank"), bank) << tab;

  Click(".cmore", "morevc");
  Click(".cptab", "ptabvc");
  Click(".frazc", "rollWhichSample");
  Click(".fpopWhichSample.v3");
  EXPECT_EQ(Ask("list [getWhichSample] [.frazc itemcget seltxtWhichSample -text]"), "3 Average");
  EXPECT_THAT(LastStep(), EndsWith(" Video Correct Sample Pixel Average "));

  Do("flip_down_pmc");
  Click(".frapmc", "cbspin");
  Click(".frapmc", "hue_swatch");
  // The expected colour is read from the swatch's own image, at the pixel under the click.
  EXPECT_EQ(Ask("getOverlayRGB"), Ask(".SSHue get 92 4"));
}

// After a render the library sends each row its control's value. It has a list of its own for that,
// which may lack a new row.
TEST_F(Script, ARenderTellsEveryRowItsValue) {
  Open();
  // The traces have to be in place before the render starts. The args parameter takes the words
  // that Tcl adds when it calls a trace.
  Do(R"(
    proc note_row {name args} {set ::told($name) 1}
    foreach name $row(all) {trace add execution sync_slider_$name enter [list note_row $name]}
    setHue 7
    press_key R)");
  // For a row that was told, continue leaves the expression and skips it, so the names left are
  // those the render passed over.
  EXPECT_EQ(Ask("lmap name $row(all) {expr {[info exists told($name)] ? [continue] : $name}}"), "");
}

TEST_F(Script, TheToolbarSetsControlsAndShowsThem) {
  Open();
  // The clicks build on each other and can't be reordered. sf_off does nothing until sc_off has
  // switched the correction on, and the undo takes back the algorithm of mf_on but leaves the
  // earlier shadow at 1.
  const struct {
    const char *button, *question, *answer;
  } clicks[] = {
      {"blu", "list [getSolidBGColor] [getBGMode] [shown_face blu]", "{100 100 200} 1 down"},
      {"chkr", "list [getBGMode] [shown_face blu]", "4 flat"},
      {"sf_off", "getShadow", "0"},  // disabled without the screen correction
      {"sc_off", "list [getScreenCorrect] [getSliderBank]", "1 2"},
      {"sf_off", "list [getShadow] [getSliderBank]", "1 0"},
      {"spl_on", "list [getFlare] [getSliderBank]", "0 1"},
      {"mf_on", "list [getAlgorithm] [getSliderBank]", "1 10"},
      {"vc_off", "getCompressionCorrection", "0"},
      {"undo", "list [getAlgorithm] [getShadow]", "0 1"},
      {"horz", "list [getSplit] [.cdisplay itemcget wiper -state]", "1 normal"},
      {"horz", "list [getSplit] [.cdisplay itemcget wiper -state]", "0 hidden"},
      {"ilace", "getInterlaced", "1"},
      {"ilace", "getInterlaced", "2"},
      {"more", "list [getMore] [winfo height .cdisplay] [winfo ismapped .list]", "1 634 1"},
      {"less", "list [getMore] [winfo height .cdisplay] [winfo ismapped .list]", "0 862 0"},
      {"zoom", "list [getMouseTool] [shown_face pntr]", "12 flat"}};
  for (const auto& [button, question, answer] : clicks) {
    Click(".cLess", button);
    EXPECT_EQ(Ask(question), answer) << button;
  }
  // The other tool lasts as long as the key is held; then the 12 that the last click chose
  // returns.
  Act("keydown Control_L");
  EXPECT_EQ(Ask("getMouseTool"), "14");
  Act("keyup Control_L");
  EXPECT_EQ(Ask("getMouseTool"), "12");

  Choose("screen", ".cautomenu", "autospill");
  Click(".cLess", "scrfill");  // whose place another tool has taken
  EXPECT_EQ(Ask("getMouseTool"), "10");
  Choose("proxy", ".cProxymenu", "PrxyQtr");
  // The menu must also be gone once its entry is chosen.
  EXPECT_EQ(Ask("list [getProxy] [getDynaProxy] [winfo ismapped .fProxymenu]"), "4 0 0");
}

// Empties the status line before each button's help, so a text left by the previous button can't
// hide a missing one. Buttons that the pattern names are not pressed, as they wait for an answer
// or end the window.
TEST_F(Script, EveryButtonHasATooltipAndWorks) {
  Open("--background background.png");
  EXPECT_EQ(Ask(R"(apply {{} {
    set silent {}
    foreach tag [lsort [array names ::button]] {
      helptext {}
      ${tag}_help
      if {[.cStatus itemcget htxt -text] eq {}} {lappend silent $tag}
      set waitsOrEnds [regexp {^(hok|cancel|setload|setsave|setsaveas|.*_folder)$} $tag]
      if {!$waitsOrEnds} ${tag}_proc
    }
    key 78 0
    return $silent
  }})"),
            "");
  EXPECT_THAT(Ask("set nodelist"), HasSubstr("MPFG"));
}

TEST_F(Script, GuidesWiperAndTargetAreDraggedWithAnyTool) {
  Open();
  // Presses on the item, moves sideways and lets go. A distance of 0 is a click without a drag.
  const auto drag = [&](const std::string& tag, int down, int distance) {
    Act(At(".cdisplay", tag, 0, down) + "mousedown 1 " + At(".cdisplay", tag, distance, down) +
        "mouseup 1");
  };
  Click(".cLess", "pan");
  Press("z");
  drag("crop_left", 30, 41);
  // Leaves a pixel of play for rounding between the display and the frame.
  EXPECT_NEAR(std::stoi(Ask("getCropLeft")), 40, 1);
  EXPECT_EQ(Ask("getMouseTool"), "13");
  Click(".cLess", "horz");
  drag("wipertab", 0, 100);
  EXPECT_EQ(Ask("list [expr {[getSplitPercent] > 5500}] [getMouseTool] $mouseTools"), "1 13 {}");
  drag("sampleDot", 0, 30);
  EXPECT_THAT(LastStep(), HasSubstr("Sample backing color"));
  EXPECT_EQ(Ask("getMouseTool"), "13");

  const std::string steps = Ask(".list size");
  // Handles that are pressed but not moved must record no step.
  for (const char* handle : {"sampleDot", "crop_left"}) drag(handle, 0, 0);
  EXPECT_EQ(Ask("list [getMouseTool] [.list size]"), "13 " + steps);
  Click(".cLess", "scrsample");
  Act(At(".cdisplay", "idis", 40, 40) + "mousedown 4 mouseup 4");  // the wheel samples nothing
  EXPECT_EQ(Ask(".list size"), steps);

  Click(".cLess", "matsample");
  // Two clicks on one spot are no stroke, so no trail may be left on the canvas.
  Act(At(".cdisplay", "idis", 50, 50) + kClick + kClick);
  EXPECT_EQ(Ask("list [getSnailTrail] [.cdisplay find withtag snail_trail]"), "0 {}");
}

TEST_F(Script, TheHistoryTakesNotesAndReturnsToAStep) {
  Open("--set More=1");
  Do("foreach value {110 120} {enter_typed_value MatteDensity MatteDensity $value}");
  Click(".ehist");
  // Unbalanced braces and a command: pasted unquoted into a script, this note would break it or
  // end the window.
  Enter("} [exit] {");
  EXPECT_EQ(LastStep(), " 3 } [exit] { ");
  // Gives the mouse command for a line of the list, with a space after it so that more can follow.
  // The line must be in view, since a listbox has no bbox for others.
  const auto line = [&](const std::string& number) {
    return Ask("list mousemove [expr {[winfo rootx .list] + 40}] "
               "[expr {[winfo rooty .list] + [lindex [.list bbox " +
               number + "] 1] + 5}]") +
           " ";
  };
  // A drag across the lines must not pick a step: the density and the selected line stay.
  Act(line("0") + "mousedown 1 " + line("1") + "mouseup 1");
  EXPECT_EQ(Ask("list [getMatteDensity] [.list curselection]"), "120 3");
  Act(line("1") + kClick);
  EXPECT_EQ(Ask("list [.eMatteDensity get] [.list curselection]"), "110 1");
  Click(".cLess", "redo");
  EXPECT_EQ(Ask("getMatteDensity"), "120");
  Choose("softreset", ".cresets", "resetmm");
  EXPECT_EQ(Ask("getMatteDensity"), "100");
  // The redo had gone to step 2, so the reset becomes step 3 and takes the place of the note.
  EXPECT_EQ(LastStep(), " 3 Reset matte density ");
  Press("ctrl+z");
  EXPECT_EQ(Ask("getMatteDensity"), "120");
}

TEST_F(Script, TheTimeControlsChangeTheFrame) {
  Open();
  const std::string frame = "list [getFrameOffset] [.sjogger itemcget vtr_time -text]";
  Click(".cLess", "jog");
  Click(".sjogger", "fstep");
  EXPECT_EQ(Ask(frame), "1 00:00:00:01");
  Click(".sjogger", "vtr_time");
  // A leading zero can mean octal in Tcl, where 08 is no number. It must count as 8, which is held
  // at frame 2.
  Enter("08");
  EXPECT_EQ(Ask(frame), "2 00:00:00:02");
  Act(At(".sjogger", "jog_fob") + "mousedown 1 " + At(".sjogger", "jog_fob", -250) + "mouseup 1");
  EXPECT_EQ(Ask(frame), "0 00:00:00:00");
  // 95 frames at 30 a second are 3 seconds and 5 frames. At 25, one hour and 9 seconds are 3609 *
  // 25 = 90225 frames, and 8 more make 90233. A field left empty gives an empty answer.
  EXPECT_EQ(
      Ask("list [timecode 95 30] [frame_of_timecode 1:00.09:08 25] [frame_of_timecode 1::2 25]"),
      "00:00:03:05 90233 {}");
  // The sign holds for the whole timecode: one second and one frame are 31, so -31. A bare number
  // is a count of frames.
  EXPECT_EQ(
      Ask("list [timecode -31 30] [frame_of_timecode -00:00:01:01 30] [frame_of_timecode -5 30]"),
      "-00:00:01:01 -31 -5");
}

TEST_F(Script, TheFileDialogSavesWarnsAndLoads) {
  // The space and the open brace would break any script that treats the path as a list without
  // quoting it.
  std::filesystem::create_directory(Path("a {folder"));
  Open("--set Hue=33");
  Choose("settings", ".csettingsmenu", "setsave");
  Enter("a {folder");
  // The name gets its ending from the dialog; the file is take.kvx.
  Enter("take");
  EXPECT_THAT(Read("a {folder/take.kvx"), HasSubstr("setHue 33"));

  Do("setHue 44");
  Press("ctrl+s");
  Enter("take");
  EXPECT_EQ(Ask("winfo ismapped .fsaveconfirm"), "1");
  // Refusing must leave the old file with its 33, though the control is at 44 by now.
  Click(".fsaveconfirm.no");
  Click(".ffiledialog.cancel");
  EXPECT_THAT(Read("a {folder/take.kvx"), HasSubstr("setHue 33"));
  Press("ctrl+s");
  Enter("other.KVX");
  // An ending in capitals counts as one, so no second is added.
  EXPECT_THAT(Read("a {folder/other.KVX"), HasSubstr("setHue 44"));

  // The escapes are left for Tcl to resolve, which keeps the command itself in ASCII. They are the
  // two names looked for below.
  Do("write_settings [pwd]/\\uAC00; write_settings [pwd]/\\uB098");
  for (const char* name : {"가.kvx", "나.kvx"})
    EXPECT_TRUE(std::filesystem::remove(Path(name))) << name << ", also in the C locale";

  Choose("settings", ".csettingsmenu", "setload");
  EXPECT_EQ(Ask(".lfiles get 0 end"), "other.KVX take.kvx");
  Click(".lfiles");  // below the last line, which that selects
  Click(".ffiledialog.ok");
  // The 33 can only come from the file, as the control stood at 44.
  EXPECT_EQ(Ask("list [.eHue get] [file tail [.esavename get]]"), "33 take.kvx");

  Click(".cLess", "inputs");
  Click(".cInputs", "cp_in_folder");
  // The path is relative to the folder that the dialog shows, whose parent holds the frames.
  // Choosing a plate also switches it on.
  Enter("../f1.png");
  EXPECT_EQ(Ask("list [getCleanPlate] [shown_face cp_in]"), "1 down");
  EXPECT_THAT(LastStep(), EndsWith(" Enable CP "));
}

}  // namespace
