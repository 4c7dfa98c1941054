// Along an axis the position on the ramp is linear in the device's coordinates.

#include <cmath>

#include "raster_gradient.h"

namespace olm {
namespace {

constexpr double kShortestAxis = 0.0001;

struct AxialFormula {
  double atOrigin, perColumn, perRow;
  double first = 0;

  void StartRow(int x, int y) { first = atOrigin + y * perRow + x * perColumn; }
  double At(int i) const { return first + i * perColumn; }
};

// How far positions lie from that of the first pixel, in 65536ths.
struct AxialSteps {
  static constexpr int kCount = 256;
  static constexpr double kUnit = 0x1p16, kFarthest = 0x1p14;  // so that sums have 32 bits

  AxialSteps(double step, int width) : areUsable(std::abs(step) < kFarthest / kCount) {
    const int count = areUsable ? std::min(EntryArea::StrideFor(width), kCount) : 0;
    for (int i = 0; i < count; ++i) offsets[i] = static_cast<int32_t>(i * step * kUnit);
  }

  bool areUsable;
  int32_t offsets[kCount];
};

// Finds the same entries as FindEntries, for shadings that don't repeat, in fixed-point numbers.
// These are some 65536ths off: where one lies that near to the border of two entries, the formula
// decides for the few pixels around it. Pixels outside get the entry of the nearest end.
void FindLinearEntries(const AxialFormula& given, const AxialSteps& steps,
                       const RampRange& givenRange, const EntryArea& area) {
  AxialFormula formula = given;
  const RampRange range = givenRange;
  const int32_t last = static_cast<int32_t>(range.last);
  // Two sums that were rounded towards 0 are less than 2 off. The formula's positions end in single
  // precision, which takes what lies closely below a border for the next entry.
  const uint32_t below = 2 + 1 + static_cast<uint32_t>(last) / 256, doubtful = below + 1;

  int32_t* entries = area.entries;
  for (int row = 0; row < area.rows; ++row) {
    formula.StartRow(area.x, area.y + row);
    for (int done = 0; done < area.Stride(); done += AxialSteps::kCount) {
      const int count = std::min(area.Stride() - done, AxialSteps::kCount);
      const double first = formula.At(done) + 0.5;
      if (std::abs(first) < AxialSteps::kFarthest) {
        const int32_t base = static_cast<int32_t>(first * AxialSteps::kUnit);
        // The distance from the border of two entries: the fraction, in the upper half of a word.
        const auto distance = [&](int i) {
          return (static_cast<uint32_t>(base + steps.offsets[i]) + below) << 16;
        };
        uint32_t nearest = ~0u;
        for (int i = 0; i < count; ++i) {
          const int32_t entry = (base + steps.offsets[i]) >> 16;
          entries[i] = std::min(std::max(entry, 0), last);
          nearest = std::min(nearest, distance(i));
        }

        constexpr int kFew = EntryArea::kMultiple;
        for (int few = 0; nearest <= doubtful << 16 && few < count; few += kFew) {
          uint32_t isDoubtful = 0;
          for (int i = 0; i < kFew; ++i) isDoubtful |= distance(few + i) <= doubtful << 16;
          if (isDoubtful)
            for (int i = few; i < few + kFew; ++i) entries[i] = range.EntryAt(formula.At(done + i));
        }
      } else {
        for (int i = 0; i < count; ++i) entries[i] = range.EntryAt(formula.At(done + i));
      }
      entries += count;
    }
  }
}

// Marks the pixels beyond the shading's ends, which are the first and the last of each row.
void MarkOutside(AxialFormula formula, const RampRange& range, const EntryArea& area) {
  const int32_t outside = static_cast<int32_t>(range.last) + 1;
  int32_t* row = area.entries;
  for (int y = area.y; y < area.y + area.rows; ++y, row += area.Stride()) {
    formula.StartRow(area.x, y);
    const auto placeOf = [&](double position) {
      const double pixel = std::ceil((position - formula.first) / formula.perColumn);
      // NaN, which a matrix may lead to, counts as 0.
      return row + (pixel > 0 ? static_cast<int>(std::min<double>(pixel, area.width)) : 0);
    };
    const auto [start, end] = std::minmax({placeOf(range.least), placeOf(range.most)});
    std::fill(row, start, outside);
    std::fill(end, row + area.width, outside);
  }
}

class RasterAxialPaintServer : public RasterGradientPaintServer {
 public:
  explicit RasterAxialPaintServer(ShadingAxialPaintServer& paint)
      : RasterGradientPaintServer(paint, paint.Coords().t0, paint.Coords().t1),
        axis_(paint.Coords()) {}

