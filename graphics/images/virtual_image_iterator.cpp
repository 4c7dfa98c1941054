#include "virtual_image_iterator.h"

#include <algorithm>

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
  if (!tile.GetBuffer().data()) throw OLMBadParamException();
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

Ref<ImageObj> ReadVirtualImage(const Ref<ImageObj>& image, const Rect32& area) {
  VirtualImageIterator tiles(image, area);
  Ref<ImageObj> first = tiles.Next();
  if (!first || Contains(first->Bounds(), area)) return first;
  ImageLayout layout = first->Layout();
  layout.bounds = area;
  layout.rowBytes = 0;
  const auto whole = New<ImageObj>(first->GetColorSpace(), layout);
  const PixelRows rows = whole->Rows();
  whole->InitBuffer(rows.format.inverted ? 255 : 0);
  for (Ref<ImageObj> tile = std::move(first); tile; tile = tiles.Next()) {
    const Rect16 bounds = tile->Bounds16();
    TransferImage(rows, tile->Rows(), bounds, bounds.left, bounds.top);
  }
  return whole;
}

}  // namespace olm
