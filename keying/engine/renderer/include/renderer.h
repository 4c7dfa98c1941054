// Keys frames: holds the images of a shot and brings those up to date that a change of controls
// made stale.
//
// Headless, a renderer lives for one frame: load the inputs, the foreground last, then either
// outputResult or RenderClassic. The editing window keeps one and calls process after every change.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <memory>

#include "buffer_names.h"
#include "controls.h"
#include "image_buffers.h"
#include "messenger.h"
#include "pass_context.h"
#include "process_rects.h"
#include "undo_history.h"

namespace kvx {

struct Pass;

// The purpose of a render.
enum class RenderGoal {
  Display,    // what the editing window shows, as finely as Proxy says
  Snapshot,   // the same with every pixel
  Samples,    // what the mouse tools read, whatever is on display
  Uncleaned,  // the same before the clean-up, which the classic matte includes
  Output,     // what the host wants, and nothing else
};

class kvxRenderer {
 public:
  // Works on the controls and the array of 48 images of the caller, which both outlive it. `window`
  // is null when there is no editing window.
  kvxRenderer(ControlTable& controls, KelImg** images, ScriptHost* window);
  ~kvxRenderer();

  // Takes an image of the host into its slot. The foreground sets the size of all others, and fits
  // controls made for another size or depth of pixels to its own.
  void LoadInput(const KelImg* image, size_t slot);

  // Has the host put the images of another frame into its array, `offset` frames from the one it
  // began with. Returns its answer, 0 for success; 1 when the host can't change frames.
  int ChangeFrame(int offset);

  // Has a loader of the host put a file into the slot of an optional input. Returns its answer, 0
  // for success. Like ChangeFrame, it must not be called during a render.
  int ImportInput(KelLoadImageFn load, const char* path, size_t slot);

  // Copies a buffer into kSnapshot, where it stays whatever is rendered. False when one is absent.
  bool TakeSnapshot(size_t slot);

  // Renders once. If the user chooses another view meanwhile, it waits for the next render. Returns
  // 1, or 0 when memory ran out.
  int process(RenderGoal goal = RenderGoal::Display);

  // Renders whatever the output needs and writes it into the host's output image, which is left
  // alone when its size or pixel type are not those of the foreground. 1, or 0 when memory ran out
  // or the host could not return to the frame it began with.
  int outputResult();

  // Like outputResult, for headless renders with the classic algorithm and a known backing colour.
  int RenderClassic();

  // Marks all buffers as not valid, or one with all that is made after it. The inputs and the
  // snapshot stay.
  void InvalidateAll() { InvalidateFrom(kCorrectedForeground); }
  void InvalidateFrom(size_t buffer);

  // Whether a buffer is what the present controls make: they may have changed without a render.
  bool IsCurrent(size_t buffer) const;

  // Whole images and what passes see of them; null for an empty slot.
  const KelImg* GetFullImage(size_t slot) const { return buffers_.Full(slot); }
  const KelImg* GetImage(size_t slot) const { return buffers_.View(slot); }

  // The slots of the newest matte and processed foreground.
  size_t MatteBufferIndex() const;
  size_t ForegroundBufferIndex() const;
  // For a slot of a matte or processed foreground, the one that will hold its last stage with the
  // present controls. Other slots are returned as they are.
  size_t ResolveBufferIndex(size_t slot) const;

  ControlTable& GetControls() { return controls_; }
  const kvxMessenger& GetMessenger() const { return messenger_; }
  BufferNameTable& GetBufferNames() { return buffers_.names; }
  UndoHistory& GetHistory() { return history_; }
  int GetWidth() const { return width_; }
  int GetHeight() const { return height_; }
  bool IsBusy() const { return busy_; }
  bool WasAborted() const { return aborted_; }
  void ClearAborted() { aborted_ = false; }

  // The editing window; null without one, and once it has been detached.
  ScriptHost* GetInterp() const { return messenger_.GetWindow(); }
  void DetachInterp() { messenger_ = kvxMessenger(nullptr); }

  // A number that stays the same only while a part of the frame does so in all images. Its rows
  // count as the display counts them.
  uint64_t PixelRevision(const ImgRect& part) const;

  // Hands a buffer to the host's second monitor, if it has one.
  void ShowOnAuxiliaryDisplay(size_t slot);

  // Adds the present value of a control to the history, or of all that differ from it.
  void Record(Control control);
  void RecordChanges();

  // Fits controls made for a frame of another size, or for pixels of another depth, to the
  // foreground.
  void FitControls();

