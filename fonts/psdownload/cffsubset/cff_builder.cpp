// Charstrings are copied piece by piece around their calls, and a subroutine stays one only where
// that saves bytes. Glyphs that can't be copied are written flat: accented ones, whose components
// may be gone, and all of a multiple-master font.
//
// The new font: header, Name, Top DICT, String and Global Subr INDEX, charset, encoding, FDSelect,
// CharStrings, each Private DICT followed by its Subrs, and FDArray.

#include "cff_builder.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "cff_glyph_tables.h"
#include "cff_numbers.h"
#include "postscript_text.h"
#include "standard_strings.h"
#include "type2_runner.h"

namespace kerjet {
namespace {

using platform::ByteView;
using platform::DamagedData;

// FDSelect numbers are single bytes, so no glyph could name a later dictionary.
constexpr size_t kMaxFontDicts = 256;
constexpr uint8_t kHeaderSize = 4;
// The scale that a CFF font has when it gives no FontMatrix.
constexpr int32_t kUsualUnitsPerEm = 1000;

void PutEntry(Bytes& dict, CffKey key, std::initializer_list<size_t> values) {
  for (size_t value : values) CffEncodeInt(dict, static_cast<int32_t>(value));
  PutOperator(dict, key);
}

void PutIndexOfOne(Bytes& out, std::span<const uint8_t> element) {
  IndexBuilder index;
  index.Add(element);
  index.WriteIndex(out);
}

void PutSegments(Bytes& out, const SegmentList& segments) {
  // A segment is a run of bytes and, unless it ends the code, the subroutine called after it. A
  // kept subroutine is called by its new number; any other has its own segments written in place,
  // to any depth. The numbers must be final before this runs.
  for (const auto& [bytes, callee] : segments) {
    PutBytes(out, bytes.Bytes());
    if (callee && callee->newOperand) {
      CffEncodeInt(out, *callee->newOperand);
      PutOperator(out, callee->global ? CharOp::CallGSubr : CharOp::CallSubr);
    } else if (callee) {
      PutSegments(out, callee->segments);
    }
  }
}

// Decides whether a subroutine is kept or inlined, after deciding on those that it calls. Returns
// the bytes that a call takes.
size_t DecideSubr(UsedSubr& subr) {
  // The size of a call is an estimate, one byte each for operand and operator. The other is the
  // cost of one more offset in the INDEX.
  constexpr size_t kCallSize = 2, kIndexCost = 2;
  // The size doubles as the mark that the decision was made, so a subroutine with many callers is
  // decided once.
  if (!subr.size) {
    size_t size = 0;
    for (const auto& [bytes, callee] : subr.segments)
      size += bytes.Size() + (callee ? DecideSubr(*callee) : 0);
    subr.size = size;
    // Compares the bytes of inlining everywhere with those of calls plus one copy. Two calls of 10
    // bytes ending in a return are 20 against 4 + 10 + 1 + 2 = 17, and it is kept; with 6 bytes it
    // is 12 against 13, and it is inlined. A single call never pays. The 0 only marks it as kept,
    // until NumberSubrs gives the real operand.
    if (subr.calls * size > subr.calls * kCallSize + size + subr.returns + kIndexCost)
      subr.newOperand = 0;
  }
  return subr.newOperand ? kCallSize : *subr.size;
}

void NumberSubrs(SubrSet& set) {
  Vector<UsedSubr*> kept;
  for (auto& [number, subr] : set.used) {
    DecideSubr(subr);
    if (subr.newOperand) kept.push_back(&subr);
  }
  // The bias depends on how many are kept, so numbering waits until all are decided. Three kept
  // subroutines get -107, -106 and -105. KeptSubrs walks the same map in the same order, which
  // makes numbers and places agree.
  int32_t operand = -CffIndex::BiasFor(kept.size());
  for (UsedSubr* subr : kept) subr->newOperand = operand++;
}

IndexBuilder KeptSubrs(const SubrSet& set) {
  IndexBuilder index;
  for (const auto& [number, subr] : set.used) {
    if (!subr.newOperand) continue;
    Bytes code;
    PutSegments(code, subr.segments);
    // The segments leave out the return, since inlined code must run on. A subroutine that ends
    // the glyph needs none.
    if (subr.returns) PutOperator(code, CharOp::Return);
    index.Add(code);
  }
  return index;
}

// Builds the subset in steps that depend on each other: the source's dictionaries are read, the
// glyphs chosen, their charstrings made, then the tables that list them, and last the layout.
// glyphs_ sets the order of the new glyphs, and charstrings, charset and FDSelect all follow it.
// Damage that can't be worked around ends the build with DamagedData.
class CFFBuilder {
 public:
  explicit CFFBuilder(const CffSubsetRequest& request) : request_(request), set_(request.cff) {}

