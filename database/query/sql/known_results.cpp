#include "known_results.h"

#include <algorithm>
#include <iterator>

#include "bits_array.h"

namespace krv {

namespace {
constexpr size_t kLongest = 4096;
}

void TKnownResults::SetColumns(std::vector<TKRVColumn> columns) {
  columns_ = std::move(columns);
  isUseful_ = !columns_.empty();
  hits_ = misses_ = 0;
  keys_.Clear();
  results_.clear();
  roomForLong_ = kRoomForLong;
}

// Makes the key from the current values. False when it would contain long memos or pictures.
bool TKnownResults::MakeKey() {
  key_.clear();
  for (const TKRVColumn& column : columns_) {
    const std::byte* const record = *column.Record;
    const bool isNull = !record || IsBitSet(column.FieldNo, record);
    key_.push_back(std::byte{isNull});
    if (isNull) continue;
    column.Read(record + column.Offset, value_);
    const std::span<const std::byte> bytes = value_.Data();
    if (bytes.size() > kLongest) return false;
    const auto size = static_cast<uint16_t>(bytes.size());
    std::ranges::copy(std::as_bytes(std::span(&size, 1)), std::back_inserter(key_));
    key_.insert(key_.end(), bytes.begin(), bytes.end());
  }
  return true;
}

const TKRVVariant* TKnownResults::Find() {
  hasKey_ = isUseful_ && MakeKey();
  if (!hasKey_) return nullptr;
  const auto known = keys_.Find(key_);
  if (known) {
    ++hits_;
    return &results_[*known];
  }
  // If values seldom repeat, the cache is given up.
  constexpr size_t kTrial = 1 << 14, kMost = 1 << 20;
  if (++misses_ == kTrial && hits_ < misses_ / 4) SetColumns({});
  if (misses_ == kMost) SetColumns(std::move(columns_));
  return nullptr;
}

// Long memos and pictures are limited, as they would fill the memory.
void TKnownResults::Add(const TKRVVariant& result) {
  const size_t size = result.Data().size() > kLongest ? result.Data().size() : 0;
  if (!hasKey_ || !isUseful_ || size > roomForLong_ || !keys_.Insert(key_).isNew) return;
  results_.push_back(result);
  roomForLong_ -= size;
}

}  // namespace krv
