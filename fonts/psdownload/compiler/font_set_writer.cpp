// A font set, in this order:
//
//   header; Name, Top DICT, String and (empty) Global Subr INDEX
//   all encodings, all charsets, all FDSelects
//   for each font: CharStrings INDEX, FDArray INDEX, Private DICTs, local Subrs INDEX
//
// Offsets are written in their shortest form, so the size of a DICT depends on the offsets, and
// they on it. Both only grow: the layout is repeated until nothing moves.

#include "font_set.h"

namespace kerjet {
namespace {

constexpr size_t kHeaderSize = 4;
constexpr size_t kEmptyIndexSize = 2;

void PutEntry(Bytes& dict, std::initializer_list<size_t> operands, CffKey key) {
  for (size_t operand : operands) CffEncodeInt(dict, static_cast<int32_t>(operand));
  PutOperator(dict, key);
}

// The local subroutines follow at once, so their offset is the DICT's own size.
Bytes FinishedPrivateDict(const FontSetEntry& font) {
  Bytes dict = font.privateDict;
  for (size_t size = 0; font.localSubrs.Count() != 0 && size != dict.size();) {
    size = dict.size();
    dict.resize(font.privateDict.size());
    PutEntry(dict, {size}, CffKey::Subrs);
  }
  return dict;
}

class FontSetLayout {
 public:
  explicit FontSetLayout(const FontSet& set) : set_(set), fdArrays_(set.entries.size()) {
    for (const FontSetEntry& font : set.entries) names_.Add(BytesOf(font.fontName));
    for (size_t before = SIZE_MAX; before != total_;) {
      before = total_;
      AssignOffsets();
    }
  }

  Bytes Write() const {
    Bytes out = {1, 0, kHeaderSize, static_cast<uint8_t>(OffsetSizeFor(total_))};
    out.reserve(total_);
    for (const IndexBuilder* index : {&names_, &topDicts_, &set_.strings.Index()})
      index->WriteIndex(out);
    IndexBuilder().WriteIndex(out);
    for (const Bytes* table :
         {&set_.tables.Encodings(), &set_.tables.Charsets(), &set_.tables.FDSelects()})
      PutBytes(out, *table);
    for (size_t i = 0; i < set_.entries.size(); ++i) {
      const FontSetEntry& font = set_.entries[i];
      if (font.baseName) continue;
      if (font.charStrings.Count() != 0) font.charStrings.WriteIndex(out);
      if (!font.fdArray.empty()) fdArrays_[i].WriteIndex(out);
      for (const FontSetEntry::FontDict& dict : font.fdArray) PutBytes(out, dict.privateDict);
      PutBytes(out, FinishedPrivateDict(font));
      if (font.localSubrs.Count() != 0) font.localSubrs.WriteIndex(out);
    }
    return out;
  }

 private:
  // Assigns offsets by the sizes that the Top DICTs and FDArrays had in the previous round.
  void AssignOffsets() {
    const size_t encodings = kHeaderSize + names_.IndexSize() + topDicts_.IndexSize() +
                             set_.strings.Index().IndexSize() + kEmptyIndexSize;
    const size_t charsets = encodings + set_.tables.Encodings().size();
    const size_t fdSelects = charsets + set_.tables.Charsets().size();
    total_ = fdSelects + set_.tables.FDSelects().size();
    topDicts_.Clear();
    for (size_t i = 0; i < set_.entries.size(); ++i) {
      const FontSetEntry& font = set_.entries[i];
      Bytes top = font.topDict;
      if (const size_t operand = font.encoding.Operand(encodings))
        PutEntry(top, {operand}, CffKey::Encoding);
      if (!font.baseName) {
        // Also the default, 0: some readers can't do without the entry.
        PutEntry(top, {font.charset.Operand(charsets)}, CffKey::Charset);
        if (font.charStrings.Count() != 0)
          PutEntry(top, {Place(font.charStrings.IndexSize())}, CffKey::CharStrings);
        if (font.fdArray.empty()) {
          PlacePrivateDict(FinishedPrivateDict(font), top);
          if (font.localSubrs.Count() != 0) Place(font.localSubrs.IndexSize());
        } else {
          PutEntry(top, {font.fdSelect.Operand(fdSelects)}, CffKey::FDSelect);
          PutEntry(top, {Place(fdArrays_[i].IndexSize())}, CffKey::FDArray);
          PlaceFontDicts(font, fdArrays_[i]);
        }
      }
      topDicts_.Add(top);
    }
  }

  size_t Place(size_t size) { return std::exchange(total_, total_ + size); }

  void PlacePrivateDict(const Bytes& privateDict, Bytes& owner) {
    PutEntry(owner, {privateDict.size(), Place(privateDict.size())}, CffKey::Private);
  }

  void PlaceFontDicts(const FontSetEntry& font, IndexBuilder& fdArray) {
    fdArray.Clear();
    for (const FontSetEntry::FontDict& dict : font.fdArray) {
      Bytes fontDict = dict.fontDict;
      PlacePrivateDict(dict.privateDict, fontDict);
      fdArray.Add(fontDict);
    }
  }

  const FontSet& set_;
  IndexBuilder names_;
  IndexBuilder topDicts_;
  Vector<IndexBuilder> fdArrays_;
  size_t total_ = 0;
};

}  // namespace

Bytes WriteFontSetData(const FontSet& set) { return FontSetLayout(set).Write(); }

}  // namespace kerjet
