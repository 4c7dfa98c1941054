// The drawn cells of patterns and soft masks that are kept from one fill to the next.
#pragma once

#include <memory>

#include "image.h"
#include "raster_painter.h"

namespace olm {

// The pixels of one cell. Each pixel begins with its alpha, or with its shape and then its alpha.
struct DrawnCell {
  struct Row {
    int first, end;  // outside these columns it is transparent
    bool isOpaque;   // between them
  };

  DrawnCell(Ref<ImageObj> image, bool keepsShape);
  // Fills in `rows` and `isOpaque`, for cells that are repeated. The pixels must not change any
  // more.
  void Examine();

  Ref<ImageObj> image;
  PixelRows pixels;
  // For an area of the device: the cost of drawing it, and of drawing beside it since, in pixels.
  double cost = 0;
  mutable double costBeside = 0;
  Vector<Row> rows;
  bool isOpaque = false;  // everywhere
};

// An LRU cache of cells, up to a limit in bytes. It holds no reference to patterns.
class PatternCache {
 public:
  // `least`: so many cells are held whatever their size.
  explicit PatternCache(size_t limit = 0x100000, size_t least = 0) : limit_(limit), least_(least) {}

  // All that the pixels of a cell depend on, but for the area that was drawn.
  struct Key {
    const BasePort* port;  // null where several that draw for one fill share the cache
    uint64_t pattern;      // its serial number
    uint64_t content;      // a digest
    FloatMatrix toCell;
    Ref<ColorSpace> deviceSpace, processSpace;
    Ref<CTransfer> transfer;
    size_t plates;
    uint32_t options;
    uint32_t colorMgrRevision;
    bool isArea;  // of the device, rather than a cell to be repeated
    bool keepsShape, asAlpha;

    bool operator==(const Key&) const = default;
  };

  size_t Limit() const { return limit_; }
  void SetLimit(size_t bytes);

  std::shared_ptr<const DrawnCell> Find(const Key& key);  // null when it isn't there
  // Replaces a cell with the same key.
  void Add(Key key, std::shared_ptr<const DrawnCell> cell);
  void Forget(const BasePort* port);

 private:
  struct Entry {
    Key key;
    std::shared_ptr<const DrawnCell> cell;
  };

  void Evict();
  void Remove(Vector<Entry>::iterator entry);

  size_t limit_, least_, bytes_ = 0;
  Vector<Entry> entries_;  // the most recently used one last
};

}  // namespace olm
