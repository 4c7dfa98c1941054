// The working copy of a run, and the operations on it that substitution and positioning share:
// stepping over ignored glyphs, matching contexts, running lookups and nested lookups.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "layout_table.h"
#include "lookup_plan.h"

namespace kerjet {

// The place of a glyph in a ligature. A ligature and the marks on it share a number, and each mark
// has the number of its component.
struct LigaturePlace {
  bool IsMark() const { return component > 0; }

  uint32_t ligature = 0;    // 0: neither
  uint16_t component = 0;   // from 1, in the order of the letters; 0: the ligature itself
  uint16_t components = 1;  // of the glyph itself
  bool follows = false;     // a later glyph of a multiple substitution; marks stand on the first
};

// Substitution and positioning are separate calls. Between them, the entries of the run keep the
// places in their `spare`. Any other value there, and the place of a glyph that was replaced since,
// counts as no place.
const void* SpareOfPlace(const LigaturePlace& place, uint32_t glyph);
LigaturePlace PlaceOfSpare(const void* spare, uint32_t glyph);

constexpr size_t kNoGlyph = SIZE_MAX;  // as a position

struct RunGlyph {
  uint32_t glyph;
  uint32_t origin;  // the input position of the glyph that it came from
  uint8_t classFlag;
  bool inserted = false;   // a later glyph of a multiple substitution
  bool isSkipped = false;  // by all lookups, as if it weren't there
  LigaturePlace place{};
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

// A position at which a lookup is tried.
struct Site {
  const Lookup& lookup;
  size_t at;
  size_t end;  // the input sequence ends before it; a lookahead may go on
  int depth = 0;
};

// The position at which the lookup continues; nothing when no subtable applied.
using Applied = std::optional<size_t>;

class LayoutRun {
 public:
  void ApplyLookups(std::span<const PlannedLookup> plan);

  const GlyphBuffer& Glyphs() const { return glyphs_; }

 protected:
  // `run` holds glyph ids.
  LayoutRun(const LayoutTable& table, std::span<const KJGlyphEntry> run);
  ~LayoutRun() = default;

  virtual void BeginLookup(const Lookup&) {}
  virtual Applied ApplySubtable(const Subtable& subtable, const Site& site) = 0;

  Applied ApplyContext(const Subtable& subtable, bool chaining, const Site& site);

  // The glyphs around the site that its lookup doesn't ignore, by their distance from 1 on. The
  // positions are cached for all rules of the site, since a letter may carry any number of marks.
  size_t After(const Site& site, size_t distance);
  size_t Before(const Site& site, size_t distance);
  // Whether the glyph may be matched together with that of the site: marks on different letters of
  // a ligature may not.
  bool Joins(const Site& site, size_t at) const;

  const LayoutTable& table_;
  const GDEFTable& classes_;
  GlyphBuffer glyphs_;
  GlyphDigest present_;  // all that are or were in the run
  WorkBudget budget_;
  int32_t value_ = KJOTValueDefault;  // of the feature whose lookup runs
  bool finished_ = false;             // set by a subtable to end all lookups
  uint32_t ligatures_ = 0;            // the highest LigaturePlace::ligature

 private:
  struct Rule;

  bool IsIgnored(const Lookup& lookup, size_t at) const {
    return glyphs_[at].isSkipped || lookup.Ignores(glyphs_[at].glyph, glyphs_[at].classFlag);
  }
  Applied ApplyLookup(const Site& site);
  template <typename Matches>
  Applied ApplyRule(const Rule& rule, const Site& site, Matches matches);
  size_t ApplyRecords(const Rule& rule, const Site& site, Vector<size_t> input);

  Vector<size_t> after_, before_;
};

}  // namespace kerjet
