/*
 * Turns the command line into an Options value in one pass from left to right. A word that starts
 * with a dash is an option and may take the next word as its value; other words are frames, kept
 * in their order. ParseNumbers and ParseSetting check how a value is written, not whether the
 * library knows the control. Repeated options overwrite the earlier value, except --set, which
 * collects its settings in order. Bad input ends the pass with a UserError, and no file is opened
 * here.
 */
#include "options.h"

#include <algorithm>
#include <cctype>
#include <charconv>

#include "user_error.h"

const char* const kUsage =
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
                      without it that of the settings file, else the green or blue screen that the
                      first frame shows, or later ones if it is black, else the colour that prevails
                      along its edges
  --set Control=value[,value,value]
                      one setting, as in a settings file, but for colours, which are R,G,B here
                      with any backing; may be repeated. A name that there is not is answered
                      with those there are.
  --edit              opens the editing window on the first frame, after all other options are
                      applied. OK saves the settings beside the results, for --settings, and keys
                      all frames; Cancel writes nothing and exits with 1.

These settings rescue most real shots:
  --set ScreenCorrect=1                    evens out a creased or unevenly lit backing
  --set Tolerance=15,15,15                 with it, takes grain for backing, in frames of any depth
  --set Cleanup=1 --set CleanUp=300 --set CUThreshold=150
                                           removes what is left of it. CleanUp goes from 0 to 500.
                                           CUThreshold protects hair; it is in the range of the
                                           frames: 150 for those of 8 bits is 38550 for 16
)";

namespace {

const std::string kSeeHelp = "see kvxhost --help";

// Reads "20,200,40" as {20, 200, 40}. Spaces, a plus sign, an empty text and numbers too large for
// int are refused, so the result has at least one number.
std::vector<int> ParseNumbers(const std::string& text, const std::string& option) {
  std::vector<int> numbers;
  const char* at = text.data();
  const char* end = at + text.size();
  for (;;) {
    int number;
    const auto [stop, error] = std::from_chars(at, end, number);
    // The error is tested before the number is used, as a failed read leaves it unset. "12x" reads
    // as 12 but stops at the x, and is refused.
    if (error != std::errc{} || (stop != end && *stop != ',')) {
      throw UserError(option + ": '" + text + "' is not a list of whole numbers");
    }
    numbers.push_back(number);
    if (stop == end) return numbers;
    // After a trailing comma, as in "1,", this reaches the end, and the next read fails on the
    // empty rest.
    at = stop + 1;
  }
}

Setting ParseSetting(const std::string& text) {
  const size_t equals = text.find('=');
  const std::string control = text.substr(0, equals);
  // ApplySetting pastes the name into commands that the library runs, so only letters and digits
  // may pass: a space or bracket would become part of the command.
  const bool isName = !control.empty() && std::all_of(control.begin(), control.end(), [](char c) {
    return std::isalnum(static_cast<unsigned char>(c));
  });
  // Must come before the return, where npos + 1 would wrap round to 0.
  if (equals == std::string::npos || !isName) {
    throw UserError("--set " + text + ": write it as Control=value or Control=value,value,value");
  }
  return {control, ParseNumbers(text.substr(equals + 1), "--set " + control)};
}

}  // namespace

Options ParseOptions(int count, char** words) {
  Options options;
  for (int i = 1; i < count; ++i) {
    const std::string word = words[i];
    // A lone "-" and an empty word count as frames.
    if (word.size() < 2 || word[0] != '-') {
      options.frames.push_back(word);
      continue;
    }
    // Moves i past the value, so a branch may call it just once. The next word is taken even if it
    // starts with a dash: "-o --edit" names a folder.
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
    } else if (word == "--edit") {
      options.edit = true;
    } else if (word == "--settings") {
      options.settings = value();
    } else if (word == "--set") {
      const Setting setting = ParseSetting(value());
      // Shares its place with --backing, so whichever comes last wins. With another count of
      // values it stays an ordinary setting.
      if (setting.control == "BackingColor" && setting.values.size() == 3) {
        options.backing = {setting.values[0], setting.values[1], setting.values[2]};
      } else {
        options.single.push_back(setting);
      }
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
