// One run of the passes over the frame.
#pragma once

#include <array>
#include <bitset>
#include <utility>

#include "controls.h"
#include "pass_context.h"
#include "pass_table.h"
#include "renderer.h"

namespace kvx {

// Made by the renderer when inputs and buffers are ready. Passes run in the order of their table;
// each runs when it is switched on and its result is not valid. A pass that runs invalidates all
// that comes after it, so work cascades downstream, never upstream.
class Pipeline {
 public:
  // `firstStale` is the place from which on all has to be made again; kNoPlace: nothing.
  Pipeline(kvxRenderer& renderer, size_t firstStale);

  void Run(const ProcessRects& rects, bool fillNoProcess);

  // Renders with the classic algorithm and without a window: straight into the output, or a buffer
  // like it.
  void RunClassicOutput(const ProcessRects& rects, size_t output);

  // For the passes in the table, which work on one rectangle at a time.
  const ControlTable& GetControls() const { return controls_; }
  PassContext Context() const;
  const KelImg& At(size_t slot) const { return *buffers_.View(slot); }
  const KelImg* IfOn(bool on, size_t slot) const { return on ? buffers_.View(slot) : nullptr; }
  const KelImg* Full(size_t slot) const { return buffers_.Full(slot); }
  const KelImg& Shot() const;         // with the corrections that are on
  const KelImg* CleanPlate() const;   // the same; null when none is in use
  const KelImg* ClearRegion() const;  // null without the screen correction
  const KelImg& Reference() const;    // what the backing looks like without the subject
  const KelImg& Matte() const;        // the newest stage before the pass that runs
  const KelImg& Processed() const;    // the same of the processed foreground
  void Keep(size_t slot);             // a by-product is up to date
  void CorrectWholeFrame();           // the compression correction

 private:
  using Slots = std::bitset<kBuffers>;

  void FillNoProcessAreas(const ProcessRects& rects);
  void KeyRect();
  void RunPass(size_t place);
  void InvalidateFrom(size_t place) { renderer_.InvalidateFromPlace(place, controls_); }
  void MergeMattes();
  void Composite();
  // False, and nothing done, when the compositing mode is none.
  bool ComposeBackground(size_t processed, size_t matte);

  void SetView(const ImgRect& rect);

  // Calls body(first, last) for all rows of the rectangle, together with the passes that follow.
  // The body has to keep by value what it uses.
  template <typename Body>
  void InBands(Body body) {
    renderer_.NotePixelsChanged();
    renderer_.workers_->ForRowsLater(At(kForeground).height, std::move(body));
  }

  bool IsShown(size_t slot) const { return slot == shown_[0] || slot == shown_[1]; }
  const Pass* LastWanted() const;
  bool IsStale(size_t slot) const { return slot != kForeground && !names_.IsValid(slot); }
  // Announces a pass. False when the user has asked for something else meanwhile.
  bool Begin(const char* task, const char* label);
  int ProgressStep() const;

  kvxRenderer& renderer_;
  ControlTable& working_;
  ImageBuffers& buffers_;
  BufferNameTable& names_;

  // The controls of the render, with kernels scaled to the images at hand.
  std::array<int32_t, KEL_CONTROLS> block_;
  ControlTable controls_{block_.data()};

  const size_t firstStale_;
  const Slots mergedBefore_;  // buffers that hold garbage and holdout matte from an earlier run
  const int proxy_;
  const bool hasBacking_;
  const std::array<size_t, 2> shown_;  // the buffers that are looked at
  const bool showsComposite_;
  const bool matteOnly_;        // only the matte is looked at
  const Pass* last_ = nullptr;  // the last pass that the display needs; null: all are needed
  int progressStep_;
  int progress_ = 0;

  ImgRect rect_;
  Slots made_;  // by this run, for the present rectangle
  const Pass* running_ = nullptr;
  bool finished_ = false;  // nothing more is wanted
};

}  // namespace kvx
