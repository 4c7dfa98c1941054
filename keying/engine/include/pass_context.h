// PassContext: the controls, worker threads and scratch planes that a render hands to every pass.
#pragma once

#include <array>
#include <cstdint>

#include "controls.h"
#include "host_memory.h"
#include "kel_image.h"
#include "worker_pool.h"

namespace kvx {

// Work memory of the passes: seven planes of numbers, each as large as the frame with a border of 5
// pixels on all sides. A plane is allocated when it is first asked for, and holds whatever the last
// pass left there.
class WorkPlanes {
 public:
  static constexpr size_t kCount = 7;
  static constexpr int kBorder = 5;

  void SetSize(int width, int height);  // of the frame; frees the planes when it changes

  // (width + 10) * (height + 10) numbers. Throws std::bad_alloc. Not for use by several workers at
  // once: get the plane before the rows are handed out.
  int32_t* Get(size_t plane);

 private:
  size_t bytes_ = 0;
  std::array<HostMemory, kCount> planes_;
};

// Passes change nothing but the pixels of the images they are told to write. These are complete
// after workers.Finish(), which any other work of the pool waits for. All images of a call have the
// size given here and, apart from one-bit regions and the distance buffer, the component type of
// the foreground, 8 or 16 bits. A pass that runs out of memory throws std::bad_alloc: the render
// then ends.
struct PassContext {
  // The controls as they were when the render began, in stored units, with the sizes of kernels scaled to the
  // images at hand.
  const ControlTable& controls;
  WorkerPool& workers;
  WorkPlanes& planes;
  int width;
  int height;
  int maxValue;  // of a component at full scale: 255 or 65535

  // Where the images lie in the frame, and how wide that is, counted in their own pixels.
  int left = 0;
  int top = 0;
  int frameWidth = width;
};

}  // namespace kvx
