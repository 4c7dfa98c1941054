// A TrueType file that is cut down to some glyphs. The glyphs keep their ids, so all tables but
// 'glyf' and 'loca' are copied as they are.

#include <algorithm>
#include <bit>

#include "glyph_table.h"
#include "sfnt_writer.h"
#include "truetype_download.h"
#include "type42_sfnt.h"

namespace kerjet {
namespace {

constexpr uint32_t kKeptTables[] = {"GSUB"_tag, "OS/2"_tag, "cmap"_tag, "cvt "_tag, "fpgm"_tag,
                                    "glyf"_tag, "head"_tag, "hhea"_tag, "hmtx"_tag, "loca"_tag,
                                    "maxp"_tag, "name"_tag, "post"_tag, "prep"_tag};
constexpr uint32_t kFileChecksum = 0xB1B0AFBA;
constexpr size_t kChecksumAdjustmentOffset = 8;  // in 'head'
// Short offsets are stored halved in 16 bits, so they reach up to 131070.
constexpr size_t kLargestShortOffset = 2 * 0xFFFF;

// A table of version 1 with plausible values, for a font that has none.
Bytes MakeOs2Table(const HeadTable& head, const TrueTypeRecord& record) {
  // The fields are written in the order of the table's layout, so no line may be moved; together
  // they make the 86 bytes of version 1.
  constexpr int kVersion = 1, kNormalWeight = 400, kNormalWidth = 5, kEditableEmbedding = 8;
  constexpr int kRegular = 0x40, kLatin1 = 1;
  const int em = head.unitsPerEm, half = em / 2;
  Bytes table;
  const auto put = [&](std::initializer_list<int> values) {
    // Negative values go out in two's complement: with 2048 units an em, the descender -512
    // becomes 0xFE00.
    for (int value : values) PutCard16(table, static_cast<uint16_t>(value));
  };
  put({kVersion, half, kNormalWeight, kNormalWidth, kEditableEmbedding});
  put({half, half, 0, half, half, half, 0, half});  // subscripts and superscripts
  put({em / 20, em * 530 / 2048, 0});               // the strikeout; the family class
  table.insert(table.end(), 10, 1);                 // PANOSE: "no fit"
  table.insert(table.end(), 16, 0);                 // Unicode ranges
  PutBytes(table, BytesOf("????"));                 // vendor
  put({kRegular, record.firstCode, record.lastCode});
  // The last value counts downwards from the baseline, hence the changed sign of yMin.
  put({em, -em / 4, em / 10, head.yMax, -head.yMin});  // line metrics
  put({0, kLatin1, 0, 0});                             // code pages
  return table;
}

class TrueTypeFileDownload final : public TrueTypeDownload {
 public:
  explicit TrueTypeFileDownload(const TrueTypeRecord& record)
      : TrueTypeDownload(record), glyphs_(tables_) {}

  uint32_t EstimateVM(const DownloadFont& font, const GlyphList& glyphs) override {
    return EstimateType42VM(tables_, glyphs_, font, CountUnsent(font, glyphs));
  }

 private:
  uint32_t Send(DownloadFont& font, const GlyphList& glyphs) override {
    if (!IsFirstDownload()) throw DownloadError(DownloadStatus::WrongState);
    // Has to come before NewGlyphs, which marks the glyphs as sent; counted afterwards, they would
    // cost nothing.
    const uint32_t vm = EstimateVM(font, glyphs);
    // Marks the components as well. The returned list isn't needed, as CutGlyphs goes by the
    // marks.
    glyphs_.NewGlyphs(glyphs.ids, progress.sentGlyphs);
    font.Channel().Write(MakeFile(), OutputKind::Binary);
    return vm;
  }

  void CutGlyphs(Bytes& glyf, Bytes& loca) const {
    // The format of 'loca' must stay what it was, because 'head', which names it, is copied.
    const bool isLong = glyphs_.HasLongOffsets();
    // Runs one past the last glyph, as 'loca' ends with the end of the last one. A glyph that
    // isn't marked adds no data, so its offset equals the next one and it reads as empty.
    for (uint32_t glyph = 0; glyph <= glyphs_.Count(); ++glyph) {
      PutOffset(loca, isLong ? glyf.size() : glyf.size() / 2, isLong ? 4 : 2);
      if (progress.sentGlyphs.Has(glyph)) PutBytes(glyf, glyphs_.Data(glyph).Bytes());
      // Halved offsets need even starts: after a glyph of 7 bytes at 0 the next starts at 8 and is
      // stored as 4.
      if (!isLong) glyf.resize(glyf.size() + glyf.size() % 2);
    }
    if (!isLong && glyf.size() > kLargestShortOffset) throw platform::DamagedData();
  }

  Bytes MakeFile() const {
    // The tables go out in the order of this map, by tag, as the directory requires. It holds only
    // spans, so the buffers below must live until the file is put together.
    Map<uint32_t, std::span<const uint8_t>> tables;
    for (uint32_t tag : kKeptTables) {
      if (tables_.HasTable(tag)) tables[tag] = tables_.Table(tag).Bytes();
    }
    Bytes glyf, loca, head;
    CutGlyphs(glyf, loca);
    PutBytes(head, tables["head"_tag]);
    // Both the table's checksum and the file's are taken with this field at zero.
    std::fill_n(head.begin() + kChecksumAdjustmentOffset, 4, 0);
    const Bytes os2 = MakeOs2Table(glyphs_.Head(), record_);
    tables["glyf"_tag] = glyf;
    tables["loca"_tag] = loca;
    tables["head"_tag] = head;
    // Does nothing if the font has its own table.
    tables.try_emplace("OS/2"_tag, os2);

    Bytes file;
    const size_t count = tables.size(), power = std::bit_floor(count);
    PutOffset(file, kTrueTypeVersion, 4);
    // The fields for a binary search of the directory: 14 tables give the power 8 and so 128, 3
    // and 96.
    for (size_t field : {count, 16 * power, size_t(std::countr_zero(power)), 16 * (count - power)})
      PutCard16(file, field);
    size_t offset = DirectorySize(count), headOffset = 0;
    for (const auto& [tag, table] : tables) {
      if (tag == "head"_tag) headOffset = offset;
      PutDirectoryEntry(file, tag, table, offset);
      offset += PaddedSize(table.size());
    }
    // Must follow the same order and padding as the loop above, which has already written the
    // offsets.
    for (const auto& [tag, table] : tables) PutPaddedTable(file, table);

    Bytes adjustment;
    // Added to the sum of the file, the adjustment makes it kFileChecksum, modulo 2^32. Tables
    // start at multiples of 4, so the field is a whole word of the sum.
    PutOffset(adjustment, kFileChecksum - TableChecksum(file), 4);
    std::ranges::copy(adjustment, &file[headOffset + kChecksumAdjustmentOffset]);
    return file;
  }

  const GlyphTable glyphs_;
};

}  // namespace

std::unique_ptr<DownloadFontState> NewTrueTypeDownloadFont(const TrueTypeRecord& record) {
  return std::make_unique<TrueTypeFileDownload>(record);
}

}  // namespace kerjet
