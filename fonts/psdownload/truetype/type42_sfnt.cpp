/*
 * Assembles a reduced TrueType font and plans the strings that carry it. The constructor picks the
 * tables first, because their number fixes where the data begins, then writes the directory and,
 * in the same order, the tables. 'glyf' gets only a directory entry; ComputeGlyphStorageBreaks
 * cuts its data separately.
 */
#include "type42_sfnt.h"

#include <algorithm>

#include "sfnt_writer.h"

namespace kerjet {
namespace {

constexpr uint32_t kKeptTables[] = {"cvt "_tag, "fpgm"_tag, "glyf"_tag, "head"_tag, "hhea"_tag,
                                    "hmtx"_tag, "loca"_tag, "maxp"_tag, "prep"_tag};
constexpr size_t kStringSize = 31944;       // for tables that share a string
constexpr size_t kTableStringSize = 63888;  // for the pieces of one table
constexpr size_t kStorageStringSize = 16382;
constexpr int32_t kGlyphDirectoryVersion = 2015;

}  // namespace

Type42Sfnt::Type42Sfnt(const Sfnt& font, bool withLoca) {
  Vector<uint32_t> tags;
  size_t tablesSize = 0;
  for (uint32_t tag : kKeptTables) {
    if (!font.HasTable(tag) || (tag == "loca"_tag && !withLoca)) continue;
    tags.push_back(tag);
    if (tag != "glyf"_tag) tablesSize += PaddedSize(font.Table(tag).Size());
  }
  // 'gdir' adds one entry, and the empty 'loca' another when the real one is left out. The count
  // must match the entries written below, since the table offsets start from it.
  const size_t count = tags.size() + (withLoca ? 1 : 2);
  PutOffset(data, kTrueTypeVersion, 4);
  for (int field = 0; field < 4; ++field) PutCard16(data, count);

  size_t offset = DirectorySize(count);
  for (uint32_t tag : tags) {
    const std::span<const uint8_t> table = font.Table(tag).Bytes();
    if (tag == "loca"_tag) locaEntry = data.size();
    if (tag == "glyf"_tag) {
      glyfEntry = data.size();
      // Points behind all the other tables, which is just past the end of `data`.
      PutDirectoryEntry(data, tag, table, DirectorySize(count) + tablesSize);
    } else {
      PutDirectoryEntry(data, tag, table, offset);
      offset += PaddedSize(table.size());
    }
  }
  PutDirectoryEntry(data, "gdir"_tag, {}, 0);  // announces the GlyphDirectory
  if (!withLoca) {
    locaEntry = data.size();
    PutDirectoryEntry(data, "loca"_tag, {}, 0);
  }

  size_t lastBreak = 0;
  for (uint32_t tag : tags) {
    if (tag == "glyf"_tag) continue;
    const size_t start = data.size();
    PutPaddedTable(data, font.Table(tag).Bytes());
    // Tables share a string up to 31944 bytes. One that exceeds this starts a new string and is
    // cut every 63888 bytes: 70000 bytes from 10000 on give breaks at 10000 and 73888.
    if (data.size() - lastBreak <= kStringSize) continue;
    for (size_t at = start; at < data.size(); at += kTableStringSize)
      stringEnds.push_back(lastBreak = at);
  }
  stringEnds.push_back(data.size());
}

Vector<size_t> ComputeGlyphStorageBreaks(const GlyphTable& glyphs) {
  Vector<size_t> breaks = {0};
  size_t candidate = 0;
  const auto reach = [&](size_t offset) {
    // Breaks at the last usable glyph start: with starts at 0, 8000, 16000 and 20000, reaching
    // 20000 puts a break at 16000. A glyph longer than the limit stays whole.
    if (offset - breaks.back() > kStorageStringSize && candidate > breaks.back())
      breaks.push_back(candidate);
    candidate = offset;
  };
  for (uint32_t glyph = 0; glyph < glyphs.Count(); ++glyph) {
    const size_t offset = glyphs.Offset(glyph);
    if (offset % 4 == 0 && offset > candidate && offset < glyphs.Size()) reach(offset);
  }
  reach(glyphs.Size());
  breaks.push_back(glyphs.Size() + glyphs.Size() % 2);
  return breaks;
}

uint32_t EstimateType42VM(const Sfnt& tables, const GlyphTable& glyphs, const DownloadFont& font,
                          uint32_t newGlyphs) {
  const bool hasDirectory = font.Client().setup.interpreterVersion >= kGlyphDirectoryVersion;
  size_t size = hasDirectory ? newGlyphs * (glyphs.Size() / glyphs.Count()) : 0;
  if (font.Phase() == DownloadPhase::NothingSent) {
    size += DirectorySize(std::size(kKeptTables) + 1);
    for (uint32_t tag : kKeptTables) {
      // Without a GlyphDirectory the whole of 'glyf' counts with the first download, and later
      // glyphs add nothing.
      if (tag != "glyf"_tag || !hasDirectory) size += PaddedSize(tables.Table(tag).Size());
    }
  }
  return static_cast<uint32_t>(std::min<size_t>(size * 15 / 10, UINT32_MAX));
}

}  // namespace kerjet
