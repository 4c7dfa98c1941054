// All reverse maps are the same flat table. They differ in the order in which their builders enter
// the codes, since the code entered last wins.
#include "revcmap.h"

#include <algorithm>

#include "character_properties.h"
#include "font_limits.h"

namespace kerjet {

// Collects the codes of one table. A builder enters its least wanted codes first, then calls
// Finish once, which moves the map out and leaves nothing to add to.
class RevcmapBuilder {
 public:
  explicit RevcmapBuilder(bool keepDuplicates = false, int32_t collectionScript = KJScriptAny)
      : keepDuplicates_(keepDuplicates) {
    map_->collectionScript_ = collectionScript;
  }

  // A two-byte code never displaces a one-byte code.
  void Add(uint32_t value, Code code) {
    if (value > UINT16_MAX) return;
    const Code held = map_->codes_.Find16(value);
    if (held.Length() == 1 && code.IsTwoBytes()) return;
    if (keepDuplicates_ && held.IsTwoBytes() && value != 0) {
      displaced_.push_back({static_cast<uint16_t>(value), held.Value()});
    }
    map_->codes_.Set16(value, code);
  }

  // A displaced code comes back if it is strictly more natural, the oldest of equals first.
  std::unique_ptr<Revcmap> Finish() {
    // Each candidate is compared with what the table holds by now, including a code restored just
    // before. If codes A, B and C were entered with preferences 2, 2 and 1, A replaces C, and B
    // then fails against A.
    for (const auto [value, code] : displaced_) {
      if (GetUnicodePreference(code) > GetUnicodePreference(map_->codes_.Find16(value).Value())) {
        map_->codes_.Set16(value, Code::TwoBytes(code));
      }
    }
    return std::move(map_);
  }

