// One pass over an area of a virtual image: asks its client for the tiles, and hands them out as
// ordinary images.
#pragma once

#include <functional>
#include <unordered_set>

#include "image.h"
#include "tile_cover.h"

namespace olm {

class VirtualImageIterator {
 public:
  // Begins the pass, which ends with the iterator. `area` must lie in the image's bounds.
  VirtualImageIterator(Ref<ImageObj> image, const Rect32& area);
  VirtualImageIterator(const VirtualImageIterator&) = delete;
  ~VirtualImageIterator();

  // Null when there are no more. The tiles of a grid come row by row, cut to the area.
  // OLMBadParamException for a tile whose buffer is too small for its bounds.
  Ref<ImageObj> Next();

  // Whether the client chooses the tiles, so that they may overlap.
  bool MayOverlap() const { return tileWidth_ == 0; }

 private:
  Ref<VirtualImageTileObj> NextOfGrid();
  Ref<VirtualImageTileObj> NextOfClient();

  struct Hash {
    size_t operator()(const Rect32& tile) const;
  };

  Ref<ImageObj> image_;
  Rect32 area_;
  int tileWidth_ = 0, tileHeight_ = 0;
  int left_, top_;  // of the part of the area that is next in the grid
  // The tiles that the client has chosen so far, and what they cover.
  std::unordered_set<Rect32, Hash, std::equal_to<Rect32>, Allocator<Rect32>> chosen_;
  TileCover cover_;
};

// A tile of `image` as an ordinary image. Throws as Next does.
Ref<ImageObj> ImageOfTile(const ImageObj& image, const VirtualImageTileObj& tile);

// An image with the bounds of the whole that has the pixels of an area, and memory for those of `held`
// around it. What the client doesn't supply reads as 0; `supplied` becomes the cover of the tiles that came.
// Null when none did.
Ref<ImageObj> ReadVirtualImage(const Ref<ImageObj>& image, const Rect32& area, const Rect32& held,
                               TileCover* supplied = nullptr);
inline Ref<ImageObj> ReadVirtualImage(const Ref<ImageObj>& image) {
  return ReadVirtualImage(image, image->Bounds(), image->Bounds());
}

}  // namespace olm
