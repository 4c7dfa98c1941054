// A carry-less range coder: it narrows a range to each symbol's interval, and outputs the top byte
// as soon as that can't change any more.
//
// A range that straddles a change of its top byte could delay output for ever. It is then cut
// short, at some cost in size, so that no carry has to be handled.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace krv {

class RangeCoder {
 protected:
  void Cut(uint32_t start, uint32_t size) {
    low_ += start * range_;
    range_ *= size;
  }

  // Calls `move` for each byte that leaves at the top.
  template <class Move>
  void Normalize(Move move) {
    constexpr uint32_t kTop = 1 << 24, kBottom = 1 << 15;
    for (;;) {
      if ((low_ ^ (low_ + range_)) >= kTop) {
        if (range_ >= kBottom) return;
        range_ = -low_ & (kBottom - 1);
      }
      move();
      low_ <<= 8;
      range_ <<= 8;
    }
  }

  uint32_t low_ = 0, range_ = 0xFFFFFFFF;
};

class RangeEncoder : public RangeCoder {
 public:
  explicit RangeEncoder(std::vector<std::byte>& output) : output_(output) {}

  void SetSymbol(int symbol) { symbol_ = symbol; }

  void Aim(uint32_t total) { range_ /= total; }
  bool Hits(int symbol, uint32_t) const { return symbol == symbol_; }
  void Take(uint32_t start, uint32_t size) {
    Cut(start, size);
    Normalize([this] { Move(); });
  }

  void Flush() {
    for (int i = 0; i < 4; ++i, low_ <<= 8) Move();
  }

 private:
  void Move() { output_.push_back(static_cast<std::byte>(low_ >> 24)); }

  std::vector<std::byte>& output_;
  int symbol_ = 0;
};

class RangeDecoder : public RangeCoder {
 public:
  explicit RangeDecoder(std::span<const std::byte> input) : input_(input) {
    for (int i = 0; i < 4; ++i) Move();
  }

  void Aim(uint32_t total) {
    range_ /= total;
    aim_ = (code_ - low_) / range_;
  }
  bool Hits(int, uint32_t end) const { return aim_ < end; }
  void Take(uint32_t start, uint32_t size) {
    Cut(start, size);
    Normalize([this] { Move(); });
  }

  // The input ended before the data did.
  bool IsTruncated() const { return truncated_; }

 private:
  void Move() {
    truncated_ |= input_.empty();
    code_ = code_ << 8 | (input_.empty() ? 0 : static_cast<uint32_t>(input_[0]));
    input_ = input_.subspan(input_.empty() ? 0 : 1);
  }

  std::span<const std::byte> input_;
  uint32_t code_ = 0, aim_ = 0;
  bool truncated_ = false;
};

}  // namespace krv
