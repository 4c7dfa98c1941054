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
#include <numeric>
#include <utility>

#include "font_limits.h"

namespace kerjet {
namespace {

enum Sequence { kBacktrack, kInput, kLookahead };

// A place in 64 bits: mark | ligature, 15 bits | component or components, 16 | glyph, 16 | kIsPlace and
// kFollows, 16. The value is odd, unlike the address of a glyph map.
constexpr uint64_t kIsPlace = 0x4C47, kFollows = 0x10, kIsMark = uint64_t{1} << 63;
constexpr uint32_t kLigatureNumbers = 0x7FFF;  // far more than occur close together

uint64_t PlaceBits(uint64_t ligature, uint64_t components, uint32_t glyph) {
  return ligature << 48 | components << 32 | uint64_t{glyph & 0xFFFF} << 16 | kIsPlace;
}

}  // namespace

const void* SpareOfPlace(const LigaturePlace& place, uint32_t glyph) {
  if (place.ligature == 0 && !place.follows) return nullptr;
  const uint32_t number = place.ligature ? (place.ligature - 1) % kLigatureNumbers + 1 : 0;
  const uint64_t bits = place.IsMark() ? kIsMark | PlaceBits(number, place.component, glyph)
                                       : PlaceBits(number, place.components, glyph);
  return reinterpret_cast<const void*>(place.follows ? bits | kFollows : bits);
}

LigaturePlace PlaceOfSpare(const void* spare, uint32_t glyph) {
  const auto bits = reinterpret_cast<uintptr_t>(spare);
  const uint32_t ligature = bits >> 48 & kLigatureNumbers;
  const auto components = static_cast<uint16_t>(bits >> 32);
  const bool follows = bits & kFollows;
  if ((ligature == 0 && !follows) || components == 0 ||
      (bits & ~kIsMark & ~kFollows) != PlaceBits(ligature, components, glyph)) {
    return {};
  }
  return bits & kIsMark ? LigaturePlace{ligature, components, 1, follows}
                        : LigaturePlace{ligature, 0, components, follows};
}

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
    : table_(table), classes_(table.Classes()), budget_(run.size()) {
  for (uint32_t i = 0; i < run.size(); ++i) {
    const uint32_t glyph = table.Program().IndexOfGlyph(run[i].glyph);
    const LigaturePlace place = PlaceOfSpare(run[i].spare, glyph);
    glyphs_.Insert(
        i, {.glyph = glyph, .origin = i, .classFlag = classes_.ClassFlag(glyph), .place = place});
    present_.Add(glyph, glyph);
    ligatures_ = std::max(ligatures_, place.ligature);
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
    const Lookup& lookup = table_.GetLookup(planned.index, budget_);
    BeginLookup(lookup);
    if (!lookup.MayApplyTo(present_)) continue;
    value_ = planned.value;
    size_t at = 0;
    while (at < glyphs_.Size() && !finished_) {
      size_t end = planned.ranges.empty() ? glyphs_.Size() : at;
      while (end < glyphs_.Size() && planned.Reaches(glyphs_[end].origin)) ++end;
      if (end == at) ++at;
      // Counted from the run's end, the range's end isn't moved by substitutions.
      const size_t beyond = glyphs_.Size() - end;
      while (at + beyond < glyphs_.Size() && !finished_) {
        Applied next;
        if (lookup.MayApplyTo(glyphs_[at].glyph))
          next = ApplyLookup({lookup, at, glyphs_.Size() - beyond});
        at = next.value_or(at + 1);
      }
    }
  }
}

Applied LayoutRun::ApplyLookup(const Site& site) {
  budget_.Spend();
  if (IsIgnored(site.lookup, site.at)) return std::nullopt;
  after_.clear();
  before_.clear();
  for (const Lookup::Part& part : site.lookup.Parts()) {
    if (!part.glyphs.MayContain(glyphs_[site.at].glyph)) continue;
    budget_.Spend();
    if (const Applied next = ApplySubtable(part.subtable, site)) return next;
  }
  site.lookup.CheckWhole();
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
  const size_t end = (later ? After(site, later) : site.at) + 1;
  if (rule.records.Size() == 0) return end;
  Vector<size_t> input = {site.at};
  input.insert(input.end(), after_.begin(), after_.begin() + ptrdiff_t(later));
  return ApplyRecords(rule, site, std::move(input));
}

// Runs the rule's lookups on the input sequence; answers its new end. Each lookup begins in the
// sequence, and may consume glyphs behind it. The sequence stays as it was matched, even if
// replaced glyphs would be ignored by now. Only glyphs that a lookup adds or consumes after its own
// position are added or removed.
size_t LayoutRun::ApplyRecords(const Rule& rule, const Site& site, Vector<size_t> input) {
  if (site.depth >= kMaxLookupDepth) throw platform::DamagedData();
  const size_t beyondSite = glyphs_.Size() - site.end;
  size_t end = input.back() + 1;
  for (size_t i = 0; i < rule.records.Size() && !finished_; i += 2) {
    budget_.Spend();
    const size_t number = rule.records[i], before = glyphs_.Size();
    if (number >= input.size() || input[number] + beyondSite >= before) continue;
    if (rule.records[i + 1] >= table_.LookupCount()) continue;
    const size_t at = input[number];
    const Lookup& lookup = table_.GetLookup(rule.records[i + 1], budget_);
    ApplyLookup({lookup, at, before - beyondSite, site.depth + 1});
    if (glyphs_.Size() == before) continue;

    budget_.Spend(input.size());
    const size_t oldEnd = end;
    end = std::max(end + glyphs_.Size(), at + before) - before;
    const auto next = input.begin() + ptrdiff_t(number) + 1;
    if (end > oldEnd) {
      const auto added = input.insert(next, end - oldEnd, 0);
      std::iota(added, added + ptrdiff_t(end - oldEnd), at + 1);
      for (auto rest = added + ptrdiff_t(end - oldEnd); rest != input.end(); ++rest)
        *rest += end - oldEnd;
    } else {
      const auto taken = std::min(ptrdiff_t(oldEnd - end), input.end() - next);
      for (auto rest = input.erase(next, next + taken); rest != input.end(); ++rest)
        *rest -= oldEnd - end;
    }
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
