// A lookup that several features name with one value runs once, over the union of their ranges.
#include "lookup_plan.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "layout_table.h"

namespace kerjet {
namespace {

struct ChosenLookup {
  // Sorting by this key puts entries of the same lookup and value side by side with their ranges
  // ascending by start, which the merging in MakePlan relies on.
  auto Key() const { return std::tuple(index, value, range.start); }
  bool IsSameLookup(const ChosenLookup& other) const {
    return index == other.index && value == other.value;
  }

  uint16_t index;
  int32_t value;
  KJOTRange range;
};

Ref<LookupPlan> MakePlan(const LayoutTable& table, KJFontDict& font, const KJOTRequest& request,
                         size_t glyphCount) {
  const LangSys langSys = table.SelectLangSys(request.script, request.language, font);
  const KJOTRange wholeRun{0, static_cast<int32_t>(glyphCount) - 1};
  Vector<ChosenLookup> chosen;
  // With no glyphs counted, only the budget's fixed steps remain. They bound the list when many
  // features, or a tag repeated in the request, name long lists of lookups; going over throws
  // DamagedData.
  WorkBudget budget(0);
  bool matched = false;
  const auto add = [&](const Feature& feature, int32_t value, KJOTRange range) {
    // Set before clipping, so a feature whose range misses the run still gives a plan, though an
    // empty one, and not null.
    matched = true;
    range = {std::max(range.start, 0), std::min(range.end, wholeRun.end)};
    if (range.start > range.end) return;
    budget.Spend(feature.lookups.Size());
    for (size_t i = 0; i < feature.lookups.Size(); ++i) {
      const uint16_t index = feature.lookups[i];
      if (index < table.LookupCount()) chosen.push_back({index, value, range});
    }
  };

  // The required feature runs whatever the request names, and by itself keeps the result from
  // being null.
  if (langSys.required) add(*langSys.required, KJOTValueDefault, wholeRun);
  for (int32_t i = 0; i < request.count; ++i) {
    for (const Feature& feature : langSys.features) {
      if (feature.tag != TagAt(request.tags, size_t(i))) continue;
      add(feature, request.values ? request.values[i] : KJOTValueDefault,
          request.ranges ? request.ranges[i] : wholeRun);
    }
  }
  if (!matched) return nullptr;

  std::ranges::sort(chosen, {}, &ChosenLookup::Key);
  const Ref<LookupPlan> made = MakeRef<LookupPlan>();
  LookupPlan& plan = *made;
  plan.ranges.reserve(chosen.size());  // `lookups` has spans of it, so it mustn't move
  for (size_t at = 0; at < chosen.size();) {
    const ChosenLookup& first = chosen[at];
    const size_t start = plan.ranges.size();
    for (; at < chosen.size() && chosen[at].IsSameLookup(first); ++at) {
      const KJOTRange range = chosen[at].range;
      // Ranges include their end, so neighbours join too: {0, 3} and {4, 9} become {0, 9}, while
      // {5, 9} would stay apart from {0, 3}.
      const bool touches = plan.ranges.size() > start && range.start <= plan.ranges.back().end + 1;
      if (!touches) plan.ranges.push_back(range);
      plan.ranges.back().end = std::max(plan.ranges.back().end, range.end);
    }
    std::span<const KJOTRange> ranges(plan.ranges.data() + start, plan.ranges.size() - start);
    // No ranges means the whole run. This also frees a plan made without request ranges from the
    // glyph count, so PlanLookups can reuse it for runs of other lengths.
    if (ranges[0].start == 0 && ranges[0].end == wholeRun.end) ranges = {};
    plan.lookups.push_back({first.index, first.value, ranges});
  }
  return made;
}

uint32_t TagOrNone(const char* tag) { return tag ? TagAt(tag) : 0; }

std::string_view TagsOf(const KJOTRequest& request) {
  return {request.tags, kTagSize * size_t(request.count)};
}

std::span<const int32_t> ValuesOf(const KJOTRequest& request) {
  return {request.values, request.values ? size_t(request.count) : 0};
}

}  // namespace

// Finds the first range that doesn't end before the position, then checks that it has begun. With
// {0, 3} and {6, 9}, position 4 finds {6, 9} and fails, while 7 passes.
bool PlannedLookup::Reaches(uint32_t position) const {
  if (ranges.empty()) return true;
  const auto at = static_cast<int32_t>(position);
  const auto range = std::ranges::lower_bound(ranges, at, {}, &KJOTRange::end);
  return range != ranges.end() && range->start <= at;
}

Ref<LookupPlan> PlanLookups(const LayoutTable& table, KJFontDict& font, const KJOTRequest& request,
                            size_t glyphCount) {
  // The cache key holds neither ranges nor glyph count. An empty run clips every range away, and
  // its plan without lookups would wrongly serve longer runs.
  if (request.ranges || glyphCount == 0) return MakePlan(table, font, request, glyphCount);
  Ref<LookupPlan> plan = table.plans.Find(request, font);
  if (plan) return plan;
  plan = MakePlan(table, font, request, glyphCount);
  constexpr size_t kMostLookups = 4096;  // of sound fonts
  if (plan && plan->lookups.size() <= kMostLookups) table.plans.Keep(request, font, plan);
  return plan;
}

bool PlanCache::Kept::IsFor(const KJOTRequest& request, const KJFontDict& font) const {
  // An unused slot has no plan and never matches. Absent values compare as an empty list, so they
  // don't match defaults that are spelled out.
  return plan && tags == TagsOf(request) && std::ranges::equal(values, ValuesOf(request)) &&
         script == TagOrNone(request.script) && language == TagOrNone(request.language) &&
         fontScript == font.script;
}

Ref<LookupPlan> PlanCache::Find(const KJOTRequest& request, const KJFontDict& font) const {
  for (const Kept& kept : kept_)
    if (kept.IsFor(request, font)) return kept.plan;
  return nullptr;
}

void PlanCache::Keep(const KJOTRequest& request, const KJFontDict& font, Ref<LookupPlan> plan) {
  const std::span values = ValuesOf(request);
  // Slots are filled in turn, so the ninth plan replaces the first, however often that was found.
  kept_[next_++ % kept_.size()] = {String(TagsOf(request)),
                                   {values.begin(), values.end()},
                                   TagOrNone(request.script),
                                   TagOrNone(request.language),
                                   font.script,
                                   std::move(plan)};
}

}  // namespace kerjet
