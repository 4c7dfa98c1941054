#include "raster_shading.h"

#include <algorithm>
#include <cstring>

#include "pixel_transfer.h"

namespace olm {
namespace {

PixelLayout LayoutOf(const ShadingPixel& pixel) {
  const int first = pixel.HasLeadingByte(), bytes = static_cast<int>(pixel.bytes);
  PixelLayout layout;
  if (bytes - first > kMaxComponents) return layout;
  layout.bytes = bytes;
  for (int i = first; i < bytes; ++i) layout.component[i - first] = static_cast<int8_t>(i);
  if (first) (pixel.hasAlpha ? layout.alpha : layout.spare) = 0;
  return layout;
}

}  // namespace

// ---- Before the rows ----

const Ref<ColorSpace>& RasterShadingPaintServer::GetColorSpace() const {
  return outputSpace_ ? outputSpace_ : shading_.GetColorSpace();
}

Ref<ColorSpace> RasterShadingPaintServer::ChooseOutputSpace(const PaintContext& context,
                                                            bool asAlpha) const {
  const Ref<ColorSpace>& own = shading_.GetColorSpace();
  const Ref<ColorSpace>& space = !asAlpha ? context.deviceSpace
                                 : own    ? own
                                          : ColorSpace::DeviceGray();
  const bool indexed = space->GetFamily() == ColorFamily::Indexed;
  return (indexed ? space->GetBase() : space)->WithAlpha(shading_.HasAlpha());
}

void RasterShadingPaintServer::Prepare(Rect16& device, const FloatMatrix& paintMatrix,
                                       const FloatMatrix& current, PaintContext& context,
                                       bool asAlpha) {
  const FloatMatrix toDevice =
      FloatMatrix::Concat(FloatMatrix::Concat(shading_.Matrix(), paintMatrix), current);
  context.usesAlpha |= asAlpha || shading_.HasAlpha();
  context.usesTransparency |= asAlpha || shading_.UsesTransparency();
  shading_.parameters_.antiAlias = false;

  PrepareColors(context, asAlpha);
  if (!asAlpha) context.channels = channels_;
  FloatMatrix fromDevice = toDevice;
  if (channels_.onlyNone || !fromDevice.Invert()) device = {};

  bboxRows_.reset();
  bbox_.Reset();
  if (const std::optional<RectF>& bbox = shading_.Parameters().bbox) {
    bbox_ = RunBuffer(*bbox, toDevice);
    IntersectRect(device, bbox_.get()->bounds, device);
    if (bbox_.get()->IsRect()) bbox_.Reset();
    context.usesAlpha = true;
  }
  if (!device.IsEmpty()) SetUpPainting(device, toDevice, fromDevice);
}

void RasterShadingPaintServer::PrepareColors(const PaintContext& context, bool asAlpha) {
  const ColorKey key{context.deviceSpace, context.colorGeneration, asAlpha};
  if (colorsFor_ == key) return;
  colorsFor_ = key;
  try {
    asAlpha_ = asAlpha;
    outputSpace_ = ChooseOutputSpace(context, asAlpha);
    pixel_ = ShadingPixel(*outputSpace_);
    layout_ = LayoutOf(pixel_);
    channels_ = {};
    ConvertBackground(context);
    SetUpColors(context, channels_);
  } catch (...) {
    ForgetColors();
    throw;
  }
}

void RasterShadingPaintServer::ConvertBackground(const PaintContext& context) {
  const Vector<float>& given = shading_.Parameters().background;
  if (given.empty()) return;
  Vector<float> color = given;
  if (outputSpace_ != shading_.GetColorSpace()) {
    color.resize(static_cast<size_t>(outputSpace_->NumComponents()));
    ConvertOneColorWithAlpha(shading_.GetColorSpace(), outputSpace_, given.data(), color.data(),
                             context.port);
  }
  background_.assign(pixel_.bytes, 0);
  const FunctionRun run = pixel_.RunAt(background_.data(), 1);
  for (size_t c = 0; c < color.size(); ++c) run.Put(0, static_cast<int>(c), color[c]);
}

void RasterShadingPaintServer::BuildColorRamp(float t0, float t1, const RampEnds& ends,
                                              const PaintContext& context, ChannelMask& channels) {
  const Ref<ColorSpace>& space = shading_.GetColorSpace();
  if (!shading_.ramp_.Entries())
    shading_.ramp_ = ColorRamp(shading_.Functions(), *space, t0, t1, ends);
  ColorConverter converter(space, outputSpace_, context.port, &channels, pixel_.HasLeadingByte());
  if (converter.NeedsConversion()) return SetRamp(shading_.ramp_.Converted(converter, pixel_));
  ramp_ = &shading_.ramp_;
  shading_.ramp_.SetOutside(background_);
}

void RasterShadingPaintServer::SetRamp(ColorRamp ramp) {
  ownRamp_ = std::move(ramp);
  ownRamp_.SetOutside(background_);
  ramp_ = &ownRamp_;
}

// ---- Rows ----

// The bounding box is convex: a row has one span of it.
bool RasterShadingPaintServer::ClipRow(ShadedRow& row) {
  if (!bbox_) return true;
  if (!bboxRows_ || row.y != nextBboxRow_) bboxRows_.emplace(*bbox_.get(), row.y);
  nextBboxRow_ = row.y + 1;
  const std::span<const RunSpan> spans = bboxRows_->Next();
  if (spans.empty()) return false;
  const int end = std::min<int>(row.x + row.count, spans.back().end);
  row.x = std::max<int>(row.x, spans.front().start);
  row.count = end - row.x;
  return row.count > 0;
}

void RasterShadingPaintServer::PaintRow(const RowRequest& request, RowResult& result) {
  ShadedRow row{request.x, request.y, request.width, request.color, request.mask};
  result.count = 0;
  if (!ClipRow(row)) return;
  PaintPixels(row);
  result.x = row.x;
  result.count = row.count;

  uint8_t* color = row.pixels + pixel_.HasLeadingByte();
  if (row.hasHoles && asAlpha_)
    for (size_t i = 0; i < static_cast<size_t>(row.count); ++i)
      color[i * pixel_.bytes] &= row.coverage[i];
  else if (row.hasHoles)
    result.mask = row.coverage;

  if (layout_.bytes) return result.SetPixels(row.pixels, layout_);
  result.color = color;
  if (pixel_.hasAlpha) result.alpha = row.pixels;
  result.colorStride = result.alphaStride = static_cast<int>(pixel_.bytes);
}

void RasterShadingPaintServer::PaintFromRamp(std::span<const int32_t> indexes, bool mayBeOutside,
                                             ShadedRow& row) const {
  if (background_.empty() && mayBeOutside) {
    const int32_t outside = ramp_->Entries();
    while (!indexes.empty() && indexes.back() == outside)
      indexes = indexes.first(indexes.size() - 1);
    for (; !indexes.empty() && indexes.front() == outside; ++row.x) indexes = indexes.subspan(1);
    row.count = static_cast<int>(indexes.size());
    uint8_t all = 255;
    uint8_t* coverage = row.coverage;
    for (const int32_t index : indexes) {
      *coverage = index == outside ? 0 : 255;
      all &= *coverage++;
    }
    row.hasHoles = !all;
  }
  ramp_->Pixels().Lookup({indexes.data(), 0, row.count, 1}, row.pixels, 0);
}

void RasterShadingPaintServer::Clear(ShadedRow& row) const {
  row.hasHoles = background_.empty();
  if (row.hasHoles) {
    std::memset(row.coverage, 0, static_cast<size_t>(row.count));
  } else {
    Spread(background_.data(), row);
  }
}

bool RasterShadingPaintServer::RepeatRow(const ShadedRow& row, const DirectTarget& target) const {
  if (ClipsItself()) return false;
  const Rect16 bounds = ToRect16({row.x, target.band.top, row.x + row.count, target.band.bottom});
  return TransferPixels(target.rows, {OutputFormat(), bounds, row.pixels, 0}, target.run,
                        target.band, 0, 0, target.alpha, target.onOpaqueBackdrop);
}

PixelFormat RasterShadingPaintServer::OutputFormat() const {
  return {.family = outputSpace_->GetFamily(),
          .components = static_cast<int16_t>(outputSpace_->NumColorComponents()),
          .hasAlpha = pixel_.hasAlpha,
          .bitsPerPixel = static_cast<uint16_t>(8 * pixel_.bytes)};
}

void RasterShadingPaintServer::Spread(const uint8_t* pixel, const ShadedRow& row) const {
  PixelTable{pixel, pixel_.bytes}.PutDown(0, {row.pixels, 0, row.count, 1});
}

}  // namespace olm
