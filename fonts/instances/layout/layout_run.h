// The working copy of a run, and what substitution and positioning do alike on it: stepping over
// ignored glyphs, matching contexts, running lookups and the lookups that these call.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "layout_table.h"
#include "lookup_plan.h"

namespace kerjet {

struct RunGlyph {
  uint32_t glyph;
  uint32_t origin;  // the input position of the glyph that it came from
  uint8_t classFlag;
  bool inserted;  // a later glyph of a multiple substitution
};

// A gap buffer, so that edits from the start of a long run to its end take linear time.
class GlyphBuffer {
 public:
  size_t Size() const { return glyphs_.size() - gapSize_; }
  RunGlyph& operator[](size_t at) { return glyphs_[at < gapStart_ ? at : at + gapSize_]; }
  const RunGlyph& operator[](size_t at) const {
    return glyphs_[at < gapStart_ ? at : at + gapSize_];
  }
  void Insert(size_t at, RunGlyph glyph);
  void Erase(size_t at, size_t count);

 private:
  void MoveGap(size_t to);

  Vector<RunGlyph> glyphs_;
  size_t gapStart_ = 0, gapSize_ = 0;
};

// Where a lookup is tried.
struct Site {
  size_t at;
  size_t end;  // the input sequence stays below; a lookahead may go on
  uint8_t ignored;
  int depth;
  bool hangsFromLast = false;  // Lookup::HangsFromLast
};

// Where the lookup goes on, when a subtable applied.
using Applied = std::optional<size_t>;

class LayoutRun {
 public:
  void ApplyLookups(std::span<const PlannedLookup> plan);

  const GlyphBuffer& Glyphs() const { return glyphs_; }

 protected:
  // `run` holds glyph ids.
  LayoutRun(const LayoutTable& table, std::span<const KJGlyphEntry> run);
  ~LayoutRun() = default;

  virtual Applied ApplySubtable(const Subtable& subtable, const Site& site) = 0;

  Applied ApplyContext(const Subtable& subtable, bool chaining, const Site& site);
  // The nearest glyph that isn't ignored, below `end` or before `at`.
  std::optional<size_t> Next(size_t at, size_t end, uint8_t ignored);
  std::optional<size_t> Previous(size_t at, uint8_t ignored);

  const LayoutTable& table_;
  const GDEFTable classes_;
  GlyphBuffer glyphs_;
  WorkBudget budget_;
  int32_t value_ = KJOTValueDefault;  // of the feature whose lookup runs
  bool finished_ = false;             // set by a subtable to end all lookups

 private:
  struct Rule;

  Applied ApplyLookup(const Lookup& lookup, Site site);
  template <typename Matches>
  Applied ApplyRule(const Rule& rule, const Site& site, Matches matches);
  size_t ApplyRecords(const Rule& rule, const Site& site, size_t end);
};

}  // namespace kerjet
