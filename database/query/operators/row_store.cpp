#include "row_store.h"

#include <cstring>

namespace krv {

void TRowStore::Read(TKRVAO& input) {
  Clear();
  input.First();
  while (input.Next()) Add(input);
}

void TRowStore::Add(const TKRVAO& input) {
  const std::vector<const std::byte*>& row = input.Row();
  const std::vector<size_t>& sizes = input.RecordSizes();
  const bool isKept = input.KeepsRecords();
  const size_t pointers = row.size() * sizeof(std::byte*);
  // The pointers stand at an aligned place: records follow them, in steps of 8 bytes.
  size_t size = pointers;
  if (!isKept) {
    for (size_t i = 0; i < row.size(); ++i) size += row[i] ? (sizes[i] + 7) & ~size_t{7} : 0;
  }
  std::byte* place = arena_.Allocate(size);
  auto* const kept = reinterpret_cast<const std::byte**>(place);
  place += pointers;
  for (size_t i = 0; i < row.size(); ++i) {
    kept[i] = row[i];
    if (isKept || !row[i]) continue;
    std::memcpy(place, row[i], sizes[i]);
    kept[i] = place;
    place += (sizes[i] + 7) & ~size_t{7};
  }
  rows_.push_back({kept});
}

void TRowStore::Clear() {
  rows_.clear();
  arena_.Clear();
}

}  // namespace krv
