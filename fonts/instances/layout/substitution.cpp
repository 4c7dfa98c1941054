// Substitution works on a copy of the run, which goes back to the caller when all lookups have run
// and the result fits.
#include "substitution.h"

#include <algorithm>
#include <utility>

#include "blank_glyphs.h"
#include "layout_run.h"
#include "opentype_layout.h"
#include "string_decoder.h"

namespace kerjet {
namespace {

// Marks a listing request. CountGSUBAlternates passes it as the feature value and keeps just the
// lookups planned with it. Since it is below 1, Alternate would refuse it as an ordinary choice.
constexpr int32_t kValueListAlternates = -2;
// A run may grow to this many times its length, and a short one to the least limit.
constexpr size_t kMaxGrowth = 64, kLeastLengthLimit = 16384;

// LayoutRun walks the glyphs and hands each candidate place to ApplySubtable. A rule that applies
// returns the index just behind its output, and an empty result means that it left the glyphs
// alone. Each rule must keep the glyph, its class flag, its origin and its ligature place in step,
// because later rules read them.
class SubstitutionRun final : public LayoutRun {
 public:
  // Up to 256 glyphs the fixed limit holds: 100 glyphs may grow to 16384, not just 6400. A run of
  // 300 may reach 19200.
  SubstitutionRun(const LayoutTable& table, std::span<const KJGlyphEntry> run)
      : LayoutRun(table, run),
        results(run.size()),
        lengthLimit_(std::max(kLeastLengthLimit, kMaxGrowth * run.size())) {}

  // Sized once for the input and never grown. Glyphs move during the lookups, so they find their
  // byte through `origin`.
  Vector<uint8_t> results;  // by input position
  bool listing = false;     // kValueListAlternates fills `listed` and ends the lookups
  // Holds glyph indices of the font, which CountGSUBAlternates turns into glyph ids at the end.
  Vector<uint16_t> listed;

 private:
  // Context types go to the base class first, as they don't share the coverage and array layout
  // that the rest of this method reads.
  Applied ApplySubtable(const Subtable& subtable, const Site& site) override {
    if (subtable.type == kContextSubstitution || subtable.type == kChainingSubstitution) {
      return ApplyContext(subtable, subtable.type == kChainingSubstitution, site);
    }
    if (subtable.type < kSingleSubstitution || subtable.type > kLigatureSubstitution) return {};
    const auto covered = CoverageIndex(subtable.Coverage(), glyphs_[site.at].glyph);
    if (!covered) return {};
    if (subtable.type == kSingleSubstitution) return Single(subtable, *covered, site.at);
    // Single has to be dealt with before this step: its subtable holds a delta or plain glyphs
    // where the other types hold offsets to arrays.
    const auto array = ArrayOfCovered(subtable, *covered);
    if (!array) return {};
    if (subtable.type == kAlternateSubstitution) return Alternate(*array, site.at);
    // Sequences and ligatures offer no numbered choice, so a value such as 3 leaves them
    // unapplied. This also keeps them from changing the glyph while alternates are being listed.
    if (!IsPlainChoice()) return {};
    return subtable.type == kMultipleSubstitution ? Multiple(*array, site.at)
                                                  : Ligate(*array, site);
  }

  bool IsPlainChoice() const { return value_ == KJOTValueDefault || value_ == 1; }
  bool IsListing() const { return listing && value_ == kValueListAlternates; }

  // Flags are joined with OR, so a glyph that is first substituted and then absorbed shows both.
  // Inserted glyphs report nothing: they share their origin with the first glyph of their
  // sequence, which speaks for it.
  void Report(size_t at, uint8_t result) {
    if (!glyphs_[at].inserted) results[glyphs_[at].origin] |= result;
  }

  // The class flag must be renewed with the glyph, because PlaceMarks tells marks from letters by
  // it. The old glyph isn't taken out of `present_` here.
  size_t Replace(size_t at, uint16_t glyph, uint8_t result) {
    glyphs_[at].glyph = glyph;
    present_.Add(glyph, glyph);
    glyphs_[at].classFlag = classes_.ClassFlag(glyph);
    Report(at, result);
    return at + 1;
  }

  Applied Single(const Subtable& subtable, uint32_t covered, size_t at) {
    const auto substitute = SingleSubstitute(subtable, glyphs_[at].glyph, covered);
    if (!substitute) return {};
    if (IsPlainChoice()) return Replace(at, *substitute, KJOTSubstituted);
    // A single substitution counts as a list of one alternate when listing. The glyph itself stays
    // unchanged.
    if (!IsListing()) return {};
    listed = {*substitute};
    finished_ = true;
    return at + 1;
  }

