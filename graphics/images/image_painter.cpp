/*
 * Paints images by going back from each device pixel to a position in the image's grid. Prepare
 * sets up the chain: a reader, the inverted matrix as two axes, perhaps a reduced copy, the
 * interpolation and last the sampler. After it, pixels leave either straight to the device through
 * PaintDirect and PaintBand, or row by row through PaintRow, which alone applies the decoder. The
 * free functions at the end first try to do without a painter, and otherwise make one for a single
 * fill.
 */
#include "image_painter.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "decoded_reader.h"
#include "device_palette.h"
#include "image_paint_server.h"
#include "image_reduction.h"
#include "nearest_painter.h"
#include "olm.h"
#include "pixel_transfer.h"
#include "row_compositor.h"

namespace olm {
namespace {

// A centre that lies on the border of two samples belongs to the second, however it was rounded. The
// tiles of patterns do the same, so that images meet there.
constexpr double kTieBreak = 1e-4;  // in pixels of the device

// The scale from which on an image counts as no smaller than it is: that of a turned one has rounding errors.
constexpr double kNearlyOwnSize = 0.99;

// The way back from the device into an image's grid. False when the matrix flattens the image.
bool Invert(const FloatMatrix& m, const Rect32& bounds, SampleAxis& columns, SampleAxis& rows) {
  // Multiplies by the inverse matrix, with the centre of device pixel (0, 0) put into the origin.
  // Scaled by 2 without an offset, perColumn is 2 / 4 = 0.5 and the origin 0.25, so device columns
  // 0, 1 and 2 fall at 0.25, 0.75 and 1.25, which are samples 0, 0 and 1. A determinant of 0 isn't
  // tested here: the division makes the origins infinite or NaN, which the last line finds.
  const double determinant = double{m.a} * m.d - double{m.b} * m.c;
  const auto axis = [&](double perColumn, double perRow, int first, int end) {
    perColumn /= determinant;
    perRow /= determinant;
    const double tieBreak = kTieBreak * (std::abs(perColumn) + std::abs(perRow));
    return SampleAxis{(0.5 - m.tx) * perColumn + (0.5 - m.ty) * perRow - first + tieBreak,
                      perColumn, perRow, end - first};
  };
  columns = axis(m.d, -m.c, bounds.left, bounds.right);
  rows = axis(-m.b, m.a, bounds.top, bounds.bottom);
  return std::isfinite(columns.origin) && std::isfinite(rows.origin);
}

bool CutToImage(Rect16& device, const ImageObj& image, const FloatMatrix& matrix) {
  // Rounded outward, so that a pixel touched only in part survives the cut.
  const RectF reach = matrix.TransformRectBounds(RectCast<float>(image.Bounds()));
  return IntersectRect(device, ToRect16(RoundOutward(reach)), device);
}

// Paints an image that lies on the device pixel by pixel: (x, y) shows its pixel (x + dx, y + dy).
bool PaintMoved(const DirectTarget& target, const ImageObj& image, int dx, int dy) {
  PixelRows pixels = image.Rows();
  pixels.format.inverted = false;
  // With dx = 3 and bounds that start at 10, device column 0 shows the image's column 13; the new
  // dx is -13, and 13 - 13 = 0.
  dx = -dx - pixels.bounds.left;  // from here on: from the image's bounds to the device
  dy = -dy - pixels.bounds.top;
  if (target.ink) return image.BitsPerPixel() == 8 && PaintThroughMask(target, pixels, dx, dy);

  const Rect16& band = target.band;
  // A plain transfer knows neither clip, nor alpha, so all of these must be absent. If it declines
  // the formats, the general way below still paints them.
  if (target.run.IsRect() && target.alpha == 255 && !pixels.format.hasAlpha &&
      TransferImage(target.rows, pixels, MovedRect(band, -dx, -dy), band.left, band.top))
    return true;
  return PaintFromPixels(target, pixels, dx, dy);
}

// Makes an axis count the samples of a reduced copy.
void Rescale(SampleAxis& axis, int size) {
  // Positions shrink with the grid: when 100 samples become 25, position 40 becomes 10.
  const double factor = static_cast<double>(size) / axis.size;
  axis = {axis.origin * factor, axis.perColumn * factor, axis.perRow * factor, size};
}

// The samples that pixels of `band` can need. At least two where there are two, so that whether the
// axis is interpolated does not depend on the band.
std::pair<int, int> Reach(const SampleAxis& axis, const Rect16& band) {
  constexpr int kMargin = 2;
  // Positions are linear in x and y, so the extremes over the band lie at its corners, also for a
  // turned image.
  const auto [least, most] =
      std::minmax({axis.At(band.left, band.top), axis.At(band.right, band.top),
                   axis.At(band.left, band.bottom), axis.At(band.right, band.bottom)});
  // A band beyond the end still gets two samples: with a size of 10 and a least position of 12.3,
  // first is 10 before the clamp and 8 after it, and the end is 10.
  const int first = std::clamp(FloorToInt(least - kMargin), 0, std::max(axis.size - 2, 0));
  return {first, std::clamp(CeilToInt(most + kMargin), std::min(first + 2, axis.size), axis.size)};
}

void KeepPart(SampleAxis& axis, int first, int end) {
  // The first sample kept becomes number 0, so positions must move back by as much.
  axis.origin -= first;
  axis.size = end - first;
}

}  // namespace

// The order matters. The choice of the reader needs the scales; Reduce needs that reader and both
// axes, and changes the scales that ChooseInterpolation then goes by; the sampler is built last,
// from all of them. If `device` ends up empty there may be no sampler, so callers have to look at
// it before they paint.
void ImagePainter::Prepare(Rect16& device, const FloatMatrix& matrix, PaintContext& context,
                           bool asAlpha) {
  if (!image_.Pixels()) throw OLMInternalException("the image has no pixels");
  // The lengths in the device of one step along a row and of one step down a column, which hold
  // for turned images too.
  scaleX_ = std::sqrt(double{matrix.a} * matrix.a + double{matrix.b} * matrix.b);
  scaleY_ = std::sqrt(double{matrix.c} * matrix.c + double{matrix.d} * matrix.d);
  // Where the target can't mix, a pixel is either shown or not, so a key must not leave partial
  // alpha behind. Without a reduction the key has hard edges anyway.
  const bool mustBeWhole =
      !context.canMix && (asAlpha || !image_.GetColorSpace()->ProcessSpace()->HasAlpha());
  hasHardKey_ = image_.GetChromaKey() && (mustBeWhole || !IsReduced(context.options));
  ChooseReader(context, asAlpha);
  if (device.IsEmpty() || !Invert(matrix, image_.Bounds(), columns_, rows_)) {
    device = {};
    return;
  }
  if (IsReduced(context.options)) Reduce(device);
  ChooseInterpolation(context.options);

  extends_ = ExtendsImage(flags_, context.options);
  if (!extends_ && !CutToImage(device, image_, matrix)) return;
  band_ = device;
  sampler_.emplace(*reader_, weight_, columns_, rows_, device, extends_);
}

void ImagePainter::ChooseReader(PaintContext& context, bool asAlpha) {
  if (image_.GetColorSpace()->GetFamily() == ColorFamily::Indexed) {
    // The decoder stays empty here, because the palette's entries already hold the decode pair and
    // the chroma key.
    reader_ =
        SelectIndexedImageReaders(image_, MakeDevicePalette(image_, asAlpha ? nullptr : &context));
  } else {
    reader_ = SelectImageReaders(image_);
    decoder_ = SampleDecoder(image_, reader_->Layout());
    const bool weighs = !asAlpha && !decoder_.HasMatte();
    // Two cases must be decoded before samples are mixed. A key has to become alpha while samples
    // still have their exact values, as an average would no longer match it. An alpha that the
    // decode changes has to be final before it weights colours. The exchange leaves an empty
    // decoder, so that PaintRow doesn't decode a second time.
    if (decoder_.HasKey() ? IsReduced(context.options) : weighs && decoder_.ChangesAlpha()) {
      reader_ = NewDecodedReader(std::move(reader_), std::exchange(decoder_, {}), asAlpha);
      readsStored_ = false;
    }
  }
  // Read after the possible change of reader, whose layout may place the alpha elsewhere. With a
  // matte the colours are mixed without weights.
  const PixelLayout& layout = reader_->Layout();
  weight_ = decoder_.HasMatte() ? -1 : asAlpha ? layout.shape : layout.alpha;
}

bool ImagePainter::IsReduced(uint32_t options) const {
  // One shrunken axis is enough; Reduce leaves the size of the other as it is.
  return options & OLMOptionSmoothImages && (scaleX_ < kNearlyOwnSize || scaleY_ < kNearlyOwnSize);
}

// Only the part of the copy that lies under `device` is made. Without memory for it the image is
// painted as it is.
void ImagePainter::Reduce(const Rect16& device) {
  const auto reducedSize = [](int size, double scale) {
    constexpr double kRounding = 1.0 / 64;  // of matrices that were multiplied, in pixels
    // The small addition keeps an inexact scale from costing a sample: 100 at 0.2499 gives 24.99,
    // which would be cut to 24, but with 1/64 added it becomes 25. The clamp keeps at least one
    // sample and never enlarges an axis.
    return std::clamp(FloorToInt(static_cast<float>(size * scale + kRounding)), 1, size);
  };
  const int width = reducedSize(columns_.size, scaleX_), height = reducedSize(rows_.size, scaleY_);
  // Work goes on in copies, so that after a failed allocation the members still describe the
  // unreduced image.
  SampleAxis columns = columns_, rows = rows_;
  Rescale(columns, width);
  Rescale(rows, height);

  // ReduceBitmap takes the raw grid, not the reader, so the bits must be the image's own and mean
  // tones, not places in a palette.
  const bool isBitmap = readsStored_ && image_.BitsPerPixel() == 1 && width < columns_.size &&
                        image_.GetColorSpace()->GetFamily() != ColorFamily::Indexed;
  Rect32 part;
  std::tie(part.left, part.right) = Reach(columns, device);
  std::tie(part.top, part.bottom) = Reach(rows, device);
  KeepPart(columns, part.left, part.right);
  KeepPart(rows, part.top, part.bottom);
  try {
    reduced_ = isBitmap ? ReduceBitmap(reader_->Grid(), width, height, part)
                        : ReduceImage(*reader_, weight_, width, height, part);
    // Has to happen while reader_ still has the layout in which the copy was written, and before
    // anything samples the copy.
    if (hasHardKey_) HardenKey();
    const PixelLayout layout = reader_->Layout();
    // The new reader points into reduced_, which therefore must keep its storage for as long as
    // the painter reads. Rows of the copy follow each other without padding.
    reader_ = NewVerbatimReader({reduced_.data(), static_cast<size_t>(columns.size * layout.bytes),
                                 columns.size, rows.size},
                                layout);
    readsStored_ = false;
  } catch (const std::bad_alloc&) {
    return;
  }
  // Scales count device pixels for each sample of the copy from now on: 100 samples at 0.25 become
  // 25 at 1.
  scaleX_ *= static_cast<double>(columns_.size) / width;
  scaleY_ *= static_cast<double>(rows_.size) / height;
  columns_ = columns;
  rows_ = rows;
}

// A pixel of the reduced copy is shown if at least half of its samples are.
void ImagePainter::HardenKey() {
  constexpr uint8_t kHalf = 127;
  const auto bytes = static_cast<size_t>(reader_->Layout().bytes);
  // Steps from alpha to alpha. With a weight_ of -1 the start wraps to the largest size_t, and the
  // loop ends before it begins.
  for (size_t i = static_cast<size_t>(weight_); i < reduced_.size(); i += bytes)
    reduced_[i] = reduced_[i] >= kHalf ? 255 : 0;
}

// Unless the paint itself asks for interpolation, only one device pixel at each border of two
// samples mixes them.
void ImagePainter::ChooseInterpolation(uint32_t options) {
  constexpr double kEnlarged = 1.05;
  // Mixing neighbours would bring back the partial alpha that a hard key excludes, so the axes
  // stay at the nearest sample.
  if (hasHardKey_) return;
  const bool isAsked = flags_ & OLMImageInterpolate;
  const bool isForced = options & OLMOptionInterpolateImages &&
                        (scaleX_ >= kNearlyOwnSize || scaleY_ >= kNearlyOwnSize);
  if (!isAsked && !isForced && !(options & OLMOptionSmoothImages)) return;
  const auto choose = [&](SampleAxis& axis, double scale) {
    axis.interpolates = (isForced || scale > kEnlarged) && axis.size > 1;
    if (isAsked) return;
    // The window is one device pixel wide, measured in samples, around the border's middle. At a
    // scale of 4 it starts at 0.375, and with a sharpness of 4 the mix goes from 0 to 1 by 0.625,
    // a quarter of a sample later.
    axis.windowStart = static_cast<float>(0.5 - 0.5 / scale);
    axis.sharpness = static_cast<float>(scale);
  };
  choose(columns_, scaleX_);
  choose(rows_, scaleY_);
}

// False means that nothing was painted and that the pixels have to come from PaintRow. That is so
// when decoding is still to be done, since no step here calls the decoder. An ink can only be
// served in place, hence the order of the two tests.
bool ImagePainter::PaintDirect(const DirectTarget& target) {
  if (decoder_.HasKey() || decoder_.ChangesSamples()) return false;
  if (PaintInPlace(target)) return true;
  if (target.ink || !RowCompositor::Knows(target.rows.format) || reader_->Layout().bytes > 4)
    return false;
  PaintSampled(target);
  return true;
}

// Paints the image's own pixels, if they need no sampling.
bool ImagePainter::PaintInPlace(const DirectTarget& target) {
  int dx, dy;
  // IsTranslation fills dx and dy, so it has to stand before PaintMoved. Both need the image's own
  // grid, which a decoded or reduced reader no longer shows.
  return readsStored_ && image_.GetColorSpace()->GetFamily() != ColorFamily::Indexed &&
         IsTranslation(columns_, rows_, band_, dx, dy) && PaintMoved(target, image_, dx, dy);
}

// Whether stored pixels are shown in rows and columns.
bool ImagePainter::IsUprightAndNearest() const {
  return columns_.perRow == 0 && rows_.perColumn == 0 && reader_->IsVerbatim() &&
         !sampler_->Interpolates();
}

void ImagePainter::PaintSampled(const DirectTarget& target) {
  const PixelRows& rows = target.rows;
  // PaintUpright takes samples from the grid itself, past the reader and the sampler, which is why
  // the reader must be verbatim.
  if (target.run.IsRect() && IsUprightAndNearest())
    return PaintUpright(target, reader_->Grid(), reader_->Layout(), columns_, rows_, extends_);

  const RowCompositor compositor = MakeCompositor(target);
  // The spans start at the band's top and advance by one row with each Next, so the loop may not
  // skip a row, not even one without spans.
  SpanRows spans(target.run, target.band.top);
  for (int y = target.band.top; y < target.band.bottom; ++y) {
    for (const RunSpan& span : spans.Next()) {
      int x = std::max(span.start, target.band.left);
      int count = std::min(span.end, target.band.right) - x;
      if (const uint8_t* pixels = sampler_->Row(y, x, count))
        compositor.Paint(
            {.to = rows.Pixel(x, y), .from = pixels, .alpha = target.alpha, .count = count});
    }
  }
}

// Needs the reader that Prepare chose, and fits only pixels in that reader's layout.
RowCompositor ImagePainter::MakeCompositor(const DirectTarget& target) const {
  const PixelFormat& format = target.rows.format;
  const PixelLayout device = PixelLayout::Of(format);
  RowCompositor compositor(device, format.components, RuleFor(device, target.onOpaqueBackdrop));
  compositor.SetSource(reader_->Layout());
  return compositor;
}

// Takes the place of the run by the band's coverage bytes. The edge is repeated in the upright
// case whatever extends_ says, because the outline may reach past the last sample.
void ImagePainter::PaintBand(const DirectTarget& target, const RowCompositor& compositor,
                             const CoverageBand& band) {
  const Rect16& bounds = band.bounds;
  if (IsUprightAndNearest()) {
    const DirectTarget part{
        target.rows, bounds, RectRun(bounds), target.alpha, target.onOpaqueBackdrop, nullptr};
    return PaintUpright(part, reader_->Grid(), reader_->Layout(), columns_, rows_, true, &band);
  }
  const uint8_t* coverage = band.bytes;
  for (int y = bounds.top; y < bounds.bottom; ++y) {
    const int count = bounds.right - bounds.left;
    compositor.Paint({.to = target.rows.Pixel(bounds.left, y),
                      .from = sampler_->RowPart(y, bounds.left, count),
                      .coverage = coverage,
                      .alpha = target.alpha,
                      .count = count});
    // Coverage may be null, which is passed on for each row and must not be advanced.
    if (coverage) coverage += band.rowBytes;
  }
}

void ImagePainter::PaintRow(const RowRequest& request, RowResult& result) {
  const uint8_t* pixels = sampler_->Row(request.y, result.x, result.count);
  if (!pixels) return;
  const PixelLayout& layout = reader_->Layout();
  // The key is compared with the samples as stored, so this has to precede Decode. The mask is
  // handed on only when a keyed pixel was found.
  if (decoder_.HasKey() && decoder_.FindKeyed(pixels, result.count, request.mask))
    result.mask = request.mask;
  if (decoder_.ChangesSamples()) {
    // The sampler's row is read-only, so decoding happens in the caller's buffer.
    std::memcpy(request.color, pixels, static_cast<size_t>(result.count * layout.bytes));
    decoder_.Decode(request.color, result.count);
    pixels = request.color;
  }
  result.SetPixels(pixels, layout);
  const ColorSpace& space = *image_.GetColorSpace();
  // A layout has places for kMaxComponents colours at most; null stands for components that simply
  // follow each other.
  if (space.NumColorComponents() > kMaxComponents) result.pixelLayout = nullptr;  // in order
}

namespace {

// Whether samples may be mixed with others.
bool TakesNeighbours(uint32_t flags, uint32_t options) {
  return flags & OLMImageInterpolate ||
         options & (OLMOptionSmoothImages | OLMOptionInterpolateImages);
}

}  // namespace

bool PaintsByCentres(uint32_t flags, uint32_t options) { return !ExtendsImage(flags, options); }

// Tries first to paint without a painter, for a rectangle that takes the nearest samples of pixels
// the compositor knows. Slanted images qualify only when painted by centres, since their edges
// aren't repeated there. True also covers images that leave nothing to paint; false leaves the
// work to the caller.
bool PaintImageDirect(const ImageObj& image, const FloatMatrix& matrix, uint32_t flags,
                      uint32_t options, const DirectTarget& target) {
  Rect16 band = target.band;
  // Captures `band` by reference, so a call after Prepare gives the part that Prepare has cut.
  const auto part = [&]() -> DirectTarget {
    return {target.rows, band, target.run, target.alpha, target.onOpaqueBackdrop, target.ink};
  };
  const PixelRows pixels = image.Rows();
  const bool isUpright = matrix.b == 0 && matrix.c == 0,
             byCentres = PaintsByCentres(flags, options);
  if (target.run.IsRect() && !TakesNeighbours(flags, options) && (isUpright || byCentres) &&
      RowCompositor::Knows(pixels.format)) {
    SampleAxis columns, rows;
    if (!Invert(matrix, image.Bounds(), columns, rows)) return true;
    const SampleGrid grid{pixels.base, pixels.rowBytes, columns.size, rows.size};
    const PixelLayout layout = PixelLayout::Of(pixels.format);
    if (int dx, dy; IsTranslation(columns, rows, band, dx, dy))
      return PaintMoved(part(), image, dx, dy);
    if (isUpright)
      PaintUpright(part(), grid, layout, columns, rows, !byCentres);
    else
      PaintSlanted(part(), grid, layout, columns, rows);
    return true;
  }
  ImagePainter painter(image, flags);
  PaintContext context;
  context.options = options;
  painter.Prepare(band, matrix, context, false);
  // An empty band must be answered first, as the painter may then have no sampler.
  return band.IsEmpty() || painter.PaintDirect(part());
}

namespace {

// Receives the bands of a scanned outline and paints them at once, with one compositor for all. A
// full rectangle is only noted, because PaintImageDirect has faster ways for it. The painter must
// be prepared before this is made, and both it and the target must outlive it.
class CoveredImage final : public CoverageSink {
 public:
  CoveredImage(ImagePainter& painter, const DirectTarget& target)
      : painter_(painter), target_(target), compositor_(painter.MakeCompositor(target)) {}

