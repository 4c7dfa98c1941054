// Applies the chroma key, the decode pairs and the matte of an image to pixels that were read. Not
// for Indexed images, whose palette takes them in.
#pragma once

#include <array>
#include <cstdint>

#include "image_reader.h"

namespace olm {

class SampleDecoder {
 public:
  SampleDecoder() = default;  // does nothing
  SampleDecoder(const ImageObj& image, const PixelLayout& layout);

  bool HasKey() const { return !keys_.empty(); }
  bool ChangesSamples() const { return !tables_.empty() || !mattes_.empty(); }
  // Whether colours are stored premultiplied by their alpha.
  bool HasMatte() const { return !mattes_.empty(); }
  bool ChangesAlpha() const;

  // Writes 0 for each pixel that is keyed out, else 255. False when none is.
  bool FindKeyed(const uint8_t* pixels, int count, uint8_t* mask) const;
  // Applies the decode pairs, then removes the matte colour.
  void Decode(uint8_t* pixels, int count) const;

 private:
  // `place` is that of a component in a pixel.
  struct Key {
    int place;
    uint8_t low, high;
  };
  struct Table {
    int place;
    bool inverts;
    std::array<uint8_t, 256> decoded;
  };
  struct Matte {
    int place;
    uint8_t value;
  };

  int bytes_ = 0, alphaPlace_ = 0;
  Vector<Key> keys_;
  Vector<Table> tables_;
  Vector<Matte> mattes_;
};

}  // namespace olm
