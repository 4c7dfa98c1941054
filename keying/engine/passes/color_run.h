// Pixels of a row taken a run at a time, their components apart, so that the arithmetic of a pass
// runs on vectors:
//
//   ForRuns(width, [&](int x, int count) {
//     colors.Load(input, x, y, count);
//     for (int i = 0; i < kRun; ++i) ... colors[at.r][i] ...
//     result.Store(output, x, y, count);
//   });
//
// Loops go over the whole run: their fixed length is worth more than the few pixels that the last
// run of a row computes for nothing.
#pragma once

#include <algorithm>
#include <cstdint>
#include <new>
#include <type_traits>

#include "host_memory.h"
#include "kel_image.h"
#include "worker_pool.h"

namespace kvx {

constexpr int kRun = 64;

template <typename Body>
void ForRuns(int width, Body&& body) {
  for (int x = 0; x < width; x += kRun) body(x, std::min(kRun, width - x));
}

// Room for the product of two components.
template <typename T>
using Product = std::conditional_t<sizeof(T) == 1, uint16_t, uint32_t>;

// a * b / full scale, cut.
template <typename T>
constexpr T Scale(T a, T b) {
  // (2^n - 1) goes into a product as often as 2^n goes into the product and what is left over.
  constexpr int kBits = 8 * sizeof(T);
  const Product<T> product = static_cast<Product<T>>(Product<T>{a} * Product<T>{b});
  const Product<T> raised = static_cast<Product<T>>(product + 1 + (product >> kBits));
  return static_cast<T>(raised >> kBits);
}

// A table of a function of two 8-bit components, filled once a frame. For deeper pixels the same
// function is called one by one.
template <typename Answer>
class PairTable {
 public:
  // The memory outlasts the frame, as that of the images does: on small frames, fresh memory for the
  // tables would cost more than all passes.
  PairTable() : memory_(AllocateHostMemory(256 * 256 * sizeof(Answer))) {
    if (!memory_) throw std::bad_alloc();
  }

  // Fills a table with answer(a, b) for all components a and b, and another one with its own.
  template <typename Function, typename OtherFunction>
  static void FillTwo(WorkerPool& workers, PairTable& table, Function answer, PairTable& other,
                      OtherFunction otherAnswer) {
    workers.ForRowsAside(256, [&](int first, int last) {
      for (int b = first; b < last; ++b) {
        table.FillRow(b, answer);
        other.FillRow(b, otherAnswer);
      }
    });
  }

  // The answers for a run of pixels.
  void Look(const uint8_t* a, const uint8_t* b, Answer* __restrict answers) const {
    uint16_t places[kRun];
    for (int i = 0; i < kRun; ++i) places[i] = static_cast<uint16_t>(b[i] << 8 | a[i]);
    const Answer* const all = Answers();
#pragma GCC unroll 16
    for (int i = 0; i < kRun; ++i) answers[i] = all[places[i]];
  }

 private:
  template <typename Function>
  void FillRow(int b, const Function& answer) {
    // Filled here first: the table might alias what `answer` reads, and then the loop couldn't be
    // vectorised.
    Answer row[256];
    for (int a = 0; a < 256; ++a) row[a] = answer(a, b);
    std::copy_n(row, 256, Answers() + (b << 8));
  }

  Answer* Answers() const { return static_cast<Answer*>(memory_.get()); }

  HostMemory memory_;
};

template <typename T>
class ColorRun {
 public:
  T* operator[](int component) { return parts_[component]; }
  const T* operator[](int component) const { return parts_[component]; }

  // Fills a component that no loop writes, such as the alpha of an output.
  void Fill(int component, int value) {
    std::fill_n(parts_[component], kRun, static_cast<T>(value));
  }

  void Load(const Pixels<const T>& image, int x, int y, int count) {
    const T* pixel = image.Row(y) + x * image.step;
    if (count == kRun && image.step == 1) {
      std::copy_n(pixel, kRun, parts_[0]);
    } else if (count == kRun && image.step == 3) {
      for (int i = 0; i < kRun; ++i) {
        parts_[0][i] = pixel[3 * i];
        parts_[1][i] = pixel[3 * i + 1];
        parts_[2][i] = pixel[3 * i + 2];
      }
    } else if (count == kRun && image.step == 4 && image.channels == 4) {
      for (int i = 0; i < kRun; ++i) {
        parts_[0][i] = pixel[4 * i];
        parts_[1][i] = pixel[4 * i + 1];
        parts_[2][i] = pixel[4 * i + 2];
        parts_[3][i] = pixel[4 * i + 3];
      }
    } else {
      for (int i = 0; i < count; ++i, pixel += image.step)
        for (int c = 0; c < image.channels; ++c) parts_[c][i] = pixel[c];
    }
  }

  void Store(const Pixels<T>& image, int x, int y, int count) const {
    T* pixel = image.Row(y) + x * image.step;
    if (count == kRun && image.step == 1) {
      std::copy_n(parts_[0], kRun, pixel);
    } else if (count == kRun && image.step == 3) {
      for (int i = 0; i < kRun; ++i) {
        pixel[3 * i] = parts_[0][i];
        pixel[3 * i + 1] = parts_[1][i];
        pixel[3 * i + 2] = parts_[2][i];
      }
    } else if (count == kRun && image.step == 4 && image.channels == 4) {
      for (int i = 0; i < kRun; ++i) {
        pixel[4 * i] = parts_[0][i];
        pixel[4 * i + 1] = parts_[1][i];
        pixel[4 * i + 2] = parts_[2][i];
        pixel[4 * i + 3] = parts_[3][i];
      }
    } else {
      for (int i = 0; i < count; ++i, pixel += image.step)
        for (int c = 0; c < image.channels; ++c) pixel[c] = parts_[c][i];
    }
  }

 private:
  alignas(64) T parts_[4][kRun] = {};
};

}  // namespace kvx
