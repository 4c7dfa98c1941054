// Glyph access reverses substitution: it finds the glyphs from which a feature makes another one.
// Each feature becomes a row of mappings sorted by the glyph that they produce; the rows are a
// value of the font, which a purge deletes.
#include <algorithm>
#include <tuple>

#include "font_limits.h"
#include "opentype_layout.h"
#include "rearranged_components.h"
#include "substitution.h"
#include "translator.h"

namespace kerjet {
namespace {

// One substitution, read backwards. Only the length of `input` tells a ligature from the other
// kinds, and MergeLookup may replace `output` by what a later lookup makes of it.
struct Mapping {
  uint16_t output;
  Vector<uint16_t> input;  // one glyph, or a ligature's components
  int32_t alternate;       // from 2 on, or KJOTValueDefault
};

struct FeatureRow {
  // A binary search, which needs the mappings sorted by output as BuildRow leaves them. The span
  // is empty for a glyph that the feature doesn't make.
  std::span<const Mapping> Producing(uint32_t glyph) const {
    return {std::ranges::lower_bound(mappings, glyph, {}, &Mapping::output),
            std::ranges::upper_bound(mappings, glyph, {}, &Mapping::output)};
  }

  uint32_t tag = 0;
  // AppendTracedCodes compares these to find the features that come earlier. A row without one is
  // neither traced nor used for tracing.
  std::optional<uint16_t> lastLookup;  // only if the feature's lookups are consecutive
  Vector<Mapping> mappings;
};

// The input sequences of mappings, to find mappings that no text can reach: once "f f" has become a
// ligature, "f f i" doesn't occur any more.
class Inputs {
 public:
  void Add(const Mapping& mapping) { inputs_.insert({mapping.input, true}); }
  // Tries each beginning of the sequence, the whole included: for "f f i" these are "f", "f f" and
  // "f f i".
  bool HoldStartOf(const Vector<uint16_t>& glyphs, size_t from = 0) const {
    const auto start = glyphs.begin() + from;
    const size_t longest = std::min(glyphs.size() - from, kLongestTried);
    for (size_t length = 1; length <= longest; ++length) {
      if (inputs_.contains(Vector<uint16_t>(start, start + length))) return true;
    }
    return false;
  }
  // Also finds runs that start further on, such as "f f" within "a f f".
  bool HoldPartOf(const Vector<uint16_t>& glyphs) const {
    for (size_t from = 0; from < glyphs.size(); ++from) {
      if (HoldStartOf(glyphs, from)) return true;
    }
    return false;
  }

 private:
  static constexpr size_t kLongestTried = 16;  // only damaged fonts have longer ones

