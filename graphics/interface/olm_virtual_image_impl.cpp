// Virtual images, their clients and their tiles.

#include "image_arguments.h"
#include "interfaces.h"
#include "proc_conventions.h"

namespace olm {

// ObjectOf checks a handle against this kind before its static_cast, so it must be the kind that
// the objects carry.
template <>
struct ClassOf<VirtualImageClient> : IsOf<ObjectClass::VirtualImageClient> {};
template <>
struct ClassOf<VirtualImageTileObj> : IsOf<ObjectClass::VirtualImageTile> {};

namespace {

// A client that is a set of callbacks. The client delivers the tiles of one image at a time, so its
// callbacks can't ask it for tiles.
class VirtualImageClientObj : public VirtualImageClient {
 public:
  VirtualImageClientObj(void* data, OLMVirtualImageBeginCallback* begin,
                        OLMVirtualImageGetTileCallback* getTile, OLMVirtualImageEndCallback* end,
                        OLMVirtualImageDisposeCallback* dispose)
      : data_(data), begin_(begin), getTile_(getTile), end_(end), dispose_(dispose) {}
  ~VirtualImageClientObj() override {
    if (dispose_) dispose_(data_);
  }

  int32_t Begin(const Rect32& area) override {
    // A callback may let go of the last reference to this client. Declared first, kept is
    // destroyed last, so the Operation still ends on a living object.
    const KeptAlive kept(*this);
    const Operation beginning(*this);
    const OLMIntRect rect = {area.left, area.top, area.right, area.bottom};
    return begin_ ? begin_(data_, &rect) : 0;
  }
  Ref<VirtualImageTileObj> GetTile(const Rect32& area, bool exact) override {
    const KeptAlive kept(*this);
    const Operation fetching(*this);
    const OLMIntRect rect = {area.left, area.top, area.right, area.bottom};
    // Optional throws if the callback answers a handle of another kind. It takes a reference,
    // which is the only one that a newly made tile has.
    return Optional<VirtualImageTileObj>(getTile_ ? getTile_(data_, &rect, exact) : nullptr);
  }
  void End() override {
    const KeptAlive kept(*this);
    const Operation ending(*this);
    if (end_) end_(data_);
  }

  // The dispose callback serves as a key: only a caller that names the one given at creation gets
  // the data. A client made without one answers null to everybody, since a null key is turned down
  // first.
  void* DataFor(OLMVirtualImageDisposeCallback* dispose) const {
    return dispose && dispose == dispose_ ? data_ : nullptr;
  }

 private:
  void* data_;
  OLMVirtualImageBeginCallback* begin_;
  OLMVirtualImageGetTileCallback* getTile_;
  OLMVirtualImageEndCallback* end_;
  OLMVirtualImageDisposeCallback* dispose_;
};

// ---- Making ----

ZEVContainer* OLMNewVirtualImageProcV5(ZEVContainer* client, ZEVContainer* space,
                                       const OLMIntRect* bounds, int32_t bitsPerPixel,
                                       int32_t tileWidth, int32_t tileHeight, uint32_t encoding,
                                       const float* decode, const ImageChromaKey* key, void*,
                                       const float* matte) {
  return Made([&] {
    // The space goes both to the layout and to the image. The local reference keeps a space that
    // nobody else holds alive between the two uses.
    const auto samples = Required<ColorSpace>(space);
    return New<ImageObj>(
        Required<VirtualImageClient>(client), samples,
        ImageLayoutOf(*samples, bounds, bitsPerPixel, 0, encoding, decode, key, matte),
        ImageObj::TileSize{tileWidth, tileHeight});
  });
}

ZEVContainer* OLMNewVirtualImageClientProcV2(void* data, OLMVirtualImageBeginCallback* begin,
                                             OLMVirtualImageGetTileCallback* getTile,
                                             OLMVirtualImageEndCallback* end,
                                             OLMVirtualImageDisposeCallback* dispose) {
  return Made([&] {
    // The caller gives up data in any case. If New throws, there is no client whose destructor
    // could dispose of it, so that happens here, and the rethrow lets Made report the failure and
    // answer null.
    try {
      return New<VirtualImageClientObj>(data, begin, getTile, end, dispose);
    } catch (...) {
      if (dispose) dispose(data);
      throw;
    }
  });
}

ZEVContainer* OLMNewVirtualImageTileProcV2(ZEVSharedBuff* pixels, const OLMIntRect* bounds,
                                           uint32_t byteWidth) {
  return Made([&] {
    return New<VirtualImageTileObj>(zev::TZEVSharedBuffer::Share(pixels), RectOf(bounds),
                                    byteWidth);
  });
}

// ---- Clients ----

int32_t OLMVirtualImageBegin(ZEVContainer* client, const OLMIntRect* area) {
  // Ask answers 0 for a failure, which is also the answer of a client without a begin callback.
  return Ask<VirtualImageClient>(client,
                                 [&](VirtualImageClient& c) { return c.Begin(RectOf(area)); });
}
ZEVContainer* OLMVirtualImageGetTile(ZEVContainer* client, const OLMIntRect* area, int32_t exact) {
  return Ask<VirtualImageClient>(client, [&](VirtualImageClient& c) {
    Ref<VirtualImageTileObj> tile = c.GetTile(RectOf(area), exact);
    // The tile may be held by this reference alone, so HandOver passes it on to the caller; a
    // borrowed handle could be dead once tile goes out of scope.
    return tile ? HandOver(std::move(tile)) : nullptr;
  });
}
void OLMVirtualImageEnd(ZEVContainer* client) {
  Reported([&] { ObjectOf<VirtualImageClient>(client).End(); });
}
void* OLMVirtualImageGetClientProc(ZEVContainer* client, OLMVirtualImageDisposeCallback* dispose) {
  return Ask<VirtualImageClient>(client, [&](VirtualImageClient& c) {
    // The kind of the handle proves only a VirtualImageClient. Another implementation has no
    // callback data, and the answer for it is null.
    const auto* callbacks = dynamic_cast<VirtualImageClientObj*>(&c);
    return callbacks ? callbacks->DataFor(dispose) : nullptr;
  });
}

// ---- Tiles ----

ZEVSharedBuff* OLMVirtualImageTileGetBuffer(ZEVContainer* tile) {
  return Ask<VirtualImageTileObj>(tile, [](VirtualImageTileObj& t) { return t.GetBuffer().get(); });
}
const OLMIntRect* OLMVirtualImageTileGetBounds(ZEVContainer* tile) {
  return Ask<VirtualImageTileObj>(tile, [](VirtualImageTileObj& t) {
    // The caller gets a pointer to the tile's own bounds, to be used only while the tile lives.
    // The cast relies on Rect32 and OLMIntRect having the same layout.
    return reinterpret_cast<const OLMIntRect*>(&t.GetBounds());
  });
}
uint32_t OLMVirtualImageTileGetByteWidth(ZEVContainer* tile) {
  return Ask<VirtualImageTileObj>(tile, [](VirtualImageTileObj& t) { return t.GetByteWidth(); });
}

}  // namespace

std::span<const PublishedInterface> VirtualImageInterfaces() {
  // The tables are static because the result merely refers to them.
  static const zev::ProcRow procs[] = {OLMVirtualImageInterface_PROCS(ZEV_PROC_ROW)};
  static const zev::ProcRow newProcs[] = {OLMNewVirtualImageInterface_PROCS(ZEV_PROC_ROW)};
  static const PublishedInterface interfaces[] = {{"OLMVirtualImageInterface", procs},
                                                  {"OLMNewVirtualImageInterface", newProcs}};
  return interfaces;
}

}  // namespace olm
