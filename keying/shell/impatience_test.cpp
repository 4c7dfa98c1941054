// An impatient user must get the same result as a patient one: random clicks are made in two
// windows. One rests after every click. In the other, clicks come while it renders. ROUNDS=1000
// SEED=5 in the environment plays 1000 rounds of clicks, from the fifth on; without them, the
// rounds are played that once failed.

#include <tk.h>
#undef None  // X11's macros are names in Google Test
#undef Bool

#include <cstdlib>
#include <deque>
#include <functional>
#include <numeric>
#include <random>
#include <vector>

#include "test_window.h"

namespace kvx {
namespace {

constexpr Size kShot{96, 64}, kDisplay{200, 120};  // both small: that is painted soon

// A subject with soft edges before a backing with noise. All frames differ.
Picture<uint8_t> NoisyShot(int frame) {
  // The frame number is the seed, so both users get the same pixels in each run and a difference
  // can't come from the pictures.
  std::mt19937 random(frame);
  Picture<uint8_t> shot(kShot.width, kShot.height, 3);
  for (int y = 0; y < kShot.height; ++y) {
    for (int x = 0; x < kShot.width; ++x) {
      // 0 to 2 in frame 0, 0 to 8 in frame 1, 0 to 14 in frame 2.
      const int noise = int(random() % (3 + 6 * frame));
      // The top 13 rows show pure backing. Below them the subject is solid up to 17 columns from
      // its centre, as 13 * 20 is cut to 255, and fades to 0 at 30 columns. The centre moves from
      // column 40 in frame 0 to 48 in frame 2. So a click at {8, 8} hits backing in all three
      // frames.
      const int opacity = y > 12 ? std::clamp((30 - std::abs(x - 40 - 4 * frame)) * 20, 0, 255) : 0;
      const auto mix = [&](int subject, int backing) {
        return uint8_t((subject * opacity + backing * (255 - opacity)) / 255);
      };
      shot.SetPixel(x, y,
                    {mix(200, 30 + noise), mix(90 + y, 60 + noise + 5 * frame),
                     mix(60 + x / 2, 200 - x / 3 - noise)});
    }
  }
  return shot;
}

// sample_backing has to stay first: the test of random clicks picks it as kFirstTool to get a key.
constexpr const char* kTools[] = {"sample_backing", "match_color", "add_overlay",  "remove_overlay",
                                  "fill_matte",     "hold_detail", "remove_noise", "remove_spill",
                                  "restore_spill",  "tint_shadow"};

// Must stay above the number of entries in kOthers, as both lists share the Tcl array `clicks`.
constexpr size_t kFirstTool = 100;  // among the clicks on other widgets

// The scripts that other widgets run when they are clicked.
constexpr const char* kOthers[] = {
    "press_key f",
    "press_key m",
    "press_key c",
    "press_key s",
    "press_key p",
    "press_key S",
    "press_key l",
    "press_key M",
    "press_key N",
    "press_key R",
    "press_key i",
    "press_key 2",
    "press_key Y",
    "press_key t",
    "press_key w",
    "press_key z",
    "press_key <",
    "press_key >",
    "press_key >",
    "go_to_frame 0",
    "go_to_frame 2",
    "undo_proc",
    "undo_proc",
    "redo_proc",
    "go_to_step [expr {([lindex [.list get end] 0] + 1) / 2}]",
    "resetmm_proc",
    "resetcu_proc",
    "resetall_proc",
    "toggle_split across",
    "toggle_split down",
    "chkr_proc",
    "PrxyAuto_proc",
    "PrxyHalf_proc",
    "mf_[expr {[is_classic] ? {off} : {on}}]_proc",
    "cu_[expr {[getCleanup] ? {on} : {off}}]_proc",
    "spl_[expr {[getFlare] ? {on} : {off}}]_proc",
    "sc_[expr {[getScreenCorrect] ? {on} : {off}}]_proc",
    "set_user_value MatteDensity MatteDensity 140; commit_user_value MatteDensity MatteDensity",
    "set_user_value CleanUp CleanUp 60; commit_user_value CleanUp CleanUp"};

// Start opens a window on frame 0, and Play sends it clicks as Tk events and returns the outcome
// as text. What sets a quick user apart is duringRender, through which Play slips events into a
// render that is under way.
class ImpatienceTest : public WindowTest {
 protected:
  using Events = std::deque<std::string>;  // in the words of `event generate`

