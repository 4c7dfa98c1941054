/*
 * Opens one font inside its file data and answers questions about its glyph count, em, stems,
 * glyph names and the glyph numbers that its scaler takes. The constructor takes one of two paths:
 * a PostScript program goes to LoadType1() or LoadCID(), which set up parser, measures and scaler
 * themselves, while other fonts are measured by their CFF data or TrueType tables first and get
 * their scaler last. The later methods tell the kinds of font apart by which of type1_, cid_ and
 * cff_ is set. The free functions at the end fetch the program that belongs to a font dictionary.
 */
#include "font_program.h"

#include "font_container.h"
#include "post_table.h"

namespace kerjet {
namespace {

using platform::ByteView;

double FirstNumber(const PsToken& value) {
  const Vector<double> numbers = value.Numbers();
  return numbers.empty() ? 0 : numbers.front();
}

StemWidths ReadStems(const PsEntries& privateDict) {
  return {FirstNumber(privateDict["StdHW"]), FirstNumber(privateDict["StdVW"])};
}

// The fourth of the six matrix numbers scales y; 0.001 there means 1000 units to the em. A matrix
// of another length counts as absent.
double VerticalScale(const PsEntries& dict, double otherwise) {
  const Vector<double> matrix = dict["FontMatrix"].Numbers();
  return matrix.size() == 6 ? matrix[3] : otherwise;
}

// In a bitmap-only TrueType font all outlines are empty, except perhaps that of the first glyph,
// .notdef.
bool HasGlyphBeyondFirst(const Sfnt& tables) {
  // At this offset the head table tells the form of loca: zero for 16-bit offsets, anything else
  // for 32-bit ones.
  constexpr size_t kLocaFormat = 50;
  const ByteView head = tables.Table("head"_tag), offsets = tables.Table("loca"_tag);
  if (!head.Has(kLocaFormat, 2)) return false;
  const size_t size = head.U16(kLocaFormat) ? 4 : 2, count = offsets.Size() / size;
  const auto offset = [&](size_t i) { return size == 4 ? offsets.U32(4 * i) : offsets.U16(2 * i); };
  // Entry 1 is where the first glyph ends, and the last entry is where all outlines end. Offsets
  // 0, 40, 40, 40 therefore mean no further outline, and 0, 40, 40, 90 mean that there is one. At
  // least three entries are needed for a second glyph.
  return count > 2 && offset(count - 1) > offset(1);
}

}  // namespace

FontProgram::FontProgram(Ref<FontData> data, const FontRecord& record) : data_(std::move(data)) {
  const FontContainer container(File(), record.offset);
  tables_ = container.tables;
  horizontal_ = {tables_.Table("hhea"_tag), tables_.Table("hmtx"_tag)};
  vertical_ = {tables_.Table("vhea"_tag), tables_.Table("vmtx"_tag)};

  if (!container.postScript.Empty()) {
    if (record.technology == Technology::CID) {
      LoadCID(container.postScript);
    } else {
      LoadType1(container.postScript);
    }
    return;
  }

  const auto head = HeadTable::Read(tables_);
  isOpenType_ = head.has_value();
  if (!container.cff.Empty()) {
    const CffFont& cff = cff_.emplace(container.cff);
    // Glyph ids are CIDs in a CID-keyed font, so the count is the highest CID + 1, gaps included,
    // and can exceed the number of glyphs stored.
    glyphCount_ = cff.Header().IsCIDKeyed() ? cff.CIDCount() : cff.Charset().size();
    unitsPerEm_ = head ? head->unitsPerEm : cff.UnitsPerEm();
  } else if (head) {
    glyphCount_ = SfntGlyphCount(tables_);
    unitsPerEm_ = head->unitsPerEm;
    ideographAdvance_ = FindIdeographAdvance();
  }
  if (glyphCount_ == 0) throw platform::DamagedData();
  scaler_.emplace(File(), container.indexInCollection);
}

// Ideographs have one width in common, which tells them from wide letters such as W.
int32_t FontProgram::FindIdeographAdvance() const {
  constexpr double kNarrowest = 0.85;  // of the em
  uint32_t wide = 0, others = 0, most = 0;
  int32_t commonest = 0;
  HashMap<int32_t, uint32_t> counts;
  for (uint32_t glyph = 0; glyph < glyphCount_ && !horizontal_.Empty(); ++glyph) {
    const int32_t advance = horizontal_.Advance(glyph);
    // In an em of 1000 units, advances from 850 up are wide. Glyphs without any advance count for
    // neither side, so that they can't outvote the wide ones.
    if (advance < unitsPerEm_ * kNarrowest) {
      others += advance != 0;
      continue;
    }
    ++wide;
    if (const uint32_t count = ++counts[advance]; count > most) {
      most = count;
      commonest = advance;
    }
  }
  // With 5000 glyphs of 1000 units and 200 of 500 the answer is 1000. It is 0 if the wide glyphs
  // aren't in the majority, or if there are no horizontal metrics and the loop never ran.
  return wide > others ? commonest : 0;
}

void FontProgram::LoadType1(ByteView program) {
  type1_ = std::make_unique<Type1Program>(program);
  glyphCount_ = Type1()->GlyphNames().size();
  unitsPerEm_ = UnitsPerEmOfScale(VerticalScale(Type1()->Header().entries, 0.001));
  stems_.push_back(ReadStems(Type1()->Private()));
  scaler_.emplace(program, 0, Type1()->GetMendedCharstrings());
}

void FontProgram::LoadCID(ByteView program) {
  const CIDProgram& cid = cid_.emplace(program);
  glyphCount_ = cid.CIDCount();
  // The scale of a CID font is split between its own matrix and those of its font dictionaries, of
  // which the first stands for all. Without any matrix, 1 * 0.001 gives 1000 units.
  unitsPerEm_ =
      UnitsPerEmOfScale(VerticalScale(cid.Entries(), 1) * VerticalScale(cid.FontDicts()[0], 0.001));
  // The order must stay that of the font dictionaries, because Stems() uses a glyph's dictionary
  // number as the index.
  for (const PsEntries& fontDict : cid.FontDicts()) stems_.push_back(ReadStems(fontDict));
  scaler_.emplace(program, 0);
}

Vector<std::string_view> FontProgram::GlyphNames() const {
  if (type1_) return {Type1()->GlyphNames().begin(), Type1()->GlyphNames().end()};
  Vector<std::string_view> names;
  if (cff_ && !cff_->Header().IsCIDKeyed()) {
    for (uint16_t sid : cff_->Charset()) names.push_back(cff_->Header().set.StringForSID(sid));
  } else if (!cff_ && !cid_) {
    names = ReadPostGlyphNames(tables_.Table("post"_tag));
    // The list is fitted to the glyph count, with empty names for glyphs that the table leaves
    // out. An empty list stays empty, which tells callers that the font names no glyphs.
    if (!names.empty()) names.resize(glyphCount_);
  }
  return names;
}

StemWidths FontProgram::Stems(uint32_t id, std::span<const Fixed> weights) const {
  if (cff_) return cff_->Stems(IndexOfGlyph(id));
  if (cid_) {
    const auto charString = cid_->GetCharString(id);
    return stems_[charString ? charString->fontDict : 0];
  }
  // Without weights, or in a font without masters, the first stems read are the answer, and zeros
  // if none were.
  if (weights.empty() || !GetMMHandler()) return stems_.empty() ? StemWidths() : stems_.front();
  StemWidths blend;
  // This is a weighted sum over the masters, in their order. Weights 0.375, 0.125, 0.375, 0.125
  // and stems 80, 160, 90, 170 give 30 + 20 + 33.75 + 21.25 = 105. There must be a master for each
  // weight.
  for (size_t i = 0; i < weights.size(); ++i) {
    blend.horizontal += FixedToDouble(weights[i]) * GetMMHandler()->Masters()[i].stdHW;
    blend.vertical += FixedToDouble(weights[i]) * GetMMHandler()->Masters()[i].stdVW;
  }
  return blend;
}

bool FontProgram::HasOutlines() {
  const bool hasBitmaps = tables_.HasTable("EBLC"_tag) || tables_.HasTable("CBLC"_tag);
  return scaler_->CanScale() && (!hasBitmaps || cff_ || HasGlyphBeyondFirst(tables_));
}

uint32_t FontProgram::ScalerGlyph(uint32_t id) const {
  if (cid_) return cid_->GetCharString(id) ? id : 0;
  // FreeType takes CIDs unless the font has the tables of an OpenType font around it.
  if (isOpenType_) return IndexOfGlyph(id);
  // The lookup just tests whether the font has this id; the id itself goes to the scaler, or 0 for
  // .notdef.
  return IndexOfGlyph(id) ? id : 0;
}

Ref<FontProgram> GetFontProgram(KJFontDict& font) {
  switch (font.technology()) {
    case Technology::Type1:
      return font.Get<FontProgram>(key::kj_type1program);
    case Technology::CID:
      return font.Get<FontProgram>(key::kj_CIDprogram);
    case Technology::TrueType:
      return font.Get<FontProgram>(key::kj_tthead);
    default:
      return nullptr;
  }
}

// For a font without masters the answer is false and the weights are left as they were.
bool DesignToWeightVector(KJFontDict& font, const Fixed* design, Fixed* weights) {
  const Ref<FontProgram> program = GetFontProgram(font);
  if (!program || !program->GetMMHandler()) return false;
  program->GetMMHandler()->DesignToWeightVector(design, weights);
  return true;
}

}  // namespace kerjet
