// MD4 and its descendants. They differ in their initial state and in the compression function for a
// block of 64 bytes; counting, buffering and padding are shared.

#include "hashes.h"

#include <string.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <utility>

#include "coding_seed.h"

namespace krv {
namespace {

using Words = std::array<uint32_t, 16>;  // a block as little-endian numbers
using Line = std::array<uint32_t, 4>;

constexpr uint32_t Parity(uint32_t x, uint32_t y, uint32_t z) { return x ^ y ^ z; }
// Takes each bit from y where x has a 1 and from z where x has a 0: x = 1100, y = 1010 and z =
// 0110 give 1010 in the low four bits.
constexpr uint32_t Choose(uint32_t x, uint32_t y, uint32_t z) { return (x & y) | (~x & z); }
constexpr uint32_t ChooseLast(uint32_t x, uint32_t y, uint32_t z) { return Choose(z, x, y); }
constexpr uint32_t Majority(uint32_t x, uint32_t y, uint32_t z) {
  return (x & y) | (x & z) | (y & z);
}
constexpr uint32_t OrNot(uint32_t x, uint32_t y, uint32_t z) { return (x | ~y) ^ z; }

// One step changes the first word of a line; the words then move on by one place.
template <typename Function>
void Step(Line& line, Function function, uint32_t addend, int rotation) {
  auto& [a, b, c, d] = line;
  const uint32_t next = std::rotl(a + function(b, c, d) + addend, rotation);
  // The new line is built in full before it is assigned, so d, b and c are still the old words
  // although they refer into `line`. Four steps bring the words back to their places; a round of
  // 16 therefore ends with word 0 at index 0, which the sums and swaps after the rounds rely on.
  line = {d, next, b, c};
}

struct Md4 {
  static constexpr std::array<uint32_t, 4> kStart = {0x67452301, 0xEFCDAB89, 0x98BADCFE,
                                                     0x10325476};

  static void Compress(Line& state, const Words& block) {
    Line line = state;
    const auto round = [&](auto function, uint32_t constant, const std::array<uint8_t, 16>& order,
                           const std::array<uint8_t, 4>& rotations) {
      for (size_t i = 0; i < 16; ++i) {
        Step(line, function, block[order[i]] + constant, rotations[i % 4]);
      }
    };
    round(Choose, 0, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}, {3, 7, 11, 19});
    round(Majority, 0x5A827999, {0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15},
          {3, 5, 9, 13});
    round(Parity, 0x6ED9EBA1, {0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5, 13, 3, 11, 7, 15},
          {3, 9, 11, 15});
    // The steps alone could be run backwards; adding the state from before the block prevents
    // that.
    for (size_t i = 0; i < 4; ++i) state[i] += line[i];
  }
};

// Two lines go over the block in different orders, four rounds each.
struct RipeMd {
  // Row 0 belongs to the left line, row 1 to the right. Step i takes the block word order[side][i]
  // and rotates by rotations[side][i]; each order names all 16 words once.
  struct Round {
    uint8_t order[2][16];
    uint8_t rotations[2][16];
  };
  static constexpr Round kRounds[4] = {
      {{{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15},
        {5, 14, 7, 0, 9, 2, 11, 4, 13, 6, 15, 8, 1, 10, 3, 12}},
       {{11, 14, 15, 12, 5, 8, 7, 9, 11, 13, 14, 15, 6, 7, 9, 8},
        {8, 9, 9, 11, 13, 15, 15, 5, 7, 7, 8, 11, 14, 14, 12, 6}}},
      {{{7, 4, 13, 1, 10, 6, 15, 3, 12, 0, 9, 5, 2, 14, 11, 8},
        {6, 11, 3, 7, 0, 13, 5, 10, 14, 15, 8, 12, 4, 9, 1, 2}},
       {{7, 6, 8, 13, 11, 9, 7, 15, 7, 12, 15, 9, 11, 7, 13, 12},
        {9, 13, 15, 7, 12, 8, 9, 11, 7, 7, 12, 7, 6, 15, 13, 11}}},
      {{{3, 10, 14, 4, 9, 15, 8, 1, 2, 7, 0, 6, 13, 11, 5, 12},
        {15, 5, 1, 3, 7, 14, 6, 9, 11, 8, 12, 2, 10, 0, 4, 13}},
       {{11, 13, 6, 7, 14, 9, 13, 15, 14, 8, 13, 6, 5, 12, 7, 5},
        {9, 7, 15, 11, 8, 6, 6, 14, 12, 13, 5, 14, 13, 13, 7, 5}}},
      {{{1, 9, 11, 10, 0, 8, 12, 4, 13, 3, 7, 15, 14, 5, 6, 2},
        {8, 6, 4, 1, 3, 11, 15, 0, 5, 12, 2, 13, 9, 7, 10, 14}},
       {{11, 12, 14, 15, 14, 15, 9, 8, 9, 14, 5, 6, 8, 6, 5, 12},
        {15, 5, 8, 11, 14, 14, 6, 14, 6, 9, 12, 9, 12, 5, 15, 8}}},
  };

