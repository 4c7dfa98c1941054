// kvxhost plays the video program around the keying library: it keys a sequence of PNG frames
// through the library's exports and writes the results.
//
// The first render of a shot has no backing colour yet: from it the library learns what the frames
// are like. Then come the settings file, the inputs, the backing colour and single settings, so
// that each can correct what came before it.

#include <unistd.h>

#include <algorithm>
#include <array>
#include <cctype>
#include <cerrno>
#include <charconv>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <filesystem>
#include <fstream>
#include <future>
#include <memory>
#include <optional>
#include <ranges>
#include <set>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "frame_memory.h"
#include "kvx32.h"
#include "png_file.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* kUsage =
    R"(kvxhost keys PNG frames: it takes the backing out of a shot and puts a new background in.

  kvxhost [OPTIONS] -o DIR FRAME.png...

  -o DIR              the folder for the results, which keep the names of the frames
  --background B.png  composites over this picture; without it the results are the subject alone,
                      transparent where the backing was
  --plate P.png       the backing without the subject
  --garbage G.png     a matte: only what it covers is kept
  --holdout H.png     a matte: what it covers is never keyed
  --settings FILE     a settings file of the keying library
  --backing R,G,B     the colour of the backing, in the range of the frames (0 to 255, or 65535);
                      without it that of the settings file, else the average of the corners of the
                      first frame
  --set Control=value[,value,value]
                      one setting, as in a settings file; may be repeated. A name that there is
                      not is answered with those there are.
)";

const std::string kSeeHelp = "see kvxhost --help";

// What the user asked for and can't have. The text is for them.
struct UserError : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Options

struct Setting {
  std::string control;
  std::vector<int> values;
};

struct Options {
  std::array<std::string, KEL_HOLDOUT_MATTE + 1> inputs;  // by slot; the foreground's stays empty
  std::string settings;
  std::optional<std::array<int, 3>> backing;
  std::vector<Setting> single;
  fs::path folder;
  std::vector<std::string> frames;
};

std::vector<int> ParseNumbers(const std::string& text, const std::string& option) {
  std::vector<int> numbers;
  const char* at = text.data();
  const char* end = at + text.size();
  for (;;) {
    int number;
    const auto [stop, error] = std::from_chars(at, end, number);
    if (error != std::errc{} || (stop != end && *stop != ',')) {
      throw UserError(option + ": '" + text + "' is not a list of whole numbers");
    }
    numbers.push_back(number);
    if (stop == end) return numbers;
    at = stop + 1;
  }
}

Setting ParseSetting(const std::string& text) {
  const size_t equals = text.find('=');
  const std::string control = text.substr(0, equals);
  const bool isName = !control.empty() && std::all_of(control.begin(), control.end(), [](char c) {
    return std::isalnum(static_cast<unsigned char>(c));
  });
  if (equals == std::string::npos || !isName) {
    throw UserError("--set " + text + ": write it as Control=value or Control=value,value,value");
  }
  return {control, ParseNumbers(text.substr(equals + 1), "--set " + control)};
}

Options ParseOptions(int count, char** words) {
  Options options;
  for (int i = 1; i < count; ++i) {
    const std::string word = words[i];
    if (word.size() < 2 || word[0] != '-') {
      options.frames.push_back(word);
      continue;
    }
    const auto value = [&]() -> std::string {
      if (i + 1 == count || !*words[i + 1]) throw UserError(word + " needs a value; " + kSeeHelp);
      return words[++i];
    };
    if (word == "-o") {
      options.folder = value();
    } else if (word == "--background") {
      options.inputs[KEL_BACKGROUND] = value();
    } else if (word == "--plate") {
      options.inputs[KEL_CLEAN_PLATE] = value();
    } else if (word == "--garbage") {
      options.inputs[KEL_GARBAGE_MATTE] = value();
    } else if (word == "--holdout") {
      options.inputs[KEL_HOLDOUT_MATTE] = value();
    } else if (word == "--settings") {
      options.settings = value();
    } else if (word == "--set") {
      options.single.push_back(ParseSetting(value()));
    } else if (word == "--backing") {
      const std::vector<int> color = ParseNumbers(value(), word);
      if (color.size() != 3) throw UserError("--backing takes three numbers: R,G,B");
      options.backing = {color[0], color[1], color[2]};
    } else {
      throw UserError("there is no option " + word + "; " + kSeeHelp);
    }
  }
  if (options.frames.empty()) throw UserError("no frames given; " + kSeeHelp);
  if (options.folder.empty()) throw UserError("no folder for the results given: -o DIR");
  return options;
}

