/*
 * Keeps a raster device's pixel codec and the constant colour last painted, in the form its pixels
 * take: a SolidPainter where that knows the format, otherwise a brush encoded by the codec. The
 * colour comes in through `solid`; GetInk then applies the transfer functions and reuses the
 * result while generation and dither phase stay the same. SetRows drops codec and colour, whereas
 * Relocate keeps both.
 */
#include "raster_pipeline.h"

#include <cstring>

#include "context_surface.h"
#include "page_transfer.h"

namespace olm {

std::unique_ptr<RasterPipeline> RasterPipeline::Make(const PixelRows& rows, bool highResolution,
                                                     bool onOpaqueBackdrop) {
  if (!PixelCodec::IsSupported(rows.format) || rows.bounds.IsEmpty() ||
      !Contains(kPageRange, rows.bounds))
    return nullptr;
  return std::unique_ptr<RasterPipeline>(
      new RasterPipeline(rows, highResolution, onOpaqueBackdrop));
}

RasterPipeline::RasterPipeline(const PixelRows& rows, bool highResolution, bool onOpaqueBackdrop)
    : rows_(rows),
      direct_(SolidPainter::Knows(rows.format)),
      highResolution_(highResolution),
      onOpaqueBackdrop_(onOpaqueBackdrop),
      codec_(new PixelCodec(rows.format, highResolution)) {}

void RasterPipeline::SetRows(const PixelRows& rows) {
  rows_ = rows;
  direct_ = SolidPainter::Knows(rows.format);
  codec_.reset(new PixelCodec(rows.format, highResolution_));
  // The painter was made for the old format, and GetInk would merely recolour it. Generation 0
  // then forces a rebuild.
  ink_.painter.reset();
  inkGeneration_ = 0;
}

void RasterPipeline::Relocate(const PixelRows& rows) {
  // The format stays the pipeline's own, so the codec and the cached ink remain valid.
  rows_ = {rows_.format, rows.bounds, rows.base, rows.rowBytes};
}

void RasterPipeline::TakeBrushOf(const ContextSurface& surface, int halftoneX, int halftoneY) {
  if (direct_) return;
  const std::optional<Brush> brush = surface.SolidBrush(ink_.components, rows_.bounds.left,
                                                        rows_.bounds.top, halftoneX, halftoneY);
  if (brush) ink_.brush = *brush;
}

void RasterPipeline::SetHighResolution(bool on) {
  // Only pixels of 1 bit depend on the resolution.
  if (on == highResolution_ || rows_.format.bitsPerPixel != 1) return;
  highResolution_ = on;
  SetRows(rows_);
}

const RasterPipeline::Ink& RasterPipeline::GetInk(const RasDev& device, CTransfer* transfer,
                                                  const DitherPhase& phase) {
  // A painter doesn't dither, so the phase matters only for brushes.
  const bool samePhase = direct_ || (phase.column == inkPhase_.column &&
                                     phase.row == inkPhase_.row && phase.on == inkPhase_.on);
  // The transfer functions aren't compared: a change of them must come with a new generation.
  if (inkGeneration_ && inkGeneration_ == solid.generation && samePhase) return ink_;

  // The transfer works on a copy, which leaves `solid` as it was for the next rebuild.
  std::memcpy(ink_.components, solid.components, sizeof ink_.components);
  if (transfer) {
    PageTransfer::Tables tables;
    for (int c = 0; c < kMaxComponents; ++c) tables[c] = transfer->Table(c);
    PageTransfer(device).Apply(tables, ink_.components, 1);
  }
  if (ink_.painter)
    ink_.painter->SetColor(ink_.components);
  else if (direct_)
    ink_.painter.emplace(rows_.format, ink_.components, onOpaqueBackdrop_);
  else if (!rows_.format.hasShape)
    ink_.brush = codec_->MakeBrush(ink_.components, phase);
  inkPhase_ = phase;
  inkGeneration_ = solid.generation;
  return ink_;
}

}  // namespace olm