  Bytes Build() {
    ReadFont();
    SelectGlyphs();
    MakeCharstrings();
    MakeGlyphTables();
    // Offsets in DICTs take more bytes as they grow, and so move what they point at.
    size_t frontSize = 0;
    // Each round lays the font out for the front size that the last one produced, and ends when
    // the two agree. If a guess of 0 gives 180 and 180 gives 182, a third round with 182 confirms
    // it.
    for (;;) {
      auto [front, back] = LayOut(frontSize);
      if (std::exchange(frontSize, front.size()) != front.size()) continue;
      PutBytes(front, back);
      // A structured binding is not moved from by itself on return.
      return std::move(front);
    }
  }

 private:
  // For a name-keyed font that stays one, entries is empty and the Top DICT holds everything. The
  // subrs offset counts from the Private DICT, and 0 means that there are none.
  struct FontDict {
    Bytes entries, privateEntries;  // as copied
    ByteView sourcePrivate;
    size_t privateOffset = 0, subrsOffset = 0;
    SubrSet subrs;
    IndexBuilder keptSubrs;
  };
  // The segments wait until subroutines have their new numbers. Once flat is set, it is the final
  // charstring.
  struct Glyph {
    uint32_t source;
    SegmentList segments = {};
    std::optional<Bytes> flat = {};
  };

  uint16_t SIDOf(std::string_view text) {
    if (const auto standard = FindStandardString(text)) return *standard;
    // New strings are numbered after the standard ones, in the order in which they are added. The
    // string goes in only when the map had no entry, or numbers and places would drift apart. The
    // map keeps a view, so the text must outlive the builder.
    const auto [entry, isNew] = sids_.emplace(text, kStandardStringCount + strings_.Count());
    if (entry->second > UINT16_MAX) throw DamagedData();
    if (isNew) strings_.Add(BytesOf(text));
    return static_cast<uint16_t>(entry->second);
  }
  uint16_t NewSID(const CffOperand& sid) { return SIDOf(set_.StringForSID(sid.Unsigned())); }

  void ReadDesign(const CffDictReader& dict) {
    // These are the number of masters before the design values and, after them, the length of the
    // user design vector and the strings of two programs.
    constexpr size_t kOtherOperands = 4;
    if (dict.Operands().size() <= kOtherOperands) throw DamagedData();
    const size_t axes = dict.Operands().size() - kOtherOperands;
    Vector<double> design;
    for (size_t i = 0; i < axes; ++i) {
      // The caller's values go first, and axes that it leaves out take the font's own default.
      design.push_back(i < request_.designVector.size()
                           ? request_.designVector[i] / double{kFixedOne}
                           : dict.Operand(1 + i).value);
    }
    const auto program = [&](size_t i) {
      return ByteView(set_.StringForSID(dict.Operand(i).Unsigned()));
    };
    runner_.SetDesign(dict.Operand(0).Unsigned(), dict.Operand(axes + 1).Unsigned(), design,
                      program(axes + 2), program(axes + 3));
    multipleMaster_ = true;
  }

  // The entry's values in the instance.
  Vector<double> Blended(const CffDictReader& dict) const {
    const std::span<const double> weights = runner_.Weights();
    // An entry that isn't blended counts as having one master, and its operands pass through
    // unchanged.
    const size_t masters = std::max<size_t>(dict.Masters(), 1);
    if ((masters > 1 && masters != weights.size()) || dict.Operands().size() % masters != 0)
      throw DamagedData();
    Vector<double> values;
    for (size_t i = 0; i < dict.Operands().size(); i += masters) {
      double value = dict.Operand(i).value;
      // The operands hold the value of every master side by side. With 100 and 200 and a second
      // weight of 0.25, the result is 100 + 100 * 0.25 = 125.
      for (size_t m = 1; m < masters; ++m)
        value += (dict.Operand(i + m).value - dict.Operand(i).value) * weights[m];
      values.push_back(value);
    }
    return values;
  }

