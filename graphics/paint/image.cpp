/*
 * Holds an image's pixels, or the client that delivers them as tiles, with the layout needed to
 * read them. Each constructor first runs the one with NoPixels, which copies and checks the
 * layout, and then allocates memory, shares a buffer or keeps a client. PlaceOf counts from the
 * corner of bounds_ even where held_ is smaller, and Rows hands the same base to the code that
 * draws.
 */
#include "image.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstring>
#include <limits>

#include "zev_client.h"

namespace olm {
namespace {

bool Fits16(int32_t value) { return value == static_cast<int16_t>(value); }

// Whether pixels of so many bits can hold the components of the space.
bool FitsPixel(const ColorSpace& space, int bits) {
  const int components = space.NumComponents();
  // Three components may also lie in 32 bits with a byte to spare, and then count as four. Without
  // alpha they pass at 3, 6, 12, 16, 24 and 32 bits.
  const int n = components == 3 && bits == 32 ? 4 : components;
  if (space.HasAlpha()) return bits == 8 * n || bits == 8 * n + 8;
  return bits == n || bits == 2 * n || bits == 4 * n || bits == 8 * n || (n == 3 && bits == 16);
}

// Asks for huge pages. With small pages, every row of a large image lies on pages of its own, and
// drawing down the rows would miss the TLB.
void UseLargePages(std::byte* pixels, size_t size) {
  constexpr size_t kSmallPage = 0x1000, kWorthwhile = 0x400000;
  if (size < kWorthwhile) return;
  // madvise wants a start on a page boundary, so the start is rounded up and the end down: for
  // pixels at 0x1010 it begins at 0x2000.
  const auto start = (reinterpret_cast<uintptr_t>(pixels) + kSmallPage - 1) & -kSmallPage;
  const auto end = (reinterpret_cast<uintptr_t>(pixels) + size) & -kSmallPage;
  madvise(reinterpret_cast<void*>(start), end - start, MADV_HUGEPAGE);  // may well be refused
}

template <typename T>
Vector<T> CopyOf(std::span<const T> values) {
  return Vector<T>(values.begin(), values.end());
}

}  // namespace

ImageObj::ImageObj(Ref<ColorSpace> space, const ImageLayout& layout, NoPixels)
    : OLMObject(ObjectClass::Image),
      space_(std::move(space)),
      bounds_(layout.bounds),
      held_(layout.bounds),
      bitsPerPixel_(layout.bitsPerPixel),
      rowBytes_(layout.rowBytes & ~ImageLayout::kNoBufferNeeded),
      encoding_(layout.encoding),
      decode_(CopyOf(layout.decode)),
      matte_(CopyOf(layout.matte)) {
  if (!layout.chromaKeyLow.empty() && !layout.chromaKeyHigh.empty()) {
    chromaKeyBytes_ = CopyOf(layout.chromaKeyLow);
    chromaKeyBytes_.insert(chromaKeyBytes_.end(), layout.chromaKeyHigh.begin(),
                           layout.chromaKeyHigh.end());
    // The pointers are taken only now, as the insertion may move the bytes.
    chromaKey_ = {chromaKeyBytes_.data(), chromaKeyBytes_.data() + layout.chromaKeyLow.size()};
  }
  const Rect32& b = bounds_;
  if (!space_) throw OLMBadParamException("an image needs a colour space");
  if (b.IsEmpty() || !Fits16(b.left) || !Fits16(b.top) || !Fits16(b.right) || !Fits16(b.bottom))
    throw OLMBadParamException("the bounds of an image are empty or leave -32,768 to 32,767");
  if (!FitsPixel(*space_, bitsPerPixel_))
    throw OLMBadParamException("images of this colour space can't have so many bits per pixel");
  const size_t rowBits = static_cast<size_t>(b.right - b.left) * static_cast<size_t>(bitsPerPixel_);
  // 0 asks for the shortest row padded to 4 bytes. Five pixels of 24 bits have 120 bits and get 16
  // bytes; a given length must be at least 15.
  if (rowBytes_ == 0)
    rowBytes_ = (rowBits + 31) / 32 * 4;
  else if (rowBytes_ < (rowBits + 7) / 8)
    throw OLMBadParamException("the rows of an image are longer than its byteWidth");
}

ImageObj::ImageObj(Ref<ColorSpace> space, const ImageLayout& layout)
    : ImageObj(std::move(space), layout, NoPixels{}) {
  pixels_ = AllocatePixels(PixelBytes());
}

ImageObj::ImageObj(Ref<ColorSpace> space, const ImageLayout& layout, const Rect32& held)
    : ImageObj(std::move(space), layout, NoPixels{}) {
  if (held == bounds_) {
    pixels_ = AllocatePixels(PixelBytes());
    return;
  }
  constexpr int kWholeWords = 32;      // this many pixels of any depth fill whole words
  constexpr size_t kReadAhead = 1024;  // vectors read more of a row than they need
  held_ = held;
  // Moves the left edge to a multiple of 32 pixels from that of the bounds, where whole words
  // begin at any depth. With bounds from 0, a part from 70 is held from 64. The part must lie
  // within the bounds.
  held_.left -= (held.left - bounds_.left) % kWholeWords;
  rowBytes_ = (static_cast<size_t>(held_.right - held_.left) * static_cast<size_t>(bitsPerPixel_) +
               kWholeWords - 1) /
              kWholeWords * 4;
  const size_t size = static_cast<size_t>(held_.bottom - held_.top) * rowBytes_;
  // PlaceOf counts from the corner of the bounds, so its value for the held corner is subtracted,
  // and that corner lands right behind the first margin. PlaceOf reads rowBytes_, which must be
  // final by now.
  pixels_ = AllocatePixels(size + 2 * kReadAhead) + kReadAhead - PlaceOf(held_.left, held_.top);
}

std::byte* ImageObj::AllocatePixels(size_t size) {
  if (!zev::BinderStamp()) {
    own_.resize(size);
    return own_.data();
  }
  shared_ = zev::TZEVSharedBuffer(size);
  UseLargePages(shared_.data(), size);
  return shared_.data();
}

ImageObj::ImageObj(Ref<ColorSpace> space, const ImageLayout& layout, zev::TZEVSharedBuffer pixels)
    : ImageObj(std::move(space), layout, NoPixels{}) {
  if (!pixels.data() && !(layout.rowBytes & ImageLayout::kNoBufferNeeded))
    throw OLMBadParamException("the pixels of an image are missing");
  // Buffers over memory that a client manages itself state a size of 0 or 1. The last row need not
  // be padded.
  const size_t width = static_cast<size_t>(bounds_.right - bounds_.left);
  // Ten pixels of 8 bits in rows of 16 bytes need 42 bytes for three rows: two full rows and 10
  // bytes.
  const size_t lastRow = (width * static_cast<size_t>(bitsPerPixel_) + 7) / 8;
  if (pixels.size() > 1 && pixels.size() < PixelBytes() - rowBytes_ + lastRow)
    throw OLMBadParamException("the pixels of an image are fewer than its bounds");
  shared_ = std::move(pixels);
  pixels_ = shared_.data();
}

ImageObj::ImageObj(Ref<VirtualImageClient> client, Ref<ColorSpace> space, const ImageLayout& layout,
                   TileSize tiles)
    : ImageObj(std::move(space), layout, NoPixels{}) {
  if (!client) throw OLMBadParamException("a virtual image needs a client");
  virtualClient_ = std::move(client);
  tiles_ = tiles;
}

Ref<ImageObj> ImageObj::NewEPS(Ref<OLMObject> client, Ref<ColorSpace> space, ImageLayout layout,
                               zev::TZEVSharedBuffer pixels) {
  // The flag allows for missing pixels. The constructor strips it, which leaves 0, so the row
  // length is worked out from the bounds.
  layout.rowBytes = ImageLayout::kNoBufferNeeded;
  auto image = New<ImageObj>(std::move(space), layout, std::move(pixels));
  image->SetEPSClient(std::move(client));
  return image;
}

Ref<ImageObj> ImageObj::NewEmptyEPS(Ref<OLMObject> client, const Rect32& bounds) {
  return NewEPS(std::move(client), ColorSpace::NewBase(ColorFamily::Gray, false, true),
                {.bounds = bounds, .bitsPerPixel = 1}, {});
}

// The spans refer to this image's own arrays, so the layout mustn't outlive it. The key is stored
// as all low values followed by all high ones, hence the halves.
ImageLayout ImageObj::Layout() const {
  const std::span<const uint8_t> key = chromaKeyBytes_;
  return {.bounds = bounds_,
          .bitsPerPixel = bitsPerPixel_,
          .rowBytes = static_cast<uint32_t>(rowBytes_),
          .encoding = encoding_,
          .decode = decode_,
          .matte = matte_,
          .chromaKeyLow = key.first(key.size() / 2),
          .chromaKeyHigh = key.last(key.size() / 2)};
}

Ref<ImageObj> ImageObj::WithDecode(std::span<const float> decode) const {
  ImageLayout layout = Layout();
  // An image that holds only a part may have rows shorter than its bounds need, which the
  // constructor would refuse. 0 passes the check, and the true length is set below.
  layout.rowBytes = 0;
  layout.decode = decode;
  const Ref<ImageObj> image(new ImageObj(space_, layout, NoPixels{}));
  image->held_ = held_;
  image->rowBytes_ = rowBytes_;
  image->shared_ = shared_;
  image->pixels_ = pixels_;
  // Pixels in own_ end with their image, so the new image keeps this one alive.
  if (pixels_ && !shared_.data()) image->lender_ = Ref<const ImageObj>(this);
  image->virtualClient_ = virtualClient_;
  image->tiles_ = tiles_;
  return image;
}

Ref<ImageObj> ImageObj::WithCopyOf(const Rect32& part) const {
  ImageLayout layout = Layout();
  layout.rowBytes = 0;
  const auto image = New<ImageObj>(space_, layout, part);
  // This may lie to the left of part.left. It begins a whole byte in both images, so memcpy works
  // even at 1 bit per pixel. This image must itself hold the part in memory.
  const int left = image->held_.left;
  const size_t bits = static_cast<size_t>(part.right - left) * static_cast<size_t>(bitsPerPixel_);
  for (int y = part.top; y < part.bottom; ++y)
    std::memcpy(image->pixels_ + image->PlaceOf(left, y), pixels_ + PlaceOf(left, y),
                (bits + 7) / 8);
  return image;
}

// x and y mustn't lie before the bounds, or the unsigned arithmetic wraps. Below 8 bits per pixel
// the result is the byte that contains the pixel: at 1 bit, the pixel 10 to the right of the edge
// is in byte 1.
size_t ImageObj::PlaceOf(int x, int y) const {
  return static_cast<size_t>(y - bounds_.top) * rowBytes_ +
         static_cast<size_t>(x - bounds_.left) * static_cast<size_t>(bitsPerPixel_) / 8;
}

std::span<const std::byte> ImageObj::Memory() const {
  if (!pixels_) return {};
  return {pixels_ + PlaceOf(held_.left, held_.top),
          static_cast<size_t>(held_.bottom - held_.top) * rowBytes_};
}

size_t ImageObj::PixelBytes() const {
  return static_cast<size_t>(bounds_.bottom - bounds_.top) * rowBytes_;
}

void ImageObj::SetColorSpace(Ref<ColorSpace> space) { space_ = std::move(space); }

// The constructor has refused bounds beyond 16 bits, so the casts lose nothing.
Rect16 ImageObj::Bounds16() const {
  return {static_cast<int16_t>(bounds_.left), static_cast<int16_t>(bounds_.top),
          static_cast<int16_t>(bounds_.right), static_cast<int16_t>(bounds_.bottom)};
}

void ImageObj::InitBuffer(uint8_t value) {
  if (pixels_) std::memset(pixels_, value, PixelBytes());
}

namespace {

// The array has a lower and an upper value for each component. A missing pair counts as leading
// up, a pair of equal values as leading down.
bool LeadsDown(std::span<const float> decode, size_t component) {
  return decode.size() >= 2 * component + 2 && decode[2 * component + 1] <= decode[2 * component];
}

}  // namespace

// PixelFormat has one inverted flag for all colour components, so they must agree: 0 1 1 0 0 1 is
// refused. Alpha, which comes first if there is one, must lead up, and indices can't be inverted.
bool ImageObj::CanDecodePage() const {
  const size_t alpha = space_->HasAlpha(), count = decode_.size() / 2;
  const bool isInverted = LeadsDown(decode_, alpha);
  for (size_t c = alpha; c < count; ++c)
    if (LeadsDown(decode_, c) != isInverted) return false;
  return !(alpha && LeadsDown(decode_, 0)) &&
         !(isInverted && space_->GetFamily() == ColorFamily::Indexed);
}

PixelRows ImageObj::Rows() const {
  PixelRows rows;
  PixelFormat& format = rows.format;
  format.family = space_->GetBaseFamily();
  format.hasAlpha = space_->HasAlpha();
  format.bitsPerPixel = static_cast<uint16_t>(bitsPerPixel_);
  format.encoding = encoding_;
  // The first colour component speaks for all, which is right only where CanDecodePage is true.
  format.inverted = LeadsDown(decode_, space_->HasAlpha());
  if (space_->GetFamily() == ColorFamily::Indexed) {
    format.components = static_cast<int16_t>(space_->GetBase()->NumColorComponents());
    format.palette = space_->IndexedEntry(0);
    // No more than a pixel can name.
    format.paletteEntries =
        static_cast<uint16_t>(std::min(space_->IndexedEntries(), 1 << bitsPerPixel_));
    format.entryBytes = static_cast<uint16_t>(space_->IndexedEntryBytes());
    const std::span<const uint8_t> order = space_->ComponentOrder();
    const size_t alpha = space_->GetBase()->HasAlpha();
    for (size_t c = 0; c < 3 && c + alpha < order.size(); ++c)
      format.paletteOrder[c] = order[c + alpha];
  } else {
    format.components = static_cast<int16_t>(space_->NumColorComponents());
  }
  rows.bounds = Bounds16();
  // This belongs to the corner of the bounds even if only a part is held, so readers must stay
  // within held_.
  rows.base = reinterpret_cast<uint8_t*>(pixels_);
  rows.rowBytes = rowBytes_;
  return rows;
}

}  // namespace olm
