// The commonest fills are plain (plain_fill.h). The others take a pass over the device, in one of two
// ways. With Normal, one colour on a run, one colour through a mask, and pixels that need no conversion
// are painted straight into the device (PaintDirect). Everything else goes row by row: the runs and masks
// multiply into a row of coverage and the colour makes a row of components. The two meet the device's
// pixels in a RowCompositor, or, for blend modes, overprint, gamma and unusual formats, in stretches that
// were taken apart into planes.

#include "raster_painter.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <optional>

#include "alpha_tables.h"
#include "constant_paint_server.h"
#include "context_surface.h"
#include "lab_blend.h"
#include "olm.h"
#include "page_transfer.h"
#include "plain_fill.h"
#include "raster_pipeline.h"
#include "row_compositor.h"
#include "row_painter.h"

namespace olm {

// The product is held in single precision, rounded down.
uint8_t PaintState::AlphaByte() const {
  const float colorAlpha = color.Constant() ? color.Constant()->GetConstantAlpha() : 1.0f;
  if (colorAlpha == 1) return alpha == 1 ? 255 : UnitToByte(alpha);
  const double exact = static_cast<double>(alpha) * colorAlpha;
  float product = static_cast<float>(exact);
  if (product > exact) product = std::nextafter(product, -1.0f);
  return UnitToByte(product);
}

namespace {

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

  // Cuts the row to the stretch that a paint has left.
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
      if (value_ == 255 && stride == 1)
        std::memcpy(bytes_, coverage, static_cast<size_t>(count_));
      else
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
  const uint8_t* BytesOrNull() const { return constant_ ? nullptr : bytes_; }
  uint8_t Constant() const { return constant_ ? value_ : 255; }  // beside the bytes
  bool IsNothing() const { return constant_ && value_ == 0; }

 private:
  uint8_t* bytes_;
  int x_, count_;
  bool constant_;
  uint8_t value_;
};

// Whether colours need no conversion from one space to the other. The tints of a plate's own ink
// need none, whatever else the two spaces say of the ink.
bool AreSameColors(const ColorSpace& a, const ColorSpace& b) {
  if (a.GetFamily() != ColorFamily::Separation) return a.Equal(b);
  return b.GetFamily() == ColorFamily::Separation &&
         std::ranges::equal(a.ColorantNames(), b.ColorantNames());
}

// The layout of pixels that consist of their components alone, in order.
PixelLayout PackedLayout(int components) {
  return {.bytes = components, .component = {0, 1, 2, 3}};
}

class RasterPass {
 public:
  RasterPass(RasDev& device, const PaintState& state, const PaintPort& port)
      : device_(device),
        pipeline_(device.Pipeline()),
        format_(pipeline_.Rows().format),
        state_(state),
        port_(port),
        constant_(state.color.Constant()),
        band_(device.Reach()) {}
  ~RasterPass() {
    for (RasterPaintServer* server : prepared_) server->Finish();
  }

  void Paint(const IRasterPaint& shape, const IRasterPaint& clip, const IRasterPaint& further);

 private:
  // ---- Set-up ----
  bool Prepare(const IRasterPaint& paint, const FloatMatrix& matrix, const FloatMatrix& current,
               bool asAlpha);
  void FillContext();
  void DropCoveringRuns();
  bool ChooseConverter();
  bool ChooseRules(bool transparency);
  bool IsPlainNormal() const { return !rules_.blend && !rules_.overprint && !rules_.gamma; }
  bool HasTransfer() const;
  DitherPhase Phase(int x, int y) const;
  DitherPhase PhaseOfMixed(int x, int y) const;

  // ---- Straight into the pixels ----
  bool PaintDirect();
  const IRasterPaint* OnlyMask() const;
  bool OfferDirect(const IRasterPaint& paint, const SolidPainter* ink);
  bool PaintRunDirect(const Run& run);
  void InvertRow(int y);
  template <typename PaintSpan>
  void ForSpans(const Run& run, PaintSpan paint);

