// A fill goes one of two ways. One colour on a run, Normal, is painted straight into the pixels
// (PaintDirect). Everything else goes row by row: the runs and masks multiply into a row of
// coverage, the colour makes a row of components, and the two meet the device's pixels in stretches
// that were taken apart into planes.

#include "raster_painter.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>

#include "alpha_tables.h"
#include "raster_pipeline.h"
#include "row_painter.h"

namespace olm {
namespace {

// The product is held in single precision, rounded down.
uint8_t AlphaByte(float stateAlpha, float colorAlpha) {
  const double exact = static_cast<double>(stateAlpha) * colorAlpha;
  float product = static_cast<float>(exact);
  if (product > exact) product = std::nextafter(product, -1.0f);
  return UnitToByte(product);
}

// The coverage of one row, as it narrows.
class CoverageRow {
 public:
  void Start(uint8_t* bytes, int x, int count, uint8_t coverage) {
    bytes_ = bytes;
    x_ = x;
    count_ = count;
    constant_ = true;
    value_ = coverage;
  }

  int Count() const { return count_; }
  int X() const { return x_; }

  // Keeps what a paint left of the row.
  void Narrow(int x, int count) {
    if (!constant_) bytes_ += x - x_;
    x_ = x;
    count_ = std::max(count, 0);
  }

  // One byte for each pixel of the present stretch; a stride of 0 repeats one.
  void Multiply(const uint8_t* coverage, int stride) {
    if (stride == 0) {
      if (*coverage == 255) return;
      if (constant_)
        value_ = MulAlpha(value_, *coverage);
      else
        MultiplyAlphaRow(bytes_, 1, coverage, 0, bytes_, count_);
    } else if (constant_) {
      MultiplyAlphaRow(coverage, stride, &value_, 0, bytes_, count_);
      constant_ = false;
    } else {
      MultiplyAlphaRow(bytes_, 1, coverage, stride, bytes_, count_);
    }
  }

  const uint8_t* Bytes() {
    if (constant_) {
      std::memset(bytes_, value_, static_cast<size_t>(count_));
      constant_ = false;
    }
    return bytes_;
  }
  bool IsNothing() const { return constant_ && value_ == 0; }

 private:
  uint8_t* bytes_;
  int x_, count_;
  bool constant_;
  uint8_t value_;
};

class RasterPass {
 public:
  RasterPass(RasDev& device, const PaintState& state, const PaintPort& port)
      : device_(device),
        pipeline_(device.Pipeline()),
        format_(pipeline_.Rows().format),
        state_(state),
        port_(port),
        constant_(state.color.Constant()),
        band_(device.Bounds()) {}
  ~RasterPass() {
    for (RasterPaintServer* server : prepared_) server->Finish();
  }

  void Paint(const IRasterPaint& shape, const IRasterPaint& clip, const IRasterPaint& further);

 private:
  // ---- Set-up ----
  bool Prepare(const IRasterPaint& paint, const FloatMatrix& matrix, bool asAlpha);
  bool ChooseRules(bool transparency);
  DitherPhase Phase(int x, int y) const;

  // ---- Straight into the pixels ----
  bool PaintDirect();
  bool PaintRunDirect(const Run& run);
  template <typename PaintSpan>
  void ForSpans(const Run& run, PaintSpan paint);

  // ---- Row by row ----
  void PaintRows();
  void PaintRow(int y);
  bool Mask(const IRasterPaint& paint, bool isShape, int y);
  bool FetchColor(int y);
  void PaintStretch(int x, int y, int count, const uint8_t* coverage, const uint8_t* shape);
  void LoadColor(PixelPlanes& planes, int first, int count) const;

  RasDev& device_;
  RasterPipeline& pipeline_;
  const PixelFormat& format_;
  const PaintState& state_;
  const PaintPort& port_;
  const ConstantPaintServer* constant_;  // null: the colour comes in rows

  Rect16 band_;
  PaintContext context_;
  uint8_t alpha_ = 255;
  RowRules rules_;
  const RasterPipeline::Ink* ink_ = nullptr;

  Vector<RasterPaintServer*> prepared_;
  const IRasterPaint* runs_[3] = {};
  int runCount_ = 0;

