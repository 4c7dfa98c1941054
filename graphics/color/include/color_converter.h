// Turns colours of one space into colours of another, one by one or in rows.
#pragma once

#include <cstddef>
#include <cstdint>

#include "color_space.h"

namespace olm {

// Tells a conversion about the port that it is for. Colorants that have a plate of their own there
// pass unconverted.
class PlateOwner {
 public:
  virtual bool IsColorantPlate(const char* colorant, bool isSpot) const = 0;
  virtual uint32_t GetPortOptions() const = 0;

 protected:
  ~PlateOwner() = default;
};

// Which channels of the destination a colour paints. The others become blank, or with overprint
// stay as they are.
struct ChannelMask {
  bool converted = false;  // the other members are set
  bool paintsNone = false;
  bool paintsAll = true;
  uint8_t paints[16] = {};     // for each channel
  bool overprintMode = false;  // components without ink don't paint
  bool paintsNothing = false;  // by overprint mode, because no component has ink
  bool onlyNone = false;       // every colorant of the source is "None": there is nothing to paint
  bool isAll = false;          // the source is the colorant "All"
};

class ColorConverter {
 public:
  // `port` may be null. Pixels of the destination start with an alpha byte if `destinationAlpha`.
  ColorConverter(Ref<ColorSpace> source, Ref<ColorSpace> destination, const PlateOwner* port,
                 ChannelMask* channels = nullptr, bool destinationAlpha = false);
  ~ColorConverter();
  ColorConverter(const ColorConverter&) = delete;
  ColorConverter& operator=(const ColorConverter&) = delete;

  bool NeedsConversion() const;

  // Colour components only, on both sides.
  void ConvertOne(const float* in, float* out) const;
  void ConvertOneToBytes(const float* in, uint8_t* out) const;
  // 8-bit components; an alpha byte of the source is skipped, one of the destination becomes 0.
  void ConvertRow(const uint8_t* source, uint8_t* destination, int count, bool sourceAlpha);

 private:
  struct Route;
  alignas(8) std::byte place_[288];  // of the Route, which so needs no allocation
  Route* route_;
};

// The colour components as bytes of the same space. Not for Indexed spaces.
void ToBytes(const ColorSpace& space, const float* color, uint8_t* out);

// All components of one colour. An alpha passes through, and is 1 where the source has none.
void ConvertOneColorWithAlpha(const Ref<ColorSpace>& source, const Ref<ColorSpace>& destination,
                              const float* in, float* out, const PlateOwner* port,
                              ChannelMask* channels = nullptr);

}  // namespace olm
