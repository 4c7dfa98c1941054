// Contextual subtables, the same in GSUB and GPOS. A sequence holds glyphs (format 1), classes
// (format 2) or offsets of coverage tables (format 3); a record is {sequence index, lookup index}.
//
//   context 1    format | coverage | count | rule set...
//   context 2    format | coverage | classes | count | rule set...
//   context 3    format | inputs | records | input... | record...
//   rule         inputs | records | input but the first... | record...
//
//   chaining 1   as context 1
//   chaining 2   format | coverage | backtrack, input and lookahead classes | count | rule set...
//   chaining 3   format | a chaining rule that has its first input too
//   rule         count | backtrack... | inputs | input but the first... | count | lookahead...
//                | records | record...
#include "layout_run.h"

#include <algorithm>

#include "font_limits.h"

namespace kerjet {
namespace {

enum Sequence { kBacktrack, kInput, kLookahead };

}  // namespace

void GlyphBuffer::MoveGap(size_t to) {
  for (; gapStart_ < to; ++gapStart_) glyphs_[gapStart_] = glyphs_[gapStart_ + gapSize_];
  for (; gapStart_ > to; --gapStart_) glyphs_[gapStart_ - 1 + gapSize_] = glyphs_[gapStart_ - 1];
}

void GlyphBuffer::Insert(size_t at, RunGlyph glyph) {
  if (gapSize_ == 0) {
    const size_t size = glyphs_.size();
    glyphs_.resize(2 * size + 16);
    gapStart_ = size;
    gapSize_ = glyphs_.size() - size;
  }
  MoveGap(at);
  glyphs_[gapStart_++] = glyph;
  --gapSize_;
}

void GlyphBuffer::Erase(size_t at, size_t count) {
  MoveGap(at);
  gapSize_ += count;
}

struct LayoutRun::Rule {
  // `listed` is 1 where the rule has its first input too, else 0.
  Rule(ByteView rule, size_t start, bool chaining, size_t listed) {
    size_t inputCountField = start;
    if (chaining) {
      backtrack = WordArray(rule, start);
      inputCountField = backtrack.End();
    }
    const uint32_t inputs = rule.U16(inputCountField);
    if (inputs == 0) throw platform::DamagedData();
    const size_t first = inputCountField + (chaining ? 2 : 4);
    if (listed) firstCoverage = Follow(rule, first);
    laterInput = WordArray(rule, first + 2 * listed, inputs - 1);
    if (chaining) {
      lookahead = WordArray(rule, laterInput.End());
      records = WordArray(rule, lookahead.End() + 2, 2u * rule.U16(lookahead.End()));
    } else {
      records = WordArray(rule, laterInput.End(), 2u * rule.U16(start + 2));
    }
  }

