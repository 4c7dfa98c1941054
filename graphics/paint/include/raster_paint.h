// Paints as the run painter sees them: servers that answer with coverage or colour, row by row.
//
// One fill asks, in this order: Prepare of every server, each narrowing the rectangle to where it
// paints; then for each row PaintRow of the runs and masks, of the soft mask and of the colour,
// each on what the ones before left of the row; Finish. A constant colour isn't asked for rows:
// Prepare leaves it in the context.
#pragma once

#include <cstdint>

#include "color_converter.h"
#include "image.h"
#include "paint_server.h"
#include "row_painter.h"
#include "run.h"

namespace olm {

struct RowRequest {
  int x = 0, y = 0, width = 0;
  // Room for a row of the widest pixels each.
  uint8_t* color = nullptr;
  uint8_t* alpha = nullptr;
};

enum class RowFormat : uint8_t {
  Samples,       // of the server's colour space
  DevicePixels,  // of the device's; what their alpha leaves out counts as untouched
  WithShape,     // samples; `mask` says what is touched at all, and the alpha has that in it
};

// One component of a row that lies scattered.
struct RowChannel {
  const uint8_t* samples;
  int stride;
  bool subtractive;
};

// A stride of 0 repeats one value over the row. Runs and masks put their coverage in `color`.
struct RowResult {
  explicit RowResult(const RowRequest& request)
      : x(request.x), count(request.width), color(request.color) {}

  int x, count;  // a count of 0: nothing in this row
  const uint8_t* color;
  const uint8_t* alpha = nullptr;  // null: opaque
  const uint8_t* mask = nullptr;
  int colorStride = 1, alphaStride = 1, maskStride = 1;
  RowFormat format = RowFormat::Samples;
  std::span<const RowChannel> channels = {};  // in place of `color`, when not empty
};

// A constant colour in components of the device, and which of them it paints. A device keeps it
// until the generation of the port's colour is another.
struct SolidColor {
  uint64_t generation = 0;
  uint8_t components[4] = {};
  ChannelMask channels;
};

// What a fill tells its paints and hears from them.
struct PaintContext {
  const PlateOwner* port = nullptr;
  Ref<ColorSpace> deviceSpace;
  uint64_t colorGeneration = 0;
  SolidColor* solid = nullptr;
  const GammaTable* gamma = nullptr;  // of a port that blends in linear light

  // Set by Prepare.
  bool usesAlpha = false;         // some pixels may stay unpainted
  bool usesTransparency = false;  // some may be painted in part
};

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
  // `asAlpha`: the server is a soft mask.
  virtual void Prepare(Rect16& device, const FloatMatrix& paintMatrix, const FloatMatrix& current,
                       PaintContext& context, bool asAlpha) = 0;
  virtual void PaintRow(const RowRequest& request, RowResult& result) = 0;
  virtual void Finish() noexcept {}  // after each Prepare, however the fill ended
  virtual bool AllowsOverPrint() const { return false; }

  // The run that this server paints; null for all but run servers. It lets fills of one colour pass
  // by the rows.
  virtual const olm::Run* GetRun() const { return nullptr; }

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

  // Paints a run, which must stay as it is meanwhile.
  static IRasterPaint OfRun(const Run& run);
  // Paints through a mask of bytes, one for every pixel of the bounds.
  static IRasterPaint OfMask(Ref<ImageObj> mask);
  // Paints the pixels of a finished transparency group. Each starts with its alpha; before that
  // comes its shape, if the group kept one.
  static IRasterPaint OfGroup(Ref<ImageObj> image, bool keepsShape);
  // Paints an image's own pixels where they lie. They are the device's, in linear light if the port
  // blends so.
  static IRasterPaint OfDevice(Ref<ImageObj> image);

  explicit operator bool() const { return server_.get(); }
  const Ref<PaintServer>& Paint() const { return paint_; }
  RasterPaintServer* Server() const { return server_.get(); }
  // A constant paint, or null.
  const ConstantPaintServer* Constant() const;

 private:
  Ref<PaintServer> paint_;
  Ref<RasterPaintServer> server_;
};

// Paints a run for the length of one fill, without taking memory. Copies must not outlive it.
class IRasterPaintRun : public IRasterPaint {
 public:
  explicit IRasterPaintRun(const Run& run);
  IRasterPaintRun(const IRasterPaintRun&) = delete;
  ~IRasterPaintRun();

 private:
  alignas(8) std::byte place_[96];
};

}  // namespace olm