  // The callback uses the offset as an index without a check, so it must be 0, 1 or 2.
  void SetUp() override {
    WindowTest::SetUp();
    for (int i = 0; i < 3; ++i) frames.push_back(NoisyShot(i));
    hostCallbacks.changeFrame = [](KelImg** slots, int offset) {
      slots[kForeground] = &frames[size_t(offset)].image;
      return 0;
    };
  }
  // The window goes first, since the host's image slots point into `frames`.
  void TearDown() override {
    WindowTest::TearDown();
    frames.clear();
  }

  void Start() {
    window.reset();
    controls.ResetAll();
    controls.SetLogging(1);
    KelSetFrameInfo(block, 0, 0, 2);
    images[kForeground] = &frames[0].image;
    Open();
    Do(FormatText("size_display %d %d; press_key z", kDisplay.width, kDisplay.height));
    // The frame stands for all other widgets.
    Do("setDynaProxy 0; setProxy 1; setSampleDot 0; redraw; frame .other;"
       "place .other -x 0 -y 0 -width 1 -height 1; bind .other <ButtonPress-1> {eval $clicks(%x)}; "
       "update");
    // The x of an event is no position here but the index of its script. The braces put off the
    // substitution until the click, so that a script such as the one with go_to_step sees the
    // state of that moment.
    for (size_t i = 0; i < std::size(kOthers); ++i)
      Do(FormatText("set clicks(%zu) {%s}", i, kOthers[i]));
    for (size_t i = 0; i < std::size(kTools); ++i)
      Do(FormatText("set clicks(%zu) {choose_tool %s}", kFirstTool + i, kTools[i]));
  }

  static Events ClickOther(size_t number) {
    return {FormatText(".other <ButtonPress-1> -x %zu", number)};
  }
  // A drag with the tool that is chosen, or a click.
  static Events Use(Point from, Point to) {
    // The shot is in the middle of the display, 52 columns and 28 rows from its corner, so {8, 8}
    // becomes 60, 36.
    const auto at = [](const char* event, Point place) {
      return FormatText(".cdisplay <%s> -x %d -y %d", event,
                        (kDisplay.width - kShot.width) / 2 + place.x,
                        (kDisplay.height - kShot.height) / 2 + place.y);
    };
    return {at("Motion", from), at("ButtonPress-1", from), at("B1-Motion", to),
            at("B1-ButtonRelease-1", to)};
  }

  // A few clicks that somebody quick makes in one go.
  static std::vector<Events> RandomClicks(std::mt19937& random) {
    // Gives columns 6 to 89 and rows 6 to 57.
    const auto place = [&] {
      constexpr int kHandles = 6;  // lie so near to the edges
      return Point{kHandles + int(random() % (kShot.width - 2 * kHandles)),
                   kHandles + int(random() % (kShot.height - 2 * kHandles))};
    };
    std::vector<Events> clicks;
    // Makes 2 to 6 actions. One with a tool adds two entries, the choice and the use, so that a
    // render can come between them.
    for (size_t left = 2 + random() % 5; left > 0; --left) {
      // Of 20 kinds, one is the colour box, one the crop guide, eight are other widgets and ten
      // are tools.
      const int kind = int(random() % 20);
      if (kind == 0) {
        clicks.push_back({FormatText(".ccolorbox <ButtonPress-1> -x %d -y %d",
                                     10 + int(random() % 250), 70 + int(random() % 140))});
      } else if (kind == 1) {
        // This starts at 51, 8 in the display, just outside the shot's left edge and above its
        // top.
        clicks.push_back(Use({-1, -20}, place()));  // the left crop guide
      } else if (kind < 10) {
        clicks.push_back(ClickOther(random() % std::size(kOthers)));
      } else {
        clicks.push_back(ClickOther(kFirstTool + random() % std::size(kTools)));
        const Point from = place();
        clicks.push_back(Use(from, random() % 2 ? from : place()));
      }
    }
    return clicks;
  }

