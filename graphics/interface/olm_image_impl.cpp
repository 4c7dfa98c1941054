// Images and lists of them.

#include "image_arguments.h"
#include "interfaces.h"
#include "proc_conventions.h"

namespace olm {
namespace {

// ---- Making ----

template <typename T>
std::span<const T> SpanOf(const T* values, size_t count) {
  // A null pointer becomes an empty span, which is how an argument left out is told from one that
  // was given. For any other pointer the count is taken as it is, so the caller's array must
  // really be that long.
  return {values, values ? count : 0};
}

}  // namespace

// This stands outside the unnamed namespace because the EPS image maker calls it as well. The
// spans in the result refer to the client's arrays, so the layout must be used up before the proc
// returns.
ImageLayout ImageLayoutOf(const ColorSpace& space, const OLMIntRect* bounds, int32_t bitsPerPixel,
                          uint32_t byteWidth, uint32_t encoding, const float* decode,
                          const ImageChromaKey* key, const float* matte) {
  // All the lengths follow from the space. With three components, six floats are taken for decode,
  // a low and a high one for each component, then three for matte and three for each end of the
  // chroma key.
  const size_t components = static_cast<size_t>(space.NumComponents());
  // The encoding is cut to its low 16 bits, so 0x10003 would be kept as 0x0003. A null key leaves
  // both of its ends empty.
  return {.bounds = RectOf(bounds),
          .bitsPerPixel = bitsPerPixel,
          .rowBytes = byteWidth,
          .encoding = static_cast<uint16_t>(encoding),
          .decode = SpanOf(decode, 2 * components),
          .matte = SpanOf(matte, components),
          .chromaKeyLow = SpanOf(key ? key->low : nullptr, components),
          .chromaKeyHigh = SpanOf(key ? key->high : nullptr, components)};
}

namespace {

ZEVContainer* OLMNewImageAllocProcV4(ZEVContainer* space, const OLMIntRect* bounds,
                                     int32_t bitsPerPixel, uint32_t byteWidth, uint32_t encoding,
                                     const float* decode, const ImageChromaKey* key, void*,
                                     const float* matte) {
  return Reported<ZEVContainer*>(nullptr, [&] {
    // The reference is held in a local because the layout needs the space's component count and
    // the image then takes the same space.
    const auto samples = Required<ColorSpace>(space);
    return HandOver(New<ImageObj>(samples, ImageLayoutOf(*samples, bounds, bitsPerPixel, byteWidth,
                                                         encoding, decode, key, matte)));
  });
}

ZEVContainer* OLMNewImageProcV5(ZEVContainer* space, const OLMIntRect* bounds, int32_t bitsPerPixel,
                                ZEVSharedBuff* pixels, uint32_t byteWidth, uint32_t encoding,
                                const float* decode, const ImageChromaKey* key, void*,
                                const float* matte) {
  return Reported<ZEVContainer*>(nullptr, [&] {
    const auto samples = Required<ColorSpace>(space);
    // The shared pixel buffer is the one thing that sets this apart from OLMNewImageAllocProcV4,
    // whose ImageObj is made without any pixels.
    return HandOver(New<ImageObj>(
        samples,
        ImageLayoutOf(*samples, bounds, bitsPerPixel, byteWidth, encoding, decode, key, matte),
        zev::TZEVSharedBuffer::Share(pixels)));
  });
}

// ---- Asking ----

static_assert(sizeof(OLMIntRect) == sizeof(Rect32) &&
              sizeof(ImageChromaKey) == sizeof(ImageObj::ChromaKey));

ZEVContainer* OLMImageGetColorSpaceV3(ZEVContainer* image) {
  return Ask<ImageObj>(image, [](ImageObj& i) { return HandleOf(i.GetColorSpace()); });
}
ZEVContainer* OLMImageGetBaseColorSpaceV3(ZEVContainer* image) {
  return Ask<ImageObj>(image, [](ImageObj& i) {
    const Ref<ColorSpace>& space = i.GetColorSpace();
    // A space without a base counts as its own base, so the answer is not null for want of one. A
    // single step is taken: if the base had a base in turn, it would not be followed.
    return HandleOf(space->GetBase() ? space->GetBase() : space);
  });
}
ZEVSharedBuff* OLMImageGetSharedBuffer(ZEVContainer* image) {
  // The raw pointer of the shared buffer goes out as it is, not through HandleOf as containers do.
  return Ask<ImageObj>(image, [](ImageObj& i) { return i.SharedPixels().get(); });
}
void* OLMImagePeekBaseAddr(ZEVContainer* image) {
  return Ask<ImageObj>(image, [](ImageObj& i) { return static_cast<void*>(i.Pixels()); });
}
const OLMIntRect* OLMImageGetBounds(ZEVContainer* image) {
  // The rectangle is not copied. The caller sees the image's own bounds through the other type,
  // which relies on the size check above and on both types declaring their fields in the same
  // order.
  return Ask<ImageObj>(
      image, [](ImageObj& i) { return reinterpret_cast<const OLMIntRect*>(&i.Bounds()); });
}
size_t OLMImageGetBufferSize(ZEVContainer* image) {
  return Ask<ImageObj>(image, [](ImageObj& i) { return i.PixelBytes(); });
}
void OLMImageInitBuffer(ZEVContainer* image, int32_t value) {
  // The low byte of value alone is used, so -1 and 255 both pass 0xFF.
  Reported([&] { ObjectOf<ImageObj>(image).InitBuffer(static_cast<uint8_t>(value)); });
}
const ImageChromaKey* OLMImageGetChromaKey(ZEVContainer* image) {
  // A null key stays null through the cast, so a client can test the pointer to learn whether the
  // image has one.
  return Ask<ImageObj>(
      image, [](ImageObj& i) { return reinterpret_cast<const ImageChromaKey*>(i.GetChromaKey()); });
}
const float* OLMImageGetMatteColor(ZEVContainer* image) {
  return Ask<ImageObj>(image, [](ImageObj& i) { return DataOf(i.Matte()); });
}
const float* OLMImageGetDecode(ZEVContainer* image) {
  return Ask<ImageObj>(image, [](ImageObj& i) { return DataOf(i.Decode()); });
}
int32_t OLMImageGetBitsPerPixelV2(ZEVContainer* image) {
  return Ask<ImageObj>(image, [](ImageObj& i) { return i.BitsPerPixel(); });
}
uint32_t OLMImageGetByteWidth(ZEVContainer* image) {
  return Ask<ImageObj>(image, [](ImageObj& i) { return static_cast<uint32_t>(i.RowBytes()); });
}
uint32_t OLMImageGetEncoding(ZEVContainer* image) {
  // The braces allow widening and nothing else, so a type for Encoding() that does not fit 32 bits
  // would fail to compile instead of losing bits.
  return Ask<ImageObj>(image, [](ImageObj& i) { return uint32_t{i.Encoding()}; });
}

int32_t OLMImageIsVirtual(ZEVContainer* image) {
  return Ask<ImageObj>(image, [](ImageObj& i) { return int{i.IsVirtual()}; });
}
ZEVContainer* OLMImageGetVirtualImage(ZEVContainer* image) {
  return Ask<ImageObj>(image, [](ImageObj& i) { return HandleOf(i.VirtualClient()); });
}
int32_t OLMImageIsEPS(ZEVContainer* image) {
  return Ask<ImageObj>(image, [](ImageObj& i) { return int{i.IsEPS()}; });
}
ZEVContainer* OLMImageGetEPSImage(ZEVContainer* image) {
  return Ask<ImageObj>(image, [](ImageObj& i) { return HandleOf(i.EPSClient()); });
}
// No proc gives an image OPI data: they all ignore that argument.
ZEVContainer* OLMImageGetOPI(ZEVContainer* image) {
  // The image still goes through Ask, so a bad handle is treated as in the other queries. The
  // return type is written out because a bare nullptr would be deduced as std::nullptr_t.
  return Ask<ImageObj>(image, [](ImageObj&) -> ZEVContainer* { return nullptr; });
}

// ---- Lists ----

ZEVContainer* OLMNewImageListProcV2(ZEVContainer* first) {
  // OLMNewCompositeServerProcV3 counts on image lists never being empty, so this must not begin to
  // make empty ones.
  return NewListOf<ImageList, ImageObj>(first);
}
void OLMImageListAddImageProc(ZEVContainer* list, ZEVContainer* image) {
  AddToList<ImageList, ImageObj>(list, image);
}
// The count is signed in this interface, whereas the function and halftone lists report theirs as
// unsigned.
int32_t OLMImageListGetNumImagesProc(ZEVContainer* list) { return CountOfList<ImageList>(list); }
ZEVContainer* OLMImageListGetNthImageProcV2(ZEVContainer* list, uint32_t index) {
  return NthOfList<ImageList>(list, index);
}

}  // namespace

std::span<const PublishedInterface> ImageInterfaces() {
  static const zev::ProcRow image[] = {OLMImageInterface_PROCS(ZEV_PROC_ROW)};
  static const zev::ProcRow newImage[] = {OLMNewImageInterface_PROCS(ZEV_PROC_ROW)};
  static const zev::ProcRow list[] = {OLMImageListInterface_PROCS(ZEV_PROC_ROW)};
  static const zev::ProcRow newList[] = {OLMNewImageListInterface_PROCS(ZEV_PROC_ROW)};
  // The order of the rows here is independent of the arrays above, but each name must keep the
  // array made from its own macro.
  static const PublishedInterface interfaces[] = {{"OLMImageInterface", image},
                                                  {"OLMNewImageInterface", newImage},
                                                  {"OLMImageListInterface", list},
                                                  {"OLMNewImageListInterface", newList}};
  return interfaces;
}

}  // namespace olm
