// The common parts of GSUB and GPOS: scripts, features and lookups, coverage and class tables, and
// the glyph classes of GDEF. The tables are read in place; all glyphs here are indices, not CIDs.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "byte_view.h"
#include "engine_memory.h"
#include "font_dict.h"
#include "font_program.h"
#include "lookup_plan.h"

namespace kerjet {

using platform::ByteView;

constexpr size_t kTagSize = 4;
constexpr uint32_t kMaxGlyphIndex = 0xFFFE;
inline uint32_t TagAt(const char* tags, size_t index = 0) {
  return ByteView(std::string_view(tags + kTagSize * index, kTagSize)).U32(0);
}
inline std::array<char, kTagSize + 1> TagText(uint32_t tag) {
  return {char(tag >> 24), char(tag >> 16), char(tag >> 8), char(tag), '\0'};
}

// The table that the 16-bit offset at `field` points to; empty for a null offset.
inline ByteView Follow(ByteView table, size_t field) {
  const uint16_t offset = table.U16(field);
  return offset ? table.From(offset) : ByteView();
}

// A 16-bit count followed by that many 16-bit words.
class WordArray {
 public:
  WordArray() = default;
  WordArray(ByteView table, size_t countField)
      : WordArray(table, countField + 2, table.U16(countField)) {}
  WordArray(ByteView table, size_t first, uint32_t count)
      : table_(table), first_(first), count_(count) {}

  uint32_t Size() const { return count_; }
  uint16_t operator[](size_t index) const { return table_.U16(first_ + 2 * index); }
  ByteView Table(size_t index) const { return Follow(table_, first_ + 2 * index); }
  size_t End() const { return first_ + 2 * size_t{count_}; }

 private:
  ByteView table_;
  size_t first_ = 0;
  uint32_t count_ = 0;
};

// Bisects records that ascend by the glyph at `keyField`: the first whose glyph isn't below
// `glyph`.
std::optional<ByteView> RecordNotBelow(ByteView records, size_t recordSize, size_t keyField,
                                       uint32_t glyph);

std::optional<uint32_t> CoverageIndex(ByteView coverage, uint32_t glyph);
uint16_t ClassOf(ByteView classDefinition, uint32_t glyph);  // 0 when not listed

// Calls visit(glyph, coverageIndex).
template <typename Visit>
void ForEachCovered(ByteView coverage, Visit visit) {
  const uint16_t format = coverage.U16(0), count = coverage.U16(2);
  for (uint32_t i = 0; i < count; ++i) {
    if (format == 1) visit(coverage.U16(4 + 2 * i), i);
    if (format != 2) continue;
    const ByteView range = coverage.Slice(4 + 6 * i, 6);
    for (uint32_t glyph = range.U16(0); glyph <= range.U16(2); ++glyph) {
      visit(static_cast<uint16_t>(glyph), range.U16(4) + glyph - range.U16(0));
    }
  }
}

// A glyph's class flag is also the bit of a lookup's flag that ignores such glyphs.
enum GlyphClassFlag : uint8_t { kBaseGlyph = 2, kLigatureGlyph = 4, kMarkGlyph = 8 };

class GDEFTable {
 public:
  explicit GDEFTable(const FontProgram& program);
  uint8_t ClassFlag(uint32_t glyph) const {  // 0 for other glyphs
    if (glyph >= flags_.size()) return 0;
    if (flags_[glyph] == kUnknown) flags_[glyph] = FindClassFlag(glyph);
    return flags_[glyph];
  }
  uint16_t MarkAttachmentClass(uint32_t glyph) const { return ClassOf(Follow(table_, 10), glyph); }
  ByteView MarkSet(size_t index) const;  // a coverage table; empty when there is no such set

 private:
  static constexpr uint8_t kUnknown = 0xFF;

  uint8_t FindClassFlag(uint32_t glyph) const;

  ByteView table_, classes_;
  mutable Vector<uint8_t> flags_;  // by glyph, found when first asked for
};

struct Subtable {
  uint16_t Format() const { return data.U16(0); }
  ByteView Coverage() const { return Follow(data, 2); }

  uint16_t type;
  ByteView data;
};

// Limits the work of lookups. A font that exceeds the limit is reported as damaged: its lookups
// could keep the engine busy for ever.
class WorkBudget {
 public:
  explicit WorkBudget(size_t glyphCount) : left_(kFixedSteps + kStepsPerGlyph * glyphCount) {}
  void Spend(size_t steps = 1) {
    if (steps > left_) throw platform::DamagedData();
    left_ -= steps;
  }

 private:
  static constexpr size_t kFixedSteps = 1 << 22, kStepsPerGlyph = 1 << 15;
  size_t left_;
};

// A Bloom filter for glyphs, in three words: a glyph that it denies is certainly not in the set.
class GlyphDigest {
 public:
  void Add(uint32_t first, uint32_t last);
  void AddCoverage(ByteView coverage);
  void AddAll(const GlyphDigest& other) {
    for (size_t i = 0; i < kShifts.size(); ++i) words_[i] |= other.words_[i];
  }
  void AddEverything() { words_.fill(~uint64_t{}); }

