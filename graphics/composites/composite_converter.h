// Converts the inks of a composite to a process space. Each ink has a level, none at first, that is
// set from the colours of members; where images supply inks, their pixels take the levels' place.
#pragma once

#include "color_transform.h"
#include "image.h"
#include "process_conversion.h"

namespace olm {

class CompositeConverter {
 public:
  // OLMInternalException without a colour engine, unless `inks` has the profile of a composite, and
  // when the target has no profile.
  CompositeConverter(Ref<ColorSpace> inks, const ProcessTarget& target);

  const Ref<ColorSpace>& Inks() const { return inks_; }
  const Ref<ColorSpace>& Target() const { return target_; }

  void SetColor(const ColorSpace& space, const float* color);
  void Convert(float* color) const;  // the present levels, in the target's components

  // Converts an area that lies in all the images. Their components must be bytes in the usual
  // order.
  Ref<ImageObj> ConvertPixels(std::span<const Ref<ImageObj>> images, const Rect32& area) const;
  // Converts the images' palettes, which must have equally many entries, to an Indexed space over
  // the target.
  Ref<ColorSpace> ConvertPalettes(std::span<const Ref<ImageObj>> images) const;

 private:
  // Calls use(channel, component of the space, whether it counts ink) for the channels of a member.
  template <typename Use>
  void ForChannels(const ColorSpace& space, Use use) const;
  ChannelList Levels() const;
  void ConvertInto(ChannelList& source, uint8_t* pixels, size_t rowBytes, int width,
                   int height) const;

  Ref<ColorSpace> inks_, target_;
  Ref<ColorTransform> transform_;
  Vector<uint8_t> levels_;
  Vector<bool> countsInk_;
};

}  // namespace olm
