/*
 * Turns the values of a ControlTable into text: the commands of a settings file, the scripts that
 * update the editing window, and a dump with one line for each entry of the block. Settings and
 * scripts get their numbers from ValuesText, so both carry the values that commands use, not the
 * stored ones with their sign or scale. The dump goes out through WriteTextFile, while
 * ReadTextFile brings text in without interpreting it. The lists at the top fix the order of the
 * output.
 */
#include "control_text.h"

#include <algorithm>
#include <cstdio>
#include <memory>
#include <string_view>

#include "file_replacement.h"
#include "format_text.h"

namespace kvx {
namespace {

using enum Control;

// The lines of a settings file. PixMax comes first: reading the scaled controls depends on it.
// clang-format off
constexpr Control kSaved[] = {
  PixMax, OutBuff, MonoRotoGloss, MonoRotoDensity, Clear, Subject, Tolerance, OuterShrink,
  OuterBlackGloss, OuterBlackGloss2, Islands, OuterMatteDensity, OuterMatteDensity2, OverlayAlpha,
  OuterKernelWidth, OuterKernelHeight, InnerCoolDensity, InnerWarmDensity, InnerKernelHeight,
  CompressionCorrection, CompressionType, WhichSample, ProgressiveInterlaced, YCrCbVal, Tovu,
  Ctri, Ctwo, Cone, MinimumYCrCb, CrCbTolerance, OffsetX, OffsetY, SepLevel, BlueGreen, TovuPlus,
  ByteC1, ByteC2, RedCorrect, Transparency, Correction, FCStrength, InnerShrink,
  InnerMatteDensity, InnerBlackGloss, ClassicMatteDensity, ClassicBlackGloss, ClassicShrink,
  ClassicBlur, ClassicWarmDensity, ClassicCoolDensity, ControlsValid, Mpfg, ClearFrame, Interp,
  ScreenCorrect, Interlaced, CleanPlate, BGImageLoaded, ColorIndex, BackingColor, MatteDensity,
  BlackGloss, KernelRadius, WarmDensity, CoolDensity, DerivativeThreshold, KernelHeight,
  InterpolSize, MonoGloss, MonoDensity, Flare, Gate1, Gate2, GrayBalance, WhiteBalance,
  BlackBalance, Reflected, FlareStrength, Veiling, FlareAlt, ClassicGate1, ClassicGate2,
  ClassicGrayBalance, ClassicWhiteBalance, ClassicBlackBalance, ClassicReflected, ClassicVeiling,
  ColorConform, Black, Gamma, Level, Hue, Saturation, Brightness, FGSample, BGSample, Cleanup,
  CleanUp, CUShrink, CUBlur, CUThreshold, CUShrinkV, CUBlurV, ClassicCleanUp, ClassicCUThreshold,
  Shadow, ShadowHi, ShadowLo, Modulate, ShadowBlur, ShadowTint, ShadowBlurV, ShadowClipH,
  ShadowClipV, Composite, SolidBGColor, BGMode, OverlayRGB, CropLeft, CropTop, CropRight,
  CropBottom, CropLeftPer10K, CropTopPer10K, CropRightPer10K, CropBottomPer10K, MattePipe,
  Algorithm, TrimLeft, TrimRight, TrimTop, TrimBottom, ControlsVersion, ReferenceWidth,
  ReferenceHeight, SampleX, SampleY, More, Mono, Garbage, Holdout, InvertMattes, NoOutputMatte
};

// The controls of a session, which no settings file has.
constexpr Control kNotSaved[] = {
  DynaProxy, ClassicAutoDensityColor, DisplayChannel, PushBuffer, EndianTest, Virgin,
  SnailTrail, Proxy, Abort, OK, SliderBank, SuspendRendering, FrameOffset, ShadowResume,
  CurrBuff2, Logging, Cancel, Guides, ClassicAutoGlossColor, InvertOverlay, MiniGUI, CurrBuff,
  UpdateThumbs, Alt, InvertDisplay, PixelOrder, PluginStatus, DetailRectW, DetailRectH,
  MouseTool, OverlayMode, unpublished, Split, SplitPercent, DetailRect, DetailRectX,
  DetailRectY, OutlineView, Dirty, SampleRect, HideDisplay, ForegroundView, OverlayView,
  Nothing, MatteView, CompositeView, FlareYesPoints, FlareNoPoints, RotoYesPoints, RotoNoPoints,
  SampleDot, FrameStart, FrameCurrent, AutoCC, FrameFinish, ShowVTR, NodeView, Event,
  InputFlagBits, GUI
};
// clang-format on
constexpr Control kAll[] = {
#define ONE(entry, key, ...) key,
#define THREE(first, second, third, key, ...) key,
#include "control_list.def"
};
// The two counts must add up to exactly 1. This catches a control that stands in neither list (0)
// as well as one that stands in both or twice in one (2), so a new row in control_list.def doesn't
// compile until its key is in a list.
static_assert(std::ranges::all_of(kAll,
                                  [](Control control) {
                                    return std::ranges::count(kSaved, control) +
                                               std::ranges::count(kNotSaved, control) ==
                                           1;
                                  }),
              "Each control of control_list.def stands in kSaved or in kNotSaved");

// A widget of the editing window that shows a control. kWidgets has them in the order in which they
// are updated.
struct Widget {
  // A control may have several widgets: OuterShrink and BackingColor come up more than once, each
  // time with another command.
  Control control;
  // A command that starts with a dot is a script with an open bracket, which SyncSliders closes
  // behind the values.
  const char* command = nullptr;  // "sync_slider_" and the name of the control, when null
};
// clang-format off
constexpr Widget kWidgets[] = {
  {OuterShrink, "sync_slider_MonoOuterShrink"}, {MonoRotoGloss}, {MonoRotoDensity},
  {OverlayAlpha, "sync_slider_MonoOverlayAlpha"}, {Tolerance}, {OuterShrink}, {OuterBlackGloss},
  {OuterBlackGloss2},
  {Islands, ".frapmc itemconfigure seltxtIslands -text"
    " [radio_string {4 Off 6 Coarse 7 Medium 8 Fine }"},
  {OuterMatteDensity}, {OuterMatteDensity2}, {OverlayAlpha},
  {CompressionType, ".frazc itemconfigure seltxtCompressionType -text"
    " [radio_string {0 compressRGB 1 compress422 2 compress411 3 compress420 100 Undetected }"},
  {WhichSample, ".frazc itemconfigure seltxtWhichSample -text"
    " [radio_string {1 Left 2 Right 3 Average }"},
  {ProgressiveInterlaced, ".frazc itemconfigure seltxtProgressiveInterlaced -text"
    " [radio_string {0 Progressive 1 Interlaced }"},
  {YCrCbVal}, {Transparency}, {Correction}, {FCStrength}, {InnerShrink}, {InnerMatteDensity},
  {InnerBlackGloss}, {BackingColor, "sync_slider_ClassicBackingColor"}, {ClassicMatteDensity},
  {ClassicBlackGloss}, {ClassicShrink}, {ClassicBlur}, {ClassicWarmDensity},
  {ClassicCoolDensity}, {BackingColor}, {MatteDensity}, {BlackGloss}, {KernelRadius},
  {WarmDensity}, {CoolDensity}, {MonoGloss}, {MonoDensity},
  {KernelRadius, "sync_slider_MonoKernelRadius"}, {BackingColor, "sync_slider_MonoBackingColor"},
  {Gate1}, {Gate2}, {GrayBalance}, {WhiteBalance}, {BlackBalance}, {Reflected}, {FlareStrength},
  {Veiling}, {ClassicGate1}, {ClassicGate2}, {ClassicGrayBalance}, {ClassicWhiteBalance},
  {ClassicBlackBalance}, {ClassicReflected}, {ClassicVeiling}, {Black}, {Gamma}, {Level}, {Hue},
  {Saturation}, {Brightness}, {CleanUp}, {CUShrink}, {CUBlur}, {CUThreshold}, {ClassicCleanUp},
  {ClassicCUThreshold}, {ShadowHi}, {ShadowLo}, {Modulate}, {ShadowBlur}, {ShadowTint},
};
// clang-format on

}  // namespace

// Joins the values with single spaces, as a set command takes them: Tolerance gives "5 5 10" at
// its factory setting. It reads with Get, not GetRaw, so an InnerBlackGloss stored as -5 comes out
// as 5.
std::string ValuesText(const ControlTable& controls, Control control) {
  const Triple values = controls.Get(control);
  std::string text = std::to_string(values[0]);
  for (int i = 1; i < InfoOf(control).count; ++i)
    text.append(" ").append(std::to_string(values[i]));
  return text;
}

// Works on a copy of the block, because a ControlTable writes through to the block it is given and
// ResumeShadow must not reach the caller's table.
std::string WriteSettings(const ControlTable& present) {
  ControlBlock block;
  std::copy_n(present.GetBlock(), KEL_CONTROLS, block);
  ControlTable controls(block);
  controls.ResumeShadow();
  std::string text;
  for (const Control control : kSaved) {
    text.append("set").append(InfoOf(control).key).append(" ");
    text.append(ValuesText(controls, control)).append("\n");
  }
  return text;
}

// Gives nullopt for a file that can't be opened, fails while being read or is too long. An empty
// file gives an empty string, so callers can tell the two apart.
std::optional<std::string> ReadTextFile(const char* path) {
  constexpr size_t kLongestText = 16 << 20;  // a film chosen by mistake must not fill the memory
  const std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen(path, "r"), std::fclose);
  if (!file) return std::nullopt;
  std::string text;
  char buffer[8192];
  // fread returns 0 at the end of the file and on an error alike. The loop ends on both, and
  // ferror below tells them apart.
  while (const size_t count = std::fread(buffer, 1, sizeof buffer, file.get())) {
    text.append(buffer, count);
    // The length is checked after each piece, so the text outgrows the limit of 16777216 bytes by
    // at most one buffer before the file is given up.
    if (text.size() > kLongestText) return std::nullopt;
  }
  if (std::ferror(file.get())) return std::nullopt;
  // Removes each carriage return, not just those before a line feed, so files with Windows line
  // ends read like the others.
  std::erase(text, '\r');
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";  // some editors begin with it
  if (text.starts_with(kByteOrderMark)) text.erase(0, kByteOrderMark.size());
  return text;
}

