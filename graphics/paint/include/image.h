// Images: a rectangle of samples in a colour space.
#pragma once

#include <cstdint>
#include <span>

#include "color_space.h"
#include "olm_object.h"
#include "pixel_format.h"
#include "zev_holders.h"

namespace olm {

// What the constructors of all kinds of images share. Arrays have an entry for each component, the
// alpha included, and are copied; an empty one means none.
struct ImageLayout {
  Rect32 bounds;
  int bitsPerPixel = 8;
  uint32_t rowBytes = 0;               // 0: rows of whole 32-bit words
  uint16_t encoding = 0;               // PixelEncoding
  std::span<const float> decode = {};  // pairs
  std::span<const float> matte = {};
  std::span<const uint8_t> chromaKeyLow = {}, chromaKeyHigh = {};
};

class ImageObj : public OLMObject {
 public:
  // With pixels of its own, or over a client's buffer. A layout that doesn't fit the colour space,
  // or a missing buffer, throws OLMBadParamException. Pixels of its own are not cleared. With the
  // highest bit set in the layout's row bytes the buffer may be empty.
  ImageObj(Ref<ColorSpace> space, const ImageLayout& layout);
  ImageObj(Ref<ColorSpace> space, const ImageLayout& layout, zev::TZEVSharedBuffer pixels);

  const Ref<ColorSpace>& GetColorSpace() const { return space_; }
  void SetColorSpace(Ref<ColorSpace> space);  // for devices that get a profile
  const Rect32& Bounds() const { return bounds_; }
  Rect16 Bounds16() const;
  int BitsPerPixel() const { return bitsPerPixel_; }
  size_t RowBytes() const { return rowBytes_; }
  uint16_t Encoding() const { return encoding_; }
  std::span<const float> Decode() const { return decode_; }
  std::span<const float> Matte() const { return matte_; }
  // A byte for each component: samples within these bounds are not painted.
  struct ChromaKey {
    const uint8_t* low;
    const uint8_t* high;
  };
  const ChromaKey* GetChromaKey() const { return chromaKey_.low ? &chromaKey_ : nullptr; }

  std::byte* Pixels() const { return pixels_; }  // null for images whose pixels come on demand
  const zev::TZEVSharedBuffer& SharedPixels() const { return shared_; }
  size_t PixelBytes() const;       // of all rows
  void InitBuffer(uint8_t value);  // fills them

  // The pixels in plain numbers. The palette is the colour space's own.
  PixelRows Rows() const;

 private:
  struct NoPixels {};
  ImageObj(Ref<ColorSpace> space, const ImageLayout& layout, NoPixels);

  Ref<ColorSpace> space_;
  Rect32 bounds_;
  int bitsPerPixel_;
  size_t rowBytes_;
  uint16_t encoding_;
  Vector<float> decode_, matte_;
  Vector<uint8_t> chromaKeyBytes_;
  ChromaKey chromaKey_{};
  zev::TZEVSharedBuffer shared_;
  Vector<std::byte> own_;  // where there is no binder to share with
  std::byte* pixels_ = nullptr;
};

class ImageList : public ObjectList<ImageObj, ObjectClass::ImageList> {};

}  // namespace olm