  // Returns all settings, the history and the picture at the end. A quick user's clicks come at any
  // moment of the renders that those before them cause.
  std::string Play(const std::vector<Events>& clicks, bool isQuick, unsigned seed) {
    Events events;
    // With `-when tail` the event joins Tk's queue and is handled when the event loop next runs,
    // not within this call.
    const auto post = [&] {
      Do("event generate " + events.front() + " -when tail");
      events.pop_front();
    };
    // Goes on until no `after` script is pending, since a render may be put off to a timer. A
    // script that keeps scheduling itself would hang the test here.
    const auto rest = [&] { Do("update; while {[after info] ne {}} {after 1; update}"); };
    std::mt19937 random(seed);
    // Posts a random number of events, often none: it goes on with a chance of two in three. For a
    // patient user it does nothing.
    duringRender = [&] {
      while (isQuick && !events.empty() && random() % 3) post();
    };
    // For the quick user this loop merely fills the queue. The patient one has each click handled
    // to its end before the next.
    for (const Events& click : clicks) {
      events.insert(events.end(), click.begin(), click.end());
      while (!isQuick && !events.empty()) post();
      if (!isQuick) rest();
    }
    // The first event sets off the renders that draw in more. Those that no render took are posted
    // here one by one.
    while (!events.empty()) {
      post();
      rest();
    }
    // The old function refers to locals of this call, and the script below may render again, as
    // may later ones after the return.
    duringRender = [] {};
    // With these, what is on display depends on the moment.
    Do("if {[getSuspendRendering]} {press_key i}; if {[getDynaProxy]} PrxyFull_proc; update");

    std::string result;
    for (size_t entry = 0; entry < KEL_CONTROLS; ++entry) {
      if (IsHistoryControl(entry))
        result +=
            FormatText("%s %d\n", ControlTable::GetLabel(entry), int(controls.GetValue(entry)));
    }
    result += Do("list [getCurrBuff] [getSplit] [getMouseTool] [getFrameOffset]") + "\n";
    result += Do("join [.list get 0 end] \\n") + "\n";
    // The hex digits form one line, so a picture that differs adds a single line to Differences.
    return result + Do("binary encode hex [.idisplay data -format ppm]");
  }

