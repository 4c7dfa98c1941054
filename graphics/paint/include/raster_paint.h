// Paints as the run painter sees them: servers that answer with coverage or colour, row by row.
//
// One fill asks, in this order: Prepare of every server, each narrowing the rectangle to where it
// paints; PaintDirect, where a server might do the whole fill by itself; else for each row PaintRow
// of the runs and masks, of the soft mask and of the colour, each on what the ones before left of
// the row; Finish. A constant colour isn't asked for rows: Prepare leaves it in the context.
#pragma once

#include <cstdint>

#include "color_converter.h"
#include "image.h"
#include "paint_server.h"
#include "pixel_layout.h"
#include "row_painter.h"
#include "run_row_index.h"

namespace olm {

class BasePort;
class ConstantPaintServer;
class PatternCache;
class RasDev;
class SolidPainter;

// The buffers are the server's to write. Each has kSlack bytes to spare at its end, for loops that
// store whole vectors.
struct RowRequest {
  static constexpr size_t kSlack = 64;

  int x = 0, y = 0, width = 0;
  // For each pixel two bytes more than the server's colour space has components, and at least 4.
  uint8_t* color = nullptr;
  uint8_t* alpha = nullptr;  // a byte for each pixel
  uint8_t* mask = nullptr;   // likewise
  Rect16 band = {};          // what all rows of this fill lie in
};

enum class RowFormat : uint8_t {
  Samples,       // of the server's colour space
  DevicePixels,  // of the device's space; their alpha is their shape, too
  WithShape,     // samples; `mask` is their shape, which their alpha includes
};

// One component of a row whose components aren't side by side.
struct RowChannel {
  const uint8_t* samples;
  int stride;
  bool subtractive;
};

// A server's answer for a row. The pointers are those of the pixel at `x`; they may point into the
// request's buffers or at bytes of the server's own. A stride of 0 repeats one value over the row.
// Runs, masks and soft masks put their coverage in `color`; the alpha of a soft mask is not read.
struct RowResult {
  explicit RowResult(const RowRequest& request)
      : x(request.x), count(request.width), color(request.color) {}

  // Answers with whole pixels, in any order of bytes: sets colour, alpha, mask (from a shape byte)
  // and their strides. Pixels of up to four bytes reach the device fastest this way. `layout` must
  // last until the next row.
  void SetPixels(const uint8_t* first, const PixelLayout& layout);
  // Where colour component `c` lies, whichever way the row was given.
  RowChannel Channel(int c) const;

  int x, count;                    // a count of 0: nothing in this row
  const uint8_t* color;            // the first component; the others follow it
  const uint8_t* alpha = nullptr;  // null: opaque
  const uint8_t* mask = nullptr;   // null: every pixel is touched
  int colorStride = 1, alphaStride = 1, maskStride = 1;
  RowFormat format = RowFormat::Samples;
  std::span<const RowChannel> channels = {};  // in place of `color`, when not empty
  const uint8_t* pixels = nullptr;            // what SetPixels was given
  const PixelLayout* pixelLayout = nullptr;
};

inline void RowResult::SetPixels(const uint8_t* first, const PixelLayout& layout) {
  pixels = first;
  pixelLayout = &layout;
  color = first + layout.component[0];
  colorStride = layout.bytes;
  if (layout.alpha >= 0) {
    alpha = first + layout.alpha;
    alphaStride = layout.bytes;
  }
  if (layout.shape >= 0) {
    mask = first + layout.shape;
    maskStride = layout.bytes;
    format = RowFormat::WithShape;
  }
}

inline RowChannel RowResult::Channel(int c) const {
  if (!channels.empty()) return channels[static_cast<size_t>(c)];
  return {pixelLayout ? pixels + pixelLayout->component[c] : color + c, colorStride, false};
}

// A constant colour in components of the device, and which of them it paints. A device keeps it
// until the generation of the port's colour is another.
struct SolidColor {
  uint64_t generation = 0;
  uint8_t components[4] = {};
  ChannelMask channels;
};

// The data that a fill passes to its paints, and that they report back.
struct PaintContext {
  const PlateOwner* port = nullptr;
  BasePort* target = nullptr;  // the same port, with its plates, for paints that draw through ports
  PatternCache* patternCache = nullptr;  // of that port, for cells that are repeated
  PatternCache* areaCache = nullptr;     // of all ports, for areas that were drawn as they lie
  PatternCache* fillCache = nullptr;     // if that port draws the cell of another pattern
  RasDev* device = nullptr;              // what is painted on
  bool canMix = true;                    // false for devices that can't blend, such as printers
  Ref<ColorSpace> deviceSpace;
  uint32_t options = 0;       // of the port
  uint64_t paintSetting = 0;  // another number each time that the prepared paint is set
  uint64_t colorGeneration = 0;
  SolidColor* solid = nullptr;
  const GammaTable* gamma = nullptr;  // of a port that blends in linear light
  // The state's transfer table for each component of the page, or null. The painter applies them,
  // unless a paint has and clears them here.
  const uint8_t* transfer[kMaxComponents] = {};