  Map<Vector<uint16_t>, bool> inputs_;
};

// Nothing when the lookup is of a kind that can't be reversed.
std::optional<Vector<Mapping>> MappingsOf(const Lookup& lookup, const GDEFTable& classes,
                                          WorkBudget& budget) {
  const auto ignores = [&](uint32_t glyph) {
    return lookup.Ignores(glyph, classes.ClassFlag(glyph));
  };
  Vector<Mapping> mappings;
  // Shared by all subtables, since a lookup applies the first subtable that covers a glyph.
  HashSet<uint16_t> taken;  // by an earlier subtable
  Inputs ligatures;
  for (const auto& [subtable, glyphs] : lookup.Parts()) {
    const bool single = subtable.type == kSingleSubstitution;
    const bool alternate = subtable.type == kAlternateSubstitution;
    // Gives up the mappings collected so far as well, because a partly reversed lookup would give
    // wrong sources.
    if (!single && !alternate && subtable.type != kLigatureSubstitution) return std::nullopt;
    if (subtable.Format() < 1 || subtable.Format() > (single ? 2 : 1)) return std::nullopt;
    ForEachCovered(subtable.Coverage(), [&, &subtable = subtable](uint16_t glyph, uint32_t index) {
      budget.Spend();
      if (ignores(glyph)) return;
      // The glyph is taken even if its substitute turns out to be itself, so a later subtable
      // can't map it any more.
      if ((single || alternate) && !taken.insert(glyph).second) return;
      if (single) {
        const uint16_t output = SingleSubstitute(subtable, glyph, index).value_or(glyph);
        if (output != glyph) mappings.push_back({output, {glyph}, KJOTValueDefault});
        return;
      }
      const WordArray array = ArrayOfCovered(subtable, index).value_or(WordArray());
      budget.Spend(array.Size());
      for (uint32_t i = 0; i < array.Size(); ++i) {
        if (alternate) {
          // The first alternate is the feature's default, and the following ones are numbered 2, 3
          // and so on.
          mappings.push_back({array[i], {glyph}, i ? int32_t(i) + 1 : KJOTValueDefault});
          continue;
        }
        const Ligature ligature(array.Table(i));
        budget.Spend(ligature.laterComponents.Size());
        Mapping mapping{ligature.glyph, {glyph}, KJOTValueDefault};
        for (size_t k = 0; k < ligature.laterComponents.Size(); ++k) {
          mapping.input.push_back(ligature.laterComponents[k]);
        }
        // A ligature is matched with ignored glyphs left out, so one that needs such a glyph can't
        // occur. The second test depends on the font's order: "f f i" is kept if it comes before
        // "f f", and dropped if it comes after.
        if (std::ranges::any_of(mapping.input, ignores) || ligatures.HoldStartOf(mapping.input))
          continue;
        ligatures.Add(mapping);
        mappings.push_back(std::move(mapping));
      }
    });
  }
  lookup.CheckWhole();
  return mappings;
}

// Of two lookups that map one glyph the earlier wins; a later one that maps the output of an
// earlier one continues that mapping.
void MergeLookup(Vector<Mapping>& row, Vector<Mapping> later) {
  HashSet<uint16_t> mapped;
  for (const Mapping& mapping : row) {
    if (mapping.input.size() == 1) mapped.insert(mapping.input[0]);
  }
  HashMap<uint16_t, uint16_t> continuation;
  for (const Mapping& mapping : later) {
    // emplace keeps the first mapping of a glyph, so an alternate substitution continues with its
    // default and not with its other choices.
    if (mapping.input.size() == 1) continuation.emplace(mapping.input[0], mapping.output);
  }
  for (Mapping& mapping : row) {
    const auto next = continuation.find(mapping.output);
    // With a to b in the row and b to c in the later lookup, the row now maps a to c. The mapping
    // from b to c is added below as well, for text that has b from the start.
    if (mapping.input.size() == 1 && next != continuation.end()) mapping.output = next->second;
  }
  Inputs earlier;
  // Holds single glyphs too: once an earlier lookup replaces a, a later ligature that contains a
  // is dropped.
  for (const Mapping& mapping : row) earlier.Add(mapping);
  for (Mapping& mapping : later) {
    const bool isReached = mapping.input.size() > 1 ? !earlier.HoldPartOf(mapping.input)
                                                    : !mapped.contains(mapping.input[0]);
    if (isReached) row.push_back(std::move(mapping));
  }
}

FeatureRow BuildRow(const LayoutTable& table, KJFontDict& font, uint32_t tag) {
  FeatureRow row;
  row.tag = tag;
  const Vector<Feature> features = table.SelectLangSys(nullptr, nullptr, font).features;
  if (const auto feature = std::ranges::find(features, tag, &Feature::tag);
      feature != features.end()) {
    Vector<uint16_t> lookups;
    for (size_t i = 0; i < feature->lookups.Size(); ++i) {
      if (feature->lookups[i] < table.LookupCount()) lookups.push_back(feature->lookups[i]);
    }
    // Lookups are applied in the order of their indices, however the feature lists them, and
    // MergeLookup relies on getting the earlier ones first.
    std::ranges::sort(lookups);
    lookups.erase(std::unique(lookups.begin(), lookups.end()), lookups.end());
    WorkBudget budget(0);
    for (uint16_t index : lookups) {
      auto mappings = MappingsOf(table.GetLookup(index, budget), table.Classes(), budget);
      // One lookup that can't be reversed empties the row of the whole feature. Without
      // `lastLookup` it takes no part in tracing either.
      if (!mappings) return {tag, {}, {}};
      // MergeLookup goes through the whole row again for each lookup, so the row's length is
      // charged each time.
      budget.Spend(row.mappings.size());
      MergeLookup(row.mappings, std::move(*mappings));
    }
    // Without duplicates, 4, 5, 6 passes because 6 - 4 + 1 is 3; 4, 6 gives 3 for two lookups and
    // fails.
    if (!lookups.empty() && size_t(lookups.back() - lookups.front()) + 1 == lookups.size()) {
      row.lastLookup = lookups.back();
    }
  } else if (features.empty() || tag == "vert"_tag) {
    // Each pair takes four bytes, the input glyph before its output. A table without features
    // gives these pairs for any tag.
    for (size_t at = 0; at < table.mortPairs.Size(); at += 4) {
      row.mappings.push_back(
          {table.mortPairs.U16(at + 2), {table.mortPairs.U16(at)}, KJOTValueDefault});
    }
  }
  // Producing needs the order by output. The rest decides what is reported first for one output:
  // single glyphs before ligatures, and defaults before numbered alternates.
  std::ranges::stable_sort(row.mappings, {}, [](const Mapping& mapping) {
    return std::tuple(mapping.output, mapping.input.size() > 1,
                      mapping.alternate != KJOTValueDefault, mapping.input[0]);
  });
  return row;
}

// The value of "kj_OTGAcc".
class OTGAcc final : public DictVal {
 public:
  // GlyphAccess keeps pointers to the rows, so adding a row must not move those already there.
  // Empty rows are kept too, which saves building them again.
  const FeatureRow& FindOrBuildRow(const LayoutTable& table, KJFontDict& font, uint32_t tag) {
    const auto found = rows_.find(tag);
    if (found != rows_.end()) return found->second;
    return rows_.emplace(tag, BuildRow(table, font, tag)).first->second;
  }