  Applied Alternate(const WordArray& alternates, size_t at) {
    // An empty list doesn't end the listing. Control falls through, the negative value fails the
    // range check below, and a later subtable or lookup can still supply alternates.
    if (IsListing() && alternates.Size() > 0) {
      for (size_t i = 0; i < alternates.Size(); ++i) listed.push_back(alternates[i]);
      finished_ = true;
      return at + 1;
    }
    // Choices count from 1. With five alternates, value 3 takes alternates[2] and reports a later
    // alternate, while 0 and 6 leave the glyph alone. The mixed-sign comparison needs cmp_greater
    // to avoid a conversion.
    const int32_t number = value_ == KJOTValueDefault ? 1 : value_;
    if (number < 1 || std::cmp_greater(number, alternates.Size())) return {};
    return Replace(at, alternates[size_t(number) - 1],
                   number == 1 ? KJOTSubstituted : KJOTLaterAlternate);
  }

  Applied Multiple(const WordArray& sequence, size_t at) {
    if (sequence.Size() == 0) {
      // The report must come before the erasure, after which `at` names the next glyph. For the
      // same reason `at` is returned without a step forward.
      Report(at, KJOTAbsorbed);
      glyphs_.Erase(at, 1);
      return at;
    }
    // Checked before anything changes. The sum counts the replaced glyph too, so the limit is met
    // one glyph early: 10 glyphs and a sequence of 3 count as 13, though 12 result.
    if (glyphs_.Size() + sequence.Size() > lengthLimit_) throw platform::DamagedData();
    budget_.Spend(sequence.Size());
    Replace(at, sequence[0], sequence.Size() == 1 ? KJOTSubstituted : KJOTExpanded);
    const uint32_t origin = glyphs_[at].origin;
    LigaturePlace place = glyphs_[at].place;
    // The added glyphs keep the ligature place of the first one but are marked as following it.
    place.follows = true;
    for (size_t i = 1; i < sequence.Size(); ++i) {
      glyphs_.Insert(at + i, {.glyph = sequence[i],
                              .origin = origin,
                              .classFlag = classes_.ClassFlag(sequence[i]),
                              .inserted = true,
                              .place = place});
      present_.Add(sequence[i], sequence[i]);
    }
    return at + sequence.Size();
  }

  // Ligatures are tried in table order and the first full match wins, so a short one listed ahead
  // of a longer one with the same beginning hides it.
  Applied Ligate(const WordArray& ligatures, const Site& site) {
    for (size_t i = 0; i < ligatures.Size(); ++i) {
      const Ligature ligature(ligatures.Table(i));
      const size_t later = ligature.laterComponents.Size();
      size_t matched = 0;
      while (matched < later) {
        // The covered glyph is component 0 and has matched already, so the search starts with the
        // first glyph after it. After can pass over glyphs in between, which is why positions
        // aren't simply added.
        const size_t at = After(site, matched + 1);
        if (at >= site.end || glyphs_[at].glyph != ligature.laterComponents[matched] ||
            !Joins(site, at)) {
          break;
        }
        ++matched;
      }
      // Failed attempts are charged as well, so a large set of near matches also uses up the
      // budget.
      budget_.Spend(matched + 1);
      if (matched < later) continue;
      if (later == 0) return Replace(site.at, ligature.glyph, KJOTSubstituted);
      // Marks are placed while the joined letters still exist, since their old places and
      // positions are needed.
      PlaceMarks(site, later);
      const size_t last = After(site, later);
      // Erasing from the back keeps the positions of the earlier components valid. `last` is taken
      // beforehand because it can't be found once the components are gone.
      for (size_t k = later; k > 0; --k) {
        Report(After(site, k), KJOTAbsorbed);
        glyphs_.Erase(After(site, k), 1);
      }
      Replace(site.at, ligature.glyph, KJOTLigature);
      // With the first letter at 4, a mark at 5 and components at 6 and 7, `last` is 7 and `later`
      // is 2. The result is 6, just behind the ligature and its mark.
      return last + 1 - later;
    }
    return {};
  }