  // Set by Prepare.
  bool usesAlpha = false;         // some pixels may stay unpainted
  bool usesTransparency = false;  // some may be painted in part
  // For overprint. A colour that converts itself to the device's space hands this to its converter.
  ChannelMask channels;
};

// A whole fill that needs no rows: Normal, without gamma or transfer functions, by a run of spans, or
// by any run for paints that take coverage.
struct DirectTarget {
  const PixelRows& rows;  // the device's
  Rect16 band;
  const Run& run;
  uint8_t alpha;
  bool onOpaqueBackdrop;              // the pixels are those of a group that isn't isolated
  const SolidPainter* ink = nullptr;  // for masks and soft masks: the colour to paint through them
  RunRowIndex* index = nullptr;       // of the run, if there is one
};

// Paints the target's ink through a byte for each pixel; that of (x, y) lies at (x - dx, y - dy) in
// `mask`, which must cover the band. False, and nothing painted, when the fill needs rows.
bool PaintThroughMask(const DirectTarget& target, const PixelRows& mask, int dx, int dy);

// The same for pixels in the device's colours, which need not cover the band.
bool PaintFromPixels(const DirectTarget& target, const PixelRows& pixels, int dx, int dy);

class RasterPaintServer : public Allocated {
 public:
  // `paint` may be null for servers that no client's paint stands behind.
  explicit RasterPaintServer(Ref<PaintServer> paint) : paint_(std::move(paint)) {}
  RasterPaintServer(const RasterPaintServer&) = delete;
  RasterPaintServer& operator=(const RasterPaintServer&) = delete;
  virtual ~RasterPaintServer() = default;

  void AddRef() { ++references_; }
  void Release() {
    if (--references_ <= 0) delete this;
  }

  PaintServer* Paint() const { return paint_.get(); }

  // The space of the rows that PaintRow answers with.
  virtual const Ref<ColorSpace>& GetColorSpace() const;
  // A paint reaches the device by its own matrix, then `paintMatrix`, then `current`.
  // `asAlpha`: the server is a soft mask.
  virtual void Prepare(Rect16& device, const FloatMatrix& paintMatrix, const FloatMatrix& current,
                       PaintContext& context, bool asAlpha) = 0;
  // True when the server has painted the fill. A colour is asked only if it needs no conversion.
  virtual bool PaintDirect(const DirectTarget&) { return false; }
  virtual bool TakesCoverage() const { return false; }
  virtual void PaintRow(const RowRequest& request, RowResult& result) = 0;
  virtual void Finish() noexcept {}  // after each Prepare, however the fill ended
  // With overprint, components without ink leave the page as it is.
  virtual bool AllowsOverPrint() const { return false; }

  // The run that this server paints; null for all but run servers. With it, fills of one colour
  // need no PaintRow.
  virtual const olm::Run* GetRun() const { return nullptr; }
  // The row index of a run that is painted repeatedly, as a clip is; null for others.
  virtual RunRowIndex* GetRunIndex() { return nullptr; }

 private:
  Ref<PaintServer> paint_;
  int32_t references_ = 0;
};

// A paint with its raster server, as graphics states and the painter pass it around. Copies share
// the server.
class IRasterPaint {
 public:
  IRasterPaint() = default;
  explicit IRasterPaint(Ref<PaintServer> paint);
  explicit IRasterPaint(Ref<RasterPaintServer> server) : server_(std::move(server)) {}
  IRasterPaint(const IRasterPaint&) = default;
  IRasterPaint(IRasterPaint&&) = default;
  IRasterPaint& operator=(IRasterPaint other) noexcept {
    std::swap(paint_, other.paint_);
    std::swap(server_, other.server_);
    return *this;
  }

  // Paints a run, which must not change meanwhile. An index finds any of its rows at once.
  static IRasterPaint OfRun(const Run& run);
  // Paints through a mask of bytes, one for every pixel of the bounds.
  static IRasterPaint OfMask(Ref<ImageObj> mask);
  // Paints an image's own pixels where they lie. They were made for the device, in linear light if
  // the port blends so, and are converted only for one of another family.
  static IRasterPaint OfDevice(Ref<ImageObj> image);

  explicit operator bool() const { return server_.get(); }
  const Ref<PaintServer>& Paint() const { return paint_; }
  RasterPaintServer* Server() const { return server_.get(); }
  // A constant paint, or null. In constant_paint_server.h.
  inline const ConstantPaintServer* Constant() const;

 private:
  Ref<PaintServer> paint_;
  Ref<RasterPaintServer> server_;  // may be a member of the paint, so it is destroyed first
};

// Paints a run for the length of one fill, without an allocation. Copies must not outlive it.
class IRasterPaintRun : public IRasterPaint {
 public:
  explicit IRasterPaintRun(const Run& run);
  IRasterPaintRun(const IRasterPaintRun&) = delete;
  ~IRasterPaintRun();

 private:
  alignas(8) std::byte place_[112];
};

}  // namespace olm
