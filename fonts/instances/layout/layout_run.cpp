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
#include <bit>
#include <utility>

#include "font_limits.h"

namespace kerjet {
namespace {

enum Sequence { kBacktrack, kInput, kLookahead };

struct PlaceInRun {
  size_t at;
  LigaturePlace place;
};

// Substitution and positioning are calls of their own, and between them the host keeps nothing but
// glyphs. So the runs with marks on ligatures are remembered here, by a digest of font and glyphs.
struct RememberedRuns {
  void Store(uint64_t digest, Vector<PlaceInRun> places) {
    constexpr size_t kMostPlaces = 1 << 16;
    runs.erase(digest);  // the latest run counts
    if (places.empty()) return;
    if ((placeCount += places.size()) > kMostPlaces) {
      runs.clear();
      placeCount = places.size();
    }
    runs.emplace(digest, std::move(places));
  }

  HashMap<uint64_t, Vector<PlaceInRun>> runs;
  size_t placeCount = 0;  // stored since `runs` was empty
};
constinit EngineLocal<RememberedRuns> rememberedRuns;

uint64_t DigestOf(const FontProgram& program, const GlyphBuffer& glyphs) {
  constexpr uint64_t kMultiplier = 0x9E3779B97F4A7C15;
  uint64_t digest = reinterpret_cast<uintptr_t>(&program);
  for (size_t i = 0; i < glyphs.Size(); ++i) {
    digest = (std::rotl(digest, 23) ^ glyphs[i].glyph) * kMultiplier;
  }
  return digest;
}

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
    glyphs_.Insert(i, {glyph, i, classes_.ClassFlag(glyph)});
  }
  if (!rememberedRuns.IfMade()) return;
  const auto known = rememberedRuns->runs.find(DigestOf(table.Program(), glyphs_));
  if (known == rememberedRuns->runs.end()) return;
  for (const auto& [at, place] : known->second) {
    if (at >= glyphs_.Size()) continue;
    glyphs_[at].place = place;
    ligatures_ = std::max(ligatures_, place.ligature);
  }
}

void LayoutRun::RememberMarksOnLigatures() const {
  Vector<PlaceInRun> places;
  for (size_t i = 0; ligatures_ > 0 && i < glyphs_.Size(); ++i) {
    if (glyphs_[i].place.ligature) places.push_back({i, glyphs_[i].place});
  }
  const bool hasMarks =
      std::ranges::any_of(places, [](const PlaceInRun& p) { return p.place.IsMark(); });
  if (hasMarks || rememberedRuns.IfMade()) {
    rememberedRuns->Store(DigestOf(table_.Program(), glyphs_),
                          hasMarks ? std::move(places) : Vector<PlaceInRun>());
  }
}

size_t LayoutRun::After(const Site& site, size_t distance) {
  while (after_.size() < distance) {
    size_t at = after_.empty() ? site.at : after_.back();
    if (at != kNoGlyph) {
      do {
        budget_.Spend();
        ++at;
      } while (at < glyphs_.Size() && IsIgnored(site.lookup, at));
    }
    after_.push_back(at < glyphs_.Size() ? at : kNoGlyph);
  }
  return after_[distance - 1];
}

size_t LayoutRun::Before(const Site& site, size_t distance) {
  while (before_.size() < distance) {
    size_t at = before_.empty() ? site.at : before_.back();
    if (at != kNoGlyph) {
      do {
        budget_.Spend();
        --at;  // from 0 to kNoGlyph
      } while (at != kNoGlyph && IsIgnored(site.lookup, at));
    }
    before_.push_back(at);
  }
  return before_[distance - 1];
}

bool LayoutRun::Joins(const Site& site, size_t at) const {
  const LigaturePlace &first = glyphs_[site.at].place, &other = glyphs_[at].place;
  if (first.IsMark()) {
    return other.ligature == first.ligature && other.component == first.component;
  }
  return !other.IsMark() || other.ligature == first.ligature;
}

void LayoutRun::ApplyLookups(std::span<const PlannedLookup> plan) {
  for (const PlannedLookup& planned : plan) {
    const Lookup lookup = table_.GetLookup(planned.index, classes_);
    value_ = planned.value;
    size_t at = 0;
    while (at < glyphs_.Size() && !finished_) {
      size_t end = planned.ranges.empty() ? glyphs_.Size() : at;
      while (end < glyphs_.Size() && planned.Reaches(glyphs_[end].origin)) ++end;
      if (end == at) ++at;
      // Counted from the run's end, the range's end isn't moved by substitutions.
      const size_t beyond = glyphs_.Size() - end;
      while (at + beyond < glyphs_.Size() && !finished_) {
        at = ApplyLookup({lookup, at, glyphs_.Size() - beyond}).value_or(at + 1);
      }
    }
  }
}

Applied LayoutRun::ApplyLookup(const Site& site) {
  budget_.Spend();
  if (IsIgnored(site.lookup, site.at)) return std::nullopt;
  after_.clear();
  before_.clear();
  for (size_t i = 0; i < site.lookup.SubtableCount(); ++i) {
    budget_.Spend();
    if (const Applied next = ApplySubtable(site.lookup.GetSubtable(i), site)) return next;
  }
  return std::nullopt;
}

// Calls matches(sequence, word, glyph).
template <typename Matches>
Applied LayoutRun::ApplyRule(const Rule& rule, const Site& site, Matches matches) {
  const size_t later = rule.laterInput.Size();
  const auto matchesAll = [&](Sequence sequence, const WordArray& words) {
    for (size_t i = 0; i < words.Size(); ++i) {
      budget_.Spend();
      const size_t at = sequence == kBacktrack ? Before(site, i + 1)
                        : sequence == kInput   ? After(site, i + 1)
                                               : After(site, later + i + 1);
      if (at == kNoGlyph || !matches(sequence, words[i], glyphs_[at].glyph)) return false;
      if (sequence == kInput && (at >= site.end || !Joins(site, at))) return false;
    }
    return true;
  };
  budget_.Spend();
  if (!matchesAll(kInput, rule.laterInput) || !matchesAll(kBacktrack, rule.backtrack) ||
      !matchesAll(kLookahead, rule.lookahead)) {
    return std::nullopt;
  }
  return ApplyRecords(rule, site, (later ? After(site, later) : site.at) + 1);
}

// Runs the rule's lookups on the input sequence, which ends before `end`; answers its new end. Each
// begins in the sequence, and may take up glyphs behind it.
size_t LayoutRun::ApplyRecords(const Rule& rule, const Site& site, size_t end) {
  if (site.depth >= kMaxLookupDepth) throw platform::DamagedData();
  const size_t beyond = glyphs_.Size() - end, beyondSite = glyphs_.Size() - site.end;
  for (size_t i = 0; i < rule.records.Size() && site.at < end && !finished_; i += 2) {
    budget_.Spend();
    // An earlier record may have changed what follows.
    after_.clear();
    const size_t at = rule.records[i] ? After(site, rule.records[i]) : site.at;
    if (at >= end || rule.records[i + 1] >= table_.LookupCount()) continue;
    const Lookup lookup = table_.GetLookup(rule.records[i + 1], classes_);
    ApplyLookup({lookup, at, glyphs_.Size() - beyondSite, site.depth + 1});
    end = std::max(glyphs_.Size(), at + beyond) - beyond;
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