 private:
  Map<uint32_t, FeatureRow> rows_;
};

// One call of AccessGlyphs for one font. `component` is that font's part of a rearranged font's
// glyph ids.
class GlyphAccess {
 public:
  GlyphAccess(KJFontDict& font, Ref<LayoutTable> table, const KJOTAccessRequest& request,
              uint32_t component)
      : table_(std::move(table)),
        cache_(font.Get<OTGAcc>(key::kj_OTGAcc)),
        request_(request),
        component_(component) {
    if (!cache_) font.DefineVal(key::kj_OTGAcc, cache_ = MakeRef<OTGAcc>(), true);
    const auto add = [&](uint32_t tag) {
      const FeatureRow* row = &cache_->FindOrBuildRow(*table_, font, tag);
      // A tag that is requested twice leads to the same row, so comparing pointers is enough to
      // report it once.
      if (std::ranges::find(rows_, row) == rows_.end()) rows_.push_back(row);
    };
    for (int32_t i = 0; i < request.count; ++i) add(TagAt(request.tags, size_t(i)));
    if (request.count > 0) return;
    for (const Feature& feature : table_->SelectLangSys(nullptr, nullptr, font).features) {
      add(feature.tag);
    }
  }

  KJStatus AccessGlyph(uint32_t id) {
    if (id > kMaxGlyphIndex) return KJStatusOk;
    // The mappings work with glyph indices, the callers with ids. IdOf converts back before
    // anything is reported or translated.
    const uint32_t glyph = table_->Program().IndexOfGlyph(id);
    // "aalt" gathers the alternates of other features, so the more specific features are reported
    // and traced first. The others keep their order.
    std::stable_partition(rows_.begin(), rows_.end(),
                          [](auto* row) { return row->tag != "aalt"_tag; });
    for (const FeatureRow* row : rows_) {
      for (const Mapping& mapping : row->Producing(glyph)) {
        if (const KJStatus status = Report(*row, mapping)) {
          // A callback that asks to stop ends the search early, which isn't an error.
          return status == KJOTStopAccess ? KJStatusOk : status;
        }
      }
    }
    return KJStatusOk;
  }

  KJStatus EnumerateAll() const {
    for (const FeatureRow* row : rows_) {
      for (size_t i = 0; i < row->mappings.size(); ++i) {
        const uint16_t glyph = row->mappings[i].output;
        // Equal outputs are neighbours in a sorted row, so each glyph is reported once per
        // feature, though again for another feature that makes it.
        if (i > 0 && row->mappings[i - 1].output == glyph) continue;
        if (const KJStatus status = Call(glyph, {}, *row, KJOTValueDefault)) return status;
      }
    }
    return KJStatusOk;
  }

 private:
  // The feature and alternate by which a ligature's first component was reached. Its other
  // components must be reached by the same.
  struct Route {
    const FeatureRow* row = nullptr;
    int32_t alternate = 0;
  };

  uint32_t IdOf(uint16_t glyph) const {
    // The component goes into the upper 16 bits: glyph 5 of component 2 is 0x20005.
    return ComponentGlyphID(component_, table_->Program().GlyphOfIndex(glyph));
  }

  KJStatus Call(uint16_t glyph, std::span<const uint8_t> codes, const FeatureRow& row,
                int32_t alternate) const {
    return request_.callback(request_.userData, IdOf(glyph), codes.data(), codes.size(),
                             TagText(row.tag).data(), alternate);
  }

