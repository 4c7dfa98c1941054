// Rounded fixed-point arithmetic, and the writing of real numbers and INDEXes into CFF data.
// charstring_code.h has the other number forms.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "byte_view.h"
#include "charstring_code.h"
#include "fixed_point.h"

namespace kerjet {

// These three functions round halves away from zero, and saturate.
Fixed FixedMulRound(Fixed a, Fixed b);
Fixed FixedDiv(Fixed a, Fixed b);
int32_t FloatToFixed230(double value);

// Writes the value as an integer if it is one, else as nibbles with `digits` significant digits.
void DictPutReal(Bytes& dict, double value, int digits = 6);

// The fewest bytes that hold an offset.
int OffsetSizeFor(size_t largest);

// Byte strings in one block: an INDEX while it is made, or a font's converted subroutines.
class IndexBuilder {
 public:
  size_t Count() const { return ends_.size(); }
  platform::ByteView operator[](size_t index) const;
  void Add(std::span<const uint8_t> element);
  void Clear();

  size_t IndexSize() const;
  void WriteIndex(Bytes& out) const;  // at most 65,535 elements

 private:
  Bytes data_;
  Vector<size_t> ends_;
};

}  // namespace kerjet