 private:
  void SetUpPainting(const Rect16& area, const FloatMatrix&, const FloatMatrix& m) override {
    const double dx = double{axis_.x1} - axis_.x0, dy = double{axis_.y1} - axis_.y0;
    const double squaredLength = dx * dx + dy * dy;
    if (squaredLength < kShortestAxis * kShortestAxis) {
      perColumn_ = perRow_ = 0;
      atOrigin_ = paint_.GetExtendMode() == ExtendMode::None ? -2 : LastIndex() + 2;
    } else {
      const double scale = LastIndex() / squaredLength;
      perColumn_ = (m.a * dx + m.b * dy) * scale;
      perRow_ = (m.c * dx + m.d * dy) * scale;
      atOrigin_ = ((double{m.tx} - axis_.x0) * dx + (double{m.ty} - axis_.y0) * dy) * scale;
    }
    const double step = std::max(std::abs(perColumn_), std::abs(perRow_));
    for (double* slight : {&perColumn_, &perRow_})  // rounding errors of quarter turns
      if (std::abs(*slight) < step * 0x1p-32) *slight = 0;

    // A leap of the colours may lie half an entry of the longest ramps off. It must not pass the
    // corner of a pixel.
    const double halfEntry = LastIndex() / (2 * (ColorRamp::kMostEntries - 1));
    double inside = kInsideX * perColumn_ + kInsideY * perRow_;
    inside += std::copysign(std::min(halfEntry, step / 2), inside);
    atOrigin_ += inside;
    SetRange(step, inside);

    // If the colours change along an axis of the device, all rows or all columns are equal: compute
    // one.
    line_.reset();
    if (perRow_ == 0)
      ComputeLine(area.left, area.right, perColumn_);
    else if (perColumn_ == 0)
      ComputeLine(area.top, area.bottom, perRow_);
    else
      steps_.emplace(perColumn_, area.right - area.left);
  }

  void ComputeLine(int start, int end, double step) {
    lineStart_ = start;
    const EntryArea area{start, 0, end - start, 1, nullptr};
    const auto length = static_cast<size_t>(area.width);
    lineEntries_.resize(static_cast<size_t>(area.Stride()));
    FindBy(AxialFormula{atOrigin_, step, 0}, area.Into(lineEntries_.data()));
    lineBytes_.resize(length * (Pixel().bytes + 1) + RowRequest::kSlack);
    line_ = {start, 0, area.width, lineBytes_.data() + length, lineBytes_.data()};
    PaintFromRamp(std::span(lineEntries_).first(length), MayBeOutside(), *line_);
  }
  int32_t EntryInLine(int place) const {
    return lineEntries_[static_cast<size_t>(place - lineStart_)];
  }
  uint8_t* PixelInLine(int place) const {
    return line_->pixels + static_cast<size_t>(place - line_->x) * Pixel().bytes;
  }

  void FindEntries(const EntryArea& area) const override {
    const AxialFormula formula{atOrigin_, perColumn_, perRow_};
    if (!line_) {
      if (!steps_->areUsable || Range().period != 0) return FindBy(formula, area);
      InWideVectors<FindLinearEntries>(formula, *steps_, Range(), area);
      if (MayBeOutside()) MarkOutside(formula, Range(), area);
      return;
    }
    int32_t* row = area.entries;
    for (int y = area.y; y < area.y + area.rows; ++y, row += area.Stride()) {
      if (perRow_ == 0)
        std::copy_n(&lineEntries_[static_cast<size_t>(area.x - lineStart_)], area.width, row);
      else
        std::fill_n(row, area.width, EntryInLine(y));
    }
  }

  bool PaintDirect(const DirectTarget& target) override {
    const bool isRect = target.run.IsRect() && Contains(target.run.bounds, target.band);
    if (line_ && isRect && target.alpha == 255 && !ClipsItself() &&
        linePixels_.Set(target.rows.format, OutputFormat(), line_->pixels, line_->count)) {
      PutLine(target);
      return true;
    }
    const bool isRepeated = perRow_ == 0 && target.run.kind == RunKind::Spans && !target.index;
    return isRepeated ? RepeatRow(*line_, target) : RasterGradientPaintServer::PaintDirect(target);
  }

