// kvxhost around the editing window: what OK and Cancel leave behind, and the guess at the backing.

#include <filesystem>

#include "test_session.h"

namespace {

using testing::HasSubstr;

// Runs the program on small PNG frames and judges it by its exit status, by the text it leaves in
// "said" and by the files it writes. Open brings up the editing window, which Click, Press, Enter
// and Do operate and Ask questions in Tcl; Start gives a command line alone. A test writes its
// inputs, starts a run, checks the exit status and then reads the results. Many tests compare the
// pixels of two runs instead of fixed values, so they hold a rule about settings without knowing
// what the keyer computes.
class Kvxhost : public EditSession {
 protected:
  void ExpectNothingWritten() {
    EXPECT_EQ(ExitStatus(), 1);
    EXPECT_THAT(Read("said"), HasSubstr("nothing was written"));
    // The folder itself must be absent, so a run that made it and left it empty fails here too.
    EXPECT_FALSE(std::filesystem::exists(Path("keyed")));
  }
};

TEST_F(Kvxhost, OKKeysAllFramesWithTheNewControlsWhicheverFrameIsShown) {
  Open("--background background.png --set More=1 --set Hue=7");
  // The three frames count from 0 to 2 and the first is shown; the hue of the command line has
  // reached the window.
  EXPECT_EQ(Ask("list [getHue] [getFrameCurrent] [getFrameFinish]"), "7 0 2");
  Click(".frammc", "txtMatteDensity");
  Enter("150");
  // Moves the window to another frame before OK, as the offset of 1 confirms.
  Press("greater w");
  EXPECT_EQ(Ask("getFrameOffset"), "1");
  Click(".cLess", "hok");
  ASSERT_EQ(ExitStatus(), 0) << Read("said");

  // The reference run gets as options what the window was given by hand. Equal pixels in all three
  // frames mean that OK passes on the typed density, and to more than the frame in view.
  Start("--background background.png --set Hue=7 --set MatteDensity=150 -o plain f?.png");
  ASSERT_EQ(ExitStatus(), 0);
  for (const std::string name : {"f0.png", "f1.png", "f2.png"})
    EXPECT_TRUE(ReadPng(Path("keyed/" + name)).pixels == ReadPng(Path("plain/" + name)).pixels)
        << name;
  // The frames must differ, or the comparisons above would also hold if one frame were written
  // three times.
  EXPECT_NE(Read("keyed/f0.png"), Read("keyed/f1.png"));

  // The settings saved beside the first result have to be complete: with no --set at all they give
  // the same bytes again.
  Start("--background background.png --settings keyed/f0.kvx -o again f2.png");
  ASSERT_EQ(ExitStatus(), 0);
  EXPECT_EQ(Read("again/f2.png"), Read("keyed/f2.png"));
}

TEST_F(Kvxhost, WhatWasChosenByEyeOutlastsAFailureAndOtherSettings) {
  std::filesystem::create_directory(Path("keyed"));
  // An older settings file already has the name that this run would use for its own.
  machine_.Write(Path("keyed/f0.kvx"), "setHue 9\n");
  Open("--set Hue=7");
  const std::string frame = Read("f1.png");
  // Half a file can't be decoded, so the run fails at the second frame, after OK was clicked.
  machine_.Write(Path("f1.png"), frame.substr(0, frame.size() / 2));
  Click(".cLess", "hok");
  EXPECT_EQ(ExitStatus(), 1);
  // The choices go to the free name f0-2.kvx with the window's hue of 7, and the older file keeps
  // its 9. Overwriting it, or saving only after success, would lose somebody's work.
  EXPECT_THAT(Read("said"), HasSubstr("keyed/f0-2.kvx"));
  EXPECT_THAT(Read("keyed/f0-2.kvx"), HasSubstr("setHue 7\n"));
  EXPECT_EQ(Read("keyed/f0.kvx"), "setHue 9\n");
}

TEST_F(Kvxhost, ResultsHaveTheShapeOfTheOutputChosen) {
  Open("--background background.png");
  Click(".cLess", "outputs");
  Click(".cOutputs", "pfga_out");
  EXPECT_EQ(Ask("list [getOutBuff] [getNoOutputMatte] [.list get end]"), "15 0 { 1 output PFGA }");
  Do("choose_background checkers");
  Click(".cLess", "hok");
  ASSERT_EQ(ExitStatus(), 0);
  // The checkers chosen in the window don't end up in the result, which still has its fourth
  // channel, the alpha.
  const Picture result = ReadPng(Path("keyed/f2.png"));
  ASSERT_EQ(result.channels, 4);
  EXPECT_LT(result.At(3), 128);  // the backing, in a corner

  Start("--settings keyed/f0.kvx --background background.png -o again f2.png");
  ASSERT_EQ(ExitStatus(), 0);
  EXPECT_EQ(Read("again/f2.png"), Read("keyed/f2.png"));
  // An option wins over the file: the saved output is 15, and 23 gives a composite, which has no
  // alpha and so three channels.
  Start("--settings keyed/f0.kvx --background background.png --set OutBuff=23 -o again f2.png");
  ASSERT_EQ(ExitStatus(), 0);
  EXPECT_EQ(ReadPng(Path("again/f2.png")).channels, 3);
}

TEST_F(Kvxhost, SettingsThatWereMadeWithoutABackgroundAreLaidOverOne) {
  machine_.Write(Path("short.kvx"), "setHue 7\n");
  // Asks for a composite, though the window opens on it without a background.
  machine_.Write(Path("composite.kvx"), "setOutBuff 23\nsetBGMode 2\n");
  Open("--settings composite.kvx");
  Do("kvx_GetBackground background.png; choose_background image");
  // The output has become 15, while the background mode is still the file's 2.
  EXPECT_EQ(Ask("list [getOutBuff] [getBGMode]"), "15 2");
  Click(".cLess", "hok");
  ASSERT_EQ(ExitStatus(), 0) << Read("said");
  // The first file was saved by the window, the second names neither output nor background mode,
  // and the third names both. With --background each has to give the subject over the background.
  for (const std::string settings : {"keyed/f0.kvx", "short.kvx", "composite.kvx"}) {
    Start("--background background.png -o over f0.png --settings " + settings);
    ASSERT_EQ(ExitStatus(), 0);
    // Compares the red of the first pixel, which lies on the backing and therefore shows the
    // background, give or take 20 for what the key leaves.
    EXPECT_NEAR(ReadPng(Path("over/f0.png")).At(0), ReadPng(Path("background.png")).At(0), 20)
        << settings;
  }
}

TEST_F(Kvxhost, DisplaySettingsLastAndAResetShotIsStillKeyed) {
  Open("--background background.png");
  Do("more_proc; PrxyQtr_proc; setsetws_proc; resetall_proc");
  // After the reset no backing colour is set. The run that OK starts has to find one itself, or
  // the corner below wouldn't show the background.
  EXPECT_EQ(Ask("getBackingColor"), "-1 -1 -1");
  Click(".cLess", "hok");
  ASSERT_EQ(ExitStatus(), 0);
  EXPECT_NEAR(ReadPng(Path("keyed/f0.png")).At(0), ReadPng(Path("background.png")).At(0), 20);

  // A second session without options still shows the panel and has the proxy of 4 that the first
  // one set.
  Open();
  EXPECT_EQ(Ask("list [winfo ismapped .cmore] [getProxy] [getBGMode]"), "1 4 1");
}

TEST_F(Kvxhost, WithoutTheImageThatIsWantedNothingIsWritten) {
  const struct {
    const char* settings;
    bool isMade;
  } cases[] = {{"OutBuff=24 --set Shadow=1", false},
               {"OutBuff=24 --set Shadow=1 --set ScreenCorrect=1", true},
               {"OutBuff=23 --set Composite=0", false},
               {"OutBuff=23 --set BGMode=5", false},
               {"OutBuff=23 --set BGMode=4", true}};
  for (const auto& [settings, isMade] : cases) {
    // The first setting of a case gets its --set here; further ones bring their own.
    Start(std::string("-o keyed f0.png --set ") + settings);
    // A made image means status 0 and a missing one 1, which is what the negated flag converts to.
    EXPECT_EQ(ExitStatus(), !isMade) << settings;
    // remove tells whether the file was there and also clears it away, so the result of one case
    // can't pass for that of the next.
    EXPECT_EQ(std::filesystem::remove(Path("keyed/f0.png")), isMade) << settings;
  }
}

TEST_F(Kvxhost, WhatASettingsFileLeavesOpenSuitsAGreenBacking) {
  Picture skin{.width = 64, .height = 40, .channels = 3, .depth = 8, .pixels = {}};
  constexpr std::array kBacking{40, 180, 60}, kSkin{198, 134, 66}, kJeans{60, 80, 130};
  // Columns 0 to 49 are backing; the other 14 are skin in rows 0 to 19 and jeans below. Pixel 50
  // is skin, for example, and pixel 1330, which is column 50 of row 20, is jeans.
  for (int i = 0; i < skin.width * skin.height; ++i)
    for (const int value : i % 64 < 50 ? kBacking : i / 64 < 20 ? kSkin : kJeans)
      skin.pixels.push_back(static_cast<uint8_t>(value));
  WritePng(Path("skin.png"), skin);
  machine_.Write(Path("short.kvx"), "setPixMax 255\nsetCleanup 1\n");
  machine_.Write(Path("blue.kvx"), "setColorIndex 0\nsetGate2 100\nsetClassicGate2 300\n");
  machine_.Write(Path("gate.kvx"), "setGate2 80\n");
  machine_.Write(Path("green.kvx"), "setColorIndex 1\nsetGate2 100\n");
  // Each call overwrites the same result and returns its pixels by value, so two calls can be
  // compared in one expression.
  const auto key = [&](const std::string& options) {
    Start("-o keyed skin.png --backing 40,180,60 " + options);
    EXPECT_EQ(ExitStatus(), 0) << Read("said");
    return ReadPng(Path("keyed/skin.png")).pixels;
  };
  // The file names no gate, so Fill gives the gates their values for green, as it does without a
  // file.
  EXPECT_TRUE(key("--settings short.kvx") == key("--set Cleanup=1"));
  // The file names its colour index, so LoadSettings calls ForgetDefaults, which drops values that
  // a blue backing has anyway. With the green backing, Gate2 then becomes 50 and ClassicGate2
  // becomes 0.
  EXPECT_TRUE(key("--settings blue.kvx") == key("")) << "nobody has set that";
  EXPECT_TRUE(key("--settings gate.kvx") == key("--set Gate2=80"));
  // For a green backing 100 isn't the default, which is 50, so ForgetDefaults leaves it as
  // somebody's choice.
  EXPECT_TRUE(key("--settings green.kvx") == key("--set Gate2=100"));
  // Without a colour index in the file, LoadSettings puts the earlier index back and forgets
  // nothing. The 100 therefore stays, although blue.kvx lost the same number.
  machine_.Write(Path("warm.kvx"), "setGate2 100\n");  // as blue ones have it by default
  EXPECT_TRUE(key("--settings warm.kvx") == key("--set Gate2=100"));
  // Shows that this gate changes the picture at all; otherwise the equalities above would prove
  // nothing.
  EXPECT_TRUE(key("--set Gate2=100") != key(""));

  // Colours are given as red, green, blue, whatever the order in the library.
  EXPECT_TRUE(key("--set BackingColor=40,180,60") == key(""));
  // There is no --backing this time: the colour given by --set has to do, and no guess may replace
  // it.
  Start("-o keyed skin.png --set BackingColor=40,180,60");
  EXPECT_EQ(ExitStatus(), 0);
  EXPECT_THAT(Read("said"), testing::Not(HasSubstr("from the edges")));
  // Files have the library's order, which for green is red, blue, green (see InRoles). So 10 200
  // 30 in the file is 10,30,200 on the command line.
  machine_.Write(Path("light.kvx"), "setReflected 10 200 30\n");
  EXPECT_TRUE(key("--settings light.kvx") == key("--set Reflected=10,30,200"));

  // Settings for another screen cause a warning, and this one is keyed.
  machine_.Write(Path("other.kvx"), "setPixMax 255\nsetColorIndex 0\nsetBackingColor 30 60 200\n");
  Start("-o plain skin.png");
  EXPECT_EQ(ExitStatus(), 0);
  // The blue of the file has a strength of (200 - 60) / 200 = 0.7, and HasBackingColor wants two
  // thirds of that, about 0.47. The jeans reach (130 - 80) / 130 = 0.38, so they don't count as
  // the backing, and ShowsAnotherScreen holds.
  Start("-o keyed skin.png --settings other.kvx");
  EXPECT_EQ(ExitStatus(), 0);
  EXPECT_THAT(Read("said"), HasSubstr("for a blue backing"));
  EXPECT_TRUE(ReadPng(Path("keyed/skin.png")).pixels == ReadPng(Path("plain/skin.png")).pixels);

  // The backing colour of a settings file is printed, as one of another camera or light leaves haze.
  machine_.Write(Path("deep.kvx"),
                 "setPixMax 65535\nsetColorIndex 1\nsetBackingColor 7710 12850 38550\n");
  // The file has 16-bit numbers in the library's order. GetBacking scales them by 255 / 65535,
  // which gives 30, 50 and 150, and swaps the last two for green: 30,150,50.
  Start("-o keyed skin.png --settings deep.kvx");
  EXPECT_EQ(ExitStatus(), 0);
  EXPECT_THAT(Read("said"), HasSubstr("Backing colour 30,150,50, from the settings"));
}

TEST_F(Kvxhost, WhatAFrameHasTransparentShowsTheBackground) {
  // A subject that fills the frame, but for the margin that stabilising has left.
  Picture frame{.width = 64, .height = 40, .channels = 4, .depth = 8, .pixels = {}};
  Picture background{.width = 64, .height = 40, .channels = 3, .depth = 8, .pixels = {}};
  Picture garbage{.width = 64, .height = 40, .channels = 1, .depth = 8, .pixels = {}};
  constexpr uint8_t kEmpty[4] = {}, kSubject[4] = {200, 150, 100, 255}, kSky[3] = {90, 160, 210};
  for (int i = 0; i < 64 * 40; ++i) {
    // Both ends of the range must come from the same array, hence the same condition twice. The
    // empty margin is 9 columns wide.
    frame.pixels.insert(frame.pixels.end(), i % 64 < 9 ? kEmpty : kSubject,
                        (i % 64 < 9 ? kEmpty : kSubject) + 4);
    background.pixels.insert(background.pixels.end(), kSky, kSky + 3);
    // White in rows 0 to 19 and black below, so one picture tests both values of a matte.
    garbage.pixels.push_back(i / 64 < 20 ? 255 : 0);
  }
  WritePng(Path("margin.png"), frame);
  WritePng(Path("sky.png"), background);
  WritePng(Path("garbage.png"), garbage);
  machine_.Write(Path("saved.kvx"), "setGarbage 0\n");  // of a shot without a margin
  // A holdout matte shows the shot, but not where there is none.
  for (const char* options :
       {"", "--settings saved.kvx", "--garbage garbage.png", "--holdout garbage.png"}) {
    // The backing's colour is given because this frame shows none that could be guessed.
    Start(std::string("-o keyed margin.png --backing 30,60,200 --background sky.png ") + options);
    EXPECT_EQ(ExitStatus(), 0) << Read("said");
    const Picture result = ReadPng(Path("keyed/margin.png"));
    // Three values to a pixel, as a result laid over a background has no alpha.
    const auto red = [&](int x, int y) { return result.At(size_t(y * 64 + x) * 3); };
    EXPECT_EQ(red(2, 2), kSky[0]) << options;
    EXPECT_EQ(red(40, 2), kSubject[0]) << options;
    // Row 38 is in the black half of the matte. As a garbage matte it removes the subject there,
    // and in the other cases the subject stays. The third character tells --garbage from the
    // others, and options[0] is tested first because the empty string has no third character.
    EXPECT_EQ(red(40, 38), options[0] && options[2] == 'g' ? kSky[0] : kSubject[0]) << options;
  }
  // A frame that fades out, and the empty one after it.
  for (const uint8_t alpha : {128, 0}) {
    // The alpha is replaced in the whole frame, the margin included, so no pixel is fully opaque
    // any more.
    for (int i = 0; i < 64 * 40; ++i) frame.pixels[size_t(i) * 4 + 3] = alpha;
    WritePng(Path("faded.png"), frame);
    Start("-o keyed faded.png --backing 30,60,200");
    EXPECT_EQ(ExitStatus(), 0) << Read("said");
    // Looks at column 40 of the first row, where the subject is. The result must be no more opaque
    // than the frame was: 128, then 0.
    EXPECT_EQ(ReadPng(Path("keyed/faded.png")).At(40 * 4 + 3), alpha);
  }
}

TEST_F(Kvxhost, SettingsForABackgroundGiveTheSubjectAloneWithoutOne) {
  machine_.Write(Path("saved.kvx"), "setOutBuff 23\nsetBGMode 2\n");
  Start("-o keyed f0.png --settings saved.kvx");
  // A settings file that wants a background which isn't there causes a message, not a failure, and
  // the result gets an alpha instead.
  EXPECT_EQ(ExitStatus(), 0);
  EXPECT_THAT(Read("said"),
              HasSubstr("for a background, and there is none: give it with --background"));
  const Picture result = ReadPng(Path("keyed/f0.png"));
  ASSERT_EQ(result.channels, 4);
  EXPECT_LT(result.At(3), 128);
}

TEST_F(Kvxhost, AnInterruptedRunLeavesOnlyWholeResults) {
  for (int i = 0; i < 5000; ++i)  // minutes of work, or it might end before the signal
    std::filesystem::create_symlink("f0.png", Path("g" + std::to_string(i) + ".png"));
  Start("-o keyed g*.png");
  // Waits for the first result, so that the signal comes in the middle of the work and there is
  // something to check afterwards.
  EXPECT_TRUE(platform::Await([&] { return std::filesystem::exists(Path("keyed/g0.png")); }));
  Interrupt();
  EXPECT_EQ(ExitStatus(), -1) << "a signal ended it";
  EXPECT_THAT(Read("said"), HasSubstr("interrupted before frame"));
  // Reads each entry of the folder whatever its name, so a half-written image or a leftover
  // temporary file fails the test.
  for (const auto& result : std::filesystem::directory_iterator(Path("keyed")))
    EXPECT_EQ(ReadPng(result.path()).width, kWidth) << result.path();
}

TEST_F(Kvxhost, TheClassicCompositeHasTheBackgroundThatIsChosen) {
  Picture frame{.width = 64, .height = 40, .channels = 3, .depth = 8, .pixels = {}};
  for (int i = 0; i < frame.width * frame.height; ++i) {
    // Two flat colours: the subject in columns 51 to 63, and the blue backing in the rest.
    for (const int value : i % 64 > 50 ? std::array{200, 150, 90} : std::array{30, 60, 200})
      frame.pixels.push_back(static_cast<uint8_t>(value));
  }
  WritePng(Path("flat.png"), frame);
  // The two algorithms key these two colours alike.
  for (const std::string background :
       {"--set SolidBGColor=9,99,199", "--set BGMode=2", "--background flat.png --set BGMode=3"}) {
    // Each algorithm writes to a folder of its own, by0 or by1, so that both results are there to
    // compare.
    for (const std::string algorithm : {"0", "1"}) {
      Start("--backing 30,60,200 --set OutBuff=23 --set Flare=0 flat.png " + background +
            " --set Algorithm=" + algorithm + " -o by" + algorithm);
      ASSERT_EQ(ExitStatus(), 0) << Read("said");
    }
    EXPECT_TRUE(ReadPng(Path("by0/flat.png")).pixels == ReadPng(Path("by1/flat.png")).pixels)
        << background;
  }
}

TEST_F(Kvxhost, TheWindowOpensWithTheSlidersOfItsAlgorithm) {
  Open("--set Algorithm=1");
  EXPECT_EQ(Ask("getSliderBank"), std::to_string(10)) << "the matte of the classic keyer";
}

TEST_F(Kvxhost, CancelAsksFirstAndWritesNothing) {
  Open();
  for (const char* menu : {"softreset", "help"}) {
    Click(".cLess", menu);
    EXPECT_NE(Ask("set currentMenu"), "") << menu;
    Press("Escape");  // which closes the menu only
    // Tcl prints a list of two empty strings this way: no menu and no dialog is open.
    EXPECT_EQ(Ask("list $currentMenu $openDialogs"), "{} {}") << menu;
  }
  Click(".cLess", "cancel");
  EXPECT_EQ(Ask(".fconfirm.text cget -text"), "Cancel and discard changes?");
  Click(".cLess", "more");  // out of reach behind the question
  Click(".fconfirm.no");
  // The answer No hides the question and cancels nothing. The 0 for getMore shows that the click
  // behind the question had no effect.
  EXPECT_EQ(Ask("list [winfo ismapped .fconfirm] [getMore] [getCancel]"), "0 0 0");
  // With no menu open, Escape asks the question again, and Yes now answers it.
  Press("Escape");
  Click(".fconfirm.yes");
  ExpectNothingWritten();
}

TEST_F(Kvxhost, TheCloseButtonAsksOnceThereIsSomethingToLose) {
  Open();
  // Records a change, so that there is something to lose and the close button has to ask.
  Do("record Hue {Set hue}");
  // Runs the window's own handler for the close button. Settle gives it time to show the question
  // before Ask looks for it.
  Post("eval [wm protocol . WM_DELETE_WINDOW]");
  Settle();
  EXPECT_EQ(Ask("winfo ismapped .fconfirm"), "1");
  // A second close while the question is open counts as the answer: the program ends without a
  // click on Yes.
  Post("eval [wm protocol . WM_DELETE_WINDOW]");
  ExpectNothingWritten();
}

TEST_F(Kvxhost, AClientThatDestroysTheWindowEndsTheWindowOnly) {
  Open();
  // xdotool's windowclose destroys the window but leaves the client connected, so the program has
  // to notice by itself that its window is gone.
  EXPECT_TRUE(display_.Xdotool("search --name corvane windowclose"));
  ExpectNothingWritten();
}

TEST_F(Kvxhost, ALostDisplayEndsTheWindowOnly) {
  // The second round has the file dialog open when the display goes.
  for (const char* dialog : {"", "ctrl+s"}) {
    Open();
    if (*dialog) Press(dialog);
    // windowkill cuts the client's connection. Xlib by default ends the process at that point, yet
    // the program must still say that nothing was written.
    EXPECT_TRUE(display_.Xdotool("search --name corvane windowkill"));
    ExpectNothingWritten();
    EXPECT_THAT(Read("said"), HasSubstr("the connection to the display was lost"));
  }
}

TEST_F(Kvxhost, TheCloseButtonCancelsEvenWhileTheFileDialogIsOpen) {
  Open();
  Press("ctrl+s");
  EXPECT_EQ(Ask("winfo ismapped .ffiledialog"), "1");
  // Nothing was changed, so there is no question, and the open dialog must not hold up the end.
  Post("eval [wm protocol . WM_DELETE_WINDOW]");
  ExpectNothingWritten();
}

TEST_F(Kvxhost, WithoutADisplayItNamesTheDisplay) {
  // The shell sets DISPLAY for this one command to a display that isn't there.
  const std::string command = "cd " + Path("") + " && DISPLAY=:32000 " PROGRAM " -o keyed f0.png";
  EXPECT_EQ(WEXITSTATUS(std::system((command + " --edit >said 2>&1").c_str())), 1);
  EXPECT_THAT(Read("said"), HasSubstr(":32000"));
  EXPECT_FALSE(std::filesystem::exists(Path("keyed")));
  // The same command without --edit succeeds: keying alone needs no display.
  EXPECT_EQ(std::system((command + " >said").c_str()), 0);
}

TEST_F(Kvxhost, SmallScreensReachAllButtons) {
  Open();
  Do("wm attributes . -fullscreen 0; wm geometry . 800x600+0+0; update");
  ASSERT_EQ(Ask("winfo width .cLess"), "800");
  // The pointer pans the lower panel and the toolbar, so that 800 pixels reach all 1,024. In the panel it
  // moves over widgets.
  Do("show_lower_panel 1; update; event generate .list <Motion> -x 0 -y 9");
  // canvasx gives the place in the canvas that lies at a column of the window. Near 0 at the left
  // edge means that the panel is panned fully to the left; over 1000 at column 800, below, means
  // fully to the right.
  EXPECT_LT(std::stod(Ask(".cmore canvasx 0")), 9);
  Do("event generate .ccolorbox <Motion> -x 0 -y 9 -rootx 799 -rooty [winfo rooty .ccolorbox]");
  EXPECT_GT(std::stod(Ask(".cmore canvasx 800")), 1000);

  // The toolbar pans in proportion to the pointer, so the middle of the button is scaled by 800 /
  // 1024. A button at 960, for example, is met at 750: there the toolbar has moved by 750 * 224 /
  // 800 = 210, and 750 + 210 = 960. The window stands at 0,0, so this is also the column on the
  // screen.
  const int x =
      std::stoi(Ask("lassign [.cLess bbox hok] l t r b; expr {($l + $r) * 800 / 2 / 1024}"));
  const int y = std::stoi(
      Ask("lassign [.cLess bbox hok] l t r b; expr {[winfo rooty .cLess] + ($t + $b) / 2}"));
  Act("mousemove " + std::to_string(x) + " " + std::to_string(y) + " " + kClick);
  EXPECT_EQ(ExitStatus(), 0);
  EXPECT_TRUE(std::filesystem::exists(Path("keyed/f2.png")));
}

TEST_F(Kvxhost, TextsFitTheirFieldsOnDenseScreensWithoutRoom) {
  OpenAt(192);
  for (const char* font : {"textFont", "smallvetica", "TkDefaultFont"})
    EXPECT_LT(std::stoi(Ask(std::string("font metrics ") + font + " -linespace")), 16) << font;
}

// Wide enough for the toolbar of 1,024 pixels at twice its size, 2,048.
struct LargeScreen : EditSession {
  LargeScreen() : EditSession("2560x1600") {}
};

TEST_F(LargeScreen, ControlsAreTwiceAsLargeWhereItIsDense) {
  OpenAt(192, "--set More=1");
  EXPECT_EQ(Ask("list [winfo width .cLess] [winfo height .cLess] [winfo width .frammc]"),
            "2048 170 908");
  const std::string bank = ".frammc", value = "getMatteDensity";
  // One click on the rocker adds 5 to the default of 100, the value to which the reset below
  // returns.
  Act(At(bank, "rockMatteDensity", 5) + kClick);
  EXPECT_EQ(Ask(value), "105");
  Act(At(bank, "markMatteDensity") + "mousedown 1 " + At(bank, "dMatteDensity", -100) +
      "mouseup 1");
  // A drag ends at a pixel and not at a number, so 500 is met only roughly; a typed value, below,
  // is exact.
  EXPECT_NEAR(std::stoi(Ask(value)), 500, 15);
  Click(bank, "txtMatteDensity");
  Enter("120");
  EXPECT_EQ(Ask(value), "120");
  Click(".cLess", "softreset");
  Click(".cresets", "resetmm");
  EXPECT_EQ(Ask(value), "100");

  Click(".cLess", "clr");
  Act(At(".ccolorbox", "base", -100, 70) + kClick);
  // The expected colour is read from the enlarged picker image itself, where the click's offset of
  // 70 is 140 pixels.
  EXPECT_EQ(Ask("getSolidBGColor"),
            Ask("lassign [.ccolorbox bbox base] left top right bottom;"
                ".color_picker_lg get [expr {$right - 202}] [expr {$bottom + 140}]"));
}

TEST_F(Kvxhost, ResultsLookLikeTheirFrames) {
  Picture frame = ReadPng(Path("f0.png"));
  // The pixels' shape must stay last in the list: the check below reads the last entry of the
  // frame and of the result.
  frame.appearance = {{"gAMA", {0, 0, 0xB1, 0x8F}}, {"pHYs", {0, 0, 0, 16, 0, 0, 0, 11, 0}}};
  WritePng(Path("wide.png"), frame);
  for (const auto& [image, kept] : {std::pair{"15", 2}, {"16", 1}}) {
    Start(std::string("-o keyed wide.png --set OutBuff=") + image);
    EXPECT_EQ(ExitStatus(), 0);
    const Picture result = ReadPng(Path("keyed/wide.png"));
    // Output 15 keeps both entries. Output 16 is a matte and keeps one, the shape of the pixels,
    // without which it wouldn't fit its picture.
    ASSERT_EQ(result.appearance.size(), kept) << "mattes have no colours";
    EXPECT_EQ(result.appearance.back().data, frame.appearance.back().data);
  }
}

TEST_F(Kvxhost, TheBackingIsFoundBesideWallsAndShoulders) {
  using Pixel = std::array<int, 4>;  // with its transparency
  constexpr Pixel kCloth = {80, 185, 60}, kGrey = {120, 120, 120}, kWall = {176, 190, 214},
                  kBlack = {0, 0, 0}, kShirt = {40, 80, 180}, kNothing = {0, 0, 0, 255},
                  kSky = {100, 150, 220}, kGrass = {80, 130, 50}, kBlue = {72, 112, 200};
  // At this size a patch is 64 / 32 = 2 pixels wide, and the 16 patches of an edge start at 62 * i
  // / 15: 0, 4, 8 and so on to 62. The cases are drawn to that measure, so another size would
  // change what they test.
  constexpr int kSize = 64;
  // Fills the frame below row 44 and columns 21 to 43 up to the top, which leaves cloth in the two
  // upper corners.
  const auto isSubject = [](int x, int y) { return y > 44 || (x > 20 && x < 44); };
  // In "an upright video" each bar has 22 black columns; WidthOfBars adds 2 and leaves a picture
  // 16 wide. In "a sheet before the sky" the line a quarter in has 16 green patches along row 15
  // and 6 more down each side in the upper half. That is 28, well over the 9 that IsSkyAboveSheet
  // wants, so the sheet wins.
  const struct {
    const char* what;
    std::function<Pixel(int, int)> pixel;
    const char* guess;
  } cases[] = {
      {"shoulders in two corners",
       [&](int x, int y) {
         return isSubject(x, y) ? Pixel{208, 219, 228} : kCloth;
       },
       "80,185,60"},
      {"walls at the sides", [&](int x, int) { return x < 2 || x > 61 ? kWall : kCloth; },
       "80,185,60"},
      {"an upright video", [&](int x, int) { return x < 22 || x > 41 ? kBlack : kCloth; },
       "80,185,60"},
      {"walls all around", [&](int x, int y) { return x < 5 || x > 58 || y < 5 ? kWall : kCloth; },
       "80,185,60"},
      {"wide walls, and a shirt as wide",
       [&](int x, int y) { return y > 40                       ? kShirt
                                  : x < 13 || x > 50 || y < 13 ? kWall
                                                               : kCloth; },
       "80,185,60"},
      {"a plant before grey", [&](int x, int y) { return x < 7 && y < 7 ? kCloth : kGrey; },
       "120,120,120"},
      {"a speck before grey", [&](int x, int y) { return x < 3 && y < 3 ? kCloth : kGrey; },
       "120,120,120"},
      {"a blue shirt before grey", [&](int, int y) { return y > 44 ? kShirt : kGrey; },
       "120,120,120"},
      {"an upright video before grey",
       [&](int x, int) { return x < 22 || x > 41 ? kBlack : kGrey; }, "120,120,120"},
      {"a wide video before grey", [&](int, int y) { return y < 9 || y > 54 ? kBlack : kGrey; },
       "120,120,120"},
      {"somebody in the middle of black",
       [&](int x, int y) { return x > 24 && x < 39 && y > 48 ? kGrey : kBlack; }, "0,0,0"},
      {"a stabilised frame before grey",
       [&](int x, int y) { return x < 9 + y / 16 || y > 58 ? kNothing : kGrey; }, "120,120,120"},
      {"a sheet before the sky",
       [&](int x, int y) { return y >= 14 && x >= 9 && x <= 54 ? kCloth
                                  : y < 38                     ? kSky
                                                               : kGrass; },
       "80,185,60"},
      {"somebody in green before a pale blue screen",
       [&](int x, int y) { return y >= 14 && x >= 4 && x <= 59 ? kCloth : kSky; }, "100,150,220"},
      {"somebody in green before a pale blue screen between walls",
       [&](int x, int y) {
         // The counterpart of the sheet: green starts at row 26, below a grey head. A quarter in,
         // the green patches of the upper half are those at rows 27 and 30 on both sides. That
         // makes 4, fewer than the 9 of a sheet, so the blue stays the screen.
         return x < 3 || x > 60                          ? kGrey
                : y >= 26                                ? kCloth
                : std::hypot(x - 32, (y - 16) / 1.3) < 8 ? kGrey
                                                         : kSky;
       },
       "100,150,220"},
      {"a green product before a blue screen",
       [&](int x, int y) { return y >= 14 && x >= 9 && x <= 54 ? kCloth : kBlue; }, "72,112,200"},
      {"the sky above grass", [&](int, int y) { return y < 18 ? kSky : kGrass; }, "100,150,220"},
      {"the cloth's edge at that of the frame",
       [&](int x, int y) { return x < 1 || x > 62 || y < 1 ? kWall : kCloth; }, "80,185,60"},
  };
  for (const auto& c : cases) {
    Picture frame{.width = kSize, .height = kSize, .channels = 4, .depth = 8, .pixels = {}};
    for (int i = 0; i < kSize * kSize; ++i) {
      // Colours given with three numbers have a transparency of 0 and become opaque; kNothing has
      // 255 and gets an alpha of 0.
      const auto [r, g, b, transparency] = c.pixel(i % kSize, i / kSize);
      for (const int value : {r, g, b, 255 - transparency})
        frame.pixels.push_back(static_cast<uint8_t>(value));
    }
    WritePng(Path("shot.png"), frame);
    Start("-o keyed shot.png");
    EXPECT_EQ(ExitStatus(), 0);
    EXPECT_THAT(Read("said"), HasSubstr(std::string("Backing colour ") + c.guess)) << c.what;
  }
}

TEST_F(Kvxhost, SettingsKeepABackingThatComesLaterIntoTheShot) {
  constexpr std::array kScreen{45, 190, 70}, kSky{100, 150, 220}, kDenim{60, 80, 130},
      kBlue{30, 60, 180};
  const auto write = [&](const std::string& name, const std::array<int, 3>& around,
                         const std::array<int, 3>& inside) {
    Picture frame{.width = 64, .height = 40, .channels = 3, .depth = 8, .pixels = {}};
    for (int i = 0; i < 64 * 40; ++i) {
      // A square of 19 by 19 pixels, 14% of the frame, is well over the 2% that HasBackingColor
      // takes for a speck. It touches no edge, so the guess comes from the colour around it.
      const bool isInside = std::abs(i % 64 - 32) < 10 && std::abs(i / 64 - 20) < 10;
      for (const int value : isInside ? inside : around)
        frame.pixels.push_back(static_cast<uint8_t>(value));
    }
    WritePng(Path(name), frame);
  };
  write("sky.png", kSky, kSky);
  write("telephone.png", kSky, kScreen);
  write("denim.png", kDenim, kDenim);
  write("screen.png", kScreen, kDenim);
  write("shirt.png", kScreen, kBlue);
  // In the library's order for green, this is the kScreen colour 45,190,70.
  machine_.Write(Path("green.kvx"), "setPixMax 255\nsetColorIndex 1\nsetBackingColor 45 70 190\n");
  machine_.Write(Path("blue.kvx"), "setPixMax 255\nsetColorIndex 0\nsetBackingColor 30 60 200\n");
  // By the rule of ShowsBacking, the sky around the telephone has a strength of 70 / 220 = 0.32,
  // too pale to be another dyed screen, so the green inside counts. The blue shirt would match
  // blue.kvx, but the green around it has 120 / 190 = 0.63, over kDyed: it is the screen, and the
  // shirt is clothes.
  const struct {
    const char* run;
    bool isKept;
  } cases[] = {{"green.kvx sky.png telephone.png", true},
               {"green.kvx denim.png screen.png", true},
               {"green.kvx sky.png denim.png", false},
               {"blue.kvx screen.png shirt.png", false}};
  for (const auto& [run, isKept] : cases) {
    Start(std::string("-o keyed --settings ") + run);
    EXPECT_EQ(ExitStatus(), 0);
    EXPECT_EQ(Read("said").find("which the shot doesn't have") == std::string::npos, isKept) << run;
  }
}

TEST_F(Kvxhost, AShotThatFadesInIsKeyedForItsScreen) {
  Picture frame = ReadPng(Path("f0.png"));
  Start("-o keyed f0.png");
  EXPECT_EQ(ExitStatus(), 0);
  const std::string said = Read("said"), color = said.substr(0, said.find(", from"));
  // Were this text missing, the later searches for it could match by accident.
  ASSERT_THAT(color, testing::StartsWith("Backing colour "));
  Picture dark;
  // The order matters: after the loop `dark` holds the black frame, on which the last case paints.
  for (const int part : {4, 0}) {  // of 16
    dark = frame;
    for (uint8_t& value : dark.pixels) value = uint8_t(value * part / 16);
    WritePng(Path("dark" + std::to_string(part) + ".png"), dark);
  }
  // Neither dark frame may give the colour. With 8 bits a quarter of the light is at most 63, and
  // IsLit wants more than 255 / 4 = 63, so f0 is the first that counts.
  Start("-o keyed dark0.png dark4.png f0.png f1.png f2.png");
  EXPECT_EQ(ExitStatus(), 0);
  EXPECT_THAT(Read("said"), HasSubstr(color + ", from the edges of a later frame"));

  Picture shaded = frame;  // at the left
  const size_t row = shaded.RowBytes();
  // The left fifth gets a quarter of its light. Its patches are fewer than those of the upper and
  // right edges together, so the median is still a lit colour.
  for (size_t i = 0; i < shaded.pixels.size(); ++i)
    if (i % row < row / 5) shaded.pixels[i] /= 4;
  WritePng(Path("shaded.png"), shaded);
  Start("-o shaded dark0.png shaded.png");
  EXPECT_EQ(ExitStatus(), 0);
  EXPECT_THAT(Read("said"), HasSubstr("from the edges of a later frame"));

  // The first frame is dim but has a hue, so IsBlack doesn't hold for it as it does for dark0.
  Start("-o dim dark4.png f0.png");
  EXPECT_EQ(ExitStatus(), 0);
  EXPECT_THAT(Read("said"), HasSubstr("from the edges of the first frame"))
      << "a screen in little light, whose colour keys all frames";

  // Half of the last frame is gone. The run has to fail, but the colour is still found in an
  // earlier frame, and the good frames are still written.
  std::filesystem::resize_file(Path("f2.png"), std::filesystem::file_size(Path("f2.png")) / 2);
  Start("-o part dark0.png f0.png f1.png f2.png");
  EXPECT_EQ(ExitStatus(), 1) << "the last frame is damaged";
  EXPECT_THAT(Read("said"), HasSubstr(color + ", from the edges of a later frame"));
  EXPECT_TRUE(std::filesystem::exists(Path("part/f1.png")));

  // The right third of the frame shows the dark studio beside the screen.
  Picture studio = frame;
  // If the screen spans the upper edge, about 5 of its 16 patches are now black and 11 show the
  // screen. FindLitScreen gives up only if the black ones are more than twice the others, so it
  // still finds the colour.
  for (size_t i = 0; i < studio.pixels.size(); ++i)
    if (i % row > row * 2 / 3) studio.pixels[i] /= 32;
  WritePng(Path("studio.png"), studio);
  Start("-o studio dark0.png studio.png");
  EXPECT_EQ(ExitStatus(), 0);
  EXPECT_THAT(Read("said"), HasSubstr("from the edges of a later frame"));

  // Somebody in blue comes before a black backing.
  for (int y = frame.height / 10; y < frame.height; ++y) {
    // The shirt reaches down to the bottom, but the upper tenth stays black. All 16 patches of the
    // upper edge are black and none shows a screen, so FindLitScreen returns nothing, however blue
    // the rest is.
    for (int x = frame.width / 10; x < frame.width * 9 / 10; ++x) {
      uint8_t* const pixel = &dark.pixels[(size_t(y) * frame.width + x) * frame.channels];
      std::copy_n(std::array{40, 80, 180}.begin(), 3, pixel);
    }
  }
  WritePng(Path("shirt.png"), dark);
  Start("-o black dark0.png shirt.png");
  EXPECT_EQ(ExitStatus(), 0);
  EXPECT_THAT(Read("said"), HasSubstr("Backing colour 0,0,0, from the edges of the first frame"));
}

}  // namespace
