/*
 * Fetches a virtual image from its client tile by tile. The constructor tells the client to begin,
 * the destructor to end; between them Next() walks a grid or takes the tiles that the client
 * chooses, until it returns null. ReadVirtualImage() runs that loop and gathers the tiles in one
 * image.
 */
#include "virtual_image_iterator.h"

#include <algorithm>
#include <cstring>

#include "pixel_transfer.h"

namespace olm {

VirtualImageIterator::VirtualImageIterator(Ref<ImageObj> image, const Rect32& area)
    : image_(std::move(image)), area_(area), left_(area.left), top_(area.top), cover_(area) {
  const Rect32& bounds = image_->Bounds();
  const auto [width, height] = image_->Tiles();
  // A size of 0 or less stands for the whole side: 256 by 0 on an image of 1000 by 600 gives
  // strips of 256 by 600.
  const auto within = [](int size, int whole) { return size <= 0 ? whole : std::min(size, whole); };
  if (width != 0 || height != 0) {
    tileWidth_ = within(width, bounds.right - bounds.left);
    tileHeight_ = within(height, bounds.bottom - bounds.top);
  }
  // This comes last: if it throws, the destructor doesn't run, and End() isn't called.
  image_->VirtualClient()->Begin(area_);
}

VirtualImageIterator::~VirtualImageIterator() {
  try {
    image_->VirtualClient()->End();
  } catch (...) {
    // The pixels have been delivered, or another failure is on its way to the client.
  }
}

Ref<ImageObj> VirtualImageIterator::Next() {
  const Ref<VirtualImageTileObj> tile = MayOverlap() ? NextOfClient() : NextOfGrid();
  return tile ? ImageOfTile(*image_, *tile) : nullptr;
}

Ref<ImageObj> ImageOfTile(const ImageObj& image, const VirtualImageTileObj& tile) {
  if (!tile.GetBuffer().data()) throw OLMBadParamException("a virtual image's tile has no pixels");
  ImageLayout layout = image.Layout();
  layout.bounds = tile.GetBounds();
  layout.rowBytes = tile.GetByteWidth();
  return New<ImageObj>(image.GetColorSpace(), layout, tile.GetBuffer());
}

Ref<VirtualImageTileObj> VirtualImageIterator::NextOfGrid() {
  const Rect32& bounds = image_->Bounds();
  // The grid line after `at`: from 300, with origin 0 and size 256, it is 300 + 256 - 44 = 512.
  // `at` must not lie before the origin, where the remainder would be negative.
  const auto nextLine = [](int at, int origin, int size) {
    return at + size - (at - origin) % size;
  };
  while (top_ < area_.bottom) {
    const Rect32 part{left_, top_, std::min(nextLine(left_, bounds.left, tileWidth_), area_.right),
                      std::min(nextLine(top_, bounds.top, tileHeight_), area_.bottom)};
    // The position moves on before the client is asked, so a cell answered with null is passed
    // over.
    left_ = part.right;
    if (left_ == area_.right) {
      left_ = area_.left;
      top_ = part.bottom;
    }
    if (auto tile = image_->VirtualClient()->GetTile(part, true)) return tile;
  }
  return nullptr;
}

// Clients that never answer null are done when the area is covered, or when a tile comes again.
Ref<VirtualImageTileObj> VirtualImageIterator::NextOfClient() {
  if (cover_.IsWhole()) return nullptr;
  auto tile = image_->VirtualClient()->GetTile(area_, false);
  if (!tile || !chosen_.insert(tile->GetBounds()).second) return nullptr;
  cover_.Add(tile->GetBounds());
  return tile;
}

size_t VirtualImageIterator::Hash::operator()(const Rect32& tile) const {
  constexpr size_t kOdd = 0x9E3779B97F4A7C15;
  size_t hash = 0;
  for (const int32_t edge : {tile.left, tile.top, tile.right, tile.bottom})
    hash = (hash + static_cast<uint32_t>(edge)) * kOdd;
  // Low bits of a product depend on low bits only, so the high half is folded in.
  return hash ^ hash >> 32;
}

namespace {

// The bytes that hold the pixels of an area.
void FillArea(const PixelRows& rows, const Rect32& area, uint8_t value) {
  const auto bits = static_cast<size_t>(rows.format.bitsPerPixel);
  // Rounded outwards to whole bytes: at 1 bit, pixels 3 to 12 fill bytes 0 and 1, neighbours
  // included.
  const size_t first = static_cast<size_t>(area.left - rows.bounds.left) * bits / 8;
  const size_t end = (static_cast<size_t>(area.right - rows.bounds.left) * bits + 7) / 8;
  for (int y = area.top; y < area.bottom; ++y) std::memset(rows.Row(y) + first, value, end - first);
}

}  // namespace

Ref<ImageObj> ReadVirtualImage(const Ref<ImageObj>& image, const Rect32& area, const Rect32& held,
                               TileCover* supplied) {
  TileCover cover(area);
  Ref<ImageObj> read;
  for (VirtualImageIterator tiles(image, area); const Ref<ImageObj> tile = tiles.Next();) {
    cover.Add(tile->Bounds());
    // Only the first tile can be returned as it is; later ones must join the pixels already
    // gathered.
    if (!read && tile->Bounds() == image->Bounds()) {
      read = tile;
      break;
    }
    if (!read) {
      ImageLayout layout = tile->Layout();
      layout.bounds = image->Bounds();
      layout.rowBytes = 0;
      read = New<ImageObj>(tile->GetColorSpace(), layout, held);
      const PixelRows rows = read->Rows();
      // Pixels of the area that no tile reaches keep this value.
      FillArea(rows, area, rows.format.inverted ? 255 : 0);
    }
    if (Rect32 part; IntersectRect(tile->Bounds(), area, part))
      TransferImage(read->Rows(), tile->Rows(), ToRect16(part), static_cast<int16_t>(part.left),
                    static_cast<int16_t>(part.top));
  }
  // Reached only without an exception; else `supplied` stays as it was.
  if (supplied) *supplied = std::move(cover);
  return read;
}

}  // namespace olm
