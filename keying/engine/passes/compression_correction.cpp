// Chroma reconstruction. Compressed video keeps the brightness of every pixel but one colour for a
// group of several. Where the colours of neighbouring groups differ much, their pixels get colours of
// their own, mixed from those of the groups around them. The shares follow from the pixel's place, and
// better still from its brightness: on the edge between two surfaces, brightness and colour are mixed
// in the same proportion.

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

// The brightness that is compared with the dark level.
double ValueOf(const Bgr& pixel) {
  const double mean = (pixel[0] + pixel[1] + pixel[2]) / 3.0;
  return (mean + Luma(pixel[0], pixel[1], pixel[2])) / 2;
}

// The value below which colours are taken for noise. It stays below a dark backing, even where
// little light falls on it, since the backing is what is keyed.
double DarkLevel(const ControlTable& controls) {
  const double chosen = controls.GetYCrCbValRaw();
  if (!controls.HasBacking() || controls.GetMono()) return chosen;
  Bgr backing;
  for (int role = 0; role < 3; ++role)
    backing[2 - KeyChannelIndex(controls.GetColorIndex(), role)] =
        ToByte(controls.GetBackingColorRaw()[role]);
  return std::min(chosen, ValueOf(backing) / 2);
}

// Pulls dark colours toward grey: what colour they have is noise. Returns the brightness.
double DarkRemap(Bgr& pixel, double darkLevel) {
  constexpr double kBlack = 4.222;
  const double luma = Luma(pixel[0], pixel[1], pixel[2]);
  const double mean = (pixel[0] + pixel[1] + pixel[2]) / 3.0, value = ValueOf(pixel);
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

// The colour that the pixels of a group share, less its brightness, and that brightness.
struct Sample {
  std::array<float, 3> color{};
  float luma = 0;

  float DifferenceTo(const Sample& other) const {
    float most = 0;
    for (int c = 0; c < 3; ++c) most = std::max(most, std::abs(color[c] - other.color[c]));
    return most;
  }
};

// The samples on both sides of a pixel, in one direction, and how far it is from the first to the
// second.
struct Place {
  int before, behind;
  float part;
};

// `site`: where in a group of `size` pixels its sample lies.
std::vector<Place> PlacesBetween(int groups, int size, double site) {
  std::vector<Place> places;
  for (int at = 0; at < groups * size; ++at) {
    const double place = (at - site) / size, before = std::floor(place);
    places.push_back({std::max(int(before), 0), std::min(int(before) + 1, groups - 1),
                      static_cast<float>(place - before)});
  }
  return places;
}

class Reconstruction {
 public:
  // Works from the first whole group on.
  Reconstruction(SmallPicture& picture, const ControlTable& controls, WorkerPool& workers)
      : picture_(picture),
        workers_(workers),
        left_(std::clamp(controls.GetOffsetXRaw(), 0, picture.width)),
        top_(std::clamp(controls.GetOffsetYRaw(), 0, picture.height)),
        width_(picture.width - left_),
        height_((picture.height - top_) & ~1),
        whichSample_(controls.GetWhichSample()),
        isInterlaced_(controls.GetProgressiveInterlaced() != 0),
        darkLevel_(DarkLevel(controls)),
        lumas_(size_t(width_) * height_) {
    workers_.ForRows(height_, [&](int firstRow, int lastRow) {
      for (int y = firstRow; y < lastRow; ++y) {
        for (int x = 0; x < width_; ++x) {
          Bgr& pixel = At(x, y);
          for (uint8_t& byte : pixel) byte += byte < 255;
          LumaAt(x, y) = static_cast<uint8_t>(DarkRemap(pixel, darkLevel_));
        }
      }
    });
    noise_ = MeasureNoise();
  }

  // Groups of `size` neighbours in a row.
  void Groups(int size) { Run(size, 1, 0, 1, 0); }

  // Blocks of two by two pixels, in neighbouring rows or in those of a field, that is in every second
  // one. Video has the colours of a field nearer to its outer rows, so that those of both fields lie
  // evenly in the frame.
  void Blocks() {
    if (!isInterlaced_) return Run(2, 2, 0, 1, 0.5);
    Run(2, 2, 0, 2, 0.25);
    Run(2, 2, 1, 2, 0.75);
  }

 private:
  Bgr& At(int x, int y) { return picture_.Row(top_ + y)[left_ + x]; }
  uint8_t& LumaAt(int x, int y) { return lumas_[size_t(y) * width_ + x]; }

  // The standard deviation that noise gives the difference of two brightnesses: at most places, it is
  // all by which a pixel stands out from its neighbours. One row in eight is enough to tell.
  float MeasureNoise() const {
    constexpr float kLeast = 1.5f;     // colours are whole numbers
    constexpr float kMedian = 1.168f;  // of |a - 2 b + c|, where a - b has a deviation of 1
    std::array<int, 2 * 255 + 1> counts{};
    int all = 0;
    for (int y = 0; y < height_; y += 8) {
      const uint8_t* const luma = &lumas_[size_t(y) * width_];
      for (int x = 1; x < width_ - 1; ++x) {
        if (luma[x] == 0) continue;  // black, such as the bars around a wide picture
        ++counts[std::abs(luma[x - 1] - 2 * luma[x] + luma[x + 1])];
        ++all;
      }
    }
    int median = 0;
    for (int below = counts[0]; 2 * below < all; below += counts[median]) ++median;
    return std::max(static_cast<float>(median) / kMedian, kLeast);
  }

  // Groups of size x rows pixels, in every `apart`th row from `first` on.
  void Run(int size, int rows, int first, int apart, double siteDown) {
    const int across = width_ / size, down = (height_ - first + apart - 1) / apart / rows;
    if (across == 0 || down == 0) return;
    // One column of a group has its sample, or all share the average.
    const bool averages = whichSample_ == kAverageSample || whichSample_ > 10;
    const int column = whichSample_ == kLeftSample ? 0 : size - 1;
    const std::vector<Place> places =
        PlacesBetween(across, size, averages ? (size - 1) / 2.0 : column);
    std::vector<Sample> samples(size_t(across) * down);
    workers_.ForRows(down, [&](int firstRow, int lastRow) {
      for (int j = firstRow; j < lastRow; ++j) {
        for (int i = 0; i < across; ++i) {
          samples[size_t(j) * across + i] =
              TakeSample(i * size + (averages ? 0 : column), averages ? size : 1,
                         first + j * rows * apart, rows, apart);
        }
      }
    });
    const std::vector<Place> lines = PlacesBetween(down, rows, siteDown);
    workers_.ForRows(down * rows, [&](int firstLine, int lastLine) {
      for (int i = firstLine; i < lastLine; ++i) {
        RecolorRow(first + i * apart, lines[i], &samples[size_t(lines[i].before) * across],
                   &samples[size_t(lines[i].behind) * across], places);
      }
    });
  }

  // `above` and `below` are the rows of samples on both sides of the pixels.
  void RecolorRow(int y, const Place& line, const Sample* above, const Sample* below,
                  const std::vector<Place>& places) {
    std::array<const Sample*, 4> samples{};
    bool differ = false;
    for (int x = 0; x < int(places.size()); ++x) {
      const auto [before, behind, part] = places[x];
      if (samples[0] != &above[before] || samples[1] != &above[behind]) {
        samples = {&above[before], &above[behind], &below[before], &below[behind]};
        differ = std::ranges::any_of(samples, [&](const Sample* sample) {
          return sample->DifferenceTo(*samples[0]) > kSmallDifference;
        });
      }
      if (differ)
        Recolor(At(x, y), LumaAt(x, y), samples,
                {(1 - line.part) * (1 - part), (1 - line.part) * part, line.part * (1 - part),
                 line.part * part});
    }
  }

  Sample TakeSample(int left, int columns, int top, int rows, int apart) {
    int blue = 0, green = 0, red = 0, luma = 0;
    for (int j = 0; j < rows; ++j) {
      const int y = top + j * apart;
      for (int x = left; x < left + columns; ++x) {
        const auto [b, g, r] = At(x, y);
        blue += b, green += g, red += r, luma += LumaAt(x, y);
      }
    }
    const float share = 1.0f / static_cast<float>(columns * rows);
    const auto mean = [share](int sum) { return static_cast<float>(sum) * share; };
    return {{mean(blue - luma), mean(green - luma), mean(red - luma)}, mean(luma)};
  }

  // Mixes the samples around a pixel. `shares` are their weights by its place. These are shifted so
  // that the mixed brightness comes near to that of the pixel.
  void Recolor(Bgr& pixel, float luma, const std::array<const Sample*, 4>& samples,
               std::array<float, 4> shares) const {
    float mean = 0, variance = 0;
    for (size_t i = 0; i < 4; ++i) mean += shares[i] * samples[i]->luma;
    for (size_t i = 0; i < 4; ++i) {
      const float distance = samples[i]->luma - mean;
      variance += shares[i] * distance * distance;
    }
    const float shift = (luma - mean) / (variance + noise_ * noise_);
    float sum = 0;
    for (size_t i = 0; i < 4; ++i) {
      shares[i] *= std::max(1 + shift * (samples[i]->luma - mean), 0.0f);
      sum += shares[i];
    }
    for (int c = 0; c < 3; ++c) {
      float color = 0;
      for (size_t i = 0; i < 4; ++i) color += shares[i] * samples[i]->color[c];
      pixel[c] = static_cast<uint8_t>(std::clamp(luma + color / sum + 0.5f, 1.0f, 255.0f));
    }
    DarkRemap(pixel, darkLevel_);
  }

  SmallPicture& picture_;
  WorkerPool& workers_;
  const int left_, top_, width_, height_, whichSample_;
  const bool isInterlaced_;
  const double darkLevel_;
  std::vector<uint8_t> lumas_;
  float noise_ = 0;  // brightness that differs by less tells nothing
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
        Reconstruction(picture, controls, pass.workers).Groups(2);
        break;
      case ColorSharing::Fours:
        Reconstruction(picture, controls, pass.workers).Groups(4);
        break;
      case ColorSharing::Blocks:
        Reconstruction(picture, controls, pass.workers).Blocks();
        break;
      case ColorSharing::None:
        break;
    }
  }
  kvxImgUtils::Copy(work, destination);
}

}  // namespace kvx
