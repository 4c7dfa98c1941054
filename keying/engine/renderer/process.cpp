// The work of the renderer around a run of the passes: it finds out what a change of controls made
// stale, keeps dependent controls in step and tells the editing window how things stand.

#include <algorithm>
#include <new>

#include "control_text.h"
#include "log.h"
#include "passes.h"
#include "pipeline.h"
#include "renderer.h"
#include "slider_banks.h"

namespace kvx {
namespace {

struct Change {
  size_t entry = UndoHistory::kNothing;
  size_t stale = kNoPlace;  // the first place that it concerns
};

// Finds the change of a control that makes the earliest place stale.
Change FirstChange(const ControlTable& before, const ControlTable& now) {
  Change first;
  for (size_t entry = 0; entry < KEL_CONTROLS; ++entry) {
    if (before.GetValue(entry) == now.GetValue(entry)) continue;
    const int stage = ControlTable::GetStageCode(entry);
    if (stage == kNoStage) continue;
    const size_t stale = stage == kAllStages ? 0 : FirstPlaceOf(size_t(stage));
    if (stale < first.stale) first = {entry, stale};
  }
  return first;
}

bool IsForSamples(RenderGoal goal) {
  return goal == RenderGoal::Samples || goal == RenderGoal::Uncleaned;
}

// The command that gives the display the cursor of a mouse tool.
const char* CursorCommand(int tool) {
  if (tool == kZoomIn) return "customCursorSet .cdisplay zoom";
  if (tool == kZoomOut) return "customCursorSet .cdisplay zoom_out";
  if (tool == kPan) return "customCursorSet .cdisplay pan";
  const bool samples = tool >= kSampleBacking && tool <= kSolidBackground;
  return samples ? "customCursorSet .cdisplay\tdropper" : "customCursorSet .cdisplay arrow";
}

void SendNodeTree(const ControlTable& controls, const kvxMessenger& window, bool hasBackground) {
  const auto send = [&](bool shown, const char* node) {
    if (shown) window.Send("make_node %s", node);
  };
  const bool garbage = controls.GetGarbage(), holdout = controls.GetHoldout();
  const bool composite = controls.GetComposite();
  window.Send("clear_tree");
  send(true, "Foreground");
  send(controls.GetCleanPlate(), "CleanPlate");
  send(holdout, "Holdout");
  for (const Pass& pass : Passes()) {
    // The spill correction keeps its place in the tree when it is off.
    if (pass.node) send(pass.isOn(controls) || pass.processed == kFlareForeground, pass.node);
  }
  send(garbage, "Garbage");
  send(garbage, "Min");
  send(holdout, "Holdout");
  send(holdout, "Max");
  send(hasBackground && controls.GetBGMode() == kOverImage, "Background");
  send(composite, "Comp");
  send(composite, "Out");
}

}  // namespace

bool kvxRenderer::IsUsed(const Pass& pass, const ControlTable& controls) const {
  return pass.IsUsed(controls) && buffers_.Full(pass.input);
}

// The place at which the controls have a buffer made; kNoPlace when they don't.
size_t kvxRenderer::PlaceOf(size_t buffer, const ControlTable& controls) const {
  if (buffer == kComposite) return CompositePlace();
  const auto makes = [&](const Pass& pass) {
    return IsUsed(pass, controls) && pass.Writes(buffer);
  };
  const auto pass = std::ranges::find_if(Passes(), makes);
  return pass == Passes().end() ? kNoPlace : size_t(pass - Passes().begin());
}

void kvxRenderer::InvalidateFromPlace(size_t place, const ControlTable& controls) {
  if (place == kNoPlace) return;
  for (size_t slot = kCorrectedForeground; slot < kBuffers; ++slot)
    if (slot != kSnapshot && PlaceOf(slot, controls) >= place) buffers_.names.Invalidate(slot);
}

void kvxRenderer::InvalidateFrom(size_t buffer) {
  InvalidateFromPlace(FirstPlaceOf(buffer), controls_);
}

// The first place at which something is missing that the present controls need.
size_t kvxRenderer::NextStalePlace() const {
  const bool matteOnly = ShowsOnlyMatte();
  for (size_t place = 0; place < Passes().size(); ++place) {
    const Pass& pass = Passes()[place];
    if (!IsUsed(pass)) continue;
    for (const size_t slot : {pass.image, pass.matte, matteOnly ? kForeground : pass.processed})
      if (!buffers_.names.IsValid(slot)) return place;
  }
  return buffers_.names.IsValid(kComposite) ? kNoPlace : CompositePlace();
}

bool kvxRenderer::IsCurrent(size_t buffer) const {
  return buffers_.names.IsValid(buffer) && FirstChange(rendered_, controls_).stale == kNoPlace;
}

// The place to begin at when all from `stale` on runs again.
size_t kvxRenderer::WithReworked(size_t stale) const {
  for (size_t place = 0; place < Passes().size(); ++place) {
    const Pass& pass = Passes()[place];
    if (pass.reworks && IsUsed(pass) && stale <= place)
      stale = std::min(stale, PlaceOf(pass.reworks, controls_));
  }
  return stale;
}

bool kvxRenderer::NeedsWholeFrame(size_t stale) const {
  return stale < CompositePlace() &&
         std::ranges::any_of(Passes().subspan(stale), [&](const Pass& pass) {
           return IsUsed(pass) && pass.spreads && pass.spreads(controls_);
         });
}

void kvxRenderer::PrepareControls() {
  // The open panel may have a counterpart for a new algorithm or backing.
  const int bank = controls_.GetSliderBank();
  if ((rendered_.IsClassic() != controls_.IsClassic() ||
       !rendered_.GetMono() != !controls_.GetMono()) &&
      CounterpartOf(bank, controls_) != bank)
    ShowBank(bank, controls_, messenger_);
  if (!controls_.GetScreenCorrect() && controls_.GetShadow()) {
    controls_.SetShadowResume(1);
    controls_.SetShadow(0);
  } else if (controls_.GetScreenCorrect() && controls_.GetShadowResume()) {
    controls_.SetShadowResume(0);
    controls_.SetShadow(1);
  }
  // In the window the slider moves. The block of a host stays as it is, and the shadow pass applies
  // the same limit.
  if (controls_.GetGUI() && controls_.GetShadowLo() >= controls_.GetShadowHi()) {
    controls_.SetShadowLoFromDouble(controls_.GetShadowHi() - 1.0);
    messenger_.Send(" sync_user_ShadowLo %d", controls_.GetShadowLo());
  }
  if (controls_.GetAutoCC() && controls_.HasColorMatch()) {
    AutoConformColors(controls_);
    controls_.SetBGSample(-1, -1, -1);
    controls_.SetFGSample(-1, -1, -1);
    controls_.SetAutoCC(0);
    // The history step records the samples as used up. Otherwise, returning to it would match the
    // next sample with an old one.
    for (const Control control :
         {Control::Level, Control::Black, Control::Gamma, Control::BGSample, Control::FGSample})
      Record(control);
    messenger_.Send("appendHistory 176 Conform colors");
    for (const Control control : {Control::Level, Control::Gamma, Control::Black})
      messenger_.Send(" sync_auto_%s %s", InfoOf(control).key,
                      ValuesText(controls_, control).c_str());
  }
}

int kvxRenderer::process(RenderGoal goal) {
  if (busy_) return 1;
  if (controls_.GetCancel()) {
    messenger_.Send("kvx_Cancel");
    return 1;
  }
  loggingEnabled = controls_.GetLogging() != 0;
  LogPrintf("\nBegin render...");
  if (controls_.GetOK()) controls_.SetSuspendRendering(0);  // the result is wanted now
  const bool suspended = controls_.GetSuspendRendering();
  messenger_.Send(".cdisplay configure -bg %s", suspended ? "#904040" : "#545454");
  // A tool that is used meanwhile must not read an old picture.
  if (!buffers_.Full(kForeground) || (suspended && !IsForSamples(goal))) {
    LogPrintf("Nothing to do. Leaving process loop early.");
    if (controls_.GetOK()) messenger_.Send("kvx_OK");
    return 1;
  }

  busy_ = true;
  Workers workers(*this);
  bool done = false;
  try {
    // Allocating reports its progress, and the user may switch on another stage meanwhile.
    do {
      PrepareControls();  // controls that follow from others may need buffers
      done = PrepareInputs() && AllocateBuffers();
    } while (done && !HasBuffers());
    if (done) RunPasses(goal);
    workers.Finish();
  } catch (const std::bad_alloc&) {
    LogPrintf("out of memory");
    InvalidateAll();
    done = false;
  }
  busy_ = false;

  if (controls_.GetCancel()) {
    LogPrintf(">>>>>user pressed Cancel");
    messenger_.Send("kvx_Cancel");
  }
  if (controls_.GetOK()) {
    LogPrintf(">>>>>user pressed OK ");
    messenger_.Send("kvx_OK");
  }
  if (done && !IsForSamples(goal)) ShowOnAuxiliaryDisplay(ShownBuffers()[0]);
  controls_.SetAbort(0);
  return done;
}

ProcessRects kvxRenderer::FindProcessRects() const {
  const auto ifOn = [&](int32_t on, size_t slot) { return on ? buffers_.Full(slot) : nullptr; };
  return ComputeProcessRects(rendered_, width_, height_,
                             ifOn(rendered_.GetGarbage(), kGarbageMatte),
                             ifOn(rendered_.GetHoldout(), kHoldoutMatte));
}

void kvxRenderer::TakeControls(RenderGoal goal) {
  using enum RenderGoal;
  goal_ = goal;
  std::copy_n(controls_.GetBlock(), KEL_CONTROLS, renderedBlock_.begin());
  if (goal == Snapshot || goal == Output) rendered_.SetProxy(1);
  if (goal == Output) rendered_.SetDynaProxy(0);
  if (goal == Uncleaned) rendered_.SetCleanup(0);
  if (IsForSamples(goal) || goal == Output) {
    rendered_.SetCurrBuff(goal == Output ? controls_.GetOutBuff() : kComposite);
    rendered_.SetSplit(kNoSplit);
    rendered_.SetOutlineView(0);
  }
}

// Whether the running render has to stop, because the user has done something else. Only Cancel
// stops renders that aren't for the display, such as those for samples and snapshots.
bool kvxRenderer::IsAborted() const {
  return controls_.GetAbort() && (goal_ == RenderGoal::Display || controls_.GetCancel());
}

// Invalidates all buffers that the render has to make again, since their controls changed or for another reason.
// Returns the place (pass_table.h) that makes the first of them, or kNoPlace.
size_t kvxRenderer::InvalidateStale(const ControlTable& previous) {
  const Change change = FirstChange(previous, rendered_);
  InvalidateFromPlace(change.stale, controls_);
  size_t stale = WithReworked(std::min(change.stale, NextStalePlace()));
  // If a buffer has the garbage or holdout matte merged in, the passes after it would take that in
  // twice: the buffer is made again.
  if (stale < CompositePlace()) {
    for (size_t slot = 0; slot < kBuffers; ++slot)
      if (merged_[slot] && buffers_.names.IsValid(slot))
        stale = std::min(stale, PlaceOf(slot, controls_));
    merged_.reset();
  }
  InvalidateFromPlace(stale, controls_);
  const size_t buffer = BufferMadeAt(stale);
  if (change.stale == kNoPlace) {
    LogPrintf("No controls changed,  %s is dirty", buffers_.names.GetName(buffer));
  } else {
    LogPrintf("%s changed (%d),  %s is dirty(%d)", ControlTable::GetLabel(change.entry),
              int(change.entry), buffers_.names.GetName(buffer), int(buffer));
  }
  return stale;
}

void kvxRenderer::RunPasses(RenderGoal goal) {
  controls_.SetAbort(0);
  if (!KeepsStages()) InvalidateAll();
  std::array<int32_t, KEL_CONTROLS> previousBlock = renderedBlock_;
  const ControlTable previous(previousBlock.data());
  TakeControls(goal);
  size_t stale = InvalidateStale(previous);

  ProcessRects rects = FindProcessRects();
  // Passes that look around a pixel give other results near the edge of the rectangle.
  if (!rects.process.Inside(rects_.process) ||
      (rects.process != rects_.process && NeedsWholeFrame(0))) {
    LogPrintf("process rectangle grew. Forcing re-render.");
    InvalidateAll();
    stale = 0;
  }
  if (NeedsWholeFrame(stale)) {
    rects.view = rects.process;
    rects.offscreen = {};
  }
  // The areas around the keyed rectangle show the background, and are filled again when it changes.
  const bool fill = !controls_.GetGUI() || controls_.GetVirgin() ||
                    rects.process != rects_.process || previous.GetProxy() > rendered_.GetProxy() ||
                    previous.GetInvertDisplay() != rendered_.GetInvertDisplay() ||
                    previous.GetBGMode() != rendered_.GetBGMode() ||
                    previous.GetFrameOffset() != rendered_.GetFrameOffset() ||
                    previous.GetSolidBGColorRaw() != rendered_.GetSolidBGColorRaw();
  if (fill) controls_.SetVirgin(0);
  rects_ = rects;

  if (controls_.GetNodeView())
    SendNodeTree(controls_, messenger_, buffers_.Full(kBackground) != nullptr);
  messenger_.Send("customCursorSet . sleepy\n");
  messenger_.Send("customCursorSet .cdisplay sleepy\n");
  messenger_.Send("sync_process_toggles");
  messenger_.Send("place_handles");
  Pipeline(*this, stale).Run(rects, fill);
  ShowEndOfPasses(goal);
}

// Brings the window, and the controls that it shows, up to date after the passes.
void kvxRenderer::ShowEndOfPasses(RenderGoal goal) {
  UpdateProgress("Processing", 100, 100);
  messenger_.Send("customCursorSet . arrow\n");
  messenger_.Send("%s", CursorCommand(controls_.GetMouseTool()));
  if (controls_.GetUpdateThumbs()) {
    buffers_.SetViewRect({0, 0, width_, height_}, 1, controls_.GetInvertDisplay());
    messenger_.Send("update_thumbs");
    controls_.SetUpdateThumbs(0);
  }
  messenger_.Send("focus .cdisplay");
  controls_.SetDetailRect(0);
  if (goal != RenderGoal::Output) {
    for (const Control control : {Control::CurrBuff, Control::CurrBuff2}) {
      const int32_t shown = controls_.GetRaw(control)[0];
      if (shown >= 0) controls_.SetRaw(control, {int32_t(ResolveBufferIndex(shown))});
    }
  }
  controls_.SetMattePipe(0);  // no longer used, but settings files may set it

  aborted_ = IsAborted();
  if (aborted_) {
    LogPrintf(">>>>>user interaction triggered abort render");
  } else {
    SyncSliders(controls_, messenger_);
  }
}

void kvxRenderer::ShowOnAuxiliaryDisplay(size_t slot) {
  const KelImg* const shown = buffers_.Full(slot);
  const KelImg* const display = buffers_.Full(kAuxiliaryDisplay);
  if (!hostCallbacks.auxDisplay || !shown || !display || !controls_.GetGUI()) return;
  // With Proxy, only the pixels that were computed are shown.
  const KelImg image = EveryPixel(*shown, slot < kCorrectedForeground ? 1 : rendered_.ProxyStep());
  if (image.width == display->width && image.height == display->height) {
    kvxImgUtils::Copy(image, *display);
  } else if (image.width > 0 && image.height > 0) {
    kvxImgUtils::ScaleTo(image, *display);
  }
  hostCallbacks.auxDisplay();
}

}  // namespace kvx
