// Images: a rectangle of samples in a colour space.
#pragma once

#include <cstdint>
#include <span>

#include "color_space.h"
#include "olm_object.h"
#include "pixel_format.h"
#include "virtual_image.h"
#include "zev_holders.h"

namespace olm {

// The arguments that the constructors of all kinds of images share. Arrays have an entry for each
// component, the alpha included, and are copied; an empty one means none.
struct ImageLayout {
  static constexpr uint32_t kNoBufferNeeded = 0x80000000;  // a flag in `rowBytes`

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
  // An image with pixels of its own, or over a client's buffer. A layout that doesn't fit the
  // colour space, or a missing buffer, throws OLMBadParamException. Pixels of its own are not
  // cleared. With the highest bit set in the layout's row bytes the buffer may be empty.
  ImageObj(Ref<ColorSpace> space, const ImageLayout& layout);
  ImageObj(Ref<ColorSpace> space, const ImageLayout& layout, zev::TZEVSharedBuffer pixels);
  // Allocates pixels for `held` only, a part of the bounds. The others must not be accessed.
  ImageObj(Ref<ColorSpace> space, const ImageLayout& layout, const Rect32& held);
  // A virtual image: the client supplies its pixels on demand, in tiles of this size. With a size
  // of 0 by 0 the client chooses the tiles.
  struct TileSize {
    int32_t width = 0, height = 0;
  };
  ImageObj(Ref<VirtualImageClient> client, Ref<ColorSpace> space, const ImageLayout& layout,
           TileSize tiles);
  // An image that stands for the graphic of an EPS client: with a preview, whose rows are whole
  // 32-bit words, or without pixels.
  static Ref<ImageObj> NewEPS(Ref<OLMObject> client, Ref<ColorSpace> space, ImageLayout layout,
                              zev::TZEVSharedBuffer pixels);
  static Ref<ImageObj> NewEmptyEPS(Ref<OLMObject> client, const Rect32& bounds);

  ImageLayout Layout() const;  // its arrays are this image's
  // The same pixels, or the same client, read through other decode pairs.
  Ref<ImageObj> WithDecode(std::span<const float> decode) const;
  // A copy of the image that has the pixels of `part` only.
  Ref<ImageObj> WithCopyOf(const Rect32& part) const;

  const Ref<ColorSpace>& GetColorSpace() const { return space_; }
  void SetColorSpace(Ref<ColorSpace> space);  // for devices that get a profile
  const Rect32& Bounds() const { return bounds_; }
  Rect16 Bounds16() const;
  int BitsPerPixel() const { return bitsPerPixel_; }
  size_t RowBytes() const { return rowBytes_; }
  uint16_t Encoding() const { return encoding_; }
  std::span<const float> Decode() const { return decode_; }
  // Whether an image with these decode pairs can be a page: those of colours must all increase or
  // all decrease, and that of an alpha must increase.
  bool CanDecodePage() const;
  std::span<const float> Matte() const { return matte_; }
  // A byte for each component: samples within these bounds are not painted.
  struct ChromaKey {
    const uint8_t* low;
    const uint8_t* high;
  };
  const ChromaKey* GetChromaKey() const { return chromaKey_.low ? &chromaKey_ : nullptr; }

  std::byte* Pixels() const { return pixels_; }  // null for images whose pixels come on demand
  const zev::TZEVSharedBuffer& SharedPixels() const { return shared_; }
  size_t PixelBytes() const;                  // of all rows
  std::span<const std::byte> Memory() const;  // of the pixels that it has
  void InitBuffer(uint8_t value);             // fills all pixels

  bool IsVirtual() const { return virtualClient_.get(); }
  const Ref<VirtualImageClient>& VirtualClient() const { return virtualClient_; }
  const TileSize& Tiles() const { return tiles_; }
  bool IsEPS() const { return epsClient_.get(); }
  const Ref<OLMObject>& EPSClient() const { return epsClient_; }
  void SetEPSClient(Ref<OLMObject> client) { epsClient_ = std::move(client); }

  // The pixels in plain numbers. The palette is the colour space's own.
  PixelRows Rows() const;

 private:
  struct NoPixels {};
  ImageObj(Ref<ColorSpace> space, const ImageLayout& layout, NoPixels);
  std::byte* AllocatePixels(size_t size);
  size_t PlaceOf(int x, int y) const;  // offset of a pixel that begins on a byte

  Ref<ColorSpace> space_;
  Rect32 bounds_, held_;
  int bitsPerPixel_;
  size_t rowBytes_;
  uint16_t encoding_;
  Vector<float> decode_, matte_;
  Vector<uint8_t> chromaKeyBytes_;
  ChromaKey chromaKey_{};
  zev::TZEVSharedBuffer shared_;
  Vector<std::byte> own_;        // the pixels, when there is no binder to make a shared buffer
  std::byte* pixels_ = nullptr;  // of the bounds' corner, even if only a part is held
  Ref<const ImageObj> lender_;   // whose `own_` the pixels are
  Ref<VirtualImageClient> virtualClient_;
  TileSize tiles_;
  Ref<OLMObject> epsClient_;
};

class ImageList : public ObjectList<ImageObj, ObjectClass::ImageList> {};

}  // namespace olm
