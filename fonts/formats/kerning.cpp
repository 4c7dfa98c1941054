/*
 * Gathers a font's kerning pairs and answers lookups by glyph id. Make prefers the 'kern' table
 * and turns to the metrics file only if that table yields no pairs; the codes of a PFM file and
 * the names of an AFM file become glyph ids on the way. Whatever the source, the constructor sorts
 * the pairs, because Adjustment finds them by binary search. Values keep the units of their source
 * until Adjustment divides them.
 */
#include "kerning.h"

#include <algorithm>
#include <utility>

#include "font_program.h"
#include "metrics_files.h"

namespace kerjet {
namespace {

constexpr int32_t kMetricsFileUnits = 1000;

std::pair<uint32_t, uint32_t> Glyphs(const KernPair& pair) { return {pair.left, pair.right}; }

Vector<KernPair> PairsOfPfm(const PfmFile& pfm, KJFontDict& font) {
  Vector<KernPair> pairs;
  const auto codes = font.Get<IntArrayObj>(pfm.hasWindowsCodes ? key::kj_platformtype1bytemap
                                                               : key::kj_defaulttype1bytemap);
  if (!codes) return pairs;
  for (const auto& [leftCode, rightCode, adjustment] : pfm.KernPairs()) {
    const uint16_t left = codes->items[leftCode], right = codes->items[rightCode];
    // A pair is dropped if either of its codes maps to glyph 0, which is ".notdef".
    if (left && right) pairs.push_back({left, right, static_cast<float>(adjustment)});
  }
  return pairs;
}

Vector<KernPair> PairsOfAfm(const AfmFile& afm, const FontProgram& program) {
  HashMap<std::string_view, uint16_t> ids;
  // Of two glyphs with the same name, emplace keeps the first.
  for (uint16_t id = 0; std::string_view name : program.GlyphNames()) ids.emplace(name, id++);
  Vector<KernPair> pairs;
  for (const auto& [leftName, rightName, adjustment] : afm.KernPairs()) {
    const auto left = ids.find(leftName), right = ids.find(rightName);
    if (left != ids.end() && right != ids.end())
      pairs.push_back({left->second, right->second, static_cast<float>(adjustment)});
  }
  return pairs;
}

Vector<KernPair> PairsOfMetricsFile(KJFontDict& font, const FontProgram& program) {
  const Atom path = font.fontRecord.metricsPath;
  const Ref<FontData> data = path.empty() ? nullptr : FontData::FromFile(path.c_str());
  if (!data) return {};
  const platform::ByteView file(data->Bytes());
  if (const auto pfm = PfmFile::Read(file)) return PairsOfPfm(*pfm, font);
  if (const auto afm = AfmFile::Read(file)) return PairsOfAfm(*afm, program);
  return {};
}

}  // namespace

SFNTKernTable::SFNTKernTable(Vector<KernPair> pairs, int32_t unitsPerEm)
    : pairs_(std::move(pairs)), unitsPerEm_(unitsPerEm) {
  std::ranges::sort(pairs_, {}, Glyphs);
}

Ref<DictVal> SFNTKernTable::Make(KJFontDict& font) {
  const Ref<FontProgram> program = GetFontProgram(font);
  if (!program) return nullptr;
  Vector<KernPair> pairs = ReadKernTable(program->Tables().Table("kern"_tag));
  // The table speaks of glyph indices, callers of glyph ids. Converting can change the order of
  // pairs, so it has to precede the sort in the constructor.
  for (KernPair& pair : pairs) {
    pair.left = program->GlyphOfIndex(pair.left);
    pair.right = program->GlyphOfIndex(pair.right);
  }
  if (!pairs.empty()) return MakeRef<SFNTKernTable>(std::move(pairs), program->UnitsPerEm());
  pairs = PairsOfMetricsFile(font, *program);
  return pairs.empty() ? nullptr : MakeRef<SFNTKernTable>(std::move(pairs), kMetricsFileUnits);
}

Fixed SFNTKernTable::Adjustment(uint32_t left, uint32_t right) const {
  double sum = 0;
  const std::pair glyphs(left, right);
  // Adds up the whole run of equal pairs: entries of -50 and -30 at 1000 units per em give -0.08
  // em.
  for (auto pair = std::ranges::lower_bound(pairs_, glyphs, {}, Glyphs);
       pair != pairs_.end() && Glyphs(*pair) == glyphs; ++pair)
    sum += pair->adjustment;
  return FloatToFixed(sum / unitsPerEm_);
}

}  // namespace kerjet