  template <int Side, typename Function>
  static void RunRound(Line& line, const Words& block, const Round& round, Function function,
                       uint32_t constant) {
    for (size_t i = 0; i < 16; ++i) {
      Step(line, function, block[round.order[Side][i]] + constant, round.rotations[Side][i]);
    }
  }

  // `between` is called with the number of each round that has ended.
  template <typename Between>
  static void Run(Line& left, Line& right, const Words& block, Between between) {
    // The right line uses the four functions in the reverse order of the left one. Within a round
    // the lines share only the block; `between` is where they can meet, so it must come after
    // both.
    RunRound<0>(left, block, kRounds[0], Parity, 0);
    RunRound<1>(right, block, kRounds[0], ChooseLast, 0x50A28BE6);
    between(0);
    RunRound<0>(left, block, kRounds[1], Choose, 0x5A827999);
    RunRound<1>(right, block, kRounds[1], OrNot, 0x5C4DD124);
    between(1);
    RunRound<0>(left, block, kRounds[2], OrNot, 0x6ED9EBA1);
    RunRound<1>(right, block, kRounds[2], Choose, 0x6D703EF3);
    between(2);
    RunRound<0>(left, block, kRounds[3], ChooseLast, 0x8F1BBCDC);
    RunRound<1>(right, block, kRounds[3], Parity, 0);
    between(3);
  }
};

struct RipeMd128 {
  static constexpr std::array<uint32_t, 4> kStart = Md4::kStart;

  static void Compress(Line& state, const Words& block) {
    Line left = state, right = state;
    RipeMd::Run(left, right, block, [](int) {});
    // The sums cross over: new word 0 is old word 1 plus left word 2 plus right word 3. All four
    // are computed before the assignment, so the last one still reads the old state[0].
    state = {state[1] + left[2] + right[3], state[2] + left[3] + right[0],
             state[3] + left[0] + right[1], state[0] + left[1] + right[2]};
  }
};

struct RipeMd256 {
  static constexpr std::array<uint32_t, 8> kStart = {0x67452301, 0xEFCDAB89, 0x98BADCFE,
                                                     0x10325476, 0x76543210, 0xFEDCBA98,
                                                     0x89ABCDEF, 0x01234567};

  // The lines stay apart but exchange a word after every round.
  static void Compress(std::array<uint32_t, 8>& state, const Words& block) {
    Line left, right;
    std::copy_n(state.begin(), 4, left.begin());
    std::copy_n(state.begin() + 4, 4, right.begin());
    // The index of the exchanged word is the number of the round, 0 to 3. Without the exchange,
    // the halves of the state would be two separate hashes of 128 bits.
    RipeMd::Run(left, right, block, [&](int round) { std::swap(left[round], right[round]); });
    for (size_t i = 0; i < 4; ++i) {
      state[i] += left[i];
      state[i + 4] += right[i];
    }
  }
};

template <class Algorithm>
class HashOf final : public THash {
 public:
  // A plain memset just before the object's end could be optimised away; explicit_bzero is not.
  ~HashOf() override { explicit_bzero(&state_, sizeof state_); }

  void Reset() override {
    state_ = Algorithm::kStart;
    count_ = 0;
    buffer_ = {};
  }

