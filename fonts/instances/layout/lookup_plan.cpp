// A lookup that several features name with one value runs once, over the union of their ranges.
#include "lookup_plan.h"

#include <algorithm>
#include <utility>

namespace kerjet {
namespace {

void MergeRanges(Vector<KJOTRange>& ranges) {
  std::ranges::sort(ranges, {}, &KJOTRange::start);
  size_t last = 0;
  for (const KJOTRange range : ranges) {
    if (range.start > ranges[last].end + 1) ranges[++last] = range;
    ranges[last].end = std::max(ranges[last].end, range.end);
  }
  ranges.resize(last + 1);
}

}  // namespace

bool PlannedLookup::Reaches(uint32_t position) const {
  if (ranges.empty()) return true;
  const auto at = static_cast<int32_t>(position);
  const auto range = std::ranges::lower_bound(ranges, at, {}, &KJOTRange::end);
  return range != ranges.end() && range->start <= at;
}

std::optional<Vector<PlannedLookup>> PlanLookups(const LayoutTable& table, KJFontDict& font,
                                                 const KJOTRequest& request, size_t glyphCount) {
  const LangSys langSys = table.SelectLangSys(request.script, request.language, font);
  const KJOTRange wholeRun{0, static_cast<int32_t>(glyphCount) - 1};
  Map<std::pair<uint16_t, int32_t>, Vector<KJOTRange>> chosen;
  WorkBudget budget(0);
  bool matched = false;
  const auto add = [&](const Feature& feature, int32_t value, KJOTRange range) {
    matched = true;
    range = {std::max(range.start, 0), std::min(range.end, wholeRun.end)};
    if (range.start > range.end) return;
    budget.Spend(feature.lookups.Size());
    for (size_t i = 0; i < feature.lookups.Size(); ++i) {
      const uint16_t index = feature.lookups[i];
      if (index < table.LookupCount()) chosen[{index, value}].push_back(range);
    }
  };

  if (langSys.required) add(*langSys.required, KJOTValueDefault, wholeRun);
  for (int32_t i = 0; i < request.count; ++i) {
    for (const Feature& feature : langSys.features) {
      if (feature.tag != TagAt(request.tags, size_t(i))) continue;
      add(feature, request.values ? request.values[i] : KJOTValueDefault,
          request.ranges ? request.ranges[i] : wholeRun);
    }
  }
  if (!matched) return std::nullopt;

  Vector<PlannedLookup> plan;
  for (auto& [lookup, ranges] : chosen) {
    MergeRanges(ranges);
    if (ranges[0].start == 0 && ranges[0].end == wholeRun.end) ranges.clear();
    plan.push_back({lookup.first, lookup.second, std::move(ranges)});
  }
  return plan;
}

}  // namespace kerjet
