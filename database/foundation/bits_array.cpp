// A sparse bit set in chunks of 4096 bits; a chunk without set bits need not exist. Each chunk
// stores its population count and, computed on demand, the count of all chunks before it.

#include "bits_array.h"

#include <algorithm>
#include <bit>

#include "krv_exception.h"
#include "native_errors.h"

namespace krv {

namespace {

// Accepts a bit's number within the whole set, since a chunk is a whole number of words. It must
// not be negative.
constexpr uint64_t BitOf(int64_t n) { return uint64_t{1} << (n % 64); }

// The place of the set bit number `ordinal` of a word.
int FindInWord(uint64_t word, int64_t ordinal) {
  while (ordinal-- > 0) word &= word - 1;
  // Each pass of the loop has cleared the lowest set bit. For the word 10110 in binary and ordinal
  // 1, 10100 remains and the result is 2. The word needs more than `ordinal` set bits.
  return std::countr_zero(word);
}

}  // namespace

void TKRVBitsArray::Check(int64_t n, int64_t count, int32_t code) const {
  if (n >= 0 && n < count) return;
  throw EKRVException::CreateFmt(code, "Invalid bit no = %d, number of bits = %d", n, count);
}

// Gives the index of the first chunk whose number is not below `number`, or the chunk count if
// there is none. The chunk found may be a later one, so callers compare its number. Relies on the
// chunks being sorted by number.
size_t TKRVBitsArray::FindChunk(int64_t number) const {
  if (chunks_.empty() || chunks_.back().number < number) return chunks_.size();
  // If no chunk is missing, a chunk's index is its number. The last chunk is the one that is mostly
  // being filled.
  if (chunks_.back().number == number) return chunks_.size() - 1;
  const auto place = static_cast<size_t>(number);
  if (place < chunks_.size() && chunks_[place].number == number) return place;
  const auto found = std::ranges::lower_bound(chunks_, number, {}, &Chunk::number);
  return static_cast<size_t>(found - chunks_.begin());
}

// The first counted_ chunks have a valid `before`, and the loop extends that range up to `chunk`,
// which must exist. The method is const but writes this cache.
int64_t TKRVBitsArray::CountBefore(size_t chunk) const {
  for (; counted_ <= chunk; ++counted_) {
    chunks_[counted_].before =
        counted_ == 0 ? 0 : chunks_[counted_ - 1].before + chunks_[counted_ - 1].count;
  }
  return chunks_[chunk].before;
}

// Growing needs no chunk, as the new bits are unset. Shrinking clears the bits behind the new end,
// or they would reappear when the set grows again. At 5000 bits, chunk 1 keeps its first 904.
void TKRVBitsArray::SetSize(int64_t bitCount) {
  if (bitCount < bitCount_) {
    const size_t last = FindChunk(bitCount / kChunkBits);
    if (last < chunks_.size() && chunks_[last].number == bitCount / kChunkBits) {
      Chunk& chunk = chunks_[last];
      for (int64_t n = bitCount % kChunkBits; n < kChunkBits; ++n) {
        chunk.words[static_cast<size_t>(n / 64)] &= ~BitOf(n);
      }
      chunk.count = 0;
      for (uint64_t word : chunk.words) chunk.count += std::popcount(word);
      chunks_.resize(last + 1);
    } else {
      chunks_.resize(last);
    }
    setCount_ = 0;
    for (const Chunk& chunk : chunks_) setCount_ += chunk.count;
    // The old value could exceed the number of chunks that are left.
    counted_ = 0;
  }
  bitCount_ = bitCount;
}

bool TKRVBitsArray::GetBit(int64_t n) const {
  Check(n, bitCount_, errors::BitReadBeyondEnd);
  const int64_t number = n / kChunkBits;
  const size_t chunk = FindChunk(number);
  return chunk < chunks_.size() && chunks_[chunk].number == number &&
         (chunks_[chunk].words[static_cast<size_t>(n % kChunkBits / 64)] & BitOf(n)) != 0;
}

void TKRVBitsArray::SetBit(int64_t n, bool value) {
  Check(n, bitCount_, errors::BitWriteBeyondEnd);
  const int64_t number = n / kChunkBits;
  const size_t place = FindChunk(number);
  if (place == chunks_.size() || chunks_[place].number != number) {
    // A missing chunk already reads as unset.
    if (!value) return;
    chunks_.insert(chunks_.begin() + static_cast<ptrdiff_t>(place),
                   Chunk{.number = number, .before = 0});
    // The chunks behind the new one have moved by one place, so their counts are no longer valid
    // by index.
    counted_ = std::min(counted_, place);
  }
  Chunk& chunk = chunks_[place];
  uint64_t& word = chunk.words[static_cast<size_t>(n % kChunkBits / 64)];
  // Only a real change may go on: the XOR flips the bit and both counters move by one.
  if (((word & BitOf(n)) != 0) == value) return;
  word ^= BitOf(n);
  chunk.count += value ? 1 : -1;
  setCount_ += value ? 1 : -1;
  // The chunk's own `before` does not depend on its bits, only those of later chunks do.
  counted_ = std::min(counted_, place + 1);
}

int64_t TKRVBitsArray::GetNthSetBitNo(int64_t ordinal) const {
  Check(ordinal, setCount_, errors::SetBitBeyondEnd);
  // Filling in the last chunk fills in all of them, which the binary search needs. A chunk exists,
  // because Check has refused every ordinal of an empty set.
  CountBefore(chunks_.size() - 1);
  // With 3, 0 and 2 set bits in three chunks, `before` is 0, 3 and 3. Ordinal 3 therefore lands in
  // the third chunk, past the empty one.
  const auto after = std::ranges::upper_bound(chunks_, ordinal, {}, &Chunk::before);
  // Of chunks with equal counts before them only the last has the bit.
  const Chunk& chunk = *(after - 1);
  ordinal -= chunk.before;
  for (size_t i = 0;; ++i) {
    const int count = std::popcount(chunk.words[i]);
    if (ordinal < count) {
      return chunk.number * kChunkBits + static_cast<int64_t>(i) * 64 +
             FindInWord(chunk.words[i], ordinal);
    }
    ordinal -= count;
  }
}

// Counts the set bits up to and including n, less one. For an unset bit this is the ordinal of the
// last set bit before it, or -1 if there is none.
int64_t TKRVBitsArray::GetSetBitOrdinal(int64_t n) const {
  Check(n, bitCount_, errors::BitRankBeyondEnd);
  const int64_t number = n / kChunkBits;
  const size_t place = FindChunk(number);
  if (place == chunks_.size()) return setCount_ - 1;
  int64_t count = CountBefore(place);
  if (chunks_[place].number != number) return count - 1;
  const auto& words = chunks_[place].words;
  const auto last = static_cast<size_t>(n % kChunkBits / 64);
  for (size_t i = 0; i < last; ++i) count += std::popcount(words[i]);
  // The mask covers bit n and those below it. Putting it together from two parts avoids a shift by
  // 64 when n is the word's last bit.
  return count + std::popcount(words[last] & (BitOf(n) | (BitOf(n) - 1))) - 1;
}

std::optional<int64_t> TKRVBitsArray::FindSetBit(bool forward, std::optional<int64_t> from) const {
  if (forward) return FindSetBitFrom(from ? std::max<int64_t>(*from + 1, 0) : 0);
  if (from && *from < 0) return {};
  const bool isInside = from && *from < bitCount_;
  // A set bit at `from` is not a result itself, so its own ordinal is reduced by one. With bits 3
  // and 7 set, both 7 and 5 lead to ordinal 0, which is bit 3. A start behind the end gives the
  // last set bit.
  const int64_t ordinal = isInside ? GetSetBitOrdinal(*from) - GetBit(*from) : setCount_ - 1;
  if (ordinal < 0) return {};
  return GetNthSetBitNo(ordinal);
}

std::optional<int64_t> TKRVBitsArray::FindSetBitFrom(int64_t first) const {
  for (size_t place = FindChunk(first / kChunkBits); place < chunks_.size(); ++place) {
    const Chunk& chunk = chunks_[place];
    const int64_t start = chunk.number * kChunkBits;
    // Zero for chunks that begin behind `first`.
    const int64_t skipped = std::max<int64_t>(first - start, 0);
    // Hides the bits before the start in the first word only. From 70, the search begins in word 1
    // with its lowest six bits masked out.
    uint64_t wanted = ~(BitOf(skipped) - 1);
    for (int64_t i = skipped / 64; i < kChunkBits / 64; ++i, wanted = ~uint64_t{0}) {
      const uint64_t word = chunk.words[static_cast<size_t>(i)] & wanted;
      if (word != 0) return start + i * 64 + std::countr_zero(word);
    }
  }
  return {};
}

}  // namespace krv