  // Sets the crop to the whole frame.
  void ResetCrop();

  // Shows how far a render is; nothing without a window.
  void UpdateProgress(const char* label, int part, int whole) const;

 private:
  friend class Pipeline;

  // Keeps the threads of a render while it lives. Within the life of another one it does nothing.
  class Workers {
   public:
    explicit Workers(kvxRenderer& renderer)
        : pool_(renderer.workers_ ? nullptr : &renderer.workers_) {
      if (pool_) *pool_ = std::make_unique<WorkerPool>();
    }
    ~Workers() {
      if (pool_) pool_->reset();
    }
    Workers(const Workers&) = delete;
    Workers& operator=(const Workers&) = delete;

    // Runs the deferred loops, unless an outer object will. Throws what the passes throw.
    void Finish() {
      if (pool_) (*pool_)->Finish(true);
    }

   private:
    std::unique_ptr<WorkerPool>* pool_;
  };

  // process.cpp
  void TakeControls(RenderGoal goal);  // into rendered_
  bool IsAborted() const;
  void RunPasses(RenderGoal goal);
  size_t InvalidateStale(const ControlTable& previous);
  void ShowEndOfPasses(RenderGoal goal);
  ProcessRects FindProcessRects() const;
  void PrepareControls();  // those that follow from others
  bool IsUsed(const Pass& pass) const { return IsUsed(pass, controls_); }
  bool IsUsed(const Pass& pass, const ControlTable& controls) const;
  // Places in the order of the passes (pass_table.h). A render asks with its own copy of the
  // controls, as below.
  size_t PlaceOf(size_t buffer, const ControlTable& controls) const;
  void InvalidateFromPlace(size_t place, const ControlTable& controls);
  size_t NextStalePlace() const;
  size_t WithReworked(size_t stale) const;
  bool NeedsWholeFrame(size_t stale) const;

  // output.cpp
  const KelImg* FindOutput() const;
  void WriteOutput(size_t choice);
  bool IsInput(const KelImg& image) const;

  // The newest valid matte (&Pass::matte) or processed foreground before the pass `end`; null: of
  // all. A render asks with its own copy of the controls: the user may change the others meanwhile.
  size_t NewestStage(Buffer Pass::*stage, const ControlTable& controls,
                     const Pass* end = nullptr) const;
  // The buffers that the render has to make: two with a split, and with an outline also the matte
  // that it follows.
  std::array<size_t, 2> ShownBuffers() const;
  bool ShowsOnlyMatte() const;

  void NotePixelsChanged() { ++(muted_ ? offscreenRevision_ : revision_); }

  bool Take(const KelImg* image, size_t slot);
  void FitCrop();
  void StartShot(const KelImg& foreground);
  void ContinueShot();
  // Converts the sampled place. The host's controls hold it for the frame that they were made for,
  // those of the window for the present one.
  void ScaleSample(bool toPresent);
  void ReturnSample();

  // renderer_buffers.cpp
  bool PrepareInputs();
  bool IsNeeded(size_t slot) const;
  bool NeedsRegions() const;
  bool HasBuffers() const;  // all that the controls call for
  bool AllocateBuffers();
  bool AdoptOutput(KelPixelType type, int order);

  // With a window every stage of the key has memory of its own, so that a change only repeats what
  // comes after it. Without one the stages overwrite each other.
  bool KeepsStages() const { return messenger_.HasWindow() || controls_.GetGUI(); }

  ControlTable& controls_;
  KelImg** images_;
  kvxMessenger messenger_;
  ImageBuffers buffers_;
  WorkPlanes planes_;
  UndoHistory history_;

  // The controls of the render that runs or was the last: the user's as it began, but for those that
  // its goal decides.
  std::array<int32_t, KEL_CONTROLS> renderedBlock_;
  ControlTable rendered_{renderedBlock_.data()};
  RenderGoal goal_ = RenderGoal::Display;

  std::unique_ptr<WorkerPool> workers_;  // while something is rendered

  int width_ = 0, height_ = 0;    // of the foreground
  KelImg given_ = {};             // the foreground as the host gave it
  ProcessRects rects_;            // of the last render
  std::bitset<kBuffers> merged_;  // buffers that garbage or holdout matte went into
  uint64_t revision_ = 0, offscreenRevision_ = 0;
  bool sampleIsFitted_ = false;
  bool busy_ = false;
  bool aborted_ = false;  // the last render stopped because the user did something else
  bool muted_ = false;    // no progress while what is off screen is rendered
};

}  // namespace kvx
