/*
 * Opens the user's editing window on a block of controls and serves it until it closes. The
 * constructor defines the script commands, evaluates the unpacked interface script, loads the
 * inputs and sends the widgets the state of the controls, in that order. Run then handles events
 * and tells whether the result was accepted. The commands for OK and Cancel leave the closing to
 * idle calls, which detach the renderer, render the output after an OK, and destroy the main
 * window, which ends Run.
 */
#include "editing_window.h"

#include <tcl.h>

#include <array>
#include <stdexcept>
#include <utility>

#include "control_commands.h"
#include "control_text.h"
#include "guarded.h"
#include "host_callbacks.h"
#include "log.h"
#include "slider_banks.h"
#include "ui_script.h"
#include "window_commands.h"

namespace kvx {
namespace {

// Keys of the viewer that the start presses.
constexpr int kFitKey = 'a', kCompactWindowKey = 'F';

// The controls as a window starts with them. The renderer's history begins with these.
ControlTable& ForWindow(ControlTable& controls) {
  controls.SetGUI(1);
  controls.SetAbort(0);
  // DestroyMainWindowOnOK goes ahead only with OK set and Cancel clear, so a mark from an earlier
  // window must not remain.
  controls.SetCancel(0);
  controls.SetOK(0);
  controls.SetVirgin(1);
  controls.SetUpdateThumbs(1);
  controls.SetFrameOffset(0);
  return controls;
}

}  // namespace

// Runs the script of a settings file and then puts back the nine controls that belong to the
// running window. A file with "setFrameOffset 2" thus leaves the window at its frame, and "setOK
// 1" doesn't close it, also when the script ends in an error code.
ScriptHost::Result EditingWindow::FileInterpreter::Evaluate(const std::string& script) {
  using enum Control;
  constexpr std::array kKept = {ControlsValid, OK,         Cancel,       Abort,      GUI,
                                FrameOffset,   FrameStart, FrameCurrent, FrameFinish};
  std::array<Triple, kKept.size()> values;
  for (size_t i = 0; i < kKept.size(); ++i) values[i] = controls_.GetRaw(kKept[i]);
  const Result result = Interpreter::Evaluate(script);
  for (size_t i = 0; i < kKept.size(); ++i) controls_.SetRaw(kKept[i], values[i]);
  return result;
}

EditingWindow::EditingWindow(ControlTable& controls, KelImg** images)
    : controls_(ForWindow(controls)), renderer_(controls, images, &window_) {
  DefineCommands();
  EvaluateScript();
  LogPrintf("KelOpenUI loading inputs");
  // The foreground comes last: it decides what fits.
  for (size_t slot = kBuffers; slot-- > 0;) renderer_.LoadInput(images[slot], slot);
  Prime();
  if (!window_.IsOpen() || window_.Evaluate("focus -force .cdisplay").code != 0)
    LogPrintf("unable to set focus");
}

EditingWindow::~EditingWindow() {
  // Scripts that run when widgets die may call commands, whose objects go before the interpreter.
  window_.Destroy();
  // These calls hold a bare pointer to this object. They are cancelled after Destroy, as a script
  // of a dying widget may still queue one.
  Tcl_CancelIdleCall(DestroyMainWindowOnOK, this);
  Tcl_CancelIdleCall(DestroyMainWindowOnCancel, this);
}

bool EditingWindow::Run() {
  window_.MainLoop();
  if (!accepted_ && window_.HasLostDisplay())
    throw std::runtime_error("the connection to the display was lost");
  return accepted_;
}

void EditingWindow::DefineCommands() {
  window_.Define("kvx_OK", "", [this](CommandCall&) {
    operations_.OnOK();
    // Closing waits for an idle moment, since the command may run inside a script of a widget that
    // closing destroys.
    Tcl_DoWhenIdle(DestroyMainWindowOnOK, this);
  });
  window_.Define("kvx_Cancel", "", [this](CommandCall&) {
    operations_.OnCancel();
    Tcl_DoWhenIdle(DestroyMainWindowOnCancel, this);
  });
  DefineRendererCommands(window_, renderer_, operations_, queue_);
  DefineHistoryCommands(window_, renderer_, operations_, queue_);
  DefinePreferenceCommands(window_, controls_, files_);
  DefineViewerCommands(window_, viewer_);
  DefineControlCommands(window_, controls_);
}

void EditingWindow::EvaluateScript() {
  const std::string script = InflateUiScript();
  LogPrintf("KelOpenUI uncompressed script size is %d", static_cast<int>(script.size()));
  LogPrintf("Eval-ing tcl file...");
  if (const ScriptHost::Result result = window_.Evaluate(script); result.code != 0)
    LogPrintf("KelOpenUI script parsing returned error: %s", result.text.c_str());
  LogPrintf("deleting tcl file...");
}

// Brings the widgets in line with the controls, and shows the shot.
void EditingWindow::Prime() {
  const kvxMessenger& script = renderer_.GetMessenger();
  controls_.SetMouseTool(kPointer);
  SyncSliders(controls_, script);
  script.Send("appendHistory %zu Initial State", UndoHistory::kNothing);
  for (const auto& [loader, input] :
       {std::pair{hostCallbacks.loadCleanPlate, "cp"},
        std::pair{hostCallbacks.loadBackground, "bg"}, std::pair{hostCallbacks.loadGarbage, "gr"},
        std::pair{hostCallbacks.loadHoldout, "ho"}}) {
    if (loader) script.Send("enable_import_%s", input);
  }
  script.Send("make_VTR %d %d %d %d", controls_.GetFrameStart(), controls_.GetFrameCurrent(),
              controls_.GetFrameFinish(), controls_.GetFrameOffset());
  // Tk lays out the widgets here, so what follows finds their real sizes.
  script.Send("update");
  if (controls_.GetMore()) script.Send("show_lower_panel 1");
  // The picture is fitted before it is keyed: the zoom may call for only a part of its pixels.
  script.Send("redraw");
  script.Send("key %d 0", kFitKey);
  script.Send("display %d", controls_.GetCurrBuff());
  script.Send("update_thumbs");
  ShowBank(controls_.GetSliderBank(), controls_, script);
  if (controls_.GetMiniGUI()) {  // which the command toggles
    // Cleared first, so the toggle ends at 1 instead of 0.
    controls_.SetMiniGUI(0);
    script.Send("key %d 0", kCompactWindowKey);
  }
  if (controls_.HasBacking()) {
    const Triple roles = controls_.GetBackingColorRaw();
    // Looks up channel 0, 1 or 2 under its role and scales it to 0..1: 200 of 255 gives 0.78. The
    // cast keeps an integer division from giving 0.
    const auto share = [&](int channel) {
      return double(roles[KeyChannelIndex(controls_.GetColorIndex(), channel)]) /
             controls_.GetPixMax();
    };
    viewer_.DrawPicker({share(0), share(1), share(2)});
  }
}

void EditingWindow::DestroyMainWindowOnOK(void* data) {
  EditingWindow& self = *static_cast<EditingWindow*>(data);
  kvxRenderer& renderer = self.renderer_;
  ControlTable& controls = self.controls_;
  // A renderer that is busy is further up the call stack and still needs the window. A call that
  // finds the interpreter already detached has nothing left to do.
  if (renderer.IsBusy() || !renderer.GetInterp() || !controls.GetOK() || controls.GetCancel())
    return;
  controls.SetOK(0);
  controls.SetSuspendRendering(0);
  // Detached, the renderer handles no events: no click can cut the last render short.
  renderer.DetachInterp();
  // The window closes in either case; accepted_ is true only if the render and the output both
  // succeed.
  self.accepted_ = Guarded(false, [&] { return renderer.process() && renderer.outputResult(); });
  self.DestroyMainWindow();
}

void EditingWindow::DestroyMainWindowOnCancel(void* data) {
  EditingWindow& self = *static_cast<EditingWindow*>(data);
  if (self.renderer_.IsBusy() || !self.renderer_.GetInterp()) return;
  self.renderer_.DetachInterp();
  self.DestroyMainWindow();
}

void EditingWindow::DestroyMainWindow() {
  LogPrintf("destroying main window...");
  window_.Call({"destroy", "."});
}

}  // namespace kvx
