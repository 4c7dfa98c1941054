// Rows are usually asked for one after the other, so spans and coverage are read on from the last
// row; any other row is found from the top, or by an index where the server keeps one.

#include "raster_run_servers.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <optional>

#include "pixel_layout.h"
#include "pixel_transfer.h"
#include "solid_painter.h"

namespace olm {
namespace {

// Base of the servers for runs. It hands no paint to RasterPaintServer, so GetColorSpace answers
// with an empty reference: the rows hold coverage, not colours.
class RasterRunPaintServer : public RasterPaintServer {
 public:
  explicit RasterRunPaintServer(const Run& run) : RasterPaintServer(nullptr), run_(run) {}

  void Prepare(Rect16& device, const FloatMatrix&, const FloatMatrix&, PaintContext& context,
               bool) override {
    IntersectRect(device, run_.bounds, device);
    // Within the clipped device area a rectangle covers each pixel fully, so it needs no alpha.
    // Bitmaps and spans are either on or off; only coverage runs have values in between.
    if (run_.IsRect()) return;
    context.usesAlpha = true;
    if (run_.kind == RunKind::Coverage) context.usesTransparency = true;
  }
  const Run* GetRun() const override { return &run_; }
  RunRowIndex* GetRunIndex() override { return index_.get(); }
  void KeepIndex() { index_ = std::make_unique<RunRowIndex>(run_); }

 protected:
  // The iterator, at row `y`. After the row of the last call it just continues; for any other row
  // it starts anew.
  template <typename Rows>
  Rows& RowsAt(std::optional<Rows>& rows, int y) {
    // Rows 5, 6, 7 use one iterator, while 5 and then 9 makes a new one. The caller must take
    // exactly one row with Next() after each call, or nextRow_ no longer tells where the iterator
    // stands.
    if (!rows || y != nextRow_) rows = index_ ? index_->From<Rows>(y) : Rows(run_, y);
    nextRow_ = y + 1;
    return *rows;
  }

  const Run& run_;

 private:
  // Means nothing until the first iterator exists; RowsAt tests for that first.
  int nextRow_ = 0;
  // Null unless KeepIndex was called. Then a jump to another row builds an iterator that starts
  // from the run itself.
  std::unique_ptr<RunRowIndex> index_;
};

// Lasts longer than any call, so a result may point at it. With a stride of 0 this one byte stands
// for all pixels of a row.
constexpr uint8_t kFull = 255;

class RasterRunRectPaintServer : public RasterRunPaintServer {
 public:
  using RasterRunPaintServer::RasterRunPaintServer;
  void PaintRow(const RowRequest&, RowResult& result) override {
    result.color = &kFull;
    result.colorStride = 0;
  }
};

class RasterRun0PaintServer : public RasterRunPaintServer {
 public:
  using RasterRunPaintServer::RasterRunPaintServer;
  void PaintRow(const RowRequest& request, RowResult&) override {
    const BitmapRows rows = GetBitmapRows(run_);
    const uint8_t* bits =
        rows.bits + static_cast<size_t>(request.y - run_.bounds.top) * rows.rowBytes;
    const int first = request.x - run_.bounds.left;
    // The leftmost pixel is the highest bit: column 10 of the run is in byte 1, under the mask
    // 0x80 >> 2 = 0x20. Nothing here checks the columns, so a request must stay within the run's
    // bounds, to which Prepare clips the device area.
    for (int i = 0; i < request.width; ++i)
      request.color[i] = bits[(first + i) >> 3] & 0x80 >> ((first + i) & 7) ? 255 : 0;
  }
};

class RasterRun2PaintServer : public RasterRunPaintServer {
 public:
  using RasterRunPaintServer::RasterRunPaintServer;
  void PaintRow(const RowRequest& request, RowResult& result) override {
    // Taken before any return, so that the iterator moves on even when the row yields nothing, as
    // RowsAt assumes.
    const std::span<const RunSpan> spans = RowsAt(rows_, request.y).Next();
    result.count = 0;
    if (spans.empty()) return;
    // The result is narrowed to what the spans can reach. For a request of columns 0 to 100 and
    // the spans 10 to 20 and 30 to 40, it begins at 10 and has 30 pixels; bytes 0 to 9 and 20 to
    // 29 become 255, and the gap between them 0.
    const int start = std::max<int>(request.x, spans.front().start);
    const int end = std::min<int>(request.x + request.width, spans.back().end);
    if (start >= end) return;
    result.x = start;
    result.count = end - start;
    // A single span has no gaps after the narrowing, so the buffer needn't be filled.
    if (spans.size() == 1) {
      result.color = &kFull;
      result.colorStride = 0;
      return;
    }
    std::memset(request.color, 0, static_cast<size_t>(result.count));
    for (const RunSpan& span : spans) {
      const int from = std::max<int>(start, span.start), to = std::min<int>(end, span.end);
      if (from < to) std::memset(request.color + from - start, 255, static_cast<size_t>(to - from));
    }
  }