  std::optional<ColorConverter> converter_;
  Vector<uint8_t> scratch_;
  uint8_t *maskRow_, *colorRow_, *alphaRow_, *convertedRow_;
  CoverageRow coverage_, shape_;
  const uint8_t* color_ = nullptr;  // of the row: components, colorStride_ bytes apart
  int colorStride_ = 0;
  int colorX_ = 0;
};

// ---- Set-up ----

bool RasterPass::Prepare(const IRasterPaint& paint, const FloatMatrix& matrix, bool asAlpha) {
  // Runs and constant colours have nothing to finish.
  if (!paint.Server()->GetRun() && !paint.Constant()) prepared_.push_back(paint.Server());
  paint.Server()->Prepare(band_, matrix, port_.currentMatrix, context_, asAlpha);
  return !band_.IsEmpty();
}

DitherPhase RasterPass::Phase(int x, int y) const {
  return {x - port_.halftoneX, y - port_.halftoneY, !(state_.options & kNoDither)};
}

void RasterPass::Paint(const IRasterPaint& shape, const IRasterPaint& clip,
                       const IRasterPaint& further) {
  if (state_.options & kPaintNothing || !state_.color) return;
  alpha_ = AlphaByte(state_.alpha, constant_ ? constant_->GetConstantAlpha() : 1.0f);
  const GroupFlags& group = device_.Group();
  if (alpha_ == 0 && !group.keepsShape && !group.knockout) return;

  context_.port = port_.plates;
  context_.deviceSpace = device_.Image()->GetColorSpace();
  context_.colorGeneration = port_.colorGeneration;
  context_.solid = &pipeline_.solid;
  if (port_.linearization && port_.linearization->IsValid())
    context_.gamma = &port_.linearization->Samples();
  for (const IRasterPaint* run : {&further, &clip, &shape}) {
    if (!*run) continue;
    if (!Prepare(*run, {}, false)) return;
    runs_[runCount_++] = run;
  }
  for (const MaskPaint* mask = state_.masks.get(); mask; mask = mask->next.get())
    if (!Prepare(mask->paint, {}, false)) return;
  context_.usesTransparency = false;  // from here on it is about the colour
  if (state_.softMask && !Prepare(state_.softMask, state_.softMaskMatrix, true)) return;
  if (!Prepare(state_.color, state_.colorMatrix, false)) return;
  if (!ChooseRules(context_.usesTransparency || alpha_ < 255)) return;

  pipeline_.SetHighResolution(state_.options & kHighResDither || device_.IsHighResolution());
  if (constant_) {
    const Rect16& bounds = device_.Bounds();
    // Counted from the device's left edge the phase runs the other way, but not in 16-bit colour.
    const int column =
        format_.bitsPerPixel == 16 ? -port_.halftoneX : port_.halftoneX - bounds.left;
    const DitherPhase phase{column, bounds.top - port_.halftoneY, Phase(0, 0).on};
    ink_ = &pipeline_.GetInk(state_.transfer.get(), phase);
    if (PaintDirect()) return;
  }
  PaintRows();
}

// False when the colour puts nothing down.
bool RasterPass::ChooseRules(bool transparency) {
  rules_.family = format_.family;
  rules_.components = format_.components;
  rules_.isolated = device_.Group().isolated;
  rules_.knockout = device_.Group().knockout;
  rules_.blend = GetBlendProc(format_.family, state_.blendMode);

  const bool normal = state_.blendMode <= 0 || state_.blendMode >= kBlendModes;
  const bool keepGamma = !(transparency && state_.options & kNoGammaForTransparency);
  if (normal && keepGamma) rules_.gamma = context_.gamma;

  if (!state_.overprint || state_.blendMode == kOverprintMode) return true;
  if (!constant_) {
    rules_.overprint = state_.color.Server()->AllowsOverPrint();
    return true;
  }
  const ChannelMask& channels = pipeline_.solid.channels;
  if (!channels.converted) return true;
  if (channels.paintsNone) return false;
  rules_.overprint = channels.overprintMode || !channels.paintsAll;
  if (!channels.overprintMode) rules_.paints = channels.paints;
  return true;
}

// ---- Straight into the pixels ----

bool RasterPass::PaintDirect() {
  if (state_.softMask || state_.masks || rules_.blend || rules_.overprint || rules_.gamma)
    return false;
  if (format_.hasShape || (format_.hasAlpha && (!rules_.isolated || rules_.knockout))) return false;

  // Rectangles have narrowed the band already.
  const Run* run = nullptr;
  RunRef common;
  for (int i = 0; i < runCount_; ++i) {
    const Run* next = runs_[i]->Server()->GetRun();
    if (!next) return false;
    if (next->IsRect()) continue;
    if (run) {
      common = RunIntersect(*run, *next);
      next = common.get();
    }
    run = next;
  }
  if (run) return PaintRunDirect(*run);
  const Run rect{0, RunKind::Spans, band_, Run::kHeaderSize};
  return PaintRunDirect(rect);
}

bool RasterPass::PaintRunDirect(const Run& run) {
  const bool invert = state_.xorMode && run.kind != RunKind::Coverage;
  if (ink_->painter) {
    if (invert)
      ink_->painter->InvertRun(pipeline_.Rows(), band_, run);
    else
      ink_->painter->PaintRun(pipeline_.Rows(), band_, run, alpha_);
    return true;
  }
  if (run.kind == RunKind::Coverage || (alpha_ < 255 && !invert)) return false;
  const PixelCodec& codec = pipeline_.Codec();
  const Rect16& bounds = device_.Bounds();
  ForSpans(run, [&](int y, int start, int end) {
    uint8_t* row = pipeline_.Rows().Row(y);
    if (invert)
      codec.InvertSpan(row, start - bounds.left, end - start);
    else
      codec.FillSpan(row, start - bounds.left, end - start, ink_->brush, y - bounds.top);
  });
  return true;
}

template <typename PaintSpan>
void RasterPass::ForSpans(const Run& run, PaintSpan paint) {
  Rect16 part;
  if (!IntersectRect(band_, run.bounds, part)) return;
  if (run.kind == RunKind::Spans) {
    SpanRows rows(run, part.top);
    for (int y = part.top; y < part.bottom; ++y) {
      for (const RunSpan& span : rows.Next()) {
        const int start = std::max(span.start, part.left), end = std::min(span.end, part.right);
        if (start < end) paint(y, start, end);
      }
    }
    return;
  }
  const BitmapRows rows = GetBitmapRows(run);
  for (int y = part.top; y < part.bottom; ++y) {
    const uint8_t* bits = rows.bits + static_cast<size_t>(y - run.bounds.top) * rows.rowBytes;
    for (int x = part.left; x < part.right; ++x) {
      const int i = x - run.bounds.left;
      if (bits[i >> 3] & 0x80 >> (i & 7)) paint(y, x, x + 1);
    }
  }
}

// ---- Row by row ----

void RasterPass::PaintRows() {
  const int width = band_.right - band_.left;
  // The colour comes in pixels of its own space and leaves in those of the device, each with room
  // for an alpha and a spare byte.
  size_t pixelBytes = static_cast<size_t>(format_.components) + 2;
  if (!constant_) {
    const Ref<ColorSpace>& space = state_.color.Server()->GetColorSpace();
    pixelBytes = std::max(pixelBytes, static_cast<size_t>(space->NumComponents()) + 2);
    converter_.emplace(space, context_.deviceSpace, port_.plates);
  }
  const size_t bytes = static_cast<size_t>(width);
  scratch_.resize(bytes * (4 + 2 * pixelBytes));
  uint8_t* next = scratch_.data();
  const auto take = [&](size_t each) { return std::exchange(next, next + bytes * each); };
  uint8_t* coverage = take(1);
  uint8_t* shape = take(1);
  maskRow_ = take(1);
  alphaRow_ = take(1);
  colorRow_ = take(pixelBytes);
  convertedRow_ = take(pixelBytes);
  for (int y = band_.top; y < band_.bottom; ++y) {
    coverage_.Start(coverage, band_.left, width, alpha_);
    shape_.Start(shape, band_.left, width, state_.alphaIsShape ? alpha_ : 255);
    PaintRow(y);
  }
}

// A paint's part of the row. What a paint leaves out narrows it.
bool RasterPass::Mask(const IRasterPaint& paint, bool isShape, int y) {
  const RowRequest request{coverage_.X(), y, coverage_.Count(), maskRow_, alphaRow_};
  RowResult result(request);
  paint.Server()->PaintRow(request, result);
  if (result.count <= 0) return false;
  coverage_.Narrow(result.x, result.count);
  shape_.Narrow(result.x, result.count);
  coverage_.Multiply(result.color, result.colorStride);
  if (format_.hasShape && isShape) shape_.Multiply(result.color, result.colorStride);
  return true;
}

void RasterPass::PaintRow(int y) {
  for (int i = 0; i < runCount_; ++i)
    if (!Mask(*runs_[i], true, y)) return;
  for (const MaskPaint* mask = state_.masks.get(); mask; mask = mask->next.get())
    if (!Mask(mask->paint, true, y)) return;
  if (state_.softMask && !Mask(state_.softMask, state_.softMaskIsShape, y)) return;
  if (!constant_ && !FetchColor(y)) return;
  if (coverage_.IsNothing() && !format_.hasShape) return;

  const uint8_t* coverage = coverage_.Bytes();
  const uint8_t* shape = format_.hasShape ? shape_.Bytes() : nullptr;
  const int x = coverage_.X(), count = coverage_.Count();
  if (ink_ && ink_->painter && !rules_.blend && !rules_.overprint && !rules_.gamma &&
      !format_.hasAlpha) {
    const PixelRows& rows = pipeline_.Rows();
    ink_->painter->PaintCoverage(rows.Row(y) + (x - rows.bounds.left) * (format_.bitsPerPixel / 8),
                                 coverage, count);
    return;
  }
  for (int i = 0; i < count; i += PixelPlanes::kWidth)
    PaintStretch(x + i, y, std::min(count - i, PixelPlanes::kWidth), coverage + i,
                 shape ? shape + i : nullptr);
}

// The colour's row, brought into the device's components.
bool RasterPass::FetchColor(int y) {
  const RowRequest request{coverage_.X(), y, coverage_.Count(), colorRow_, alphaRow_};
  RowResult result(request);
  state_.color.Server()->PaintRow(request, result);
  if (result.count <= 0) return false;
  coverage_.Narrow(result.x, result.count);
  shape_.Narrow(result.x, result.count);
  const bool alphaIsShape = state_.colorAlphaIsShape || result.format == RowFormat::DevicePixels;
  const bool shapeInAlpha = result.alpha && result.format == RowFormat::WithShape;
  if (result.alpha) {
    coverage_.Multiply(result.alpha, result.alphaStride);
    if (format_.hasShape && alphaIsShape) shape_.Multiply(result.alpha, result.alphaStride);
  }
  if (result.mask) {
    if (!shapeInAlpha) coverage_.Multiply(result.mask, result.maskStride);
    if (format_.hasShape) shape_.Multiply(result.mask, result.maskStride);
  }

  const int components = state_.color.Server()->GetColorSpace()->NumColorComponents();
  color_ = result.color;
  colorStride_ = result.colorStride;
  colorX_ = result.x;
  const bool convert = converter_->NeedsConversion() && result.format != RowFormat::DevicePixels;
  // The converter takes pixels side by side.
  if (!result.channels.empty() || (convert && colorStride_ != components)) {
    uint8_t* packed = colorRow_ == result.color ? convertedRow_ : colorRow_;
    for (int i = 0; i < result.count; ++i)
      for (int c = 0; c < components; ++c)
        packed[i * components + c] =
            result.channels.empty() ? result.color[i * colorStride_ + c]
                                    : result.channels[c].samples[i * result.channels[c].stride];
    color_ = packed;
    colorStride_ = components;
  }
  if (!convert) return true;
  uint8_t* converted = color_ == convertedRow_ ? colorRow_ : convertedRow_;
  converter_->ConvertRow(color_, converted, result.count, false);
  color_ = converted;
  colorStride_ = format_.components;
  return true;
}

void RasterPass::LoadColor(PixelPlanes& planes, int first, int count) const {
  if (ink_) {
    for (int c = 0; c < rules_.components; ++c)
      std::memset(planes.component[c], ink_->components[c], static_cast<size_t>(count));
    return;
  }
  const uint8_t* color = color_ + (first - colorX_) * colorStride_;
  for (int c = 0; c < rules_.components; ++c) {
    const uint8_t* table = state_.transfer ? state_.transfer->Table(c) : nullptr;
    uint8_t* plane = planes.component[c];
    for (int i = 0; i < count; ++i) plane[i] = color[i * colorStride_ + c];
    if (table)
      for (int i = 0; i < count; ++i) plane[i] = table[plane[i]];
  }
}

void RasterPass::PaintStretch(int x, int y, int count, const uint8_t* coverage,
                              const uint8_t* shape) {
  const PixelRows& rows = pipeline_.Rows();
  const PixelCodec& codec = pipeline_.Codec();
  const int column = x - rows.bounds.left;
  PixelPlanes device, color;
  codec.Read(rows.Row(y), column, count, device);
  LoadColor(color, x, count);
  if (format_.hasShape)
    PaintRowAlphaShape(rules_, color, coverage, shape, nullptr, nullptr, count, device);
  else if (format_.hasAlpha)
    PaintRowAlpha(rules_, color, coverage, nullptr, count, device);
  else if (rules_.blend || rules_.overprint || rules_.gamma)
    PaintRowOpaque(rules_, color, coverage, count, device);
  else
    PaintRowFast(rules_, color, coverage, count, device);
  codec.Write(rows.Row(y), column, count, device, coverage, Phase(x, y));
}

}  // namespace

void SetupRasterPaint(RasDev& device, const IRasterPaint& shape, const IRasterPaint& clip,
                      const IRasterPaint& further, const PaintState& state, const PaintPort& port) {
  RasterPass(device, state, port).Paint(shape, clip, further);
}

}  // namespace olm
