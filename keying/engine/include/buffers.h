// The 48 images of a renderer by name. buffer_list.def has a row for each.
#pragma once

#include "kvx32.h"

namespace kvx {

// Every stage of the key writes images of its own, so that a change of controls only repeats the
// stages after it.
enum Buffer {
#define BUFFER(number, key, ...) key = number,
#define REGION(number, key, ...) key = number,
#include "buffer_list.def"
  kBuffers = KEL_SLOTS
};

}  // namespace kvx
