// Shared by the tests of passes: controls with factory settings, and a context for small pictures.
#pragma once

#include <gmock/gmock.h>

#include "passes.h"
#include "picture.h"

namespace kvx {

using Bytes = Picture<uint8_t>;
using Words = Picture<uint16_t>;

// A one-bit image.
struct RegionPicture : Bytes {
  RegionPicture(int width, int height, uint8_t mask = 0x40) : Bytes(width, height, 1) {
    image = MakeKelImg(values.data(), KEL_ONE_BIT, width, height, 1, 0, mask);
  }
  bool Test(int x, int y) const { return Region(image).Test(Region(image).Row(y), x); }
  void Set(int x, int y) { Region(image).Set(Region(image).Row(y), x, true); }
};

struct PassTest : testing::Test {
  PassTest() { controls.ResetAll(); }

  PassContext Context(const KelImg& foreground) {
    planes.SetSize(foreground.width, foreground.height);
    return {controls,         workers,           planes,
            foreground.width, foreground.height, static_cast<int>(foreground.maxValue)};
  }

  ControlBlock block;
  ControlTable controls{block};
  WorkerPool workers{3};
  WorkPlanes planes;
};

}  // namespace kvx
