#include "decoded_reader.h"

#include <algorithm>
#include <cstring>

#include "wide_vectors.h"

namespace olm {
namespace {

constexpr int kStretch = 256;

// Copies pixels of three or four bytes, of which the byte at `shift` becomes 0 where `mask` is, and
// else keeps its bits and those of `more`. Three bytes are read as four.
template <int kBytes>
void PutWords(const uint8_t* from, const uint8_t* mask, int count, int shift, uint32_t more,
              uint8_t* __restrict to) {
  const uint32_t others = ~(uint32_t{255} << shift);
  for (int i = 0; i < count; ++i) {
    uint32_t pixel;
    std::memcpy(&pixel, from + i * kBytes, sizeof pixel);
    const uint32_t kept = ((pixel >> shift & 255) | more) & mask[i];
    pixel = (pixel & others) | kept << shift;
    std::memcpy(to + 4 * i, &pixel, sizeof pixel);
  }
}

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
        keyed_(std::max(Layout().alpha, Layout().shape)),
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
  // Decodes stretches of stored pixels, which `read` fetches.
  template <typename Read>
  void Decode(int count, uint8_t* to, int stride, Read read) const {
    const int bytes = stored_->Layout().bytes;
    Vector<uint8_t> pixels(static_cast<size_t>(kStretch * bytes + 1));
    uint8_t mask[kStretch];
    for (int first = 0; first < count; first += kStretch) {
      const int part = std::min(count - first, kStretch);
      read(first, part, pixels.data());
      if (decoder_.HasKey()) decoder_.FindKeyed(pixels.data(), part, mask);
      decoder_.Decode(pixels.data(), part);
      Put(pixels.data(), decoder_.HasKey() ? mask : nullptr, part, to, stride);
      to += part * stride;
    }
  }

  void Put(const uint8_t* from, const uint8_t* mask, int count, uint8_t* to, int stride) const {
    const int bytes = stored_->Layout().bytes;
    const uint8_t more = keepsAlpha_ ? 0 : 255;  // else what isn't keyed out is opaque
    if (mask && stride == 4 && bytes == 4)
      return InWideVectors<PutWords<4>>(from, mask, count, 8 * keyed_, more, to);
    if (mask && stride == 4 && bytes == 3)
      return InWideVectors<PutWords<3>>(from, mask, count, 8 * keyed_, more, to);
    for (int i = 0; i < count; ++i, from += bytes, to += stride) {
      std::copy_n(from, bytes, to);
      if (mask) to[keyed_] = static_cast<uint8_t>((to[keyed_] | more) & mask[i]);
    }
  }

  std::unique_ptr<ImageReader> stored_;
  SampleDecoder decoder_;
  int keyed_;  // the place of the byte that is 0 for what is keyed out
  bool keepsAlpha_;
};

}  // namespace

std::unique_ptr<ImageReader> NewDecodedReader(std::unique_ptr<ImageReader> stored,
                                              SampleDecoder decoder, bool asShape) {
  return std::make_unique<DecodedReader>(std::move(stored), std::move(decoder), asShape);
}

}  // namespace olm