// The result of ReplaceFile counts as true when writing has failed, hence the negation: true from
// here means success.
bool WriteTextFile(const char* path, const std::string& text) {
  return !platform::ReplaceFile(path, text, platform::FileReplacement::Devices::AreWritten);
}

// Sends one script for each widget, after a first one for the custom widgets. Without a window
// nothing is formatted.
void SyncSliders(const ControlTable& controls, const kvxMessenger& messenger) {
  if (!messenger.HasWindow()) return;
  messenger.Send("sync_custom_widgets");
  for (const auto& [control, command] : kWidgets) {
    const std::string values = ValuesText(controls, control);
    const ControlInfo& info = InfoOf(control);
    // The values and the closing bracket complete the command: for Islands at 6 it ends in "8 Fine
    // }  6]".
    if (command && command[0] == '.') {
      messenger.Send("%s  %s]", command, values.c_str());
    } else {
      const std::string slider = command ? command : std::string("sync_slider_") + info.key;
      // Three values are followed by a space before the line feed, a single one isn't: "5 5 10 "
      // but "2".
      messenger.Send("%s  %s%s\n", slider.c_str(), values.c_str(), info.count == 3 ? " " : "");
    }
  }
}

// Goes through the block by entry, not by control: a control with three values takes up three
// lines with the same label, and an entry that no control uses still gets its line, so line
// numbers counted from 0 equal entries.
bool DumpToFile(const ControlTable& controls, const char* path) {
  std::string text;
  for (size_t entry = 0; entry < KEL_CONTROLS; ++entry) {
    text += FormatText("%d\t%s\n", controls.GetValue(entry), ControlTable::GetLabel(entry));
  }
  return WriteTextFile(path, text);
}

}  // namespace kvx
