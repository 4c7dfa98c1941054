// Both bitmaps are wrapped as 1-bit grey images, and one is drawn on a port over the other.

#include "bitmap_transform.h"

#include <utility>

#include "engine_status.h"
#include "font_instance_cache.h"
#include "olm.h"
#include "zev_holders.h"

namespace kerjet {
namespace {

using zev::ZEVContainerRef;

template <typename T>
T* Required(T* thing) {
  if (!thing) throw StatusError(Status::Refused);
  return thing;
}

// The image's pixels are the bitmap's own, at the bitmap's place.
ZEVContainerRef MakeRasterImage(GlyphBitmap& bitmap) {
  const auto* newSpace = Required(zev::GetInterfaceProcs<_t_OLMNewColorSpaceInterface>());
  const auto* newImage = Required(zev::GetInterfaceProcs<_t_OLMNewImageInterface>());
  const ZEVContainerRef grey(Required(newSpace->NewBaseColorSpace(OLMFamilyGray, 0, 0)));
  const auto pixels = zev::TZEVSharedBuffer::Adopt(
      Required(zev::CZEVSharedBuff::NewBuffer(bitmap.bits.size(), bitmap.bits.data())));
  const OLMIntRect bounds = {bitmap.left, bitmap.top, bitmap.left + bitmap.width,
                             bitmap.top + bitmap.rows};
  return ZEVContainerRef(
      Required(newImage->NewImage(grey.get(), &bounds, 1, pixels.get(), bitmap.rowBytes, 0, nullptr,
                                  nullptr, nullptr, nullptr)));
}

}  // namespace

void TransformGlyphMap(GlyphBitmap& bitmap, const FixedMatrix& matrix) try {
  const FixedBox box =
      TransformBox({IntToFixed(bitmap.left), IntToFixed(bitmap.top),
                    IntToFixed(bitmap.left + bitmap.width), IntToFixed(bitmap.top + bitmap.rows)},
                   matrix);
  const auto roundUp = [](int64_t value) { return (value + kFixedOne - 1) >> 16; };
  const int64_t left = box[0] >> 16, top = box[1] >> 16;
  GlyphBitmap result;
  result.Reset(left, top, roundUp(box[2]) - left, roundUp(box[3]) - top);
  if (result.bits.empty()) return bitmap.Clear();

  const auto* newPort = Required(zev::GetInterfaceProcs<_t_OLMNewRasterPortInterface>());
  const auto* ports = Required(zev::GetInterfaceProcs<_t_OLMPortInterface>());
  ZEVError* error = nullptr;
  ZEVContainer* made = newPort->NewImagePort(MakeRasterImage(result).get(), &error);
  zev::Check(error);
  const ZEVContainerRef port(Required(made));
  const auto number = [](Fixed value) { return static_cast<float>(FixedToDouble(value)); };
  const OLMMatrix floats = {
      number(matrix.a), number(matrix.b), number(matrix.c), number(matrix.d), 0, 0};
  zev::Check(ports->Image(port.get(), MakeRasterImage(bitmap).get(), &floats, 0));
  bitmap = std::move(result);
} catch (const zev::CZEVError&) {
  throw StatusError(Status::Refused);
}

}  // namespace kerjet