// Where each frame's result goes. Nothing may overwrite an input or another result.
std::vector<std::string> PlanResults(const Options& options) {
  std::error_code error;
  fs::create_directories(options.folder, error);
  if (error) throw UserError(options.folder.string() + ": " + error.message());
  const fs::path folder = fs::canonical(options.folder);

  std::vector<std::string> results;
  std::set<fs::path> taken;
  for (const std::string& frame : options.frames) {
    const fs::path name = fs::path(frame).filename();
    if (!taken.insert(folder / name).second) {
      throw UserError("two frames are named " + name.string() +
                      ": their results would overwrite each other");
    }
    results.push_back((options.folder / name).string());
  }
  std::vector<std::string> sources = options.frames;
  sources.insert(sources.end(), options.inputs.begin(), options.inputs.end());
  for (const std::string& source : sources) {
    if (!source.empty() && taken.contains(fs::weakly_canonical(source))) {
      throw UserError(source + " would be overwritten by a result: choose another folder");
    }
  }
  return results;
}

std::string SizeOf(const Picture& picture) {
  return std::to_string(picture.width) + "x" + std::to_string(picture.height);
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

// Settings by command, the way the library reads them from files.

struct TemporaryFile {
  TemporaryFile() : path((fs::temp_directory_path() / "kvxhost.XXXXXX").string()) {
    const int file = mkstemp(path.data());
    if (file < 0) throw UserError(path + ": " + std::strerror(errno));
    close(file);
  }
  ~TemporaryFile() { std::remove(path.c_str()); }
  TemporaryFile(const TemporaryFile&) = delete;
  TemporaryFile& operator=(const TemporaryFile&) = delete;
  std::string path;
};

int RunCommands(int32_t* controls, const std::string& commands) {
  const TemporaryFile file;
  if (!(std::ofstream(file.path, std::ios::binary) << commands << std::flush)) {
    throw UserError(file.path + ": " + std::strerror(errno));
  }
  return KelExecuteCommands(nullptr, controls, file.path.c_str());
}

void LoadSettings(int32_t* controls, const std::string& path) {
  std::ifstream file(path);
  if (!file) throw UserError(path + ": " + std::strerror(errno));
  if (KelExecuteCommands(nullptr, controls, path.c_str()) == 0) return;

  // Which line was it? The one after the longest beginning of the file that works.
  std::vector<std::string> lines;
  for (std::string line; std::getline(file, line);) lines.push_back(line);
  if (lines.empty()) throw UserError(path + " can't be read");
  const auto works = [&](size_t count) {
    std::string commands;
    for (size_t i = 0; i < count; ++i) commands += lines[i] + "\n";
    ControlBlock scratch;
    KelInitControls(scratch);
    return RunCommands(scratch, commands) == 0;
  };
  const auto counts = std::views::iota(size_t{1}, lines.size());
  const size_t bad = std::ranges::partition_point(counts, works) - counts.begin();
  const bool isText = std::ranges::none_of(
      lines, [](const std::string& line) { return line.find('\0') != std::string::npos; });
  if (!isText) throw UserError(path + " is no settings file");
  throw UserError(path + ", line " + std::to_string(bad + 1) +
                  " is no setting: " + lines[bad].substr(0, 100));
}

// Says which controls a user may have meant by a name there is not: those that contain it, else
// all.
std::string SuggestControls(int32_t* controls, const std::string& name) {
  const auto lower = [](std::string text) {
    for (char& c : text) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
    return text;
  };
  const TemporaryFile file;
  KelSaveControls(controls, file.path.c_str());
  std::ifstream lines(file.path);
  std::string all, alike;
  for (std::string line; std::getline(lines, line);) {
    const std::string control = line.substr(3, line.find(' ') - 3);  // "setName value"
    all += " " + control;
    if (lower(control).find(lower(name)) != std::string::npos) alike += " " + control;
  }
  return alike.empty() ? "; there are" + all : "; there is" + alike;
}

void ApplySetting(int32_t* controls, const Setting& setting) {
  // Running commands resets these two.
  std::string commands = "setAlgorithm " + std::to_string(controls[KEL_ALGORITHM]) +
                         "\nsetBGMode " +
                         std::to_string(KelInputIsEnabled(controls, KEL_BACKGROUND)) + "\n";
  if (RunCommands(controls, commands + "get" + setting.control) != 0) {
    throw UserError("--set: there is no control '" + setting.control + "'" +
                    SuggestControls(controls, setting.control));
  }
  const std::string count = std::to_string(setting.values.size());
  if (RunCommands(controls, commands + "if {[llength [get" + setting.control + "]] != " + count +
                                "} {error count}") != 0) {
    throw UserError("--set: " + setting.control + " takes " +
                    (setting.values.size() == 1 ? "three values" : "one value"));
  }
  commands += "set" + setting.control;
  for (const int value : setting.values) commands += " " + std::to_string(value);
  RunCommands(controls, commands);
}

// The shot: the frame at hand and the other images, as the library sees them.

struct DestroyImage {
  void operator()(KelImg* image) const { KelDestroyImage(image); }
};

class Shot {
 public:
  explicit Shot(std::vector<std::string> frames) : frames_(std::move(frames)) {
    KelInitControls(controls);
    GoTo(0);
  }

  // Makes a frame the current one, and begins to read the next.
  void GoTo(size_t index) {
    Picture frame =
        ahead_.valid() && index == current_ + 1 ? ahead_.get() : ReadPng(frames_[index]);
    Put(KEL_FOREGROUND, InColor(std::move(frame)), frames_[index]);
    current_ = index;
    const int last = static_cast<int>(frames_.size()) - 1;
    KelSetFrameInfo(controls, 0, static_cast<int>(index), last);
    if (index + 1 < frames_.size()) {
      ahead_ = std::async(std::launch::async, ReadPng, frames_[index + 1]);
    }
  }

  // Shows the library a frame so many from the current one, which stays that.
  void Show(int offset) {
    const size_t index = current_ + static_cast<size_t>(offset);
    if (index >= frames_.size()) throw UserError("the shot has no such frame");
    Put(KEL_FOREGROUND, InColor(ReadPng(frames_[index])), frames_[index]);
  }

  const Picture& Frame() const { return pictures_[KEL_FOREGROUND]; }

  // Puts one of the other images into its slot.
  void Load(int slot, const std::string& path) {
    const bool isMatte = slot == KEL_GARBAGE_MATTE || slot == KEL_HOLDOUT_MATTE;
    Put(slot, isMatte ? AsMatte(ReadPng(path)) : ReadPng(path), path);
    KelEnableInput(controls, slot);
  }

  // Keys the frame. The result is transparent when it is the subject alone.
  Picture Render() {
    const int output = KelGetOutputBufferIndex(controls);
    if (output < 15 || output > 24) {
      throw UserError("OutBuff is " + std::to_string(output) +
                      ", but only the images 15 to 24 can be put out");
    }
    const bool transparent = output < 22 && output != 16 && output != 20;
    const Picture& frame = Frame();
    Picture result{.width = frame.width,
                   .height = frame.height,
                   .channels = transparent ? 4 : 3,
                   .depth = frame.depth,
                   .pixels = {}};
    // A shot that comes back unkeyed has no matte, and stays opaque.
    result.pixels.assign(result.RowBytes() * result.height, 0xFF);
    Put(KEL_OUTPUT, std::move(result), "the result");
    if (!KelRender(slots_, controls)) throw std::bad_alloc();
    // PNG wants colours as they are without their transparency.
    if (transparent) KelLumaPremul(slots_[KEL_OUTPUT]);
    slots_[KEL_OUTPUT] = nullptr;  // the pixels go to the caller
    records_[KEL_OUTPUT].reset();
    return std::move(pictures_[KEL_OUTPUT]);
  }

  ControlBlock controls;

 private:
  // All images have the size of the first frame, and get its depth.
  void Put(int slot, Picture picture, const std::string& name) {
    if (const Picture& frame = Frame(); frame.width) {
      if (picture.width != frame.width || picture.height != frame.height) {
        throw UserError(name + " is " + SizeOf(picture) + ", but " + frames_[0] + " is " +
                        SizeOf(frame));
      }
      picture = WithDepth(std::move(picture), frame.depth);
    }
    Picture& kept = pictures_[slot] = std::move(picture);
    records_[slot].reset(KelMakeImage(kept.pixels.data(), kept.depth == 8 ? KEL_8_BIT : KEL_16_BIT,
                                      kept.width, kept.height, kept.channels, 0, KEL_RGBA));
    slots_[slot] = records_[slot].get();
    if (!slots_[slot]) throw UserError(name + ": the library can't take this picture");
  }

  std::vector<std::string> frames_;
  size_t current_ = 0;
  std::future<Picture> ahead_;  // the frame after the current one
  std::array<Picture, KEL_OUTPUT + 1> pictures_;
  std::array<std::unique_ptr<KelImg, DestroyImage>, KEL_OUTPUT + 1> records_;
  ImageSlotArray slots_{};
};

// The library's callbacks carry no pointer of ours.
Shot* theShot;

template <int kSlot>
int LoadForLibrary(ImageSlotArray, const char* path) {
  try {
    theShot->Load(kSlot, path);
    return 0;
  } catch (const UserError&) {
    return -3;  // another size
  } catch (const std::exception&) {
    return -1;
  }
}

int ChangeFrameForLibrary(ImageSlotArray, int offset) {
  try {
    theShot->Show(offset);
    return 0;
  } catch (const std::exception&) {
    return 1;
  }
}

void SetCallbacks(Shot& shot) {
  theShot = &shot;
  KelAllocateBytesFunc(AllocateFrameMemory);
  KelFreeBytesFunc(FreeFrameMemory);
  KelGlueVersionFunc([](int) { return "kvxhost"; });
  KelChangeFrameFunc(ChangeFrameForLibrary);
  KelGetCleanPlateFunc(LoadForLibrary<KEL_CLEAN_PLATE>);
  KelGetBackgroundFunc(LoadForLibrary<KEL_BACKGROUND>);
  KelGetGarbageFunc(LoadForLibrary<KEL_GARBAGE_MATTE>);
  KelGetHoldoutFunc(LoadForLibrary<KEL_HOLDOUT_MATTE>);
}

// The mean of a small square in each corner: red, green, blue.
std::array<int, 3> AverageCorners(const Picture& frame) {
  const int side = std::max(1, std::min(frame.width, frame.height) / 32);
  std::array<int64_t, 3> sums{};
  for (int y = 0; y < 2 * side; ++y) {
    for (int x = 0; x < 2 * side; ++x) {
      const int column = x < side ? x : frame.width - 1 - (x - side);
      const int row = y < side ? y : frame.height - 1 - (y - side);
      const size_t pixel = (size_t(row) * frame.width + column) * frame.channels;
      for (int channel = 0; channel < 3; ++channel) sums[channel] += frame.At(pixel + channel);
    }
  }
  const int64_t count = int64_t{4} * side * side;
  return {int(sums[0] / count), int(sums[1] / count), int(sums[2] / count)};
}

// Green backings want other spill and noise settings than the factory's.
constexpr int kGreen = 1;
const std::vector<Setting> kGreenDefaults = {
    {"ClassicGate2", {0}}, {"ClassicGate1", {50}}, {"Gate2", {50}}, {"YCrCbVal", {50}}};

// Tells the library what the backing is: its strongest channel, or its brightness when it is grey.
void SetBacking(int32_t* controls, const std::array<int, 3>& color, int fullScale) {
  const auto [r, g, b] = color;
  for (const int component : color) {
    if (component < 0 || component > fullScale) {
      throw UserError("--backing: the numbers go from 0 to " + std::to_string(fullScale));
    }
  }
  enum { kBlack = 3, kGrey, kWhite };
  int& mono = controls[KEL_MONO] = 0;
  int& index = controls[KEL_COLOR_INDEX];
  if (std::abs(r - g) + std::abs(b - g) < fullScale / 10) {
    mono = (r + g + b) / 3 < fullScale / 2 ? kBlack : kWhite;
  } else if (b > r && b > g) {
    index = 0;
  } else if (g > r && g > b) {
    index = kGreen;
  } else if (r > g && r > b) {
    index = 2;
  } else {
    mono = kGrey;
  }
  if (mono) controls[KEL_ALGORITHM] = 0;

  int32_t* backing = controls + KEL_BACKING_COLOR;
  backing[0] = index == 2 ? b : r;
  backing[1] = index == kGreen ? b : g;
  backing[2] = index == kGreen ? g : index == 2 ? r : b;
  // Settings may have been made for pixels of another depth. The next render converts them all.
  if (const int64_t range = controls[KEL_PIX_MAX]; range > 0) {
    for (int i = 0; i < 3; ++i) {
      backing[i] = static_cast<int32_t>((backing[i] * range + fullScale / 2) / fullScale);
    }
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

void KeyFrames(Shot& shot, const std::vector<std::string>& frames,
               const std::vector<std::string>& results) {
  // To compress a result takes longer than to key it.
  const size_t mostWriters = std::clamp(std::thread::hardware_concurrency(), 1u, 8u);
  std::deque<std::future<void>> writers;
  const auto finishOne = [&] {
    writers.front().get();
    writers.pop_front();
  };
  Progress progress(frames.size());
  for (size_t i = 0; i < frames.size(); ++i) {
    progress.Show(i, frames[i]);
    if (i > 0) shot.GoTo(i);
    Picture result = shot.Render();
    if (writers.size() == mostWriters) finishOne();
    writers.push_back(
        std::async(std::launch::async,
                   [path = results[i], picture = std::move(result)] { WritePng(path, picture); }));
  }
  while (!writers.empty()) finishOne();
}

void Run(const Options& options) {
  const auto start = std::chrono::steady_clock::now();
  CheckFrames(options.frames);
  const std::vector<std::string> results = PlanResults(options);

  Shot shot(options.frames);
  SetCallbacks(shot);
  shot.Render();
  if (!options.settings.empty()) LoadSettings(shot.controls, options.settings);
  for (int slot = KEL_CLEAN_PLATE; slot <= KEL_HOLDOUT_MATTE; ++slot) {
    if (!options.inputs[slot].empty()) {
      shot.Load(slot, options.inputs[slot]);
    } else if (slot != KEL_BACKGROUND) {
      // The settings may be those of a shot that had one. There are other backgrounds than images.
      KelDisableInput(shot.controls, slot);
    }
  }
  if (!options.inputs[KEL_BACKGROUND].empty()) KelSetOutputBufferIndex(23, shot.controls);
  if (options.backing || KelNoBacking(shot.controls)) {
    SetBacking(shot.controls, options.backing ? *options.backing : AverageCorners(shot.Frame()),
               shot.Frame().depth == 8 ? 255 : 65535);
  }
  if (options.settings.empty() && shot.controls[KEL_COLOR_INDEX] == kGreen) {
    for (const Setting& setting : kGreenDefaults) ApplySetting(shot.controls, setting);
  }
  for (const Setting& setting : options.single) ApplySetting(shot.controls, setting);

  KeyFrames(shot, options.frames, results);
  const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
  std::printf("%zu %s keyed into %s in %.1f s\n", results.size(),
              results.size() == 1 ? "frame" : "frames", options.folder.c_str(), seconds.count());
}

}  // namespace

int main(int count, char** words) {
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
  return 1;
}