  bool MayContain(uint32_t glyph) const {
    return BitOf(words_[0], glyph, 0) && BitOf(words_[1], glyph, 1) && BitOf(words_[2], glyph, 2);
  }
  // Whether some glyph may be in both.
  bool MayMeet(const GlyphDigest& other) const {
    for (size_t i = 0; i < kShifts.size(); ++i)
      if (!(words_[i] & other.words_[i])) return false;
    return true;
  }

 private:
  // Each word has a bit for a different part of the glyph's number.
  static constexpr std::array<int, 3> kShifts = {0, 4, 9};
  static bool BitOf(uint64_t word, uint32_t glyph, size_t i) {
    return word >> (glyph >> kShifts[i]) % 64 & 1;
  }

  std::array<uint64_t, 3> words_ = {};
};

// A lookup with its subtables located, ready to be applied. A font's lookups are made once.
class Lookup : public Allocated {
 public:
  struct Part {
    Subtable subtable;
    GlyphDigest glyphs;  // at which the subtable can apply
  };

  // `classes` must outlive the lookup.
  Lookup(ByteView lookup, uint16_t extensionType, const GDEFTable& classes, WorkBudget& budget);

  // Whether the lookup steps over the glyph as if it weren't there.
  bool Ignores(uint32_t glyph, uint8_t classFlag) const {
    return classFlag & flags_ || IgnoresMark(glyph, classFlag);
  }
  // Whether the lookup ignores the glyph because it is for other marks.
  bool IgnoresMark(uint32_t glyph, uint8_t classFlag) const {
    return classFlag == kMarkGlyph && flags_ & kSelectsMarks && !IsSelectedMark(glyph);
  }
  // Whether the last glyph of a chain of cursively joined ones stands on the baseline, not the
  // first.
  bool HangsFromLast() const { return flags_ & 1; }
  // Whether any subtable can apply at the glyph, or at one of the run's.
  bool MayApplyTo(uint32_t glyph) const { return glyphs_.MayContain(glyph); }
  bool MayApplyTo(const GlyphDigest& run) const { return glyphs_.MayMeet(run); }
  // The subtables before the first damaged one.
  std::span<const Part> Parts() const { return parts_; }
  // Throws if a damaged subtable follows the parts. To be called after the last part.
  void CheckWhole() const {
    if (damaged_) throw platform::DamagedData();
  }

 private:
  static constexpr uint16_t kHasMarkSet = 0x10, kSelectsMarks = 0xFF10;

  size_t AddCoverage(Part& part);
  bool IsSelectedMark(uint32_t glyph) const;
  Subtable FindSubtable(ByteView data) const;  // an extension gives the subtable it points to
  // The coverage table of the glyphs at which a subtable can apply; empty when there are none.
  ByteView FirstCoverage(const Subtable& subtable) const;

  uint16_t type_, flags_, extensionType_;
  const GDEFTable& classes_;
  ByteView markSet_;
  Vector<Part> parts_;
  GlyphDigest glyphs_;
  bool damaged_ = false;
};

struct Feature {
  uint32_t tag;
  WordArray lookups;
};

struct LangSys {
  std::optional<Feature> required;
  Vector<Feature> features;
};

// The value of "kj_GSUBTable" or "kj_GPOSTable".
class LayoutTable final : public DictVal {
 public:
  LayoutTable(Ref<FontProgram> program, ByteView table, uint16_t extensionType)
      : program_(std::move(program)), table_(table), extensionType_(extensionType) {}

  const FontProgram& Program() const { return *program_; }
  // Tags may be null: the script is then the font's, the language the script's default. For a
  // script or language that the table lacks, the default one is used.
  LangSys SelectLangSys(const char* script, const char* language, const KJFontDict& font) const;

  const GDEFTable& Classes() const;
  uint32_t LookupCount() const { return Lookups().Size(); }
  const Lookup& GetLookup(size_t index, WorkBudget& budget) const;

  // A font may have its vertical forms in a 'mort' table: ascending pairs of glyph and form. The
  // pairs are used where GSUB, which may then be empty, has no 'vert'.
  ByteView mortPairs;

  mutable PlanCache plans;

 private:
  WordArray Lookups() const;
  ByteView FindScript(const char* script, const KJFontDict& font) const;

  Ref<FontProgram> program_;
  ByteView table_;
  uint16_t extensionType_;
  // Made on first use.
  mutable std::optional<GDEFTable> classes_;
  mutable Vector<std::unique_ptr<const Lookup>> lookups_;
  mutable size_t partCount_ = 0;
};

// Null when the font has no such table.
inline Ref<LayoutTable> GSUBTable(KJFontDict& font) {
  return font.Get<LayoutTable>(key::kj_GSUBTable);
}
inline Ref<LayoutTable> GPOSTable(KJFontDict& font) {
  return font.Get<LayoutTable>(key::kj_GPOSTable);
}
void SetLayoutValueMakers();

}  // namespace kerjet