 private:
  std::unique_ptr<Revcmap> map_ = std::make_unique<Revcmap>();
  bool keepDuplicates_;
  Vector<CodePair> displaced_;
};

namespace {

constexpr std::string_view k83pv = "83pv-RKSJ-H";

constexpr bool Within(uint32_t value, uint32_t first, uint32_t last) {
  return value >= first && value <= last;
}

// Formats 0 and 6. Code 0 can't be told from none by the callers, and is left out.
void BuildRevcmap0Or6(const CmapSubtable& subtable, RevcmapBuilder& builder) {
  const bool oneByte = subtable.Format() == 0 || subtable.Ids().IsMacintosh();
  for (unsigned code = 1; code < 256; ++code) {
    const uint16_t glyph = subtable.GlyphOf(code);
    // Format 0 enters zero glyphs too, so value 0 gets a code there. Codes rise, so of 65 and 97
    // with the same glyph, 97 is kept.
    if (glyph == 0 && subtable.Format() != 0) continue;
    builder.Add(glyph, oneByte ? Code::OneByte(code) : Code::TwoBytes(code));
  }
}

void BuildRevcmap2(const CmapSubtable& subtable, RevcmapBuilder& builder) {
  // Going down lets the lowest of several codes win, code 0 included. The counter is signed so
  // that it can pass below 0 and end the loop.
  for (int code = UINT16_MAX; code >= 0; --code) {
    if (const uint16_t glyph = subtable.GlyphOf(code)) builder.Add(glyph, Code::Shortest(code));
  }
}

void BuildRevcmap4(const CmapSubtable& subtable, RevcmapBuilder& builder) {
  // In the subtables of the Macintosh and of double-byte code pages, the values below 256 are one-byte
  // codes.
  const bool mixed = subtable.Ids().IsWindowsCJK() || subtable.Ids().IsMacintosh();
  const std::span<const CmapSubtable::Segment> segments = subtable.Segments();
  // Segments run backwards, but the codes inside them forwards. A glyph in segments 0x20-0x7E and
  // 0xA0-0xFF keeps its code from the first; at 0x41 and 0x43 of one segment, it keeps 0x43, until
  // Finish weighs any duplicates.
  for (auto segment = segments.rbegin(); segment != segments.rend(); ++segment) {
    for (unsigned code = segment->first; code <= segment->last; ++code) {
      builder.Add(subtable.GlyphOf(code), mixed ? Code::Shortest(code) : Code::TwoBytes(code));
    }
  }
}

// In "83pv-RKSJ-H" some rows repeat characters that have a better code elsewhere.
bool IsSecondary83pvRange(uint16_t code) {
  return Within(code, 0x86A2, 0x86E4) || Within(code, 0xEB40, 0xEBFC) ||
         Within(code, 0xEC4F, 0xEDD6) || Within(code, 0xEE40, 0xEE9C);
}
// These codes are entered in neither pass for this CMap, while the secondary ones are entered
// first and serve where no other code has the CID.
bool IsRepeated83pvRange(uint16_t code) { return Within(code, 0x8790, 0x8792) || code == 0x879A; }

// The CMap that this one builds on goes first, so that this one's own codes override it. The depth
// limit also ends a chain that loops back on itself.
void BuildRevcmapCMap(CMapObj& cmap, RevcmapBuilder& builder, int depth = 0) {
  if (cmap.UseCMap() && depth < kMaxUseCMapDepth)
    BuildRevcmapCMap(*cmap.UseCMap(), builder, depth + 1);
  const Locked<CMapObj> lock(&cmap);
  const CMapTrees* trees = cmap.Trees();
  if (!trees) return;

  const auto add = [&](const RangeTree& tree, Code (*codeOf)(unsigned), auto wanted) {
    tree.ForEach([&](const RangeNode& range) {
      // The filter sees the first code only, so a range is taken or left as a whole.
      if (!range.value.IsCID() || !wanted(range.FirstCode())) return;
      for (unsigned i = 0; i <= unsigned{range.last} - range.first; ++i) {
        builder.Add(range.value.number + i, codeOf(range.FirstCode() + i));
      }
    });
  };
  const auto all = [](uint16_t) { return true; };
  add(trees->oneByteMap, Code::OneByte, all);
  if (cmap.Name().view() != k83pv) return add(trees->twoByteMap, Code::TwoBytes, all);
  add(trees->twoByteMap, Code::TwoBytes, IsSecondary83pvRange);
  add(trees->twoByteMap, Code::TwoBytes,
      [](uint16_t code) { return !IsSecondary83pvRange(code) && !IsRepeated83pvRange(code); });
}

// Maps each Japanese CID that has a form for the other writing direction to that form.
constinit EngineLocal<ByteTrie<uint16_t>> otherDirection;

// Gives 0 if there is no partner, or if the CMap can't be found; the map then stays unmade and the
// next call tries again.
uint32_t OtherDirectionOf(uint32_t cid) {
  if (!otherDirection.IfMade()) {
    CMapObj* cmap = FindCMapObj(k83pv);
    if (!cmap) return 0;
    // Built in a local map, since any allocation may make the host purge, which frees
    // `otherDirection`.
    ByteTrie<uint16_t> pairs;
    for (unsigned code = 0xEB40; code <= 0xED9E; ++code) {
      if (!IsInVerticalRows(code)) continue;
      const MappedCode vertical = cmap->MapCode(Code::TwoBytes(code).Bytes());
      const MappedCode horizontal =
          cmap->MapCode(Code::TwoBytes(code - kVerticalRowOffset).Bytes());
      if (!vertical.HasCID() || !horizontal.HasCID() || vertical.CID() == horizontal.CID())
        continue;
      pairs.Set16(vertical.CID(), horizontal.CID());
      pairs.Set16(horizontal.CID(), vertical.CID());
    }
    *otherDirection = std::move(pairs);
  }
  return otherDirection->Find16(cid);
}

// CIDs `first` to `last` have the equivalents from `equivalent` on; 0 says that they have none.
struct EquivalentRange {
  int32_t script;
  uint16_t first, last, equivalent;
};

// The first matching row counts, and each works one way, so a mutual pair needs two rows. A row
// with 0 isn't idle: it keeps GetCode from asking OtherDirectionOf about that CID.
constexpr EquivalentRange kEquivalents[] = {
    // Variant forms of kanji
    {KJScriptJapanese, 8633, 8633, 1203},
    {KJScriptJapanese, 8503, 8503, 1315},
    {KJScriptJapanese, 8436, 8436, 1518},
    // Proportional and half-width Latin
    {KJScriptJapanese, 1, 94, 231},
    {KJScriptJapanese, 231, 324, 1},
    {KJScriptJapanese, 95, 95, 631},
    {KJScriptJapanese, 631, 631, 95},
    {KJScriptTraditionalChinese, 1, 95, 13648},
    {KJScriptTraditionalChinese, 13648, 13742, 1},
    {KJScriptSimplifiedChinese, 1, 1, 7716},
    {KJScriptSimplifiedChinese, 7716, 7716, 1},
    {KJScriptSimplifiedChinese, 2, 95, 814},
    {KJScriptSimplifiedChinese, 814, 907, 2},
    {KJScriptKorean, 1, 95, 8094},
    {KJScriptKorean, 8094, 8188, 1},
    // Units of measure written in a square
    {KJScriptJapanese, 7587, 7587, 8038},
    {KJScriptJapanese, 7588, 7588, 0},
    {KJScriptJapanese, 7589, 7589, 8040},
    {KJScriptJapanese, 7590, 7590, 0},
    {KJScriptJapanese, 7591, 7591, 8042},
    {KJScriptJapanese, 7592, 7592, 0},
    {KJScriptJapanese, 7594, 7594, 8044},
    {KJScriptJapanese, 7595, 7595, 7594},
    {KJScriptJapanese, 7597, 7597, 8043},
    {KJScriptJapanese, 7598, 7598, 7596},
    {KJScriptJapanese, 7600, 7600, 8047},
    {KJScriptJapanese, 7601, 7607, 0},
    {KJScriptJapanese, 8038, 8038, 7587},
    {KJScriptJapanese, 8040, 8040, 7589},
    {KJScriptJapanese, 8042, 8042, 7591},
    {KJScriptJapanese, 8043, 8043, 7595},
    {KJScriptJapanese, 8044, 8044, 7593},
    {KJScriptJapanese, 8047, 8047, 7597},
};

}  // namespace

ReverseCode Revcmap::GetCode(uint32_t value, bool allowEquivalents) const {
  if (value > UINT16_MAX) return {};
  const Code code = codes_.Find16(value);
  // Tables not made from a CMap keep KJScriptAny, so their glyph numbers or characters are never
  // mistaken for CIDs.
  if (code || !allowEquivalents || collectionScript_ == KJScriptAny) return {code};

  const auto* range = std::ranges::find_if(kEquivalents, [&](const EquivalentRange& row) {
    return row.script == collectionScript_ && Within(value, row.first, row.last);
  });
  const bool isListed = range != std::end(kEquivalents);
  uint32_t equivalent = 0;
  // Japanese CID 34 lies in the row 1 to 94, so it becomes 231 + 34 - 1 = 264; the row 231 to 324
  // leads 264 back to 34.
  if (isListed && range->equivalent) equivalent = range->equivalent + value - range->first;
  if (!isListed && collectionScript_ == KJScriptJapanese) equivalent = OtherDirectionOf(value);

  // Equivalent 0 stands for none and must not be looked up, since the table may hold a code for
  // value 0. Equivalents of the equivalent aren't followed.
  const Code substitute = equivalent ? codes_.Find16(equivalent) : Code();
  // The last field is true only for a substitute found by OtherDirectionOf, not for a listed one.
  return substitute ? ReverseCode{substitute, true, !isListed} : ReverseCode{};
}

std::unique_ptr<Revcmap> NewRevcmapTable(std::span<const uint32_t, 256> glyphs) {
  RevcmapBuilder builder;
  // Control codes go first so that they lose to the rest, which run down so that the lowest wins:
  // a glyph at 13, 32 and 160 keeps 32.
  for (unsigned code = 1; code < ' '; ++code) builder.Add(glyphs[code], Code::OneByte(code));
  for (unsigned code = 255; code >= ' '; --code) builder.Add(glyphs[code], Code::OneByte(code));
  return builder.Finish();
}

std::unique_ptr<Revcmap> NewSfntRevcmap(const CmapSubtable& subtable, bool keepDuplicates) {
  // Finish ranks codes as Unicode values, so duplicates are kept only for a Unicode subtable with
  // segments.
  RevcmapBuilder builder(keepDuplicates && !subtable.Segments().empty() &&
                         subtable.Ids().IsUnicode());
  if (!subtable.Segments().empty()) {
    BuildRevcmap4(subtable, builder);
  } else if (subtable.Format() == 2) {
    BuildRevcmap2(subtable, builder);
  } else {
    BuildRevcmap0Or6(subtable, builder);
  }
  return builder.Finish();
}

std::unique_ptr<Revcmap> NewRevcmapCMap(CMapObj& cmap, bool keepDuplicates) {
  const std::string_view ordering = cmap.Ordering().view();
  // Finish ranks Unicode values, hence the test of the name. "Japan2" gets no script, because its
  // CIDs are numbered apart from those in the Japanese rows of kEquivalents.
  RevcmapBuilder builder(keepDuplicates && cmap.Name().view().starts_with("Uni"),
                         ordering == "Japan2" ? KJScriptAny : ScriptOfOrdering(ordering));
  BuildRevcmapCMap(cmap, builder);
  return builder.Finish();
}

std::unique_ptr<Revcmap> NewRevcmapUniMap(const UnicodeTable& values, int32_t codePage) {
  constexpr uint16_t kEuroSign = 0x20AC;
  constexpr uint16_t kCurrencySign = 0x00A4;  // whose code the euro took on the Macintosh

  const bool isMacintosh = GetCodePageKind(codePage) == CodePageKind::Macintosh;
  RevcmapBuilder builder;
  for (unsigned code = 255; code > 0; --code) {
    builder.Add(values[code], Code::OneByte(code));
    // The currency sign gets the euro's code as well. If the table also has that sign at a lower
    // code, that one is entered later and wins.
    if (isMacintosh && values[code] == kEuroSign) builder.Add(kCurrencySign, Code::OneByte(code));
  }
  return builder.Finish();
}

// OtherDirectionOf builds the map again when it next needs it.
void FreeCIDEquivalenceMaps() { otherDirection.Reset(); }

}  // namespace kerjet
