/*
 * Keeps drawn cells in a list that runs from the least to the most recently used, and notes which
 * of a cell's pixels are painted. Find moves a hit to the back and Add appends there, while Evict
 * takes from the front as long as a limit is exceeded and more than least_ entries remain.
 * Removals go through Remove, which keeps bytes_ in step with the list.
 */
#include "pattern_cache.h"

#include <algorithm>
#include <cstring>

#include "wide_vectors.h"

namespace olm {
namespace {

constexpr size_t kMostEntries = 512;  // they are searched one by one

// Trims pixels whose first byte is 0 from both ends: first bytes 0, 255, 128, 0 give first 1, end
// 3 and not opaque. An empty row comes out as 0, 0 and opaque, so Examine tests the width as well.
DrawnCell::Row ExamineRow(const uint8_t* pixels, int width, size_t pixelBytes) {
  DrawnCell::Row row{0, width, true};
  while (row.end > 0 && pixels[(row.end - 1) * pixelBytes] == 0) --row.end;
  while (row.first < row.end && pixels[row.first * pixelBytes] == 0) ++row.first;
  for (int i = row.first; i < row.end && row.isOpaque; ++i)
    row.isOpaque = pixels[i * pixelBytes] == 255;
  return row;
}

// Whether the first byte of all pixels, of four bytes each, is 255.
bool ArePixelsOpaque(const uint8_t* pixels, size_t count) {
  // A bit survives the AND only if all pixels have it.
  uint32_t common = 255;
  for (size_t i = 0; i < count; ++i) {
    uint32_t pixel;
    std::memcpy(&pixel, pixels + 4 * i, 4);
    common &= pixel;
  }
  return common == 255;
}

}  // namespace

DrawnCell::DrawnCell(Ref<ImageObj> drawn, bool keepsShape)
    : image(std::move(drawn)), pixels(image->Rows()) {
  pixels.format.hasShape = keepsShape;
}

void DrawnCell::Examine() {
  const Rect16& bounds = pixels.bounds;
  const int width = bounds.right - bounds.left, height = bounds.bottom - bounds.top;
  const size_t pixelBytes = pixels.format.bitsPerPixel / 8u;
  // The quick test reads one block, so the rows must have no padding between them.
  isOpaque = pixelBytes == 4 && pixels.rowBytes == 4 * static_cast<size_t>(width) &&
             InWideVectors<ArePixelsOpaque>(pixels.base, static_cast<size_t>(width * height));
  rows.assign(static_cast<size_t>(height), {0, width, true});
  if (isOpaque) return;
  // Rows with padding failed the quick test but may still be opaque, so the answer is worked out
  // again.
  isOpaque = true;
  for (int y = 0; y < height; ++y) {
    Row& row = rows[static_cast<size_t>(y)];
    row = ExamineRow(pixels.Row(bounds.top + y), width, pixelBytes);
    isOpaque &= row.isOpaque && row.end - row.first == width;
  }
}

void PatternCache::SetLimit(size_t bytes) {
  limit_ = bytes;
  Evict();
}

std::shared_ptr<const DrawnCell> PatternCache::Find(const Key& key) {
  const auto found = std::ranges::find(entries_.rbegin(), entries_.rend(), key, &Entry::key);
  if (found == entries_.rend()) return nullptr;
  // found.base() - 1 is the hit itself; rotating keeps the order of the others.
  std::rotate(found.base() - 1, found.base(), entries_.end());
  return entries_.back().cell;
}

void PatternCache::Add(Key key, std::shared_ptr<const DrawnCell> cell) {
  if (const auto old = std::ranges::find(entries_, key, &Entry::key); old != entries_.end())
    Remove(old);
  // Read before `cell` is moved from.
  const size_t bytes = cell->image->PixelBytes();
  // Such a cell would push out all others and then itself.
  if (bytes > limit_ && least_ == 0) return;
  entries_.push_back({std::move(key), std::move(cell)});
  bytes_ += bytes;
  Evict();
}

void PatternCache::Forget(const BasePort* port) {
  const auto portOf = [](const Entry& entry) { return entry.key.port; };
  const auto findOwn = [&] { return std::ranges::find(entries_, port, portOf); };
  // Searches afresh each time, because a removal invalidates iterators and may change the list.
  for (auto own = findOwn(); own != entries_.end(); own = findOwn()) Remove(own);
}

void PatternCache::Evict() {
  while (entries_.size() > least_ && (bytes_ > limit_ || entries_.size() > kMostEntries))
    Remove(entries_.begin());
}

// Destroying an entry may call a client, which may draw and use this cache: the entry is taken out
// of the list first.
void PatternCache::Remove(Vector<Entry>::iterator entry) {
  const Entry ended = std::move(*entry);
  bytes_ -= ended.cell->image->PixelBytes();
  entries_.erase(entry);
}

}  // namespace olm
