// The source of a virtual image's pixels: a client that delivers them tile by tile.
#pragma once

#include "olm_object.h"
#include "rect.h"
#include "zev_holders.h"

namespace olm {

// Pixels in the format of their image. Nothing is checked until the tile is read.
class VirtualImageTileObj : public OLMObject {
 public:
  VirtualImageTileObj(zev::TZEVSharedBuffer buffer, const Rect32& bounds, uint32_t byteWidth)
      : OLMObject(ObjectClass::VirtualImageTile),
        buffer_(std::move(buffer)),
        bounds_(bounds),
        byteWidth_(byteWidth) {}

  const zev::TZEVSharedBuffer& GetBuffer() const { return buffer_; }
  const Rect32& GetBounds() const { return bounds_; }  // in the image
  uint32_t GetByteWidth() const { return byteWidth_; }

 private:
  zev::TZEVSharedBuffer buffer_;
  Rect32 bounds_;
  uint32_t byteWidth_;
};

// One pass is Begin, GetTile as often as needed, End. Areas are in pixels of the image. Classes of
// the library that supply pixels derive from this, and have a handle like any client.
class VirtualImageClient : public OLMObject {
 public:
  VirtualImageClient() : OLMObject(ObjectClass::VirtualImageClient) {}

  virtual int32_t Begin(const Rect32& area) = 0;  // the library doesn't read the answer
  // `exact`: just this rectangle; else the next tile of the client's choice in the area. Null ends
  // the pass.
  virtual Ref<VirtualImageTileObj> GetTile(const Rect32& area, bool exact) = 0;
  virtual void End() = 0;
};

}  // namespace olm