  void CopyEntry(const CffDictReader& dict, Bytes& out) const {
    if (dict.Masters() == 0) return PutBytes(out, dict.Bytes().Bytes());
    // These three are meaningful only with their fractions; other blended values are rounded to
    // integers.
    const bool fractional = dict.Key() == CffKey::BlueScale || dict.Key() == CffKey::ItalicAngle ||
                            dict.Key() == CffKey::ExpansionFactor;
    for (double value : Blended(dict)) DictPutReal(out, fractional ? value : std::round(value));
    PutOperator(out, dict.Key());
  }

  // Copies what stays of a DICT to `out`, and notes the offsets in it.
  void CopyDict(ByteView source, Bytes& out, FontDict& font) {
    using enum CffKey;
    // The two bold entries may come in either order, so they are compared only after the loop.
    double boldThreshold = 0.5;
    std::optional<double> bold;
    for (CffDictReader dict(source); dict.Next();) {
      switch (dict.Key()) {
        case Version:
        case FullName:
        case FamilyName:
        case Weight:
        case IsFixedPitch:
        case UnderlinePosition:
        case UnderlineThickness:
        case UniqueID:
        case XUID:
        case UIDBase:
        case BlendAxisTypes:
        case MultipleMaster:
          break;
        case Notice:
        case Copyright:
        case PostScript:
        case BaseFontName:
        case FontName:
          PutEntry(out, dict.Key(), {NewSID(dict.Operand(0))});
          break;
        case ROS:
          PutEntry(out, ROS,
                   {NewSID(dict.Operand(0)), NewSID(dict.Operand(1)), dict.Operand(2).Unsigned()});
          break;
        case Charset:
        case Encoding:
        case CharStrings:
        case FDArray:
        case FDSelect:
          // These tables move, so their entries are left out here and written anew by the layout
          // or the glyph tables.
          offsets_[dict.Key()] = dict.Operand(0).Unsigned();
          break;
        case Private:
          // Private has its size first, then its offset.
          font.privateOffset = dict.Operand(1).Unsigned();
          font.sourcePrivate = set_.data.Slice(font.privateOffset, dict.Operand(0).Unsigned());
          break;
        case Subrs:
          // The entry is dropped, as PrivateDict writes a new one for the subroutines that are
          // kept.
          font.subrsOffset = dict.Operand(0).Unsigned();
          break;
        case ForceBold:
        case ForceBoldThreshold:
          if (dict.Operands().empty()) throw DamagedData();
          (dict.Key() == ForceBold ? bold.emplace() : boldThreshold) = Blended(dict)[0];
          break;
        case CharstringType:
          // A font of type 2 needs no entry, since that is the default.
          if (dict.Operand(0).value != 2) throw DamagedData();
          break;
        case SyntheticBase:
        case Packed:
          throw DamagedData();
        case FontMatrix:
          hasMatrix_ = true;
          [[fallthrough]];
        default:
          // When a CID-keyed font is made, the matrix moves from the Top DICT to the font
          // dictionary.
          CopyEntry(dict, dict.Key() == FontMatrix && makeCID_ ? font.entries : out);
      }
    }
    // The blended value becomes a plain 0 or 1: 0.6 with the threshold 0.5 gives 1.
    if (bold) PutEntry(out, ForceBold, {*bold >= boldThreshold});
  }

  void ReadFont() {
    if (set_.names.Count() != 1) throw DamagedData();
    globalSubrs_.source = set_.globalSubrs;
    // A pass of its own, because copying needs its results: the weights for blended entries, and
    // whether the font is CID-keyed for the place of the matrix.
    for (CffDictReader dict(set_.topDicts[0]); dict.Next();) {
      cidSource_ |= dict.Key() == CffKey::ROS;
      if (dict.Key() == CffKey::MultipleMaster) ReadDesign(dict);
    }
    makeCID_ = request_.makeCIDKeyed && !cidSource_;
    CopyDict(set_.topDicts[0], top_, dicts_.emplace_back());
    if (!offsets_.contains(CffKey::CharStrings)) throw DamagedData();
    charStrings_ = CffIndex(set_.data, offsets_[CffKey::CharStrings]);
    if (charStrings_.Count() == 0) throw DamagedData();
    // A charset that the font doesn't mention reads as offset 0, which stands for the first
    // predefined one.
    charset_ =
        ReadCffCharset(set_.data, offsets_[CffKey::Charset], charStrings_.Count(), cidSource_);
    // Zeros put all glyphs of a name-keyed font in its one dictionary.
    fdSelect_.resize(charStrings_.Count());
    if (!cidSource_) return;
    if (!offsets_.contains(CffKey::FDArray) || !offsets_.contains(CffKey::FDSelect))
      throw DamagedData();
    fdArray_ = CffIndex(set_.data, offsets_[CffKey::FDArray]);
    fdSelect_ = ReadCffFDSelect(set_.data, offsets_[CffKey::FDSelect], charStrings_.Count());
    // The dictionary made for the Top DICT gives way to those of FDArray. They stay blank until
    // DictOf fills them.
    dicts_.clear();
    dicts_.resize(std::min<size_t>(fdArray_.Count(), kMaxFontDicts));
  }