  void Update(std::span<const std::byte> data) override {
    while (!data.empty()) {
      const size_t used = count_ % buffer_.size();
      // A piece ends at the latest where the block does. With 60 bytes counted and 10 given, 4
      // fill the block, which is compressed at once, and the other 6 start the next one.
      const auto piece = data.first(std::min(data.size(), buffer_.size() - used));
      std::ranges::copy(piece, buffer_.begin() + used);
      count_ += static_cast<uint32_t>(piece.size());
      data = data.subspan(piece.size());
      if (count_ % buffer_.size() == 0) Compress();
    }
  }

  // A bit, zeros, and the length in bits up to a full block. Lengths are counted in 32 bits.
  void Final() override {
    size_t used = count_ % buffer_.size();
    // There is room for this byte: Update compresses a block as soon as it is full, so `used` is
    // at most 63 before it.
    buffer_[used++] = std::byte{0x80};
    std::fill(buffer_.begin() + used, buffer_.end(), std::byte{0});
    // The length needs the last 8 bytes. With 55 bytes pending, the mark makes 56 and all fits;
    // with 56 it makes 57, so this block is compressed without a length, which follows in a block
    // of its own.
    if (used > buffer_.size() - sizeof(uint64_t)) {
      Compress();
      buffer_ = {};
    }
    const uint64_t bits = count_ * 8;
    std::memcpy(buffer_.end() - sizeof bits, &bits, sizeof bits);
    Compress();
    // count_ keeps its value, so an Update without a Reset continues at the old offset, and the
    // bytes before it count as the zeros left here. ProcessBlock chains its digests this way; old
    // bytes in the buffer would change its results.
    explicit_bzero(&buffer_, sizeof buffer_);
  }

  // A view of the state, not a copy: 16 or 32 bytes, as kStart has words. Callers who need the
  // digest after the next run must copy it.
  std::span<std::byte> Digest() override { return std::as_writable_bytes(std::span(state_)); }

 private:
  void Compress() {
    static_assert(std::endian::native == std::endian::little);
    Algorithm::Compress(state_, std::bit_cast<Words>(buffer_));
  }

  std::array<uint32_t, Algorithm::kStart.size()> state_ = Algorithm::kStart;
  uint32_t count_ = 0;
  std::array<std::byte, 64> buffer_{};
};

template <class Algorithm>
std::unique_ptr<THash> Make() {
  return std::make_unique<HashOf<Algorithm>>();
}

}  // namespace

constinit const THashClass THash_MD4{"THash_MD4", Make<Md4>};
constinit const THashClass THash_RipeMD128{"THash_RipeMD128", Make<RipeMd128>};
constinit const THashClass THash_RipeMD256{"THash_RipeMD256", Make<RipeMd256>};

void THash::BeginProcess(TCodingAction action) {
  Reset();
  // Digest() hands over the state itself, so the seed replaces the fixed start values. This has to
  // follow Reset, which would put them back.
  if (action == TCodingAction::actWipe) FillFromSeed(TimeOfDaySeed(), Digest());
  if (Chain()) Chain()->BeginProcess(action);
}

void THash::EndProcess(TCodingAction action) {
  if (Chain()) Chain()->EndProcess(action);
  if (action == TCodingAction::actDigest) {
    Final();
  } else {
    Reset();
  }
}

void THash::ProcessBlock(std::span<std::byte> buffer, TCodingAction action) {
  const bool decodes = action == TCodingAction::actDecode;
  if (Chain() && !decodes) Chain()->ProcessBlock(buffer, action);
  if (Performs(action) && action == TCodingAction::actDigest) {
    Update(buffer);
  } else if (Performs(action)) {
    // Encoding and decoding XOR the buffer with a chain of digests, each continuing the hash over
    // the one before, so the same pass undoes itself. The other actions hash the bytes and
    // overwrite them with the digest.
    const bool codes = decodes || action == TCodingAction::actEncode;
    const std::span digest = Digest();
    for (auto rest = buffer; !rest.empty();) {
      const auto piece = rest.first(std::min(rest.size(), digest.size()));
      rest = rest.subspan(piece.size());
      Update(codes ? digest : piece);
      Final();
      for (size_t i = 0; i < piece.size(); ++i) {
        // A short last piece uses only the front of its digest: 40 bytes under RIPEMD-256 are
        // coded as 32 and 8.
        piece[i] = codes ? piece[i] ^ digest[i] : digest[i];
      }
    }
  }
  if (Chain() && decodes) Chain()->ProcessBlock(buffer, action);
}

}  // namespace krv
