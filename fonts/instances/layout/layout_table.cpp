// The head of GSUB and GPOS. Offsets have 16 bits and count from the table that holds them.
//
//   header        version (4) | script list | feature list | lookup list
//   script list   count | {tag (4), script}...
//   script        default language system | count | {tag (4), language system}...
//   lang. system  reserved | required feature, or 0xFFFF | count | feature index...
//   feature list  count | {tag (4), feature}...
//   feature       parameters | count | lookup index...
//   lookup list   count | lookup...
//   lookup        type | flag | count | subtable... | mark set, if the flag says so
//
// The flag's bits 1 to 3 ignore classes of glyphs, and marks other than those of the set or, without
// one, of the attachment class in its high byte are ignored as well. Of GDEF, layout reads:
//
//   header        version (4) | glyph classes | - | - | mark attachment classes | mark sets
//   mark sets     format | count | coverage (4)...
#include "layout_table.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "font_queries.h"
#include "opentype_layout.h"

namespace kerjet {
namespace {

constexpr size_t kScriptListField = 4, kFeatureListField = 6, kLookupListField = 8;
constexpr size_t kTagRecordSize = 6;
constexpr uint16_t kSubstitutionExtension = 7, kPositioningExtension = 9;

// Formats 2 of coverage and of class definitions: count | {first glyph, last glyph, value}...
std::optional<ByteView> RangeOf(ByteView table, uint32_t glyph) {
  const auto range = RecordNotBelow(table.Array(4, table.U16(2), 6), 6, 2, glyph);
  return range && range->U16(0) <= glyph ? range : std::nullopt;
}

// Finds the table of a tag in count | {tag, offset}... at `countField`; empty when the tag isn't
// there.
ByteView FindTagged(ByteView list, size_t countField, uint32_t tag) {
  for (size_t i = 0, count = list.U16(countField); i < count; ++i) {
    const size_t record = countField + 2 + kTagRecordSize * i;
    if (list.U32(record) == tag) return Follow(list, record + kTagSize);
  }
  return {};
}

uint32_t ScriptTagOf(const KJFontDict& font) {
  switch (font.script) {
    case KJScriptJapanese:
      return "kana"_tag;
    case KJScriptTraditionalChinese:
    case KJScriptSimplifiedChinese:
      return "hani"_tag;
    case KJScriptKorean:
      return "hang"_tag;
    default:
      return "latn"_tag;
  }
}

// The one layout of 'mort' that is accepted: one chain with one subtable, which substitutes single
// glyphs in vertical text from a list of pairs.
//
//   version (4) | chains (4) | default flags (4) | length (4) | features | subtables
//   feature (12)... | length | coverage | flags (4) | format | unit size | units | (6) | pair...
ByteView VerticalPairsOfMort(ByteView mort) try {
  constexpr uint16_t kVerticalNoncontextual = 0x8004, kListOfPairs = 6, kPairSize = 4;
  constexpr size_t kHeadSize = 20, kFeatureSize = 12;
  if (!mort.Has(0, kHeadSize) || mort.U32(4) != 1 || mort.U16(18) != 1) return {};
  const ByteView subtable = mort.From(kHeadSize + kFeatureSize * mort.U16(16));
  if (subtable.U16(2) != kVerticalNoncontextual || subtable.U16(8) != kListOfPairs ||
      subtable.U16(10) != kPairSize) {
    return {};
  }
  const ByteView pairs = subtable.Array(20, subtable.U16(12), kPairSize);
  // Some fonts count the pair that ends the list.
  const bool hasEnd = !pairs.Empty() && pairs.U16(pairs.Size() - kPairSize) > kMaxGlyphIndex;
  return hasEnd ? pairs.Slice(0, pairs.Size() - kPairSize) : pairs;
} catch (const platform::DamagedData&) {
  return {};
}

Ref<DictVal> LoadGSUB(KJFontDict& font) {
  const Ref<FontProgram> program = GetFontProgram(font);
  if (!program) return {};
  const ByteView table = program->Tables().Table("GSUB"_tag);
  auto value = MakeRef<LayoutTable>(program, table, kSubstitutionExtension);
  value->mortPairs = VerticalPairsOfMort(program->Tables().Table("mort"_tag));
  if (table.Empty() && value->mortPairs.Empty()) return {};
  return value;
}

Ref<DictVal> LoadGPOS(KJFontDict& font) {
  const Ref<FontProgram> program = GetFontProgram(font);
  const ByteView table = program ? program->Tables().Table("GPOS"_tag) : ByteView();
  if (table.Empty()) return {};
  return MakeRef<LayoutTable>(program, table, kPositioningExtension);
}

Status FindFeature(const Ref<LayoutTable>& table, KJFontDict& font, const char* tag, char* tags,
                   int32_t* count) {
  if (!table) return Status::Absent;
  const Vector<Feature> features = table->SelectLangSys(nullptr, nullptr, font).features;
  if (features.empty()) return Status::Absent;
  if (tag) {
    return std::ranges::count(features, TagAt(tag), &Feature::tag) ? Status::Ok : Status::Absent;
  }
  if (!count) return Status::Refused;
  if (!tags) {
    *count = static_cast<int32_t>(features.size());
    return Status::Ok;
  }
  size_t listed = std::strlen(tags) / kTagSize;
  HashSet<uint32_t> known;
  for (size_t i = 0; i < listed; ++i) known.insert(TagAt(tags, i));
  for (const Feature& feature : features) {
    if (!known.insert(feature.tag).second) continue;
    if (std::cmp_greater_equal(listed, *count)) {
      *tags = '\0';
      *count = 0;
      return Status::TooSmall;
    }
    std::memcpy(tags + kTagSize * listed++, TagText(feature.tag).data(), kTagSize + 1);
  }
  *count = static_cast<int32_t>(listed);
  return Status::Ok;
}

}  // namespace

std::optional<ByteView> RecordNotBelow(ByteView records, size_t recordSize, size_t keyField,
                                       uint32_t glyph) {
  const size_t count = records.Size() / recordSize;
  size_t low = 0;
  for (size_t high = count; low < high;) {
    const size_t middle = (low + high) / 2;
    if (records.U16(middle * recordSize + keyField) < glyph) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low < count ? std::optional(records.From(low * recordSize)) : std::nullopt;
}

std::optional<uint32_t> CoverageIndex(ByteView coverage, uint32_t glyph) {
  if (coverage.Empty()) return std::nullopt;
  if (coverage.U16(0) == 1) {
    const ByteView glyphs = coverage.Array(4, coverage.U16(2), 2);
    const auto rest = RecordNotBelow(glyphs, 2, 0, glyph);
    if (rest && rest->U16(0) == glyph) return (glyphs.Size() - rest->Size()) / 2;
  } else if (coverage.U16(0) == 2) {
    if (const auto range = RangeOf(coverage, glyph)) return range->U16(4) + glyph - range->U16(0);
  }
  return std::nullopt;
}

uint16_t ClassOf(ByteView classDefinition, uint32_t glyph) {
  if (classDefinition.Empty()) return 0;
  if (classDefinition.U16(0) == 1) {
    const WordArray classes(classDefinition, 4);
    const uint32_t index = glyph - classDefinition.U16(2);
    if (index < classes.Size()) return classes[index];
  } else if (classDefinition.U16(0) == 2) {
    if (const auto range = RangeOf(classDefinition, glyph)) return range->U16(4);
  }
  return 0;
}

GDEFTable::GDEFTable(const FontProgram& program) {
  table_ = program.Tables().Table("GDEF"_tag);
  if (!table_.Empty()) classes_ = Follow(table_, 4);
  if (!classes_.Empty()) flags_.resize(program.GlyphCount(), kUnknown);
}

uint8_t GDEFTable::FindClassFlag(uint32_t glyph) const {
  constexpr uint8_t kFlagOfClass[] = {0, kBaseGlyph, kLigatureGlyph, kMarkGlyph};
  const uint16_t number = ClassOf(classes_, glyph);
  return number < std::size(kFlagOfClass) ? kFlagOfClass[number] : 0;
}

ByteView GDEFTable::MarkSet(size_t index) const {
  constexpr uint32_t kFirstVersionWithMarkSets = 0x10002;
  if (table_.Empty() || table_.U32(0) < kFirstVersionWithMarkSets) return {};
  const ByteView sets = Follow(table_, 12);
  if (sets.Empty() || index >= sets.U16(2)) return {};
  const uint32_t offset = sets.U32(4 + 4 * index);
  return offset ? sets.From(offset) : ByteView();
}

void GlyphDigest::Add(uint32_t first, uint32_t last) {
  for (size_t i = 0; i < kShifts.size(); ++i) {
    const uint32_t from = first >> kShifts[i], to = last >> kShifts[i];
    if (to - from >= 63) {
      words_[i] = ~uint64_t{};
    } else {  // the bits from one to the other, round the word's end if need be
      const uint64_t bits = (uint64_t{2} << (to - from)) - 1;
      words_[i] |= std::rotl(bits, static_cast<int>(from % 64));
    }
  }
}

void GlyphDigest::AddCoverage(ByteView coverage) {
  if (coverage.Empty()) return;
  const uint16_t format = coverage.U16(0);
  const uint32_t count = coverage.U16(2);
  for (uint32_t i = 0; i < count; ++i) {
    if (format == 1) Add(coverage.U16(4 + 2 * i), coverage.U16(4 + 2 * i));
    if (format != 2) continue;
    const uint32_t first = coverage.U16(4 + 6 * i), last = coverage.U16(4 + 6 * i + 2);
    if (first <= last) Add(first, last);
  }
}

Lookup::Lookup(ByteView lookup, uint16_t extensionType, const GDEFTable& classes,
               WorkBudget& budget)
    : type_(lookup.U16(0)),
      flags_(lookup.U16(2)),
      extensionType_(extensionType),
      classes_(classes) {
  const WordArray subtables(lookup, 4);
  if (flags_ & kHasMarkSet) markSet_ = classes.MarkSet(lookup.U16(subtables.End()));
  for (size_t i = 0; i < subtables.Size(); ++i) {
    try {
      parts_.push_back({FindSubtable(subtables.Table(i)), {}});
    } catch (const platform::DamagedData&) {
      damaged_ = true;
      glyphs_.AddEverything();
      return;
    }
    constexpr size_t kRecordsPerStep = 16;
    budget.Spend(1 + AddCoverage(parts_.back()) / kRecordsPerStep);
  }
}

// Adds the glyphs at which the subtable can apply to the filters. Answers the number of records
// read.
size_t Lookup::AddCoverage(Part& part) {
  size_t records = 0;
  try {
    const ByteView coverage = FirstCoverage(part.subtable);
    records = coverage.Empty() ? 0 : coverage.U16(2);
    part.glyphs.AddCoverage(coverage);
  } catch (const platform::DamagedData&) {
    part.glyphs.AddEverything();  // so that applying the subtable reports the damage
  }
  glyphs_.AddAll(part.glyphs);
  return records;
}

bool Lookup::IsSelectedMark(uint32_t glyph) const {
  if (flags_ & kHasMarkSet) return CoverageIndex(markSet_, glyph).has_value();
  return classes_.MarkAttachmentClass(glyph) == flags_ >> 8;
}

Subtable Lookup::FindSubtable(ByteView data) const {
  Subtable subtable{type_, data};
  if (type_ != extensionType_ || subtable.Format() != 1) return subtable;
  subtable = {data.U16(2), data.From(data.U32(4))};
  if (subtable.type == extensionType_) throw platform::DamagedData();
  return subtable;
}

// In both tables the types of contexts and chaining contexts come right before that of extensions.
ByteView Lookup::FirstCoverage(const Subtable& subtable) const {
  constexpr uint16_t kByCoverage = 3;
  const int typesToExtension = extensionType_ - subtable.type;
  const bool isContext = typesToExtension == 1 || typesToExtension == 2;
  if (!isContext || subtable.Format() != kByCoverage) return subtable.Coverage();
  if (typesToExtension == 2) return Follow(subtable.data, 6);
  return Follow(subtable.data, WordArray(subtable.data, 2).End() + 2);
}

const GDEFTable& LayoutTable::Classes() const {
  if (!classes_) classes_.emplace(*program_);
  return *classes_;
}

const Lookup& LayoutTable::GetLookup(size_t index, WorkBudget& budget) const {
  constexpr size_t kMostParts = 1 << 18;  // no font has a tenth of them
  if (lookups_.empty()) lookups_.resize(LookupCount());
  std::unique_ptr<const Lookup>& lookup = lookups_.at(index);
  if (!lookup) {
    if (partCount_ > kMostParts) throw platform::DamagedData();
    lookup =
        std::make_unique<const Lookup>(Lookups().Table(index), extensionType_, Classes(), budget);
    partCount_ += lookup->Parts().size();
  }
  return *lookup;
}

WordArray LayoutTable::Lookups() const {
  const ByteView list = table_.Empty() ? ByteView() : Follow(table_, kLookupListField);
  return list.Empty() ? WordArray() : WordArray(list, 0);
}

// A script without a record has the features that are for all scripts. Some fonts keep these under a
// misspelt tag, or under that of Latin.
ByteView LayoutTable::FindScript(const char* script, const KJFontDict& font) const {
  const ByteView scripts = table_.Empty() ? ByteView() : Follow(table_, kScriptListField);
  if (scripts.Empty()) return {};
  const uint32_t tag = script ? TagAt(script) : ScriptTagOf(font);
  ByteView found = FindTagged(scripts, 0, tag);
  if (found.Empty() && !script && tag == "kana"_tag) found = FindTagged(scripts, 0, "hani"_tag);
  // Hebrew gets no default: positions that aren't made for it put its points beside their letters.
  if (tag == "hebr"_tag && extensionType_ == kPositioningExtension) return found;
  for (const uint32_t general : {"DFLT"_tag, "dflt"_tag, "latn"_tag})
    if (found.Empty()) found = FindTagged(scripts, 0, general);
  return found;
}

LangSys LayoutTable::SelectLangSys(const char* script, const char* language,
                                   const KJFontDict& font) const {
  const ByteView systems = FindScript(script, font);
  if (systems.Empty()) return {};
  ByteView found = language ? FindTagged(systems, 2, TagAt(language)) : ByteView();
  if (found.Empty()) found = Follow(systems, 0);
  const bool hasOnlyOne = systems.U16(2) == 1;
  if (found.Empty() && !script && hasOnlyOne) found = Follow(systems, 4 + kTagSize);
  if (found.Empty()) return {};

  const ByteView list = Follow(table_, kFeatureListField);
  const auto featureAt = [&](size_t index) -> std::optional<Feature> {
    if (list.Empty() || index >= list.U16(0)) return std::nullopt;
    const size_t record = 2 + kTagRecordSize * index;
    return Feature{list.U32(record), WordArray(Follow(list, record + kTagSize), 2)};
  };
  LangSys langSys{featureAt(found.U16(2)), {}};
  const WordArray indices(found, 4);
  for (size_t i = 0; i < indices.Size(); ++i) {
    if (const auto feature = featureAt(indices[i])) langSys.features.push_back(*feature);
  }
  return langSys;
}

void SetLayoutValueMakers() {
  SetValueMaker(key::kj_GSUBTable, LoadGSUB);
  SetValueMaker(key::kj_GPOSTable, LoadGPOS);
}

Status FindGSUBFeature(KJFontDict& font, const char* tag, char* tags, int32_t* count) {
  return FindFeature(GSUBTable(font), font, tag, tags, count);
}

Status FindLayoutFeature(KJFontDict& font, const char* tag, char* tags, int32_t* count) {
  return FindFeature(GPOSTable(font), font, tag, tags, count);
}

}  // namespace kerjet
