// The steps of the classic render that look at a pixel's neighbours: the shrink and the blur of the
// matte, with the planes they work on.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "backing_model.h"
#include "pass_context.h"

namespace kvx {

inline constexpr double kHair = 1e-6;  // what a whole number may lack after some arithmetic

// A plane of numbers, one for a pixel, that may be asked for places beyond its edges: these have
// the numbers of the edge.
template <typename Number>
struct ClassicPlane {
  ClassicPlane(const PassContext& pass, size_t plane)
      : data(reinterpret_cast<Number*>(pass.planes.Get(plane))),
        width(pass.width),
        height(pass.height) {}

  Number* Row(int y) const { return data + size_t(std::clamp(y, 0, height - 1)) * width; }

  // A row with `border` numbers more at both ends.
  void CopyRow(int y, int border, Number* out) const {
    const Number* const row = Row(y);
    std::fill_n(out, border, row[0]);
    std::copy_n(row, width, out + border);
    std::fill_n(out + border + width, border, row[width - 1]);
  }

  Number* data;
  int width, height;
};

// The greatest clearness around each pixel: what shrinks the matte. The window reaches as many
// pixels into each of four directions as the control says, or none.
class ClassicShrink {
 public:
  explicit ClassicShrink(const ControlTable& controls) {
    const int tenths = std::clamp(controls.GetClassicShrinkRaw(), 0, 50);
    size_ = tenths / 10;
    part_ = tenths % 10 / 10.0;
    left_ = controls.GetTrimLeft() != 0;
    right_ = controls.GetTrimRight() != 0;
    up_ = controls.GetTrimTop() != 0;
    down_ = controls.GetTrimBottom() != 0;
    isOn_ = tenths && (left_ || right_ || up_ || down_);
  }

  bool IsOn() const { return isOn_; }

  void Run(const PassContext& pass, const ClassicPlane<int32_t>& levels,
           const ClassicPlane<int32_t>& shrunk) const {
    // A part of a pixel more leads that far toward the greatest in a window larger by one.
    const ClassicPlane<int32_t> window(pass, 5), larger(pass, 6);
    const int width = pass.width;
    pass.workers.ForRows(pass.height, [&](int first, int last) {
      std::vector<int32_t> row(width + 2 * kBorder);
      for (int y = first; y < last; ++y) {
        levels.CopyRow(y, kBorder, row.data());
        const auto reach = [&](int size, int32_t* __restrict out) {
          std::copy_n(&row[kBorder], width, out);
          for (int by = -size * left_; by <= size * right_; ++by) {
            const int32_t* const from = &row[kBorder + by];
            for (int x = 0; x < width; ++x) out[x] = Max(out[x], from[x]);
          }
        };
        reach(size_, window.Row(y));
        if (part_ > 0) reach(size_ + 1, larger.Row(y));
      }
    });
    pass.workers.ForRows(pass.height, [&](int first, int last) {
      std::vector<int32_t> greatest(width);
      const auto reach = [&](const ClassicPlane<int32_t>& plane, int size, int y,
                             int32_t* __restrict out) {
        std::copy_n(plane.Row(y), width, out);
        for (int by = -size * up_; by <= size * down_; ++by) {
          const int32_t* const from = plane.Row(y + by);
          for (int x = 0; x < width; ++x) out[x] = Max(out[x], from[x]);
        }
      };
      for (int y = first; y < last; ++y) {
        int32_t* const out = shrunk.Row(y);
        reach(window, size_, y, out);
        if (part_ == 0) continue;
        reach(larger, size_ + 1, y, greatest.data());
        for (int x = 0; x < width; ++x)
          out[x] = int32_t(out[x] * (1 - part_) + greatest[x] * part_ + kHair);
      }
    });
  }

 private:
  static constexpr int kBorder = 5;

  int size_;
  double part_;
  bool left_, right_, up_, down_, isOn_;
};

// The means of a square around each place of a row.
template <typename Number>
class ClassicBlur {
 public:
  ClassicBlur(int width, int size)
      : size_(size), sums_(width + 2 * size + 1), row_(width + 2 * size) {}

  void Run(const ClassicPlane<Number>& plane, int y, Number* __restrict out) {
    const int length = static_cast<int>(row_.size());
    uint32_t* const sums = sums_.data();
    std::fill(sums_.begin(), sums_.end(), 0);
    for (int by = -size_; by <= size_; ++by) {
      plane.CopyRow(y + by, size_, row_.data());
      const Number* const row = row_.data();
      for (int x = 0; x < length; ++x) sums[x + 1] += row[x];
    }
    for (int x = 0; x < length; ++x) sums[x + 1] += sums[x];
    // A half more keeps the product clear of the next whole number.
    const int side = 2 * size_ + 1;
    const double part = 1.0 / (side * side);
    for (int x = 0; x < plane.width; ++x)
      out[x] = static_cast<Number>(int32_t((int32_t(sums[x + side] - sums[x]) + 0.5) * part));
  }

 private:
  int size_;
  std::vector<uint32_t>
      sums_;  // of all places before one, in all rows of the square; they may wrap
  std::vector<Number> row_;
};

}  // namespace kvx
