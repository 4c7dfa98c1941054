// The viewer's requests to the host: other frames, and files for the optional inputs. Both replace
// images, which must not happen during a render.

#include <algorithm>
#include <utility>

#include "event_handler.h"
#include "host_callbacks.h"
#include "log.h"

namespace kvx {
namespace {

// Answers of the host's callbacks, and of FrameAdvance.
constexpr int kDone = 0, kNothingToDo = 1, kWrongSize = -3;

struct Import {
  KelLoadImageFn HostCallbacks::*loader;
  const char* logName;  // null: the call is not logged
  Control control;      // switches the input on
  int32_t on;
};

// By slot, from kCleanPlate on. No host can load a foreground.
constexpr Import kImports[] = {
    {&HostCallbacks::loadCleanPlate, "Clean Plate", Control::CleanPlate, 1},
    {&HostCallbacks::loadBackground, nullptr, Control::BGMode, kOverImage},
    {&HostCallbacks::loadGarbage, "Garbage", Control::Garbage, 1},
    {&HostCallbacks::loadHoldout, "Holdout", Control::Holdout, 1},
};

}  // namespace

// The nearest frame that the host has.
int kvxEventHandler::NearestFrame(int frame) const {
  return std::max(std::min(frame, controls_.GetFrameFinish()), controls_.GetFrameStart());
}

int kvxEventHandler::FrameAdvance(int frame) {
  if (!hostCallbacks.changeFrame || !window_.IsOpen()) return kNothingToDo;
  if (renderer_.IsBusy()) {
    queue_.Run("frame", [this, frame] {
      if (FrameAdvance(frame) == kDone) RenderAndRedraw();
    });
    return kNothingToDo;
  }
  frame = NearestFrame(frame);
  const int offset = ToInt(double(frame) - controls_.GetFrameCurrent());
  if (offset == 0 && controls_.GetFrameOffset() == 0) return kNothingToDo;

  LogPrintf("Changing frame from %d to %d", Frame(), frame);
  const int answer = renderer_.ChangeFrame(offset);
  controls_.SetUpdateThumbs(1);
  if (answer != kDone) return answer;
  controls_.SetFrameOffset(offset);

  // The new frame is shown as it was shot until somebody renders it.
  const int current = controls_.GetCurrBuff(), comparison = controls_.GetCurrBuff2();
  controls_.SetCurrBuff(kForeground);
  controls_.SetCurrBuff2(kForeground);
  renderer_.ClearAborted();
  Redraw();
  renderer_.ShowOnAuxiliaryDisplay(kForeground);
  controls_.SetCurrBuff(current);
  controls_.SetCurrBuff2(comparison);
  return kDone;
}

// Steps that are asked for during a render add up.
void kvxEventHandler::StepFrame(int step) {
  nextFrame_ = NearestFrame(ToInt(double(nextFrame_.value_or(Frame())) + step));
  queue_.Run("step", [this] {
    const int from = Frame();
    FrameAdvance(std::exchange(nextFrame_, {}).value_or(from));
    if (Frame() != from) script_.Send(Frame() > from ? "step_f" : "step_b");
    RenderAndRedraw();
  });
}

// Shows frame after frame, and the first after the last, until an event clears playing_.
void kvxEventHandler::Play() {
  playing_ = true;
  while (playing_ && !IsClosing()) {
    const bool wraps = Frame() >= controls_.GetFrameFinish();
    if (FrameAdvance(wraps ? controls_.GetFrameStart() : Frame() + 1) != kDone) break;
    script_.Send(wraps ? "rewind_VTR\n" : "step_f");
    script_.Send("update");
  }
  playing_ = false;
  if (!IsClosing()) RenderAndRedraw();
}

bool kvxEventHandler::LoadInput(size_t slot, const std::string& path) {
  if (slot < kCleanPlate || slot > kHoldoutMatte) return false;
  if (renderer_.IsBusy()) {
    queue_.Run(renderer_.GetBufferNames().GetName(slot), [this, slot, path] {
      if (LoadInput(slot, path)) RenderAndRedraw();
    });
    return false;
  }
  const Import& input = kImports[slot - kCleanPlate];
  if (input.logName)
    LogPrintf("Attempting to call %s callback with %s", input.logName, path.c_str());
  const KelLoadImageFn loader = hostCallbacks.*input.loader;
  if (!loader) return false;
  const int answer = renderer_.ImportInput(loader, path.c_str(), slot);
  if (answer != kDone) {
    operations_.ShowError(answer == kWrongSize
                              ? "Foreground and background must have same image dimensions"
                              : "Can't read " + PathText(path));
    return false;
  }
  controls_.Set(input.control, {input.on});
  controls_.SetVirgin(1);  // a new background also shows around what is keyed
  controls_.SetUpdateThumbs(1);
  return true;
}

}  // namespace kvx
