// The colour of the backing: guessing it from a frame, and telling the library.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "kvx32.h"
#include "png_file.h"

// Red, green and blue, in the range of the frames' pixels.
using Color = std::array<int, 3>;

// The colour of a green or blue screen that a colour picture shows at its top or sides, else the one
// that prevails there.
Color GuessBacking(const Picture& frame);

// Whether a colour is dark and has no hue, as a green or blue screen has even in little light.
bool IsBlack(const Color& color, int fullScale);

// The colour of a green or blue screen in full light; none where much of the frame's upper edges is black.
std::optional<Color> FindLitScreen(const Picture& frame);

// Stores the colour, and with it the kind of backing: its strongest channel, or its brightness when
// it is grey. Throws UserError for a colour outside 0 to `fullScale`.
void SetBacking(int32_t* controls, const Color& color, int fullScale);

// The colour that the settings key.
Color GetBacking(const int32_t* controls, int fullScale);

// Whether the settings are for a green screen, and the picture has a blue one and nothing as green, or the like.
bool ShowsAnotherScreen(const int32_t* controls, const Picture& frame);

// Whether the picture shows the colour that the settings key, and not only on clothes before another screen.
bool ShowsBacking(const int32_t* controls, const Picture& frame);

// "green", "blue" or "red": the channel that the settings key.
const char* NameOfBacking(const int32_t* controls);

// The order in which the library keeps colours that it compares with the backing: the two other
// channels, then that of the backing.
Color InRoles(const Color& color, int colorIndex);

// Green backings want other spill and noise settings than the factory's. Between construction and Fill
// a settings file is loaded and the backing chosen; what nobody has set by then gets its default.
class BackingDefaults {
 public:
  explicit BackingDefaults(int32_t* controls);
  void LoadSettings(const std::string& path) const;  // throws UserError
  void Fill() const;

 private:
  void ForgetDefaults() const;

  int32_t* controls_;
};