 private:
  std::optional<SpanRows> rows_;
};

class RasterRun3PaintServer : public RasterRunPaintServer {
 public:
  using RasterRunPaintServer::RasterRunPaintServer;
  void PaintRow(const RowRequest& request, RowResult& result) override {
    const std::span<const CoverageEntry> entries = RowsAt(rows_, request.y).Next();
    result.count = 0;
    if (entries.empty()) return;
    const int start = std::max<int>(request.x, entries.front().column);
    // The column of the last entry is itself covered, hence the + 1; the end of a span, in
    // contrast, is already exclusive.
    const int end = std::min<int>(request.x + request.width, entries.back().column + 1);
    if (start >= end) return;
    result.x = start;
    result.count = end - start;
    SpreadCoverage(entries, start, end, request.color);
  }

 private:
  std::optional<RunRowIterator> rows_;
};

class RasterMaskPaintServer : public RasterPaintServer {
 public:
  explicit RasterMaskPaintServer(Ref<ImageObj> mask)
      : RasterPaintServer(nullptr), mask_(std::move(mask)), rows_(mask_->Rows()) {}

  void Prepare(Rect16& device, const FloatMatrix&, const FloatMatrix&, PaintContext& context,
               bool) override {
    IntersectRect(device, rows_.bounds, device);
    context.usesAlpha = context.usesTransparency = true;
  }
  bool PaintDirect(const DirectTarget& target) override {
    return PaintThroughMask(target, rows_, 0, 0);
  }
  void PaintRow(const RowRequest& request, RowResult& result) override {
    // Points into the mask instead of filling request.color. The offset counts one byte for each
    // pixel.
    result.color = rows_.Row(request.y) + (request.x - rows_.bounds.left);
  }

 private:
  // Must stay declared before rows_, whose initializer reads it.
  Ref<ImageObj> mask_;
  PixelRows rows_;
};

class RasterDAZPaintServer : public RasterPaintServer {
 public:
  explicit RasterDAZPaintServer(Ref<ImageObj> image)
      : RasterPaintServer(nullptr),
        image_(std::move(image)),
        rows_(image_->Rows()),
        layout_(PixelLayout::Of(rows_.format)) {
    // PaintRow computes addresses from both values, so an image without pixels, or with a layout
    // that has no whole bytes, is refused at once.
    if (!layout_.bytes || !rows_.base) throw OLMInternalException();
  }

  const Ref<ColorSpace>& GetColorSpace() const override { return image_->GetColorSpace(); }
  void Prepare(Rect16& device, const FloatMatrix&, const FloatMatrix&, PaintContext& context,
               bool) override {
    IntersectRect(device, rows_.bounds, device);
    context.usesAlpha = context.usesTransparency = true;
    gamma_ = context.gamma;
    isDeviceFamily_ = context.deviceSpace->GetBaseFamily() == rows_.format.family;
  }
  void PaintRow(const RowRequest& request, RowResult& result) override {
    const uint8_t* pixels = rows_.Row(request.y) + (request.x - rows_.bounds.left) * layout_.bytes;
    // Without a gamma table the result points straight at the image's pixels; with one, at the
    // converted copy in the request's buffer.
    result.SetPixels(gamma_ ? FromLinear(pixels, request) : pixels, layout_);
    if (isDeviceFamily_) result.format = RowFormat::DevicePixels;
  }