  void PutBand(const CoverageBand& band) override {
    if (band.isRectangle)
      rectangle = band.bounds;
    else
      painter_.PaintBand(target_, compositor_, band);
  }

  Rect16 rectangle{};  // to be painted as such

 private:
  ImagePainter& painter_;
  const DirectTarget& target_;
  const RowCompositor compositor_;
};

}  // namespace

bool PaintImageInPath(const ImageObj& image, const FloatMatrix& matrix, uint32_t flags,
                      uint32_t options, const DirectTarget& target, const DevicePath& path,
                      ScanScratch& scratch) {
  if (image.GetColorSpace()->NumComponents() > 4) return false;  // too long for a compositor
  ImagePainter painter(image, flags);
  PaintContext context;
  context.options = options;
  Rect16 band = target.band;
  painter.Prepare(band, matrix, context, false);
  if (band.IsEmpty()) return true;
  CoveredImage covered(painter, target);
  // Calls PutBand while it scans, so when it returns the bands with coverage are painted, and what
  // is left is the rectangle.
  ScanCoverage(path, FillRule::NonZero, band, scratch, covered);
  const Rect16& rectangle = covered.rectangle;
  return rectangle.IsEmpty() || PaintImageDirect(image, matrix, flags, options,
                                                 {target.rows, rectangle, RectRun(rectangle),
                                                  target.alpha, target.onOpaqueBackdrop, nullptr});
}

}  // namespace olm
