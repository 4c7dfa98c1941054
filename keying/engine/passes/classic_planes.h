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

inline constexpr double kHair = 1e-6;  // above the rounding error of a whole number

// A plane with a number for each pixel. Places beyond its edges have the numbers of the edge.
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

// Shrinks the matte: each pixel takes the greatest clearness around it. The window reaches as many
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
    // For a fraction of a pixel, the result is interpolated toward that of a window larger by one.
    const ClassicPlane<int32_t> window(pass, 5), larger(pass, 6);
    const int width = pass.width;
    pass.workers.ForRows(pass.height, [&](int first, int last) {
      std::vector<int32_t> row(width + 2 * kBorder);
      for (int y = first; y < last; ++y) {
        levels.CopyRow(y, kBorder, row.data());
        const auto reach = [&](int size, int32_t* out) {
          std::copy_n(&row[kBorder], width, out);
          for (int by = -size * left_; by <= size * right_; ++by)
            TakeGreater(&row[kBorder + by], width, out);
        };
        reach(size_, window.Row(y));
        if (part_ > 0) reach(size_ + 1, larger.Row(y));
      }
    });
    pass.workers.ForRows(pass.height, [&](int first, int last) {
      std::vector<int32_t> greatest(width);
      const auto reach = [&](const ClassicPlane<int32_t>& plane, int size, int y, int32_t* out) {
        std::copy_n(plane.Row(y), width, out);
        for (int by = -size * up_; by <= size * down_; ++by)
          TakeGreater(plane.Row(y + by), width, out);
      };
      for (int y = first; y < last; ++y) {
        reach(window, size_, y, shrunk.Row(y));
        if (part_ == 0) continue;
        reach(larger, size_ + 1, y, greatest.data());
        Lead(greatest.data(), part_, width, shrunk.Row(y));
      }
    });
  }

 private:
  static void TakeGreater(const int32_t* from, int width, int32_t* __restrict out) {
    for (int x = 0; x < width; ++x) out[x] = Max(out[x], from[x]);
  }
  // Moves numbers toward others, by `part` of the distance.
  static void Lead(const int32_t* to, double part, int width, int32_t* __restrict out) {
    for (int x = 0; x < width; ++x) out[x] = int32_t(out[x] * (1 - part) + to[x] * part + kHair);
  }

  static constexpr int kBorder = 5;

  int size_;
  double part_;
  bool left_, right_, up_, down_, isOn_;
};

// The means of a square around each place of a row. Fast for rows that are asked for from top to
// bottom.
template <typename Number>
class ClassicBlur {
 public:
  ClassicBlur(int width, int size)
      : size_(size), columns_(width + 2 * size), sums_(width), row_(width + 2 * size) {}

  void Run(const ClassicPlane<Number>& plane, int y, Number* __restrict out) {
    if (y == next_) {
      Add(plane, y + size_, 1);
      Add(plane, y - size_ - 1, -1);
    } else {
      std::ranges::fill(columns_, 0);
      for (int by = -size_; by <= size_; ++by) Add(plane, y + by, 1);
    }
    next_ = y + 1;

    const int side = 2 * size_ + 1, width = plane.width;
    uint32_t* const sums = sums_.data();
    std::copy_n(columns_.begin(), width, sums);
    for (int by = 1; by < side; ++by) {
      const uint32_t* const columns = columns_.data() + by;
      for (int x = 0; x < width; ++x) sums[x] += columns[x];
    }
    // Adding one half keeps rounding errors from crossing a whole number.
    const double part = 1.0 / (side * side);
    for (int x = 0; x < width; ++x)
      out[x] = static_cast<Number>(int32_t((int32_t(sums[x]) + 0.5) * part));
  }

 private:
  void Add(const ClassicPlane<Number>& plane, int y, int sign) {
    plane.CopyRow(y, size_, row_.data());
    const Number* const row = row_.data();
    uint32_t* const columns = columns_.data();
    const int length = static_cast<int>(row_.size());
    for (int x = 0; x < length; ++x) columns[x] += uint32_t(sign) * uint32_t(row[x]);
  }

  const int size_;
  int next_ = -1;
  std::vector<uint32_t> columns_;  // sums of as many rows as the square is high; they may wrap
  std::vector<uint32_t> sums_;
  std::vector<Number> row_;
};

}  // namespace kvx
