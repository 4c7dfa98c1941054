// One pass over an area of a virtual image: asks its client for the tiles, and hands them out as
// ordinary images.
#pragma once

#include "image.h"
#include "run.h"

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

  Ref<ImageObj> image_;
  Rect32 area_;
  int tileWidth_ = 0, tileHeight_ = 0;
  int left_, top_;         // of the part of the area that is next in the grid
  Vector<Rect32> chosen_;  // the tiles that the client has chosen so far
  RunRef covered_;         // by those
};

// A tile of `image` as an ordinary image. Throws as Next does.
Ref<ImageObj> ImageOfTile(const ImageObj& image, const VirtualImageTileObj& tile);

// An image with the bounds of the whole, of which it has the pixels of an area, and takes memory for the
// rows of that. What the client doesn't supply reads as 0; `supplied` gets the tiles that came. Null when
// none did.
Ref<ImageObj> ReadVirtualImage(const Ref<ImageObj>& image, const Rect32& area,
                               Vector<Rect32>* supplied = nullptr);

}  // namespace olm