  ByteView firstCoverage;
  WordArray backtrack, laterInput, lookahead, records;
};

LayoutRun::LayoutRun(const LayoutTable& table, std::span<const KJGlyphEntry> run)
    : table_(table), classes_(table.Program()), budget_(run.size()) {
  for (uint32_t i = 0; i < run.size(); ++i) {
    const uint32_t glyph = table.Program().IndexOfGlyph(run[i].glyph);
    glyphs_.Insert(i, {glyph, i, classes_.ClassFlag(glyph), false});
  }
}

std::optional<size_t> LayoutRun::Next(size_t at, size_t end, uint8_t ignored) {
  while (++at < end) {
    budget_.Spend();
    if (!(glyphs_[at].classFlag & ignored)) return at;
  }
  return std::nullopt;
}

std::optional<size_t> LayoutRun::Previous(size_t at, uint8_t ignored) {
  while (at-- > 0) {
    budget_.Spend();
    if (!(glyphs_[at].classFlag & ignored)) return at;
  }
  return std::nullopt;
}

void LayoutRun::ApplyLookups(std::span<const PlannedLookup> plan) {
  for (const PlannedLookup& planned : plan) {
    const Lookup lookup = table_.GetLookup(planned.index);
    value_ = planned.value;
    size_t at = 0;
    while (at < glyphs_.Size() && !finished_) {
      size_t end = planned.ranges.empty() ? glyphs_.Size() : at;
      while (end < glyphs_.Size() && planned.Reaches(glyphs_[end].origin)) ++end;
      if (end == at) ++at;
      // Counted from the run's end, the range's end isn't moved by substitutions.
      const size_t beyond = glyphs_.Size() - end;
      while (at + beyond < glyphs_.Size() && !finished_) {
        at = ApplyLookup(lookup, {at, glyphs_.Size() - beyond, 0, 0}).value_or(at + 1);
      }
    }
  }
}

Applied LayoutRun::ApplyLookup(const Lookup& lookup, Site site) {
  site.ignored = lookup.IgnoredClasses();
  site.hangsFromLast = lookup.HangsFromLast();
  budget_.Spend();
  if (glyphs_[site.at].classFlag & site.ignored) return std::nullopt;
  for (size_t i = 0; i < lookup.SubtableCount(); ++i) {
    budget_.Spend();
    if (const Applied next = ApplySubtable(lookup.GetSubtable(i), site)) return next;
  }
  return std::nullopt;
}

// Calls matches(sequence, word, glyph).
template <typename Matches>
Applied LayoutRun::ApplyRule(const Rule& rule, const Site& site, Matches matches) {
  // The position of the sequence's last glyph.
  const auto follow = [&](Sequence sequence, const WordArray& words, size_t from) {
    std::optional<size_t> at = from;
    for (size_t i = 0; at && i < words.Size(); ++i) {
      at = sequence == kBacktrack
               ? Previous(*at, site.ignored)
               : Next(*at, sequence == kInput ? site.end : glyphs_.Size(), site.ignored);
      if (at && !matches(sequence, words[i], glyphs_[*at].glyph)) at.reset();
    }
    return at;
  };
  budget_.Spend();
  const auto last = follow(kInput, rule.laterInput, site.at);
  if (!last || !follow(kBacktrack, rule.backtrack, site.at) ||
      !follow(kLookahead, rule.lookahead, *last)) {
    return std::nullopt;
  }
  return ApplyRecords(rule, site, *last + 1);
}

// Runs the rule's lookups on the input sequence, which ends before `end`; answers its new end.
size_t LayoutRun::ApplyRecords(const Rule& rule, const Site& site, size_t end) {
  if (site.depth >= kMaxLookupDepth) throw platform::DamagedData();
  const size_t beyond = glyphs_.Size() - end;
  for (size_t i = 0; i < rule.records.Size() && site.at < end && !finished_; i += 2) {
    budget_.Spend();
    std::optional<size_t> at = site.at;
    for (size_t steps = rule.records[i]; at && steps > 0; --steps) {
      at = Next(*at, end, site.ignored);
    }
    if (!at || rule.records[i + 1] >= table_.LookupCount()) continue;
    ApplyLookup(table_.GetLookup(rule.records[i + 1]), {*at, end, 0, site.depth + 1});
    end = glyphs_.Size() - beyond;
  }
  return end;
}

Applied LayoutRun::ApplyContext(const Subtable& subtable, bool chaining, const Site& site) {
  constexpr uint16_t kByGlyph = 1, kByClass = 2, kByCoverage = 3;
  const ByteView data = subtable.data;
  const uint16_t format = subtable.Format();
  const uint32_t first = glyphs_[site.at].glyph;
  if (format == kByCoverage) {
    const Rule rule(data, 2, chaining, 1);
    if (!CoverageIndex(rule.firstCoverage, first)) return std::nullopt;
    return ApplyRule(rule, site, [&](Sequence, uint16_t offset, uint32_t glyph) {
      return CoverageIndex(data.From(offset), glyph).has_value();
    });
  }
  if (format != kByGlyph && format != kByClass) return std::nullopt;
  const auto covered = CoverageIndex(subtable.Coverage(), first);
  if (!covered) return std::nullopt;

  const auto keyOf = [&](Sequence sequence, uint32_t glyph) -> uint32_t {
    if (format == kByGlyph) return glyph;
    return ClassOf(Follow(data, chaining ? 4 + 2 * size_t(sequence) : 4), glyph);
  };
  const WordArray sets(data, format == kByGlyph ? 4 : chaining ? 10 : 6);
  const uint32_t set = format == kByGlyph ? *covered : keyOf(kInput, first);
  if (set >= sets.Size() || sets.Table(set).Empty()) return std::nullopt;
  const WordArray rules(sets.Table(set), 0);
  for (size_t i = 0; i < rules.Size(); ++i) {
    const Applied next = ApplyRule(Rule(rules.Table(i), 0, chaining, 0), site,
                                   [&](Sequence sequence, uint16_t word, uint32_t glyph) {
                                     return word == keyOf(sequence, glyph);
                                   });
    if (next) return next;
  }
  return std::nullopt;
}

}  // namespace kerjet