  // A font dictionary is read when its first glyph needs it.
  FontDict& DictOf(uint32_t glyph) {
    const uint8_t number = fdSelect_[glyph];
    if (number >= dicts_.size()) throw DamagedData();
    FontDict& dict = dicts_[number];
    // The insertion both records the use and tells whether the dictionary has been read. The new
    // number is set later, in MakeGlyphTables.
    if (!usedDicts_.insert({number, 0}).second) return dict;
    // This finds the Private DICT that the next line copies, so the order matters.
    if (cidSource_) CopyDict(fdArray_[number], dict.entries, dict);
    CopyDict(dict.sourcePrivate, dict.privateEntries, dict);
    if (dict.subrsOffset != 0)
      dict.subrs.source = CffIndex(set_.data, dict.privateOffset + dict.subrsOffset);
    return dict;
  }

  void SelectGlyphs() {
    const bool byName = makeCID_ && !request_.glyphNames.empty();
    const bool byCID = cidSource_ && request_.glyphsAreCIDs;
    HashMap<std::string_view, uint32_t> glyphOfName;
    HashMap<uint16_t, uint32_t> glyphOfCID;
    for (uint32_t glyph = 0; glyph < charset_.size(); ++glyph) {
      // Of glyphs with the same name, the first is taken.
      if (byName) glyphOfName.emplace(set_.StringForSID(charset_[glyph]), glyph);
      if (byCID) glyphOfCID.emplace(charset_[glyph], glyph);
    }
    for (size_t i = 0; i < request_.glyphs.size(); ++i) {
      const uint16_t id = request_.glyphs[i];
      // A CID that the font lacks gives 0, the .notdef glyph. An unknown name is refused below.
      uint32_t source = byCID ? glyphOfCID[id] : id;
      if (byName) {
        const char* name = i < request_.glyphNames.size() ? request_.glyphNames[i] : nullptr;
        if (!name || !glyphOfName.contains(name)) throw DamagedData();
        source = glyphOfName[name];
      }
      if (source >= charStrings_.Count()) throw DamagedData();
      // The map sorts by the new CID or the source's index, and a glyph asked for twice is kept
      // once.
      glyphs_.try_emplace(static_cast<uint16_t>(makeCID_ ? id : source), Glyph{source});
    }
    // A font must begin with .notdef. If the caller has mapped a glyph to CID 0, that one stays.
    glyphs_.try_emplace(0, Glyph{0});
    if (glyphs_.size() > UINT16_MAX) throw DamagedData();
  }

  FlatGlyph Run(uint32_t glyph, SegmentList* segments = nullptr) {
    return runner_.CFFBuilderRunCharstring(charStrings_[glyph], DictOf(glyph).subrs, segments);
  }

  FlatGlyph Component(uint32_t code) {
    const uint16_t sid = CffStandardEncodingSID(code);
    const auto found = std::ranges::find(charset_, sid);
    // Components are found by the standard names of their codes, which a CID-keyed font doesn't
    // have. SID 0 means that the code has no character.
    if (cidSource_ || sid == 0 || found == charset_.end()) throw DamagedData();
    FlatGlyph component = Run(static_cast<uint32_t>(found - charset_.begin()));
    // A component made of components is refused, so there is no recursion.
    if (component.accented) throw DamagedData();
    return component;
  }

  Bytes Flattened(const FlatGlyph& glyph) {
    if (!glyph.accented) return glyph.Charstring(multipleMaster_);
    FlatGlyph merged;
    // The accented glyph's own width counts, not that of its base.
    merged.width = glyph.width;
    merged.AddComponent(Component(glyph.accented->baseCode), 0, 0);
    merged.AddComponent(Component(glyph.accented->accentCode), glyph.accented->dx,
                        glyph.accented->dy);
    return merged.Charstring(multipleMaster_);
  }

