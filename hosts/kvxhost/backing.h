// The colour of the backing: guessing it from a frame, and telling the library.
#pragma once

#include <array>
#include <cstdint>

#include "png_file.h"

// Red, green and blue, in the range of the frames' pixels.
using Color = std::array<int, 3>;

// The colour of a green or blue screen that a colour picture shows at its top or sides, else the one
// that prevails there.
Color GuessBacking(const Picture& frame);

// Stores the colour, and with it the kind of backing: its strongest channel, or its brightness when
// it is grey. Throws UserError for a colour outside 0 to `fullScale`.
void SetBacking(int32_t* controls, const Color& color, int fullScale);

// Green backings want other spill and noise settings than the factory's.
void ApplyGreenDefaults(int32_t* controls);
