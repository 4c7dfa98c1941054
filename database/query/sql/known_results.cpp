#include "known_results.h"

#include <algorithm>

#include "bits_array.h"

namespace krv {

void TKnownResults::SetColumns(std::vector<TKRVColumn> columns) {
  columns_ = std::move(columns);
  // What a large object holds can't be told cheaply.
  isUseful_ = !columns_.empty() && std::ranges::none_of(columns_, [](const TKRVColumn& column) {
    return IsBaseBlobType(column.Type);
  });
  hits_ = misses_ = 0;
  keys_.Clear();
  results_.clear();
}

const TKRVVariant* TKnownResults::Find() {
  if (!isUseful_) return nullptr;
  key_.clear();
  for (const TKRVColumn& column : columns_) {
    const std::byte* const record = *column.Record;
    const bool isNull = !record || IsBitSet(column.FieldNo, record);
    key_.push_back(std::byte{isNull});
    if (isNull) continue;
    value_.SetReference({record + column.Offset, column.Size}, column.Type);
    const std::span<const std::byte> bytes = value_.Data();
    key_.insert(key_.end(), bytes.begin(), bytes.end());
  }
  const auto known = keys_.Find(key_);
  if (known) {
    ++hits_;
    return &results_[*known];
  }
  // Where values seldom come again, it isn't worth while to go on.
  constexpr size_t kTrial = 1 << 14, kMost = 1 << 20;
  if (++misses_ == kTrial && hits_ < misses_ / 4) SetColumns({});
  if (misses_ == kMost) SetColumns(std::move(columns_));
  return nullptr;
}

void TKnownResults::Add(const TKRVVariant& result) {
  if (isUseful_ && keys_.Insert(key_).isNew) results_.push_back(result);
}

}  // namespace krv
