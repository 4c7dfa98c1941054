#include "virtual_image_iterator.h"

#include <algorithm>
#include <cstring>

#include "pixel_transfer.h"

namespace olm {

VirtualImageIterator::VirtualImageIterator(Ref<ImageObj> image, const Rect32& area)
    : image_(std::move(image)), area_(area), left_(area.left), top_(area.top) {
  const Rect32& bounds = image_->Bounds();
  const auto [width, height] = image_->Tiles();
  const auto within = [](int size, int whole) { return size <= 0 ? whole : std::min(size, whole); };
  if (width != 0 || height != 0) {
    tileWidth_ = within(width, bounds.right - bounds.left);
    tileHeight_ = within(height, bounds.bottom - bounds.top);
  }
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
  const auto nextLine = [](int at, int origin, int size) {
    return at + size - (at - origin) % size;
  };
  while (top_ < area_.bottom) {
    const Rect32 part{left_, top_, std::min(nextLine(left_, bounds.left, tileWidth_), area_.right),
                      std::min(nextLine(top_, bounds.top, tileHeight_), area_.bottom)};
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
  if (covered_ && covered_->IsRect() && covered_->bounds == ToRect16(area_)) return nullptr;
  auto tile = image_->VirtualClient()->GetTile(area_, false);
  if (!tile || std::ranges::count(chosen_, tile->GetBounds())) return nullptr;
  chosen_.push_back(tile->GetBounds());
  if (Rect32 part; IntersectRect(tile->GetBounds(), area_, part)) {
    RunRef added = NewRectRun(ToRect16(part));
    covered_ = covered_ ? RunUnion(*covered_, *added) : std::move(added);
  }
  return tile;
}

namespace {

// The bytes that hold the pixels of an area.
void FillArea(const PixelRows& rows, const Rect32& area, uint8_t value) {
  const auto bits = static_cast<size_t>(rows.format.bitsPerPixel);
  const size_t first = static_cast<size_t>(area.left - rows.bounds.left) * bits / 8;
  const size_t end = (static_cast<size_t>(area.right - rows.bounds.left) * bits + 7) / 8;
  for (int y = area.top; y < area.bottom; ++y) std::memset(rows.Row(y) + first, value, end - first);
}

}  // namespace

Ref<ImageObj> ReadVirtualImage(const Ref<ImageObj>& image, const Rect32& area,
                               Vector<Rect32>* supplied) {
  VirtualImageIterator tiles(image, area);
  Ref<ImageObj> tile = tiles.Next();
  if (tile && supplied) supplied->push_back(tile->Bounds());
  if (!tile || tile->Bounds() == image->Bounds()) return tile;
  ImageLayout layout = tile->Layout();
  layout.bounds = image->Bounds();
  layout.rowBytes = 0;
  const auto whole = New<ImageObj>(tile->GetColorSpace(), layout);
  const PixelRows rows = whole->Rows();
  FillArea(rows, area, rows.format.inverted ? 255 : 0);
  while (tile) {
    if (Rect32 part; IntersectRect(tile->Bounds(), area, part))
      TransferImage(rows, tile->Rows(), ToRect16(part), static_cast<int16_t>(part.left),
                    static_cast<int16_t>(part.top));
    tile = tiles.Next();
    if (tile && supplied) supplied->push_back(tile->Bounds());
  }
  return whole;
}

}  // namespace olm