  void MakeCharstrings() {
    // The first pass runs every glyph, to learn which dictionaries are used, which glyphs are
    // accented and how subroutines are called. The next decision needs that of all glyphs
    // together.
    for (auto& [id, glyph] : glyphs_) {
      const FlatGlyph flat = Run(glyph.source);
      if (multipleMaster_ || flat.accented) glyph.flat = Flattened(flat);
    }
    // Calls can't be renumbered when the same bytes may reach different subroutines.
    const bool flatten =
        runner_.hasComputedCalls || (runner_.globalsCallLocals && usedDicts_.size() > 1);
    for (auto& [id, glyph] : glyphs_) {
      if (glyph.flat) continue;
      const FlatGlyph flat = Run(glyph.source, flatten ? nullptr : &glyph.segments);
      if (flatten) glyph.flat = Flattened(flat);
    }
    // Every set is numbered before any subroutine is written, since local and global ones may call
    // each other.
    NumberSubrs(globalSubrs_);
    for (FontDict& dict : dicts_) NumberSubrs(dict.subrs);
    for (FontDict& dict : dicts_) dict.keptSubrs = KeptSubrs(dict.subrs);
    for (auto& [id, glyph] : glyphs_) {
      if (!glyph.flat) PutSegments(glyph.flat.emplace(), glyph.segments);
      newCharStrings_.Add(*glyph.flat);
    }
  }

  void MakeGlyphTables() {
    uint8_t nextDict = 0;
    // New numbers rise with the old ones. LayOut walks the same map, so the FDArray comes out in
    // this order.
    for (auto& [number, newNumber] : usedDicts_) newNumber = nextDict++;
    Vector<uint16_t> ids;  // the SIDs or CIDs after that of .notdef
    Bytes dicts;
    for (const auto& [id, glyph] : glyphs_) {
      dicts.push_back(usedDicts_[fdSelect_[glyph.source]]);
      if (id == 0) continue;
      const uint16_t old = charset_[glyph.source];
      // For name-keyed fonts this also adds the glyph's name to the new strings.
      ids.push_back(makeCID_ ? id : cidSource_ ? old : SIDOf(set_.StringForSID(old)));
    }
    if (!hasMatrix_ && request_.unitsPerEm != kUsualUnitsPerEm) {
      // 2048 units give a scale of 1 / 2048. It goes where CopyDict would have put a matrix of the
      // source.
      Bytes& dict = makeCID_ ? dicts_[0].entries : top_;
      const double unit = 1.0 / request_.unitsPerEm;
      for (double value : {unit, 0.0, 0.0, unit, 0.0, 0.0}) DictPutReal(dict, value, 9);
      PutOperator(dict, CffKey::FontMatrix);
    }
    if (!makeCID_ && !cidSource_) return MakeNameKeyedTables(ids);
    newCharset_ = EncodeCharset(ids);
    newFDSelect_ = EncodeFDSelect(dicts);
    if (!makeCID_) return;
    Bytes keyed;
    PutEntry(keyed, CffKey::ROS, {SIDOf("Quennel"), SIDOf("Identity"), 0});
    // One more than the highest CID: with 0, 5 and 9 it is 10. Glyph 0 is always there, so the map
    // isn't empty.
    PutEntry(keyed, CffKey::CIDCount, {glyphs_.rbegin()->first + size_t{1}});
    // ROS has to be the first entry of a CID-keyed font's Top DICT.
    top_.insert(top_.begin(), keyed.begin(), keyed.end());
  }

  // A predefined charset stays as long as it fits, a predefined encoding unless codes are given.
  void MakeNameKeyedTables(std::span<const uint16_t> sids) {
    const size_t charset = offsets_[CffKey::Charset], encoding = offsets_[CffKey::Encoding];
    // An offset as low as a predefined charset's number is that number. Charset 0 is the default
    // and needs no entry.
    if (MatchPredefinedCharset(sids) != charset) {
      newCharset_ = EncodeCharset(sids);
    } else if (charset != 0) {
      PutEntry(top_, CffKey::Charset, {charset});
    }
    if (encoding < kPredefinedEncodingCount && request_.codes.empty()) {
      if (encoding != kStandardEncodingID) PutEntry(top_, CffKey::Encoding, {encoding});
      return;
    }
    std::array<uint16_t, 256> sidByCode = ReadCffEncoding(set_.data, encoding, charset_);
    for (uint16_t& sid : sidByCode) {
      const std::string_view name = set_.StringForSID(sid);
      const auto kept = sids_.find(name);
      // The source's SIDs become new ones by way of the name. Names of glyphs that are gone are
      // only looked up, not added, and their codes fall to 0.
      sid = FindStandardString(name).value_or(kept == sids_.end() ? 0 : kept->second);
    }
    for (size_t i = 0; i < std::min(request_.codes.size(), request_.glyphs.size()); ++i) {
      // Given codes override the font's own, and those above 255 have no place in an encoding. The
      // glyph was kept, so its name has a SID already.
      if (request_.codes[i] < sidByCode.size())
        sidByCode[request_.codes[i]] = SIDOf(set_.StringForSID(charset_[request_.glyphs[i]]));
    }
    newEncoding_ = EncodeEncoding(sidByCode, sids);
  }

