// Chroma reconstruction. Compressed video keeps the brightness of every pixel but one colour for
// several. Where the colours of two neighbouring groups differ much, the pixels between their samples
// get colours of their own: those of both groups, brought to the brightness of the pixel and mixed by
// its place. A group's sample is that of its first or its last pixel, or lies in its middle.

#include <algorithm>
#include <cmath>

#include "compression_detection.h"
#include "image_utils.h"
#include "passes.h"

namespace kvx {
namespace {

constexpr int kDetect = 100;          // CompressionType before anybody has looked
constexpr int kSmallDifference = 10;  // up to here a group keeps its colours

double Luma(double b, double g, double r) { return 0.114 * b + 0.587 * g + 0.299 * r; }

uint8_t ToByte(double value) { return ToInt<uint8_t>(value); }

// Pulls dark colours toward grey: what colour they have is noise. Returns the brightness.
double DarkRemap(Bgr& pixel, double darkLevel) {
  constexpr double kBlack = 4.222;
  const double luma = Luma(pixel[0], pixel[1], pixel[2]);
  const double mean = (pixel[0] + pixel[1] + pixel[2]) / 3.0, value = (mean + luma) / 2;
  if (value <= kBlack) {
    pixel = {3, 3, 3};
    return 0;
  }
  if (value >= darkLevel) return luma;
  const double part = (value - 3) / (darkLevel - 3), color = part * part;
  double toned[3];
  for (int c = 0; c < 3; ++c) toned[c] = (mean - 6) * (1 - color) + 2 + (pixel[c] - 2) * color;
  const double tonedLuma = Luma(toned[0], toned[1], toned[2]);
  for (int c = 0; c < 3; ++c) {
    const uint8_t byte = ToByte(tonedLuma ? luma * toned[c] / tonedLuma : 0);
    pixel[c] = byte > 2 ? byte : 3;
  }
  return luma;
}

// A colour that several pixels share, with the brightness it was taken at.
struct Sample {
  Bgr color;
  int luma;

  // The colour at another brightness.
  Bgr At(int otherLuma) const {
    if (otherLuma == luma) return color;
    const int least = std::ranges::min(color);
    const int b = color[0] - least, g = color[1] - least, r = color[2] - least;
    const int ground = otherLuma - ToInt(Luma(b, g, r));
    const auto channel = [&](int offset) {
      return static_cast<uint8_t>(std::clamp(ground + offset, 1, 255));
    };
    return {channel(b), channel(g), channel(r)};
  }

  int DifferenceTo(const Sample& other) const {
    int most = std::abs(luma - other.luma);
    for (int c = 0; c < 3; ++c) most = std::max(most, std::abs(color[c] - other.color[c]));
    return most;
  }
};

class Reconstruction {
 public:
  // Works from the first whole group on.
  Reconstruction(SmallPicture& picture, const ControlTable& controls)
      : picture_(picture),
        left_(std::clamp(controls.GetOffsetXRaw(), 0, picture.width)),
        top_(std::clamp(controls.GetOffsetYRaw(), 0, picture.height)),
        width_(picture.width - left_),
        height_((picture.height - top_) & ~1),
        whichSample_(controls.GetWhichSample()),
        isInterlaced_(controls.GetProgressiveInterlaced() != 0),
        darkLevel_(controls.GetYCrCbValRaw()),
        lumas_(size_t(width_) * height_) {
    for (int y = 0; y < height_; ++y) {
      for (int x = 0; x < width_; ++x) {
        Bgr& pixel = At(x, y);
        for (uint8_t& byte : pixel) byte += byte < 255;
        LumaAt(x, y) = static_cast<uint8_t>(DarkRemap(pixel, darkLevel_));
      }
    }
  }

  // Groups of `size` neighbours in a row. One of their pixels has the sample, or all share the
  // average.
  void Groups(int size) {
    const bool averages = whichSample_ == kAverageSample || whichSample_ > 10;
    std::vector<Bgr> row(width_);
    for (int y = 0; y < height_; ++y) {
      std::copy_n(&At(0, y), width_, row.begin());
      const auto sampleAt = [&](int x) {
        return averages ? Average(row.data(), x, y, size) : Sample{row[x], LumaAt(x, y)};
      };
      const int first = averages || whichSample_ == kLeftSample ? 0 : size - 1;
      const int last = averages ? width_ - 2 * size : width_ - size - 1;
      for (int x = first; x <= last; x += size) {
        const Sample own = sampleAt(x), next = sampleAt(x + size);
        // An average lies in the middle of its group, between two pixels.
        const int from = averages ? x + size / 2 : x + 1, count = averages ? size : size - 1;
        const auto part = [&](int i) { return (averages ? i + 0.5 : i + 1.0) / size; };
        int most = own.DifferenceTo(next);
        for (int i = 0; i < count; ++i) {
          const Sample& near = part(i) > 0.5 ? next : own;
          most = std::max(most, std::abs(LumaAt(from + i, y) - near.luma));
        }
        if (most <= kSmallDifference) continue;
        for (int i = 0; i < count; ++i)
          At(from + i, y) = Blend(own, next, LumaAt(from + i, y), part(i), true);
      }
    }
  }

  // Blocks of two by two pixels, in neighbouring rows or in those of a field, that is in every second
  // one. Their samples lie in their middles.
  void Blocks() {
    const int fields = isInterlaced_ ? 2 : 1;
    for (int field = 0; field < fields; ++field) {
      const int rows = (height_ - field + fields - 1) / fields;
      const auto row = [&](int i) { return field + fields * i; };
      for (int i = 0; i + 1 < rows; i += 2) MixAcross(row(i), row(i + 1));
      for (int i = 1; i + 1 < rows; i += 2) MixDown(row(i), row(i + 1));
    }
  }