  // Assigns the marks between and behind the letters of a new ligature to their letters. The marks
  // then follow the ligature. A letter may itself be a ligature. Nothing changes if only marks were
  // joined, to a letter or to one another.
  void PlaceMarks(const Site& site, size_t later) {
    const auto isMark = [&](size_t at) { return glyphs_[at].classFlag == kMarkGlyph; };
    size_t marks = 0;
    for (size_t k = 1; k <= later; ++k) marks += isMark(After(site, k));
    if (marks == later) return;

    // A fresh number separates the marks of this ligature from those of ligatures formed earlier.
    const uint32_t number = ++ligatures_;
    size_t letters = 0, at = site.at;  // letters before the one at `at`
    for (size_t k = 1; k <= later + 1; ++k) {
      const LigaturePlace letter = glyphs_[at].place;
      const size_t next = k <= later ? After(site, k) : glyphs_.Size();
      while (++at < next) {
        LigaturePlace& mark = glyphs_[at].place;
        const bool isOwn = mark.IsMark() && mark.ligature == letter.ligature;
        if (k > later && !isOwn) break;  // marks behind the last letter stand on it anyway
        // Take a ligature of two letters joined with a single letter. A mark on the first letter
        // of the old ligature keeps component 1, and a mark behind the single letter gets 2 + 1 =
        // 3. A mark that doesn't belong to the old ligature goes to its last component.
        const size_t within =
            isOwn ? std::min(mark.component, letter.components) : letter.components;
        mark = {number, static_cast<uint16_t>(letters + within)};
      }
      letters += letter.components;
    }
    // Written last, because the first round of the loop still reads the old place of this glyph.
    glyphs_[site.at].place = {number, 0, static_cast<uint16_t>(letters)};
  }

