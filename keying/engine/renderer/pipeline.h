// One run of the passes over the frame.
#pragma once

#include <array>
#include <bitset>
#include <utility>

#include "controls.h"
#include "pass_context.h"
#include "renderer.h"

namespace kvx {

// Made by the renderer when inputs and buffers are ready. Passes run in a fixed order; each runs
// when it is switched on and its result is not valid. A pass that runs invalidates all that comes
// after it, so work cascades downstream, never upstream.
class Pipeline {
 public:
  // `firstStale` is the first buffer that has to be made again; kBuffers: none.
  Pipeline(kvxRenderer& renderer, size_t firstStale);

  void Run(const ProcessRects& rects, bool fillNoProcess);

  // For the classic algorithm without a window: straight into the output, or a buffer like it.
  void RunClassicOutput(const ProcessRects& rects, size_t output);

 private:
  using Slots = std::bitset<kBuffers>;

  void FillNoProcessAreas(const ProcessRects& rects);
  void KeyRect();
  void CorrectForeground();
  void FindRegions();
  void MakeReference();
  void PullMatte();
  void FinishForeground();
  void PullClassicMatte();
  void MergeMattes();
  void Composite();
  // False, and nothing done, when the compositing mode is none.
  bool ComposeBackground(size_t processed, size_t matte);

  void SetView(const ImgRect& rect);
  PassContext Context() const;

  // Calls body(first, last) for all rows of the rectangle, together with the passes that follow.
  // What it uses it has to keep by value.
  template <typename Body>
  void InBands(Body body) {
    renderer_.NotePixelsChanged();
    renderer_.workers_->ForRowsLater(At(kForeground).height, std::move(body));
  }

  // Whether a pass has to run for a buffer.
  bool Needs(size_t slot) const { return !finished_ && !names_.IsValid(slot); }
  // Announces a pass. False when the user has asked for something else meanwhile.
  bool Begin(const char* logLine, const char* label);
  // The buffer is up to date; those after it are not.
  void Complete(size_t slot);
  // The buffer is up to date.
  void Keep(size_t slot);
  // Nobody looks at what comes after this buffer.
  void FinishAt(size_t slot) { finished_ |= display_ == slot; }

  size_t CorrectedForeground() const;
  size_t CorrectedCleanPlate() const;
  size_t NewestForeground(size_t slot) const;

  const KelImg& At(size_t slot) const { return *buffers_.View(slot); }
  const KelImg* IfOn(bool on, size_t slot) const { return on ? buffers_.View(slot) : nullptr; }

  kvxRenderer& renderer_;
  ControlTable& working_;
  ImageBuffers& buffers_;
  BufferNameTable& names_;

  // The controls as the render found them, with kernels scaled to the images at hand.
  std::array<int32_t, KEL_CONTROLS> block_;
  ControlTable controls_{block_.data()};

  const size_t firstStale_;
  const Slots mergedBefore_;  // buffers that hold garbage and holdout matte from an earlier run
  const int proxy_;
  const bool hasBacking_;
  size_t display_;  // the buffer that is looked at
  bool matteOnly_;  // only the matte is looked at
  int progressStep_;
  int progress_ = 0;

  ImgRect rect_;
  Slots made_;             // by this run, for the present rectangle
  bool finished_ = false;  // nothing more is wanted
  bool wholeFrameCorrected_ = false;
};

}  // namespace kvx