 private:
  Bgr& At(int x, int y) { return picture_.Row(top_ + y)[left_ + x]; }
  uint8_t& LumaAt(int x, int y) { return lumas_[size_t(y) * width_ + x]; }

  // The two rows of blocks.
  void MixAcross(int above, int below) {
    const std::vector<Bgr> upper(&At(0, above), &At(0, above) + width_);
    const std::vector<Bgr> lower(&At(0, below), &At(0, below) + width_);
    const auto sampleAt = [&](int x) {
      Sample sample = Average(upper.data(), x, above, 2);
      const Sample other = Average(lower.data(), x, below, 2);
      for (int c = 0; c < 3; ++c)
        sample.color[c] = static_cast<uint8_t>((sample.color[c] + other.color[c]) / 2);
      sample.luma = (sample.luma + other.luma) / 2;
      return sample;
    };
    for (int x = 0; x + 3 < width_; x += 2) {
      const Sample own = sampleAt(x), next = sampleAt(x + 2);
      if (own.DifferenceTo(next) <= kSmallDifference) continue;
      for (const int y : {above, below}) {
        At(x + 1, y) = Blend(own, next, LumaAt(x + 1, y), 0.25, true);
        At(x + 2, y) = Blend(own, next, LumaAt(x + 2, y), 0.75, true);
      }
    }
  }

  // The last row of a block and the first of the one below.
  void MixDown(int above, int below) {
    for (int x = 0; x < width_; ++x) {
      const Sample upper{At(x, above), LumaAt(x, above)}, lower{At(x, below), LumaAt(x, below)};
      if (upper.DifferenceTo(lower) <= kSmallDifference) continue;
      At(x, above) = Blend(upper, lower, upper.luma, 0.25, false);
      At(x, below) = Blend(upper, lower, lower.luma, 0.75, false);
    }
  }

  Sample Average(const Bgr* row, int x, int y, int size) {
    int sums[4] = {};
    for (int i = x; i < x + size; ++i) {
      for (int c = 0; c < 3; ++c) sums[c] += row[i][c];
      sums[3] += LumaAt(i, y);
    }
    return {{static_cast<uint8_t>(sums[0] / size), static_cast<uint8_t>(sums[1] / size),
             static_cast<uint8_t>(sums[2] / size)},
            sums[3] / size};
  }

  // The colour of a pixel so much of the way from one sample to another.
  Bgr Blend(const Sample& left, const Sample& right, int luma, double part, bool remap) const {
    Bgr a = left.At(luma), b = right.At(luma);
    if (remap) {
      DarkRemap(a, darkLevel_);
      DarkRemap(b, darkLevel_);
    }
    Bgr mixed;
    for (int c = 0; c < 3; ++c) mixed[c] = ToByte((1 - part) * a[c] + part * b[c] + 1e-9);
    return mixed;
  }

  SmallPicture& picture_;
  const int left_, top_, width_, height_, whichSample_;
  const bool isInterlaced_;
  const double darkLevel_;
  std::vector<uint8_t> lumas_;
};

void Store(const CompressionFindings& found, ControlTable& controls) {
  const auto [b, g, r] = found.average;
  // A frame that doesn't tell, such as a black one, leaves the question to the next.
  if (found.sharing) controls.SetCompressionType(static_cast<int>(*found.sharing));
  if (controls.GetWhichSample() == kLeftSample) controls.SetWhichSample(found.sample);
  if (found.sharing == ColorSharing::Blocks) controls.SetProgressiveInterlaced(found.isInterlaced);
  controls.SetTovu(found.dominant);
  controls.SetTovuPlus(found.partner);
  controls.SetByteC1Raw(b, g, r);
  controls.SetByteC2Raw(b, g, r);
  controls.SetConeRaw(found.first);
  controls.SetCtwoRaw(found.second);
  controls.SetCtriRaw(found.third);
  controls.SetMinimumYCrCbRaw(kMinimumPercent);
  controls.SetCrCbToleranceRaw(kTolerance);
  controls.SetOffsetX(found.offsetX);
  controls.SetOffsetY(found.offsetY);
}

}  // namespace

void CorrectCompression(const PassContext& pass, ControlTable& controls, const KelImg& source,
                        const KelImg& destination) {
  const bool isSmall = source.type == KEL_8_BIT && pass.width <= SmallPicture::kMostWidth &&
                       pass.height <= SmallPicture::kMostHeight;
  if (!isSmall) {
    // Larger and deeper pictures don't come from such video.
    if (controls.GetCompressionType() == kDetect)
      controls.SetCompressionType(static_cast<int>(ColorSharing::None));
    pass.workers.ForRows(pass.height, [&](int first, int last) {
      kvxImgUtils::Copy(RowsOf(source, first, last), RowsOf(destination, first, last));
    });
    return;
  }

  SmallPicture picture(pass.width, pass.height);
  const KelImg work =
      MakeKelImg(picture.pixels.data(), KEL_8_BIT, pass.width, pass.height, 3, 0, KEL_BGRA);
  kvxImgUtils::Copy(source, work);
  if (controls.GetCompressionType() == kDetect)
    Store(DetectCompression(picture, controls.GetBlueGreen()), controls);
  if (controls.GetWhichSample() != kNoSample) {
    switch (static_cast<ColorSharing>(controls.GetCompressionType())) {
      case ColorSharing::Pairs:
        Reconstruction(picture, controls).Groups(2);
        break;
      case ColorSharing::Fours:
        Reconstruction(picture, controls).Groups(4);
        break;
      case ColorSharing::Blocks:
        Reconstruction(picture, controls).Blocks();
        break;
      case ColorSharing::None:
        break;
    }
  }
  kvxImgUtils::Copy(work, destination);
}

}  // namespace kvx