  size_t lengthLimit_;
};

// The pairs are four bytes each, and the search needs them sorted by their first word. It returns
// the first record not below the glyph, so equality has to be tested before the second word is
// used.
void SubstituteFromMort(const LayoutTable& table, std::span<KJGlyphEntry> run) {
  for (KJGlyphEntry& entry : run) {
    const auto pair = RecordNotBelow(table.mortPairs, 4, 0, entry.glyph);
    if (pair && pair->U16(0) == entry.glyph) entry.glyph = pair->U16(2);
  }
}

// Works on font indices, while the run holds glyph ids, hence the conversion on both sides.
// Nothing is returned if the font has no source of vertical forms. A glyph without such a form, or
// a damaged table, yields the glyph's own index.
std::optional<uint16_t> VerticalForm(KJFontDict& font, uint16_t glyphIndex) try {
  const Ref<LayoutTable> table = GSUBTable(font);
  if (!table) return std::nullopt;
  KJGlyphEntry entry{};
  entry.glyph = table->Program().GlyphOfIndex(glyphIndex);
  KJOTRequest request{};
  request.tags = "vert";
  request.count = 1;
  int32_t count = 1, capacity = 1;
  const Status status = ApplyGSUBFeatures(&entry, count, capacity, font, request);
  // Absent alone doesn't mean failure: ApplyGSUBFeatures returns it even after it has replaced the
  // glyph from the mort pairs.
  if (status == Status::Absent && table->mortPairs.Empty()) return std::nullopt;
  return static_cast<uint16_t>(table->Program().IndexOfGlyph(entry.glyph));
} catch (const platform::DamagedData&) {
  return glyphIndex;
}

}  // namespace

std::optional<uint16_t> SingleSubstitute(const Subtable& subtable, uint32_t glyph,
                                         uint32_t coverageIndex) {
  // The delta is added modulo 65536, so glyph 5 with delta 0xFFFF becomes 4. The coverage index
  // plays no part in this format.
  if (subtable.Format() == 1) return static_cast<uint16_t>(glyph + subtable.data.U16(4));
  if (subtable.Format() != 2) return std::nullopt;
  const WordArray substitutes(subtable.data, 4);
  if (coverageIndex >= substitutes.Size()) return std::nullopt;
  return substitutes[coverageIndex];
}

std::optional<WordArray> ArrayOfCovered(const Subtable& subtable, uint32_t coverageIndex) {
  if (subtable.Format() != 1) return std::nullopt;
  const WordArray arrays(subtable.data, 4);
  if (coverageIndex >= arrays.Size()) return std::nullopt;
  return WordArray(arrays.Table(coverageIndex), 0);
}

// The first component is known from the coverage and isn't stored: a count of 3 means two words
// from offset 4. A count of 0 would wrap to a huge length, so the constructor throws before the
// object can be used.
Ligature::Ligature(ByteView table)
    : glyph(table.U16(0)), laterComponents(table, 4, table.U16(2) - 1u) {
  if (table.U16(2) == 0) throw platform::DamagedData();
}

// `count` goes in as the input length and comes out as the output length. If the result doesn't
// fit, `capacity` receives the needed length, while the run and `count` stay as they were.
// `resultFlags` needs one byte for each input glyph, not for each output glyph.
Status ApplyGSUBFeatures(KJGlyphEntry* run, int32_t& count, int32_t& capacity, KJFontDict& font,
                         const KJOTRequest& request) {
  const std::span input(run, size_t(count));
  if (request.resultFlags) std::fill_n(request.resultFlags, count, uint8_t{0});
  const Ref<LayoutTable> table = GSUBTable(font);
  if (!table) return Status::Absent;
  const Ref<LookupPlan> plan = PlanLookups(*table, font, request, input.size());
  if (!plan) {
    if (request.count > 0 && TagAt(request.tags) == "vert"_tag) SubstituteFromMort(*table, input);
    return Status::Absent;
  }

  SubstitutionRun work(*table, input);
  work.ApplyLookups(plan->lookups);
  const GlyphBuffer& glyphs = work.Glyphs();
  if (std::cmp_greater(glyphs.Size(), capacity)) {
    if (!std::in_range<int32_t>(glyphs.Size())) return Status::Refused;
    capacity = static_cast<int32_t>(glyphs.Size());
    return Status::TooSmall;
  }
  const FontProgram& program = table->Program();
  // The copy is needed because output can overtake input. If glyph 0 becomes two glyphs, run[1] is
  // overwritten before the next glyph fetches its entry from input position 1.
  const Vector<KJGlyphEntry> before(input.begin(), input.end());
  for (size_t i = 0; i < glyphs.Size(); ++i) {
    run[i] = before[glyphs[i].origin];
    // An id that the font lacks has no index of its own, and stays as it came.
    const bool isOther = glyphs[i].glyph != program.IndexOfGlyph(run[i].glyph);
    // An unchanged blank keeps its whole entry, including `spare`.
    if (!isOther && IsBlank(run[i])) continue;
    if (isOther) run[i].glyph = program.GlyphOfIndex(glyphs[i].glyph);
    run[i].spare = SpareOfPlace(glyphs[i].place, glyphs[i].glyph);
  }
  if (request.resultFlags) std::ranges::copy(work.results, request.resultFlags);
  count = static_cast<int32_t>(glyphs.Size());
  return Status::Ok;
}

// run[0] supplies the glyph and is overwritten by the first alternate, so the run needs one entry
// even with a capacity of 0. If the list doesn't fit, the run stays unchanged and `capacity`
// receives the needed size.
Status CountGSUBAlternates(KJGlyphEntry* run, int32_t& capacity, KJFontDict& font, const char* tag,
                           int32_t& alternates) {
  alternates = 0;
  const Ref<LayoutTable> table = GSUBTable(font);
  KJOTRequest request{};
  request.tags = tag ? tag : "aalt";
  request.count = 1;
  request.values = &kValueListAlternates;
  // Must stay ahead of the next steps, which use the table and the plan without testing them.
  if (FindGSUBFeature(font, request.tags, nullptr, nullptr) != Status::Ok) return Status::Absent;
  Vector<PlannedLookup> lookups = PlanLookups(*table, font, request, 1)->lookups;
  // Lookups with any other value would substitute the glyph rather than list its alternates.
  std::erase_if(lookups, [](const auto& lookup) { return lookup.value != kValueListAlternates; });

  SubstitutionRun work(*table, {run, 1});
  work.listing = true;
  work.ApplyLookups(lookups);
  alternates = static_cast<int32_t>(work.listed.size());
  if (alternates > capacity) {
    capacity = alternates;
    return Status::TooSmall;
  }
  for (size_t i = 0; i < work.listed.size(); ++i) {
    // The other fields of each entry come from the input glyph. Only the glyph id differs.
    run[i] = run[0];
    run[i].glyph = table->Program().GlyphOfIndex(work.listed[i]);
  }
  return Status::Ok;
}

// VerticalForm is reached only through this registration.
void StartLayout() {
  SetLayoutValueMakers();
  SetVerticalFormProc(VerticalForm);
}

}  // namespace kerjet
