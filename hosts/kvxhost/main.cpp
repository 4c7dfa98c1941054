// kvxhost plays the video program around the keying library: it keys a sequence of PNG frames
// through the library's exports and writes the results.
//
// The first render of a shot has no backing colour yet: from it the library learns what the frames
// are like. Then come the settings file, the inputs, the backing colour and single settings, so
// that each can correct what came before it. Last comes the editing window, if asked for.

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <clocale>
#include <csignal>
#include <cstdio>
#include <deque>
#include <filesystem>
#include <future>
#include <map>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "backing.h"
#include "file_replacement.h"
#include "options.h"
#include "settings.h"
#include "shot.h"
#include "standard_streams.h"
#include "user_error.h"

namespace fs = std::filesystem;

namespace {

// Values of the control BGMode, which says what a composite is laid over.
enum { kOverSolidColor = 1, kOverImage = 2, kOverChecker = 4 };

// The folder for the results. It is made before the work, so that no editing is done in vain; what
// was made for it is removed again if it stays empty.
class ResultFolder {
 public:
  explicit ResultFolder(const fs::path& folder) {
    std::error_code error;
    for (fs::path at = folder; !at.empty() && !fs::exists(fs::symlink_status(at, error));
         at = at.parent_path()) {
      made_.push_back(at);
    }
    fs::create_directories(folder, error);
    if (error) throw UserError(folder.string() + ": " + error.message());
  }
  ResultFolder(const ResultFolder&) = delete;
  ResultFolder& operator=(const ResultFolder&) = delete;
  ~ResultFolder() {
    for (const fs::path& folder : made_) rmdir(folder.c_str());
  }

 private:
  std::vector<fs::path> made_;  // the innermost first
};

// Where each frame's result goes. Nothing may overwrite an input or another result.
std::vector<std::string> PlanResults(const Options& options) {
  std::vector<std::string> results;
  std::map<std::string, std::string> taken;  // by the file's identity
  for (const std::string& frame : options.frames) {
    results.push_back((options.folder / fs::path(frame).filename()).string());
    const auto [other, isNew] = taken.emplace(platform::FileIdentity(results.back()), frame);
    if (!isNew) {
      throw UserError("the results of " + other->second + " and " + frame +
                      " would overwrite each other");
    }
  }
  std::vector<std::string> sources = options.frames;
  sources.insert(sources.end(), options.inputs.begin(), options.inputs.end());
  sources.push_back(options.settings);
  for (const std::string& source : sources) {
    if (!source.empty() && taken.contains(platform::FileIdentity(source))) {
      throw UserError(source + " would be overwritten by a result: choose another folder");
    }
  }
  return results;
}

// A bad frame is better found now than after hours of work.
void CheckFrames(const std::vector<std::string>& frames) {
  const std::string size = SizeOf(ReadPngHeader(frames[0]));
  for (const std::string& frame : frames) {
    const std::string other = SizeOf(ReadPngHeader(frame));
    if (other != size)
      throw UserError(frame + " is " + other + ", but " + frames[0] + " is " + size);
  }
}

// One line on a terminal that says how far the work is.
class Progress {
 public:
  explicit Progress(size_t frames) : frames_(frames) {}
  ~Progress() { Clear(); }

  void Show(size_t index, const std::string& frame) {
    Clear();
    const std::string name = fs::path(frame).filename();
    // A line that doesn't fit the terminal could not be cleared.
    if (terminal_) std::fprintf(stderr, "%zu of %zu  %.50s", index + 1, frames_, name.c_str());
  }

 private:
  void Clear() {
    if (terminal_) std::fputs("\r\033[K", stderr);
  }

  size_t frames_;
  bool terminal_ = isatty(STDERR_FILENO);
};

// Ctrl-C ends the work after the frames in progress, so that no half of a result stays behind. The
// second one ends it at once.
class Interruption {
 public:
  Interruption() {
    struct sigaction action = {};
    action.sa_handler = [](int signal) { signal_ = signal; };
    action.sa_flags = static_cast<int>(SA_RESETHAND);
    for (size_t i = 0; i < std::size(kSignals); ++i) {
      sigaction(kSignals[i], nullptr, &before_[i]);
      // The signal may be ignored from the start, as nohup arranges it.
      if (before_[i].sa_handler != SIG_IGN) sigaction(kSignals[i], &action, nullptr);
    }
  }
  Interruption(const Interruption&) = delete;
  Interruption& operator=(const Interruption&) = delete;
  ~Interruption() {
    for (size_t i = 0; i < std::size(kSignals); ++i) sigaction(kSignals[i], &before_[i], nullptr);
  }

