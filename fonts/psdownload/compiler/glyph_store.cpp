/*
 * Converts Type 1 charstrings to Type 2 one at a time, and holds the results until the widths can
 * be chosen. Each glyph adds one entry to bodies_ and one to glyphs_, so an index means the same
 * glyph in both. ChooseWidths needs all glyphs of a dictionary to be in, and has to run before
 * Collect, which puts the width operand in front of the body. code_ is a scratch buffer that
 * conversion and Collect overwrite.
 */
#include "glyph_store.h"

#include <algorithm>
#include <cstdlib>

namespace kerjet {
namespace {

// In the order of GlyphWarning.
constexpr std::string_view kWarnings[] = {
    "stem/stem3 conflict (resolved)",
    "negative non-edge stem width (fixed)",
    "negative non-edge stem width (can't fix)",
    "consecutive hint substitutions (collapsed)",
    "repeat hint substitution (discarded)",
    "unhinted",
    "inconsistent flex",
    "non-perpendicular flex",
    "suspect flex args",
    "no move after closepath (inserted)",
    "moveto precedes closepath (discarded)",
    "moveto sequence (collapsed)",
    "argcnt != 22 (12 callother)",
    "illegal setcurrentpt (converted to move)",
};
// Catches a missing text, but not two in the wrong order.
static_assert(std::size(kWarnings) == static_cast<size_t>(GlyphWarning::Count));

constexpr char kBadCharstring[] = "bad charstring %s";
constexpr int32_t kLargestOneByteNumber = 107;
// The search for the best widths is quadratic, and beyond this range their differences may
// overflow.
constexpr int32_t kMaxWidthRange = 16000;

String GlyphLabel(const CharstringKey& key) {
  if (key.kind == CharstringKey::kNamed) return FormatText("<%s>", key.name.substr(0, 31));
  return FormatText(key.kind == CharstringKey::kCID ? "cid#%u" : "subr#%u", key.number);
}

size_t NumberSize(int32_t value) {
  return std::abs(value) <= kLargestOneByteNumber ? 1 : std::abs(value) <= 1131 ? 2 : 3;
}

// One byte more for the operator. Zero costs nothing, because it is the CFF default of both width
// keys and PutEntry leaves it out.
size_t EntrySize(int32_t value) { return value == 0 ? 0 : NumberSize(value) + 1; }

void PutEntry(Bytes& dict, int32_t value, CffKey key) {
  if (value == 0) return;
  CffEncodeInt(dict, value);
  PutOperator(dict, key);
}

}  // namespace

template <size_t kLanes>
GlyphStore::Converted GlyphStore::ConvertGlyph(platform::ByteView charstring,
                                               const IndexBuilder& subrs,
                                               const CharstringKey& key) {
  const bool isGlyph = key.kind != CharstringKey::kSubr;
  GlyphRecord<kLanes> glyph;
  glyph.masters = masters_;
  glyph.ops.reserve(64);
  glyph.args.reserve(256);
  InterpretCharstring(charstring, subrs, isGlyph, glyph);
  RequireOfCharstring(glyph.width || !isGlyph);
  if (!isGlyph) glyph.width.reset();
  code_.clear();
  GenerateType2(glyph, code_);
  RequireOfCharstring(code_.size() <= kMaxCharstringBytes);
  if (messages_.Wanted()) ReportWarnings(glyph.warnings, key);

  Converted converted;
  // With several masters GenerateType2 has already written the width, so none is recorded and
  // Collect adds none.
  if (glyph.width && kLanes == 1) converted.width = (*glyph.width)[0];
  // An endchar with four operands builds an accented character; the last two are the codes of the
  // base and the accent.
  if (const PathOp& end = glyph.ops.back(); end.count == 4) {
    converted.accents = {glyph.args[end.first + 2].Integer(), glyph.args[end.first + 3].Integer()};
  }
  return converted;
}

GlyphStore::Converted GlyphStore::Convert(platform::ByteView charstring, const IndexBuilder& subrs,
                                          const CharstringKey& key) {
  try {
    return masters_ == 1 ? ConvertGlyph<1>(charstring, subrs, key)
                         : ConvertGlyph<kMaxMasters>(charstring, subrs, key);
  } catch (const BadCharstring& bad) {
    if (!bad.message.empty()) messages_.ParseWarning(bad.message);
  } catch (const platform::DamagedData&) {
    // The charstring ends inside a number or an operator.
  }
  // A bare endchar can stand in for a damaged glyph, but in a subroutine it would cut short the
  // glyphs that call it, so there the damage is fatal. So is one damaged glyph too many.
  if (key.kind == CharstringKey::kSubr || ++damagedGlyphs_ > kMostDamagedGlyphs) Refuse(key);
  messages_.ParseWarning(kBadCharstring, GlyphLabel(key));
  code_.clear();
  PutOperator(code_, CharOp::EndChar);
  return {.width = masters_ == 1 ? std::optional<Fixed>(0) : std::nullopt, .accents = {}};
}

void GlyphStore::Refuse(const CharstringKey& key) const {
  messages_.ParseFatal(kBadCharstring, GlyphLabel(key));
}

void GlyphStore::ReportWarnings(std::span<const uint32_t> counts, const CharstringKey& key) {
  for (size_t i = 0; i < counts.size(); ++i) {
    if (counts[i] != 0)
      messages_.ParseWarning(counts[i] == 1 ? "%s %s" : "%s %s (X%d)", kWarnings[i],
                             GlyphLabel(key), counts[i]);
  }
}

std::optional<std::array<int32_t, 2>> GlyphStore::ConvertCharstring(platform::ByteView charstring,
                                                                    const IndexBuilder& subrs,
                                                                    const CharstringKey& key,
                                                                    uint8_t dict) {
  const Converted converted = Convert(charstring, subrs, key);
  // Widths are 16.16 numbers: 500.5 leaves a remainder of 32768. The exchange runs only for such a
  // width, so the warning comes once.
  if (converted.width.value_or(0) % kFixedOne != 0 && !std::exchange(fractionalWidths_, true)) {
    messages_.ParseWarning("font has fractional width(s)");
  }
  bodies_.Add(code_);
  glyphs_.push_back({converted.width, dict});
  return converted.accents;
}

// As no width is recorded, Collect copies the charstring unchanged.
void GlyphStore::AddConverted(std::span<const uint8_t> charstring) {
  bodies_.Add(charstring);
  glyphs_.push_back({std::nullopt, 0});
}

Bytes GlyphStore::ConvertSubr(size_t number, const IndexBuilder& subrs) {
  const CharstringKey key = {CharstringKey::kSubr, number};
  if (number >= subrs.Count()) Refuse(key);
  Convert(subrs[number], subrs, key);
  return code_;
}

// A glyph of the default width needs no operand, the others their difference from the nominal
// width. The best nominal width is one from which some width's difference just fits one byte.
void GlyphStore::ChooseWidths(uint8_t dict, Bytes& privateDict) {
  Map<int32_t, size_t> counted;
  for (const Glyph& glyph : glyphs_) {
    if (glyph.dict == dict && glyph.width) ++counted[*glyph.width >> 16];
  }
  const Vector<std::pair<int32_t, size_t>> widths(counted.begin(), counted.end());
  // The search counts in whole units, so a single fractional width in any dictionary rules it out.
  // The range test relies on ascending order.
  if (fractionalWidths_ || widths.empty() || widths.back().first - widths[0].first > kMaxWidthRange)
    return;

  int32_t byDefault = widths[0].first, nominal = 0;
  if (widths.size() > 1) {
    size_t plain = 0, least = SIZE_MAX;
    // Each width in turn is placed 107 below the nominal one, and the width that then costs most
    // becomes the default, which is free. Take 10 glyphs of 500, 80 of 600 and 5 of 900: from 500,
    // the nominal width is 607 and the costs are 10, 80 and 10 bytes, so with 600 as the default
    // 20 remain. Starting from 600 or 900 leaves 30 or 25.
    for (const auto& [lowest, lowestCount] : widths) {
      plain += lowestCount * NumberSize(lowest);
      size_t total = 0, saved = 0;
      int32_t costliest = 0;
      for (const auto& [width, count] : widths) {
        const size_t cost = count * NumberSize(width - lowest - kLargestOneByteNumber);
        total += cost;
        if (cost > saved) std::tie(saved, costliest) = std::pair(cost, width);
      }
      if (total - saved < least)
        std::tie(least, byDefault, nominal) =
            std::tuple(total - saved, costliest, lowest + kLargestOneByteNumber);
    }
    // The entries have to pay for themselves: in the example, 3 + 3 + 20 bytes against 190. A
    // nominal width above INT16_MAX wouldn't fit a 16.16 number.
    if (EntrySize(byDefault) + EntrySize(nominal) + least >= plain || nominal > INT16_MAX) return;
  }
  choices_[dict] = {IntToFixed(byDefault), IntToFixed(nominal)};
  PutEntry(privateDict, byDefault, CffKey::DefaultWidthX);
  PutEntry(privateDict, nominal, CffKey::NominalWidthX);
}

void GlyphStore::Collect(size_t glyph, IndexBuilder& charStrings) {
  const auto& [width, dict] = glyphs_[glyph];
  code_.clear();
  // In the example, a glyph of 600 gets no operand, and one of 500 gets -107 in a single byte.
  if (width && width != choices_[dict].byDefault)
    CffEncodeFixed(code_, *width - choices_[dict].nominal);
  PutBytes(code_, bodies_[glyph].Bytes());
  charStrings.Add(code_);
}

}  // namespace kerjet
