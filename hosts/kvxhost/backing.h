// The colour of the backing: guessing it from a frame, and telling the library.
#pragma once

#include <array>
#include <cstdint>
#include <iterator>
#include <limits>

#include "kvx32.h"
#include "png_file.h"

// Red, green and blue, in the range of the frames' pixels.
using Color = std::array<int, 3>;

// The colour of a green or blue screen that a colour picture shows at its top or sides, else the one
// that prevails there.
Color GuessBacking(const Picture& frame);

// Stores the colour, and with it the kind of backing: its strongest channel, or its brightness when
// it is grey. Throws UserError for a colour outside 0 to `fullScale`.
void SetBacking(int32_t* controls, const Color& color, int fullScale);

// Green backings want other spill and noise settings than the factory's. Between construction and
// Apply, a settings file may set them, and the backing is found out; what is then still open gets
// its default.
class BackingDefaults {
 public:
  explicit BackingDefaults(int32_t* controls);
  void Apply() const;

 private:
  static constexpr int32_t kOpen = std::numeric_limits<int32_t>::min();
  static constexpr struct {
    int entry;
    int32_t green;
  } kGreenDefaults[] = {
      {KEL_GATE_2, 50}, {KEL_CLASSIC_GATE_1, 50}, {KEL_CLASSIC_GATE_2, 0}, {KEL_YCRCB_VAL, 50}};

  int32_t* controls_;
  std::array<int32_t, std::size(kGreenDefaults)> factory_;
};