  static int Signal() { return signal_; }  // 0: none has come

 private:
  static constexpr int kSignals[] = {SIGINT, SIGTERM, SIGHUP};
  static inline volatile std::sig_atomic_t signal_ = 0;
  struct sigaction before_[std::size(kSignals)];
};

// Says, after a render, what the settings lack to make the image that is wanted; null when nothing.
// In place of such an image the library puts out the frame as it is.
const char* WhyUnkeyed(Shot& shot) {
  const bool classic = shot.controls[KEL_ALGORITHM] == kClassicAlgorithm;
  switch (KelGetOutputBufferIndex(shot.controls)) {
    case kShadowMatte:
      if (shot.controls[KEL_SHADOW] && shot.controls[KEL_SCREEN_CORRECT] && !classic)
        return nullptr;
      return "a shadow matte needs ScreenCorrect=1 and Shadow=1, and not the classic algorithm";
    case kComposite: {
      const int background = KelInputIsEnabled(shot.controls, KEL_BACKGROUND);
      if (classic || (shot.controls[KEL_COMPOSITE] && background >= kOverSolidColor &&
                      background <= kOverChecker))
        return nullptr;
      return "a composite needs Composite=1 and a BGMode from 1 to 4";
    }
    default:
      return nullptr;
  }
}

// Returns the number of frames that were keyed: fewer than there are after an interruption.
size_t KeyFrames(Shot& shot, const std::vector<std::string>& frames,
                 const std::vector<std::string>& results) {
  // To compress a result takes longer than to key it.
  const size_t mostWriters = std::clamp(std::thread::hardware_concurrency(), 1u, 8u);
  std::deque<std::future<void>> writers;
  const auto finishOne = [&] {
    writers.front().get();
    writers.pop_front();
  };
  const Interruption interruption;
  Progress progress(frames.size());
  size_t i = 0;
  for (; i < frames.size() && !interruption.Signal(); ++i) {
    progress.Show(i, frames[i]);
    if (i > 0) shot.GoTo(i);
    Picture result = shot.Render();
    if (const char* reason = WhyUnkeyed(shot))
      throw UserError(std::string("nothing was keyed: ") + reason);
    if (writers.size() == mostWriters) finishOne();
    writers.push_back(
        std::async(std::launch::async,
                   [path = results[i], picture = std::move(result)] { WritePng(path, picture); }));
  }
  while (!writers.empty()) finishOne();
  return i;
}

int FullScale(const Shot& shot) { return (1 << shot.Frame().depth) - 1; }

// Calls look(frame) for some frames after the first, spread over the shot, until it returns true. Returns how many
// frames were chosen, with damaged ones and those after the last call.
template <typename Look>
size_t LookAhead(const Shot& shot, const Look& look) {
  constexpr size_t kMostLooks = 5;
  const size_t last = shot.CountFrames() - 1, looks = std::min(last, kMostLooks);
  for (size_t i = 1; i <= looks; ++i) {
    try {
      if (look(shot.ReadFrame(last * i / looks))) break;
    } catch (const std::runtime_error&) {
      // A damaged frame is told when it is to be keyed.
    }
  }
  return looks;
}

// `first` is what the first frame shows at its edges. Where that is black, as in a shot that fades in, the screen
// counts that half of the later frames show, and its brightest colour. A screen in little light counts at once: its
// colour keys brighter frames, too, but a brighter one doesn't key the dark frames.
Color BackingOf(const Shot& shot, const Color& first) {
  if (!IsBlack(first, FullScale(shot))) return first;
  std::vector<Color> screens;
  const size_t looks = LookAhead(shot, [&](const Picture& frame) {
    if (const auto screen = FindLitScreen(frame)) screens.push_back(*screen);
    return false;
  });
  if (screens.empty() || 2 * screens.size() < looks) return first;
  return *std::ranges::max_element(screens, {}, std::ranges::max);
}

void SayBacking(const Color& color, const char* source) {
  std::printf("Backing colour %d,%d,%d, from %s (--backing sets another)\n", color[0], color[1],
              color[2], source);
  std::fflush(stdout);
}

void ChooseBacking(Shot& shot) {
  const Color first = GuessBacking(shot.Frame()), guess = BackingOf(shot, first);
  SayBacking(guess, guess == first ? "the edges of the first frame" : "the edges of a later frame");
  SetBacking(shot.controls, guess, FullScale(shot));
}

// Whether the settings are for a screen that the shot doesn't have. The first frame alone can't tell: somebody in blue
// may fill it, or the screen, such as that of a telephone, comes into the picture later.
bool AreForAnotherScreen(const Shot& shot) {
  if (!ShowsAnotherScreen(shot.controls, shot.Frame())) return false;
  bool isSeen = false;
  LookAhead(shot,
            [&](const Picture& frame) { return isSeen = ShowsBacking(shot.controls, frame); });
  return !isSeen;
}

void SayMissing(const char* name, const char* option) {
  std::fprintf(stderr, "kvxhost: the settings are for a %s, and there is none: give it with %s\n",
               name, option);
}

// The settings may be those of a shot that had more inputs. A key made with them looks different
// without.
void DisableMissingInputs(Shot& shot) {
  constexpr struct {
    int slot;
    const char *name, *option;
  } kInputs[] = {{KEL_CLEAN_PLATE, "clean plate", "--plate"},
                 {KEL_GARBAGE_MATTE, "garbage matte", "--garbage"},
                 {KEL_HOLDOUT_MATTE, "holdout matte", "--holdout"}};
  for (const auto& [slot, name, option] : kInputs) {
    if (shot.Has(slot) || !KelInputIsEnabled(shot.controls, slot)) continue;
    KelDisableInput(shot.controls, slot);
    SayMissing(name, option);
  }
  // Over a missing image, the library shows a checkerboard.
  if (shot.Has(KEL_BACKGROUND) || KelInputIsEnabled(shot.controls, KEL_BACKGROUND) != kOverImage)
    return;
  KelDisableInput(shot.controls, KEL_BACKGROUND);
  if (KelGetOutputBufferIndex(shot.controls) == kComposite) {
    KelSetOutputBufferIndex(kProcessedForeground, shot.controls);
    SayMissing("background", "--background");
  }
}

// A colour in numbers for 8 bits is almost black in frames of 16 bits, where each is 257 times as large.
void WarnOfSmallNumbers(const Color& backing, int fullScale) {
  const int largest = std::ranges::max(backing);
  if (fullScale == 255 || largest == 0 || largest > 255) return;
  const auto [r, g, b] = backing;
  std::fprintf(stderr,
               "kvxhost: the backing colour %d,%d,%d is almost black in frames of 16 bits; "
               "if it is meant for 8 bits, give --backing %d,%d,%d\n",
               r, g, b, r * 257, g * 257, b * 257);
}

void ApplyOptions(Shot& shot, const Options& options) {
  const BackingDefaults defaults(shot.controls);
  // A background is for the composite, unless settings that are over one choose another image.
  const bool hasBackground = !options.inputs[KEL_BACKGROUND].empty();
  if (hasBackground) KelSetOutputBufferIndex(kComposite, shot.controls);
  if (!options.settings.empty()) defaults.LoadSettings(options.settings);
  if (hasBackground && KelInputIsEnabled(shot.controls, KEL_BACKGROUND) != kOverImage)
    KelSetOutputBufferIndex(kComposite, shot.controls);
  // The settings may be of a shot without a garbage matte. Transparent parts are cut all the same.
  if (shot.Has(KEL_GARBAGE_MATTE)) KelEnableInput(shot.controls, KEL_GARBAGE_MATTE);
  for (int slot = KEL_CLEAN_PLATE; slot <= KEL_HOLDOUT_MATTE; ++slot) {
    if (!options.inputs[slot].empty()) shot.Load(slot, options.inputs[slot]);
  }
  if (options.backing) {
    SetBacking(shot.controls, *options.backing, FullScale(shot));
    WarnOfSmallNumbers(*options.backing, FullScale(shot));
  } else if (KelNoBacking(shot.controls)) {
    ChooseBacking(shot);
    // The window reads the preferences for a shot without a backing only, and now there is one.
    if (options.edit && options.settings.empty()) LoadPreferences(shot.controls);
  } else if (AreForAnotherScreen(shot)) {
    std::fprintf(stderr,
                 "kvxhost: the settings are for a %s backing, which the shot doesn't have\n",
                 NameOfBacking(shot.controls));
    ChooseBacking(shot);
  } else {
    // The user is told: a backing colour of another camera or light leaves haze.
    SayBacking(GetBacking(shot.controls, FullScale(shot)), "the settings");
  }
  defaults.Fill();
  if (options.edit) ApplySetting(shot.controls, {"CurrBuff", {kComposite}});
  for (const Setting& setting : options.single) ApplySetting(shot.controls, setting);
  const bool isComposite = KelGetOutputBufferIndex(shot.controls) == kComposite;
  if (hasBackground && !options.settings.empty() && !isComposite)
    std::fputs("kvxhost: the settings choose no composite (--set OutBuff=23 does)\n", stderr);
  DisableMissingInputs(shot);
}

void Edit(Shot& shot, bool hasBackground) {
  // Where there is no display, the library has said so.
  if (!shot.Edit()) throw UserError("the editing window did not end with OK: nothing was written");
  // To reset all controls forgets the backing, and without one nothing would be keyed.
  if (KelNoBacking(shot.controls)) {
    const BackingDefaults defaults(shot.controls);
    ChooseBacking(shot);
    defaults.Fill();
  }
  DisableMissingInputs(shot);  // the window may have loaded settings
  // The window may show the subject over anything, also over a background of its own: for the next run, the settings
  // tell whether this one had a --background.
  if (KelGetOutputBufferIndex(shot.controls) != kComposite)
    (hasBackground ? KelEnableInput : KelDisableInput)(shot.controls, KEL_BACKGROUND);
}

// Saves the settings beside the results, under the name of the first frame. Files that are there already stay.
void SaveSettings(Shot& shot, const Options& options) {
  const std::string start = options.folder / fs::path(options.frames[0]).stem();
  std::string path = start + ".kvx";
  FILE* file;
  for (int count = 2; !(file = std::fopen(path.c_str(), "wx")) && errno == EEXIST; ++count)
    path = start + "-" + std::to_string(count) + ".kvx";
  if (file) std::fclose(file);
  if (file && KelSaveControls(shot.controls, path.c_str())) {
    std::printf("Settings saved as %s (--settings takes it)\n", path.c_str());
    std::fflush(stdout);
    return;
  }
  if (file) std::remove(path.c_str());
  std::fprintf(stderr, "kvxhost: the settings can't be saved as %s\n", path.c_str());
}

// Outside the editing window the classic algorithm ignores BGMode: it composites over the
// background image, and without one puts out the subject alone.
bool NeedsDrawnBackground(Shot& shot) {
  const bool isOverImage =
      shot.Has(KEL_BACKGROUND) && KelInputIsEnabled(shot.controls, KEL_BACKGROUND) == kOverImage;
  return shot.controls[KEL_ALGORITHM] == kClassicAlgorithm &&
         KelGetOutputBufferIndex(shot.controls) == kComposite && !isOverImage;
}

// Programs that know no alpha may leave it at 0, where the user sees a picture.
void WarnOfTransparency(const Picture& frame, const std::string& name) {
  if (IsOpaque(frame)) return;
  const Picture alpha = Component(frame, 3);
  if (std::ranges::count(alpha.pixels, 0) == std::ssize(alpha.pixels))
    std::fprintf(stderr, "kvxhost: %s is transparent everywhere: nothing of it will be left\n",
                 name.c_str());
}

void Run(const Options& options) {
  auto start = std::chrono::steady_clock::now();
  CheckFrames(options.frames);
  const ResultFolder folder(options.folder);
  const std::vector<std::string> results = PlanResults(options);

  Shot shot(options.frames);
  WarnOfTransparency(shot.Frame(), options.frames[0]);
  shot.Render();
  ApplyOptions(shot, options);
  if (options.edit) {
    Edit(shot, !options.inputs[KEL_BACKGROUND].empty());
    SaveSettings(shot, options);  // before the work, which may fail
    start = std::chrono::steady_clock::now();
  }

  if (NeedsDrawnBackground(shot)) shot.DrawBackground();
  const size_t keyed = KeyFrames(shot, options.frames, results);
  const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
  std::printf("%zu %s keyed into %s in %.1f s\n", keyed, keyed == 1 ? "frame" : "frames",
              options.folder.c_str(), seconds.count());
  if (keyed < results.size())
    throw UserError("interrupted before frame " + std::to_string(keyed + 1) + " of " +
                    std::to_string(results.size()));
}

}  // namespace

int main(int count, char** words) {
  platform::OccupyStandardStreams();
  std::setlocale(LC_CTYPE, "");  // for what is typed into the editing window
  const std::span<char*> arguments(words + 1, words + count);
  if (arguments.empty() || std::ranges::count(arguments, std::string_view("--help"))) {
    std::fputs(kUsage, arguments.empty() ? stderr : stdout);
    return arguments.empty() ? 2 : 0;
  }
  try {
    Run(ParseOptions(count, words));
    return 0;
  } catch (const std::bad_alloc&) {
    std::fputs("kvxhost: not enough memory\n", stderr);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "kvxhost: %s\n", error.what());
  }
  // Raises the signal again, so that the parent process learns that it ended the program.
  if (Interruption::Signal()) {
    std::fflush(stdout);
    std::raise(Interruption::Signal());
  }
  return 1;
}
