// The memory of one PPM model: a text that grows from the start, and small blocks behind it. All of
// it is taken at once and given back at once; when it is full, the model begins again.
//
// Blocks are addressed by 32-bit offsets. They come in units of 12 bytes and 38 sizes:
//
//   | text ...       | reserve | arrays ->      untouched      <- contexts |
//                    textEnd   reserveEnd
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>

namespace krv {

class PpmMemory {
 public:
  using Ref = uint32_t;  // 0 is none
  static constexpr size_t kUnit = 12;

  explicit PpmMemory(size_t bytes);

  void Reset();

  // Offset of the byte behind the new one; 0 when the text is full.
  Ref AppendText(uint8_t byte);
  void DropText() { --text_; }
  bool IsText(Ref ref) const { return ref < textEnd_; }

  // These return 0 when no block is left. Callers name a block by its offset and the units that
  // they asked for.
  Ref AllocateContext();
  Ref Allocate(size_t units);
  Ref Grow(Ref block, size_t units);  // by one unit
  Ref Shrink(Ref block, size_t units, size_t newUnits);
  void Free(Ref block, size_t units);

  template <class T>
  T* At(Ref ref) {
    return reinterpret_cast<T*>(memory_.get() + ref);
  }

 private:
  static constexpr size_t kClasses = 38;

  Ref Take(size_t sizeClass);
  Ref TakeFromLarger(size_t sizeClass);
  void Put(Ref block, size_t sizeClass);
  void PutRest(Ref block, size_t units);

  size_t size_;
  std::unique_ptr<std::byte[]> memory_;
  Ref text_, textEnd_, reserveEnd_;
  Ref untouched_, contexts_;  // the untouched area lies between them
  bool reserveUsed_;
  std::array<Ref, kClasses> free_;  // each free block begins with the offset of the next
};

}  // namespace krv
