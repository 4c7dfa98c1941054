// The passes that key a frame, in the order in which they run: when each is on, what it makes and
// what makes that stale. All that the renderer knows of a pass is its row in pass_table.cpp; a new
// one needs no other place besides its function (passes.h) and its buffers (buffer_list.def).
#pragma once

#include <algorithm>
#include <array>
#include <span>

#include "buffer_names.h"
#include "controls.h"

namespace kvx {

class Pipeline;

struct Pass {
  const char* label;           // in the progress bar
  const char* task;            // in the log
  const char* node = nullptr;  // in the window's node tree

  // The classic algorithm has one pass of its own, and uses none of the others.
  bool isClassic = false;
  bool (*isOn)(const ControlTable&);
  Buffer input = kForeground;  // without this optional input it is off

  // Whether the pass computes pixels from their surroundings. If it ran for the visible part and
  // the rest one after the other, it would leave seams that the output doesn't have.
  bool (*spreads)(const ControlTable&) = nullptr;

  // The buffers that the pass makes, and makes again when they aren't valid; kForeground: nothing
  // of the kind. Mattes and processed foregrounds are stages: a pass takes the newest of those
  // before it.
  Buffer image = kForeground;
  Buffer matte = kForeground;
  Buffer processed = kForeground;
  std::array<Buffer, 4> alsoWrites = {};  // by-products, scratch memory and changes in place

  // A buffer of an earlier pass that this one changes in place: that pass has to run again first.
  Buffer reworks = kForeground;

  void (*run)(Pipeline&);  // touches pixels in loops of the worker pool only (pass_context.h)

  bool IsUsed(const ControlTable& controls) const {
    return isClassic == controls.IsClassic() && isOn(controls);
  }
  constexpr bool Writes(size_t slot) const {
    return slot != kForeground &&
           (slot == image || slot == matte || slot == processed || slot == reworks ||
            std::ranges::find(alsoWrites, slot) != alsoWrites.end());
  }
};

std::span<const Pass> Passes();

// Buffers get stale in the order of the work, not of their numbers. A place is that of a pass among
// Passes(), or one of these.
size_t CompositePlace();  // after all passes
constexpr size_t kNoPlace = SIZE_MAX;

// The first stage of the same kind as a buffer, matte or processed foreground; the buffer itself
// when it is no stage.
size_t FirstStageOf(size_t buffer);

// The place from which on a change to a buffer has effects: that of the first pass that can make
// it. kNoPlace for buffers that are not made by the render.
size_t FirstPlaceOf(size_t buffer);
// The buffer that a place is named after in the log; kBuffers for kNoPlace.
size_t BufferMadeAt(size_t place);

// Of the stages that `counts` accepts, the last before the pass `end` (null: of all). Without any it
// is the first there is. `stage` is &Pass::matte or &Pass::processed.
template <typename Counts>
size_t LastStage(Buffer Pass::*stage, bool isClassic, const Pass* end, Counts counts) {
  size_t last = kForeground;
  for (const Pass& pass : Passes()) {
    if (&pass == end) break;
    if (pass.isClassic != isClassic || pass.*stage == kForeground) continue;
    if (last == kForeground || counts(pass)) last = pass.*stage;
  }
  return last;
}

}  // namespace kvx
