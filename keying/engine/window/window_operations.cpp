/*
 * Carries out the commands of the editing window that don't start from clicked points: resets,
 * settings files, OK and Cancel, and switching stages on. A reset of a group puts its controls
 * back and records the change for the history, so that it can be undone, and leaves rendering to a
 * later call. Loading builds on the full reset, runs the file's commands on top of it, fits the
 * result to the shot and then renders. The window learns of all this through scripts sent by the
 * messenger.
 */
#include "window_operations.h"

#include <algorithm>

#include "control_text.h"
#include "log.h"
#include "slider_banks.h"

namespace kvx {

using enum Control;

void WindowOperations::ResetControls(std::initializer_list<Control> controls) {
  for (const Control control : controls) controls_.Reset(control);
}

// Only `yes` is recorded here, even if just the other count has changed, because StateOfSamples
// identifies the standing samples by the last change of that control. Without the record, a new
// `no` sample would share its state with the one before it.
void WindowOperations::CountSamples(Control yes, size_t yesCount, Control no, size_t noCount) {
  controls_.Set(yes, {static_cast<int32_t>(yesCount)});
  controls_.Set(no, {static_cast<int32_t>(noCount)});
  renderer_.Record(yes);
}

void WindowOperations::ResetFilm() {
  ResetControls(
      {InnerShrink, InnerMatteDensity, InnerBlackGloss, Correction, FCStrength, Transparency});
  renderer_.InvalidateAll();
  RecordChangedControls();
}

void WindowOperations::ResetVideo() {
  ResetControls({CompressionType, WhichSample, YCrCbVal, ProgressiveInterlaced});
  RecordChangedControls();
}

void WindowOperations::ResetRoto() {
  ResetControls({Tolerance, OuterMatteDensity, OuterBlackGloss, OuterMatteDensity2,
                 OuterBlackGloss2, OuterShrink, MonoRotoDensity, MonoRotoGloss});
  // A count of 0 starts a state to which no samples belong. The lists themselves aren't emptied,
  // so undoing the reset finds the earlier samples again.
  CountSamples(RotoYesPoints, 0, RotoNoPoints, 0);
  renderer_.InvalidateAll();
  RecordChangedControls();
}

void WindowOperations::ResetMatte() {
  ResetControls({ClassicMatteDensity, ClassicBlackGloss, ClassicCoolDensity, ClassicWarmDensity,
                 ClassicShrink, ClassicBlur, MonoDensity, MonoGloss, MatteDensity, BlackGloss,
                 CoolDensity, WarmDensity, KernelRadius, TrimLeft, TrimRight, TrimBottom, TrimTop});
  renderer_.GetBufferNames().Invalidate(kMainMatte);
  RecordChangedControls();
}

void WindowOperations::ResetFlare() {
  ResetControls({ClassicWhiteBalance, ClassicGrayBalance, ClassicBlackBalance, ClassicGate1,
                 ClassicGate2, ClassicVeiling, ClassicReflected, WhiteBalance, GrayBalance,
                 BlackBalance, Gate1, Gate2, FlareStrength, Veiling, Reflected});
  // Works like the counts in ResetRoto: a new state without samples, which can be undone.
  CountSamples(FlareYesPoints, 0, FlareNoPoints, 0);
  renderer_.GetBufferNames().Invalidate(kFlareForeground);
  RecordChangedControls();
}

void WindowOperations::ResetColor() {
  ResetControls({FGSample, BGSample, Black, Level, Gamma, Hue, Saturation, Brightness});
  renderer_.GetBufferNames().Invalidate(kConformForeground);
  RecordChangedControls();
}

void WindowOperations::ResetCleanup() {
  ResetControls({CUShrink, CUBlur, CUThreshold, CleanUp, ClassicCUThreshold, ClassicCleanUp});
  renderer_.GetBufferNames().Invalidate(kCleanupMatte);
  RecordChangedControls();
}

void WindowOperations::ResetShadow() {
  ResetControls({Modulate, ShadowHi, ShadowLo, ShadowBlur, ShadowTint});
  renderer_.GetBufferNames().Invalidate(kShadowedMatte);
  RecordChangedControls();
}

// The groups come first, each recording its own changes; then the stages, the inputs and the
// values that follow from the shot. ColorIndex is left alone, so defaults that depend on the
// backing are those of the present one.
void WindowOperations::ResetDefaults() {
  renderer_.InvalidateAll();
  ResetMatte();
  ResetShadow();
  ResetFlare();
  ResetColor();
  ResetRoto();
  ResetCleanup();
  ResetFilm();
  ResetVideo();

  controls_.SetFlare(1);
  for (const Control control : {Algorithm, ColorConform, ScreenCorrect, CompressionCorrection,
                                RedCorrect, Shadow, ShadowResume, Cleanup}) {
    controls_.Set(control, {0});
  }
  const int inputs = controls_.GetInputFlagBits();
  // The window takes these controls for switches: 0 or 1.
  controls_.SetGarbage((inputs & kGarbageInput) != 0);
  controls_.SetHoldout((inputs & kHoldoutInput) != 0);
  controls_.SetCleanPlate((inputs & kCleanPlateInput) != 0);
  controls_.SetBGMode(inputs & kBackgroundInput ? kOverImage : kOverSolidColor);

  // No pixel has the value -1, so this can't be taken for a sampled colour.
  controls_.SetBackingColor(-1, -1, -1);
  controls_.SetCurrBuff(kForeground);
  renderer_.ResetCrop();
  // Without a foreground, range and order of the pixels stay as they are.
  if (const KelImg* foreground = renderer_.GetImage(kForeground)) {
    controls_.SetPixMaxFromDouble(foreground->maxValue);
    controls_.SetPixelOrder(foreground->order);
  }
  const int width = renderer_.GetWidth();
  // Grows with the picture: 2 up to a width of 767, 7 at 1920, 16 at 4096.
  const int kernel = width > 511 ? width / 256 : 2;
  controls_.SetOuterShrink(kernel);
  controls_.SetInnerShrink(kernel);
  controls_.SetKernelRadius(2);
  controls_.SetReferenceWidth(width * 1000);
  controls_.SetReferenceHeight(renderer_.GetHeight() * 1000);
  controls_.SetUpdateThumbs(1);
  RecordChangedControls();
}

bool WindowOperations::LoadSettings(const std::string& path) {
  // Read before any control changes, so a file that can't be read leaves the settings as they
  // were.
  const std::optional<std::string> commands = ReadTextFile(path.c_str());
  if (!commands) {
    ShowError("Can't read " + path);
    return false;
  }
  // Inputs that the shot has and uses stay in use: the settings may come from a shot without them.
  constexpr std::pair<Control, Buffer> kInputs[] = {{CleanPlate, kCleanPlate},
                                                    {BGMode, kBackground},
                                                    {Garbage, kGarbageMatte},
                                                    {Holdout, kHoldoutMatte}};
  // Noted before the reset and the file can overwrite them, and put back after both.
  std::vector<std::pair<Control, int32_t>> inUse;
  for (const auto& [control, slot] : kInputs) {
    const int32_t value = controls_.Get(control)[0];
    // BGMode isn't a switch: among its values, just kOverImage means that the image is used.
    const bool isUsed = control == BGMode ? value == kOverImage : value != 0;
    if (isUsed && renderer_.GetFullImage(slot)) inUse.push_back({control, value});
  }
  controls_.SetAlgorithm(kMainAlgorithm);
  controls_.SetBGMode(kOverImage);
  ResetDefaults();
  LogPrintf("Loading settings %s", path.c_str());
  const int before = controls_.GetColorIndex();
  ScriptHost::Result result = settings_.Evaluate(*commands);
  // The first run tells which backing the file has. If that differs from the one the defaults were
  // made for, they are made again and the file is run on top once more, as the reset has wiped
  // what it set.
  if (controls_.GetColorIndex() != before) {
    // Some defaults depend on the backing: those of the controls that the file leaves open.
    ResetDefaults();
    result = settings_.Evaluate(*commands);
  }
  // A failed command is reported but doesn't end the loading: what was set before it is fitted,
  // recorded and rendered, and the caller gets false.
  if (result.code != 0) ShowError(path + ": " + result.text);
  for (const auto& [control, value] : inUse) controls_.Set(control, {value});

  // The file may come from a shot of another depth or size. With an 8-bit file in a 16-bit shot, a
  // backing component of 30 becomes 7710.
  if (renderer_.GetFullImage(kForeground)) renderer_.FitControls();
  controls_.SetCancel(0);
  controls_.SetSuspendRendering(0);
  // Adds every control that the history keeps, changed or not, so that this step describes the
  // whole key.
  for (size_t entry = 0; entry < KEL_CONTROLS; ++entry) {
    if (IsHistoryControl(entry)) {
      renderer_.GetHistory().AddChange(entry, controls_.GetValue(entry));
    }
  }
  window_.Send("relabel");
  renderer_.InvalidateAll();
  controls_.SetCurrBuff(kComposite);
  renderer_.process();
  window_.Send("appendHistory %zu loadSettings", UndoHistory::kNothing);
  window_.Send("display %d\nkey 97 0\n", controls_.GetCurrBuff());
  return result.code == 0;
}

bool WindowOperations::SaveSettingsAs(const std::string& path) {
  LogPrintf("Saving settings as %s", path.c_str());
  // The script language takes lines that begin with # for comments, so the header does nothing
  // when the file is loaded.
  const std::string header = "#\n#\tKelvane Corvane v1.4.1 Settings File\n#\n";
  if (!WriteTextFile(path.c_str(), header + WriteSettings(controls_))) {
    ShowError("Can't write " + path);
    return false;
  }
  window_.Send("appendHistory %zu saveSettings", UndoHistory::kNothing);
  return true;
}

// Sets flags and nothing else. OK leaves the controls valid, while OnCancel marks them as not
// valid.
void WindowOperations::OnOK() {
  controls_.SetAutoCC(0);
  controls_.SetOK(1);
  controls_.SetControlsValid(1);
}

void WindowOperations::OnCancel() {
  controls_.SetAbort(1);
  controls_.SetCancel(1);
  controls_.SetControlsValid(0);
}

// Opens the panel without switching anything on, unlike the functions for the other stages.
void WindowOperations::enableMatte() {
  LogPrintf("inside kvxRenderer::enableMatte");
  ShowBank(kMatteBank, controls_, window_);
}

void WindowOperations::EnableClearRegion() {
  controls_.SetScreenCorrect(1);
  controls_.SetClear(1);
  ShowBank(kScreenBank, controls_, window_);
}

void WindowOperations::EnableCleanup() {
  controls_.SetCleanup(1);
  ShowBank(kCleanupBank, controls_, window_);
}

void WindowOperations::EnableColorConform() {
  const BufferNameTable& buffers = renderer_.GetBufferNames();
  // Without a keyed foreground there is nothing to match, and the stage stays off.
  if (!buffers.IsPresent(kFlareForeground) && !buffers.IsPresent(kMainForeground)) return;
  controls_.SetColorConform(1);
  renderer_.Record(ColorConform);
  // Stays set until both the subject and the background have been sampled and the match is
  // rendered.
  controls_.SetAutoCC(1);
  window_.Send("flip_down_cc");
}

void WindowOperations::EnableShadow() {
  controls_.SetShadow(1);
  window_.Send("flip_down_shad");
}

void WindowOperations::ShowComposite() {
  const BufferNameTable& buffers = renderer_.GetBufferNames();
  // Before a first key there is no composite to show, and the display stays where it is.
  if (buffers.IsPresent(kMainMatte) && buffers.IsPresent(kMainForeground)) {
    controls_.SetCurrBuff(kComposite);
  }
}

void WindowOperations::ShowError(const std::string& text) {
  // ScriptWord makes one word of the text, so spaces in a path don't split the command.
  window_.Send("tk_messageBox -icon error -type ok -title Error -message %s",
               ScriptWord(text).c_str());
}

}  // namespace kvx
