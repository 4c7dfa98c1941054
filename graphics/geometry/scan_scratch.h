// The scratch memory that scan conversion keeps between calls.
#pragma once

#include "kept_room.h"
#include "run_buffer.h"
#include "shape_lines.h"
#include "tile_scanner.h"

namespace olm {

struct ScanScratch::Room {
  ShapeLines lines;
  RowStretches stretches;
  TileRoom tiles;
  size_t points = 0;  // of the largest path since GiveBack was called
  KeptRoom kept;
};

}  // namespace olm