  PixelRows FindColors(const EntryArea& area, uint8_t* place) const override {
    if (!line_ || HasHoles()) return RasterGradientPaintServer::FindColors(area, place);
    PixelRows pixels = RowsOf(area, perRow_ == 0 ? PixelInLine(area.x) : place);
    if (perRow_ == 0)
      pixels.rowBytes = 0;
    else
      PixelTable{PixelInLine(area.y), Pixel().bytes}.PutDown(
          0, {place, pixels.rowBytes, area.width, area.rows});
    return pixels;
  }

  void PutLine(const DirectTarget& target) const {
    Rect16 part = target.band;
    int16_t &start = perRow_ == 0 ? part.left : part.top,
            &end = perRow_ == 0 ? part.right : part.bottom;
    start = static_cast<int16_t>(std::max<int>(start, line_->x));
    end = static_cast<int16_t>(std::min<int>(end, line_->x + line_->count));
    if (start >= end) return;
    const PixelBlock to{PixelOn(target, part.left, part.top), target.rows.rowBytes,
                        part.right - part.left, part.bottom - part.top};
    if (perRow_ == 0)
      linePixels_.Table().PutAcross(start - line_->x, to);
    else
      linePixels_.Table().PutDown(start - line_->x, to);
  }

  void PaintPixels(ShadedRow& row) override {
    if (!line_) return RasterGradientPaintServer::PaintPixels(row);
    const int lineEnd = line_->x + line_->count;
    if (perRow_ == 0) {
      const int end = std::min(row.x + row.count, lineEnd);
      row.x = std::max(row.x, line_->x);
      row.count = std::max(end - row.x, 0);
      if (row.count) row.pixels = PixelInLine(row.x);
    } else if (row.y >= line_->x && row.y < lineEnd) {
      Spread(PixelInLine(row.y), row);
    } else {
      row.count = 0;
    }
  }

  const AxialShadingCoords& axis_;
  double atOrigin_ = 0, perColumn_ = 0, perRow_ = 0;
  std::optional<AxialSteps> steps_;
  // One row, or one column, when all are equal: its entries, and its pixels without those at either
  // end that are outside.
  int lineStart_ = 0;
  Vector<int32_t> lineEntries_;
  std::optional<ShadedRow> line_;
  PagePixels linePixels_;  // its pixels in the format of the page
  Vector<uint8_t> lineBytes_;
};

}  // namespace

ShadingAxialPaintServer::ShadingAxialPaintServer(ShadingParameters parameters,
                                                 const AxialShadingCoords& coords,
                                                 Ref<OLMGradient> gradient)
    : GradientPaintServer(PaintKind::AxialShading, ShadingType::Axial, std::move(parameters),
                          std::move(gradient), coords.extendBefore, coords.extendAfter),
      coords_(coords) {
  if (!(coords.t1 >= coords.t0)) throw OLMInternalException("a shading's t1 is less than its t0");
  coords_.extendBefore = coords.extendBefore != 0;
  coords_.extendAfter = coords.extendAfter != 0;

  // Only an axis along x or along y limits the bounds.
  const auto limit = [&](float start, float end, float& least, float& most) {
    if (!(start <= end ? ReachesBefore() : ReachesAfter())) least = std::min(start, end);
    if (!(start <= end ? ReachesAfter() : ReachesBefore())) most = std::max(start, end);
  };
  RectF extent = kEndless;
  if (coords.y0 == coords.y1 && coords.x0 != coords.x1)
    limit(coords.x0, coords.x1, extent.left, extent.right);
  else if (coords.x0 == coords.x1 && coords.y0 != coords.y1)
    limit(coords.y0, coords.y1, extent.top, extent.bottom);
  LimitTo(extent);
}

Ref<PaintServer> ShadingAxialPaintServer::ConvertToColorSpace(const Ref<ColorSpace>& target,
                                                              ConstBlender& blender) {
  std::optional<ShadingParameters> parameters = ConvertedParameters(target, blender);
  return parameters ? New<ShadingAxialPaintServer>(std::move(*parameters), coords_) : nullptr;
}

Ref<RasterPaintServer> ShadingAxialPaintServer::MakeRasterServer() {
  return New<RasterAxialPaintServer>(*this);
}

}  // namespace olm
