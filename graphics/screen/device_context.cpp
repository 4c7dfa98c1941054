/*
 * Makes device contexts and bitmaps known as image records and as images without pixels.
 * DescribeDC reads size, depth and palette, and picks gray, indexed or reversed RGB from them.
 * MakeImageFromDC turns that record into a colour space and a layout, and frees the record's
 * palette. Failures to get or read a handle become exceptions here, so callers needn't test for
 * null.
 */
#include "device_context.h"

#include "screen_palette.h"

namespace olm {
namespace {

constexpr size_t kEntryBytes = 4;
constexpr float kInvertedDecode[] = {1, 0};

OwnedContext Own(SurfaceContext* context) {
  if (!context) throw OLMInternalException("the device context is missing");
  return OwnedContext(context);
}

bool IsGrayRamp(const SurfacePalette& palette, bool descending) {
  // Each entry must match exactly; a single gray that is off makes the palette count as colours.
  if (palette.count != 256) return false;
  for (int i = 0; i < 256; ++i) {
    const int gray = descending ? 255 - i : i;
    if (palette.colors[i] != MakeColor(gray, gray, gray)) return false;
  }
  return true;
}

void AddDefaultPalette(DCImageRecord& record) {
  const SurfacePalette& table = DefaultColorTable(record.bitsPerPixel);
  auto* entries = static_cast<uint8_t*>(Allocate(table.count * kEntryBytes));
  // Writes each colour with its highest byte first, whatever the machine's byte order: 0x112233
  // becomes 00, 11, 22, 33. The reader therefore sees entries of 4 bytes whose first is unused.
  for (size_t i = 0; i < table.count * kEntryBytes; ++i)
    entries[i] = static_cast<uint8_t>(table.colors[i / kEntryBytes] >> 8 * (3 - i % kEntryBytes));
  record.paletteEntries = static_cast<uint32_t>(table.count);
  record.palette = entries;
}

}  // namespace

OwnedContext ContextOfWindow(SurfaceWindow* window) { return Own(SurfaceNewWindowContext(window)); }

OwnedContext ContextOfBitmap(SurfaceBitmap* bitmap) {
  return Own(SurfaceNewBitmapContext(bitmap, nullptr));
}

SurfaceInfo InfoOf(SurfaceContext* context) {
  SurfaceInfo info;
  if (!SurfaceGetInfo(context, &info)) throw OLMInternalException("the device context isn't valid");
  return info;
}

DCImageRecord DescribeDC(SurfaceContext* context, SurfaceBitmap* bitmap) {
  SurfacePixels pixels{};
  if (context) {
    const SurfaceInfo info = InfoOf(context);
    // No palette is known for a bare context, so one of 8 bits gets the default colours and not
    // gray.
    pixels = {nullptr, 0, info.width, info.height, info.depth, {}};
  }
  // This overwrites what the context gave, which is how the bitmap comes to count first.
  if (bitmap && !SurfaceGetBitmapPixels(bitmap, &pixels))
    throw OLMInternalException("the bitmap isn't valid");

  const Rect16 bounds = ToRect16({0, 0, pixels.width, pixels.height});
  DCImageRecord record{};
  record.bounds = {0, 0, bounds.right, bounds.bottom};
  record.bitsPerPixel = static_cast<int16_t>(pixels.depth);
  const bool isInverted = IsGrayRamp(pixels.palette, true);
  if (pixels.depth == 1 || isInverted || IsGrayRamp(pixels.palette, false)) {
    record.format = OLMFamilyGray;
    // The array is static, so the record may point to it without owning it; only the palette has
    // to be freed.
    if (isInverted) record.decode = kInvertedDecode;
  } else if (pixels.depth == 4 || pixels.depth == 8) {
    record.format = OLMFamilyRGB;
    AddDefaultPalette(record);
  } else {
    record.format = uint16_t{OLMFamilyRGB} | kReversed;
    // 16 and 32 bits stay as they are. Any other depth becomes 24, even the 0 that is left when
    // both handles are null.
    if (pixels.depth != 16 && pixels.depth != 32) record.bitsPerPixel = 24;
  }
  return record;
}

Ref<ImageObj> MakeImageFromDC(SurfaceContext* context, SurfaceBitmap* bitmap) {
  const DCImageRecord record = DescribeDC(context, bitmap);
  // Frees the table on return and also when something below throws; a null palette is left alone.
  const std::unique_ptr<void, void (*)(void*)> palette(record.palette, Free);
  const auto family = static_cast<ColorFamily>(record.format & OLMDescribedFamily);
  Ref<ColorSpace> space = ColorSpace::NewBase(family, false, true);
  if (record.palette)
    space = ColorSpace::NewIndexed(space, static_cast<const std::byte*>(record.palette),
                                   static_cast<int>(record.paletteEntries), kEntryBytes, 0);
  const ImageLayout layout{
      .bounds = {0, 0, record.bounds.x1, record.bounds.y1},
      .bitsPerPixel = record.bitsPerPixel,
      .rowBytes = ImageLayout::kNoBufferNeeded,
      .encoding = static_cast<uint16_t>(record.format & OLMDescribedEncoding),
      .decode = {record.decode, record.decode ? std::size(kInvertedDecode) : 0}};
  return New<ImageObj>(std::move(space), layout, zev::TZEVSharedBuffer());
}

}  // namespace olm
