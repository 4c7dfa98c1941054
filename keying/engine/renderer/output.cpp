// Writes the result of a render into the host's output image.

#include <algorithm>
#include <new>

#include "log.h"
#include "pipeline.h"
#include "renderer.h"

namespace kvx {

// The output can't be written unless it has the foreground's size. Pixels of another type are
// converted.
const KelImg* kvxRenderer::FindOutput() const {
  const KelImg* const output = buffers_.Full(kOutput);
  // Both slots have to be filled before sizes are compared, as width_ and height_ are those of the
  // foreground.
  if (!output || !buffers_.Full(kForeground)) return nullptr;
  if (output->width == width_ && output->height == height_) return output;
  LogPrintf("Output differs from the foreground in size and is not written");
  return nullptr;
}

// Renders what the host asked for, unless a finished composite can be reused, and queues the
// writing in WriteOutput. Without a foreground there is nothing to do, which counts as success.
int kvxRenderer::outputResult() {
  if (!buffers_.Full(kForeground)) return 1;
  size_t choice = static_cast<size_t>(controls_.GetOutBuff());
  // From here on only the kind of a stage matters: WriteOutput asks whether the choice is a matte
  // or a processed foreground and then takes the newest one of that kind.
  if (choice == kMainForeground) choice = kShadowForeground;
  if (choice == kMainMatte) choice = kShadowedMatte;
  controls_.SetDetailRect(0);
  // If the host can't return to the frame that the output is for, there is none.
  if (controls_.GetFrameOffset() && controls_.GetGUI() && hostCallbacks.changeFrame &&
      ChangeFrame(0) != 0)
    return 0;

  // Has to be made before WriteOutput and the erasing below, which both go through workers_.
  Workers workers(*this);
  int done = 1;
  const Triple backing = controls_.GetBackingColorRaw();
  // A component of -1 means that the backing colour is not known yet. Nothing is rendered then,
  // done stays 1, and WriteOutput makes do with the buffers that are valid.
  if (std::ranges::count(backing, -1) == 0) {
    // The composite on display is reused only if it covers all that is keyed, at every pixel, for
    // the frame the host began with. With a proxy of 2, for example, it holds every second pixel
    // only and is rendered again.
    const bool complete = controls_.GetCurrBuff() == kComposite && choice == kComposite &&
                          controls_.GetGUI() && controls_.GetProxy() == 1 &&
                          rects_.view == rects_.process && !controls_.GetFrameOffset() && !aborted_;
    if (!complete) {
      LogPrintf("outputResult::frame offset = %d", controls_.GetFrameOffset());
      LogPrintf("outputResult::Current buffer = %s, Output buffer = %s",
                buffers_.names.GetName(controls_.GetCurrBuff()), buffers_.names.GetName(choice));
      InvalidateAll();
      LogPrintf("outputResult::rendering...");
      done = process(RenderGoal::Output);
      LogPrintf("outputResult::finished rendering. Conforming output...");
    }
  }
  // Finish stands inside the try because deferred loops throw there, not where they were queued.
  try {
    if (done) WriteOutput(choice);
    // The interpolated backing is erased, so that nobody can see it.
    if (const KelImg* reference = buffers_.Full(kReference);
        reference && controls_.GetScreenCorrect()) {
      LogPrintf("outputResult::obscuring BG ref");
      workers_->ForRows(height_, [&](int first, int last) {
        kvxImgUtils::Clear(RowsOf(*reference, first, last));
      });
      // The pixels are gone while the controls are the same, so the flags have to say that the
      // reference and all that follows from it must be made again.
      InvalidateFrom(kReference);
    }
    workers.Finish();
  } catch (const std::bad_alloc&) {
    LogPrintf("out of memory");
    // Loops may have stopped halfway, so no buffer can be relied on to hold what its flags say.
    InvalidateAll();
    done = 0;
  }
  LogPrintf("outputResult::Done. CurrBuff = %s", buffers_.names.GetName(controls_.GetCurrBuff()));
  return done;
}

// Tries the kinds of output in turn and returns after the first whose buffers are valid; if none
// is, the foreground itself is written. The loops are only queued here, and the caller's Finish
// runs them.
void kvxRenderer::WriteOutput(size_t choice) {
  const KelImg* const output = FindOutput();
  const auto isStage = [&](Buffer Pass::*stage) {
    // A pass without such a stage has kForeground in that field, so the foreground would otherwise
    // count as a stage.
    return choice != kForeground && std::ranges::count(Passes(), choice, stage) != 0;
  };
  const bool isMatte = isStage(&Pass::matte), isProcessed = isStage(&Pass::processed);
  if (!output || (!isMatte && !isProcessed && choice != kComposite && choice != kShadowMatte))
    return;
  // A host may key in place: then the passes must be through with the shot.
  if (IsInput(*output)) workers_->Finish();
  const size_t matte = MatteBufferIndex(), foreground = ForegroundBufferIndex();
  const auto inBands = [&](size_t slot, auto write) {
    // The loops run after this function has returned. They therefore hold copies of the image
    // records and of the writer, not references to locals.
    workers_->ForRowsLater(height_,
                           [write, from = *buffers_.Full(slot), to = *output](int first, int last) {
                             write(RowsOf(from, first, last), RowsOf(to, first, last), first, last);
                           });
  };
  const auto copy = [&](size_t slot) {
    // The buffer may lie in the host's output memory already, and then there is nothing to move.
    if (buffers_.Full(slot)->data == output->data) return;
    inBands(slot,
            [](const KelImg& from, const KelImg& to, int, int) { kvxImgUtils::Copy(from, to); });
  };
  const auto expand = [&](size_t slot) {
    inBands(slot, [](const KelImg& from, const KelImg& to, int, int) {
      kvxImgUtils::ExpandGrey(from, to);
    });
  };

  const auto isValid = [&](size_t slot) { return buffers_.names.IsValid(slot); };
  if (isMatte && isValid(matte)) {
    LogPrintf("outputResult::outputting MATTE");
    return expand(matte);
  }
  if (choice == kComposite && isValid(kComposite)) {
    LogPrintf("outputResult::outputting KVX_COMPOSITE");
    return copy(kComposite);
  }
  if (choice == kShadowMatte && isValid(kShadowMatte)) {
    LogPrintf("outputResult::outputting filtered shadow channel");
    return expand(kShadowMatte);
  }
  // The two may come from different passes: with spill suppression as the last step, the colours
  // are in kFlareForeground and their matte is still kMainMatte.
  if (isProcessed && isValid(foreground) && isValid(matte)) {
    LogPrintf("outputResult::outputting %s (%d), and %s (%d)", buffers_.names.GetName(foreground),
              int(foreground), buffers_.names.GetName(matte), int(matte));
    // The matte is captured whole and cut to the band inside the loop, which is why writers are
    // given first and last besides the two images.
    return inBands(foreground,
                   [alpha = *buffers_.Full(matte), isOpaque = controls_.GetNoOutputMatte() != 0](
                       const KelImg& from, const KelImg& to, int first, int last) {
                     if (isOpaque) {
                       kvxImgUtils::Copy(from, to);
                       kvxImgUtils::SetOpaque(to);
                     } else {
                       kvxImgUtils::CombineColorAndMatte(from, RowsOf(alpha, first, last), to);
                     }
                   });
  }
  LogPrintf("outputResult::copying fg to output");
  copy(kForeground);
  // A shot without an alpha is opaque.
  if (buffers_.Full(kForeground)->channels < 4)
    inBands(kForeground,
            [](const KelImg&, const KelImg& to, int, int) { kvxImgUtils::SetOpaque(to); });
}

// Whether an image shares memory with what the passes read.
bool kvxRenderer::IsInput(const KelImg& image) const {
  const auto end = [](const KelImg& of) { return RowAddress(of, of.height); };
  for (size_t slot = kForeground; slot <= kHoldoutMatte; ++slot) {
    const KelImg* const input = buffers_.Full(slot);
    // Two ranges overlap if each starts before the other ends. An input at 1000 to 5000 and an
    // output at 4000 to 8000 share memory; an output that starts at 5000 does not.
    if (input && image.data < end(*input) && input->data < end(image)) return true;
  }
  return false;
}

// Bypasses process and WriteOutput: one classic pass writes straight into the target. An output
// that can't be written counts as success, as nothing ran out.
int kvxRenderer::RenderClassic() {
  const KelImg* const output = FindOutput();
  if (!output) return 1;
  const Workers workers(*this);
  try {
    if (!PrepareInputs()) return 0;
    // Floating-point pixels are computed with 16 bits.
    const KelImg& foreground = *buffers_.Full(kForeground);
    size_t target = kOutput;
    if (output->type != foreground.type) {
      // The slot serves as an intermediate image with the foreground's pixel type but the output's
      // channels and order, so that the final copy has only the type to convert.
      target = kFlareForeground;
      if (!buffers_.Create(target, width_, height_, output->channels,
                           static_cast<KelPixelType>(foreground.type), output->order))
        return 0;
    }
    TakeControls(RenderGoal::Output);
    rects_ = FindProcessRects();
    Pipeline(*this, kCorrectedForeground).RunClassicOutput(rects_, target);
    if (target != kOutput) kvxImgUtils::Copy(*buffers_.Full(target), *output);
  } catch (const std::bad_alloc&) {
    LogPrintf("out of memory");
    return 0;
  }
  return 1;
}

}  // namespace kvx
