// The exports that deal with images of the host.

#include <algorithm>
#include <new>

#include "image_utils.h"
#include "kel_image.h"
#include "kvx32.h"
#include "to_int.h"

KelImg* KelMakeImage(void* data, int type, int width, int height, int channels, int rowPad,
                     int order) {
  const KelImg image =
      kvx::MakeKelImg(data, static_cast<uint32_t>(type), width, height, channels, rowPad, order);
  return kvx::IsImage(image) ? new (std::nothrow) KelImg(image) : nullptr;
}

KelImg* makeKelImg(void* data, int type, int width, int height, int channels, int rowPad,
                   int order) {
  return KelMakeImage(data, type, width, height, channels, rowPad, order);
}

void KelDestroyImage(KelImg* image) { delete image; }

void destroyKelImg(KelImg* image) { KelDestroyImage(image); }

int KelBytesNeeded(int width, int height, int channels, int type) {
  const int buffers = type == KEL_8_BIT || type == KEL_16_BIT ? 4 : 3;
  // Work memory has a border and goes by blocks of columns, which counts in a frame of a few columns or rows.
  constexpr int kLeastSide = 8;
  // In real numbers, which are exact up to the limit and can't overflow above it.
  const double pixels = double(std::max(width, kLeastSide)) * std::max(height, kLeastSide);
  const double planes = pixels * (double(channels) * (11 * buffers + 5) + 25);
  return kvx::ToInt(planes + 20.0 * std::max(width, height) + 60.0 * width);
}

int KelLumaPremul(KelImg* image) { return kvx::kvxImgUtils::LumaPremul(*image); }
