// The images of a renderer: their kinds, their names and their state.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <string>

#include "buffers.h"

namespace kvx {

enum class BufferShape : uint8_t {
  None,       // nothing is kept there
  Host,       // the host's own image
  Color,      // as the foreground
  Matte,      // one component, as deep as the foreground's
  Composite,  // as the foreground, always with an alpha
  Distance,   // one component of 16 bits
  Region,     // one bit a pixel
};

struct BufferInfo {
  const char* name;
  BufferShape shape;
  int progress = 0;  // percent
  uint8_t mask = 0;  // of a region's bit
};

// By their numbers.
inline constexpr BufferInfo kBufferList[] = {
#define BUFFER(number, key, name, shape, progress) {name, BufferShape::shape, progress},
#define REGION(number, key, name, mask) {name, BufferShape::Region, 0, mask},
#define RESERVED(number, name) {name, BufferShape::None},
#include "buffer_list.def"
};
static_assert(int{kOutput} == KEL_OUTPUT && int{kAuxiliaryDisplay} == KEL_AUXILIARY_DISPLAY);
static_assert(
    [] {
      size_t next = 0;
      bool isSorted = true;
#define BUFFER(number, ...) isSorted = isSorted && number == next++;
#define REGION(number, ...) isSorted = isSorted && number == next++;
#define RESERVED(number, ...) isSorted = isSorted && number == next++;
#include "buffer_list.def"
      return isSorted && next == kBuffers;
    }(),
    "buffer_list.def has a row for each number, in their order");

// Whether a renderer makes the buffer itself.
constexpr bool HasMemory(size_t slot) {
  const BufferShape shape = kBufferList[slot].shape;
  return shape != BufferShape::None && shape != BufferShape::Host;
}

class BufferNameTable {
 public:
  // Present: there is an image. Valid: it holds what the controls ask for. Full resolution: it was
  // computed for every pixel. Clean: marked as ready for display, which no pass does.
  bool IsPresent(size_t slot) const { return Test(slot, kPresent); }
  bool IsClean(size_t slot) const { return Test(slot, kClean); }
  bool IsValid(size_t slot) const { return Test(slot, kValid); }
  bool IsFullResolution(size_t slot) const { return Test(slot, kFullResolution); }

  void SetPresent(size_t slot) { flags_[slot] |= kPresent; }
  void SetClean(size_t slot) { flags_[slot] |= kClean | kPresent; }
  void SetValid(size_t slot) { flags_[slot] |= kValid | kPresent; }
  void SetFullResolution(size_t slot) { flags_[slot] |= kFullResolution; }
  void ClearFlags(size_t slot) { flags_[slot] = 0; }

  void Invalidate(size_t slot) {
    if (slot < kBuffers) flags_[slot] &= ~(kValid | kFullResolution);
  }

  // "Index_Out_of_Range" for a slot there is not.
  const char* GetName(size_t slot) const;
  void SetName(size_t slot, std::string name) { names_[slot] = std::move(name); }
  // The part of the name after the last slash.
  const char* GetShortName(size_t slot) const;

 private:
  enum Flag { kPresent = 0x01, kClean = 0x02, kValid = 0x04, kFullResolution = 0x10 };

  bool Test(size_t slot, uint8_t flag) const { return flags_[slot] & flag; }

  std::array<uint8_t, kBuffers> flags_{};
  std::array<std::string, kBuffers> names_ = [] {
    std::array<std::string, kBuffers> names;
    std::ranges::transform(kBufferList, names.begin(), &BufferInfo::name);
    return names;
  }();
};

}  // namespace kvx
