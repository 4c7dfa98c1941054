// A simple glyph has its number of contours, a box, and then:
//
//   size  content
//      2  last point, for each contour
//      2  length of the instructions, and these
//      1  flags, for each point that the one before doesn't repeat; a repeating one has a count
//    0-2  change of x, for each point; then the same of y
//
// The format of composite glyphs is in glyph_components.h.

#include "glyph_table.h"

#include "glyph_components.h"
#include "output_channel.h"

namespace kerjet {
namespace {

using platform::ByteView;

constexpr size_t kIndexToLocFormatOffset = 50;

enum PointFlag : uint8_t {
  kShortX = 0x02,
  kShortY = 0x04,
  kRepeats = 0x08,
  kSameX = 0x10,
  kSameY = 0x20,
};

void CheckSimpleGlyph(ByteView data) {
  size_t at = kGlyphHeaderSize, points = 0;
  for (int contour = 0; contour < data.I16(0); ++contour, at += 2) {
    const size_t end = data.U16(at) + size_t{1};
    if (end < points) throw platform::DamagedData();
    points = end;
  }
  if (points > 0) at += 2 + data.U16(at);
  size_t coordinates = 0;
  for (size_t point = 0; point < points;) {
    const uint8_t flags = data.U8(at++);
    const size_t count = 1 + (flags & kRepeats ? data.U8(at++) : 0);
    const auto bytes = [&](int isShort, int isSame) { return isShort ? 1 : isSame ? 0 : 2; };
    coordinates +=
        count * (bytes(flags & kShortX, flags & kSameX) + bytes(flags & kShortY, flags & kSameY));
    if ((point += count) > points) throw platform::DamagedData();
  }
  data.Slice(at, coordinates);
}

// Calls visit(glyph) for each component.
template <typename Visit>
void ForComponents(ByteView data, Visit visit) {
  uint16_t flags = kMoreComponents;
  for (size_t at = kGlyphHeaderSize; flags & kMoreComponents; at += ComponentSize(flags)) {
    flags = data.U16(at);
    data.Slice(at, ComponentSize(flags));
    visit(data.U16(at + 2));
  }
}

bool IsComposite(ByteView data) { return data.Size() >= kGlyphHeaderSize && data.I16(0) < 0; }

}  // namespace

GlyphTable::GlyphTable(const Sfnt& font) : glyf_(font.Table("glyf"_tag)) {
  const std::optional<HeadTable> head = HeadTable::Read(font);
  const uint32_t count = SfntGlyphCount(font);
  if (!head || glyf_.Empty() || count == 0) throw DownloadError(DownloadStatus::BadTable);
  head_ = *head;
  longOffsets_ = font.Table("head"_tag).U16(kIndexToLocFormatOffset) != 0;

  const ByteView loca = font.Table("loca"_tag);
  const size_t entries = loca.Size() / (longOffsets_ ? 4 : 2);
  if (entries < count) throw DownloadError(DownloadStatus::ReadFailed);
  offsets_.assign(count + 1, static_cast<uint32_t>(glyf_.Size()));
  for (size_t i = 0; i <= count && i < entries; ++i)
    offsets_[i] = longOffsets_ ? loca.U32(4 * i) : 2 * loca.U16(2 * i);

  // Not all fonts keep their glyphs in order: a glyph ends at the next offset that isn't below its
  // own.
  ends_ = offsets_;
  Vector<uint32_t> open;
  for (uint32_t i = 0; i <= count; ++i) {
    for (; !open.empty() && offsets_[open.back()] <= offsets_[i]; open.pop_back())
      ends_[open.back()] = offsets_[i];
    open.push_back(i);
  }
}

ByteView GlyphTable::Data(uint32_t glyph) const try {
  const ByteView data = glyf_.Slice(offsets_[glyph], ends_[glyph] - offsets_[glyph]);
  if (IsComposite(data)) {
    ForComponents(data, [](uint32_t) {});
  } else if (!data.Empty()) {
    CheckSimpleGlyph(data);
  }
  return data;
} catch (const platform::DamagedData&) {
  return {};
}

Vector<uint32_t> GlyphTable::NewGlyphs(std::span<const uint32_t> ids, BitSet& known) const {
  Vector<uint32_t> found;
  const auto add = [&](uint32_t glyph) {
    if (glyph < Count() && known.Insert(glyph)) found.push_back(glyph);
  };
  add(0);
  for (uint32_t id : ids) add(id);

  size_t total = 0;
  for (size_t i = 0; i < found.size(); ++i) {
    const ByteView data = Data(found[i]);
    // Glyphs that overlap could make the work and the output quadratic in the file's size.
    if ((total += data.Size()) > 2 * Size()) throw platform::DamagedData();
    if (IsComposite(data)) ForComponents(data, add);
  }
  return found;
}

}  // namespace kerjet