  // Must be callable at any time: renders outside Play call it too, and an empty std::function
  // would throw.
  std::function<void()> duringRender = [] {};
  // Static because the callback in SetUp captures nothing.
  static inline std::vector<Picture<uint8_t>> frames;
};

// The lines that differ, shortened.
std::string Differences(const std::string& a, const std::string& b) {
  std::istringstream first(a), second(b);
  std::string text;
  // The comma makes both reads happen before the test, so the loop runs until both texts have
  // ended.
  for (std::string x, y; std::getline(first, x), std::getline(second, y), first || second;) {
    if (x != y) text += x.substr(0, 60) + " | " + y.substr(0, 60) + "\n";
  }
  return text;
}

std::vector<unsigned> Seeds() {
  const char* const rounds = std::getenv("ROUNDS");
  const char* const first = std::getenv("SEED");
  if (!rounds && !first) return {1483, 3348, 3440, 70169};
  // SEED alone plays that one round; ROUNDS alone starts from 1. ROUNDS=3 SEED=5 gives 5, 6 and 7.
  std::vector<unsigned> seeds(rounds ? std::atoi(rounds) : 1);
  std::iota(seeds.begin(), seeds.end(), first ? std::atoi(first) : 1);
  return seeds;
}

TEST_F(ImpatienceTest, ClicksDuringRendersDoWhatTheyDoBetweenThem) {
  constexpr size_t kRoundsOfAWindow = 20;
  const std::vector<unsigned> seeds = Seeds();
  for (size_t from = 0; from < seeds.size(); from += kRoundsOfAWindow) {
    std::vector<std::string> patient;
    // The patient user must come first, as the quick one's results are compared with those in
    // `patient`.
    for (const bool isQuick : {false, true}) {
      Start();
      // Start has made a new window, so the hook is needed anew for each user. It runs
      // duringRender whenever a render reports progress, then passes the arguments on to the real
      // procedure.
      window->GetWindow().Define("hurry", "", [&](CommandCall&) { duringRender(); });
      Do("rename update_progress show_progress;"
         "proc update_progress args {hurry; show_progress {*}$args}");
      for (size_t round = from; round < std::min(from + kRoundsOfAWindow, seeds.size()); ++round) {
        const unsigned seed = seeds[round];
        std::mt19937 random(seed);
        // Up to 20 rounds share a window, so what the last one left has to be cleared before the
        // next.
        Do("if {[getNodeView]} {press_key N}; if {[getOutlineView]} {press_key M}; setSplit 0;"
           "setSuspendRendering 0; PrxyFull_proc; go_to_frame 0; resetall_proc; press_key z; "
           "press_key f; update");
        // Now and then there is no key.
        std::string result;
        // Both users sample the backing patiently, so that only the clicks after it are put to the
        // test. Of the default seeds, 3440 is divisible by 8 and goes without a key.
        if (seed % 8) result = Play({ClickOther(kFirstTool), Use({8, 8}, {8, 8})}, false, seed);
        const std::vector<Events> clicks = RandomClicks(random);
        result += Play(clicks, isQuick, seed);
        if (!isQuick) {
          patient.push_back(result);
          continue;
        }
        const std::string differences = Differences(patient[round - from], result);
        EXPECT_EQ(differences, "") << "SEED=" << seed << " " << testing::PrintToString(clicks);
        // Leaves this window's rounds; the next batch starts with a new window.
        if (!differences.empty()) break;  // the rest would begin with them
      }
    }
  }
}

// The same click is made after the change of frame, during it, and during it with the window
// closed at once by accepting or discarding.
TEST_F(ImpatienceTest, AClickRightAfterAChangeOfFrameWaitsForThatFrame) {
  std::string click = "choose_tool remove_noise";
  for (const std::string& event : Use({80, 50}, {80, 50})) click += "; event generate " + event;
  // The tool changes right after the click, which must still act as remove_noise even if it has to
  // wait.
  click += "; choose_tool pan";
  const auto start = [&] {
    Start();
    Do("choose_tool sample_backing");
    for (const std::string& event : Use({8, 8}, {8, 8})) Do("event generate " + event);
  };
  start();
  Do("go_to_frame 2; " + click);
  const int expected = controls.GetCleanUp();
  // 100 is the value without the click, so an equal result would prove nothing below.
  EXPECT_GT(expected, 100);

  start();
  // The `after 0` script runs once go_to_frame lets the event loop run. wasBusy shows that this
  // was in mid-render; otherwise nothing would have had to wait.
  Do("after 0 {set wasBusy [kvx_isLocked]; " + click + "}; go_to_frame 2");
  EXPECT_EQ(Do("set wasBusy"), "1");
  EXPECT_EQ(controls.GetCleanUp(), expected);
  EXPECT_EQ(controls.GetMouseTool(), kPan);

  start();
  Do("after 0 {" + click + "; accept_changes}; go_to_frame 2");
  EXPECT_TRUE(window->Run());
  EXPECT_EQ(controls.GetCleanUp(), expected);

  start();
  Do("after 0 {" + click + "; discard_changes}; go_to_frame 2");
  EXPECT_FALSE(window->Run());
  EXPECT_EQ(controls.GetCleanUp(), 100) << "nobody waits for it any more";
}

TEST_F(ImpatienceTest, AFileDialogTakesInputWhateverWaitsBehindIt) {
  Start();
  // When the dialog appears, a click on its name field closes it. If that click is held back, the
  // timer finds the dialog open after 300 ms, notes it in isStuck and closes it, so the test ends
  // either way. vwait waits for a new write, hence the check that isStuck isn't set yet.
  Do("after 0 {set wasBusy [kvx_isLocked]; between_renders load_settings_file; interrupt kvx_undo};"
     "bind .ffiledialog.name <ButtonPress-1> {close_file_dialog {}};"
     "bind .ffiledialog <Map> {event generate .ffiledialog.name <ButtonPress-1> -when tail;"
     "  after 300 {set isStuck [expr {$openDialogs ne {}}]; close_file_dialog {}}};"
     "go_to_frame 2; if {![info exists isStuck]} {vwait isStuck}");
  EXPECT_EQ(Do("set wasBusy"), "1");
  EXPECT_EQ(Do("set isStuck"), "0");
}

TEST_F(ImpatienceTest, TheCloseButtonKnowsOfAClickThatWaits) {
  Start();
  // Sends what an X11 window manager sends when its close button is clicked. The event goes to the
  // end of the queue, so it is handled after the script that posts it.
  window->GetWindow().Define("click_close", "", [&](CommandCall&) {
    const Tk_Window main = window->GetWindow().FindWidget(".");
    XEvent event{};
    event.xclient.type = ClientMessage;
    event.xclient.display = Tk_Display(main);
    event.xclient.window = Tk_WindowId(main);
    event.xclient.message_type = Tk_InternAtom(main, "WM_PROTOCOLS");
    event.xclient.format = 32;
    event.xclient.data.l[0] = long(Tk_InternAtom(main, "WM_DELETE_WINDOW"));
    Tk_QueueWindowEvent(&event, TCL_QUEUE_TAIL);
  });
  std::string click = "choose_tool sample_backing";
  for (const std::string& event : Use({8, 8}, {8, 8})) click += "; event generate " + event;
  Do("after 0 {set wasBusy [kvx_isLocked]; " + click + "; click_close}; go_to_frame 2; update");
  EXPECT_EQ(Do("set wasBusy"), "1");
  // Start has reset the controls, so the work to be lost is the click that still waits.
  EXPECT_EQ(Do("set openDialogs"), "fconfirm") << "it asks before work is lost";
}

}  // namespace
}  // namespace kvx