  static Bytes PrivateDict(const FontDict& dict) {
    Bytes bytes = dict.privateEntries;
    // The subroutines follow the DICT directly, so their offset is its size, which includes this
    // very entry. With 106 bytes of other entries, 106 makes it 108, and 108 takes a byte more and
    // makes 109, which then holds.
    for (size_t size = 0; dict.keptSubrs.Count() != 0 && size != bytes.size();) {
      size = bytes.size();
      bytes = dict.privateEntries;
      PutEntry(bytes, CffKey::Subrs, {size});
    }
    return bytes;
  }

  // The font up to the Global Subr INDEX, and the rest, if the first takes `frontSize` bytes.
  std::pair<Bytes, Bytes> LayOut(size_t frontSize) const {
    Bytes top = top_, back;
    const auto putTable = [&](CffKey key, const Bytes& table) {
      // The offset is taken before the table is added, so it is where the table starts. An absent
      // table gets no entry.
      if (!table.empty()) PutEntry(top, key, {frontSize + back.size()});
      PutBytes(back, table);
    };
    putTable(CffKey::Charset, newCharset_);
    putTable(CffKey::Encoding, newEncoding_);
    putTable(CffKey::FDSelect, newFDSelect_);
    PutEntry(top, CffKey::CharStrings, {frontSize + back.size()});
    newCharStrings_.WriteIndex(back);

    const bool cidKeyed = makeCID_ || cidSource_;
    IndexBuilder fdArray;
    for (const auto& [number, newNumber] : usedDicts_) {
      // A name-keyed font has just one dictionary, and its Private entry goes into the Top DICT.
      const FontDict& dict = dicts_[number];
      const Bytes privateDict = PrivateDict(dict);
      Bytes entries = dict.entries;
      PutEntry(cidKeyed ? entries : top, CffKey::Private,
               {privateDict.size(), frontSize + back.size()});
      fdArray.Add(entries);
      PutBytes(back, privateDict);
      // PrivateDict counts on the subroutines being right here.
      if (dict.keptSubrs.Count() != 0) dict.keptSubrs.WriteIndex(back);
    }
    if (cidKeyed) {
      // The FDArray comes last, because it holds the offsets of the Private DICTs before it.
      PutEntry(top, CffKey::FDArray, {frontSize + back.size()});
      fdArray.WriteIndex(back);
    }

    Bytes front = {1, 0, kHeaderSize, static_cast<uint8_t>(OffsetSizeFor(frontSize + back.size()))};
    PutIndexOfOne(front,
                  BytesOf(request_.fontName.empty() ? set_.names.Text(0) : request_.fontName));
    PutIndexOfOne(front, top);
    strings_.WriteIndex(front);
    KeptSubrs(globalSubrs_).WriteIndex(front);
    return {std::move(front), std::move(back)};
  }

  const CffSubsetRequest& request_;
  const CffFontSet set_;
  bool cidSource_ = false, makeCID_ = false, multipleMaster_ = false, hasMatrix_ = false;
  // Looked up with [], so an absent entry reads as 0, the default for charset and encoding.
  Map<CffKey, size_t> offsets_;
  CffIndex charStrings_, fdArray_;
  Vector<uint16_t> charset_;
  Vector<uint8_t> fdSelect_;
  Vector<FontDict> dicts_;
  // Must stand before runner_, which is initialised with it.
  SubrSet globalSubrs_;
  Type2Runner runner_{globalSubrs_};

  Map<uint16_t, Glyph> glyphs_;      // by source index, or by the CID that is made for them
  Map<uint8_t, uint8_t> usedDicts_;  // from the source's numbers to the new ones
  // Holds only strings outside the standard ones, with their new SIDs.
  HashMap<std::string_view, size_t> sids_;
  IndexBuilder strings_, newCharStrings_;
  Bytes top_, newCharset_, newEncoding_, newFDSelect_;
};

}  // namespace

Bytes CFFBuilderSubset(const CffSubsetRequest& request) { return CFFBuilder(request).Build(); }

}  // namespace kerjet
