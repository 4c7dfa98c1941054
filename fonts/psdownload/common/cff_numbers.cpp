/*
 * Rounds fixed-point products and quotients, and writes real numbers and INDEXes in the byte forms
 * of CFF. Both fixed-point operations go through one 64-bit division that rounds and saturates.
 * The INDEX builder keeps its elements in one block with a list of their ends, from which it
 * derives lookups, the size and the written offsets, so the size can be asked for before anything
 * is written.
 */
#include "cff_numbers.h"

#include <cmath>
#include <cstdlib>

#include "postscript_text.h"

namespace kerjet {
namespace {

constexpr uint8_t kRealNumberByte = 30;
enum Nibble : uint8_t { kPoint = 10, kExponent, kNegativeExponent, kMinus = 14, kEnd };

// Works on magnitudes and restores the sign last, so that halves round away from zero: -3 / 2
// becomes (3 + 1) / 2 = 2, then -2. The divisor must not be 0.
Fixed RoundedQuotient(int64_t dividend, int64_t divisor) {
  const int64_t magnitude = (std::abs(dividend) + std::abs(divisor) / 2) / std::abs(divisor);
  return SaturateFixed((dividend < 0) != (divisor < 0) ? -magnitude : magnitude);
}

}  // namespace

Fixed FixedMulRound(Fixed a, Fixed b) { return RoundedQuotient(int64_t{a} * b, kFixedOne); }

Fixed FixedDiv(Fixed a, Fixed b) {
  // The quotient saturates by the sign of the dividend; 0 / 0 gives the maximum.
  if (b == 0) return a < 0 ? kFixedMin : kFixedMax;
  return RoundedQuotient(int64_t{a} * kFixedOne, b);
}

int32_t FloatToFixed230(double value) { return FloatToFixed(std::ldexp(value, 14)); }

void DictPutReal(Bytes& dict, double value, int digits) {
  if (value == std::trunc(value) && std::abs(value) <= INT32_MAX) {
    return CffEncodeInt(dict, static_cast<int32_t>(value));
  }
  const String text = FormatReal(value, digits);
  Bytes nibbles;
  // Drops the zero before the point of a positive fraction, which the nibble form doesn't need.
  for (size_t i = text.starts_with("0.") ? 1 : 0; i < text.size(); ++i) {
    if (text[i] == 'e') {
      nibbles.push_back(text[++i] == '-' ? kNegativeExponent : kExponent);  // a sign always follows
    } else {
      nibbles.push_back(text[i] == '.' ? kPoint : text[i] == '-' ? kMinus : Nibble(text[i] - '0'));
    }
  }
  // Adds one end nibble after an odd count and two after an even one, so that the nibbles fill
  // whole bytes. The text 0.25 becomes the nibbles 10, 2, 5, 15 and the bytes A2 5F.
  nibbles.resize(nibbles.size() / 2 * 2 + 2, kEnd);
  dict.push_back(kRealNumberByte);
  for (size_t i = 0; i < nibbles.size(); i += 2)
    dict.push_back(static_cast<uint8_t>(nibbles[i] << 4 | nibbles[i + 1]));
}

int OffsetSizeFor(size_t largest) {
  return largest <= 0xFF ? 1 : largest <= 0xFFFF ? 2 : largest <= 0xFFFFFF ? 3 : 4;
}

platform::ByteView IndexBuilder::operator[](size_t index) const {
  const size_t start = index == 0 ? 0 : ends_[index - 1];
  return platform::ByteView(data_).Slice(start, ends_[index] - start);
}

void IndexBuilder::Add(std::span<const uint8_t> element) {
  PutBytes(data_, element);
  ends_.push_back(data_.size());
}

void IndexBuilder::Clear() {
  data_.clear();
  ends_.clear();
}

size_t IndexBuilder::IndexSize() const {
  // An empty INDEX is only its two-byte count. Otherwise the 3 stands for the count and the offset
  // size: elements of 3 and 4 bytes take 3 + 1 * 3 + 7 = 13 bytes.
  return ends_.empty() ? 2 : 3 + OffsetSizeFor(data_.size() + 1) * (Count() + 1) + data_.size();
}

void IndexBuilder::WriteIndex(Bytes& out) const {
  PutCard16(out, Count());
  if (ends_.empty()) return;
  // Offsets count from 1, so the largest is one more than the data size, and 255 bytes of data
  // already need two-byte offsets.
  const int offsetSize = OffsetSizeFor(data_.size() + 1);
  PutOffset(out, offsetSize, 1);
  PutOffset(out, 1, offsetSize);
  for (size_t end : ends_) PutOffset(out, end + 1, offsetSize);
  PutBytes(out, data_);
}

}  // namespace kerjet
