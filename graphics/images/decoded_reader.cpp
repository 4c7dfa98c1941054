#include "decoded_reader.h"

#include <algorithm>

namespace olm {
namespace {

constexpr int kStretch = 256;

// A layout with room for what is keyed out: in its alpha, in its spare byte, or behind the others.
PixelLayout WithKeyed(PixelLayout layout, bool asShape) {
  int8_t place = layout.alpha >= 0 ? layout.alpha : layout.spare;
  if (place < 0) place = static_cast<int8_t>(layout.bytes++);
  layout.alpha = layout.spare = -1;
  (asShape ? layout.shape : layout.alpha) = place;
  return layout;
}

class DecodedReader final : public ImageReader {
 public:
  DecodedReader(std::unique_ptr<ImageReader> stored, SampleDecoder decoder, bool asShape)
      : ImageReader(stored->Grid(),
                    decoder.HasKey() ? WithKeyed(stored->Layout(), asShape) : stored->Layout(),
                    false),
        stored_(std::move(stored)),
        decoder_(std::move(decoder)),
        keepsAlpha_(stored_->Layout().alpha >= 0 && !asShape) {}

  void ReadRow(int y, int x, int count, uint8_t* to) const override {
    Decode(count, to, Layout().bytes, [&](int first, int part, uint8_t* pixels) {
      stored_->ReadRow(y, x + first, part, pixels);
    });
  }
  void ReadColumns(int y, const int32_t* columns, int count, uint8_t* to) const override {
    Decode(count, to, Layout().bytes, [&](int first, int part, uint8_t* pixels) {
      stored_->ReadColumns(y, columns + first, part, pixels);
    });
  }
  void ReadLine(const SampleLine& line, int count, uint8_t* to) const override {
    Decode(count, to, Layout().bytes, [&](int first, int part, uint8_t* pixels) {
      stored_->ReadLine({line.x + first * line.dx, line.y + first * line.dy, line.dx, line.dy},
                        part, pixels);
    });
  }
  void ReadPoints(const int32_t* columns, const int32_t* rows, int count, uint8_t* to,
                  int stride) const override {
    Decode(count, to, stride, [&](int first, int part, uint8_t* pixels) {
      stored_->ReadPoints(columns + first, rows + first, part, pixels, stored_->Layout().bytes);
    });
  }

 private:
  // `read` gets stretches of the stored pixels.
  template <typename Read>
  void Decode(int count, uint8_t* to, int stride, Read read) const {
    const int bytes = stored_->Layout().bytes;
    const PixelLayout& layout = Layout();
    const int keyed = layout.alpha >= 0 ? layout.alpha : layout.shape;
    Vector<uint8_t> pixels(static_cast<size_t>(kStretch * bytes));
    uint8_t mask[kStretch];
    for (int first = 0; first < count; first += kStretch) {
      const int part = std::min(count - first, kStretch);
      read(first, part, pixels.data());
      if (decoder_.HasKey()) decoder_.FindKeyed(pixels.data(), part, mask);
      decoder_.Decode(pixels.data(), part);
      for (int i = 0; i < part; ++i, to += stride) {
        std::copy_n(&pixels[i * bytes], bytes, to);
        if (decoder_.HasKey()) to[keyed] = keepsAlpha_ ? to[keyed] & mask[i] : mask[i];
      }
    }
  }

  std::unique_ptr<ImageReader> stored_;
  SampleDecoder decoder_;
  bool keepsAlpha_;
};

}  // namespace

std::unique_ptr<ImageReader> NewDecodedReader(std::unique_ptr<ImageReader> stored,
                                              SampleDecoder decoder, bool asShape) {
  return std::make_unique<DecodedReader>(std::move(stored), std::move(decoder), asShape);
}

}  // namespace olm