  // ---- Row by row ----
  void PaintRows();
  void PaintRow(int y);
  bool Ask(const IRasterPaint& paint, int y, RowResult& result);
  bool Mask(const IRasterPaint& paint, bool isShape, int y);
  bool FetchColor(int y);
  bool TakePixels(const RowResult& row);
  void TakeComponents(const RowResult& row);
  void PaintStretch(int x, int y, int count, const uint8_t* coverage, const uint8_t* shape);
  void LoadColor(PixelPlanes& planes, int first, int count) const;
  bool FindSmoothEdges(const uint8_t* coverage, int count, const PixelPlanes& device,
                       uint8_t* isSmooth) const;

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
  bool inverts_ = false;  // XOR mode: inverts each touched pixel, whatever its coverage
  const RasterPipeline::Ink* ink_ = nullptr;

  Vector<RasterPaintServer*> prepared_;
  const IRasterPaint* runs_[3] = {};  // those that leave something out of the band
  int runCount_ = 0;

  std::optional<ColorConverter> converter_;
  std::optional<PageTransfer> transfer_;
  std::optional<RowCompositor> compositor_;
  int sourceComponents_ = 0;
  bool changesColor_ = false;  // by the converter or by transfer functions
  Vector<uint8_t> scratch_;
  uint8_t *coverageRow_, *alphaRow_, *maskRow_, *colorRow_, *packedRow_, *convertedRow_;
  CoverageRow coverage_, shape_;
  const uint8_t* pixels_ = nullptr;  // the row's colour in the device's components
  PixelLayout layout_;               // of those pixels; an alpha in it is still to be applied
};

// ---- Set-up ----

bool RasterPass::Prepare(const IRasterPaint& paint, const FloatMatrix& matrix,
                         const FloatMatrix& current, bool asAlpha) {
  // Runs and constant colours have nothing to finish.
  if (!paint.Server()->GetRun() && !paint.Constant()) prepared_.push_back(paint.Server());
  paint.Server()->Prepare(band_, matrix, current, context_, asAlpha);
  return !band_.IsEmpty();
}

DitherPhase RasterPass::Phase(int x, int y) const {
  return {x - port_.halftoneX, y - port_.halftoneY, !(state_.options & OLMOptionNoDither)};
}

// Pixels that are mixed only at soft edges aren't dithered: text would look less even.
DitherPhase RasterPass::PhaseOfMixed(int x, int y) const {
  constexpr int kTranslucent = 255, kAll = 256;
  DitherPhase phase = Phase(x, y);
  phase.mixedBelow = rules_.blend                                ? kAll
                     : context_.usesTransparency || alpha_ < 255 ? kTranslucent
                                                                 : 0;
  return phase;
}

void RasterPass::Paint(const IRasterPaint& shape, const IRasterPaint& clip,
                       const IRasterPaint& further) {
  if (state_.options & OLMOptionPaintNothing || !state_.color || band_.IsEmpty()) return;
  alpha_ = state_.AlphaByte();
  const GroupFlags& group = device_.Group();
  if (alpha_ == 0 && !group.keepsShape && !group.knockout) return;

  FillContext();
  for (const IRasterPaint* run : {&further, &clip, &shape}) {
    if (!*run) continue;
    if (const Run* plain = run->Server()->GetRun(); plain && plain->IsRect()) {
      if (!IntersectRect(band_, plain->bounds, band_)) return;
      continue;
    }
    if (!Prepare(*run, {}, {}, false)) return;
    runs_[runCount_++] = run;
  }
  for (const MaskPaint* mask = state_.masks.get(); mask; mask = mask->next.get())
    if (!Prepare(mask->paint, {}, {}, true)) return;
  // The remaining paints decide on the colour: whether it is transparent is noted apart from soft
  // edges.
  const bool hasSoftEdges = std::exchange(context_.usesTransparency, false);
  for (const SoftMask* mask : {&state_.softMask, &state_.stencil})
    if (context_.paintSetting = mask->setting;
        *mask && !Prepare(mask->paint, mask->matrix, port_.currentMatrix, true))
      return;
  context_.paintSetting = state_.colorSetting;
  if (!Prepare(state_.color, state_.colorMatrix, port_.currentMatrix, false)) return;
  if (!constant_ && !ChooseConverter()) return;
  if (!ChooseRules(context_.usesTransparency || alpha_ < 255)) return;
  inverts_ = state_.xorMode && constant_ && !rules_.blend && !rules_.overprint &&
             !device_.Parent();  // a group begins with nothing to invert
  if (inverts_) rules_.gamma = nullptr, alpha_ = 255;
  DropCoveringRuns();

  const bool readsPage =
      hasSoftEdges || context_.usesTransparency || alpha_ < 255 || rules_.blend || rules_.overprint;
  if (!readsPage && !state_.HasSoftMask()) rules_.gamma = nullptr;  // nothing is mixed
  const PageUse use = readsPage                                ? PageUse::Mixes
                      : state_.xorMode || state_.HasSoftMask() ? PageUse::Combines
                                                               : PageUse::Replaces;
  const PixelAccess access(device_, band_, use);
  pipeline_.SetHighResolution(state_.options & OLMOptionClusteredDots ||
                              device_.IsHighResolution());
  if (constant_) {
    const Rect16& bounds = device_.Bounds();
    ink_ = &pipeline_.GetInk(device_, state_.transfer.get(), Phase(bounds.left, bounds.top));
    if (const ContextSurface* surface = device_.Surface())
      pipeline_.TakeBrushOf(*surface, port_.halftoneX, port_.halftoneY);
  }
  if (!PaintDirect()) PaintRows();
}

void RasterPass::FillContext() {
  context_.port = port_.plates;
  context_.target = port_.target;
  context_.patternCache = port_.patternCache;
  context_.areaCache = port_.areaCache;
  context_.fillCache = port_.fillCache;
  context_.device = &device_;
  context_.canMix = !device_.IsPrinter();
  context_.deviceSpace = device_.Image()->GetColorSpace();
  context_.options = state_.options;
  context_.colorGeneration = port_.colorGeneration;
  context_.solid = &pipeline_.solid;
  if (port_.linearization)
    context_.gamma =
        port_.linearization->SamplesFor(context_.deviceSpace->ProcessSpace()->GetBaseFamily());
  if (state_.transfer)
    for (int c = 0; c < kMaxComponents; ++c) context_.transfer[c] = state_.transfer->Table(c);
}

bool RasterPass::HasTransfer() const {
  return std::ranges::any_of(context_.transfer, [](const uint8_t* table) { return table; });
}

// A clip that covers the whole band is dropped.
void RasterPass::DropCoveringRuns() {
  const auto covers = [&](const IRasterPaint* paint) {
    RunRowIndex* index = paint->Server()->GetRunIndex();
    return index && index->Covers(band_);
  };
  runCount_ = static_cast<int>(std::remove_if(runs_, runs_ + runCount_, covers) - runs_);
}

// Sets up the conversion of a colour that comes in rows. False when all its colorants are "None".
bool RasterPass::ChooseConverter() {
  const Ref<ColorSpace>& space = state_.color.Server()->GetColorSpace();
  sourceComponents_ = space->NumColorComponents();
  if (!AreSameColors(*space, *context_.deviceSpace)) {
    ChannelMask channels;
    converter_.emplace(space, context_.deviceSpace, port_.plates, &channels);
    if (!converter_->NeedsConversion()) converter_.reset();
    if (!context_.channels.converted) context_.channels = channels;
  }
  if (HasTransfer()) transfer_.emplace(device_);
  changesColor_ = converter_ || transfer_;
  return !context_.channels.onlyNone;
}

// Sets up blend mode, gamma and overprint. False when the colour paints nothing.
bool RasterPass::ChooseRules(bool transparency) {
  // The plate of a process ink does what the ink does in one image of the process colours.
  rules_.family = context_.deviceSpace->ProcessSpace()->GetBaseFamily();
  rules_.components = format_.components;
  rules_.isolated = device_.Group().isolated;
  rules_.knockout = device_.Group().knockout;
  rules_.blend = rules_.family == ColorFamily::Lab
                     ? GetLabBlendProc(state_.blendMode)
                     : GetBlendProc(rules_.family, format_.components, state_.blendMode);

  if (!transparency || !(state_.options & OLMOptionNoGammaForTransparency))
    rules_.gamma = context_.gamma;

  if (!state_.overprint || state_.blendMode == kOverprintMode) return true;
  const ChannelMask& channels = constant_ ? pipeline_.solid.channels : context_.channels;
  if (constant_ && channels.paintsNothing) return false;
  // A colour without ink for this device changes it all the same where inks blend with themselves,
  // and a group, whose pixels hide all inks below it.
  if (channels.converted && channels.paintsNone && !rules_.blend && !device_.Parent()) return false;
  const bool byChannel = channels.converted && !channels.paintsAll;
  const bool byValue = constant_ ? channels.overprintMode
                                 : !IsAdditive(rules_.family) &&  // only inks can be left out
                                       state_.color.Server()->AllowsOverPrint();
  rules_.overprint = byChannel || byValue;
  if (byChannel) rules_.paints = channels.paints;
  return true;
}

// ---- Straight into the pixels ----

bool RasterPass::PaintDirect() {
  if (!IsPlainNormal() || format_.hasShape || rules_.knockout || device_.HasBackdropAlpha())
    return false;
  if (state_.HasSoftMask() || state_.masks) {
    if (inverts_) return false;
    const IRasterPaint* mask = OnlyMask();
    return mask && ink_ && ink_->painter && OfferDirect(*mask, &*ink_->painter);
  }
  if (!constant_) return !changesColor_ && OfferDirect(state_.color, nullptr);

  const Run rect = RectRun(band_);
  const Run* run = &rect;
  RunRef common;
  for (int i = runCount_ - 1; i >= 0; --i) {  // the shape first
    RasterPaintServer& server = *runs_[i]->Server();
    const Run* next = server.GetRun();
    if (!next) return false;
    if (RunRowIndex* index = server.GetRunIndex())
      next = (common = RunIntersect(*index, *run)).get();
    else if (run != &rect)
      next = (common = RunIntersect(*run, *next)).get();
    run = next;
  }
  return PaintRunDirect(*run);
}

// The only mask of the fill; null when there are several.
const IRasterPaint* RasterPass::OnlyMask() const {
  if (!state_.HasSoftMask()) return state_.masks->next ? nullptr : &state_.masks->paint;
  if (state_.masks || (state_.softMask && state_.stencil)) return nullptr;
  return state_.softMask ? &state_.softMask.paint : &state_.stencil.paint;
}

bool RasterPass::OfferDirect(const IRasterPaint& paint, const SolidPainter* ink) {
  const Run rect = RectRun(band_);
  const Run* run = &rect;
  RunRowIndex* index = nullptr;
  if (runCount_ > 0) {
    run = runs_[0]->Server()->GetRun();
    index = runs_[0]->Server()->GetRunIndex();
    if (runCount_ > 1 || !run) return false;
    if ((run->kind != RunKind::Spans || index) && !paint.Server()->TakesCoverage()) return false;
  }
  return paint.Server()->PaintDirect(
      {pipeline_.Rows(), band_, *run, alpha_, !rules_.isolated, ink, index});
}

bool RasterPass::PaintRunDirect(const Run& run) {
  if (inverts_ && run.kind == RunKind::Coverage) return false;
  if (ink_->painter) {
    if (inverts_)
      ink_->painter->InvertRun(pipeline_.Rows(), band_, run);
    else
      ink_->painter->PaintRun(pipeline_.Rows(), band_, run, alpha_);
    return true;
  }
  if (run.kind == RunKind::Coverage || alpha_ < 255) return false;
  const PixelCodec& codec = pipeline_.Codec();
  const Rect16& bounds = device_.Bounds();
  ForSpans(run, [&](int y, int start, int end) {
    uint8_t* row = pipeline_.Rows().Row(y);
    if (inverts_)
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
  // Colours and soft masks come in pixels of their own space, with room for an alpha and a shape.
  int pixelBytes = std::max({format_.components + 2, sourceComponents_ + 3, 4});
  for (const SoftMask* mask : {&state_.softMask, &state_.stencil})
    if (const Ref<ColorSpace>* space = *mask ? &mask->paint.Server()->GetColorSpace() : nullptr;
        space && *space)
      pixelBytes = std::max(pixelBytes, (*space)->NumComponents() + 2);
  const size_t plane = static_cast<size_t>(width) + RowRequest::kSlack;
  const size_t pixels = static_cast<size_t>(width * pixelBytes) + RowRequest::kSlack;
  scratch_.resize(4 * plane + (constant_ ? 1 : 3) * pixels);
  uint8_t* next = scratch_.data();
  const auto take = [&](size_t size) { return std::exchange(next, next + size); };
  colorRow_ = take(pixels);
  if (!constant_) {
    packedRow_ = take(pixels);
    convertedRow_ = take(pixels);
  }
  uint8_t* shape = take(plane);
  coverageRow_ = take(plane);
  alphaRow_ = take(plane);
  maskRow_ = take(plane);

  if (IsPlainNormal() && RowCompositor::Knows(format_)) {
    const PixelLayout layout = PixelLayout::Of(format_);
    compositor_.emplace(layout, format_.components,
                        RuleFor(layout, !rules_.isolated && !device_.HasBackdropAlpha()));
    if (ink_) compositor_->SetColor(ink_->components);
  }
  for (int y = band_.top; y < band_.bottom; ++y) {
    coverage_.Start(coverageRow_, band_.left, width, alpha_);
    shape_.Start(shape, band_.left, width, state_.alphaIsShape ? alpha_ : 255);
    PaintRow(y);
  }
}

// Asks a paint for its part of the row, and cuts the row to that part.
bool RasterPass::Ask(const IRasterPaint& paint, int y, RowResult& result) {
  paint.Server()->PaintRow({result.x, y, result.count, colorRow_, alphaRow_, maskRow_, band_},
                           result);
  if (result.count <= 0) return false;
  coverage_.Narrow(result.x, result.count);
  shape_.Narrow(result.x, result.count);
  return true;
}

bool RasterPass::Mask(const IRasterPaint& paint, bool isShape, int y) {
  RowResult result({.x = coverage_.X(), .width = coverage_.Count(), .color = colorRow_});
  if (!Ask(paint, y, result)) return false;
  coverage_.Multiply(result.color, result.colorStride);
  if (format_.hasShape && isShape) shape_.Multiply(result.color, result.colorStride);
  if (result.mask) {
    coverage_.Multiply(result.mask, result.maskStride);
    if (format_.hasShape) shape_.Multiply(result.mask, result.maskStride);
  }
  return true;
}

void RasterPass::PaintRow(int y) {
  for (int i = 0; i < runCount_; ++i)
    if (!Mask(*runs_[i], true, y)) return;
  for (const MaskPaint* mask = state_.masks.get(); mask; mask = mask->next.get())
    if (!Mask(mask->paint, true, y)) return;
  for (const SoftMask* mask : {&state_.softMask, &state_.stencil})
    if (*mask && !Mask(mask->paint, mask->isShape, y)) return;
  if (!constant_ && !FetchColor(y)) return;
  if (coverage_.IsNothing() && !format_.hasShape) return;
  if (inverts_) return InvertRow(y);

  const int x = coverage_.X(), count = coverage_.Count();
  const PixelRows& rows = pipeline_.Rows();
  uint8_t* to = rows.Pixel(x, y);
  if (ink_ && ink_->painter && IsPlainNormal() && !format_.hasAlpha)
    return ink_->painter->PaintCoverage(to, coverage_.Bytes(), count);
  if (compositor_) {
    if (!ink_) compositor_->SetSource(layout_);
    return compositor_->Paint({to, pixels_, coverage_.BytesOrNull(), device_.BackdropAlpha(x, y),
                               coverage_.Constant(), count});
  }
  const uint8_t* coverage = coverage_.Bytes();
  const uint8_t* shape = format_.hasShape ? shape_.Bytes() : nullptr;
  for (int i = 0; i < count; i += PixelPlanes::kWidth)
    PaintStretch(x + i, y, std::min(count - i, PixelPlanes::kWidth), coverage + i,
                 shape ? shape + i : nullptr);
}

// A pixel is inverted or not, however little of it is covered: the same shape must bring back what it was.
void RasterPass::InvertRow(int y) {
  const uint8_t *coverage = coverage_.Bytes(), *end = coverage + coverage_.Count();
  const auto isTouched = [](uint8_t share) { return share > 0; };
  const auto column = [&](const uint8_t* at) {
    return static_cast<int16_t>(coverage_.X() + (at - coverage));
  };
  const auto row = static_cast<int16_t>(y), below = static_cast<int16_t>(y + 1);
  for (const uint8_t* at = coverage;;) {
    const uint8_t* start = std::find_if(at, end, isTouched);
    if (start == end) return;
    at = std::find_if_not(start, end, isTouched);
    PaintRunDirect(RectRun({column(start), row, column(at), below}));
  }
}

// The colour's row, brought into the device's components.
bool RasterPass::FetchColor(int y) {
  RowResult row({.x = coverage_.X(), .width = coverage_.Count(), .color = colorRow_});
  if (!Ask(state_.color, y, row)) return false;
  if (!TakePixels(row)) TakeComponents(row);

  const bool alphaIsInPixels = compositor_ && layout_.alpha >= 0 &&
                               row.alpha == pixels_ + layout_.alpha &&
                               row.alphaStride == layout_.bytes;
  if (!alphaIsInPixels) layout_.alpha = -1;
  if (row.alpha && !alphaIsInPixels) {
    coverage_.Multiply(row.alpha, row.alphaStride);
    const bool isShape = row.format == RowFormat::DevicePixels ||
                         (state_.colorAlphaIsShape && row.format != RowFormat::WithShape);
    if (format_.hasShape && isShape) shape_.Multiply(row.alpha, row.alphaStride);
  }
  if (row.mask) {
    const bool isInAlpha = row.alpha && row.format == RowFormat::WithShape;
    if (!isInAlpha) coverage_.Multiply(row.mask, row.maskStride);
    if (format_.hasShape) shape_.Multiply(row.mask, row.maskStride);
  }
  return true;
}

// Uses the pixels of a row where they lie. False when they must be changed or gathered first.
bool RasterPass::TakePixels(const RowResult& row) {
  const int components = format_.components, stride = row.colorStride;
  if (changesColor_ || !row.channels.empty()) return false;
  if (compositor_ && (stride < components || stride > std::min(components + 1, 4))) return false;
  if (row.pixelLayout) {
    pixels_ = row.pixels;
    layout_ = *row.pixelLayout;
    return true;
  }
  pixels_ = row.color;
  layout_ = PackedLayout(components);
  layout_.bytes = stride;
  if (!compositor_ || stride == components) return true;
  // The compositor reads whole pixels: their odd byte must be known to exist.
  if (row.alpha && row.alpha + 1 == row.color && row.alphaStride == stride) {
    pixels_ = row.alpha;
    layout_ = {.bytes = stride, .component = {1, 2, 3}, .alpha = 0};
    return true;
  }
  return !std::less()(row.color, colorRow_) && std::less()(row.color, packedRow_);
}

// Gathers a row into pixels side by side, converts them and applies the transfer functions.
void RasterPass::TakeComponents(const RowResult& row) {
  const bool converts = converter_ && row.format != RowFormat::DevicePixels;
  const int count = row.count, components = format_.components;
  const int given = converts ? sourceComponents_ : components;
  const bool isPacked = row.channels.empty() && row.colorStride == given &&
                        (!row.pixelLayout || row.pixelLayout->component[0] == 0);
  pixels_ = row.color;
  if (!isPacked) {
    for (int c = 0; c < given; ++c) {
      const RowChannel channel = row.Channel(c);
      for (int i = 0; i < count; ++i)
        packedRow_[i * given + c] = channel.samples[i * channel.stride];
    }
    pixels_ = packedRow_;
  }
  if (converts) {
    converter_->ConvertRow(pixels_, convertedRow_, count, false);
    pixels_ = convertedRow_;
  }
  layout_ = PackedLayout(components);
  if (!transfer_) return;
  if (pixels_ != convertedRow_) std::copy_n(pixels_, count * components, convertedRow_);
  transfer_->Apply(context_.transfer, convertedRow_, count);
  pixels_ = convertedRow_;
}

void RasterPass::LoadColor(PixelPlanes& planes, int first, int count) const {
  for (int c = 0; c < rules_.components; ++c) {
    uint8_t* plane = planes.component[c];
    if (ink_) {
      std::memset(plane, ink_->components[c], static_cast<size_t>(count));
      continue;
    }
    const int stride = layout_.bytes;
    const uint8_t* color = pixels_ + (first - coverage_.X()) * stride + layout_.component[c];
    for (int i = 0; i < count; ++i) plane[i] = color[i * stride];
  }
}

// Dithered, the soft edge of a gray shape on a white page of 16 bits would change from row to row.
// Its pixels get a byte in `isSmooth`, to be written without dither. False when there are none.
bool RasterPass::FindSmoothEdges(const uint8_t* coverage, int count, const PixelPlanes& device,
                                 uint8_t* isSmooth) const {
  if (format_.bitsPerPixel != 16 || format_.components != 3 || !ink_ || state_.HasSoftMask())
    return false;
  const uint8_t gray = ink_->components[0];
  if (gray != ink_->components[1] || gray != ink_->components[2]) return false;
  bool any = false;
  for (int i = 0; i < count; ++i) {
    const bool isWhite =
        (device.component[0][i] & device.component[1][i] & device.component[2][i]) == 255;
    isSmooth[i] = isWhite && coverage[i] > 0 && coverage[i] < alpha_;
    any |= isSmooth[i];
  }
  return any;
}

void RasterPass::PaintStretch(int x, int y, int count, const uint8_t* coverage,
                              const uint8_t* shape) {
  const PixelRows& rows = pipeline_.Rows();
  const PixelCodec& codec = pipeline_.Codec();
  const int column = x - rows.bounds.left;
  const uint8_t* backdropAlpha = device_.BackdropAlpha(x, y);
  PixelPlanes device, color;
  uint8_t isSmooth[PixelPlanes::kWidth];
  bool hasEdges = false;
  LoadColor(color, x, count);
  const auto pixels = static_cast<size_t>(count);
  if (format_.hasShape && rules_.knockout && IsPlainNormal() && AreOpaque(coverage, pixels) &&
      AreOpaque(shape, pixels)) {
    // The colour replaces the old pixels completely.
    std::memset(color.alpha, 255, pixels);
    std::memset(color.shape, 255, pixels);
    codec.Write(rows.Row(y), column, count, color, coverage, PhaseOfMixed(x, y));
    return;
  }
  codec.Read(rows.Row(y), column, count, device);
  if (format_.hasShape) {
    PixelPlanes below;
    const uint8_t* initial = device_.InitialRow(y);
    if (initial) codec.Read(initial, column, count, below);
    PaintRowAlphaShape(rules_, color, coverage, shape, backdropAlpha, initial ? &below : nullptr,
                       count, device);
  } else if (format_.hasAlpha) {
    PaintRowAlpha(rules_, color, coverage, backdropAlpha, count, device);
  } else {
    hasEdges = IsPlainNormal() && FindSmoothEdges(coverage, count, device, isSmooth);
    PaintRowOpaque(rules_, color, coverage, count, device);
  }
  codec.Write(rows.Row(y), column, count, device, coverage, PhaseOfMixed(x, y));
  if (hasEdges) codec.Write(rows.Row(y), column, count, device, isSmooth, {.on = false});
}

[[gnu::noinline]] void PaintInPass(RasDev& device, const IRasterPaint& shape,
                                   const IRasterPaint& clip, const IRasterPaint& further,
                                   const PaintState& state, const PaintPort& port) {
  RasterPass(device, state, port).Paint(shape, clip, further);
}

}  // namespace

void SetupRasterPaint(RasDev& device, const IRasterPaint& shape, const IRasterPaint& clip,
                      const IRasterPaint& further, const PaintState& state, const PaintPort& port) {
  if (const Run* run = shape && clip && !further ? shape.Server()->GetRun() : nullptr)
    if (const std::optional<PlainFill> plain = PlainFill::Find(device, clip, state, port))
      return plain->Paint(*run);
  PaintInPass(device, shape, clip, further, state, port);
}

}  // namespace olm
