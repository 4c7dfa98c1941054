// Finds the pixels of an image that lie under a row of the device: the nearest to each pixel's
// centre, or a bilinear mix of its neighbours.
#pragma once

#include <cstdint>

#include "image_reader.h"
#include "sample_axis.h"

namespace olm {

class ImageSampler {
 public:
  // Only rows inside `band` may be asked for. With `extends`, pixels beyond the image repeat its
  // edge. The reader must outlive the sampler. `weight` is the place of the alpha that weighs the
  // other bytes of a pixel where some are mixed, or -1.
  ImageSampler(const ImageReader& reader, int weight, const SampleAxis& columns,
               const SampleAxis& rows, const Rect16& band, bool extends);

  bool Interpolates() const { return columns_.interpolates || rows_.interpolates; }
  // Pixels in the reader's layout, valid until the next call. Narrows the row to where the image
  // is; the count becomes 0 when it is nowhere.
  const uint8_t* Row(int y, int& x, int& count);
  // The pixels of a part of a row. Only for samplers with `extends`, which paint all of the band's
  // row.
  const uint8_t* RowPart(int y, int x, int count);

 private:
  // Columns of the band that a buffer holds, and for which row of the image and weight.
  struct Held {
    int row = -1, weight = 0, left = 0, right = 0;
    bool Has(int wantedRow, int wantedWeight, int x, int count) const {
      return row == wantedRow && weight == wantedWeight && left <= x && x + count <= right;
    }
  };
  // A row of the image, as the band's columns need it.
  struct WideRow {
    Held held;
    Vector<uint8_t> neighbours;  // the pixels to the left of all columns, then those to the right
    bool isOpaque = true;
    Vector<int32_t> samples;  // of an opaque one: interpolated along x, with 11 bits of fraction
  };

  void MakeRoom();
  const uint8_t* UprightRow(int y, int x, int count);
  void LocateColumns();
  const WideRow& WidenedRow(int row, int otherRow, int x, int count);
  void MixRows(const WideRow& top, const WideRow& bottom, int weight, int x, int count,
               uint8_t* to);
  void SlantedRow(int y, int x, int count, int first, int end, uint8_t* to);
  void SlantedStretch(int y, int x, int count, uint8_t* to);

  const ImageReader& reader_;
  int weight_;
  SampleAxis columns_, rows_;
  Rect16 band_;
  bool extends_;
  bool isUpright_;  // rows of the device lie along rows of the image
  bool isUnitStep_;
  int bytes_;

  Vector<uint8_t> pixels_;  // a row of the band
  Held held_;
  Vector<uint8_t> neighbours_;
  // Of upright images, for each column of the band: the samples to its left and right.
  Vector<int32_t> before_, after_;
  Vector<int32_t> across_;   // the weight of the right one
  Vector<int16_t> weights_;  // the same for each byte
  WideRow wide_[2];
};

}  // namespace olm
