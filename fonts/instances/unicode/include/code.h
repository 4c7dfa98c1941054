// Character codes of one or two bytes, and the byte strings that they are cut from.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace kerjet {

using CodeBytes = std::span<const uint8_t>;

// A code as a value. The empty code (length 0) stands for "no code".
class Code {
 public:
  constexpr Code() = default;

  static constexpr Code OneByte(unsigned value) { return Code(value, 0, 1); }
  static constexpr Code TwoBytes(unsigned value) { return Code(value >> 8, value, 2); }
  static constexpr Code Shortest(unsigned value) {
    return value > 0xFF ? TwoBytes(value) : OneByte(value);
  }
  // The first two bytes of `text`, or as many as it has.
  static constexpr Code Head(CodeBytes text) {
    return text.size() > 1 ? Code(text[0], text[1], 2) : text.empty() ? Code() : OneByte(text[0]);
  }

  constexpr explicit operator bool() const { return length_ != 0; }
  constexpr size_t Length() const { return length_; }
  constexpr bool IsTwoBytes() const { return length_ == 2; }
  constexpr uint8_t First() const { return bytes_[0]; }
  constexpr uint8_t Last() const { return IsTwoBytes() ? bytes_[1] : bytes_[0]; }
  constexpr uint16_t Value() const { return IsTwoBytes() ? bytes_[0] << 8 | bytes_[1] : bytes_[0]; }
  // Points into this object.
  constexpr CodeBytes Bytes() const { return {bytes_, length_}; }
  // A two-byte code in the other byte order; any other code as it is.
  constexpr Code Swapped() const { return IsTwoBytes() ? Code(bytes_[1], bytes_[0], 2) : *this; }

  constexpr bool operator==(const Code&) const = default;

 private:
  constexpr Code(unsigned first, unsigned second, uint8_t length)
      : bytes_{static_cast<uint8_t>(first), static_cast<uint8_t>(second)}, length_(length) {}

  uint8_t bytes_[2] = {};
  uint16_t length_ = 0;  // 16 bits, so that a Code has four bytes and fits a register
};

enum class ByteOrder : uint8_t { HighFirst, LowFirst };

// The UTF-16 unit at a byte offset, which must leave two bytes.
constexpr char16_t UnitAt(CodeBytes text, size_t offset, ByteOrder order) {
  return order == ByteOrder::HighFirst ? text[offset] << 8 | text[offset + 1]
                                       : text[offset + 1] << 8 | text[offset];
}

// A row of a fixed table that turns one 16-bit code into another.
struct CodePair {
  uint16_t from;
  uint16_t to;
};

// The replacement of `from`; 0 when the table doesn't have it.
constexpr uint16_t Replacement(std::span<const CodePair> table, unsigned from) {
  for (const CodePair& pair : table) {
    if (pair.from == from) return pair.to;
  }
  return 0;
}

// The other member of the first pair that holds `code` on either side; 0 when there is none.
constexpr uint16_t Partner(std::span<const CodePair> table, unsigned code) {
  for (const CodePair& pair : table) {
    if (pair.from == code) return pair.to;
    if (pair.to == code) return pair.from;
  }
  return 0;
}

}  // namespace kerjet
