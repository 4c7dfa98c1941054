// What scan conversion keeps between calls.
#pragma once

#include "kept_room.h"
#include "run_buffer.h"
#include "shape_lines.h"
#include "tile_scanner.h"

namespace olm {

struct ScanScratch::Room {
  ShapeLines lines;
  TileRoom tiles;
  KeptRoom kept;
};

}  // namespace olm
