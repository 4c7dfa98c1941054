/*
 * Turns a caller's plain image record into an ImageObj. The packed format word gives the colour
 * family, the alpha flag and the encoding; a profile, if there is one, takes the place of the
 * family's base space, and a palette wraps the result in an Indexed space.
 */
#include "image_description.h"

#include <utility>

namespace olm {

Ref<ImageObj> NewOLMImageFromDesc(const DCImageRecord& record, Ref<ColorProfile> profile) {
  const auto family = static_cast<ColorFamily>(record.format & OLMDescribedFamily);
  if (family > ColorFamily::Lab) return nullptr;
  const bool hasAlpha = record.format & OLMDescribedAlpha;
  auto encoding = static_cast<uint16_t>(record.format & OLMDescribedEncoding);
  Ref<ColorSpace> space = profile ? ColorSpace::NewCal(std::move(profile), hasAlpha, false)
                                  : ColorSpace::NewBase(family, hasAlpha, true);
  // With a palette the described encoding belongs to the palette's entries, so the exchange hands
  // it over and leaves 0 for the image's own pixels.
  if (record.paletteEntries && record.palette)
    space = ColorSpace::NewIndexed(space, static_cast<const std::byte*>(record.palette),
                                   static_cast<int>(record.paletteEntries),
                                   family == ColorFamily::Gray ? 1 : 4, std::exchange(encoding, 0));

  const OLMDeviceRect& bounds = record.bounds;
  // Counted once the space is final: two numbers for each component.
  const size_t decodeValues = record.decode ? 2 * static_cast<size_t>(space->NumComponents()) : 0;
  ImageLayout layout{.bounds = {bounds.x0, bounds.y0, bounds.x1, bounds.y1},
                     .bitsPerPixel = record.bitsPerPixel,
                     .rowBytes = record.byteWidth,
                     .encoding = encoding,
                     .decode = {record.decode, decodeValues}};
  zev::TZEVSharedBuffer pixels;
  if (record.pixels)
    pixels = zev::TZEVSharedBuffer::Adopt(zev::CZEVSharedBuff::NewBuffer(0, record.pixels));
  else
    layout.rowBytes |= OLMByteWidthWithoutPixels;
  return New<ImageObj>(std::move(space), layout, std::move(pixels));
}

}  // namespace olm
