// A DICT is a row of entries, each some operands and then an operator. By its first byte:
//
//   0-27, 31   an operator; 12 takes a second byte
//   28, 29     an integer of 2, of 4 bytes
//   30         a real number: nibbles up to the nibble 15
//   32-246     the integer byte - 139
//   247-254    an integer of 108 to 1131, or its negative, with one more byte
//   255        a 16.16 number of 4 bytes (multiple-master fonts only)

#include "cff_dict.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <string_view>

namespace kerjet {
namespace {

using platform::ByteView;
using platform::DamagedData;

constexpr size_t kMaxOperands = 513;
constexpr int kEndNibble = 15;

bool IsOperator(uint8_t byte) { return byte < 28 || byte == kDictBeginBlends; }

}  // namespace

int32_t CffOperand::Integer() const {
  return static_cast<int32_t>(std::clamp<double>(std::round(value), INT32_MIN, INT32_MAX));
}

uint32_t CffOperand::Unsigned() const {
  if (value < 0) throw DamagedData();
  return static_cast<uint32_t>(Integer());
}

String CffRealToText(ByteView nibbles) {
  static constexpr std::string_view kTexts[] = {"0", "1", "2", "3", "4",  "5", "6", "7",
                                                "8", "9", ".", "E", "E-", "",  "-"};
  String text;
  for (size_t i = 0;; ++i) {
    const int nibble = nibbles.U8(i / 2) >> (i % 2 ? 0 : 4) & 15;
    if (nibble == kEndNibble) return text;
    if (kTexts[nibble].empty()) throw DamagedData();
    text += kTexts[nibble];
  }
}

bool CffDictReader::Next() {
  start_ = position_;
  operands_.clear();
  masters_ = 0;
  bool inBlends = false;
  size_t resolved = 0;
  while (position_ < dict_.Size()) {
    const uint8_t byte = dict_.U8(position_++);
    if (!IsOperator(byte)) {
      ReadOperand(byte);
    } else if (byte == kDictBeginBlends) {
      inBlends = true;
      resolved = operands_.size();
    } else if (inBlends && byte == kDictBlend) {
      ResolveBlend(resolved);
      resolved = operands_.size();
    } else if (inBlends && byte == kDictEndBlends) {
      inBlends = false;
    } else {
      key_ = static_cast<CffKey>(byte == kEscapeByte ? kEscaped + dict_.U8(position_++) : byte);
      return true;
    }
  }
  return false;
}

const CffOperand& CffDictReader::Operand(size_t index) const {
  if (index >= operands_.size()) throw DamagedData();
  return operands_[index];
}

void CffDictReader::ReadOperand(uint8_t first) {
  if (operands_.size() == kMaxOperands) throw DamagedData();
  CffOperand& operand = operands_.emplace_back();
  if (first == 28) {
    operand.value = static_cast<int16_t>(dict_.U16(position_));
    position_ += 2;
  } else if (first == 29 || first == 255) {
    operand.value = static_cast<int32_t>(dict_.U32(position_)) / (first == 255 ? 65536.0 : 1.0);
    position_ += 4;
  } else if (first == 30) {
    const size_t start = position_;
    for (uint8_t byte = 0; byte >> 4 != kEndNibble && (byte & 15) != kEndNibble;) {
      byte = dict_.U8(position_++);
    }
    operand.real = dict_.Slice(start, position_ - start);
    const String text = CffRealToText(operand.real);
    std::from_chars(text.data(), text.data() + text.size(), operand.value);  // else it stays 0
  } else if (first <= 246) {
    operand.value = first - 139;
  } else if (first <= 250) {
    operand.value = (first - 247) * 256 + dict_.U8(position_++) + 108;
  } else {
    operand.value = -((first - 251) * 256 + dict_.U8(position_++) + 108);
  }
}

// The operands from `from` on are n values of the first master, then for each of them the other
// masters' differences, then n.
void CffDictReader::ResolveBlend(size_t from) {
  if (operands_.size() <= from) throw DamagedData();
  const size_t values = operands_.back().Unsigned();
  operands_.pop_back();
  const Vector<CffOperand> given(operands_.begin() + from, operands_.end());
  if (values == 0 || given.empty() || given.size() % values != 0) throw DamagedData();
  masters_ = given.size() / values;
  operands_.resize(from);
  const CffOperand* difference = given.data() + values;
  for (size_t i = 0; i < values; ++i) {
    operands_.push_back(given[i]);
    for (size_t master = 1; master < masters_; ++master) {
      operands_.push_back({given[i].value + difference++->value, {}});
    }
  }
}

}  // namespace kerjet