 private:
  // Converts all bytes but the alpha from linear light.
  const uint8_t* FromLinear(const uint8_t* pixels, const RowRequest& request) const {
    // The buffer needs room for width times layout_.bytes, not just for one byte a pixel. The
    // table takes 16-bit values, so a byte of 0x80 is looked up as 0x8000. Alpha isn't light and
    // is copied as it is.
    uint8_t* to = request.color;
    for (int i = 0; i < request.width; ++i)
      for (int b = 0; b < layout_.bytes; ++b, ++pixels, ++to)
        *to = b == layout_.alpha ? *pixels : gamma_->Inverse(static_cast<uint16_t>(*pixels << 8));
    return request.color;
  }

  Ref<ImageObj> image_;
  PixelRows rows_;
  PixelLayout layout_;
  // Set by Prepare, which therefore has to come before PaintRow. Null means that the pixels need
  // no conversion.
  const GammaTable* gamma_ = nullptr;
  bool isDeviceFamily_ = true;
};

// Calls `make` for the class that serves a run.
template <typename Make>
auto ForClassOf(const Run& run, Make make) {
  // Both ways of making a server choose its class here, so they can't disagree. A rectangle gets
  // its simpler class only if it is of the Spans kind.
  switch (run.kind) {
    case RunKind::Bitmap:
      return make.template operator()<RasterRun0PaintServer>();
    case RunKind::Spans:
      if (run.IsRect()) return make.template operator()<RasterRunRectPaintServer>();
      return make.template operator()<RasterRun2PaintServer>();
    case RunKind::Coverage:
      return make.template operator()<RasterRun3PaintServer>();
  }
  throw OLMInternalException();
}

}  // namespace

Ref<RasterPaintServer> MakeRunServer(const Run& run) {
  return ForClassOf(run, [&]<typename Server>() -> Ref<RasterPaintServer> {
    const auto server = New<Server>(run);
    // An index pays only where rows are read through an iterator. Rectangles are the same in each
    // row, and the rows of a bitmap are found by multiplication.
    if (!run.IsRect() && run.kind != RunKind::Bitmap) server->KeepIndex();
    return server;
  });
}

bool PaintThroughMask(const DirectTarget& target, const PixelRows& mask, int dx, int dy) {
  // False means that nothing was painted and the caller has to take another way. This way handles
  // only solid ink at full alpha within a rectangle, since neither an alpha nor a run is passed
  // on.
  if (!target.ink || target.alpha != 255 || !target.run.IsRect()) return false;
  const Rect16& band = target.band;
  const int column = (band.left - target.rows.bounds.left) * (target.rows.format.bitsPerPixel / 8);
  // The mask is moved by dx and dy, so these are subtracted to get back to its own coordinates:
  // with band.left 110, dx 100 and a mask that starts at column 5, reading begins at offset 5 of
  // the mask's row.
  target.ink->PaintCoverage(
      {target.rows.Row(band.top) + column, target.rows.rowBytes},
      {mask.Row(band.top - dy) + (band.left - dx - mask.bounds.left), mask.rowBytes},
      band.right - band.left, band.bottom - band.top);
  return true;
}

bool PaintFromPixels(const DirectTarget& target, const PixelRows& pixels, int dx, int dy) {
  return TransferPixels(target.rows, pixels, target.run, target.band, dx, dy, target.alpha,
                        target.onOpaqueBackdrop);
}

RasterPaintServer* PlaceRunServer(const Run& run, std::span<std::byte, 112> place) {
  return ForClassOf(run, [&]<typename Server>() -> RasterPaintServer* {
    // A server class that outgrows the caller's memory fails to compile here instead of writing
    // past its end.
    static_assert(sizeof(Server) <= place.extent && alignof(Server) <= 8);
    // Unlike in MakeRunServer, no index is kept, so a jump between rows costs more, but no memory
    // is allocated for one.
    return new (place.data()) Server(run);
  });
}

IRasterPaint IRasterPaint::OfMask(Ref<ImageObj> mask) {
  return IRasterPaint(Ref<RasterPaintServer>(New<RasterMaskPaintServer>(std::move(mask))));
}

IRasterPaint IRasterPaint::OfDevice(Ref<ImageObj> image) {
  return IRasterPaint(Ref<RasterPaintServer>(New<RasterDAZPaintServer>(std::move(image))));
}

}  // namespace olm
