/*
 * Takes the format word of a description apart into family, alpha and encoding, makes a colour
 * space from them and then the image over the caller's pixels. An unsupported family gives null,
 * but procs that aren't registered throw.
 */
#include "olm_image_client.h"

#include "olm_port_client.h"

namespace ZEV_HIDDEN olm {

ZEVContainer* NewOLMImageFromDesc(const DCImageRecord& description, ZEVContainer* profile) {
  const int32_t family = description.format & OLMDescribedFamily;
  if (family > OLMFamilyLab) return nullptr;
  const bool hasAlpha = description.format & OLMDescribedAlpha;
  uint32_t encoding = description.format & OLMDescribedEncoding;

  const auto& spaces = RequireProcs<_t_OLMNewColorSpaceInterface>();
  zev::ZEVContainerRef space(profile ? spaces.NewCalColorSpace(profile, hasAlpha, false)
                                     : spaces.NewBaseColorSpace(family, hasAlpha, true));
  if (description.paletteEntries && description.palette) {
    // The pixels are indices now, so the encoding goes to the palette's colours and the exchange
    // leaves 0 for the image. The old space stays held until the indexed one has been made from
    // it.
    space = zev::ZEVContainerRef(spaces.NewIndexedColorSpace(
        space.get(), description.palette, static_cast<int32_t>(description.paletteEntries),
        family == OLMFamilyGray ? 1 : 4, std::exchange(encoding, 0)));
  }

  // Stays empty without pixels; the byte width then carries a flag that says so.
  zev::TZEVSharedBuffer pixels;
  if (description.pixels)
    pixels = zev::TZEVSharedBuffer::Adopt(zev::CZEVSharedBuff::NewBuffer(0, description.pixels));
  const OLMDeviceRect& given = description.bounds;
  const OLMIntRect bounds = {given.x0, given.y0, given.x1, given.y1};
  return RequireProcs<_t_OLMNewImageInterface>().NewImage(
      space.get(), &bounds, description.bitsPerPixel, pixels.get(),
      description.byteWidth | (description.pixels ? 0 : OLMByteWidthWithoutPixels), encoding,
      description.decode, nullptr, nullptr, nullptr);
}

}  // namespace olm
