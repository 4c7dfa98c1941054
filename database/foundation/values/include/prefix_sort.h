// Radix sort by normalised key prefixes: 64-bit numbers that have the order of the values.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "sql_types.h"

namespace krv {

// A number below 2^63 for a field: of two fields with different numbers, the one with the lower
// number comes first. Equal numbers decide nothing, unless IsWholePrefix says that the values are
// equal, too. Of a text, the characters before `from` are passed over.
uint64_t GetFieldPrefix(BaseType type, const std::byte* field, size_t size, size_t from = 0);
bool IsWholePrefix(BaseType type);

// The `from` of the prefix that follows the one at `from`; 0 when there is none.
size_t GetNextPrefix(BaseType type, size_t size, size_t from);

// A stable sort by the member `prefix`. `spare` is scratch memory that the next call can reuse.
template <class Item>
void SortByPrefix(std::span<Item> items, std::vector<Item>& spare) {
  constexpr size_t kMany = 512;
  if (std::ranges::is_sorted(items, {}, &Item::prefix)) return;
  if (items.size() < kMany) {
    std::ranges::stable_sort(items, {}, &Item::prefix);
    return;
  }
  uint64_t differing = 0;
  for (const Item& item : items) differing |= item.prefix ^ items[0].prefix;
  // Least-significant-digit radix sort. A digit begins where items differ, and holds a letter.
  constexpr int kDigitBits = 10;
  constexpr size_t kDigits = 1 << kDigitBits;
  spare.resize(std::max(spare.size(), items.size()));
  std::span<Item> from = items, to = std::span(spare).first(items.size());
  for (int shift = 0; shift < 64 && differing >> shift != 0; shift += kDigitBits) {
    shift += std::countr_zero(differing >> shift);
    const auto digitOf = [shift](const Item& item) { return item.prefix >> shift & (kDigits - 1); };
    std::array<size_t, kDigits> places = {};
    for (const Item& item : from) ++places[digitOf(item)];
    for (size_t i = 0, place = 0; i < kDigits; ++i) place += std::exchange(places[i], place);
    for (const Item& item : from) to[places[digitOf(item)]++] = item;
    std::swap(from, to);
  }
  if (from.data() != items.data()) std::ranges::copy(from, items.begin());
}

// Calls `handle` with each run of two or more items that have the same prefix.
template <class Item>
void ForEachRun(std::span<Item> items, auto handle) {
  for (size_t start = 0, end; start < items.size(); start = end) {
    end = start + 1;
    while (end < items.size() && items[end].prefix == items[start].prefix) ++end;
    if (end - start > 1) handle(items.subspan(start, end - start));
  }
}

}  // namespace krv