  KJStatus Report(const FeatureRow& row, const Mapping& mapping) {
    if (!request_.translator) {
      // Without a translator the callback gets the source glyph itself, and one id can't stand for
      // a ligature's several components.
      if (mapping.input.size() > 1) return KJStatusOk;
      return Call(mapping.input[0], {}, row, mapping.alternate);
    }
    Vector<uint8_t> codes;
    // A mapping is left out as a whole if one of its glyphs can't be traced back to codes.
    if (!AppendInputCodes(row, mapping, codes, 0)) return KJStatusOk;
    return Call(mapping.output, codes, row, mapping.alternate);
  }

  bool AppendInputCodes(const FeatureRow& row, const Mapping& mapping, Vector<uint8_t>& codes,
                        int depth) {
    // Belongs to this mapping alone; each level of the recursion starts with an open route.
    Route route;
    for (uint16_t glyph : mapping.input) {
      budget_.Spend();
      // A glyph's own code is preferred to tracing, and it leaves the route as it is. On failure
      // `codes` may hold the bytes of earlier components, which the callers discard.
      if (const CodeRun own = request_.translator->TranslateGlyph(IdOf(glyph), 0)) {
        for (uint8_t byte : own.Bytes()) codes.push_back(byte);
      } else if (!AppendTracedCodes(row, glyph, route, codes, depth)) {
        return false;
      }
    }
    return true;
  }

  // For a glyph without a code: the codes from which a feature that runs before `row` makes it.
  bool AppendTracedCodes(const FeatureRow& row, uint16_t glyph, Route& route,
                         Vector<uint8_t>& codes, int depth) {
    if (!row.lastLookup || depth >= kMaxLookupDepth) return false;
    const size_t length = codes.size();
    for (const FeatureRow* earlier : rows_) {
      // The last lookup falls with each step, so features can't lead back to each other in a
      // circle.
      if (!earlier->lastLookup || *earlier->lastLookup >= *row.lastLookup) continue;
      for (const Mapping& mapping : earlier->Producing(glyph)) {
        if (route.row && (route.row != earlier || route.alternate != mapping.alternate)) continue;
        // A glyph can map to itself when one lookup turns a into b and a later one b into a.
        // Tracing it would get no nearer to a code.
        if (mapping.input.size() == 1 && mapping.input[0] == glyph) return false;
        if (AppendInputCodes(*earlier, mapping, codes, depth + 1)) {
          route = {earlier, mapping.alternate};
          return true;
        }
        // Takes back what the failed attempt appended, but keeps the codes of the components
        // before this glyph.
        codes.resize(length);
      }
    }
    return false;
  }

  Ref<LayoutTable> table_;
  // Holds the rows that `rows_` points to, even if the font drops its value in the meantime.
  Ref<OTGAcc> cache_;
  const KJOTAccessRequest& request_;
  uint32_t component_;
  Vector<const FeatureRow*> rows_;
  WorkBudget budget_{0};
};

KJStatus AccessInComponent(KJFontDict& font, uint32_t component, uint32_t glyph,
                           const KJOTAccessRequest& request) {
  Ref<LayoutTable> table = GSUBTable(font);
  // A font without substitutions has nothing to report, which counts as success.
  if (!table) return KJStatusOk;
  GlyphAccess access(font, std::move(table), request, component);
  return glyph == KJOTAllGlyphs ? access.EnumerateAll() : access.AccessGlyph(glyph);
}

}  // namespace

Status AccessGlyphs(KJFontDict& font, uint32_t glyph, const KJOTAccessRequest& request) {
  if (font.technology() != Technology::Rearranged) {
    return Status(AccessInComponent(font, 0, glyph, request));
  }
  const auto program = font.Get<RearrangedComponents>(key::kj_rearrangedprogram);
  if (!program) return Status::BadFont;
  const bool all = glyph == KJOTAllGlyphs;
  for (uint32_t i = 0; i < program->Components().size(); ++i) {
    KJFontDict* component = program->Components()[i].font;
    if (!component || (!all && i != ComponentOfGlyph(glyph))) continue;
    // KJOTAllGlyphs must stay whole, because cutting it to 16 bits would turn it into an ordinary
    // glyph id.
    const uint32_t inComponent = all ? glyph : GlyphInComponent(glyph);
    if (const KJStatus status = AccessInComponent(*component, i, inComponent, request)) {
      return Status(status);
    }
  }
  return Status::Ok;
}

}  // namespace kerjet
